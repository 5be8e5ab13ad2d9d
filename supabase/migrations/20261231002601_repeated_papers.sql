-- Whoever never heard what became of a paper asks for it again, with the same id: there is one paper, and each answer brings a code that opens
-- it.
alter table public.dictation_papers add request_id uuid;
create unique index dictation_papers_request on public.dictation_papers (owner_id, request_id);

alter function public.create_dictation_package(text, text, text, timestamptz, jsonb, uuid, timestamptz) rename to make_paper;
alter function public.make_paper(text, text, text, timestamptz, jsonb, uuid, timestamptz) set schema private;

create function public.create_dictation_package(p_title text, p_direction text, p_answer_policy text, p_scheduled_open_at timestamptz = null,
  p_items jsonb = '[]', p_source_revision_id uuid = null, p_token_expires_at timestamptz = null, p_request_id uuid = null) returns jsonb
language plpgsql security definer set search_path = '' as $$
declare
  made jsonb;
  first public.dictation_papers;
begin
  -- One paper of a person after the other.
  perform from public.profiles where id = auth.uid() for no key update;
  made := private.make_paper(p_title, p_direction, p_answer_policy, p_scheduled_open_at, p_items, p_source_revision_id, p_token_expires_at);
  select * into first from public.dictation_papers where owner_id = auth.uid() and request_id = p_request_id;
  if not found then
    update public.dictation_papers set request_id = p_request_id where id = (made ->> 'paper_id')::uuid;
    return made;
  end if;
  update public.dictation_access_tokens set paper_id = first.id where paper_id = (made ->> 'paper_id')::uuid;
  delete from public.dictation_papers where id = (made ->> 'paper_id')::uuid;
  return made || jsonb_build_object('paper_id', first.id, 'created_at', first.created_at);
end $$;

grant execute on function public.create_dictation_package to authenticated;
