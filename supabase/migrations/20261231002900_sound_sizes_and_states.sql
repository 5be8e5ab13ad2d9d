-- Progress that doesn't say what it was built on could undo what other devices have learned, and some sizes were measured too late.

-- Passes over progress that doesn't know the stored state, also when it doesn't tell what it knows. A row's first state always gets in.
create or replace function private.keep_followers() returns trigger
language plpgsql set search_path = '' as $$
declare
  clock bigint := private.milliseconds(new.client_state_updated_at);
begin
  if tg_op = 'UPDATE' and old.client_state_updated_at is not null and (
    coalesce(new.client_state_updated_at, '-infinity') < old.client_state_updated_at
    or new.client_state_updated_at > old.client_state_updated_at
      -- Untouched clocks are those of the stored state, not of the new one.
      and (new.state_clocks is not distinct from old.state_clocks
        or not private.milliseconds(old.client_state_updated_at) = any (coalesce(new.state_clocks, '{}')))
  ) then
    return null;
  end if;
  if not clock = any (new.state_clocks) then
    new.state_clocks := new.state_clocks || clock;
  end if;
  if cardinality(new.state_clocks) = 9 then
    new.state_clocks := new.state_clocks[2:];
  end if;
  return new;
end $$;

-- Joins progress, if there is any, into the caller's row of one item and gives the row as it then is. The row follows from both. Of a user
-- entry only the answer counts when it doesn't tell what it was built on.
create or replace function private.add_progress(p_table regclass, p_item text, p_item_id uuid, p_added jsonb) returns jsonb
language plpgsql set search_path = '' as $$
declare
  present jsonb;
  stored jsonb;
  columns text;
begin
  execute format('select to_jsonb(p) from %s p where user_id = $1 and %I = $2 for update', p_table, p_item)
    into present using auth.uid(), p_item_id;
  if p_added is null then
    return present;
  end if;
  if present is not null and p_item = 'user_entry_id' and not p_added ? 'state_clocks' then
    p_added := p_added || '{"client_state_updated_at": "-infinity"}';
  end if;
  stored := private.merge_progress(present, p_added || jsonb_build_object('user_id', auth.uid(), p_item, p_item_id));
  if stored -> 'state_clocks' = present -> 'state_clocks'
    and stored ->> 'client_state_updated_at' <> present ->> 'client_state_updated_at' then
    stored := stored || jsonb_build_object('state_clocks',
      present -> 'state_clocks' || to_jsonb(private.milliseconds((stored ->> 'client_state_updated_at')::timestamptz)));
  end if;
  select string_agg(quote_ident(attname), ', ') into columns from pg_catalog.pg_attribute
  where attrelid = p_table and attnum > 0 and not attisdropped and stored ? attname::text;
  execute format('insert into %1$s as p (%2$s) select %2$s from jsonb_populate_record(null::%1$s, $1)
    on conflict (user_id, %3$I) do update set (%2$s) = (select %4$s) returning to_jsonb(p)',
    p_table, columns, p_item, 'excluded.' || replace(columns, ', ', ', excluded.')) into stored using stored;
  return stored;
end $$;

-- Sent again after a lost answer, a correction counts once.
create or replace function public.correct_user_wordbook_item(p_revision_item_id uuid, p_display_text text, p_meaning_zh text) returns jsonb
language plpgsql security definer set search_path = '' as $$
declare
  item public.user_wordbook_revision_items;
  correction public.user_wordbook_item_corrections;
begin
  perform private.limit_arguments(row(p_display_text, p_meaning_zh), 10000);
  item := private.own_revision_item(p_revision_item_id);
  p_display_text := btrim(coalesce(p_display_text, ''));
  p_meaning_zh := btrim(coalesce(p_meaning_zh, ''));
  if char_length(p_display_text) not between 1 and 300 or char_length(p_meaning_zh) not between 1 and 1000 then
    raise exception '词条须为 1–300 个字符，释义须为 1–1000 个字符' using errcode = '22023';
  end if;
  perform from public.user_wordbook_revision_items where id = item.id for no key update;
  select * into correction from public.user_wordbook_item_corrections where revision_item_id = item.id order by correction_no desc limit 1;
  if (correction.display_text, correction.meaning_zh) is distinct from (p_display_text, p_meaning_zh) then
    insert into public.user_wordbook_item_corrections (revision_item_id, correction_no, display_text, meaning_zh)
    values (item.id, coalesce(correction.correction_no, 0) + 1, p_display_text, p_meaning_zh) returning * into correction;
  end if;
  return to_jsonb(correction) - 'id' - 'revision_item_id' || jsonb_build_object('correction_id', correction.id);
end $$;

-- Measured before anything of it is read.
alter function public.save_coaching(uuid, uuid, jsonb) set schema private;
create function public.save_coaching(p_teacher uuid, p_student uuid, p_changes jsonb) returns boolean
language plpgsql set search_path = '' as $$
begin
  perform private.limit_arguments(row(p_changes), 3000000);
  return private.save_coaching(p_teacher, p_student, p_changes);
end $$;
