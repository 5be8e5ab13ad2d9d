-- Steps of the function `account-management`, for the service alone. A deletion that breaks off goes on where it stopped.

-- Five tries in a quarter of an hour.
create function public.take_password_try(p_user_id uuid) returns boolean
language sql set search_path = '' as $$
  insert into public.account_password_tries as present (user_id) values (p_user_id)
  on conflict (user_id) do update set
    tries = case when present.since < now() - interval '15 minutes' then 1 else present.tries + 1 end,
    since = case when present.since < now() - interval '15 minutes' then now() else present.since end
  returning tries <= 5
$$;

-- After the right password. Gives the phase that the account's deletion has reached.
create function public.begin_account_deletion(p_user_id uuid, p_requested_by uuid) returns text
language plpgsql security definer set search_path = '' as $$
declare
  reached text;
begin
  delete from public.account_password_tries where user_id = p_requested_by;
  if p_user_id <> p_requested_by and not exists (select from public.profiles where id = p_requested_by and role = 'admin') then
    raise exception '需要管理员权限' using errcode = '42501';
  end if;
  if exists (select from auth.users where id = p_user_id) then
    insert into public.account_deletion_jobs (user_id, requested_by) values (p_user_id, p_requested_by) on conflict do nothing;
  end if;
  select phase into reached from public.account_deletion_jobs where user_id = p_user_id;
  if not found then
    raise exception '目标账号不存在或已注销' using errcode = '22023';
  end if;
  return reached;
end $$;

-- Everything about a person hangs on the account, so that all records go with it at once. Years of answers lie all over the disk: that may
-- take longer than the API gives other procedures.
create function public.finish_account_deletion(p_user_id uuid) returns void
language plpgsql security definer set search_path = '' set statement_timeout = '30s' as $$
begin
  perform private.take_turns(variadic private.learners_from(p_user_id) || p_user_id);
  update public.account_deletion_jobs set phase = 'completed', status = 'completed', completed_at = now() where user_id = p_user_id;
  if not found then
    raise exception '没有这个账号的注销任务' using errcode = '22023';
  end if;
  delete from auth.users where id = p_user_id;
  -- The sign-in service keeps a record of who did what, with their addresses. It has no index and grows with every sign-in: when it has
  -- become too long to be looked through, the account is deleted all the same.
  begin
    delete from auth.audit_log_entries where strpos(payload::text, p_user_id::text) > 0;
  exception when insufficient_privilege or query_canceled then
    raise warning 'The sign-in records of a deleted account were kept: %', sqlerrm;
  end;
end $$;
