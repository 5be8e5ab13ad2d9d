-- Somebody's page is still in the class. A student's first time in it counts as attendance. A teacher's page learns who was chosen and is
-- no longer the teacher's student: they have to go.
drop function public.attend_class(uuid, uuid, boolean);
create function public.attend_class(p_user uuid, p_class uuid, p_joined boolean) returns uuid[]
language plpgsql set search_path = '' as $$
declare
  class public.classes := private.open_class(p_user, p_class);
begin
  if class.teacher_id = p_user then
    update public.classes set seen_at = now() where id = class.id;
    return array(select student_id from public.class_students where class_id = class.id and student_id <> all (private.students(p_user)));
  elsif p_joined then
    update public.class_students set joined_at = now() where class_id = class.id and student_id = p_user and joined_at is null;
  end if;
  return '{}';
end $$;
