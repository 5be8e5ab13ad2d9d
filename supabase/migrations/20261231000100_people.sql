-- People: profiles, who teaches whom, invitations, consent, deletion jobs, and the tests of rights that every policy uses.

-- Nothing that later migrations make is open to a client unless they say so, whatever the project opens by itself.
do $$
declare
  place text;
  kind text;
begin
  foreach place in array array['', 'in schema public'] loop
    foreach kind in array array['tables', 'sequences', 'functions'] loop
      execute format('alter default privileges %s revoke all on %s from public, anon, authenticated', place, kind);
    end loop;
  end loop;
end $$;
alter default privileges in schema public grant all on tables to service_role;
alter default privileges in schema public grant all on sequences to service_role;
alter default privileges in schema public grant execute on functions to service_role;

-- Helpers of policies, triggers and procedures. The REST layer doesn't serve this schema.
create schema if not exists private;
grant usage on schema private to authenticated, service_role;
alter default privileges in schema private grant execute on functions to authenticated, service_role;

-- Gives every column of any length that has no greatest size yet one that no honest row reaches. A migration with new tables ends with it.
create function private.limit_sizes() returns void
language plpgsql set search_path = '' as $$
declare
  found record;
begin
  for found in
    select c.oid::regclass as name, a.attname as column, case when a.atttypid = 'jsonb'::regtype then 100000 else 10000 end as most
    from pg_catalog.pg_class c join pg_catalog.pg_attribute a on a.attrelid = c.oid and a.attnum > 0 and a.attlen = -1 and not a.attisdropped
    where c.relnamespace = 'public'::regnamespace and c.relkind = 'r' and not exists (
      select from pg_catalog.pg_constraint k
      where k.conrelid = c.oid and k.contype = 'c' and a.attnum = any (k.conkey) and pg_get_constraintdef(k.oid) ~ 'length|size|= ANY|[0-9]}'
    )
  loop
    execute format('alter table %s add check (pg_column_size(%I) <= %s)', found.name, found.column, found.most);
  end loop;
end $$;

-- Refuses arguments, given as a row, that are larger than any honest request. A procedure does it before it works with them.
create function private.limit_arguments(p_arguments record, p_bytes integer) returns void
language plpgsql stable set search_path = '' as $$
begin
  if pg_column_size(p_arguments) > p_bytes then
    raise exception '提交的内容过长' using errcode = '22023';
  end if;
end $$;

create function private.touch() returns trigger
language plpgsql set search_path = '' as $$
begin
  new.updated_at := now();
  return new;
end $$;

create table public.profiles (
  id uuid primary key references auth.users (id) on delete cascade,
  email text not null default '',
  display_name text not null default '' check (char_length(display_name) <= 30),
  avatar_url text check (char_length(avatar_url) <= 500),
  role text not null default 'user' check (role in ('user', 'student', 'teacher', 'admin')),
  created_at timestamptz not null default now(),
  updated_at timestamptz not null default now()
);
create index profiles_created_at on public.profiles (created_at, id);
create index profiles_role on public.profiles (role, created_at, id);
create index profiles_email on public.profiles (lower(email));

-- Many connections work at once. Whoever writes what a person has waits here for others that do, before reading anything or locking what else
-- is needed: so nothing is worked out from what is just being changed, and nobody waits in a circle. Of several people in one order.
create function private.take_turns(variadic p_people uuid[]) returns void
language plpgsql security definer set search_path = '' as $$
begin
  perform from public.profiles where id = any (p_people) order by id for no key update;
end $$;

-- For tables that devices write directly.
create function private.take_own_turn() returns trigger
language plpgsql security definer set search_path = '' as $$
begin
  perform private.take_turns(auth.uid());
  return null;
end $$;

create table public.user_custom_ai_access (
  user_id uuid primary key references public.profiles (id) on delete cascade,
  granted_by uuid references public.profiles (id) on delete set null,
  granted_at timestamptz not null default now()
);

create table public.teacher_student_assignments (
  student_id uuid primary key references public.profiles (id) on delete cascade,
  teacher_id uuid not null references public.profiles (id) on delete cascade,
  assigned_by uuid default auth.uid() references public.profiles (id) on delete set null,
  assigned_at timestamptz not null default now(),
  check (teacher_id <> student_id)
);
create index teacher_student_assignments_teacher on public.teacher_student_assignments (teacher_id, assigned_at);

create table public.teacher_invitations (
  id uuid primary key default gen_random_uuid(),
  teacher_id uuid not null references public.profiles (id) on delete cascade,
  student_id uuid not null references public.profiles (id) on delete cascade,
  status text not null default 'pending' check (status in ('pending', 'accepted', 'declined')),
  created_at timestamptz not null default now(),
  responded_at timestamptz,
  check (teacher_id <> student_id)
);
create unique index teacher_invitations_one_pending on public.teacher_invitations (student_id, teacher_id) where status = 'pending';
create index teacher_invitations_teacher on public.teacher_invitations (teacher_id);

-- Every try to invite, whether the address has an account or not, so that the limit tells nothing about accounts.
create table public.teacher_invitation_attempts (
  id bigint generated always as identity primary key,
  teacher_id uuid not null references public.profiles (id) on delete cascade,
  attempted_at timestamptz not null default now()
);
create index teacher_invitation_attempts_recent on public.teacher_invitation_attempts (teacher_id, attempted_at);

create table public.legal_acceptances (
  user_id uuid not null references public.profiles (id) on delete cascade,
  terms_version text not null check (char_length(terms_version) between 1 and 80),
  privacy_version text not null check (char_length(privacy_version) between 1 and 80),
  cross_border_consent boolean not null check (cross_border_consent),
  accepted_at timestamptz not null default now(),
  primary key (user_id, terms_version, privacy_version)
);

-- No key to the person: a job outlives the account that it deletes.
create table public.account_deletion_jobs (
  id uuid primary key default gen_random_uuid(),
  user_id uuid not null unique,
  requested_by uuid,
  phase text not null default 'files' check (phase in ('files', 'completed')),
  status text not null default 'pending' check (status in ('pending', 'completed')),
  created_at timestamptz not null default now(),
  completed_at timestamptz
);

-- Passwords tried to confirm a deletion, since when.
create table public.account_password_tries (
  user_id uuid primary key references auth.users (id) on delete cascade,
  tries integer not null default 1,
  since timestamptz not null default now()
);

-- Rights. All are asked as `(select …)`, once for a statement and not once for a row, and by nearly every request: in plpgsql, which
-- plans them once for a connection and not once for a call.

create function private.is_admin() returns boolean
language plpgsql stable security definer set search_path = '' as $$
begin
  return exists (select from public.profiles where id = auth.uid() and role = 'admin');
end $$;

create function private.is_teacher() returns boolean
language plpgsql stable security definer set search_path = '' as $$
begin
  return exists (select from public.profiles where id = auth.uid() and role in ('teacher', 'admin'));
end $$;

-- The caller's students: a link counts while its teacher may teach and its learner is a student.
create function private.students(p_teacher uuid = auth.uid()) returns uuid[]
language plpgsql stable security definer set search_path = '' as $$
begin
  return array(
    select link.student_id
    from public.teacher_student_assignments link
    join public.profiles teacher on teacher.id = link.teacher_id and teacher.role in ('teacher', 'admin')
    join public.profiles student on student.id = link.student_id and student.role = 'student'
    where link.teacher_id = p_teacher
  );
end $$;

-- Whose learning records the caller may read, besides an administrator: the own ones and those of the own students.
create function private.learners() returns uuid[]
language plpgsql stable security definer set search_path = '' as $$
begin
  return private.students() || auth.uid();
end $$;

create function private.may_read_learner(p_user_id uuid) returns boolean
language plpgsql stable security definer set search_path = '' as $$
begin
  return p_user_id = any (private.learners()) or private.is_admin();
end $$;

-- A profile for every account. The role is never taken from what a person signs up with.
create function private.create_profile() returns trigger
language plpgsql security definer set search_path = '' as $$
begin
  insert into public.profiles (id, email, display_name)
  values (new.id, coalesce(new.email, ''), left(btrim(coalesce(new.raw_user_meta_data ->> 'display_name', '')), 30))
  on conflict (id) do nothing;
  return new;
end $$;
create trigger create_profile after insert on auth.users for each row execute function private.create_profile();

create function private.copy_email() returns trigger
language plpgsql security definer set search_path = '' as $$
begin
  update public.profiles set email = coalesce(new.email, '') where id = new.id;
  return new;
end $$;
create trigger copy_email after update of email on auth.users for each row
  when (new.email is distinct from old.email) execute function private.copy_email();

-- People change their own name and picture, administrators the role of others; procedures and the service are not held back.
create function private.guard_profile() returns trigger
language plpgsql set search_path = '' as $$
begin
  new.updated_at := now();
  if current_user not in ('anon', 'authenticated') then
    return new;
  end if;
  if new.role <> old.role and (new.id = auth.uid() or not private.is_admin()) then
    raise exception '没有权限修改账号身份' using errcode = '42501';
  end if;
  if new.id <> auth.uid() and (new.display_name <> old.display_name or new.avatar_url is distinct from old.avatar_url) then
    raise exception '只能修改自己的资料' using errcode = '42501';
  end if;
  return new;
end $$;
create trigger guard_profile before update on public.profiles for each row execute function private.guard_profile();

-- The client's upsert names only teacher and student.
create function private.stamp_assignment() returns trigger
language plpgsql set search_path = '' as $$
begin
  if tg_op = 'INSERT' or new.teacher_id <> old.teacher_id then
    new.assigned_by := coalesce(auth.uid(), new.assigned_by);
    new.assigned_at := now();
  end if;
  return new;
end $$;
create trigger stamp_assignment before insert or update on public.teacher_student_assignments
  for each row execute function private.stamp_assignment();

alter table public.profiles enable row level security;
alter table public.user_custom_ai_access enable row level security;
alter table public.teacher_student_assignments enable row level security;
alter table public.teacher_invitations enable row level security;
alter table public.teacher_invitation_attempts enable row level security;
alter table public.legal_acceptances enable row level security;
alter table public.account_deletion_jobs enable row level security;
alter table public.account_password_tries enable row level security;

grant select on public.profiles, public.user_custom_ai_access, public.teacher_student_assignments to authenticated;
grant update (display_name, avatar_url, role, updated_at) on public.profiles to authenticated;
grant insert (teacher_id, student_id), update (teacher_id, student_id), delete on public.teacher_student_assignments to authenticated;

create policy "own, administrators" on public.user_custom_ai_access for select to authenticated
  using (user_id = (select auth.uid()) or (select private.is_admin()));

create policy "teacher, student, administrators" on public.teacher_student_assignments for select to authenticated
  using ((select auth.uid()) in (teacher_id, student_id) or (select private.is_admin()));
create policy "administrators add" on public.teacher_student_assignments for insert to authenticated
  with check ((select private.is_admin()));
create policy "administrators change" on public.teacher_student_assignments for update to authenticated
  using ((select private.is_admin())) with check ((select private.is_admin()));
create policy "administrators remove" on public.teacher_student_assignments for delete to authenticated
  using ((select private.is_admin()));

create policy "own, administrators change" on public.profiles for update to authenticated
  using (id = (select auth.uid()) or (select private.is_admin()))
  with check (id = (select auth.uid()) or (select private.is_admin()));
-- Who may read a profile stands with the learning tasks, whose teachers are known to their students.

select private.limit_sizes();
