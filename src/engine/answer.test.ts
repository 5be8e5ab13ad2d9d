/*
 * Checks what one answer does to an item's progress, the session's queue, the learning event and
 * the day's counts, with the real session and schedule code and no mocks. The helper `answer`
 * lists the item `x` before twenty fillers and applies one answer; `again` reads from the
 * resulting queue when `x` returns. Longer courses are played by handing the progress of one
 * result to the next call, which starts a new session. The helper fixes time and randomness, so
 * gaps and due times can be compared exactly.
 */
import { describe, expect, it } from 'vitest'
import { type AnswerOptions, applyAnswer, takeOutboxBatch } from './answer.ts'
import { advanceSession, createSession } from './session.ts'
import { DAY_MS, nextNaturalDay } from './study-day.ts'
import type { AnswerResult, ContentType } from './types.ts'

/**
 * Months count from 0 in `Date`, so these are days of September 2026, in local time and at noon
 * unless an hour is given.
 */
const at = (day: number, hour = 12, minute = 0) => new Date(2026, 8, day, hour, minute).getTime()
const NOW = at(11)
/**
 * There are more fillers than the longest gap tested here, 12, so an item put back has enough
 * entries to come after.
 */
const others = Array.from({ length: 20 }, (_, index) => ({ contentType: 'word' as const, contentId: `other${index}` }))
const passed = { day0Pass1Completed: true, day0Pass2Completed: true, day0Pass3Completed: true, schedulerSchemaVersion: 6 }
const reviewed = {
  ...passed,
  firstStudied: at(1),
  lastReviewed: at(10),
  actualReviewedAt: at(10),
  masteryStage: 'consolidating' as const,
  reviewStage: 2,
}

/** Answers the first question of a session of the mode, about the item `x`. */
function answer(mode: string, correct: boolean, progress: object = {}, more: Partial<AnswerOptions> & { type?: ContentType } = {}) {
  // The type belongs to the queue item and its progress key; what remains is passed to
  // `applyAnswer` as options.
  const { type = 'word', ...options } = more
  const session = createSession({
    mode,
    items: [{ contentType: type, contentId: 'x' }, ...others],
    progressById: { [`${type}:x`]: progress },
    now: NOW,
  })
  // Drawing 0 gives the lower end of a gap. The options come last so that a test can replace `now`
  // or `random`; the session itself is still created at `NOW`.
  return applyAnswer({ session, progress, firstAttemptCorrect: correct, now: NOW, random: () => 0, ...options })
}
/** How many entries later the item comes again, and as what. */
function again({ session }: AnswerResult) {
  // Looking only behind the cursor skips the entry just answered. With the cursor at 0 and the
  // item at index 7, six others come in between.
  const index = session.queue.findIndex((item, place) => place > session.cursor && item.contentId === 'x')
  // Without a later entry the index is -1, and the empty object keeps the destructuring from
  // throwing before null is returned.
  const { mode, passNumber, relearnStep, direction, attempt } = session.queue[index] ?? {}
  return index < 0 ? null : [index - session.cursor - 1, mode, passNumber ?? relearnStep, direction, attempt]
}

describe('the first day', () => {
  it('goes through three passes', () => {
    const first = answer('new', true)
    expect(first.progress).toMatchObject({
      firstStudied: NOW,
      day0Pass1Completed: true,
      masteryStage: 'learning',
      learningStage: 'day0',
      status: 'unknown',
    })
    expect(first.progress.weaknessScore).toBe(0)
    expect(first.dailyDelta).toMatchObject({ contentType: 'word', newItems: 1, reviewedItemId: null, correctAnswers: 1 })
    expect(first.session).toMatchObject({ completedTaskItemIds: [], pendingAdvance: true, answeredItems: 1 })
    expect(again(first)).toEqual([6, 'new', 2, 'en_to_zh', 1])
    // The gap after the second pass runs from 8 to 12, and the draw is capped at 0.999999: 8 +
    // floor(0.999999 × 5) = 12, the upper end.
    expect(again(answer('new', true, first.progress, { random: () => 0.9999999 }))).toEqual([12, 'new', 3, 'zh_to_en', 1])

    // Two passes are done and the item was begun earlier the same day, so this answer ends the
    // first day without counting the item as new again.
    const last = answer('new', true, { ...passed, day0Pass3Completed: false, firstStudied: at(11, 9), masteryStage: 'learning' as const })
    expect(last.progress).toMatchObject({ masteryStage: 'consolidating', status: 'fuzzy', reviewStage: 0, nextDue: nextNaturalDay(NOW) })
    expect([again(last), last.session.completedTaskItemIds, last.dailyDelta.newItems]).toEqual([null, ['word:x'], 0])
  })

  it('asks a missed pass again', () => {
    const missed = answer('new', false, {
      firstStudied: at(11, 9),
      day0Pass1Completed: true,
      masteryStage: 'learning',
      schedulerSchemaVersion: 6,
    })
    // The score rises by the plain 2: no wrong answer came before and the item wasn't stable. The
    // due time stays 0 while passes are open.
    expect(missed.progress).toMatchObject({ day0LapseCount: 1, weaknessScore: 2, lastWeakReason: '客观题答错', nextDue: 0 })
    expect(again(missed)).toEqual([3, 'new', 2, 'en_to_zh', 2])
  })

  it('takes nothing back that another device did meanwhile', () => {
    // The session is created without the progress, so it knows nothing of the later stage; that
    // comes in only with the answer. The attempt is counted, 4 to 5, but stage and due time stay.
    const session = createSession({ items: [{ contentType: 'word', contentId: 'x' }], now: NOW })
    const ahead = { ...reviewed, reviewStage: 3, nextDue: at(20), reviewCount: 4 }
    const { progress } = applyAnswer({ session, progress: ahead, firstAttemptCorrect: true, now: NOW })
    expect(progress).toMatchObject({ reviewStage: 3, nextDue: at(20), lastAttemptAt: NOW, reviewCount: 5 })
  })

  it('goes on after an unfinished word was practised as weak', () => {
    const begun = { firstStudied: at(11, 9), day0Pass1Completed: true, schedulerSchemaVersion: 6 }
    // The mistake starts relearning at step 1. Of the two right answers below, the inner one leads
    // to step 2 and the outer one ends relearning, since each new session takes the step from the
    // progress handed on.
    const wrong = answer('weak', false, begun)
    const confirmed = answer('weak', true, answer('weak', true, wrong.progress).progress)
    expect(confirmed.progress).toMatchObject({ relearningStep: 0, learningStage: 'day0', nextDue: 0, actualReviewedAt: 0 })
    expect([again(confirmed), confirmed.session.completedTaskItemIds]).toEqual([null, ['word:x']])
  })

  it('ends a first screening after one pass', () => {
    const screened = answer('quick', true)
    expect([again(screened), screened.session.completedTaskItemIds]).toEqual([null, ['word:x']])
    // A missed screening comes back as a screening, with the same pass and the second attempt.
    expect(again(answer('quick', false))).toEqual([3, 'quick', 1, 'en_to_zh', 2])
  })
})

describe('a right review', () => {
  // After the changes to `reviewed` come the expected stage, days and mastery. In the third row
  // the streak goes from 2 to 3, so stage 2 moves up by two to 4, which means 30 days. The last
  // row is already at the top and stays there.
  it.each([
    ['stage 0', { reviewStage: 0 }, 1, 3, 'consolidating'],
    ['stage 0 after a hard first day', { reviewStage: 0, day0LapseCount: 1 }, 1, 2, 'consolidating'],
    ['stage 2, the third in a row', { reviewCorrectStreak: 2 }, 4, 30, 'mastered'],
    ['stage 6', { reviewStage: 6 }, 6, 120, 'mastered'],
  ])('at %s', (_name, more, stage, days, mastery) => {
    const { progress } = answer('review', true, { ...reviewed, ...more })
    expect(progress).toMatchObject({ reviewStage: stage, nextDue: NOW + days * DAY_MS, masteryStage: mastery, actualReviewedAt: NOW })
  })

  it('of a weak word counts only when it is due', () => {
    const early = { ...reviewed, weaknessScore: 5, reviewCorrectStreak: 1, nextDue: at(12) }
    // Two points go, 5 to 3: one for the right answer and one because the last review was on
    // another date. The next answer falls on the same date and takes only one.
    const practised = answer('weak', true, early).progress
    expect(practised).toMatchObject({ ...early, weaknessScore: 3, lastAttemptAt: NOW })
    expect(answer('weak', true, practised).progress.weaknessScore).toBe(2)
    // A mistake before the due time still lowers stage 2 to 0 and starts relearning, but it leaves
    // the streak alone.
    expect(answer('weak', false, early).progress).toMatchObject({ reviewCorrectStreak: 1, reviewStage: 0, relearningStep: 1 })
    const due = { ...early, nextDue: at(11) }
    expect(answer('weak', true, due).progress).toMatchObject({ reviewCorrectStreak: 2, reviewStage: 3, nextDue: NOW + 14 * DAY_MS })
    expect(answer('weak', false, due).progress.reviewCorrectStreak).toBe(0)
  })

  // The calendar date decides about the second point, not the study day: 23:30 and 0:30 take off
  // 2, while 3:00 and 5:00 of one date take off 1. In the last row the score can't fall below 0,
  // yet the reported delta is -1.
  it.each([
    ['on another date', at(10, 23, 30), at(11, 0, 30), 3, 1, -2],
    ['on the same date, but another study day', at(11, 3), at(11, 5), 3, 2, -1],
    ['of an item that isn’t weak', at(11, 3), at(11, 5), 0, 0, -1],
  ])('%s makes it less weak', (_name, lastReviewed, now, before, after, delta) => {
    const { weakness, progress } = answer('review', true, { ...reviewed, lastReviewed, weaknessScore: before }, { now })
    expect(weakness).toEqual({ before, after, delta, entered: false })
    expect([progress.weaknessScore, progress.lastWeakReason]).toEqual([after, '客观题答对'])
  })
})

describe('a lapse', () => {
  const mastered = { ...reviewed, reviewStage: 4, masteryStage: 'mastered' as const, reviewCorrectStreak: 3, nextDue: at(9) }

  it('is learnt again in two steps, then reviewed from a lower stage', () => {
    const lapse = answer('review', false, mastered)
    expect(lapse.progress).toMatchObject({
      reviewStage: 2,
      lapseCount: 1,
      reviewCorrectStreak: 0,
      relearningStep: 1,
      masteryStage: 'learning',
      nextDue: at(9),
    })
    // A mistake costs 2, and 2 more on a mastered item, which lifts the score from 0 over the
    // weakness threshold in one go.
    expect(lapse.progress).toMatchObject({ weaknessScore: 4, lastWeakReason: '巩固后遗忘', weakEnteredAt: NOW })
    expect(lapse.weakness.entered).toBe(true)
    expect(lapse.session.completedTaskItemIds).toEqual([])
    expect(again(lapse)).toEqual([3, 'review', 1, 'en_to_zh', 1])

    // The lapse has already made the item `learning`, so this mistake costs 2 + 1 for the quick
    // repetition, 4 to 7. It repeats the step and doesn't lower the stage or count a lapse again.
    const repeated = answer('review', false, lapse.progress, { now: NOW + 1000 })
    expect(repeated.progress).toMatchObject({ weaknessScore: 7, lastWeakReason: '短期重复答错', reviewStage: 2, lapseCount: 1 })
    expect(again(repeated)).toEqual([3, 'review', 1, 'en_to_zh', 2])

    // The first right step leaves the score and the review date as they were; only the second one
    // closes the lapse.
    const first = answer('review', true, lapse.progress)
    expect([first.progress.relearningStep, first.progress.weaknessScore, first.progress.lastReviewed]).toEqual([2, 4, at(10)])
    expect(again(first)).toEqual([6, 'review', 2, 'zh_to_en', 1])

    const second = answer('review', true, first.progress)
    expect(second.progress).toMatchObject({
      relearningStep: 0,
      reviewStage: 2,
      nextDue: nextNaturalDay(NOW),
      masteryStage: 'consolidating',
    })
    expect([again(second), second.session.completedTaskItemIds]).toEqual([null, ['word:x']])
  })

  it('makes an item without a time due at once', () => {
    expect(answer('review', false, reviewed).progress.nextDue).toBe(NOW)
  })
})

describe('what an answer reports', () => {
  const clicked = { firstClickedOptionId: 'y', eventId: 'e', userId: 'u', responseTimeMs: -5 }

  it('of a word', () => {
    // The repeated `y`, the answer `x` itself and the empty id are dropped before the list is cut
    // to three, so `w` falls away. The negative response time becomes 0.
    const { event } = answer('review', false, reviewed, {
      ...clicked,
      bookId: 'b',
      presentedDistractorWordIds: ['y', 'x', 'y', '', 'z', 'v', 'w'],
    })
    expect(event).toMatchObject({ event_id: 'e', user_id: 'u', word_id: 'x', book_id: 'b', question_result: 'wrong', response_time_ms: 0 })
    expect([event.first_clicked_option_word_id, event.presented_distractor_word_ids]).toEqual(['y', ['y', 'z', 'v']])
    expect(event.created_at).toBe(new Date(NOW).toISOString())
    expect(event).not.toHaveProperty('phrase_id')
  })

  it('of an entry of a user word book', () => {
    const unmatched = { ...clicked, type: 'unmatched' as const, revisionId: 'r' }
    const { event, progress, dailyDelta } = answer('new', false, {}, { ...unmatched, firstClickedOptionType: 'word' })
    expect(event).toMatchObject({ user_entry_id: 'x', revision_id: 'r', selected_word_id: 'y', selected_user_entry_id: null })
    expect(dailyDelta).toMatchObject({ contentType: 'unmatched', newItems: 1 })
    expect(progress).toMatchObject({ contentType: 'unmatched', contentId: 'x', userEntryId: 'x', revisionId: 'r' })
    // An option of a type other than word or user entry fills neither of the two selection fields.
    const other = answer('new', false, {}, { ...unmatched, firstClickedOptionType: 'phrase' })
    expect(other.event).toMatchObject({ selected_word_id: null, selected_user_entry_id: null })
  })
})

it('refuses what isn’t a question to answer, and changes nothing that it was given', () => {
  expect(() => answer('book-review', true)).toThrow('全书复习须保存到独立轮次')
  expect(() => answer('quick-preview', true)).toThrow('只读详情不能提交学习记录')
  expect(() => applyAnswer({ session: createSession(), firstAttemptCorrect: true })).toThrow('当前题目状态无效')
  // A missing session has to end in the same message as an empty one, not in a TypeError.
  expect(() => applyAnswer({ session: null as never, firstAttemptCorrect: true })).toThrow('当前题目状态无效')

  const session = createSession({ items: others, now: NOW })
  expect(() => applyAnswer({ session, item: { mode: 'new' } as never, firstAttemptCorrect: true })).toThrow('当前学习项缺少内容ID')
  const before = structuredClone(session)
  // Sharing the content pool mustn't let a change reach the given session either, so the
  // comparison is made with sharing on.
  const answered = applyAnswer({ session, firstAttemptCorrect: false, reuseContentPool: true })
  expect(session).toEqual(before)
  // An answered session waits to be advanced; until then a second answer is refused, which keeps
  // one question from counting twice.
  expect(() => applyAnswer({ session: answered.session, firstAttemptCorrect: true })).toThrow('当前题目状态无效')
  expect(applyAnswer({ session: advanceSession(answered.session), firstAttemptCorrect: true }).session.answeredItems).toBe(2)
})

it('takes 1 to 100 entries of the outbox at once', () => {
  const outbox = Array.from({ length: 300 }, (_, index) => index)
  // 0 and NaN fall back to 100, 250 is capped at 100, -5 is raised to 1 and 7.9 is cut to 7. The
  // outbox is longer than the cap, so its end plays no part.
  expect([0, 250, -5, 7.9, Number.NaN].map(size => takeOutboxBatch(outbox, size).length)).toEqual([100, 100, 1, 7, 100])
  expect(takeOutboxBatch(null)).toEqual([])
})
