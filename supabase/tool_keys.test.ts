/*
 * Drives the database functions that create, list, revoke, look up and use keys for remote tools,
 * calling them as an owner and a stranger. Both people and the database are made once and shared,
 * so keys left by one test are still there in the next. The tests therefore take separate key
 * numbers, from which label and hash are derived. Limits on content and count are checked by error
 * code or message, speed by CPU time.
 */
import { beforeAll, expect, test } from 'vitest'
import { type Answer, openDatabase } from './testing.ts'

let base: Awaited<ReturnType<typeof openDatabase>>
let [owner, stranger] = ['', '']
beforeAll(async () => {
  base = await openDatabase()
  owner = await base.person('owner@example.com')
  stranger = await base.person('stranger@example.com')
})

/**
 * Gives 64 hex digits, so 10 becomes 63 zeros and an "a", and different numbers give different
 * hashes.
 */
const digest = (n: number) => n.toString(16).padStart(64, '0')
const soon = () => new Date(Date.now() + 3_600_000).toISOString()
const make = (person: string, n: number, changes: object = {}) =>
  base.call(person, 'create_external_api_key', {
    p_label: `Key ${n}`,
    p_key_hash: digest(n),
    p_scopes: ['articles:read'],
    p_expires_at: soon(),
    ...changes,
  })
const labels = async (person: string) =>
  ((await base.call(person, 'list_external_api_keys')).keys as unknown as { label: string }[]).map(key => key.label)
/** What the service of the remote tools learns of a key. */
const find = async (n: number) => {
  const { rows } = await base.db.query<{ key: { user_id: string; scopes: string[] } | null }>('select find_tool_key($1) as key', [
    digest(n),
  ])
  // A missing row would give undefined, which the null checks below would not accept.
  return rows[0]?.key ?? null
}

test('a key opens what it names for its own account, until it is revoked or expires', async () => {
  const key = await make(owner, 1)
  expect(key).toMatchObject({ label: 'Key 1', scopes: ['articles:read'], revoked_at: null })
  expect(JSON.stringify(key)).not.toContain(digest(1))
  // Label and expiry time differ from the first call, yet the first key comes back unchanged: for
  // the same person the hash alone marks a repeat.
  expect(await make(owner, 1, { p_label: 'Again' })).toEqual(key)
  await expect(make(stranger, 1)).rejects.toMatchObject({ code: '23505' })
  expect([await labels(owner), await labels(stranger)]).toEqual([['Key 1'], []])
  expect(await find(1)).toMatchObject({ user_id: owner, scopes: ['articles:read'] })

  expect(await base.call(stranger, 'revoke_external_api_key', { p_key_id: key!.id })).toEqual({ revoked: false })
  expect(await find(1)).not.toBeNull()
  // The two letters just make two rounds: revoking a key again gives the same answer.
  for (const _ of 'ab') expect(await base.call(owner, 'revoke_external_api_key', { p_key_id: key!.id })).toEqual({ revoked: true })
  expect(await find(1)).toBeNull()

  await make(owner, 2)
  await base.db.query(`update tool_keys set expires_at = now() where key_hash = $1`, [digest(2)])
  expect(await find(2)).toBeNull()
})

test('a token whose session has ended makes no key', async () => {
  const left = await base.person('left@example.com')
  await base.db.query('delete from auth.sessions where user_id = $1', [left])
  await expect(make(left, 50)).rejects.toMatchObject({ code: '42501' })
})

test('keys are refused that say too much, too little or are too many', async () => {
  const wrong = [{ p_label: '' }, { p_label: 'x'.repeat(81) }, { p_key_hash: 'ql_1' }, { p_scopes: [] }, { p_scopes: ['articles:delete'] }]
  // Code 23514 is PostgreSQL's check violation. Number 99 is never stored, so no refusal can come
  // from a hash already taken.
  for (const changes of wrong) await expect(make(stranger, 99, changes)).rejects.toMatchObject({ code: '23514' })
  for (let n = 100; n < 120; n += 1) await make(stranger, n)
  await expect(make(stranger, 120)).rejects.toThrow('最多同时使用 20 个密钥')
  // Those that open nothing any more take nobody's place, and the oldest of them leave the list.
  await base.db.query('update tool_keys set revoked_at = now() where user_id = $1', [stranger])
  for (let n = 120; n < 140; n += 1) await make(stranger, n)
  await base.db.query('update tool_keys set revoked_at = now() where user_id = $1', [stranger])
  await make(stranger, 140)
  // Of 20 + 20 + 1 = 41 keys made, 40 are revoked. The list keeps 31, so ten of the revoked ones
  // have left it.
  expect(await labels(stranger)).toHaveLength(31)
})

test('nobody waits for a word while the corrections of all others are read', async () => {
  await make(owner, 200, { p_scopes: ['notes:read'] })
  const book = async (person: string, words: number) => {
    const p_items = Array.from({ length: words }, (_, n) => ({ input_text: `zyx${n}`, meaning_zh: '义' }))
    return base.call(person, 'create_member_personal_wordbook', { p_request: { p_request_id: 'many', p_title: 'Book', p_items } })
  }
  const correct = ({ revision_id }: Answer, from: number, to: number) =>
    base.db.query(
      `insert into user_wordbook_item_corrections (revision_item_id, correction_no, display_text, meaning_zh)
       select id, n, 'zyx', '义' from user_wordbook_revision_items, generate_series($2::int, $3::int) n where revision_id = $1 and source_order = 1`,
      [revision_id, from, to],
    )
  // As the database knows them, all corrections are of one entry: it reads them for each word of a book.
  const theirs = await book(stranger, 1)
  await correct(theirs, 1, 400)
  // Statistics are gathered while there are 400 corrections; the other 1600 come afterwards, so
  // the planner works with outdated numbers.
  await base.db.exec('analyze')
  await correct(theirs, 401, 2000)
  const mine = await book(owner, 300)
  // The book holds zyx0 to zyx299, so "zyx" can be found in it only through this correction of its
  // first entry.
  await correct(mine, 1, 1)

  const started = process.cpuUsage()
  const found = await base.call('service', 'use_tool_key', { p_key_hash: digest(200), p_tool: 'find_word', p_request: '{"word": "zyx"}' })
  expect(found).toMatchObject({ revision_id: mine.revision_id, source_order: 1 })
  // The unit is microseconds: three seconds of user CPU time, to which mere waiting adds nothing.
  expect(process.cpuUsage(started).user).toBeLessThan(3_000_000)
})
