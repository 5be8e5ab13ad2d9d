-- Entries that somebody has learned, each from the revision last answered or else the newest; of a personal book always from the newest,
-- as it is studied. Only revisions count that the learner owns, was given or was asked for on a paper, whoever reads. For others than the
-- learner an official word's progress proves nothing: whoever learns writes there which entry it came from.
create function private.learned_items(p_user_id uuid, p_entry_ids uuid[], p_by_learner boolean) returns jsonb
language plpgsql stable set search_path = '' as $$
begin
  if cardinality(p_entry_ids) > 100 then
    raise exception '一次最多读取 100 个词条' using errcode = '22023';
  end if;
  return (
    select coalesce(jsonb_agg(to_jsonb(known) - 'version_no'), '[]')
    from (
      select distinct on (item.user_entry_id) item.*
      from private.wordbook_items item
      left join lateral (
        select max(created_at) as answered_at from public.user_unmatched_learning_events
        where user_id = p_user_id and user_entry_id = item.user_entry_id and (revision_id = item.revision_id or revision_id in (
          select revision.id from public.user_wordbook_revisions revision join public.user_wordbooks book on book.id = wordbook_id
          where book.id = item.user_wordbook_id and audience = 'personal'))
      ) answers on true
      cross join lateral (
        select exists (select from public.user_wordbooks where id = item.user_wordbook_id and owner_id = p_user_id)
          or exists (select from public.user_wordbook_assignments where student_id = p_user_id and revision_id = item.revision_id) as own
      ) book
      where item.user_entry_id = any (p_entry_ids)
        and (
          exists (select from public.user_unmatched_word_progress where user_id = p_user_id and user_entry_id = item.user_entry_id)
          or p_by_learner and exists (select from public.user_word_progress where user_id = p_user_id and source_user_entry_id = item.user_entry_id)
          or p_by_learner and exists (select from public.user_phrase_progress where user_id = p_user_id and source_user_entry_id = item.user_entry_id)
        )
        and (book.own or private.was_asked(p_user_id, item))
      order by item.user_entry_id, book.own desc, answers.answered_at desc nulls last, item.version_no desc
    ) known
  );
end $$;

create or replace function public.get_unmatched_learning_items(p_entry_ids uuid[]) returns jsonb
language sql stable security definer set search_path = '' as $$ select private.learned_items(auth.uid(), p_entry_ids, true) $$;

-- For those who may read the student's record.
create or replace function public.get_student_unmatched_items(p_student_id uuid, p_entry_ids uuid[]) returns jsonb
language plpgsql stable security definer set search_path = '' as $$
begin
  perform private.require_reader(p_student_id);
  return private.learned_items(p_student_id, p_entry_ids, p_student_id = auth.uid());
end $$;
