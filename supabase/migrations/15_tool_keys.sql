-- Keys with which a learner's own AI clients use the remote tools, and what they do with them to word books and notes. Keys are made on the
-- device, and only their digests are kept here.

create table public.tool_keys (
  id uuid primary key default gen_random_uuid(),
  user_id uuid not null references public.profiles (id) on delete cascade,
  label text not null check (char_length(label) between 1 and 80),
  key_hash text not null unique check (key_hash ~ '^[0-9a-f]{64}$'),
  scopes text[] not null check (cardinality(scopes) between 1 and 6 and scopes <@ array[
    'wordbooks:read', 'wordbooks:write', 'notes:read', 'notes:write', 'articles:read', 'articles:write'
  ]),
  -- Null: without end.
  expires_at timestamptz,
  revoked_at timestamptz,
  created_at timestamptz not null default now()
);
create index tool_keys_user on public.tool_keys (user_id, created_at desc);

-- Writes that are done. A client that lost the answer sends them again.
create table public.tool_operations (
  owner_id uuid not null references public.profiles (id) on delete cascade,
  operation_id uuid not null,
  fingerprint bytea not null,
  -- Ids and numbers alone.
  result jsonb not null,
  primary key (owner_id, operation_id)
);
alter table public.tool_operations enable row level security;

alter table public.tool_keys enable row level security;

-- Keys

create function private.is_valid(p_key public.tool_keys) returns boolean
language sql stable set search_path = '' as $$ select p_key.revoked_at is null and coalesce(p_key.expires_at > now(), true) $$;

create function private.shown(p_key public.tool_keys) returns jsonb
language sql immutable set search_path = '' as $$ select to_jsonb(p_key) - 'user_id' - 'key_hash' $$;

create function public.list_external_api_keys() returns jsonb
language sql stable security definer set search_path = '' as $$
  select jsonb_build_object('keys', coalesce(jsonb_agg(private.shown(key) order by created_at desc), '[]'))
  from public.tool_keys key where user_id = auth.uid()
$$;

-- The same digest again gives the key that it has made.
create function public.create_external_api_key(p_label text, p_key_hash text, p_scopes text[], p_expires_at timestamptz) returns jsonb
language plpgsql security definer set search_path = '' as $$
declare
  key public.tool_keys;
begin
  perform private.limit_arguments(row(p_label, p_key_hash, p_scopes), 2000);
  -- A token outlives its session by up to an hour; a key would outlive both.
  if not exists (select from auth.sessions where id = (auth.jwt() ->> 'session_id')::uuid and user_id = auth.uid()) then
    raise exception '登录已失效，请重新登录' using errcode = '42501';
  end if;
  -- Two at once follow each other.
  perform private.take_turns(auth.uid());
  select * into key from public.tool_keys where user_id = auth.uid() and key_hash = p_key_hash;
  if found then
    return private.shown(key);
  end if;
  if (select count(*) from public.tool_keys valid where user_id = auth.uid() and private.is_valid(valid)) >= 20 then
    raise exception '最多同时使用 20 个密钥，请先撤销不再使用的密钥' using errcode = '22023';
  end if;
  insert into public.tool_keys (user_id, label, key_hash, scopes, expires_at)
    values (auth.uid(), p_label, p_key_hash, p_scopes, p_expires_at) returning * into key;
  -- Of those that open nothing any more, the latest thirty stay in the list.
  delete from public.tool_keys where id in (
    select id from public.tool_keys past where user_id = auth.uid() and not private.is_valid(past) order by created_at desc offset 30
  );
  return private.shown(key);
end $$;

-- Nobody can use the key any more, also when it was gone before.
create function public.revoke_external_api_key(p_key_id uuid) returns jsonb
language plpgsql security definer set search_path = '' as $$
begin
  update public.tool_keys set revoked_at = now() where id = p_key_id and user_id = auth.uid() and revoked_at is null;
  return jsonb_build_object('revoked', not exists (select from public.tool_keys where id = p_key_id and revoked_at is null));
end $$;

grant execute on function public.list_external_api_keys, public.create_external_api_key, public.revoke_external_api_key to authenticated;

-- Whose key this is and what it may do at this moment; null when it opens nothing. The service of the remote tools asks it.
create function public.find_tool_key(p_key_hash text) returns jsonb
language sql stable set search_path = '' as $$
  select jsonb_build_object('id', id, 'user_id', user_id, 'scopes', scopes) from public.tool_keys key
  where key_hash = p_key_hash and private.is_valid(key)
$$;

-- Word books: those that somebody made, and the revisions that teachers gave them

create function private.tool_list_wordbooks(p_request jsonb) returns jsonb
language sql stable set search_path = '' as $$
  with books as (
    select book.id, current_revision_id as revision_id, audience as kind, book.updated_at from public.user_wordbooks book
    where owner_id = auth.uid() and (audience = 'teacher' or archived_at is null)
    union
    select revision.wordbook_id, revision.id, 'assigned', revision.created_at from public.user_wordbook_assignments assignment
    join public.user_wordbook_revisions revision on revision.id = assignment.revision_id
    where student_id = auth.uid() and assignment.status <> 'cancelled'
  )
  select jsonb_build_object('total', (select count(*) from books), 'items', coalesce(jsonb_agg(shown), '[]'))
  from (
    select books.id as "wordbookId", revision.id as "revisionId", title_snapshot as title, item_count as "itemCount", kind
    from books join public.user_wordbook_revisions revision on revision.id = revision_id
    order by books.updated_at desc, revision.id limit 100 offset (p_request ->> 'offset')::integer
  ) shown
$$;

-- Without a revision the one that the reader has of the book.
create function private.tool_get_wordbook(p_request jsonb) returns jsonb
language plpgsql stable set search_path = '' as $$
declare
  book uuid := private.as_uuid(p_request ->> 'wordbookId');
  revision public.user_wordbook_revisions;
begin
  select found.* into revision from public.user_wordbook_revisions found
  left join public.user_wordbooks own on own.current_revision_id = found.id and own.owner_id = auth.uid()
  left join public.user_wordbook_assignments given on given.revision_id = found.id and given.student_id = auth.uid()
  where found.wordbook_id = book and found.id = coalesce(private.as_uuid(p_request ->> 'revisionId'), found.id)
    and (book = any (private.own_wordbooks()) or given.status <> 'cancelled')
  order by own.id is null, given.created_at desc nulls last, version_no desc limit 1;
  if not found then
    perform private.library_refuse(404, 'WORDBOOK_NOT_FOUND', '没有找到这本词书');
  end if;
  return public.read_user_wordbook_page(book, revision.id, 300, (p_request ->> 'offset')::integer)
    || jsonb_build_object('title', revision.title_snapshot);
end $$;

-- Entries as a book is saved with them: each is linked to the best that an import would find for it.
create function private.tool_items(p_entries jsonb) returns jsonb
language sql stable set search_path = '' as $$
  with given as (
    select ordinality, entry ->> 'text' as text, entry ->> 'meaning' as meaning
    from jsonb_array_elements(p_entries) with ordinality as list (entry, ordinality)
  )
  select coalesce(jsonb_agg(jsonb_build_object('input_text', text, 'meaning_zh', meaning, 'word_id', match -> 'matched_word_id',
    'phrase_id', match -> 'matched_phrase_id', 'match_status', match -> 'match_status') order by ordinality), '[]')
  from given join jsonb_array_elements(public.preview_user_vocabulary_matches(
    (select coalesce(jsonb_agg(jsonb_build_object('input_text', text, 'meaning_zh', meaning) order by ordinality), '[]') from given)
  )) match on (match ->> 'source_order')::bigint = ordinality
$$;

create function private.tool_create_wordbook(p_request jsonb) returns jsonb
language sql set search_path = '' as $$
  select jsonb_build_object('wordbookId', saved -> 'wordbook_id', 'revisionId', saved -> 'revision_id', 'itemCount', saved -> 'item_count')
  from private.publish_wordbook(jsonb_build_object('p_request_id', p_request ->> 'operationId', 'p_title', p_request ->> 'title',
    'p_items', private.tool_items(p_request -> 'entries')), 'personal') saved
$$;

-- Entries are named by what is written in the book. A corrected one stays the same, with its history and all that was learned of it; those
-- that come or go make a new revision.
create function private.tool_update_wordbook(p_request jsonb) returns jsonb
language plpgsql security definer set search_path = '' as $$
declare
  book public.user_wordbooks;
  texts text[];
  ids uuid[];
  removed text[] := array(select private.vocabulary_text(text) from jsonb_array_elements_text(p_request -> 'remove') text);
  kept uuid[];
  missing text;
  added jsonb;
  revision uuid;
begin
  select * into book from public.user_wordbooks
  where id = private.as_uuid(p_request ->> 'wordbookId') and owner_id = auth.uid() and audience = 'personal';
  if not found then
    perform private.library_refuse(403, 'WORDBOOK_READ_ONLY', '只能修改自己的个人词书');
  elsif book.archived_at is not null then
    perform private.library_refuse(409, 'WORDBOOK_ARCHIVED', '归档词书不能修改');
  elsif book.current_revision_id is distinct from private.as_uuid(p_request ->> 'expectedRevision') then
    perform private.library_refuse(409, 'WORDBOOK_REVISION_CONFLICT', '词书已被修改，请先读取最新版本');
  end if;

  select array_agg(private.vocabulary_text(display_text) order by source_order), array_agg(revision_item_id order by source_order)
  into texts, ids from private.wordbook_items where revision_id = book.current_revision_id;
  select string_agg(text, '、') into missing from (
    select text from jsonb_array_elements_text(p_request -> 'remove') text where private.vocabulary_text(text) <> all (texts)
    union all
    select item ->> 'text' from jsonb_array_elements(p_request -> 'correct') item where private.vocabulary_text(item ->> 'text') <> all (texts)
    limit 10
  ) unknown;
  if missing is not null then
    perform private.library_refuse(404, 'ENTRY_NOT_FOUND', '词书里没有：' || missing);
  end if;

  -- An entry may be named twice, for its text and for its meaning.
  insert into public.user_wordbook_item_corrections (revision_item_id, correction_no, display_text, meaning_zh)
  select revision_item_id, correction_count + 1, coalesce(new_text, display_text), coalesce(new_meaning, meaning_zh)
  from private.wordbook_items item join (
    select ids[array_position(texts, private.vocabulary_text(change ->> 'text'))] as id, max(change ->> 'newText') as new_text,
      max(change ->> 'meaning') as new_meaning
    from jsonb_array_elements(p_request -> 'correct') change group by 1
  ) changed on id = revision_item_id
  where revision_id = book.current_revision_id
    and (coalesce(new_text, display_text), coalesce(new_meaning, meaning_zh)) is distinct from (display_text, meaning_zh);

  kept := array(select id from unnest(texts, ids) with ordinality as entry (text, id, place) where text <> all (removed) order by entry.place);
  select coalesce(jsonb_agg(item order by ordinality), '[]') into added
  from jsonb_array_elements(private.tool_items(p_request -> 'add')) with ordinality as list (item, ordinality)
  where private.vocabulary_text(item ->> 'input_text') <> all (array(
    select private.vocabulary_text(display_text) from private.wordbook_items where revision_item_id = any (kept)
  ));
  if cardinality(kept) < cardinality(ids) or jsonb_array_length(added) > 0 then
    select private.as_uuid(saved ->> 'revision_id') into revision
    from private.publish_wordbook(jsonb_build_object('p_request_id', p_request ->> 'operationId', 'p_title', book.title,
      'p_description', book.description, 'p_source_type', book.source_type, 'p_items', (
        select coalesce(jsonb_agg(jsonb_build_object('input_text', entry.input_text, 'display_text', item.display_text,
          'meaning_zh', item.meaning_zh, 'lexical_type', entry.lexical_type, 'word_id', target.word_id, 'phrase_id', target.phrase_id,
          'match_status', case when item.match_status = 'unmatched' then entry.match_status else item.match_status end,
          'source_metadata', item.source_metadata) order by list.place), '[]')
        from unnest(kept) with ordinality as list (id, place)
        join public.user_wordbook_revision_items item using (id)
        join public.user_vocabulary_entries entry on entry.id = item.user_entry_id
        cross join lateral private.counts_for(item, entry) target
      ) || added), 'personal', book.id, book.current_revision_id) saved;
    insert into public.user_wordbook_item_corrections (revision_item_id, correction_no, display_text, meaning_zh, corrected_at)
    select item.id, correction_no, correction.display_text, correction.meaning_zh, corrected_at
    from unnest(kept) with ordinality as list (id, place)
    join public.user_wordbook_item_corrections correction on correction.revision_item_id = list.id
    join public.user_wordbook_revision_items item on item.revision_id = revision and item.source_order = list.place;
    -- The document of full entries has one for each entry, in their order.
    insert into public.library_documents (revision_id, document)
    select revision, jsonb_set(document, '{entries}', (
      select jsonb_agg(document -> 'entries' -> item.source_order - 1 order by list.place)
      from unnest(kept) with ordinality as list (id, place) join public.user_wordbook_revision_items item using (id)
    ) || (
      select coalesce(jsonb_agg(jsonb_build_object('lemma', entry -> 'input_text',
        'senses', jsonb_build_array(jsonb_build_object('meaning_zh', entry -> 'meaning_zh')))), '[]')
      from jsonb_array_elements(added) list (entry)
    ))
    from public.library_documents where revision_id = book.current_revision_id and item = '';
  end if;
  return jsonb_build_object('wordbookId', book.id, 'revisionId', coalesce(revision, book.current_revision_id),
    'itemCount', cardinality(kept) + jsonb_array_length(added), 'added', jsonb_array_length(added),
    'corrected', jsonb_array_length(p_request -> 'correct'), 'removed', cardinality(ids) - cardinality(kept));
end $$;

-- Notes

-- What a note belongs to, as the page reads it from an item: the note that is named, else the word as a book of the learner's has it, the
-- newest first, else the official one.
create function private.tool_find_word(p_request jsonb) returns jsonb
language plpgsql stable security definer set search_path = '' as $$
declare
  wanted text := private.vocabulary_text(p_request ->> 'word');
  readable uuid[] := array(
    select current_revision_id from public.user_wordbooks where owner_id = auth.uid() and archived_at is null
    union
    select revision_id from public.user_wordbook_assignments where student_id = auth.uid() and status <> 'cancelled'
  );
  word jsonb;
begin
  select to_jsonb(note) - 'text' - 'version' into word from public.library_notes note
  where owner_id = auth.uid() and content_type || ':' || target_key = p_request ->> 'word';
  if word is null then
    select to_jsonb(item) into word from private.wordbook_items item
    join public.user_wordbooks book on book.id = item.user_wordbook_id
    where revision_item_id = any (array(
        -- Only what these books have corrected is read as a text: of what everybody has, that takes many seconds.
        with corrected as materialized (
          select entered.id, correction.display_text from public.user_wordbook_revision_items entered
          join public.user_wordbook_item_corrections correction on revision_item_id = entered.id where revision_id = any (readable)
        )
        select id from corrected where private.vocabulary_text(display_text) = wanted
        union
        select entered.id from public.user_wordbook_revision_items entered
        join public.user_vocabulary_entries entry on entry.id = user_entry_id
        where revision_id = any (readable) and normalized_text = wanted
      ))
      and wanted = private.vocabulary_text(case when correction_id is null then input_text else display_text end)
    order by book.owner_id = auth.uid() desc, book.updated_at desc, source_order limit 1;
  end if;
  if word is null then
    select match || jsonb_build_object('display_text', match -> 'matched_display', 'meaning_zh', match -> 'official_meaning_zh',
      'official_key', coalesce(
        (select normalized_lemma from public.words where id = (match ->> 'matched_word_id')::uuid),
        (select phrase_key from public.phrases where id = (match ->> 'matched_phrase_id')::uuid)),
      'source_metadata', '{}'::jsonb)
    into word from jsonb_array_elements(public.preview_user_vocabulary_matches(
      jsonb_build_array(jsonb_build_object('input_text', p_request ->> 'word'))
    )) match where match ->> 'match_status' <> 'unmatched';
  end if;
  if word is null then
    perform private.library_refuse(404, 'WORD_NOT_FOUND', '词屿里没有这个词，请先把它加入一本个人词书');
  end if;
  return word;
end $$;

-- Without an expected version the note is the word's first. The stored text is told to nobody here.
create function private.tool_save_note(p_request jsonb) returns jsonb
language plpgsql security definer set search_path = '' as $$
declare
  target jsonb := p_request -> 'item';
  stored public.library_notes;
  expected uuid := private.as_uuid(p_request ->> 'expectedVersion');
  saved jsonb;
begin
  select * into stored from public.library_notes
  where owner_id = auth.uid() and content_type = target ->> 'content_type' and target_key = target ->> 'target_key';
  if p_request ->> 'expectedVersion' is null and btrim(stored.text) = '' then
    expected := stored.version;
  end if;
  saved := public.library_save_note(target || jsonb_build_object('operation_id', p_request -> 'operationId', 'text', p_request -> 'text',
    'base_version', expected));
  if saved ? 'conflict' then
    perform private.library_refuse(409, 'NOTE_VERSION_CONFLICT', '这个词已有笔记，或笔记已被修改：请先读取，再按读到的版本修改');
  end if;
  return jsonb_build_object('noteId', concat_ws(':', target ->> 'content_type', target ->> 'target_key'), 'version', saved -> 'item' -> 'version');
end $$;

-- The one way in

-- Does with the rights of a key's owner what the key allows at this moment. Only the service of the remote tools may ask.
create function public.use_tool_key(p_key_hash text, p_tool text, p_request jsonb) returns jsonb
language plpgsql set search_path = '' as $$
declare
  key public.tool_keys;
  writes boolean := p_tool in ('create_wordbook', 'update_wordbook', 'save_note');
  needed text[];
  operation uuid := private.as_uuid(p_request ->> 'operationId');
  digest bytea;
  earlier public.tool_operations;
  before text[] := array[current_setting('role'), current_setting('request.jwt.claims', true)];
  answer jsonb;
begin
  perform private.limit_arguments(row(p_key_hash, p_tool, p_request), 12000000);
  -- One write of an account after the other, so that none is done twice.
  if writes then
    perform private.take_turns((select user_id from public.tool_keys where key_hash = p_key_hash));
  end if;
  -- Who revokes the key waits until this is done.
  select * into key from public.tool_keys where key_hash = p_key_hash for share;
  if not found or not private.is_valid(key) then
    perform private.library_refuse(403, 'KEY_INVALID', '密钥已撤销或到期');
  end if;
  needed := case
    when p_tool in ('list_wordbooks', 'get_wordbook') then array['wordbooks:read']
    when p_tool = 'create_wordbook' then array['wordbooks:write']
    when p_tool = 'update_wordbook' then array['wordbooks:read', 'wordbooks:write']
    when p_tool in ('find_notes', 'get_note') then array['notes:read']
    when p_tool = 'find_word' then array[case when 'notes:write' = any (key.scopes) then 'notes:write' else 'notes:read' end]
    when p_tool = 'save_note' and p_request ->> 'expectedVersion' is null then array['notes:write']
    when p_tool = 'save_note' then array['notes:read', 'notes:write']
  end;
  if needed is null or not needed <@ key.scopes then
    raise exception '密钥缺少权限' using errcode = 'PT403', hint = 'SCOPE_REQUIRED', detail = array_to_string(needed, ' ');
  end if;

  if writes then
    if operation is null then
      perform private.library_refuse(400, 'INVALID_OPERATION_ID', 'operationId 必须是 UUID');
    end if;
    digest := sha256(convert_to(jsonb_build_array(p_tool, p_request - 'item')::text, 'utf8'));
    select * into earlier from public.tool_operations where owner_id = key.user_id and operation_id = operation;
    if found and earlier.fingerprint <> digest then
      perform private.library_refuse(409, 'OPERATION_CONFLICT', '该 operationId 已用于不同的内容');
    elsif found then
      return earlier.result || '{"replayed": true}';
    end if;
  end if;

  perform set_config('request.jwt.claims', jsonb_build_object('sub', key.user_id, 'role', 'authenticated')::text, true),
    set_config('role', 'authenticated', true);
  answer := case p_tool
    when 'list_wordbooks' then private.tool_list_wordbooks(p_request)
    when 'get_wordbook' then private.tool_get_wordbook(p_request)
    when 'create_wordbook' then private.tool_create_wordbook(p_request)
    when 'update_wordbook' then private.tool_update_wordbook(p_request)
    when 'find_notes' then public.library_list_notes(p_request ->> 'query', p_request ->> 'cursor', 50)
    when 'get_note' then public.library_get_note(p_request ->> 'content_type', p_request ->> 'target_key')
    when 'find_word' then private.tool_find_word(p_request)
    when 'save_note' then private.tool_save_note(p_request)
  end;
  perform set_config('role', before[1], true), set_config('request.jwt.claims', before[2], true);

  if writes then
    insert into public.tool_operations values (key.user_id, operation, digest, answer);
  end if;
  return answer;
end $$;

select private.limit_sizes();
