import type { ItemIdentityKey } from './types.ts'

/**
 * A round through a whole book in which every item has to be passed once. The first answer passes an item when it is right; after a
 * mistake it takes three right ones in a row. The backend judges by the same rule, in `private.judge_review_item`.
 */

interface ReviewAnswer {
  event_id: string
  /** Given in the round, or in an ordinary review; of those only the first counts. */
  source: 'book' | 'normal'
  occurred_at: string
  correct: boolean
}

export interface ReviewItem {
  content_key: ItemIdentityKey
  /** Every answer, in the order in which they were given. */
  answer_events: readonly ReviewAnswer[]
  completed: boolean
  needs_relearn: boolean
  correct_streak: number
  last_attempt_at: string | null
}

const NEEDED = 3

export const freshItem = (content_key: ItemIdentityKey): ReviewItem => ({
  content_key,
  answer_events: [],
  completed: false,
  needs_relearn: false,
  correct_streak: 0,
  last_attempt_at: null,
})

const compare = (a: string, b: string) => Number(a > b) - Number(a < b)
const inOrder = (a: ReviewAnswer, b: ReviewAnswer) =>
  Date.parse(a.occurred_at) - Date.parse(b.occurred_at) || compare(a.event_id, b.event_id) || compare(a.source, b.source)

/** The item with an answer, whichever of its answers has come first; itself when it has that one already, or when the round began later. */
export function withAnswer(item: ReviewItem, answer: ReviewAnswer, startedAt: number): ReviewItem {
  if (!(Date.parse(answer.occurred_at) >= startedAt)) return item
  if (item.answer_events.some(({ event_id, source }) => event_id === answer.event_id && source === answer.source)) return item
  const answers = [...item.answer_events, answer].sort(inOrder)
  const judged: ReviewItem = { ...freshItem(item.content_key), answer_events: answers }
  let normal = false
  for (const { source, correct, occurred_at } of answers) {
    if (source === 'normal') {
      if (normal) continue
      normal = true
    }
    judged.last_attempt_at = occurred_at
    if (judged.completed) continue
    judged.correct_streak = correct ? judged.correct_streak + 1 : 0
    judged.needs_relearn ||= !correct
    judged.completed = correct && (!judged.needs_relearn || judged.correct_streak >= NEEDED)
  }
  return judged
}

/** When an answer counts as given: a device's clock may be behind the round's beginning, or behind an answer of another device. */
export const answerTime = ({ last_attempt_at }: ReviewItem, startedAt: number, now: number): string =>
  new Date(Math.max(now, startedAt, last_attempt_at ? Date.parse(last_attempt_at) + 1 : 0)).toISOString()
