/*
 * Takes a learner's records through good, silent, lost and offline connections and checks what the
 * page shows and what the service ends up with. `setLine` switches the connection between steps,
 * `elsewhere` plays another device of the same account, and `flush` sends what waits. Within a
 * test the steps share stored records, revisions and waiting writes, so their order matters: a
 * save that fails in one step is what the next one repeats or builds on.
 */
import { expect, it } from 'vitest'
import { ask, makeAccount } from '../../tests/support/accounts.ts'
import { favorites } from './favourite-lists.ts'
import { ann, eachWithLearner, elsewhere, openLibraryOf, setLine, word } from './library.fixture.ts'
import { writeDraft } from './note-draft.ts'
import { loadNote, noteEditor, saveNote } from './note-editor.ts'
import { flush } from './outbox.ts'
import { getFavoritePractice, saveFavoritePractice, saveLocalFavoritePractice } from './practice-state.ts'
import { isUnsent, loadWordFeedbackRecords, submitFeedback, updateFeedback } from './reports.ts'
import { getSettings, patchSettings } from './settings.ts'
import { preloadFavoriteLibrary } from './star.ts'
import * as store from './store.ts'
import { favoriteLibraryItem, targetOf } from './target.ts'

eachWithLearner()

/**
 * `randomUUID` gives lower case, so the row that passes this id in capitals proves that ids are
 * folded. The rows also show that an official key wins over the word's own form: "apples" becomes
 * `apple`, while "US" keeps its capitals.
 */
const id = crypto.randomUUID()
it.each<[string, object, object | string]>([
  ['a word', { word: ' Ａpple ', contentId: 'w1' }, { content_type: 'word', target_key: 'apple', word_id: null }],
  ['its plural in an own book', { word: 'apples', officialKey: 'apple', wordId: id }, { target_key: 'apple', word_id: id }],
  ['an abbreviation', { word: 'US', normalizedLemma: 'us', officialKey: 'US', contentId: 'pack:US' }, { target_key: 'US', word_id: null }],
  ['a phrase', { phraseId: id, phraseKey: 'phr_0123456789abcdef' }, { content_type: 'phrase', target_key: 'phr_0123456789abcdef' }],
  ['a phrase without a key', { phraseId: id }, { content_type: 'phrase', target_key: id, phrase_id: id }],
  ['an own entry', { userEntryId: id.toUpperCase() }, { content_type: 'unmatched', target_key: id, user_entry_id: id }],
  ['a word with a tab', { word: 'a\tb' }, '词条标识无效'],
  ['a word that is too long', { word: 'a'.repeat(301) }, '词条标识无效'],
  ['a phrase with a short key', { phraseId: id, phraseKey: 'phr_0123' }, '词组标识无效'],
])('%s has one identity everywhere', (_, item, wanted) => {
  if (typeof wanted === 'string') expect(() => targetOf(item)).toThrow(wanted)
  else expect(targetOf(item)).toMatchObject(wanted)
})

it('takes a note while the line is silent, and lets the learner choose when the service has another one', async () => {
  const apple = word('apple')
  // Written before the line goes silent, so the draft starts without knowing that the service
  // already has another text.
  await elsewhere(ann, 'PUT', 'notes/item', { ...favoriteLibraryItem(apple), text: '平果', base_version: null })
  setLine('silent')
  const editor = noteEditor(apple)
  await loadNote(editor)
  writeDraft(editor.draft, '苹果 🍎')
  await saveNote(editor)
  expect(editor.draft).toMatchObject({ text: '苹果 🍎', queued: true, error: '' })
  setLine('good')
  await expect.poll(() => flush().then(() => editor.draft.remote?.text)).toBe('平果')
  expect(editor.draft.text).toBe('苹果 🍎')
}, 60_000)

it('practice goes on where it was left, and stops when another device has gone on', async () => {
  const book = store.systemBookId
  expect(await getFavoritePractice(book)).toMatchObject({ state: null, revision: 0 })
  // The options are reduced to their word ids before they are kept, which is why the offline copy
  // below has `optionWordIds: ['a']`.
  await saveLocalFavoritePractice(book, { index: 1, question: { id: 'q', options: [{ wordId: 'a' }] } })
  setLine('lost')
  // The rejected save stays in the record as its attempt, with state, revision and operation id.
  await expect(saveFavoritePractice(book, { index: 1 }, 0)).rejects.toThrow()
  setLine('offline')
  expect(await getFavoritePractice(book, { force: true })).toMatchObject({
    state: { index: 1, question: { optionWordIds: ['a'] } },
    offline: true,
  })
  setLine('good')
  // Same state and same revision as the lost attempt, so `send` takes up its operation id again.
  // The service counts it once, giving revision 1 whether or not the first try arrived.
  expect(await saveFavoritePractice(book, { index: 1 }, 0)).toMatchObject({ revision: 1 })
  expect(await saveFavoritePractice(book, { index: 2 }, 1)).toMatchObject({ revision: 2 })
  await elsewhere(ann, 'PUT', `wordbooks/${book}/practice`, { state: { index: 9 }, revision: 2 })
  // The other device has made revision 3 out of 2, so a save built on 2 gets a 409. That drops the
  // local record and marks the book as conflicting.
  await expect(saveFavoritePractice(book, { index: 3 }, 2)).rejects.toThrow('练习已在其他设备更新')
  // Refused on the device itself, by the mark that the 409 left.
  await expect(saveLocalFavoritePractice(book, { index: 3 })).rejects.toThrow('练习已在其他设备更新')
  // A successful read takes the service's state and lifts the mark; without that the last save
  // here would be refused too.
  expect(await getFavoritePractice(book, { force: true })).toMatchObject({ state: { index: 9 }, revision: 3, dirty: false })
  await saveLocalFavoritePractice(book, { index: 10 }, 3)
})

it('what was practised after a save whose answer was lost is there when the practice is opened again', async () => {
  const book = store.systemBookId
  await saveLocalFavoritePractice(book, { index: 1 })
  setLine('lost')
  await expect(saveFavoritePractice(book, { index: 1 }, 0)).rejects.toThrow()
  // Changes the state but keeps revision 0 and the lost attempt with index 1.
  await saveLocalFavoritePractice(book, { index: 2 })
  openLibraryOf(ann)
  setLine('good')
  // Opening sends index 1 again under its old id and gets revision 1. Index 2 differs from what
  // was sent, so it stays, now based on revision 1 and still dirty.
  expect(await getFavoritePractice(book)).toMatchObject({ state: { index: 2 }, revision: 1, dirty: true })
})

it('a report is kept offline, and its answer is read', async () => {
  setLine('offline')
  const snapshot = { word: 'apple', meanings: ['苹果'] }
  // The target comes from the snapshot's `word`, since the report itself only has `word_text`.
  const report = await submitFeedback({ word_text: 'apple', feedback_type: 'meaning', description: '<b>?</b>', word_snapshot: snapshot })
  expect(await loadWordFeedbackRecords()).toMatchObject([{ id: report.id, status: 'pending', target_key: 'apple' }])
  expect(isUnsent(report)).toBe(true)
  setLine('good')
  await flush()
  expect(isUnsent(report)).toBe(false)
  const admin = await makeAccount('admin')
  openLibraryOf(admin)
  // An administrator's list is returned without being stored, and the answer needs the `user_id`
  // that it carries.
  const found = (await loadWordFeedbackRecords(true)).find(each => each.id === report.id)!
  expect(found).toMatchObject({ user_id: ann.id, word_snapshot: snapshot })
  await updateFeedback(found, 'resolved', '已更正')
  openLibraryOf(ann)
  expect(await loadWordFeedbackRecords()).toMatchObject([{ status: 'resolved', admin_note: '已更正' }])
})

it('a setting that waits is the one that counts', async () => {
  expect(await getSettings()).toEqual({ rich_wordbook_prompt: '' })
  setLine('offline')
  await patchSettings({ rich_wordbook_prompt: '新' })
  expect(await getSettings()).toEqual({ rich_wordbook_prompt: '新' })
  // With `requireOnline` a waiting change is an error, though the plain call above already shows
  // it.
  await expect(getSettings({ requireOnline: true })).rejects.toThrow('提示词尚未同步到云端')
  setLine('good')
  await flush()
  expect(await getSettings({ requireOnline: true })).toEqual({ rich_wordbook_prompt: '新' })
})

it('takes over older favourites once, without those that were removed since', async () => {
  const [apple, pear] = await ask<{ id: string; normalized_lemma: string }[]>(
    'service',
    '/rest/v1/words?select=id,normalized_lemma,wordbook_entries!inner(word_id)&order=id&limit=2',
  )
  const [book] = await ask<{ id: string }[]>('service', '/rest/v1/personal_wordbooks', {
    body: { owner_id: ann.id, name: '旧' },
    prefer: 'return=representation',
  })
  const items = [apple, pear].map(({ id }) => ({ owner_id: ann.id, wordbook_id: book.id, word_id: id }))
  await ask('service', '/rest/v1/personal_wordbook_items', { body: items })
  // The removal reaches the service before the first preload, so the older row for this word must
  // not bring it back.
  await elsewhere(ann, 'PUT', 'favorites/membership', { content_type: 'word', target_key: pear.normalized_lemma, action: 'remove_all' })
  await preloadFavoriteLibrary()
  // `toMatchObject` compares array lengths too, so this also proves that the second word is
  // absent.
  expect(favorites()).toMatchObject([{ target_key: apple.normalized_lemma, books: [book.id] }])
})
