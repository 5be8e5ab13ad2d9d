-- Entries that a student has learned, for those who may read the student's record: from the revision last answered, else the newest.
create function public.get_student_unmatched_items(p_student_id uuid, p_entry_ids uuid[]) returns jsonb
language plpgsql stable security definer set search_path = '' as $$
begin
  perform private.require_reader(p_student_id);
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
        where user_id = p_student_id and user_entry_id = item.user_entry_id and revision_id = item.revision_id
      ) answers on true
      where item.user_entry_id = any (p_entry_ids)
        and exists (select from public.user_unmatched_word_progress where user_id = p_student_id and user_entry_id = item.user_entry_id)
      order by item.user_entry_id, answers.answered_at desc nulls last, item.version_no desc
    ) known
  );
end $$;
grant execute on function public.get_student_unmatched_items to authenticated;
