/*
 * Turns one answer into new progress, a changed session, a learning event and the day's counts.
 * `applyAnswer` checks the session, works on a copy of it and on normalized progress, updates the
 * counters and the weakness score, and then lets one of three handlers decide: initial passes,
 * relearning steps or ordinary reviews. The handler changes the progress in place and returns an
 * entry to ask again, or null when the item is finished for now. Only after that are the stages
 * derived, the task ticked off and the session marked as waiting to advance. The progress before
 * the answer is kept apart, since the day's counts compare both.
 */
import { change } from './change.ts'
import { isNew, workOn } from './day-work.ts'
import { studyItemCacheKey } from './items.ts'
import { QUESTION_OPTIONS } from './options.ts'
import {
  day0Passed,
  deriveMasteryStage,
  identityFields,
  learningStageOf,
  nextIncompletePass,
  normalizeProgress,
  statusOfStage,
  WEAKNESS_THRESHOLD,
} from './progress.ts'
import { dueOn } from './schedule.ts'
import { cloneSession, completedItemsOf, type ItemReferences, insertLater, makeQueueItem, randomText, taskItemsOf } from './session.ts'
import { addIntervalDays, DAY_MS, getCurrentStudyDay, localDateKey, nextNaturalDay } from './study-day.ts'
import type {
  AnswerResult,
  ContentType,
  DailyDelta,
  LearningEvent,
  ProgressEntry,
  StudyQueueItem,
  StudySession,
  WeaknessChange,
} from './types.ts'

/** Days to the next review, by review stage. Stage 0 is always due on the next study day. */
export const BASE_INTERVALS_DAYS = [1, 3, 7, 14, 30, 60, 120] as const
/** How many other items come before an item is asked again: at least, at most. */
export const DAY0_PASS1_GAP = [6, 8] as const
/**
 * Taken after a right answer to a pass other than the first, while another pass is still open.
 */
export const DAY0_PASS2_GAP = [8, 12] as const
/**
 * Also used after a lapse, so that the first relearning step comes soon.
 */
export const WRONG_RETRY_GAP = [3, 5] as const
/**
 * Separates the two relearning steps, so the second one isn't answered straight from the first.
 */
export const RELEARN_CONFIRM_GAP = [6, 10] as const
/** From this many right reviews in a row on, an item moves two stages at once. */
const FAMILIAR_REVIEW_CORRECT_STREAK = 3
/** The stage after a lapse, by the stage before it. */
const REVIEW_STAGE_DOWNGRADES = [0, 0, 0, 1, 2, 3, 4]
/**
 * This is 6, the last index of both the intervals and the downgrades; stages are capped to it
 * before they serve as an index.
 */
const LAST_STAGE = BASE_INTERVALS_DAYS.length - 1

export interface AnswerOptions {
  session: StudySession
  /** The answered entry; without it, the session's current one. */
  item?: StudyQueueItem
  /** The item's stored progress in any shape. */
  progress?: Partial<ProgressEntry> | null
  firstAttemptCorrect: boolean
  /**
   * In milliseconds; 0 counts as missing and gives the current time.
   */
  now?: number
  /** Shares the session's content pool with the result. */
  reuseContentPool?: boolean
  /** Draws the gap before the item is asked again. */
  random?(): number
  eventId?: string
  userId?: string
  /**
   * For this and the next two ids, an entry asked again keeps the answered entry's own value
   * first, while the event prefers the value given here.
   */
  bookId?: string | null
  phraseBookId?: string | null
  revisionId?: string | null
  lexicalType?: string
  firstClickedOptionId?: string
  firstClickedOptionType?: ContentType
  presentedDistractorWordIds?: readonly string[]
  responseTimeMs?: number
}

/** A whole number from low to high, each as likely. */
function rangeRandom([low, high]: readonly [number, number], random: () => number): number {
  // The cap below 1 keeps a draw of exactly 1 from going past the upper end: for 3 to 5, 0.999999
  // × 3 rounds down to 2 and gives 5.
  const drawn = Math.min(0.999999, Math.max(0, random()))
  return low + Math.floor(drawn * (high - low + 1))
}

const oneMore = (count: number | undefined, more: boolean) => (count ?? 0) + (more ? 1 : 0)

/** Moves the score by one answer outside of initial learning and relearning, or by any wrong one. */
function applyWeakness(progress: ProgressEntry, correct: boolean, now: number, wasStable: boolean, repeatedWrong: boolean): WeaknessChange {
  const before = progress.weaknessScore
  // A wrong answer costs from 2 to 5 points: a mastered item missed twice within a day would get 2
  // + 1 + 2.
  const delta = correct ? -1 : 2 + (repeatedWrong ? 1 : 0) + (wasStable ? 2 : 0)
  // The score stops at 0, but the delta stays as drawn up, so a right answer at 0 reports -1 with
  // the score unchanged.
  const after = Math.max(0, before + delta)
  // True only for the answer that crosses the threshold; further mistakes keep the time at which
  // the item became weak.
  const entered = before < WEAKNESS_THRESHOLD && after >= WEAKNESS_THRESHOLD
  progress.weaknessScore = after
  progress.lastWeakReason = correct ? '客观题答对' : wasStable ? '巩固后遗忘' : repeatedWrong ? '短期重复答错' : '客观题答错'
  progress.lastWeakEventAt = now
  if (entered) progress.weakEnteredAt = now
  return { before, after, delta, entered }
}

interface Answer {
  /** Changed by what the answer does to it. */
  progress: ProgressEntry
  item: StudyQueueItem
  id: string
  references: ItemReferences
  correct: boolean
  now: number
}
/** An entry to ask again, and how many other items come first. */
interface Requeued {
  entry: StudyQueueItem
  gap: readonly [number, number]
}

function answerPass({ progress, item, id, references, correct, now }: Answer): Requeued | null {
  // An entry without a pass number asks the first open pass, or pass 1 when none is open.
  const pass = item.passNumber || nextIncompletePass(progress) || 1
  progress.lastReviewed = now
  if (!correct) {
    progress.day0LapseCount += 1
    // Keeping `quickOnly` makes the retry of a screening end after its one pass, too.
    const retry = { ...references, passNumber: pass, quickOnly: item.quickOnly, attempt: (item.attempt || 1) + 1 }
    return { entry: makeQueueItem(id, item.mode, retry), gap: WRONG_RETRY_GAP }
  }
  // Done meanwhile on another device, which may have reviewed it since: that stays.
  if (day0Passed(progress)) return null
  if (pass === 1) progress.day0Pass1Completed = true
  else if (pass === 2) progress.day0Pass2Completed = true
  else progress.day0Pass3Completed = true
  // Has to be read after the flag above is set, or it would name the pass just answered.
  const next = nextIncompletePass(progress)
  if (!next) {
    progress.day0FinishedAt = now
    progress.reviewStage = 0
    progress.reviewCorrectStreak = 0
    progress.relearningStep = 0
    progress.nextDue = nextNaturalDay(now)
    return null
  }
  // A screening leaves the remaining passes open, with no due time, instead of queueing them now.
  if (item.quickOnly) return null
  const entry = makeQueueItem(id, 'new', { ...references, passNumber: next })
  return { entry, gap: pass === 1 ? DAY0_PASS1_GAP : DAY0_PASS2_GAP }
}

function answerRelearning({ progress, item, id, references, correct, now }: Answer): Requeued | null {
  const step = item.relearnStep!
  // The step of the entry counts, even where the stored progress holds another one.
  progress.relearningStep = step
  // A first right step only leads to the second, asked in the other direction; review date and due
  // time wait for that one.
  if (correct && step === 1) {
    progress.relearningStep = 2
    return { entry: makeQueueItem(id, item.mode, { ...references, relearnStep: 2, direction: 'zh_to_en' }), gap: RELEARN_CONFIRM_GAP }
  }
  if (correct && step === 2) {
    progress.relearningStep = 0
    progress.reviewCorrectStreak = 0
    // Practised as a weak word before its first day is done: the passes are still to come. One that is due all the same moves on.
    if (!day0Passed(progress) && !progress.nextDue) return null
    progress.lastReviewed = now
    progress.actualReviewedAt = now
    progress.nextDue = nextNaturalDay(now)
    return null
  }
  // A mistake repeats the same step in its own direction. The stage was lowered by the lapse that
  // led here and isn't lowered again.
  const direction = step === 1 ? 'en_to_zh' : 'zh_to_en'
  const retry = makeQueueItem(id, item.mode, { ...references, relearnStep: step, direction, attempt: (item.attempt || 1) + 1 })
  return { entry: retry, gap: WRONG_RETRY_GAP }
}

function answerReview({ progress, item, id, references, correct, now }: Answer): Requeued | null {
  // Stored stages may be fractional or too high; both tables below need a whole index up to 6.
  const stage = Math.min(LAST_STAGE, Math.trunc(progress.reviewStage))
  // Weak words are practised at any time: that is a review only when one is due.
  const review = item.mode === 'review' || dueOn(getCurrentStudyDay(now))(progress)
  if (correct) {
    if (!review) return null
    progress.reviewCorrectStreak += 1
    // The streak already includes this answer, so the third right review in a row is the first to
    // move two stages, for example from 2 to 4.
    const step = progress.reviewCorrectStreak >= FAMILIAR_REVIEW_CORRECT_STREAK ? 2 : 1
    progress.reviewStage = Math.min(LAST_STAGE, stage + step)
    // A word that was hard on its first day comes back sooner.
    const days = stage === 0 && progress.day0LapseCount > 0 ? 2 : BASE_INTERVALS_DAYS[progress.reviewStage]
    progress.lastReviewed = now
    progress.actualReviewedAt = now
    // Counted from the answer, not from the old due time, so a late review doesn't shorten the
    // next interval.
    progress.nextDue = addIntervalDays(now, days)
    progress.relearningStep = 0
    return null
  }
  // A mistake in weak practice is a lapse even when no review is due: the stage falls and
  // relearning starts, while streak and due time stay.
  progress.lapseCount += 1
  progress.reviewStage = REVIEW_STAGE_DOWNGRADES[stage]
  progress.relearningStep = 1
  if (review) {
    progress.reviewCorrectStreak = 0
    // An existing due time is kept; only 0 becomes now. The second relearning step later moves it
    // to the next day.
    progress.nextDue ||= now
  }
  return { entry: makeQueueItem(id, item.mode, { ...references, relearnStep: 1, direction: 'en_to_zh' }), gap: WRONG_RETRY_GAP }
}

/** The spaced repetition: what a first click on the current question changes. Changes no argument. */
export function applyAnswer(options: AnswerOptions): AnswerResult {
  const item = options.item ?? options.session?.queue?.[options.session.cursor]
  // Both modes are looked at because an entry can be passed in separately. These refusals come
  // before the general check, so they win even where no entry is found.
  const modes = [options.session?.mode, item?.mode]
  if (modes.includes('book-review')) throw new Error('全书复习须保存到独立轮次')
  if (modes.includes('quick-preview')) throw new Error('只读详情不能提交学习记录')
  if (!options.session || !item || options.session.pendingAdvance) throw new Error('当前题目状态无效')
  const now = options.now || Date.now()
  const session = cloneSession(options.session, options.reuseContentPool)

  const { contentType: type, contentId: id } = item
  if (!id) throw new Error('当前学习项缺少内容ID')
  const correct = Boolean(options.firstAttemptCorrect)
  const references: ItemReferences = {
    contentType: type,
    bookId: item.bookId ?? options.bookId,
    phraseBookId: item.phraseBookId ?? options.phraseBookId,
    revisionId: item.revisionId ?? options.revisionId,
    lexicalType: item.lexicalType ?? options.lexicalType,
  }

  const previousProgress = normalizeProgress(options.progress, now)
  // Written before the copy is made, so that the progress before and after both carry the item's
  // identity.
  change(previousProgress, identityFields(item))
  if (type === 'unmatched') previousProgress.revisionId = references.revisionId ?? previousProgress.revisionId ?? null

  // The copy keeps the earlier state untouched for the result and for the day's counts.
  const progress = { ...previousProgress }
  const day0 = item.mode === 'new' || item.mode === 'quick'
  // Initial passes and relearning steps: right answers there don't lower the weakness score, wrong
  // ones still raise it.
  const corrective = day0 || Boolean(item.relearnStep)
  // Must be read before `lastAttemptAt` is overwritten below, as the repetition and the date
  // comparison depend on it. A quick repetition means less than 24 hours, whatever the date.
  const previousAttempt = progress.lastAttemptAt || progress.lastReviewed || 0
  const repeatedWrong = !correct && progress.lastResult === 'wrong' && previousAttempt > 0 && now - previousAttempt < DAY_MS
  const wasStable = progress.masteryStage === 'mastered' || progress.masteryStage === 'consolidating'

  progress.firstStudied ||= now
  progress.lastAttemptAt = now
  progress.updatedAt = now
  progress.lastResult = correct ? 'correct' : 'wrong'
  progress.lastDirection = item.direction
  progress.reviewCount = oneMore(progress.reviewCount, true)
  progress.correctCount = oneMore(progress.correctCount, correct)
  progress.wrongCount = oneMore(progress.wrongCount, !correct)

  const score = progress.weaknessScore
  let weakness: WeaknessChange = { before: score, after: score, delta: 0, entered: false }
  if (!correct || !corrective) weakness = applyWeakness(progress, correct, now, wasStable, repeatedWrong)
  // With a score of 3 and the last attempt on another date, the answer takes it to 2 and this step
  // to 1, so the reported delta is -2. An item without an earlier attempt gets no second point.
  if (correct && !corrective && previousAttempt && localDateKey(previousAttempt) !== localDateKey(now)) {
    // Remembered on another day than last time.
    progress.weaknessScore = Math.max(0, progress.weaknessScore - 1)
    weakness = { ...weakness, after: progress.weaknessScore, delta: progress.weaknessScore - score }
  }

  // The initial modes come first, so a relearning step on such an entry is ignored.
  const answer = day0 ? answerPass : item.relearnStep ? answerRelearning : answerReview
  const requeued = answer({ progress, item, id, references, correct, now })
  if (requeued) insertLater(session, requeued.entry, rangeRandom(requeued.gap, options.random ?? Math.random))

  // Derived from what the handler has just changed, and the status in turn from the mastery stage,
  // so this order matters.
  progress.masteryStage = deriveMasteryStage(progress)
  progress.learningStage = learningStageOf(progress)
  progress.status = statusOfStage(progress.masteryStage)

  completeTask(session, item, !requeued)
  // Blocks another answer until the session is advanced.
  session.pendingAdvance = true
  session.answeredItems = (session.answeredItems || 0) + 1
  return {
    session,
    progress,
    previousProgress,
    event: learningEvent(options, item, id, references, now),
    weakness,
    dailyDelta: dailyDelta(type, correct, previousProgress, progress, now),
  }
}

/** Ticks the item off the visible task when none of its questions follow. */
function completeTask(session: StudySession, item: StudyQueueItem, done: boolean) {
  session.taskItemIds = taskItemsOf(session)
  session.completedTaskItemIds = completedItemsOf(session)
  const identity = studyItemCacheKey(item)
  // An item outside the visible task isn't ticked off, and one already ticked isn't added again.
  if (done && session.taskItemIds.includes(identity) && !session.completedTaskItemIds.includes(identity)) {
    session.completedTaskItemIds.push(identity)
  }
}

function learningEvent(options: AnswerOptions, item: StudyQueueItem, id: string, references: ItemReferences, now: number): LearningEvent {
  const type = references.contentType
  const clicked = String(options.firstClickedOptionId ?? '')
  const clickedType = options.firstClickedOptionType ?? type
  const time = new Date(now).toISOString()
  // Spreading `false` adds nothing, so the event carries only the id fields of its own content
  // type.
  return {
    event_id: options.eventId || `event-${now}-${randomText()}`,
    user_id: options.userId ?? '',
    ...(type === 'word' && { word_id: id, book_id: options.bookId ?? item.bookId ?? null }),
    ...(type === 'phrase' && { phrase_id: id, phrase_book_id: options.phraseBookId ?? item.phraseBookId ?? null }),
    ...(type === 'unmatched' && { user_entry_id: id, revision_id: options.revisionId ?? item.revisionId ?? null }),
    session_id: options.session.sessionId,
    mode: item.mode,
    direction: item.direction,
    pass_number: item.passNumber ?? null,
    ...(type === 'word' && {
      correct_option_word_id: id,
      first_clicked_option_word_id: clicked,
      presented_distractor_word_ids: [...new Set((options.presentedDistractorWordIds ?? []).map(String))]
        .filter(word => word && word !== id)
        .slice(0, QUESTION_OPTIONS - 1),
    }),
    ...(type === 'phrase' && { correct_option_phrase_id: id, first_clicked_option_phrase_id: clicked }),
    ...(type === 'unmatched' && {
      selected_word_id: clicked && clickedType === 'word' ? clicked : null,
      selected_user_entry_id: clicked && clickedType === 'unmatched' ? clicked : null,
    }),
    first_attempt_correct: Boolean(options.firstAttemptCorrect),
    question_result: options.firstAttemptCorrect ? 'correct' : 'wrong',
    response_time_ms: Math.max(0, options.responseTimeMs || 0),
    explored_wrong_option_ids: [],
    created_at: time,
    updated_at: time,
  }
}

function dailyDelta(contentType: ContentType, correct: boolean, before: ProgressEntry, after: ProgressEntry, now: number): DailyDelta {
  const work = workOn(getCurrentStudyDay(now))
  // Both states are judged for the same study day, so an item counts as new or reviewed only with
  // the answer that makes it so; further answers that day add just to the actions.
  const [had, has] = [work(before), work(after)]
  return {
    contentType,
    newItems: isNew(has) && !isNew(had) ? 1 : 0,
    reviewedItemId: has === 'reviewed' && had !== 'reviewed' ? after.contentId : null,
    totalActions: 1,
    correctAnswers: correct ? 1 : 0,
    wrongAnswers: correct ? 0 : 1,
  }
}

/** The first entries of the outbox, 1 to 100. */
export function takeOutboxBatch<Entry>(items: readonly Entry[] | null | undefined, maxBatchSize = 100): Entry[] {
  // Cutting to a whole number comes before the fallback, so 0.5 becomes 0 and then 100, just as
  // NaN does; negative sizes give 1.
  const limit = Math.min(100, Math.max(1, Math.trunc(maxBatchSize) || 100))
  return Array.isArray(items) ? items.slice(0, limit) : []
}
