import { errorStatus, serverCode } from '../../cloud/errors.ts'
import { getOwnAudioTrainingProgress, saveAudioTrainingProgress, type TrainingKind } from '../../cloud/learning/training.ts'
import { failureText, inTime, PLACE_MS } from '../../core/failure.ts'
import { ownOutboxes, scheduleCloudSync } from '../../core/outbox.ts'
import { toast } from '../../core/page/display.ts'
import { pinAccount } from '../../core/pin.ts'
import { onAccountSwitch, signedInId } from '../../core/state.ts'
import { browserDatabase, result } from '../../core/store/database.ts'
import { sameData } from '../../engine/clone.ts'
import type { Loose } from '../../engine/loose.ts'
import { clockAfter } from '../../engine/study-day.ts'
import type { StudyDay } from '../../engine/types.ts'
import type { TrainingScope, TrainingSettings } from './training.ts'
import type { TrainingItemReference } from './training-items.ts'

/** Where an account's listening and spelling stand: on the device at once, and in the backend, so that another device can go on. */

export interface TrainingCheckpoint {
  schemaVersion: 1
  scope: TrainingScope
  sourceName: string
  /** The word book in study when it began. */
  book: { code: string; title: string; contentType: string; userWordbookId: string; revisionId: string; day: StudyDay }
  entries: TrainingItemReference[]
  selection: { sourceName?: string; day?: StudyDay; source?: 'new' | 'review' } | null
  settings: TrainingSettings
  progress: object
}

interface Row {
  checkpoint: TrainingCheckpoint
  /** The backend's, on which this one is based; 0 when it has none. */
  revision: number
  /** The backend doesn't have it yet. */
  dirty: boolean
  /** Another device has gone on meanwhile: its checkpoint takes this one's place when the learner enters again. */
  conflicted: boolean
  changedAt: number
  /** Names the saves on top of `revision` whose answers never came: the backend may have one of them. */
  attempt?: string
}

/** As the backend has it. */
type SavedCheckpoint = TrainingCheckpoint & Pick<Row, 'attempt'>

/** Whether anything has been played or spelt. Until then a run is this device's own: one that is under way elsewhere doesn't give way to it. */
export function isBegun(progress: object): boolean {
  const {
    index = 0,
    played = false,
    answered = 0,
    answer = '',
  } = progress as { index?: number; played?: boolean; answered?: number; answer?: string }
  return played || index > 0 || answered > 0 || answer !== ''
}

const KINDS: readonly TrainingKind[] = ['listening', 'dictation']
let rows = new Map<TrainingKind, Row>()
let loaded = false
let loading: Promise<void> | null = null
/** The learner knows that the backend can't be reached. */
let cutOff = false
onAccountSwitch(() => {
  // What waits to be written still is.
  rows = new Map()
  unwritten = new Map()
  unlisted = new Set()
  unsent.clear()
  loaded = false
  loading = null
})

// On the device. A typed letter changes little: the long lists lie in a row of their own.

const transact = browserDatabase<'sessions'>({
  name: 'quillora-audio-training-v1',
  version: 1,
  upgrade(database) {
    database.createObjectStore('sessions', { keyPath: 'key' })
  },
  texts: {
    missing: '当前设备无法保存训练进度',
    unopened: '训练进度保存失败',
    busy: '请关闭旧页面后重试',
    failed: '训练进度保存失败',
  },
})

const LISTS = ['order', 'queue']
const split = (fields: Loose, names: readonly string[]) => {
  const entries = Object.entries(fields)
  const pick = (wanted: boolean) => Object.fromEntries(entries.filter(([name]) => names.includes(name) === wanted))
  return [pick(true), pick(false)] as const
}

/** Kinds with something to write, and whether their lists have changed as well. */
let unwritten = new Map<TrainingKind, boolean>()
let writing: Promise<void> = Promise.resolve()
let told = false
/** Kinds whose lists could not be written: the next write has them again. */
let unlisted = new Set<TrainingKind>()

/** Every write covers all that has changed when it begins. */
function write(kind: TrainingKind, lists: boolean) {
  const waits = unwritten.has(kind)
  unwritten.set(kind, lists || Boolean(unwritten.get(kind)))
  if (waits) return
  const [owner, mine, changed, failed] = [signedInId(), rows, unwritten, unlisted]
  writing = writing.then(async () => {
    const row = mine.get(kind)
    if (!row || !changed.has(kind)) return
    const whole = changed.get(kind) || failed.has(kind)
    changed.delete(kind)
    const { checkpoint, ...marks } = row
    const { settings, progress, ...run } = checkpoint
    const [long, place] = split(progress as Loose, LISTS)
    try {
      await transact(['sessions'], 'readwrite', async transaction => {
        const store = transaction.objectStore('sessions')
        const key = `${owner}:${kind}`
        if (whole) store.put({ key, run, long })
        store.put({ key: `${key}:place`, ...marks, settings, place })
      })
      failed.delete(kind)
    } catch (error) {
      console.warn('Training progress was not stored', error)
      if (whole) failed.add(kind)
      if (!told) toast(failureText(error, '训练进度保存失败'))
      told = true
    }
  })
}

async function readRow(kind: TrainingKind): Promise<Row | null> {
  const key = `${signedInId()}:${kind}`
  const [lists, last] = await transact(['sessions'], 'readonly', transaction => {
    const store = transaction.objectStore('sessions')
    return Promise.all([result(store.get(key)), result(store.get(`${key}:place`))])
  })
  if (!lists || !last) return null
  const { key: _, settings, place, ...marks } = last
  return { ...marks, checkpoint: { ...lists.run, settings, progress: { ...lists.long, ...place } } }
}

/** Nothing of a deleted account stays. */
export async function clearCheckpoints(owner: string) {
  await writing
  await transact(['sessions'], 'readwrite', async transaction => {
    transaction.objectStore('sessions').delete(IDBKeyRange.bound(`${owner}:`, `${owner}:\uffff`))
  })
}

// Loading

/** Its run is under way on this page. */
let inUse: TrainingKind | null = null
export function holdCheckpoint(kind: TrainingKind | null) {
  inUse = kind
}

/** Has the checkpoints at hand afterwards, with what other devices have just done. Never fails. `quiet`: nobody is told when they can't be asked. */
export function loadCheckpoints({ quiet = false } = {}): Promise<void> {
  if (!signedInId()) return Promise.resolve()
  const mine = loading ?? load(quiet)
  loading = mine
  return mine.finally(() => {
    if (loading === mine) loading = null
  })
}

/** Nothing takes the place of a run while it goes on: it only learns that another device, or another page, has gone further. */
const giveWay = (kind: TrainingKind, mine: Row | undefined, newer: Row): Row =>
  mine && kind === inUse && newer.changedAt !== mine.changedAt ? { ...mine, conflicted: true } : newer

/** Takes up what the device has. Never fails. */
async function loadStored(current = pinAccount()) {
  try {
    await writing
    for (const kind of KINDS) {
      const stored = await readRow(kind)
      if (!current()) return
      const mine = rows.get(kind)
      if (stored && stored.changedAt >= (mine?.changedAt ?? 0)) rows.set(kind, giveWay(kind, mine, stored))
    }
  } catch (error) {
    console.warn('Training progress was not read from the device', error)
  }
}

async function load(quiet: boolean) {
  const current = pinAccount()
  await loadStored(current)
  if (!current()) return
  try {
    // One that gives way is replaced by whatever is there.
    const known = Object.fromEntries([...rows].map(([kind, { revision, conflicted }]) => [kind, conflicted ? 0 : revision]))
    const newer = await inTime(signal => getOwnAudioTrainingProgress(known, { signal }), PLACE_MS)
    if (!current()) return
    for (const { kind, payload, revision } of newer) {
      const mine = rows.get(kind)
      // What was done offline is offered first; the refusal tells the learner. And this device may have saved just now.
      if (mine && !mine.conflicted && (hasNews(mine) || mine.revision >= revision)) continue
      const { attempt: _, ...checkpoint } = payload as SavedCheckpoint
      const theirs: Row = { checkpoint, revision, dirty: false, conflicted: false, changedAt: clockAfter(mine?.changedAt ?? 0) }
      const row = giveWay(kind, mine, theirs)
      rows.set(kind, row)
      if (row === theirs) write(kind, true)
    }
    loaded = true
    cutOff = false
  } catch (error) {
    console.warn('Training progress of other devices was not read', error)
    if (!current() || quiet) return
    if (!cutOff) toast('训练进度同步暂不可用')
    cutOff = true
  }
  sendCheckpoints()
}

/** Once for a page: later, those who need them ask again. */
export const readCheckpoints = () => (loaded ? Promise.resolve() : loadCheckpoints({ quiet: true }))

export const checkpointOf = (kind: TrainingKind): TrainingCheckpoint | null => rows.get(kind)?.checkpoint ?? null
export const hasConflict = (kind: TrainingKind): boolean => rows.get(kind)?.conflicted ?? false

// Saving

/** Keeps a run as it is now. One that says the same as before is no change. */
export function saveCheckpoint(kind: TrainingKind, checkpoint: TrainingCheckpoint) {
  if (!signedInId() || sameData(checkpointOf(kind), checkpoint)) return
  change(kind, checkpoint, true)
}

/** Keeps a step of the run, which may be a single letter. Who only looks at it makes none: another device may be going on. */
export function saveProgress(kind: TrainingKind, progress: object) {
  const checkpoint = checkpointOf(kind)
  if (!checkpoint || sameData(checkpoint.progress, progress)) return
  const [before, now] = [checkpoint.progress, progress] as Loose[]
  change(
    kind,
    { ...checkpoint, progress },
    LISTS.some(name => before[name] !== now[name]),
  )
}

const GONE_ON = '训练进度已在其他设备更新，请重新进入后继续'

function change(kind: TrainingKind, checkpoint: TrainingCheckpoint, lists: boolean) {
  const before = rows.get(kind)
  const { revision = 0, conflicted = false, changedAt = 0, attempt } = before ?? {}
  // Known since before anything was played or spelt here: no refusal will tell the learner, and what follows would be lost.
  if (before && conflicted && !isBegun(before.checkpoint.progress) && isBegun(checkpoint.progress)) toast(GONE_ON)
  rows.set(kind, { checkpoint, revision, conflicted, dirty: true, changedAt: clockAfter(changedAt), attempt })
  write(kind, lists)
  sendLater()
}

// Sending: while a run goes on, once a minute; at once when it pauses

const MINUTE = 60_000
let timer: ReturnType<typeof setTimeout> | undefined
/** Kinds whose minute is over. */
const unsent = new Set<TrainingKind>()

const hasNews = ({ dirty, checkpoint }: Row) => dirty && isBegun(checkpoint.progress)
const isWaiting = (kind: TrainingKind) => {
  const row = rows.get(kind)
  return row !== undefined && !row.conflicted && hasNews(row)
}
const due = () => KINDS.filter(kind => isWaiting(kind) && (unsent.has(kind) || document.hidden))

function sendLater() {
  timer ??= setTimeout(sendCheckpoints, MINUTE)
}

/** Call it when a run pauses or ends. */
export function sendCheckpoints() {
  clearTimeout(timer)
  timer = undefined
  for (const kind of KINDS.filter(isWaiting)) unsent.add(kind)
  if (unsent.size > 0) scheduleCloudSync(0)
}

async function send() {
  const current = pinAccount()
  for (const kind of due()) {
    const sent = rows.get(kind)
    if (!sent) continue
    unsent.delete(kind)
    sent.attempt ??= crypto.randomUUID()
    write(kind, false)
    try {
      const revision = await save(kind, sent)
      const now = current() && rows.get(kind)
      if (!now) return
      // The learner may have gone on meanwhile.
      rows.set(kind, { ...now, revision, dirty: now !== sent, attempt: undefined })
    } catch (error) {
      if (!current()) return
      if (!isRefused(error)) {
        unsent.add(kind)
        throw error
      }
      const now = rows.get(kind)
      if (now) rows.set(kind, { ...now, conflicted: true })
      toast(GONE_ON)
    }
    write(kind, false)
  }
}

const isRefused = (error: unknown) => errorStatus(error) === 409 || ['PT409', '40001'].includes(serverCode(error) ?? '')

/** Gives the revision that the backend has now. What it refuses in favour of an earlier save of this run, whose answer was lost, goes on top of that. */
async function save(kind: TrainingKind, { checkpoint, revision, attempt }: Row): Promise<number> {
  const payload: SavedCheckpoint = { ...checkpoint, attempt }
  try {
    return (await saveAudioTrainingProgress(kind, payload, revision)).revision
  } catch (error) {
    if (!isRefused(error)) throw error
    const known = { listening: Number.POSITIVE_INFINITY, dictation: Number.POSITIVE_INFINITY, [kind]: revision }
    const [there] = await getOwnAudioTrainingProgress(known)
    if ((there?.payload as SavedCheckpoint | undefined)?.attempt !== attempt) throw error
    return (await saveAudioTrainingProgress(kind, payload, there.revision)).revision
  }
}

ownOutboxes.push({
  read: () => loadStored().then(sendCheckpoints),
  holds: () => (due().length > 0 ? ['练习进度'] : []),
  waits: () => due().length > 0,
  send,
})
