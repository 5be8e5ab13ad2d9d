import type { EntryMode, ProgressEntry, QuestionDirection, StudyDay, StudyQueueItem, StudySession } from './types.ts'

const todo = (): never => {
  throw new Error('not yet')
}
/** Progress entries under an item's identity key or its bare id. */
export type ProgressMap = Record<string, ProgressEntry>
export interface SessionOptions {
  mode?: string
  items?: readonly object[]
  progressById?: ProgressMap
  /** The type of items that name none. */
  contentType?: string
  now?: number
  sessionId?: string
  /** Makes the session's id. */
  uuid?(): string
}
export interface QueueItemDetails extends Partial<Omit<StudyQueueItem, 'mode' | 'contentId' | 'entityId'>> {}

export function directionForPass(_passNumber: number | null | undefined): QuestionDirection {
  return todo()
}
export function makeQueueItem(_contentId: string, _mode: EntryMode, _details: QueueItemDetails = {}): StudyQueueItem {
  return todo()
}
export function createSession(_options: SessionOptions = {}): StudySession {
  return todo()
}
/** A deep copy; `reuseContentPool` shares the content pool, which can hold a whole book. */
export function cloneSession<Session extends StudySession>(_session: Session, _reuseContentPool = false): Session {
  return todo()
}
export function advanceSession<Session extends StudySession>(_session: Session, _options: { reuseContentPool?: boolean } = {}): Session {
  return todo()
}
export function insertLater(_session: StudySession, _item: StudyQueueItem, _gap: number): void {
  return todo()
}
export function sessionRemaining(_session: StudySession | null | undefined): number {
  return todo()
}
export function sessionTaskProgress(_session: StudySession | null | undefined): { completed: number; total: number; remaining: number } {
  return todo()
}
export function firstStudiedOnStudyDay(_progress: object | null | undefined, _studyDay?: StudyDay): boolean {
  return todo()
}
export function newItemsForStudyDay<Item extends object>(
  _items: readonly Item[],
  _progressById: ProgressMap,
  _remainingNew: number,
  _studyDay?: StudyDay,
  _maximumItems?: number,
): Item[] {
  return todo()
}
export function reviewDueStudyDay(_progress: ProgressEntry): StudyDay | null {
  return todo()
}
export function isDue(_progress: object | null | undefined, _asOf: StudyDay | number = Date.now()): boolean {
  return todo()
}
export function dueItems<Item extends object>(
  _items: readonly Item[],
  _progressById: ProgressMap,
  _now: StudyDay | number = Date.now(),
): Item[] {
  return todo()
}
export const sortDueItems = dueItems
