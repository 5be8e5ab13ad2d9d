/*
 * Runs the private library in a real page against a backend, with a new account for each test.
 * What the learner does is kept on the device and queued, and flush sends the queue. The tests cut
 * or restore the page's own connection with setLine, while elsewhere keeps to the real fetch and
 * so plays a second device even when the page is offline. Most checks compare three views: what
 * the page shows, what is still pending and what the service holds.
 */
import { expect, it, vi } from 'vitest'
import { makeAccount } from '../../tests/support/accounts.ts'
import { whyUnsent } from '../core/outbox.ts'
import {
  createPersonalWordbook,
  deletePersonalWordbook,
  personalWordbooks,
  renamePersonalWordbook,
  setDefaultPersonalWordbook,
} from './books.ts'
import { favorites, getPersonalWordbookMemberships, refreshFavorites } from './favourite-lists.ts'
import { ann, eachWithLearner, elsewhere, openLibraryOf, setLine, word } from './library.fixture.ts'
import { addWordToPersonalWordbook } from './memberships.ts'
import { isUnsaved, openDraft, saveDraft, takeNote, writeDraft } from './note-draft.ts'
import { getWordNote, saveWordNote } from './notes.ts'
import { enqueue, flush } from './outbox.ts'
import type { Favorite, WordNote } from './records.ts'
import { isFavorite, toggleFavorite } from './star.ts'
import * as store from './store.ts'

const apple = word('apple')
const names = () => favorites().map(({ display_text }) => display_text)

eachWithLearner()

/**
 * Counts what is stored for the account that is signed in at the time of the call, so the result
 * changes with openLibraryOf.
 */
const pendingCount = async () => (await store.storedWrites(await store.ready())).length

/** The favourites as another device reads them. */
const remote = async () => (await elsewhere<{ items: Favorite[] }>(ann, 'GET', 'favorites')).items

it('keeps what is done offline, sends each write once, and tells how that stands', async () => {
  await store.ready()
  const line = document.body.appendChild(Object.assign(document.createElement('p'), { id: 'syncStatus' }))
  setLine('offline')
  expect(await toggleFavorite(apple)).toBe(true)
  expect(await toggleFavorite(word('pear'))).toBe(true)
  expect(await toggleFavorite(apple)).toBe(false)
  expect([isFavorite(apple), names(), whyUnsent(), line.textContent]).toEqual([false, ['pear'], 'sync', '待同步'])
  // The page is opened anew.
  openLibraryOf(ann)
  // The account's state was cleared, so the pear that is listed next comes from what the device
  // had stored.
  await store.ready()
  expect(names()).toEqual(['pear'])
  await expect(flush()).rejects.toThrow()
  // Now the requests reach the service but the answers don't reach the page. The page can't know
  // that they arrived, so the flush fails and the writes have to be sent again.
  setLine('lost')
  await expect(flush()).rejects.toThrow()
  setLine('good')
  // Two flushes at the same time must share the queue without failing or leaving anything behind.
  await Promise.all([flush(), flush()])
  expect([await pendingCount(), whyUnsent(), line.textContent]).toEqual([0, null, '学习记录已连接'])
  expect((await remote()).map(row => [row.target_key, row.is_favorite])).toEqual([
    ['apple', false],
    ['pear', true],
  ])
})

it('sends a write that comes while the last one is on its way', async () => {
  const first = toggleFavorite(apple).then(flush)
  // The pear gets no flush of its own: one of the two that run for apple and plum has to take it
  // along.
  await toggleFavorite(word('pear'))
  await Promise.all([first, toggleFavorite(word('plum')).then(flush)])
  expect(await pendingCount()).toBe(0)
  expect(await remote()).toHaveLength(3)
})

it('lists the newest first, whatever the clocks say and however much is sent', async () => {
  // Date.now stands still, a minute behind, so it gives the same reading for both words and can't
  // tell which came later.
  vi.spyOn(Date, 'now').mockReturnValue(Date.now() - 60_000)
  await toggleFavorite(apple)
  await flush()
  setLine('offline')
  await toggleFavorite(word('pear'))
  expect(names()).toEqual(['pear', 'apple'])
  setLine('good')
  await flush()
  expect(names()).toEqual(['pear', 'apple'])
  vi.restoreAllMocks()
})

it('takes back what the service refuses, tells the learner and goes on with the rest', async () => {
  const book = await createPersonalWordbook('考前')
  await expect(createPersonalWordbook('考前')).rejects.toThrow('已存在同名单词本')
  setLine('offline')
  await renamePersonalWordbook(book.id, '考后')
  const run = await store.ready()
  const missing = crypto.randomUUID()
  // A write for a book that the service has never had, put straight into the queue ahead of the
  // favourite that must still get through.
  await enqueue(run, `book:${missing}`, {
    method: 'PATCH',
    path: `/v1/wordbooks/${missing}`,
    body: { name: 'x' },
    shows: { id: missing, name: 'x' },
  })
  await toggleFavorite(apple)
  await elsewhere(ann, 'PATCH', `wordbooks/${book.id}`, { deleted: true })
  setLine('good')
  const notices: unknown[] = []
  // Collects the notice's text at each change of the document, since it may be gone or replaced by
  // the time the flush ends. The element may not exist yet, hence the optional access.
  const watch = new MutationObserver(() => notices.push(document.getElementById('toast')?.textContent))
  watch.observe(document, { subtree: true, childList: true, characterData: true })
  const { refused } = await flush()
  expect(refused.size).toBe(1)
  watch.disconnect()
  expect(notices.join()).toContain('操作未生效')
  // Neither the new name nor the made-up book is left: what was shown ahead of the answer has been
  // taken back.
  expect(personalWordbooks().map(({ name }) => name)).toEqual(['收藏单词'])
  expect([await pendingCount(), (await remote())[0].is_favorite]).toEqual([0, true])
})

it('a word moves between books, and is no favourite without one', async () => {
  const book = await createPersonalWordbook('考前')
  await toggleFavorite(apple)
  await addWordToPersonalWordbook(apple, book.id)
  // The star had put the word into another book; adding it to this one moves it, so only one
  // membership is left.
  expect(getPersonalWordbookMemberships(apple)).toEqual([book.id])
  await flush()
  await refreshFavorites({ force: true })
  expect(personalWordbooks().map(({ name, word_count }) => [name, word_count])).toEqual([
    ['收藏单词', 0],
    ['考前', 1],
  ])
  await deletePersonalWordbook(book.id)
  expect(isFavorite(apple)).toBe(false)
  await flush()
  // The service keeps the row of a removed favourite, with no books, instead of dropping it.
  expect(await remote()).toMatchObject([{ is_favorite: false, books: [] }])
  // A removal elsewhere arrives as one.
  await toggleFavorite(apple)
  await flush()
  await elsewhere(ann, 'PUT', 'favorites/membership', { content_type: 'word', target_key: 'apple', action: 'remove_all' })
  await refreshFavorites({ force: true })
  expect(isFavorite(apple)).toBe(false)
})

it('a word that was kept offline stays kept, though another device has deleted its book', async () => {
  const book = await createPersonalWordbook('考前')
  await setDefaultPersonalWordbook(book.id)
  await flush()
  setLine('offline')
  // The word is queued for the default book, which is deleted before the write goes out. It has to
  // end up in the system book and not be refused.
  await toggleFavorite(apple)
  await elsewhere(ann, 'PATCH', `wordbooks/${book.id}`, { deleted: true })
  setLine('good')
  await flush()
  await refreshFavorites({ force: true })
  expect([isFavorite(apple), await pendingCount()]).toEqual([true, 0])
  expect((await remote()).map(({ books }) => books)).toEqual([[store.systemBookId]])
})

it('a second account on the device sees nothing of the first', async () => {
  const bob = await makeAccount()
  setLine('offline')
  await toggleFavorite(apple)
  await saveWordNote(apple, 'Ann', { background: true })
  openLibraryOf(bob)
  setLine('good')
  await store.ready()
  // Bob's page shows neither Ann's word nor her queue, and his flush sends nothing of hers. Her
  // queue waits on the device until she is back.
  expect([names(), isFavorite(apple), await pendingCount()]).toEqual([[], false, 0])
  expect((await getWordNote(apple)).text).toBe('')
  await flush()
  expect(await remote()).toEqual([])
  openLibraryOf(ann)
  await flush()
  expect(await remote()).toHaveLength(1)
})

it('two pages of a browser share records and outbox', async () => {
  // The query makes the browser load the module a second time with variables of its own, as in
  // another tab. The two copies can only meet through what the browser shares between them, so the
  // checks wait for a change to arrive.
  const tab: typeof store = await import(/* @vite-ignore */ `./store.ts?tab=${Date.now()}`)
  await Promise.all([store.ready(), tab.ready()])
  setLine('offline')
  await toggleFavorite(apple)
  await vi.waitFor(() => expect(tab.recordOf('favorite:word:apple')?.data.is_favorite).toBe(true))
  const run = await tab.ready()
  await tab.changeRecords(run, async changes => changes.put('settings', { rich_wordbook_prompt: 'there' }))
  await vi.waitFor(() => expect(store.recordOf('settings')?.data.rich_wordbook_prompt).toBe('there'))
})

it('lets the learner choose between the notes of two devices, and keeps what was chosen', async () => {
  const note = { content_type: 'word', target_key: 'apple', display_text: 'apple' }
  const read = async () => (await elsewhere<{ item: WordNote }>(ann, 'GET', 'notes/item?content_type=word&target_key=apple')).item
  setLine('offline')
  const draft = openDraft(apple)
  writeDraft(draft, 'one')
  await saveDraft(draft)
  writeDraft(draft, 'mine')
  await saveDraft(draft)
  // The second save takes the place of the first in the queue, so one write is pending for the
  // note and not two.
  expect([isUnsaved(draft), draft.queued, await pendingCount()]).toEqual([false, true, 1])
  await elsewhere(ann, 'PUT', 'notes/item', { ...note, text: 'theirs', base_version: null })
  await toggleFavorite(word('pear'))
  setLine('good')
  // The pear's write goes through although the note ahead of it meets a conflict.
  expect(await flush()).toMatchObject({ completed: 1, conflicts: 1 })
  expect(whyUnsent()).toBe('refused')
  takeNote(draft, await getWordNote(apple))
  expect([draft.text, draft.remote?.text]).toEqual(['mine', 'theirs'])
  await saveDraft(draft, 'cloud')
  await flush()
  expect([await pendingCount(), (await read()).text]).toEqual([0, 'theirs'])
  const again = openDraft(apple)
  takeNote(again, await getWordNote(apple))
  expect([again.text, again.remote]).toEqual(['theirs', null])
})

it('asks before it saves over a note that another page of the browser has saved meanwhile', async () => {
  const draft = openDraft(apple)
  writeDraft(draft, 'mine')
  setLine('offline')
  // Not sent yet, so that it is built on the same version.
  takeNote(draft, await saveWordNote(apple, 'theirs', { background: true }))
  expect([draft.text, draft.remote?.text]).toEqual(['mine', 'theirs'])
  // Without a choice between the two texts, saving leaves the stored note as it is.
  await saveDraft(draft)
  expect((await getWordNote(apple, { cachedOnly: true })).text).toBe('theirs')
  // One character over the limit of 1000, which doesn't matter here: choosing the other text
  // discards this one.
  writeDraft(draft, 'x'.repeat(1001))
  await saveDraft(draft, 'cloud')
  expect([draft.text, draft.remote, isUnsaved(draft)]).toEqual(['theirs', null, false])
})

it('an earlier save of the same note whose answer was lost is no conflict', async () => {
  await store.ready()
  setLine('lost')
  await saveWordNote(apple, 'one')
  setLine('good')
  // The service already holds 'one', but the page never heard so. The second save must still go
  // through as a successor of the learner's own text.
  await saveWordNote(apple, 'two')
  expect(await getWordNote(apple)).toMatchObject({ text: 'two', queued: false })
  expect((await getWordNote(apple)).conflict).toBeFalsy()
  await expect(saveWordNote(apple, '𝒳'.repeat(1001))).rejects.toThrow('笔记最多 1000 字')
})
