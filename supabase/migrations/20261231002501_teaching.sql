-- What teachers and administrators see of the people they look after.

-- The last day on which each of them learnt anything. A day that only holds a changed target is none.
create function public.get_latest_study_days() returns table (user_id uuid, study_date date)
language sql stable security definer set search_path = '' as $$
  select person.id, latest.study_date
  from unnest(case when private.is_admin() then array(select id from public.profiles) else private.learners() end) person (id)
  cross join lateral (
    select daily.study_date from public.study_daily daily
    where daily.user_id = person.id and greatest(new_words, reviewed_words, total_actions, study_seconds,
      new_phrases, reviewed_phrases, phrase_total_actions, phrase_study_seconds) > 0
    order by daily.study_date desc limit 1
  ) latest
$$;

-- Who no longer teaches the student may end a task given before, but not begin it anew.
alter policy "writer, teacher, administrators change" on public.learning_tasks
  with check (student_id = any ((select private.students())::uuid[]) or (select private.is_admin())
    or (teacher_id = (select auth.uid()) and status <> 'active'));

-- Of an account that is being deleted, or was, no picture comes back: its last token is good for another while.
create function private.is_leaving() returns boolean
language sql stable security definer set search_path = '' as $$
  select exists (select from public.account_deletion_jobs where user_id = auth.uid())
$$;
alter policy "own picture: add" on storage.objects
  with check (bucket_id = 'avatars' and name = (select auth.uid()) || '/avatar.jpg' and not (select private.is_leaving()));

grant execute on function public.get_latest_study_days to authenticated;
