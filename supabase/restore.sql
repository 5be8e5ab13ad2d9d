-- Makes a new project ready for the records of another one: the README says when. No trigger runs and no reference is checked until the
-- connection ends, so that every record arrives as it was.
set session_replication_role = replica;
do $$
declare
  table_name text;
begin
  if exists (select from auth.users) then
    raise exception 'This project has accounts. A backup is loaded into a new one.';
  end if;
  for table_name in select format('%I.%I', schemaname, tablename) from pg_tables where schemaname in ('public', 'private') loop
    execute 'delete from ' || table_name;
  end loop;
  delete from storage.buckets;
end $$;
