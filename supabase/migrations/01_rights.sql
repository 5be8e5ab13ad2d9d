-- What all other files rest on: what nobody may do unless it is granted, how large anything may be, and helpers of several subjects.

-- Nothing that later migrations make is open to a client unless they say so, whatever the project opens by itself.
do $$
declare
  place text;
  kind text;
begin
  foreach place in array array['', 'in schema public'] loop
    foreach kind in array array['tables', 'sequences', 'functions'] loop
      execute format('alter default privileges %s revoke all on %s from public, anon, authenticated', place, kind);
    end loop;
  end loop;
end $$;
alter default privileges in schema public grant all on tables to service_role;
alter default privileges in schema public grant all on sequences to service_role;
alter default privileges in schema public grant execute on functions to service_role;

-- Helpers of policies, triggers and procedures. The REST layer doesn't serve this schema.
create schema if not exists private;
grant usage on schema private to authenticated, service_role;
alter default privileges in schema private grant execute on functions to authenticated, service_role;

-- Gives every column of any length that has no greatest size yet one that no honest row reaches. A migration with new tables ends with it.
create function private.limit_sizes(p_most integer = 10000, p_most_json integer = 100000) returns void
language plpgsql set search_path = '' as $$
declare
  found record;
begin
  for found in
    select c.oid::regclass as name, a.attname as column, case when a.atttypid = 'jsonb'::regtype then p_most_json else p_most end as most
    from pg_catalog.pg_class c join pg_catalog.pg_attribute a on a.attrelid = c.oid and a.attnum > 0 and a.attlen = -1 and not a.attisdropped
    where c.relnamespace = 'public'::regnamespace and c.relkind = 'r' and not exists (
      select from pg_catalog.pg_constraint k
      where k.conrelid = c.oid and k.contype = 'c' and a.attnum = any (k.conkey) and pg_get_constraintdef(k.oid) ~ 'length|size|= ANY|[0-9]}'
    )
  loop
    execute format('alter table %s add check (pg_column_size(%I) <= %s)', found.name, found.column, found.most);
  end loop;
end $$;

-- Refuses arguments, given as a row, that are larger than any honest request. A procedure does it before it works with them.
create function private.limit_arguments(p_arguments record, p_bytes integer) returns void
language plpgsql stable set search_path = '' as $$
begin
  if pg_column_size(p_arguments) > p_bytes then
    raise exception '提交的内容过长' using errcode = '22023';
  end if;
end $$;

create function private.touch() returns trigger
language plpgsql set search_path = '' as $$
begin
  new.updated_at := now();
  return new;
end $$;

create function private.as_uuid(p_value text) returns uuid
language sql immutable set search_path = '' as $$
  select case when p_value ~ '^[0-9a-fA-F]{8}(-[0-9a-fA-F]{4}){3}-[0-9a-fA-F]{12}$' then p_value::uuid end
$$;
