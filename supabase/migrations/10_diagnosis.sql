-- What a learner's answers show.

-- The caller's wrong first answers of all time, item by item.
create function public.get_word_error_summary(p_limit integer = 100, p_offset integer = 0) returns jsonb
language plpgsql stable security definer set search_path = '' as $$
declare
  page_size integer := least(greatest(coalesce(p_limit, 100), 1), 200);
  start integer := greatest(coalesce(p_offset, 0), 0);
  answer jsonb;
begin
  with answers as (
    select 'word' as content_type, word_id as content_id, first_attempt_correct, created_at from public.learning_events
    where user_id = auth.uid() and voided_at is null
    union all
    select 'phrase', phrase_id, first_attempt_correct, created_at from public.phrase_learning_events
    where user_id = auth.uid() and voided_at is null
    union all
    select 'unmatched', user_entry_id, first_attempt_correct, created_at from public.user_unmatched_learning_events
    where user_id = auth.uid() and voided_at is null and merged_word_id is null and merged_phrase_id is null
  ), items as (
    select content_type, content_id, count(*) filter (where not first_attempt_correct) as wrong_count,
      count(*) filter (where first_attempt_correct) as correct_count,
      max(created_at) filter (where not first_attempt_correct) as last_wrong_at
    from answers group by content_type, content_id having not bool_and(first_attempt_correct)
  ), page as (
    select * from items order by wrong_count desc, last_wrong_at desc, content_type, content_id limit page_size offset start
  )
  select jsonb_build_object(
    'items', coalesce((
      select jsonb_agg(to_jsonb(page) || jsonb_build_object(
          'word', coalesce(word.lemma, phrase.display, entry.input_text),
          'display_text', coalesce(word.lemma, phrase.display, entry.input_text),
          'meaning_zh', coalesce(phrase.meaning_zh,
            (select raw_meaning from public.wordbook_entries where word_id = word.id order by is_primary desc, source_order limit 1),
            item.meaning_zh, ''))
        order by wrong_count desc, last_wrong_at desc, content_type, content_id)
      from page
      left join public.words word on content_type = 'word' and word.id = content_id
      left join public.phrases phrase on content_type = 'phrase' and phrase.id = content_id
      left join public.user_vocabulary_entries entry on content_type = 'unmatched' and entry.id = content_id
      left join private.known_items(auth.uid(), array(select content_id from page where content_type = 'unmatched')) item
        on item.user_entry_id = entry.id
    ), '[]'),
    'offset', start, 'limit', page_size,
    'total_error_words', (select count(*) from items),
    'total_wrong_events', (select coalesce(sum(wrong_count), 0) from items),
    'has_more', (select count(*) from items) > start + page_size,
    'next_offset', case when (select count(*) from items) > start + page_size then start + page_size end
  ) into answer;
  return answer;
end $$;

-- For each word and direction of asking the words that the caller chose instead, those of late first. `p_target_word_ids` lists
-- `target_word_id` and `direction`.
create function public.get_personalized_distractor_context(p_target_word_ids jsonb) returns jsonb
language plpgsql stable security definer set search_path = '' as $$
declare
  answer jsonb;
begin
  if jsonb_typeof(p_target_word_ids) is distinct from 'array' or octet_length(p_target_word_ids::text) > 20000
    or jsonb_array_length(p_target_word_ids) > 64 then
    raise exception '一次最多读取 32 个目标词' using errcode = '22023';
  end if;
  with asked as (
    select distinct (target ->> 'target_word_id')::uuid as word_id, target ->> 'direction' as direction
    from jsonb_array_elements(p_target_word_ids) target
  ), answers as (
    -- Nobody is asked a word more often: who has made up more answers doesn't keep the others waiting.
    select asked.*, latest.* from asked cross join lateral (
      -- Of another kind of content there is none.
      select case when first_clicked_option_word_id ~ '^[0-9a-f]{8}-([0-9a-f]{4}-){3}[0-9a-f]{12}$' then first_clicked_option_word_id::uuid end as chosen,
        presented_distractor_word_ids as presented, first_attempt_correct as correct, created_at
      from public.learning_events event
      where user_id = auth.uid() and event.word_id = asked.word_id and event.direction = asked.direction and voided_at is null
      order by created_at desc limit 100
    ) latest
  ), mixed as (
    select word_id, direction, chosen, count(*) as wrong_count, max(created_at) as last_wrong_at,
      sum(0.5 ^ (greatest(extract(epoch from now() - created_at), 0) / 2592000)) as score
    from answers where not correct and chosen <> word_id
    group by word_id, direction, chosen
  ), ranked as (
    select *, row_number() over (partition by word_id, direction order by score desc, chosen) as place from mixed
  ), shown as (
    select ranked.word_id, ranked.direction, ranked.chosen, max(created_at) as last_shown_at,
      max(created_at) filter (where correct) as last_correct_at, count(*) filter (where correct and created_at > last_wrong_at) as correct_count
    from ranked join answers using (word_id, direction)
    where place <= 12 and (answers.chosen = ranked.chosen or ranked.chosen::text = any (presented))
    group by ranked.word_id, ranked.direction, ranked.chosen
  ), candidates as (
    select ranked.word_id, ranked.direction, jsonb_agg(jsonb_build_object(
      'word_id', word.id, 'lemma', word.lemma, 'normalized_lemma', word.normalized_lemma, 'meaning_zh', entry.raw_meaning,
      'cumulative_wrong_count', wrong_count, 'recent_wrong_score', round(score::numeric, 4), 'last_wrong_at', last_wrong_at,
      'consecutive_correct_count', shown.correct_count, 'last_correct_at', shown.last_correct_at,
      'cooldown_until', shown.last_shown_at + interval '15 minutes', 'updated_at', now()
    ) order by place) as list
    from ranked
    join shown using (word_id, direction, chosen)
    join public.words word on word.id = chosen
    cross join lateral (
      select raw_meaning from public.wordbook_entries where wordbook_entries.word_id = word.id order by is_primary desc, source_order limit 1
    ) entry
    group by ranked.word_id, ranked.direction
  )
  select jsonb_build_object('generated_at', now(), 'targets', coalesce(jsonb_agg(
    jsonb_build_object('target_word_id', word_id, 'direction', direction, 'candidates', list)), '[]'))
  into answer from candidates;
  return answer;
end $$;
grant execute on function public.get_personalized_distractor_context to authenticated;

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
    where first_studied_at is not null
      and greatest(first_studied_at, last_reviewed_at, actual_reviewed_at, next_due_at) >= p_day_start + interval '1 day'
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
    from public.study_daily daily where user_id = p_owner and private.has_studied(daily)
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

grant execute on function public.get_word_error_summary, public.get_personalized_distractor_context, public.get_learning_diagnosis_facts
  to authenticated;
