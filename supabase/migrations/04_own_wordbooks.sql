-- Word books that people make themselves, with the revisions that they publish and what teachers give their students.
-- Clients only read here; procedures write.

create table public.user_vocabulary_entries (
  id uuid primary key default gen_random_uuid(),
  owner_id uuid not null references public.profiles (id) on delete cascade,
  input_text text not null check (char_length(input_text) between 1 and 300),
  normalized_text text not null,
  lexical_type text not null default 'word' check (lexical_type in ('word', 'phrase')),
  matched_word_id uuid references public.words (id),
  matched_phrase_id uuid references public.phrases (id),
  match_status text not null default 'unmatched'
    check (match_status in ('exact', 'inflection', 'variant', 'phrase', 'manual', 'unmatched')),
  association_version text,
  matched_at timestamptz,
  created_at timestamptz not null default now(),
  unique (owner_id, lexical_type, normalized_text)
);

create table public.user_wordbooks (
  id uuid primary key default gen_random_uuid(),
  owner_id uuid not null references public.profiles (id) on delete cascade,
  title text not null check (char_length(title) between 1 and 120),
  description text not null default '',
  audience text not null default 'personal' check (audience in ('personal', 'teacher')),
  source_type text not null default 'pasted_pairs'
    check (source_type in ('pasted_pairs', 'article', 'txt', 'text_pdf', 'image_ocr', 'scan_pdf_ocr')),
  current_revision_id uuid,
  archived_at timestamptz,
  created_at timestamptz not null default now(),
  updated_at timestamptz not null default now()
);
create index user_wordbooks_owner on public.user_wordbooks (owner_id, audience, updated_at desc, id);

create table public.user_wordbook_revisions (
  id uuid primary key default gen_random_uuid(),
  wordbook_id uuid not null references public.user_wordbooks (id) on delete cascade,
  version_no integer not null check (version_no > 0),
  status text not null default 'published' check (status = 'published'),
  item_count integer not null default 0,
  -- In bytes, as it was sent.
  size integer not null default 0,
  content_hash text,
  title_snapshot text,
  description_snapshot text,
  source_type_snapshot text,
  created_at timestamptz not null default now(),
  published_at timestamptz default now(),
  updated_at timestamptz not null default now(),
  unique (wordbook_id, version_no)
);
alter table public.user_wordbooks add constraint user_wordbooks_current_revision_id_fkey
  foreign key (current_revision_id) references public.user_wordbook_revisions (id) on delete set null;
create index user_wordbooks_current_revision on public.user_wordbooks (current_revision_id);

create table public.user_wordbook_revision_items (
  id uuid primary key default gen_random_uuid(),
  revision_id uuid not null references public.user_wordbook_revisions (id) on delete cascade,
  source_order integer not null,
  user_entry_id uuid not null references public.user_vocabulary_entries (id) on delete cascade,
  display_text text not null,
  meaning_zh text not null default '',
  matched_word_id uuid references public.words (id),
  matched_phrase_id uuid references public.phrases (id),
  match_status text not null default 'unmatched'
    check (match_status in ('exact', 'inflection', 'variant', 'phrase', 'manual', 'unmatched')),
  source_metadata jsonb not null default '{}',
  unique (revision_id, source_order),
  -- Linked to nothing and not unmatched: the link was declined.
  check (match_status <> 'unmatched' or coalesce(matched_word_id, matched_phrase_id) is null)
);
create index user_wordbook_revision_items_entry on public.user_wordbook_revision_items (user_entry_id);

-- What an entry of a revision counts for, whoever answers, misses or knows it: the official word or phrase that it was linked to there. What
-- matched nothing then counts for what its entry matches by now. Without either, and when the link was declined, it counts for itself.
-- `countsFor` says the same on devices. (Written so that it becomes a part of each query.)
create function private.counts_for(p_item public.user_wordbook_revision_items, p_entry public.user_vocabulary_entries)
returns table (word_id uuid, phrase_id uuid, user_entry_id uuid)
language sql immutable begin atomic
  select linked.word_id, linked.phrase_id, case when coalesce(linked.word_id, linked.phrase_id) is null then p_entry.id end
  from (
    select case when p_item.match_status <> 'unmatched' then p_item.matched_word_id else p_entry.matched_word_id end as word_id,
      case when p_item.match_status <> 'unmatched' then p_item.matched_phrase_id else p_entry.matched_phrase_id end as phrase_id
  ) linked;
end;

-- The item by which an entry is judged: that of the revision, else, when none is known or the entry isn't in it, one that links it to nothing,
-- for whoever names an entry has met it as such. A link that was declined anywhere stays declined.
create function private.entry_item(p_entry_id uuid, p_revision_id uuid = null) returns public.user_wordbook_revision_items
language sql stable set search_path = '' as $$
  select * from public.user_wordbook_revision_items where user_entry_id = p_entry_id
  order by revision_id = p_revision_id desc nulls last, coalesce(matched_word_id, matched_phrase_id) is not null, match_status = 'unmatched',
    source_order limit 1
$$;

-- What the owner corrected after publishing: the newest counts. The item keeps its id, and with it all that was learned of it.
create table public.user_wordbook_item_corrections (
  id uuid primary key default gen_random_uuid(),
  revision_item_id uuid not null references public.user_wordbook_revision_items (id) on delete cascade,
  correction_no integer not null,
  display_text text not null check (char_length(display_text) between 1 and 300),
  meaning_zh text not null check (char_length(meaning_zh) between 1 and 1000),
  corrected_at timestamptz not null default now(),
  unique (revision_item_id, correction_no)
);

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

-- Saves that were carried out: a device sends one again when its answer was lost.
create table public.user_wordbook_receipts (
  owner_id uuid not null references public.profiles (id) on delete cascade,
  request_id text not null,
  fingerprint bytea not null,
  revision_id uuid not null references public.user_wordbook_revisions (id) on delete cascade,
  primary key (owner_id, request_id)
);
create index user_wordbook_receipts_revision on public.user_wordbook_receipts (revision_id);

-- Deleted books, whose deletion may be asked for again.
create table public.deleted_user_wordbooks (
  wordbook_id uuid primary key,
  owner_id uuid not null references public.profiles (id) on delete cascade,
  -- A book that grows word by word has many.
  revision_ids uuid[] not null check (pg_column_size(revision_ids) <= 300000)
);
create index deleted_user_wordbooks_owner on public.deleted_user_wordbooks (owner_id);

create table public.user_wordbook_assignments (
  id uuid primary key default gen_random_uuid(),
  revision_id uuid not null references public.user_wordbook_revisions (id) on delete cascade,
  teacher_id uuid not null references public.profiles (id) on delete cascade,
  student_id uuid not null references public.profiles (id) on delete cascade,
  start_date date not null,
  due_date date check (due_date >= start_date),
  daily_new_words integer not null check (daily_new_words between 1 and 1000),
  status text not null default 'active' check (status in ('active', 'completed', 'expired', 'cancelled')),
  created_at timestamptz not null default now(),
  updated_at timestamptz not null default now()
);
create unique index user_wordbook_assignments_one_active on public.user_wordbook_assignments (revision_id, student_id)
  where status = 'active';
create index user_wordbook_assignments_student on public.user_wordbook_assignments (student_id, created_at desc, id);
create index user_wordbook_assignments_teacher on public.user_wordbook_assignments (teacher_id, created_at desc, id);

create function private.own_wordbooks() returns uuid[]
language plpgsql stable security definer set search_path = '' as $$
begin
  return array(select id from public.user_wordbooks where owner_id = auth.uid());
end $$;

-- Revisions that a teacher gave the caller. Cancelled ones count: the answers given to them still name them.
create function private.assigned_revisions() returns uuid[]
language plpgsql stable security definer set search_path = '' as $$
begin
  return array(select revision_id from public.user_wordbook_assignments where student_id = auth.uid());
end $$;

create function private.assigned_wordbooks() returns uuid[]
language plpgsql stable security definer set search_path = '' as $$
begin
  return array(
    select revision.wordbook_id
    from public.user_wordbook_assignments assignment
    join public.user_wordbook_revisions revision on revision.id = assignment.revision_id
    where assignment.student_id = auth.uid()
  );
end $$;

-- Whose records go with the word books of somebody, when these are deleted.
create function private.learners_from(p_owner uuid) returns uuid[]
language plpgsql stable security definer set search_path = '' as $$
begin
  return array(
    select distinct assignment.student_id from public.user_wordbooks book
    join public.user_wordbook_revisions revision on revision.wordbook_id = book.id
    join public.user_wordbook_assignments assignment on assignment.revision_id = revision.id
    where book.owner_id = p_owner
  );
end $$;

alter table public.user_vocabulary_entries enable row level security;
alter table public.user_wordbooks enable row level security;
alter table public.user_wordbook_revisions enable row level security;
alter table public.user_wordbook_revision_items enable row level security;
alter table public.user_wordbook_item_corrections enable row level security;
alter table public.user_wordbook_receipts enable row level security;
alter table public.deleted_user_wordbooks enable row level security;
alter table public.user_wordbook_assignments enable row level security;

grant select on public.user_vocabulary_entries, public.user_wordbooks, public.user_wordbook_revisions, public.user_wordbook_assignments
  to authenticated;

create policy "owner, assigned students" on public.user_wordbooks for select to authenticated
  using (owner_id = (select auth.uid()) or id = any ((select private.assigned_wordbooks())::uuid[]));
create policy "owner, assigned students" on public.user_wordbook_revisions for select to authenticated
  using (wordbook_id = any ((select private.own_wordbooks())::uuid[]) or id = any ((select private.assigned_revisions())::uuid[]));
create policy "student, teacher, administrators" on public.user_wordbook_assignments for select to authenticated
  using ((select auth.uid()) in (student_id, teacher_id) or (select private.is_admin()));
-- Who may read an entry stands with the learning records, which name it.

-- Matching

-- An English text as it is compared. Some are other words with their capital letters: `normalizeVocabularyText` knows the same. A text with
-- nine signs in a row that are neither Latin nor Chinese, or with one that stands for several letters, is no word and stays as it is: it takes
-- seconds to normalise a whole book of long runs of accents.
create function private.vocabulary_text(p_text text) returns text
language sql immutable set search_path = '' as $$
  select case when text = any (array['AD', 'Advent', 'AIDS', 'AM', 'China', 'IT', 'LED', 'Lent', 'MA', 'Mar', 'March', 'Mars', 'May', 'Mercury', 'Newton', 'PIN', 'Polish', 'Sat', 'SAT', 'Turkey', 'US', 'Wed', 'WHO'])
    then text else lower(text) end
  from left(p_text, 300) given, lateral (
    select btrim(regexp_replace(translate(
      case when given ~ '[^\u0001-\u02ff\u2000-\u20cf\u3100-\u9fff\uff00-\uffef]{9}|[\u3300-\u33ff\ufdf0-\ufdff]' then given
        else normalize(given, nfkc) end, '‘’‐‑‒–—−', '''''------'), '\s+', ' ', 'g')) as text
  ) written
$$;

-- The official words and phrases that the texts mean, the best first: the same text, another spelling, an inflected form.
create function private.match_vocabulary(p_texts text[])
returns table (text text, place integer, word_id uuid, phrase_id uuid, match_status text, confidence numeric, display text, meaning_zh text)
language sql stable set search_path = '' as $$
  with texts as (
    select distinct text from unnest(p_texts) text
  ), found as (
    select texts.text, 1 as place, id as word_id, null::uuid as phrase_id, 'exact' as match_status, 1 as confidence
    from texts join public.words on normalized_lemma = lower(texts.text) and private.vocabulary_text(lemma) = texts.text
    union all
    select texts.text, 2, null, id, 'phrase', 1 from texts join public.phrases on normalized = texts.text
    union all
    -- Nobody types the gap at the end of “the same as …”.
    select texts.text, 2, null, id, 'phrase', 1 from texts join public.phrases on btrim(normalized, ' .…') = texts.text
    where normalized like any (array['%…', '%...'])
    union all
    select texts.text, 3, word_id, null, 'variant', 0.95 from texts join public.word_spellings on spelling = texts.text
    union all
    select texts.text, 4, word_id, null, 'inflection', 0.9
    from texts join public.word_inflections on lower(form_text) = texts.text and confidence >= 0.8
  ), best as (
    select distinct on (text, word_id, phrase_id) * from found order by text, word_id, phrase_id, place
  )
  select best.text, place, best.word_id, best.phrase_id, match_status, confidence, coalesce(word.lemma, phrase.display),
    coalesce(entry.raw_meaning, phrase.meaning_zh)
  from best
  left join public.words word on word.id = best.word_id
  left join public.phrases phrase on phrase.id = best.phrase_id
  left join lateral (
    select raw_meaning from public.wordbook_entries join public.wordbooks on id = wordbook_id
    where word_id = best.word_id and is_active order by is_primary desc, source_order limit 1
  ) entry on true
  where phrase.id is not null or entry.raw_meaning is not null
  order by text, place, coalesce(word.lemma, phrase.display)
$$;

-- The signs that tell what a meaning is about; null when it has none. Two meanings are alike when they share one.
create function private.signs_of(p_meaning text) returns text
language sql immutable set search_path = '' as $$
  select nullif(regexp_replace(left(p_meaning, 100), '[^\u4e00-\u9fff]|[的地得了使人在不一上下以为者物事某被把和与或中]', '', 'g'), '')
$$;

-- What each text is linked to, and all that it could be linked to. A form is the word that it comes from only where that means the same:
-- “goods” is no “good”, and “axes” are of the axis or the axe. Who gives no meaning gets the first.
create function public.preview_user_vocabulary_matches(p_items jsonb, p_association_version text = 'sql-foundation-v2') returns jsonb
language plpgsql stable set search_path = '' as $$
begin
  perform private.limit_arguments(row(p_items, p_association_version), 4000000);
  if jsonb_typeof(p_items) is distinct from 'array' or jsonb_array_length(p_items) > 5000 then
    raise exception '一次最多匹配 5000 个词条' using errcode = '22023';
  end if;
  return (
    with items as (
      select ordinality, item ->> 'input_text' as input_text, private.vocabulary_text(item ->> 'input_text') as text,
        private.signs_of(item ->> 'meaning_zh') as signs
      from jsonb_array_elements(p_items) with ordinality as given (item, ordinality)
    ), matches as (
      select text, jsonb_agg(jsonb_build_object('matched_word_id', word_id, 'matched_phrase_id', phrase_id, 'match_status', match_status,
        'match_confidence', confidence, 'matched_display', display, 'official_meaning_zh', meaning_zh) order by place, display) as candidates
      from private.match_vocabulary((select array_agg(text) from items)) group by text
    )
    select coalesce(jsonb_agg(
      coalesce((
        select candidate from jsonb_array_elements(candidates) with ordinality as list (candidate, place)
        where signs is null or candidate ->> 'match_status' <> 'inflection' or candidate ->> 'official_meaning_zh' ~ ('[' || signs || ']')
        order by place limit 1
      ), jsonb_build_object('matched_word_id', null, 'matched_phrase_id', null, 'match_status', 'unmatched',
        'match_confidence', 0, 'matched_display', '', 'official_meaning_zh', ''))
      || jsonb_build_object('source_order', ordinality, 'input_text', input_text, 'candidates', coalesce(candidates, '[]'),
        'user_entry_id', (select id from public.user_vocabulary_entries
          where owner_id = (select auth.uid()) and normalized_text = items.text order by lexical_type desc limit 1))
      order by ordinality), '[]')
    from items left join matches using (text)
  );
end $$;

-- Takes what learners have achieved with entries along to the official words and phrases to which these are linked by now.
create function private.follow_links(p_entries uuid[]) returns void
language plpgsql security definer set search_path = '' as $$
declare
  learner record;
begin
  for learner in
    select user_id, entry.id, matched_word_id, matched_phrase_id
    from public.user_unmatched_word_progress join public.user_vocabulary_entries entry on entry.id = user_entry_id
    where entry.id = any (p_entries) and merged_at is null order by user_id, entry.id
  loop
    perform private.move_entry(learner.id, learner.matched_word_id, learner.matched_phrase_id, p_user_id => learner.user_id);
  end loop;
  insert into public.user_word_marks (user_id, word_id, is_mastered_override, previous_progress, display_text, meaning_zh, updated_at)
  select distinct on (user_id, matched_word_id) user_id, matched_word_id, true, previous_progress, display_text, meaning_zh, clock_timestamp()
  from public.user_unmatched_marks join public.user_vocabulary_entries entry on entry.id = user_entry_id
  where entry.id = any (p_entries) and is_mastered_override and matched_word_id is not null
  on conflict do nothing;
  insert into public.user_phrase_marks (user_id, phrase_id, is_mastered_override, previous_progress, display_text, meaning_zh, updated_at)
  select distinct on (user_id, matched_phrase_id) user_id, matched_phrase_id, true, previous_progress, display_text, meaning_zh, clock_timestamp()
  from public.user_unmatched_marks join public.user_vocabulary_entries entry on entry.id = user_entry_id
  where entry.id = any (p_entries) and is_mastered_override and matched_phrase_id is not null
  on conflict do nothing;
end $$;

-- Entries that meant nothing official when they were saved are linked as soon as new content has them, and what learners have achieved with
-- them goes along. One whose link was declined is nobody's to link later.
create function private.link_entries() returns trigger
language plpgsql security definer set search_path = '' as $$
declare
  found text[];
  linked uuid[];
begin
  select array_agg(distinct text) into found
  from private.match_vocabulary((select array_agg(normalized_text) from public.user_vocabulary_entries where match_status = 'unmatched'))
  where place <= 2;
  -- Everybody at once: whoever deletes such an entry now, or answers it, is done before or comes after.
  perform private.take_turns(variadic array(
    with entries as (select id, owner_id from public.user_vocabulary_entries where match_status = 'unmatched' and normalized_text = any (found))
    select owner_id from entries
    union select user_id from public.user_unmatched_word_progress join entries on id = user_entry_id
    union select user_id from public.user_unmatched_marks join entries on id = user_entry_id
  ));
  with changed as (
    update public.user_vocabulary_entries entry
    set matched_word_id = match.word_id, matched_phrase_id = match.phrase_id, match_status = match.match_status,
      association_version = 'sql-foundation-v2', matched_at = now()
    from (
      select distinct on (text) * from private.match_vocabulary(found) where place <= 2 order by text, place
    ) match
    where entry.match_status = 'unmatched' and entry.normalized_text = match.text and not exists (
      select from public.user_wordbook_revision_items item
      where item.user_entry_id = entry.id and item.match_status <> 'unmatched' and coalesce(item.matched_word_id, item.matched_phrase_id) is null
    )
    returning entry.id
  )
  select array_agg(id) into linked from changed;
  perform private.follow_links(linked);
  return null;
end $$;
create trigger link_entries after insert or update on public.content_versions for each statement execute function private.link_entries();

-- Saving

create function private.saved_wordbook(p_revision_id uuid) returns jsonb
language sql stable security definer set search_path = '' as $$
  select jsonb_build_object('wordbook_id', wordbook_id, 'revision_id', id, 'version_no', version_no, 'item_count', item_count)
  from public.user_wordbook_revisions where id = p_revision_id
$$;

-- The Chinese of a meaning, up to its first sign: more may be added to it.
create function private.chinese_of(p_meaning text) returns text
language sql immutable set search_path = '' as $$
  select regexp_replace(substring(p_meaning from '^[^;；,，]*'), '[^\u4e00-\u9fff]', '', 'g')
$$;

-- How many letters one text has and the other hasn't: after a typing error, few.
create function private.other_letters(p_one text, p_other text) returns bigint
language sql immutable set search_path = '' as $$
  with one as (select regexp_split_to_table(p_one, '')), other as (select regexp_split_to_table(p_other, ''))
  select count(*) from ((table one except all table other) union all (table other except all table one)) letters
$$;

-- Publishes a revision of the caller's book, or of a new one. `p_expected` is the revision that it replaces, where that matters, and
-- `p_corrections` how often that had been corrected.
--
-- What was learned stays with its word: with the official word or phrase that an entry is linked to, else with the entry. That is the same one
-- in the next version, wherever it stands there, as long as it keeps its English or its Chinese. Who replaces both has another word, which
-- nobody has learned yet. It becomes an official word only where a typing error is mended, for it does so in all books of its owner: “get to” is
-- no “arrive”, though both mean 到达.
create function private.publish_wordbook(p_request jsonb, p_audience text, p_wordbook_id uuid = null, p_expected uuid = null,
  p_corrections bigint = null) returns jsonb
language plpgsql security definer set search_path = '' as $$
declare
  owner uuid := auth.uid();
  request text := p_request ->> 'p_request_id';
  digest bytea;
  receipt public.user_wordbook_receipts;
  book public.user_wordbooks;
  items jsonb := p_request -> 'p_items';
  revision uuid := gen_random_uuid();
  linked uuid[];
begin
  perform private.limit_arguments(row(p_request), 12000000);
  if char_length(coalesce(request, '')) not between 1 and 100 then
    raise exception '请求标识无效' using errcode = '22023';
  end if;
  digest := sha256(convert_to(jsonb_build_array(p_audience, p_wordbook_id, p_request)::text, 'utf8'));
  -- One save of a person after the other, so that none is carried out twice. The next revision may also move what students have learned.
  perform private.take_turns(variadic case when p_wordbook_id is not null and p_audience = 'teacher' then private.learners_from(owner) end || owner);
  select * into receipt from public.user_wordbook_receipts where owner_id = owner and request_id = request;
  if found then
    if receipt.fingerprint <> digest then
      -- Whoever has only changed the book since then is told which one it is.
      raise exception '请求标识已用于不同词书' using errcode = 'PT409', hint = 'OPERATION_CONFLICT', detail = (
        select jsonb_build_object('wordbook_id', earlier.id, 'revision_id', earlier.current_revision_id)::text
        from public.user_wordbooks earlier join public.user_wordbook_revisions made on made.wordbook_id = earlier.id
        where made.id = receipt.revision_id
      );
    end if;
    return private.saved_wordbook(receipt.revision_id);
  end if;

  book.title := btrim(coalesce(p_request ->> 'p_title', ''));
  book.description := btrim(coalesce(p_request ->> 'p_description', ''));
  book.source_type := coalesce(p_request ->> 'p_source_type', 'pasted_pairs');
  if char_length(book.title) not between 1 and 120 or char_length(book.description) > 2000 then
    raise exception '词书名称须为 1–120 个字符，说明不超过 2000 个字符' using errcode = '22023';
  end if;
  if jsonb_typeof(items) is distinct from 'array' or jsonb_array_length(items) not between 1 and 5000 then
    raise exception '词书须有 1–5000 个词条' using errcode = '22023';
  end if;
  if exists (
    select from jsonb_array_elements(items) item
    where char_length(btrim(coalesce(item ->> 'input_text', ''))) not between 1 and 300
      or char_length(btrim(coalesce(item ->> 'display_text', ''))) > 300 or char_length(coalesce(item ->> 'meaning_zh', '')) > 1000
  ) then
    raise exception '词条须为 1–300 个字符，释义不超过 1000 个字符' using errcode = '22023';
  end if;
  perform private.library_refuse_full(owner);

  if p_wordbook_id is null then
    insert into public.user_wordbooks (owner_id, title, description, audience, source_type)
    values (owner, book.title, book.description, p_audience, book.source_type) returning id into book.id;
  else
    update public.user_wordbooks set title = book.title, description = book.description, source_type = book.source_type, updated_at = now()
    where id = p_wordbook_id and owner_id = owner and audience = p_audience returning * into book;
    if not found then
      raise exception '没有权限修改这个词书' using errcode = '42501';
    elsif book.archived_at is not null then
      raise exception '归档词书不能创建新版本' using errcode = 'PT409';
    elsif book.current_revision_id is distinct from coalesce(p_expected, book.current_revision_id) or p_corrections <> (
      select count(*) from public.user_wordbook_item_corrections correction
      join public.user_wordbook_revision_items item on item.id = revision_item_id where revision_id = book.current_revision_id
    ) then
      raise exception '词书已有更新的版本，请重新读取后再保存' using errcode = 'PT409';
    end if;
  end if;

  insert into public.user_wordbook_revisions (id, wordbook_id, version_no, item_count, size, content_hash, title_snapshot,
    description_snapshot, source_type_snapshot)
  select revision, book.id, coalesce(max(version_no), 0) + 1, jsonb_array_length(items), pg_column_size(items),
    encode(sha256(convert_to(items::text, 'utf8')), 'hex'), book.title, book.description, book.source_type
  from public.user_wordbook_revisions where wordbook_id = book.id;

  with listed as (
    select ordinality::integer as source_order, btrim(item ->> 'input_text') as input_text,
      coalesce(nullif(btrim(item ->> 'display_text'), ''), btrim(item ->> 'input_text')) as display_text,
      coalesce(item ->> 'meaning_zh', '') as meaning_zh, private.as_uuid(item ->> 'word_id') as word_id,
      private.as_uuid(item ->> 'phrase_id') as phrase_id, nullif(item ->> 'match_status', 'unmatched') as match_status,
      coalesce(item -> 'source_metadata', '{}') as source_metadata, private.vocabulary_text(item ->> 'input_text') as normalized_text,
      case when item ->> 'lexical_type' in ('word', 'phrase') then item ->> 'lexical_type'
        when private.vocabulary_text(item ->> 'input_text') like '% %' then 'phrase' else 'word' end as lexical_type,
      coalesce(item ->> 'match_status' in ('inflection', 'variant'), false) as is_form
    from jsonb_array_elements(items) with ordinality as list (item, ordinality)
  ), given as materialized (
    -- Each entry is asked. So a form of a word that the book has already, itself or in another form, counts for itself.
    select source_order, input_text, display_text, meaning_zh, case when not repeats then word_id end as word_id, phrase_id,
      case when not repeats then match_status end as match_status, source_metadata, normalized_text, lexical_type,
      private.chinese_of(meaning_zh) as chinese
    from (select *, is_form and row_number() over (partition by word_id order by is_form, source_order) > 1 as repeats from listed) listed
  ), declined as materialized (
    select distinct text from private.match_vocabulary((select array_agg(normalized_text) from given where word_id is null and phrase_id is null))
  ), words as materialized (
    -- This version's, and with their entries those that count for themselves in the last one: as it says them, and as they were corrected since,
    -- unless another word took their place.
    select normalized_text as text, chinese, source_order, null::uuid as entry_id from given
    union all
    select private.vocabulary_text(text), chinese, source_order, user_entry_id
    from (
      select distinct text, chinese, source_order, user_entry_id
      from private.wordbook_items
      cross join lateral (values (original_display_text, private.chinese_of(original_meaning_zh)), (display_text, private.chinese_of(meaning_zh)))
        said (text, chinese)
      where revision_id = book.current_revision_id and official_text is null
        and (text = original_display_text or chinese = private.chinese_of(original_meaning_zh))
    ) before
  ), same_english as materialized (
    select text, (array_agg(entry_id order by source_order) filter (where entry_id is not null))[1] as entry_id
    from words group by text having bool_or(entry_id is null) and count(entry_id) > 0
  ), same_chinese as (
    select min(text) filter (where entry_id is null) as text, (array_agg(entry_id) filter (where entry_id is not null))[1] as entry_id
    from (
      select *, dense_rank() over (partition by chinese, entry_id is null order by source_order) as place from words
      where chinese <> '' and text not in (select text from same_english)
        and (entry_id is null or entry_id not in (select entry_id from same_english))
    ) other group by chinese, place
  ), corrected as materialized (
    -- Nobody has declined a link for a new text. Of two texts that one entry has had, only one goes on with it.
    select distinct on (user_entry_id) text, user_entry_id
    from (
      select distinct on (same.text) same.text, entry.id as user_entry_id
      from (select * from same_english union all select * from same_chinese) same
      join public.user_vocabulary_entries entry on entry.id = entry_id and normalized_text <> same.text
      -- It stays with its own text where that is back.
      where normalized_text not in (select normalized_text from given)
        and (same.text not in (select normalized_text from given where word_id is not null or phrase_id is not null)
          or private.other_letters(normalized_text, same.text) <= 3)
      order by same.text
    ) renamed
    order by user_entry_id, text
  ), added as (
    -- An entry whose link was declined is nobody's to link later.
    insert into public.user_vocabulary_entries (owner_id, input_text, normalized_text, lexical_type, match_status)
    select distinct on (lexical_type, normalized_text) owner, input_text, normalized_text, lexical_type,
      case when normalized_text in (select text from declined) then 'manual' else 'unmatched' end
    from given where normalized_text not in (select text from corrected) order by lexical_type, normalized_text, source_order
    on conflict do nothing returning id, lexical_type, normalized_text
  ), entries as (
    select * from added
    union all
    select id, lexical_type, normalized_text from public.user_vocabulary_entries where owner_id = owner
  ), saved as (
    insert into public.user_wordbook_revision_items (revision_id, source_order, user_entry_id, display_text, meaning_zh, matched_word_id,
      matched_phrase_id, match_status, source_metadata)
    select revision, source_order, coalesce(corrected.user_entry_id, entries.id), display_text, meaning_zh, word_id,
      case when word_id is null then phrase_id end,
      case when word_id is null and phrase_id is null and (corrected.text is not null or normalized_text not in (select text from declined))
        then 'unmatched' else coalesce(match_status, 'manual') end, source_metadata
    from given left join corrected on corrected.text = normalized_text left join entries using (lexical_type, normalized_text)
    returning *
  ), changed as (
    -- One that counted for itself may have an official link now.
    update public.user_vocabulary_entries entry
    set matched_word_id = saved.matched_word_id, matched_phrase_id = saved.matched_phrase_id, match_status = saved.match_status,
      association_version = 'sql-foundation-v2', matched_at = now()
    from saved
    where entry.id = user_entry_id and coalesce(saved.matched_word_id, saved.matched_phrase_id) is not null
      and entry.match_status = 'unmatched' and entry.id = any (array(
        select user_entry_id from public.user_wordbook_revision_items
        where revision_id = book.current_revision_id and match_status = 'unmatched'
      ))
    returning entry.id
  )
  select array_agg(id) into linked from changed;
  perform private.follow_links(linked);

  update public.user_wordbooks set current_revision_id = revision where id = book.id;
  insert into public.user_wordbook_receipts values (owner, request, digest, revision);
  return private.saved_wordbook(revision);
end $$;

create function private.require_teacher() returns void
language plpgsql stable set search_path = '' as $$
begin
  if not private.is_teacher() then
    raise exception '只有教师可以管理教学词书' using errcode = '42501';
  end if;
end $$;

create function public.create_and_publish_teacher_wordbook(p_request_id text, p_title text, p_description text, p_source_type text,
  p_items jsonb) returns jsonb
language plpgsql set search_path = '' as $$
begin
  perform private.require_teacher();
  return private.publish_wordbook(jsonb_build_object('p_request_id', p_request_id, 'p_title', p_title, 'p_description', p_description,
    'p_source_type', p_source_type, 'p_items', p_items), 'teacher');
end $$;

-- A revision that was made of an older one doesn't take the place of what has been published or corrected meanwhile. Whoever doesn't tell
-- which revision it was made of, with how many corrections, publishes all the same.
create function public.publish_teacher_wordbook_revision(p_request_id text, p_title text, p_description text, p_source_type text,
  p_items jsonb, p_wordbook_id uuid, p_expected_revision_id uuid = null, p_expected_corrections bigint = null) returns jsonb
language plpgsql set search_path = '' as $$
begin
  perform private.require_teacher();
  return private.publish_wordbook(jsonb_build_object('p_request_id', p_request_id, 'p_title', p_title, 'p_description', p_description,
    'p_source_type', p_source_type, 'p_items', p_items), 'teacher', p_wordbook_id, p_expected_revision_id, p_expected_corrections);
end $$;

-- A document of full entries is stored beside the revision once there is one: `p_complete_import` changes nothing here.
create function public.create_member_personal_wordbook(p_request jsonb, p_complete_import boolean = false) returns jsonb
language sql set search_path = '' as $$
  select private.publish_wordbook(p_request, 'personal')
$$;

create function public.publish_personal_wordbook_revision(p_request jsonb, p_complete_import boolean, p_expected_revision_id uuid)
returns jsonb
language plpgsql set search_path = '' as $$
begin
  if p_expected_revision_id is null or private.as_uuid(p_request ->> 'p_wordbook_id') is null then
    raise exception '请先读取当前个人词书版本' using errcode = '22023';
  end if;
  return private.publish_wordbook(p_request, 'personal', private.as_uuid(p_request ->> 'p_wordbook_id'), p_expected_revision_id);
end $$;

create function public.set_user_wordbook_archived(p_wordbook_id uuid, p_archived boolean = true) returns jsonb
language plpgsql security definer set search_path = '' as $$
declare
  book public.user_wordbooks;
begin
  update public.user_wordbooks set archived_at = case when p_archived then coalesce(archived_at, now()) end, updated_at = now()
  where id = p_wordbook_id and owner_id = auth.uid() returning * into book;
  if not found then
    raise exception '没有权限修改这个词书' using errcode = '42501';
  end if;
  return jsonb_build_object('id', book.id, 'archived_at', book.archived_at);
end $$;

-- Reading. Clients know the refusal by its text.

create function public.read_user_wordbook_page(p_wordbook_id uuid, p_revision_id uuid = null, p_limit integer = 500, p_offset integer = 0)
returns jsonb
language plpgsql stable security definer set search_path = '' as $$
declare
  book public.user_wordbooks;
  revision public.user_wordbook_revisions;
  first integer := greatest(coalesce(p_offset, 0), 0);
  most integer := least(greatest(coalesce(p_limit, 500), 1), 500);
begin
  select * into book from public.user_wordbooks where id = p_wordbook_id;
  select * into revision from public.user_wordbook_revisions
  where wordbook_id = p_wordbook_id and id = coalesce(p_revision_id, book.current_revision_id)
    and (book.owner_id = auth.uid() or exists (
      select from public.user_wordbook_assignments assignment
      where revision_id = user_wordbook_revisions.id and student_id = auth.uid() and assignment.status <> 'cancelled'
    ));
  if not found then
    raise exception 'Not allowed to read this wordbook' using errcode = '42501';
  end if;
  return jsonb_build_object(
    'wordbook', (select to_jsonb(shown) from (select book.id, book.owner_id, book.audience, book.title, book.description, book.archived_at,
      book.current_revision_id) shown),
    'revision', jsonb_build_object('id', revision.id, 'status', revision.status, 'version_no', revision.version_no,
      'item_count', revision.item_count),
    'items', (select coalesce(jsonb_agg(to_jsonb(item) - 'version_no' - 'user_wordbook_id' order by source_order), '[]') from (
      select * from private.wordbook_items where revision_id = revision.id order by source_order limit most offset first
    ) item),
    'pagination', jsonb_build_object('total_count', revision.item_count, 'has_more', first + most < revision.item_count)
  );
end $$;

-- Corrections

create function private.own_revision_item(p_revision_item_id uuid) returns public.user_wordbook_revision_items
language plpgsql stable security definer set search_path = '' as $$
declare
  item public.user_wordbook_revision_items;
begin
  select found.* into item from public.user_wordbook_revision_items found
  join public.user_wordbook_revisions revision on revision.id = found.revision_id
  where found.id = p_revision_item_id and revision.wordbook_id = any (private.own_wordbooks());
  if not found then
    raise exception '只有词书的创建者可以编辑词条' using errcode = '42501';
  end if;
  return item;
end $$;

-- Sent again after a lost answer, a correction counts once. If a personal book was saved anew meanwhile, it counts there as well: the
-- device will soon have only that revision.
create function public.correct_user_wordbook_item(p_revision_item_id uuid, p_display_text text, p_meaning_zh text) returns jsonb
language plpgsql security definer set search_path = '' as $$
declare
  item public.user_wordbook_revision_items;
  book public.user_wordbooks;
  correction public.user_wordbook_item_corrections;
begin
  perform private.limit_arguments(row(p_display_text, p_meaning_zh), 10000);
  perform private.take_turns(auth.uid());
  item := private.own_revision_item(p_revision_item_id);
  p_display_text := btrim(coalesce(p_display_text, ''));
  p_meaning_zh := btrim(coalesce(p_meaning_zh, ''));
  if char_length(p_display_text) not between 1 and 300 or char_length(p_meaning_zh) not between 1 and 1000 then
    raise exception '词条须为 1–300 个字符，释义须为 1–1000 个字符' using errcode = '22023';
  end if;
  select found.* into book from public.user_wordbooks found join public.user_wordbook_revisions revision on wordbook_id = found.id
  where revision.id = item.revision_id;
  insert into public.user_wordbook_item_corrections (revision_item_id, correction_no, display_text, meaning_zh)
  select same.id, coalesce(latest.correction_no, 0) + 1, p_display_text, p_meaning_zh
  from public.user_wordbook_revision_items same left join lateral (
    select * from public.user_wordbook_item_corrections where revision_item_id = same.id order by correction_no desc limit 1
  ) latest on true
  where (same.id = item.id or same.revision_id = book.current_revision_id and item.revision_id <> same.revision_id
      and book.audience = 'personal'
      and (same.user_entry_id, same.display_text, same.meaning_zh) = (item.user_entry_id, item.display_text, item.meaning_zh))
    and (latest.display_text, latest.meaning_zh) is distinct from (p_display_text, p_meaning_zh);
  select * into correction from public.user_wordbook_item_corrections where revision_item_id = item.id order by correction_no desc limit 1;
  return to_jsonb(correction) - 'id' - 'revision_item_id' || jsonb_build_object('correction_id', correction.id);
end $$;

create function public.list_user_wordbook_item_corrections(p_revision_item_id uuid) returns jsonb
language plpgsql stable security definer set search_path = '' as $$
declare
  item public.user_wordbook_revision_items := private.own_revision_item(p_revision_item_id);
begin
  return jsonb_build_object(
    'original', jsonb_build_object('display_text', item.display_text, 'meaning_zh', item.meaning_zh),
    'corrections', (select coalesce(jsonb_agg(to_jsonb(correction) - 'id' - 'revision_item_id' || jsonb_build_object('correction_id', id)
      order by correction_no), '[]') from public.user_wordbook_item_corrections correction where revision_item_id = item.id)
  );
end $$;

-- Deleting, which the function `private-library` asks for

-- What was certainly learned from the book goes with it. A word that was also learned elsewhere, or before there was the book, keeps its
-- progress. So does one that stands in another book that they have made or were given: lists are corrected by importing them anew and
-- deleting the old one. One that has grown word by word a thousand times takes longer than the API gives other procedures.
create function public.library_delete_wordbook(p_wordbook_id text) returns jsonb
language plpgsql security definer set search_path = '' set statement_timeout = '30s' as $$
declare
  owner uuid := private.library_caller();
  book public.user_wordbooks;
  entries uuid[];
  words uuid[];
  phrases uuid[];
  done public.deleted_user_wordbooks;
begin
  perform private.take_turns(variadic private.learners_from(owner) || owner);
  select * into book from public.user_wordbooks where id = private.as_uuid(p_wordbook_id) and owner_id = owner;
  if found then
    select book.id, owner, coalesce(array_agg(id), '{}') into done from public.user_wordbook_revisions where wordbook_id = book.id;
    select array_agg(distinct user_entry_id) into entries from public.user_wordbook_revision_items where revision_id = any (done.revision_ids);
    select coalesce(array_agg(target.word_id) filter (where target.word_id is not null), '{}'),
      coalesce(array_agg(target.phrase_id) filter (where target.phrase_id is not null), '{}') into words, phrases
    from public.user_wordbook_revision_items item join public.user_vocabulary_entries entry on entry.id = user_entry_id
    cross join lateral private.counts_for(item, entry) target
    where revision_id = any (private.assigned_revisions() || array(
      select current_revision_id from public.user_wordbooks where owner_id = owner and id <> book.id
    ));
    delete from public.learning_events where user_id = owner and source_user_wordbook_id = book.id and word_id <> all (words);
    delete from public.phrase_learning_events where user_id = owner and source_user_wordbook_id = book.id and phrase_id <> all (phrases);
    delete from public.user_word_progress progress
    where user_id = owner and source_user_wordbook_id = book.id and first_studied_at >= book.created_at and word_id <> all (words)
      and not exists (select from public.learning_events where user_id = owner and word_id = progress.word_id);
    delete from public.user_phrase_progress progress
    where user_id = owner and source_user_wordbook_id = book.id and first_studied_at >= book.created_at and phrase_id <> all (phrases)
      and not exists (select from public.phrase_learning_events where user_id = owner and phrase_id = progress.phrase_id);
    delete from public.dictation_papers where book.audience = 'teacher' and source_revision_id = any (done.revision_ids);
    delete from public.user_wordbooks where id = book.id;
    delete from public.user_vocabulary_entries entry
    where id = any (entries) and not exists (select from public.user_wordbook_revision_items where user_entry_id = entry.id);
    insert into public.deleted_user_wordbooks select done.*;
    insert into public.learning_history_resets values (owner, clock_timestamp())
    on conflict (user_id) do update set reset_at = excluded.reset_at;
  else
    select * into done from public.deleted_user_wordbooks where wordbook_id = private.as_uuid(p_wordbook_id) and owner_id = owner;
    if not found then
      perform private.library_refuse(403, 'FORBIDDEN', '只有创建者可以删除词书');
    end if;
  end if;
  return to_jsonb(done) || jsonb_build_object('cleanup_complete', true);
end $$;

-- A deletion is done at once: there is never one that waits.
create function public.library_list_deletions() returns jsonb
language sql immutable set search_path = '' as $$
  select jsonb_build_object('items', '[]'::jsonb)
$$;

grant execute on function public.preview_user_vocabulary_matches, public.create_and_publish_teacher_wordbook,
  public.publish_teacher_wordbook_revision, public.create_member_personal_wordbook, public.publish_personal_wordbook_revision,
  public.set_user_wordbook_archived, public.read_user_wordbook_page, public.correct_user_wordbook_item,
  public.list_user_wordbook_item_corrections, public.library_delete_wordbook, public.library_list_deletions to authenticated;

select private.limit_sizes();
