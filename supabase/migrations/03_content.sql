-- The published learning content. Every signed-in person reads it; what `npm run content` puts into `seed/` writes it.
-- Learning records refer to words, phrases and books: their ids are made from the content, so that they stay the same for ever, and none is
-- deleted, only made inactive.

-- Rows `vocabulary` and `phrases_v6`. A version changes with every change of the content, else devices keep their old books for days.
create table public.content_versions (
  content_key text primary key,
  content_version text not null,
  updated_at timestamptz not null default now()
);

create table public.wordbooks (
  id uuid primary key,
  code text not null unique,
  name text not null,
  source_name text,
  source_version text,
  source_file_sha256 text,
  source_count integer not null default 0,
  unique_count integer not null default 0,
  sort_order integer not null default 0,
  is_active boolean not null default true,
  content_license_status text,
  -- `content_version`, `exam_scope`, `meaning_policy`.
  metadata jsonb not null default '{}',
  unique (id, code)
);

create table public.words (
  id uuid primary key,
  lemma text not null,
  -- NFKC, in lower case.
  normalized_lemma text not null unique,
  -- `word` or `phrase`.
  lexical_type text not null default 'word',
  -- All that it means, whatever the books teach of it.
  full_meaning text not null default '',
  -- The same as it is searched, each sense between semicolons: “T恤” is t恤, and “……” six dots.
  searched_meaning text generated always as (lower(normalize(';' || replace(full_meaning, E'\n', ';') || ';', nfkc))) stored,
  -- “left” is mostly a form of “leave”.
  is_mostly_form boolean not null default false
);

create table public.wordbook_entries (
  wordbook_id uuid not null,
  book_code text not null,
  -- From 1.
  source_order integer not null,
  -- The place in the book's study order. Entries without one are left out of it; every active book needs some that have one.
  sequence_order integer,
  word_id uuid not null references public.words (id),
  raw_word text not null,
  raw_meaning text not null default '',
  -- The entry that stands for the word when several books have it.
  is_primary boolean not null default false,
  primary key (wordbook_id, source_order),
  foreign key (wordbook_id, book_code) references public.wordbooks (id, code) on update cascade
);
create unique index wordbook_entries_source_order on public.wordbook_entries (book_code, source_order);
-- Checked at the end of a transaction, so that a new order can be written row by row.
alter table public.wordbook_entries add constraint wordbook_entries_sequence_order
  unique (book_code, sequence_order) deferrable initially deferred;
create index wordbook_entries_word on public.wordbook_entries (word_id, is_primary desc, source_order);

create table public.word_pronunciations (
  word_id uuid not null references public.words (id),
  accent text not null check (accent in ('US', 'UK')),
  -- From 1.
  variant_no integer not null default 1,
  ipa text not null,
  part_of_speech text,
  -- Exactly one for each word and accent.
  is_primary boolean not null default true,
  source text,
  source_version text,
  source_license text,
  confidence numeric,
  verified boolean not null default false,
  primary key (word_id, accent, variant_no)
);
create unique index word_pronunciations_primary on public.word_pronunciations (word_id, accent) where is_primary;

create table public.word_inflections (
  word_id uuid not null references public.words (id),
  -- `noun`, `verb`, `adjective` or `adverb`.
  pos text not null,
  form_type text not null check (form_type in ('third_person_singular', 'present_participle', 'past', 'past_participle',
    'plural', 'comparative', 'superlative', 'special_form')),
  form_text text not null,
  -- `deterministic_rule` for regular forms.
  rule_type text,
  is_irregular boolean not null default false,
  source text,
  -- Forms below 0.8 are not shown.
  confidence numeric not null default 1 check (confidence between 0 and 1),
  primary key (word_id, pos, form_type, form_text)
);

-- The same word as it is written on the other side of the Atlantic.
create table public.word_spellings (
  word_id uuid not null references public.words (id),
  spelling text not null,
  primary key (word_id, spelling)
);
create index word_spellings_spelling on public.word_spellings (spelling);

create table public.word_senses (
  id uuid primary key,
  sense_key text not null unique,
  word_id uuid not null references public.words (id),
  part_of_speech text not null default '',
  meaning_zh text not null,
  -- From 1, as all ranks and places below.
  core_rank integer not null default 1,
  is_active boolean not null default true
);
create index word_senses_word on public.word_senses (word_id, core_rank, id);

-- Between these three tables there is one key each: a second one would make the client's embedded read ambiguous.
create table public.exam_example_sources (
  id uuid primary key,
  exam_scope text not null,
  display_name text,
  source_authority text
);
create table public.exam_sentences (
  id uuid primary key,
  source_id uuid not null references public.exam_example_sources (id),
  sentence_en text not null,
  sentence_zh text not null
);
create table public.word_examples (
  word_id uuid not null references public.words (id),
  example_key text not null,
  example_rank integer not null default 1,
  sentence_id uuid not null references public.exam_sentences (id),
  sense_id uuid references public.word_senses (id),
  target_form text,
  meaning_focus text,
  common_collocation text,
  primary key (word_id, example_key)
);
create index word_examples_rank on public.word_examples (word_id, example_rank);

create table public.phrase_books (
  id uuid primary key,
  code text not null unique check (code like 'phrase\_%'),
  name text not null,
  exam text,
  level text,
  source_count integer not null default 0,
  sort_order integer not null default 0,
  source_file text,
  is_active boolean not null default true,
  learning_strategy text,
  unique (id, code)
);

create table public.phrases (
  id uuid primary key,
  phrase_key text not null unique check (phrase_key ~ '^phr_[0-9a-f]{16}$'),
  display text not null,
  -- NFKC, in lower case.
  normalized text not null,
  meaning_zh text not null default '',
  full_meaning text not null default '',
  searched_meaning text generated always as (lower(normalize(';' || replace(full_meaning, E'\n', ';') || ';', nfkc))) stored,
  example_en text not null default '',
  example_zh text not null default ''
);
create index phrases_normalized on public.phrases (normalized);
-- Nobody types the gap at the end of “the same as …”.
create index phrases_without_gap on public.phrases (btrim(normalized, ' .…')) where normalized like any (array['%…', '%...']);

create table public.phrase_book_items (
  phrase_book_id uuid not null,
  book_code text not null,
  sequence integer not null,
  phrase_id uuid not null references public.phrases (id),
  source_page text,
  primary key (phrase_book_id, sequence),
  foreign key (phrase_book_id, book_code) references public.phrase_books (id, code) on update cascade
);
create unique index phrase_book_items_sequence on public.phrase_book_items (book_code, sequence);
create index phrase_book_items_phrase on public.phrase_book_items (phrase_id, book_code, sequence);

-- The collocations of a word: phrases that it is the heart of (primary) or only occurs in (component). They may be in no book.
create table public.word_phrases (
  word_id uuid not null references public.words (id),
  phrase_id uuid not null references public.phrases (id),
  role text not null default 'primary' check (role in ('primary', 'component')),
  core_rank integer not null default 1,
  primary key (word_id, phrase_id)
);
create index word_phrases_phrase on public.word_phrases (phrase_id);

create table public.word_derivations (
  source_word_id uuid not null references public.words (id),
  target_word text not null,
  target_pos text not null default '',
  target_word_id uuid references public.words (id),
  meaning_zh text not null default '',
  relation_type text not null default 'derivation',
  primary key (source_word_id, target_word, target_pos)
);

-- Words of the same root that are not derived from this one.
create table public.word_families (
  word_id uuid not null references public.words (id),
  related_word text not null,
  related_pos text not null default '',
  related_word_id uuid references public.words (id),
  meaning_zh text not null default '',
  relation_type text not null default 'family',
  primary key (word_id, related_word, related_pos)
);

create table public.word_synonyms (
  word_id uuid not null references public.words (id),
  synonym text not null,
  synonym_word_id uuid references public.words (id),
  rank integer not null default 1,
  primary key (word_id, synonym)
);

create table public.word_parts (
  word_id uuid not null references public.words (id),
  position integer not null,
  -- `un-`, `predict`, `-able`.
  part text not null,
  meaning_zh text not null default '',
  primary key (word_id, position)
);

-- What the client reads of books and words, joined

create view public.wordbook_learning_items with (security_invoker = true) as
  select entry.book_code as wordbook_code, entry.word_id, word.normalized_lemma as word_key, word.lemma, word.normalized_lemma,
    word.lexical_type, entry.raw_word, entry.raw_meaning, entry.source_order,
    us.ipa as ipa_us,
    uk.ipa as ipa_uk
  from public.wordbook_entries entry
  join public.words word on word.id = entry.word_id
  left join public.word_pronunciations us on us.word_id = entry.word_id and us.accent = 'US' and us.is_primary
  left join public.word_pronunciations uk on uk.word_id = entry.word_id and uk.accent = 'UK' and uk.is_primary;

create view public.wordbook_active_sequence_items with (security_invoker = true) as
  select entry.book_code as wordbook_code, entry.sequence_order, entry.source_order, entry.word_id, word.normalized_lemma as word_key,
    word.lemma, entry.raw_word, entry.raw_meaning,
    us.ipa as ipa_us,
    uk.ipa as ipa_uk
  from public.wordbook_entries entry
  join public.words word on word.id = entry.word_id
  left join public.word_pronunciations us on us.word_id = entry.word_id and us.accent = 'US' and us.is_primary
  left join public.word_pronunciations uk on uk.word_id = entry.word_id and uk.accent = 'UK' and uk.is_primary
  where entry.sequence_order is not null;

create view public.phrase_book_learning_items with (security_invoker = true) as
  select item.phrase_book_id, item.book_code, book.name as book_name, book.exam as book_exam, book.level as book_level, item.sequence,
    item.phrase_id, phrase.phrase_key, phrase.display, phrase.normalized, phrase.meaning_zh, item.source_page,
    phrase.example_en, phrase.example_zh
  from public.phrase_book_items item
  join public.phrase_books book on book.id = item.phrase_book_id
  join public.phrases phrase on phrase.id = item.phrase_id;

-- Exam, level and place come from the first active book that has the phrase.
create view public.word_phrase_details with (security_invoker = true) as
  select link.word_id, link.phrase_id, phrase.display, phrase.meaning_zh, link.role, coalesce(books.names, '{}') as book_names,
    case link.role when 'primary' then 0 else 1 end as role_rank, books.exam as book_exam, books.level as book_level,
    link.core_rank, coalesce(books.sort_order, 0) as book_sort_order, coalesce(books.sequence, 0) as item_sequence
  from public.word_phrases link
  join public.phrases phrase on phrase.id = link.phrase_id
  left join lateral (
    select array_agg(book.name order by book.sort_order, item.sequence) as names,
      (array_agg(book.exam order by book.sort_order, item.sequence))[1] as exam,
      (array_agg(book.level order by book.sort_order, item.sequence))[1] as level,
      (array_agg(book.sort_order order by book.sort_order, item.sequence))[1] as sort_order,
      (array_agg(item.sequence order by book.sort_order, item.sequence))[1] as sequence
    from public.phrase_book_items item
    join public.phrase_books book on book.id = item.phrase_book_id and book.is_active
    where item.phrase_id = link.phrase_id
  ) books on true;

create view public.word_derivation_details with (security_invoker = true) as
  select source_word_id, target_word_id, target_word, target_pos, meaning_zh, relation_type from public.word_derivations;

create view public.word_family_details with (security_invoker = true) as
  select word_id, related_word_id, related_word, related_pos, relation_type, meaning_zh from public.word_families;

do $$
declare
  content text;
begin
  foreach content in array array['content_versions', 'wordbooks', 'words', 'wordbook_entries', 'word_pronunciations', 'word_inflections',
    'word_spellings', 'word_senses', 'exam_example_sources', 'exam_sentences', 'word_examples', 'phrase_books', 'phrases',
    'phrase_book_items', 'word_phrases', 'word_derivations', 'word_families', 'word_synonyms', 'word_parts']
  loop
    execute format('alter table public.%I enable row level security', content);
    execute format('create policy "everybody signed in" on public.%I for select to authenticated using (true)', content);
    execute format('grant select on public.%I to authenticated', content);
  end loop;
end $$;
grant select on public.wordbook_learning_items, public.wordbook_active_sequence_items, public.phrase_book_learning_items,
  public.word_phrase_details, public.word_derivation_details, public.word_family_details to authenticated;

-- Searching

-- The letters of a text and its pairs of neighbours: by them an index finds any part of it. Trigrams would miss the Chinese words of two
-- characters, which are looked up most.
create function private.letters(p_text text) returns text[]
language sql immutable strict parallel safe set search_path = '' as $$
  select array_agg(substr(p_text, i, 1)) || array_agg(substr(p_text, i, 2)) from generate_series(1, length(p_text)) i
$$;
create index words_letters on public.words using gin (private.letters(normalized_lemma));
create index phrases_letters on public.phrases using gin (private.letters(normalized));
create index words_meaning_letters on public.words using gin (private.letters(searched_meaning));
create index phrases_meaning_letters on public.phrases using gin (private.letters(searched_meaning));
-- Nobody asks how often each letter occurs, and counting takes long.
alter index public.words_letters alter column 1 set statistics 0;
alter index public.phrases_letters alter column 1 set statistics 0;
alter index public.words_meaning_letters alter column 1 set statistics 0;
alter index public.phrases_meaning_letters alter column 1 set statistics 0;
create index word_inflections_text on public.word_inflections (lower(form_text));

-- Best first: the text itself, one of its forms, its beginning, its middle, the Chinese meaning: a main sense, any other, a part of one.
create function public.search_dictionary(p_query text, p_limit integer = 20)
returns table (result_key text, content_type text, word_id uuid, phrase_id uuid, target_key text, display_text text, meaning_zh text,
  ipa_us text, ipa_uk text, source_label text, match_score numeric)
language plpgsql stable security definer set search_path = '' as $$
#variable_conflict use_column
declare
  -- Long texts of accents take minutes to normalise.
  query text := case when char_length(p_query) <= 200 then lower(normalize(btrim(p_query), nfkc)) else '' end;
  has_gap boolean := query ~ '\.{2}';
  letters text[];
  escaped text;
  beginning text;
  main_sense text[];
  sense text[];
  count integer := least(greatest(coalesce(p_limit, 20), 1), 30);
begin
  if char_length(query) not between 1 and 80 then
    raise exception '请输入 1–80 个字符' using errcode = '22023';
  end if;
  -- However the gap is typed: meanings have it as “……” (把……考虑在内), the texts of phrases leave it out (“take into account”).
  query := btrim(regexp_replace(query, ' ?\.{2,} ?', case when query ~ '[㐀-鿿]' then '......' else ' ' end, 'g'));
  letters := private.letters(query);
  escaped := replace(replace(replace(query, '\', '\\'), '%', '\%'), '_', '\_');
  beginning := escaped || '%';
  -- Who looks for 美丽 means 美丽的 as well.
  main_sense := array['%. ' || escaped || ';%', '%. ' || escaped || '的;%', ';' || escaped || ';%'];
  sense := array['%;' || escaped || ';%', '%;' || escaped || '的;%'];
  return query
  with texts as (
    select 'word' as kind, id, normalized_lemma as text,
      case when normalized_lemma = query then case when is_mostly_form then 6 else 0 end when normalized_lemma like beginning then 10 else 20 end as score
    from public.words where private.letters(normalized_lemma) @> letters and normalized_lemma like '%' || beginning
    union all
    select 'phrase', id, normalized, case when normalized = query then 0 when normalized like beginning then 10 else 20 end
    from public.phrases where private.letters(normalized) @> letters and normalized like '%' || beginning and (not has_gap or display ~ '…')
    union all
    select 'word', word_id, form_text, 5 from public.word_inflections where lower(form_text) = query and confidence >= 0.8
    union all
    select 'word', word_id, spelling, 5 from public.word_spellings where spelling = query
    union all
    select kind, id, text, case when meaning like any (main_sense) then 30 when meaning like any (sense) then 35 else 40 end
    from (
      select 'word' as kind, id, normalized_lemma as text, searched_meaning as meaning from public.words
      union all
      select 'phrase', id, normalized, searched_meaning from public.phrases
    ) item
    where private.letters(meaning) @> letters and meaning like '%' || beginning
  ), best as (
    select kind, id, min(score) as score, min(char_length(text)) as length from texts group by kind, id
  ), found as (
    select best.*, coalesce(word.lemma, phrase.display) collate "C" as label
    from best
    left join public.words word on kind = 'word' and word.id = best.id
    left join public.phrases phrase on kind = 'phrase' and phrase.id = best.id
    -- A word that no book has means nothing yet.
    where kind = 'phrase' or exists (select from public.wordbook_entries where word_id = best.id)
    order by score, length, label
    limit count
  )
  select kind || ':' || found.id, kind, word.id, phrase.id, coalesce(word.normalized_lemma, phrase.phrase_key),
    label, replace(coalesce(word.full_meaning, phrase.full_meaning), E'\n', '；'),
    coalesce(us.ipa, ''), coalesce(uk.ipa, ''), coalesce(book.name, shelf.name, ''), found.score::numeric
  from found
  left join public.words word on kind = 'word' and word.id = found.id
  left join public.phrases phrase on kind = 'phrase' and phrase.id = found.id
  left join public.word_pronunciations us on us.word_id = word.id and us.accent = 'US' and us.is_primary
  left join public.word_pronunciations uk on uk.word_id = word.id and uk.accent = 'UK' and uk.is_primary
  left join lateral (
    select name from public.wordbook_entries entry join public.wordbooks on id = wordbook_id
    where entry.word_id = word.id order by is_primary desc, source_order limit 1
  ) book on true
  left join lateral (
    select name from public.phrase_book_items item join public.phrase_books shelf on shelf.id = phrase_book_id
    where item.phrase_id = phrase.id order by is_active desc, sort_order limit 1
  ) shelf on true
  order by score, length, label;
end $$;
grant execute on function public.search_dictionary to authenticated;

select private.limit_sizes();
