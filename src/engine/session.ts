import { clone } from './clone.ts'
import { studyItemCacheKey } from './items.ts'
import { nextIncompletePass, normalizeProgress } from './progress.ts'
import type {
  ContentType,
  EntryMode,
  ItemIdentity,
  ItemIdentityKey,
  ProgressEntry,
  QuestionDirection,
  StudyQueueItem,
  StudySession,
} from './types.ts'

/** Progress entries by their items' identity keys. */
export type ProgressMap = Readonly<Record<string, Partial<ProgressEntry> | null | undefined>>

export const directionForPass = (passNumber: number | null | undefined): QuestionDirection => (passNumber === 3 ? 'zh_to_en' : 'en_to_zh')

export const randomText = () => Math.random().toString(36).slice(2, 9)

/** What a queue entry tells about its item besides the id. */
export interface ItemReferences {
  contentType: ContentType
  bookId?: string | null
  phraseBookId?: string | null
  revisionId?: string | null
  lexicalType?: string
}
interface QueueItemDetails extends ItemReferences {
  itemId?: string
  direction?: QuestionDirection
  passNumber?: number | null
  relearnStep?: number | null
  quickOnly?: boolean
  attempt?: number
}

export function makeQueueItem(id: string, mode: EntryMode, details: QueueItemDetails): StudyQueueItem {
  const { contentType, passNumber = null, relearnStep = null } = details
  const review = mode === 'review' || mode === 'weak'
  return {
    itemId: details.itemId || `${id}:${mode}:${passNumber || relearnStep || 'base'}:${randomText()}`,
    contentType,
    contentId: id,
    ...(contentType === 'word' && { bookId: details.bookId ?? null }),
    ...(contentType === 'phrase' && { phraseBookId: details.phraseBookId ?? null }),
    ...(contentType === 'unmatched' && {
      userEntryId: id,
      revisionId: details.revisionId ?? null,
      lexicalType: details.lexicalType || 'word',
    }),
    mode,
    direction: details.direction ?? (review ? 'zh_to_en' : directionForPass(passNumber)),
    passNumber,
    relearnStep,
    quickOnly: details.quickOnly ?? false,
    attempt: details.attempt ?? 1,
  }
}

const UNSEEN = normalizeProgress()

/** The item's progress, to be read only. */
function progressForContent(item: ItemIdentity, progressById: ProgressMap, now: number): ProgressEntry {
  const key = studyItemCacheKey(item)
  const stored = Object.hasOwn(progressById, key) ? progressById[key] : null
  return stored ? normalizeProgress(stored, now, false) : UNSEEN
}

/** The item's first question in a session of this mode; none when the mode has nothing to ask. */
function firstEntry(item: SessionItem, mode: string, progress: ProgressEntry): StudyQueueItem | null {
  const { contentId: id, contentType, bookId, phraseBookId, revisionId, lexicalType } = item
  const references: ItemReferences = { contentType, bookId, phraseBookId, revisionId, lexicalType }
  if (mode === 'quick-preview') return makeQueueItem(id, mode, references)
  if (mode === 'book-review') return makeQueueItem(id, mode, { ...references, direction: 'en_to_zh' })
  if (mode === 'review' || mode === 'weak') {
    const relearnStep = progress.relearningStep > 0 ? progress.relearningStep : null
    const direction = item.diagnosticDirection ?? (relearnStep === 1 ? 'en_to_zh' : 'zh_to_en')
    return makeQueueItem(id, mode, { ...references, relearnStep, direction })
  }
  if (mode === 'quick') {
    return progress.day0Pass1Completed ? null : makeQueueItem(id, mode, { ...references, passNumber: 1, quickOnly: true })
  }
  const passNumber = nextIncompletePass(progress)
  return passNumber && makeQueueItem(id, 'new', { ...references, passNumber })
}

/** What a session asks about. */
export interface SessionItem extends ItemIdentity, Omit<ItemReferences, 'contentType'> {
  /** A diagnosis wants it asked this way round. */
  diagnosticDirection?: QuestionDirection
}

interface SessionOptions {
  mode?: string
  items?: readonly SessionItem[]
  progressById?: ProgressMap
  now?: number
  sessionId?: string
}

export function createSession(options: SessionOptions = {}): StudySession {
  const { mode = 'new', items = [], progressById = {}, now = Date.now() } = options
  const queue: StudyQueueItem[] = []
  for (const item of items) {
    const entry = item.contentId && firstEntry(item, mode, progressForContent(item, progressById, now))
    if (entry) queue.push(entry)
  }
  return {
    sessionId: options.sessionId || `session-${now}-${randomText()}`,
    mode,
    queue,
    taskItemIds: identitiesOf(queue),
    completedTaskItemIds: [],
    cursor: 0,
    completedItems: 0,
    answeredItems: 0,
    startedAt: now,
    previousDistractors: {},
    pendingAdvance: false,
  }
}

const distinct = (ids: Iterable<unknown>): ItemIdentityKey[] => [...new Set(Array.from(ids, String))]
const identitiesOf = (queue: readonly StudyQueueItem[]) => distinct(queue.map(item => studyItemCacheKey(item)))

/** The distinct items of the visible task. */
export function taskItemsOf(session: StudySession): ItemIdentityKey[] {
  return Array.isArray(session.taskItemIds) && session.taskItemIds.length
    ? distinct(session.taskItemIds)
    : identitiesOf(session.queue ?? [])
}

/** Those that are done; a session saved before they were counted has passed everything in front of `cursor`. */
export function completedItemsOf(session: StudySession, cursor = session.cursor): ItemIdentityKey[] {
  return Array.isArray(session.completedTaskItemIds)
    ? distinct(session.completedTaskItemIds)
    : identitiesOf((session.queue ?? []).slice(0, cursor))
}

/**
 * A deep copy. With `reuseContentPool` it shares what never changes once it is made: the pool, which can hold a whole book,
 * the entries of the queue and the questions.
 */
export function cloneSession<Session extends StudySession>(session: Session, reuseContentPool = false): Session {
  if (!reuseContentPool || !session) return clone(session)
  const { queue, contentPool, preGeneratedQuestions, ...rest } = session
  const copy = clone(rest) as Session
  copy.queue = Array.isArray(queue) ? [...queue] : clone(queue)
  if (contentPool) copy.contentPool = contentPool
  if (preGeneratedQuestions) copy.preGeneratedQuestions = { ...preGeneratedQuestions }
  return copy
}

/** Goes on to the next question once the current one is answered. */
export function advanceSession<Session extends StudySession>(session: Session, options: { reuseContentPool?: boolean } = {}): Session {
  const copy = cloneSession(session, options.reuseContentPool)
  if (copy?.pendingAdvance !== true) return copy
  copy.pendingAdvance = false
  copy.cursor += 1
  copy.completedItems += 1
  return copy
}

/** Queues an entry again behind `gap` distinct other items, or at the end when fewer follow. */
export function insertLater(session: StudySession, item: StudyQueueItem, gap: number): void {
  const own = studyItemCacheKey(item)
  const between = new Set<ItemIdentityKey>()
  for (let index = session.cursor + 1; index < session.queue.length; index += 1) {
    const identity = studyItemCacheKey(session.queue[index])
    if (identity !== own) between.add(identity)
    if (between.size >= gap) {
      session.queue.splice(index + 1, 0, item)
      return
    }
  }
  session.queue.push(item)
}

/** The entries from the current one on. */
export function sessionRemaining(session: StudySession | null | undefined): number {
  return session ? Math.max(0, (session.queue?.length ?? 0) - session.cursor) : 0
}

export function sessionTaskProgress(session: StudySession | null | undefined): { completed: number; total: number; remaining: number } {
  if (!session) return { completed: 0, total: 0, remaining: 0 }
  const task = new Set(taskItemsOf(session))
  const completed = completedItemsOf(session, session.cursor + (session.pendingAdvance ? 1 : 0)).filter(id => task.has(id)).length
  return { completed, total: task.size, remaining: task.size - completed }
}
