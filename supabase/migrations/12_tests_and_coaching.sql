-- Vocabulary tests, and coaching, in which a teacher goes through words with a student. The functions `vocabulary-reading-test` and
-- `word-coaching` work with them; clients only read their results.

-- Vocabulary tests

-- The words of which they are drawn.
create table public.vocabulary_test_items (
  bank text not null check (bank in ('frequency', 'tianjin')),
  word text not null check (char_length(word) <= 80),
  -- The thousand of the most common words that it belongs to.
  level integer not null check (level > 0),
  -- What it means (`right`), and what it doesn't (`wrong`).
  meanings jsonb not null check (octet_length(meanings::text) <= 1000),
  primary key (bank, word)
);

-- The tests that people are taking. A running one holds its own copy of the words.
create table public.vocabulary_test_runs (
  user_id uuid not null references public.profiles (id) on delete cascade,
  test_type text not null check (char_length(test_type) <= 40),
  session_id uuid not null unique,
  completed boolean not null default false,
  version integer not null default 1,
  state jsonb not null,
  -- The row of `vocabulary_test_sessions`, once the test is completed.
  result jsonb,
  primary key (user_id, test_type)
);

-- What completed tests have shown.
create table public.vocabulary_test_sessions (
  id uuid primary key default gen_random_uuid(),
  user_id uuid not null references public.profiles (id) on delete cascade,
  test_type text not null,
  source text not null default '',
  status text not null,
  algorithm_version text not null,
  calibration_version text,
  dataset_version text,
  translation_version text,
  test_form text,
  started_at timestamptz not null default now(),
  completed_at timestamptz,
  item_count integer not null default 0,
  correct_count integer not null default 0,
  estimated_vocabulary_size integer,
  scores_by_level jsonb,
  highest_mastered_level integer,
  duration_seconds integer,
  created_at timestamptz not null default now()
);
create index vocabulary_test_sessions_user on public.vocabulary_test_sessions (user_id, status, completed_at);

create function private.keep_test_result() returns trigger
language plpgsql set search_path = '' as $$
begin
  insert into public.vocabulary_test_sessions select * from jsonb_populate_record(null::public.vocabulary_test_sessions, new.result);
  return null;
end $$;
create trigger keep_result after update on public.vocabulary_test_runs for each row
  when (new.completed and not old.completed) execute function private.keep_test_result();

alter table public.vocabulary_test_items enable row level security;
alter table public.vocabulary_test_runs enable row level security;
alter table public.vocabulary_test_sessions enable row level security;
grant select on public.vocabulary_test_sessions to authenticated;
create policy "own" on public.vocabulary_test_sessions for select to authenticated using (user_id = (select auth.uid()));

-- Coaching: a teacher goes through words with a student. What the student answers counts for the student.

create table public.coaching_runs (
  id uuid primary key,
  teacher_id uuid not null references public.profiles (id) on delete cascade,
  student_id uuid not null references public.profiles (id) on delete cascade,
  book_id uuid not null references public.wordbooks (id),
  ended boolean not null default false,
  version integer not null default 1,
  state jsonb not null check (octet_length(state::text) <= 2000000),
  begun_at timestamptz not null default now()
);
create index coaching_runs_pair on public.coaching_runs (teacher_id, student_id, begun_at);
create index coaching_runs_student on public.coaching_runs (student_id);

-- What was done: a request whose answer was lost comes again.
create table public.coaching_receipts (
  teacher_id uuid not null references public.profiles (id) on delete cascade,
  operation_id uuid not null,
  primary key (teacher_id, operation_id)
);

alter table public.coaching_runs enable row level security;
alter table public.coaching_receipts enable row level security;

create function private.require_coach(p_teacher uuid, p_student uuid) returns void
language plpgsql stable set search_path = '' as $$
begin
  if p_student is null or not p_student = any (private.students(p_teacher)) then
    raise exception '只能带背自己的学生' using errcode = '42501';
  end if;
end $$;

create function public.get_coaching_overview(p_teacher uuid) returns jsonb
language plpgsql stable set search_path = '' as $$
begin
  if not exists (select from public.profiles where id = p_teacher and role in ('teacher', 'admin')) then
    raise exception '只有教师可以带背' using errcode = '42501';
  end if;
  return jsonb_build_object(
    'students', (
      select coalesce(jsonb_agg(jsonb_build_object('id', id, 'name', name, 'display_name', name, 'email', email) order by name, id), '[]')
      from (select id, email, coalesce(nullif(display_name, ''), email) as name from public.profiles
        where id = any (private.students(p_teacher))) student
    ),
    'books', (
      select coalesce(jsonb_agg(jsonb_build_object('id', id, 'name', name, 'code', code, 'count', source_count,
        'source_version', source_version, 'metadata', metadata) order by sort_order, id), '[]')
      from public.wordbooks where is_active
    )
  );
end $$;

-- What a student has achieved with words of a book: with all of them, or with those given and then in full.
create function public.get_coaching_facts(p_teacher uuid, p_student uuid, p_book uuid, p_words uuid[] = null) returns jsonb
language plpgsql stable set search_path = '' as $$
declare
  left_out text[] := array['user_id', 'updated_at'] || case when p_words is null then
    array['state_clocks', 'word_key', 'book_id', 'last_direction', 'last_weak_reason', 'last_weak_event_at', 'weak_entered_at'] end;
  chosen uuid[] := coalesce(p_words, (select array_agg(word_id) from public.wordbook_entries where wordbook_id = p_book));
begin
  perform private.require_coach(p_teacher, p_student);
  return jsonb_build_object(
    'progress', (
      select coalesce(jsonb_agg(jsonb_strip_nulls(to_jsonb(p) - left_out)), '[]')
      from public.user_word_progress p where user_id = p_student and word_id = any (chosen)
    ),
    'masteredIds', (
      select coalesce(jsonb_agg(word_id), '[]')
      from public.user_word_marks where user_id = p_student and is_mastered_override and word_id = any (chosen)
    ),
    'kept', (
      select jsonb_object_agg(word_id, previous_progress)
      from public.user_word_marks where user_id = p_student and is_mastered_override and word_id = any (p_words)
    ),
    'active', (
      select jsonb_build_object('id', id, 'bookId', book_id, 'count', jsonb_array_length(state -> 'wordIds'))
      from public.coaching_runs where teacher_id = p_teacher and student_id = p_student and not ended order by begun_at desc limit 1
    )
  );
end $$;

create function public.get_coaching_run(p_teacher uuid, p_id uuid) returns jsonb
language plpgsql stable set search_path = '' as $$
declare
  run public.coaching_runs;
begin
  select * into run from public.coaching_runs where id = p_id and teacher_id = p_teacher;
  if found then
    perform private.require_coach(p_teacher, run.student_id);
    return to_jsonb(run);
  end if;
  return null;
end $$;

-- The words of a book, of which questions are made.
create function public.get_coaching_words(p_book uuid) returns jsonb
language sql stable set search_path = '' as $$
  select coalesce(jsonb_agg(jsonb_build_object('id', word.id, 'word', word.lemma, 'key', word.normalized_lemma,
    'meaning', entry.raw_meaning, 'order', entry.source_order) order by entry.source_order), '[]')
  from public.wordbook_entries entry join public.words word on word.id = entry.word_id
  where entry.wordbook_id = p_book
$$;

-- Stores everything that one step changes, or nothing: then something has changed meanwhile, and the step has to be worked out anew.
-- `p_changes`: `run`, `progress`, `answer`, `viewed` (an answer whose word was looked at), `mark`, `event` (of that mark),
-- `day` {id, date, delta}, `receipt`.
create function public.save_coaching(p_teacher uuid, p_student uuid, p_changes jsonb) returns boolean
language plpgsql set search_path = '' as $$
declare
  run public.coaching_runs;
  mark public.user_word_marks;
  day jsonb;
begin
  perform private.limit_arguments(row(p_changes), 3000000);
  perform private.take_turns(p_student);
  perform private.require_coach(p_teacher, p_student);
  run := jsonb_populate_record(null::public.coaching_runs, p_changes -> 'run');
  mark := jsonb_populate_record(null::public.user_word_marks, p_changes -> 'mark');
  day := p_changes -> 'day';
  if p_changes ? 'receipt' then
    insert into public.coaching_receipts values (p_teacher, (p_changes ->> 'receipt')::uuid) on conflict do nothing;
    if not found then
      return true;
    end if;
  end if;

  if run.version = 1 then
    insert into public.coaching_runs (id, teacher_id, student_id, book_id, ended, state)
    values (run.id, p_teacher, p_student, run.book_id, run.ended, run.state) on conflict (id) do nothing;
    if found then
      update public.coaching_runs set ended = true where teacher_id = p_teacher and student_id = p_student and id <> run.id and not ended;
    end if;
  elsif run.id is not null then
    update public.coaching_runs set state = run.state, ended = run.ended, version = run.version
    where id = run.id and teacher_id = p_teacher and student_id = p_student and version = run.version - 1;
    if not found then
      return false;
    end if;
  end if;

  perform private.store_words(coalesce(p_changes -> 'progress', '[]'), coalesce(p_changes -> 'answers', '[]'), p_student);
  update public.learning_events set viewed_correct_detail = true where event_id = p_changes ->> 'viewed' and user_id = p_student;

  if mark.word_id is not null then
    insert into public.user_word_marks as present (user_id, word_id, is_mastered_override, previous_progress, display_text, meaning_zh,
      updated_at)
    values (p_student, mark.word_id, mark.is_mastered_override, mark.previous_progress, mark.display_text, mark.meaning_zh, mark.updated_at)
    on conflict (user_id, word_id) do update set is_mastered_override = excluded.is_mastered_override,
      previous_progress = excluded.previous_progress, updated_at = greatest(excluded.updated_at, present.updated_at + interval '1 ms');
    insert into public.study_events
    select sent.* from jsonb_populate_record(null::public.study_events,
      (p_changes -> 'event') || jsonb_build_object('user_id', p_student)) sent
    on conflict do nothing;
  end if;

  if day is not null then
    perform private.add_to_day(day ->> 'id', (day ->> 'date')::date, day -> 'delta', null, (
      select jsonb_build_object('new_words', coalesce(sum(new_words), 0) + private.counted(day -> 'delta', 'new_words'),
        'reviewed_words', coalesce(sum(reviewed_words), 0) + private.counted(day -> 'delta', 'reviewed_words'))
      from public.study_daily where user_id = p_student and study_date = (day ->> 'date')::date
    ), null, null, 'infinity', p_student);
  end if;
  return true;
exception
  when raise_exception then
    -- A device of the student has changed the progress.
    return false;
end $$;

select private.limit_sizes();
