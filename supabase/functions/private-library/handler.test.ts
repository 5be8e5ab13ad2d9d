/*
 * Exercises the private library over HTTP as different accounts: books, favourites, notes,
 * practice, reports, settings and speech. Nearly every test goes through `send`, which signs the
 * request, gives a change its operation id and merges the HTTP status into the reply. Many tests
 * send the same operation twice, because a client that lost an answer will repeat it. Tests of
 * favourites take a new account from `library`, while others share `ann`, whose notes and reports
 * add up from test to test. The last test calls the handler directly, with `fetch` replaced.
 */
import { beforeAll, expect, inject, test, vi } from 'vitest'
import { type Account, ask, makeAccount } from '../../../tests/support/accounts.ts'
import privateLibrary from './handler.ts'

/**
 * A value of type `never` fits wherever another type is asked for, so the tests can use a row's
 * fields without describing them.
 */
type Row = Record<string, never>
interface Reply {
  status: number
  item: Row
  items: Row[]
  [field: string]: unknown
}

const id = () => crypto.randomUUID()
const word = (name: string) => ({ content_type: 'word', target_key: name, display_text: name })

/**
 * Every body gets a new `operation_id` unless it brings one, as `body` is spread last. A test that
 * repeats an operation therefore has to fix the id itself. Without an account no `Authorization`
 * is sent.
 */
async function send(who: Account | null, method: string, path: string, body?: object): Promise<Reply> {
  const answer = await fetch(`${inject('backendUrl')}/functions/v1/private-library/v1/${path}`, {
    method,
    headers: { ...(who && { Authorization: `Bearer ${who.session.access_token}` }), 'Content-Type': 'application/json' },
    body: body && JSON.stringify({ operation_id: id(), ...body }),
  })
  // `status` comes last, so that the HTTP status wins over a field of that name in the reply.
  return { ...(await answer.json()), status: answer.status }
}

let ann: Account
let bob: Account
let admin: Account
// Made once for the whole file. The exact lists expected of `ann` count on what earlier tests
// saved: the note `cut`, for instance, is written after the test that lists her notes.
beforeAll(async () => {
  ;[ann, bob, admin] = await Promise.all([makeAccount(), makeAccount(), makeAccount('admin')])
})

/** A new account with a book of its own beside the one that everybody has. */
async function library() {
  const cat = await makeAccount()
  const { items, default_book_id: standard } = await send(cat, 'GET', 'wordbooks')
  expect(items).toMatchObject([{ id: standard, name: '收藏单词', is_system: true, is_default: true, deleted: false }])
  const book = id()
  const made = { id: book, name: ' 考前 ', operation_id: id() }
  // Sends the same object each time, with the same book id and operation id, so that a second call
  // is a true repetition.
  const make = () => send(cat, 'POST', 'wordbooks', made)
  // The spaces around the name are gone in the reply.
  expect(await make()).toMatchObject({ status: 200, item: { id: book, name: '考前' } })
  const change = (action: string, more: object = {}) => send(cat, 'PUT', 'favorites/membership', { ...word('apple'), action, ...more })
  return { cat, standard, book, make, change }
}

test('a book is made once, and no two have the same name', async () => {
  const { cat, book, make } = await library()
  // `library` has already made this book. The repetition is answered like the first request and
  // not refused for the name that now exists.
  expect(await make()).toMatchObject({ status: 200, item: { id: book, name: '考前' } })
  expect(await send(cat, 'POST', 'wordbooks', { id: id(), name: '考前' })).toMatchObject({ status: 400, message: '已存在同名单词本' })
  expect(await send(cat, 'PATCH', `wordbooks/${book}`, { name: '收藏单词' })).toMatchObject({ status: 400, message: '已存在同名单词本' })
  // A book's own name is no duplicate of itself.
  expect(await send(cat, 'PATCH', `wordbooks/${book}`, { name: '考前' })).toMatchObject({ status: 200 })
})

test('favourites move between books, and a change whose answer was lost happens once', async () => {
  const { standard, book, change } = await library()
  const once = { operation_id: id() }
  expect((await change('add', once)).item).toMatchObject({ is_favorite: true, books: [standard], display_text: 'apple' })
  expect((await change('add', { book_id: book, remove_default: true })).item).toMatchObject({ books: [book] })
  // The repeated addition doesn't put the word back into the standard book. It also answers with
  // the present state, `[book]`, and not with the `[standard]` of the first time.
  expect((await change('add', once)).item).toMatchObject({ books: [book] })
  expect(await change('add', { book_id: id() })).toMatchObject({ status: 404, error: 'INVALID_BOOK' })
})

test('with a deleted book its favourites go, and stay as removals', async () => {
  const { cat, standard, book, change } = await library()
  const { item } = await change('add', { book_id: book, remove_default: true })
  // Making it the default first shows that the deletion takes that role away; further down the
  // standard book has it again.
  expect((await send(cat, 'PUT', 'wordbooks/default', { book_id: book })).default_book_id).toBe(book)
  expect((await send(cat, 'PATCH', `wordbooks/${book}`, { deleted: true })).item).toMatchObject({ deleted: true, is_default: false })
  // Renaming a deleted book is answered without an error but changes nothing.
  expect((await send(cat, 'PATCH', `wordbooks/${book}`, { name: 'x' })).item).toMatchObject({ deleted: true, name: '考前' })
  // The favourite is still listed, as a row without books, so that its removal can be seen.
  const all = await send(cat, 'GET', 'favorites?limit=1')
  expect(all.items).toMatchObject([{ target_key: 'apple', is_favorite: false, books: [] }])
  expect(await send(cat, 'GET', `favorites?limit=1&cursor=${all.cursor}`)).toMatchObject({ items: [], cursor: null })
  expect((await send(cat, 'GET', 'wordbooks')).default_book_id).toBe(standard)
  // The removal must bear a later time than the addition. Comparing the texts works because both
  // times are written in the same format.
  const orders = [item, all.items[0]].map(item => (item as unknown as { updated_at: string }).updated_at)
  expect(orders[0]! < orders[1]!).toBe(true)
})

test('nobody sees or changes the books of somebody else', async () => {
  const { standard, change } = await library()
  await change('add')
  expect((await send(bob, 'GET', 'favorites')).items).toEqual([])
  // The book exists, but to another account it is reported as not found.
  expect((await send(bob, 'PATCH', `wordbooks/${standard}`, { name: 'x' })).status).toBe(404)
  expect((await send(null, 'GET', 'favorites')).status).toBe(401)
})

test('a note is saved only on the version that it was built on', async () => {
  const save = (text: string, base_version: unknown, more: object = {}) =>
    send(ann, 'PUT', 'notes/item', { ...word('note'), meaning_zh: '笔记', text, base_version, ...more })
  // A note that was never saved has the version `null`, and that is the base its first save has to
  // name.
  expect((await send(ann, 'GET', 'notes/item?content_type=word&target_key=note')).item).toMatchObject({ text: '', version: null })
  const operation_id = id()
  // The version is the id of the operation that saved it. The second round names `null` again,
  // which is out of date by then, and still succeeds because the operation is known.
  for (const _ of [1, 2]) expect((await save('100%', null, { operation_id })).item).toMatchObject({ text: '100%', version: operation_id })
  // A new operation on the old base is refused, and the reply brings the stored note along.
  expect(await save('other', null)).toMatchObject({ status: 409, error: 'NOTE_VERSION_CONFLICT', remote: { text: '100%' } })
  // This letter takes two UTF-16 units, so 1000 of them have a `length` of 2000: the limit counts
  // characters, not units.
  expect((await save('𝒳'.repeat(1000), operation_id)).status).toBe(200)
  // The base is out of date as well, since the line above saved a new version. The 400 instead of
  // a 409 shows that the length is judged first.
  expect((await save('𝒳'.repeat(1001), operation_id)).status).toBe(400)
  await send(ann, 'PUT', 'notes/item', { ...word('percent'), text: '50% off' })
  const found = async (query: string) => (await send(ann, 'GET', `notes?${query}`)).items.map((note: Row) => note.target_key)
  // The note saved last comes first.
  expect(await found('')).toEqual(['percent', 'note'])
  // `%25` is an encoded percent sign. It has to be searched for as a character: as a wildcard it
  // would find both notes.
  expect(await found('q=%25')).toEqual(['percent'])
  const page = await send(ann, 'GET', 'notes?limit=1')
  expect(await found(`limit=1&cursor=${encodeURIComponent(String(page.cursor))}`)).toEqual(['note'])
  expect((await send(bob, 'GET', 'notes')).items).toEqual([])
})

test('practice of a book goes on from its newest revision only', async () => {
  const { default_book_id: book } = await send(ann, 'GET', 'wordbooks')
  const path = `wordbooks/${book}/practice`
  // Revision 0 stands for practice that was never saved, and the first save has to name it.
  expect(await send(ann, 'GET', path)).toMatchObject({ status: 200, state: null, revision: 0 })
  const first = { state: { index: 1 }, revision: 0, operation_id: id() }
  // The repetition stays at revision 1 instead of making a second one or a conflict.
  for (const _ of [1, 2]) expect(await send(ann, 'PUT', path, first)).toMatchObject({ revision: 1 })
  expect(await send(ann, 'PUT', path, { state: { index: 2 }, revision: 0 })).toMatchObject({ status: 409, error: 'PRACTICE_CONFLICT' })
  expect((await send(bob, 'GET', path)).status).toBe(404)
})

test('a report is answered by an administrator', async () => {
  const operation_id = id()
  // A `word_id` that is no UUID must not keep a report from being accepted.
  const report = { operation_id, word_id: 'no id', word_text: 'apple', feedback_type: 'wrong_meaning', word_snapshot: { word: 'apple' } }
  // The report takes the operation id as its own, which is how the repetition finds it.
  for (const _ of [1, 2]) expect((await send(ann, 'POST', 'feedback', report)).item).toMatchObject({ id: operation_id, status: 'pending' })
  expect((await send(ann, 'GET', 'admin/feedback')).status).toBe(403)
  // Looks for this one report only, since reports of other accounts may be in the list too.
  expect((await send(admin, 'GET', 'admin/feedback')).items).toContainEqual(expect.objectContaining({ id: operation_id }))
  const answer = { status: 'resolved', admin_note: '已更正' }
  expect((await send(ann, 'PATCH', `admin/feedback/${ann.id}/${operation_id}`, answer)).status).toBe(403)
  expect((await send(admin, 'PATCH', `admin/feedback/${ann.id}/${operation_id}`, answer)).item).toMatchObject({ handled_by: admin.id })
  expect((await send(ann, 'GET', 'feedback')).items).toMatchObject([answer])
  expect((await send(ann, 'POST', 'legacy-feedback', { ids: [operation_id], admin: false })).items).toHaveLength(1)
})

test('nobody buries administrators in reports', async () => {
  const eve = await makeAccount()
  // Older than those that other tests look for at the top of the list.
  const created_at = new Date(Date.now() - 3_600_000)
  const report = { user_id: eve.id, word_text: 'apple', feedback_type: 'other' }
  // The service account writes 100 reports straight into the table, so the next one from `eve` is
  // the 101st.
  const rows = Array.from({ length: 100 }, () => ({ ...report, id: id(), created_at }))
  await ask('service', '/rest/v1/word_error_reports', { body: rows })
  expect(await send(eve, 'POST', 'feedback', report)).toMatchObject({ status: 413, error: 'TOO_MANY_REPORTS' })
  // The table itself refuses as well, so going round the function doesn't help.
  await expect(ask(eve, '/rest/v1/word_error_reports', { body: report })).rejects.toThrow('413')
  // The id of a stored report makes this a repetition, which is accepted even at the limit.
  expect((await send(eve, 'POST', 'feedback', { ...report, operation_id: rows[0]!.id })).status).toBe(200)
})

test('a word book is deleted by its owner', async () => {
  const p_request = { p_request_id: id(), p_title: 'Mine', p_items: [{ input_text: 'zyx' }] }
  const book = await ask<Row>(ann, '/rest/v1/rpc/create_member_personal_wordbook', { method: 'POST', body: { p_request } })
  const path = `user-wordbooks/${book.wordbook_id}/delete`
  expect((await send(bob, 'POST', path, {})).status).toBe(403)
  // Deleting again gives the same full answer, though the book is already gone.
  for (const _ of [1, 2])
    expect(await send(ann, 'POST', path, {})).toMatchObject({ owner_id: ann.id, revision_ids: [book.revision_id], cleanup_complete: true })
  // The cleanup was complete, so no deletion is left waiting.
  expect((await send(ann, 'GET', 'user-wordbooks/deletions')).items).toEqual([])
})

test('requests that are too large or make no sense change nothing', async () => {
  expect((await send(ann, 'PATCH', 'settings', { rich_wordbook_prompt: '提示' })).settings).toEqual({ rich_wordbook_prompt: '提示' })
  // 70,000 characters of padding make the body too large, although the favourite itself would be
  // valid.
  expect((await send(ann, 'PUT', 'favorites/membership', { ...word('x'), padding: 'x'.repeat(70_000) })).status).toBe(413)
  expect((await send(ann, 'PUT', 'favorites/membership', { action: 'add' })).status).toBe(400)
  // Half an emoji, and a zero: no database holds them.
  expect((await send(ann, 'PUT', 'notes/item', { ...word('cut'), text: 'a\0b📚\ud83d' })).item).toMatchObject({ text: 'ab📚' })
  expect((await send(ann, 'GET', `rich/${id()}`)).status).toBe(404)
  expect((await send(ann, 'GET', 'nothing')).status).toBe(404)
})

test('favourites of an earlier device bring none back that was removed', async () => {
  const { cat, change } = await library()
  await change('add')
  await change('remove')
  // `apple` was added and removed on the server before this arrives, `old` is unknown there. Only
  // `old` may become a favourite.
  const old = {
    books: [],
    items: [
      { ...word('old'), books: [] },
      { ...word('apple'), books: [] },
    ],
  }
  expect((await send(cat, 'POST', 'legacy/favorites', old)).status).toBe(200)
  const kept = (await send(cat, 'GET', 'favorites')).items.map((item: Row) => [item.target_key, item.is_favorite])
  expect(kept).toEqual([
    ['apple', false],
    ['old', true],
  ])
})

test('an English text is read aloud for whoever is signed in', async () => {
  // Doesn't use `send`, which would try to read the audio as JSON. Without an account it sends a
  // token that belongs to nobody.
  const say = (who: Account | null, body: object) =>
    fetch(`${inject('backendUrl')}/functions/v1/private-library/v1/tts`, {
      method: 'POST',
      headers: { Authorization: `Bearer ${who?.session.access_token ?? 'nobody'}`, 'Content-Type': 'application/json' },
      body: JSON.stringify(body),
    })
  const said = await say(ann, { text: 'abandon', accent: 'en-GB' })
  expect([said.status, said.headers.get('content-type')]).toEqual([200, 'audio/mpeg'])
  expect((await said.arrayBuffer()).byteLength).toBe(Number(said.headers.get('content-length')))
  expect((await say(null, { text: 'abandon', accent: 'en-GB' })).status).toBe(401)
  // Each entry spoils one field of a valid request: too long, blank, with a control character, an
  // accent that isn't English, and no text at all.
  for (const fault of [{ text: 'a'.repeat(601) }, { text: ' ' }, { text: 'a\u0000' }, { accent: 'zh-CN' }, { text: 1 }])
    expect((await say(ann, { text: 'abandon', accent: 'en-GB', ...fault })).status).toBe(400)
})

test('a request that another one has blocked is made again, once', async () => {
  // `40P01` is PostgreSQL's code for a deadlock. A function, because the body of a `Response` can
  // be read only once.
  const blocked = () => Response.json({ code: '40P01' }, { status: 500 })
  // Runs the handler in this process and gives its requests the listed answers in turn. `finally`
  // brings the real `fetch` back even if the handler throws.
  const look = async (...answers: Response[]) => {
    const fetch = vi.spyOn(globalThis, 'fetch').mockImplementation(async () => answers.shift()!)
    const request = new Request('http://x/private-library/v1/settings', { headers: { Authorization: 'Bearer x' } })
    const { status } = await privateLibrary(request, {} as never).finally(() => fetch.mockRestore())
    return status
  }
  expect(await look(blocked(), Response.json({}))).toBe(200)
  // The third answer would succeed but is not asked for: after two deadlocks the failure is passed
  // on.
  expect(await look(blocked(), blocked(), Response.json({}))).toBe(500)
})
