import { cloud } from '../../cloud/cloud.ts'
import { getWordbookEntries } from '../../cloud/content.ts'
import {
  type CoachingBook,
  type CoachingFacts,
  type CoachingOverview,
  type CoachingProgress,
  wordCoaching,
} from '../../cloud/teaching/coaching.ts'
import { canManageTeacherContent } from '../../core/routes.ts'
import { onAccountSwitch, state } from '../../core/state.ts'
import { saveState } from '../../core/store/save.ts'
import { change } from '../../engine/change.ts'
import { classList } from '../../engine/names.ts'
import { officialProgressFromRemote } from '../../engine/progress-rows.ts'
import { timestampOf } from '../../engine/study-day.ts'
import type { ProgressEntry, StudyItem } from '../../engine/types.ts'
import { wordStudyItemFromRow } from '../../learning/study-items.ts'

// What coaching reads. It is kept for a while, so that the page is there at once.

const FRESH_MS = 30_000

interface Read {
  answer: Promise<unknown>
  /** The last answer, however old. */
  known?: unknown
  /** When it came; 0 while it is awaited, and when something has changed since. */
  at: number
  pending: boolean
}
const reads = new Map<string, Read>()
const books = new Map<string, { items: Promise<StudyItem[]>; known?: StudyItem[] }>()
/** The changes that are on their way have ended. A read that overtook one would tell what was before it. */
let changed: Promise<unknown> = Promise.resolve()
onAccountSwitch(() => {
  reads.clear()
  books.clear()
  changed = Promise.resolve()
})

const keyOf = (action: string, data: object) => JSON.stringify([action, data])

function read<T>(action: string, data: object = {}): Promise<T> {
  const key = keyOf(action, data)
  const last = reads.get(key)
  if (last && (last.pending || Date.now() - last.at < FRESH_MS)) return last.answer as Promise<T>
  const sessionIdentity = cloud.sessionIdentity()
  const answer = changed.then(() => wordCoaching<T>(action, data, { sessionIdentity }))
  const mine: Read = { answer, known: last?.known, at: 0, pending: true }
  reads.set(key, mine)
  answer.then(
    known => change(mine, { known, at: Date.now(), pending: false }),
    () => {
      mine.pending = false
    },
  )
  return answer
}
const known = <T>(action: string, data: object = {}) => reads.get(keyOf(action, data))?.known as T | undefined

/** Changes something. What was read of students before is read anew. */
export function send<T>(action: string, data: object): Promise<T> {
  for (const [key, { known }] of reads) {
    if (key === keyOf('overview', {})) continue
    reads.set(key, { answer: Promise.resolve(known), known, at: 0, pending: false })
  }
  const answer = wordCoaching<T>(action, data)
  changed = Promise.allSettled([changed, answer])
  return answer
}

/** `fresh`: a student may have been added just now. */
export async function readOverview(fresh = false): Promise<CoachingOverview> {
  const key = keyOf('overview', {})
  if (fresh && !reads.get(key)?.pending) reads.delete(key)
  const { students, books } = await read<CoachingOverview>('overview')
  const listed = classList(students.map(({ id, name, email }) => ({ id, display_name: name, email })))
  const overview = { students: listed.map(({ id, display_name: name }) => ({ id, name })), books }
  state.ui.wordCoachingCatalog = overview
  saveState()
  return overview
}
export const knownOverview = () => state.ui.wordCoachingCatalog

export interface Place {
  studentId: string
  bookId: string
}
export const readFacts = ({ studentId, bookId }: Place) => read<CoachingFacts>('book', { studentId, bookId })
export const knownFacts = ({ studentId, bookId }: Place) => known<CoachingFacts>('book', { studentId, bookId })
export const readRun = <T>(id: string) => read<T>('get', { id })

const versionOf = ({ id, source_version, metadata }: CoachingBook) => JSON.stringify([id, source_version, metadata?.content_version])

/** A book's words in the order of its study. */
export function readBook(book: CoachingBook): Promise<StudyItem[]> {
  const key = versionOf(book)
  const read = books.get(key)
  if (read) return read.items
  const items = getWordbookEntries({ code: book.code }, 'smart').then(rows => rows.map((row, i) => itemOf(book, row, i)))
  const mine: { items: Promise<StudyItem[]>; known?: StudyItem[] } = { items }
  books.set(key, mine)
  items.then(
    known => {
      mine.known = known
    },
    () => books.delete(key),
  )
  return items
}
export const knownBook = (book: CoachingBook) => books.get(versionOf(book))?.known

function itemOf(book: CoachingBook, row: Parameters<typeof wordStudyItemFromRow>[0], index: number): StudyItem {
  const { id, code, name, metadata } = book
  const own = { wordbook_id: id, book_code: code, book_name: name, meaning_policy: metadata?.meaning_policy }
  return { ...wordStudyItemFromRow({ ...row, ...own }, index), bookExam: metadata?.exam_scope || code }
}

/** The student's progress by word. */
export const progressOfRows = (rows: readonly CoachingProgress[]): Map<string, ProgressEntry> =>
  new Map(
    rows.map(row => [row.word_id, officialProgressFromRemote('word', row.word_id, row, null, timestampOf(row.client_state_updated_at))]),
  )

/** What was chosen last, as far as it is still there; else the first of each. */
export function chosenPlace(
  { students, books }: CoachingOverview,
  last: Place | null = state.ui.wordCoachingSelection,
): { studentId: string; book: CoachingBook } | null {
  const student = students.find(({ id }) => id === last?.studentId) ?? students[0]
  const book = books.find(({ id }) => id === last?.bookId) ?? books[0]
  return student && book ? { studentId: student.id, book } : null
}

/** Reads ahead what the page will show, once. */
export async function preloadCoaching() {
  if (!state.cloudProfile || !canManageTeacherContent() || reads.size > 0) return
  const place = chosenPlace(await readOverview())
  if (!place) return
  const { studentId, book } = place
  const [facts] = await Promise.all([readFacts({ studentId, bookId: book.id }), readBook(book)])
  if (facts.active?.bookId === book.id) await readRun(facts.active.id)
}
