/*
 * Checks how a session is built from items and progress, how it moves on, and how it is copied.
 * The first group compares the queue that `createSession` makes for each mode. The second starts
 * from review sessions with one-letter items, so that a queue can be read as a string. Progress
 * and task lists go by keys such as `word:a`, while queue entries carry the bare `contentId`.
 */
import { describe, expect, it } from 'vitest'
import {
  advanceSession,
  cloneSession,
  createSession,
  insertLater,
  makeQueueItem,
  sessionRemaining,
  sessionTaskProgress,
} from './session.ts'

const at = (day: number, hour = 12) => new Date(2026, 8, day, hour).getTime()
const word = (contentId: string) => ({ contentType: 'word' as const, contentId })
const passed = { day0Pass1Completed: true, day0Pass2Completed: true, day0Pass3Completed: true, masteryStage: 'consolidating' as const }
const interrupted = { firstStudied: at(1), day0Pass1Completed: true, masteryStage: 'learning' as const, schedulerSchemaVersion: 6 }

describe('a new session', () => {
  it.each([
    [
      'new',
      [
        ['a', 'new', 1, null, 'en_to_zh'],
        ['b', 'new', 2, null, 'en_to_zh'],
      ],
    ],
    [
      'extra',
      [
        ['a', 'new', 1, null, 'en_to_zh'],
        ['b', 'new', 2, null, 'en_to_zh'],
      ],
    ],
    ['quick', [['a', 'quick', 1, null, 'en_to_zh']]],
    [
      'review',
      [
        ['a', 'review', null, null, 'zh_to_en'],
        ['b', 'review', null, null, 'zh_to_en'],
        ['c', 'review', null, 1, 'en_to_zh'],
      ],
    ],
    [
      'book-review',
      [
        ['a', 'book-review', null, null, 'en_to_zh'],
        ['b', 'book-review', null, null, 'en_to_zh'],
        ['c', 'book-review', null, null, 'en_to_zh'],
      ],
    ],
  ])('of mode %s asks what its items need', (mode, entries) => {
    // Three states side by side: a has no progress, b has done pass 1 and so resumes at pass 2,
    // and c has passed its first day but is at relearning step 1.
    const progressById = { 'word:b': interrupted, 'word:c': { ...passed, firstStudied: at(1), relearningStep: 1 } }
    // The item with an empty id gets no queue entry in any of these modes.
    const session = createSession({ mode, items: [word('a'), word('b'), word('c'), word('')], progressById, now: at(9) })
    expect(session.queue.map(item => [item.contentId, item.mode, item.passNumber, item.relearnStep, item.direction])).toEqual(entries)
    expect(session).toMatchObject({ mode, cursor: 0, startedAt: at(9), pendingAdvance: false })
    expect(session.taskItemIds).toEqual(entries.map(([id]) => `word:${id}`))
  })

  it('takes no progress from the names that every object has', () => {
    // A plain object inherits `constructor`, so an unguarded lookup by that name would find a
    // function where there is no progress.
    expect(createSession({ items: [word('constructor')] }).queue).toHaveLength(1)
  })

  it('lets an item name its direction, and carries its references', () => {
    // Only the first item names a direction; the phrase shows what the same mode gives without
    // one. An unmatched item's `contentId` also becomes its `userEntryId`.
    const items = [
      { contentType: 'unmatched', contentId: 'e', revisionId: 'r', diagnosticDirection: 'en_to_zh' },
      { contentType: 'phrase', contentId: 'p', phraseBookId: 'pb' },
    ] as const
    const [entry, phrase] = createSession({ mode: 'weak', items }).queue
    expect(entry).toMatchObject({ direction: 'en_to_zh', userEntryId: 'e', revisionId: 'r', lexicalType: 'word', relearnStep: null })
    expect(phrase).toMatchObject({ direction: 'zh_to_en', contentId: 'p', phraseBookId: 'pb', attempt: 1 })
  })
})

describe('a running session', () => {
  const session = (ids: string) => createSession({ mode: 'review', items: [...ids].map(word) })

  // The gap counts different items: in XAABCD the two A's are one, so three others end behind C.
  // Further X's don't count, a short queue takes X at its end, and even gap 0 leaves one item
  // between.
  it.each([
    ['XAABCD', 3, 'XAABCXD'],
    ['XAB', 3, 'XABX'],
    ['XAXXB', 2, 'XAXXBX'],
    ['XAB', 0, 'XAXB'],
  ])('in %s queues X again behind %i others: %s', (queue, gap, result) => {
    const running = session(queue)
    insertLater(running, makeQueueItem('X', 'review', { contentType: 'word' }), gap)
    expect(running.queue.map(item => item.contentId).join('')).toBe(result)
  })

  it('advances only after an answer, and counts its task', () => {
    const running = session('ABCDE')
    expect(advanceSession(running)).toEqual(running)
    expect([sessionRemaining(running), sessionRemaining(null)]).toEqual([5, 0])
    // `word:gone` isn't among the session's tasks, so just one of the five counts as completed.
    const next = advanceSession({ ...running, pendingAdvance: true, completedTaskItemIds: ['word:A', 'word:gone'] })
    expect(next).toMatchObject({ cursor: 1, completedItems: 1, pendingAdvance: false })
    expect(sessionTaskProgress(next)).toEqual({ completed: 1, total: 5, remaining: 4 })
    // Saved before the completed items were listed.
    const old = { ...running, cursor: 1, pendingAdvance: true, completedTaskItemIds: undefined as never, taskItemIds: [] }
    // Without either list the count rests on the queue: cursor 1 and the answered entry make 2 of
    // 5.
    expect(sessionTaskProgress(old)).toEqual({ completed: 2, total: 5, remaining: 3 })
  })

  it('is copied without its pool', () => {
    const running = { ...session('AB'), contentPool: [word('A') as never], preGeneratedQuestions: {} }
    const copy = cloneSession(running, true)
    expect(copy).toEqual(running)
    // `toEqual` would also pass for a copy, so identity is tested apart: with `true` the pool is
    // shared, while the queue and the task ids are new arrays that can change without touching the
    // original.
    expect(copy.contentPool).toBe(running.contentPool)
    expect([copy.queue === running.queue, copy.taskItemIds === running.taskItemIds]).toEqual([false, false])
    expect(cloneSession(running).contentPool).not.toBe(running.contentPool)
  })
})
