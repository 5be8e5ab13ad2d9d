import { AppError, errorStatus } from '../cloud/errors.ts'
import { inTime, PLACE_MS } from '../core/failure.ts'
import { isUuid } from '../engine/uuid.ts'
import type { FavoritePractice } from './records.ts'
import { isUnanswered, request } from './requests.ts'
import { changeRecords, type LibraryRun, onLibraryReset, ready, recordOf } from './store.ts'

/** How far the practice of a personal word book is. One device goes on at a time: who comes second begins from what the first has left. */

type PracticeState = Record<string, unknown>
interface Answer {
  state: PracticeState | null
  revision: number
}

const FRESH_MS = 15_000
/** Per book. */
const readAt = new Map<string, number>()
const saves = new Map<string, Promise<Answer>>()
const reads = new Map<string, Promise<FavoritePractice>>()
/** Another device has gone on since: nothing is saved until the practice is opened anew. */
const conflicts = new Set<string>()
onLibraryReset(() => {
  for (const memory of [readAt, saves, reads, conflicts]) memory.clear()
})

const sameState = (a: unknown, b: unknown) => JSON.stringify(a) === JSON.stringify(b)

/** A question is stored as the ids that it is made from. */
function practiceState({ question, ...rest }: PracticeState): PracticeState {
  if (!question) return { ...rest, question }
  const { id, itemId, eventId, options, optionWordIds } = question as Record<string, unknown>
  const ids = Array.isArray(options) ? options.map(option => option.wordId) : (optionWordIds ?? [])
  return { ...rest, question: { id, itemId, eventId, optionWordIds: ids } }
}

async function open(book: string): Promise<LibraryRun> {
  const run = await ready()
  if (!isUuid(book)) throw new AppError('收藏本标识无效', { code: 'INVALID_ID', status: 400 })
  return run
}

function refuseConflict(book: string) {
  if (conflicts.has(book)) throw new AppError('练习已在其他设备更新，请返回单词本重新进入', { code: 'PRACTICE_CONFLICT', status: 409 })
}

const pathOf = (book: string) => `/v1/wordbooks/${book}/practice`

interface PracticeCopy extends FavoritePractice {
  /** The service couldn't be asked. */
  offline?: boolean
}

/** Where the practice goes on: from what this device hasn't sent, or from what the service has. */
export async function getFavoritePractice(book: string, { force = false } = {}): Promise<PracticeCopy> {
  const run = await open(book)
  const copy = () => recordOf(`practice:${book}`)?.data
  const isFresh = () => saves.has(book) || Math.abs(Date.now() - (readAt.get(book) ?? 0)) < FRESH_MS
  if (!force && copy() && isFresh()) return copy()!
  // One that was queued behind it may have begun as it ended.
  while (saves.has(book)) await run.after(saves.get(book)!.catch(() => {}))
  let read = reads.get(book)
  if (!read) {
    const ask = (signal?: AbortSignal) => readPractice(run, book, signal)
    read = (copy() ? inTime(ask, PLACE_MS) : ask()).finally(() => reads.get(book) === read && reads.delete(book))
    reads.set(book, read)
  }
  try {
    return await read
  } catch (error) {
    const kept = run.isCurrent() && recordOf(`practice:${book}`)?.data
    if (!kept || !isUnanswered(error)) throw error
    return { ...kept, offline: true }
  }
}

async function readPractice(run: LibraryRun, book: string, signal?: AbortSignal): Promise<FavoritePractice> {
  await repeatSave(run, book, signal)
  const { state, revision } = await request<Answer>(run, pathOf(book), { signal })
  const practice = await changeRecords(run, async changes => {
    const now = (await changes.record(`practice:${book}`))?.data
    // Another page of this browser may have gone on while the service was asked.
    if (now && (now.dirty ? now.revision === revision : now.revision > revision)) return now
    const taken: FavoritePractice = { state, revision, dirty: false }
    changes.put(`practice:${book}`, taken)
    return taken
  })
  conflicts.delete(book)
  readAt.set(book, Date.now())
  return practice
}

/** A save whose answer never came may have arrived. What the learner did after it is built on that, and no other device's practice. */
async function repeatSave(run: LibraryRun, book: string, signal?: AbortSignal) {
  const attempt = recordOf(`practice:${book}`)?.data.attempt
  if (!attempt) return
  try {
    await put(run, book, attempt, signal)
  } catch (error) {
    if (errorStatus(error) !== 409) throw error
  }
}

/** One save, and what the device has once the service has taken it. */
async function put(
  run: LibraryRun,
  book: string,
  { state, revision, operationId }: NonNullable<FavoritePractice['attempt']>,
  signal?: AbortSignal,
) {
  const answer = await request<Answer>(run, pathOf(book), { method: 'PUT', body: { state, revision, operation_id: operationId }, signal })
  await changeRecords(run, async changes => {
    const now = (await changes.record(`practice:${book}`))?.data
    // The learner went on meanwhile.
    const further = now?.dirty && !sameState(now.state, state)
    changes.put(`practice:${book}`, { state: further ? now.state : answer.state, revision: answer.revision, dirty: Boolean(further) })
  })
  return answer
}

/** Keeps every step on the device; `saveFavoritePractice` sends it. */
export async function saveLocalFavoritePractice(book: string, state: PracticeState, base = 0): Promise<FavoritePractice> {
  const run = await open(book)
  refuseConflict(book)
  readAt.delete(book)
  return changeRecords(run, async changes => {
    const now = (await changes.record(`practice:${book}`))?.data
    const revision = now?.dirty ? now.revision : Math.max(base, now?.revision ?? 0)
    const practice: FavoritePractice = { state: practiceState(state), revision, dirty: true, ...(now?.attempt && { attempt: now.attempt }) }
    changes.put(`practice:${book}`, practice)
    return practice
  })
}

/** Sends the practice. One save of a book goes at a time; a lost one goes again under its own id. */
export async function saveFavoritePractice(
  book: string,
  state: PracticeState,
  revision = 0,
  { operationId }: { operationId?: string } = {},
): Promise<Answer> {
  const run = await open(book)
  refuseConflict(book)
  const save = send(run, book, practiceState(state), revision, saves.get(book), operationId)
  saves.set(book, save)
  try {
    return await save
  } finally {
    if (saves.get(book) === save) saves.delete(book)
  }
}

async function send(
  run: LibraryRun,
  book: string,
  state: PracticeState,
  revision: number,
  earlier?: Promise<unknown>,
  wantedId?: string,
): Promise<Answer> {
  await run.after(Promise.resolve(earlier))
  await run.after(Promise.resolve(reads.get(book)).catch(() => {}))
  const id = `practice:${book}` as const
  const operationId = await changeRecords(run, async changes => {
    const now = (await changes.record(id))?.data
    const lost = now?.attempt
    const again = lost?.revision === revision && sameState(lost.state, state) ? lost.operationId : undefined
    const operation = wantedId ?? again ?? crypto.randomUUID()
    const base = now?.dirty ? now : { state, revision, dirty: true }
    changes.put(id, { ...base, attempt: { state, revision, operationId: operation } })
    return operation
  })
  readAt.delete(book)
  try {
    const answer = await put(run, book, { state, revision, operationId })
    readAt.set(book, Date.now())
    return answer
  } catch (error) {
    if (run.isCurrent() && errorStatus(error) === 409) {
      conflicts.add(book)
      await changeRecords(run, async changes => changes.remove(id))
    }
    throw error
  }
}

/** Has the practice ready before it begins; null when that didn't work. */
export const prefetchFavoritePractice = (book: string) => getFavoritePractice(book).catch(() => null)
