/*
 * Checks in a real browser how an answer is painted, stored, undone and drawn again. Each test
 * starts with a freshly opened learner at the first question of a new session; tap(true) gives the
 * right answer and tap(false) a wrong one. Failures are brought about by replacing storage or DOM
 * methods for a while. What reached the device is read back with hydrate or reopen, apart from
 * what the page holds in memory.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { noteInteraction } from '../core/idle.ts'
import { render } from '../core/page/render.ts'
import { state } from '../core/state.ts'
import { hydrate, mergeSnapshot } from '../core/store/learning-store.ts'
import { setWebLearningHydratedOwner } from '../core/store/persist.ts'
import { clone } from '../engine/clone.ts'
import { sameItem, studyItemCacheKey } from '../engine/items.ts'
import { normalizeProgress } from '../engine/progress.ts'
import { dailyRecord } from '../learning/daily-record.ts'
import { updateContentMark } from '../learning/marks.ts'
import { setProgress } from '../learning/progress.ts'
import { advanceStudyQuestion } from './advance.ts'
import { answerCurrentQuestion } from './answer.ts'
import { beginStudySession } from './begin.ts'
import { loadItemWordRelations } from './card/relations.ts'
import { currentStudyItem } from './session.ts'
import { openLearner, reopen, tap } from './study.fixture.ts'

const notice = () => document.getElementById('toast')?.textContent
/**
 * A clone, since the state is changed in place and a comparison with itself would succeed whatever
 * had happened.
 */
const record = () => {
  const { progress, pendingSync, study, activity } = state
  const { phase, session, question, questionStartedAt, feedback } = study
  return clone({ progress, pendingSync, activity, phase, session, question, questionStartedAt, feedback })
}
beforeEach(async () => {
  vi.spyOn(console, 'warn').mockReturnValue()
  await openLearner()
  await beginStudySession('new')
})
afterEach(() => {
  // Also covers a test that fails before its own mockRestore; the next one would otherwise start
  // with broken storage.
  vi.restoreAllMocks()
})

it('paints the choice at once and takes no second answer while the first is being stored', async () => {
  // Not awaited: the buttons are looked at in the same turn, before anything can have been stored.
  const first = tap(false)
  const buttons = [...document.querySelectorAll<HTMLButtonElement>('[data-study-option]')]
  // The second class of each button carries the verdict. Sorted, because the place of the right
  // option isn't fixed.
  expect(buttons.map(({ classList }) => [...classList][1]).sort()).toEqual(['correct', 'neutral', 'neutral', 'wrong'])
  expect(buttons.every(button => button.disabled)).toBe(true)
  // Both later taps come before the first has finished; the total of 1 shows that neither was
  // counted.
  await Promise.all([first, tap(true), tap(false)])
  expect(dailyRecord()).toMatchObject({ totalActions: 1, wrongAnswers: 1 })
  expect(document.querySelector('[data-study-phase="FEEDBACK"]')).not.toBeNull()
})

it('keeps the choice on the screen, and the answer, when the page is drawn anew with what another device has learnt meanwhile', async () => {
  const { session } = state.study
  const { contentId } = session!.queue[1]
  const day0 = { day0Pass1Completed: true, day0Pass2Completed: true, day0Pass3Completed: true }
  const options = () => [...document.querySelectorAll<HTMLButtonElement>('[data-study-option]:disabled')].map(({ className }) => className)
  const answered = tap(false)
  const painted = options()
  setProgress(`id:${contentId}`, normalizeProgress({ wordId: contentId, ...day0, firstStudied: Date.now(), updatedAt: Date.now() }))
  state.ui.studyProgressRefreshRevision += 1
  render()
  // Makes sure that the redraw did replace the session; otherwise the unchanged options below
  // would prove nothing.
  expect(state.study.session).not.toBe(session)
  expect(options()).toEqual(painted)
  expect(painted).toContain('option wrong')
  await answered
  expect(dailyRecord().totalActions).toBe(1)
  // The answer is counted in the new session, because the session is read again after the waiting
  // and not kept from the tap.
  expect(state.study).toMatchObject({ phase: 'FEEDBACK', session: { answeredItems: 1 } })
})

it('has the answer on the device before its feedback is shown', async () => {
  await tap(false)
  const { feedback } = state.study
  // Reads from the device, not from memory, and finds the one event that the feedback refers to.
  const stored = await hydrate('ann')
  expect(stored.outbox.map(event => event.event_id)).toEqual([feedback?.eventId])
  await reopen()
  expect(state.study).toMatchObject({ phase: 'FEEDBACK', feedback, session: { pendingAdvance: true, answeredItems: 1 } })
  // Without a network it is sent on another day, which asks for something else.
  expect(dailyRecord()).toMatchObject({ newLearned: 1, totalActions: 1, asked: 3 })
})

it('puts everything back when the answer can not be stored, except what others have added', async () => {
  // When they arrive, prepared questions are forgotten.
  await loadItemWordRelations()
  // This first answer succeeds, so the undo further down has to return to a state with one answer
  // in it, not to an empty one.
  await tap(true)
  advanceStudyQuestion()
  const before = record()
  // The real method is kept, so that writes to the other stores still go through.
  const { put } = IDBObjectStore.prototype
  // A function and not an arrow, because the store it is called on arrives as this.
  const store = vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementation(function (this: IDBObjectStore, ...row) {
    // The page stores other things in between.
    if (this.name !== 'learning_outbox') return put.apply(this, row)
    // Stands for study time that is added while the answer is being stored.
    dailyRecord().studySeconds += 7
    throw new DOMException('full', 'QuotaExceededError')
  })
  await tap(true)
  expect(notice()).toBe('浏览器存储空间已满，请清理空间后重试')
  // Takes the 7 seconds off again before comparing. Had the undo put the old copy of the record
  // back, the result would now be 7 too low.
  dailyRecord().studySeconds -= 7
  expect(record()).toEqual(before)
  // All four options can be tapped again, so the painted choice is gone too.
  expect(document.querySelectorAll('[data-study-option]:not(:disabled)')).toHaveLength(4)

  store.mockRestore()
  // The same question again, now with working storage: two answers in all, and no trace of the
  // failed one.
  await tap(true)
  expect(dailyRecord()).toMatchObject({ totalActions: 2, newLearned: 2 })
})

it('keeps a stored answer when its feedback can not be drawn', async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  // Breaks the drawing, not the storage, so the error comes only after the answer is committed.
  const draw = vi.spyOn(Element.prototype, 'innerHTML', 'set').mockImplementation(() => {
    throw new Error('broken')
  })
  await tap(true)
  draw.mockRestore()
  // Nothing is rolled back: the count, the outbox on the device and the list in memory all keep
  // the answer.
  expect(dailyRecord().totalActions).toBe(1)
  expect((await hydrate('ann')).outbox).toHaveLength(1)
  expect(state.pendingSync.learningEvents).toHaveLength(1)
})

it('tells the backend which options were looked at after a wrong answer', async () => {
  await tap(false)
  const { question, feedback } = state.study
  const wrong = question!.options.filter(option => !sameItem(option, question!)).map(studyItemCacheKey)
  // The right option comes last, so the detail ends on it. One of the wrong ones was already
  // tapped as the answer and is merely looked at again.
  for (const key of [...wrong, studyItemCacheKey(question!)]) await answerCurrentQuestion(key)
  expect(feedback?.detail).toBe(studyItemCacheKey(question!))
  const [event] = state.pendingSync.learningEvents
  // The event holds bare ids and the option keys have a type in front, hence the prefix.
  expect(new Set(event.explored_wrong_option_ids.map(id => `word:${id}`))).toEqual(new Set(wrong))
  expect(event.viewed_correct_detail).toBe(true)
})

it('goes past a word that another device has marked as known', async () => {
  const entry = currentStudyItem()!
  // Nothing is drawn after the mark, so the tap still meets the old question. It must leave no
  // event and lead to another word.
  updateContentMark(entry, { isMasteredOverride: true })
  await tap(true)
  expect(state.pendingSync.learningEvents).toEqual([])
  expect(currentStudyItem()?.contentId).not.toBe(entry.contentId)
})

it('counts on top of what was answered in another tab a moment ago', async () => {
  const { contentId } = currentStudyItem()!
  const key = `id:${contentId}`
  const elsewhere = normalizeProgress({ wordId: contentId, reviewCount: 2, correctCount: 2, updatedAt: Date.now() })
  // Goes to the device only; the page's memory doesn't have these two reviews yet.
  await mergeSnapshot('ann', { progress: { [key]: elsewhere } })
  // A channel doesn't hear its own messages, so one plays the other tab and the second tells when
  // the message has gone round.
  const [tab, other] = [1, 2].map(() => new BroadcastChannel('quillora_learning_v1'))
  const heard = new Promise(resolve => other.addEventListener('message', resolve))
  noteInteraction()
  tab.postMessage({ ownerId: 'ann', progress: [key], days: [], events: [], sent: [], runtime: false, replaced: false })
  await heard
  await tap(true)
  // The 2 from the other tab and this one; counted on what the page itself remembered, it would be
  // 1.
  expect(state.progress[key].reviewCount).toBe(3)
})

it('takes no answer while the stored records can not be read', async () => {
  // Without an owner the records count as not read yet, so the answer has to read them first and
  // runs into the failure below.
  setWebLearningHydratedOwner(null)
  const store = vi.spyOn(IDBIndex.prototype, 'getAll').mockImplementation(() => {
    throw new DOMException('broken', 'UnknownError')
  })
  const { progress } = state
  await tap(true)
  expect(notice()).toBe('本地学习记录事务失败')
  // Still the same object: the failed reading has not put an empty progress in its place.
  expect(state.progress).toBe(progress)
  // Beginning a session passes the failure on to its caller, while a tap only shows it as a
  // notice.
  await expect(beginStudySession('new')).rejects.toThrow('本地学习记录事务失败')
  store.mockRestore()
  await beginStudySession('new')
  await tap(true)
  // Only the tap after the recovery counts; the failed one left nothing behind.
  expect(dailyRecord().totalActions).toBe(1)
})
