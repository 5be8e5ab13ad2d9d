import { change } from './change.ts'
import { clone } from './clone.ts'
import { entityIdOf, entityTypeOf, fieldOf } from './items.ts'
import { nextNaturalDay, timestampOf } from './study-day.ts'
import type { ItemIdentity, LearningStage, LearningStatus, MasteryStage, ProgressEntry } from './types.ts'

/** The generation of the scheduler, written into every entry. */
export const SCHEDULER_SCHEMA_VERSION = 6
/** An item with this weakness score is weak. */
export const WEAKNESS_THRESHOLD = 3
/** After this many right reviews in a row it is weak no longer, whatever its score. */
export const WEAK_NO_LONGER = 3
/** Words first studied before this moment had no separate passes. */
const PASSES_INTRODUCED_AT = Date.parse('2026-08-20T18:04:16Z')

/** What an entry says of its item. A user entry is its own source. */
export const identityFields = ({ contentType, contentId }: ItemIdentity): Partial<ProgressEntry> => ({
  contentType,
  contentId,
  ...(contentType === 'unmatched' && { userEntryId: contentId }),
})

const PASSES = {
  day0Pass1Completed: ['day0Pass1Completed', 'day0_pass1_completed'],
  day0Pass2Completed: ['day0Pass2Completed', 'day0_pass2_completed'],
  day0Pass3Completed: ['day0Pass3Completed', 'day0_pass3_completed'],
}
const COUNTS = {
  reviewStage: ['reviewStage', 'review_stage'],
  reviewCorrectStreak: ['reviewCorrectStreak', 'review_correct_streak'],
  lapseCount: ['lapseCount', 'lapse_count'],
  day0LapseCount: ['day0LapseCount', 'day0_lapse_count'],
  weaknessScore: ['weaknessScore', 'weakness_score'],
}
const TIMES = {
  nextDue: ['nextDue', 'next_due_at', 'nextReview'],
  lastReviewed: ['lastReviewed', 'last_reviewed_at'],
  firstStudied: ['firstStudied', 'first_studied_at'],
  day0FinishedAt: ['day0FinishedAt', 'day0_finished_at'],
  lastAttemptAt: ['lastAttemptAt', 'last_attempt_at'],
  actualReviewedAt: ['actualReviewedAt', 'actual_reviewed_at'],
}
const SOURCE = [
  ['userEntryId', 'user_entry_id'],
  ['userWordbookId', 'user_wordbook_id'],
  ['revisionId', 'revision_id'],
  ['revisionItemId', 'revision_item_id'],
] as const
const VERSION = ['schedulerSchemaVersion', 'scheduler_schema_version']
/** Names that entries don't keep. */
const READ = [
  ...[...SOURCE, ...Object.values(PASSES), ...Object.values(COUNTS), ...Object.values(TIMES), VERSION].map(([, column]) => column),
  'entityType',
  'entityId',
  'wordId',
  'phraseId',
  'entity_type',
  'entity_id',
  'content_type',
  'content_id',
  'word_id',
  'phrase_id',
]
const PASS_NAMES = Object.keys(PASSES) as (keyof typeof PASSES)[]
const COUNT_NAMES = Object.keys(COUNTS) as (keyof typeof COUNTS)[]
const TIME_NAMES = Object.keys(TIMES) as (keyof typeof TIMES)[]

/** The three passes of the first day are done; what follows are reviews. */
export function day0Passed(progress: Partial<ProgressEntry> | null | undefined): boolean {
  return Boolean(progress?.day0Pass1Completed && progress.day0Pass2Completed && progress.day0Pass3Completed)
}

export function nextIncompletePass(progress: Partial<ProgressEntry> | null | undefined): 1 | 2 | 3 | null {
  if (!progress?.day0Pass1Completed) return 1
  if (!progress.day0Pass2Completed) return 2
  return progress.day0Pass3Completed ? null : 3
}

export function deriveMasteryStage(progress: Partial<ProgressEntry> | null | undefined): MasteryStage {
  if (!progress?.firstStudied) return 'unseen'
  if (!day0Passed(progress) || (progress.relearningStep ?? 0) > 0) return 'learning'
  return (progress.reviewStage ?? 0) >= 4 && progress.lastResult !== 'wrong' ? 'mastered' : 'consolidating'
}

export function learningStageOf(progress: ProgressEntry): LearningStage {
  if (progress.masteryStage === 'unseen') return 'new'
  return day0Passed(progress) ? 'review' : 'day0'
}

export function statusOfStage(stage: MasteryStage): LearningStatus {
  if (stage === 'mastered') return 'mastered'
  return stage === 'consolidating' ? 'fuzzy' : 'unknown'
}

const numberOf = (value: unknown) => {
  const number = Number(value ?? 0)
  return Number.isFinite(number) ? number : 0
}
const countOf = (value: unknown) => Math.max(0, numberOf(value))

const isCount = (value: unknown) => typeof value === 'number' && value >= 0 && value < Number.POSITIVE_INFINITY
const isTime = (value: unknown) => value === null || Number.isFinite(value)

/** Whether the entry is as `normalizeProgress` leaves it. Lists ask this of the whole progress map: each field by its name is fastest. */
function isNormalized(entry: Partial<ProgressEntry>): entry is ProgressEntry {
  const { contentType: type, contentId: id } = entry
  return (
    isCount(entry.schedulerSchemaVersion) &&
    entry.schedulerSchemaVersion! >= SCHEDULER_SCHEMA_VERSION &&
    Boolean(entry.masteryStage) &&
    typeof entry.day0Pass1Completed === 'boolean' &&
    typeof entry.day0Pass2Completed === 'boolean' &&
    typeof entry.day0Pass3Completed === 'boolean' &&
    isCount(entry.reviewStage) &&
    isCount(entry.reviewCorrectStreak) &&
    isCount(entry.lapseCount) &&
    isCount(entry.day0LapseCount) &&
    isCount(entry.weaknessScore) &&
    Number.isFinite(entry.relearningStep) &&
    isTime(entry.nextDue) &&
    isTime(entry.lastReviewed) &&
    isTime(entry.firstStudied) &&
    isTime(entry.lastAttemptAt) &&
    isTime(entry.actualReviewedAt) &&
    entry.learningStage === learningStageOf(entry as ProgressEntry) &&
    type === entityTypeOf(entry) &&
    (id ? typeof id === 'string' && (type !== 'unmatched' || id === entry.userEntryId) : id === null && !entityIdOf(entry))
  )
}

/**
 * A valid entry made from any stored shape, or from nothing: older clients' fields, backend columns, texts for numbers.
 * Without `cloneNested` an entry that is valid already is returned itself, so that reading a whole progress map copies nothing.
 */
export function normalizeProgress(progress?: object | null, now = Date.now(), cloneNested = true): ProgressEntry {
  if (!cloneNested && progress && isNormalized(progress)) return progress
  const source = progress ?? {}
  const entry = (cloneNested ? clone(source) : { ...source }) as ProgressEntry

  for (const [name, column] of SOURCE) {
    const value = fieldOf(source, [name, column])
    if (value !== undefined) entry[name] = String(value).trim()
  }
  const type = entityTypeOf(source)
  const id = entityIdOf(source)
  change(entry, id ? identityFields({ contentType: type, contentId: id }) : { contentType: type, contentId: null })
  if (type === 'unmatched') entry.revisionId ||= null

  for (const name of PASS_NAMES) entry[name] = Boolean(fieldOf(source, PASSES[name]))
  for (const name of COUNT_NAMES) entry[name] = countOf(fieldOf(source, COUNTS[name]))
  for (const name of TIME_NAMES) entry[name] = timestampOf(fieldOf(source, TIMES[name]))
  entry.relearningStep = numberOf(entry.relearningStep)
  const version = countOf(fieldOf(source, VERSION))
  // The columns have been read. Left in the entry, they would come back when a field is set to none.
  for (const column of READ) delete (entry as unknown as Record<string, unknown>)[column]

  const early = type === 'word' && entry.firstStudied && entry.firstStudied < PASSES_INTRODUCED_AT && version < SCHEDULER_SCHEMA_VERSION
  if (early && !day0Passed(entry)) {
    for (const name of PASS_NAMES) entry[name] = true
    if (!entry.masteryStage || entry.masteryStage === 'unseen' || entry.masteryStage === 'learning') entry.masteryStage = 'consolidating'
  }
  entry.schedulerSchemaVersion = Math.max(version, SCHEDULER_SCHEMA_VERSION)

  if (!entry.masteryStage) {
    if (!entry.firstStudied) entry.masteryStage = 'unseen'
    else if (String(entry.status ?? '').toLowerCase() === 'mastered') {
      entry.masteryStage = 'consolidating'
      entry.nextDue ||= nextNaturalDay(now)
    } else entry.masteryStage = 'learning'
  }
  entry.learningStage = learningStageOf(entry)
  return entry
}

/** The entry with its first day done at once. */
export function completeInitialLearning(progress?: Partial<ProgressEntry> | null, now = Date.now()): ProgressEntry {
  const entry = normalizeProgress(progress, now)
  if (day0Passed(entry)) return entry
  entry.firstStudied ||= now
  entry.day0FinishedAt = now
  for (const name of PASS_NAMES) entry[name] = true
  entry.reviewStage = 0
  entry.reviewCorrectStreak = 0
  entry.relearningStep = 0
  entry.masteryStage = deriveMasteryStage(entry)
  entry.learningStage = 'review'
  entry.status = statusOfStage(entry.masteryStage)
  entry.nextDue = nextNaturalDay(now)
  entry.lastReviewed = now
  entry.updatedAt = now
  return entry
}

/** The entry of an item that the learner marks as known: never due, never weak. */
export function manualMasterProgress(previous?: Partial<ProgressEntry> | null, now = Date.now()): ProgressEntry {
  const entry = normalizeProgress(previous, now)
  const studied = Boolean(entry.firstStudied)
  return {
    ...entry,
    status: studied ? 'mastered' : 'unknown',
    masteryStage: studied ? 'mastered' : 'unseen',
    learningStage: studied ? 'review' : 'new',
    day0Pass1Completed: studied,
    day0Pass2Completed: studied,
    day0Pass3Completed: studied,
    reviewStage: studied ? Math.max(4, entry.reviewStage) : 0,
    relearningStep: 0,
    firstStudied: entry.firstStudied || null,
    nextDue: null,
    nextReview: null,
    lastResult: null,
    weaknessScore: 0,
    lastWeakReason: null,
    lastWeakEventAt: null,
    weakEnteredAt: null,
    clientStateUpdatedAt: now,
    updatedAt: now,
  }
}

/** Whether the entry is that of an item that was marked as known: no other that was learned is never due. */
export const looksMarked = (entry: ProgressEntry | undefined) => entry?.masteryStage === 'mastered' && !entry.nextDue

/** The entry as it was before the mark; its fresh clocks let it win over copies of the marked one. */
export function restoredProgress(kept: ProgressEntry | null, ids: Partial<ProgressEntry>, now: number): ProgressEntry {
  const entry = { ...normalizeProgress(kept, now), ...ids, clientStateUpdatedAt: now, updatedAt: now }
  entry.masteryStage = deriveMasteryStage(entry)
  entry.status ??= 'unknown'
  // Marked elsewhere before, and that mark wasn't here: nobody remembers when it was due.
  if (day0Passed(entry)) entry.nextDue ||= nextNaturalDay(now)
  return entry
}

const clockOf = (value: unknown) => Math.max(0, timestampOf(value))
const CLOCKS = [
  ['clientStateUpdatedAt', 'client_state_updated_at'],
  ['updatedAt', 'updated_at'],
  ['lastAttemptAt', 'last_attempt_at'],
  ['actualReviewedAt', 'actual_reviewed_at'],
  ['lastReviewed', 'last_reviewed_at'],
]

/** When this device last changed the entry: of two copies the later one wins. */
export function localProgressStateClock(progress: object | null | undefined): number {
  if (!progress) return 0
  const record = progress as Record<string, unknown>
  return Math.max(...CLOCKS.map(([name, column]) => clockOf(record[name]) || clockOf(record[column])))
}

/** So many states tell two devices what the other has seen, however often an item was answered without a network. */
const KNOWN_STATES = 24

/** The clocks of the last states that an entry went through, on any device, its own last. */
export function statesOf(progress: Partial<ProgressEntry> | null | undefined): number[] {
  const clock = localProgressStateClock(progress)
  if (!clock) return []
  return [...(progress?.stateClocks ?? []).filter(state => state !== clock), clock].slice(-KNOWN_STATES)
}

/**
 * When the state in a backend row arose. `updated_at` is the backend's own clock, except in the rows of older
 * backends, which lack `client_state_updated_at`.
 */
export function remoteProgressStateClock(row: object | null | undefined, fallback = 0, allowLegacyUpdatedAt = true): number {
  const columns = (row ?? {}) as Record<string, unknown>
  const first =
    'client_state_updated_at' in columns ? columns.client_state_updated_at : allowLegacyUpdatedAt ? columns.updated_at : undefined
  return clockOf(first) || clockOf(columns.actual_reviewed_at) || clockOf(columns.last_reviewed_at) || fallback
}

/** Whether a studied item stays out of new learning. `keepUnfinished`: not while its first day is unfinished. */
export function excludeFromNew(
  progress: Partial<ProgressEntry> | null | undefined,
  options: { enabled: boolean; keepUnfinished?: boolean },
): boolean {
  if (!options.enabled) return false
  const entry = normalizeProgress(progress, Date.now(), false)
  if (options.keepUnfinished && entry.firstStudied && !day0Passed(entry) && !entry.actualReviewedAt) return false
  return Boolean(entry.firstStudied || entry.actualReviewedAt || entry.lastReviewed)
}
