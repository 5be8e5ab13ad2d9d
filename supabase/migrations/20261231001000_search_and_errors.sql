-- Dictionary search, and the words that a learner got wrong.

-- The letters of a text and its pairs of neighbours: by them an index finds any part of it. Trigrams would miss the Chinese words of two
-- characters, which are looked up most.
create function private.letters(p_text text) returns text[]
language sql immutable strict parallel safe set search_path = '' as $$
  select array_agg(substr(p_text, i, 1)) || array_agg(substr(p_text, i, 2)) from generate_series(1, length(p_text)) i
$$;
create index words_letters on public.words using gin (private.letters(normalized_lemma));
create index phrases_letters on public.phrases using gin (private.letters(normalized));
create index phrases_meaning_letters on public.phrases using gin (private.letters(meaning_zh));
create index wordbook_entries_meaning_letters on public.wordbook_entries using gin (private.letters(raw_meaning)) where is_primary;
-- Nobody asks how often each letter occurs, and counting takes long.
alter index public.words_letters alter column 1 set statistics 0;
alter index public.phrases_letters alter column 1 set statistics 0;
alter index public.phrases_meaning_letters alter column 1 set statistics 0;
alter index public.wordbook_entries_meaning_letters alter column 1 set statistics 0;
create index word_inflections_text on public.word_inflections (lower(form_text));

-- Best first: the text itself, one of its forms, its beginning, its middle, the Chinese meaning.
create function public.search_dictionary(p_query text, p_limit integer = 20)
returns table (result_key text, content_type text, word_id uuid, phrase_id uuid, target_key text, display_text text, meaning_zh text,
  ipa_us text, ipa_uk text, source_label text, match_score numeric)
language plpgsql stable security definer set search_path = '' as $$
#variable_conflict use_column
declare
  -- Long texts of accents take minutes to normalise.
  query text := case when char_length(p_query) <= 200 then lower(normalize(btrim(p_query), nfkc)) else '' end;
  beginning text := replace(replace(replace(query, '\', '\\'), '%', '\%'), '_', '\_') || '%';
  letters text[] := private.letters(query);
  count integer := least(greatest(coalesce(p_limit, 20), 1), 30);
begin
  if char_length(query) not between 1 and 80 then
    raise exception '请输入 1–80 个字符' using errcode = '22023';
  end if;
  return query
  with texts as (
    select 'word' as kind, id, normalized_lemma as text,
      case when normalized_lemma = query then 0 when normalized_lemma like beginning then 10 else 20 end as score
    from public.words where private.letters(normalized_lemma) @> letters and normalized_lemma like '%' || beginning
    union all
    select 'phrase', id, normalized, case when normalized = query then 0 when normalized like beginning then 10 else 20 end
    from public.phrases where private.letters(normalized) @> letters and normalized like '%' || beginning
    union all
    select 'word', word_id, form_text, 5 from public.word_inflections where lower(form_text) = query and confidence >= 0.8
    union all
    select 'word', word_id, raw_word, 40 from public.wordbook_entries
    where is_primary and private.letters(raw_meaning) @> letters and raw_meaning like '%' || beginning
    union all
    select 'phrase', id, normalized, 40 from public.phrases where private.letters(meaning_zh) @> letters and meaning_zh like '%' || beginning
  ), best as (
    select kind, id, min(score) as score, min(char_length(text)) as length from texts group by kind, id
  ), found as (
    select best.*, coalesce(word.lemma, phrase.display) as label
    from best
    left join public.words word on kind = 'word' and word.id = best.id
    left join public.phrases phrase on kind = 'phrase' and phrase.id = best.id
    -- A word that no book has means nothing yet.
    where kind = 'phrase' or exists (select from public.wordbook_entries where word_id = best.id)
    order by score, length, label
    limit count
  )
  select kind || ':' || found.id, kind, word.id, phrase.id, coalesce(word.normalized_lemma, phrase.phrase_key),
    label, replace(coalesce(entry.raw_meaning, phrase.meaning_zh), E'\n', '；'),
    coalesce(us.ipa, ''), coalesce(uk.ipa, ''), coalesce(entry.book_name, shelf.book_name, ''), found.score::numeric
  from found
  left join public.words word on kind = 'word' and word.id = found.id
  left join public.phrases phrase on kind = 'phrase' and phrase.id = found.id
  left join public.word_pronunciations us on us.word_id = word.id and us.accent = 'US' and us.is_primary
  left join public.word_pronunciations uk on uk.word_id = word.id and uk.accent = 'UK' and uk.is_primary
  left join lateral (
    select e.raw_meaning, book.name as book_name
    from public.wordbook_entries e join public.wordbooks book on book.id = e.wordbook_id
    where e.word_id = word.id order by e.is_primary desc, e.source_order limit 1
  ) entry on true
  left join lateral (
    select book.name as book_name
    from public.phrase_book_items item join public.phrase_books book on book.id = item.phrase_book_id
    where item.phrase_id = phrase.id order by book.is_active desc, book.sort_order limit 1
  ) shelf on true
  order by score, length, label;
end $$;

-- The caller's wrong first answers of all time, item by item.
create function public.get_word_error_summary(p_limit integer = 100, p_offset integer = 0) returns jsonb
language plpgsql stable security definer set search_path = '' as $$
declare
  page_size integer := least(greatest(coalesce(p_limit, 100), 1), 200);
  start integer := greatest(coalesce(p_offset, 0), 0);
  answer jsonb;
begin
  with answers as (
    select 'word' as content_type, word_id as content_id, first_attempt_correct, created_at from public.learning_events
    where user_id = auth.uid() and voided_at is null
    union all
    select 'phrase', phrase_id, first_attempt_correct, created_at from public.phrase_learning_events
    where user_id = auth.uid() and voided_at is null
    union all
    select 'unmatched', user_entry_id, first_attempt_correct, created_at from public.user_unmatched_learning_events
    where user_id = auth.uid() and voided_at is null and merged_word_id is null and merged_phrase_id is null
  ), items as (
    select content_type, content_id, count(*) filter (where not first_attempt_correct) as wrong_count,
      count(*) filter (where first_attempt_correct) as correct_count,
      max(created_at) filter (where not first_attempt_correct) as last_wrong_at
    from answers group by content_type, content_id having not bool_and(first_attempt_correct)
  ), page as (
    select * from items order by wrong_count desc, last_wrong_at desc, content_type, content_id limit page_size offset start
  )
  select jsonb_build_object(
    'items', coalesce((
      select jsonb_agg(to_jsonb(page) || jsonb_build_object(
          'word', coalesce(word.lemma, phrase.display, entry.input_text),
          'display_text', coalesce(word.lemma, phrase.display, entry.input_text),
          'meaning_zh', coalesce(phrase.meaning_zh,
            (select raw_meaning from public.wordbook_entries where word_id = word.id order by is_primary desc, source_order limit 1),
            (select item.meaning_zh from private.learned_item(auth.uid(), entry.id) item), ''))
        order by wrong_count desc, last_wrong_at desc, content_type, content_id)
      from page
      left join public.words word on content_type = 'word' and word.id = content_id
      left join public.phrases phrase on content_type = 'phrase' and phrase.id = content_id
      left join public.user_vocabulary_entries entry on content_type = 'unmatched' and entry.id = content_id
    ), '[]'),
    'offset', start, 'limit', page_size,
    'total_error_words', (select count(*) from items),
    'total_wrong_events', (select coalesce(sum(wrong_count), 0) from items),
    'has_more', (select count(*) from items) > start + page_size,
    'next_offset', case when (select count(*) from items) > start + page_size then start + page_size end
  ) into answer;
  return answer;
end $$;

grant execute on function public.search_dictionary, public.get_word_error_summary to authenticated;
