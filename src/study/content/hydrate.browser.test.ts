/*
 * Checks which content a due review shows: what the device remembers, what a word book's revision
 * says, or what the backend answers. Tests generally plant progress learnt days ago, so that it is
 * due, script the replies of the two spied backend modules, warm up or begin a review, and compare
 * the content that comes out. Much of the refreshing in hydrate.ts runs without being awaited, so
 * such expectations poll, often repeating the whole warm-up until a later pass reads what an
 * earlier one stored. Each test signs in a new random owner, which keeps word book knowledge
 * apart.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { getLearningItemsByIds, getUnmatchedLearningItemsByIds, getWordStudyDetails } from '../../cloud/content.ts'
import type { LearningWordRow, UnmatchedItemRow } from '../../cloud/content-rows.ts'
import { getUserWordbookItems, getUserWordbooks } from '../../cloud/wordbooks.ts'
import { state } from '../../core/state.ts'
import { completeInitialLearning } from '../../engine/progress.ts'
import { DAY_MS } from '../../engine/study-day.ts'
import type { StudyItem } from '../../engine/types.ts'
import { setBooks, WORDS } from '../../learning/current-book.ts'
import { dropStudySession } from '../../learning/drop-session.ts'
import { cacheStudyItems, rememberStudyItem } from '../../learning/item-cache.ts'
import { setProgress } from '../../learning/progress.ts'
import { wordStudyItemFromRow } from '../../learning/study-items.ts'
import { knownRevisions, presentRevisions, readRevisionCopy } from '../../library/own/wordbook-items.ts'
import { beginStudySession } from '../begin.ts'
import { currentStudyItem } from '../session.ts'
import { openLearner, tap } from '../study.fixture.ts'
import { studyContentForQueueItem } from './content.ts'
import { warmDueStudyItems } from './hydrate.ts'
import { scheduleNextStudyPrefetch, startStudyWarmup } from './warmups.ts'

// With spy the exports keep their real implementation and only record calls, until a test scripts
// a reply.
vi.mock('../../cloud/content.ts', { spy: true })
vi.mock('../../cloud/wordbooks.ts', { spy: true })

const notice = () => document.getElementById('toast')?.textContent

beforeEach(async () => {
  // Failed background refreshes are reported through console.warn, and several tests let requests
  // fail on purpose.
  vi.spyOn(console, 'warn').mockReturnValue()
  // What the device knows of word books is each account's own.
  await openLearner({ owner: crypto.randomUUID() })
  setBooks([{ id: 'b4', code: 'cet4', name: '四级词汇' } as never])
})
afterEach(() => {
  vi.resetAllMocks()
})

/** A word of another book is due. */
function learnElsewhere(wordId: string) {
  // The bookId matters: fetchOfficialItems puts the book of the progress over the one in the
  // backend's row. A row of b6 therefore still comes out as b4, with the name set in beforeEach.
  setProgress(`id:${wordId}`, { ...completeInitialLearning({ contentId: wordId }, Date.now() - 7 * DAY_MS), bookId: 'b4' })
}

it('reviews words of other books, with content from the backend, whatever the page of an own book has shown of them', async () => {
  learnElsewhere('far')
  const row = { word_id: 'far', lemma: 'remote', raw_meaning: 'adj. 遥远的', wordbook_id: 'b6' } as unknown as LearningWordRow
  vi.mocked(getLearningItemsByIds).mockResolvedValue({ words: [row], phrases: [] })
  // Same word, but with a meaning and a source from somebody's own book. The progress names no
  // such book, so hasContent must not accept this copy and the official content has to be fetched.
  const own = { ...wordStudyItemFromRow(row), meaning: '遥控器', userWordbookId: 'wb', revisionId: 'r1', userEntryId: 'e1' }
  const official = { word: 'remote', meaning: expect.stringContaining('adj. 遥远的'), bookId: 'b4', bookName: '四级词汇' }
  // The second visit lays the own copy over the official content that the first has brought, so
  // passing once is not enough.
  for (const visit of ['first', 'second']) {
    rememberStudyItem(own)
    await beginStudySession('review')
    expect(studyContentForQueueItem(currentStudyItem()), visit).toMatchObject(official)
    dropStudySession()
  }
  await beginStudySession('review')
  expect(state.study.question?.options).toHaveLength(4)
})

it('asks a word as the book has it in which it was studied, whatever other book this device has opened since', async () => {
  learnElsewhere('concern')
  const row = { word_id: 'concern', lemma: 'concern', raw_meaning: 'n. 担忧' } as unknown as LearningWordRow
  const inBook = { ...row, wordbook_id: 'b4', meaning_policy: 'source_verbatim' }
  vi.mocked(getLearningItemsByIds).mockResolvedValue({ words: [inBook], phrases: [] })
  // The cached copy comes from the book "rare" while the progress names b4. isStale counts that as
  // old, however recently it was cached.
  await cacheStudyItems([wordStudyItemFromRow({ ...row, wordbook_id: 'rare' })])
  // The cached copy counts as content, so the warm-up does not wait for its refresh. Each poll
  // warms up again until a pass finds the refreshed item.
  await vi.waitFor(async () => expect(await startStudyWarmup('review')).toMatchObject([{ meaning: 'n. 担忧' }]))
})

it('reviews a word that an older copy keeps under its text', async () => {
  // Filed under the word's text instead of its id. The contentId inside is what leads to the
  // backend's row "far".
  setProgress('key:remote', completeInitialLearning({ contentId: 'far' }, Date.now() - 7 * DAY_MS))
  const row = { word_id: 'far', lemma: 'remote', raw_meaning: 'adj. 遥远的' } as unknown as LearningWordRow
  vi.mocked(getLearningItemsByIds).mockResolvedValue({ words: [row], phrases: [] })
  await beginStudySession('review')
  expect(studyContentForQueueItem(currentStudyItem())).toMatchObject({ word: 'remote' })
})

it('reviews entries of own word books, with content from the backend', async () => {
  const entry = { contentType: 'unmatched' as const, contentId: 'own' }
  // This progress names no word book, so fetchWordbookItems passes over it and the entry has to be
  // asked for by its own id.
  setProgress('unmatched:own', completeInitialLearning(entry, Date.now() - 7 * DAY_MS))
  const row = { user_entry_id: 'own', display_text: 'citywalk', meaning_zh: 'v. 漫步' } as unknown as UnmatchedItemRow
  vi.mocked(getUnmatchedLearningItemsByIds).mockResolvedValue([row])
  await beginStudySession('review')
  expect(studyContentForQueueItem(currentStudyItem())).toMatchObject({ ...entry, word: 'citywalk', meaning: 'v. 漫步' })
})

it('reviews a word as the own word book has it in which it was learnt', async () => {
  const source = { userEntryId: 'e1', userWordbookId: 'wb', revisionId: 'r1' }
  setProgress('id:word-3', { ...completeInitialLearning({ contentId: 'word-3' }, Date.now() - 7 * DAY_MS), ...source })
  const match = { matched_word_id: 'word-3', match_status: 'exact', source_order: 1, correction_count: 0, source_metadata: {} }
  const wordbook = { id: 'wb', owner_id: 'teacher', audience: 'teacher', title: '生词' }
  let corrected = '改正的释义'
  // The meaning tells which revision was asked for: r1 has the old one, any other has the value of
  // corrected at the time of the call. Reassigning that variable later changes the following
  // replies.
  vi.mocked(getUserWordbookItems).mockImplementation(async (_, { revisionId: revision_id } = {}) => {
    const meaning_zh = revision_id === 'r1' ? '我的释义' : corrected
    return {
      wordbook,
      items: [{ revision_id, revision_item_id: `${revision_id}-1`, user_entry_id: 'e1', display_text: 'word 3', meaning_zh, ...match }],
    } as never
  })
  // The teacher has corrected it in the next revision, which this device has yet to hear of.
  const assignment = { status: 'active', start_date: '2020-01-01' }
  vi.mocked(getUserWordbooks).mockResolvedValue([{ id: 'wb', revision: { id: 'r2' }, assignment }] as never)
  await beginStudySession('review')
  // With no newer revision known for wb, fetchWordbookItems falls back to the r1 that the progress
  // names, and waits for it because nothing is known of the word yet.
  expect(studyContentForQueueItem(currentStudyItem())).toMatchObject({ contentId: 'word-3', meaning: '我的释义', ...source })
  // Nobody waits for that one on a slow line: it reaches the review that has begun.
  await vi.waitFor(async () => expect(await knownRevisions()).toEqual({ wb: 'r2' }))
  dropStudySession()
  // The scripted reply has to be taken out before it is replaced, since the delayed version below
  // calls it.
  const answer = vi.mocked(getUserWordbookItems).getMockImplementation()!
  let arrive = () => {}
  const line = new Promise<void>(resolve => (arrive = resolve))
  // Holds back every request until arrive() is called, so the review can only begin with what the
  // device already has.
  vi.mocked(getUserWordbookItems).mockImplementation((...request) => line.then(() => answer(...request)))
  await beginStudySession('review')
  expect(studyContentForQueueItem(currentStudyItem())).toMatchObject({ meaning: '我的释义' })
  arrive()
  // No new session is begun here: the correction has to show in the one that is already open.
  await vi.waitFor(() => expect(studyContentForQueueItem(currentStudyItem())).toMatchObject({ meaning: corrected }))
  // Each attempt begins a new session, because a refresh started by one may only be finished in
  // time for the next.
  const reviewed = () =>
    vi.waitFor(async () => {
      dropStudySession()
      await beginStudySession('review')
      expect(studyContentForQueueItem(currentStudyItem())).toMatchObject({ meaning: corrected })
    })
  await reviewed()
  // Later the entry itself is corrected.
  corrected = '再改的释义'
  // Two hours are more than the one hour of WORDBOOK_TTL, so the stored copy of r2 no longer
  // passes for present and is read anew.
  vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 2 * 3_600_000)
  await reviewed()
})

it('asks all entries of an own word book as its present version has them, whenever each was learnt', async () => {
  let present = 'third'
  const versions: Record<string, string> = { 'word-4': 'second', 'word-3': 'first', 'word-5': 'second' }
  for (const [i, [id, revisionId]] of Object.entries(versions).entries()) {
    // The days differ as well as the versions: word-4 was learnt 9 days ago from "second", word-3
    // 8 days ago from "first", word-5 7 days ago from "second".
    const learnt = completeInitialLearning({ contentId: id }, Date.now() - (9 - i) * DAY_MS)
    setProgress(`id:${id}`, { ...learnt, userEntryId: `entry-${id}`, userWordbookId: 'own', revisionId })
  }
  // No official word stands for this one, which was learnt on another device.
  const entry = { contentType: 'unmatched' as const, contentId: 'entry-own' }
  setProgress('unmatched:entry-own', completeInitialLearning(entry, Date.now() - 5 * DAY_MS))
  // The progress of this entry names no word book. Only this row does, and through the item made
  // from it refreshWordbookContent can find the present version.
  const known = { display_text: 'citywalk', meaning_zh: '释义 second', user_wordbook_id: 'own', revision_id: 'second' }
  vi.mocked(getUnmatchedLearningItemsByIds).mockResolvedValue([{ ...known, user_entry_id: 'entry-own' } as unknown as UnmatchedItemRow])
  vi.mocked(getUserWordbooks).mockImplementation(
    async scope => (scope === 'mine' ? [{ id: 'own', current_revision_id: present }] : []) as never,
  )
  // Every meaning carries the revision that was asked for, so the results show where they were
  // read. The last item has no matched word: its fallbacks make it "entry-own" with the text
  // "citywalk".
  vi.mocked(getUserWordbookItems).mockImplementation(async (_, { revisionId } = {}) => {
    const items = [...Object.keys(versions), ''].map((id, source_order) => ({
      ...{ revision_id: revisionId, revision_item_id: `${revisionId}-${id}`, user_entry_id: `entry-${id || 'own'}`, source_order },
      ...{ display_text: id || 'citywalk', matched_word_id: id || null, match_status: id ? 'exact' : 'unmatched' },
      ...{ meaning_zh: `释义 ${revisionId}`, correction_count: 0, source_metadata: {} },
    }))
    return { wordbook: { id: 'own', owner_id: 'me', audience: 'personal', title: '生词' }, items } as never
  })
  // Each call is a whole warm-up, which may also start the next background refresh. A set leaves
  // the order of the reviews out of the comparison.
  const meanings = async () => new Set((await warmDueStudyItems()).map(({ contentId, meaning }) => `${contentId} ${meaning}`))
  const ids = [...Object.keys(versions), 'entry-own']
  await vi.waitFor(async () => expect(await meanings()).toEqual(new Set(ids.map(id => `${id} 释义 third`))))
  // A list that grows daily has hundreds of versions: only the present one is read, and kept.
  vi.mocked(getUserWordbookItems).mockClear()
  present = 'fourth'
  vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 2 * 3_600_000)
  await vi.waitFor(async () => expect(await meanings()).toEqual(new Set(ids.map(id => `${id} 释义 fourth`))))
  // Repeated polls may ask more than once. What counts is that no other version was asked for.
  expect(new Set(vi.mocked(getUserWordbookItems).mock.calls.map(([, options]) => options?.revisionId))).toEqual(new Set(['fourth']))
  // Copies are dropped without being awaited, and only for books whose audience is "personal", as
  // scripted above.
  await vi.waitFor(async () => expect(await readRevisionCopy('third')).toBeNull())

  // Another device has learnt a word from a version of which this one has yet to hear: options are made of all of it.
  vi.mocked(getUserWordbookItems).mockClear()
  present = 'fifth'
  // The scripted reply reads the keys of versions at each call, so the book now has word-6 too.
  // The list ids was made earlier and does not.
  versions['word-6'] = present
  vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 2 * 3_600_000)
  const learnt = completeInitialLearning({ contentId: 'word-6' }, Date.now() - 3 * DAY_MS)
  // The version last known, "fourth", lacks this word. The second round of
  // hydrateProgressStudyItems goes by the progress instead and loads "fifth".
  setProgress('id:word-6', { ...learnt, userEntryId: 'entry-word-6', userWordbookId: 'own', revisionId: present })
  // Nor does a broken line bring the one before back.
  vi.mocked(getUserWordbooks).mockRejectedValueOnce(new TypeError('Failed to fetch'))
  // No polling here: nothing is known of the word at first, so the warm-up has to wait for it, and
  // later passes must not lose it.
  for (let i = 0; i < 3; i += 1) expect(await meanings()).toContain('word-6 释义 fifth')
  vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 2 * 60_000)
  await meanings()
  // The old copy can go only after presentRevisions has named "fifth" as the present one.
  await vi.waitFor(async () => expect(await readRevisionCopy('fourth')).toBeNull())
  // An array this time, not a set: all the passes together may read the new version just once.
  expect(vi.mocked(getUserWordbookItems).mock.calls.map(([, options]) => options?.revisionId)).toEqual(['fifth'])
})

it('asks a word that the newest version of a word book no longer has as the one has it in which it was studied', async () => {
  const place = { userEntryId: 'e1', userWordbookId: 'shorter', revisionId: 'long' }
  setProgress('id:word-3', { ...completeInitialLearning({ contentId: 'word-3' }, Date.now() - 7 * DAY_MS), ...place })
  const assignment = { status: 'active', start_date: '2020-01-01' }
  vi.mocked(getUserWordbooks).mockResolvedValue([{ id: 'shorter', revision: { id: 'short' }, assignment }] as never)
  // Makes the device know of "short" before the warm-up. Its first round then looks for word-3
  // there in vain, and the second finds it in "long".
  expect(await presentRevisions()).toEqual({ shorter: 'short' })
  vi.mocked(getUserWordbookItems).mockImplementation(async (_, { revisionId } = {}) => {
    const id = revisionId === 'long' ? 'word-3' : 'word-4'
    const match = { matched_word_id: id, match_status: 'exact', source_order: 1, correction_count: 0, source_metadata: {} }
    const text = { revision_item_id: id, user_entry_id: id === 'word-3' ? 'e1' : 'e2', display_text: id, meaning_zh: '我的释义' }
    return { wordbook: { id: 'shorter', owner_id: 'teacher' }, items: [{ revision_id: revisionId, ...text, ...match }] } as never
  })
  expect(await warmDueStudyItems()).toMatchObject([{ contentId: 'word-3', meaning: '我的释义' }])
})

it('takes the place of an own entry from the version whose content it shows: its details are looked up there', async () => {
  const source = { userEntryId: 'own', userWordbookId: 'wb' }
  const learnt = completeInitialLearning({ contentType: 'unmatched', contentId: 'own' }, Date.now() - 7 * DAY_MS)
  // The progress points to "before" while the remembered item is from "after". The result has to
  // carry the item's place, not this one.
  setProgress('unmatched:own', { ...learnt, ...source, revisionId: 'before', revisionItemId: 'before-1' })
  vi.mocked(getUserWordbooks).mockResolvedValue([])
  const corrected = { ...source, revisionId: 'after', revisionItemId: 'after-1' }
  rememberStudyItem({ contentType: 'unmatched', contentId: 'own', word: 'citywalk', meaning: '漫步', ...corrected } as StudyItem)
  expect(await warmDueStudyItems()).toMatchObject([corrected])
})

it('stays where it is when there is no content to ask for', async () => {
  learnElsewhere('farther')
  // The word is missing altogether, so this failure is not swallowed as a background refresh's
  // would be: hydrateProgressStudyItems passes it on.
  vi.mocked(getLearningItemsByIds).mockRejectedValue(new TypeError('Failed to fetch'))
  await beginStudySession('review')
  expect(notice()).toBe('到期内容尚未缓存，请联网后重试')
  expect(state).toMatchObject({ route: 'home', study: { session: null } })
})

it('asks nothing again that was reviewed while the rest was still being fetched', async () => {
  learnElsewhere('late')
  learnElsewhere('word-3')
  let arrive = (_: never) => {}
  vi.mocked(getLearningItemsByIds).mockReturnValue(new Promise(resolve => (arrive = resolve)))
  const rest = startStudyWarmup('review')
  // By now the warm-up has settled on both words and hangs in the request for "late", so the
  // review of word-3 falls in between.
  await vi.waitFor(() => expect(getLearningItemsByIds).toHaveBeenCalled())
  await beginStudySession('review', { items: WORDS.filter(({ contentId }) => contentId === 'word-3') })
  await tap()
  arrive({ words: [{ word_id: 'late', lemma: 'late', raw_meaning: 'adj. 迟的' }], phrases: [] } as never)
  // word-3 was among the entries at the start. warmDueStudyItems reads the due list again after
  // fetching, which leaves it out.
  expect((await rest).map(({ contentId }) => contentId)).toEqual(['late'])
})

it('begins with what is at hand when the backend does not answer', async () => {
  learnElsewhere('silent')
  learnElsewhere('word-3')
  let arrive = (_: never) => {}
  vi.mocked(getLearningItemsByIds).mockReturnValue(new Promise(resolve => (arrive = resolve)))
  // The real timer is taken before the spy replaces it, or the mock would call itself.
  const { setTimeout: wait } = window
  const patience = vi.spyOn(window, 'setTimeout')
  // Shortens only a delay of exactly 10_000 ms, to 50 ms. Other timers run as asked.
  patience.mockImplementation(((run: () => void, ms = 0) => wait(run, ms === 10_000 ? 50 : ms)) as typeof setTimeout)
  await beginStudySession('review')
  expect(state.study.session?.queue.map(entry => entry.contentId)).toEqual(['word-3'])
  // Whoever reviews next would wait for it as well.
  arrive({ words: [], phrases: [] } as never)
  await startStudyWarmup('review')
})

it('begins without a network with what was fetched while the home page was shown', async () => {
  learnElsewhere('near')
  const row = { word_id: 'near', lemma: 'nearby', raw_meaning: 'adj. 附近的', wordbook_id: 'b4' } as unknown as LearningWordRow
  const content = vi.mocked(getLearningItemsByIds).mockResolvedValue({ words: [row], phrases: [] })
  const details = vi.mocked(getWordStudyDetails).mockRejectedValue(new TypeError('Failed to fetch'))
  scheduleNextStudyPrefetch()
  // A request for three new words serves as the sign that the prefetch is past the due items. Only
  // then is the content request made to fail, so the review must use what was stored.
  await vi.waitFor(() => expect(details.mock.lastCall?.[0], "the day's new words").toHaveLength(3))
  content.mockRejectedValue(new TypeError('Failed to fetch'))
  await beginStudySession('review')
  expect(studyContentForQueueItem(currentStudyItem())).toMatchObject({ word: 'nearby' })
})
