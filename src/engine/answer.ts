import type { AnswerResult, ContentType, StudyQueueItem, StudySession } from './types.ts'

const todo = (): never => {
  throw new Error('not yet')
}
export interface AnswerOptions {
  session: StudySession
  /** The answered entry; without it, the session's current one. */
  item?: StudyQueueItem
  /** The item's stored progress in any shape. */
  progress?: object | null
  firstAttemptCorrect: boolean
  now?: number
  /** Shares the session's content pool with the result. */
  reuseContentPool?: boolean
  random?(): number
  eventId?: string
  userId?: string
  bookId?: string | null
  phraseBookId?: string | null
  revisionId?: string | null
  lexicalType?: string
  firstClickedOptionId?: string
  firstClickedOptionType?: ContentType
  presentedDistractorWordIds?: readonly string[]
  responseTimeMs?: number
}
/** The spaced repetition: what a first click on the current question changes. Changes no argument. */
export function applyAnswer(_options: AnswerOptions): AnswerResult {
  return todo()
}
/** The first entries of the outbox, 1 to 100. */
export function takeOutboxBatch<Entry>(_items: readonly Entry[], _maxBatchSize = 100): Entry[] {
  return todo()
}
