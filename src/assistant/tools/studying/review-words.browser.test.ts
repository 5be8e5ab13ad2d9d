/*
 * Runs the review list and the batch marking against a test account, with the confirmation
 * replaced by a controlled answer. The steps build on each other: two words are made due, lists
 * are shown in numbered turns, and the later calls rely on the list remembered from turn 2.
 * Reordering the calls changes which of them count as agreed.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { makeAccount } from '../../../../tests/support/accounts.ts'
import { getWordbookEntries } from '../../../cloud/content.ts'
import { openTestPage } from '../../../core/page.fixture.ts'
import { state } from '../../../core/state.ts'
import { setWebLearningHydratedOwner } from '../../../core/store/persist.ts'
import { makeDue } from '../../../learning/due.fixture.ts'
import { setLine } from '../../../private_library/library.fixture.ts'
import { confirm } from '../confirm.ts'
import { searchDictionary } from '../content/builtin.ts'
import { assistantOf, newCall } from '../context.fixture.ts'
import { batchMasterWords, listReviewWords } from './review-words.ts'

// With `spy` the module keeps its real code, but its exports can be given other answers below.
vi.mock('../confirm.ts', { spy: true })

beforeEach(() => {
  vi.mocked(confirm).mockResolvedValue(false)
  openTestPage()
})
// Restores the connection even if the test fails while it is offline.
afterEach(() => {
  setLine('good')
})

it('marks the listed words after a later yes of the learner, and calls it done when the backend has it', async () => {
  const me = await makeAccount()
  assistantOf(me)
  setWebLearningHydratedOwner(me.id)
  state.ui.lastFullSyncAt = Date.now()
  const entries = (await getWordbookEntries({ code: 'ielts' }, 'source')).slice(0, 3)
  // The third entry stays out, to serve as the word that isn't due.
  makeDue(...entries.slice(0, 2).map(({ word_id }) => word_id!))
  expect(await listReviewWords.work({ limit: 1 }, newCall())).toMatchObject({ total: 2, hasMore: true, items: [{ reviewCount: 0 }] })

  const [first, second, notDue] = entries.map(({ lemma }) => lemma!)
  // What isn't due may have been learnt all the same.
  for (const [query, studiedAt] of [
    [first, expect.any(String)],
    [notDue, null],
  ]) {
    expect(await searchDictionary.execute({ query, limit: 1 }, newCall())).toMatchObject({ results: [{ display_text: query, studiedAt }] })
  }
  const turn = (userTurn: number, words: string[], pressed = '') =>
    batchMasterWords.execute({ words, confirmed: true }, newCall({ userTurn, pressed }))
  let asked = ''
  vi.mocked(confirm).mockImplementation(async name => {
    asked = String(name)
    return false
  })
  expect(await turn(1, [first, notDue])).toMatchObject({ requiresConfirmation: true, notFound: [notDue], candidates: [{ word: first }] })
  // The same turn, another list, and a yes that only the model has said.
  for (const [userTurn, words] of [
    [1, [first]],
    [2, [first, second]],
  ] as const)
    expect(await turn(userTurn, [...words])).toMatchObject({ requiresConfirmation: true })
  // Without agreement there is no subject to confirm, so the question was never reached.
  expect(asked).toBe('')
  expect(await turn(3, [first, second])).toMatchObject({ requiresConfirmation: true })
  expect(asked).toContain(`${first}、${second}`)
  expect(state.marks.words).toEqual({})

  // The button below the list is a yes to it, and to no other.
  const [one, two] = [1, 2].map(count => `确认将这 ${count} 个词标记为已掌握`)
  // The label names one word while two are listed, so the press doesn't count and the refusing
  // confirmation is asked.
  expect(await turn(4, [first, second], one)).toMatchObject({ requiresConfirmation: true })
  setLine('offline')
  // Turn 3 directly follows the list of turn 2 and the label fits, so no question is asked; the
  // marks are made before the sending fails.
  expect(await turn(3, [first, second], two)).toMatchObject({ error: { message: '斩词已保存在本机，尚未同步到云端，请联网后重试' } })
  setLine('good')
  // The marks from the offline attempt remain, so both words are now found as mastered and only
  // their delivery is checked.
  expect(await turn(5, [first, second])).toMatchObject({ saved: true, masteredCount: 0, alreadyMastered: [first, second] })
})
