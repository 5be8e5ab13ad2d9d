import type { StudyQuestion, StudySession } from '../../engine/types.ts'
import { cloud } from '../cloud.ts'
import { callFunction } from '../functions.ts'
import type { CallOptions } from '../session.ts'

export interface CoachingBook {
  id: string
  name: string
  code: string
  count: number
  source_version: string | null
  metadata: { content_version?: string; exam_scope?: string; meaning_policy?: string } | null
}
export interface CoachingOverview {
  students: { id: string; name: string; email?: string }[]
  books: CoachingBook[]
}

/** A row of `user_word_progress`. */
export type CoachingProgress = { word_id: string; first_studied_at?: string | null } & Record<string, unknown>

/** What a student has achieved with the words of a book. */
export interface CoachingFacts {
  progress: CoachingProgress[]
  masteredIds: string[]
  active?: { id: string; bookId: string; count?: number } | null
}

/** A run as the backend holds it. */
export interface CoachingContext {
  id: string
  studentId: string
  bookId: string
  items: { wordId: string; word?: string; meaning?: string; sourceOrder?: number }[]
  progress: CoachingProgress[]
  masteredIds: string[]
  state: {
    session: StudySession
    /** None: the run has come to its end. */
    question?: (StudyQuestion & { id: string; eventId: string }) | null
    phase: 'QUESTION' | 'FEEDBACK' | 'ITEM_STUDY'
    feedback?: { correct: boolean; optionId: string } | null
    previousId?: string | null
  }
}
export interface CoachingRecords extends CoachingFacts {
  /** The words that were asked for. */
  items: { wordId: string }[]
}

/** A refusal can carry the run as it stands: `data.context`. */
export async function wordCoaching<T>(action: string, data: object = {}, options: CallOptions = {}): Promise<T> {
  const sessionIdentity = options.sessionIdentity ?? cloud.sessionIdentity()
  cloud.assertSessionIdentity(sessionIdentity)
  const { timeZone } = new Intl.DateTimeFormat().resolvedOptions()
  const answer = await callFunction<T>('word-coaching', { action, data, timeZone }, '请先登录', { ...options, sessionIdentity })
  cloud.assertSessionIdentity(sessionIdentity)
  return answer
}
