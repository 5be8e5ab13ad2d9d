-- Teachers make papers of what their students have learned, also where no official word matches it.
create or replace function private.make_paper(p_title text, p_direction text, p_answer_policy text, p_scheduled_open_at timestamptz = null,
  p_items jsonb = '[]', p_source_revision_id uuid = null, p_token_expires_at timestamptz = null) returns jsonb
language plpgsql security definer set search_path = '' as $$
declare
  paper public.dictation_papers;
  -- Three random ids hold more chance than the 32 bytes that are made of them.
  token text := encode(sha256(uuid_send(gen_random_uuid()) || uuid_send(gen_random_uuid()) || uuid_send(gen_random_uuid())), 'hex');
  stored integer;
begin
  perform private.limit_arguments(row(p_title, p_direction, p_answer_policy, p_items), 4000000);
  perform private.check_answer_policy(p_answer_policy, p_scheduled_open_at);
  if coalesce(char_length(btrim(p_title)), 0) not between 1 and 160 or coalesce(p_direction, '') not in ('en_to_zh', 'zh_to_en') then
    raise exception '请填写试卷标题并选择有效的出题方向' using errcode = '22023';
  end if;
  if jsonb_typeof(p_items) is distinct from 'array' or jsonb_array_length(p_items) not between 1 and 500 then
    raise exception '单份默写卷须有 1–500 题' using errcode = '22023';
  end if;

  insert into public.dictation_papers (owner_id, title, direction, answer_policy, scheduled_open_at, opened_at, item_count, source_revision_id)
  values (auth.uid(), btrim(p_title), p_direction, p_answer_policy, case when p_answer_policy = 'scheduled' then p_scheduled_open_at end,
    case when p_answer_policy = 'immediate' then now() end, jsonb_array_length(p_items),
    (select id from public.user_wordbook_revisions where id = p_source_revision_id
      and (wordbook_id = any (private.own_wordbooks()) or id = any (private.assigned_revisions()))))
  returning * into paper;

  -- Readers learn what they got wrong: nobody gives them an entry that isn't theirs to read.
  insert into public.dictation_paper_items (paper_id, sort_order, prompt_text, answer_text, meaning_snapshot, word_id, user_entry_id)
  select paper.id, sort_order, item ->> 'prompt_text', item ->> 'answer_text', coalesce(item ->> 'meaning_snapshot', ''), word.id, entry.id
  from jsonb_array_elements(p_items) with ordinality given (item, sort_order)
  left join public.user_vocabulary_entries entry on entry.id = private.as_uuid(item ->> 'user_entry_id')
    and (entry.owner_id = paper.owner_id or private.may_read_entry(entry.id) or exists (
      select from public.user_unmatched_word_progress learned where user_entry_id = entry.id and private.may_read_learner(learned.user_id)
    ))
  left join public.words word on word.id = private.as_uuid(item ->> 'word_id') and not item ? 'user_entry_id'
  where coalesce(word.id, entry.id) is not null;
  get diagnostics stored = row_count;
  if stored < paper.item_count then
    raise exception '试卷中有无法识别的词条，请刷新后重试' using errcode = '22023';
  end if;

  insert into public.dictation_access_tokens values (private.token_digest(token), paper.id, p_token_expires_at);
  return jsonb_build_object('paper_id', paper.id, 'access_token', token, 'created_at', paper.created_at);
end $$;
