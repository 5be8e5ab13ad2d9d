/*
 * Turns whatever was saved under the present or older storage keys, or by the Android host, into
 * one state record. Loading parses the copies, sorts them by the time they were saved and hands
 * them one by one to a conversion that fills gaps from the defaults, replaces invalid choices and
 * translates older formats. A copy whose conversion throws is passed over for the next one, and
 * the last resort is the conversion of an empty record. Activity and settings are converted before
 * the pending changes, which take their times from both.
 */
import { change } from '../../engine/change.ts'
import { DAY_COUNTERS, type DailyActivityRecord } from '../../engine/daily-sync.ts'
import { identified } from '../../engine/items.ts'
import { isRecord, type Loose } from '../../engine/loose.ts'
import { normalizeProgress } from '../../engine/progress.ts'
import { getCurrentStudyDay, localDateKey } from '../../engine/study-day.ts'
import type { LearningEvent, ProgressEntry, StatusEvent, StudySession } from '../../engine/types.ts'
import { android } from '../host.ts'
import { isRoute, type Route } from '../routes.ts'
import { normalizedBookCode, settingsFrom } from '../settings/table.ts'
import { defaultState, STATE_SCHEMA_VERSION, type State } from '../state.ts'
import { STORAGE_KEY } from './save.ts'

/** Saved copies are read here and nowhere else: whatever their age, the page gets a valid record. */

const record = <T = unknown>(value: unknown) => (isRecord(value) ? value : {}) as Record<string, T>
const list = <T>(value: unknown) => (Array.isArray(value) ? value : []) as T[]
/**
 * Numbers become text; undefined, null, 0 and the empty string become null.
 */
const textOrNull = (value: unknown) => (value ? String(value) : null)
const oneOf = <T extends string>(choices: readonly T[], value: unknown) => choices.find(choice => choice === value) ?? null

/** The first format kept bare counts for days and knew no accounts. */
const OLDEST_KEY = 'quillora_v02'
/**
 * The order matters on equal times: the sort is stable, so the earlier key wins.
 */
const KEYS = [STORAGE_KEY, 'quillora_v03', OLDEST_KEY]

/**
 * Takes a function, not a text, so that an error thrown while reaching the storage is caught here
 * too. The list has one record or none, which lets the caller spread it.
 */
function read(copy: () => string | null | undefined): Loose[] {
  try {
    const saved: unknown = JSON.parse(copy() || 'null')
    if (isRecord(saved)) return [saved]
  } catch {
    // Damaged, or the browser keeps nothing for this page.
  }
  return []
}

/** The record from the newest sound copy, or the defaults. Never fails. */
export function loadState(): State {
  // Copies without a time count as 0 and come last. With times 5, 9 and 2 the order of trial is 9,
  // 5, 2.
  const copies = [
    ...KEYS.flatMap(key => read(() => localStorage.getItem(key)).map(copy => (key === OLDEST_KEY ? migrateV01(copy) : copy))),
    // A killed phone has this one when it has no other.
    ...read(() => android()?.loadAppState?.()),
  ].sort((a, b) => Number(b.stateSavedAt || 0) - Number(a.stateSavedAt || 0))
  for (const copy of copies) {
    try {
      return stateFrom(copy)
    } catch (error) {
      console.warn('A saved copy of the state is damaged', error)
    }
  }
  return stateFrom({})
}

/**
 * Only the top level is copied. The days stay bare numbers here and get their form in
 * normalizeActivity; the filter 'today' is translated later by LEGACY_MODES.
 */
function migrateV01(old: Loose): Loose {
  const study = record(old.study)
  return {
    ...old,
    dailyPlans: {},
    cloudProfile: null,
    pendingSync: {},
    study: { ...study, filter: study.filter ?? 'today' },
  }
}

/** The word book that was chosen last: of a choice on another page or device, a saved copy can have heard in its settings alone. */
export const chosenBook = ({ selectedBookCode, changedAt }: State['settings'], inLibrary: string) =>
  changedAt.selectedBookCode || !inLibrary ? selectedBookCode : inLibrary

/** A valid record from a saved one. */
export function stateFrom(saved: Loose): State {
  const defaults = defaultState()
  // A saved record is used itself, not copied, so the normalising below changes the caller's
  // objects.
  const activity = record<DailyActivityRecord>(saved.activity)
  normalizeActivity(activity)
  const progress = record<ProgressEntry>(saved.progress)
  normalizeProgressMap(progress)

  const library = record(saved.library)
  const savedSettings = record(saved.settings)
  const libraryCode = normalizedBookCode(library.selectedBookCode || library.selectedBookSlug)
  // The book in the settings comes first and the library's only fills a gap. Which of the two the
  // library ends up with is decided by chosenBook: the settings' when that choice has a clock or
  // the library has none.
  const settings = settingsFrom({ ...savedSettings, selectedBookCode: savedSettings.selectedBookCode || libraryCode })

  const cloudProfile =
    isRecord(saved.cloudProfile) && saved.cloudProfile.id ? (saved.cloudProfile as unknown as State['cloudProfile']) : null
  // The profile's id steps in when the saved owner is missing or null. An empty saved owner
  // becomes null without that step.
  const cloudOwnerId = textOrNull(saved.cloudOwnerId ?? cloudProfile?.id)
  const marks = record(saved.marks)
  const quick = record(saved.quick)

  // Order counts: saved fields cover the defaults, and the checked values below cover the saved
  // ones. A saved field that isn't named below passes through as it is.
  return {
    ...defaults,
    ...(saved as Partial<State>),
    accessMode: saved.accessMode === 'guest' ? 'guest' : 'auth',
    route: isRoute(saved.route) ? saved.route : 'home',
    cloudProfile,
    cloudOwnerId,
    // Older copies don't say so, but hold their account's runtime.
    runtimeOwnerId: saved.runtimeOwnerId === undefined ? cloudOwnerId : textOrNull(saved.runtimeOwnerId),
    schemaVersion: STATE_SCHEMA_VERSION,
    stateSavedAt: Number(saved.stateSavedAt) || 0,
    installDate: typeof saved.installDate === 'string' && saved.installDate ? saved.installDate : localDateKey(),
    runtimeInLearningStore: saved.runtimeInLearningStore === true,
    progress,
    activity,
    settings,
    library: {
      ...defaults.library,
      ...library,
      contentType: library.contentType === 'phrase' ? 'phrase' : 'word',
      selectedBookCode: chosenBook(settings, libraryCode),
      phraseBookOpenedAt: Number(library.phraseBookOpenedAt) || 0,
      sequenceMode: 'smart',
      wordbookSection: oneOf(['official', 'personal', 'assigned'], library.wordbookSection) ?? 'official',
      selectedUserWordbookId: textOrNull(library.selectedUserWordbookId),
      selectedUserRevisionId: textOrNull(library.selectedUserRevisionId),
      selectedUserWordbookKind: oneOf(['personal', 'assigned'], library.selectedUserWordbookKind),
      activeUserWordbookId: textOrNull(library.activeUserWordbookId),
      activeUserRevisionId: textOrNull(library.activeUserRevisionId),
      activeUserWordbookTitle: textOrNull(library.activeUserWordbookTitle),
      activeUserOwnerId: textOrNull(library.activeUserOwnerId),
      activeUserWordbookSourceOwnerId: textOrNull(library.activeUserWordbookSourceOwnerId),
      activeUserWordbookAudience: oneOf(['personal', 'teacher'], library.activeUserWordbookAudience),
      activeUserAssignment: isRecord(library.activeUserAssignment)
        ? (library.activeUserAssignment as unknown as State['library']['activeUserAssignment'])
        : null,
    },
    study: studyFrom(record(saved.study), defaults.study),
    quick: {
      ...defaults.quick,
      ...quick,
      revealed: record<boolean>(quick.revealed),
      filter: quick.filter === 'today' ? 'today-new' : String(quick.filter ?? defaults.quick.filter),
    },
    marks: { words: record(marks.words), phrases: record(marks.phrases), unmatched: record(marks.unmatched) },
    dailyPlans: record<number>(saved.dailyPlans),
    pendingSync: pendingFrom(record(saved.pendingSync), activity, settings),
    ui: uiFrom(record(saved.ui), defaults.ui),
  }
}

/**
 * Looked up with Object.hasOwn, so a filter named like an inherited property isn't translated.
 */
const LEGACY_MODES: Record<string, string> = { today: 'new', due: 'review', learning: 'all' }
const PHASES = ['QUESTION', 'FEEDBACK', 'ITEM_STUDY'] as const

function studyFrom(saved: Loose, defaults: State['study']): State['study'] {
  const filter = String(saved.filter ?? defaults.filter)
  const study = {
    ...defaults,
    ...(saved as Partial<State['study']>),
    filter: (Object.hasOwn(LEGACY_MODES, filter) ? LEGACY_MODES[filter] : filter) as State['study']['filter'],
    session: isRecord(saved.session) && Array.isArray(saved.session.queue) ? sessionFrom(saved.session as unknown as StudySession) : null,
    phase: oneOf(PHASES, saved.phase) ?? (saved.feedback ? 'FEEDBACK' : 'QUESTION'),
    originRoute: isRoute(saved.originRoute) ? saved.originRoute : defaults.originRoute,
  }
  // Older copies name what was asked and chosen otherwise.
  if (study.question && !('contentId' in study.question)) study.question = null
  // Only the feedback goes and the phase returns to the question, which may still be answered.
  if (study.feedback && !('detail' in study.feedback)) change(study, { feedback: null, phase: 'QUESTION' })
  // The detail card needs an answer or a preview to show. With neither, the question is dropped as
  // well.
  if (study.phase === 'ITEM_STUDY' && !study.feedback && !study.previewOnly) {
    study.phase = 'QUESTION'
    study.question = null
  }
  return study
}

/**
 * The caller has checked that the queue is an array. Prepared questions without a contentId are
 * left out, and the saved session object itself isn't changed.
 */
function sessionFrom(saved: StudySession): StudySession {
  const session = { ...saved, queue: saved.queue.map(identified) }
  if (saved.contentPool) session.contentPool = saved.contentPool.map(identified)
  const questions = Object.entries(saved.preGeneratedQuestions ?? {}).filter(([, question]) => 'contentId' in question)
  return { ...session, preGeneratedQuestions: Object.fromEntries(questions) }
}

function pendingFrom(saved: Loose, activity: State['activity'], settings: State['settings']): State['pendingSync'] {
  // Copied, because days are added below and the saved map should stay as it was.
  const daily = { ...record<number>(saved.daily) }
  if (saved.dailyDirty) {
    const days = Object.keys(activity)
    // The older flag didn't say which days were meant, so all of them become pending, each with
    // its own time: 5 stays 5, and a day without one gets 1. With no days at all, the current
    // study day is marked with 1.
    for (const day of days.length > 0 ? days : [getCurrentStudyDay()]) daily[day] = activity[day]?.updatedAt || 1
  }
  // Status events are filtered before they are cut, so broken ones take no place among the last
  // 500: of 620 valid ones the first 120 go. Learning events have no such limit. The older
  // settings flag makes every setting with a clock pending, for example dailyNew with 8.
  return {
    progress: record<number>(saved.progress),
    events: list<StatusEvent>(saved.events).filter(isRecord).slice(-500),
    learningEvents: list<LearningEvent>(saved.learningEvents).filter(isRecord),
    marks: record<number>(saved.marks),
    daily,
    settings: saved.settingsDirty ? { ...settings.changedAt } : record<number>(saved.settings),
  }
}

function uiFrom(saved: Loose, defaults: State['ui']): State['ui'] {
  const ui = { ...defaults, ...(saved as Partial<State['ui']>) }
  // One unknown route is enough: ['home', 'statistics-of-old'] leaves an empty stack, not
  // ['home'].
  const known = list<Route>(ui.routeStack).every(isRoute)
  // The contexts belong to the routes of the same place.
  return known ? ui : { ...ui, routeStack: [], routeContexts: [] }
}

/** Puts every entry into its present form, in place. Valid entries stay the same objects. */
export function normalizeProgressMap(progress: Record<string, ProgressEntry>) {
  // One time serves the whole pass, so entries dated by it agree.
  const now = Date.now()
  // Object.entries has made its own list, so deleting keys inside the loop skips nothing.
  for (const [key, entry] of Object.entries(progress)) {
    if (!isRecord(entry)) {
      delete progress[key]
      continue
    }
    if (!entry.updatedAt && entry.lastReviewed) entry.updatedAt = entry.lastReviewed
    // Only undefined is filled. A null that was saved stays null.
    if (entry.firstStudied === undefined) entry.firstStudied = entry.lastReviewed ?? null
    // Missing values and text that isn't a number become 0.
    entry.reviewCount = Number(entry.reviewCount) || 0
    entry.wrongCount = Number(entry.wrongCount) || 0
    progress[key] = normalizeProgress(entry, now, false)
  }
}

const DAY_LISTS = ['newWordIds', 'reviewWordIds', 'newPhraseIds', 'reviewPhraseIds'] as const

/** Puts every day into its present form, in place. */
export function normalizeActivity(activity: Record<string, DailyActivityRecord>) {
  for (const [day, stored] of Object.entries(activity as Record<string, unknown>)) {
    // A bare number is a day of the oldest format and must not be dropped with the damaged ones.
    if (!isRecord(stored) && typeof stored !== 'number') {
      delete activity[day]
      continue
    }
    // A stored 7 becomes { totalActions: 7 }, and the loops below add the rest.
    const entry = (isRecord(stored) ? stored : { totalActions: stored }) as unknown as DailyActivityRecord
    for (const [name] of DAY_COUNTERS) entry[name] = Number(entry[name]) || 0
    entry.updatedAt = Number(entry.updatedAt) || 0
    // Ids become text before the Set sees them, so 3 and '3' count as one. The first occurrence
    // keeps its place, and anything but an array gives an empty list.
    for (const name of DAY_LISTS) entry[name] = [...new Set(list<unknown>(entry[name]).map(String))]
    // Needed for bare numbers, whose new record isn't in the map yet.
    activity[day] = entry
  }
}
