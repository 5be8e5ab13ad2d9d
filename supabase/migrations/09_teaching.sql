-- What teachers give their students, write of them and see of what they learn.

create table public.learning_tasks (
  id uuid primary key default gen_random_uuid(),
  student_id uuid not null references public.profiles (id) on delete cascade,
  teacher_id uuid not null references public.profiles (id) on delete cascade,
  book_id uuid not null references public.wordbooks (id),
  daily_new_words integer not null check (daily_new_words between 1 and 1000),
  review_mode text not null default 'auto',
  start_date date not null,
  due_date date not null check (due_date >= start_date),
  note text not null default '' check (char_length(note) <= 500),
  status text not null default 'active' check (status in ('active', 'completed', 'expired', 'cancelled')),
  created_at timestamptz not null default now(),
  updated_at timestamptz not null default now()
);
create index learning_tasks_student on public.learning_tasks (student_id, created_at desc);
create index learning_tasks_teacher on public.learning_tasks (teacher_id);
create index learning_tasks_due on public.learning_tasks (due_date) where status = 'active';
create trigger touch before update on public.learning_tasks for each row execute function private.touch();

create table public.report_teacher_notes (
  id uuid primary key default gen_random_uuid(),
  student_id uuid not null references public.profiles (id) on delete cascade,
  teacher_id uuid not null references public.profiles (id) on delete cascade,
  report_type text not null check (report_type in ('daily', 'weekly')),
  period_start date not null,
  period_end date not null,
  teacher_comment text not null default '',
  next_period_plan text not null default '',
  created_at timestamptz not null default now(),
  updated_at timestamptz not null default now(),
  unique (student_id, teacher_id, report_type, period_start, period_end),
  check (greatest(char_length(teacher_comment), char_length(next_period_plan)) <= case report_type when 'daily' then 1000 else 1500 end)
);
create index report_teacher_notes_teacher on public.report_teacher_notes (teacher_id);
create trigger touch before insert or update on public.report_teacher_notes for each row execute function private.touch();

alter table public.learning_tasks enable row level security;
alter table public.report_teacher_notes enable row level security;

grant select on public.learning_tasks, public.report_teacher_notes to authenticated;
grant insert (student_id, teacher_id, book_id, daily_new_words, review_mode, start_date, due_date, note, status),
  update (status, updated_at) on public.learning_tasks to authenticated;
grant insert (student_id, teacher_id, report_type, period_start, period_end, teacher_comment, next_period_plan, updated_at),
  update (student_id, teacher_id, report_type, period_start, period_end, teacher_comment, next_period_plan, updated_at)
  on public.report_teacher_notes to authenticated;

create policy "student, writer, teacher, administrators" on public.learning_tasks for select to authenticated
  using (teacher_id = (select auth.uid()) or student_id = any ((select private.learners())::uuid[]) or (select private.is_admin()));
create policy "teachers add" on public.learning_tasks for insert to authenticated
  with check (teacher_id = (select auth.uid()) and status = 'active'
    and (student_id = any ((select private.students())::uuid[]) or (select private.is_admin())));
create policy "writer, teacher, administrators change" on public.learning_tasks for update to authenticated
  using (teacher_id = (select auth.uid()) or student_id = any ((select private.students())::uuid[]) or (select private.is_admin()))
  -- Who no longer teaches the student may end a task given before, but not begin it anew.
  with check (student_id = any ((select private.students())::uuid[]) or (select private.is_admin())
    or (teacher_id = (select auth.uid()) and status <> 'active'));

create policy "student, teacher, administrators" on public.report_teacher_notes for select to authenticated
  using (student_id = any ((select private.learners())::uuid[]) or (select private.is_admin()));
create policy "teachers add" on public.report_teacher_notes for insert to authenticated
  with check (teacher_id = (select auth.uid()) and (student_id = any ((select private.students())::uuid[]) or (select private.is_admin())));
create policy "writer changes" on public.report_teacher_notes for update to authenticated
  using (teacher_id = (select auth.uid()) and (student_id = any ((select private.students())::uuid[]) or (select private.is_admin())))
  with check (teacher_id = (select auth.uid()) and (student_id = any ((select private.students())::uuid[]) or (select private.is_admin())));

-- Tasks

-- Nobody could end the tasks of a teacher who no longer teaches the student: they end with the link. A new teacher takes them over.
create function private.end_tasks() returns trigger
language plpgsql security definer set search_path = '' as $$
begin
  update public.learning_tasks set status = 'cancelled'
  where student_id = old.student_id and teacher_id = old.teacher_id and status = 'active';
  return null;
end $$;
create trigger end_tasks after delete on public.teacher_student_assignments for each row execute function private.end_tasks();

-- A link stays while its teacher gives something, or that would not end with it. People first, as whoever deletes an account has them.
create function private.hold_link() returns trigger
language plpgsql security definer set search_path = '' as $$
begin
  perform from public.profiles where id in (new.student_id, new.teacher_id) order by id for key share;
  perform from public.teacher_student_assignments where student_id = new.student_id and teacher_id = new.teacher_id for share;
  if not found and auth.uid() is not null and not private.is_admin() then
    raise exception '只能布置给自己的学生' using errcode = '42501';
  end if;
  return new;
end $$;
create trigger hold_link before insert on public.learning_tasks for each row execute function private.hold_link();
create trigger hold_link before insert on public.user_wordbook_assignments for each row execute function private.hold_link();

-- A study day ends at four in the morning, and the learner's time zone is not known here: 40 hours after the day began in UTC
-- it is over everywhere.
create function public.expire_learning_tasks() returns jsonb
language sql security definer set search_path = '' as $$
  with expired as (
    update public.learning_tasks set status = 'expired'
    where id in (
      -- Those of somebody who does the same just now are passed over.
      select id from public.learning_tasks where status = 'active' and due_date <= ((now() at time zone 'utc') - interval '40 hours')::date
      for update skip locked
    )
    returning id
  )
  select jsonb_build_object('expired', count(*)) from expired
$$;

-- Word books that were given

create function public.assign_teacher_wordbook(p_revision_id uuid, p_student_ids uuid[], p_start_date date, p_due_date date = null,
  p_daily_new_words integer = 30) returns jsonb
language plpgsql security definer set search_path = '' as $$
declare
  given uuid[];
begin
  perform private.require_teacher();
  if not exists (
    select from public.user_wordbook_revisions revision join public.user_wordbooks book on book.id = revision.wordbook_id
    where revision.id = p_revision_id and book.owner_id = auth.uid() and book.audience = 'teacher' and book.archived_at is null
  ) then
    raise exception '只能布置自己的、未归档的教学词书' using errcode = '42501';
  end if;
  if coalesce(cardinality(p_student_ids), 0) not between 1 and 200 or p_start_date is null or p_due_date < p_start_date
    or coalesce(p_daily_new_words, 0) not between 1 and 1000 then
    raise exception '请选择 1–200 名学生，每日 1–1000 个新词，截止日期不早于开始日期' using errcode = '22023';
  end if;
  perform private.take_turns(auth.uid());
  if not p_student_ids <@ private.students() then
    raise exception '只能布置给自己的学生' using errcode = '42501';
  end if;
  with saved as (
    insert into public.user_wordbook_assignments as present (revision_id, teacher_id, student_id, start_date, due_date, daily_new_words)
    select p_revision_id, auth.uid(), student, p_start_date, p_due_date, p_daily_new_words from (select distinct unnest(p_student_ids)) s (student)
    on conflict (revision_id, student_id) where status = 'active' do update set
      teacher_id = excluded.teacher_id, start_date = excluded.start_date, due_date = excluded.due_date,
      daily_new_words = excluded.daily_new_words, updated_at = now()
    returning id
  )
  select array_agg(id) into given from saved;
  -- Some may know all of it.
  perform private.complete_wordbooks(p_student_ids);
  return (select jsonb_agg(to_jsonb(assignment)) from public.user_wordbook_assignments assignment where id = any (given));
end $$;

create function public.cancel_teacher_wordbook_assignment(p_assignment_id uuid) returns jsonb
language plpgsql security definer set search_path = '' as $$
declare
  assignment public.user_wordbook_assignments;
begin
  update public.user_wordbook_assignments set status = 'cancelled', updated_at = now()
  where id = p_assignment_id and (teacher_id = auth.uid() or private.is_admin()) returning * into assignment;
  if not found then
    raise exception '没有权限取消这个布置' using errcode = '42501';
  end if;
  return to_jsonb(assignment);
end $$;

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

-- It is completed when the first day of every entry is behind the student or the entry is known, in whatever book that was learned. One
-- that is just being changed waits for the next answer: to wait for it here could lock out whoever deletes the book.
-- The tasks are found as an array, at once: with `in`, a plan that is kept from when nobody had a book looks for them anew for each task.
create function private.complete_wordbooks(p_students uuid[]) returns void
language plpgsql security definer set search_path = '' as $$
begin
  -- Once it begins, another version of a book takes the place of the one that a student had before. Of one that is completed, `updated_at` says
  -- when that was.
  update public.user_wordbook_assignments set status = 'expired', updated_at = now()
  where id = any (array(
    select given.id from public.user_wordbook_assignments given
    join public.user_wordbook_revisions revision on revision.id = given.revision_id
    where given.student_id = any (p_students) and given.status = 'active'
      and exists (
        select from public.user_wordbook_assignments next join public.user_wordbook_revisions version on version.id = next.revision_id
        where next.student_id = given.student_id and next.status in ('active', 'completed')
          and case next.status when 'active' then next.updated_at else next.created_at end > given.updated_at
          and next.start_date <= (now() at time zone 'Asia/Shanghai')::date
          and version.wordbook_id = revision.wordbook_id and version.id <> revision.id
      )
    for update of given skip locked
  ));
  update public.user_wordbook_assignments set status = 'completed', updated_at = now()
  where id = any (array(
    select given.id from public.user_wordbook_assignments given
    where given.student_id = any (p_students) and given.status = 'active'
      and exists (select from public.user_wordbook_revision_items where revision_id = given.revision_id)
      -- Nearly always the last entry is still to be learned, and no other one is looked at. As `not exists`, each answer would read the entries
      -- of everybody. Without the `offset`, all are judged before they are sorted as long as the database knows little of its tables.
      and (
        select target.id from (
          select item.id, counted.* from public.user_wordbook_revision_items item
          join public.user_vocabulary_entries entry on entry.id = item.user_entry_id
          cross join lateral private.counts_for(item, entry) counted
          where item.revision_id = given.revision_id order by item.source_order desc offset 0
        ) target
        where not private.has_learned(given.student_id, target.word_id, target.phrase_id, target.user_entry_id)
          and not private.is_known(given.student_id, target.word_id, target.phrase_id, target.user_entry_id)
        limit 1
      ) is null
    for update skip locked
  ));
end $$;

create function private.complete_wordbook_assignments() returns trigger
language plpgsql security definer set search_path = '' as $$
begin
  perform private.complete_wordbooks(array(select distinct user_id from changed));
  return null;
end $$;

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

-- The caller's students, and their teacher word books with what each student has learned of them.
create function private.teacher_content() returns jsonb
language plpgsql stable security definer set search_path = '' as $$
begin
  perform private.require_teacher();
  return (
    with assigned as (
      select assignment.*, revision.wordbook_id, revision.version_no
      from public.user_wordbook_assignments assignment
      join public.user_wordbook_revisions revision on revision.id = assignment.revision_id
      join public.user_wordbooks book on book.id = revision.wordbook_id
      where book.owner_id = auth.uid() and book.audience = 'teacher' and student_id = any (private.students())
    ), asked as materialized ( -- Two entries can mean the same word.
      select distinct revision_id, coalesce(target.word_id, target.phrase_id, target.user_entry_id) as item_id
      from public.user_wordbook_revision_items item
      join public.user_vocabulary_entries entry on entry.id = item.user_entry_id
      cross join lateral private.counts_for(item, entry) target
      where revision_id in (select revision_id from assigned)
    ), learned as materialized ( -- Else it is worked out anew for each of them.
      select revision_id, user_id as student_id, count(*) filter (where learned) as learned_count, count(*) filter (where mastered) as mastered_count
      from asked join private.achieved(private.students(), array(select distinct item_id from asked)) achieved using (item_id)
      group by revision_id, user_id
    ), sizes as (
      select revision_id, count(*) as total_count from asked group by revision_id
    ), rows as (
      select wordbook_id, jsonb_agg(jsonb_build_object('id', assigned.id, 'revision_id', revision_id, 'student_id', student_id,
        'student_name', student.display_name, 'version_no', version_no, 'status', status, 'start_date', start_date, 'due_date', due_date,
        'updated_at', assigned.updated_at, 'daily_new_words', daily_new_words, 'learned_count', coalesce(learned_count, 0),
        'mastered_count', coalesce(mastered_count, 0), 'total_count', coalesce(total_count, 0)) order by assigned.created_at desc, assigned.id) as assignments
      from assigned join public.profiles student on student.id = student_id left join sizes using (revision_id)
      left join learned using (revision_id, student_id)
      group by wordbook_id
    )
    select jsonb_build_object(
      'students', (select coalesce(jsonb_agg(jsonb_build_object('id', id, 'display_name', display_name, 'email', email)
          order by display_name, id), '[]')
        from public.profiles where id = any (private.students())),
      'wordbooks', (select coalesce(jsonb_agg(to_jsonb(book) || jsonb_build_object('item_count', revision.item_count,
          'revision', to_jsonb(revision), 'assignments', coalesce(assignments, '[]')) order by book.updated_at desc, book.id), '[]')
        from public.user_wordbooks book
        left join public.user_wordbook_revisions revision on revision.id = book.current_revision_id
        left join rows on rows.wordbook_id = book.id
        where book.owner_id = auth.uid() and book.audience = 'teacher')
    )
  );
end $$;

-- What students have learned

-- Whether anything was learnt on a day. One that only holds a changed target is none, nor is one on which a page that was left open was seen
-- again for a moment: time counts by the minute. What a device has stored there may be as large as the columns hold.
create function private.has_studied(p_day public.study_daily) returns boolean
language sql immutable return greatest(p_day.new_words, p_day.reviewed_words, p_day.total_actions, p_day.new_phrases, p_day.reviewed_phrases,
  p_day.phrase_total_actions) > 0 or p_day.study_seconds::bigint + p_day.phrase_study_seconds >= 60;

-- The last day on which each of them learnt anything. One to come, as a wrong clock makes it, would stand there until then.
create function public.get_latest_study_days() returns table (user_id uuid, study_date date)
language sql stable security definer set search_path = '' as $$
  select person.id, latest.study_date
  from unnest(case when private.is_admin() then array(select id from public.profiles) else private.learners() end) person (id)
  cross join lateral (
    select daily.study_date from public.study_daily daily
    where daily.user_id = person.id and study_date <= current_date + 1 and private.has_studied(daily)
    order by daily.study_date desc limit 1
  ) latest
$$;

create function public.get_student_recent_learning_records(p_student_id uuid, p_limit integer = 30)
returns table (user_id uuid, created_at timestamptz, word text, first_attempt_correct boolean)
language plpgsql stable security definer set search_path = '' as $$
#variable_conflict use_column
declare
  count integer := least(greatest(p_limit, 1), 30);
begin
  perform private.require_reader(p_student_id);
  return query
  (select e.user_id, e.created_at, w.lemma, e.first_attempt_correct
    from public.learning_events e join public.words w on w.id = e.word_id
    where e.user_id = p_student_id and e.voided_at is null order by e.created_at desc limit count)
  union all
  (select e.user_id, e.created_at, p.display, e.first_attempt_correct
    from public.phrase_learning_events e join public.phrases p on p.id = e.phrase_id
    where e.user_id = p_student_id and e.voided_at is null order by e.created_at desc limit count)
  union all
  (select e.user_id, e.created_at, coalesce(item.display_text, entry.input_text), e.first_attempt_correct
    from public.user_unmatched_learning_events e join public.user_vocabulary_entries entry on entry.id = e.user_entry_id
    left join private.wordbook_items item on item.revision_id = e.revision_id and item.user_entry_id = e.user_entry_id
    where e.user_id = p_student_id and e.voided_at is null and e.merged_word_id is null and e.merged_phrase_id is null
    order by e.created_at desc limit count)
  order by created_at desc limit count;
end $$;

-- Items that a learner may need to work on: everything with mistakes in its history that isn't marked as known, nor right in three reviews
-- since (`WEAK_NO_LONGER`), with its whole progress. Which of them are weak changes with the hour: the page tells, by the same rule for the
-- learner and for the teacher.
create function public.get_student_weak_items(p_student_id uuid) returns jsonb
language plpgsql stable security definer set search_path = '' as $$
declare
  left_out constant text[] := array['user_id', 'state_clocks'];
begin
  perform private.require_reader(p_student_id);
  if p_student_id <> auth.uid() and not exists (select from public.profiles where id = p_student_id and role = 'student') then
    raise exception '该账号不是学生' using errcode = '42501';
  end if;
  return (
    select coalesce(jsonb_agg(progress || to_jsonb(item) - 'progress' || jsonb_build_object('student_id', p_student_id,
      'owner_id', p_student_id) order by content_type, content_id), '[]')
    from (
      select 'word' as content_type, p.word_id as content_id, w.lemma as display_text, w.normalized_lemma as word_key,
        coalesce(books.meaning, '') as meaning_zh, w.lexical_type, coalesce(books.codes, '{}') as source_book_codes,
        p.source_revision_id, p.source_user_wordbook_id, to_jsonb(p) - left_out as progress
      from public.user_word_progress p
      join public.words w on w.id = p.word_id
      left join public.user_word_marks mark using (user_id, word_id)
      left join lateral (
        select array_agg(book_code order by is_primary desc, source_order) as codes,
          (array_agg(raw_meaning order by is_primary desc, source_order))[1] as meaning
        from public.wordbook_entries where word_id = p.word_id
      ) books on true
      where p.user_id = p_student_id and (p.wrong_count > 0 or p.weakness_score > 0) and p.review_correct_streak < 3
        and mark.is_mastered_override is not true
      union all
      select 'phrase', p.phrase_id, f.display, f.phrase_key, f.meaning_zh, 'phrase',
        array(select book_code from public.phrase_book_items where phrase_id = p.phrase_id order by book_code),
        p.source_revision_id, p.source_user_wordbook_id, to_jsonb(p) - left_out
      from public.user_phrase_progress p
      join public.phrases f on f.id = p.phrase_id
      left join public.user_phrase_marks mark using (user_id, phrase_id)
      where p.user_id = p_student_id and (p.wrong_count > 0 or p.weakness_score > 0) and p.review_correct_streak < 3
        and mark.is_mastered_override is not true
      union all
      select 'unmatched', p.user_entry_id, coalesce(source.display_text, e.input_text), e.normalized_text,
        coalesce(source.meaning_zh, ''), e.lexical_type, '{}', source.revision_id, source.user_wordbook_id, to_jsonb(p) - left_out
      from public.user_unmatched_word_progress p
      join public.user_vocabulary_entries e on e.id = p.user_entry_id
      left join public.user_unmatched_marks mark using (user_id, user_entry_id)
      left join private.known_items(p_student_id, array(
        select user_entry_id from public.user_unmatched_word_progress where user_id = p_student_id and (wrong_count > 0 or weakness_score > 0)
      )) source on source.user_entry_id = p.user_entry_id
      where p.user_id = p_student_id and (p.wrong_count > 0 or p.weakness_score > 0) and p.review_correct_streak < 3
        and p.merged_at is null and mark.is_mastered_override is not true
    ) item
  );
end $$;

-- What a learner has marked as known.
create function public.get_known_items(p_learner_id uuid) returns table (content_type text, content_id uuid)
language plpgsql stable security definer set search_path = '' as $$
begin
  perform private.require_reader(p_learner_id);
  return query
  select 'word', word_id from public.user_word_marks where user_id = p_learner_id and is_mastered_override
  union all
  select 'phrase', phrase_id from public.user_phrase_marks where user_id = p_learner_id and is_mastered_override
  union all
  select 'unmatched', user_entry_id from public.user_unmatched_marks where user_id = p_learner_id and is_mastered_override;
end $$;

-- What a student has learned of the word books that were assigned, entry by entry: of each book, in the versions that still run, else in the one
-- that was given last. One that grows every week is given dozens of times.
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
      relearning_step, last_result, first_studied_at, day0_finished_at, last_attempt_at, last_reviewed_at, actual_reviewed_at,
      next_due_at, scheduler_schema_version
    from public.user_word_progress where content_type = 'word' and user_id = p_student_id and word_id = content_id
    union all
    select user_id, null, mastery_stage, learning_stage, day0_pass1_completed, day0_pass2_completed, day0_pass3_completed, review_stage,
      relearning_step, last_result, first_studied_at, day0_finished_at, last_attempt_at, last_reviewed_at, actual_reviewed_at,
      next_due_at, scheduler_schema_version
    from public.user_phrase_progress where content_type = 'phrase' and user_id = p_student_id and phrase_id = content_id
    union all
    select user_id, status, mastery_stage, learning_stage, day0_pass1_completed, day0_pass2_completed, day0_pass3_completed, review_stage,
      relearning_step, last_result, first_studied_at, day0_finished_at, last_attempt_at, last_reviewed_at, actual_reviewed_at,
      next_due_at, scheduler_schema_version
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
  where given.student_id = p_student_id and (given.status = 'active' or given.id = any (array(
    select distinct on (version.wordbook_id) latest.id
    from public.user_wordbook_assignments latest join public.user_wordbook_revisions version on version.id = latest.revision_id
    where latest.student_id = p_student_id order by version.wordbook_id, latest.status <> 'active', latest.status = 'cancelled', latest.created_at desc
  )));
end $$;

grant execute on function public.expire_learning_tasks, public.assign_teacher_wordbook, public.cancel_teacher_wordbook_assignment,
  public.get_latest_study_days, public.get_student_recent_learning_records, public.get_student_weak_items, public.get_known_items,
  public.get_student_assigned_wordbook_progress to authenticated;

select private.limit_sizes();
