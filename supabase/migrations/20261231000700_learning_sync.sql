-- What devices send and ask when they bring learning records together. Everything may arrive twice.

-- A count that a device sent. One beyond reason, as a wrong clock makes it, must not hold up the rest.
create function private.counted(p_counts jsonb, p_name text) returns integer
language plpgsql immutable set search_path = '' as $$
begin
  return least(greatest(round((p_counts ->> p_name)::numeric), 0), 100000000);
end $$;

-- Adds what a device counted since its last increment to the caller's day, once for each batch id. `p_floor` is what the day must
-- reach at least, `p_snapshot` the day as the device sees it. The service itself, which is nobody, names the learner.
create function private.add_to_day(p_batch_id text, p_study_date date, p_delta jsonb, p_floor jsonb, p_snapshot jsonb, p_book_delta jsonb,
  p_book_floor jsonb, p_reset_at timestamptz, p_owner uuid = null) returns jsonb
language plpgsql security definer set search_path = '' as $$
declare
  owner uuid := coalesce(auth.uid(), p_owner);
  snapshot_at timestamptz := coalesce((p_snapshot ->> 'updated_at')::timestamptz, '-infinity');
  snapshot_planned_at timestamptz := coalesce((p_snapshot ->> 'planned_at')::timestamptz, '-infinity');
  day public.study_daily;
begin
  perform private.limit_arguments(row(p_batch_id, p_delta, p_floor, p_snapshot, p_book_delta, p_book_floor), 200000);
  if coalesce(p_batch_id, '') = '' or p_study_date is null then
    raise exception '学习统计缺少批次或日期' using errcode = '22023';
  end if;
  perform private.take_turns(owner);
  -- Counts from before a reset hold what the reset removed: the device must first take the new history.
  perform from public.learning_history_resets where user_id = owner and reset_at > coalesce(p_reset_at, '-infinity') for share;
  if found then
    raise exception '学习记录已更新，请重新同步' using errcode = 'PT409';
  end if;

  insert into public.study_daily (user_id, study_date) values (owner, p_study_date) on conflict do nothing;
  select * into day from public.study_daily where user_id = owner and study_date = p_study_date for update;
  insert into public.study_daily_batches as applied values (owner, p_study_date, array[private.batch_mark(p_batch_id)])
  on conflict (user_id, study_date) do update set batches = applied.batches || excluded.batches where not applied.batches @> excluded.batches;
  if found then
    -- Counted before the statement: within it, Postgres would plan it anew for each device's counts.
    day.study_seconds := greatest(day.study_seconds, private.counted(p_floor, 'study_seconds')) + private.counted(p_delta, 'study_seconds');
    day.phrase_study_seconds := greatest(day.phrase_study_seconds, private.counted(p_floor, 'phrase_study_seconds'))
      + private.counted(p_delta, 'phrase_study_seconds');
    day.total_actions := greatest(day.total_actions, private.counted(p_floor, 'total_actions')) + private.counted(p_delta, 'total_actions');
    day.correct_answers := greatest(day.correct_answers, private.counted(p_floor, 'correct_answers'))
      + private.counted(p_delta, 'correct_answers');
    day.wrong_answers := greatest(day.wrong_answers, private.counted(p_floor, 'wrong_answers')) + private.counted(p_delta, 'wrong_answers');
    day.phrase_total_actions := greatest(day.phrase_total_actions, private.counted(p_floor, 'phrase_total_actions'))
      + private.counted(p_delta, 'phrase_total_actions');
    day.phrase_correct_answers := greatest(day.phrase_correct_answers, private.counted(p_floor, 'phrase_correct_answers'))
      + private.counted(p_delta, 'phrase_correct_answers');
    day.phrase_wrong_answers := greatest(day.phrase_wrong_answers, private.counted(p_floor, 'phrase_wrong_answers'))
      + private.counted(p_delta, 'phrase_wrong_answers');
    day.new_words := greatest(day.new_words, private.counted(p_snapshot, 'new_words'));
    day.reviewed_words := greatest(day.reviewed_words, private.counted(p_snapshot, 'reviewed_words'));
    day.new_phrases := greatest(day.new_phrases, private.counted(p_snapshot, 'new_phrases'));
    day.reviewed_phrases := greatest(day.reviewed_phrases, private.counted(p_snapshot, 'reviewed_phrases'));
    -- The last plan stands, though a device that doesn't know of it goes on learning. Without any, the newest snapshot tells the target.
    if (snapshot_planned_at, snapshot_at)
      >= (coalesce(day.planned_at, '-infinity'), coalesce(day.client_state_updated_at, '-infinity')) then
      day.target_new := private.counted(p_snapshot, 'target_new');
      day.planned_at := nullif(snapshot_planned_at, '-infinity');
    end if;
    -- The totals by stage are states as well, not counts: the newest snapshot has them.
    if snapshot_at >= coalesce(day.client_state_updated_at, '-infinity') then
      day.mastered_words := private.counted(p_snapshot, 'mastered_words');
      day.fuzzy_words := private.counted(p_snapshot, 'fuzzy_words');
      day.unknown_words := private.counted(p_snapshot, 'unknown_words');
      -- A device that knows of no new words can't tell whose they are.
      if private.counted(p_snapshot, 'new_words') + private.counted(p_snapshot, 'new_phrases') > 0 then
        day.task_new := private.counted(p_snapshot, 'task_new');
      end if;
      day.client_state_updated_at := nullif(snapshot_at, '-infinity');
    end if;
    update public.study_daily set
      study_seconds = day.study_seconds, phrase_study_seconds = day.phrase_study_seconds, total_actions = day.total_actions,
      correct_answers = day.correct_answers, wrong_answers = day.wrong_answers, phrase_total_actions = day.phrase_total_actions,
      phrase_correct_answers = day.phrase_correct_answers, phrase_wrong_answers = day.phrase_wrong_answers, new_words = day.new_words,
      reviewed_words = day.reviewed_words, new_phrases = day.new_phrases, reviewed_phrases = day.reviewed_phrases,
      target_new = day.target_new, task_new = day.task_new, planned_at = day.planned_at, mastered_words = day.mastered_words, fuzzy_words = day.fuzzy_words,
      unknown_words = day.unknown_words, client_state_updated_at = day.client_state_updated_at
    where user_id = owner and study_date = p_study_date returning * into day;

    -- Time in the learner's own and assigned word books; books that are gone are passed over.
    if coalesce(p_book_delta, '{}') <> '{}' or coalesce(p_book_floor, '{}') <> '{}' then
      insert into public.user_wordbook_study_time as present (user_id, wordbook_id, study_date, study_seconds, phrase_study_seconds)
      select owner, book, p_study_date,
        private.counted(p_book_floor -> book::text, 'study_seconds') + private.counted(p_book_delta -> book::text, 'study_seconds'),
        private.counted(p_book_floor -> book::text, 'phrase_study_seconds')
          + private.counted(p_book_delta -> book::text, 'phrase_study_seconds')
      from (select distinct unnest(private.own_wordbooks() || private.assigned_wordbooks()) as book) books
      where p_book_delta ? book::text or p_book_floor ? book::text
      on conflict (user_id, wordbook_id, study_date) do update set
        study_seconds = greatest(present.study_seconds, private.counted(p_book_floor -> excluded.wordbook_id::text, 'study_seconds'))
          + private.counted(p_book_delta -> excluded.wordbook_id::text, 'study_seconds'),
        phrase_study_seconds = greatest(present.phrase_study_seconds,
          private.counted(p_book_floor -> excluded.wordbook_id::text, 'phrase_study_seconds'))
          + private.counted(p_book_delta -> excluded.wordbook_id::text, 'phrase_study_seconds');
    end if;
  end if;

  return jsonb_build_object(
    'daily', to_jsonb(day),
    'book_times', (
      select coalesce(jsonb_agg(to_jsonb(t) order by wordbook_id), '[]') from (
        select wordbook_id, study_seconds, phrase_study_seconds from public.user_wordbook_study_time
        where user_id = owner and study_date = p_study_date
      ) t
    )
  );
end $$;

create function private.is_counted(p_study_date date, p_batch_id text) returns boolean
language sql stable security definer set search_path = '' as $$
  select exists (
    select from public.study_daily_batches
    where user_id = auth.uid() and study_date = p_study_date and private.batch_mark(p_batch_id) = any (batches)
  )
$$;

-- After a reset of the history a device must learn whether its last increment had been counted before: one that had is answered as
-- before, any other is refused until the device has taken the new history.
create function public.apply_study_daily_increment(p_batch_id text, p_study_date date, p_delta jsonb = null, p_floor jsonb = null,
  p_snapshot jsonb = null, p_book_delta jsonb = null, p_book_floor jsonb = null, p_reset_at timestamptz = null) returns jsonb
language sql set search_path = '' as $$
  select private.add_to_day(p_batch_id, p_study_date, p_delta, p_floor, p_snapshot, p_book_delta, p_book_floor,
    case when private.is_counted(p_study_date, p_batch_id) then 'infinity' else p_reset_at end)
$$;

-- Stores progress and answers of words, with the caller's own rights. Progress that doesn't know the stored state refuses all.
create function private.store_words(p_progress jsonb, p_events jsonb, p_owner uuid = null) returns void
language plpgsql set search_path = '' as $$
declare
  owner jsonb := jsonb_build_object('user_id', coalesce(auth.uid(), p_owner));
  -- What an answer has when its device didn't say.
  plain_event public.learning_events := jsonb_populate_record(null::public.learning_events,
    '{"session_id": "", "direction": "", "correct_option_word_id": "", "first_clicked_option_word_id": "", "question_result": "",
      "presented_distractor_word_ids": [], "explored_wrong_option_ids": [], "response_time_ms": 0, "viewed_correct_detail": false}');
  stored integer;
begin
  perform private.take_turns((owner ->> 'user_id')::uuid);
  insert into public.user_word_progress
  select distinct on (word_id) sent.*
  from jsonb_array_elements(p_progress) item, jsonb_populate_record(null::public.user_word_progress, item || owner) sent
  order by word_id, client_state_updated_at desc nulls last
  on conflict (user_id, word_id) do update set
    word_key = excluded.word_key, status = excluded.status, book_id = excluded.book_id,
    source_user_entry_id = excluded.source_user_entry_id, source_user_wordbook_id = excluded.source_user_wordbook_id,
    source_revision_id = excluded.source_revision_id, source_revision_item_id = excluded.source_revision_item_id,
    learning_stage = excluded.learning_stage, day0_pass1_completed = excluded.day0_pass1_completed,
    day0_pass2_completed = excluded.day0_pass2_completed, day0_pass3_completed = excluded.day0_pass3_completed,
    review_stage = excluded.review_stage, review_correct_streak = excluded.review_correct_streak, lapse_count = excluded.lapse_count,
    day0_lapse_count = excluded.day0_lapse_count, relearning_step = excluded.relearning_step, review_count = excluded.review_count,
    correct_count = excluded.correct_count, wrong_count = excluded.wrong_count, weakness_score = excluded.weakness_score,
    last_weak_reason = excluded.last_weak_reason, last_weak_event_at = excluded.last_weak_event_at,
    weak_entered_at = excluded.weak_entered_at, last_result = excluded.last_result, last_direction = excluded.last_direction,
    first_studied_at = excluded.first_studied_at, last_attempt_at = excluded.last_attempt_at, last_reviewed_at = excluded.last_reviewed_at,
    actual_reviewed_at = excluded.actual_reviewed_at, next_review_at = excluded.next_review_at, next_due_at = excluded.next_due_at,
    mastery_stage = excluded.mastery_stage, scheduler_schema_version = excluded.scheduler_schema_version,
    client_state_updated_at = excluded.client_state_updated_at, state_clocks = excluded.state_clocks;
  get diagnostics stored = row_count;
  if stored < (select count(distinct item ->> 'word_id') from jsonb_array_elements(p_progress) item) then
    raise exception '学习进度已在其他设备上更新' using errcode = 'P0001';
  end if;

  insert into public.learning_events
  select sent.* from jsonb_array_elements(p_events) item, jsonb_populate_record(plain_event, item || owner) sent
  on conflict (event_id) do nothing;
end $$;

-- Progress, answers and the day's increment together, all or nothing. It runs with the caller's own rights.
create function public.apply_learning_sync_batch(p_progress jsonb, p_events jsonb, p_daily jsonb) returns jsonb
language plpgsql set search_path = '' as $$
begin
  perform private.limit_arguments(row(p_progress, p_events, p_daily), 1000000);
  if jsonb_array_length(p_progress) > 100 or jsonb_array_length(p_events) > 100 then
    raise exception '一次最多同步 100 条学习记录' using errcode = '22023';
  end if;

  perform private.store_words(p_progress, p_events);
  return private.add_to_day(p_daily ->> 'p_batch_id', (p_daily ->> 'p_study_date')::date, p_daily -> 'p_delta', p_daily -> 'p_floor',
    p_daily -> 'p_snapshot', p_daily -> 'p_book_delta', p_daily -> 'p_book_floor', (p_daily ->> 'p_reset_at')::timestamptz);
end $$;

create function public.get_learning_history_reset() returns jsonb
language sql stable security definer set search_path = '' as $$
  select jsonb_build_object('reset_at', (select reset_at from public.learning_history_resets where user_id = auth.uid()))
$$;

grant execute on function public.apply_study_daily_increment, public.apply_learning_sync_batch, public.get_learning_history_reset
  to authenticated;
