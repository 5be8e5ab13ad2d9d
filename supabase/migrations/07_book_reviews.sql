-- Rounds through a whole book. A device shows and judges them offline; here the answers of all devices come together.

create table public.book_review_rounds (
  id uuid primary key,
  user_id uuid not null references public.profiles (id) on delete cascade,
  scope_key text not null,
  book_title text not null default '',
  is_current boolean not null default true,
  started_at timestamptz not null default now()
);
create unique index book_review_rounds_one_current on public.book_review_rounds (user_id, scope_key) where is_current;
create index book_review_rounds_user on public.book_review_rounds (user_id);

create table public.book_review_item_states (
  round_id uuid not null references public.book_review_rounds (id) on delete cascade,
  user_id uuid not null references public.profiles (id) on delete cascade,
  content_key text not null,
  source_order integer not null default 0,
  is_present boolean not null default true,
  excluded boolean not null default false,
  completed boolean not null default false,
  completed_on date,
  last_attempt_on date,
  last_attempt_at timestamptz,
  last_correct boolean,
  due_on date,
  carried_completed boolean not null default false,
  needs_relearn boolean not null default false,
  correct_streak integer not null default 0,
  answer_events jsonb not null default '[]',
  primary key (round_id, content_key)
);
create index book_review_item_states_order on public.book_review_item_states (round_id, source_order, content_key);
create index book_review_item_states_user on public.book_review_item_states (user_id);

alter table public.book_review_rounds enable row level security;
alter table public.book_review_item_states enable row level security;
grant select on public.book_review_rounds, public.book_review_item_states to authenticated;
create policy "own" on public.book_review_rounds for select to authenticated using (user_id = (select auth.uid()));
create policy "own" on public.book_review_item_states for select to authenticated using (user_id = (select auth.uid()));

-- The learners' study day, which begins at four in the morning.
create function private.study_day(p_time timestamptz) returns date
language sql stable set search_path = '' as $$ select (p_time at time zone 'Asia/Shanghai' - interval '4 hours')::date $$;

-- What the answers to an item come to, in whatever order they have arrived. Devices judge by the same rule, in engine/book-review.ts.
create function private.judge_review_item(p_answers jsonb, out completed boolean, out completed_on date, out last_attempt_on date,
  out last_attempt_at timestamptz, out last_correct boolean, out needs_relearn boolean, out correct_streak integer)
language plpgsql stable set search_path = '' as $$
declare
  answer record;
  normal boolean := false;
begin
  completed := false;
  needs_relearn := false;
  correct_streak := 0;
  for answer in
    select * from jsonb_to_recordset(p_answers) as given (event_id text, source text, occurred_at timestamptz, correct boolean)
    order by occurred_at, event_id collate "C", source collate "C"
  loop
    -- Of ordinary reviews only the first counts.
    continue when answer.source = 'normal' and normal;
    normal := normal or answer.source = 'normal';
    last_attempt_at := answer.occurred_at;
    last_attempt_on := private.study_day(answer.occurred_at);
    last_correct := answer.correct;
    continue when completed;
    correct_streak := case when answer.correct then correct_streak + 1 else 0 end;
    needs_relearn := needs_relearn or not answer.correct;
    if answer.correct and (not needs_relearn or correct_streak >= 3) then
      completed := true;
      completed_on := last_attempt_on;
    end if;
  end loop;
end $$;

-- Adds answers, each with `round_id`, `content_key`, `event_id`, `source`, `occurred_at` and `correct`, to the owner's rounds. One that is
-- there already, or that belongs nowhere, changes nothing; nor does one beyond what an item holds, some sixty answers.
create function private.add_review_answers(p_owner uuid, p_answers jsonb) returns void
language plpgsql security definer set search_path = '' as $$
begin
  perform private.take_turns(p_owner);
  with given as (
    select distinct on (sent.round_id, sent.content_key, sent.event_id, sent.source) sent.*
    from jsonb_to_recordset(p_answers)
      as sent (round_id uuid, content_key text, event_id text, source text, occurred_at timestamptz, correct boolean)
    join public.book_review_rounds round on round.id = sent.round_id and round.user_id = p_owner and sent.occurred_at >= round.started_at
  ), added as (
    select item.round_id, item.content_key, item.answer_events || jsonb_agg(jsonb_build_object('event_id', given.event_id,
      'source', given.source, 'occurred_at', given.occurred_at, 'correct', given.correct)) as answers
    from given join public.book_review_item_states item using (round_id, content_key)
    where not item.answer_events @> jsonb_build_array(jsonb_build_object('event_id', given.event_id, 'source', given.source))
    group by item.round_id, item.content_key
  )
  update public.book_review_item_states item set answer_events = added.answers, completed = judged.completed,
    completed_on = judged.completed_on, last_attempt_on = judged.last_attempt_on, last_attempt_at = judged.last_attempt_at,
    last_correct = judged.last_correct, needs_relearn = judged.needs_relearn, correct_streak = judged.correct_streak
  from added, private.judge_review_item(added.answers) judged
  where item.round_id = added.round_id and item.content_key = added.content_key and pg_column_size(added.answers) <= 10000;
end $$;
revoke execute on function private.add_review_answers from authenticated;

create function public.submit_book_review_answers(p_answers jsonb) returns void
language plpgsql security definer set search_path = '' as $$
begin
  perform private.limit_arguments(row(p_answers), 100000);
  if jsonb_array_length(p_answers) > 100 then
    raise exception '一次最多同步 100 条学习记录' using errcode = '22023';
  end if;
  perform private.add_review_answers(auth.uid(), (select jsonb_agg(answer || '{"source": "book"}') from jsonb_array_elements(p_answers) answer));
end $$;

-- Nobody fills the disk with rounds. The oldest go, first those that were begun again: so many items has only who goes through a large book
-- every week.
create function private.forget_review_rounds(p_owner uuid, p_used uuid, p_most integer = 500000) returns void
language sql security definer set search_path = '' as $$
  delete from public.book_review_rounds where id in (
    select id from (
      select id, sum(items) over (order by id = p_used desc, is_current desc, started_at desc, id) as items
      from public.book_review_rounds
      join (select round_id, count(*) as items from public.book_review_item_states where user_id = p_owner group by round_id) counted
        on round_id = id
    ) rounds where items > p_most
  )
$$;
revoke execute on function private.forget_review_rounds from authenticated;

-- The caller's round of a book as it is now, with the items that were answered. It is made when there is none, or when the learner begins
-- again. A request that is repeated under its id begins nothing twice.
create function public.prepare_book_review_round(p_scope_key text, p_book_title text, p_items text[], p_round_id uuid,
  p_restart boolean = false) returns jsonb
language plpgsql security definer set search_path = '' as $$
declare
  owner uuid := auth.uid();
  round public.book_review_rounds;
begin
  perform private.limit_arguments(row(p_scope_key, p_book_title, p_items), 2000000);
  -- Each becomes a row.
  if cardinality(p_items) > 20000 then
    raise exception '词书的词条过多' using errcode = '22023';
  end if;
  perform private.take_turns(owner);
  select * into round from public.book_review_rounds where user_id = owner and scope_key = p_scope_key and is_current;
  if round is null or p_restart and not exists (select from public.book_review_rounds where id = p_round_id) then
    update public.book_review_rounds set is_current = false where id = round.id;
    insert into public.book_review_rounds (id, user_id, scope_key, book_title, started_at)
    -- Devices know milliseconds: an answer of the same moment isn't earlier.
    values (p_round_id, owner, p_scope_key, p_book_title, date_trunc('milliseconds', now())) returning * into round;
  end if;

  -- What the book holds now.
  insert into public.book_review_item_states as present (round_id, user_id, content_key, source_order)
  select round.id, owner, key, min(position) from unnest(p_items) with ordinality members (key, position) group by key
  on conflict (round_id, content_key) do update set is_present = true, source_order = excluded.source_order
  where not present.is_present or present.source_order <> excluded.source_order;
  update public.book_review_item_states set is_present = false
  where round_id = round.id and is_present and content_key not in (select unnest(p_items));
  perform private.forget_review_rounds(owner, round.id);

  -- What was reviewed beside the round.
  perform private.add_review_answers(owner, (
    select jsonb_agg(to_jsonb(first)) from (
      select distinct on (content_key) round.id as round_id, content_key, event_id, 'normal' as source, occurred_at, correct
      from (
        select 'word:' || word_id as content_key, event_id, created_at as occurred_at, first_attempt_correct as correct
        from public.learning_events where user_id = owner and created_at >= round.started_at and mode = 'review' and voided_at is null
        union all select 'phrase:' || phrase_id, event_id, created_at, first_attempt_correct
        from public.phrase_learning_events where user_id = owner and created_at >= round.started_at and mode = 'review' and voided_at is null
        union all select 'unmatched:' || user_entry_id, event_id, created_at, first_attempt_correct
        from public.user_unmatched_learning_events where user_id = owner and created_at >= round.started_at and mode = 'review'
          and voided_at is null
      ) reviews
      order by content_key, occurred_at, event_id
    ) first
  ));

  return jsonb_build_object('round', to_jsonb(round), 'item_overrides', (
    select coalesce(jsonb_agg(jsonb_build_object('content_key', content_key, 'answer_events', answer_events, 'completed', completed,
      'needs_relearn', needs_relearn, 'correct_streak', correct_streak, 'last_attempt_at', last_attempt_at) order by source_order), '[]')
    from public.book_review_item_states where round_id = round.id and is_present and answer_events <> '[]'
  ));
end $$;

grant execute on function public.submit_book_review_answers, public.prepare_book_review_round to authenticated;

select private.limit_sizes();
