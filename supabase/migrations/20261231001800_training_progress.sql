-- Where a learner's listening and spelling stand. Devices replace it only when they know what they replace.

-- Keeps a run of one kind. A save whose answer was lost comes again, and is answered as before.
create function public.save_audio_training_progress(p_kind text, p_payload jsonb, p_expected_revision integer) returns jsonb
language plpgsql security definer set search_path = '' as $$
declare
  saved public.audio_training_progress;
begin
  perform private.limit_arguments(row(p_kind, p_payload), 4194304);
  if p_expected_revision = 0 then
    insert into public.audio_training_progress (user_id, kind, payload, revision) values (auth.uid(), p_kind, p_payload, 1)
    on conflict (user_id, kind) do nothing returning * into saved;
  else
    update public.audio_training_progress set payload = p_payload, revision = revision + 1, updated_at = now()
    where user_id = auth.uid() and kind = p_kind and revision = p_expected_revision returning * into saved;
  end if;
  if saved is null then
    select * into saved from public.audio_training_progress
    where user_id = auth.uid() and kind = p_kind and revision = p_expected_revision + 1 and payload = p_payload;
  end if;
  if saved is null then
    raise exception '训练进度已在其他设备更新' using errcode = 'PT409';
  end if;
  return to_jsonb(saved) - 'payload';
end $$;

grant execute on function public.save_audio_training_progress to authenticated;
