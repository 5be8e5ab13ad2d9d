/*
 * Carries a student through a list of words as plain state that the caller keeps and hands back.
 * beginRun builds the queue and asks the first question, answerRun judges a choice, and advanceRun
 * moves on; withoutMastered can come in between when the set of known words has grown. Whenever
 * the cursor comes to stand at another entry, ask makes its question, or drops words until one can
 * be made. answerRun also returns the progress, event and daily counts for the caller to store.
 */
import { applyAnswer } from '../../../src/engine/answer.ts'
import { sameItem, studyItemCacheKey } from '../../../src/engine/items.ts'
import { day0Passed, localProgressStateClock, normalizeProgress, statesOf } from '../../../src/engine/progress.ts'
import { askedQuestion, generateQuestion, seededRandom } from '../../../src/engine/question.ts'
import { isDue } from '../../../src/engine/schedule.ts'
import { advanceSession, createSession, taskItemsOf } from '../../../src/engine/session.ts'
import { clockAfter } from '../../../src/engine/study-day.ts'
import type { DailyDelta, LearningEvent, ProgressEntry, StudyQuestion, StudySession } from '../../../src/engine/types.ts'

// A run through words, by the rules of all studying. Nothing here reads or writes; every step gives a new state.

/** A word of the book. */
export interface BookWord {
  id: string
  word: string
  key: string
  meaning: string
  order: number
}

export interface CoachingQuestion extends StudyQuestion {
  id: string
  /** Of the answer to it. */
  eventId: string
  correctOptionWordId: string
}

export interface CoachingState {
  /**
   * As they were given, mastered ones included; what is really asked is in session.queue.
   */
  wordIds: string[]
  session: StudySession
  /** None: the run has come to its end. */
  question: CoachingQuestion | null
  /**
   * QUESTION waits for a choice, and also stands at the end of the run, where question is null. A
   * right choice leads to ITEM_STUDY, a wrong one to FEEDBACK.
   */
  phase: 'QUESTION' | 'FEEDBACK' | 'ITEM_STUDY'
  feedback: { correct: boolean; optionId: string } | null
  /** The word before the current one. */
  previousId: string | null
}

export type Progress = ReadonlyMap<string, ProgressEntry>

const GENERATOR = 'coaching-1'
const identity = (contentId: string) => ({ contentType: 'word', contentId }) as const

/** New words are learned, due ones reviewed, and others repeated. */
function modeOf(progress: ProgressEntry | undefined) {
  // Tested first, so a word that hasn't passed day 0 is new whatever its due date. The progress!
  // below relies on this being false for a missing entry.
  if (!day0Passed(progress)) return 'new'
  return progress!.relearningStep > 0 || isDue(progress) ? 'review' : 'weak'
}

export function beginRun(wordIds: string[], bookId: string, words: readonly BookWord[], progress: Progress, mastered: ReadonlySet<string>) {
  // Each word goes through a createSession of its own, since a session has one mode while a run
  // can mix new, due and weak words. Just the queues are kept, joined in the order of wordIds.
  const queue = wordIds
    .filter(id => !mastered.has(id))
    .flatMap(id => {
      const own = progress.get(id)
      return createSession({ mode: modeOf(own), items: [{ ...identity(id), bookId }], progressById: { [`word:${id}`]: own } }).queue
    })
  const session: StudySession = {
    ...createSession({ mode: 'new', sessionId: crypto.randomUUID() }),
    queue,
    taskItemIds: queue.map(entry => studyItemCacheKey(entry)),
  }
  return ask({ wordIds, session, question: null, phase: 'QUESTION', feedback: null, previousId: null }, words)
}

/** Makes the question of the current entry. A word of which none can be made is left out. */
function ask(state: CoachingState, words: readonly BookWord[]): CoachingState {
  // A copy, because the loop and leaveOut write to the session, and the state passed in must stay
  // as it was.
  const session = { ...state.session, queue: [...state.session.queue] }
  const pool = poolOf(words)
  for (let entry = session.queue[session.cursor]; entry; entry = session.queue[session.cursor]) {
    const target = pool.find(({ contentId }) => contentId === entry!.contentId)
    const id = crypto.randomUUID()
    try {
      if (!target) throw new Error('the book has lost the word')
      const key = `${studyItemCacheKey(entry)}:${entry.direction}`
      const generated = generateQuestion(target, pool, entry.direction, {
        previousDistractorIds: session.previousDistractors[key],
        random: seededRandom(id),
      })
      session.previousDistractors = { ...session.previousDistractors, [key]: generated.distractorIds }
      const asked = askedQuestion(generated, entry.itemId, GENERATOR)
      // The event's id is fixed together with the question, so answering the same state twice
      // hands applyAnswer the same id.
      const question = { ...asked, id, eventId: crypto.randomUUID(), correctOptionWordId: entry.contentId }
      return { ...state, session, question, phase: 'QUESTION', feedback: null }
    } catch {
      // A lost word and a failed generation both end here. The word goes from the cursor on, the
      // next one slides into its place, and the loop ends when the queue runs out. With the cursor
      // at 2 and a failing c, [a, b, c, d, c] becomes [a, b, d], and d is tried next.
      leaveOut(session, new Set([entry.contentId]))
    }
  }
  return { ...state, session, question: null, phase: 'QUESTION', feedback: null }
}

/**
 * Keyed by the array itself: a new array with equal words gets another pool, and one changed in
 * place would keep its old pool.
 */
const pools = new WeakMap<readonly BookWord[], ReturnType<typeof makePool>>()
const makePool = (words: readonly BookWord[]) =>
  words.map(({ id, word, meaning, order }) => ({ ...identity(id), word, meaning, sourceOrder: order }))

/** The engine prepares a list once. */
function poolOf(words: readonly BookWord[]) {
  let pool = pools.get(words)
  if (!pool) {
    pool = makePool(words)
    pools.set(words, pool)
  }
  return pool
}

/** These words aren't asked any more; what was done with them stays. */
function leaveOut(session: StudySession, gone: ReadonlySet<string>) {
  // Changes the session it is given, so no other state may hold that object. Entries before the
  // cursor stay, which keeps the cursor valid. A task remains if it is completed or still queued
  // from the cursor on: with a completed and [a, b, c] at cursor 1, leaving out b keeps the tasks
  // a and c.
  const { queue, cursor, completedTaskItemIds: done } = session
  session.queue = queue.filter((entry, i) => i < cursor || !gone.has(entry.contentId))
  const left = new Set([...done, ...session.queue.slice(cursor).map(entry => studyItemCacheKey(entry))])
  session.taskItemIds = taskItemsOf({ ...session, queue }).filter(key => left.has(key))
}

/** Leaves out what the student knows by now. A word that was just answered stays until the next one is asked for. */
export function withoutMastered(state: CoachingState, words: readonly BookWord[], mastered: ReadonlySet<string>): CoachingState {
  const { queue, cursor } = state.session
  const open = state.phase === 'QUESTION' ? cursor : cursor + 1
  if (!queue.slice(open).some(entry => mastered.has(entry.contentId))) return state
  // The cursor is moved just for leaveOut, which spares what lies before it, and is put back right
  // after.
  const session = { ...state.session, cursor: open }
  leaveOut(session, mastered)
  session.cursor = cursor
  const next = { ...state, session }
  // If the open question's word was dropped, another entry stands at the cursor and needs a
  // question. After an answer the entry is still there, so phase and feedback survive.
  return state.question && session.queue[cursor]?.itemId === state.question.itemId ? next : ask(next, words)
}

export interface Answered {
  state: CoachingState
  progress: ProgressEntry
  event: LearningEvent
  /** What the answer adds to the student's day. */
  delta: DailyDelta
}

/** The student's first choice. */
export function answerRun(
  state: CoachingState,
  { student, optionId, elapsedMs, now }: { student: string; optionId: string; elapsedMs: number; now: number },
  stored: ProgressEntry | undefined,
): Answered {
  const { session, question } = state
  // Needs a state with a question, and an optionId from its options.
  const { eventId, options, ...target } = question!
  const option = options.find(({ contentId }) => contentId === optionId)!
  const correct = sameItem(option, target)
  const result = applyAnswer({
    session,
    progress: stored,
    firstAttemptCorrect: correct,
    now,
    eventId,
    userId: student,
    firstClickedOptionId: optionId,
    presentedDistractorWordIds: options.map(({ contentId }) => contentId),
    responseTimeMs: elapsedMs,
  })
  const { progress, event } = result
  // The clocks of the stored state go along, to tell which states this one builds on. A book
  // already set on the progress wins over the event's.
  Object.assign(progress, {
    clientStateUpdatedAt: clockAfter(localProgressStateClock(stored), now),
    stateClocks: statesOf(stored),
    bookId: progress.bookId ?? event.book_id,
  })
  return {
    progress,
    event,
    delta: result.dailyDelta,
    state: { ...state, session: result.session, phase: correct ? 'ITEM_STUDY' : 'FEEDBACK', feedback: { correct, optionId } },
  }
}

/** On to the next question. */
export function advanceRun(state: CoachingState, words: readonly BookWord[], mastered: ReadonlySet<string>): CoachingState {
  // Read before advancing, while the cursor still stands at the answered word.
  const previousId = state.session.queue[state.session.cursor]?.contentId ?? null
  const session = advanceSession(state.session)
  leaveOut(session, mastered)
  return ask({ ...state, session, previousId }, words)
}

/**
 * The id counts just when there is no entry; a given entry is normalized with what it holds.
 */
export const progressOf = (entry: Partial<ProgressEntry> | undefined, id: string, now: number): ProgressEntry =>
  normalizeProgress(entry ?? identity(id), now)
