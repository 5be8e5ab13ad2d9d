import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { type Account, ask, makeAccount } from '../../tests/accounts.ts'
import type { WordbookRequest } from '../cloud/wordbooks.ts'
import { openTestPage } from '../core/page.fixture.ts'
import { toggleFavorite } from './favourites.ts'
import { openLibraryOf, setLine } from './library.fixture.ts'
import { clearRichCache, getCachedRichRevision, getRichRevision, saveRichWordbook } from './rich-documents.ts'
import { importCalls } from './rich-imports.ts'
import * as store from './store.ts'

let ann: Account
beforeEach(async () => {
  openTestPage()
  ann = await makeAccount()
  openLibraryOf(ann)
})
afterEach(async () => {
  setLine('good')
  vi.restoreAllMocks()
  await store.clearAccountLocalData(ann.id)
})

const book = (requestId = crypto.randomUUID()): WordbookRequest => ({ requestId, title: '考前', items: [{ input_text: 'apple' }] })
const document = { schema: 'quillora.personal-vocabulary.v1', title: '考前', entries: [{ word: 'apple' }] } as never

/** Saving the book's rows makes a revision that belongs to `owner`. */
async function saves(owner: Account) {
  const insert = async (table: string, row: object) =>
    (await ask<{ id: string }[]>('service', `/rest/v1/${table}`, { body: row, prefer: 'return=representation' }))[0].id
  const wordbook_id = await insert('user_wordbooks', { owner_id: owner.id, title: '考前', audience: 'personal' })
  const revision_id = await insert('user_wordbook_revisions', { wordbook_id, version_no: 1, status: 'published' })
  return vi.spyOn(importCalls, 'createPersonalWordbook').mockResolvedValue({ wordbook_id, revision_id, version_no: 1, item_count: 1 })
}

it('a full word book is saved once, also when the answers are lost', async () => {
  const call = await saves(ann)
  const request = book()
  const save = () => saveRichWordbook('createPersonalWordbook', request, document)
  setLine('lost')
  await expect(save()).rejects.toThrow()
  setLine('good')
  const { revision_id } = await save()
  expect([await save(), call.mock.calls.length]).toEqual([expect.objectContaining({ revision_id }), 1])
  await expect(saveRichWordbook('createPersonalWordbook', { ...request, title: 'x' }, document)).rejects.toThrow('请求标识已用于不同词书')
  await clearRichCache()
  expect(await getCachedRichRevision(revision_id)).toBeNull()
  expect(await getRichRevision(revision_id)).toEqual(document)
  setLine('offline')
  expect(await getRichRevision(revision_id)).toEqual(document)
})

it('a word book that is refused for good holds nothing back', async () => {
  await saves(await makeAccount())
  setLine('offline')
  await expect(saveRichWordbook('createPersonalWordbook', book(), document)).rejects.toThrow()
  await toggleFavorite({ word: 'apple' })
  setLine('good')
  await expect(saveRichWordbook('createPersonalWordbook', book(), document)).rejects.toThrow('没有权限')
  expect(await store.storedWrites(await store.ready())).toEqual([])
})
