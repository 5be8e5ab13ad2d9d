-- Ends an operation: with its answer, which is kept, or without one, so that the next attempt begins anew. Tokens count whenever they
-- were used, the other allowances only for an answer. Of an answer that broke off nobody knows the tokens, but the provider is paid for
-- it: a fifth of the greatest use counts, so that nobody causes them without end.
create or replace function public.finish_ai_operation(p_user_id uuid, p_id uuid, p_answer jsonb, p_input_tokens bigint,
  p_cached_tokens bigint, p_output_tokens bigint) returns jsonb
language plpgsql security definer set search_path = '' as $$
declare
  operation public.ai_operations;
  used bigint;
begin
  perform public.settle_ai_relay(p_user_id, p_id, p_input_tokens, p_cached_tokens, p_output_tokens);
  select * into operation from public.ai_operations where user_id = p_user_id and id = p_id and state = 'running' for update;
  if found then
    used := case when operation.allowance = 'tokens' then coalesce(p_input_tokens + p_output_tokens, operation.reserved / 5)
      else (p_answer is not null)::integer end;
    perform private.use_ai_allowance(p_user_id, operation.day, operation.allowance, used - operation.reserved)
    where operation.allowance is not null;
    update public.ai_operations set answer = p_answer, state = case when p_answer is null then 'failed' else 'settled' end
    where user_id = p_user_id and id = p_id;
  end if;
  return private.ai_quota(p_user_id, operation.allowance);
end $$;
