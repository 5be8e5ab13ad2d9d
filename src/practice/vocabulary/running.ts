import type { TestAnswer, TestFeedback, VocabularyTestReply } from '../../cloud/learning/vocabulary-tests.ts'
import { onAccountSwitch } from '../../core/state.ts'

/** The running test, as the backend told it last. It is stored, so that a reload goes on with it. */
export interface VocabularyTest extends VocabularyTestReply {
  /** How far the backend's clock is ahead. */
  clockOffsetMs: number
  /** The answer to the current item, when it could not be sent: what was shown since then changes nothing any more. */
  given?: TestAnswer
}

/** The time that a question had taken when it was left. */
export interface PausedClock {
  sessionId: string
  itemId: string
  activeMs: number
}

/** What happens with the current item on this page. */
interface Current {
  /** A request is on its way. */
  busy: boolean
  /** The answer couldn't be sent, or the next item couldn't be read. */
  failed: 'answer' | 'advance' | null
  /** The option that was just chosen. */
  chosen: string | null
  feedback: TestFeedback | null
}
export const current: Current = { busy: false, failed: null, chosen: null, feedback: null }

export function setCurrent(changes: Partial<Current> = {}) {
  Object.assign(current, { busy: false, failed: null, chosen: null, feedback: null } satisfies Current, changes)
}
onAccountSwitch(() => setCurrent())
