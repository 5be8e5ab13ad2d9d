/*
 * Sends requests to a running backend over HTTP and compares status, headers and JSON with what
 * clients of the interface expect. Before the tests a learner account is made, and two sources
 * with three sentences are written with service rights; the reading tests look only at those rows,
 * while the writing and procedure tests use the learner's own. The last test needs its own tables
 * and small limits, so it opens a separate database and calls the request handler directly,
 * without HTTP.
 */
import { rmSync } from 'node:fs'
import { beforeAll, describe, expect, inject, onTestFinished, test } from 'vitest'
import { type Account, ask, makeAccount } from '../../tests/support/accounts.ts'
import { copyDatabase } from '../database/data.ts'
import { openDatabase } from '../database/database.ts'
import { readSchema } from '../database/schema.ts'
import type { Call, Refusal } from '../http.ts'
import { readCatalogue } from './catalogue.ts'
import { createRest } from './rest.ts'

const id = () => crypto.randomUUID()
/**
 * The space and the double quotes make each filter on this value depend on correct encoding, and
 * the random id keeps these rows apart from others in the same database.
 */
const scope = `scope "${id()}"`
/**
 * Sorted, so that position in the list equals position under `order=id`; the expected rows below
 * rely on it.
 */
const sources = [id(), id()].sort()
const sentences = [id(), id(), id()].sort()
let learner: Account

/**
 * Unlike `ask`, whose result the tests compare as the bare body, this keeps the status and the
 * Content-Range header, and it is used for refusals too. It reads `learner` when called, so it
 * works only after `beforeAll`.
 */
async function raw(
  path: string,
  { method = 'GET', headers = {}, body }: { method?: string; headers?: Record<string, string>; body?: string } = {},
) {
  // The given headers are spread last, so a test can replace a default one.
  const all = {
    apikey: inject('publishableKey'),
    Authorization: `Bearer ${learner.session.access_token}`,
    'Content-Type': 'application/json',
    ...headers,
  }
  const answer = await fetch(inject('backendUrl') + path, { method, headers: all, body })
  const text = await answer.text()
  // A 204 or the answer to HEAD has no text, which `JSON.parse` would throw on; it becomes null.
  return { status: answer.status, range: answer.headers.get('content-range'), body: text ? JSON.parse(text) : null }
}

beforeAll(async () => {
  learner = await makeAccount()
  // Only the first source has a name, and only it gets sentences below. The second therefore
  // serves both the `is.null` filter and the embedded list that must come back as `[]`.
  const example_sources = sources.map((source, i) => ({ id: source, exam_scope: scope, display_name: i ? null : 'First' }))
  await ask('service', '/rest/v1/exam_example_sources', { body: example_sources })
  // Each text holds characters that mean something in a filter or a pattern: comma and
  // parentheses, double quotes, the percent sign.
  const texts = ['One, (two).', 'Say "no".', '100% sure']
  // `sentence_zh` is the row's index as text, so an expected answer can be written as a list of
  // numbers.
  const rows = sentences.map((sentence, i) => ({ id: sentence, source_id: sources[0], sentence_en: texts[i], sentence_zh: `${i}` }))
  await ask('service', '/rest/v1/exam_sentences', { body: rows })
})

describe('reading', () => {
  // Filled in only when a test runs, so the test titles show the placeholders and not random ids.
  const at = (text: string) => text.replaceAll('$scope', encodeURIComponent(scope)).replaceAll('$source', sources[0]!)
  const own = 'exam_sentences?source_id=eq.$source&order=id&select=sentence_zh'
  const numbers = (...list: number[]) => list.map(n => ({ sentence_zh: `${n}` }))
  // Stars in a pattern become percent signs, so `*25*` looks for the digits 25, which no text has.
  // In the `or` row, 0 matches by its number and 1 by the nested `and`; the quoted `x,y)` must
  // stay one value and matches nothing. The negated `and` covers rows 0 and 1, which leaves 2. An
  // `!inner` relation drops the outer rows for which nothing is found, hence the empty list for
  // number 7.
  test.each<[path: string, rows: unknown]>([
    [own, numbers(0, 1, 2)],
    [`${own}&limit=1&offset=1`, numbers(1)],
    ['exam_sentences?source_id=eq.$source&order=sentence_zh.desc.nullslast,id&select=zh:sentence_zh&limit=2', [{ zh: '2' }, { zh: '1' }]],
    [`${own}&sentence_en=eq.One%2C%20(two).`, numbers(0)],
    [`${own}&sentence_en=in.(%22One%2C%20(two).%22,%22Say%20%5C%22no%5C%22.%22)`, numbers(0, 1)],
    [`${own}&sentence_en=not.in.(%22One%2C%20(two).%22)`, numbers(1, 2)],
    [`${own}&sentence_en=like.*25*`, []],
    [`${own}&sentence_en=ilike.*SURE`, numbers(2)],
    [`${own}&sentence_zh=gt.0&sentence_zh=lte.1`, numbers(1)],
    [`${own}&sentence_zh=neq.1`, numbers(0, 2)],
    [`${own}&or=(sentence_zh.eq.0,and(sentence_zh.gte.1,sentence_en.like.Say*),sentence_en.eq.%22x,y)%22)`, numbers(0, 1)],
    [`${own}&not.and=(sentence_zh.lt.2,sentence_en.not.is.null)`, numbers(2)],
    ['exam_example_sources?exam_scope=eq.$scope&display_name=is.null&select=display_name', [{ display_name: null }]],
    [
      'exam_example_sources?exam_scope=eq.$scope&order=id&select=name:display_name,texts:exam_sentences(sentence_zh)&texts.order=id.desc&texts.limit=2',
      [
        { name: 'First', texts: numbers(2, 1) },
        { name: null, texts: [] },
      ],
    ],
    ['exam_example_sources?exam_scope=eq.$scope&select=display_name,exam_sentences!inner(id)&exam_sentences.sentence_zh=eq.7', []],
    [
      'exam_sentences?source_id=eq.$source&limit=1&select=source:exam_example_sources!inner(display_name)&source.exam_scope=eq.$scope',
      [{ source: { display_name: 'First' } }],
    ],
  ])('%s', async (path, rows) => {
    expect(await ask(learner, `/rest/v1/${at(path)}`)).toEqual(rows)
  })

  test('a part of the rows, and how many there are', async () => {
    const path = `/rest/v1/${at(own)}`
    // Range 1-2 means offset 1 and limit 2. Two of three rows are fewer than the total, hence 206.
    expect(await raw(path, { headers: { Range: '1-2', Prefer: 'count=exact' } })).toEqual({
      status: 206,
      range: '1-2/3',
      body: numbers(1, 2),
    })
    // The count ignores the limit: no row comes back, so there is no range to name, yet the total
    // is still 3.
    expect(await raw(`${path}&limit=0`, { headers: { Prefer: 'count=exact' } })).toMatchObject({ range: '*/3', body: [] })
    // No count was asked for, so the total is a star.
    expect(await raw(path, { method: 'HEAD' })).toEqual({ status: 200, range: '0-2/*', body: null })
  })
})

test('writing', async () => {
  const path = '/rest/v1/user_settings?on_conflict=user_id'
  const merge = { Prefer: 'resolution=merge-duplicates,return=representation' }
  // Sends a list of one record that belongs to the learner, so that repeated calls meet the same
  // `user_id`.
  const write = (row: object, headers: Record<string, string>) =>
    raw(`${path}&select=daily_new_words,theme_key`, { method: 'POST', headers, body: JSON.stringify([{ user_id: learner.id, ...row }]) })
  expect(await write({ daily_new_words: 5, theme_key: 'a' }, merge)).toMatchObject({
    status: 201,
    body: [{ daily_new_words: 5, theme_key: 'a' }],
  })
  // Merging sets only the fields that were sent: the theme stays `a`.
  expect(await write({ daily_new_words: 6 }, merge)).toMatchObject({ body: [{ daily_new_words: 6, theme_key: 'a' }] })
  // Answers 201 although the existing row is kept; the last line of this test still finds 6, not
  // 7.
  expect(await write({ daily_new_words: 7 }, { Prefer: 'resolution=ignore-duplicates,return=minimal' })).toMatchObject({
    status: 201,
    body: null,
  })
  // Without a resolution the statement has no conflict clause, and the unique key refuses the
  // second row.
  expect(await write({ daily_new_words: 7 }, {})).toMatchObject({ status: 409, body: { code: '23505' } })
  const own = `/rest/v1/user_settings?user_id=eq.${learner.id}`
  // The quote must arrive as part of a bound value. If it ended a string in the statement, the
  // stored theme would differ from the text sent.
  expect(await raw(own, { method: 'PATCH', body: '{"theme_key":"b\' or 1=1 --"}' })).toMatchObject({ status: 204, body: null })
  expect(await ask(learner, `${own}&select=daily_new_words,theme_key`)).toEqual([{ daily_new_words: 6, theme_key: "b' or 1=1 --" }])
})

test('procedures', async () => {
  const rows = [{ kind: 'self', data: { role: 'user' } }]
  expect(await ask(learner, '/rest/v1/rpc/get_teaching_relationship_rows', { body: { p_offset: 0, p_limit: 9 } })).toEqual(rows)
  const inAddress = '/rest/v1/rpc/get_teaching_relationship_rows?p_offset=0&p_limit=9&select=kind'
  // `p_offset` and `p_limit` go to the procedure, while `kind`, `order`, `limit` and `offset` work
  // on the rows it returns.
  expect(await ask(learner, `${inAddress}&kind=eq.self&order=kind&limit=5&offset=0`)).toEqual([{ kind: 'self' }])
  expect(await ask(learner, '/rest/v1/rpc/get_learning_history_reset', { body: {} })).toEqual({ reset_at: null })
  expect(await ask(learner, '/rest/v1/rpc/get_unmatched_learning_items', { body: { p_entry_ids: [id(), id()] } })).toEqual([])
})

// The numbers lie beyond the limits of the handler: 100 conditions against 60, 2000 listed values
// against 1000, five embedded relations against four. The 1001 empty records are refused by their
// number, before their fields are looked at. `constructor` is a name that plain objects inherit,
// so an operator must not be found through the prototype.
test.each<[what: string, status: number, code: string, path: string, init?: Parameters<typeof raw>[1]]>([
  ['an unknown table', 404, 'PGRST205', 'nothing'],
  ['a table of another schema', 404, 'PGRST205', 'auth.users'],
  ['an unknown column', 400, '42703', 'words?select=lemma,nothing'],
  ['an unknown column in a filter', 400, '42703', 'words?id%22%3B--=eq.1'],
  ['an unknown operator', 400, 'PGRST100', 'words?lemma=constructor.1'],
  ['a regular expression', 400, 'PGRST100', 'words?lemma=match.a'],
  ['a full-text search', 400, 'PGRST100', 'words?lemma=plfts.a'],
  ['a value of the wrong type', 400, '22P02', 'words?id=eq.1'],
  ['a hundred conditions', 400, 'PGRST100', `words?${'lemma=ilike.*a*&'.repeat(100)}`],
  ['a list without end', 400, 'PGRST100', `words?lemma=in.(${'a,'.repeat(2000)})`],
  ['a broken list', 400, 'PGRST100', 'words?lemma=in.(a'],
  ['a broken limit', 400, 'PGRST100', 'words?limit=-1'],
  ['an unknown relation', 400, 'PGRST200', 'words?select=profiles(id)'],
  ['a relation within itself', 400, 'PGRST200', 'wordbooks?select=wordbook_entries(wordbooks(wordbook_entries(word_id)))'],
  ['a relation many times', 400, 'PGRST200', `wordbooks?select=${[1, 2, 3, 4, 5].map(n => `a${n}:wordbook_entries(word_id)`)}`],
  ['an unknown procedure', 404, 'PGRST202', 'rpc/nothing', { method: 'POST', body: '{}' }],
  ['an unknown parameter', 404, 'PGRST202', 'rpc/get_learning_history_reset', { method: 'POST', body: '{"p_x":1}' }],
  ['a field without a column', 400, 'PGRST204', 'user_settings', { method: 'POST', body: '{"nothing":1}' }],
  ['rows with different fields', 400, 'PGRST102', 'user_settings', { method: 'POST', body: '[{"user_id":1},{"theme_key":1}]' }],
  ['rows by the thousand', 413, 'PGRST102', 'user_settings', { method: 'POST', body: `[${'{},'.repeat(1000)}{}]` }],
  ['a broken body', 400, 'PGRST102', 'user_settings', { method: 'POST', body: '{' }],
  ['a change of everything', 400, '21000', 'user_settings', { method: 'PATCH', body: '{"theme_key":"a"}' }],
  ['a missing right', 403, '42501', 'words', { method: 'POST', body: '{"lemma":"a"}' }],
])('%s is refused', async (_what, status, code, path, init) => {
  expect(await raw(`/rest/v1/${path}`, init)).toMatchObject({ status, body: { code, message: expect.any(String) } })
})

test('what the hosted service would cut off or refuse fails here as well', async () => {
  const folder = await copyDatabase({ ...readSchema('/nowhere'), migrations: [], seed: [] })
  const db = await openDatabase(folder, { durable: false })
  // Registered right after opening, so the folder goes even when an expectation fails, and only
  // after the database has let go of it.
  onTestFinished(() => db.close().finally(() => rmSync(folder, { recursive: true, force: true })))
  await db.script(`
    create table books (id int primary key);
    create table words (id int primary key, book int references books);
    insert into books values (1);
    insert into words select n, 1 from generate_series(1, 9) n;
    create function add_word() returns void language sql as 'insert into words values (10, 1)';
    create function read_words() returns void language plpgsql stable as 'begin perform add_word(); end';
    create function wait() returns bigint language sql as 'select count(*) from generate_series(1, 1000000000)';
    create function wait_longer() returns bigint language sql set statement_timeout = '2min' as 'select count(*) from generate_series(1, 1000)'`)
  // Read after the script, because the catalogue has to contain the tables and functions made
  // there.
  const catalogue = await readCatalogue(db)
  const settings = { maxRows: 5, minimumPasswordLength: 6, openFunctions: new Set<string>() }
  // Turns both outcomes into plain values: the parsed body on success, status and code on a
  // refusal. `patience` multiplies the time limits.
  const call = (method: string, path: string, query = '', patience = 20) => {
    const request = { method, path: `/rest/v1/${path}`, query: new URLSearchParams(query), headers: {}, body: Buffer.from('{}') }
    return createRest(
      db,
      catalogue,
      settings,
      patience,
    )(request as unknown as Call, { role: 'anon', claims: {} }).then(
      ({ body }) => JSON.parse(String(body)),
      ({ status, body }: Refusal) => [status, (body as { code: string }).code],
    )
  }
  // The book has nine words, but `maxRows` is 5 and holds for embedded lists too.
  expect((await call('GET', 'books', 'select=words(id)'))[0].words).toHaveLength(5)
  // `read_words` is declared stable but inserts through another function. A read-only transaction
  // stops that, even for a POST.
  expect(await call('POST', 'rpc/read_words')).toEqual([405, '25006'])
  // A guest has 3000 ms; a third of that leaves one second, far too little to count a billion
  // rows.
  expect(await call('POST', 'rpc/wait', '', 1 / 3)).toEqual([500, '57014'])
  // Only the function with its own `statement_timeout` has a limit here: two minutes, in
  // milliseconds.
  expect([...catalogue.procedures.values()].flatMap(({ name, limit }) => (limit ? [[name, limit]] : []))).toEqual([
    ['wait_longer', 120_000],
  ])
  // The `where true` belongs to the outer select, so the delete itself has no condition and the
  // script must fail.
  const unbounded = `create function empty() returns void language sql as 'with gone as (delete from words returning id) select from gone where true'`
  await expect(db.script(unbounded)).rejects.toMatchObject({ code: '21000' })
})
