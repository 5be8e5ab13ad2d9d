-- What a learner takes for a word, so that it comes back as a wrong option.

create index learning_events_word on public.learning_events (user_id, word_id);

-- For each word and direction of asking the words that the caller chose instead, those of late first. `p_target_word_ids` lists
-- `target_word_id` and `direction`.
create function public.get_personalized_distractor_context(p_target_word_ids jsonb) returns jsonb
language plpgsql stable security definer set search_path = '' as $$
declare
  answer jsonb;
begin
  if jsonb_typeof(p_target_word_ids) is distinct from 'array' or octet_length(p_target_word_ids::text) > 20000
    or jsonb_array_length(p_target_word_ids) > 64 then
    raise exception '一次最多读取 32 个目标词' using errcode = '22023';
  end if;
  with asked as (
    select distinct (target ->> 'target_word_id')::uuid as word_id, target ->> 'direction' as direction
    from jsonb_array_elements(p_target_word_ids) target
  ), answers as (
    select word_id, direction,
      -- Of another kind of content there is none.
      case when first_clicked_option_word_id ~ '^[0-9a-f]{8}-([0-9a-f]{4}-){3}[0-9a-f]{12}$' then first_clicked_option_word_id::uuid end as chosen, presented_distractor_word_ids as presented,
      first_attempt_correct as correct, created_at
    from public.learning_events join asked using (word_id, direction)
    where user_id = auth.uid() and voided_at is null
  ), mixed as (
    select word_id, direction, chosen, count(*) as wrong_count, max(created_at) as last_wrong_at,
      sum(0.5 ^ (greatest(extract(epoch from now() - created_at), 0) / 2592000)) as score
    from answers where not correct and chosen <> word_id
    group by word_id, direction, chosen
  ), ranked as (
    select *, row_number() over (partition by word_id, direction order by score desc, chosen) as place from mixed
  ), candidates as (
    select ranked.word_id, ranked.direction, jsonb_agg(jsonb_build_object(
      'word_id', word.id, 'lemma', word.lemma, 'normalized_lemma', word.normalized_lemma, 'meaning_zh', entry.raw_meaning,
      'cumulative_wrong_count', wrong_count, 'recent_wrong_score', round(score::numeric, 4), 'last_wrong_at', last_wrong_at,
      'consecutive_correct_count', shown.correct_count, 'last_correct_at', shown.last_correct_at,
      'cooldown_until', shown.last_shown_at + interval '15 minutes', 'updated_at', now()
    ) order by place) as list
    from ranked
    join public.words word on word.id = chosen
    cross join lateral (
      select raw_meaning from public.wordbook_entries where wordbook_entries.word_id = word.id order by is_primary desc, source_order limit 1
    ) entry
    cross join lateral (
      select max(created_at) as last_shown_at, max(created_at) filter (where correct) as last_correct_at,
        count(*) filter (where correct and created_at > last_wrong_at) as correct_count
      from answers where answers.word_id = ranked.word_id and answers.direction = ranked.direction and (chosen = ranked.chosen or ranked.chosen::text = any (presented))
    ) shown
    where place <= 12
    group by ranked.word_id, ranked.direction
  )
  select jsonb_build_object('generated_at', now(), 'targets', coalesce(jsonb_agg(
    jsonb_build_object('target_word_id', word_id, 'direction', direction, 'candidates', list)), '[]'))
  into answer from candidates;
  return answer;
end $$;
grant execute on function public.get_personalized_distractor_context to authenticated;

select private.limit_sizes();
