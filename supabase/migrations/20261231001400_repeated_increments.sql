-- After a reset of the history a device must learn whether its last increment had been counted before: one that had is answered as
-- before, any other is refused until the device has taken the new history.
create function private.is_counted(p_batch_id text) returns boolean
language sql stable security definer set search_path = '' as $$
  select exists (select from public.study_daily_batches where user_id = auth.uid() and batch_id = p_batch_id)
$$;

create or replace function public.apply_study_daily_increment(p_batch_id text, p_study_date date, p_delta jsonb = null,
  p_floor jsonb = null, p_snapshot jsonb = null, p_book_delta jsonb = null, p_book_floor jsonb = null, p_reset_at timestamptz = null)
returns jsonb
language sql set search_path = '' as $$
  select private.add_to_day(p_batch_id, p_study_date, p_delta, p_floor, p_snapshot, p_book_delta, p_book_floor,
    case when private.is_counted(p_batch_id) then 'infinity' else p_reset_at end)
$$;
