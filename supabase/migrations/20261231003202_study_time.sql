-- Keeps the time that a device knows of one of the caller's word books on one day: the greater one stands. The row has the backend's clock.
create function public.upsert_user_wordbook_study_time(p_wordbook_id uuid, p_study_date date, p_study_seconds integer,
  p_phrase_study_seconds integer, p_updated_at timestamptz = null) returns jsonb
language sql security definer set search_path = '' as $$
  insert into public.user_wordbook_study_time as present (user_id, wordbook_id, study_date, study_seconds, phrase_study_seconds)
  select auth.uid(), p_wordbook_id, p_study_date, greatest(p_study_seconds, 0), greatest(p_phrase_study_seconds, 0)
  where p_wordbook_id = any (private.own_wordbooks() || private.assigned_wordbooks())
  on conflict (user_id, wordbook_id, study_date) do update set
    study_seconds = greatest(present.study_seconds, excluded.study_seconds),
    phrase_study_seconds = greatest(present.phrase_study_seconds, excluded.phrase_study_seconds)
  returning to_jsonb(present)
$$;
grant execute on function public.upsert_user_wordbook_study_time to authenticated;
