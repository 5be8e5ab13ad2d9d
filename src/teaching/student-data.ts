import { getWordbookWordIds } from '../cloud/content.ts'
import type { WordbookRow } from '../cloud/content-rows.ts'
import type { TeachingLink } from '../cloud/rows.ts'
import { getAllProfiles, type ManagedProfile } from '../cloud/teaching/administration.ts'
import {
  type AssignedItemRow,
  getAllAssignments,
  getStudentDashboard,
  getWeakItems,
  type StudentData,
  type WeakItem,
} from '../cloud/teaching/students.ts'
import { normalizedBookCode, SETTINGS } from '../core/settings/table.ts'
import { isNew, workOn } from '../engine/day-work.ts'
import type { Loose } from '../engine/loose.ts'
import { day0Passed, deriveMasteryStage } from '../engine/progress.ts'
import { progressFromRow } from '../engine/progress-rows.ts'
import { dueOn, reviewWindowAt } from '../engine/schedule.ts'
import type { ContentType, ItemIdentityKey, MasteryStage, ProgressEntry, StudyDay } from '../engine/types.ts'
import { BOOKS, currentBookCode, libraryStatus, WORDS } from '../learning/current-book.ts'
import { reviewWindow } from '../learning/lists.ts'
import { processedStudyDay } from '../learning/study-day.ts'
import { applyPublishedBookCatalog, loadPublishedBookCatalog } from '../library/official/catalogue.ts'
import { isAdmin } from './admin-accounts.ts'
import { asListed } from './class-list.ts'
import { cachedView } from './views.ts'

/** What a teacher sees of one student. */

interface Stages extends Record<MasteryStage, number> {
  total: number
  /** On the day that this page works on. */
  due: number
  /** In whole percent. */
  percent: number
}
export interface StudentBookMetrics extends Stages {
  learned: number
}
export interface StudentAssignedWordbook {
  title: string
  versionNo: number
  assignment: AssignedItemRow['assignment']
  /** `askedToday`: as many new words as the teacher wants, or as the book still has. */
  metrics: Stages & { started: number; completed: number; newToday: number; askedToday: number }
}
export interface StudentDashboard extends StudentData {
  /** The official book that the student has chosen. */
  book: WordbookRow | null
  metrics: StudentBookMetrics
  /** Items of whatever book that the student is still asked for today. */
  dueToday: number
  begunToday: number
  /** Given last, first. */
  assignedWordbooks: StudentAssignedWordbook[]
  /** Null when they could not be read, and for accounts of other roles. */
  weakItems: WeakItem[] | null
  /** For administrators: everybody, and who is taught by whom. */
  accounts: [ManagedProfile[], TeachingLink[]] | null
}

const FRESH_MS = 30_000
const BOOK_FRESH_MS = 3_600_000

const noStages = (): Stages => ({ total: 0, unseen: 0, learning: 0, consolidating: 0, mastered: 0, due: 0, percent: 0 })
const percentOf = (part: number, total: number) => (total > 0 ? Math.round((part * 100) / total) : 0)

/** What decides whether a student is asked for an item. */
export interface Asking {
  day: StudyDay
  /** What was last studied earlier isn't asked for; 0 for no such limit. */
  reviewDays: number
  /** The items that the student has marked as known. */
  known: ReadonlySet<ItemIdentityKey>
}

const NONE_KNOWN: ReadonlySet<ItemIdentityKey> = new Set()
export const askingOf = ({ settings, known }: Pick<StudentData, 'settings' | 'known'>): Asking => ({
  day: processedStudyDay(),
  // The backend has none before the student has changed a setting.
  reviewDays: settings ? Number(settings.review_history_days) || 0 : SETTINGS.reviewHistoryDays.default,
  known: new Set(known.map(({ content_type, content_id }): ItemIdentityKey => `${content_type}:${content_id}`)),
})

/** The test whether an item is due on the day, as the student's own lists have it. */
function asks({ day, reviewDays, known }: Asking): (key: ItemIdentityKey, progress: ProgressEntry) => boolean {
  const isDue = dueOn(day)
  const inWindow = reviewWindow(day, reviewDays)
  return (key, progress) => Boolean(progress.firstStudied) && !known.has(key) && isDue(progress) && inWindow(reviewWindowAt(progress))
}

/** Every item of whatever book that the student has been asked for. */
export const itemsOf = ({ progress, phrases, ownEntries }: StudentData): [key: ItemIdentityKey, progress: ProgressEntry][] => {
  const item = (type: ContentType, id = '', row: object): [ItemIdentityKey, ProgressEntry] => [
    `${type}:${id}`,
    progressFromRow(type, id, row as Loose),
  ]
  return [
    ...progress.map(row => item('word', row.word_id, row)),
    ...phrases.map(row => item('phrase', row.phrase_id, row)),
    ...ownEntries.filter(row => !row.merged_at).map(row => item('unmatched', row.user_entry_id, row)),
  ]
}

/** How many items the student is still asked for. */
export function dueToday(data: StudentData): number {
  const isAsked = asks(askingOf(data))
  return itemsOf(data).filter(([key, progress]) => isAsked(key, progress)).length
}

/** How many new words of an official book were only begun today. The day counts them, and its task isn't done before they are learnt. */
export function begunToday(data: StudentData, wordIds: readonly string[]): number {
  const { day, known } = askingOf(data)
  const work = workOn(day)
  const words = new Set(wordIds.map((id): ItemIdentityKey => `word:${id}`))
  const isLeft = (progress: ProgressEntry) => work(progress) === 'begun' && !day0Passed(progress)
  return itemsOf(data).filter(([key, progress]) => words.has(key) && !known.has(key) && isLeft(progress)).length
}

/** How far a student is with the words of an official book. */
export function metrics(rows: StudentData['progress'], wordIds: readonly string[], asking: Asking): StudentBookMetrics {
  const studied = new Map(rows.map(row => [row.word_id, row]))
  const isAsked = asks(asking)
  const all = { ...noStages(), total: wordIds.length, learned: 0 }
  for (const id of wordIds) {
    const row = studied.get(id)
    const progress = row ? progressFromRow('word', id, row) : null
    all[asking.known.has(`word:${id}`) ? 'mastered' : deriveMasteryStage(progress)] += 1
    if (!progress?.firstStudied) continue
    all.learned += 1
    if (isAsked(`word:${id}`, progress)) all.due += 1
  }
  all.percent = percentOf(all.learned, all.total)
  return all
}

/** How far a student is with each assigned word book. */
export function assignedWordbooks(rows: readonly AssignedItemRow[], asking: Asking): StudentAssignedWordbook[] {
  const isAsked = asks({ ...asking, known: NONE_KNOWN })
  const work = workOn(asking.day)
  const books = new Map<string, StudentAssignedWordbook>()
  const counted = new Set<string>()
  for (const { assignment, wordbook, content_type, content_id, progress: row, is_mastered_override: mastered } of rows) {
    let book = books.get(assignment.id)
    if (!book) {
      const { title, version_no: versionNo } = wordbook
      book = { title, versionNo, assignment, metrics: { ...noStages(), started: 0, completed: 0, newToday: 0, askedToday: 0 } }
      books.set(assignment.id, book)
    }
    // Two entries of a book can mean the same word.
    const place = `${assignment.id}:${content_id}`
    if (!content_id || counted.has(place)) continue
    counted.add(place)
    const all = book.metrics
    const progress = progressFromRow(content_type, content_id, row)
    all.total += 1
    all[mastered ? 'mastered' : deriveMasteryStage(progress)] += 1
    const isLearnt = mastered || day0Passed(progress)
    const isOfToday = isNew(work(progress))
    if (isLearnt) all.completed += 1
    if (isOfToday) all.newToday += 1
    if ((isOfToday || !isLearnt) && all.askedToday < assignment.daily_new_words) all.askedToday += 1
    if (!progress.firstStudied) continue
    all.started += 1
    if (!mastered && isAsked(`${content_type}:${content_id}`, progress)) all.due += 1
  }
  for (const { metrics: all } of books.values()) all.percent = percentOf(all.completed, all.total)
  return [...books.values()].sort(
    ({ assignment: a }, { assignment: b }) => b.created_at.localeCompare(a.created_at) || a.id.localeCompare(b.id),
  )
}

const fetchedWords = cachedView(getWordbookWordIds, BOOK_FRESH_MS)
/** The book's words; often it is the one that the reader's own device has loaded. */
const wordsOf = (code: string) =>
  libraryStatus === 'ready' && code === currentBookCode() ? WORDS.map(item => item.contentId) : fetchedWords.load(code)

async function readDashboard(studentId: string): Promise<StudentDashboard> {
  const dashboard = getStudentDashboard(studentId)
  // Teachers see students only; an administrator may have opened anybody, and of others the backend tells no weak words.
  const readWeakItems = async () => (!isAdmin() || (await dashboard).profile.role === 'student' ? await getWeakItems(studentId) : null)
  const [data, weakItems, accounts] = await Promise.all([
    dashboard,
    readWeakItems().catch(() => null),
    isAdmin() ? Promise.all([getAllProfiles(), getAllAssignments()]) : null,
    BOOKS.length > 0 || loadPublishedBookCatalog().then(applyPublishedBookCatalog),
  ])
  const code = normalizedBookCode(data.settings?.selected_book_code) || 'ielts'
  const book = BOOKS.find(published => published.code === code) ?? BOOKS[0] ?? null
  const words = (book && (await wordsOf(book.code))) ?? []
  const asking = askingOf(data)
  return {
    ...data,
    profile: await asListed(data.profile),
    book,
    metrics: metrics(data.progress, words, asking),
    dueToday: dueToday(data),
    begunToday: begunToday(data, words),
    assignedWordbooks: assignedWordbooks(data.assignedWordbookItems, asking),
    weakItems,
    accounts,
  }
}

/** By student. What could not be read of one is tried again on the next visit. */
const dashboards = cachedView(readDashboard, (studentId): number => {
  const copy = dashboards.peek(studentId)
  return copy?.profile.role === 'student' && !copy.weakItems ? 0 : FRESH_MS
})
export const loadDashboard = dashboards.load
export const peekDashboard = dashboards.peek
export const showDashboard = dashboards.show
/** After a change: what was read of the student before it no longer counts. */
export const invalidate = dashboards.drop
