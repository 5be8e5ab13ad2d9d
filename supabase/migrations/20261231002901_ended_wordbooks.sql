-- What a teacher has set of a word book ends with the link, also when another teacher follows: nobody else could end it. The student may
-- go on with the book.
create function private.end_wordbook_assignments() returns trigger
language plpgsql security definer set search_path = '' as $$
begin
  update public.user_wordbook_assignments set status = 'expired', updated_at = now()
  where student_id = old.student_id and teacher_id = old.teacher_id and status = 'active';
  return null;
end $$;
create trigger end_wordbook_assignments after delete on public.teacher_student_assignments
  for each row execute function private.end_wordbook_assignments();
create trigger replace_wordbook_assignments after update on public.teacher_student_assignments
  for each row when (old.teacher_id <> new.teacher_id) execute function private.end_wordbook_assignments();
