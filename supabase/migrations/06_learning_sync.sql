-- What devices send and ask when they bring learning records together. Everything may arrive twice.

-- Days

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
      day.planned_for := left(p_snapshot ->> 'planned_for', 100);
    end if;
    -- The totals by stage are states as well, not counts: the newest snapshot has them.
    if snapshot_at >= coalesce(day.client_state_updated_at, '-infinity') then
      day.mastered_words := private.counted(p_snapshot, 'mastered_words');
      day.fuzzy_words := private.counted(p_snapshot, 'fuzzy_words');
      day.unknown_words := private.counted(p_snapshot, 'unknown_words');
      -- A device that doesn't know of all new words can't tell what was asked.
      if p_snapshot ->> 'asked_new' is not null
        and private.counted(p_snapshot, 'new_words') + private.counted(p_snapshot, 'new_phrases') >= day.new_words + day.new_phrases then
        day.asked_new := private.counted(p_snapshot, 'asked_new');
      end if;
      day.client_state_updated_at := nullif(snapshot_at, '-infinity');
    end if;
    update public.study_daily set
      study_seconds = day.study_seconds, phrase_study_seconds = day.phrase_study_seconds, total_actions = day.total_actions,
      correct_answers = day.correct_answers, wrong_answers = day.wrong_answers, phrase_total_actions = day.phrase_total_actions,
      phrase_correct_answers = day.phrase_correct_answers, phrase_wrong_answers = day.phrase_wrong_answers, new_words = day.new_words,
      reviewed_words = day.reviewed_words, new_phrases = day.new_phrases, reviewed_phrases = day.reviewed_phrases,
      target_new = day.target_new, asked_new = day.asked_new, planned_at = day.planned_at, planned_for = day.planned_for, mastered_words = day.mastered_words, fuzzy_words = day.fuzzy_words,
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

-- Keeps the time that a device knows of one of the caller's word books on one day: the greater one stands. The row has the backend's clock.
create function public.upsert_user_wordbook_study_time(p_wordbook_id uuid, p_study_date date, p_study_seconds integer,
  p_phrase_study_seconds integer, p_updated_at timestamptz = null) returns jsonb
language sql security definer set search_path = '' as $$
  insert into public.user_wordbook_study_time as present (user_id, wordbook_id, study_date, study_seconds, phrase_study_seconds)
  select auth.uid(), p_wordbook_id, p_study_date, greatest(p_study_seconds, 0), greatest(p_phrase_study_seconds, 0)
  where p_wordbook_id = any (private.own_wordbooks() || private.assigned_wordbooks())
  on conflict (user_id, wordbook_id, study_date) do update set
    study_seconds = greatest(present.study_seconds, excluded.study_seconds),
    phrase_study_seconds = greatest(present.phrase_study_seconds, excluded.phrase_study_seconds)
  returning to_jsonb(present)
$$;
grant execute on function public.upsert_user_wordbook_study_time to authenticated;

-- Answers to words of official books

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
    first_studied_at = excluded.first_studied_at, day0_finished_at = excluded.day0_finished_at,
    last_attempt_at = excluded.last_attempt_at, last_reviewed_at = excluded.last_reviewed_at,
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

-- Entries of own word books that no official word or phrase stands for

-- A meaning as papers and word books alike have it, whatever stands between its words.
create function private.without_gaps(p_text text) returns text
language sql immutable return translate(p_text, U&' \0009\000A\000D\00A0\3000', '');

-- Entries as a learner knows them, each from the word book last answered, in the newest revision that they have of it: one that the teacher
-- has taken back, or that begins later, only where there is no other. Only revisions count that the learner owns, was given or, without these, was
-- asked for on a paper, whoever reads: what a teacher writes of the same word in other books is nothing to them.
create function private.known_items(p_user_id uuid, p_entry_ids uuid[]) returns setof private.wordbook_items
language plpgsql stable set search_path = '' as $$
begin
  return query
    with given as materialized (
      select revision_id, bool_and(status = 'cancelled' or start_date > (now() at time zone 'Asia/Shanghai')::date) as is_closed
      from public.user_wordbook_assignments where student_id = p_user_id group by revision_id
    ), asked as materialized (
      select item.user_entry_id, source_revision_id, private.without_gaps(meaning_snapshot) as meaning
      from public.dictation_assessments assessment join public.dictation_papers paper on paper.id = assessment.paper_id
      join public.dictation_paper_items item on item.paper_id = paper.id
      where assessment.user_id = p_user_id and assessment.status = 'submitted' and item.user_entry_id = any (p_entry_ids)
    ), entered as (
      select item.id, item.user_entry_id, item.meaning_zh, revision.wordbook_id, revision.version_no, coalesce(given.is_closed, false) as is_closed,
        book.owner_id = p_user_id or given.revision_id is not null as own,
        ((item.user_entry_id, revision.id) in (select user_entry_id, source_revision_id from asked)) is true as is_asked
      from public.user_wordbook_revision_items item
      join public.user_wordbook_revisions revision on revision.id = item.revision_id
      join public.user_wordbooks book on book.id = revision.wordbook_id
      left join given on given.revision_id = item.revision_id
      where item.user_entry_id = any (p_entry_ids)
    ), places as (
      select *, case when not own then meaning_zh end as said, bool_or(own) over (partition by user_entry_id) as has_own from entered
    )
    select distinct on (item.user_entry_id) item.*
    from private.wordbook_items item
    left join given on given.revision_id = item.revision_id
    left join lateral (
      select max(created_at) as answered_at from public.user_unmatched_learning_events
      where user_id = p_user_id and user_entry_id = item.user_entry_id
        and revision_id in (select id from public.user_wordbook_revisions where wordbook_id = item.user_wordbook_id)
    ) answers on true
    -- A book that grows word by word has hundreds of revisions, of which each entry needs one, or one for each meaning that a paper
    -- may have asked for: the paper's own, whose meaning may have been corrected before or since.
    where item.revision_item_id = any (array(
        select distinct on (user_entry_id, wordbook_id, said) id from places where own = has_own
        order by user_entry_id, wordbook_id, said, is_closed, not own and is_asked desc, version_no desc
      ))
      and (given.revision_id is not null or item.user_wordbook_id in (select id from public.user_wordbooks where owner_id = p_user_id)
        or (item.user_entry_id, item.revision_id) in (select user_entry_id, source_revision_id from asked)
        or (item.user_entry_id, private.without_gaps(item.meaning_zh)) in (select user_entry_id, meaning from asked)
        or (item.user_entry_id, private.without_gaps(item.original_meaning_zh)) in (select user_entry_id, meaning from asked))
    order by item.user_entry_id, answers.answered_at desc nulls last, coalesce(given.is_closed, false), item.version_no desc, item.revision_id;
end $$;

-- Those of the entries that somebody has learned. For others than the learner an official word's progress proves nothing: whoever learns writes
-- there which entry it came from.
create function private.learned_items(p_user_id uuid, p_entry_ids uuid[], p_by_learner boolean) returns jsonb
language plpgsql stable set search_path = '' as $$
begin
  if cardinality(p_entry_ids) > 100 then
    raise exception '一次最多读取 100 个词条' using errcode = '22023';
  end if;
  return (
    select coalesce(jsonb_agg(to_jsonb(item) - 'version_no'), '[]')
    from private.known_items(p_user_id, array(
      select id from unnest(p_entry_ids) id
      where exists (select from public.user_unmatched_word_progress where user_id = p_user_id and user_entry_id = id)
        or p_by_learner and exists (select from public.user_word_progress where user_id = p_user_id and source_user_entry_id = id)
        or p_by_learner and exists (select from public.user_phrase_progress where user_id = p_user_id and source_user_entry_id = id)
    )) item
  );
end $$;

create function public.get_unmatched_learning_items(p_entry_ids uuid[]) returns jsonb
language sql stable security definer set search_path = '' as $$ select private.learned_items(auth.uid(), p_entry_ids, true) $$;

-- For those who may read the student's record.
create function public.get_student_unmatched_items(p_student_id uuid, p_entry_ids uuid[]) returns jsonb
language plpgsql stable security definer set search_path = '' as $$
begin
  perform private.require_reader(p_student_id);
  return private.learned_items(p_student_id, p_entry_ids, p_student_id = auth.uid());
end $$;

-- Joins two records of one item's progress, with the columns of the progress tables: counts add up, the newest state stands.
create function private.merge_progress(p_present jsonb, p_added jsonb) returns jsonb
language sql immutable set search_path = '' as $$
  select case when p_present is null then p_added else
    case when (p_added ->> 'client_state_updated_at')::timestamptz
        >= coalesce((p_present ->> 'client_state_updated_at')::timestamptz, '-infinity')
      then p_present || p_added else p_added || p_present end
    || jsonb_build_object(
      'lapse_count', private.counted(p_present, 'lapse_count') + private.counted(p_added, 'lapse_count'),
      'day0_lapse_count', private.counted(p_present, 'day0_lapse_count') + private.counted(p_added, 'day0_lapse_count'),
      'review_count', private.counted(p_present, 'review_count') + private.counted(p_added, 'review_count'),
      'correct_count', private.counted(p_present, 'correct_count') + private.counted(p_added, 'correct_count'),
      'wrong_count', private.counted(p_present, 'wrong_count') + private.counted(p_added, 'wrong_count'),
      'first_studied_at', least((p_present ->> 'first_studied_at')::timestamptz, (p_added ->> 'first_studied_at')::timestamptz),
      'day0_finished_at', least((p_present ->> 'day0_finished_at')::timestamptz, (p_added ->> 'day0_finished_at')::timestamptz)
    )
  end
$$;

-- Joins progress, if there is any, into a learner's row of one item and gives the row as it then is. The row follows from both. Of a user
-- entry only the answer counts when it doesn't tell what it was built on.
create function private.add_progress(p_table regclass, p_item text, p_item_id uuid, p_added jsonb, p_user_id uuid = auth.uid()) returns jsonb
language plpgsql set search_path = '' as $$
declare
  present jsonb;
  stored jsonb;
  columns text;
begin
  execute format('select to_jsonb(p) from %s p where user_id = $1 and %I = $2 for update', p_table, p_item)
    into present using p_user_id, p_item_id;
  if p_added is null then
    return present;
  end if;
  if present is not null and p_item = 'user_entry_id' and not p_added ? 'state_clocks' then
    p_added := p_added || '{"client_state_updated_at": "-infinity"}';
  end if;
  stored := private.merge_progress(present, p_added || jsonb_build_object('user_id', p_user_id, p_item, p_item_id));
  if stored -> 'state_clocks' = present -> 'state_clocks'
    and stored ->> 'client_state_updated_at' <> present ->> 'client_state_updated_at' then
    stored := stored || jsonb_build_object('state_clocks',
      present -> 'state_clocks' || to_jsonb(private.milliseconds((stored ->> 'client_state_updated_at')::timestamptz)));
  end if;
  select string_agg(quote_ident(attname), ', ') into columns from pg_catalog.pg_attribute
  where attrelid = p_table and attnum > 0 and not attisdropped and stored ? attname::text;
  execute format('insert into %1$s as p (%2$s) select %2$s from jsonb_populate_record(null::%1$s, $1)
    on conflict (user_id, %3$I) do update set (%2$s) = (select %4$s) returning to_jsonb(p)',
    p_table, columns, p_item, 'excluded.' || replace(columns, ', ', ', excluded.')) into stored using stored;
  return stored;
end $$;

-- Moves what a learner has learned of an entry to the official word or phrase that it counts for, together with `p_progress`, and gives that
-- one's progress.
create function private.move_entry(p_entry_id uuid, p_word_id uuid, p_phrase_id uuid, p_progress jsonb = null,
  p_book_id uuid = null, p_revision_id uuid = null, p_user_id uuid = auth.uid()) returns jsonb
language plpgsql set search_path = '' as $$
declare
  owner uuid := p_user_id;
  kept public.user_unmatched_word_progress;
begin
  update public.user_unmatched_word_progress
  set merged_to_word_id = p_word_id, merged_to_phrase_id = p_phrase_id, merged_at = now()
  where user_id = owner and user_entry_id = p_entry_id and merged_at is null
  returning * into kept;
  if found then
    p_progress := private.merge_progress(
      to_jsonb(kept) || jsonb_build_object('review_count', kept.correct_count + kept.wrong_count), coalesce(p_progress, '{}'));
  end if;
  if p_progress is not null then
    -- The official item has states of its own.
    p_progress := (p_progress - 'state_clocks') || jsonb_build_object('source_user_entry_id', p_entry_id,
      'source_user_wordbook_id', p_book_id, 'source_revision_id', p_revision_id);
  end if;
  if p_word_id is not null then
    insert into public.learning_events (event_id, user_id, word_id, session_id, mode, direction, pass_number, correct_option_word_id,
      first_clicked_option_word_id, first_attempt_correct, question_result, response_time_ms, source_user_wordbook_id, source_revision_id,
      voided_at, created_at)
    select event_id, owner, p_word_id, session_id, mode, direction, pass_number, p_word_id::text,
      case when first_attempt_correct then p_word_id::text else coalesce(selected_word_id::text, selected_user_entry_id::text, '') end,
      first_attempt_correct, case when first_attempt_correct then 'correct' else 'wrong' end, response_time_ms, revision.wordbook_id,
      revision_id, voided_at, event.created_at
    from public.user_unmatched_learning_events event
    left join public.user_wordbook_revisions revision on revision.id = event.revision_id
    where user_id = owner and user_entry_id = p_entry_id and merged_word_id is null and merged_phrase_id is null
    on conflict (event_id) do nothing;
  else
    insert into public.phrase_learning_events (event_id, user_id, phrase_id, session_id, mode, direction, pass_number,
      correct_option_phrase_id, first_clicked_option_phrase_id, first_attempt_correct, question_result, response_time_ms,
      source_user_wordbook_id, source_revision_id, voided_at, created_at)
    select event_id, owner, p_phrase_id, session_id, mode, direction, pass_number, p_phrase_id::text,
      case when first_attempt_correct then p_phrase_id::text else coalesce(selected_word_id::text, selected_user_entry_id::text, '') end,
      first_attempt_correct, case when first_attempt_correct then 'correct' else 'wrong' end, response_time_ms, revision.wordbook_id,
      revision_id, voided_at, event.created_at
    from public.user_unmatched_learning_events event
    left join public.user_wordbook_revisions revision on revision.id = event.revision_id
    where user_id = owner and user_entry_id = p_entry_id and merged_word_id is null and merged_phrase_id is null
    on conflict (event_id) do nothing;
  end if;
  update public.user_unmatched_learning_events
  set merged_word_id = p_word_id, merged_phrase_id = p_phrase_id
  where user_id = owner and user_entry_id = p_entry_id and merged_word_id is null and merged_phrase_id is null;
  return case when p_word_id is not null then private.add_progress('public.user_word_progress', 'word_id', p_word_id, p_progress, owner)
    else private.add_progress('public.user_phrase_progress', 'phrase_id', p_phrase_id, p_progress, owner) end;
end $$;

-- Stores one answer. When the entry counts for an official word or phrase by now, all that the caller learned of it moves there.
create function public.submit_user_vocabulary_answer(p_event_id text, p_entry_id uuid, p_session_id text, p_payload jsonb,
  p_revision_id uuid = null) returns jsonb
language plpgsql security definer set search_path = '' as $$
declare
  owner uuid := auth.uid();
  entry public.user_vocabulary_entries;
  item public.user_wordbook_revision_items;
  target record;
  correct boolean := coalesce((p_payload ->> 'first_attempt_correct')::boolean, false);
  state jsonb := coalesce(p_payload -> 'progress', '{}');
  answered_at timestamptz := coalesce((p_payload ->> 'event_created_at')::timestamptz, date_trunc('milliseconds', now()));
  book_id uuid;
  kept public.user_unmatched_word_progress;
  progress jsonb;
  is_new boolean;
begin
  perform private.limit_arguments(row(p_event_id, p_session_id, p_payload), 100000);
  -- One answer of a person after the other: what a new row holds is worked out from what was there.
  perform private.take_turns(owner);
  select * into entry from public.user_vocabulary_entries where id = p_entry_id;
  if not found then
    -- Deleted meanwhile. The answer has no place any more, and a refusal would hold up all that the device sends after it.
    return jsonb_build_object('route', 'unmatched', 'target_id', p_entry_id, 'progress', null);
  end if;
  if entry.owner_id <> owner and not private.may_read_entry(p_entry_id) then
    raise exception '没有学习这个词条的权限' using errcode = '42501';
  end if;
  select * into item from public.user_wordbook_revision_items
  where revision_id = p_revision_id and user_entry_id = p_entry_id order by source_order limit 1;
  book_id := (select wordbook_id from public.user_wordbook_revisions where id = item.revision_id);
  select * into target from private.counts_for(private.entry_item(p_entry_id, p_revision_id), entry);

  select * into kept from public.user_unmatched_word_progress where user_id = owner and user_entry_id = p_entry_id;
  if kept.merged_at is not null then
    -- What has moved stays where it is, also when another revision has no link.
    select kept.merged_to_word_id as word_id, kept.merged_to_phrase_id as phrase_id into target;
  elsif found and state ? 'state_clocks' and not state -> 'state_clocks' @> to_jsonb(private.milliseconds(kept.client_state_updated_at))
    and not exists (select from public.user_unmatched_learning_events where event_id = p_event_id) then
    -- Built on an older state than is stored: the device takes that one and gives the answer again on top of it.
    return jsonb_build_object('route', 'stale', 'target_id', p_entry_id, 'progress', to_jsonb(kept));
  end if;

  insert into public.user_unmatched_learning_events (event_id, user_id, user_entry_id, revision_id, session_id, mode, direction,
    pass_number, selected_word_id, selected_user_entry_id, first_attempt_correct, response_time_ms, error_type, created_at)
  values (p_event_id, owner, p_entry_id, item.revision_id, p_session_id,
    coalesce(p_payload ->> 'mode', 'new'), coalesce(p_payload ->> 'direction', ''), (p_payload ->> 'pass_number')::integer,
    nullif(p_payload ->> 'selected_word_id', '')::uuid, nullif(p_payload ->> 'selected_user_entry_id', '')::uuid, correct,
    private.counted(p_payload, 'response_time_ms'), p_payload ->> 'error_type', answered_at)
  on conflict (event_id) do nothing;
  is_new := found;
  if not is_new and not exists (select from public.user_unmatched_learning_events where event_id = p_event_id and user_id = owner) then
    raise exception '学习记录标识已被使用' using errcode = 'PT409';
  end if;

  -- The answer as a record of progress: the device sends the state after it, and how many lapses it added.
  progress := case when is_new then
    (state - array['lapse_increment', 'day0_lapse_increment', 'updated_at']) || jsonb_build_object(
      'lapse_count', private.counted(state, 'lapse_increment'),
      'day0_lapse_count', private.counted(state, 'day0_lapse_increment'),
      'review_count', 1, 'correct_count', correct::integer, 'wrong_count', (not correct)::integer,
      'last_result', case when correct then 'correct' else 'wrong' end, 'last_direction', p_payload ->> 'direction',
      'client_state_updated_at', coalesce((state ->> 'updated_at')::timestamptz, answered_at))
  end;

  if coalesce(target.word_id, target.phrase_id) is null then
    return jsonb_build_object('route', 'unmatched', 'target_id', p_entry_id,
      'progress', private.add_progress('public.user_unmatched_word_progress', 'user_entry_id', p_entry_id, progress));
  end if;
  return jsonb_build_object('route', case when target.word_id is not null then 'official_word' else 'official_phrase' end,
    'target_id', coalesce(target.word_id, target.phrase_id),
    'progress', private.move_entry(p_entry_id, target.word_id, target.phrase_id, progress, book_id, item.revision_id));
end $$;

-- Listening and spelling

-- Keeps a run of one kind. A save whose answer was lost comes again, and is answered as before.
create function public.save_audio_training_progress(p_kind text, p_payload jsonb, p_expected_revision integer) returns jsonb
language plpgsql security definer set search_path = '' as $$
declare
  saved public.audio_training_progress;
begin
  perform private.limit_arguments(row(p_kind, p_payload), 4194304);
  if p_expected_revision = 0 then
    insert into public.audio_training_progress (user_id, kind, payload, revision) values (auth.uid(), p_kind, p_payload, 1)
    on conflict (user_id, kind) do nothing returning * into saved;
  else
    update public.audio_training_progress set payload = p_payload, revision = revision + 1, updated_at = now()
    where user_id = auth.uid() and kind = p_kind and revision = p_expected_revision returning * into saved;
  end if;
  if saved is null then
    select * into saved from public.audio_training_progress
    where user_id = auth.uid() and kind = p_kind and revision = p_expected_revision + 1 and payload = p_payload;
  end if;
  if saved is null then
    raise exception '训练进度已在其他设备更新' using errcode = 'PT409';
  end if;
  return to_jsonb(saved) - 'payload';
end $$;

grant execute on function public.apply_study_daily_increment, public.upsert_user_wordbook_study_time, public.apply_learning_sync_batch,
  public.get_learning_history_reset, public.get_unmatched_learning_items, public.get_student_unmatched_items,
  public.submit_user_vocabulary_answer, public.save_audio_training_progress to authenticated;
