import type { HomeFirstFrame } from '../account/home.ts'
import type { Profile } from '../cloud/rows.ts'
import type { CoachingOverview } from '../cloud/teaching/coaching.ts'
import type { WordbookAssignment } from '../cloud/wordbooks.ts'
import type { DictationDraft } from '../dictation/draft.ts'
import { change } from '../engine/change.ts'
import type { DailyActivityRecord } from '../engine/daily-sync.ts'
import type { TimeZoneStay } from '../engine/study-day.ts'
import type {
  ContentMark,
  ItemIdentityKey,
  LearningEvent,
  ProgressEntry,
  StatusEvent,
  StudyItem,
  StudyQuestion,
  StudySession,
} from '../engine/types.ts'
import type { SavedTrainingSettings } from '../practice/audio/training.ts'
import type { PausedClock, VocabularyTest } from '../practice/vocabulary/running.ts'
import type { LearningTask } from '../study/learning-task.ts'
import type { StatsFirstFrame } from '../teaching/statistics-page.ts'
import type { ViewPosition } from './page/view-position.ts'
import type { Route } from './routes.ts'
import { settingsFrom } from './settings/table.ts'

export const STATE_SCHEMA_VERSION = 15

/** The signed-in account's profile as the backend returned it. */
export type CloudProfile = Profile

export type ContentKind = 'word' | 'phrase'
/** What a session is made of. `history` is the backlog, `quick-preview` an item that is only looked at. */
export type StudyMode = 'new' | 'review' | 'history' | 'weak' | 'quick' | 'fuzzy' | 'all' | 'quick-preview'
export type StudyPhase = 'QUESTION' | 'FEEDBACK' | 'ITEM_STUDY'
export type SyncStatus = 'local' | 'syncing' | 'synced' | 'error'

/** The answer to the current question. */
export interface StudyFeedback {
  eventId: string
  /** The first choice was right. */
  correct: boolean
  /** The wrong options that were looked at. */
  viewed: ItemIdentityKey[]
  /** The option whose detail is shown. */
  detail: ItemIdentityKey
}

/** How far the session was when the small start-up copy was written; the session itself is in the learning store. */
export interface SessionCheckpoint extends Pick<StudySession, 'sessionId' | 'cursor' | 'completedItems' | 'pendingAdvance'> {
  /** The current entry; null at the session's end. */
  itemId?: string | null
}

/** The application's study session: the engine's, with the content that its items show. */
export interface AppStudySession extends StudySession {
  contentPool?: StudyItem[]
}

/** Goes with the account: an account switch puts these back. */
const accountDefaults = () => ({
  /** The account whose stored runtime this record has taken in. Another one's is taken whole, whatever its time. */
  runtimeOwnerId: null as string | null,
  /** Changed by `setProgress` alone. */
  progress: {} as Readonly<Record<string, ProgressEntry>>,
  settings: settingsFrom(),
  library: {
    contentType: 'word' as ContentKind,
    selectedBookCode: 'ielts',
    selectedPhraseBookCode: 'phrase_cet4_core',
    phraseBookOpenedAt: 0,
    sequenceMode: 'smart',
    wordbookSection: 'official' as 'official' | 'personal' | 'assigned',
    selectedUserWordbookId: null as string | null,
    selectedUserRevisionId: null as string | null,
    selectedUserWordbookKind: null as 'personal' | 'assigned' | null,
    activeUserWordbookId: null as string | null,
    activeUserRevisionId: null as string | null,
    activeUserWordbookTitle: null as string | null,
    activeUserOwnerId: null as string | null,
    activeUserWordbookSourceOwnerId: null as string | null,
    activeUserWordbookAudience: null as 'personal' | 'teacher' | null,
    activeUserAssignment: null as WordbookAssignment | null,
  },
  study: {
    filter: 'new' as StudyMode,
    session: null as AppStudySession | null,
    phase: 'QUESTION' as StudyPhase,
    question: null as StudyQuestion | null,
    feedback: null as StudyFeedback | null,
    /** The item that was studied before the current one. */
    previous: null as StudyItem | null,
    previewOnly: false,
    questionStartedAt: 0,
    detailViewedAt: 0,
    originRoute: 'home' as Route,
    lastProcessedStudyDay: null as string | null,
    sessionCheckpoint: null as SessionCheckpoint | null,
  },
  quick: {
    page: 0,
    /** The content id of the page's first item. */
    first: '',
    search: '',
    filter: 'all',
    revealed: {} as Record<string, boolean>,
    openActionKey: null as string | null,
  },
  marks: {
    words: {} as Record<string, ContentMark>,
    phrases: {} as Record<string, ContentMark>,
    unmatched: {} as Record<string, ContentMark>,
  },
  activity: {} as Record<string, DailyActivityRecord>,
  dailyPlans: {} as Record<string, number>,
  pendingSync: {
    progress: {} as Record<string, number>,
    events: [] as StatusEvent[],
    learningEvents: [] as LearningEvent[],
    marks: {} as Record<string, number>,
    daily: {} as Record<string, number>,
    /** By name. */
    settings: {} as Record<string, number>,
  },
})

export interface RouteContext {
  route: Route
  studentId: string | null
  personalWordbookId: string | null
  commonAppendixId: string | null
}

const accountUi = () => ({
  studentId: null as string | null,
  personalWordbookId: null as string | null,
  commonAppendixId: null as string | null,
  bookCatalogContentType: null as ContentKind | null,
  reviewBacklogPage: 0,
  routeParents: {} as Partial<Record<Route, Route>>,
  routeStack: [] as Route[],
  routeContexts: [] as (RouteContext | null)[],
  syncStatus: 'local' as SyncStatus,
  lastSyncedAt: 0,
  lastSuccessfulSyncAt: null as number | null,
  lastFullSyncAt: null as number | null,
  learningHistoryResetAt: 0,
  /** Rises whenever progress, days or marks of other devices have arrived: what was built before is looked at again. */
  studyProgressRefreshRevision: 0,
  itemStudyTabs: {} as Record<string, string>,
  itemStudyExpanded: {} as Record<string, boolean>,
  /** What an administrator looks for among the reports of wrong words; the days are `YYYY-MM-DD`. */
  corrections: { status: 'pending', type: 'all', search: '', start: '', end: '' },
  listeningSettings: null as SavedTrainingSettings | null,
  audioDictationSettings: null as SavedTrainingSettings | null,
  vocabularyTest: null as VocabularyTest | null,
  vocabularyPausedClock: null as PausedClock | null,
  dictationDraft: null as DictationDraft | null,
  /** The report that is shown; the days are `YYYY-MM-DD`, null until one was chosen. */
  reportType: 'daily' as 'daily' | 'weekly',
  reportDate: null as string | null,
  /** A Monday. */
  reportWeekStart: null as string | null,
  /** The paper that was made last, as long as its code opens anything. */
  lastDictationExport: null as { paperId: string; title: string } | null,
  /** The test whose result is shown. */
  vocabularyResultId: null as string | null,
  /** What a teacher has set the learner. */
  learningTask: null as LearningTask | null,
  /** What a teacher has chosen to coach; `amount` as it was typed. */
  wordCoachingSelection: null as { studentId: string; bookId: string; amount: string } | null,
  wordCoachingCatalog: null as CoachingOverview | null,
  favoriteLibraryTab: 'words' as 'words' | 'articles',
  articleFilter: 'all' as 'all' | 'favorites' | 'classics',
  /** The open article with its chapter. An open classic book stands before it. */
  articleId: null as string | null,
  articleChapterId: null as string | null,
  readerBookId: null as string | null,
  readerChapterId: null as string | null,
  /** What the trend of the statistics shows: `week`, `month` or `months`. */
  statsRange: 'week',
  /** Months from the current one to that of the calendar. */
  statsCalendarOffset: 0,
  resumeView: null as ViewPosition | null,
  homeFirstFrame: null as HomeFirstFrame | null,
  statsFirstFrame: null as StatsFirstFrame | null,
})

/** Stays with the device. */
const deviceDefaults = () => ({
  accessMode: 'auth' as 'auth' | 'guest',
  route: 'home' as Route,
  cloudProfile: null as CloudProfile | null,
  /** Whose learning data the record holds; outlives the profile while the session is being restored. */
  cloudOwnerId: null as string | null,
  schemaVersion: STATE_SCHEMA_VERSION,
  stateSavedAt: 0,
  installDate: '',
  /** Where the device has been of late. */
  timeZones: [] as TimeZoneStay[],
  /** The saved copy leaves out what the account's learning store holds. */
  runtimeInLearningStore: false,
})
const deviceUi = () => ({
  /** The release that the learner doesn't want; only a later one is offered again. */
  skippedUpdateVersionCode: 0,
  updateCheckedAt: 0,
  startupMetrics: {} as Record<string, number>,
  /** Where the learner has put the dock; `x` is null at the right edge. */
  floatingSessionDock: { x: null as number | null, y: 72, expanded: false },
})

export const defaultState = () => ({ ...deviceDefaults(), ...accountDefaults(), ui: { ...deviceUi(), ...accountUi() } })
export type State = ReturnType<typeof defaultState>

/** The page's working record. It can be replaced as a whole: after a wait, read it anew. */
export let state: State = defaultState()
export function replaceState(next: State) {
  state = next
}

export interface SwitchOptions {
  /** The profile refresh that found the other account goes on. */
  preserveCloudRefresh?: boolean
}
const switchResets: ((options: SwitchOptions) => void)[] = []
const learningResets: (() => void)[] = []

/** Runs `reset` when the page changes to another account. It stands beside the variable that it empties. */
export function onAccountSwitch(reset: (options: SwitchOptions) => void) {
  switchResets.push(reset)
}

/** Runs `reset` when the learning history starts anew, and on an account switch. */
export function onLearningReset(reset: () => void) {
  learningResets.push(reset)
}

export function runLearningResets() {
  for (const reset of learningResets) reset()
}

/** Empties what features remember of the account that leaves, and puts its fields of the record back. */
export function clearAccountState(options: SwitchOptions = {}) {
  for (const reset of switchResets) reset(options)
  runLearningResets()
  change(state, accountDefaults())
  change(state.ui, accountUi())
}

/** The account that is signed in; empty for a guest. */
export const signedInId = () => String(state.cloudProfile?.id ?? '')

/** Whose learning data the record holds, and whose durable store the page uses; empty for a guest. */
export const learningStoreOwnerId = () => String(state.cloudOwnerId ?? state.cloudProfile?.id ?? '')
