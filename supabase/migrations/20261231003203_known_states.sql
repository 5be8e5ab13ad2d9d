-- Progress names the states that it was built on, by their clocks. One that doesn't know the stored state, or doesn't tell what it knows,
-- would undo what other devices have learned: it is passed over, and its device builds it anew on what is stored. A row's first state
-- always gets in. The clocks of the last 24 states are kept, which is more than most items ever have: a device that never heard that its
-- answer had arrived still finds it among them when it comes back.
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
  if cardinality(new.state_clocks) = 25 then
    new.state_clocks := new.state_clocks[2:];
  end if;
  return new;
end $$;
