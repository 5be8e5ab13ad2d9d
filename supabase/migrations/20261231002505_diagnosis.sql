-- What a learner's answers show: how often each direction is right, which words keep going wrong, what is overdue. The page makes
-- sentences of it and trains the words that are named.

-- Reviews that earlier study days have left. They are those of the learner's own lists: without what is marked as known, and without
-- what lies outside the review-history window.
create function private.overdue_reviews(p_owner uuid, p_day_start timestamptz) returns jsonb
language sql stable set search_path = '' as $$
  with studied as (
    select p.first_studied_at, p.last_reviewed_at, p.actual_reviewed_at, p.next_due_at, p.review_stage, p.learning_stage
    from public.user_word_progress p left join public.user_word_marks mark using (user_id, word_id)
    where user_id = p_owner and mark.is_mastered_override is not true
    union all
    select p.first_studied_at, p.last_reviewed_at, p.actual_reviewed_at, p.next_due_at, p.review_stage, p.learning_stage
    from public.user_phrase_progress p left join public.user_phrase_marks mark using (user_id, phrase_id)
    where user_id = p_owner and mark.is_mastered_override is not true
    union all
    select p.first_studied_at, p.last_reviewed_at, p.actual_reviewed_at, p.next_due_at, p.review_stage, p.learning_stage
    from public.user_unmatched_word_progress p left join public.user_unmatched_marks mark using (user_id, user_entry_id)
    where user_id = p_owner and p.merged_at is null and mark.is_mastered_override is not true
  ), reviews as (
    -- The first review comes a day after the first study, whatever its time says.
    select greatest(next_due_at, case when learning_stage = 'review' and review_stage = 0 and actual_reviewed_at is null
      then first_studied_at + interval '1 day' end) as due_at
    from studied
    where first_studied_at is not null and greatest(first_studied_at, last_reviewed_at, actual_reviewed_at) >= p_day_start + interval '1 day'
      - make_interval(days => coalesce((select coalesce(nullif(review_history_days, 0), 36500) from public.user_settings where user_id = p_owner), 60))
  )
  select jsonb_build_object('total_count', count(*) filter (where due_at < p_day_start),
    'over_7_days_count', count(*) filter (where due_at < p_day_start - interval '7 days'))
  from reviews
$$;

-- On how many days the learner has studied, and on how many on end: up to `p_today`, or to the day before while that one has nothing yet.
create function private.study_continuity(p_owner uuid, p_today date) returns jsonb
language sql stable set search_path = '' as $$
  with active as (
    -- Days on end have the same `run`.
    select study_date, study_date - (row_number() over (order by study_date))::integer as run
    from public.study_daily
    where user_id = p_owner and greatest(new_words, reviewed_words, total_actions, study_seconds,
      new_phrases, reviewed_phrases, phrase_total_actions, phrase_study_seconds) > 0
  )
  select jsonb_build_object('total_active_days', count(*), 'current_streak_days', count(*) filter (where study_date <= p_today and run = (
    select run from active where study_date in (p_today, p_today - 1) order by study_date desc limit 1)))
  from active
$$;

-- The caller's facts. A study day begins at four o'clock on the learner's own clock: the device names the day and its beginning.
-- Without them they are those of China.
create function public.get_learning_diagnosis_facts(p_study_day date default null, p_day_start timestamptz default null) returns jsonb
language plpgsql stable security definer set search_path = '' as $$
declare
  owner uuid := auth.uid();
  today date := coalesce(p_study_day, (now() at time zone 'Asia/Shanghai' - interval '4 hours')::date);
  day_start timestamptz := coalesce(p_day_start, (today + time '04:00') at time zone 'Asia/Shanghai');
  facts jsonb;
begin
  with answers as (
    select direction, first_attempt_correct as correct, response_time_ms as time
    from public.learning_events where user_id = owner and voided_at is null
    union all
    select direction, first_attempt_correct, response_time_ms
    from public.phrase_learning_events where user_id = owner and voided_at is null
    union all
    select direction, first_attempt_correct, response_time_ms
    from public.user_unmatched_learning_events
    where user_id = owner and voided_at is null and merged_word_id is null and merged_phrase_id is null
  ), times as (
    -- Nobody thinks about a question for longer than a minute: the device lay aside.
    select count(*) as count, round(avg(time)) as average from answers where time between 1 and 60000
  ), directions as (
    select asked.direction, count(correct) as total, count(*) filter (where correct) as correct,
      100.0 * count(*) filter (where correct) / nullif(count(correct), 0) as accuracy
    from unnest(array['en_to_zh', 'zh_to_en']) asked (direction) left join answers using (direction)
    group by asked.direction
  ), weaker as (
    select direction from directions order by accuracy, direction desc limit 1
  ), words as materialized (
    -- Words that went wrong. Those that the learner has marked as known are left in peace.
    select mistaken.*, word.lemma as word, entry.raw_meaning as meaning_zh
    from (
      select word_id, count(*) filter (where not first_attempt_correct) as wrong,
        count(*) filter (where not first_attempt_correct and created_at >= day_start - interval '6 days') as wrong_7d,
        count(*) filter (where not first_attempt_correct and direction = 'en_to_zh') as wrong_en,
        count(*) filter (where not first_attempt_correct and direction = 'zh_to_en') as wrong_zh,
        max(created_at) filter (where not first_attempt_correct) as wrong_at, max(created_at) as answered_at
      from public.learning_events where user_id = owner and voided_at is null group by word_id
    ) mistaken
    join public.words word on word.id = word_id
    cross join lateral (
      select raw_meaning from public.wordbook_entries where wordbook_entries.word_id = word.id order by is_primary desc, source_order limit 1
    ) entry
    where wrong > 0 and not exists (
      select from public.user_word_marks mark where mark.user_id = owner and mark.word_id = word.id and is_mastered_override)
  ), repeated as (
    select *, row_number() over (order by wrong_7d desc, wrong_at desc, word_id) as place from words where wrong_7d >= 2
  ), stubborn as (
    select words.*, row_number() over (order by wrong desc, wrong_at desc, word_id) as place
    from words join public.user_word_progress progress using (word_id)
    where progress.user_id = owner and wrong >= 5 and mastery_stage <> 'mastered'
  ), confused as (
    select words.*, other.lemma as selected_word, count, row_number() over (order by count desc, last desc, word_id, other.id) as place
    from (
      select word_id, first_clicked_option_word_id as chosen, count(*) as count, max(created_at) as last
      from public.learning_events where user_id = owner and voided_at is null and not first_attempt_correct
      group by word_id, chosen having count(*) >= 2
    ) mixed
    join words using (word_id)
    join public.words other on other.id::text = chosen and other.id <> word_id
  ), named as (
    -- Those that the page shows: of the last two lists the first six.
    select word_id, min(place) as place from (
      select word_id, place from repeated
      union all select word_id, place from stubborn where place <= 6
      union all select word_id, place from confused where place <= 6
    ) lists group by word_id
  ), trained as (
    select word_id, case when wrong_en > wrong_zh then 'en_to_zh' when wrong_zh > wrong_en then 'zh_to_en' else weaker.direction end as direction, place
    from (
      select word_id, place from named
      union all
      -- Nothing has gone wrong twice: what went wrong last.
      select word_id, row_number() over (order by wrong_at desc, word_id) from words where wrong_at = answered_at and not exists (select from named)
    ) chosen join words using (word_id) cross join weaker
    order by place, wrong desc, word_id limit 50
  )
  select jsonb_build_object(
    'has_learning_data', exists (select from answers),
    'history', jsonb_build_object('event_count', (select count(*) from answers)),
    'directions', (
      select jsonb_object_agg(direction, jsonb_build_object('total_count', total, 'correct_count', correct, 'wrong_count', total - correct,
        'accuracy_percent', round(accuracy, 2))) || jsonb_build_object('en_minus_zh_gap_pp',
        round(sum(case direction when 'en_to_zh' then accuracy else -accuracy end) filter (where accuracy is not null), 2))
      from directions),
    'response_time', (select jsonb_build_object('answered_count', count, 'average_ms', average) from times),
    'repeated_errors', (
      select jsonb_build_object('word_count_7d', count(*), 'wrong_event_count_7d', coalesce(sum(wrong_7d), 0), 'words', coalesce(jsonb_agg(
        jsonb_build_object('word_id', word_id, 'word', word, 'meaning_zh', meaning_zh, 'wrong_7d', wrong_7d) order by place), '[]'))
      from repeated),
    'stubborn_words', (
      select coalesce(jsonb_agg(
        jsonb_build_object('word_id', word_id, 'word', word, 'meaning_zh', meaning_zh, 'wrong_all_time', wrong) order by place), '[]')
      from stubborn),
    'confusion_pairs', (
      select coalesce(jsonb_agg(jsonb_build_object('word_id', word_id, 'target_word', word, 'meaning_zh', meaning_zh,
        'selected_word', selected_word, 'wrong_count', count) order by place), '[]')
      from confused where place <= 20),
    'overdue', private.overdue_reviews(owner, day_start),
    'continuity', private.study_continuity(owner, today),
    'self_assessment_errors', jsonb_build_object('by_type', (
      select coalesce(jsonb_agg(jsonb_build_object('error_type', error_type, 'count', count) order by count desc, error_type), '[]')
      from (
        select error_type, count(*) as count
        from public.dictation_mistakes mistake join public.dictation_assessments assessment on assessment.id = assessment_id
        where user_id = owner and status = 'submitted' group by error_type
      ) mistakes)),
    -- The weaker direction comes first.
    'training_recommendations', (
      select coalesce(jsonb_agg(jsonb_build_object('word_id', word_id, 'direction', trained.direction)
        order by trained.direction <> weaker.direction, place, word_id), '[]')
      from trained cross join weaker)
  ) into facts;
  return facts;
end $$;
grant execute on function public.get_learning_diagnosis_facts to authenticated;
