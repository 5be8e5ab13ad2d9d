-- Runs between `set-aside.sql` and `bring-back.sql`: columns that an older data folder has and these tables call otherwise.

do $$
begin
  if exists (select from pg_attribute where attrelid = to_regclass('earlier_public.study_daily') and attname = 'task_new' and not attisdropped) then
    -- It was 0 where nothing else than the target had been asked for.
    alter table earlier_public.study_daily rename task_new to asked_new;
    alter table earlier_public.study_daily alter asked_new drop not null;
    update earlier_public.study_daily set asked_new = null where asked_new = 0;
  end if;
end $$;
