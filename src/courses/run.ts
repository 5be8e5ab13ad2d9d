import { recordOf } from '../engine/loose.ts'
/** A question of a course. Without options the answer is typed. */
export interface RunQuestion {
  id: string
  question: string
  options: readonly string[]
  acceptedAnswers: readonly string[]
  explanation: string
}

interface Answer {
  /** The option that was chosen, or else what was typed. */
  selected: string
  typed: string
  correct: boolean
  at: number
}

/** One way through a list of questions, as it is kept on the device. Every step makes a new one. */
export interface Run {
  questionIds: string[]
  /** Where in them the learner is. */
  index: number
  answers: Record<string, Answer>
  skippedIds: string[]
  /** The answer to the current question that isn't submitted yet. */
  draftSelected: string
  draftTyped: string
  completed: boolean
  /** Also a run before this one. */
  completedOnce: boolean
  startedAt: number
}

/** As answers are compared: neither capitals nor spaces nor a closing mark make a difference. */
const textKey = (text: string) =>
  text
    .trim()
    .toLowerCase()
    .replace(/\s+/g, ' ')
    .replace(/[。！？!?,.;:，；：]+$/, '')
    .trim()

export const answerMatches = ({ acceptedAnswers }: RunQuestion, value: string): boolean => {
  const key = textKey(value)
  return key !== '' && acceptedAnswers.some(answer => textKey(answer) === key)
}

export const answerOf = (run: Run, id: string): Answer | undefined => (Object.hasOwn(run.answers, id) ? run.answers[id] : undefined)
export const currentId = (run: Run): string => run.questionIds[run.index] ?? ''

// Beginning and going on

/** Later than all that was done in a run, also when the device's clock was put back since. */
const momentAfter = ({ startedAt, answers }: Run, now: number) =>
  Math.max(now, startedAt + 1, ...Object.values(answers).map(({ at }) => at + 1))

/** `before`: the round before this one. */
export const freshRun = (questions: readonly RunQuestion[], now: number, before?: Run): Run => ({
  questionIds: questions.map(({ id }) => id),
  index: 0,
  answers: {},
  skippedIds: [],
  draftSelected: '',
  draftTyped: '',
  completed: false,
  completedOnce: before?.completedOnce ?? false,
  startedAt: before ? momentAfter(before, now) : now,
})

const asTyped = (value: unknown) => (typeof value === 'string' ? value : '')
const idsOf = (value: unknown) => [...new Set(Array.isArray(value) ? value.map(String) : [])]

/** A kept run with the questions that there are now: new ones come last, and what was said to others is dropped. */
export function restoreRun(kept: unknown, questions: readonly RunQuestion[]): Run {
  const saved = recordOf(kept)
  const known = new Map(questions.map(question => [question.id, question]))
  const ids = idsOf(saved.questionIds)
  const place = Math.max(0, Math.trunc(Number(saved.index)) || 0)
  const questionIds = [...new Set([...ids, ...known.keys()])].filter(id => known.has(id))
  // The first version kept nothing but the current question.
  const old = ids.length > 0 ? {} : recordOf(saved.legacy ?? saved)
  const previous = ids[place] ?? asTyped(old.questionId)
  const found = questionIds.indexOf(previous)
  const index = found >= 0 ? found : Math.min(place, Math.max(0, questionIds.length - 1))

  const answers: Run['answers'] = {}
  const take = (id: string, value: unknown, correct?: boolean) => {
    const question = known.get(id)
    const { selected, typed, at, ...answer } = recordOf(value)
    const verdict = correct ?? answer.correct
    if (!question || typeof verdict !== 'boolean') return
    if (question.options.length > 0 && !question.options.includes(asTyped(selected))) return
    answers[id] = { selected: asTyped(selected), typed: asTyped(typed), correct: verdict, at: Number(at) || 0 }
  }
  for (const [id, answer] of Object.entries(recordOf(saved.answers))) take(id, answer)
  const current = known.get(questionIds[index] ?? '')
  if (current && old.answered && !answers[current.id])
    take(current.id, old, answerMatches(current, asTyped(old.selected) || asTyped(old.typed)))

  const keepsDraft = current && !answers[current.id] && (found >= 0 || !previous)
  const selected = asTyped(saved.draftSelected)
  const completed = Boolean(saved.completed)
  return {
    questionIds,
    index,
    answers,
    skippedIds: idsOf(saved.skippedIds).filter(id => known.has(id) && !answers[id]),
    draftSelected: keepsDraft && current.options.includes(selected) ? selected : '',
    draftTyped: keepsDraft && current.options.length === 0 ? asTyped(saved.draftTyped) : '',
    completed,
    completedOnce: completed || Boolean(saved.completedOnce),
    startedAt: Number(saved.startedAt) || 0,
  }
}

/** The run with what was answered in it elsewhere, in another tab. What belongs to an earlier round is left out. */
export function joinRuns(mine: Run, other: Run): Run {
  const startedAt = Math.max(mine.startedAt, other.startedAt)
  const ofRound = ([, { at }]: [string, Answer]) => at >= startedAt
  const answers = Object.fromEntries([...Object.entries(other.answers), ...Object.entries(mine.answers)].filter(ofRound))
  const skipped = [mine, other].flatMap(run => (run.startedAt === startedAt ? run.skippedIds : []))
  return {
    ...mine,
    answers,
    skippedIds: [...new Set(skipped)].filter(id => !Object.hasOwn(answers, id) && mine.questionIds.includes(id)),
    completedOnce: mine.completedOnce || other.completedOnce,
    startedAt,
  }
}

/** There is something to go on with. */
export const isBegun = ({ completed, index, answers, skippedIds, draftSelected, draftTyped }: Run): boolean =>
  !completed && (index > 0 || skippedIds.length > 0 || draftSelected !== '' || draftTyped !== '' || Object.keys(answers).length > 0)

// Steps. Null when a step isn't possible.

const moved = (run: Run, index: number): Run => ({ ...run, index, draftSelected: '', draftTyped: '' })

export function jump(run: Run, index: number): Run | null {
  if (run.completed || !Number.isInteger(index) || index < 0 || index >= run.questionIds.length || index === run.index) return null
  return moved(run, index)
}

/** Chooses an option, or writes what was typed so far. */
export function draft(run: Run, question: RunQuestion, value: string): Run | null {
  if (run.completed || answerOf(run, question.id)) return null
  if (question.options.length === 0) return { ...run, draftTyped: value }
  return question.options.includes(value) ? { ...run, draftSelected: value } : null
}

export const hasDraft = ({ draftSelected, draftTyped }: Run) => draftSelected !== '' || draftTyped.trim() !== ''

export function submit(run: Run, question: RunQuestion, now: number): Run | null {
  if (run.completed || answerOf(run, question.id) || !hasDraft(run)) return null
  const selected = run.draftSelected
  const typed = run.draftTyped.trim()
  const answer = { selected, typed, correct: answerMatches(question, selected || typed), at: momentAfter(run, now) }
  const skippedIds = run.skippedIds.filter(id => id !== question.id)
  return { ...moved(run, run.index), answers: { ...run.answers, [question.id]: answer }, skippedIds }
}

/** On to the next question; from the last one to the first that is still open. Without one the run is over. An unanswered one is skipped. */
export function advance(run: Run): Run | null {
  const id = currentId(run)
  if (run.completed || !id) return null
  const skippedIds = answerOf(run, id) ? run.skippedIds : [...new Set([...run.skippedIds, id])]
  const isOpen = (other: string) => !answerOf(run, other) && !skippedIds.includes(other)
  const next = run.index + 1 < run.questionIds.length ? run.index + 1 : run.questionIds.findIndex(isOpen)
  if (next < 0) return { ...moved(run, run.index), skippedIds, completed: true, completedOnce: true }
  return { ...moved(run, next), skippedIds }
}

export function statsOf({ answers, skippedIds }: Run) {
  const all = Object.values(answers)
  const correct = all.filter(answer => answer.correct).length
  return { answered: all.length, correct, skipped: skippedIds.length, accuracy: all.length ? Math.round((correct * 100) / all.length) : 0 }
}
