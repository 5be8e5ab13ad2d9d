-- The live classroom: which classes were held, with whom, and who was there. Only the function `word-coaching` reaches it.

create table public.classes (
  id uuid primary key default gen_random_uuid(),
  teacher_id uuid not null references public.profiles (id) on delete cascade,
  -- A teacher who never heard that the class has begun starts it again, with the same id.
  request_id uuid,
  started_at timestamptz not null default now(),
  -- When the teacher's page was last heard of.
  seen_at timestamptz not null default now(),
  ended_at timestamptz
);
create index classes_teacher on public.classes (teacher_id, started_at desc);
create table public.class_students (
  class_id uuid not null references public.classes (id) on delete cascade,
  student_id uuid not null references public.profiles (id) on delete cascade,
  joined_at timestamptz,
  primary key (class_id, student_id)
);
create index class_students_student on public.class_students (student_id);

alter table public.classes enable row level security;
alter table public.class_students enable row level security;

-- A class whose teacher hasn't been heard of for five minutes was over when that began, or when the last student came. A page that has lost
-- its line tries to get it back for two, and was heard of up to one before: then its teacher still has time to come back.
create function private.class_end(p_class public.classes) returns timestamptz
language sql stable set search_path = '' as $$
  select case when p_class.ended_at is null and p_class.seen_at < now() - interval '5 minutes'
    then greatest(p_class.seen_at, (select max(joined_at) from public.class_students where class_id = p_class.id)) else p_class.ended_at end
$$;

-- The running class, for its teacher and for students who are still the teacher's. Anybody else is refused.
create function private.open_class(p_user uuid, p_class uuid) returns public.classes
language plpgsql stable set search_path = '' as $$
declare
  found_class public.classes;
begin
  select * into found_class from public.classes class where id = p_class and (
    (teacher_id = p_user and exists (select from public.profiles where id = p_user and role in ('teacher', 'admin')))
    or (p_user = any (private.students(teacher_id))
      and exists (select from public.class_students where class_id = p_class and student_id = p_user))
  ) and private.class_end(class) is null;
  if not found then
    raise exception '课堂已结束' using errcode = '42501';
  end if;
  return found_class;
end $$;

-- Begins a class and ends the teacher's last one. When its page had gone without a word, that one was over when it was last heard of.
create function public.start_class(p_teacher uuid, p_students uuid[], p_request_id uuid = null) returns jsonb
language plpgsql set search_path = '' as $$
declare
  begun uuid;
  past uuid[] := '{}';
begin
  if not exists (select from public.profiles where id = p_teacher and role in ('teacher', 'admin')) then
    raise exception '只有教师可以开课' using errcode = '42501';
  end if;
  if cardinality(p_students) not between 1 and 10 or not p_students <@ private.students(p_teacher) then
    raise exception '只能给自己的学生上课，每班最多 10 人' using errcode = '42501';
  end if;
  -- Two starts at once follow each other.
  perform private.take_turns(p_teacher);
  select id into begun from public.classes class
  where teacher_id = p_teacher and request_id = p_request_id and private.class_end(class) is null;
  if not found then
    with ended as (
      update public.classes class set ended_at = coalesce(private.class_end(class), now()) where teacher_id = p_teacher and ended_at is null
      returning id
    )
    select coalesce(array_agg(id), '{}') into past from ended;
    insert into public.classes (teacher_id, request_id) values (p_teacher, p_request_id) returning id into begun;
  end if;
  delete from public.class_students where class_id = begun and student_id <> all (p_students);
  insert into public.class_students (class_id, student_id) select distinct begun, unnest(p_students) on conflict do nothing;
  return jsonb_build_object('classId', begun, 'past', past);
end $$;

-- The class in which somebody is awaited: a student, or the teacher whose line was lost, who also learns whom it is for.
create function public.find_class(p_user uuid) returns jsonb
language sql stable set search_path = '' as $$
  select jsonb_strip_nulls(jsonb_build_object('classId', class.id, 'students', case when class.teacher_id = p_user then (
    select jsonb_agg(student_id) from public.class_students where class_id = class.id
  ) end))
  from public.classes class
  where class.id in (
    select id from public.classes where teacher_id = p_user union all select class_id from public.class_students where student_id = p_user
  ) and private.class_end(class) is null and (class.teacher_id = p_user or p_user = any (private.students(class.teacher_id)))
  order by class.started_at desc limit 1
$$;

-- Who enters, and as what.
create function public.enter_class(p_user uuid, p_class uuid) returns jsonb
language sql stable set search_path = '' as $$
  select jsonb_build_object('teaching', class.teacher_id = p_user, 'name', coalesce(nullif(display_name, ''), split_part(email, '@', 1)))
  from private.open_class(p_user, p_class) class, public.profiles where profiles.id = p_user
$$;

-- Somebody's page is still in the class. A student's first time in it counts as attendance. A teacher's page learns who may be there: all
-- others have to go, whether they are the teacher's students no more or have no account any longer.
create function public.attend_class(p_user uuid, p_class uuid, p_joined boolean) returns uuid[]
language plpgsql set search_path = '' as $$
declare
  class public.classes := private.open_class(p_user, p_class);
begin
  if class.teacher_id = p_user then
    update public.classes set seen_at = now() where id = class.id;
    return array(select student_id from public.class_students where class_id = class.id and student_id = any (private.students(p_user)));
  elsif p_joined then
    update public.class_students set joined_at = now() where class_id = class.id and student_id = p_user and joined_at is null;
  end if;
  return null;
end $$;

create function public.end_class(p_teacher uuid, p_class uuid) returns void
language plpgsql set search_path = '' as $$
begin
  update public.classes class set ended_at = coalesce(private.class_end(class), now()) where id = p_class and teacher_id = p_teacher;
  if not found then
    raise exception '只有老师可以下课' using errcode = '42501';
  end if;
end $$;

-- Twenty past classes, the latest first: of a teacher those that were given, with who came; of a student those that were meant for them.
create function public.get_classes(p_user uuid, p_offset integer) returns jsonb
language sql stable set search_path = '' as $$
  select coalesce(jsonb_agg(jsonb_strip_nulls(jsonb_build_object(
    'size', (select count(*) from public.class_students where class_id = class.id),
    'attended', (select count(joined_at) from public.class_students where class_id = class.id),
    'attendeeNames', case when class.teacher_id = p_user then (
      select coalesce(jsonb_agg(coalesce(nullif(display_name, ''), split_part(email, '@', 1)) order by joined_at), '[]')
      from public.class_students join public.profiles on id = student_id where class_id = class.id and joined_at is not null
    ) end,
    'teacherName', (select coalesce(nullif(display_name, ''), split_part(email, '@', 1)) from public.profiles where id = class.teacher_id),
    'joinedAt', (select joined_at from public.class_students where class_id = class.id and student_id = p_user),
    'startedAt', class.started_at,
    'endedAt', private.class_end(class),
    'active', private.class_end(class) is null
  )) order by class.started_at desc), '[]')
  from (
    select * from public.classes
    where teacher_id = p_user or id in (select class_id from public.class_students where student_id = p_user)
    order by started_at desc limit 20 offset greatest(p_offset, 0)
  ) class
$$;

select private.limit_sizes();
