/*
 * Follows full word books through saving, reading and deletion, using the same functions that the
 * pages call and a spy on the step that makes the book. `setLine` changes the connection between
 * steps. Each test is one ordered story: later expectations rest on the receipts, documents and
 * waiting writes that earlier steps left behind.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { ask, makeAccount } from '../../tests/support/accounts.ts'
import { saveCalls } from '../cloud/save-wordbook.ts'
import type { WordbookRequest } from '../cloud/wordbooks.ts'
import { eachWithLearner, setLine } from './library.fixture.ts'
import { clearRichCache, deleteUserWordbook, getCachedRichRevision, getRichRevision, saveRichWordbook } from './rich-documents.ts'
import { toggleFavorite } from './star.ts'
import * as store from './store.ts'

eachWithLearner()
// The spies sit on the shared `saveCalls` object, so a mocked result would otherwise reach the
// next test.
afterEach(() => vi.restoreAllMocks())

/**
 * Each call gets a new id unless one is given, so reusing one object repeats an import and calling
 * again starts another.
 */
const book = (requestId = crypto.randomUUID()): WordbookRequest => ({
  requestId,
  title: '考前',
  completeImport: true,
  items: [{ input_text: 'apple' }],
})
const document = { schema: 'quillora.personal-vocabulary.v1', title: '考前', entries: [{ word: 'apple' }] } as never

/** Makes a revision of somebody else's book. */
async function foreignBook() {
  // The rows belong to a second account, so the learner under test has no right to this revision.
  const owner = await makeAccount()
  const insert = async (table: string, row: object) =>
    (await ask<{ id: string }[]>('service', `/rest/v1/${table}`, { body: row, prefer: 'return=representation' }))[0].id
  const wordbook_id = await insert('user_wordbooks', { owner_id: owner.id, title: '考前', audience: 'personal' })
  const revision_id = await insert('user_wordbook_revisions', { wordbook_id, version_no: 1, status: 'published' })
  return { wordbook_id, revision_id, version_no: 1, item_count: 1 }
}

it('a full word book is saved once, also when the answers are lost', async () => {
  const call = vi.spyOn(saveCalls, 'createPersonalWordbook')
  const request = book()
  const save = () => saveRichWordbook('createPersonalWordbook', request, document)
  setLine('lost')
  await expect(save()).rejects.toThrow()
  setLine('good')
  const { wordbook_id, revision_id } = await save()
  // Counted only after success, because the lost answers may already have caused more than one
  // call.
  const calls = call.mock.calls.length
  // The receipt has the same fingerprint, so the repeated save returns its result without calling
  // the service.
  expect([(await save()).revision_id, call.mock.calls.length]).toEqual([revision_id, calls])
  await expect(saveRichWordbook('createPersonalWordbook', { ...request, title: 'x' }, document)).rejects.toThrow('请求标识已用于不同词书')
  await clearRichCache()
  expect(await getCachedRichRevision(revision_id)).toBeNull()
  // This read also puts the document back on the device, which the offline read below depends on.
  expect(await getRichRevision(revision_id)).toEqual(document)
  setLine('offline')
  expect(await getRichRevision(revision_id)).toEqual(document)
  setLine('good')
  expect(await deleteUserWordbook(wordbook_id)).toMatchObject({ revision_ids: [revision_id] })
  expect(await getCachedRichRevision(revision_id)).toBeNull()
  await expect(getRichRevision(revision_id)).rejects.toMatchObject({ status: 404 })
  // Deletion removed the receipt too, so the same request counts as new and makes another book.
  expect((await save()).wordbook_id).not.toBe(wordbook_id)
})

it('a word book that is refused for good holds nothing back', async () => {
  vi.spyOn(saveCalls, 'createPersonalWordbook').mockResolvedValue(await foreignBook())
  setLine('offline')
  await expect(saveRichWordbook('createPersonalWordbook', book(), document)).rejects.toThrow()
  await toggleFavorite({ content_type: 'word', target_key: 'apple' })
  setLine('good')
  await expect(saveRichWordbook('createPersonalWordbook', book(), document)).rejects.toThrow('没有权限')
  // Neither the two refused imports nor the star queued between them still wait.
  expect(await store.storedWrites(await store.ready())).toEqual([])
})
