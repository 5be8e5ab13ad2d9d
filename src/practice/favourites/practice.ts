/*
 * Moves a practice from one state to the next. startPractice resumes or creates it, and ask builds
 * the question at the session's cursor; from there the path is answer, detail after a wrong
 * choice, then advance, which asks again until the queue runs out. Steps hand back a new Practice
 * for the caller to keep and save. The full question isn't part of the saved state, so ask can
 * rebuild it from the ids kept there, and stepOf translates the result for the study screen.
 */
import type { StudyPhase } from '../../core/state.ts'
import { applyAnswer } from '../../engine/answer.ts'
import { studyItemCacheKey } from '../../engine/items.ts'
import { optionPool } from '../../engine/pool.ts'
import { askedQuestion, generateQuestion, seededRandom } from '../../engine/question.ts'
import { advanceSession, cloneSession, createSession } from '../../engine/session.ts'
import type { ProgressEntry, StudyItem, StudyQuestion, StudySession } from '../../engine/types.ts'
import type { RunStep } from '../../study/run.ts'
import { OPTION_GENERATOR_VERSION } from '../../study/session.ts'

/**
 * Practice apart from all learning, as pure steps: three passes for each word, as on its first day, but with progress of its own.
 * Nothing here touches what the learner has achieved otherwise.
 */

/** As it is kept and sent. */
export interface PracticeState {
  schemaVersion: 1
  /** The book's items, in its order. */
  ids: string[]
  /**
   * Keyed by contentId. An item has no entry until its first answer.
   */
  progress: Record<string, ProgressEntry>
  session: StudySession
  /**
   * A right answer leads from QUESTION to ITEM_STUDY, a wrong one to FEEDBACK first. COMPLETE
   * means that the cursor has passed the end of the queue.
   */
  phase: StudyPhase | 'COMPLETE'
  feedback: { correct: boolean; optionId: string } | null
  /** From this the question is made again as it was. */
  question: { id: string; itemId: string; eventId: string; optionWordIds: string[] } | null
  previousId: string | null
}
export interface Practice {
  state: PracticeState
  question: StudyQuestion | null
}

type Items = readonly StudyItem[]

/** Goes on with a saved practice of the same items, or begins one. `pool`: where wrong options come from. */
export function startPractice(items: Items, pool: Items, saved: Partial<PracticeState> | null = null): Practice {
  const ids = items.map(({ contentId }) => contentId)
  // The ids are compared as joined text, so order counts: a saved "a,b" doesn't match a book that
  // now reads "b,a" or "a,b,c", and the practice begins again.
  if (saved?.schemaVersion === 1 && saved.session?.queue && String(saved.ids) === String(ids)) {
    const state = saved as PracticeState
    return state.phase === 'COMPLETE' ? { state, question: null } : ask(state, items, pool, state.question)
  }
  const session = createSession({ mode: 'new', items, sessionId: crypto.randomUUID() })
  return ask(
    { schemaVersion: 1, ids, progress: {}, session, phase: 'QUESTION', feedback: null, question: null, previousId: null },
    items,
    pool,
  )
}

/** Makes the question at the session's place. */
function ask(state: PracticeState, items: Items, pool: Items, known: PracticeState['question'] = null): Practice {
  const entry = state.session.queue[state.session.cursor]
  // Where the practice ends: with 6 entries in the queue, cursor 6 finds nothing.
  if (!entry) return { state: { ...state, phase: 'COMPLETE', question: null }, question: null }
  const item = items.find(({ contentId }) => contentId === entry.contentId)
  if (!item) throw new Error('练习词条已变化，请重新开始')
  // The id is also the seed for the random choices below, so keeping it helps to bring back the
  // same question.
  const id = known?.id ?? crypto.randomUUID()
  const shown = known?.optionWordIds ?? []
  const all = optionPool(item.contentType, [pool])
  const asBefore = all.filter(({ contentId }) => shown.includes(contentId))
  // The old options are used if every one of them is still in the pool. If 4 were shown and 3 are
  // found, new ones are drawn from the whole pool, though the question keeps its id and eventId.
  const goesOn = shown.length > 1 && asBefore.length === shown.length
  const generated = generateQuestion(item, goesOn ? asBefore : all, entry.direction, { random: seededRandom(id) })
  // Restores the saved order, so that an option stays where the learner saw it.
  if (goesOn) generated.options.sort((a, b) => shown.indexOf(a.contentId) - shown.indexOf(b.contentId))
  const question = askedQuestion(generated, entry.itemId, OPTION_GENERATOR_VERSION)
  const optionWordIds = question.options.map(({ contentId }) => contentId)
  return {
    state: { ...state, question: { id, itemId: entry.itemId, eventId: known?.eventId ?? crypto.randomUUID(), optionWordIds } },
    question,
  }
}

export function answerPractice({ state, question }: Practice, optionId: string): Practice {
  const option = question?.options.find(({ contentId }) => contentId === optionId)
  // Refuses a second answer to the same question, as the phase has then changed, and an option
  // that isn't among those shown.
  if (state.phase !== 'QUESTION' || !state.question || !question || !option) throw new Error('请选择当前题目的选项')
  const { eventId } = state.question
  const correct = optionId === question.contentId
  // The eventId seeds the randomness here and is saved with the question, so an answer given after
  // reopening draws the same numbers as it would have before.
  const { session, progress } = applyAnswer({
    session: state.session,
    progress: state.progress[question.contentId] ?? null,
    firstAttemptCorrect: correct,
    firstClickedOptionId: optionId,
    firstClickedOptionType: option.contentType,
    eventId,
    random: seededRandom(eventId),
  })
  // It never becomes due.
  const kept = { ...progress, nextDue: null, nextReview: null }
  return {
    question,
    state: {
      ...state,
      session,
      progress: { ...state.progress, [question.contentId]: kept },
      phase: correct ? 'ITEM_STUDY' : 'FEEDBACK',
      feedback: { correct, optionId },
    },
  }
}

/** As the study screen shows it. */
export function stepOf({ state: now, question }: Practice, items: Items, pool: Items): RunStep {
  // The screen has no COMPLETE phase, so a finished practice appears as QUESTION with a null
  // question. A wrong choice is listed as already viewed and its detail is opened; a right one
  // leaves the viewed list empty.
  const { feedback, phase, session, previousId } = now
  const chosen = question?.options.find(({ contentId }) => contentId === feedback?.optionId)
  const key = chosen ? studyItemCacheKey(chosen) : ''
  return {
    session: { ...session, contentPool: [...pool] },
    question,
    phase: phase === 'COMPLETE' ? 'QUESTION' : phase,
    feedback:
      feedback && now.question
        ? { eventId: now.question.eventId, correct: feedback.correct, viewed: feedback.correct ? [] : [key], detail: key }
        : null,
    previous: items.find(({ contentId }) => contentId === previousId) ?? null,
  }
}

/**
 * Has an effect in FEEDBACK alone. In another phase the state is passed on as it is, so a repeated
 * press does no harm.
 */
export const openDetail = ({ state, question }: Practice): Practice => ({
  question,
  state: state.phase === 'FEEDBACK' ? { ...state, phase: 'ITEM_STUDY' } : state,
})

export function advancePractice({ state }: Practice, items: Items, pool: Items): Practice {
  if (state.phase !== 'ITEM_STUDY' || !state.session.pendingAdvance) throw new Error('请先完成当前词条')
  // Read from the session before it advances, because afterwards the cursor points at the next
  // entry.
  const previousId = state.session.queue[state.session.cursor].contentId
  return ask({ ...state, session: advanceSession(state.session), phase: 'QUESTION', feedback: null, previousId }, items, pool)
}

/** Puts the current question off to the end. */
export function skipInPractice({ state }: Practice, items: Items, pool: Items): Practice {
  // The queue and cursor are changed in place below, so this works on a clone and leaves the
  // caller's state alone.
  const session = cloneSession(state.session)
  const entry = session.queue[session.cursor]
  // With a, b, c and the cursor at a, the queue becomes a, b, c, a:retry and the cursor moves to
  // b. The suffix keeps the two entries for a apart; a second skip adds another one.
  session.queue.push({ ...entry, itemId: `${entry.itemId}:retry` })
  session.cursor += 1
  return ask({ ...state, session }, items, pool)
}

/** Goes on without an item that the learner knows. */
export function dropFromPractice({ state }: Practice, id: string, items: Items, pool: Items): Practice {
  const session = cloneSession(state.session)
  const { queue, cursor } = session
  // Looked up before the filtering, which may remove this very entry.
  const current = queue[cursor]
  session.queue = queue.filter(entry => entry.contentId !== id)
  // Counts the entries kept before the cursor. Dropping a from a, b, a, c with the cursor at 2
  // leaves b, c and cursor 1, so c is next and b isn't asked again.
  session.cursor = queue.slice(0, cursor).filter(entry => entry.contentId !== id).length
  session.taskItemIds = session.taskItemIds?.filter(key => !key.endsWith(`:${id}`))
  if (current?.contentId !== id) return { state: { ...state, session }, question: null }
  // The answer that was waiting to be followed belonged to the dropped item. If nothing is left in
  // the queue, ask ends the practice.
  session.pendingAdvance = false
  return ask({ ...state, session, phase: 'QUESTION', feedback: null, previousId: id }, items, pool)
}
