-- Begins an operation, with its greatest use taken from the allowance. The state tells when there is nothing to begin: the answer is
-- there (`settled`), on its way (`running`), for another request (`conflict`), has failed too often (`exhausted`), or the allowance is
-- used up (`limit`).
create or replace function public.begin_ai_operation(p_user_id uuid, p_id uuid, p_fingerprint text, p_allowance text = null, p_amount bigint = 0,
  p_most_attempts integer = null) returns jsonb
language plpgsql security definer set search_path = '' as $$
declare
  today constant date := private.ai_day();
  operation public.ai_operations;
  lost public.ai_operations;
begin
  delete from public.ai_operations where started_at < now() - interval '24 hours';
  delete from public.ai_usage where user_id = p_user_id and day < today - 7;
  -- Requests of one account take turns here, so that together they can't use more than is left.
  perform private.take_turns(p_user_id);
  -- What a broken process held back. The cost stays: the provider may have done the work.
  for lost in
    update public.ai_operations set state = 'failed' where user_id = p_user_id and state = 'running' and started_at < now() - interval '10 minutes'
    returning *
  loop
    perform private.use_ai_allowance(p_user_id, lost.day, lost.allowance, -lost.reserved) where lost.allowance is not null;
  end loop;

  select * into operation from public.ai_operations where user_id = p_user_id and id = p_id;
  -- Failures are counted by allowance: a request with another one must not take their place.
  if operation.allowance <> p_allowance or operation.state <> 'failed' and operation.fingerprint <> p_fingerprint then
    return jsonb_build_object('state', 'conflict', 'quota', private.ai_quota(p_user_id, p_allowance));
  end if;
  if operation.state <> 'failed' then
    return jsonb_build_object('state', operation.state, 'answer', operation.answer, 'quota', private.ai_quota(p_user_id, p_allowance));
  end if;
  if operation.attempts >= p_most_attempts and operation.fingerprint = p_fingerprint then
    return jsonb_build_object('state', 'exhausted', 'quota', private.ai_quota(p_user_id, p_allowance));
  end if;
  if p_allowance is not null and coalesce((
    select used from public.ai_usage where user_id = p_user_id and day = today and allowance = p_allowance
  ), 0) + p_amount > private.ai_limit(p_allowance)
    -- Failures aren't counted there, but a provider is paid for them: nobody causes them without end.
    or p_allowance <> 'tokens' and (
      select sum(attempts) from public.ai_operations where user_id = p_user_id and day = today and allowance = p_allowance
    ) >= 5 * private.ai_limit(p_allowance) then
    return jsonb_build_object('state', 'limit', 'quota', private.ai_quota(p_user_id, p_allowance));
  end if;

  perform private.use_ai_allowance(p_user_id, today, p_allowance, p_amount) where p_allowance is not null;
  insert into public.ai_operations as present (user_id, id, fingerprint, allowance, reserved, day, month)
  values (p_user_id, p_id, p_fingerprint, p_allowance, p_amount, today, private.ai_month())
  on conflict (user_id, id) do update set
    (fingerprint, allowance, reserved, day, month, started_at, state, relay, reserved_cost, attempts) =
    (excluded.fingerprint, excluded.allowance, excluded.reserved, excluded.day, excluded.month, now(), 'running', null, 0,
      present.attempts + 1);
  return jsonb_build_object('state', 'begun');
end $$;
