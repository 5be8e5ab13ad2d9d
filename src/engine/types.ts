import type { CompleteEntry, CompleteExample, CompletePhrase, CompleteSense } from './complete-vocabulary.ts'
/** The records of learning: what the engine works on, the page keeps and the backend receives. */

/** `unmatched`: an entry of a user word book that matches no official content. */
export type ContentType = 'word' | 'phrase' | 'unmatched'
/** `en_to_zh` shows the English and asks for its meaning. */
export type QuestionDirection = 'en_to_zh' | 'zh_to_en'
/** The local date `YYYY-MM-DD` of a day that begins at 04:00. */
export type StudyDay = string
/** Content type, colon, content id: `word:123`. */
export type ItemIdentityKey = string
/** What names one piece of content everywhere inside the application. `identified` of `items.ts` reads other spellings where they enter. */
export interface ItemIdentity {
  contentType: ContentType
  contentId: string
}
/** Epoch milliseconds; 0 and null mean that there is no such time. */
export type Time = number | null

export type MasteryStage = 'unseen' | 'learning' | 'consolidating' | 'mastered'
export type LearningStage = 'new' | 'day0' | 'review'
export type LearningStatus = 'unknown' | 'fuzzy' | 'mastered'
type QuestionResult = 'correct' | 'wrong'
/** The modes of queue entries. `new` and `quick` are initial learning, `review` and `weak` come after it. */
export type EntryMode = 'new' | 'quick' | 'review' | 'weak' | 'book-review' | 'quick-preview'

/** The user word book that an item or its progress comes from. */
export interface UserWordbookSource {
  userEntryId?: string | null
  userWordbookId?: string | null
  revisionId?: string | null
  revisionItemId?: string | null
  userWordbookOwnerId?: string | null
  userWordbookAudience?: string | null
  userWordbookTitle?: string | null
}

/** What a learner has achieved with one item. `normalizeProgress` makes it from any stored shape. */
export interface ProgressEntry extends UserWordbookSource {
  contentType: ContentType
  contentId: string | null

  /** The three passes of the first day, each answered correctly. */
  day0Pass1Completed: boolean
  day0Pass2Completed: boolean
  day0Pass3Completed: boolean
  /** 0 to 6: which interval comes next. */
  reviewStage: number
  reviewCorrectStreak: number
  /** Wrong answers in reviews. */
  lapseCount: number
  /** Wrong answers in the first three passes. */
  day0LapseCount: number
  weaknessScore: number
  /** 0, or the step of relearning after a lapse: 1 or 2. */
  relearningStep: number

  nextDue: Time
  lastReviewed: Time
  firstStudied: Time
  /** When the last of the first day's passes was done; entries of older versions don't tell. */
  day0FinishedAt?: Time
  lastAttemptAt: Time
  /** The last completed review; the first day's passes don't count. */
  actualReviewedAt: Time

  schedulerSchemaVersion: number
  masteryStage: MasteryStage
  learningStage: LearningStage
  status?: LearningStatus

  lastResult?: QuestionResult | null
  lastDirection?: QuestionDirection | null
  reviewCount?: number
  correctCount?: number
  wrongCount?: number
  lastWeakReason?: string | null
  lastWeakEventAt?: Time
  weakEnteredAt?: Time

  updatedAt?: Time
  /** The clock of the entry's last change, by the device that made it. */
  clientStateUpdatedAt?: Time
  /** The clocks of the last states before it, on any device, and of answers that were given again: they tell what the entry knows. */
  stateClocks?: number[] | null
  /** When the backend last wrote its row. */
  serverUpdatedAt?: Time
  /** The older name of `nextDue`. */
  nextReview?: Time

  wordKey?: string
  phraseKey?: string
  bookId?: string | null
  phraseBookId?: string | null

  /** The entry's item became an official word or phrase, which holds the progress now. */
  mergedAt?: Time
  mergedToWordId?: string | null
  mergedToPhraseId?: string | null
}

/** A word, a phrase or an entry of a user word book, as every screen uses it. Its meaning never changes once it is made. */
export interface StudyItem extends ItemIdentity, UserWordbookSource {
  word: string
  normalizedLemma: string
  phraseKey?: string
  meaning: string
  /** The book's own wording is shown unchanged. */
  sourceMeaningOnly?: boolean

  example?: string
  exampleEn?: string
  exampleZh?: string
  collocations?: unknown
  ipaUs?: string
  ipaUk?: string
  ipa?: string

  sourceOrder: number
  position?: number
  bookId?: string
  phraseBookId?: string
  bookCode?: string
  bookName?: string
  bookExam?: string
  bookLevel?: string

  userMeaningZh?: string
  officialKey?: string | null
  officialText?: string | null
  matchStatus?: string
  snapshotMatchStatus?: string
  currentMatchStatus?: string
  currentMatchedWordId?: string | null
  currentMatchedPhraseId?: string | null
  currentAssociationVersion?: number | string | null
  currentMatchedAt?: string | null
  correctionId?: string | null
  correctionCount?: number
  correctedAt?: string | null
  originalWord?: string | null
  originalMeaningZh?: string | null
  reassociatedFromUnmatched?: boolean
  /** Only the offline dictionary knows it, in this version: there is no progress to change. */
  packPreviewUnresolved?: boolean
  packVersion?: string
  /** What the dictionary says besides the book; no question is made of it. */
  dictionaryMeaning?: string
  detailUnavailable?: boolean

  /** What a complete word-book document says of the item. */
  completeEntry?: CompleteEntry
  /** The document's format; saved copies keep it to tell that the entry can be read again. */
  completeSchema?: string
  senses?: CompleteSense[]
  /** Those of all senses. */
  examples?: (CompleteExample & { senseIndex: number; partOfSpeech: string; meaningZh: string })[]
  phrases?: CompletePhrase[]
  formsInMaterial?: string[]
  annotationOrigin?: string
  reviewStatus?: string
}

/** One question of a session's queue. Never changed once queued. */
export interface StudyQueueItem extends ItemIdentity {
  itemId: string
  bookId?: string | null
  phraseBookId?: string | null
  userEntryId?: string
  revisionId?: string | null
  lexicalType?: string
  mode: EntryMode
  direction: QuestionDirection
  /** 1 to 3 on the first day. */
  passNumber: number | null
  /** 1 or 2 after a lapse. */
  relearnStep: number | null
  /** A first screening: no further passes follow. */
  quickOnly: boolean
  /** One higher for each retry of the same question. */
  attempt: number
}

export interface StudySession {
  sessionId: string
  /** The mode that was asked for. */
  mode: string
  queue: StudyQueueItem[]
  /** The distinct items of the visible task. */
  taskItemIds: ItemIdentityKey[]
  completedTaskItemIds: ItemIdentityKey[]
  cursor: number
  /** Entries advanced past. */
  completedItems: number
  answeredItems: number
  startedAt: number
  /** Type, id and direction of a target, joined by colons, to the distractors of its last question. */
  previousDistractors: Record<string, string[]>
  /** From an answer until the next question. */
  pendingAdvance: boolean

  studyDay?: StudyDay
  /** Owner, book and day that it was built for. */
  studyContextKey?: string
  studyQueueVersion?: string
  optionGeneratorVersion?: string
  reviewHistoryDays?: number
  /** What had arrived from other devices when it was last looked through. */
  validationRevision?: number
  /** A review round keeps the size that it began with. */
  reviewTaskTarget?: number
  reviewTaskCompletedCount?: number
  reviewTaskCompletedIds?: ItemIdentityKey[]
  /** What the session was built from; the source of its questions' content. */
  contentPool?: StudyItem[]
  /** Queue item id to its question. */
  preGeneratedQuestions?: Record<string, StudyQuestion>
  /** Options found ambiguous, under the same keys as `previousDistractors`. */
  distinctionExcluded?: Record<string, string[]>
  bookReviewRoundId?: string | null
}

export interface StudyQuestionOption extends ItemIdentity {
  word: string
  /** The text on the option. */
  label: string
  meaningLabel: string
}

/** A question about an item, which is its right option. Never changed once made. `GeneratedQuestion` is what the generator returns. */
export interface StudyQuestion extends ItemIdentity {
  /** The queue item that it belongs to. */
  itemId: string
  direction: QuestionDirection
  prompt: string
  options: StudyQuestionOption[]
  optionGeneratorVersion: string
  clientOptionGeneratorVersion: string
}

/** One answer, as the backend receives it. Which ids it has depends on the item's type. */
export interface LearningEvent {
  event_id: string
  user_id: string
  word_id?: string
  book_id?: string | null
  phrase_id?: string
  phrase_book_id?: string | null
  user_entry_id?: string
  revision_id?: string | null
  session_id: string
  mode: EntryMode
  direction: QuestionDirection
  pass_number: number | null
  correct_option_word_id?: string
  first_clicked_option_word_id?: string
  presented_distractor_word_ids?: string[]
  correct_option_phrase_id?: string
  first_clicked_option_phrase_id?: string
  selected_word_id?: string | null
  selected_user_entry_id?: string | null
  first_attempt_correct: boolean
  question_result: QuestionResult
  response_time_ms: number
  explored_wrong_option_ids: string[]
  created_at: string
  updated_at: string

  /** Set when the learner looks at the right option after a wrong answer. */
  viewed_correct_detail?: boolean
  error_type?: string | null
  source_user_wordbook_id?: string | null
  source_revision_id?: string | null
  /** The clock of the state that the answer made when it was given. Entries that know the answer name it by this, so it never changes. */
  _state_clock?: number
  /** The backend has progress that was built on the answer, though maybe not the answer itself. */
  _built_on?: boolean
  /** Kept with the answer of a user entry until it is sent. */
  _progress_key?: string
  _progress_snapshot?: ProgressEntry
  _previous_progress?: Partial<ProgressEntry>
}

/** What one answer adds to the day's counters. */
export interface DailyDelta {
  contentType: ContentType
  newItems: 0 | 1
  reviewedItemId: string | null
  totalActions: 1
  correctAnswers: 0 | 1
  wrongAnswers: 0 | 1
}

export interface WeaknessChange {
  before: number
  after: number
  delta: number
  /** The item became weak with this answer. */
  entered: boolean
}

/** Everything that one answer changes. */
export interface AnswerResult {
  session: StudySession
  progress: ProgressEntry
  previousProgress: ProgressEntry
  event: LearningEvent
  weakness: WeaknessChange
  dailyDelta: DailyDelta
}

/** What a learner noted on an item: known by heart, a favourite. */
export interface ContentMark {
  isFavorite: boolean
  /** `r2`: the private library owns the favourite. */
  favoriteStorage?: 'legacy' | 'r2'
  favoriteUpdatedAt?: number
  favoriteTargetKey?: string
  favoriteContentType?: string
  legacyFavorite?: boolean
  isMasteredOverride: boolean
  /** Put back when the mastery is undone. */
  previousProgress: ProgressEntry | null
  /** User entries: the progress right after the last mastery change. */
  progressSnapshot?: ProgressEntry | null
  displayText: string
  meaningZh: string
  updatedAt: number
  masterUpdatedAt?: number
}

/** A word marked as mastered by hand, or unmarked, as the backend receives it. */
export interface StatusEvent {
  client_event_id: string
  word_id: string
  word_key: string
  book_code: string
  from_status: LearningStatus | null
  to_status: LearningStatus
  event_type: 'status_change'
  occurred_at: string
  metadata: { source: 'manual_master'; active: boolean; user_wordbook_id?: string | null; revision_id?: string | null }
}
