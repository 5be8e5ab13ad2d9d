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

-- It is completed when the first day of every entry is behind the student or the entry is known, in whatever book that was learned. One
-- that is just being changed waits for the next answer: to wait for it here could lock out whoever deletes the book.
create function private.complete_wordbook_assignments() returns trigger
language plpgsql security definer set search_path = '' as $$
begin
  update public.user_wordbook_assignments set status = 'completed', updated_at = now()
  where id in (
    select given.id from public.user_wordbook_assignments given
    where given.student_id in (select user_id from changed) and given.status = 'active'
      and exists (select from public.user_wordbook_revision_items where revision_id = given.revision_id)
      and not exists (
        select from public.user_wordbook_revision_items item
        join public.user_vocabulary_entries entry on entry.id = item.user_entry_id
        cross join lateral private.counts_for(item, entry) target
        where item.revision_id = given.revision_id
          and not private.has_learned(given.student_id, target.word_id, target.phrase_id, target.user_entry_id)
          and not private.is_known(given.student_id, target.word_id, target.phrase_id, target.user_entry_id)
      )
    for update skip locked
  );
  return null;
end $$;

-- Whether the first day of what an entry counts for is behind the learner.
create function private.has_learned(p_owner uuid, p_word_id uuid, p_phrase_id uuid, p_entry_id uuid) returns boolean
language sql stable return case
  when p_word_id is not null then exists (
    select from public.user_word_progress where user_id = p_owner and word_id = p_word_id
      and day0_pass1_completed and day0_pass2_completed and day0_pass3_completed)
  when p_phrase_id is not null then exists (
    select from public.user_phrase_progress where user_id = p_owner and phrase_id = p_phrase_id
      and day0_pass1_completed and day0_pass2_completed and day0_pass3_completed)
  else exists (
    select from public.user_unmatched_word_progress where user_id = p_owner and user_entry_id = p_entry_id
      and day0_pass1_completed and day0_pass2_completed and day0_pass3_completed)
end;

-- The same of many learners and items at once, and which of them are mastered. Without a row, neither is so.
create function private.achieved(p_learners uuid[], p_items uuid[])
returns table (user_id uuid, item_id uuid, learned boolean, mastered boolean)
language sql stable set search_path = '' as $$
  select user_id, item_id, bool_or(learned), bool_or(mastered)
  from (
    select user_id, word_id as item_id, day0_pass1_completed and day0_pass2_completed and day0_pass3_completed as learned,
      mastery_stage = 'mastered' as mastered
    from public.user_word_progress where user_id = any (p_learners) and word_id = any (p_items)
    union all
    select user_id, phrase_id, day0_pass1_completed and day0_pass2_completed and day0_pass3_completed, mastery_stage = 'mastered'
    from public.user_phrase_progress where user_id = any (p_learners) and phrase_id = any (p_items)
    union all
    select user_id, user_entry_id, day0_pass1_completed and day0_pass2_completed and day0_pass3_completed, mastery_stage = 'mastered'
    from public.user_unmatched_word_progress where user_id = any (p_learners) and user_entry_id = any (p_items)
    union all
    select user_id, word_id, true, true from public.user_word_marks
    where user_id = any (p_learners) and word_id = any (p_items) and is_mastered_override
    union all
    select user_id, phrase_id, true, true from public.user_phrase_marks
    where user_id = any (p_learners) and phrase_id = any (p_items) and is_mastered_override
    union all
    select user_id, user_entry_id, true, true from public.user_unmatched_marks
    where user_id = any (p_learners) and user_entry_id = any (p_items) and is_mastered_override
  ) achievement
  group by user_id, item_id
$$;

do $$
declare
  learned text;
  event text;
begin
  foreach learned in array array['user_word_progress', 'user_phrase_progress', 'user_unmatched_word_progress',
    'user_word_marks', 'user_phrase_marks', 'user_unmatched_marks'] loop
    foreach event in array array['insert', 'update'] loop
      execute format('create trigger complete_wordbook_assignments_%1$s after %1$s on public.%2$I referencing new table as changed
        for each statement execute function private.complete_wordbook_assignments()', event, learned);
    end loop;
  end loop;
end $$;
