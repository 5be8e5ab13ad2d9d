import { ownStudy, studyPreviewReturnStack, studyRun } from '../core/borrowed.ts'
import { type AppStudySession, type State, type StudyFeedback, type StudyMode, state } from '../core/state.ts'
import { progressIsWhole } from '../core/store/persist.ts'
import { saveState } from '../core/store/save.ts'
import { change } from '../engine/change.ts'
import { workOn } from '../engine/day-work.ts'
import { itemOfKey, sameItem, studyItemCacheKey } from '../engine/items.ts'
import { representativeMeaning } from '../engine/meaning.ts'
import { day0Passed } from '../engine/progress.ts'
import { isDue } from '../engine/schedule.ts'
import { advanceSession, cloneSession, createSession, sessionRemaining, taskItemsOf } from '../engine/session.ts'
import type { ItemIdentity, ItemIdentityKey, ProgressEntry, StudyDay, StudyItem, StudyQuestion, StudyQueueItem } from '../engine/types.ts'
import { currentStudyContextKey, WORD_ID_MAP } from '../learning/current-book.ts'
import { dailyRecord } from '../learning/daily-record.ts'
import { dropStudySession } from '../learning/drop-session.ts'
import { isManualMastered } from '../learning/mastery.ts'
import { progressFor } from '../learning/progress.ts'
import { processedStudyDay } from '../learning/study-day.ts'
import { progressByStudyItem, studyQueueForMode } from './modes.ts'
import { keepTodaysChoice, todayNewWords } from './plan/allocation.ts'
import { newToday, noteAsked, reconcileDailyRecord } from './plan/today.ts'
import { beginReviewRound, countReviewed } from './review-round.ts'

/** The study session with its question and answer: everything that begins, changes or drops it. */

type Study = State['study']

/** A session that was queued by other rules isn't kept. */
export const STUDY_QUEUE_VERSION = 'v21-uncapped-study-queue-1'
/** Questions that were made by other rules are made anew. */
export const OPTION_GENERATOR_VERSION = 'v17-basic-sense-distractors-1'

/** The session's current entry; none at its end. */
export function currentStudyItem(): StudyQueueItem | null {
  const { session } = state.study
  return session?.queue[session.cursor] ?? null
}

/** While an answer is looked at, nothing takes its session away. */
const showsFeedback = ({ feedback, phase }: Study = state.study) => feedback !== null && phase !== 'QUESTION'

// Question, answer, next question

/** The current entry is asked, with a question that is still to be made. */
export function askAnew(study: Study = state.study) {
  change(study, {
    phase: 'QUESTION',
    question: null,
    feedback: null,
    questionStartedAt: 0,
    detailViewedAt: 0,
  })
}

export function showQuestion(question: StudyQuestion | null) {
  state.study.question = question
  if (question) state.study.questionStartedAt = Date.now()
}

/** An answer was given; `session` is the one that it leads to. */
export function showAnswer(session: AppStudySession, feedback: StudyFeedback) {
  change(state.study, { session, feedback, phase: 'FEEDBACK' })
}

/** The answer could not be stored: its question is open again, as it was. */
export function takeAnswerBack(study: Study, before: Pick<Study, 'session' | 'question' | 'questionStartedAt'>) {
  change(study, { ...before, feedback: null, phase: 'QUESTION' })
}

export function showDetail() {
  change(state.study, { phase: 'ITEM_STUDY', detailViewedAt: Date.now() })
}

/** The item to which the study screen can step back. */
export function rememberPreviousStudyItem(item: StudyItem) {
  state.study.previous = item
}

/** Goes on behind the entry that was answered. */
export function askNext() {
  const { session } = state.study
  if (session) state.study.session = advanceSession(session, { reuseContentPool: true })
  askAnew()
}

/** Puts the current entry off to the end. One that can't be asked is left out: it would come back for ever. */
export function putOff(entry: StudyQueueItem) {
  const { session, question } = state.study
  if (!session) return
  const next = cloneSession(session, true)
  next.cursor += 1
  if (question?.itemId === entry.itemId) next.queue.push({ ...entry, itemId: `${entry.itemId}:retry` })
  else release(next, [studyItemCacheKey(entry)])
  state.study.session = next
  askAnew()
}

/** Questions that were prepared are made anew: what they were made from has changed. */
export function forgetPreparedQuestions(session: AppStudySession | null = state.study.session) {
  if (session) session.preGeneratedQuestions = {}
}

/** `key`: under it the next question of the same target finds the wrong options that this one has. */
export function keepPreparedQuestion(session: AppStudySession, question: StudyQuestion, key: string, distractorIds: string[]) {
  session.previousDistractors[key] = distractorIds
  session.preGeneratedQuestions ??= {}
  session.preGeneratedQuestions[question.itemId] = question
}

/** The option could be right as well: no later question of the session offers it. */
export function excludeOption(key: string, id: string) {
  const { session } = state.study
  if (!session) return
  const excluded = (session.distinctionExcluded ??= {})
  excluded[key] = [...new Set([...(excluded[key] ?? []), id])]
  forgetPreparedQuestions()
}

// Keep it, or begin another

/** The mode, the book, the day and the rules under which it was begun are those of now. */
function isOfNow(session: AppStudySession, mode: StudyMode): boolean {
  const reviews = mode === 'review' || mode === 'history'
  return (
    session.mode === mode &&
    session.studyDay === processedStudyDay() &&
    session.studyContextKey === currentStudyContextKey() &&
    session.studyQueueVersion === STUDY_QUEUE_VERSION &&
    (!reviews || session.reviewHistoryDays === state.settings.reviewHistoryDays)
  )
}

/** Whether a new start goes on with the running session. */
export function canResumeSession(mode: StudyMode): boolean {
  const { session } = state.study
  if (!session || !isOfNow(session, mode) || sessionRemaining(session) === 0) return false
  return mode !== 'review' || showsFeedback() || session.queue.slice(session.cursor).some(isStillDue)
}

interface SessionChoice {
  /** Begins a new session in any case. */
  force?: boolean
  /** In place of the mode's own queue. */
  items?: readonly StudyItem[]
}

/**
 * The session to go on with: the running one, or a new one when that no longer fits the mode, the day or the book.
 * Null while the account's records aren't loaded (`readLearningRecords` loads them): what is studied then would count from nothing.
 */
export function ensureStudySession(
  mode: StudyMode = state.study.filter,
  { force = false, items }: SessionChoice = {},
): AppStudySession | null {
  const { session } = state.study
  // A word that is only looked at stays as it is, whatever happens to books and days.
  const preview = mode === 'quick-preview'
  if (((preview && session?.mode === mode) || studyRun()) && !force) return session
  if (!preview && !progressIsWhole()) return null
  reconcileRetainedStudyMastery()
  return session && !force && isOfNow(session, mode) ? keep(session) : begin(mode, items)
}

function begin(mode: StudyMode, supplied?: readonly StudyItem[]): AppStudySession {
  // From here on every answer counts itself.
  if (mode !== 'quick-preview') reconcileDailyRecord()
  if (mode === 'new') keepTodaysChoice()
  // The day may be over when the backend hears of it.
  if (mode !== 'quick-preview') noteAsked(dailyRecord())
  const items = (supplied ?? studyQueueForMode(mode)).filter(item => mode === 'quick-preview' || !isManualMastered(item))
  const session: AppStudySession = {
    ...createSession({
      mode: mode === 'history' ? 'review' : mode,
      items,
      progressById: progressByStudyItem(items),
      sessionId: crypto.randomUUID(),
    }),
    mode,
    studyDay: processedStudyDay(),
    studyContextKey: currentStudyContextKey(),
    studyQueueVersion: STUDY_QUEUE_VERSION,
    optionGeneratorVersion: OPTION_GENERATOR_VERSION,
    reviewHistoryDays: state.settings.reviewHistoryDays,
    validationRevision: revision(),
    contentPool: items,
    preGeneratedQuestions: {},
    distinctionExcluded: {},
  }
  if (mode === 'review') beginReviewRound(session)
  if (mode === 'new' && !supplied) countDay(session)
  dropStudySession()
  change(state.study, { filter: mode, session })
  saveState()
  return session
}

/** The task of new words is the day's: what was finished today is its first part, whatever was studied in between. */
function countDay(session: AppStudySession) {
  const asked = [...new Set(session.queue.slice(session.cursor).map(studyItemCacheKey))]
  const done = newToday().filter(({ identity, progress }) => day0Passed(progress) && !asked.includes(identity.cacheKey))
  session.completedTaskItemIds = done.map(({ identity }) => identity.cacheKey)
  session.taskItemIds = [...session.completedTaskItemIds, ...asked]
}

function keep(session: AppStudySession): AppStudySession {
  if (showsFeedback()) {
    // Who comes back to a card may have changed the day's plan: the next question looks.
    if (state.route !== 'study') session.validationRevision = undefined
    return session
  }
  // An entry that was answered isn't asked again, though its feedback was lost.
  let next = session.pendingAdvance ? advanceSession(session, { reuseContentPool: true }) : session
  // On the study screen nothing changes but by answers, until something arrives from other devices.
  const known = state.route === 'study' && next.validationRevision === revision() && sessionRemaining(next) > 0
  if (!known) next = withNews(next)
  if (next.optionGeneratorVersion !== OPTION_GENERATOR_VERSION) {
    next.optionGeneratorVersion = OPTION_GENERATOR_VERSION
    next.previousDistractors = {}
    forgetPreparedQuestions(next)
    askAnew()
  }
  return (state.study.session = next)
}

// What other devices have done meanwhile

const revision = () => state.ui.studyProgressRefreshRevision
const isReviewed = (day: StudyDay) => (progress: ProgressEntry | null) => progress !== null && workOn(day)(progress) === 'reviewed'
const isStillDue = (entry: StudyQueueItem) => isDue(progressFor(entry), processedStudyDay())

/** Whether the question on the screen is still to be asked. Looks through the session when something has arrived from other devices. */
export function questionStands(): boolean {
  const { session, previewOnly, filter } = state.study
  if (previewOnly || studyRun()) return true
  if (!session || !isOfNow(session, filter)) return false
  if (session.validationRevision !== revision()) ensureStudySession()
  const { question } = state.study
  return question !== null && question.itemId === currentStudyItem()?.itemId
}

/** Gives the session its items as the own book in study has them now. A question whose word has changed is asked anew, at the same place. */
function followBook(session: AppStudySession) {
  const now = (item: StudyItem) => {
    const found = item.userWordbookId ? WORD_ID_MAP.get(item.contentId) : undefined
    return found?.contentType === item.contentType && found.userWordbookId === item.userWordbookId ? found : item
  }
  const pool = session.contentPool?.map(now)
  if (pool?.some((item, i) => item !== session.contentPool![i])) forgetPreparedQuestions(session)
  session.contentPool = pool
  const { question } = state.study
  const item = question && pool?.find(item => item.userWordbookId && sameItem(item, question))
  const shown = item && question.options.find(option => sameItem(option, item))
  if (shown && (shown.word !== item.word || shown.meaningLabel !== representativeMeaning(item))) askAnew()
}

/** The session without what was done elsewhere, and with what today's choice has in its place. What stays keeps its order and its question. */
function withNews(session: AppStudySession): AppStudySession {
  session.validationRevision = revision()
  followBook(session)
  const { mode, queue, cursor, contentPool = [] } = session
  if (mode !== 'new' && mode !== 'review' && mode !== 'history') return session
  const chosen = mode === 'new' ? new Map(todayNewWords().map(item => [studyItemCacheKey(item), item])) : null
  const rest = new Map(queue.slice(cursor).map(entry => [studyItemCacheKey(entry), entry]))
  const left = [...rest].filter(([key, entry]) => (chosen ? chosen.has(key) : isStillDue(entry))).map(([, entry]) => entry)
  // What can't be asked was left out, and stays so. The phone's application may give the session back without its pool.
  const had = new Set([...contentPool, ...queue].map(item => studyItemCacheKey(item)))
  const added = [...(chosen ?? [])].filter(([key]) => !had.has(key)).map(([, item]) => item)
  const items = [...left, ...added]
  const fresh = createSession({ mode: chosen ? 'new' : 'review', items, progressById: progressByStudyItem(items) }).queue
  const entries = fresh.map(entry => {
    const own = rest.get(studyItemCacheKey(entry))
    return own?.passNumber === entry.passNumber && own.relearnStep === entry.relearnStep ? own : entry
  })
  if (entries.length === rest.size && entries.every(entry => rest.get(studyItemCacheKey(entry)) === entry)) {
    if (chosen) countDay(session)
    return session
  }

  const next = cloneSession(session, true)
  next.queue = [...queue.slice(0, cursor), ...entries]
  const gone = [...rest.keys()].filter(key => !entries.some(entry => studyItemCacheKey(entry) === key))
  // What another device had reviewed on an earlier day is no part of today's round.
  const isDone = chosen ? day0Passed : isReviewed(processedStudyDay())
  const done = gone.filter(key => isDone(progressFor(itemOfKey(key))))
  next.completedTaskItemIds = [...next.completedTaskItemIds, ...done]
  for (const key of done) countReviewed(next, key)
  const released = release(next, gone)
  next.taskItemIds = [...next.taskItemIds, ...added.map(item => studyItemCacheKey(item))]
  next.contentPool = [...contentPool.filter(item => !released.has(studyItemCacheKey(item))), ...added]
  if (chosen) {
    keepTodaysChoice()
    noteAsked(dailyRecord())
    countDay(next)
  }
  return next
}

/** Takes items out of the session's task, unless they are done. Gives those that it has taken. */
function release(session: AppStudySession, keys: readonly ItemIdentityKey[]): Set<ItemIdentityKey> {
  const done = new Set(session.mode === 'review' ? session.reviewTaskCompletedIds : session.completedTaskItemIds)
  const task = taskItemsOf(session)
  const released = new Set(keys.filter(key => !done.has(key) && task.includes(key)))
  if (released.size === 0) return released
  session.taskItemIds = task.filter(key => !released.has(key))
  if (session.reviewTaskTarget) session.reviewTaskTarget -= released.size
  return released
}

/** An item's text was corrected: every study has it as it is now. An open question is asked anew, at the same place. */
export function correctStudyContent(corrected: StudyItem) {
  const now = (item: StudyItem) => (item.revisionItemId === corrected.revisionItemId ? corrected : item)
  for (const study of [state.study, ...studyPreviewReturnStack.map(below => below.study)]) {
    const { session, previous, phase } = study
    if (previous) study.previous = now(previous)
    if (!session) continue
    session.contentPool = session.contentPool?.map(now)
    forgetPreparedQuestions(session)
    if (phase === 'QUESTION') askAnew(study)
  }
}

// Items that are marked as known

/** Takes marked items out of one study. An item whose feedback is shown stays until that ends, unless `dropCurrent`. True when anything changed. */
export function reconcileStudySessionMastery(study: Study = state.study, { dropCurrent = false } = {}): boolean {
  const { session } = study
  if (!session || study.previewOnly || session.mode === 'quick-preview') return false
  const { queue, cursor, contentPool = [] } = session
  const current: StudyQueueItem | undefined = queue[cursor]
  const kept = current && !dropCurrent && showsFeedback(study) ? studyItemCacheKey(current) : ''
  const leaves = (item: ItemIdentity) => isManualMastered(item) && studyItemCacheKey(item) !== kept

  const gone = new Set(queue.filter(entry => isManualMastered(entry) && !(entry === current && kept)))
  const pool = contentPool.filter(item => !leaves(item))
  const released = release(
    session,
    taskItemsOf(session).filter(key => leaves(itemOfKey(key))),
  )
  if (gone.size === 0 && released.size === 0 && pool.length === contentPool.length) return false
  session.queue = queue.filter(entry => !gone.has(entry))
  session.cursor = cursor - queue.slice(0, cursor).filter(entry => gone.has(entry)).length
  session.contentPool = pool
  // Others take their place with the next question: the day's task stays as long as it was.
  if (session.mode === 'new') session.validationRevision = undefined
  if (current && gone.has(current)) {
    session.pendingAdvance = false
    askAnew(study)
  }
  return true
}

/** Takes marked items out of the learner's own study, which may lie under previews. A run has marks of its own. */
export function reconcileRetainedStudyMastery(options: { dropCurrent?: boolean } = {}): boolean {
  const study = ownStudy()
  return reconcileStudySessionMastery(study, study === state.study ? options : {})
}

/** Moves the open session past the item that was marked. */
export function leaveMarkedItem(item: StudyItem) {
  reconcileRetainedStudyMastery({ dropCurrent: true })
  if (state.study.session) state.study.session.pendingAdvance = false
  askAnew()
  rememberPreviousStudyItem(item)
}
