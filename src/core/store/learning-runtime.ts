import type { StudyItem } from '../../engine/types.ts'
import type { State } from '../state.ts'
import { clockedFields, mergeMarks } from './clocked-fields.ts'
import { result } from './database.ts'
import { onOtherPageWrite, STORES } from './learning-database.ts'

/**
 * The runtime of an account in its learning store: one small row that every answer writes, and beside it what is large and
 * changes seldom, the content of the running session and the marks. Those are written in quiet moments, when they have changed.
 */

/** The state record without what has rows of its own here. */
export type RuntimeSnapshot = Partial<State>

/** Applied when the transaction has ended well. */
export type Afterwards = () => void

interface RuntimeRow {
  value: RuntimeSnapshot
  updatedAt: number
}

// The session's content

/** From this size on a session's items have a row of their own. */
const POOL_SIZE = 64
const poolKey = (ownerId: string) => `study-content:${ownerId}`
const markerKey = (ownerId: string) => `study-content-meta:${ownerId}`

interface PoolMarker {
  contentOwnerId: string
  sessionId: string
  version: string
}
interface PoolRow extends PoolMarker {
  items: StudyItem[]
}
/** The list that the stored pool was written from or read into. */
let storedPool: { ownerId: string; sessionId: string; version: string; items: readonly StudyItem[] } | null = null

const newVersion = () => `${Date.now().toString(36)}-${Math.random().toString(36).slice(2)}`

type Study = State['study']
type StoredSession = NonNullable<Study['session']> & { contentPoolReference?: string }

/** The study as the runtime row holds it. On the way of an answer a new pool isn't written yet. */
async function putPool(
  store: IDBObjectStore,
  ownerId: string,
  study: Study | undefined,
  answer: boolean,
): Promise<{ study?: Study; afterwards: Afterwards }> {
  const session = study?.session
  const items = session?.contentPool
  if (!session?.sessionId || !Array.isArray(items) || items.length < POOL_SIZE) {
    store.delete(poolKey(ownerId))
    store.delete(markerKey(ownerId))
    return { study, afterwards: () => forgetPool(ownerId) }
  }
  const { sessionId } = session
  const marker = await result<PoolMarker | undefined>(store.get(markerKey(ownerId)), '学习内容缓存读取失败')
  const matches = marker?.contentOwnerId === ownerId && marker.sessionId === sessionId
  const known = matches && storedPool?.ownerId === ownerId && storedPool.version === marker.version && storedPool.items === items
  const write = !known && !answer
  const version = write ? newVersion() : matches ? marker.version : undefined
  if (write) {
    const row = { contentOwnerId: ownerId, sessionId, version }
    store.put({ ...row, ownerId: poolKey(ownerId), items })
    store.put({ ...row, ownerId: markerKey(ownerId) })
  }
  const stored: StoredSession = { ...session, contentPool: [], ...(version && { contentPoolReference: version }) }
  return {
    study: { ...study!, session: stored },
    afterwards() {
      if (write) storedPool = { ownerId, sessionId, version: version!, items }
    },
  }
}

function forgetPool(ownerId: string) {
  if (storedPool?.ownerId === ownerId) storedPool = null
}

/** Gives the session its items back. Without them it goes on with what the page finds elsewhere. */
async function joinPool(store: IDBObjectStore, ownerId: string, runtime: RuntimeSnapshot) {
  const session = runtime.study?.session as StoredSession | null | undefined
  const version = session?.contentPoolReference
  if (!session || !version) return
  delete session.contentPoolReference
  const pool = await result<PoolRow | undefined>(store.get(poolKey(ownerId)))
  if (pool?.contentOwnerId !== ownerId || pool.sessionId !== session.sessionId || pool.version !== version || !Array.isArray(pool.items)) {
    console.warn('The content of the saved study session is missing')
    return
  }
  session.contentPool = pool.items
  storedPool = { ownerId, sessionId: session.sessionId, version, items: pool.items }
}

// The marks

type Marks = State['marks']
const BUCKETS = ['words', 'phrases', 'unmatched'] as const
const marksKey = (ownerId: string) => `study-marks:${ownerId}`
const noMarks = (): Marks => ({ words: {}, phrases: {}, unmatched: {} })

interface MarksRow {
  marks: Marks
}
/** Tells whether marks have changed since they were written or read. */
let storedMarks: { ownerId: string; state: string } | null = null

/** Every change of a mark moves its clock. */
function stateOf(marks: Marks) {
  let count = 0
  let clocks = 0
  for (const bucket of BUCKETS) {
    for (const id in marks[bucket]) {
      count += 1
      clocks += marks[bucket][id].updatedAt || 0
    }
  }
  return `${count}:${clocks}`
}

async function putMarks(store: IDBObjectStore, ownerId: string, marks: Marks): Promise<Afterwards> {
  const state = stateOf(marks)
  if (storedMarks?.ownerId === ownerId && storedMarks.state === state) return () => {}
  const row = await result<MarksRow | undefined>(store.get(marksKey(ownerId)))
  store.put({ ownerId: marksKey(ownerId), contentOwnerId: ownerId, marks: row ? mergeMarks(marks, row.marks) : marks })
  return () => {
    storedMarks = { ownerId, state }
  }
}

// The whole

/** The owners whose runtime another page has written since this one read it. */
const changedElsewhere = new Set<string>()
onOtherPageWrite(({ ownerId, runtime, replaced }) => {
  if (runtime || replaced) changedElsewhere.add(ownerId)
})

/** The other page may be closed by now: its settings and what it had to send are nowhere else. */
async function withOthersChanges(store: IDBObjectStore, ownerId: string, mine: RuntimeSnapshot): Promise<RuntimeSnapshot> {
  const stored = (await result<RuntimeRow | undefined>(store.get(ownerId)))?.value
  if (!isWhole(mine) || !isWhole(stored)) return mine
  return { ...mine, ...clockedFields(mine, stored), dailyPlans: { ...mine.dailyPlans, ...stored.dailyPlans } }
}
const isWhole = (runtime: RuntimeSnapshot | undefined): runtime is State =>
  Boolean(runtime?.settings && runtime.marks && runtime.pendingSync)

/** `answer`: only the small row is written. */
export async function putRuntime(
  transaction: IDBTransaction,
  ownerId: string,
  snapshot: RuntimeSnapshot,
  updatedAt: number,
  answer = false,
): Promise<Afterwards> {
  const store = transaction.objectStore(STORES.runtime)
  const runtime = changedElsewhere.has(ownerId) ? await withOthersChanges(store, ownerId, snapshot) : snapshot
  const [pool, marksWritten] = await Promise.all([
    putPool(store, ownerId, runtime.study, answer),
    runtime.marks && !answer ? putMarks(store, ownerId, runtime.marks) : undefined,
  ])
  store.put({ ownerId, value: { ...runtime, study: pool.study, marks: noMarks() }, updatedAt })
  return () => {
    pool.afterwards()
    marksWritten?.()
  }
}

/** Without `content` the session stays without its items. */
export async function readRuntime(transaction: IDBTransaction, ownerId: string, content = true) {
  const store = transaction.objectStore(STORES.runtime)
  const [row, marks] = await Promise.all([
    result<RuntimeRow | undefined>(store.get(ownerId)),
    result<MarksRow | undefined>(store.get(marksKey(ownerId))),
  ])
  changedElsewhere.delete(ownerId)
  if (!row) return { runtime: null, runtimeUpdatedAt: 0 }
  const runtime = row.value
  if (marks) runtime.marks = marks.marks
  if (content) storedMarks = marks ? { ownerId, state: stateOf(marks.marks) } : null
  if (content) await joinPool(store, ownerId, runtime)
  return { runtime, runtimeUpdatedAt: row.updatedAt }
}

/** Stands there while the phone's application still holds a history that has been replaced. */
export const staleHostKey = (ownerId: string) => `stale-host:${ownerId}`

export function deleteRuntime(transaction: IDBTransaction, ownerId: string) {
  const store = transaction.objectStore(STORES.runtime)
  for (const key of [ownerId, poolKey(ownerId), markerKey(ownerId), marksKey(ownerId), staleHostKey(ownerId)]) store.delete(key)
  // At once: what follows in the same transaction has to be written.
  forgetPool(ownerId)
  storedMarks = null
}
