-- Word books that people make themselves, their published revisions and assignments, and dictation papers.
-- Clients only read here; procedures write.

create table public.user_vocabulary_entries (
  id uuid primary key default gen_random_uuid(),
  owner_id uuid not null references public.profiles (id) on delete cascade,
  input_text text not null check (char_length(input_text) between 1 and 300),
  normalized_text text not null,
  lexical_type text not null default 'word' check (lexical_type in ('word', 'phrase')),
  matched_word_id uuid references public.words (id),
  matched_phrase_id uuid references public.phrases (id),
  match_status text not null default 'unmatched'
    check (match_status in ('exact', 'inflection', 'variant', 'phrase', 'manual', 'unmatched')),
  association_version text,
  matched_at timestamptz,
  created_at timestamptz not null default now(),
  unique (owner_id, lexical_type, normalized_text)
);

create table public.user_wordbooks (
  id uuid primary key default gen_random_uuid(),
  owner_id uuid not null references public.profiles (id) on delete cascade,
  title text not null check (char_length(title) between 1 and 120),
  description text not null default '',
  audience text not null default 'personal' check (audience in ('personal', 'teacher')),
  source_type text not null default 'pasted_pairs'
    check (source_type in ('pasted_pairs', 'article', 'txt', 'text_pdf', 'image_ocr', 'scan_pdf_ocr')),
  current_revision_id uuid,
  archived_at timestamptz,
  created_at timestamptz not null default now(),
  updated_at timestamptz not null default now()
);
create index user_wordbooks_owner on public.user_wordbooks (owner_id, audience, updated_at desc, id);

create table public.user_wordbook_revisions (
  id uuid primary key default gen_random_uuid(),
  wordbook_id uuid not null references public.user_wordbooks (id) on delete cascade,
  version_no integer not null check (version_no > 0),
  status text not null default 'published' check (status = 'published'),
  item_count integer not null default 0,
  content_hash text,
  title_snapshot text,
  description_snapshot text,
  source_type_snapshot text,
  created_at timestamptz not null default now(),
  published_at timestamptz default now(),
  updated_at timestamptz not null default now(),
  unique (wordbook_id, version_no)
);
alter table public.user_wordbooks add constraint user_wordbooks_current_revision_id_fkey
  foreign key (current_revision_id) references public.user_wordbook_revisions (id) on delete set null;
create index user_wordbooks_current_revision on public.user_wordbooks (current_revision_id);

create table public.user_wordbook_revision_items (
  id uuid primary key default gen_random_uuid(),
  revision_id uuid not null references public.user_wordbook_revisions (id) on delete cascade,
  source_order integer not null,
  user_entry_id uuid not null references public.user_vocabulary_entries (id) on delete cascade,
  display_text text not null,
  meaning_zh text not null default '',
  matched_word_id uuid references public.words (id),
  matched_phrase_id uuid references public.phrases (id),
  match_status text not null default 'unmatched'
    check (match_status in ('exact', 'inflection', 'variant', 'phrase', 'manual', 'unmatched')),
  source_metadata jsonb not null default '{}',
  unique (revision_id, source_order),
  -- Linked to nothing and not unmatched: the link was declined.
  check (match_status <> 'unmatched' or coalesce(matched_word_id, matched_phrase_id) is null)
);
create index user_wordbook_revision_items_entry on public.user_wordbook_revision_items (user_entry_id);

-- What an entry of a revision counts for, whoever answers, misses or knows it: the official word or phrase that it was linked to there. What
-- matched nothing then counts for what its entry matches by now. Without either, and when the link was declined, it counts for itself.
-- `countsFor` says the same on devices. (Written so that it becomes a part of each query.)
create function private.counts_for(p_item public.user_wordbook_revision_items, p_entry public.user_vocabulary_entries)
returns table (word_id uuid, phrase_id uuid, user_entry_id uuid)
language sql immutable begin atomic
  select linked.word_id, linked.phrase_id, case when coalesce(linked.word_id, linked.phrase_id) is null then p_entry.id end
  from (
    select case when p_item.match_status <> 'unmatched' then p_item.matched_word_id else p_entry.matched_word_id end as word_id,
      case when p_item.match_status <> 'unmatched' then p_item.matched_phrase_id else p_entry.matched_phrase_id end as phrase_id
  ) linked;
end;

-- The item by which an entry is judged: that of the revision, else, when none is known or the entry isn't in it, one that links it to nothing,
-- for whoever names an entry has met it as such. A link that was declined anywhere stays declined.
create function private.entry_item(p_entry_id uuid, p_revision_id uuid = null) returns public.user_wordbook_revision_items
language sql stable set search_path = '' as $$
  select * from public.user_wordbook_revision_items where user_entry_id = p_entry_id
  order by revision_id = p_revision_id desc nulls last, coalesce(matched_word_id, matched_phrase_id) is not null, match_status = 'unmatched',
    source_order limit 1
$$;

-- What the owner corrected after publishing: the newest counts. The item keeps its id, and with it all that was learned of it.
create table public.user_wordbook_item_corrections (
  id uuid primary key default gen_random_uuid(),
  revision_item_id uuid not null references public.user_wordbook_revision_items (id) on delete cascade,
  correction_no integer not null,
  display_text text not null check (char_length(display_text) between 1 and 300),
  meaning_zh text not null check (char_length(meaning_zh) between 1 and 1000),
  corrected_at timestamptz not null default now(),
  unique (revision_item_id, correction_no)
);

-- Saves that were carried out: a device sends one again when its answer was lost.
create table public.user_wordbook_receipts (
  owner_id uuid not null references public.profiles (id) on delete cascade,
  request_id text not null,
  fingerprint bytea not null,
  revision_id uuid not null references public.user_wordbook_revisions (id) on delete cascade,
  primary key (owner_id, request_id)
);
create index user_wordbook_receipts_revision on public.user_wordbook_receipts (revision_id);

-- Deleted books, whose deletion may be asked for again.
create table public.deleted_user_wordbooks (
  wordbook_id uuid primary key,
  owner_id uuid not null references public.profiles (id) on delete cascade,
  revision_ids uuid[] not null
);
create index deleted_user_wordbooks_owner on public.deleted_user_wordbooks (owner_id);

create table public.user_wordbook_assignments (
  id uuid primary key default gen_random_uuid(),
  revision_id uuid not null references public.user_wordbook_revisions (id) on delete cascade,
  teacher_id uuid not null references public.profiles (id) on delete cascade,
  student_id uuid not null references public.profiles (id) on delete cascade,
  start_date date not null,
  due_date date check (due_date >= start_date),
  daily_new_words integer not null check (daily_new_words between 1 and 1000),
  status text not null default 'active' check (status in ('active', 'completed', 'expired', 'cancelled')),
  created_at timestamptz not null default now(),
  updated_at timestamptz not null default now()
);
create unique index user_wordbook_assignments_one_active on public.user_wordbook_assignments (revision_id, student_id)
  where status = 'active';
create index user_wordbook_assignments_student on public.user_wordbook_assignments (student_id, created_at desc, id);
create index user_wordbook_assignments_teacher on public.user_wordbook_assignments (teacher_id, created_at desc, id);

create table public.dictation_papers (
  id uuid primary key default gen_random_uuid(),
  owner_id uuid not null references public.profiles (id) on delete cascade,
  title text not null check (char_length(title) between 1 and 160),
  direction text not null check (direction in ('en_to_zh', 'zh_to_en')),
  answer_policy text not null check (answer_policy in ('immediate', 'manual', 'scheduled')),
  scheduled_open_at timestamptz,
  opened_at timestamptz,
  status text not null default 'active' check (status in ('active', 'revoked', 'archived')),
  item_count integer not null default 0,
  source_revision_id uuid references public.user_wordbook_revisions (id) on delete set null,
  created_at timestamptz not null default now(),
  check (answer_policy <> 'scheduled' or scheduled_open_at is not null)
);
create index dictation_papers_owner on public.dictation_papers (owner_id, created_at desc, id);
create index dictation_papers_source on public.dictation_papers (source_revision_id);

create table public.dictation_assignments (
  id uuid primary key default gen_random_uuid(),
  paper_id uuid not null references public.dictation_papers (id) on delete cascade,
  teacher_id uuid not null references public.profiles (id) on delete cascade,
  student_id uuid not null references public.profiles (id) on delete cascade,
  assigned_at timestamptz not null default now(),
  due_at timestamptz,
  status text not null default 'assigned' check (status in ('assigned', 'opened', 'completed', 'cancelled'))
);
create unique index dictation_assignments_one_open on public.dictation_assignments (paper_id, student_id)
  where status in ('assigned', 'opened');
create index dictation_assignments_student on public.dictation_assignments (student_id, assigned_at desc, id);
create index dictation_assignments_teacher on public.dictation_assignments (teacher_id, assigned_at desc, id);

create function private.own_wordbooks() returns uuid[]
language plpgsql stable security definer set search_path = '' as $$
begin
  return array(select id from public.user_wordbooks where owner_id = auth.uid());
end $$;

-- Revisions that a teacher gave the caller. Cancelled ones count: the answers given to them still name them.
create function private.assigned_revisions() returns uuid[]
language plpgsql stable security definer set search_path = '' as $$
begin
  return array(select revision_id from public.user_wordbook_assignments where student_id = auth.uid());
end $$;

create function private.assigned_wordbooks() returns uuid[]
language plpgsql stable security definer set search_path = '' as $$
begin
  return array(
    select revision.wordbook_id
    from public.user_wordbook_assignments assignment
    join public.user_wordbook_revisions revision on revision.id = assignment.revision_id
    where assignment.student_id = auth.uid()
  );
end $$;

-- Whose records go with the word books of somebody, when these are deleted.
create function private.learners_from(p_owner uuid) returns uuid[]
language plpgsql stable security definer set search_path = '' as $$
begin
  return array(
    select distinct assignment.student_id from public.user_wordbooks book
    join public.user_wordbook_revisions revision on revision.wordbook_id = book.id
    join public.user_wordbook_assignments assignment on assignment.revision_id = revision.id
    where book.owner_id = p_owner
  );
end $$;

create function private.assigned_papers() returns uuid[]
language plpgsql stable security definer set search_path = '' as $$
begin
  return array(select paper_id from public.dictation_assignments where student_id = auth.uid() and status <> 'cancelled');
end $$;

alter table public.user_vocabulary_entries enable row level security;
alter table public.user_wordbooks enable row level security;
alter table public.user_wordbook_revisions enable row level security;
alter table public.user_wordbook_revision_items enable row level security;
alter table public.user_wordbook_item_corrections enable row level security;
alter table public.user_wordbook_receipts enable row level security;
alter table public.deleted_user_wordbooks enable row level security;
alter table public.user_wordbook_assignments enable row level security;
alter table public.dictation_papers enable row level security;
alter table public.dictation_assignments enable row level security;

grant select on public.user_vocabulary_entries, public.user_wordbooks, public.user_wordbook_revisions, public.user_wordbook_assignments,
  public.dictation_papers, public.dictation_assignments to authenticated;

create policy "owner, assigned students" on public.user_wordbooks for select to authenticated
  using (owner_id = (select auth.uid()) or id = any ((select private.assigned_wordbooks())::uuid[]));
create policy "owner, assigned students" on public.user_wordbook_revisions for select to authenticated
  using (wordbook_id = any ((select private.own_wordbooks())::uuid[]) or id = any ((select private.assigned_revisions())::uuid[]));
create policy "student, teacher, administrators" on public.user_wordbook_assignments for select to authenticated
  using ((select auth.uid()) in (student_id, teacher_id) or (select private.is_admin()));
create policy "owner, assigned students" on public.dictation_papers for select to authenticated
  using (owner_id = (select auth.uid()) or id = any ((select private.assigned_papers())::uuid[]));
create policy "student, teacher, administrators" on public.dictation_assignments for select to authenticated
  using ((select auth.uid()) in (student_id, teacher_id) or (select private.is_admin()));
-- Who may read an entry stands with the learning records, which name it.

select private.limit_sizes();
