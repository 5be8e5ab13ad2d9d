-- Runs between `set-aside.sql` and `bring-back.sql`: columns that an older data folder has and these tables call otherwise, and rows that they
-- refuse.

do $$
begin
  if exists (select from pg_attribute where attrelid = to_regclass('earlier_public.study_daily') and attname = 'task_new' and not attisdropped) then
    -- It was 0 where nothing else than the target had been asked for.
    alter table earlier_public.study_daily rename task_new to asked_new;
    alter table earlier_public.study_daily alter asked_new drop not null;
    update earlier_public.study_daily set asked_new = null where asked_new = 0;
  end if;
  if to_regclass('earlier_public.user_unmatched_learning_events') is not null then
    -- No answer is as long as that. Whoever wrote one would keep everybody from the next version.
    delete from earlier_public.user_unmatched_learning_events
    where pg_column_size(row(event_id, session_id, mode, direction, error_type)) > 1500;
  end if;
end $$;
