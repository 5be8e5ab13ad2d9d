-- The gateway to AI models: providers, what they cost, what each learner may use, and the answers of the last day.
-- Clients reach none of these tables. The function `ai-gateway` works with the procedures at the end.

-- A provider that requests can go to, the one of the lowest priority first. Its key lies in the vault.
create table public.ai_relays (
  provider text primary key check (provider ~ '^[a-z][a-z0-9_-]{0,79}$' and provider <> 'total'),
  display_name text not null check (char_length(display_name) between 1 and 80),
  priority integer not null check (priority >= 1),
  api_format text not null check (api_format in ('openai_chat_completions', 'anthropic_messages')),
  base_url text not null check (char_length(base_url) <= 2048),
  model text not null check (char_length(model) between 1 and 200),
  enabled boolean not null,
  is_default boolean not null,
  daily_user_limit integer not null check (daily_user_limit between 1 and 200),
  secret_id uuid,
  key_last_four text not null default '' check (char_length(key_last_four) <= 4),
  updated_at timestamptz not null default now()
);

-- Amounts are millionths of a yuan, prices are for a million tokens. They hold for the address, protocol and model that they name.
create table public.ai_budgets (
  scope text primary key check (scope ~ '^[a-z][a-z0-9_-]{0,79}$'),
  monthly_limit bigint not null check (monthly_limit between 0 and 1000000000000),
  input_price bigint not null default 0 check (input_price between 0 and 1000000000000),
  cached_input_price bigint check (cached_input_price between 0 and input_price),
  output_price bigint not null default 0 check (output_price between 0 and 1000000000000),
  base_url text not null default '' check (char_length(base_url) <= 2048),
  model text not null default '' check (char_length(model) <= 200),
  api_format text not null default '' check (char_length(api_format) <= 40)
);
insert into public.ai_budgets (scope, monthly_limit) values ('total', 0);

-- Spent and reserved.
create table public.ai_spending (
  scope text not null check (char_length(scope) <= 80),
  month date not null,
  amount bigint not null default 0,
  primary key (scope, month)
);

create table public.ai_settings (
  one boolean primary key default true check (one),
  assistant_enabled boolean not null default true,
  -- Null: no limit.
  daily_token_limit bigint default 1000000 check (daily_token_limit between 0 and 1000000000000)
);
insert into public.ai_settings default values;

-- Used and reserved, by account and day.
create table public.ai_usage (
  user_id uuid not null references public.profiles (id) on delete cascade,
  day date not null,
  allowance text not null check (allowance in ('tokens', 'distinctions', 'translations', 'stories')),
  used bigint not null default 0,
  primary key (user_id, day, allowance)
);

-- A request, from its first attempt on. Its answer is kept for a day: the same request again costs nothing.
create table public.ai_operations (
  user_id uuid not null references public.profiles (id) on delete cascade,
  id uuid not null,
  fingerprint text not null check (char_length(fingerprint) = 64),
  state text not null default 'running' check (state in ('running', 'settled', 'failed')),
  attempts integer not null default 1,
  answer jsonb check (octet_length(answer::text) <= 2097152),
  started_at timestamptz not null default now(),
  allowance text check (allowance in ('tokens', 'distinctions', 'translations', 'stories')),
  reserved bigint not null default 0,
  day date not null,
  relay text check (char_length(relay) <= 80),
  reserved_cost bigint not null default 0,
  month date not null,
  primary key (user_id, id)
);
create index ai_operations_started on public.ai_operations (started_at);

create table public.ai_story_batches (
  token uuid primary key default gen_random_uuid(),
  user_id uuid not null references public.profiles (id) on delete cascade,
  level text not null check (level in ('beginner', 'intermediate', 'advanced')),
  groups jsonb not null check (octet_length(groups::text) <= 262144),
  created_at timestamptz not null default now()
);
create index ai_story_batches_created on public.ai_story_batches (created_at);

alter table public.ai_relays enable row level security;
alter table public.ai_budgets enable row level security;
alter table public.ai_spending enable row level security;
alter table public.ai_settings enable row level security;
alter table public.ai_usage enable row level security;
alter table public.ai_operations enable row level security;
alter table public.ai_story_batches enable row level security;

-- Days and months are those of the learners' calendar.
create function private.ai_day() returns date
language sql stable set search_path = '' as $$ select (now() at time zone 'Asia/Shanghai')::date $$;

create function private.ai_month() returns date
language sql stable set search_path = '' as $$ select date_trunc('month', now() at time zone 'Asia/Shanghai')::date $$;

-- A relay can be used when it is switched on, has its key, and its prices are known. `place` is its turn: the one with fixed answers comes
-- after all that an administrator has entered.
create view private.ai_ready_relays as
  select r.*, b.monthly_limit, b.input_price, coalesce(b.cached_input_price, b.input_price) as cached_input_price, b.output_price,
    row_number() over (order by r.provider = 'demonstration', r.priority, r.provider) as place
  from public.ai_relays r
  join public.ai_budgets b on b.scope = r.provider
    and (b.base_url, b.model, b.api_format) = (r.base_url, r.model, r.api_format)
  where r.enabled and r.secret_id is not null;

create function private.ai_limit(p_allowance text) returns bigint
language sql stable set search_path = '' as $$
  select case p_allowance
    when 'tokens' then (select daily_token_limit from public.ai_settings)
    when 'stories' then coalesce((select daily_user_limit from private.ai_ready_relays order by place limit 1), 20)
    else 20
  end
$$;

-- Tokens as the points that are left, the others as counts.
create function private.ai_quota(p_user_id uuid, p_allowance text) returns jsonb
language sql stable set search_path = '' as $$
  select case when p_allowance = 'tokens' then jsonb_build_object(
    'remaining_points', case when most is not null then greatest(most - used, 0) end,
    'configured', exists (select from private.ai_ready_relays),
    'enabled', (select assistant_enabled from public.ai_settings)
  ) else jsonb_build_object(
    'limit', most, 'used', used, 'resets_at', (private.ai_day() + 1)::timestamp at time zone 'Asia/Shanghai'
  ) end
  from (select private.ai_limit(p_allowance) as most, coalesce((
    select used from public.ai_usage where user_id = p_user_id and day = private.ai_day() and allowance = p_allowance
  ), 0) as used) today
$$;

create function public.get_ai_assistant_quota() returns jsonb
language sql stable security definer set search_path = '' as $$ select private.ai_quota(auth.uid(), 'tokens') $$;

-- Administration

create function private.require_ai_admin(p_arguments record) returns void
language plpgsql stable set search_path = '' as $$
begin
  perform private.limit_arguments(p_arguments, 20000);
  if not private.is_admin() then
    raise exception '需要管理员权限' using errcode = '42501';
  end if;
end $$;

create function public.admin_get_ai_assistant_config() returns jsonb
language plpgsql stable security definer set search_path = '' as $$
begin
  perform private.require_ai_admin(row(null));
  return (select jsonb_build_object('enabled', assistant_enabled, 'daily_token_limit', daily_token_limit) from public.ai_settings);
end $$;

create function public.admin_save_ai_assistant_config(p_enabled boolean, p_daily_token_limit bigint = null) returns jsonb
language plpgsql security definer set search_path = '' as $$
begin
  perform private.require_ai_admin(row(null));
  update public.ai_settings set assistant_enabled = p_enabled, daily_token_limit = p_daily_token_limit where one;
  return public.admin_get_ai_assistant_config();
end $$;

create function public.admin_list_ai_provider_configs()
returns table (provider text, display_name text, priority integer, api_format text, base_url text, model text, enabled boolean,
  is_default boolean, daily_user_limit integer, has_api_key boolean, api_key_last_four text, updated_at timestamptz)
language plpgsql stable security definer set search_path = '' as $$
begin
  perform private.require_ai_admin(row(null));
  return query select r.provider, r.display_name, r.priority, r.api_format, r.base_url, r.model, r.enabled, r.is_default,
    r.daily_user_limit, r.secret_id is not null, r.key_last_four, r.updated_at
  from public.ai_relays r order by r.priority, r.provider;
end $$;

create function private.is_line(p_text text, p_most integer) returns boolean
language sql immutable set search_path = '' as $$ select char_length(p_text) between 1 and p_most and p_text !~ '[\x01-\x1f\x7f]' $$;

-- Refuses what could lead a request, and the key with it, anywhere but to the provider's own address.
create function private.check_ai_address(p_url text) returns void
language plpgsql immutable set search_path = '' as $$
begin
  if coalesce(p_url, '') !~ '^(https://[^/@?#\s\\]+|http://(localhost|[a-z0-9.-]+\.localhost|127(\.\d{1,3}){3}|\[::1\])(:\d+)?)(/[^@?#\s\\]*)?$' then
    raise exception '接口地址必须使用 HTTPS，且不能包含账号、查询参数或锚点' using errcode = '22023';
  end if;
  if p_url ~* '/(chat/completions|messages)/?$' then
    raise exception '请填写基础地址，不要包含 chat/completions 或 messages' using errcode = '22023';
  end if;
end $$;

-- The stored key stays when none is given.
create function public.admin_save_ai_provider_config(p_provider text, p_api_format text, p_base_url text, p_model text, p_enabled boolean,
  p_is_default boolean, p_daily_user_limit integer, p_api_key text, p_clear_key boolean, p_priority integer = null,
  p_display_name text = null) returns jsonb
language plpgsql security definer set search_path = '' as $$
declare
  before public.ai_relays;
  key_id uuid;
  last_four text;
  fault text;
begin
  perform private.require_ai_admin(row(p_provider, p_api_format, p_base_url, p_model, p_api_key, p_display_name));
  perform private.check_ai_address(p_base_url);
  fault := case
    when coalesce(p_provider, '') !~ '^[a-z][a-z0-9_-]{0,79}$' or p_provider = 'total' then '请选择有效的后台中转线路'
    when p_priority < 1 then '优先级须为正整数'
    when not private.is_line(p_display_name, 80) then '请填写有效的中转名称'
    when coalesce(p_api_format, '') not in ('openai_chat_completions', 'anthropic_messages') then '请选择有效的接口格式'
    when not private.is_line(coalesce(p_model, ''), 200) then '请输入有效的模型名称'
    when coalesce(p_daily_user_limit, 0) not between 1 and 200 then '每日次数必须是 1–200 的整数'
    when not private.is_line(p_api_key, 2000) then 'API 密钥格式无效'
    when p_api_key is not null and p_clear_key then '不能同时更新并清空 API 密钥'
  end;
  if fault is not null then
    raise exception '%', fault using errcode = '22023';
  end if;

  -- One change after the other, also when the provider is new.
  perform from public.ai_settings where one for update;
  select * into before from public.ai_relays where provider = p_provider;
  -- A restored backup names secrets that it doesn't hold.
  key_id := (select id from vault.secrets where id = before.secret_id);
  last_four := coalesce(before.key_last_four, '');
  if p_clear_key then
    delete from vault.secrets where id = before.secret_id;
    key_id := null;
    last_four := '';
  elsif p_api_key is not null then
    if key_id is null then
      key_id := vault.create_secret(p_api_key, 'ai_relay ' || p_provider);
    else
      perform vault.update_secret(key_id, p_api_key);
    end if;
    last_four := right(p_api_key, 4);
  end if;
  if p_enabled and key_id is null then
    raise exception '启用接口前请填写 API 密钥' using errcode = '22023';
  end if;
  if p_is_default then
    update public.ai_relays set is_default = false where is_default;
  end if;
  insert into public.ai_relays as relay values (p_provider,
    coalesce(p_display_name, before.display_name, '中转'),
    coalesce(p_priority, before.priority, (select coalesce(max(priority), 0) + 1 from public.ai_relays)),
    p_api_format, p_base_url, p_model, coalesce(p_enabled, false), coalesce(p_is_default, false), p_daily_user_limit, key_id, last_four)
  on conflict (provider) do update set
    (display_name, priority, api_format, base_url, model, enabled, is_default, daily_user_limit, secret_id, key_last_four, updated_at) =
    (excluded.display_name, excluded.priority, excluded.api_format, excluded.base_url, excluded.model, excluded.enabled,
      excluded.is_default, excluded.daily_user_limit, excluded.secret_id, excluded.key_last_four, now());
  return (select to_jsonb(saved) from public.admin_list_ai_provider_configs() saved where saved.provider = p_provider);
end $$;

-- The overall budget, and one for each relay.
create function public.admin_get_ai_money_budget() returns jsonb
language plpgsql stable security definer set search_path = '' as $$
begin
  perform private.require_ai_admin(row(null));
  return jsonb_build_object('configs', (
    select jsonb_agg(jsonb_build_object('scope', scopes.scope, 'monthly_limit', coalesce(b.monthly_limit, 0),
      'input_price', coalesce(b.input_price, 0), 'cached_input_price', b.cached_input_price, 'output_price', coalesce(b.output_price, 0),
      'used', coalesce(s.amount, 0),
      'price_confirmed', coalesce(r.provider is null or (b.base_url, b.model, b.api_format) = (r.base_url, r.model, r.api_format), false)
    ) order by r.priority nulls first, scopes.scope)
    from (select 'total' as scope union all select provider from public.ai_relays) scopes
    left join public.ai_budgets b on b.scope = scopes.scope
    left join public.ai_relays r on r.provider = scopes.scope
    left join public.ai_spending s on s.scope = scopes.scope and s.month = private.ai_month()
  ));
end $$;

create function public.admin_save_ai_money_budget(p_scope text, p_monthly_limit bigint, p_input_price bigint = null,
  p_output_price bigint = null, p_cached_input_price bigint = null, p_base_url text = null, p_model text = null,
  p_api_format text = null) returns jsonb
language plpgsql security definer set search_path = '' as $$
declare
  most constant bigint := 1000000000000;
begin
  perform private.require_ai_admin(row(p_scope, p_base_url, p_model, p_api_format));
  if p_scope is distinct from 'total' and not exists (select from public.ai_relays where provider = p_scope) then
    raise exception '预算线路无效' using errcode = '22023';
  end if;
  if coalesce(p_monthly_limit, -1) not between 0 and most or coalesce(p_input_price, 0) not between 0 and most
    or coalesce(p_output_price, 0) not between 0 and most or coalesce(p_cached_input_price, 0) not between 0 and most then
    raise exception '金额超出范围' using errcode = '22023';
  end if;
  if p_scope <> 'total' and (p_input_price is null or p_output_price is null) then
    raise exception '请填写输入单价和输出单价' using errcode = '22023';
  end if;
  if p_cached_input_price > p_input_price then
    raise exception '缓存输入单价不能高于输入单价' using errcode = '22023';
  end if;
  insert into public.ai_budgets values (p_scope, p_monthly_limit, coalesce(p_input_price, 0), p_cached_input_price,
    coalesce(p_output_price, 0), coalesce(p_base_url, ''), coalesce(p_model, ''), coalesce(p_api_format, ''))
  on conflict (scope) do update set
    (monthly_limit, input_price, cached_input_price, output_price, base_url, model, api_format) =
    (excluded.monthly_limit, excluded.input_price, excluded.cached_input_price, excluded.output_price, excluded.base_url, excluded.model,
      excluded.api_format);
  return public.admin_get_ai_money_budget();
end $$;

grant execute on function public.get_ai_assistant_quota, public.admin_get_ai_assistant_config, public.admin_save_ai_assistant_config,
  public.admin_list_ai_provider_configs, public.admin_save_ai_provider_config, public.admin_get_ai_money_budget,
  public.admin_save_ai_money_budget to authenticated;

-- Steps of the gateway, for the service alone

create function private.use_ai_allowance(p_user_id uuid, p_day date, p_allowance text, p_amount bigint) returns void
language sql set search_path = '' as $$
  insert into public.ai_usage as present values (p_user_id, p_day, p_allowance, greatest(p_amount, 0))
  on conflict (user_id, day, allowance) do update set used = greatest(present.used + p_amount, 0)
$$;

-- The overall amount first, as whoever reserves does: two that lock the rows in another order would wait for each other.
create function private.spend_on_ai(p_relay text, p_month date, p_cost bigint) returns void
language sql set search_path = '' as $$
  update public.ai_spending set amount = greatest(amount + p_cost, 0) where month = p_month and scope = 'total';
  update public.ai_spending set amount = greatest(amount + p_cost, 0) where month = p_month and scope = p_relay
$$;

create function public.get_ai_quota(p_user_id uuid, p_allowance text) returns jsonb
language sql stable security definer set search_path = '' as $$ select private.ai_quota(p_user_id, p_allowance) $$;

-- Begins an operation, with its greatest use taken from the allowance. The state tells when there is nothing to begin: the answer is
-- there (`settled`), on its way (`running`), for another request (`conflict`), has failed too often (`exhausted`), or the allowance is
-- used up (`limit`).
create function public.begin_ai_operation(p_user_id uuid, p_id uuid, p_fingerprint text, p_allowance text = null, p_amount bigint = 0,
  p_most_attempts integer = null) returns jsonb
language plpgsql security definer set search_path = '' as $$
declare
  today constant date := private.ai_day();
  operation public.ai_operations;
  lost public.ai_operations;
begin
  -- Requests of one account take turns here, so that together they can't use more than is left.
  perform private.take_turns(p_user_id);
  delete from public.ai_usage where user_id = p_user_id and day < today - 7;
  -- Those that go with their account just now are passed over.
  delete from public.ai_operations where (user_id, id) in (
    select user_id, id from public.ai_operations where started_at < now() - interval '24 hours' for update skip locked
  );
  delete from public.ai_story_batches where token in (
    select token from public.ai_story_batches where created_at < now() - interval '24 hours' for update skip locked
  );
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

-- Gives the next relay for an operation, with the greatest cost taken from its budget and the overall one. `max_tokens` is what they
-- have room for when that is less: most answers are far shorter than they may be. Without a relay, `reason` tells why: none is
-- ready, or no budget has enough left.
create function public.take_ai_relay(p_user_id uuid, p_id uuid, p_input_tokens bigint, p_output_tokens bigint, p_tried text[] = '{}',
  p_only text = null) returns jsonb
language plpgsql security definer set search_path = '' as $$
declare
  this_month constant date := private.ai_month();
  candidate record;
  cost bigint;
  room bigint;
  output bigint;
  spent bigint;
  found_any boolean := false;
begin
  if p_only is not null and not exists (select from public.profiles where id = p_user_id and role = 'admin') then
    raise exception '需要管理员权限' using errcode = '42501';
  end if;
  perform private.take_turns(p_user_id);
  insert into public.ai_spending (scope, month)
  select 'total', this_month union all select provider, this_month from private.ai_ready_relays
  on conflict do nothing;
  -- Everybody spends from this one: reservations take turns.
  select amount into spent from public.ai_spending where scope = 'total' and month = this_month for update;
  for candidate in
    select r.*, s.amount from private.ai_ready_relays r join public.ai_spending s on s.scope = r.provider and s.month = this_month
    where r.provider <> all (p_tried) and (p_only is null or r.provider = p_only) order by r.place
  loop
    found_any := true;
    room := least(candidate.monthly_limit - candidate.amount, (select monthly_limit from public.ai_budgets where scope = 'total') - spent);
    output := least(p_output_tokens,
      floor((room::numeric * 1000000 - p_input_tokens::numeric * candidate.input_price) / nullif(candidate.output_price, 0)));
    cost := ceil((p_input_tokens::numeric * candidate.input_price + output::numeric * candidate.output_price) / 1000000);
    continue when cost > 0 and cost > room or output < least(p_output_tokens, 500);
    update public.ai_operations set relay = candidate.provider, reserved_cost = cost, month = this_month
    where user_id = p_user_id and id = p_id;
    perform private.spend_on_ai(candidate.provider, this_month, cost);
    return jsonb_build_object('provider', candidate.provider, 'api_format', candidate.api_format, 'base_url', candidate.base_url, 'model', candidate.model,
      'max_tokens', nullif(output, p_output_tokens), 'api_key', (select decrypted_secret from vault.decrypted_secrets where id = candidate.secret_id));
  end loop;
  return jsonb_build_object('reason', case when found_any then 'budget' else 'none' end);
end $$;

-- Puts what a relay has really cost in place of what was reserved. Unknown tokens: the provider may have done all of the work.
create function public.settle_ai_relay(p_user_id uuid, p_id uuid, p_input_tokens bigint, p_cached_tokens bigint, p_output_tokens bigint)
returns void
language plpgsql security definer set search_path = '' as $$
declare
  operation public.ai_operations;
  cost bigint;
begin
  perform private.take_turns(p_user_id);
  select * into operation from public.ai_operations where user_id = p_user_id and id = p_id;
  if operation.relay is null then
    return;
  end if;
  select ceil(((p_input_tokens - p_cached_tokens)::numeric * input_price + p_cached_tokens::numeric * coalesce(cached_input_price, input_price)
    + p_output_tokens::numeric * output_price) / 1000000)
  into cost from public.ai_budgets where scope = operation.relay;
  perform private.spend_on_ai(operation.relay, operation.month, coalesce(cost, operation.reserved_cost) - operation.reserved_cost);
  update public.ai_operations set relay = null, reserved_cost = 0 where user_id = p_user_id and id = p_id;
end $$;

-- Ends an operation: with its answer, which is kept, or without one, so that the next attempt begins anew. Tokens count whenever they
-- were used, the other allowances only for an answer. Of an answer that broke off nobody knows the tokens, but the provider is paid for
-- it: a fifth of the greatest use counts, so that nobody causes them without end.
create function public.finish_ai_operation(p_user_id uuid, p_id uuid, p_answer jsonb, p_input_tokens bigint,
  p_cached_tokens bigint, p_output_tokens bigint) returns jsonb
language plpgsql security definer set search_path = '' as $$
declare
  operation public.ai_operations;
  used bigint;
begin
  perform public.settle_ai_relay(p_user_id, p_id, p_input_tokens, p_cached_tokens, p_output_tokens);
  select * into operation from public.ai_operations where user_id = p_user_id and id = p_id and state = 'running';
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

-- Notes which words belong to which story, when as many stories are left today. Whatever is missing in the answer says why not. Planning costs
-- nothing: of an account's plans the last twenty stay.
create function public.begin_ai_story(p_user_id uuid, p_level text, p_groups jsonb) returns jsonb
language plpgsql security definer set search_path = '' as $$
declare
  quota constant jsonb := private.ai_quota(p_user_id, 'stories');
  batch uuid;
begin
  if (quota ->> 'limit')::bigint - (quota ->> 'used')::bigint >= jsonb_array_length(p_groups) then
    delete from public.ai_story_batches where token in (
      select token from public.ai_story_batches where user_id = p_user_id order by created_at desc offset 19
    );
    insert into public.ai_story_batches (user_id, level, groups) values (p_user_id, p_level, p_groups) returning token into batch;
  end if;
  return jsonb_build_object('batch_token', batch, 'quota', quota) || coalesce((
    select jsonb_build_object('provider', provider, 'model', model) from private.ai_ready_relays order by place limit 1
  ), '{}');
end $$;

create function public.get_ai_story(p_user_id uuid, p_token uuid) returns jsonb
language sql stable security definer set search_path = '' as $$
  select jsonb_build_object('level', level, 'groups', groups) from public.ai_story_batches where token = p_token and user_id = p_user_id
$$;

select private.limit_sizes();
