-- Dictation papers: what is on them, who gets them, who may see their answers, and what students say of their own.

create table public.dictation_papers (
  id uuid primary key default gen_random_uuid(),
  owner_id uuid not null references public.profiles (id) on delete cascade,
  title text not null check (char_length(title) between 1 and 160),
  direction text not null check (direction in ('en_to_zh', 'zh_to_en')),
  answer_policy text not null check (answer_policy in ('immediate', 'manual', 'scheduled')),
  scheduled_open_at timestamptz,
  opened_at timestamptz,
  status text not null default 'active' check (status in ('active', 'revoked', 'archived')),
  item_count integer not null default 0,
  -- In bytes, as it was sent.
  size integer not null default 0,
  source_revision_id uuid references public.user_wordbook_revisions (id) on delete set null,
  -- Whoever never heard what became of a paper asks for it again, with the same id.
  request_id uuid,
  created_at timestamptz not null default now(),
  check (answer_policy <> 'scheduled' or scheduled_open_at is not null)
);
create index dictation_papers_owner on public.dictation_papers (owner_id, created_at desc, id);
create index dictation_papers_source on public.dictation_papers (source_revision_id);
create unique index dictation_papers_request on public.dictation_papers (owner_id, request_id);

create table public.dictation_paper_items (
  id uuid primary key default gen_random_uuid(),
  paper_id uuid not null references public.dictation_papers (id) on delete cascade,
  sort_order integer not null,
  prompt_text text not null check (char_length(prompt_text) between 1 and 1000),
  answer_text text not null check (char_length(answer_text) between 1 and 1000),
  meaning_snapshot text not null default '' check (char_length(meaning_snapshot) <= 1000),
  -- What is asked for: one of the three; none when an entry's word book is gone.
  word_id uuid references public.words (id),
  phrase_id uuid references public.phrases (id),
  user_entry_id uuid references public.user_vocabulary_entries (id) on delete set null,
  unique (paper_id, sort_order)
);
create index dictation_paper_items_entry on public.dictation_paper_items (user_entry_id) where user_entry_id is not null;

create table public.dictation_assignments (
  id uuid primary key default gen_random_uuid(),
  paper_id uuid not null references public.dictation_papers (id) on delete cascade,
  teacher_id uuid not null references public.profiles (id) on delete cascade,
  student_id uuid not null references public.profiles (id) on delete cascade,
  assigned_at timestamptz not null default now(),
  due_at timestamptz,
  status text not null default 'assigned' check (status in ('assigned', 'opened', 'completed', 'cancelled'))
);
create unique index dictation_assignments_one_open on public.dictation_assignments (paper_id, student_id)
  where status in ('assigned', 'opened');
create index dictation_assignments_student on public.dictation_assignments (student_id, assigned_at desc, id);
create index dictation_assignments_teacher on public.dictation_assignments (teacher_id, assigned_at desc, id);

-- The codes of printed papers, of which only the digest is kept. A revoked one is deleted.
create table public.dictation_access_tokens (
  digest text primary key check (digest ~ '^[0-9a-f]{64}$'),
  paper_id uuid not null references public.dictation_papers (id) on delete cascade,
  expires_at timestamptz
);
create index dictation_access_tokens_paper on public.dictation_access_tokens (paper_id);

-- Who has seen a paper's answers by its code: their assessment names only the paper.
create table public.dictation_readers (
  paper_id uuid not null references public.dictation_papers (id) on delete cascade,
  user_id uuid not null references public.profiles (id) on delete cascade,
  primary key (paper_id, user_id)
);
create index dictation_readers_user on public.dictation_readers (user_id);

create table public.dictation_assessments (
  id uuid primary key default gen_random_uuid(),
  paper_id uuid not null references public.dictation_papers (id) on delete cascade,
  user_id uuid not null references public.profiles (id) on delete cascade,
  status text not null check (status in ('skipped', 'submitted')),
  correct_count integer,
  wrong_count integer,
  submitted_at timestamptz,
  unique (paper_id, user_id)
);
create index dictation_assessments_user on public.dictation_assessments (user_id);

-- The answers that were wrong; all others of a submitted assessment were right.
create table public.dictation_mistakes (
  assessment_id uuid not null references public.dictation_assessments (id) on delete cascade,
  paper_item_id uuid not null references public.dictation_paper_items (id) on delete cascade,
  error_type text not null check (error_type in ('spelling', 'forgotten', 'confused', 'omitted', 'other')),
  primary key (assessment_id, paper_item_id)
);
create index dictation_mistakes_item on public.dictation_mistakes (paper_item_id);

create function private.assigned_papers() returns uuid[]
language plpgsql stable security definer set search_path = '' as $$
begin
  return array(select paper_id from public.dictation_assignments where student_id = auth.uid() and status <> 'cancelled');
end $$;

alter table public.dictation_papers enable row level security;
alter table public.dictation_assignments enable row level security;
alter table public.dictation_paper_items enable row level security;
alter table public.dictation_access_tokens enable row level security;
alter table public.dictation_readers enable row level security;
alter table public.dictation_assessments enable row level security;
alter table public.dictation_mistakes enable row level security;
grant select on public.dictation_papers, public.dictation_assignments to authenticated;
create policy "owner, assigned students" on public.dictation_papers for select to authenticated
  using (owner_id = (select auth.uid()) or id = any ((select private.assigned_papers())::uuid[]));
create policy "student, teacher, administrators" on public.dictation_assignments for select to authenticated
  using ((select auth.uid()) in (student_id, teacher_id) or (select private.is_admin()));

-- What whoever made a paper does with it

create function private.own_paper(p_paper_id uuid) returns public.dictation_papers
language plpgsql set search_path = '' as $$
declare
  paper public.dictation_papers;
begin
  perform private.take_turns(auth.uid());
  select * into paper from public.dictation_papers where id = p_paper_id and owner_id = auth.uid() for no key update;
  if not found then
    raise exception '没有权限管理这份试卷' using errcode = '42501';
  end if;
  return paper;
end $$;

create function private.answers_open(p_paper public.dictation_papers) returns boolean
language sql stable set search_path = '' as $$
  select p_paper.opened_at is not null or p_paper.answer_policy = 'immediate'
    or (p_paper.answer_policy = 'scheduled' and p_paper.scheduled_open_at <= now())
$$;

create function private.token_digest(p_token text) returns text
language sql immutable set search_path = '' as $$ select encode(sha256(convert_to(p_token, 'utf8')), 'hex') $$;

create function private.check_answer_policy(p_answer_policy text, p_scheduled_open_at timestamptz) returns void
language plpgsql set search_path = '' as $$
begin
  if coalesce(p_answer_policy, '') not in ('immediate', 'manual', 'scheduled')
    or (p_answer_policy = 'scheduled' and p_scheduled_open_at is null) then
    raise exception '请选择有效的答案开放方式' using errcode = '22023';
  end if;
end $$;

-- The token is told only here. There is one paper for each `p_request_id`, and each answer brings a code that opens it.
create function public.create_dictation_package(p_title text, p_direction text, p_answer_policy text, p_scheduled_open_at timestamptz = null,
  p_items jsonb = '[]', p_source_revision_id uuid = null, p_token_expires_at timestamptz = null, p_request_id uuid = null) returns jsonb
language plpgsql security definer set search_path = '' as $$
declare
  paper public.dictation_papers;
  -- Three random ids hold more chance than the 32 bytes that are made of them.
  token text := encode(sha256(uuid_send(gen_random_uuid()) || uuid_send(gen_random_uuid()) || uuid_send(gen_random_uuid())), 'hex');
  stored integer;
begin
  perform private.limit_arguments(row(p_title, p_direction, p_answer_policy, p_items), 4000000);
  -- One paper of a person after the other.
  perform private.take_turns(auth.uid());
  select * into paper from public.dictation_papers where owner_id = auth.uid() and request_id = p_request_id;
  if not found then
    perform private.check_answer_policy(p_answer_policy, p_scheduled_open_at);
    if coalesce(char_length(btrim(p_title)), 0) not between 1 and 160 or coalesce(p_direction, '') not in ('en_to_zh', 'zh_to_en') then
      raise exception '请填写试卷标题并选择有效的出题方向' using errcode = '22023';
    end if;
    if jsonb_typeof(p_items) is distinct from 'array' or jsonb_array_length(p_items) not between 1 and 500 then
      raise exception '单份默写卷须有 1–500 题' using errcode = '22023';
    end if;
    perform private.library_refuse_full(auth.uid());

    insert into public.dictation_papers (owner_id, title, direction, answer_policy, scheduled_open_at, opened_at, item_count, size,
      request_id, source_revision_id)
    values (auth.uid(), btrim(p_title), p_direction, p_answer_policy, case when p_answer_policy = 'scheduled' then p_scheduled_open_at end,
      case when p_answer_policy = 'immediate' then now() end, jsonb_array_length(p_items), pg_column_size(p_items), p_request_id,
      (select id from public.user_wordbook_revisions where id = p_source_revision_id
        and (wordbook_id = any (private.own_wordbooks()) or id = any (private.assigned_revisions()))))
    returning * into paper;

    -- Readers learn what they got wrong: nobody gives them an entry that isn't theirs to read. Teachers also ask for what their students have
    -- learned.
    insert into public.dictation_paper_items (paper_id, sort_order, prompt_text, answer_text, meaning_snapshot, word_id, phrase_id,
      user_entry_id)
    select paper.id, sort_order, item ->> 'prompt_text', item ->> 'answer_text', coalesce(item ->> 'meaning_snapshot', ''), word.id,
      phrase.id, entry.id
    from jsonb_array_elements(p_items) with ordinality given (item, sort_order)
    left join public.user_vocabulary_entries entry on entry.id = private.as_uuid(item ->> 'user_entry_id')
      and (entry.owner_id = paper.owner_id or private.may_read_entry(entry.id) or exists (
        select from public.user_unmatched_word_progress learned where user_entry_id = entry.id and private.may_read_learner(learned.user_id)
      ))
    left join public.words word on word.id = private.as_uuid(item ->> 'word_id') and not item ? 'user_entry_id'
    left join public.phrases phrase on phrase.id = private.as_uuid(item ->> 'phrase_id') and not item ?| array['user_entry_id', 'word_id']
    where coalesce(word.id, phrase.id, entry.id) is not null
      -- A favourite outlives the word book that it came from: it is asked for, but counts for nothing.
      or private.as_uuid(item ->> 'user_entry_id') is not null;
    get diagnostics stored = row_count;
    if stored < paper.item_count then
      raise exception '试卷中有无法识别的词条，请刷新后重试' using errcode = '22023';
    end if;
  end if;

  insert into public.dictation_access_tokens values (private.token_digest(token), paper.id, p_token_expires_at);
  return jsonb_build_object('paper_id', paper.id, 'access_token', token, 'created_at', paper.created_at);
end $$;

-- The codes of a paper that is gone, maybe with its word book, open nothing: whoever revokes them has what they want.
create function public.revoke_dictation_access_token(p_paper_id uuid) returns jsonb
language plpgsql security definer set search_path = '' as $$
begin
  if exists (select from public.dictation_papers where id = p_paper_id) then
    perform private.own_paper(p_paper_id);
    delete from public.dictation_access_tokens where paper_id = p_paper_id;
  end if;
  return jsonb_build_object('paper_id', p_paper_id, 'revoked', true);
end $$;

create function public.delete_dictation_paper(p_paper_id uuid) returns jsonb
language plpgsql security definer set search_path = '' as $$
begin
  if exists (select from public.dictation_papers where id = p_paper_id) then
    perform private.own_paper(p_paper_id);
    delete from public.dictation_papers where id = p_paper_id;
  end if;
  return jsonb_build_object('paper_id', p_paper_id, 'deleted', true);
end $$;

create function public.set_dictation_answer_policy(p_paper_id uuid, p_answer_policy text, p_scheduled_open_at timestamptz = null) returns jsonb
language plpgsql security definer set search_path = '' as $$
begin
  perform private.check_answer_policy(p_answer_policy, p_scheduled_open_at);
  if private.answers_open(private.own_paper(p_paper_id)) then
    -- Whoever never heard that this has opened them asks again.
    if p_answer_policy <> 'immediate' then
      raise exception '答案已开放，不能再更改' using errcode = 'PT409';
    end if;
  else
    update public.dictation_papers set answer_policy = p_answer_policy,
      scheduled_open_at = case when p_answer_policy = 'scheduled' then p_scheduled_open_at end,
      opened_at = case when p_answer_policy = 'immediate' then now() end
    where id = p_paper_id;
  end if;
  return jsonb_build_object('paper_id', p_paper_id, 'answer_policy', p_answer_policy);
end $$;

create function public.open_dictation_answers(p_paper_id uuid) returns jsonb
language plpgsql security definer set search_path = '' as $$
begin
  perform private.own_paper(p_paper_id);
  update public.dictation_papers set opened_at = now() where id = p_paper_id and opened_at is null;
  return jsonb_build_object('paper_id', p_paper_id, 'answers_open', true);
end $$;

-- A student who has the paper already keeps it, with the new date.
create function public.assign_dictation_paper(p_paper_id uuid, p_student_ids uuid[], p_due_at timestamptz = null) returns jsonb
language plpgsql security definer set search_path = '' as $$
begin
  perform private.require_teacher();
  if coalesce(cardinality(p_student_ids), 0) not between 1 and 200 then
    raise exception '请选择 1–200 名学生' using errcode = '22023';
  end if;
  if not p_student_ids <@ private.students() then
    raise exception '只能布置给自己的学生' using errcode = '42501';
  end if;
  perform private.take_turns(variadic p_student_ids || auth.uid());
  if (private.own_paper(p_paper_id)).status <> 'active' then
    raise exception '只能布置使用中的试卷' using errcode = '22023';
  end if;
  update public.dictation_assignments set due_at = p_due_at, teacher_id = auth.uid()
  where paper_id = p_paper_id and student_id = any (p_student_ids) and status <> 'cancelled';
  insert into public.dictation_assignments (paper_id, teacher_id, student_id, due_at, status)
  select p_paper_id, auth.uid(), student, p_due_at, case when exists (
      select from public.dictation_assessments where paper_id = p_paper_id and user_id = student and status = 'submitted'
    ) then 'completed' else 'assigned' end
  from (select distinct unnest(p_student_ids)) given (student)
  where not exists (
    select from public.dictation_assignments where paper_id = p_paper_id and student_id = student and status <> 'cancelled'
  );
  return jsonb_build_object('paper_id', p_paper_id, 'student_ids', p_student_ids);
end $$;

create function public.cancel_dictation_assignment(p_assignment_id uuid) returns jsonb
language plpgsql security definer set search_path = '' as $$
begin
  update public.dictation_assignments set status = 'cancelled'
  where id = p_assignment_id and (teacher_id = auth.uid() or private.is_admin());
  if not found then
    raise exception '没有权限取消这个布置' using errcode = '42501';
  end if;
  return jsonb_build_object('id', p_assignment_id, 'status', 'cancelled');
end $$;

-- What a reader sees

-- The paper that a code stands for, if it still does.
create function private.paper_of_token(p_token text) returns public.dictation_papers
language plpgsql stable set search_path = '' as $$
declare
  paper public.dictation_papers;
begin
  perform private.limit_arguments(row(p_token), 1000);
  select found.* into paper
  from public.dictation_access_tokens token join public.dictation_papers found on found.id = token.paper_id
  where digest = private.token_digest(p_token) and found.status = 'active' and coalesce(expires_at > now(), true);
  return paper;
end $$;

create function private.assessment_score(p_assessment public.dictation_assessments) returns numeric
language sql stable set search_path = '' as $$
  select round(100.0 * p_assessment.correct_count / (p_assessment.correct_count + p_assessment.wrong_count), 2)
$$;

-- What each item of a paper counts for, also when it names an entry that has an official word or phrase by now.
create view private.dictation_targets as
  select asked.id as paper_item_id, coalesce(asked.word_id, target.word_id) as word_id, coalesce(asked.phrase_id, target.phrase_id) as phrase_id,
    asked.user_entry_id
  from public.dictation_paper_items asked
  join public.dictation_papers paper on paper.id = asked.paper_id
  left join public.user_vocabulary_entries entry on entry.id = asked.user_entry_id
  -- Else it is looked up anew wherever the target is named.
  cross join lateral (select private.entry_item(entry.id, paper.source_revision_id) as item offset 0) judged
  left join lateral private.counts_for(judged.item, entry) target on true;

-- `weak_count`: how many wrong answers are now among the words that need work. What its learner has marked as known never is.
create function private.assessment_result(p_assessment public.dictation_assessments) returns jsonb
language sql stable set search_path = '' as $$
  select jsonb_build_object('assessment_id', p_assessment.id, 'id', p_assessment.id, 'status', p_assessment.status,
    'submitted_at', p_assessment.submitted_at, 'item_count', p_assessment.correct_count + p_assessment.wrong_count,
    'correct_count', p_assessment.correct_count, 'wrong_count', p_assessment.wrong_count,
    'score_percent', private.assessment_score(p_assessment), 'weak_count', (
      select count(*)
      from public.dictation_mistakes mistake
      join private.dictation_targets target on target.paper_item_id = mistake.paper_item_id
      left join public.user_word_marks word on word.user_id = p_assessment.user_id and word.word_id = target.word_id
      left join public.user_phrase_marks phrase on phrase.user_id = p_assessment.user_id and phrase.phrase_id = target.phrase_id
      left join public.user_unmatched_marks own on own.user_id = p_assessment.user_id and own.user_entry_id = target.user_entry_id
        and coalesce(target.word_id, target.phrase_id) is null
      where assessment_id = p_assessment.id and coalesce(target.word_id, target.phrase_id, target.user_entry_id) is not null
        and not coalesce(word.is_mastered_override, phrase.is_mastered_override, own.is_mastered_override, false)
    ))
$$;

-- A paper for somebody who may read it: the answers only once they are open, with what the caller has said of the own ones.
create function private.read_paper(p_paper public.dictation_papers) returns jsonb
language plpgsql stable set search_path = '' as $$
declare
  answer jsonb := jsonb_build_object('title', p_paper.title, 'created_at', p_paper.created_at, 'scheduled_open_at', p_paper.scheduled_open_at);
  assessment public.dictation_assessments;
begin
  if p_paper.id is null then
    return jsonb_build_object('status', 'invalid');
  elsif not private.answers_open(p_paper) then
    return answer || jsonb_build_object('status', 'not_open');
  end if;
  select * into assessment from public.dictation_assessments where paper_id = p_paper.id and user_id = auth.uid();
  return answer || jsonb_build_object(
    'status', 'open', 'paper_id', p_paper.id, 'direction', p_paper.direction,
    'items', (
      select jsonb_agg(jsonb_build_object('paper_item_id', id, 'sort_order', sort_order, 'prompt_text', prompt_text,
        'answer_text', answer_text, 'meaning_snapshot', meaning_snapshot, 'word_id', word_id, 'user_entry_id', user_entry_id,
        'self_correct', case when assessment.status = 'submitted' then error_type is null end, 'error_type', error_type) order by sort_order)
      from public.dictation_paper_items
      left join public.dictation_mistakes on paper_item_id = id and assessment_id = assessment.id
      where paper_id = p_paper.id
    ),
    'assessment', case when assessment.id is not null then private.assessment_result(assessment) end
  );
end $$;

-- For the function `dictation-answer`, which anybody with the code asks.
create function public.read_dictation_answers(p_token text) returns jsonb
language sql stable security definer set search_path = '' as $$ select private.read_paper(private.paper_of_token(p_token)) $$;

create function private.open_paper(p_paper public.dictation_papers) returns jsonb
language plpgsql set search_path = '' as $$
begin
  if private.answers_open(p_paper) then
    update public.dictation_assignments set status = 'opened'
    where paper_id = p_paper.id and student_id = auth.uid() and status = 'assigned';
  end if;
  return private.read_paper(p_paper);
end $$;

create function public.resolve_dictation_access_for_assessment(p_token text) returns jsonb
language plpgsql security definer set search_path = '' as $$
declare
  paper public.dictation_papers := private.paper_of_token(p_token);
begin
  if private.answers_open(paper) then
    insert into public.dictation_readers values (paper.id, auth.uid()) on conflict do nothing;
  end if;
  return private.open_paper(paper);
end $$;

create function public.read_assigned_dictation_for_assessment(p_paper_id uuid) returns jsonb
language plpgsql security definer set search_path = '' as $$
declare
  paper public.dictation_papers;
begin
  select * into paper from public.dictation_papers where id = p_paper_id and status = 'active' and id = any (private.assigned_papers());
  return private.open_paper(paper);
end $$;

-- What students say of their own answers

create function private.require_open_paper(p_paper_id uuid) returns public.dictation_papers
language plpgsql set search_path = '' as $$
declare
  paper public.dictation_papers;
begin
  -- One assessment of a person after the other.
  perform private.take_turns(auth.uid());
  select * into paper from public.dictation_papers where id = p_paper_id and (id = any (private.assigned_papers())
    or exists (select from public.dictation_readers where paper_id = p_paper_id and user_id = auth.uid())) for key share;
  if not found or not private.answers_open(paper) then
    raise exception '试卷不在当前账号的布置范围，或答案尚未开放' using errcode = '42501';
  end if;
  return paper;
end $$;

create function public.skip_dictation_self_assessment(p_paper_id uuid) returns jsonb
language plpgsql security definer set search_path = '' as $$
begin
  perform private.require_open_paper(p_paper_id);
  if exists (select from public.dictation_assessments where paper_id = p_paper_id and user_id = auth.uid() and status = 'submitted') then
    raise exception '已提交自评，不能再跳过' using errcode = 'PT409';
  end if;
  insert into public.dictation_assessments (paper_id, user_id, status) values (p_paper_id, auth.uid(), 'skipped') on conflict do nothing;
  return jsonb_build_object('paper_id', p_paper_id, 'status', 'skipped');
end $$;

-- Makes an item weak that was written wrong, whatever was learned of it; when it comes up for review stays as it is.
create function private.weaken(p_table regclass, p_item text, p_item_id uuid, p_direction text) returns void
language plpgsql set search_path = '' as $$
declare
  present jsonb := coalesce(private.add_progress(p_table, p_item, p_item_id, null), '{}');
  weakness integer := private.counted(present, 'weakness_score');
  -- Later than anything a device has said of the item, so that devices take it.
  clock timestamptz := greatest(date_trunc('milliseconds', clock_timestamp()),
    (present ->> 'client_state_updated_at')::timestamptz + interval '1 ms');
begin
  perform private.add_progress(p_table, p_item, p_item_id, jsonb_build_object(
    'wrong_count', 1, 'review_count', 1, 'weakness_score', greatest(weakness + 2, 3), 'review_correct_streak', 0,
    'last_result', 'wrong', 'last_direction', p_direction, 'last_weak_reason', '默写答错', 'last_weak_event_at', clock,
    'weak_entered_at', case when weakness < 3 then clock else (present ->> 'weak_entered_at')::timestamptz end,
    'client_state_updated_at', clock, 'state_clocks', present -> 'state_clocks'
  ) || case when present ->> 'mastery_stage' = 'mastered' then '{"mastery_stage": "consolidating", "status": "fuzzy"}' else '{}'::jsonb end);
end $$;

-- Final: sent again, it gives the first result.
create function public.submit_dictation_self_assessment(p_paper_id uuid, p_items jsonb) returns jsonb
language plpgsql security definer set search_path = '' as $$
declare
  paper public.dictation_papers;
  assessment public.dictation_assessments;
  mistake record;
begin
  perform private.limit_arguments(row(p_items), 200000);
  paper := private.require_open_paper(p_paper_id);
  select * into assessment from public.dictation_assessments where paper_id = paper.id and user_id = auth.uid();
  if assessment.status = 'submitted' then
    return private.assessment_result(assessment);
  end if;

  -- As many rows as items, and one for each of them.
  if jsonb_typeof(p_items) is distinct from 'array' or jsonb_array_length(p_items) <> paper.item_count or exists (
    select from public.dictation_paper_items item
    left join jsonb_to_recordset(p_items) given (paper_item_id uuid, self_correct boolean, error_type text) on paper_item_id = item.id
    where paper_id = paper.id and (self_correct is null or self_correct <> (error_type is null))
  ) then
    raise exception '请完成每一题的自评，并为答错的题选择错误类型' using errcode = '22023';
  end if;

  insert into public.dictation_assessments as present (paper_id, user_id, status, correct_count, wrong_count, submitted_at)
  select paper.id, auth.uid(), 'submitted', count(*) filter (where self_correct), count(*) filter (where not self_correct), now()
  from jsonb_to_recordset(p_items) given (self_correct boolean)
  on conflict (paper_id, user_id) do update set status = excluded.status, correct_count = excluded.correct_count,
    wrong_count = excluded.wrong_count, submitted_at = excluded.submitted_at
  returning * into assessment;
  insert into public.dictation_mistakes
  select assessment.id, paper_item_id, error_type
  from jsonb_to_recordset(p_items) given (paper_item_id uuid, self_correct boolean, error_type text) where not self_correct;
  update public.dictation_assignments set status = 'completed'
  where paper_id = paper.id and student_id = auth.uid() and status in ('assigned', 'opened');

  for mistake in
    -- What the learner knew of an entry may have moved before its link was declined: there it is looked up, and what is missed goes there too.
    select target.user_entry_id, coalesce(target.word_id, moved.merged_to_word_id) as word_id,
      coalesce(target.phrase_id, moved.merged_to_phrase_id) as phrase_id
    from public.dictation_mistakes join private.dictation_targets target using (paper_item_id)
    left join public.user_unmatched_word_progress moved on moved.user_id = auth.uid() and moved.user_entry_id = target.user_entry_id
      and coalesce(target.word_id, target.phrase_id) is null
    where assessment_id = assessment.id
  loop
    if mistake.user_entry_id is not null and coalesce(mistake.word_id, mistake.phrase_id) is not null then
      -- What was learned of the entry before is the official item's as well.
      perform private.move_entry(mistake.user_entry_id, mistake.word_id, mistake.phrase_id);
    end if;
    if mistake.word_id is not null then
      perform private.weaken('public.user_word_progress', 'word_id', mistake.word_id, paper.direction);
    elsif mistake.phrase_id is not null then
      perform private.weaken('public.user_phrase_progress', 'phrase_id', mistake.phrase_id, paper.direction);
    elsif mistake.user_entry_id is not null then
      perform private.weaken('public.user_unmatched_word_progress', 'user_entry_id', mistake.user_entry_id, paper.direction);
    end if;
  end loop;
  return private.assessment_result(assessment);
end $$;

-- What a teacher sees

-- The caller's papers, with what the caller's students say of their answers, whether they got the paper or only its code.
create function private.teacher_papers() returns jsonb
language sql stable set search_path = '' as $$
  with assessed as (
    select assessment.*, private.assessment_score(assessment) as score_percent
    from public.dictation_assessments assessment join public.dictation_papers paper on paper.id = assessment.paper_id
    where paper.owner_id = auth.uid() and assessment.user_id = any ((select private.students())::uuid[])
  ), given as (
    -- Somebody who got the paper again counts once.
    select distinct on (assignment.paper_id, student_id) assignment.*
    from public.dictation_assignments assignment join public.dictation_papers paper on paper.id = assignment.paper_id
    where paper.owner_id = auth.uid() and student_id = any ((select private.students())::uuid[])
    order by assignment.paper_id, student_id, assignment.status = 'cancelled', assigned_at desc
  ), assigned as (
    select assignment.paper_id, jsonb_agg(jsonb_build_object('id', assignment.id, 'student_id', student_id,
      'student_name', student.display_name, 'status', assignment.status, 'assigned_at', assigned_at, 'due_at', due_at,
      'assessment_status', assessed.status, 'correct_count', correct_count, 'wrong_count', wrong_count, 'score_percent', score_percent)
      order by assigned_at desc, assignment.id) as assignments
    from given assignment
    join public.profiles student on student.id = student_id
    left join assessed on assessed.paper_id = assignment.paper_id and assessed.user_id = student_id
    group by assignment.paper_id
  ), mistakes as (
    select paper_id, paper_item_id, error_type from assessed join public.dictation_mistakes on assessment_id = assessed.id
  ), errors as (
    select paper_id, jsonb_agg(jsonb_build_object('error_type', error_type, 'count', count) order by count desc, error_type) as distribution
    from (select paper_id, error_type, count(*) from mistakes group by paper_id, error_type) counted group by paper_id
  ), missed as (
    select item.paper_id, jsonb_agg(jsonb_build_object('sort_order', sort_order, 'prompt_text', prompt_text, 'wrong_count', count)
      order by count desc, sort_order) as items
    from (select paper_item_id, count(*) from mistakes group by paper_item_id) counted
    join public.dictation_paper_items item on item.id = paper_item_id group by item.paper_id
  )
  select coalesce(jsonb_agg(to_jsonb(paper) || jsonb_build_object(
    'answers_open', private.answers_open(paper),
    'active_token_count', (
      select count(*) from public.dictation_access_tokens where paper_id = paper.id and coalesce(expires_at > now(), true)
    ),
    'assignments', coalesce(assignments, '[]'),
    'error_distribution', coalesce(distribution, '[]'),
    'wrong_items', coalesce(missed.items, '[]')
  ) order by paper.created_at desc, paper.id), '[]')
  from public.dictation_papers paper
  left join assigned on assigned.paper_id = paper.id
  left join errors on errors.paper_id = paper.id
  left join missed on missed.paper_id = paper.id
  where paper.owner_id = auth.uid()
$$;

-- A teacher's word books and papers.
create function public.get_teacher_content_dashboard() returns jsonb
language sql stable security definer set search_path = '' as $$
  select private.teacher_content() || jsonb_build_object('papers', private.teacher_papers())
$$;

grant execute on function public.create_dictation_package, public.revoke_dictation_access_token, public.delete_dictation_paper,
  public.set_dictation_answer_policy, public.open_dictation_answers, public.assign_dictation_paper, public.cancel_dictation_assignment,
  public.resolve_dictation_access_for_assessment, public.read_assigned_dictation_for_assessment, public.skip_dictation_self_assessment,
  public.submit_dictation_self_assessment, public.get_teacher_content_dashboard to authenticated;

select private.limit_sizes();
