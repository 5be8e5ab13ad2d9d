-- Files: everybody's picture, and releases with their search packs. Both are served publicly by their address.

insert into storage.buckets (id, name, public, file_size_limit, allowed_mime_types)
values ('avatars', 'avatars', true, 1024 * 1024 - 1, array['image/jpeg']),
  ('app-releases', 'app-releases', true, 16 * 1024 * 1024, null)
on conflict (id) do update set public = excluded.public, file_size_limit = excluded.file_size_limit,
  allowed_mime_types = excluded.allowed_mime_types;

-- Everybody has one picture. It is replaced in place, for which it must also be readable.
create policy "own picture: read" on storage.objects for select to authenticated
  using (bucket_id = 'avatars' and name = (select auth.uid()) || '/avatar.jpg');
create policy "own picture: add" on storage.objects for insert to authenticated
  with check (bucket_id = 'avatars' and name = (select auth.uid()) || '/avatar.jpg');
create policy "own picture: replace" on storage.objects for update to authenticated
  using (bucket_id = 'avatars' and name = (select auth.uid()) || '/avatar.jpg')
  with check (bucket_id = 'avatars' and name = (select auth.uid()) || '/avatar.jpg');
