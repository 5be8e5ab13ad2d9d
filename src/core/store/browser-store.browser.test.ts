/*
 * Runs the learning store against the browser's IndexedDB and checks what can be read back after
 * writes, refusals, replacements and deletions. The tests write for an owner, mostly `ann`, and
 * compare what `hydrate` then returns, so reading is exercised along with writing. A second tab is
 * played by another instance of the store module, which has its own memory of day records but
 * shares the database. Rows outlive a test, so `ann` is cleared before and after each one.
 */
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import { ensureRecord } from '../../engine/daily-sync.ts'
import { normalizeProgress } from '../../engine/progress.ts'
import type { ContentMark, LearningEvent, StudyItem } from '../../engine/types.ts'
import { defaultState } from '../state.ts'
import * as store from './browser-store.ts'

const day = '2026-03-04'
const runtime = (pool: StudyItem[] = [], sessionId = 's'): store.RuntimeSnapshot => {
  const { study, ...rest } = defaultState()
  return { ...rest, study: { ...study, session: { sessionId, queue: [], contentPool: pool } as never } }
}
const items = (count: number) => Array.from({ length: count }, (_, at) => ({ contentId: `w${at}`, word: `word${at}` }) as StudyItem)
/**
 * `changes` is spread last and shallowly: a case can null a required part, and an `event` it
 * passes replaces the default one whole.
 */
const answer = (id: string, changes: Partial<store.WebLearningTransaction> = {}): store.WebLearningTransaction => ({
  event: { event_id: id, user_id: 'ann', created_at: '2026-03-04T10:00:00Z' } as LearningEvent,
  progressKey: `id:${id}`,
  progress: normalizeProgress({ wordId: id, updatedAt: 5 }),
  dailyDate: day,
  daily: { ...ensureRecord(null), totalActions: 1, updatedAt: 5 },
  runtime: runtime(),
  ...changes,
})
const empty = { progress: {}, activity: {}, outbox: [], runtime: null, runtimeUpdatedAt: 0 }

/** The same code as another tab of the browser has it. */
let tabs = 0
/**
 * A new query string makes the browser evaluate the module anew, so each call gets its own
 * `knownDays` over the same database.
 */
const otherTab = (): Promise<typeof store> => import(/* @vite-ignore */ `./browser-store.ts?tab=${++tabs}`)

beforeEach(() => store.clearOwner('ann'))
afterEach(() => store.clearOwner('ann'))

describe('an answer', () => {
  it('is stored with its progress, day and session', async () => {
    await store.commitLearningAnswer('ann', answer('a', { updatedAt: 7 }))
    const { progress, activity, outbox, runtime, runtimeUpdatedAt } = await store.hydrate('ann')
    expect([progress['id:a'].contentId, activity[day].totalActions, outbox[0].event_id]).toEqual(['a', 1, 'a'])
    expect([runtime?.study?.session?.sessionId, runtimeUpdatedAt]).toEqual(['s', 7])
  })

  // The first four are refused by `checkAnswer` before a transaction opens. The last passes it and
  // fails on storing, as a function can't be cloned; progress and event are already put by then
  // and have to be rolled back.
  it.each<[string, unknown, Partial<store.WebLearningTransaction>, string]>([
    ['without its day', 'ann', { daily: null as never }, '本地学习事务缺少必要数据'],
    ['without an account', ' ', {}, '本地学习记录需要登录账号'],
    ['of another account', 'ann', { event: { event_id: 'a', user_id: 'bob' } as LearningEvent }, '学习记录与当前账号不匹配'],
    ["on another account's page", 'ann', { runtime: { cloudOwnerId: 'bob' } }, '运行状态与当前账号不匹配'],
    ['that the browser cannot store', 'ann', { runtime: { ui: { draw() {} } as never } }, '本地学习记录事务失败'],
  ])('%s is refused, and nothing of it is kept', async (_, owner, changes, message) => {
    await expect(store.commitLearningAnswer(owner, answer('a', changes))).rejects.toThrow(message)
    expect(await store.hydrate('ann')).toMatchObject(empty)
  })
})

describe('the content of a session', () => {
  it('is written once, and not on the way of an answer', async () => {
    const pool = items(64)
    await store.commitLearningAnswer('ann', answer('a', { runtime: runtime(pool) }))
    expect((await store.hydrate('ann')).runtime?.study?.session?.contentPool).toEqual([])
    await store.saveRuntime('ann', runtime(pool))
    await store.commitLearningAnswer('ann', answer('b', { runtime: runtime(pool) }))
    expect((await store.hydrate('ann')).runtime?.study?.session?.contentPool).toEqual(pool)
    // Same session `s`, so the shorter pool has to displace all 64 items.
    await store.saveRuntime('ann', runtime(items(2)))
    expect((await store.hydrate('ann')).runtime?.study?.session?.contentPool).toHaveLength(2)
  })

  it('can be replaced by another tab without being mixed up', async () => {
    const tab = await otherTab()
    const [mine, other] = [items(64), items(70)]
    await store.saveRuntime('ann', runtime(mine))
    await tab.saveRuntime('ann', runtime(other, 'other'))
    // Unchanged for this tab since its first save, yet it must be written again, or the other
    // tab's 70 items would stay.
    await store.saveRuntime('ann', runtime(mine))
    expect((await store.hydrate('ann')).runtime?.study?.session?.contentPool).toEqual(mine)
  })
})

it('adds up what two tabs count on the same day, and keeps the later progress', async () => {
  const tab = await otherTab()
  const record = ensureRecord(null)
  await store.saveDaily('ann', day, record)
  const [mine, other] = [await store.hydrate('ann'), await tab.hydrate('ann')]
  // Both pages start from 0. `a` stores 1. `b` also brings 1, but finds 1 where it knew 0, and
  // merges to 2. `c` brings 2, knows 1 and finds 2: one more on each side makes 3.
  for (const [page, id] of [
    [mine, 'a'],
    [other, 'b'],
    [mine, 'c'],
  ] as const) {
    page.activity[day].totalActions += 1
    await (page === mine ? store : tab).commitLearningAnswer('ann', answer(id, { daily: page.activity[day] }))
  }
  expect((await tab.hydrate('ann')).activity[day].totalActions).toBe(3)

  await store.saveProgress('ann', 'id:a', normalizeProgress({ wordId: 'a', updatedAt: 9, lapseCount: 1 }))
  // Clock 8 is behind the stored 9, so `putProgress` leaves the entry and its lapse alone.
  await tab.mergeSnapshot('ann', { progress: { 'id:a': normalizeProgress({ wordId: 'a', updatedAt: 8 }) } })
  expect((await store.hydrate('ann')).progress['id:a'].lapseCount).toBe(1)
})

it('gives unsent answers back in their order until they are sent', async () => {
  const event = (event_id: string, created_at: string, user_id = 'ann') => ({ event_id, created_at, user_id }) as LearningEvent
  // `b` and `c` tie on time and fall back to their ids; `a` is later despite its id. The event
  // without an id is never stored.
  await store.mergeSnapshot('ann', {
    outbox: [event('c', '2026-03-02'), event('b', '2026-03-02'), event('a', '2026-03-03'), event('', '')],
  })
  const ids = async () => (await store.hydrate('ann')).outbox.map(({ event_id }) => event_id)
  expect(await ids()).toEqual(['b', 'c', 'a'])
  await store.markOutboxSynced('ann', ['b', ' ', 'b'])
  expect(await ids()).toEqual(['c', 'a'])
})

it("removes or replaces one owner's records and no other's", async () => {
  const entry = normalizeProgress({ wordId: 'x' })
  // Joined plainly, both keys would read `ann:id:x`. Encoding keeps them apart as `ann%3Aid:x` and
  // `ann:id%3Ax`.
  await store.saveProgress('ann:id', 'x', entry)
  await store.saveProgress('ann', 'id:x', entry)
  await store.commitLearningAnswer('ann', answer('a'))
  const marked = { ...runtime(), marks: { words: { x: { updatedAt: 5 } as ContentMark }, phrases: {}, unmatched: {} } }
  await store.saveRuntime('ann', marked)
  // Without `known`, the waiting answer `a` doesn't hold up the replacement and goes with the
  // rest.
  await store.replaceOwner('ann', { progress: { 'id:new': entry }, runtime: marked })
  expect(await store.hydrate('ann')).toMatchObject({
    progress: { 'id:new': entry },
    activity: {},
    outbox: [],
    runtime: { marks: marked.marks },
  })
  await store.clearOwner('ann')
  expect(await store.hydrate('ann')).toMatchObject(empty)
  expect(Object.keys((await store.hydrate('ann:id')).progress)).toEqual(['x'])
  // The hooks clear only `ann`.
  await store.clearOwner('ann:id')
})

it('opens its database again after the browser has cleared its data', async () => {
  await store.commitLearningAnswer('ann', answer('a'))
  await new Promise(resolve => {
    // Success comes only once every open connection has closed, so the store has to let go of its
    // own or this waits forever.
    indexedDB.deleteDatabase('quillora_learning_v1').onsuccess = resolve
  })
  await store.commitLearningAnswer('ann', answer('b'))
  expect(Object.keys((await store.hydrate('ann')).progress)).toEqual(['id:b'])
})
