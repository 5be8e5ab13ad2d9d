-- Tells besides how many wrong answers are now among the words that need work: what its learner has marked as known never is.
create or replace function private.assessment_result(p_assessment public.dictation_assessments) returns jsonb
language sql stable set search_path = '' as $$
  select jsonb_build_object('assessment_id', p_assessment.id, 'id', p_assessment.id, 'status', p_assessment.status,
    'submitted_at', p_assessment.submitted_at, 'item_count', p_assessment.correct_count + p_assessment.wrong_count,
    'correct_count', p_assessment.correct_count, 'wrong_count', p_assessment.wrong_count,
    'score_percent', private.assessment_score(p_assessment), 'weak_count', (
      select count(*)
      from public.dictation_mistakes
      join public.dictation_paper_items item on item.id = paper_item_id
      left join public.user_vocabulary_entries entry on entry.id = item.user_entry_id
      left join public.user_word_marks word
        on word.user_id = p_assessment.user_id and word.word_id = coalesce(item.word_id, entry.matched_word_id)
      left join public.user_phrase_marks phrase on phrase.user_id = p_assessment.user_id and phrase.phrase_id = entry.matched_phrase_id
      left join public.user_unmatched_marks own on own.user_id = p_assessment.user_id and own.user_entry_id = entry.id
      where assessment_id = p_assessment.id and coalesce(item.word_id, entry.id) is not null
        and not coalesce(word.is_mastered_override, phrase.is_mastered_override, own.is_mastered_override, false)
    ))
$$;
