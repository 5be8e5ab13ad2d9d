-- Teachers' tasks and notes, test results, reports of faulty entries, and the older favourites.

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

-- No key on the word: a report is taken whatever it is about.
create table public.word_error_reports (
  id uuid primary key default gen_random_uuid(),
  user_id uuid not null references public.profiles (id) on delete cascade,
  word_id uuid,
  word_text text not null check (char_length(word_text) <= 300),
  source_id text check (char_length(source_id) <= 300),
  source_name text check (char_length(source_name) <= 300),
  feedback_type text not null check (char_length(feedback_type) between 1 and 80),
  description text not null default '' check (char_length(description) <= 500),
  word_snapshot jsonb not null default '{}',
  status text not null default 'pending' check (status in ('pending', 'in_progress', 'resolved', 'rejected')),
  handled_by uuid references public.profiles (id) on delete set null,
  handled_at timestamptz,
  admin_note text check (char_length(admin_note) <= 2000),
  app_version text check (char_length(app_version) <= 80),
  build text check (char_length(build) <= 80),
  platform text check (char_length(platform) <= 80),
  locale text not null default 'zh-CN' check (char_length(locale) <= 40),
  created_at timestamptz not null default now(),
  updated_at timestamptz not null default now()
);
create index word_error_reports_user on public.word_error_reports (user_id, created_at desc);
create index word_error_reports_created on public.word_error_reports (created_at desc);
create trigger touch before update on public.word_error_reports for each row execute function private.touch();

create table public.personal_wordbooks (
  id uuid primary key default gen_random_uuid(),
  owner_id uuid not null references public.profiles (id) on delete cascade,
  name text not null,
  is_system boolean not null default false,
  is_default boolean not null default false,
  created_at timestamptz not null default now(),
  updated_at timestamptz not null default now()
);
create unique index personal_wordbooks_one_default on public.personal_wordbooks (owner_id) where is_default;
create index personal_wordbooks_owner on public.personal_wordbooks (owner_id, created_at);
create trigger touch before update on public.personal_wordbooks for each row execute function private.touch();

create table public.personal_wordbook_items (
  wordbook_id uuid not null references public.personal_wordbooks (id) on delete cascade,
  word_id uuid not null references public.words (id),
  owner_id uuid not null references public.profiles (id) on delete cascade,
  display_text text,
  meaning_zh text,
  created_at timestamptz not null default now(),
  primary key (wordbook_id, word_id)
);
create index personal_wordbook_items_owner on public.personal_wordbook_items (owner_id, created_at);

-- Profiles that the caller may read: the own one, those of the own students or teacher, and of teachers with tasks for the caller.
create function private.known_people() returns uuid[]
language plpgsql stable security definer set search_path = '' as $$
begin
  return private.learners()
    || array(
      select link.teacher_id
      from public.teacher_student_assignments link
      join public.profiles teacher on teacher.id = link.teacher_id and teacher.role in ('teacher', 'admin')
      join public.profiles student on student.id = link.student_id and student.role = 'student'
      where link.student_id = auth.uid())
    || array(select teacher_id from public.learning_tasks where student_id = auth.uid());
end $$;
create policy "own, teacher and student, administrators" on public.profiles for select to authenticated
  using (id = any ((select private.known_people())::uuid[]) or (select private.is_admin()));

alter table public.learning_tasks enable row level security;
alter table public.report_teacher_notes enable row level security;
alter table public.vocabulary_test_sessions enable row level security;
alter table public.word_error_reports enable row level security;
alter table public.personal_wordbooks enable row level security;
alter table public.personal_wordbook_items enable row level security;

grant select on public.learning_tasks, public.report_teacher_notes, public.vocabulary_test_sessions, public.word_error_reports,
  public.personal_wordbooks, public.personal_wordbook_items to authenticated;
grant insert (student_id, teacher_id, book_id, daily_new_words, review_mode, start_date, due_date, note, status),
  update (status, updated_at) on public.learning_tasks to authenticated;
grant insert (student_id, teacher_id, report_type, period_start, period_end, teacher_comment, next_period_plan, updated_at),
  update (student_id, teacher_id, report_type, period_start, period_end, teacher_comment, next_period_plan, updated_at)
  on public.report_teacher_notes to authenticated;
grant insert (user_id, word_id, word_text, source_id, source_name, feedback_type, description, word_snapshot, status, app_version, build,
  platform, locale), update (status, handled_by, handled_at, admin_note, updated_at) on public.word_error_reports to authenticated;

create policy "student, writer, teacher, administrators" on public.learning_tasks for select to authenticated
  using (teacher_id = (select auth.uid()) or student_id = any ((select private.learners())::uuid[]) or (select private.is_admin()));
create policy "teachers add" on public.learning_tasks for insert to authenticated
  with check (teacher_id = (select auth.uid()) and status = 'active'
    and (student_id = any ((select private.students())::uuid[]) or (select private.is_admin())));
create policy "writer, teacher, administrators change" on public.learning_tasks for update to authenticated
  using (teacher_id = (select auth.uid()) or student_id = any ((select private.students())::uuid[]) or (select private.is_admin()));

create policy "student, teacher, administrators" on public.report_teacher_notes for select to authenticated
  using (student_id = any ((select private.learners())::uuid[]) or (select private.is_admin()));
create policy "teachers add" on public.report_teacher_notes for insert to authenticated
  with check (teacher_id = (select auth.uid()) and (student_id = any ((select private.students())::uuid[]) or (select private.is_admin())));
create policy "writer changes" on public.report_teacher_notes for update to authenticated
  using (teacher_id = (select auth.uid()) and (student_id = any ((select private.students())::uuid[]) or (select private.is_admin())))
  with check (teacher_id = (select auth.uid()) and (student_id = any ((select private.students())::uuid[]) or (select private.is_admin())));

create policy "own" on public.vocabulary_test_sessions for select to authenticated using (user_id = (select auth.uid()));

create policy "own, administrators" on public.word_error_reports for select to authenticated
  using (user_id = (select auth.uid()) or (select private.is_admin()));
create policy "add own" on public.word_error_reports for insert to authenticated
  with check (user_id = (select auth.uid()) and status = 'pending');
create policy "administrators handle" on public.word_error_reports for update to authenticated
  using ((select private.is_admin())) with check ((select private.is_admin()) and handled_by = (select auth.uid()));

create policy "own" on public.personal_wordbooks for select to authenticated using (owner_id = (select auth.uid()));
create policy "own" on public.personal_wordbook_items for select to authenticated using (owner_id = (select auth.uid()));

select private.limit_sizes();
