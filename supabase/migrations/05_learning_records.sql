-- What a learner has done: progress, answers, days, marks, settings and readings.
-- Rows are written by the learner's devices, which may be offline for long and may send everything twice.

-- Clocks

-- The present time, never the same twice in a session: devices pull changes and order pages by it.
create function private.change_time() returns timestamptz
language plpgsql volatile set search_path = '' as $$
declare
  change timestamptz := clock_timestamp();
  last timestamptz := nullif(current_setting('quillora.last_change', true), '')::timestamptz;
begin
  if change <= last then
    change := last + interval '1 microsecond';
  end if;
  perform set_config('quillora.last_change', change::text, false);
  return change;
end $$;

create function private.stamp_change() returns trigger
language plpgsql set search_path = '' as $$
begin
  new.updated_at := private.change_time();
  return new;
end $$;

create function private.milliseconds(p_time timestamptz) returns bigint
language plpgsql stable set search_path = '' as $$ begin return extract(epoch from p_time) * 1000; end $$;

-- Progress

-- Progress names the states that it was built on, by their clocks. One that doesn't know the stored state, or doesn't tell what it knows,
-- would undo what other devices have learned: it is passed over, and its device builds it anew on what is stored. A row's first state
-- always gets in. The clocks of the last 24 states are kept, which is more than most items ever have: a device that never heard that its
-- answer had arrived still finds it among them when it comes back.
create function private.keep_followers() returns trigger
language plpgsql set search_path = '' as $$
declare
  clock bigint := private.milliseconds(new.client_state_updated_at);
begin
  if tg_op = 'UPDATE' and old.client_state_updated_at is not null and (
    coalesce(new.client_state_updated_at, '-infinity') < old.client_state_updated_at
    or new.client_state_updated_at > old.client_state_updated_at
      -- Untouched clocks are those of the stored state, not of the new one.
      and (new.state_clocks is not distinct from old.state_clocks
        or not private.milliseconds(old.client_state_updated_at) = any (coalesce(new.state_clocks, '{}')))
  ) then
    return null;
  end if;
  -- Also one that names none, as what an own entry brings to an official word.
  if not coalesce(clock = any (new.state_clocks), clock is null) then
    new.state_clocks := new.state_clocks || clock;
  end if;
  if cardinality(new.state_clocks) = 25 then
    new.state_clocks := new.state_clocks[2:];
  end if;
  return new;
end $$;

-- Devices of older versions don't send `last_attempt_at`, nor `last_weak_event_at` of phrases and own entries.
create table public.user_word_progress (
  user_id uuid not null references public.profiles (id) on delete cascade,
  word_id uuid not null references public.words (id),
  word_key text not null default '',
  status text not null default 'unknown',
  book_id uuid,
  source_user_entry_id uuid references public.user_vocabulary_entries (id) on delete set null,
  source_user_wordbook_id uuid references public.user_wordbooks (id) on delete set null,
  source_revision_id uuid references public.user_wordbook_revisions (id) on delete set null,
  source_revision_item_id uuid references public.user_wordbook_revision_items (id) on delete set null,
  learning_stage text not null default 'new',
  day0_pass1_completed boolean not null default false,
  day0_pass2_completed boolean not null default false,
  day0_pass3_completed boolean not null default false,
  review_stage integer not null default 0,
  review_correct_streak integer not null default 0,
  lapse_count integer not null default 0,
  day0_lapse_count integer not null default 0,
  relearning_step integer not null default 0,
  review_count integer not null default 0,
  correct_count integer not null default 0,
  wrong_count integer not null default 0,
  weakness_score integer not null default 0,
  last_weak_reason text,
  last_weak_event_at timestamptz,
  weak_entered_at timestamptz,
  last_result text,
  last_direction text,
  first_studied_at timestamptz,
  day0_finished_at timestamptz,
  last_attempt_at timestamptz,
  last_reviewed_at timestamptz,
  actual_reviewed_at timestamptz,
  next_review_at timestamptz,
  next_due_at timestamptz,
  mastery_stage text not null default 'unseen',
  scheduler_schema_version integer not null default 6,
  client_state_updated_at timestamptz,
  state_clocks bigint[],
  updated_at timestamptz not null default now(),
  primary key (user_id, word_id)
);
create index user_word_progress_changes on public.user_word_progress (user_id, updated_at, word_id);

create table public.user_phrase_progress (
  user_id uuid not null references public.profiles (id) on delete cascade,
  phrase_id uuid not null references public.phrases (id),
  last_phrase_book_id uuid,
  source_user_entry_id uuid references public.user_vocabulary_entries (id) on delete set null,
  source_user_wordbook_id uuid references public.user_wordbooks (id) on delete set null,
  source_revision_id uuid references public.user_wordbook_revisions (id) on delete set null,
  source_revision_item_id uuid references public.user_wordbook_revision_items (id) on delete set null,
  learning_stage text not null default 'new',
  day0_pass1_completed boolean not null default false,
  day0_pass2_completed boolean not null default false,
  day0_pass3_completed boolean not null default false,
  review_stage integer not null default 0,
  review_correct_streak integer not null default 0,
  lapse_count integer not null default 0,
  day0_lapse_count integer not null default 0,
  relearning_step integer not null default 0,
  correct_count integer not null default 0,
  wrong_count integer not null default 0,
  weakness_score integer not null default 0,
  last_weak_event_at timestamptz,
  last_result text,
  last_direction text,
  first_studied_at timestamptz,
  day0_finished_at timestamptz,
  last_attempt_at timestamptz,
  last_reviewed_at timestamptz,
  actual_reviewed_at timestamptz,
  next_due_at timestamptz,
  mastery_stage text not null default 'unseen',
  scheduler_schema_version integer not null default 6,
  client_state_updated_at timestamptz,
  state_clocks bigint[],
  updated_at timestamptz not null default now(),
  primary key (user_id, phrase_id)
);
create index user_phrase_progress_changes on public.user_phrase_progress (user_id, updated_at, phrase_id);

-- Progress of own entries that no official word or phrase matches. When one matches later, the row is folded into its progress.
create table public.user_unmatched_word_progress (
  user_id uuid not null references public.profiles (id) on delete cascade,
  user_entry_id uuid not null references public.user_vocabulary_entries (id) on delete cascade,
  status text not null default 'unknown',
  learning_stage text not null default 'new',
  day0_pass1_completed boolean not null default false,
  day0_pass2_completed boolean not null default false,
  day0_pass3_completed boolean not null default false,
  review_stage integer not null default 0,
  review_correct_streak integer not null default 0,
  lapse_count integer not null default 0,
  day0_lapse_count integer not null default 0,
  relearning_step integer not null default 0,
  correct_count integer not null default 0,
  wrong_count integer not null default 0,
  weakness_score integer not null default 0,
  last_weak_event_at timestamptz,
  last_result text,
  last_direction text,
  first_studied_at timestamptz,
  day0_finished_at timestamptz,
  last_attempt_at timestamptz,
  last_reviewed_at timestamptz,
  actual_reviewed_at timestamptz,
  next_due_at timestamptz,
  mastery_stage text not null default 'unseen',
  scheduler_schema_version integer not null default 6,
  merged_to_word_id uuid references public.words (id),
  merged_to_phrase_id uuid references public.phrases (id),
  merged_at timestamptz,
  client_state_updated_at timestamptz,
  state_clocks bigint[],
  updated_at timestamptz not null default now(),
  primary key (user_id, user_entry_id)
);
create index user_unmatched_word_progress_changes on public.user_unmatched_word_progress (user_id, updated_at, user_entry_id);
create index user_unmatched_word_progress_entry on public.user_unmatched_word_progress (user_entry_id);

-- A missing source must be told with table, column and value, by which devices repair their row. Postgres leaves the value out
-- of its own message when the tables are guarded, so the keys are tested here first. Those that stay as they are may just be going:
-- a deleted word book takes its revisions along, and the columns are emptied one after the other.
create function private.check_progress_source() returns trigger
language plpgsql security definer set search_path = '' as $$
declare
  field text;
  missing uuid;
  target text;
begin
  if new.source_user_entry_id is distinct from old.source_user_entry_id
    and new.source_user_entry_id is not null
    and not exists (select from public.user_vocabulary_entries where id = new.source_user_entry_id) then
    field := 'source_user_entry_id'; missing := new.source_user_entry_id; target := 'user_vocabulary_entries';
  elsif new.source_user_wordbook_id is distinct from old.source_user_wordbook_id
    and new.source_user_wordbook_id is not null
    and not exists (select from public.user_wordbooks where id = new.source_user_wordbook_id) then
    field := 'source_user_wordbook_id'; missing := new.source_user_wordbook_id; target := 'user_wordbooks';
  elsif new.source_revision_id is distinct from old.source_revision_id
    and new.source_revision_id is not null
    and not exists (select from public.user_wordbook_revisions where id = new.source_revision_id) then
    field := 'source_revision_id'; missing := new.source_revision_id; target := 'user_wordbook_revisions';
  elsif new.source_revision_item_id is distinct from old.source_revision_item_id
    and new.source_revision_item_id is not null
    and not exists (select from public.user_wordbook_revision_items where id = new.source_revision_item_id) then
    field := 'source_revision_item_id'; missing := new.source_revision_item_id; target := 'user_wordbook_revision_items';
  else
    return new;
  end if;
  raise exception using errcode = '23503', schema = tg_table_schema, table = tg_table_name, column = field,
    constraint = format('%s_%s_fkey', tg_table_name, field),
    message = format('insert or update on table "%s" violates foreign key constraint "%s_%s_fkey"', tg_table_name, tg_table_name, field),
    detail = format('Key (%s)=(%s) is not present in table "%s".', field, missing, target);
end $$;

create function private.fill_word_key() returns trigger
language plpgsql set search_path = '' as $$
begin
  new.word_key := coalesce((select normalized_lemma from public.words where id = new.word_id), '');
  return new;
end $$;

-- Triggers run in the order of their names.
do $$
declare
  progress text;
  source text;
begin
  foreach progress in array array['user_word_progress', 'user_phrase_progress', 'user_unmatched_word_progress'] loop
    execute format('create trigger a_keep_followers before insert or update on public.%I for each row
      execute function private.keep_followers()', progress);
    execute format('create trigger z_stamp_change before insert or update on public.%I for each row
      execute function private.stamp_change()', progress);
  end loop;
  foreach progress in array array['user_word_progress', 'user_phrase_progress'] loop
    execute format('create trigger b_check_source before insert or update on public.%I for each row
      when (coalesce(new.source_user_entry_id, new.source_user_wordbook_id, new.source_revision_id, new.source_revision_item_id)
        is not null)
      execute function private.check_progress_source()', progress);
    -- For the deletion of a source.
    foreach source in array array['source_user_entry_id', 'source_user_wordbook_id', 'source_revision_id', 'source_revision_item_id'] loop
      execute format('create index %I on public.%I (%I) where %I is not null', progress || '_' || source, progress, source, source);
    end loop;
  end loop;
end $$;
create trigger c_fill_word_key before insert or update on public.user_word_progress for each row
  when (new.word_key = '') execute function private.fill_word_key();

-- Answers. `created_at` is the learner's clock, `updated_at` the server's. A question may stand open for months, or the clock may have
-- been set meanwhile: the response time has room for that.
create table public.learning_events (
  event_id text primary key,
  user_id uuid not null references public.profiles (id) on delete cascade,
  word_id uuid not null constraint learning_events_word_id_fkey references public.words (id),
  book_id uuid,
  session_id text not null default '',
  mode text not null,
  direction text not null default '',
  pass_number integer,
  correct_option_word_id text not null default '',
  first_clicked_option_word_id text not null default '',
  presented_distractor_word_ids text[] not null default '{}',
  first_attempt_correct boolean not null,
  question_result text not null default '',
  response_time_ms bigint not null default 0,
  explored_wrong_option_ids text[] not null default '{}',
  viewed_correct_detail boolean not null default false,
  source_user_wordbook_id uuid,
  source_revision_id uuid,
  voided_at timestamptz,
  created_at timestamptz not null,
  updated_at timestamptz not null default now()
);
create index learning_events_changes on public.learning_events (user_id, updated_at);
create index learning_events_created on public.learning_events (user_id, created_at);
create index learning_events_word on public.learning_events (user_id, word_id, direction, created_at);

create table public.phrase_learning_events (
  event_id text primary key,
  user_id uuid not null references public.profiles (id) on delete cascade,
  phrase_id uuid not null references public.phrases (id),
  phrase_book_id uuid,
  session_id text not null default '',
  mode text not null,
  direction text not null default '',
  pass_number integer,
  correct_option_phrase_id text not null default '',
  first_clicked_option_phrase_id text not null default '',
  first_attempt_correct boolean not null,
  question_result text not null default '',
  response_time_ms bigint not null default 0,
  explored_wrong_option_ids text[] not null default '{}',
  viewed_correct_detail boolean not null default false,
  source_user_wordbook_id uuid,
  source_revision_id uuid,
  voided_at timestamptz,
  created_at timestamptz not null,
  updated_at timestamptz not null default now()
);
create index phrase_learning_events_changes on public.phrase_learning_events (user_id, updated_at);
create index phrase_learning_events_created on public.phrase_learning_events (user_id, created_at);

create table public.user_unmatched_learning_events (
  event_id text primary key,
  user_id uuid not null references public.profiles (id) on delete cascade,
  user_entry_id uuid not null constraint user_unmatched_learning_events_user_entry_id_fkey
    references public.user_vocabulary_entries (id) on delete cascade,
  revision_id uuid,
  session_id text not null default '',
  mode text not null,
  direction text not null default '',
  pass_number integer,
  selected_word_id uuid,
  selected_user_entry_id uuid,
  first_attempt_correct boolean not null,
  response_time_ms bigint not null default 0,
  error_type text,
  voided_at timestamptz,
  merged_word_id uuid references public.words (id),
  merged_phrase_id uuid references public.phrases (id),
  created_at timestamptz not null,
  updated_at timestamptz not null default now()
);
create index user_unmatched_learning_events_changes on public.user_unmatched_learning_events (user_id, updated_at);
create index user_unmatched_learning_events_created on public.user_unmatched_learning_events (user_id, created_at);
create index user_unmatched_learning_events_entry on public.user_unmatched_learning_events (user_entry_id);

create trigger stamp_change before insert or update on public.learning_events for each row execute function private.stamp_change();
create trigger stamp_change before insert or update on public.phrase_learning_events for each row execute function private.stamp_change();
create trigger stamp_change before insert or update on public.user_unmatched_learning_events
  for each row execute function private.stamp_change();

create table public.study_events (
  client_event_id text primary key,
  user_id uuid not null references public.profiles (id) on delete cascade,
  word_id uuid not null references public.words (id),
  word_key text not null default '',
  book_code text,
  from_status text,
  to_status text not null,
  event_type text not null,
  occurred_at timestamptz not null,
  metadata jsonb not null default '{}'
);
create index study_events_user on public.study_events (user_id, occurred_at);

-- Days. Several devices add to one day; `client_state_updated_at` is the clock of the newest snapshot among them, `planned_at` that
-- of the learner's last change of `target_new`, in the book `planned_for` or in all. `asked_new` is what the day asked for, in whatever books.
create table public.study_daily (
  user_id uuid not null references public.profiles (id) on delete cascade,
  study_date date not null,
  target_new integer not null default 0,
  asked_new integer,
  new_words integer not null default 0,
  reviewed_words integer not null default 0,
  mastered_words integer not null default 0,
  fuzzy_words integer not null default 0,
  unknown_words integer not null default 0,
  new_phrases integer not null default 0,
  reviewed_phrases integer not null default 0,
  study_seconds integer not null default 0,
  phrase_study_seconds integer not null default 0,
  total_actions integer not null default 0,
  correct_answers integer not null default 0,
  wrong_answers integer not null default 0,
  phrase_total_actions integer not null default 0,
  phrase_correct_answers integer not null default 0,
  phrase_wrong_answers integer not null default 0,
  planned_at timestamptz,
  planned_for text check (char_length(planned_for) <= 100),
  client_state_updated_at timestamptz,
  updated_at timestamptz not null default now(),
  primary key (user_id, study_date)
);
create trigger stamp_change before insert or update on public.study_daily for each row execute function private.stamp_change();

create table public.user_wordbook_study_time (
  user_id uuid not null references public.profiles (id) on delete cascade,
  wordbook_id uuid not null references public.user_wordbooks (id) on delete cascade,
  study_date date not null,
  study_seconds integer not null default 0,
  phrase_study_seconds integer not null default 0,
  updated_at timestamptz not null default now(),
  primary key (user_id, wordbook_id, study_date)
);
create index user_wordbook_study_time_book on public.user_wordbook_study_time (wordbook_id);
create index user_wordbook_study_time_day on public.user_wordbook_study_time (user_id, study_date, wordbook_id);
create trigger stamp_change before insert or update on public.user_wordbook_study_time
  for each row execute function private.stamp_change();

-- Increments of a day that were applied: a device sends one again until it has the answer, were it a year later. There is one with nearly
-- every answer, so that of each id only eight bytes are kept.
create table public.study_daily_batches (
  user_id uuid not null references public.profiles (id) on delete cascade,
  study_date date not null,
  batches bigint[] not null check (pg_column_size(batches) <= 100000),
  primary key (user_id, study_date)
);
create function private.batch_mark(p_batch_id text) returns bigint
language sql immutable set search_path = '' as $$ select ('x' || left(md5(p_batch_id), 16))::bit(64)::bigint $$;

-- When an account's history was last rewritten here, in whole milliseconds, as devices keep it. It never moves back.
create table public.learning_history_resets (
  user_id uuid primary key references public.profiles (id) on delete cascade,
  reset_at timestamptz not null
);
create function private.keep_reset_clock() returns trigger
language plpgsql set search_path = '' as $$
begin
  new.reset_at := date_trunc('milliseconds', new.reset_at);
  if tg_op = 'UPDATE' and new.reset_at < old.reset_at then
    return null;
  end if;
  return new;
end $$;
create trigger keep_reset_clock before insert or update on public.learning_history_resets
  for each row execute function private.keep_reset_clock();

-- Records go with the entry or word book that they are about, which may be somebody else's: then the learner's devices must take
-- their history anew, or they would go on sending what has no place any more.
create function private.move_reset_clock() returns trigger
language plpgsql security definer set search_path = '' as $$
begin
  insert into public.learning_history_resets (user_id, reset_at)
  select id, clock_timestamp() from public.profiles where id in (select user_id from removed) order by id
  on conflict (user_id) do update set reset_at = excluded.reset_at;
  return null;
end $$;
create trigger move_reset_clock after delete on public.user_unmatched_word_progress referencing old table as removed
  for each statement execute function private.move_reset_clock();
create trigger move_reset_clock after delete on public.user_wordbook_study_time referencing old table as removed
  for each statement execute function private.move_reset_clock();

-- Of two states of a mark the newer stays.
create function private.keep_newest() returns trigger
language plpgsql set search_path = '' as $$
begin
  if new.updated_at < old.updated_at then
    return null;
  end if;
  return new;
end $$;

-- Marks. `updated_at` is the learner's clock and stays as it was sent.
create table public.user_word_marks (
  user_id uuid not null references public.profiles (id) on delete cascade,
  word_id uuid not null references public.words (id),
  is_favorite boolean not null default false,
  is_mastered_override boolean not null default false,
  previous_progress jsonb,
  display_text text not null default '' check (char_length(display_text) <= 300),
  meaning_zh text not null default '' check (char_length(meaning_zh) <= 3000),
  updated_at timestamptz not null,
  primary key (user_id, word_id)
);
create table public.user_phrase_marks (
  user_id uuid not null references public.profiles (id) on delete cascade,
  phrase_id uuid not null references public.phrases (id),
  is_favorite boolean not null default false,
  is_mastered_override boolean not null default false,
  previous_progress jsonb,
  display_text text not null default '' check (char_length(display_text) <= 500),
  meaning_zh text not null default '' check (char_length(meaning_zh) <= 3000),
  updated_at timestamptz not null,
  primary key (user_id, phrase_id)
);
create table public.user_unmatched_marks (
  user_id uuid not null references public.profiles (id) on delete cascade,
  user_entry_id uuid not null references public.user_vocabulary_entries (id) on delete cascade,
  is_favorite boolean not null default false,
  is_mastered_override boolean not null default false,
  previous_progress jsonb,
  progress_snapshot jsonb,
  display_text text not null default '' check (char_length(display_text) <= 300),
  meaning_zh text not null default '' check (char_length(meaning_zh) <= 3000),
  updated_at timestamptz not null,
  primary key (user_id, user_entry_id)
);
create index user_word_marks_updated on public.user_word_marks (user_id, updated_at, word_id);
create index user_phrase_marks_updated on public.user_phrase_marks (user_id, updated_at, phrase_id);
create index user_unmatched_marks_updated on public.user_unmatched_marks (user_id, updated_at, user_entry_id);
create index user_unmatched_marks_entry on public.user_unmatched_marks (user_entry_id);
create trigger keep_newest before update on public.user_word_marks for each row execute function private.keep_newest();
create trigger keep_newest before update on public.user_phrase_marks for each row execute function private.keep_newest();
create trigger keep_newest before update on public.user_unmatched_marks for each row execute function private.keep_newest();

-- A mark of an entry that was deleted meanwhile is passed over: refusing it would hold up all that the device sends after it.
create function private.skip_deleted_entry() returns trigger
language plpgsql security definer set search_path = '' as $$
begin
  return case when exists (select from public.user_vocabulary_entries where id = new.user_entry_id) then new end;
end $$;
create trigger skip_deleted_entry before insert on public.user_unmatched_marks for each row execute function private.skip_deleted_entry();

-- A device that doesn't know the new content yet goes on marking the entry. Of both marks the newest stands.
create function private.pass_on_mark() returns trigger
language plpgsql security definer set search_path = '' as $$
declare
  target record;
begin
  select counted.* into target from public.user_vocabulary_entries entry
  cross join lateral private.counts_for(private.entry_item(entry.id), entry) counted where entry.id = new.user_entry_id;
  if target.word_id is not null then
    insert into public.user_word_marks (user_id, word_id, is_mastered_override, previous_progress, display_text, meaning_zh, updated_at)
    values (new.user_id, target.word_id, new.is_mastered_override, new.previous_progress, new.display_text, new.meaning_zh, new.updated_at)
    on conflict (user_id, word_id) do update set is_mastered_override = excluded.is_mastered_override,
      previous_progress = excluded.previous_progress, updated_at = excluded.updated_at;
  elsif target.phrase_id is not null then
    insert into public.user_phrase_marks (user_id, phrase_id, is_mastered_override, previous_progress, display_text, meaning_zh, updated_at)
    values (new.user_id, target.phrase_id, new.is_mastered_override, new.previous_progress, new.display_text, new.meaning_zh, new.updated_at)
    on conflict (user_id, phrase_id) do update set is_mastered_override = excluded.is_mastered_override,
      previous_progress = excluded.previous_progress, updated_at = excluded.updated_at;
  end if;
  return null;
end $$;
create trigger pass_on_mark after insert or update on public.user_unmatched_marks for each row execute function private.pass_on_mark();

-- Whether a learner has marked as known what an entry counts for. Whatever its progress says, it is mastered then, and never due or weak.
create function private.is_known(p_owner uuid, p_word_id uuid, p_phrase_id uuid, p_entry_id uuid) returns boolean
language sql stable return case
  when p_word_id is not null then exists (
    select from public.user_word_marks where user_id = p_owner and word_id = p_word_id and is_mastered_override)
  when p_phrase_id is not null then exists (
    select from public.user_phrase_marks where user_id = p_owner and phrase_id = p_phrase_id and is_mastered_override)
  else exists (select from public.user_unmatched_marks where user_id = p_owner and user_entry_id = p_entry_id and is_mastered_override)
end;

-- Several devices change settings: `changes` has a clock for each, under its column's name.
create table public.user_settings (
  user_id uuid primary key references public.profiles (id) on delete cascade,
  daily_new_words integer not null default 30,
  extra_batch_size integer not null default 10,
  preferred_accent text not null default 'us',
  exclude_mastered boolean not null default true,
  speech_rate numeric not null default 0.9,
  study_font_level integer not null default 2,
  font_scale_version integer not null default 2,
  theme_key text not null default 'clear-blue',
  theme_version integer not null default 1,
  selected_book_code text,
  -- The learner's own word book, or what the teacher gave: an assignment. Null while an official book is in study.
  wordbook_in_study uuid,
  sequence_mode text,
  -- Null: no limit.
  review_history_days integer default 60,
  wordbook_prompt text check (char_length(wordbook_prompt) <= 6000),
  item_study_tab_order text[],
  detail_read_aloud_mode text not null default 'word',
  home_shortcut_order text[],
  changes jsonb not null default '{}' check (octet_length(changes::text) <= 4000),
  updated_at timestamptz not null default now()
);
-- A device sends what was changed there. What another has changed later stays.
create function private.keep_newest_settings() returns trigger
language plpgsql set search_path = '' as $$
declare
  later jsonb;
begin
  select coalesce(jsonb_object_agg(name, clock), '{}') into later from jsonb_each(old.changes) change(name, clock)
  where clock::bigint > coalesce((new.changes -> name)::bigint, 0);
  new := jsonb_populate_record(new,
    (select coalesce(jsonb_object_agg(name, to_jsonb(old) -> name), '{}') from jsonb_object_keys(later) name));
  new.changes := old.changes || new.changes || later;
  new.updated_at := greatest(old.updated_at, new.updated_at);
  return new;
end $$;
create trigger keep_newest before update on public.user_settings for each row execute function private.keep_newest_settings();

-- A device whose clock is ahead would win against all changes that come after its own, until that time.
create function private.cut_future_clocks() returns trigger
language plpgsql set search_path = '' as $$
begin
  if jsonb_typeof(new.changes) = 'object' then
    new.changes := (select coalesce(jsonb_object_agg(name, least(clock::numeric, floor(extract(epoch from clock_timestamp()) * 1000))), '{}')
      from jsonb_each_text(new.changes) change(name, clock));
  end if;
  return new;
end $$;
create trigger cut_future_clocks before insert or update on public.user_settings for each row execute function private.cut_future_clocks();

create table public.audio_training_progress (
  user_id uuid not null references public.profiles (id) on delete cascade,
  kind text not null check (kind in ('listening', 'dictation')),
  payload jsonb not null check (pg_column_size(payload) <= 4194304),
  revision integer not null check (revision > 0),
  updated_at timestamptz not null default now(),
  primary key (user_id, kind)
);

create table public.article_reading_progress (
  user_id uuid not null references public.profiles (id) on delete cascade,
  reading_key text not null check (reading_key ~ '^[0-9a-f]{64}$'),
  completed_at timestamptz not null,
  primary key (user_id, reading_key)
);

-- A learner reads an entry that a teacher's word book gave them, or that they have answered.
create function private.may_read_entry(p_entry_id uuid) returns boolean
language sql stable security definer set search_path = '' as $$
  select exists (select from public.user_unmatched_word_progress where user_id = auth.uid() and user_entry_id = p_entry_id)
    or exists (
      select from public.user_wordbook_revision_items item
      join public.user_wordbook_assignments assignment on assignment.revision_id = item.revision_id
      where item.user_entry_id = p_entry_id and assignment.student_id = auth.uid()
    )
$$;

-- Whose these can be: only their entries are asked one by one, and not those of everybody.
create function private.entry_owners() returns uuid[]
language plpgsql stable security definer set search_path = '' as $$
begin
  return array(
    select owner_id from public.user_wordbooks where id = any (private.assigned_wordbooks())
    union
    select owner_id from public.user_unmatched_word_progress join public.user_vocabulary_entries on id = user_entry_id where user_id = auth.uid()
  ) || auth.uid();
end $$;
create policy "owner, learners" on public.user_vocabulary_entries for select to authenticated
  using (owner_id = any ((select private.entry_owners())::uuid[]) and (owner_id = (select auth.uid()) or private.may_read_entry(id)));

-- Rights: everybody keeps their own records; teachers and administrators read what they need to teach.
do $$
declare
  name text;
begin
  -- Read by the learner, the learner's teacher and administrators.
  foreach name in array array['user_word_progress', 'user_phrase_progress', 'user_unmatched_word_progress', 'learning_events',
    'phrase_learning_events', 'user_unmatched_learning_events', 'study_daily', 'user_settings']
  loop
    execute format('create policy "learner, teacher, administrators" on public.%I for select to authenticated
      using (user_id = any ((select private.learners())::uuid[]) or (select private.is_admin()))', name);
  end loop;
  -- Read by the learner alone.
  foreach name in array array['study_events', 'user_wordbook_study_time', 'user_word_marks', 'user_phrase_marks', 'user_unmatched_marks',
    'audio_training_progress', 'article_reading_progress']
  loop
    execute format('create policy "own" on public.%I for select to authenticated using (user_id = (select auth.uid()))', name);
  end loop;
  -- Added by the learner's devices.
  foreach name in array array['user_word_progress', 'user_phrase_progress', 'learning_events', 'phrase_learning_events', 'study_events',
    'study_daily', 'user_word_marks', 'user_phrase_marks', 'user_unmatched_marks', 'user_settings', 'article_reading_progress']
  loop
    execute format('create policy "add own" on public.%I for insert to authenticated with check (user_id = (select auth.uid()))', name);
    execute format('grant insert on public.%I to authenticated', name);
    execute format('create trigger take_own_turn before insert or update on public.%I for each statement
      execute function private.take_own_turn()', name);
  end loop;
  -- Replaced by them.
  foreach name in array array['user_word_progress', 'user_phrase_progress', 'study_daily', 'user_word_marks', 'user_phrase_marks',
    'user_unmatched_marks', 'user_settings', 'learning_events', 'phrase_learning_events']
  loop
    execute format('create policy "change own" on public.%I for update to authenticated
      using (user_id = (select auth.uid())) with check (user_id = (select auth.uid()))', name);
    -- An answer can only be withdrawn.
    execute format('grant update %s on public.%I to authenticated',
      case when name like '%learning_events' then '(voided_at, updated_at)' else '' end, name);
  end loop;
  foreach name in array array['user_word_progress', 'user_phrase_progress', 'user_unmatched_word_progress', 'learning_events',
    'phrase_learning_events', 'user_unmatched_learning_events', 'study_events', 'study_daily', 'user_wordbook_study_time',
    'user_word_marks', 'user_phrase_marks', 'user_unmatched_marks', 'user_settings', 'audio_training_progress', 'article_reading_progress']
  loop
    execute format('alter table public.%I enable row level security', name);
    execute format('grant select on public.%I to authenticated', name);
  end loop;
end $$;
alter table public.study_daily_batches enable row level security;
alter table public.learning_history_resets enable row level security;

-- Nobody fills the disk with what comes row by row: whoever studies all day gives some thousand answers. The arguments: which rows count
-- beside those that are the caller's, and by which column these are.
create function private.refuse_flood() returns trigger
language plpgsql security definer set search_path = '' as $$
declare
  is_flood boolean;
begin
  execute format('select count(*) > 100000 from public.%I where %I = $1 %s', tg_table_name, coalesce(tg_argv[1], 'user_id'), tg_argv[0])
    into is_flood using auth.uid();
  if is_flood then
    raise exception '今天的学习记录过多，其余的明天再同步' using errcode = 'PT429';
  end if;
  return null;
end $$;
create trigger refuse_flood before insert on public.learning_events for each statement
  execute function private.refuse_flood('and updated_at > now() - interval ''1 day''');
create trigger refuse_flood before insert on public.phrase_learning_events for each statement
  execute function private.refuse_flood('and updated_at > now() - interval ''1 day''');
create trigger refuse_flood before insert on public.study_events for each statement execute function private.refuse_flood('');
create trigger refuse_flood before insert on public.user_unmatched_marks for each statement execute function private.refuse_flood('');
create trigger refuse_flood before insert on public.study_daily for each statement execute function private.refuse_flood('');
create trigger refuse_flood before insert on public.article_reading_progress for each statement execute function private.refuse_flood('');

-- Teachers read thousands of these rows at once: whatever a learner writes there, nobody waits long for them. An honest answer takes a third
-- of this.
select private.limit_sizes(1000, 5000);
do $$
declare
  name text;
begin
  foreach name in array array['learning_events', 'phrase_learning_events', 'study_events'] loop
    execute format('alter table public.%1$I add check (pg_column_size(%1$I) <= 2000)', name);
  end loop;
end $$;
-- Those of own entries move to the tables above, with everybody's at once, and get longer by where they have gone: one that had no room there
-- would keep new content out.
alter table public.user_unmatched_learning_events add check (pg_column_size(row(event_id, session_id, mode, direction, error_type)) <= 1500);
