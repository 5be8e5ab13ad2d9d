import { AppError, isAbortError } from '../cloud/errors.ts'
import { flush, queueWrite, sendSoon } from './outbox.ts'
import type { LibraryRecord, NoteListPage, WordNote } from './records.ts'
import { isUnanswered, type ListOptions, request } from './requests.ts'
import { changeRecords, kindOf, type LibraryRun, onLibraryReset, ready, stored, storedNotes, storedWrites } from './store.ts'
import { favoriteLibraryItem, type Keepable, keyOfTarget, type Target, type TargetKey, targetOf } from './target.ts'

/** A learner's own words on a word. `onLibraryChange('note', …)` tells of every change, also by other pages and devices. */

export const LONGEST_NOTE = 1000
/** As everybody counts it: an emoji is one. */
export const noteLength = (text: string) => [...text].length

export interface WordNoteResult extends WordNote {
  /** The device has a record of it. */
  known: boolean
  /** A save waits for the service. */
  queued: boolean
  /** The service couldn't be asked. */
  offline: boolean
}

const blank = (target: Target): WordNote => ({ ...target, display_text: '', meaning_zh: '', text: '', version: null, updated_at: null })

/** A note's record as the editors and lists read it. */
export const noteResult = (target: Target, record?: LibraryRecord<WordNote>, offline = false): WordNoteResult => ({
  ...(record?.data ?? blank(target)),
  known: Boolean(record),
  queued: Boolean(record?.pendingOperationId),
  offline,
})

// Lists

export const PAGE = 25
const MOST = 50

interface NoteListOptions extends ListOptions {
  /** Text in the note, the word or its meaning. */
  q?: string
}

/** One page of notes, the newest first. */
export async function listWordNotes({ q = '', cursor, limit = PAGE, signal }: NoteListOptions = {}): Promise<NoteListPage> {
  const run = await ready()
  if (!Number.isInteger(limit) || limit < 1 || limit > MOST)
    throw new AppError('每页应显示 1 至 50 条', { code: 'INVALID_LIMIT', status: 400 })
  const wanted = q.trim().slice(0, 200)
  const query = new URLSearchParams({ limit: String(limit), q: wanted, ...(cursor && { cursor }) })
  const { items, cursor: next } = await request<NoteListPage>(run, `/v1/notes?${query}`, { signal })
  if (!Array.isArray(items)) throw new AppError('笔记列表读取结果无效', { code: 'SERVICE_UNAVAILABLE' })
  const page = { items, cursor: next || null }
  if (!cursor && !wanted) await changeRecords(run, async changes => changes.put('noteList', page))
  return page
}

export const timeOfNote = ({ updated_at }: WordNote) => Date.parse(updated_at ?? '') || 0

/** The notes that the device has, each at its newest: those of the first page as it was read last, and all that were opened or saved. */
export async function cachedWordNotes(): Promise<WordNote[]> {
  const run = await ready()
  const [list, notes] = await Promise.all([stored(run, 'noteList'), storedNotes(run)])
  const oldestFirst = [...(list?.data.items ?? []), ...notes.map(({ data }) => data)].sort((a, b) => timeOfNote(a) - timeOfNote(b))
  return [...new Map(oldestFirst.map(note => [keyOfTarget(note), note])).values()]
}

/** Notes that the service hasn't got yet, as the device has them. */
export async function unsentWordNotes(): Promise<WordNote[]> {
  const run = await ready()
  const ids = new Set((await storedWrites(run)).flatMap(write => (write.kind || kindOf(write.recordId) !== 'note' ? [] : write.recordId)))
  const records = await Promise.all([...ids].map(id => stored(run, id as `note:${TargetKey}`)))
  return records.flatMap(record => record?.data ?? [])
}

// One note

const reads = new Map<TargetKey, Promise<WordNoteResult>>()
onLibraryReset(() => reads.clear())

interface NoteReadOptions {
  /** Only what the device has. */
  cachedOnly?: boolean
  /** What the device has at once; what the service has comes as a change. */
  cacheFirst?: boolean
}

export async function getWordNote(item: Keepable, { cachedOnly, cacheFirst }: NoteReadOptions = {}): Promise<WordNoteResult> {
  const target = targetOf(item)
  const key = keyOfTarget(target)
  const run = await ready()
  const here = await stored(run, `note:${key}`)
  if (cachedOnly) return noteResult(target, here)
  let read = reads.get(key)
  if (!read) {
    read = readNote(run, target, here).finally(() => reads.get(key) === read && reads.delete(key))
    reads.set(key, read)
  }
  if (!cacheFirst || !here) return read
  read.catch(() => {})
  return noteResult(target, here)
}

async function readNote(run: LibraryRun, target: Target, before?: LibraryRecord<WordNote>): Promise<WordNoteResult> {
  const id = `note:${keyOfTarget(target)}` as const
  try {
    const query = new URLSearchParams({ content_type: target.content_type, target_key: target.target_key })
    const { item } = await request<{ item: WordNote }>(run, `/v1/notes/item?${query}`)
    if (typeof item?.text !== 'string') throw new AppError('笔记读取结果无效', { code: 'SERVICE_UNAVAILABLE' })
    await changeRecords(run, async changes => {
      const now = await changes.record(id)
      const waits = now?.pendingOperationId
      if (now && !waits && now.data.version !== before?.data.version) return
      if (now?.data.version === item.version && now.data.text === item.text && !now.data.unsynced) return
      if (waits) changes.put(id, { ...now.data, remote: item }, { operationId: waits, confirmed: item })
      else changes.put(id, now?.data.unsynced ? { ...now.data, remote: item } : { ...blank(target), ...item })
    })
    return noteResult(target, await stored(run, id))
  } catch (error) {
    const here = run.isCurrent() && isUnanswered(error) && !isAbortError(error) ? await stored(run, id) : undefined
    if (!here) throw error
    return noteResult(target, here, true)
  }
}

interface NoteSaveOptions {
  /** The service's version that the learner has seen and replaces. Without it the one that the device has. */
  version?: string | null
  /** Comes back as soon as the device has it. */
  background?: boolean
}

/** How many earlier saves are remembered: any of them may be what the service has. */
const REMEMBERED = 50

/** Saves a note on the device, and then with the service. It takes the place of an earlier save that hasn't been sent. */
export async function saveWordNote(item: Keepable, text: string, { version, background }: NoteSaveOptions = {}): Promise<WordNoteResult> {
  if (noteLength(text) > LONGEST_NOTE) throw new AppError('笔记最多 1000 字', { code: 'NOTE_TOO_LONG', status: 400 })
  const { display_text, meaning_zh, ...rest } = favoriteLibraryItem(item)
  const { content_type, target_key, word_id, phrase_id, user_entry_id } = rest
  const target = { content_type, target_key, word_id, phrase_id, user_entry_id }
  const id = `note:${keyOfTarget(target)}` as const
  const run = await ready()
  await changeRecords(run, async changes => {
    const older = (await changes.entries()).filter(({ recordId }) => recordId === id)
    for (const save of older) changes.unqueue(save)
    const replaces = older.flatMap(save => [...(save.replaces ?? []), save.id]).slice(-REMEMBERED)
    const base = version === undefined ? ((await changes.record(id))?.data.version ?? null) : version
    const shown = { ...target, display_text: display_text.slice(0, 300), meaning_zh: meaning_zh.slice(0, 2000), text }
    const flags = { conflict: false, remote: undefined, unsynced: false, syncError: undefined }
    const write = {
      method: 'PUT',
      path: '/v1/notes/item',
      body: { ...shown, base_version: base },
      shows: { ...shown, ...flags, version: base, updated_at: new Date().toISOString() },
    } as const
    await queueWrite(run, changes, id, write, { replaces })
  })
  const result = async (offline = false) => noteResult(target, await stored(run, id), offline)
  if (background) {
    sendSoon()
    return result()
  }
  try {
    await flush()
  } catch (error) {
    run.assertCurrent()
    if (!isUnanswered(error)) throw error
    return result(true)
  }
  return result()
}
