/*
 * Runs the article store against the browser's IndexedDB, with two accounts to show that neither
 * reaches the other's articles. The tests follow a record through its revisions: a write counts
 * the revision up, and one that expects an older revision is refused. Operations from outside
 * leave a receipt under account and operation id, which answers a repeated call in place of a
 * second write. As the database outlives a test, both accounts are emptied before each one.
 */
import { beforeEach, expect, test } from 'vitest'
import { clearOwner, get, getImportOperation, importOnce, list, remove, save, toggleFavorite, updateOnce } from './store.ts'

const ANNA = 'anna'
const BEN = 'ben'
/**
 * In capitals on purpose: the store lowers the id before checking and keeping it, as the first
 * import below expects.
 */
const operationId = '6F9619FF-8B86-4011-B42D-00C04FC964FF'
/**
 * The store checks only the form, 64 lower-case hex digits, and compares it with the receipt's
 * hash. It is never worked out from the content, so the tests can vary the two separately.
 */
const payloadHash = 'a'.repeat(64)

beforeEach(async () => {
  for (const owner of [ANNA, BEN]) await clearOwner(owner)
})

test('an article is kept for its account only, favourites first', async () => {
  const first = await save(ANNA, { content: '## Title: **A fox**\nIt ran.' })
  expect(first).toMatchObject({ title: 'A fox', sourceType: 'manual', revision: 1, excerpt: '## Title: **A fox** It ran.' })
  // Both saves may fall into the same millisecond; the explicit time makes “Two” the later one for
  // certain.
  await save(ANNA, { content: 'Two', createdAt: 5, updatedAt: first.updatedAt + 1 })
  expect((await list(ANNA)).map(({ title }) => title)).toEqual(['Two', 'A fox'])
  await toggleFavorite(ANNA, first.id)
  expect((await list(ANNA))[0]).toMatchObject({ title: 'A fox', favorite: true, revision: 2 })

  expect(await get(BEN, first.id)).toBeNull()
  expect(await list(BEN)).toEqual([])
  // Saving finds the row by its id and then refuses the owner, while `get` and `remove` treat it
  // as missing.
  await expect(save(BEN, { ...first })).rejects.toThrow('文章不属于当前账号')
  await expect(remove(BEN, first.id)).rejects.toThrow('未找到这篇文章')
})

test('nothing that was changed meanwhile is overwritten', async () => {
  const read = await save(ANNA, { content: 'One' })
  const changed = await save(ANNA, { ...read, content: 'Two' }, { expectedRevision: read.revision })
  await expect(save(ANNA, { ...read, content: 'Three' }, { expectedRevision: read.revision })).rejects.toMatchObject({
    code: 'ARTICLE_REVISION_CONFLICT',
  })
  // Thrown after the stored row is read but before anything is put, so the article stays at
  // revision 2.
  const left = () => {
    throw new Error('left')
  }
  await expect(save(ANNA, { ...changed, content: 'Four' }, { assertCurrent: left })).rejects.toThrow('left')
  expect(await get(ANNA, read.id)).toMatchObject({ content: 'Two', revision: 2 })
  await remove(ANNA, read.id)
  // Without the expected revision this would store the removed article anew.
  await expect(save(ANNA, changed, { expectedRevision: changed.revision })).rejects.toMatchObject({ code: 'ARTICLE_NOT_FOUND' })
})

test('an operation takes effect once', async () => {
  const operation = { operationId, payloadHash }
  const first = await importOnce(ANNA, { content: 'One' }, operation)
  expect(first).toMatchObject({
    operationId: operationId.toLowerCase(),
    status: 'saved',
    replayed: false,
    chapterCount: 1,
    originalChars: 3,
  })
  // The empty content does no harm, as the receipt answers before the article is even built.
  expect(await importOnce(ANNA, { content: '' }, operation)).toMatchObject({ articleId: first.articleId, replayed: true })
  await expect(importOnce(ANNA, { content: 'One' }, { operationId, payloadHash: 'b'.repeat(64) })).rejects.toMatchObject({
    code: 'OPERATION_CONFLICT',
  })
  expect(await getImportOperation(BEN, operationId)).toBeNull()

  const update = { operationId: crypto.randomUUID(), payloadHash, expectedRevision: 1 }
  expect(await updateOnce(ANNA, first.articleId, { content: 'Two' }, update)).toMatchObject({ revision: 2, replayed: false })
  // Revision 1 is out of date by now, but a replay is answered before revisions are compared, and
  // “Three” is not stored.
  expect(await updateOnce(ANNA, first.articleId, { content: 'Three' }, update)).toMatchObject({ revision: 2, replayed: true })
  await expect(
    updateOnce(ANNA, first.articleId, { content: 'Three' }, { ...update, operationId: crypto.randomUUID() }),
  ).rejects.toMatchObject({
    code: 'ARTICLE_REVISION_CONFLICT',
  })
  const story = await save(ANNA, { content: 'A story', sourceType: 'ai' })
  // The story is at revision 1, as `update` expects, so only its type can be the reason for the
  // refusal.
  await expect(updateOnce(ANNA, story.id, { content: 'x' }, { ...update, operationId: crypto.randomUUID() })).rejects.toMatchObject({
    code: 'ARTICLE_NOT_EDITABLE',
  })

  await remove(ANNA, first.articleId)
  // The receipt outlives its article: repeating the import reports the deletion and doesn't bring
  // the article back.
  expect(await importOnce(ANNA, { content: 'One' }, operation)).toMatchObject({ status: 'deleted', replayed: true })
  // The story is the one article left. The two receipts are those of the import and the update;
  // the refused operations left none.
  expect(await clearOwner(ANNA)).toEqual({ articles: 1, operations: 2 })
})

test('what is missing is said', async () => {
  const cases: [Parameters<typeof save>[1], string][] = [
    [{ content: ' ' }, '文章内容不能为空'],
    [
      {
        content: 'x',
        chapters: [
          { title: 'A', content: 'x' },
          { title: ' ', content: 'x' },
        ],
      },
      '第 2 章标题不能为空',
    ],
    [{ content: 'x', chapters: [{ title: 'A', content: '' }] }, '“A”没有正文，请补充内容'],
    [
      {
        content: 'x',
        chapters: [
          { id: '1', title: 'A', content: 'x' },
          { id: '1', title: 'B', content: 'x' },
        ],
      },
      '章节编号重复，请重新导入文章',
    ],
  ]
  // These fail while the article is put in form, before a transaction is opened. Chapters are
  // counted from one in the message, and one with a title is called by it.
  for (const [article, message] of cases) await expect(save(ANNA, article)).rejects.toThrow(message)
})
