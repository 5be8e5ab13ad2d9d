-- Begins a class and ends the teacher's last one. When its page had gone without a word, that one was over when it was last heard of.
create or replace function public.start_class(p_teacher uuid, p_students uuid[]) returns jsonb
language plpgsql set search_path = '' as $$
declare
  begun uuid;
  past uuid[];
begin
  if not exists (select from public.profiles where id = p_teacher and role in ('teacher', 'admin')) then
    raise exception '只有教师可以开课' using errcode = '42501';
  end if;
  if cardinality(p_students) not between 1 and 10 or not p_students <@ private.students(p_teacher) then
    raise exception '只能给自己的学生上课，每班最多 10 人' using errcode = '42501';
  end if;
  -- Two starts at once follow each other.
  perform from public.profiles where id = p_teacher for update;
  with ended as (
    update public.classes class set ended_at = coalesce(private.class_end(class), now()) where teacher_id = p_teacher and ended_at is null
    returning id
  )
  select coalesce(array_agg(id), '{}') into past from ended;
  insert into public.classes (teacher_id) values (p_teacher) returning id into begun;
  insert into public.class_students (class_id, student_id) select distinct begun, unnest(p_students);
  return jsonb_build_object('classId', begun, 'past', past);
end $$;
