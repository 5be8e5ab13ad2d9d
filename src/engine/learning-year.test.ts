/*
 * Plays a year of study by one seeded learner over 3000 words and checks the engine's rules after
 * each answer. On a day of study the due reviews come first, then one or two sittings with new
 * words. The sittings share `progress`, which holds the result of each answer, and `chosen`, the
 * day's new words. Time is a number handed to the engine, so a year passes without waiting, and
 * the totals are compared at the end.
 */
import { afterAll, beforeAll, expect, it } from 'vitest'
import { applyAnswer } from './answer.ts'
import { sampleBook } from './book.fixture.ts'
import { isNew, workOn } from './day-work.ts'
import { studyItemCacheKey } from './items.ts'
import { day0Passed } from './progress.ts'
import { seededRandom } from './question.ts'
import { dueRows, isDue, newItemsForStudyDay, scheduleRow, within } from './schedule.ts'
import { advanceSession, createSession, sessionRemaining, sessionTaskProgress } from './session.ts'
import { addStudyDays, getCurrentStudyDay, studyDayStart } from './study-day.ts'
import type { ItemIdentityKey, ProgressEntry, StudyItem } from './types.ts'

const DAYS = 365
const RIGHT = 0.85
/**
 * At most twelve new words a day means at least 250 days of study for 3000 words; about 328 of the
 * 365 days are used.
 */
const DAILY_NEW = 12

const zone = process.env.TZ
// London changes its clocks twice in this year, so days of 23 and 25 hours are passed through.
beforeAll(() => {
  process.env.TZ = 'Europe/London'
})
afterAll(() => {
  // Assigning undefined would leave the text “undefined” in the environment.
  if (zone === undefined) delete process.env.TZ
  else process.env.TZ = zone
})

/** Fails with what was going on; `expect` would take most of the time of so many checks. */
function hold(condition: boolean, rule: string, ...facts: unknown[]) {
  if (!condition) throw new Error(`${rule}: ${JSON.stringify(facts)}`)
}

it('a year of learning loses no item and asks none twice', () => {
  const book = sampleBook(3000)
  const random = seededRandom('a learner')
  const items = new Map(book.map(item => [studyItemCacheKey(item), item]))
  const progress: Record<string, ProgressEntry> = {}
  const itemsOf = (keys: readonly ItemIdentityKey[]) => keys.map(key => items.get(key)!)
  let answers = 0

  // Rows are rebuilt from the progress at each call, so answers just given count.
  const dueAt = (time: number) => {
    const rows = Object.entries(progress).map(([key, entry]) => ({ key, ...scheduleRow(entry) }))
    return itemsOf(dueRows(rows, getCurrentStudyDay(time)).map(({ key }) => key))
  }

  /** What the day's record keeps. */
  let chosen: ItemIdentityKey[] = []
  /** Today's new items that aren't finished. */
  function newItems(day: string): StudyItem[] {
    const isToday = within(day)
    // Words met today, finished or not, and words of earlier days whose Day 0 isn't complete, the
    // first met in front.
    const begun = Object.keys(progress)
      .filter(key => isToday(progress[key].firstStudied) || !day0Passed(progress[key]))
      .sort((a, b) => progress[a].firstStudied! - progress[b].firstStudied!)
    const before = chosen
    const work = workOn(day)
    const counted = new Set(Object.keys(progress).filter(key => isNew(work(progress[key]))))
    chosen = newItemsForStudyDay({
      target: DAILY_NEW,
      counted,
      chosen,
      leftOver: begun.filter(key => !counted.has(key)),
      unseen: [...items.keys()].filter(key => !progress[key]),
      isUnseen: key => !progress[key],
    })
    hold(chosen.length <= DAILY_NEW, "the day's work never grows", chosen)
    // The earlier choice has to be the start of the new one: later calls on a day may only append.
    hold(
      before.every((key, index) => chosen[index] === key),
      'what was chosen stays',
      before,
      chosen,
    )
    hold(
      begun.every(key => chosen.includes(key)),
      'what was begun is finished first',
      begun,
      chosen,
    )
    // Finished words leave the work but stay in `chosen`, where they keep their places taken.
    return itemsOf(chosen.filter(key => !day0Passed(progress[key])))
  }

  /** `patience`: after so many answers the learner leaves. */
  function study(mode: 'new' | 'review', items: StudyItem[], begun: number, patience = Number.POSITIVE_INFINITY) {
    let now = begun
    let session = createSession({ mode, items, progressById: progress, now })
    const task = new Set(items.map(({ contentId }) => contentId))
    hold(session.queue.length === task.size, 'each item of the task is asked first once', session.queue.length, task.size)
    const counted = { answers: 0, right: 0, wrong: 0, new: 0, reviewed: new Set<string>() }

    while (sessionRemaining(session) && session.answeredItems < patience) {
      now += 3000 + Math.floor(random() * 6000)
      const item = session.queue[session.cursor]
      const key = studyItemCacheKey(item)
      const before = progress[key]
      const firstAttemptCorrect = random() < RIGHT
      const result = applyAnswer({ session, progress: before, firstAttemptCorrect, now, random, reuseContentPool: true })
      const after = result.progress
      progress[key] = after

      // Only a wrong answer at the first asking in a review may lower the stage, not one in a
      // relearning step.
      const lapsed = mode === 'review' && !item.relearnStep && !firstAttemptCorrect
      hold(lapsed || after.reviewStage >= (before?.reviewStage ?? 0), 'a stage falls only by a lapse', before, after)
      hold(!before || !day0Passed(before) || day0Passed(after), 'a pass stays completed', before, after)
      // A missing time counts as 0, so setting one for the first time passes and losing one fails.
      for (const clock of ['firstStudied', 'lastAttemptAt', 'lastReviewed', 'actualReviewedAt', 'updatedAt', 'nextDue'] as const) {
        hold((after[clock] ?? 0) >= (before?.[clock] ?? 0), 'a clock never runs backwards', clock, before, after)
      }
      hold(!before?.firstStudied || after.firstStudied === before.firstStudied, 'an item is met once', before, after)
      // The session hasn't advanced yet, so what follows the cursor is what is still to come after
      // this answer.
      const ahead = result.session.queue.slice(session.cursor + 1).filter(({ contentId }) => contentId === item.contentId).length
      const settled = day0Passed(after) && after.relearningStep === 0
      hold(ahead === (settled ? 0 : 1), 'an item comes again until it is settled, and only then', ahead, after)
      // In a review an unsettled item must still be due; in new work it must not be, even halfway
      // through its passes.
      hold(!isDue(after, now) === (settled || mode === 'new'), 'a settled item is done for today', after)

      counted.answers += result.dailyDelta.totalActions
      counted.right += result.dailyDelta.correctAnswers
      counted.wrong += result.dailyDelta.wrongAnswers
      // What was left over is new once more on the day on which it is finished.
      if (!before?.firstStudied) counted.new += result.dailyDelta.newItems
      if (result.dailyDelta.reviewedItemId) counted.reviewed.add(result.dailyDelta.reviewedItemId)
      session = advanceSession(result.session, { reuseContentPool: true })
    }
    answers += session.answeredItems
    hold(
      counted.answers === session.answeredItems && counted.right + counted.wrong === counted.answers,
      'every answer counts once',
      counted,
    )
    // The totals below hold for finished sessions only, but words met before leaving still count
    // as new.
    if (sessionRemaining(session)) return counted.new
    hold(
      mode === 'new' ? counted.reviewed.size === 0 : counted.new === 0 && counted.reviewed.size === task.size,
      'reviews and new items add up',
      counted,
    )
    const { completed, total } = sessionTaskProgress(session)
    hold(completed === total && total === task.size, 'the task is complete', completed, total)
    return counted.new
  }

  let learnt = 0
  for (let index = 0, day = '2026-01-05'; index < DAYS; index += 1, day = addStudyDays(day, 1)) {
    // Late on some evenings, after midnight on others, and now and then not at all.
    if (random() < 0.1) continue
    // At most 19 hours after the day begins, which leaves the later sittings room even on the
    // 23-hour day.
    const now = studyDayStart(day) + Math.floor(random() * 20) * 3_600_000
    hold(getCurrentStudyDay(now) === day, 'the day', day, now)
    const due = dueAt(now)
    hold(new Set(due).size === due.length, 'no item is due twice', due.length)
    study('review', due, now)
    // Emptied once a day and not between sittings, so that the second sitting goes on with the
    // first one's choice.
    chosen = []
    // Now and then the learner leaves in the middle, and comes back in the evening or on another day.
    const leaves = random() < 0.3
    // Undefined selects the endless default patience; a learner who leaves gives at most 29
    // answers.
    learnt += study('new', newItems(day), now + 600_000, leaves ? Math.floor(random() * 30) : undefined)
    if (!leaves || random() < 0.5) learnt += study('new', newItems(day), now + 1_800_000)
    hold(dueAt(now).length === 0, 'nothing is due any more', day)
  }

  const entries = Object.values(progress)
  // The first number shows that each word was met, the second that each first meeting counted as
  // new just once.
  expect([entries.length, learnt]).toEqual([3000, 3000])
  expect(entries.every(entry => day0Passed(entry) && entry.nextDue)).toBe(true)
  const mastered = entries.filter(({ masteryStage }) => masteryStage === 'mastered').length
  expect(mastered / entries.length).toBeGreaterThan(0.5)
  expect(answers).toBeGreaterThan(20_000)
})
