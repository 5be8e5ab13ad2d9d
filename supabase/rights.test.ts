import { beforeAll, expect, test } from 'vitest'
import { openDatabase } from './testing.ts'

let base: Awaited<ReturnType<typeof openDatabase>>
const people: Record<string, string | null> = { guest: null }

/** One row in every table. What belongs to somebody belongs to the student `owner`; `word` and the like are rows of content. */
const rows = `
insert into user_custom_ai_access values ('$owner');
insert into teacher_student_assignments (student_id, teacher_id) values ('$owner', '$teacher');
insert into teacher_invitations (teacher_id, student_id) values ('$teacher', '$owner');
insert into teacher_invitation_attempts (teacher_id) values ('$teacher');
insert into legal_acceptances values ('$owner', '1', '1', true);
insert into account_deletion_jobs (user_id) values ('$owner');
insert into account_password_tries (user_id) values ('$owner');
insert into content_versions values ('vocabulary', '1');
insert into wordbooks (id, code, name) values ('$1', 'ielts', 'IELTS');
insert into words (id, lemma, normalized_lemma) values ('$1', 'Apple', 'apple');
insert into wordbook_entries (wordbook_id, book_code, source_order, sequence_order, word_id, raw_word) values ('$1', 'ielts', 1, 1, '$1', 'apple');
insert into word_pronunciations (word_id, accent, ipa) values ('$1', 'US', 'x');
insert into word_inflections (word_id, pos, form_type, form_text) values ('$1', 'noun', 'plural', 'apples');
insert into word_spellings values ('$1', 'appel');
insert into word_senses (id, sense_key, word_id, meaning_zh) values ('$1', 'apple:1', '$1', '苹果');
insert into exam_example_sources (id, exam_scope) values ('$1', 'ielts');
insert into exam_sentences values ('$1', '$1', 'An apple.', '一个苹果。');
insert into word_examples (word_id, example_key, sentence_id) values ('$1', 'a', '$1');
insert into phrase_books (id, code, name) values ('$1', 'phrase_x', 'X');
insert into phrases (id, phrase_key, display, normalized) values ('$1', 'phr_0123456789abcdef', 'take off', 'take off');
insert into phrase_book_items values ('$1', 'phrase_x', 1, '$1');
insert into word_phrases (word_id, phrase_id) values ('$1', '$1');
insert into word_derivations (source_word_id, target_word) values ('$1', 'appley');
insert into word_families (word_id, related_word) values ('$1', 'pineapple');
insert into word_synonyms (word_id, synonym) values ('$1', 'fruit');
insert into word_parts (word_id, position, part) values ('$1', 1, 'apple');
insert into user_vocabulary_entries (id, owner_id, input_text, normalized_text) values ('$1', '$owner', 'zyx', 'zyx');
insert into user_wordbooks (id, owner_id, title) values ('$1', '$owner', 'Mine');
insert into user_wordbook_revisions (id, wordbook_id, version_no) values ('$1', '$1', 1);
insert into user_wordbook_revision_items (id, revision_id, source_order, user_entry_id, display_text) values ('$1', '$1', 1, '$1', 'zyx');
insert into user_wordbook_item_corrections (revision_item_id, correction_no, display_text, meaning_zh) values ('$1', 1, 'zyx', '无');
insert into user_wordbook_receipts values ('$owner', 'r', 'f', '$1');
insert into deleted_user_wordbooks values ('$1', '$owner', '{}');
insert into user_wordbook_assignments (revision_id, teacher_id, student_id, start_date, daily_new_words) values ('$1', '$teacher', '$owner', '2026-01-01', 9);
insert into dictation_papers (id, owner_id, title, direction, answer_policy) values ('$1', '$owner', 'Paper', 'en_to_zh', 'manual');
insert into dictation_assignments (paper_id, teacher_id, student_id) values ('$1', '$teacher', '$owner');
insert into dictation_paper_items (id, paper_id, sort_order, prompt_text, answer_text, word_id) values ('$1', '$1', 1, 'apple', '苹果', '$1');
insert into dictation_access_tokens values (repeat('a', 64), '$1');
insert into dictation_readers values ('$1', '$owner');
insert into dictation_assessments (id, paper_id, user_id, status) values ('$1', '$1', '$owner', 'submitted');
insert into dictation_mistakes values ('$1', '$1', 'spelling');
insert into user_word_progress (user_id, word_id) values ('$owner', '$1');
insert into user_phrase_progress (user_id, phrase_id) values ('$owner', '$1');
insert into user_unmatched_word_progress (user_id, user_entry_id) values ('$owner', '$1');
insert into learning_events (event_id, user_id, word_id, mode, first_attempt_correct, created_at) values ('e', '$owner', '$1', 'new', true, now());
insert into phrase_learning_events (event_id, user_id, phrase_id, mode, first_attempt_correct, created_at) values ('e', '$owner', '$1', 'new', true, now());
insert into user_unmatched_learning_events (event_id, user_id, user_entry_id, mode, first_attempt_correct, created_at) values ('e', '$owner', '$1', 'new', true, now());
insert into study_events (client_event_id, user_id, word_id, to_status, event_type, occurred_at) values ('e', '$owner', '$1', 'mastered', 'status_change', now());
insert into study_daily (user_id, study_date) values ('$owner', '2026-01-01');
insert into user_wordbook_study_time (user_id, wordbook_id, study_date) values ('$owner', '$1', '2026-01-01');
insert into study_daily_batches values ('$owner', '2026-01-01', '{1}');
insert into learning_history_resets values ('$owner', now());
insert into user_word_marks (user_id, word_id, updated_at) values ('$owner', '$1', now());
insert into user_phrase_marks (user_id, phrase_id, updated_at) values ('$owner', '$1', now());
insert into user_unmatched_marks (user_id, user_entry_id, updated_at) values ('$owner', '$1', now());
insert into user_settings (user_id) values ('$owner');
insert into book_review_rounds (id, user_id, scope_key) values ('$1', '$owner', 'ielts');
insert into book_review_item_states (round_id, user_id, content_key) values ('$1', '$owner', 'word:1');
insert into audio_training_progress values ('$owner', 'listening', '{}', 1);
insert into article_reading_progress values ('$owner', repeat('a', 64), now());
insert into learning_tasks (student_id, teacher_id, book_id, daily_new_words, start_date, due_date) values ('$owner', '$teacher', '$1', 9, '2026-01-01', '2026-01-02');
insert into report_teacher_notes (student_id, teacher_id, report_type, period_start, period_end) values ('$owner', '$teacher', 'daily', '2026-01-01', '2026-01-01');
insert into vocabulary_test_sessions (user_id, test_type, status, algorithm_version) values ('$owner', 'x', 'completed', '1');
insert into word_error_reports (user_id, word_text, feedback_type, handled_by) values ('$owner', 'apple', 'other', '$admin');
insert into personal_wordbooks (id, owner_id, name) values ('$1', '$owner', 'Mine');
insert into personal_wordbook_items (wordbook_id, word_id, owner_id) values ('$1', '$1', '$owner');
insert into library_books (id, owner_id, name) values ('$1', '$owner', 'Mine');
insert into library_favorites (owner_id, content_type, target_key) values ('$owner', 'word', 'apple');
insert into library_notes (owner_id, content_type, target_key, text, version) values ('$owner', 'word', 'apple', 'x', '$1');
insert into library_practice values ('$1', '{}', 1, '$1');
insert into library_settings values ('$owner', 'x');
insert into library_documents (revision_id, document) values ('$1', '{}');
insert into library_operations (owner_id, operation_id) values ('$owner', '$1');
insert into ai_relays (provider, display_name, priority, api_format, base_url, model, enabled, is_default, daily_user_limit)
  values ('one', 'One', 1, 'openai_chat_completions', 'https://x.example', 'x', true, false, 20);
insert into ai_spending (scope, month) values ('one', '2026-01-01');
insert into ai_usage (user_id, day, allowance) values ('$owner', '2026-01-01', 'tokens');
insert into ai_operations (user_id, id, fingerprint, day, month) values ('$owner', '$1', repeat('a', 64), '2026-01-01', '2026-01-01');
insert into ai_story_batches (user_id, level, groups) values ('$owner', 'beginner', '[]');
insert into vocabulary_test_items values ('tianjin', 'apple', 1, '{}');
insert into vocabulary_test_runs (user_id, test_type, session_id, state) values ('$owner', 'x', '$1', '{}');
insert into coaching_runs (id, teacher_id, student_id, book_id, state) values ('$1', '$teacher', '$owner', '$1', '{}');
insert into coaching_receipts values ('$teacher', '$1');
insert into classes (id, teacher_id) values ('$1', '$teacher');
insert into class_students (class_id, student_id) values ('$1', '$owner');
insert into tool_keys (user_id, label, key_hash, scopes) values ('$owner', 'x', repeat('a', 64), '{notes:read}');
insert into tool_operations values ('$owner', '$1', 'x', '{}');`

const everybody = 'stranger owner teacher rival admin'
/**
 * Who may read, add, change and remove the row above; where not all of it may be changed, what of it. Tables that stand nowhere here fail
 * the test.
 */
const rights: [tables: string, read: string, add?: string, change?: string, remove?: string][] = [
  [
    `content_versions wordbooks words wordbook_entries word_pronunciations word_inflections word_spellings word_senses exam_example_sources exam_sentences
    word_examples phrase_books phrases phrase_book_items word_phrases word_derivations word_families word_synonyms word_parts
    wordbook_learning_items wordbook_active_sequence_items phrase_book_learning_items word_phrase_details word_derivation_details
    word_family_details`,
    everybody,
  ],
  ['profiles', 'owner teacher admin', '', 'owner: avatar_url display_name, admin: role, owner admin: updated_at'],
  ['user_custom_ai_access', 'owner admin'],
  ['teacher_student_assignments', 'owner teacher admin', 'admin', 'admin: student_id teacher_id', 'admin'],
  ['user_word_progress user_phrase_progress study_daily user_settings', 'owner teacher admin', 'owner', 'owner'],
  ['learning_events phrase_learning_events', 'owner teacher admin', 'owner', 'owner: updated_at voided_at'],
  ['user_unmatched_word_progress user_unmatched_learning_events', 'owner teacher admin'],
  ['user_word_marks user_phrase_marks user_unmatched_marks', 'owner', 'owner', 'owner'],
  ['study_events article_reading_progress', 'owner', 'owner'],
  ['user_wordbook_study_time book_review_rounds book_review_item_states audio_training_progress vocabulary_test_sessions', 'owner'],
  ['personal_wordbooks personal_wordbook_items', 'owner'],
  ['user_vocabulary_entries user_wordbooks user_wordbook_revisions dictation_papers', 'owner'],
  ['user_wordbook_assignments dictation_assignments', 'owner teacher admin'],
  ['learning_tasks', 'owner teacher admin', 'teacher admin', 'teacher admin: status updated_at'],
  [
    'report_teacher_notes',
    'owner teacher admin',
    'teacher admin',
    'teacher: next_period_plan period_end period_start report_type teacher_comment updated_at',
  ],
  ['word_error_reports', 'owner admin', 'owner', 'admin: admin_note handled_at status updated_at'],
  [
    `teacher_invitations teacher_invitation_attempts legal_acceptances account_deletion_jobs account_password_tries user_wordbook_revision_items
    user_wordbook_item_corrections user_wordbook_receipts deleted_user_wordbooks
    dictation_paper_items dictation_access_tokens dictation_readers dictation_assessments dictation_mistakes
    study_daily_batches learning_history_resets
    library_books library_favorites library_notes library_practice library_settings library_documents library_operations
    ai_relays ai_budgets ai_spending ai_settings ai_usage ai_operations ai_story_batches
    vocabulary_test_items vocabulary_test_runs coaching_runs coaching_receipts classes class_students tool_keys tool_operations`,
    '',
  ],
]

beforeAll(async () => {
  base = await openDatabase()
  const roles = { stranger: 'user', owner: 'student', teacher: 'teacher', rival: 'teacher', admin: 'admin' }
  for (const [name, role] of Object.entries(roles)) people[name] = await base.person(`${name}@example.com`, role)
  const sql = rows.replaceAll('$1', '00000000-0000-4000-8000-000000000001')
  await base.db.exec(sql.replace(/\$([a-z]+)/g, (_, name) => people[name]!))
})

/** The people whom a statement is allowed and for whom it touches a row. */
async function able(statement: (person: string) => string, touches = true) {
  const names: string[] = []
  for (const [name, id] of Object.entries(people)) {
    const allowed = await base.as(id!, statement(id!), [], false).then(
      ({ affected }) => !touches || affected > 0,
      fault => {
        // No right, or a joined view that nobody writes.
        if (fault.code === '42501' || fault.code === '55000') return false
        // Only the value is no good.
        if (fault.code.startsWith('23')) return true
        throw fault
      },
    )
    if (allowed) names.push(name)
  }
  return names.join(' ')
}

/** By type, something else than what stands in a column. */
const changed: Record<string, (column: string) => string> = {
  text: column => `concat(${column}, 'x')`,
  uuid: () => 'gen_random_uuid()',
  date: column => `coalesce(${column}, now()::date) + 1`,
  integer: column => `coalesce(${column}, 0) + 1`,
  boolean: column => `${column} is not true`,
  'timestamp with time zone': () => `now() + interval '1 day'`,
}

/** Who may change which of these columns: `owner: name, admin: role status`. */
async function changes(name: string, where: string, columns: [column: string, type: string][]) {
  const found = new Map<string, string[]>()
  for (const [column, type] of columns) {
    const who = await able(() => `update ${name} set ${column} = ${changed[type]!(column)} ${where}`)
    if (who) found.set(who, [...(found.get(who) ?? []), column])
  }
  return [...found].map(([who, what]) => `${who}: ${what.join(' ')}`).join(', ')
}

test('every table is open to exactly those who need it', async () => {
  const { rows: tables } = await base.db.query<{ name: string; add: string | null; change: [string, string][]; whole: boolean }>(`
    select relname as name,
      string_agg(attname, ', ') filter (where has_column_privilege('authenticated', c.oid, attnum, 'insert')) as add,
      coalesce(jsonb_agg(jsonb_build_array(attname, format_type(atttypid, null)) order by attname)
        filter (where has_column_privilege('authenticated', c.oid, attnum, 'update')), '[]') as change,
      has_table_privilege('authenticated', c.oid, 'update') as whole
    from pg_class c join pg_attribute on attrelid = c.oid and attnum > 0 and not attisdropped
    where relnamespace = 'public'::regnamespace and relkind in ('r', 'v', 'm', 'p', 'f') group by c.oid, relname`)
  const found: Record<string, string[]> = {}
  for (const { name, add, change, whole } of tables) {
    const where = name === 'profiles' ? `where id = '${people.owner}'` : ''
    const { rows } = await base.db.query<{ row: string }>(`select to_jsonb(t)::text as row from (select * from ${name} ${where}) t`)
    expect(rows.length, name).toBe(1)
    // The row stands already, so that only the right to add it is asked. Teachers write under their own name.
    const row = (person: string) => rows[0]!.row.replace(/("teacher_id": )"[^"]+"/, `$1"${person}"`)
    const copy = (person: string) => `select ${add} from jsonb_populate_record(null::${name}, '${row(person)}')`
    found[name] = [
      await able(() => `select from ${name} ${where}`),
      add ? await able(id => `insert into ${name} (${add}) ${copy(id)} on conflict do nothing`, false) : '',
      whole ? await able(() => `update ${name} set ${change[0]![0]} = ${change[0]![0]} ${where}`) : await changes(name, where, change),
      await able(() => `delete from ${name} ${where}`),
    ]
  }
  const expected = rights.flatMap(([names, ...who]) => names.split(/\s+/).map(name => [name, [0, 1, 2, 3].map(i => who[i] ?? '')]))
  expect(found).toEqual(Object.fromEntries(expected))
})

test('when a link ends, its teacher is left with what they gave the student, and with no learning record', async () => {
  const { owner, teacher } = people
  const link = await base.db.query('delete from teacher_student_assignments returning teacher_id, student_id')
  expect(link.rows).toHaveLength(1)
  const left: string[] = []
  for (const [names, read] of rights) {
    for (const name of read === everybody ? [] : names.trim().split(/\s+/)) {
      const where = name === 'profiles' ? `where id = '${owner}'` : ''
      const found = await base.as(teacher!, `select from ${name} ${where}`).catch(() => [])
      if (found.length > 0) left.push(name)
    }
  }
  expect(left.sort()).toEqual(['dictation_assignments', 'learning_tasks', 'user_wordbook_assignments'])

  const begin = `update learning_tasks set status = 'active'`
  expect([...(await base.as(owner!, 'select status from learning_tasks'))]).toEqual([{ status: 'cancelled' }])
  expect([...(await base.as(owner!, 'select status from user_wordbook_assignments'))]).toEqual([{ status: 'expired' }])
  await expect(base.as(teacher!, begin)).rejects.toMatchObject({ code: '42501' })

  const { rows: readers } = await base.db.query<{ name: string; student: boolean }>(`
    select proname as name, 'p_student_id' = any (proargnames) as student from pg_proc
    where pronamespace = 'public'::regnamespace and provolatile = 's' and has_function_privilege('authenticated', oid, 'execute')
      and pronargs - pronargdefaults = case when 'p_student_id' = any (proargnames) then 1 else 0 end`)
  expect(readers.filter(({ student }) => student).length).toBeGreaterThan(2)
  for (const { name, student } of readers) {
    const told = await base
      .as(teacher!, `select to_jsonb(told)::text as told from ${name}(${student ? `p_student_id => '${owner}'` : ''}) told`)
      .catch(fault => fault.code)
    if (student) expect(told, name).toBe('42501')
    else expect(JSON.stringify(told), name).not.toContain(owner)
  }
  await base.db.query('insert into teacher_student_assignments (teacher_id, student_id) values ($1, $2)', [teacher, owner])
  expect((await base.as(teacher!, begin)).affected).toBe(1)
})

test('nobody raises their own role or decides what is not theirs', async () => {
  const { admin, owner, stranger, teacher } = people
  const attempts: [person: string, sql: string][] = [
    [stranger!, `update profiles set role = 'admin'`],
    [teacher!, `update profiles set role = 'admin'`],
    [admin!, `update profiles set role = 'user' where id = '${admin}'`],
    [owner!, `insert into word_error_reports (user_id, word_text, feedback_type, status) values ('${owner}', 'x', 'other', 'resolved')`],
    [owner!, `insert into storage.objects (bucket_id, name) values ('avatars', '${teacher}/avatar.jpg')`],
    // The account is being deleted.
    [owner!, `insert into storage.objects (bucket_id, name) values ('avatars', '${owner}/avatar.jpg')`],
    [owner!, `insert into storage.objects (bucket_id, name) values ('app-releases', '${owner}/x')`],
  ]
  for (const [person, sql] of attempts) {
    const outcome = await base.as(person, sql).then(
      ({ affected }) => affected,
      fault => fault.code,
    )
    expect([0, '42501'], sql).toContain(outcome)
  }
  await expect(base.call(stranger!, 'set_my_role', { p_role: 'admin' })).rejects.toMatchObject({ code: '22023' })
  await expect(base.call(stranger!, 'set_my_role', { p_role: 'teacher' })).rejects.toMatchObject({ code: '42501' })
  expect((await base.call(admin!, 'set_my_role', { p_role: 'student' })).role).toBe('admin')

  const { rows: first } = await base.db.query<{ id: string }>(`select private.library_system_book('${teacher}') as id`)
  const taken = { operation_id: crypto.randomUUID(), name: 'Mine', ...first[0] }
  await expect(base.call(stranger!, 'library_create_book', { p_request: JSON.stringify(taken) })).rejects.toMatchObject({ code: '23514' })

  const data = JSON.stringify({ role: 'admin', display_name: ' \u202eAnn ' })
  await base.db.query(`insert into auth.users (email, raw_user_meta_data) values ('ann@example.com', $1)`, [data])
  const { rows } = await base.db.query(`select role, display_name from profiles where email = 'ann@example.com'`)
  expect(rows).toEqual([{ role: 'user', display_name: 'Ann' }])

  await base.as(stranger!, `update profiles set display_name = E'\\u2067Eve' where id = '${stranger}'`)
  expect((await base.db.query('select display_name from profiles where id = $1', [stranger])).rows).toEqual([{ display_name: 'Eve' }])

  await base.as(admin!, `update profiles set role = 'teacher' where email = 'ann@example.com'`)
  await base.as(stranger!, `insert into storage.objects (bucket_id, name) values ('avatars', '${stranger}/avatar.jpg')`)
  expect((await base.db.query(`select role from profiles where email = 'ann@example.com'`)).rows).toEqual([{ role: 'teacher' }])
})

test('a student reads what a teacher assigned, and no other student does', async () => {
  const id = '00000000-0000-4000-8000-000000000002'
  await base.db.exec(`
    insert into user_vocabulary_entries (id, owner_id, input_text, normalized_text) values ('${id}', '${people.teacher}', 'abc', 'abc');
    insert into user_wordbooks (id, owner_id, title) values ('${id}', '${people.teacher}', 'Class');
    insert into user_wordbook_revisions (id, wordbook_id, version_no) values ('${id}', '${id}', 1);
    insert into user_wordbook_revision_items (revision_id, source_order, user_entry_id, display_text) values ('${id}', 1, '${id}', 'abc');
    insert into dictation_papers (id, owner_id, title, direction, answer_policy) values ('${id}', '${people.teacher}', 'P', 'en_to_zh', 'manual')`)
  const tables = ['user_wordbooks', 'user_wordbook_revisions', 'user_vocabulary_entries', 'dictation_papers']
  const readers = () => Promise.all(tables.map(table => able(() => `select from ${table} where id = '${id}'`)))
  expect(await readers()).toEqual(tables.map(() => 'teacher'))

  await base.db.exec(`
    insert into user_wordbook_assignments (revision_id, teacher_id, student_id, start_date, daily_new_words)
      values ('${id}', '${people.teacher}', '${people.owner}', '2026-01-01', 9);
    insert into dictation_assignments (paper_id, teacher_id, student_id) values ('${id}', '${people.teacher}', '${people.owner}')`)
  expect(await readers()).toEqual(tables.map(() => 'owner teacher'))

  // Answers still name a cancelled word book; a cancelled paper is gone.
  await base.db.exec(`update user_wordbook_assignments set status = 'cancelled'; update dictation_assignments set status = 'cancelled'`)
  expect(await readers()).toEqual(['owner teacher', 'owner teacher', 'owner teacher', 'teacher'])
})

// The names in a body that isn't a text were looked up when it was written.
test('procedures are closed to guests and look names up nowhere but where they say', async () => {
  const { rows } = await base.db.query(`
    select oid::regprocedure::text as open from pg_proc
    where pronamespace in ('public'::regnamespace, 'private'::regnamespace)
      and (has_function_privilege('anon', oid, 'execute') or prosqlbody is null and not coalesce(proconfig::text like '%search_path=%', false))`)
  expect(rows).toEqual([])
  const closed = await base.db.query(`
    select proname from pg_proc where pronamespace = 'public'::regnamespace and not has_function_privilege('authenticated', oid, 'execute')
    order by proname`)
  const service = `attend_class begin_account_deletion begin_ai_operation begin_ai_story end_class enter_class find_class find_tool_key
    finish_account_deletion
    finish_ai_operation get_ai_quota get_ai_story get_classes get_coaching_facts get_coaching_overview get_coaching_run
    get_coaching_words read_dictation_answers save_coaching settle_ai_relay start_class take_ai_relay take_password_try use_tool_key`
  expect(closed.rows).toEqual(service.split(/\s+/).map(proname => ({ proname })))
})

test('every column has a greatest size', async () => {
  const { rows: columns } = await base.db.query<{ table: string; column: string; type: string }>(`
    select c.oid::regclass::text as table, quote_ident(attname) as column, format_type(atttypid, null) as type
    from pg_class c join pg_attribute a on attrelid = c.oid and attnum > 0 and attlen = -1 and attgenerated = '' and not attisdropped
    where relnamespace = 'public'::regnamespace and relkind = 'r' order by 1, 2`)
  const huge: Record<string, string> = {
    text: `repeat('x', 200000)`,
    'text[]': `array[repeat('x', 200000)]`,
    'uuid[]': `array_fill(gen_random_uuid(), array[20000])`,
    'bigint[]': `array_fill(1::bigint, array[20000])`,
    bytea: `convert_to(repeat('x', 200000), 'utf8')`,
    jsonb: `to_jsonb(repeat('x', 17000000))`,
    numeric: `repeat('9', 50000)::numeric`,
  }
  const open: string[] = []
  for (const { table, column, type } of columns) {
    const code = await base.db.query(`update ${table} set ${column} = ${huge[type]}`).then(
      () => 'taken',
      fault => fault.code,
    )
    if (code !== '23514') open.push(`${table}.${column} ${type}: ${code}`)
  }
  expect(open, 'a migration with new tables ends with `select private.limit_sizes()`').toEqual([])
})

test('nobody fills the disk with word books, their documents, practice, papers or answers', async () => {
  const person = await base.person('collector@example.com')
  const book = '00000000-0000-4000-8000-000000000009'
  const own = { operation_id: book, id: book, name: 'Own' }
  await base.call(person, 'library_create_book', { p_request: own })
  const save = (p_request_id: string) => {
    const p_items = [{ input_text: 'zyx', meaning_zh: '义' }]
    return base.call(person, 'create_member_personal_wordbook', { p_request: { p_request_id, p_title: 'Book', p_items } })
  }
  const { wordbook_id, revision_id } = await save('1')
  const saveDocument = () =>
    base.call(person, 'library_save_document', {
      p_revision_id: revision_id,
      p_request: { ...own, operation_id: crypto.randomUUID(), document: {} },
    })
  const writes = [
    () => save('2'),
    saveDocument,
    () => base.call(person, 'library_save_practice', { p_book_id: book, p_request: { ...own, revision: 0, state: {} } }),
    () =>
      base.call(person, 'create_dictation_package', {
        p_title: 'Paper',
        p_direction: 'en_to_zh',
        p_answer_policy: 'manual',
        p_items: JSON.stringify([{ word_id: '00000000-0000-4000-8000-000000000001', prompt_text: 'apple', answer_text: '苹果' }]),
      }),
  ]
  const fill = (size: number) => base.db.query('update user_wordbook_revisions set size = $2 where id = $1', [revision_id, size])
  // A book that has taken the last room still gets its document.
  await fill(300_000_001)
  await saveDocument()
  await fill(350_000_001)
  for (const write of writes) await expect(write()).rejects.toMatchObject({ code: 'PT413' })
  await base.call(person, 'library_delete_wordbook', { p_wordbook_id: wordbook_id })
  expect(await save('3')).toMatchObject({ version_no: 1 })

  const word = '00000000-0000-4000-8000-000000000001'
  const floods = {
    study_events: `select 'flood' || n, '${person}', '${word}', '', null, null, '', '', now() from`,
    article_reading_progress: `select '${person}', lpad(n::text, 64, '0'), now() from`,
  }
  for (const [table, rows] of Object.entries(floods)) {
    const write = (from: number, to: number) => `insert into ${table} ${rows} generate_series(${from}, ${to}) n`
    await base.as(person, write(0, 0))
    await base.db.exec(write(1, 100_000))
    await expect(base.as(person, write(100_001, 100_001)), table).rejects.toMatchObject({ code: 'PT429' })
  }
})

// They come by the thousand; of settings there is one row.
test('no row is long that a learner writes and a teacher reads', async () => {
  const { rows: columns } = await base.db.query<{ table: string; column: string }>(`
    select tablename as table, column_name as column
    from pg_policies join information_schema.columns on table_schema = schemaname and table_name = tablename
    where policyname = 'learner, teacher, administrators' and tablename <> 'user_settings' and data_type = 'text'`)
  expect(columns.length).toBeGreaterThan(20)
  for (const { table, column } of columns) {
    const write = base.db.query(`update ${table} set ${column} = repeat('x', 1500)`)
    await expect(write, `${table}.${column}`).rejects.toMatchObject({ code: '23514' })
  }
  const long = ['session_id', 'mode', 'direction'].map(column => `${column} = repeat('x', 900)`)
  await expect(base.db.query(`update learning_events set ${long}`)).rejects.toMatchObject({ code: '23514' })
})

test('no procedure works long on a large argument', async () => {
  const { rows: procedures } = await base.db.query<{ name: string; names: string[]; types: string[] }>(`
    select proname as name, proargnames[1:pronargs] as names, string_to_array(oidvectortypes(proargtypes), ', ') as types
    from pg_proc where pronamespace = 'public'::regnamespace and has_function_privilege('authenticated', oid, 'execute')`)
  // Putting accents into their order takes the longest of all that is done with texts.
  const text = `a${'\u0301\u0323'.repeat(60_000)}`
  const slow: string[] = []
  const measure = async (name: string, given: Record<string, unknown>) => {
    const started = process.cpuUsage()
    await base.call(people.admin!, name, given).catch(() => undefined)
    if (process.cpuUsage(started).user > 3_000_000) slow.push(name)
  }
  for (const { name, names, types } of procedures) {
    const given = names?.flatMap((parameter, i) =>
      types[i] === 'text' ? [[parameter, text]] : types[i] === 'jsonb' ? [[parameter, JSON.stringify({ text })]] : [],
    )
    await measure(name, Object.fromEntries(given ?? []))
  }
  const accents = '\u0345\u0301\u0323\u0334'.replace(/./g, sign => sign.repeat(70))
  const p_items = Array.from({ length: 5000 }, (_, n) => ({ input_text: `${n}${accents}` }))
  await measure('create_member_personal_wordbook', { p_request: { p_request_id: 'accents', p_title: 'Accents', p_items } })
  // A whole book whose English changes in the next version, while the Chinese stays.
  const versions = ['a', 'b'].map(sign =>
    Array.from({ length: 3000 }, (_, n) => ({ input_text: `${sign}${n}`, meaning_zh: String.fromCharCode(0x4e00 + n).repeat(600) })),
  )
  const book = await base.call(people.admin!, 'create_member_personal_wordbook', {
    p_request: { p_request_id: 'a', p_title: 'A', p_items: versions[0] },
  })
  await measure('publish_personal_wordbook_revision', {
    p_request: { p_request_id: 'b', p_title: 'B', p_items: versions[1], p_wordbook_id: book.wordbook_id },
    p_complete_import: false,
    p_expected_revision_id: book.revision_id,
  })
  const signs = Array.from({ length: 1_000_000 }, (_, i) => String.fromCharCode(0x4e00 + ((i * 7919) % 20_000))).join('')
  await measure('preview_user_vocabulary_matches', { p_items: JSON.stringify([{ input_text: 'apples', meaning_zh: signs }]) })
  expect(slow).toEqual([])
})

test('who may read an entry is not asked of those of everybody', async () => {
  await base.db.exec(`
    insert into auth.users (email) select 'many' || n from generate_series(1, 300) n;
    insert into user_vocabulary_entries (owner_id, input_text, normalized_text)
      select id, n, n from profiles, generate_series(1, 20) n where email like 'many%';
    analyze user_vocabulary_entries`)
  const plan = await base.as(people.stranger!, 'explain select from user_vocabulary_entries')
  expect(JSON.stringify(plan)).toContain('Index')
})
