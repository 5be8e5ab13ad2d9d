import { clone } from './clone.ts'
import { entityIdOf, entityTypeOf, fieldOf, studyItemCacheKey } from './items.ts'
import { nextIncompletePass, normalizeProgress } from './progress.ts'
import type { ContentType, EntryMode, ItemIdentityKey, ProgressEntry, QuestionDirection, StudyQueueItem, StudySession } from './types.ts'

/** Progress entries under an item's identity key or its bare id. */
export type ProgressMap = Readonly<Record<string, object | null | undefined>>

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
export interface QueueItemDetails extends ItemReferences {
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
    entityType: contentType,
    contentType,
    entityId: id,
    contentId: id,
    ...(contentType === 'word' && { wordId: id, bookId: details.bookId ?? null }),
    ...(contentType === 'phrase' && { phraseId: id, phraseBookId: details.phraseBookId ?? null }),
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
const under = (progressById: ProgressMap, key: string) => (Object.hasOwn(progressById, key) ? progressById[key] : undefined)

/** The item's progress, to be read only: under its identity key, its bare id, or carried by the item itself. */
function progressForContent(item: object, type: ContentType, id: string, progressById: ProgressMap, now: number): ProgressEntry {
  const stored = under(progressById, `${type}:${id}`) || under(progressById, id) || (item as { progress?: object }).progress
  return stored ? normalizeProgress(stored, now, false) : UNSEEN
}

function referencesOf(item: object, contentType: ContentType): ItemReferences {
  const text = (...names: string[]) => fieldOf(item, names) as string | undefined
  return {
    contentType,
    bookId: text('bookId', 'book_id'),
    phraseBookId: text('phraseBookId', 'phrase_book_id'),
    revisionId: text('revisionId', 'revision_id'),
    lexicalType: text('lexicalType', 'lexical_type'),
  }
}

/** The item's first question in a session of this mode; none when the mode has nothing to ask. */
function firstEntry(item: object, id: string, mode: string, references: ItemReferences, progress: ProgressEntry): StudyQueueItem | null {
  if (mode === 'quick-preview') return makeQueueItem(id, mode, references)
  if (mode === 'book-review') return makeQueueItem(id, mode, { ...references, direction: 'en_to_zh' })
  if (mode === 'review' || mode === 'weak') {
    const relearnStep = progress.relearningStep > 0 ? progress.relearningStep : null
    const wanted = fieldOf(item, ['diagnosticDirection', 'diagnostic_direction']) as QuestionDirection | undefined
    return makeQueueItem(id, mode, { ...references, relearnStep, direction: wanted ?? (relearnStep === 1 ? 'en_to_zh' : 'zh_to_en') })
  }
  if (mode === 'quick') {
    return progress.day0Pass1Completed ? null : makeQueueItem(id, mode, { ...references, passNumber: 1, quickOnly: true })
  }
  const passNumber = nextIncompletePass(progress)
  return passNumber && makeQueueItem(id, 'new', { ...references, passNumber })
}

export interface SessionOptions {
  mode?: string
  items?: readonly object[]
  progressById?: ProgressMap
  /** The type of items that name none. */
  contentType?: string
  now?: number
  sessionId?: string
}

export function createSession(options: SessionOptions = {}): StudySession {
  const { mode = 'new', items = [], progressById = {}, contentType, now = Date.now() } = options
  const queue: StudyQueueItem[] = []
  for (const item of items) {
    const type = entityTypeOf(item, contentType)
    const id = entityIdOf(item, type)
    if (!id) continue
    const entry = firstEntry(item, id, mode, referencesOf(item, type), progressForContent(item, type, id, progressById, now))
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
