/*
 * Runs a coached session on the shared study screen while the backend keeps the real state.
 * beginCoaching stores the run in a module variable and shows it; the handlers on the run object
 * then turn presses into requests. Answer, detail, advance and master go through step, which
 * queues them so that a request works on the context the one before it left behind. take shows the
 * context that comes back, or a confirmed one after a failure. Answer and detail also draw the
 * state they expect before the reply arrives.
 */
import { AppError } from '../../cloud/errors.ts'
import type { CoachingContext, CoachingRecords } from '../../cloud/teaching/coaching.ts'
import { type StudyRun, studyOfRun } from '../../core/borrowed.ts'
import { failureText } from '../../core/failure.ts'
import { toast } from '../../core/page/display.ts'
import { pinAccount } from '../../core/pin.ts'
import { onAccountSwitch, state } from '../../core/state.ts'
import { change } from '../../engine/change.ts'
import { itemOfKey, studyItemCacheKey } from '../../engine/items.ts'
import type { ProgressEntry, StudyItem } from '../../engine/types.ts'
import { warmWordStudyDetails } from '../../learning/word-details.ts'
import { leaveStudyRun, showStudyRun } from '../../study/run.ts'
import { progressOfRows, readRun, send } from './data.ts'

// A student is coached on the teacher's study screen. The backend holds the run and records every answer for the student.

interface Coaching {
  context: CoachingContext
  student: { id: string; name: string }
  bookName: string
  /** The book's words, with those of the run that it has lost since. */
  items: readonly StudyItem[]
  progress: Map<string, ProgressEntry>
}
/**
 * Null while nobody is coached. Its identity matters too: take compares it with the object a step
 * was pressed in, so a later run, even for the same student, doesn't get an old reply.
 */
let coaching: Coaching | null = null
onAccountSwitch(() => {
  coaching = null
})

/** Forgets a run that has lost the study screen. True when there was one. */
export function dropLeftRun(): boolean {
  if (!coaching || studyOfRun(run)) return false
  coaching = null
  return true
}

const WORD = (contentId: string) => studyItemCacheKey({ contentType: 'word', contentId })

/** The run's words that the book has lost, as the run knows them. */
function withLostWords(items: readonly StudyItem[], context: CoachingContext): readonly StudyItem[] {
  // With a and b in the book and a and c in the run, c is appended and the list becomes a, b, c.
  // Without this, show could not find c for the previous word or for warming its details.
  const known = new Set(items.map(({ contentId }) => contentId))
  const lost = context.items.filter(({ wordId }) => !known.has(wordId))
  if (lost.length === 0) return items
  return [
    ...items,
    ...lost.map(({ wordId, word = '', meaning = '', sourceOrder = 0 }) => {
      return { contentType: 'word' as const, contentId: wordId, word, normalizedLemma: word, meaning, sourceOrder }
    }),
  ]
}

interface CoachingStart extends Omit<Coaching, 'progress'> {}

export function beginCoaching(start: CoachingStart) {
  // Progress can start empty because show fills it from the context before anything is drawn.
  coaching = { ...start, items: withLostWords(start.items, start.context), progress: new Map() }
  show(start.context)
}

function show(context: CoachingContext, saving = false) {
  if (!coaching) return
  // While a step is being saved the context passed in is just a forecast, so it is drawn but not
  // stored. The stored one stays as the backend last gave it, and take returns to it after a
  // failure.
  if (!saving) change(coaching, { context, progress: progressOfRows(context.progress) })
  const { session, question, phase, feedback, previousId } = context.state
  // No question means the run is over. The exit clears coaching, so steps still in the queue are
  // dropped by take.
  if (!question) {
    toast('本次带背完成')
    return run.exit()
  }
  const { items, student, bookName } = coaching
  run.source = `${student.name} · ${bookName}`
  run.coaches = student.id
  run.saving = saving
  showStudyRun(run, {
    session: { ...session, contentPool: items as StudyItem[] },
    question,
    phase,
    feedback: feedback
      ? {
          eventId: question.eventId,
          correct: feedback.correct,
          viewed: feedback.correct ? [] : [WORD(feedback.optionId)],
          detail: WORD(feedback.optionId),
        }
      : null,
    previous: items.find(({ contentId }) => contentId === previousId) ?? null,
  })
  // The current entry and the two after it: with the cursor at 4 these are entries 4, 5 and 6, or
  // fewer near the end. This is mere preparation, so a failure is ignored.
  const coming = new Set(session.queue.slice(session.cursor, session.cursor + 3).map(({ contentId }) => contentId))
  warmWordStudyDetails(items.filter(({ contentId }) => coming.has(contentId))).catch(() => {})
}

/** One step after the other: what is pressed while one is being saved follows it. */
let steps: Promise<void> = Promise.resolve()
function step(request: (now: Coaching) => CoachingContext | Promise<CoachingContext>) {
  // Taken at the press and not when the step's turn comes, so that a step pressed in one run can't
  // act on another that has replaced it meanwhile.
  const mine = coaching
  // take catches a failed request itself, so one failure doesn't hold up the steps queued behind
  // it.
  steps = steps.then(() => take(mine, request))
  return steps
}

/** `request` gives the run as it is after the step. After a failure it is shown as the backend has it. */
async function take(mine: Coaching | null, request: (now: Coaching) => CoachingContext | Promise<CoachingContext>) {
  const account = pinAccount()
  // Asked before the request and again after it, since the account, the run or the study screen
  // can change while the reply is on its way. An outdated reply is then dropped without a message.
  const isWanted = () => account() && coaching === mine && studyOfRun(run) !== null
  if (!mine || !isWanted()) return
  try {
    const context = await request(mine)
    if (isWanted()) show(context)
  } catch (error) {
    if (!isWanted()) return
    // The backend can send the run's present state along with a refusal. It is shown if it belongs
    // to the student of this run; otherwise the last confirmed context is, which also undoes the
    // forecast on the screen.
    const stands = error instanceof AppError ? (error.data as { context?: CoachingContext } | null)?.context : undefined
    show(stands?.studentId === mine.student.id ? stands : mine.context)
    toast(failureText(error, '操作失败，请重试'))
  }
}

/** The run as it will be, until the backend has said so. */
const expected = (context: CoachingContext, changes: Partial<CoachingContext['state']>): CoachingContext => ({
  ...context,
  state: { ...context.state, ...changes },
})
/**
 * Read when the step runs, so after a queued advance this names the new question and not the one
 * that was visible at the press.
 */
const questionId = ({ context }: Coaching) => ({ id: context.id, questionId: context.state.question?.id })

function advance(now: Coaching, elapsedMs: number) {
  return send<CoachingContext>('advance', { ...questionId(now), receiptId: crypto.randomUUID(), elapsedMs })
}

const run: StudyRun = {
  looksUpMeanings: true,
  progressOf: ({ contentId }) => coaching?.progress.get(contentId),
  isMastered: ({ contentId }) => coaching?.context.masteredIds.includes(contentId) ?? false,

  answer: (option, elapsedMs) =>
    step(now => {
      // A second press on an option waits behind the first. By its turn the phase has moved on, so
      // the run is shown again unchanged and nothing is sent.
      if (now.context.state.phase !== 'QUESTION') return now.context
      const { contentId: optionId } = itemOfKey(option)
      const correct = optionId === now.context.state.question?.contentId
      const saved = send<CoachingContext>('answer', { ...questionId(now), optionId, elapsedMs })
      // The request is already under way here, and the screen needn't wait for it. If the question
      // is w1 and w2 was pressed, this shows FEEDBACK with w2 as the chosen option; pressing w1
      // leads straight to ITEM_STUDY.
      show(expected(now.context, { phase: correct ? 'ITEM_STUDY' : 'FEEDBACK', feedback: { correct, optionId } }), true)
      return saved
    }),

  detail: () =>
    step(now => {
      const saved = send<CoachingContext>('detail', questionId(now))
      show(expected(now.context, { phase: 'ITEM_STUDY' }), true)
      return saved
    }),

  advance: elapsedMs => step(now => advance(now, elapsedMs)),

  master: ({ contentId }, mastered) =>
    step(async now => {
      // The mark has to be saved before the run moves on or is read again, so that a failure here
      // leaves the run where it was.
      await markKnown({ studentId: now.student.id, bookId: now.context.bookId }, contentId, mastered)
      const { question, session } = now.context.state
      // Marking the word in question as known also moves on if its answer is waiting for that.
      // Taking a mark back, marking another word or a preview just reads the run again.
      const goesOn = mastered && !state.study.previewOnly && question?.contentId === contentId && session.pendingAdvance
      return goesOn ? advance(now, 0) : readRun(now.context.id)
    }),

  skip: () => toast('请重新读取本次带背后继续'),

  exit() {
    // Cleared first, so that replies still on their way and steps still queued no longer count as
    // wanted.
    coaching = null
    leaveStudyRun()
  },
}

/** Marks a word as known by the student, or takes that back. */
export function markKnown(place: { studentId: string; bookId: string }, wordId: string, mastered: boolean) {
  // One fresh id per call serves as both id and operationId, so two presses count as two
  // operations.
  const operationId = crypto.randomUUID()
  const ids = { id: operationId, operationId, wordIds: [wordId], recordsOnly: true }
  return send<CoachingRecords>('master', { ...place, ...ids, wordId, mastered })
}
