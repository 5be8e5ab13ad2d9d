-- The dictionary tells all that a word or phrase means, whatever the books teach of it.

alter table public.words add column full_meaning text not null default '';
alter table public.phrases add column full_meaning text not null default '';
-- Those that the content has no more aren't written again.
update public.phrases set full_meaning = meaning_zh;

drop index public.wordbook_entries_meaning_letters;
drop index public.phrases_meaning_letters;
create index words_meaning_letters on public.words using gin (private.letters(full_meaning));
create index phrases_meaning_letters on public.phrases using gin (private.letters(full_meaning));
alter index public.words_meaning_letters alter column 1 set statistics 0;
alter index public.phrases_meaning_letters alter column 1 set statistics 0;

-- Best first: the text itself, one of its forms, its beginning, its middle, the Chinese meaning.
create or replace function public.search_dictionary(p_query text, p_limit integer = 20)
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
    select 'word', id, normalized_lemma, 40 from public.words
    where private.letters(full_meaning) @> letters and full_meaning like '%' || beginning
    union all
    select 'phrase', id, normalized, 40 from public.phrases
    where private.letters(full_meaning) @> letters and full_meaning like '%' || beginning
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

select private.limit_sizes();
