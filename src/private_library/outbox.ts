import { type AppError, errorStatus, serverCode } from '../cloud/errors.ts'
import { failureText } from '../core/failure.ts'
import { ownOutboxes, scheduleCloudSync } from '../core/outbox.ts'
import { toast } from '../core/page/display.ts'
import type { DataOf, Kind, OutboxEntry, RecordId, SavedNote, WordNote, Write } from './records.ts'
import { applied, MEMBERSHIP } from './replay.ts'
import { configured, type Refusal, request } from './requests.ts'
import { sendImport, stillWaits } from './rich-imports.ts'
import { type Changes, changeRecords, type LibraryRun, ready, storedWrite, storedWrites, systemBookId, unsentWrites } from './store.ts'

/**
 * What the service must get, in the order in which it was done. A write is shown at once and stored together with what it changes; the
 * service's answer goes under whatever still waits.
 */

type WriteRequest = Pick<Write, 'method' | 'path' | 'body' | 'shows'> & { operationId?: string }

/** Puts a write on a record into the outbox, and what it shows into the record. */
export async function queueWrite<Id extends RecordId>(
  run: LibraryRun,
  changes: Changes,
  id: Id,
  { operationId = crypto.randomUUID(), ...wanted }: WriteRequest,
  more: Partial<Write> = {},
): Promise<DataOf<Id> | undefined> {
  const [record, waiting] = [await changes.record(id), await changes.entries()]
  // After everything that waits, whatever the device's clock says by now.
  const createdAt = Math.max(Date.now(), (waiting.at(-1)?.createdAt ?? 0) + 1)
  const write: Write = {
    key: `${run.owner}|${operationId}`,
    id: operationId,
    owner: run.owner,
    createdAt,
    recordId: id,
    ...wanted,
    body: { ...wanted.body, operation_id: operationId },
    ...more,
  }
  changes.queue(write)
  const data = applied(record?.data, write) as DataOf<Id> | undefined
  const confirmed = record?.pendingOperationId ? record.confirmed : record?.data
  if (write.shows && data) changes.put(id, data, { operationId, confirmed })
  return data
}

/** A change that is shown at once and sent when that is possible. Gives what the record shows now. */
export async function enqueue<Id extends RecordId>(run: LibraryRun, id: Id, write: WriteRequest): Promise<DataOf<Id>> {
  const data = await changeRecords(run, changes => queueWrite(run, changes, id, write))
  sendSoon()
  return data as DataOf<Id>
}

/** Sends what waits in the background. After a failure the page's sync tries again. */
export function sendSoon() {
  flush().catch(() => scheduleCloudSync())
}

// The flush

interface FlushResult {
  /** How many writes the service has taken. */
  completed: number
  /** How many notes wait for a choice of the learner. Nothing else waits. */
  conflicts: number
  /** By operation id: writes that the service will never take. They are gone from the outbox. */
  refused: Map<string, unknown>
}

interface Flush {
  run: LibraryRun
  /** Somebody has written since the outbox was last looked at. */
  again: boolean
  done: Promise<FlushResult>
}
let running: Flush | null = null

/** Sends everything that can be sent. Fails when the service can't be reached; what waits then stays. */
export async function flush(): Promise<FlushResult> {
  const run = await ready()
  if (running?.run.isCurrent()) {
    running.again = true
    return running.done
  }
  const mine = { run, again: true } as Flush
  running = mine
  mine.done = oneAtATime(run, () => sendAll(mine)).finally(() => {
    if (running === mine) running = null
  })
  return mine.done
}

/** The pages of a browser share the outbox: each write is sent by one of them. */
async function oneAtATime<T>(run: LibraryRun, work: () => Promise<T>): Promise<T> {
  return navigator.locks ? navigator.locks.request(`quillora_private_library:${run.owner}`, work) : work()
}

async function sendAll(mine: Flush): Promise<FlushResult> {
  const { run } = mine
  const outcome: FlushResult = { completed: 0, conflicts: 0, refused: new Map() }
  while (mine.again) {
    mine.again = false
    const entries = await storedWrites(run)
    outcome.conflicts = entries.filter(entry => !entry.kind && entry.noteConflict).length
    for (const entry of entries) await sendOne(mine, entry, outcome)
  }
  // Whoever comes from now on begins anew.
  if (running === mine) running = null
  return outcome
}

async function sendOne(mine: Flush, listed: OutboxEntry, outcome: FlushResult) {
  const { run } = mine
  // A newer save may have taken its place.
  const entry = await storedWrite(run, listed)
  if (!entry || (!entry.kind && entry.noteConflict)) return
  try {
    if (entry.kind) await sendImport(run, entry)
    else await settle(run, entry, answered(entry, await request(run, entry.path, { method: entry.method, body: entry.body })))
    outcome.completed += 1
  } catch (error) {
    if (!run.isCurrent()) throw error
    const remote = conflictingNote(error)
    if (remote && !entry.kind) {
      if (await meetConflict(run, entry, remote)) mine.again = true
      else outcome.conflicts += 1
    } else if (!entry.kind && isWithoutBook(entry, error)) {
      await keepElsewhere(run, entry)
      mine.again = true
    } else if (isRefusal(error)) {
      outcome.refused.set(entry.id, error)
      await takeBack(run, entry, error)
    } else throw error
  }
}

/**
 * The service will never take this write, however often it comes. Signing in, waiting or another line may help with the rest; and where
 * somebody else answers in its place, because it isn't installed, nothing is decided.
 */
export function isRefusal(error: unknown) {
  const status = errorStatus(error) ?? 0
  if (status === 413) return true
  const said = Boolean((error as { data?: Refusal }).data?.error) || /^(22|23|42501|P0|PT)/.test(serverCode(error) ?? '')
  return said && status >= 400 && status < 500 && ![401, 408, 425, 429].includes(status)
}

/** A word was put into a book that another device had deleted by then. */
const isWithoutBook = ({ path, body }: Write, error: unknown) =>
  path === MEMBERSHIP && body.action === 'add' && body.book_id !== systemBookId && (error as AppError).code === 'INVALID_BOOK'

/** The learner was told that it is kept: the book that every account has takes it. */
async function keepElsewhere(run: LibraryRun, write: Write) {
  await changeRecords(run, async changes => {
    const [entry, record] = [await changes.entry(write), await changes.record(write.recordId)]
    if (!entry) return
    changes.queue({ ...entry, body: { ...entry.body, book_id: systemBookId, remove_default: false } })
    await rebase(changes, write.recordId, record?.confirmed)
  })
}

/** What the service has now, of its answer to a write. */
function answered({ path, body }: Write, answer: Record<string, unknown>): object | undefined {
  if (path === '/v1/wordbooks/default') return { default_book_id: answer.default_book_id ?? body.book_id }
  return (answer.item ?? answer.settings) as object | undefined
}

/** The service's answer takes the place of what it confirms; writes that still wait are done again on top of it. */
async function settle(run: LibraryRun, write: Write, confirmed: object | undefined) {
  await changeRecords(run, async changes => {
    const entry = await changes.entry(write)
    if (entry) changes.unqueue(write)
    await rebase(changes, write.recordId, confirmed)
  })
}

async function rebase(changes: Changes, recordId: RecordId, confirmed: unknown) {
  const waiting = (await changes.entries()).filter(each => each.recordId === recordId && each.shows)
  const data = waiting.reduce(applied, confirmed)
  const newest = waiting.at(-1)
  if (data) changes.put(recordId, data as never, newest ? { operationId: newest.id, confirmed: confirmed as never } : null)
  else changes.remove(recordId)
}

/** A write that can't be done: the record shows again what the service has, and the learner hears why. Nothing behind it has to wait. */
async function takeBack(run: LibraryRun, write: OutboxEntry, error: unknown) {
  const message = failureText(error, '请稍后重试')
  await changeRecords(run, async changes => {
    if (!(await (write.kind ? stillWaits(changes, write) : changes.entry(write)))) return
    changes.unqueue(write)
    if (write.kind) return
    const record = await changes.record(write.recordId)
    if (write.recordId.startsWith('note:') && record?.pendingOperationId === write.id) {
      // What somebody has written isn't thrown away.
      changes.put(write.recordId, { ...(record.data as WordNote), unsynced: true, syncError: message } as never)
    } else if (write.shows) await rebase(changes, write.recordId, record?.confirmed)
  })
  toast(`操作未生效：${message}`)
}

// Notes that two devices have written

/** The other device's note, when the failure is about it. */
function conflictingNote(error: unknown): SavedNote | null {
  const { error: code, remote } = ((error as { data?: Refusal }).data ?? {}) as Refusal
  return code === 'NOTE_VERSION_CONFLICT' && remote ? (remote as SavedNote) : null
}

/** Keeps both notes until the learner has chosen. True when there is nothing to choose, and the note can go again at once. */
function meetConflict(run: LibraryRun, write: Write, remote: SavedNote): Promise<boolean> {
  return changeRecords(run, async changes => {
    const entry = await changes.entry(write)
    // A newer save has taken its place, and goes next.
    if (!entry) return true
    // What the service has is an earlier save of this very note, whose answer was lost.
    if (entry.replaces?.includes(String(remote.version))) {
      changes.queue({ ...entry, body: { ...entry.body, base_version: remote.version } })
      return true
    }
    changes.queue({ ...entry, noteConflict: true })
    const record = await changes.record(entry.recordId)
    if (record) changes.put(entry.recordId, { ...record.data, conflict: true, remote } as never, { operationId: entry.id })
    return false
  })
}

/** What the learner calls a record that waits; any other kind is a favourite or a book of them. */
const NAMES: { [K in Kind]?: string } = { note: '笔记', feedback: '反馈', settings: '设置', rich: '词书' }

ownOutboxes.push({
  read: ready,
  holds: () => unsentWrites().map(({ kind }) => NAMES[kind] ?? '收藏'),
  waits: () => configured() && unsentWrites().some(({ sendable }) => sendable),
  send: flush,
})
