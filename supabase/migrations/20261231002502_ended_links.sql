-- Nobody could end the tasks of a teacher who no longer teaches the student: they end with the link. A new teacher takes them over.
create function private.end_tasks() returns trigger
language plpgsql security definer set search_path = '' as $$
begin
  update public.learning_tasks set status = 'cancelled'
  where student_id = old.student_id and teacher_id = old.teacher_id and status = 'active';
  return null;
end $$;
create trigger end_tasks after delete on public.teacher_student_assignments for each row execute function private.end_tasks();

-- A link stays while its teacher gives something, or that would not end with it. People first, as whoever deletes an account has them.
create function private.hold_link() returns trigger
language plpgsql security definer set search_path = '' as $$
begin
  perform from public.profiles where id in (new.student_id, new.teacher_id) order by id for key share;
  perform from public.teacher_student_assignments where student_id = new.student_id and teacher_id = new.teacher_id for share;
  if not found and auth.uid() is not null and not private.is_admin() then
    raise exception '只能布置给自己的学生' using errcode = '42501';
  end if;
  return new;
end $$;
create trigger hold_link before insert on public.learning_tasks for each row execute function private.hold_link();
create trigger hold_link before insert on public.user_wordbook_assignments for each row execute function private.hold_link();
