-- Answers to entries of user word books that no official word or phrase stood for when they were learned.

-- An entry as one readable revision has it, as it was corrected last, with what it matches now.
create view private.wordbook_items as
  select item.id as revision_item_id, item.revision_id, revision.wordbook_id as user_wordbook_id, revision.version_no, item.source_order,
    item.user_entry_id, entry.input_text, coalesce(correction.display_text, item.display_text) as display_text,
    coalesce(correction.meaning_zh, item.meaning_zh) as meaning_zh, item.display_text as original_display_text,
    item.meaning_zh as original_meaning_zh, correction.id as correction_id, coalesce(correction.correction_no, 0) as correction_count,
    correction.corrected_at, item.matched_word_id, item.matched_phrase_id,
    item.match_status, entry.matched_word_id as current_matched_word_id, entry.matched_phrase_id as current_matched_phrase_id,
    entry.match_status as current_match_status, entry.association_version as current_association_version,
    entry.matched_at as current_matched_at, coalesce(word.normalized_lemma, phrase.phrase_key) as official_key,
    coalesce(word.lemma, phrase.display) as official_text, item.source_metadata
  from public.user_wordbook_revision_items item
  join public.user_wordbook_revisions revision on revision.id = item.revision_id
  join public.user_vocabulary_entries entry on entry.id = item.user_entry_id
  left join lateral (
    select * from public.user_wordbook_item_corrections where revision_item_id = item.id order by correction_no desc limit 1
  ) correction on true
  left join public.words word on word.id = coalesce(item.matched_word_id, entry.matched_word_id)
  left join public.phrases phrase on phrase.id = coalesce(item.matched_phrase_id, entry.matched_phrase_id) and word.id is null;

-- Whether a learner has assessed a paper that asked for an entry as this revision has it.
create function private.was_asked(p_user_id uuid, p_item private.wordbook_items) returns boolean
language plpgsql stable set search_path = '' as $$
begin
  return exists (
    select from public.dictation_paper_items asked
    join public.dictation_papers paper on paper.id = asked.paper_id
    join public.dictation_assessments assessment on assessment.paper_id = paper.id
    where asked.user_entry_id = p_item.user_entry_id and assessment.user_id = p_user_id and assessment.status = 'submitted'
      and (paper.source_revision_id = p_item.revision_id or private.vocabulary_text(asked.meaning_snapshot)
        in (private.vocabulary_text(p_item.meaning_zh), private.vocabulary_text(p_item.original_meaning_zh)))
  );
end $$;

-- An entry as a learner knows it: from the newest revision of an own book, of one that they were given, or that they were asked for on a
-- paper. What a teacher writes of the same word in other books is nothing to them.
create function private.learned_item(p_user_id uuid, p_entry_id uuid) returns setof private.wordbook_items
language plpgsql stable set search_path = '' as $$
begin
  return query
    select item.* from private.wordbook_items item
    where item.user_entry_id = p_entry_id and (
      exists (select from public.user_wordbooks book where book.id = item.user_wordbook_id and book.owner_id = p_user_id)
      or exists (select from public.user_wordbook_assignments given where given.student_id = p_user_id and given.revision_id = item.revision_id)
      or private.was_asked(p_user_id, item)
    )
    order by item.version_no desc, item.revision_id limit 1;
end $$;

-- Entries that the caller has learned, from the revision last answered or else the newest that the caller may read. Those of a paper
-- that the caller has assessed count as read with it.
create function public.get_unmatched_learning_items(p_entry_ids uuid[]) returns jsonb
language plpgsql stable security definer set search_path = '' as $$
begin
  if cardinality(p_entry_ids) > 100 then
    raise exception '一次最多读取 100 个词条' using errcode = '22023';
  end if;
  return (
    select coalesce(jsonb_agg(to_jsonb(known) - 'version_no'), '[]')
    from (
      select distinct on (item.user_entry_id) item.*
      from private.wordbook_items item
      left join lateral (
        select max(created_at) as answered_at from public.user_unmatched_learning_events
        where user_id = auth.uid() and user_entry_id = item.user_entry_id and revision_id = item.revision_id
      ) answers on true
      cross join lateral (
        select item.user_wordbook_id = any ((select private.own_wordbooks())::uuid[])
          or item.revision_id = any ((select private.assigned_revisions())::uuid[]) as own
      ) book
      where item.user_entry_id = any (p_entry_ids)
        and (
          exists (select from public.user_unmatched_word_progress where user_id = auth.uid() and user_entry_id = item.user_entry_id)
          or exists (select from public.user_word_progress where user_id = auth.uid() and source_user_entry_id = item.user_entry_id)
          or exists (select from public.user_phrase_progress where user_id = auth.uid() and source_user_entry_id = item.user_entry_id)
        )
        and (book.own or private.was_asked(auth.uid(), item))
      order by item.user_entry_id, book.own desc, answers.answered_at desc nulls last, item.version_no desc
    ) known
  );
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
      'first_studied_at', least((p_present ->> 'first_studied_at')::timestamptz, (p_added ->> 'first_studied_at')::timestamptz)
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

grant execute on function public.get_unmatched_learning_items, public.submit_user_vocabulary_answer to authenticated;
