-- Who teaches whom, consent, access to an own AI provider, and what teachers read of their students.

create function public.get_teaching_relationship_rows(p_offset integer = 0, p_limit integer = 100)
returns table (kind text, data jsonb)
language sql stable security definer set search_path = '' as $$
  select kind, data from (
    select 1 as place, null::timestamptz as since, id, 'self' as kind, jsonb_build_object('role', role) as data
    from public.profiles where id = auth.uid()
    union all
    select 2, link.assigned_at, student.id, 'student',
      jsonb_build_object('id', student.id, 'display_name', student.display_name, 'email', student.email)
    from public.teacher_student_assignments link
    join public.profiles student on student.id = link.student_id
    where link.teacher_id = auth.uid() and link.student_id = any ((select private.students())::uuid[])
    union all
    select 3, link.assigned_at, teacher.id, 'teacher',
      jsonb_build_object('display_name', teacher.display_name, 'teacher_name', teacher.display_name,
        'suspended', teacher.role not in ('teacher', 'admin') or student.role <> 'student')
    from public.teacher_student_assignments link
    join public.profiles teacher on teacher.id = link.teacher_id
    join public.profiles student on student.id = link.student_id
    where link.student_id = auth.uid()
    union all
    select 4, invitation.created_at, invitation.id, 'invitation',
      jsonb_build_object('id', invitation.id, 'teacher_name', teacher.display_name)
    from public.teacher_invitations invitation
    join public.profiles teacher on teacher.id = invitation.teacher_id and teacher.role in ('teacher', 'admin')
    where invitation.student_id = auth.uid() and invitation.status = 'pending'
  ) relations
  order by place, since, id
  limit least(greatest(p_limit, 1), 100) offset greatest(p_offset, 0)
$$;

-- The answer is the same whether the address has an account or not.
create function public.invite_student(p_email text) returns jsonb
language plpgsql security definer set search_path = '' as $$
begin
  perform private.limit_arguments(row(p_email), 1000);
  if not private.is_teacher() then
    raise exception '只有教师可以邀请学生' using errcode = '42501';
  end if;
  perform private.take_turns(auth.uid());
  if (select count(*) from public.teacher_invitation_attempts
    where teacher_id = auth.uid() and attempted_at > now() - interval '1 hour') >= 60 then
    raise exception '邀请次数过多，请一小时后再试' using errcode = 'PT429';
  end if;
  delete from public.teacher_invitation_attempts where teacher_id = auth.uid() and attempted_at <= now() - interval '1 hour';
  insert into public.teacher_invitation_attempts (teacher_id) values (auth.uid());
  insert into public.teacher_invitations (teacher_id, student_id)
  select auth.uid(), id from public.profiles
  where lower(email) = lower(btrim(p_email)) and id <> auth.uid()
    and not exists (select from public.teacher_student_assignments where student_id = profiles.id and teacher_id = auth.uid())
  on conflict do nothing;
  return jsonb_build_object('invited', true);
end $$;

-- Accepting gives the student this teacher in place of an earlier one.
create function public.respond_to_teacher_invitation(p_invitation_id uuid, p_accept boolean) returns jsonb
language plpgsql security definer set search_path = '' as $$
declare
  answer text := case when p_accept then 'accepted' else 'declined' end;
  invitation public.teacher_invitations;
begin
  perform private.take_turns(auth.uid());
  select * into invitation from public.teacher_invitations where id = p_invitation_id and student_id = auth.uid();
  if not found or p_accept is null then
    raise exception '邀请不存在或已失效' using errcode = '42501';
  end if;
  if invitation.status = 'pending' then
    if p_accept and not exists (select from public.profiles where id = auth.uid() and role = 'student') then
      raise exception '只有学生可以接受教师邀请' using errcode = '42501';
    end if;
    if p_accept and not exists (select from public.profiles where id = invitation.teacher_id and role in ('teacher', 'admin')) then
      raise exception '邀请不存在或已失效' using errcode = '42501';
    end if;
    update public.teacher_invitations set status = answer, responded_at = now() where id = p_invitation_id;
    if p_accept then
      insert into public.teacher_student_assignments (student_id, teacher_id) values (auth.uid(), invitation.teacher_id)
      on conflict (student_id) do update set teacher_id = excluded.teacher_id;
    end if;
  elsif invitation.status <> answer then
    raise exception '邀请已经处理过' using errcode = 'PT409';
  end if;
  return jsonb_build_object('id', p_invitation_id, 'status', answer);
end $$;

create function public.unlink_teacher_student(p_student_id uuid) returns jsonb
language plpgsql security definer set search_path = '' as $$
begin
  perform private.take_turns(p_student_id);
  delete from public.teacher_student_assignments where student_id = p_student_id and auth.uid() in (student_id, teacher_id);
  return jsonb_build_object('unlinked', true);
end $$;

-- Nobody raises their own role: only an administrator makes a teacher.
create function public.set_my_role(p_role text) returns jsonb
language plpgsql security definer set search_path = '' as $$
declare
  saved public.profiles;
begin
  if p_role is null or p_role not in ('student', 'teacher') then
    raise exception '请选择学生或教师' using errcode = '22023';
  end if;
  if p_role = 'teacher' and not exists (select from public.profiles where id = auth.uid() and role in ('teacher', 'admin')) then
    raise exception '教师身份由管理员设置' using errcode = '42501';
  end if;
  update public.profiles set role = case role when 'admin' then role else p_role end where id = auth.uid() returning * into saved;
  return to_jsonb(saved);
end $$;

create function public.accept_legal_terms(p_terms_version text, p_privacy_version text, p_cross_border_consent boolean) returns jsonb
language plpgsql security definer set search_path = '' as $$
begin
  perform private.limit_arguments(row(p_terms_version, p_privacy_version), 1000);
  if p_cross_border_consent is distinct from true then
    raise exception '请单独阅读并同意境外处理说明' using errcode = '22023';
  end if;
  insert into public.legal_acceptances (user_id, terms_version, privacy_version, cross_border_consent)
  values (auth.uid(), p_terms_version, p_privacy_version, true) on conflict do nothing;
  return jsonb_build_object('accepted', true);
end $$;

create function public.admin_list_account_deletions(p_limit integer = 100, p_offset integer = 0)
returns table (id uuid, user_id uuid, target_user_id uuid, phase text, status text, completed_at timestamptz)
language plpgsql stable security definer set search_path = '' as $$
begin
  if not private.is_admin() then
    raise exception '需要管理员权限' using errcode = '42501';
  end if;
  return query select job.id, job.user_id, job.user_id, job.phase, job.status, job.completed_at
  from public.account_deletion_jobs job where job.completed_at is null
  order by job.created_at, job.id limit least(greatest(p_limit, 1), 100) offset greatest(p_offset, 0);
end $$;

create function public.admin_set_local_ai_access(p_user_id uuid, p_allowed boolean) returns jsonb
language plpgsql security definer set search_path = '' as $$
begin
  if not private.is_admin() then
    raise exception '需要管理员权限' using errcode = '42501';
  end if;
  if p_allowed is null or not exists (select from public.profiles where id = p_user_id) then
    raise exception '请选择有效的账号和权限' using errcode = '22023';
  end if;
  if p_allowed then
    insert into public.user_custom_ai_access (user_id, granted_by) values (p_user_id, auth.uid()) on conflict do nothing;
  else
    delete from public.user_custom_ai_access where user_id = p_user_id;
  end if;
  return jsonb_build_object('user_id', p_user_id, 'allowed', p_allowed);
end $$;

create function public.get_local_ai_access() returns jsonb
language sql stable security definer set search_path = '' as $$
  select jsonb_build_object('user_id', auth.uid(),
    'allowed', private.is_admin() or exists (select from public.user_custom_ai_access where user_id = auth.uid()))
$$;

-- A study day ends at four in the morning, and the learner's time zone is not known here: 40 hours after the day began in UTC
-- it is over everywhere.
create function public.expire_learning_tasks() returns jsonb
language sql security definer set search_path = '' as $$
  with expired as (
    update public.learning_tasks set status = 'expired'
    where id in (
      -- Those of somebody who does the same just now are passed over.
      select id from public.learning_tasks where status = 'active' and due_date <= ((now() at time zone 'utc') - interval '40 hours')::date
      for update skip locked
    )
    returning id
  )
  select jsonb_build_object('expired', count(*)) from expired
$$;

create function private.require_reader(p_student_id uuid) returns void
language plpgsql stable security definer set search_path = '' as $$
begin
  if not coalesce(private.may_read_learner(p_student_id), false) then
    raise exception '没有权限查看该学生的学习数据' using errcode = '42501';
  end if;
end $$;

create function public.get_student_recent_learning_records(p_student_id uuid, p_limit integer = 30)
returns table (user_id uuid, created_at timestamptz, word text, first_attempt_correct boolean)
language plpgsql stable security definer set search_path = '' as $$
#variable_conflict use_column
declare
  count integer := least(greatest(p_limit, 1), 30);
begin
  perform private.require_reader(p_student_id);
  return query
  (select e.user_id, e.created_at, w.lemma, e.first_attempt_correct
    from public.learning_events e join public.words w on w.id = e.word_id
    where e.user_id = p_student_id and e.voided_at is null order by e.created_at desc limit count)
  union all
  (select e.user_id, e.created_at, p.display, e.first_attempt_correct
    from public.phrase_learning_events e join public.phrases p on p.id = e.phrase_id
    where e.user_id = p_student_id and e.voided_at is null order by e.created_at desc limit count)
  union all
  (select e.user_id, e.created_at, coalesce(item.display_text, entry.input_text), e.first_attempt_correct
    from public.user_unmatched_learning_events e join public.user_vocabulary_entries entry on entry.id = e.user_entry_id
    left join private.wordbook_items item on item.revision_id = e.revision_id and item.user_entry_id = e.user_entry_id
    where e.user_id = p_student_id and e.voided_at is null and e.merged_word_id is null and e.merged_phrase_id is null
    order by e.created_at desc limit count)
  order by created_at desc limit count;
end $$;

-- Items that a learner may need to work on: everything with mistakes in its history that isn't marked as known, with its whole
-- progress. Which of them are weak changes with the hour: the page tells, by the same rule for the learner and for the teacher.
create function public.get_student_weak_items(p_student_id uuid) returns jsonb
language plpgsql stable security definer set search_path = '' as $$
declare
  left_out constant text[] := array['user_id', 'state_clocks'];
begin
  perform private.require_reader(p_student_id);
  if p_student_id <> auth.uid() and not exists (select from public.profiles where id = p_student_id and role = 'student') then
    raise exception '该账号不是学生' using errcode = '42501';
  end if;
  return (
    select coalesce(jsonb_agg(progress || to_jsonb(item) - 'progress' || jsonb_build_object('student_id', p_student_id,
      'owner_id', p_student_id) order by content_type, content_id), '[]')
    from (
      select 'word' as content_type, p.word_id as content_id, w.lemma as display_text, w.normalized_lemma as word_key,
        coalesce(books.meaning, '') as meaning_zh, w.lexical_type, coalesce(books.codes, '{}') as source_book_codes,
        p.source_revision_id, p.source_user_wordbook_id, to_jsonb(p) - left_out as progress
      from public.user_word_progress p
      join public.words w on w.id = p.word_id
      left join public.user_word_marks mark using (user_id, word_id)
      left join lateral (
        select array_agg(book_code order by is_primary desc, source_order) as codes,
          (array_agg(raw_meaning order by is_primary desc, source_order))[1] as meaning
        from public.wordbook_entries where word_id = p.word_id
      ) books on true
      where p.user_id = p_student_id and (p.wrong_count > 0 or p.weakness_score > 0) and mark.is_mastered_override is not true
      union all
      select 'phrase', p.phrase_id, f.display, f.phrase_key, f.meaning_zh, 'phrase',
        array(select book_code from public.phrase_book_items where phrase_id = p.phrase_id order by book_code),
        p.source_revision_id, p.source_user_wordbook_id, to_jsonb(p) - left_out
      from public.user_phrase_progress p
      join public.phrases f on f.id = p.phrase_id
      left join public.user_phrase_marks mark using (user_id, phrase_id)
      where p.user_id = p_student_id and (p.wrong_count > 0 or p.weakness_score > 0) and mark.is_mastered_override is not true
      union all
      select 'unmatched', p.user_entry_id, coalesce(source.display_text, e.input_text), e.normalized_text,
        coalesce(source.meaning_zh, ''), e.lexical_type, '{}', source.revision_id, source.user_wordbook_id, to_jsonb(p) - left_out
      from public.user_unmatched_word_progress p
      join public.user_vocabulary_entries e on e.id = p.user_entry_id
      left join public.user_unmatched_marks mark using (user_id, user_entry_id)
      left join lateral private.learned_item(p_student_id, p.user_entry_id) source on true
      where p.user_id = p_student_id and (p.wrong_count > 0 or p.weakness_score > 0) and p.merged_at is null
        and mark.is_mastered_override is not true
    ) item
  );
end $$;

-- What a learner has marked as known.
create function public.get_known_items(p_learner_id uuid) returns table (content_type text, content_id uuid)
language plpgsql stable security definer set search_path = '' as $$
begin
  perform private.require_reader(p_learner_id);
  return query
  select 'word', word_id from public.user_word_marks where user_id = p_learner_id and is_mastered_override
  union all
  select 'phrase', phrase_id from public.user_phrase_marks where user_id = p_learner_id and is_mastered_override
  union all
  select 'unmatched', user_entry_id from public.user_unmatched_marks where user_id = p_learner_id and is_mastered_override;
end $$;

grant execute on function public.get_teaching_relationship_rows, public.invite_student, public.respond_to_teacher_invitation,
  public.unlink_teacher_student, public.set_my_role, public.accept_legal_terms, public.admin_list_account_deletions,
  public.admin_set_local_ai_access, public.get_local_ai_access, public.expire_learning_tasks, public.get_student_recent_learning_records,
  public.get_student_weak_items, public.get_known_items to authenticated;
