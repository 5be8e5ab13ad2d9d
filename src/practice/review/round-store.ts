/*
 * Stores rounds and single answers in two IndexedDB stores, where each key begins with the
 * account's id. A round is written as the backend gave it, and the caller counts the answers into
 * it after reading both. So a new round has to be kept before the answers it covers are forgotten:
 * a page closed in between then loses nothing.
 */
import type { BookReviewAnswer } from '../../cloud/learning/training.ts'
import { browserDatabase, result } from '../../core/store/database.ts'
import type { ReviewItem } from '../../engine/book-review.ts'
import type { ItemIdentityKey } from '../../engine/types.ts'

/** Rounds on the device. An answer is a small row of its own, however large the round is. */

export interface KeptAnswer extends BookReviewAnswer {
  /** The backend has it, but the round as it is kept here doesn't. */
  sent: boolean
}
interface KeptRound {
  scope: string
  id: string
  startedAt: number
  members: ItemIdentityKey[]
  items: ReviewItem[]
}

const STORES = ['rounds', 'answers'] as const
const transact = browserDatabase<(typeof STORES)[number]>({
  name: 'quillora-book-review-v1',
  version: 1,
  // Runs only when the browser has no database of this version yet, so another store needs a
  // higher version. Rows carry their key in the field `key`, which the writers below add.
  upgrade(database) {
    for (const name of STORES) database.createObjectStore(name, { keyPath: 'key' })
  },
  texts: {
    missing: '当前浏览器无法安全保存学习记录',
    unopened: '学习记录尚未就绪，请稍后重试',
    busy: '请关闭旧页面后重试',
    failed: '全书复习保存失败，请重试',
  },
})

/**
 * The bar ends the id, so the range of `a1` doesn't take in the rows of `a12`.
 */
const keysOf = (owner: string) => IDBKeyRange.bound(`${owner}|`, `${owner}|\uffff`)

export const keepAnswers = (owner: string, answers: readonly KeptAnswer[]) =>
  transact(['answers'], 'readwrite', async transaction => {
    const store = transaction.objectStore('answers')
    // An answer stored again under the same event replaces its row; that is how `sent` gets
    // updated.
    for (const answer of answers) store.put({ ...answer, key: `${owner}|${answer.event_id}` })
  })

export const forgetAnswers = (owner: string, answers: readonly KeptAnswer[]) =>
  transact(['answers'], 'readwrite', async transaction => {
    const store = transaction.objectStore('answers')
    for (const { event_id } of answers) store.delete(`${owner}|${event_id}`)
  })

export async function readAnswers(owner: string): Promise<KeptAnswer[]> {
  const rows = await transact(['answers'], 'readonly', transaction =>
    result<(KeptAnswer & { key: string })[]>(transaction.objectStore('answers').getAll(keysOf(owner))),
  )
  // The rows arrive in the order of their random event ids, so the order in time has to be
  // restored here.
  return rows.map(({ key: _, ...answer }) => answer).sort((a, b) => Date.parse(a.occurred_at) - Date.parse(b.occurred_at))
}

export const keepRound = (owner: string, round: KeptRound) =>
  transact(['rounds'], 'readwrite', async transaction => {
    // There is one row for each account and scope, so a restarted round replaces the one before.
    transaction.objectStore('rounds').put({ ...round, key: `${owner}|${round.scope}` })
  })

export const readRound = (owner: string, scope: string) =>
  transact(['rounds'], 'readonly', transaction => result<KeptRound | undefined>(transaction.objectStore('rounds').get(`${owner}|${scope}`)))

/** Nothing of a deleted account stays. */
export const clearRounds = (owner: string) =>
  transact(STORES, 'readwrite', async transaction => {
    // Both stores are cleared in one transaction, so rounds can't go while their answers stay.
    for (const name of STORES) transaction.objectStore(name).delete(keysOf(owner))
  })
