import { beforeAll, expect, test } from 'vitest'
import { id } from '../tests/support/ids.ts'
import { openDatabase } from './testing.ts'

let base: Awaited<ReturnType<typeof openDatabase>>
let student: string
let teacher: string
let rival: string
let admin: string
beforeAll(async () => {
  base = await openDatabase()
  student = await base.person('Student@example.com', 'student')
  teacher = await base.person('teacher@example.com', 'teacher')
  rival = await base.person('rival@example.com', 'teacher')
  admin = await base.person('admin@example.com', 'admin')
  await base.db.exec(`
    update profiles set display_name = initcap(split_part(email, '@', 1));
    insert into wordbooks (id, code, name) values ('${id(1)}', 'ielts', '雅思');
    insert into words (id, lemma, normalized_lemma, full_meaning) values
      ('${id(1)}', 'go', 'go', E'v. 去；走\nn. 尝试'), ('${id(2)}', 'goal', 'goal', 'n. 目标；货物；100%'), ('${id(3)}', 'cargo', 'cargo', 'n. 货物；T恤；把……运走');
    insert into wordbook_entries (wordbook_id, book_code, source_order, word_id, raw_word, raw_meaning, is_primary) values
      ('${id(1)}', 'ielts', 1, '${id(1)}', 'go', 'v. 去', true),
      ('${id(1)}', 'ielts', 2, '${id(2)}', 'goal', 'n. 目标；100%', true),
      ('${id(1)}', 'ielts', 3, '${id(3)}', 'cargo', 'n. 货物', true);
    insert into words (id, lemma, normalized_lemma, full_meaning, is_mostly_form) values ('${id(4)}', 'gone', 'gone', 'adj. 不见了的', true);
    insert into wordbook_entries (wordbook_id, book_code, source_order, word_id, raw_word) values ('${id(1)}', 'ielts', 4, '${id(4)}', 'gone');
    insert into word_spellings values ('${id(3)}', 'kargo');
    insert into word_pronunciations (word_id, accent, ipa) values ('${id(1)}', 'US', 'ɡoʊ');
    insert into word_inflections (word_id, pos, form_type, form_text) values
      ('${id(1)}', 'verb', 'past', 'went'), ('${id(1)}', 'verb', 'past_participle', 'gone');
    insert into phrase_books (id, code, name) values ('${id(1)}', 'phrase_x', '短语');
    insert into phrases (id, phrase_key, display, normalized, full_meaning) values ('${id(1)}', 'phr_0123456789abcdef', 'go off', 'go off', '爆炸'),
      ('${id(2)}', 'phr_0123456789abcde0', 'go … off', 'go off', '');
    insert into phrase_book_items values ('${id(1)}', 'phrase_x', 1, '${id(1)}')`)
})

const relations = async (person: string) =>
  (await base.as(person, 'select kind, data from get_teaching_relationship_rows(0, 100)')).map(({ kind, data }) => ({
    kind,
    ...(data as object),
  }))

test('a student is taught by whom they accept, and as long as they want', async () => {
  for (const [person, email] of [
    [teacher, 'student@example.com'],
    [teacher, 'student@example.com'],
    [teacher, 'nobody@example.com'],
    [rival, ' STUDENT@example.com '],
  ] as const) {
    expect(await base.call(person, 'invite_student', { p_email: email })).toEqual({ invited: true })
  }
  await expect(base.call(student, 'invite_student', { p_email: 'rival@example.com' })).rejects.toMatchObject({ code: '42501' })

  const invitations = (await relations(student)).filter(row => row.kind === 'invitation') as unknown as {
    id: string
    teacher_name: string
  }[]
  expect(invitations.map(row => row.teacher_name)).toEqual(['Teacher', 'Rival'])
  const respond = (person: string, n: number, p_accept: boolean) =>
    base.call(person, 'respond_to_teacher_invitation', { p_invitation_id: invitations[n]!.id, p_accept })
  await expect(respond(teacher, 0, true)).rejects.toMatchObject({ code: '42501' })
  await respond(student, 1, false)
  await respond(student, 0, true)
  await respond(student, 0, true)
  await expect(respond(student, 0, false)).rejects.toMatchObject({ code: 'PT409' })

  expect(await relations(teacher)).toEqual([
    { kind: 'self', role: 'teacher' },
    { kind: 'student', id: student, display_name: 'Student', email: 'Student@example.com' },
  ])
  expect(await relations(student)).toContainEqual({ kind: 'teacher', display_name: 'Teacher', teacher_name: 'Teacher', suspended: false })

  // A teacher who is one no longer sees nothing, until the role comes back.
  await base.as(admin, `update profiles set role = 'user' where id = '${teacher}'`)
  expect(await relations(teacher)).toEqual([{ kind: 'self', role: 'user' }])
  expect(await relations(student)).toContainEqual(expect.objectContaining({ kind: 'teacher', suspended: true }))
  expect(await base.as(teacher, `select from profiles where id = '${student}'`)).toHaveLength(0)
  await base.as(admin, `update profiles set role = 'teacher' where id = '${teacher}'`)

  await base.call(rival, 'unlink_teacher_student', { p_student_id: student })
  expect(await relations(teacher)).toHaveLength(2)
  await base.call(student, 'unlink_teacher_student', { p_student_id: student })
  expect(await relations(teacher)).toHaveLength(1)

  // An administrator's upsert names only the two; who gave the student to whom follows.
  const assign = `insert into teacher_student_assignments (teacher_id, student_id) values ($1, $2) on conflict (student_id) do update
    set teacher_id = excluded.teacher_id, student_id = excluded.student_id`
  await base.db.query(assign, [rival, student])
  await base.as(admin, assign, [teacher, student])
  expect([...(await base.as(teacher, 'select assigned_by from teacher_student_assignments'))]).toEqual([{ assigned_by: admin }])
})

test('tasks expire when their last study day is over everywhere', async () => {
  const task = `insert into learning_tasks (student_id, teacher_id, book_id, daily_new_words, start_date, due_date)
    select $1, $2, $3, 9, '2020-01-01', (now() at time zone 'utc' - make_interval(hours => hours))::date from unnest(array[0, 39, 41]) hours`
  await base.as(teacher, task, [student, teacher, id(1)])
  await base.call(student, 'expire_learning_tasks')
  const late = await base.as(
    student,
    `select status, due_date + interval '40 hours' <= now() at time zone 'utc' as over from learning_tasks`,
  )
  expect(late).toHaveLength(3)
  for (const { status, over } of late) expect(status).toBe(over ? 'expired' : 'active')
})

test('records and weak items of a student are read by those who teach them', async () => {
  await base.db.exec(`
    insert into user_word_progress (user_id, word_id, weakness_score, review_correct_streak) values ('${student}', '${id(1)}', 3, 2), ('${student}', '${id(2)}', 0, 0), ('${student}', '${id(3)}', 9, 0),
      ('${student}', '${id(4)}', 9, 3);
    insert into user_word_marks (user_id, word_id, is_mastered_override, updated_at) values ('${student}', '${id(3)}', true, now());
    insert into user_phrase_progress (user_id, phrase_id, weakness_score) values ('${student}', '${id(1)}', 5);
    insert into learning_events (event_id, user_id, word_id, mode, first_attempt_correct, created_at)
      select 'e' || n, '${student}', case when n % 3 = 0 then '${id(2)}'::uuid else '${id(1)}'::uuid end, 'new', n > 5, '2026-01-01'::timestamptz + n * interval '1 minute' from generate_series(1, 40) n;
    insert into phrase_learning_events (event_id, user_id, phrase_id, mode, first_attempt_correct, created_at) values ('p', '${student}', '${id(1)}', 'new', false, '2026-01-02')`)
  for (const reader of [student, teacher, admin]) {
    const records = await base.as(reader, 'select * from get_student_recent_learning_records($1, 30)', [student])
    expect(records).toHaveLength(30)
    expect(records[0]).toMatchObject({ user_id: student, word: 'go off', first_attempt_correct: false })
    const weak = await base.call(reader, 'get_student_weak_items', { p_student_id: student })
    expect(weak).toMatchObject([
      { content_type: 'phrase', content_id: id(1), display_text: 'go off', student_id: student, owner_id: student },
      {
        content_type: 'word',
        content_id: id(1),
        display_text: 'go',
        source_book_codes: ['ielts'],
        weakness_score: 3,
        review_correct_streak: 2,
      },
    ])
  }
  const refused = { code: '42501' }
  await expect(base.as(rival, 'select * from get_student_recent_learning_records($1, 30)', [student])).rejects.toMatchObject(refused)
  await expect(base.call(rival, 'get_student_weak_items', { p_student_id: student })).rejects.toMatchObject(refused)
  await expect(base.call(admin, 'get_student_weak_items', { p_student_id: teacher })).rejects.toMatchObject(refused)
  const entries = { p_student_id: student, p_entry_ids: [id(1)] }
  await expect(base.call(rival, 'get_student_unmatched_items', entries)).rejects.toMatchObject(refused)

  const page = (p_offset: number) => base.call(student, 'get_word_error_summary', { p_limit: 2, p_offset })
  expect(await page(0)).toMatchObject({
    items: [
      { word: 'go', wrong_count: 4, correct_count: 23 },
      { word: 'go off', wrong_count: 1 },
    ],
    total_error_words: 3,
    total_wrong_events: 6,
    has_more: true,
    next_offset: 2,
  })
  expect(await page(2)).toMatchObject({ items: [{ word: 'goal', meaning_zh: 'n. 目标；100%' }], has_more: false, next_offset: null })
})

test('whatever a student has stored of a day, their teacher and administrators see who has learnt when', async () => {
  const most = 2 ** 31 - 1
  const days = [
    ['2026-03-01', 60, 0],
    ['2026-03-02', 59, 0],
    ['2026-03-03', most, most],
    ['infinity', 60, 0],
  ] as const
  const latest = async (reader: string) =>
    (await base.as(reader, 'select study_date::text from get_latest_study_days() where user_id = $1', [student]))[0]?.study_date
  const seen: unknown[] = []
  for (const day of days) {
    await base.as(student, 'insert into study_daily (user_id, study_date, study_seconds, phrase_study_seconds) values ($1, $2, $3, $4)', [
      student,
      ...day,
    ])
    expect(await latest(admin)).toBe(await latest(teacher))
    seen.push(await latest(teacher))
  }
  expect(seen).toEqual(['2026-03-01', '2026-03-01', '2026-03-03', '2026-03-03'])
})

test('the dictionary finds words by text, form and meaning, the best first', async () => {
  const cases: [query: string, found: string[]][] = [
    ['GO', ['go', 'goal', 'gone', 'go off', 'go … off', 'cargo']],
    ['went', ['go']],
    ['gone', ['go', 'gone']],
    ['kargo', ['cargo']],
    ['目标', ['goal']],
    ['爆炸', ['go off']],
    ['货物', ['cargo', 'goal']],
    ['不见了', ['gone']],
    ['Ｔ恤', ['cargo']],
    ['把…运走', ['cargo']],
    ['go...off', ['go … off']],
    ['100%', ['goal']],
    ['%', ['goal']],
    ['_', []],
    ['\\', []],
  ]
  for (const [query, found] of cases) {
    const rows = await base.as(student, 'select * from search_dictionary($1, 30)', [query])
    expect(
      rows.map(row => row.display_text),
      query,
    ).toEqual(found)
  }
  const [first] = await base.as(student, `select * from search_dictionary('go', 1)`)
  expect(first).toMatchObject({
    word_id: id(1),
    target_key: 'go',
    meaning_zh: 'v. 去；走；n. 尝试',
    ipa_us: 'ɡoʊ',
    ipa_uk: '',
    source_label: '雅思',
  })
})

test('consent and access to an own AI provider', async () => {
  const accept = (p_cross_border_consent: boolean) =>
    base.call(student, 'accept_legal_terms', { p_terms_version: '1', p_privacy_version: '2', p_cross_border_consent })
  await expect(accept(false)).rejects.toMatchObject({ code: '22023' })
  await accept(true)
  await accept(true)
  expect((await base.db.query('select 1 from legal_acceptances')).rows).toHaveLength(1)

  const grant = (person: string, p_allowed: boolean) => base.call(person, 'admin_set_local_ai_access', { p_user_id: student, p_allowed })
  await expect(grant(student, true)).rejects.toMatchObject({ code: '42501' })
  for (const allowed of [true, false]) {
    expect(await grant(admin, allowed)).toEqual({ user_id: student, allowed })
    expect(await base.call(student, 'get_local_ai_access')).toEqual({ user_id: student, allowed })
  }
  expect(await base.call(admin, 'get_local_ai_access')).toEqual({ user_id: admin, allowed: true })
})

test('a deleted account takes everything with it, and tells those who lose records', async () => {
  const leaving = await base.person('leaving@example.com', 'teacher')
  await base.db.exec(`
    insert into user_vocabulary_entries (id, owner_id, input_text, normalized_text) values ('${id(9)}', '${leaving}', 'zyx', 'zyx');
    insert into user_unmatched_word_progress (user_id, user_entry_id) values ('${student}', '${id(9)}'), ('${leaving}', '${id(9)}');
    insert into learning_tasks (student_id, teacher_id, book_id, daily_new_words, start_date, due_date)
      values ('${student}', '${leaving}', '${id(1)}', 9, '2026-01-01', '2026-01-02');
    insert into auth.audit_log_entries (payload) values ('{"actor_id": "${leaving}", "actor_username": "leaving@example.com"}')`)
  const begin = (by: string) => base.db.query<{ phase: string }>('select begin_account_deletion($1, $2) as phase', [leaving, by])
  await expect(begin(rival)).rejects.toMatchObject({ code: '42501' })
  expect((await begin(admin)).rows).toEqual([{ phase: 'files' }])
  const unfinished = () => base.as(admin, 'select user_id, phase from admin_list_account_deletions(100, 0)')
  expect([...(await unfinished())]).toEqual([{ user_id: leaving, phase: 'files' }])

  await base.db.query('select finish_account_deletion($1)', [leaving])
  expect((await begin(admin)).rows).toEqual([{ phase: 'completed' }])
  expect(await unfinished()).toHaveLength(0)
  const { rows } = await base.db.query(
    `select from profiles where id = $1 union all select from learning_tasks where teacher_id = $1
      union all select from auth.audit_log_entries`,
    [leaving],
  )
  expect(rows).toHaveLength(0)
  expect((await base.call(student, 'get_learning_history_reset')).reset_at).not.toBeNull()
})
