-- Keys with which a learner's own AI clients use the remote tools. They are made on the device, and only their digests are kept here.

create table public.tool_keys (
  id uuid primary key default gen_random_uuid(),
  user_id uuid not null references public.profiles (id) on delete cascade,
  label text not null check (char_length(label) between 1 and 80),
  key_hash text not null unique check (key_hash ~ '^[0-9a-f]{64}$'),
  scopes text[] not null check (cardinality(scopes) between 1 and 6 and scopes <@ array[
    'wordbooks:read', 'wordbooks:write', 'notes:read', 'notes:write', 'articles:read', 'articles:write'
  ]),
  -- Null: without end.
  expires_at timestamptz,
  revoked_at timestamptz,
  created_at timestamptz not null default now()
);
create index tool_keys_user on public.tool_keys (user_id, created_at desc);

alter table public.tool_keys enable row level security;

create function private.is_valid(p_key public.tool_keys) returns boolean
language sql stable set search_path = '' as $$ select p_key.revoked_at is null and coalesce(p_key.expires_at > now(), true) $$;

create function private.shown(p_key public.tool_keys) returns jsonb
language sql immutable set search_path = '' as $$ select to_jsonb(p_key) - 'user_id' - 'key_hash' $$;

create function public.list_external_api_keys() returns jsonb
language sql stable security definer set search_path = '' as $$
  select jsonb_build_object('keys', coalesce(jsonb_agg(private.shown(key) order by created_at desc), '[]'))
  from public.tool_keys key where user_id = auth.uid()
$$;

-- The same digest again gives the key that it has made.
create function public.create_external_api_key(p_label text, p_key_hash text, p_scopes text[], p_expires_at timestamptz) returns jsonb
language plpgsql security definer set search_path = '' as $$
declare
  key public.tool_keys;
begin
  perform private.limit_arguments(row(p_label, p_key_hash, p_scopes), 2000);
  -- A token outlives its session by up to an hour; a key would outlive both.
  if not exists (select from auth.sessions where id = (auth.jwt() ->> 'session_id')::uuid and user_id = auth.uid()) then
    raise exception '登录已失效，请重新登录' using errcode = '42501';
  end if;
  -- Two at once follow each other.
  perform private.take_turns(auth.uid());
  select * into key from public.tool_keys where user_id = auth.uid() and key_hash = p_key_hash;
  if found then
    return private.shown(key);
  end if;
  if (select count(*) from public.tool_keys valid where user_id = auth.uid() and private.is_valid(valid)) >= 20 then
    raise exception '最多同时使用 20 个密钥，请先撤销不再使用的密钥' using errcode = '22023';
  end if;
  insert into public.tool_keys (user_id, label, key_hash, scopes, expires_at)
    values (auth.uid(), p_label, p_key_hash, p_scopes, p_expires_at) returning * into key;
  -- Of those that open nothing any more, the latest thirty stay in the list.
  delete from public.tool_keys where id in (
    select id from public.tool_keys past where user_id = auth.uid() and not private.is_valid(past) order by created_at desc offset 30
  );
  return private.shown(key);
end $$;

-- Nobody can use the key any more, also when it was gone before.
create function public.revoke_external_api_key(p_key_id uuid) returns jsonb
language plpgsql security definer set search_path = '' as $$
begin
  update public.tool_keys set revoked_at = now() where id = p_key_id and user_id = auth.uid() and revoked_at is null;
  return jsonb_build_object('revoked', not exists (select from public.tool_keys where id = p_key_id and revoked_at is null));
end $$;

-- Whose key this is and what it may do at this moment; null when it opens nothing. The service of the remote tools asks it.
create function public.find_tool_key(p_key_hash text) returns jsonb
language sql stable set search_path = '' as $$
  select jsonb_build_object('id', id, 'user_id', user_id, 'scopes', scopes) from public.tool_keys key
  where key_hash = p_key_hash and private.is_valid(key)
$$;

grant execute on function public.list_external_api_keys, public.create_external_api_key, public.revoke_external_api_key to authenticated;

select private.limit_sizes();
