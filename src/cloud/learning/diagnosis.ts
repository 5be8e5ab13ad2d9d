/*
 * Gathers what a learner gets wrong, in two ways. The diagnosis and the all-time ranking are
 * computed by backend procedures, the latter fetched page by page and joined here. The recent
 * ranking is built on this side: three event tables are read in full for the time window, merged
 * by spelling, sorted and only then cut to the wanted page. Both rankings hold on to one session
 * identity and check it after reading, so that an account switch can't mix two learners' answers.
 */
import { getCurrentStudyDay, studyDayStart } from '../../engine/study-day.ts'
import type { ContentType, QuestionDirection } from '../../engine/types.ts'
import { cloud } from '../cloud.ts'
import { AppError } from '../errors.ts'
import { at } from '../rest.ts'
import type { CallOptions } from '../session.ts'

// What the learner's answers show

/** How one direction is answered at the first attempt. */
export interface DirectionFacts {
  total_count?: number
  correct_count?: number
  wrong_count?: number
  accuracy_percent?: number | null
}
interface NamedWord {
  word?: string
  meaning_zh?: string
}

/** An older backend may leave out what it doesn't know. */
export interface DiagnosisFacts {
  has_learning_data?: boolean
  history?: { event_count?: number }
  /** The gap: `en_to_zh` less `zh_to_en`, in percentage points. */
  directions?: Partial<Record<QuestionDirection, DirectionFacts>> & { en_minus_zh_gap_pp?: number | null }
  repeated_errors?: { word_count_7d?: number; wrong_event_count_7d?: number; words?: (NamedWord & { wrong_7d?: number })[] }
  stubborn_words?: (NamedWord & { wrong_all_time?: number })[]
  confusion_pairs?: { target_word?: string; meaning_zh?: string; selected_word?: string; wrong_count?: number }[]
  response_time?: { answered_count?: number; average_ms?: number | null }
  overdue?: { total_count?: number; over_7_days_count?: number }
  continuity?: { total_active_days?: number; current_streak_days?: number }
  self_assessment_errors?: { by_type?: { error_type?: string; count?: number }[] }
  /** What to train, and which way round to ask it. */
  training_recommendations?: { word_id?: string; direction?: QuestionDirection }[]
}

/** The signed-in learner's facts. The backend doesn't know where the learner's day begins. */
export function getLearningDiagnosisFacts(options: CallOptions = {}): Promise<DiagnosisFacts> {
  const p_study_day = getCurrentStudyDay()
  // The day goes along with the instant at which it starts, as UTC text, so the backend needn't
  // know the device's time zone.
  const p_day_start = new Date(studyDayStart(p_study_day)).toISOString()
  return cloud.rpc('get_learning_diagnosis_facts', { p_study_day, p_day_start }, options)
}

// Wrong first answers, item by item

/** One page of a ranking, and what all of it counts. */
export interface ErrorSummary<Item> {
  items: Item[]
  offset: number
  limit: number
  total_error_words: number
  total_wrong_events: number
  has_more: boolean
  next_offset: number | null
}
export interface WordErrors {
  content_type: ContentType
  content_id: string
  word: string
  display_text: string
  meaning_zh: string
  wrong_count: number
  correct_count: number
  last_wrong_at: string
}
export interface RecentErrors {
  word: string
  wrong_count: number
  last_wrong_at: string
}
interface PageOptions extends CallOptions {
  limit?: number
  offset?: number
}

/**
 * Upper bound on the items one call collects, however large a `limit` it is given.
 */
const MOST_ERRORS = 25_000
const ERRORS_PAGE = 200

/** Of all time, phrases and own entries included. */
export async function getWordErrorSummary({ limit, offset = 0, ...options }: PageOptions = {}): Promise<ErrorSummary<WordErrors>> {
  const pinned = { ...options, sessionIdentity: options.sessionIdentity ?? cloud.sessionIdentity() }
  // A missing limit, 0 or NaN becomes 100, a negative one 1, and 30,000 is cut to 25,000.
  const wanted = Math.min(MOST_ERRORS, Math.max(1, Math.trunc(limit || 100)))
  const items: WordErrors[] = []
  for (let next = Math.max(0, Math.trunc(offset)); ; ) {
    // Asks only for what is still lacking: a limit of 450 makes requests for 200, 200 and 50 if
    // the pages come back full.
    const parameters = { p_limit: Math.min(ERRORS_PAGE, wanted - items.length), p_offset: next }
    const page = await cloud.rpc<ErrorSummary<WordErrors> | null>('get_word_error_summary', parameters, pinned)
    cloud.assertSessionIdentity(pinned.sessionIdentity)
    if (!Array.isArray(page?.items)) throw new AppError('历史错题汇总尚未完整读取，请重试')
    items.push(...page.items)
    // Totals, `has_more` and `next_offset` come from the last page read, while `items` holds those
    // of all pages. `offset` and `limit` describe the whole call, not that page.
    if (!page.has_more || items.length >= wanted) return { ...page, items, offset, limit: wanted }
    // An empty page that promises more, or an offset that doesn't grow, would keep this loop
    // asking forever.
    if (!page.items.length || !(Number(page.next_offset) > next)) throw new AppError('历史错题分页未向后推进，请重试')
    next = Number(page.next_offset)
  }
}

interface WrongAnswer {
  event_id: string
  created_at: string
  item: { lemma?: string; display?: string; input_text?: string } | null
}

/** Of the last days, word by word, phrases and own entries included. */
export async function getRecentWordErrorSummary({
  days = 30,
  limit = 10,
  offset = 0,
  ...options
}: PageOptions & { days?: number } = {}): Promise<ErrorSummary<RecentErrors>> {
  const sessionIdentity = options.sessionIdentity ?? cloud.sessionIdentity()
  cloud.assertSessionIdentity(sessionIdentity)
  if (!sessionIdentity.userId) throw new AppError('请先登录')
  // Taken once, so that the three reads share the same window: its start is included, its end is
  // not.
  const now = Date.now()
  const wrong =
    at`&user_id=eq.${sessionIdentity.userId}&first_attempt_correct=eq.false&voided_at=is.null` +
    at`&created_at=gte.${new Date(now - days * 86_400_000)}&created_at=lt.${new Date(now)}&order=created_at,event_id`
  const read = (path: string) => cloud.pagedRest<WrongAnswer>(path + wrong, 500, { ...options, sessionIdentity })
  const answers = await Promise.all([
    read('learning_events?select=event_id,created_at,item:words!learning_events_word_id_fkey(lemma)'),
    read('phrase_learning_events?select=event_id,created_at,item:phrases!phrase_learning_events_phrase_id_fkey(display)'),
    read(
      'user_unmatched_learning_events?merged_word_id=is.null&merged_phrase_id=is.null' +
        '&select=event_id,created_at,item:user_vocabulary_entries!user_unmatched_learning_events_user_entry_id_fkey(input_text)',
    ),
  ])
  cloud.assertSessionIdentity(sessionIdentity)
  const seen = new Set<string>()
  const words = new Map<string, RecentErrors>()
  for (const { event_id, created_at, item } of answers.flat()) {
    // Spellings are brought together before counting: full-width letters become plain ones, and
    // runs of white space become one space.
    const word = String(item?.lemma || item?.display || item?.input_text || '')
      .normalize('NFKC')
      .trim()
      .replace(/\s+/g, ' ')
    // Answers without any text are dropped before their id is noted, so they don't enter the
    // totals either.
    if (!word || seen.has(event_id)) continue
    seen.add(event_id)
    // "Apple" and "apple" share one entry, which shows the spelling met first; official words are
    // read before phrases and own entries.
    const key = word.toLocaleLowerCase('en')
    const known = words.get(key) ?? { word, wrong_count: 0, last_wrong_at: created_at }
    // Sorting the two times as text puts the later one second, which holds as long as both have
    // the same format.
    const last_wrong_at = [known.last_wrong_at, created_at].sort()[1]
    words.set(key, { word: known.word, wrong_count: known.wrong_count + 1, last_wrong_at })
  }
  // Most errors first, then the latest error, then the alphabet, so that equal counts still have a
  // settled order.
  const ranked = [...words.values()].sort(
    (a, b) => b.wrong_count - a.wrong_count || b.last_wrong_at.localeCompare(a.last_wrong_at, 'en') || a.word.localeCompare(b.word, 'en'),
  )
  // With 23 ranked words, offset 20 and limit 10, three items remain: `end` is 23, `has_more` is
  // false and `next_offset` is null.
  const items = ranked.slice(offset, offset + limit)
  const end = offset + items.length
  const has_more = end < ranked.length
  const totals = { total_error_words: ranked.length, total_wrong_events: seen.size }
  return { items, offset, limit, ...totals, has_more, next_offset: has_more ? end : null }
}
