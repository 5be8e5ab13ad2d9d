-- Runs before the migrations when they aren't those that made a database: what these made steps aside, with all rows. `bring-back.sql`
-- runs after them. Until then no trigger runs and no reference is checked, so that every row arrives as it was.

set local session_replication_role = replica;

do $$
declare
  made record;
begin
  -- What they made in schemas that aren't theirs.
  for made in
    select 'trigger' as kind, tgname as name, tgrelid::regclass as place from pg_trigger join pg_class c on c.oid = tgrelid
    where not tgisinternal and relnamespace in ('auth'::regnamespace, 'storage'::regnamespace)
    union all
    select 'policy', polname, polrelid::regclass from pg_policy join pg_class c on c.oid = polrelid
    where relnamespace in ('auth'::regnamespace, 'storage'::regnamespace)
  loop
    execute format('drop %s %I on %s', made.kind, made.name, made.place);
  end loop;
  for made in select nspname as name from pg_namespace where nspname in ('public', 'private') loop
    execute format('alter schema %I rename to %I', made.name, 'earlier_' || made.name);
  end loop;
end $$;

create schema public authorization pg_database_owner;
grant usage on schema public to public, anon, authenticated, service_role;
