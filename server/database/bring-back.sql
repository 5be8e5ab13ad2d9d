-- Runs after the migrations: the rows that `set-aside.sql` kept come into the new tables. What these have no place for is an error, and so
-- is a row that they refuse: then nothing has changed.

do $$
declare
  kept record;
begin
  for kept in
    select before, now, string_agg(quote_ident(attname), ', ') as columns, min(attname) filter (where attidentity <> '') as numbered
    from pg_namespace n join pg_class c on relnamespace = n.oid join pg_attribute a on attrelid = c.oid,
      format('%I.%I', nspname, relname) before, format('%I.%I', substr(nspname, length('earlier_') + 1), relname) now
    where nspname in ('earlier_public', 'earlier_private') and relkind = 'r' and attnum > 0 and not attisdropped
      and not exists (select from pg_attribute where attrelid = to_regclass(now) and attname = a.attname and attgenerated <> '')
    group by before, now
  loop
    -- A row that a migration has entered may have been changed since.
    execute format('delete from %s', kept.now);
    execute format('insert into %s (%s) overriding system value select %2$s from %s', kept.now, kept.columns, kept.before);
    perform setval(pg_get_serial_sequence(kept.now, kept.numbered), pg_sequence_last_value(pg_get_serial_sequence(kept.before, kept.numbered)::regclass));
  end loop;

  for kept in select nspname as name from pg_namespace where nspname in ('earlier_public', 'earlier_private') loop
    execute format('drop schema %I cascade', kept.name);
  end loop;

  -- References count as checked, since they were made before there was a row.
  update pg_constraint set convalidated = false where contype = 'f';
  for kept in select conrelid::regclass as place, conname as name from pg_constraint where contype = 'f' loop
    execute format('alter table %s validate constraint %I', kept.place, kept.name);
  end loop;
end $$;
