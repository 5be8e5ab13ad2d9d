-- What the hosted service has before the first migration, as far as the application relies on it.

create role anon nologin noinherit;
create role authenticated nologin noinherit;
create role service_role nologin noinherit bypassrls;
grant usage on schema public to anon, authenticated, service_role;
alter default privileges in schema public grant all on tables to anon, authenticated, service_role;
alter default privileges in schema public grant all on sequences to anon, authenticated, service_role;
alter default privileges in schema public grant all on functions to anon, authenticated, service_role;
create schema extensions;
grant usage on schema extensions to anon, authenticated, service_role;

create schema auth;
grant usage on schema auth to anon, authenticated, service_role;

create table auth.users (
  id uuid primary key default gen_random_uuid(),
  email text unique,
  encrypted_password text,
  email_confirmed_at timestamptz,
  last_sign_in_at timestamptz,
  raw_app_meta_data jsonb not null default '{}',
  raw_user_meta_data jsonb not null default '{}' check (pg_column_size(raw_user_meta_data) <= 10000),
  created_at timestamptz not null default now(),
  updated_at timestamptz not null default now()
);

create table auth.sessions (
  id uuid primary key default gen_random_uuid(),
  user_id uuid not null references auth.users (id) on delete cascade,
  created_at timestamptz not null default now()
);
create index on auth.sessions (user_id);

-- Only digests: who reads this table can't sign in with it.
create table auth.refresh_tokens (
  digest text primary key,
  parent text,
  session_id uuid not null references auth.sessions (id) on delete cascade,
  used_at timestamptz,
  created_at timestamptz not null default now()
);
create index on auth.refresh_tokens (session_id);
create index on auth.refresh_tokens (parent);

-- Exchanges a refresh token for a new one. One that was exchanged before is still taken for ten seconds (two tabs at once), and for as
-- long as its successor was never seen (the answer was lost). Any other reuse means that two hold the session: it ends.
create function auth.rotate_refresh_token(p_digest text, p_new_digest text) returns table (outcome text, user_id uuid, session_id uuid)
language plpgsql as $$
declare token auth.refresh_tokens;
begin
  select * into token from auth.refresh_tokens t where t.digest = p_digest;
  if not found then return query select 'unknown', null::uuid, null::uuid; return; end if;
  if token.used_at < now() - interval '10 seconds'
    and exists (select from auth.refresh_tokens t where t.parent = p_digest and t.used_at is not null) then
    delete from auth.sessions s where s.id = token.session_id;
    return query select 'reused', null::uuid, null::uuid;
    return;
  end if;
  update auth.refresh_tokens t set used_at = coalesce(t.used_at, now()) where t.digest = p_digest;
  insert into auth.refresh_tokens (digest, parent, session_id) values (p_new_digest, p_digest, token.session_id);
  delete from auth.refresh_tokens t where t.session_id = token.session_id and t.digest <> p_digest and t.used_at < now() - interval '30 days';
  return query select 'ok', s.user_id, s.id from auth.sessions s where s.id = token.session_id;
end $$;

-- What the hosted service notes about sign-ins; here nobody writes it.
create table auth.audit_log_entries (
  id uuid primary key default gen_random_uuid(),
  payload json,
  created_at timestamptz
);

create function auth.jwt() returns jsonb language sql stable
  as $$ select coalesce(nullif(current_setting('request.jwt.claims', true), ''), '{}')::jsonb $$;
create function auth.uid() returns uuid language sql stable as $$ select (auth.jwt() ->> 'sub')::uuid $$;
create function auth.role() returns text language sql stable as $$ select auth.jwt() ->> 'role' $$;

create schema storage;
grant usage on schema storage to anon, authenticated, service_role;

create table storage.buckets (
  id text primary key,
  name text not null unique,
  public boolean not null default false,
  file_size_limit bigint,
  allowed_mime_types text[],
  created_at timestamptz not null default now(),
  updated_at timestamptz not null default now()
);

create table storage.objects (
  id uuid primary key default gen_random_uuid(),
  bucket_id text references storage.buckets (id),
  name text,
  owner uuid,
  metadata jsonb,
  created_at timestamptz not null default now(),
  updated_at timestamptz not null default now(),
  unique (bucket_id, name)
);

-- The files themselves; only the server reads and writes them.
create table storage.contents (
  object_id uuid primary key references storage.objects (id) on delete cascade,
  bytes bytea not null
);

create function storage.foldername(name text) returns text[] language sql immutable
  as $$ select (string_to_array(name, '/'))[1 : array_length(string_to_array(name, '/'), 1) - 1] $$;
create function storage.filename(name text) returns text language sql immutable as $$ select (string_to_array(name, '/'))[array_length(string_to_array(name, '/'), 1)] $$;

alter table storage.buckets enable row level security;
alter table storage.objects enable row level security;
grant all on storage.objects, storage.buckets to anon, authenticated, service_role;

-- Secrets, encrypted with a key that the server gives every connection and no table holds.
create extension pgcrypto with schema extensions;
create schema vault;

create table vault.secrets (
  id uuid primary key default gen_random_uuid(),
  name text unique,
  description text not null default '',
  secret bytea not null,
  key_id uuid,
  nonce bytea,
  created_at timestamptz not null default now(),
  updated_at timestamptz not null default now()
);

create function vault.create_secret(new_secret text, new_name text default null, new_description text default '') returns uuid
language sql as $$
  insert into vault.secrets (secret, name, description)
  values (extensions.pgp_sym_encrypt(new_secret, current_setting('vault.key')), new_name, new_description) returning id
$$;
create function vault.update_secret(secret_id uuid, new_secret text) returns void language sql as $$
  update vault.secrets set secret = extensions.pgp_sym_encrypt(new_secret, current_setting('vault.key')), updated_at = now()
  where id = secret_id
$$;
create view vault.decrypted_secrets as
  select id, name, description, extensions.pgp_sym_decrypt(secret, current_setting('vault.key')) as decrypted_secret, created_at, updated_at
  from vault.secrets;

-- The API refuses to change or remove all rows of a table, within procedures as well: no procedure is taken here that would fail there.
create function extensions.refuse_unbounded_changes() returns event_trigger
language plpgsql as $$
declare
  made record;
  body text;
  part text;
begin
  for made in
    select objid::regprocedure as name, prosrc from pg_event_trigger_ddl_commands() join pg_proc on oid = objid
    where classid = 'pg_proc'::regclass
  loop
    -- Without comments, texts and the words of locks and upserts.
    body := regexp_replace(made.prosrc, $re$--[^\n]*|'[^']*'|\m(do|for|key)\s+update\M$re$, ' ', 'gi');
    loop
      -- What stands in brackets first.
      part := coalesce(substring(body from '\([^()]*\)'), body);
      if exists (
        select from regexp_matches(part, '\m(?:update|delete\s+from)\s([^;]*?)(?:;|\mreturning\M|\mloop\M|$)', 'gi') change
        where change[1] !~* '\mwhere\M'
      ) then
        raise exception '% changes all rows of a table, which the API refuses', made.name using errcode = '21000', hint = 'Say `where true`.';
      end if;
      exit when part = body;
      body := replace(body, part, ' ');
    end loop;
  end loop;
end $$;
create event trigger refuse_unbounded_changes on ddl_command_end when tag in ('CREATE FUNCTION', 'CREATE PROCEDURE')
  execute function extensions.refuse_unbounded_changes();

create schema supabase_migrations;
create table supabase_migrations.schema_migrations (version text primary key, name text not null, digest text not null);
create table supabase_migrations.seed_files (path text primary key, hash text not null);

-- Some projects open to everybody whatever is made in them.
alter default privileges grant all on tables to anon, authenticated;
alter default privileges grant all on sequences to anon, authenticated;
alter default privileges grant all on functions to anon, authenticated;
