/*
 * Drives the word book and note tools through a connected client, with keys of differing rights,
 * and looks at the backend to see what was really kept. `ask` and `rpc` prepare and inspect data
 * directly, while `call` goes through a tool and gives its result or, when refused, the error code
 * as plain text. The three accounts are made once and shared by the tests. Within a test,
 * revisions and versions from one answer go into later calls, so the order of steps matters.
 */
import { beforeAll, expect, test } from 'vitest'
import { digest } from '../server/tokens.ts'
import { type Account, ask, makeAccount } from '../tests/support/accounts.ts'
import { connect, makeKey } from './client.fixture.ts'

const READ = 'wordbooks:read'
const WRITE = 'wordbooks:write'
const NOTES = ['notes:read', 'notes:write']

let learner: Account
let teacher: Account
let stranger: Account
beforeAll(async () => {
  ;[learner, teacher, stranger] = await Promise.all([makeAccount('student'), makeAccount('teacher'), makeAccount()])
  await ask('service', '/rest/v1/teacher_student_assignments', { body: { teacher_id: teacher.id, student_id: learner.id } })
})

interface Saved {
  wordbook_id: string
  revision_id: string
}
const rpc = <T>(account: Account | 'service', name: string, body: object) => ask<T>(account, `/rest/v1/rpc/${name}`, { body })
const book = (p_title: string, ...texts: string[]) => ({
  p_request_id: crypto.randomUUID(),
  p_title,
  p_description: '',
  p_source_type: 'pasted_pairs',
  p_items: texts.map(input_text => ({ input_text, meaning_zh: '意思' })),
})
const personal = (account: Account, title: string) =>
  rpc<Saved>(account, 'create_member_personal_wordbook', { p_request: book(title, 'zyx', 'wvu') })
const teaching = (title: string) => rpc<Saved>(teacher, 'create_and_publish_teacher_wordbook', book(title, 'zyx', 'wvu'))
const operationId = () => crypto.randomUUID()

test('a key opens exactly its rights, of the own books and those that are given', async () => {
  const [own, given, theirs, taught] = await Promise.all([
    ...[personal(learner, 'Own'), teaching('Given'), personal(stranger, 'Theirs'), personal(learner, 'Taught')],
  ])
  // As a teacher has it for a class.
  await ask('service', `/rest/v1/user_wordbooks?id=eq.${taught.wordbook_id}`, { method: 'PATCH', body: { audience: 'teacher' } })
  const assignment = { p_revision_id: given.revision_id, p_student_ids: [learner.id], p_start_date: '2026-01-01' }
  await rpc(teacher, 'assign_teacher_wordbook', assignment)
  // The word has a note before any tool runs, so reads find something and a save without a version
  // must end in a conflict.
  await rpc(learner, 'library_save_note', {
    p_request: { operation_id: operationId(), content_type: 'word', target_key: 'apple', text: 'secret', base_version: null },
  })
  const books = { own, given, theirs, taught }

  const read = (book: Saved) => ({ wordbookId: book.wordbook_id })
  // Each book holds wvu, so a refusal comes from the book or the key, not from a missing entry. A
  // new operation id keeps one call from replaying another.
  const change = (book: Saved) => ({ ...read(book), expectedRevision: book.revision_id, operationId: operationId(), remove: ['wvu'] })
  const note = () => ({ operationId: operationId(), word: 'apple', text: 'x' })
  const no = 'SCOPE_REQUIRED'
  /** What becomes of a call with each key, for each of the books. */
  const table: [tool: string, given: (book: Saved) => object, outcomes: Record<string, string>][] = [
    ['list_wordbooks', () => ({}), { [READ]: 'done', [WRITE]: no, other: no }],
    ['get_wordbook', read, { [READ]: 'done done WORDBOOK_NOT_FOUND', [WRITE]: no, other: no }],
    [
      'create_wordbook',
      () => ({ operationId: operationId(), title: 'New', entries: [{ text: 'zyx', meaning: '意思' }] }),
      { [READ]: no, [WRITE]: 'done', other: no },
    ],
    [
      'update_wordbook',
      change,
      { [READ]: no, [WRITE]: no, [`${READ} ${WRITE}`]: 'done WORDBOOK_READ_ONLY WORDBOOK_READ_ONLY WORDBOOK_READ_ONLY', other: no },
    ],
    ['find_word_notes', () => ({ query: 'secret' }), { 'notes:read': 'done', 'notes:write': no, [`${READ} ${WRITE}`]: no }],
    ['get_word_note', () => ({ word: 'apple' }), { 'notes:read': 'done', 'notes:write': no, [`${READ} ${WRITE}`]: no }],
    ['save_word_note', note, { 'notes:read': no, 'notes:write': 'NOTE_VERSION_CONFLICT', [`${READ} ${WRITE}`]: no }],
    [
      'save_word_note',
      () => ({ ...note(), expectedVersion: operationId() }),
      { 'notes:write': no, [NOTES.join(' ')]: 'NOTE_VERSION_CONFLICT' },
    ],
  ]
  const keys = new Map<string, Awaited<ReturnType<typeof connect>> & { key: string }>()
  // Rows run one after the other on the same data. The create row leaves four books named New, one
  // for each pass, which are filtered out below.
  for (const [tool, arguments_, outcomes] of table) {
    for (const [scopes, expected] of Object.entries(outcomes)) {
      if (!keys.has(scopes)) {
        const rights = scopes === 'other' ? [...NOTES, 'articles:read', 'articles:write'] : scopes.split(' ')
        const { key } = await makeKey(learner, ...rights)
        keys.set(scopes, { key, ...(await connect(key)) })
      }
      const { call, client } = keys.get(scopes)!
      const found: string[] = []
      for (const book of Object.values(books)) {
        const told = await call(`quillora_${tool}`, arguments_(book))
        found.push(typeof told === 'string' ? told : 'done')
        // A key that may only write must not learn the text of a note, not even from the conflict
        // that its save meets.
        if (scopes === 'notes:write') expect(JSON.stringify(told)).not.toContain('secret')
      }
      const wanted = expected.split(' ')
      // A book without an outcome of its own takes the first one. For get_wordbook the three words
      // cover own, given and theirs; taught has no fourth word and falls back to done.
      expect(found, `${tool} with ${scopes}`).toEqual(Object.keys(books).map((_, i) => wanted[i] ?? wanted[0]))
      const listed = (await client.listTools()).tools.some(({ name }) => name === `quillora_${tool}`)
      // Tools that a key can't use are not listed. A save that replaces a note is the exception:
      // notes:write opens the tool itself, and the refusal comes from the expectedVersion among
      // the arguments, so the tool is listed although the outcome is SCOPE_REQUIRED.
      expect(listed, `${tool} with ${scopes}`).toBe(expected !== no || (tool === 'save_word_note' && scopes === 'notes:write'))
    }
  }

  const { items } = await keys.get(READ)!.call('quillora_list_wordbooks')
  const kinds = (items as { title: string; kind: string }[]).filter(({ title }) => title !== 'New').map(({ title, kind }) => [title, kind])
  expect(kinds.sort()).toEqual([
    ['Given', 'assigned'],
    ['Own', 'personal'],
    ['Taught', 'teacher'],
  ])

  // The backend guards by itself, and answers nobody but the service.
  const { key } = keys.get(WRITE)!
  // Asked directly, past the tools, with the digest of the key instead of the key. The learner
  // owns this book, so the first refusal must come from the missing read right.
  const direct = { p_key_hash: digest(key), p_tool: 'get_wordbook', p_request: { wordbookId: own.wordbook_id, offset: 0 } }
  await expect(rpc('service', 'use_tool_key', direct)).rejects.toThrow('SCOPE_REQUIRED')
  await expect(rpc(learner, 'use_tool_key', direct)).rejects.toThrow('permission denied')
  await expect(rpc('service', 'use_tool_key', { ...direct, p_key_hash: digest('no') })).rejects.toThrow('KEY_INVALID')
})

test('a book is read in pages and changed entry by entry, with its corrections, its document and all that was learned of it', async () => {
  const { key } = await makeKey(learner, READ, WRITE)
  const { call } = await connect(key)
  // The first letter runs fastest: 0 gives aa, 1 gives ba, 2 gives ca and 26 gives ab. So zyx ba
  // and zyx ca below are the second and third numbered entries.
  const number = (i: number) => String.fromCharCode(97 + (i % 26), 97 + Math.floor(i / 26))
  const entries = Array.from({ length: 600 }, (_, i) => ({ text: `zyx ${number(i)}`, meaning: `第${i}个“生词”` }))
  // Of the 602 entries sent, the last repeats the second and is dropped, which leaves 601.
  const made = { operationId: operationId(), title: '论文', entries: [{ text: 'abilities', meaning: '能力' }, ...entries, entries[0]] }
  const first = await call('quillora_create_wordbook', made)
  expect(first).toMatchObject({ itemCount: 601 })
  expect(await call('quillora_create_wordbook', made)).toEqual({ ...first, replayed: true })
  expect(await call('quillora_create_wordbook', { ...made, title: '别的' })).toBe('OPERATION_CONFLICT')
  // The operation id has been used already, yet the answer is INVALID_INPUT and not a conflict,
  // because the arguments are checked before the backend sees the operation. Even null gets this
  // answer instead of breaking the call.
  for (const wrong of [{ text: '1st', meaning: '第一' }, { text: 'first', meaning: 'first' }, { text: 'first' }, null]) {
    expect(await call('quillora_create_wordbook', { ...made, entries: [wrong] })).toBe('INVALID_INPUT')
  }

  const { wordbookId, revisionId } = first
  const found: object[] = []
  // The last page leaves nextOffset out, which ends the loop. Naming the revision keeps the pages
  // to one state of the book.
  for (let offset: number | undefined = 0; offset !== undefined; ) {
    const page = await call('quillora_get_wordbook', { wordbookId, revisionId, offset })
    found.push(...page.items)
    offset = page.nextOffset
  }
  expect(found).toEqual([made.entries[0], ...entries])

  interface Item {
    [name: string]: unknown
  }
  const items = async (revision: string) =>
    (await rpc<{ items: Item[] }>(learner, 'read_user_wordbook_page', { p_wordbook_id: wordbookId, p_revision_id: revision })).items
  const before = await items(revisionId)
  expect(before[0]).toMatchObject({ official_text: 'ability', match_status: 'inflection' })
  const document = { entries: [{ lemma: 'abilities' }, ...entries.map(({ text }) => ({ lemma: text }))] }
  await rpc(learner, 'library_save_document', { p_revision_id: revisionId, p_request: { operation_id: operationId(), document } })

  const change = (more: object) => ({ wordbookId, expectedRevision: revisionId, operationId: operationId(), ...more })
  expect(await call('quillora_update_wordbook', change({ remove: ['nobody'] }))).toBe('ENTRY_NOT_FOUND')
  const corrected = await call('quillora_update_wordbook', change({ correct: [{ text: 'ZYX aa', newText: 'zyx one', meaning: '一' }] }))
  // A correction ignores the case of letters in finding its entry and keeps the revision id, so
  // the next change may still expect the first revision.
  expect(corrected).toMatchObject({ revisionId, corrected: 1 })
  // After the correction zyx one is already in the book and is skipped, so only wvu counts as
  // added. With two removed, 601 + 1 - 2 makes 600.
  const renewal = change({
    add: [
      { text: 'zyx one', meaning: '一' },
      { text: 'wvu', meaning: '新' },
    ],
    remove: ['abilities', 'zyx ba'],
  })
  const renewed = await call('quillora_update_wordbook', renewal)
  expect(renewed).toMatchObject({ itemCount: 600, added: 1, removed: 2 })
  // The book has moved past the expected revision, but a repeated operation still gets its old
  // answer. A new operation with that revision is refused.
  expect(await call('quillora_update_wordbook', renewal)).toEqual({ ...renewed, replayed: true })
  expect(await call('quillora_update_wordbook', change({ remove: ['wvu'] }))).toBe('WORDBOOK_REVISION_CONFLICT')

  const after = await items(renewed.revisionId)
  // Items 0 and 2 of the first revision are gone, so items 1 and 3 move up. Their entry ids stay,
  // even through the correction.
  expect(after.slice(0, 2)).toMatchObject([
    { display_text: 'zyx one', original_display_text: 'zyx aa', correction_count: 1, user_entry_id: before[1]!.user_entry_id },
    { display_text: 'zyx ca', user_entry_id: before[3]!.user_entry_id },
  ])
  const kept = await rpc<{ document: typeof document }>(learner, 'library_get_document', { p_revision_id: renewed.revisionId })
  expect(kept.document.entries.slice(0, 2)).toEqual([{ lemma: 'zyx aa' }, { lemma: 'zyx ca' }])
  // Two of 601 entries were removed, which leaves places 0 to 598. The added word therefore stands
  // at 599, with nothing behind it.
  expect(kept.document.entries.slice(599)).toEqual([{ lemma: 'wvu', senses: [{ meaning_zh: '新' }] }])

  // What was learned from an earlier revision is told as the book has it now.
  const p_entry_id = before[3]!.user_entry_id
  const p_payload = { first_attempt_correct: false, progress: { review_count: 1 } }
  // The answer names the first revision although the book has a newer one; the entry id of zyx ca
  // is the same in both.
  const answer = { p_event_id: crypto.randomUUID(), p_entry_id, p_session_id: 's', p_payload, p_revision_id: revisionId }
  await rpc(learner, 'submit_user_vocabulary_answer', answer)
  await call('quillora_update_wordbook', change({ expectedRevision: renewed.revisionId, correct: [{ text: 'zyx ca', meaning: '改' }] }))
  expect(await rpc(learner, 'get_unmatched_learning_items', { p_entry_ids: [p_entry_id] })).toMatchObject([{ meaning_zh: '改' }])
})

test('notes belong to the words that the page keeps them of, and nobody writes over one that they have not read', async () => {
  const [writer, editor] = await Promise.all([makeKey(learner, WRITE, 'notes:write'), makeKey(learner, ...NOTES)])
  const [{ call: write }, { call }] = [await connect(writer.key), await connect(editor.key)]
  const save = (word: string, more: object = {}) => ({ operationId: operationId(), word, text: `${word} 的原句`, ...more })
  expect(await write('quillora_save_word_note', save('qponm'))).toBe('WORD_NOT_FOUND')
  // fromCharCode drops the fraction of i / 26, so the names run from qponm aa to qponm az, then
  // from qponm ba to qponm bd. They are in alphabetical order, as the last comparison needs.
  const words = Array.from({ length: 30 }, (_, i) => `qponm ${String.fromCharCode(97 + i / 26, 97 + (i % 26))}`)
  const entries = [{ text: 'abilities', meaning: '能力' }, ...words.map(text => ({ text, meaning: '意思' }))]
  // Some clients send a list as text.
  await write('quillora_create_wordbook', { operationId: operationId(), title: '笔记', entries: JSON.stringify(entries) })

  // As clients do it that make all calls of one reply at once.
  const saved = await Promise.all(['abilities', ...words].map(word => write('quillora_save_word_note', save(word))))
  expect(saved[0]).toMatchObject({ noteId: 'word:ability' })
  expect(new Set(saved.map(({ noteId }) => noteId)).size).toBe(31)
  // The note saved for abilities is kept under ability, so this second save without a version
  // meets it.
  expect(await write('quillora_save_word_note', save('ability'))).toBe('NOTE_VERSION_CONFLICT')
  const [phrase] = await ask<{ display: string; phrase_key: string }[]>('service', '/rest/v1/phrases?select=display,phrase_key&limit=1')
  expect((await write('quillora_save_word_note', save(phrase!.display))).noteId).toBe(`phrase:${phrase!.phrase_key}`)

  const { noteId, version, text } = await call('quillora_get_word_note', { word: 'ability' })
  expect([noteId, text]).toEqual(['word:ability', 'abilities 的原句'])
  const change = save(noteId, { text: '改过', expectedVersion: version })
  // Replacing a note takes the right to read as well as to write. The refusal doesn't use up the
  // operation id: the editor sends the very same change next and succeeds.
  expect(await write('quillora_save_word_note', change)).toBe('SCOPE_REQUIRED')
  const changed = await call('quillora_save_word_note', change)
  expect(await call('quillora_save_word_note', change)).toEqual({ ...changed, replayed: true })
  expect(await call('quillora_save_word_note', { ...change, operationId: operationId() })).toBe('NOTE_VERSION_CONFLICT')

  const found: string[] = []
  for (let cursor: string | undefined = ''; cursor !== undefined; ) {
    const page: { items: { word: string }[]; nextCursor?: string } = await call('quillora_find_word_notes', { query: 'qponm', cursor })
    found.push(...page.items.map(({ word }) => word))
    cursor = page.nextCursor
  }
  // The listing goes by time, so the words are sorted before they are compared.
  expect(found.sort()).toEqual(words)
})
