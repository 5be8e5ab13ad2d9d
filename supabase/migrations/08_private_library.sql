-- What learners keep for themselves: favourites in books of their own, notes, practice, settings, full word-book documents; and what they
-- report of words that are wrong. The function `private-library` calls one procedure for each request, with the caller's rights.

-- Everybody's first book of favourites has an id that follows from their account.
create function private.library_system_book(p_owner uuid) returns uuid
language sql immutable set search_path = '' as $$
  select overlay(overlay(hash placing '5' from 13) placing '8' from 17)::uuid
  from (select left(encode(sha256(convert_to('quillora:personal-wordbook:default:' || p_owner, 'utf8')), 'hex'), 32) as hash) digest
$$;

create table public.library_books (
  id uuid primary key,
  owner_id uuid not null references public.profiles (id) on delete cascade,
  name text not null check (char_length(name) between 1 and 120),
  is_system boolean not null default false,
  is_default boolean not null default false,
  deleted boolean not null default false,
  created_at timestamptz not null default now(),
  updated_at timestamptz not null default now(),
  -- Nobody takes that id before its owner, who could keep no favourites then. The assistant makes books whose ids follow from its operations:
  -- they have another variant, and are anybody's.
  constraint library_books_system_id check (id::text !~ '^.{14}5.{4}8' or id = private.library_system_book(owner_id))
);
create unique index library_books_one_default on public.library_books (owner_id) where is_default;
create index library_books_owner on public.library_books (owner_id, id);

-- A removed favourite stays: other devices learn of the removal in no other way.
create table public.library_favorites (
  owner_id uuid not null references public.profiles (id) on delete cascade,
  content_type text not null check (content_type in ('word', 'phrase', 'unmatched')),
  target_key text collate "C" not null check (char_length(target_key) between 1 and 300),
  word_id uuid,
  phrase_id uuid,
  user_entry_id uuid,
  is_favorite boolean not null default true,
  books uuid[] not null default '{}',
  display_text text not null default '' check (char_length(display_text) <= 300),
  meaning_zh text not null default '' check (char_length(meaning_zh) <= 2000),
  ipa_us text not null default '' check (char_length(ipa_us) <= 200),
  ipa_uk text not null default '' check (char_length(ipa_uk) <= 200),
  source_label text not null default '' check (char_length(source_label) <= 300),
  search_pack_version text not null default '' check (char_length(search_pack_version) <= 80),
  user_wordbook_id uuid,
  revision_id uuid,
  revision_item_id uuid,
  -- When each book last took or lost the item, and when all of them lost it: times that only rise.
  membership_ops jsonb not null default '{}' check (octet_length(membership_ops::text) <= 262144),
  clear_order text check (char_length(clear_order) <= 80),
  ordered_at timestamptz not null default '-infinity',
  added_at timestamptz,
  created_at timestamptz not null default now(),
  updated_at timestamptz not null default now(),
  primary key (owner_id, content_type, target_key)
);
create index library_favorites_books on public.library_favorites using gin (books);

create table public.library_notes (
  owner_id uuid not null references public.profiles (id) on delete cascade,
  content_type text not null check (content_type in ('word', 'phrase', 'unmatched')),
  target_key text collate "C" not null check (char_length(target_key) between 1 and 300),
  word_id uuid,
  phrase_id uuid,
  user_entry_id uuid,
  display_text text not null default '' check (char_length(display_text) <= 300),
  meaning_zh text not null default '' check (char_length(meaning_zh) <= 2000),
  text text not null check (char_length(text) <= 1000),
  version uuid not null,
  updated_at timestamptz not null default now(),
  primary key (owner_id, content_type, target_key)
);
create index library_notes_newest on public.library_notes (owner_id, updated_at desc, content_type, target_key);

create trigger refuse_flood before insert on public.library_favorites for each statement
  execute function private.refuse_flood('', 'owner_id');
create trigger refuse_flood before insert on public.library_notes for each statement execute function private.refuse_flood('', 'owner_id');

create table public.library_practice (
  book_id uuid primary key references public.library_books (id) on delete cascade,
  state jsonb not null check (octet_length(state::text) <= 4194304),
  revision integer not null,
  operation_id uuid not null
);

create table public.library_settings (
  owner_id uuid primary key references public.profiles (id) on delete cascade,
  rich_wordbook_prompt text not null default '' check (char_length(rich_wordbook_prompt) <= 32000)
);

-- The whole document of a revision, under an empty item, or the document of one item.
create table public.library_documents (
  revision_id uuid not null references public.user_wordbook_revisions (id) on delete cascade,
  item text not null default '' check (char_length(item) <= 80),
  document jsonb not null check (octet_length(document::text) <= 16777216),
  updated_at timestamptz not null default now(),
  primary key (revision_id, item)
);

-- Writes that are done. A device that lost the answer sends them again, were it a year later. Most are known by what they wrote, which has
-- their ids; here are the others, and those whose work a later one has replaced.
create table public.library_operations (
  owner_id uuid not null references public.profiles (id) on delete cascade,
  operation_id uuid not null,
  primary key (owner_id, operation_id)
);

-- No key on the word: a report is taken whatever it is about.
create table public.word_error_reports (
  id uuid primary key default gen_random_uuid(),
  user_id uuid not null references public.profiles (id) on delete cascade,
  content_type text check (content_type in ('word', 'phrase', 'unmatched')),
  target_key text check (char_length(target_key) <= 300),
  word_id uuid,
  phrase_id uuid,
  user_entry_id uuid,
  word_text text not null check (char_length(word_text) <= 300),
  source_id text check (char_length(source_id) <= 300),
  source_name text check (char_length(source_name) <= 300),
  feedback_type text not null check (char_length(feedback_type) between 1 and 80),
  description text not null default '' check (char_length(description) <= 500),
  word_snapshot jsonb not null default '{}',
  status text not null default 'pending' check (status in ('pending', 'in_progress', 'resolved', 'rejected')),
  handled_by uuid references public.profiles (id) on delete set null,
  handled_at timestamptz,
  admin_note text check (char_length(admin_note) <= 2000),
  app_version text check (char_length(app_version) <= 80),
  build text check (char_length(build) <= 80),
  search_pack_version text check (char_length(search_pack_version) <= 80),
  platform text check (char_length(platform) <= 80),
  locale text not null default 'zh-CN' check (char_length(locale) <= 40),
  created_at timestamptz not null default now(),
  updated_at timestamptz not null default now()
);
create index word_error_reports_user on public.word_error_reports (user_id, created_at desc);
create index word_error_reports_created on public.word_error_reports (created_at desc);
create trigger touch before update on public.word_error_reports for each row execute function private.touch();

-- Favourites from before there were books for them: devices read them here and enter them anew.
create table public.personal_wordbooks (
  id uuid primary key default gen_random_uuid(),
  owner_id uuid not null references public.profiles (id) on delete cascade,
  name text not null,
  is_system boolean not null default false,
  is_default boolean not null default false,
  created_at timestamptz not null default now(),
  updated_at timestamptz not null default now()
);
create unique index personal_wordbooks_one_default on public.personal_wordbooks (owner_id) where is_default;
create index personal_wordbooks_owner on public.personal_wordbooks (owner_id, created_at);
create trigger touch before update on public.personal_wordbooks for each row execute function private.touch();

create table public.personal_wordbook_items (
  wordbook_id uuid not null references public.personal_wordbooks (id) on delete cascade,
  word_id uuid not null references public.words (id),
  owner_id uuid not null references public.profiles (id) on delete cascade,
  display_text text,
  meaning_zh text,
  created_at timestamptz not null default now(),
  primary key (wordbook_id, word_id)
);
create index personal_wordbook_items_owner on public.personal_wordbook_items (owner_id, created_at);

alter table public.library_books enable row level security;
alter table public.library_favorites enable row level security;
alter table public.library_notes enable row level security;
alter table public.library_practice enable row level security;
alter table public.library_settings enable row level security;
alter table public.library_documents enable row level security;
alter table public.library_operations enable row level security;
alter table public.word_error_reports enable row level security;
alter table public.personal_wordbooks enable row level security;
alter table public.personal_wordbook_items enable row level security;

grant select on public.word_error_reports, public.personal_wordbooks, public.personal_wordbook_items to authenticated;
grant insert (user_id, word_id, word_text, source_id, source_name, feedback_type, description, word_snapshot, status, app_version, build,
  platform, locale), update (status, handled_by, handled_at, admin_note, updated_at) on public.word_error_reports to authenticated;

create policy "own, administrators" on public.word_error_reports for select to authenticated
  using (user_id = (select auth.uid()) or (select private.is_admin()));
create policy "add own" on public.word_error_reports for insert to authenticated
  with check (user_id = (select auth.uid()) and status = 'pending');
create policy "administrators handle" on public.word_error_reports for update to authenticated
  using ((select private.is_admin())) with check ((select private.is_admin()) and handled_by = (select auth.uid()));
create policy "own" on public.personal_wordbooks for select to authenticated using (owner_id = (select auth.uid()));
create policy "own" on public.personal_wordbook_items for select to authenticated using (owner_id = (select auth.uid()));

-- Values that arrive

create function private.library_refuse(p_status integer, p_code text, p_message text) returns void
language plpgsql set search_path = '' as $$
begin
  raise exception '%', p_message using errcode = 'PT' || p_status, hint = p_code;
end $$;

create function private.as_time(p_time timestamptz) returns text
language sql immutable set search_path = '' as $$
  select to_char(p_time at time zone 'UTC', 'YYYY-MM-DD"T"HH24:MI:SS.US"Z"')
$$;

-- Nobody fills the disk: what somebody's word books, practice and papers take has a greatest sum, some forty of the largest books.
create function private.library_refuse_full(p_owner uuid, p_most integer = 300000000) returns void
language plpgsql stable security definer set search_path = '' as $$
begin
  if (
    select sum(size) from (
      select revision.size from public.user_wordbooks book
      join public.user_wordbook_revisions revision on wordbook_id = book.id where owner_id = p_owner
      union all
      select pg_column_size(document) from public.user_wordbooks book
      join public.user_wordbook_revisions revision on wordbook_id = book.id
      join public.library_documents on revision_id = revision.id where owner_id = p_owner
      union all
      select pg_column_size(state) from public.library_books book join public.library_practice on book_id = book.id where owner_id = p_owner
      union all
      select paper.size from public.dictation_papers paper where owner_id = p_owner
    ) stored
  ) > p_most then
    perform private.library_refuse(413, 'LIBRARY_FULL', '资料已占满空间，请先删除不用的词书、单词本或试卷');
  end if;
end $$;

-- The caller. Requests beyond 64 KiB are refused before anything is done with them.
create function private.library_caller(p_request jsonb = '{}', p_most integer = 65536) returns uuid
language plpgsql stable set search_path = '' as $$
begin
  if auth.uid() is null then
    perform private.library_refuse(401, 'UNAUTHORIZED', '请重新登录');
  end if;
  if octet_length(p_request::text) > p_most then
    perform private.library_refuse(400, 'TOO_LARGE', '内容过长，无法保存');
  end if;
  return auth.uid();
end $$;

-- The operation that a request is. Two of one account wait for each other, so that none is done twice.
create function private.library_operation(p_owner uuid, p_request jsonb) returns uuid
language plpgsql security definer set search_path = '' as $$
declare
  operation uuid := private.as_uuid(p_request ->> 'operation_id');
begin
  if operation is null then
    perform private.library_refuse(400, 'INVALID_OPERATION', '操作标识无效');
  end if;
  perform private.take_turns(p_owner);
  return operation;
end $$;

-- Notes operations as done; false when one was.
create function private.library_note_done(p_owner uuid, variadic p_operations uuid[]) returns boolean
language plpgsql security definer set search_path = '' as $$
begin
  insert into public.library_operations select p_owner, unnest(p_operations) on conflict do nothing;
  return found;
end $$;

create function private.library_was_done(p_owner uuid, p_operation uuid) returns boolean
language sql stable security definer set search_path = '' as $$
  select exists (select from public.library_operations where owner_id = p_owner and operation_id = p_operation)
$$;

-- For operations that leave no id in what they write. True when it is new.
create function private.library_begin(p_owner uuid, p_request jsonb) returns boolean
language sql security definer set search_path = '' as $$
  select private.library_note_done(p_owner, private.library_operation(p_owner, p_request))
$$;

create function private.library_check_target(p_request jsonb) returns void
language plpgsql immutable set search_path = '' as $$
begin
  if coalesce(p_request ->> 'content_type', '') not in ('word', 'phrase', 'unmatched')
    or char_length(coalesce(p_request ->> 'target_key', '')) not between 1 and 300 then
    perform private.library_refuse(400, 'INVALID_TARGET', '词条标识无效');
  end if;
end $$;

-- Books

create function private.library_make_system_book(p_owner uuid) returns uuid
language sql security definer set search_path = '' as $$
  insert into public.library_books (id, owner_id, name, is_system, is_default)
  values (private.library_system_book(p_owner), p_owner, '收藏单词', true,
    not exists (select from public.library_books where owner_id = p_owner and is_default))
  on conflict do nothing;
  select private.library_system_book(p_owner)
$$;

create function private.library_book_row(p_book public.library_books) returns jsonb
language sql immutable set search_path = '' as $$
  select to_jsonb(p_book)
    || jsonb_build_object('created_at', private.as_time(p_book.created_at), 'updated_at', private.as_time(p_book.updated_at))
$$;

create function public.library_list_books(p_cursor text = null, p_limit integer = 50) returns jsonb
language plpgsql security definer set search_path = '' as $$
declare
  owner uuid := private.library_caller();
  most integer := least(greatest(coalesce(p_limit, 50), 1), 100);
  answer jsonb;
begin
  perform private.library_make_system_book(owner);
  with page as (
    select * from public.library_books
    where owner_id = owner and id > coalesce(private.as_uuid(p_cursor), '00000000-0000-0000-0000-000000000000')
    order by id limit most
  )
  select jsonb_build_object(
    'items', coalesce(jsonb_agg(private.library_book_row(page) order by id), '[]'),
    'cursor', case when count(*) = most then max(id::text) end,
    'default_book_id', (select id from public.library_books where owner_id = owner and is_default)
  ) into answer from page;
  return answer;
end $$;

create function private.library_take_name(p_request jsonb) returns text
language plpgsql immutable set search_path = '' as $$
declare
  taken text := btrim(coalesce(p_request ->> 'name', ''));
begin
  if char_length(taken) not between 1 and 120 then
    perform private.library_refuse(400, 'INVALID_BOOK', '收藏本名称长度无效');
  end if;
  return taken;
end $$;

create function private.library_refuse_taken_name(p_owner uuid, p_book uuid, p_name text) returns void
language plpgsql set search_path = '' as $$
begin
  if exists (select from public.library_books where owner_id = p_owner and id <> p_book and name = p_name and not deleted) then
    perform private.library_refuse(400, 'INVALID_BOOK', '已存在同名单词本');
  end if;
end $$;

create function public.library_create_book(p_request jsonb) returns jsonb
language plpgsql security definer set search_path = '' as $$
declare
  owner uuid := private.library_caller(p_request);
  book public.library_books;
  wanted uuid := private.as_uuid(p_request ->> 'id');
  title text := private.library_take_name(p_request);
begin
  if wanted is null then
    perform private.library_refuse(400, 'INVALID_ID', '收藏本标识无效');
  end if;
  perform private.library_operation(owner, p_request);
  perform private.library_make_system_book(owner);
  select * into book from public.library_books where id = wanted;
  if not found then
    perform private.library_refuse_taken_name(owner, wanted, title);
    insert into public.library_books (id, owner_id, name) values (wanted, owner, title) returning * into book;
  elsif book.owner_id <> owner then
    perform private.library_refuse(400, 'INVALID_ID', '收藏本标识无效');
  end if;
  return jsonb_build_object('item', private.library_book_row(book));
end $$;

create function private.library_own_book(p_owner uuid, p_id text) returns public.library_books
language plpgsql security definer set search_path = '' as $$
declare
  book public.library_books;
begin
  perform private.library_make_system_book(p_owner);
  select * into book from public.library_books where id = private.as_uuid(p_id) and owner_id = p_owner;
  if not found then
    perform private.library_refuse(404, 'INVALID_BOOK', '未找到这个单词本，请刷新后重试');
  end if;
  return book;
end $$;

-- Renames or deletes. A deleted book and the system book stay as they are.
create function public.library_change_book(p_id text, p_request jsonb) returns jsonb
language plpgsql security definer set search_path = '' as $$
declare
  owner uuid := private.library_caller(p_request);
  fresh boolean := private.library_begin(owner, p_request);
  book public.library_books := private.library_own_book(owner, p_id);
  title text;
begin
  if fresh and not book.deleted and not book.is_system then
    if p_request -> 'deleted' = 'true' then
      update public.library_books set deleted = true, is_default = false, updated_at = now() where id = book.id;
      delete from public.library_practice where book_id = book.id;
      if book.is_default then
        update public.library_books set is_default = true where id = private.library_system_book(owner);
      end if;
      update public.library_favorites set books = array_remove(books, book.id), updated_at = now(),
        is_favorite = is_favorite and cardinality(array_remove(books, book.id)) > 0
      where owner_id = owner and books @> array[book.id];
    else
      title := private.library_take_name(p_request);
      perform private.library_refuse_taken_name(owner, book.id, title);
      update public.library_books set name = title, updated_at = now() where id = book.id;
    end if;
    select * into book from public.library_books where id = book.id;
  end if;
  return jsonb_build_object('item', private.library_book_row(book));
end $$;

create function public.library_choose_default_book(p_request jsonb) returns jsonb
language plpgsql security definer set search_path = '' as $$
declare
  owner uuid := private.library_caller(p_request);
  fresh boolean := private.library_begin(owner, p_request);
  book public.library_books := private.library_own_book(owner, p_request ->> 'book_id');
begin
  if fresh and book.deleted then
    perform private.library_refuse(404, 'INVALID_BOOK', '未找到这个单词本，请刷新后重试');
  end if;
  if fresh then
    update public.library_books set is_default = false where owner_id = owner and is_default and id <> book.id;
    update public.library_books set is_default = true where id = book.id;
  end if;
  return jsonb_build_object('default_book_id', (select id from public.library_books where owner_id = owner and is_default));
end $$;

-- Favourites

create function private.library_favorite_row(p_row public.library_favorites) returns jsonb
language sql immutable set search_path = '' as $$
  select to_jsonb(p_row) - 'owner_id' - 'ordered_at' || jsonb_build_object(
    'added_at', private.as_time(p_row.added_at),
    'created_at', private.as_time(p_row.created_at), 'updated_at', private.as_time(p_row.updated_at))
$$;

create function public.library_list_favorites(p_cursor text = null, p_limit integer = 50) returns jsonb
language plpgsql stable security definer set search_path = '' as $$
declare
  owner uuid := private.library_caller();
  most integer := least(greatest(coalesce(p_limit, 50), 1), 100);
  after_type text := split_part(left(coalesce(p_cursor, ''), 400), ':', 1);
  after_key text := substr(left(coalesce(p_cursor, ''), 400), char_length(after_type) + 2);
  answer jsonb;
begin
  with page as (
    select * from public.library_favorites
    where owner_id = owner and (content_type, target_key) > (after_type, after_key collate "C")
    order by content_type, target_key limit most
  )
  select jsonb_build_object(
    'items', coalesce(jsonb_agg(private.library_favorite_row(page) order by content_type, target_key), '[]'),
    'cursor', case when count(*) = most
      then (array_agg(content_type || ':' || target_key order by content_type desc, target_key desc))[1] end
  ) into answer from page;
  return answer;
end $$;

-- The operations whose work a favourite still has.
create function private.library_operations_of(p_item public.library_favorites) returns uuid[]
language sql immutable set search_path = '' as $$
  select array(
    select split_part(placed, '|', 2)::uuid
    from (select value ->> 'order' as placed from jsonb_each(p_item.membership_ops) union select p_item.clear_order) orders
    where placed is not null
  )
$$;

create function public.library_set_membership(p_request jsonb) returns jsonb
language plpgsql security definer set search_path = '' as $$
declare
  owner uuid := private.library_caller(p_request);
  action text := p_request ->> 'action';
  operation uuid;
  item public.library_favorites;
  before uuid[];
  held uuid[];
  order_time timestamptz;
  order_text text;
  target uuid;
  standard uuid;
begin
  perform private.library_check_target(p_request);
  if coalesce(action, '') not in ('add', 'remove', 'remove_all') then
    perform private.library_refuse(400, 'INVALID_ACTION', '收藏操作无效');
  end if;
  operation := private.library_operation(owner, p_request);
  select * into item from public.library_favorites
  where owner_id = owner and content_type = p_request ->> 'content_type' and target_key = p_request ->> 'target_key';
  before := private.library_operations_of(item);
  if operation <> all (before) and not private.library_was_done(owner, operation) then
    perform private.library_make_system_book(owner);
    select id into standard from public.library_books where owner_id = owner and is_default;
    target := coalesce(private.as_uuid(p_request ->> 'book_id'), standard);
    if action = 'add' and not exists (select from public.library_books where id = target and owner_id = owner and not deleted) then
      perform private.library_refuse(404, 'INVALID_BOOK', '未找到这个单词本，请刷新后重试');
    end if;
    insert into public.library_favorites (owner_id, content_type, target_key, is_favorite)
    values (owner, p_request ->> 'content_type', p_request ->> 'target_key', false) on conflict do nothing;
    select * into item from public.library_favorites
    where owner_id = owner and content_type = p_request ->> 'content_type' and target_key = p_request ->> 'target_key';

    order_time := greatest(clock_timestamp(), item.ordered_at + interval '1 microsecond');
    order_text := private.as_time(order_time) || '|' || operation;
    held := item.books;
    if action = 'remove_all' then
      held := '{}';
      item.clear_order := order_text;
      item.membership_ops := '{}';
    else
      held := array_remove(held, target);
      item.membership_ops := item.membership_ops
        || jsonb_build_object(target, jsonb_build_object('present', action = 'add', 'order', order_text));
      if action = 'add' then
        held := held || target;
        if p_request -> 'remove_default' = 'true' and target <> standard then
          held := array_remove(held, standard);
          item.membership_ops := item.membership_ops
            || jsonb_build_object(standard, jsonb_build_object('present', false, 'order', order_text));
        end if;
      end if;
    end if;
    update public.library_favorites favorite set
      books = held, is_favorite = cardinality(held) > 0, membership_ops = item.membership_ops, clear_order = item.clear_order,
      ordered_at = order_time, updated_at = now(), added_at = case when action = 'add' then order_time else favorite.added_at end,
      word_id = coalesce(private.as_uuid(p_request ->> 'word_id'), favorite.word_id),
      phrase_id = coalesce(private.as_uuid(p_request ->> 'phrase_id'), favorite.phrase_id),
      user_entry_id = coalesce(private.as_uuid(p_request ->> 'user_entry_id'), favorite.user_entry_id),
      display_text = left(coalesce(nullif(p_request ->> 'display_text', ''), favorite.display_text), 300),
      meaning_zh = left(coalesce(nullif(p_request ->> 'meaning_zh', ''), favorite.meaning_zh), 2000),
      ipa_us = left(coalesce(nullif(p_request ->> 'ipa_us', ''), favorite.ipa_us), 200),
      ipa_uk = left(coalesce(nullif(p_request ->> 'ipa_uk', ''), favorite.ipa_uk), 200),
      source_label = left(coalesce(nullif(p_request ->> 'source_label', ''), favorite.source_label), 300),
      search_pack_version = left(coalesce(nullif(p_request ->> 'search_pack_version', ''), favorite.search_pack_version), 80),
      user_wordbook_id = coalesce(private.as_uuid(p_request ->> 'user_wordbook_id'), favorite.user_wordbook_id),
      revision_id = coalesce(private.as_uuid(p_request ->> 'revision_id'), favorite.revision_id),
      revision_item_id = coalesce(private.as_uuid(p_request ->> 'revision_item_id'), favorite.revision_item_id)
    where owner_id = owner and content_type = item.content_type and target_key = item.target_key;
    perform private.library_note_done(owner, variadic array(
      select unnest(before) except select unnest(private.library_operations_of(item))
    ));
  end if;
  select * into item from public.library_favorites
  where owner_id = owner and content_type = p_request ->> 'content_type' and target_key = p_request ->> 'target_key';
  return jsonb_build_object('item', private.library_favorite_row(item));
end $$;

-- Favourites from before there were books for them. What has a row already stays as it is, also a removal.
create function public.library_import_favorites(p_request jsonb) returns jsonb
language plpgsql security definer set search_path = '' as $$
declare
  owner uuid := private.library_caller(p_request, 262144);
  entry jsonb;
begin
  perform private.take_turns(owner);
  perform private.library_make_system_book(owner);
  for entry in select value from jsonb_array_elements(coalesce(p_request -> 'books', '[]')) limit 50 loop
    insert into public.library_books (id, owner_id, name)
    select private.as_uuid(entry ->> 'id'), owner, left(btrim(entry ->> 'name'), 120)
    where private.as_uuid(entry ->> 'id') is not null and btrim(coalesce(entry ->> 'name', '')) <> ''
    on conflict (id) do nothing;
  end loop;
  for entry in select value from jsonb_array_elements(coalesce(p_request -> 'items', '[]')) limit 50 loop
    perform private.library_check_target(entry);
    insert into public.library_favorites (owner_id, content_type, target_key, word_id, phrase_id, user_entry_id, books, is_favorite,
      display_text, meaning_zh)
    select owner, entry ->> 'content_type', entry ->> 'target_key', private.as_uuid(entry ->> 'word_id'),
      private.as_uuid(entry ->> 'phrase_id'), private.as_uuid(entry ->> 'user_entry_id'), held, true,
      left(coalesce(entry ->> 'display_text', ''), 300), left(coalesce(entry ->> 'meaning_zh', ''), 2000)
    from (
      select coalesce(array_agg(book.id), array[private.library_system_book(owner)]) as held
      from public.library_books book where book.owner_id = owner and not book.deleted
        and coalesce(entry -> 'books', '[]') ? book.id::text
    ) memberships
    on conflict do nothing;
  end loop;
  return '{}';
end $$;

-- Notes

create function private.library_note_row(p_note public.library_notes) returns jsonb
language sql immutable set search_path = '' as $$
  select to_jsonb(p_note) - 'owner_id' || jsonb_build_object('updated_at', private.as_time(p_note.updated_at))
$$;

-- Newest first; the cursor is the time and key of the last note.
create function public.library_list_notes(p_query text = null, p_cursor text = null, p_limit integer = 50) returns jsonb
language plpgsql stable security definer set search_path = '' as $$
declare
  owner uuid := private.library_caller();
  most integer := least(greatest(coalesce(p_limit, 50), 1), 50);
  wanted text := lower(left(btrim(coalesce(p_query, '')), 200));
  last_place text[] := regexp_split_to_array(left(coalesce(p_cursor, ''), 500), '\|');
  before timestamptz := 'infinity';
  answer jsonb;
begin
  if last_place[1] ~ '^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{6}Z$' then
    before := last_place[1]::timestamptz;
  end if;
  with page as (
    select private.library_note_row(note) as item, private.as_time(updated_at) || '|' || content_type || ':' || target_key as place
    from public.library_notes note
    where owner_id = owner and btrim(text) <> ''
      and (updated_at < before or (updated_at = before and content_type || ':' || target_key > coalesce(last_place[2], '')))
      and (wanted = '' or strpos(lower(text), wanted) > 0 or strpos(lower(display_text), wanted) > 0 or strpos(lower(meaning_zh), wanted) > 0)
    order by updated_at desc, content_type || ':' || target_key limit most
  )
  select jsonb_build_object('items', coalesce(jsonb_agg(item), '[]'), 'cursor', case when count(*) = most then (array_agg(place))[most] end)
  into answer from page;
  return answer;
end $$;

create function public.library_get_note(p_content_type text, p_target_key text) returns jsonb
language plpgsql stable security definer set search_path = '' as $$
declare
  owner uuid := private.library_caller();
  note public.library_notes;
begin
  perform private.library_check_target(jsonb_build_object('content_type', p_content_type, 'target_key', left(p_target_key, 400)));
  select * into note from public.library_notes where owner_id = owner and content_type = p_content_type and target_key = p_target_key;
  return jsonb_build_object('item', case when found then private.library_note_row(note) else
    jsonb_build_object('content_type', p_content_type, 'target_key', p_target_key, 'text', '', 'version', null, 'updated_at', null) end);
end $$;

-- A save that is built on another version than the stored one changes nothing and is told that version.
create function public.library_save_note(p_request jsonb) returns jsonb
language plpgsql security definer set search_path = '' as $$
declare
  owner uuid := private.library_caller(p_request);
  operation uuid;
  note public.library_notes;
begin
  perform private.library_check_target(p_request);
  if char_length(coalesce(p_request ->> 'text', '')) > 1000 then
    perform private.library_refuse(400, 'NOTE_TOO_LONG', '笔记不能超过 1000 个字符');
  end if;
  operation := private.library_operation(owner, p_request);
  select * into note from public.library_notes
  where owner_id = owner and content_type = p_request ->> 'content_type' and target_key = p_request ->> 'target_key';
  if note.version is distinct from operation and not private.library_was_done(owner, operation) then
    if note.version is distinct from private.as_uuid(p_request ->> 'base_version') then
      return jsonb_build_object('conflict', true, 'remote', case when note.version is null then
        jsonb_build_object('text', '', 'version', null, 'updated_at', null) else private.library_note_row(note) end);
    end if;
    insert into public.library_notes (owner_id, content_type, target_key, word_id, phrase_id, user_entry_id, display_text, meaning_zh, text, version)
    values (owner, p_request ->> 'content_type', p_request ->> 'target_key', private.as_uuid(p_request ->> 'word_id'),
      private.as_uuid(p_request ->> 'phrase_id'), private.as_uuid(p_request ->> 'user_entry_id'),
      left(coalesce(p_request ->> 'display_text', ''), 300), left(coalesce(p_request ->> 'meaning_zh', ''), 2000),
      coalesce(p_request ->> 'text', ''), operation)
    on conflict (owner_id, content_type, target_key) do update set word_id = excluded.word_id, phrase_id = excluded.phrase_id,
      user_entry_id = excluded.user_entry_id, display_text = excluded.display_text, meaning_zh = excluded.meaning_zh,
      text = excluded.text, version = excluded.version, updated_at = now();
    perform private.library_note_done(owner, note.version) where note.version is not null;
  end if;
  return public.library_get_note(p_request ->> 'content_type', p_request ->> 'target_key');
end $$;

-- Practice of one book's favourites

create function public.library_get_practice(p_book_id text) returns jsonb
language plpgsql security definer set search_path = '' as $$
declare
  book public.library_books := private.library_own_book(private.library_caller(), p_book_id);
begin
  return coalesce(
    (select jsonb_build_object('state', state, 'revision', revision) from public.library_practice where book_id = book.id),
    jsonb_build_object('state', null, 'revision', 0));
end $$;

create function public.library_save_practice(p_book_id text, p_request jsonb) returns jsonb
language plpgsql security definer set search_path = '' as $$
declare
  book public.library_books := private.library_own_book(private.library_caller(p_request, 4194304), p_book_id);
  operation uuid := private.as_uuid(p_request ->> 'operation_id');
  present public.library_practice;
begin
  if operation is null or coalesce(jsonb_typeof(p_request -> 'state'), '') <> 'object' or jsonb_typeof(p_request -> 'revision') <> 'number' then
    perform private.library_refuse(400, 'INVALID_PRACTICE', '练习记录无效');
  end if;
  perform from public.library_books where id = book.id for update;
  select * into present from public.library_practice where book_id = book.id;
  if present.operation_id is distinct from operation then
    if coalesce(present.revision, 0) <> (p_request ->> 'revision')::numeric then
      perform private.library_refuse(409, 'PRACTICE_CONFLICT', '练习已在其他设备更新，请返回单词本重新进入');
    end if;
    -- Whoever has no room for another word book still practises.
    perform private.library_refuse_full(book.owner_id, 350000000);
    insert into public.library_practice (book_id, state, revision, operation_id)
    values (book.id, p_request -> 'state', coalesce(present.revision, 0) + 1, operation)
    on conflict (book_id) do update set state = excluded.state, revision = excluded.revision, operation_id = excluded.operation_id;
  end if;
  return public.library_get_practice(p_book_id);
end $$;

-- Reports of wrong words

-- Administrators read them all: nobody buries them. One that is there already may come again.
create function private.limit_reports() returns trigger
language plpgsql security definer set search_path = '' as $$
begin
  if (select count(*) from public.word_error_reports where user_id = new.user_id and created_at > now() - interval '24 hours') >= 100
    and not exists (select from public.word_error_reports where id = new.id) then
    perform private.library_refuse(413, 'TOO_MANY_REPORTS', '今天的反馈已经很多，请明天再提交');
  end if;
  return new;
end $$;
create trigger limit_reports before insert on public.word_error_reports for each row execute function private.limit_reports();

create function private.library_report_row(p_report public.word_error_reports) returns jsonb
language sql immutable set search_path = '' as $$
  select to_jsonb(p_report) || jsonb_build_object('handled_at', private.as_time(p_report.handled_at),
    'created_at', private.as_time(p_report.created_at), 'updated_at', private.as_time(p_report.updated_at))
$$;

create function public.library_send_report(p_request jsonb) returns jsonb
language plpgsql security definer set search_path = '' as $$
declare
  owner uuid := private.library_caller(p_request, 262144);
  report public.word_error_reports;
  kind text := p_request ->> 'content_type';
  operation uuid := private.library_operation(owner, p_request);
begin
  insert into public.word_error_reports (id, user_id, word_id, word_text, source_id, source_name, feedback_type, description, word_snapshot,
    app_version, build, platform, locale, content_type, target_key, phrase_id, user_entry_id, search_pack_version)
  values (operation, owner, private.as_uuid(p_request ->> 'word_id'),
    left(coalesce(p_request ->> 'word_text', ''), 300), left(p_request ->> 'source_id', 300), left(p_request ->> 'source_name', 300),
    left(coalesce(nullif(p_request ->> 'feedback_type', ''), 'other'), 80), left(coalesce(p_request ->> 'description', ''), 500),
    coalesce(p_request -> 'word_snapshot', '{}'), left(p_request ->> 'app_version', 80), left(p_request ->> 'build', 80),
    left(p_request ->> 'platform', 80), left(coalesce(p_request ->> 'locale', 'zh-CN'), 40),
    case when kind in ('word', 'phrase', 'unmatched') then kind end, left(p_request ->> 'target_key', 300),
    private.as_uuid(p_request ->> 'phrase_id'), private.as_uuid(p_request ->> 'user_entry_id'),
    left(p_request ->> 'search_pack_version', 80))
  on conflict (id) do nothing;
  select * into report from public.word_error_reports where id = operation and user_id = owner;
  if not found then
    perform private.library_refuse(400, 'INVALID_OPERATION', '操作标识无效');
  end if;
  return jsonb_build_object('item', private.library_report_row(report));
end $$;

-- Newest first: the own ones, or everybody's for an administrator.
create function public.library_list_reports(p_all boolean = false, p_cursor text = null, p_limit integer = 50) returns jsonb
language plpgsql stable security definer set search_path = '' as $$
declare
  owner uuid := private.library_caller();
  most integer := least(greatest(coalesce(p_limit, 50), 1), 100);
  last_place text[] := regexp_split_to_array(left(coalesce(p_cursor, ''), 100), '\|');
  before timestamptz := 'infinity';
  answer jsonb;
begin
  if p_all and not private.is_admin() then
    perform private.library_refuse(403, 'FORBIDDEN', '需要管理员权限');
  end if;
  if last_place[1] ~ '^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{6}Z$' then
    before := last_place[1]::timestamptz;
  end if;
  with page as (
    select private.library_report_row(report) as item, private.as_time(created_at) || '|' || id as place
    from public.word_error_reports report
    where (p_all or user_id = owner)
      and (created_at < before or (created_at = before and id > private.as_uuid(last_place[2])))
    order by created_at desc, id limit most
  )
  select jsonb_build_object('items', coalesce(jsonb_agg(item), '[]'), 'cursor', case when count(*) = most then (array_agg(place))[most] end)
  into answer from page;
  return answer;
end $$;

-- These reports, as they are now: the own ones, or everybody's for an administrator.
create function public.library_find_reports(p_request jsonb) returns jsonb
language plpgsql stable security definer set search_path = '' as $$
declare
  owner uuid := private.library_caller(p_request);
  answer jsonb;
begin
  select jsonb_build_object('items', coalesce(jsonb_agg(private.library_report_row(report) order by created_at desc, id), '[]')) into answer
  from public.word_error_reports report
  where id in (select private.as_uuid(value) from jsonb_array_elements_text(coalesce(p_request -> 'ids', '[]')) limit 100)
    and (user_id = owner or (p_request -> 'admin' = 'true' and private.is_admin()));
  return answer;
end $$;

create function public.library_handle_report(p_author text, p_id text, p_request jsonb) returns jsonb
language plpgsql security definer set search_path = '' as $$
declare
  handler uuid := private.library_caller(p_request);
  report public.word_error_reports;
begin
  if not private.is_admin() then
    perform private.library_refuse(403, 'FORBIDDEN', '需要管理员权限');
  end if;
  if coalesce(p_request ->> 'status', '') not in ('in_progress', 'resolved', 'rejected') then
    perform private.library_refuse(400, 'INVALID_STATUS', '处理状态无效');
  end if;
  if private.library_begin(handler, p_request) then
    update public.word_error_reports set status = p_request ->> 'status', admin_note = left(coalesce(p_request ->> 'admin_note', ''), 2000),
      handled_by = handler, handled_at = now()
    where id = private.as_uuid(p_id) and user_id = private.as_uuid(p_author);
  end if;
  select * into report from public.word_error_reports where id = private.as_uuid(p_id) and user_id = private.as_uuid(p_author);
  if not found then
    perform private.library_refuse(404, 'NOT_FOUND', '未找到这条反馈');
  end if;
  return jsonb_build_object('item', private.library_report_row(report));
end $$;

-- Settings

create function public.library_get_settings() returns jsonb
language plpgsql stable security definer set search_path = '' as $$
declare
  owner uuid := private.library_caller();
begin
  return jsonb_build_object('settings', jsonb_build_object('rich_wordbook_prompt',
    coalesce((select rich_wordbook_prompt from public.library_settings where owner_id = owner), '')));
end $$;

create function public.library_save_settings(p_request jsonb) returns jsonb
language plpgsql security definer set search_path = '' as $$
declare
  owner uuid := private.library_caller(p_request, 262144);
begin
  if private.library_begin(owner, p_request) and p_request ? 'rich_wordbook_prompt' then
    insert into public.library_settings (owner_id, rich_wordbook_prompt)
    values (owner, left(coalesce(p_request ->> 'rich_wordbook_prompt', ''), 32000))
    on conflict (owner_id) do update set rich_wordbook_prompt = excluded.rich_wordbook_prompt;
  end if;
  return public.library_get_settings();
end $$;

-- Documents of full word books. Their owner writes; students read what was assigned to them and not taken back.

create function private.library_revision_owner(p_revision uuid) returns uuid
language plpgsql stable security definer set search_path = '' as $$
declare
  owner uuid;
begin
  select book.owner_id into owner from public.user_wordbook_revisions revision
  join public.user_wordbooks book on book.id = revision.wordbook_id where revision.id = p_revision;
  if not found then
    perform private.library_refuse(404, 'NOT_FOUND', '未找到这个词书版本');
  end if;
  return owner;
end $$;

create function public.library_get_document(p_revision_id text, p_item text = '') returns jsonb
language plpgsql stable security definer set search_path = '' as $$
declare
  reader uuid := private.library_caller();
  revision uuid := private.as_uuid(p_revision_id);
begin
  if private.library_revision_owner(revision) <> reader and not exists (
    select from public.user_wordbook_assignments where revision_id = revision and student_id = reader and status <> 'cancelled'
  ) then
    perform private.library_refuse(403, 'FORBIDDEN', '没有权限读取这个词书版本');
  end if;
  return jsonb_build_object('document',
    (select document from public.library_documents where revision_id = revision and item = coalesce(p_item, '')));
end $$;

create function public.library_save_document(p_revision_id text, p_request jsonb, p_item text = '') returns jsonb
language plpgsql security definer set search_path = '' as $$
declare
  writer uuid := private.library_caller(p_request, case when coalesce(p_item, '') = '' then 16777216 else 262144 end);
  revision uuid := private.as_uuid(p_revision_id);
begin
  if private.library_revision_owner(revision) <> writer then
    perform private.library_refuse(403, 'FORBIDDEN', '没有权限修改这个词书版本');
  end if;
  if coalesce(jsonb_typeof(p_request -> 'document'), 'null') = 'null' then
    perform private.library_refuse(400, 'INVALID_DOCUMENT', '词书内容无效');
  end if;
  if private.library_begin(writer, p_request) then
    -- Its word book was saved a moment ago: the last one that had room gets its document as well.
    perform private.library_refuse_full(writer, 350000000);
    insert into public.library_documents (revision_id, item, document)
    values (revision, left(coalesce(p_item, ''), 80), p_request -> 'document')
    on conflict (revision_id, item) do update set document = excluded.document, updated_at = now();
  end if;
  return public.library_get_document(p_revision_id, p_item);
end $$;

grant execute on function public.library_list_books, public.library_create_book, public.library_change_book,
  public.library_choose_default_book, public.library_list_favorites, public.library_set_membership, public.library_import_favorites,
  public.library_list_notes,
  public.library_get_note, public.library_save_note, public.library_get_practice, public.library_save_practice,
  public.library_send_report, public.library_list_reports, public.library_find_reports, public.library_handle_report, public.library_get_settings,
  public.library_save_settings, public.library_get_document, public.library_save_document to authenticated;

select private.limit_sizes();
