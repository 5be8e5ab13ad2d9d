-- A revision that was made of an older one doesn't take the place of what has been published meanwhile: of a teacher's book as of a
-- learner's. Whoever doesn't tell which revision it was made of publishes as before.
drop function public.publish_teacher_wordbook_revision(text, text, text, text, jsonb, uuid);
create function public.publish_teacher_wordbook_revision(p_request_id text, p_title text, p_description text, p_source_type text,
  p_items jsonb, p_wordbook_id uuid, p_expected_revision_id uuid = null) returns jsonb
language plpgsql set search_path = '' as $$
begin
  perform private.require_teacher();
  return private.publish_wordbook(jsonb_build_object('p_request_id', p_request_id, 'p_title', p_title, 'p_description', p_description,
    'p_source_type', p_source_type, 'p_items', p_items), 'teacher', p_wordbook_id, p_expected_revision_id);
end $$;
grant execute on function public.publish_teacher_wordbook_revision to authenticated;
