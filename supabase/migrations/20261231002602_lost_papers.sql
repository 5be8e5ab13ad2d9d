-- The codes of a paper that is gone, maybe with its word book, open nothing: whoever revokes them has what they want.
create or replace function public.revoke_dictation_access_token(p_paper_id uuid) returns jsonb
language plpgsql security definer set search_path = '' as $$
begin
  if exists (select from public.dictation_papers where id = p_paper_id) then
    perform private.own_paper(p_paper_id);
    delete from public.dictation_access_tokens where paper_id = p_paper_id;
  end if;
  return jsonb_build_object('paper_id', p_paper_id, 'revoked', true);
end $$;
