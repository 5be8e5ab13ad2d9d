-- Nobody could end the tasks of a teacher who no longer teaches the student: they end with the link. A new teacher takes them over.
create function private.end_tasks() returns trigger
language plpgsql security definer set search_path = '' as $$
begin
  update public.learning_tasks set status = 'cancelled'
  where student_id = old.student_id and teacher_id = old.teacher_id and status = 'active';
  return null;
end $$;
create trigger end_tasks after delete on public.teacher_student_assignments for each row execute function private.end_tasks();
