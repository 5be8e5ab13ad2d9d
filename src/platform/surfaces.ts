import { learningCommitSettled } from '../core/answer-lock.ts'
import { inTime } from '../core/failure.ts'
import { features } from '../core/features.ts'
import { type AndroidHost, android } from '../core/host.ts'
import { yieldBackgroundWork } from '../core/idle.ts'
import { startupPending } from '../core/page/startup.ts'
import { onAccountSwitch, onLearningReset, signedInId, state } from '../core/state.ts'
import { progressIsWhole } from '../core/store/persist.ts'
import { textOf } from '../engine/loose.ts'
import type { ItemIdentityKey, StudyItem } from '../engine/types.ts'
import { contentVersionOf, currentBookCode, hasActiveUserWordbookStudy, libraryStatus, WORDS } from '../learning/current-book.ts'
import { currentStudyContentByIdentity, studyItemsForProgressEntries } from '../learning/item-content.ts'
import { allDueProgressEntries } from '../learning/lists.ts'
import type { ProgressEntryRecord } from '../learning/progress.ts'
import { currentRecords, progressRecordsInSteps } from '../learning/roster.ts'
import { processedStudyDay } from '../learning/study-day.ts'
import { hydrateProgressStudyItems } from '../study/content/hydrate.ts'
import { newInAllBooks, newToday } from '../study/plan/today.ts'
import { fingerprintFrom, fingerprintText, type LearningSurfaceRow, learningSurfaceQueue, NO_ROWS } from './surface-rows.ts'

/**
 * Hands the phone the learner's words, which it shows on its home screen: today's, and the whole book. The book stays with the phone and is
 * sent again only when its content has changed.
 */

// What the phone has

export const LEARNING_SURFACE_SOURCES = { today_learned: '今日所学', today_review: '今日复习', whole_book: '整本词书' } as const
export type LearningSurfaceSource = keyof typeof LEARNING_SURFACE_SOURCES
export const isSurfaceSource = (name: unknown): name is LearningSurfaceSource =>
  typeof name === 'string' && Object.hasOwn(LEARNING_SURFACE_SOURCES, name)

const NOTHING = {
  widgetEnabled: false,
  surfaceSource: 'today_review' as LearningSurfaceSource,
  widgetSource: 'today_review' as LearningSurfaceSource,
  snapshotAvailable: false,
  /** `complete`: today's review is done. */
  snapshotStatus: 'unavailable',
  dueCount: 0,
  /** On the home screen now. */
  widgetCount: 0,
  widgetPinSupported: false,
  tileAddSupported: false,
  snapshotGeneratedAt: 0,
  // The book that it keeps.
  wholeBookGeneration: 0,
  wholeBookItemCount: 0,
  wholeBookSnapshotId: '',
  wholeBookBookKey: '',
}
export type LearningSurfaceSettings = typeof NOTHING

export function nativeLearningSurfaceSettings(): LearningSurfaceSettings {
  let told: Partial<LearningSurfaceSettings> | null = null
  try {
    told = JSON.parse(android()?.learningSurfaceSettings?.() || 'null')
  } catch (error) {
    console.warn('The phone does not tell what it shows', error)
  }
  const settings = { ...NOTHING, ...told }
  const source = [settings.surfaceSource, settings.widgetSource].find(isSurfaceSource) ?? 'today_review'
  return { ...settings, surfaceSource: source, widgetSource: source }
}

// When it gets something new

const PAUSE_MS = 1600
let timer: ReturnType<typeof setTimeout> | undefined
/** Only the newest run may write. */
let newest = 0

onAccountSwitch(() => {
  cancel()
  newest += 1
  book = null
  forgetUser()
})

function cancel() {
  clearTimeout(timer)
  timer = undefined
}

function forgetUser() {
  try {
    android()?.clearLearningSurfaceUser?.()
  } catch (error) {
    console.warn('The home screen still shows the words of the account that has left', error)
  }
}

/** Everything that was learned is on the page. */
const ready = () => Boolean(signedInId()) && libraryStatus === 'ready' && progressIsWhole() && !startupPending()

/** Call it when anything may have changed; what follows in quick succession counts once. */
export function scheduleLearningSurfaceSnapshot() {
  cancel()
  if (ready()) timer = setTimeout(refreshNow, PAUSE_MS)
}

async function refreshNow() {
  const stored = await refreshLearningSurfaceSnapshot().catch(error => console.warn('Learning surface refresh failed', error))
  // Not by `render`: that asks for the next refresh.
  if (stored && state.route === 'learning-surfaces') features.pages['learning-surfaces']?.draw()
}

/** The learner leaves the application, and looks at the home screen. */
export const refreshBeforeHiding = () => ready() && refreshNow()

/** Nobody's words are shown when nobody is signed in. */
export const forgetLeftUser = () => state.cloudOwnerId || forgetUser()

// The whole book

interface WholeBook {
  rows: LearningSurfaceRow[]
  fingerprint: string
}
interface Preparation {
  ownerId: string
  items: readonly StudyItem[]
  accent: string
  /** Null when it was broken off. */
  made: Promise<WholeBook | null>
}
let book: Preparation | null = null

const SLICE = 50

/** The rows of the book in study, made in quiet moments, and once for each book. */
export function prepareWholeBookLearningSurface(ownerId: string): Promise<WholeBook | null> {
  const { accent } = state.settings
  if (book?.ownerId === ownerId && book.items === WORDS && book.accent === accent) return book.made
  const mine: Preparation = { ownerId, items: WORDS, accent, made: Promise.resolve(null) }
  book = mine
  mine.made = makeBook(mine)
  return mine.made
}

async function makeBook(mine: Preparation): Promise<WholeBook | null> {
  const { ownerId, items } = mine
  const seen = new Set<ItemIdentityKey>()
  const rows: LearningSurfaceRow[] = []
  let hash = NO_ROWS
  for (let from = 0; from < items.length; from += SLICE) {
    if (!(await quietly(ownerId)) || book !== mine || WORDS !== items) return null
    const made = learningSurfaceQueue(items.slice(from, from + SLICE), [], seen)
    hash = fingerprintFrom(hash, made)
    rows.push(...made)
  }
  return { rows, fingerprint: fingerprintText(hash) }
}

/** Waits until nobody would notice; false when another account is signed in. Nobody taps on a page that is hidden. */
async function quietly(ownerId: string): Promise<boolean> {
  if (!document.hidden) return yieldBackgroundWork(ownerId)
  await learningCommitSettled()
  return signedInId() === ownerId
}

const LONGEST_KEY = 256

/** Changes with everything that the book's rows show. */
function bookKeyOf({ rows, fingerprint }: WholeBook): string {
  const { contentType, activeUserRevisionId } = state.library
  const published = contentVersionOf(contentType)
  const version = hasActiveUserWordbookStudy() ? activeUserRevisionId : published
  const name = [contentType, currentBookCode(), version ?? ''].join(':').replace(/[^\w.:@-]/g, '_')
  return `${name}:${rows.length}:${fingerprint}`.slice(0, LONGEST_KEY)
}

// Today

const MOST_REVIEWS = 80
/** What isn't at hand by then is left out. */
const PATIENCE_MS = 10_000

/** Nobody has their content: it isn't looked for again. */
const sought = new Set<ItemIdentityKey>()
onLearningReset(() => sought.clear())

async function bringContent(entries: readonly ProgressEntryRecord[]) {
  const missing = entries.filter(
    ({ identity, progress }) => !sought.has(identity.cacheKey) && !currentStudyContentByIdentity(identity, progress),
  )
  if (missing.length === 0) return
  try {
    await inTime(() => hydrateProgressStudyItems(missing), PATIENCE_MS)
    for (const { identity } of missing) sought.add(identity.cacheKey)
  } catch (error) {
    console.warn('Learning surface content warm failed; using cached items', error)
  }
}

/** What the phone shows of today; null while it would lack something that was learned. */
async function todaysQueues(quiet: () => Promise<boolean>) {
  await progressRecordsInSteps(quiet)
  if (!(await quiet())) return null
  const day = processedStudyDay()
  const due = allDueProgressEntries()
  const learned = newToday(day, currentRecords(day))
  const reviews = due.slice(0, MOST_REVIEWS)
  await bringContent([...reviews, ...learned])
  if (!(await quiet())) return null
  const rowsOf = (entries: readonly ProgressEntryRecord[]) => learningSurfaceQueue(studyItemsForProgressEntries(entries), entries)
  const items = rowsOf(reviews)
  const today_learned = rowsOf(learned)
  if (today_learned.length !== learned.length) return null
  return {
    schemaVersion: 1,
    userId: signedInId(),
    studyDay: day,
    generatedAt: Date.now(),
    dueCount: due.length,
    todayLearnedCount: newInAllBooks(),
    queueLabel: '今日待复习',
    items,
    queues: { today_learned, today_review: items },
  }
}

// Sending

/** True when the phone has taken what the learner has now. Otherwise it goes on with what it had. */
export async function refreshLearningSurfaceSnapshot(): Promise<boolean> {
  const host = android()
  if (!ready() || !host?.saveLearningSurfaceSnapshot) return false
  // One that waits would break this one off.
  cancel()
  const ownerId = signedInId()
  const items = WORDS
  const run = ++newest
  const current = () => run === newest && ready() && signedInId() === ownerId && WORDS === items
  const quiet = async () => (await quietly(ownerId)) && current()
  const today = await todaysQueues(quiet)
  const whole = today && (await prepareWholeBookLearningSurface(ownerId))
  if (!whole || !current()) return false
  const bookKey = bookKeyOf(whole)
  const snapshot = (wholeBookSnapshotId: string, wholeBookGeneration: number) =>
    JSON.stringify({
      ...today,
      wholeBookSnapshotId,
      wholeBookGeneration,
      wholeBookBookKey: bookKey,
      wholeBookItemCount: whole.rows.length,
    })
  return sendToday(host, whole, bookKey, snapshot) || sendAll(host, whole, bookKey, snapshot, quiet)
}

type SnapshotText = (wholeBookSnapshotId: string, wholeBookGeneration: number) => string
const isGeneration = (value: unknown) => Number.isSafeInteger(value) && Number(value) > 0

/** The phone has the book already. */
function sendToday(host: AndroidHost, { rows }: WholeBook, bookKey: string, snapshot: SnapshotText): boolean {
  if (!takesBooks(host)) return false
  const { wholeBookGeneration, wholeBookItemCount, ...kept } = nativeLearningSurfaceSettings()
  const [id, key] = [kept.wholeBookSnapshotId, kept.wholeBookBookKey].map(text => textOf(text))
  if (!id || key !== bookKey || wholeBookItemCount !== rows.length || !isGeneration(wholeBookGeneration)) return false
  return host.saveLearningSurfaceSnapshot?.(signedInId(), snapshot(id, wholeBookGeneration)) === true
}

const CHUNK = 200
const BOOK = 'whole_book'

type BookMember = 'beginLearningSurfaceQueue' | 'appendLearningSurfaceQueueChunk' | 'commitLearningSurfaceSnapshot'
const takesBooks = (host: AndroidHost): host is AndroidHost & Required<Pick<AndroidHost, BookMember>> =>
  Boolean(host.beginLearningSurfaceQueue && host.appendLearningSurfaceQueueChunk && host.commitLearningSurfaceSnapshot)

/** The phone shows the new book when it has all of it. */
async function sendAll(host: AndroidHost, { rows }: WholeBook, bookKey: string, snapshot: SnapshotText, quiet: () => Promise<boolean>) {
  if (!takesBooks(host)) return false
  const ownerId = signedInId()
  const random = Math.random().toString(36).slice(2, 10).padEnd(8, '0')
  const id = [Date.now().toString(36), newest.toString(36), random].join('-')
  const generation = host.beginLearningSurfaceQueue(ownerId, BOOK, id, bookKey)
  if (!isGeneration(generation)) return false
  const drop = () => {
    host.abortLearningSurfaceQueue?.(ownerId, BOOK, id, generation)
    return false
  }
  for (let start = 0; start < rows.length; start += CHUNK) {
    const chunk = JSON.stringify(rows.slice(start, start + CHUNK))
    if (host.appendLearningSurfaceQueueChunk(ownerId, BOOK, id, generation, start, chunk) === false) return drop()
    if (!(await quiet())) return drop()
  }
  const taken = host.commitLearningSurfaceSnapshot(ownerId, BOOK, id, generation, bookKey, rows.length, snapshot(id, generation))
  if (taken !== false) return true
  console.warn('Native learning surface snapshot was rejected')
  return drop()
}
