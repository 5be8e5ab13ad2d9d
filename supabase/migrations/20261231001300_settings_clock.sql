-- Settings that a device changed before another one did must not replace the newer ones: its row is skipped, and its request succeeds.
create trigger keep_newest before update on public.user_settings for each row execute function private.keep_newest_mark();
