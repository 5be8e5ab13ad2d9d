/**
 * A learner's rows in the backend, as the client reads and writes them. One example row for each table gives the type, the columns to
 * ask for, and what is sent for a field that an event lacks.
 */

const text = null as string | null
/** ISO 8601, UTC. */
const time = null as string | null
const number = null as number | null
const json = null as Record<string, unknown> | null

// Learning records

const scheduling = {
  learning_stage: 'new',
  day0_pass1_completed: false,
  day0_pass2_completed: false,
  day0_pass3_completed: false,
  review_stage: 0,
  review_correct_streak: 0,
  lapse_count: 0,
  day0_lapse_count: 0,
  relearning_step: 0,
  actual_reviewed_at: time,
  last_result: text,
  last_direction: text,
  next_due_at: time,
  mastery_stage: 'unseen',
  scheduler_schema_version: 6,
  correct_count: 0,
  wrong_count: 0,
  weakness_score: 0,
  first_studied_at: time,
  day0_finished_at: time,
  last_reviewed_at: time,
  last_weak_event_at: time,
  /** Devices of older versions don't tell it. */
  last_attempt_at: time,
}
/** The entry of a user's word book through which an official item was studied. */
const progressSource = {
  source_user_entry_id: text,
  source_user_wordbook_id: text,
  source_revision_id: text,
  source_revision_item_id: text,
}
const clocks = {
  /** The device's clock of this state. */
  client_state_updated_at: time,
  /** In milliseconds, those of the last states that it was built on, its own last: a state that doesn't know the stored one is passed over. */
  state_clocks: null as readonly number[] | null,
  /** Set by the backend: only a cursor for the next read. */
  updated_at: time,
}

export const wordProgress = {
  word_id: '',
  word_key: '',
  status: 'unknown',
  book_id: text,
  review_count: 0,
  last_weak_reason: text,
  weak_entered_at: time,
  next_review_at: time,
  ...scheduling,
  ...progressSource,
  ...clocks,
}
export type WordProgressRow = typeof wordProgress

export const phraseProgress = { phrase_id: '', last_phrase_book_id: text, ...scheduling, ...progressSource, ...clocks }
export type PhraseProgressRow = typeof phraseProgress

/** Upload of one word's or phrase's progress. */
export type CloudProgressRow = WordProgressRow | PhraseProgressRow

export const unmatchedProgress = {
  user_entry_id: '',
  status: 'unknown',
  ...scheduling,
  merged_to_word_id: text,
  merged_to_phrase_id: text,
  merged_at: time,
  ...clocks,
}
export type UnmatchedProgressRow = typeof unmatchedProgress

/** A row as an account's history holds it. An older backend may lack columns: they are absent then, not null. */
export type Remote<Row> = Partial<Row> & { user_id: string }

const answer = {
  event_id: '',
  session_id: '',
  mode: '',
  direction: '',
  pass_number: number,
  first_attempt_correct: false,
  question_result: '',
  response_time_ms: 0,
  explored_wrong_option_ids: [] as string[],
  viewed_correct_detail: false,
  source_user_wordbook_id: text,
  source_revision_id: text,
  created_at: '',
  updated_at: time,
}
export const wordEvent = {
  word_id: '',
  book_id: text,
  correct_option_word_id: '',
  first_clicked_option_word_id: '',
  presented_distractor_word_ids: [] as string[],
  ...answer,
}
export type WordEventRow = typeof wordEvent & { voided_at: string | null }

export const phraseEvent = {
  phrase_id: '',
  phrase_book_id: text,
  correct_option_phrase_id: '',
  first_clicked_option_phrase_id: '',
  ...answer,
}

/** A change of a word's status made by hand. */
export const statusEvent = {
  client_event_id: '',
  word_id: '',
  word_key: '',
  book_code: text,
  from_status: text,
  to_status: 'unknown',
  event_type: 'status_change',
  occurred_at: '',
  metadata: {} as Record<string, unknown>,
}

/** One day's statistics. */
export const studyDaily = {
  study_date: '',
  target_new: 0,
  /** What the day asked for, in whatever books; null as long as nobody has told. */
  asked_new: null as number | null,
  new_words: 0,
  reviewed_words: 0,
  mastered_words: 0,
  fuzzy_words: 0,
  unknown_words: 0,
  study_seconds: 0,
  total_actions: 0,
  correct_answers: 0,
  wrong_answers: 0,
  new_phrases: 0,
  reviewed_phrases: 0,
  phrase_study_seconds: 0,
  phrase_total_actions: 0,
  phrase_correct_answers: 0,
  phrase_wrong_answers: 0,
  /** When the learner last changed the target, and in which book; null for all of them. */
  planned_at: time,
  planned_for: text,
  updated_at: time,
}
export type StudyDailyRow = typeof studyDaily
/** A day as the backend holds it, with the clock of the newest device that reported it. */
export const pastDay = { ...studyDaily, client_state_updated_at: time }
export type PastDayRow = typeof pastDay

export const wordbookTime = { wordbook_id: '', study_date: '', study_seconds: 0, phrase_study_seconds: 0 }
export type WordbookTimeRow = typeof wordbookTime

const mark = {
  is_favorite: false,
  is_mastered_override: false,
  previous_progress: json,
  display_text: '',
  meaning_zh: '',
  updated_at: '',
}
export const wordMark = { word_id: '', ...mark }
export const phraseMark = { phrase_id: '', ...mark }
export const unmatchedMark = { user_entry_id: '', ...mark, progress_snapshot: json }
export type ContentMarkRow = typeof wordMark | typeof phraseMark | typeof unmatchedMark

export interface ContentMarks {
  words: Remote<typeof wordMark>[]
  phrases: Remote<typeof phraseMark>[]
  unmatched: Remote<typeof unmatchedMark>[]
}

// People

export const profile = {
  id: '',
  email: '',
  display_name: '',
  avatar_url: text,
  role: 'user' as 'user' | 'student' | 'teacher' | 'admin',
  created_at: '',
  updated_at: '',
}
/** The signed-in account: its row, with the address that waits for confirmation. */
export type Profile = typeof profile & { pending_email: string | null; custom_ai_enabled: boolean }

/** Who teaches a student. */
export const teachingLink = { teacher_id: '', student_id: '', assigned_by: text, assigned_at: '' }
export type TeachingLink = typeof teachingLink

export const learningTask = {
  id: '',
  student_id: '',
  teacher_id: '',
  book_id: '',
  daily_new_words: 0,
  review_mode: 'auto',
  start_date: '',
  due_date: '',
  note: '',
  status: 'active' as 'active' | 'completed' | 'expired' | 'cancelled',
  created_at: '',
  updated_at: '',
}
export type LearningTaskRow = typeof learningTask
