-- People: their accounts and pictures, who teaches whom, what they have agreed to, and how an account is deleted.
-- The tests of rights stand here that the policies of all tables use.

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

create function private.require_reader(p_student_id uuid) returns void
language plpgsql stable security definer set search_path = '' as $$
begin
  if not coalesce(private.may_read_learner(p_student_id), false) then
    raise exception '没有权限查看该学生的学习数据' using errcode = '42501';
  end if;
end $$;

-- Profiles that the caller may read: the own one, those of the own students or teacher, and of teachers with tasks for the caller.
create function private.known_people() returns uuid[]
language plpgsql stable security definer set search_path = '' as $$
begin
  return private.learners()
    || array(
      select link.teacher_id
      from public.teacher_student_assignments link
      join public.profiles teacher on teacher.id = link.teacher_id and teacher.role in ('teacher', 'admin')
      join public.profiles student on student.id = link.student_id and student.role = 'student'
      where link.student_id = auth.uid())
    || array(select teacher_id from public.learning_tasks where student_id = auth.uid());
end $$;

-- A name without the signs that turn the order of letters around: with them, the sentences that name somebody tell other people's pages 21
-- in place of 12.
create function private.plain_name(p_name text) returns text
language sql immutable set search_path = '' as $$
  select regexp_replace(p_name, '[\u061c\u200e\u200f\u202a-\u202e\u2066-\u2069]', '', 'g')
$$;

-- A profile for every account. The role is never taken from what a person signs up with.
create function private.create_profile() returns trigger
language plpgsql security definer set search_path = '' as $$
begin
  insert into public.profiles (id, email, display_name)
  values (new.id, coalesce(new.email, ''), left(btrim(private.plain_name(coalesce(new.raw_user_meta_data ->> 'display_name', ''))), 30))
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

-- People change their own profile but for the role, administrators of others nothing but that; procedures and the service are not held back.
create function private.guard_profile() returns trigger
language plpgsql set search_path = '' as $$
declare
  open_to_others constant text[] := array['role', 'updated_at'];
begin
  new.updated_at := now();
  if new.display_name <> old.display_name then
    new.display_name := private.plain_name(new.display_name);
  end if;
  if current_user not in ('anon', 'authenticated') then
    return new;
  end if;
  if new.role <> old.role and (new.id = auth.uid() or not private.is_admin()) then
    raise exception '没有权限修改账号身份' using errcode = '42501';
  end if;
  if new.id <> auth.uid() and to_jsonb(new) - open_to_others <> to_jsonb(old) - open_to_others then
    raise exception '只能修改自己的资料' using errcode = '42501';
  end if;
  return new;
end $$;
create trigger guard_profile before update on public.profiles for each row execute function private.guard_profile();

-- Roles are changed one after the other. Of two administrators who take each other's in the same moment, the second isn't one any more when
-- `guard_profile` asks.
create function private.take_role_turn() returns trigger
language plpgsql set search_path = '' as $$
begin
  -- Nobody else changes any, and could keep them waiting.
  if current_user in ('anon', 'authenticated') and private.is_admin() then
    perform pg_advisory_xact_lock(tg_relid::bigint);
  end if;
  return null;
end $$;
create trigger take_role_turn before update of role on public.profiles for each statement execute function private.take_role_turn();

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

create policy "own, teacher and student, administrators" on public.profiles for select to authenticated
  using (id = any ((select private.known_people())::uuid[]) or (select private.is_admin()));
create policy "own, administrators change" on public.profiles for update to authenticated
  using (id = (select auth.uid()) or (select private.is_admin()))
  with check (id = (select auth.uid()) or (select private.is_admin()));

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

-- Files: everybody's picture, and releases with their search packs. Both are served publicly by their address.

insert into storage.buckets (id, name, public, file_size_limit, allowed_mime_types)
values ('avatars', 'avatars', true, 1024 * 1024 - 1, array['image/jpeg']),
  ('app-releases', 'app-releases', true, 16 * 1024 * 1024, null)
on conflict (id) do update set public = excluded.public, file_size_limit = excluded.file_size_limit,
  allowed_mime_types = excluded.allowed_mime_types;

-- Of an account that is being deleted, or was, no picture comes back: its last token is good for another while.
create function private.is_leaving() returns boolean
language sql stable security definer set search_path = '' as $$
  select exists (select from public.account_deletion_jobs where user_id = auth.uid())
$$;

-- Everybody has one picture. It is replaced in place, for which it must also be readable.
create policy "own picture: read" on storage.objects for select to authenticated
  using (bucket_id = 'avatars' and name = (select auth.uid()) || '/avatar.jpg');
create policy "own picture: add" on storage.objects for insert to authenticated
  with check (bucket_id = 'avatars' and name = (select auth.uid()) || '/avatar.jpg' and not (select private.is_leaving()));
create policy "own picture: replace" on storage.objects for update to authenticated
  using (bucket_id = 'avatars' and name = (select auth.uid()) || '/avatar.jpg')
  with check (bucket_id = 'avatars' and name = (select auth.uid()) || '/avatar.jpg');

-- Teachers and their students

create function public.get_teaching_relationship_rows(p_offset integer = 0, p_limit integer = 100)
returns table (kind text, data jsonb)
language sql stable security definer set search_path = '' as $$
  select kind, data from (
    select 1 as place, null::timestamptz as since, id, 'self' as kind, jsonb_build_object('role', role) as data
    from public.profiles where id = auth.uid()
    union all
    select 2, link.assigned_at, student.id, 'student',
      jsonb_build_object('id', student.id, 'display_name', student.display_name, 'email', student.email)
    from public.teacher_student_assignments link
    join public.profiles student on student.id = link.student_id
    where link.teacher_id = auth.uid() and link.student_id = any ((select private.students())::uuid[])
    union all
    select 3, link.assigned_at, teacher.id, 'teacher',
      jsonb_build_object('display_name', teacher.display_name, 'teacher_name', teacher.display_name,
        'suspended', teacher.role not in ('teacher', 'admin') or student.role <> 'student')
    from public.teacher_student_assignments link
    join public.profiles teacher on teacher.id = link.teacher_id
    join public.profiles student on student.id = link.student_id
    where link.student_id = auth.uid()
    union all
    select 4, invitation.created_at, invitation.id, 'invitation',
      jsonb_build_object('id', invitation.id, 'teacher_name', teacher.display_name)
    from public.teacher_invitations invitation
    join public.profiles teacher on teacher.id = invitation.teacher_id and teacher.role in ('teacher', 'admin')
    where invitation.student_id = auth.uid() and invitation.status = 'pending'
  ) relations
  order by place, since, id
  limit least(greatest(p_limit, 1), 100) offset greatest(p_offset, 0)
$$;

-- The answer is the same whether the address has an account or not.
create function public.invite_student(p_email text) returns jsonb
language plpgsql security definer set search_path = '' as $$
begin
  perform private.limit_arguments(row(p_email), 1000);
  if not private.is_teacher() then
    raise exception '只有教师可以邀请学生' using errcode = '42501';
  end if;
  perform private.take_turns(auth.uid());
  if (select count(*) from public.teacher_invitation_attempts
    where teacher_id = auth.uid() and attempted_at > now() - interval '1 hour') >= 500 then
    raise exception '邀请次数过多，请一小时后再试' using errcode = 'PT429';
  end if;
  delete from public.teacher_invitation_attempts where teacher_id = auth.uid() and attempted_at <= now() - interval '1 hour';
  insert into public.teacher_invitation_attempts (teacher_id) values (auth.uid());
  insert into public.teacher_invitations (teacher_id, student_id)
  select auth.uid(), id from public.profiles
  where lower(email) = lower(btrim(p_email)) and id <> auth.uid()
    and not exists (select from public.teacher_student_assignments where student_id = profiles.id and teacher_id = auth.uid())
  on conflict do nothing;
  return jsonb_build_object('invited', true);
end $$;

-- Accepting gives the student this teacher in place of an earlier one.
create function public.respond_to_teacher_invitation(p_invitation_id uuid, p_accept boolean) returns jsonb
language plpgsql security definer set search_path = '' as $$
declare
  answer text := case when p_accept then 'accepted' else 'declined' end;
  invitation public.teacher_invitations;
begin
  perform private.take_turns(auth.uid());
  select * into invitation from public.teacher_invitations where id = p_invitation_id and student_id = auth.uid();
  if not found or p_accept is null then
    raise exception '邀请不存在或已失效' using errcode = '42501';
  end if;
  if invitation.status = 'pending' then
    if p_accept and not exists (select from public.profiles where id = auth.uid() and role = 'student') then
      raise exception '只有学生可以接受教师邀请' using errcode = '42501';
    end if;
    if p_accept and not exists (select from public.profiles where id = invitation.teacher_id and role in ('teacher', 'admin')) then
      raise exception '邀请不存在或已失效' using errcode = '42501';
    end if;
    update public.teacher_invitations set status = answer, responded_at = now() where id = p_invitation_id;
    if p_accept then
      insert into public.teacher_student_assignments (student_id, teacher_id) values (auth.uid(), invitation.teacher_id)
      on conflict (student_id) do update set teacher_id = excluded.teacher_id;
    end if;
  elsif invitation.status <> answer then
    raise exception '邀请已经处理过' using errcode = 'PT409';
  end if;
  return jsonb_build_object('id', p_invitation_id, 'status', answer);
end $$;

create function public.unlink_teacher_student(p_student_id uuid) returns jsonb
language plpgsql security definer set search_path = '' as $$
begin
  perform private.take_turns(p_student_id);
  delete from public.teacher_student_assignments where student_id = p_student_id and auth.uid() in (student_id, teacher_id);
  return jsonb_build_object('unlinked', true);
end $$;

-- What somebody is and may do

-- Nobody raises their own role: only an administrator makes a teacher.
create function public.set_my_role(p_role text) returns jsonb
language plpgsql security definer set search_path = '' as $$
declare
  saved public.profiles;
begin
  if p_role is null or p_role not in ('student', 'teacher') then
    raise exception '请选择学生或教师' using errcode = '22023';
  end if;
  perform private.take_turns(auth.uid());
  if p_role = 'teacher' and not exists (select from public.profiles where id = auth.uid() and role in ('teacher', 'admin')) then
    raise exception '教师身份由管理员设置' using errcode = '42501';
  end if;
  update public.profiles set role = case role when 'admin' then role else p_role end where id = auth.uid() returning * into saved;
  return to_jsonb(saved);
end $$;

create function public.accept_legal_terms(p_terms_version text, p_privacy_version text, p_cross_border_consent boolean) returns jsonb
language plpgsql security definer set search_path = '' as $$
begin
  perform private.limit_arguments(row(p_terms_version, p_privacy_version), 1000);
  if p_cross_border_consent is distinct from true then
    raise exception '请单独阅读并同意境外处理说明' using errcode = '22023';
  end if;
  insert into public.legal_acceptances (user_id, terms_version, privacy_version, cross_border_consent)
  values (auth.uid(), p_terms_version, p_privacy_version, true) on conflict do nothing;
  return jsonb_build_object('accepted', true);
end $$;

create function public.admin_set_local_ai_access(p_user_id uuid, p_allowed boolean) returns jsonb
language plpgsql security definer set search_path = '' as $$
begin
  if not private.is_admin() then
    raise exception '需要管理员权限' using errcode = '42501';
  end if;
  if p_allowed is null or not exists (select from public.profiles where id = p_user_id) then
    raise exception '请选择有效的账号和权限' using errcode = '22023';
  end if;
  if p_allowed then
    insert into public.user_custom_ai_access (user_id, granted_by) values (p_user_id, auth.uid()) on conflict do nothing;
  else
    delete from public.user_custom_ai_access where user_id = p_user_id;
  end if;
  return jsonb_build_object('user_id', p_user_id, 'allowed', p_allowed);
end $$;

create function public.get_local_ai_access() returns jsonb
language sql stable security definer set search_path = '' as $$
  select jsonb_build_object('user_id', auth.uid(),
    'allowed', private.is_admin() or exists (select from public.user_custom_ai_access where user_id = auth.uid()))
$$;

-- Deleting an account: steps of the function `account-management`, for the service alone. A deletion that breaks off goes on where it stopped.

-- Five tries in a quarter of an hour.
create function public.take_password_try(p_user_id uuid) returns boolean
language sql set search_path = '' as $$
  insert into public.account_password_tries as present (user_id) values (p_user_id)
  on conflict (user_id) do update set
    tries = case when present.since < now() - interval '15 minutes' then 1 else present.tries + 1 end,
    since = case when present.since < now() - interval '15 minutes' then now() else present.since end
  returning tries <= 5
$$;

-- After the right password. Gives the phase that the account's deletion has reached.
create function public.begin_account_deletion(p_user_id uuid, p_requested_by uuid) returns text
language plpgsql security definer set search_path = '' as $$
declare
  reached text;
begin
  delete from public.account_password_tries where user_id = p_requested_by;
  if p_user_id <> p_requested_by and not exists (select from public.profiles where id = p_requested_by and role = 'admin') then
    raise exception '需要管理员权限' using errcode = '42501';
  end if;
  if exists (select from auth.users where id = p_user_id) then
    insert into public.account_deletion_jobs (user_id, requested_by) values (p_user_id, p_requested_by) on conflict do nothing;
  end if;
  select phase into reached from public.account_deletion_jobs where user_id = p_user_id;
  if not found then
    raise exception '目标账号不存在或已注销' using errcode = '22023';
  end if;
  return reached;
end $$;

-- Everything about a person hangs on the account, so that all records go with it at once. Years of answers lie all over the disk: that may
-- take longer than the API gives other procedures.
create function public.finish_account_deletion(p_user_id uuid) returns void
language plpgsql security definer set search_path = '' set statement_timeout = '30s' as $$
begin
  perform private.take_turns(variadic private.learners_from(p_user_id) || p_user_id);
  update public.account_deletion_jobs set phase = 'completed', status = 'completed', completed_at = now() where user_id = p_user_id;
  if not found then
    raise exception '没有这个账号的注销任务' using errcode = '22023';
  end if;
  delete from auth.users where id = p_user_id;
  -- The sign-in service keeps a record of who did what, with their addresses. It has no index and grows with every sign-in: when it has
  -- become too long to be looked through, the account is deleted all the same.
  begin
    delete from auth.audit_log_entries where strpos(payload::text, p_user_id::text) > 0;
  exception when insufficient_privilege or query_canceled then
    raise warning 'The sign-in records of a deleted account were kept: %', sqlerrm;
  end;
end $$;

create function public.admin_list_account_deletions(p_limit integer = 100, p_offset integer = 0)
returns table (id uuid, user_id uuid, target_user_id uuid, phase text, status text, completed_at timestamptz)
language plpgsql stable security definer set search_path = '' as $$
begin
  if not private.is_admin() then
    raise exception '需要管理员权限' using errcode = '42501';
  end if;
  return query select job.id, job.user_id, job.user_id, job.phase, job.status, job.completed_at
  from public.account_deletion_jobs job where job.completed_at is null
  order by job.created_at, job.id limit least(greatest(p_limit, 1), 100) offset greatest(p_offset, 0);
end $$;

grant execute on function public.get_teaching_relationship_rows, public.invite_student, public.respond_to_teacher_invitation,
  public.unlink_teacher_student, public.set_my_role, public.accept_legal_terms, public.admin_set_local_ai_access,
  public.get_local_ai_access, public.admin_list_account_deletions to authenticated;

select private.limit_sizes();
