-- What a student has learned of the word books that were assigned, entry by entry.
create function public.get_student_assigned_wordbook_progress(p_student_id uuid)
returns table (student_id uuid, assignment_id uuid, assignment jsonb, wordbook jsonb, revision_item_id uuid, content_type text,
  content_id uuid, progress jsonb, is_mastered_override boolean)
language plpgsql stable security definer set search_path = '' as $$
#variable_conflict use_column
begin
  perform private.require_reader(p_student_id);
  return query
  select given.student_id, given.id, to_jsonb(given),
    jsonb_build_object('id', book.id, 'revision_id', revision.id, 'title', coalesce(revision.title_snapshot, book.title),
      'version_no', revision.version_no),
    item.revision_item_id, item.content_type, item.content_id, to_jsonb(learned), coalesce(mark.is_mastered_override, false)
  from public.user_wordbook_assignments given
  join public.user_wordbook_revisions revision on revision.id = given.revision_id
  join public.user_wordbooks book on book.id = revision.wordbook_id
  left join lateral (
    select entry.id as revision_item_id, coalesce(target.word_id, target.phrase_id, target.user_entry_id) as content_id,
      case when target.word_id is not null then 'word' when target.phrase_id is not null then 'phrase' else 'unmatched' end as content_type
    from public.user_wordbook_revision_items entry
    join public.user_vocabulary_entries now on now.id = entry.user_entry_id
    cross join lateral private.counts_for(entry, now) target
    where entry.revision_id = given.revision_id
  ) item on true
  left join lateral (
    select user_id, status, mastery_stage, learning_stage, day0_pass1_completed, day0_pass2_completed, day0_pass3_completed, review_stage,
      relearning_step, last_result, first_studied_at, last_attempt_at, last_reviewed_at, actual_reviewed_at, next_due_at,
      scheduler_schema_version
    from public.user_word_progress where content_type = 'word' and user_id = p_student_id and word_id = content_id
    union all
    select user_id, null, mastery_stage, learning_stage, day0_pass1_completed, day0_pass2_completed, day0_pass3_completed, review_stage,
      relearning_step, last_result, first_studied_at, last_attempt_at, last_reviewed_at, actual_reviewed_at, next_due_at,
      scheduler_schema_version
    from public.user_phrase_progress where content_type = 'phrase' and user_id = p_student_id and phrase_id = content_id
    union all
    select user_id, status, mastery_stage, learning_stage, day0_pass1_completed, day0_pass2_completed, day0_pass3_completed, review_stage,
      relearning_step, last_result, first_studied_at, last_attempt_at, last_reviewed_at, actual_reviewed_at, next_due_at,
      scheduler_schema_version
    from public.user_unmatched_word_progress where content_type = 'unmatched' and user_id = p_student_id and user_entry_id = content_id
  ) learned on true
  left join lateral (
    select is_mastered_override from public.user_word_marks
    where content_type = 'word' and user_id = p_student_id and word_id = content_id
    union all
    select is_mastered_override from public.user_phrase_marks
    where content_type = 'phrase' and user_id = p_student_id and phrase_id = content_id
    union all
    select is_mastered_override from public.user_unmatched_marks
    where content_type = 'unmatched' and user_id = p_student_id and user_entry_id = content_id
  ) mark on true
  where given.student_id = p_student_id;
end $$;

grant execute on function public.get_student_assigned_wordbook_progress to authenticated;
