/*
 * Reads what a learner answered, first studied and marked, and stores the marks. The two functions
 * for a period share `periodReader`, which checks dates, session and account once and returns
 * readers bound to that learner and period. Their callers call `assertCurrent` after the last
 * read, so that results arriving after a change of account are thrown away. Marks take a simpler
 * path: one paged read per table, and writes that merge on user and item.
 */
import { textOf } from '../../engine/loose.ts'
import { cloud } from '../cloud.ts'
import type { WordRow } from '../content-rows.ts'
import { AppError, errorStatus } from '../errors.ts'
import { at, distinct, inBatches, known, MERGE, select, type WriteOptions } from '../rest.ts'
import * as rows from '../rows.ts'
import type { CallOptions } from '../session.ts'

/**
 * A function and not a shared constant, so that each caller gets arrays of its own.
 */
const noMarks = (): rows.ContentMarks => ({ words: [], phrases: [], unmatched: [] })

/** A learner's answer, as a teacher sees it. */
export interface LearningRecord {
  user_id: string
  created_at: string
  word: string
  first_attempt_correct: boolean
}

/**
 * The name of the key is a type parameter: `FirstStudy<'word_id'>` has the fields `word_id` and
 * `first_studied_at`.
 */
type FirstStudy<Key extends string> = Record<Key, string> & { first_studied_at: string }
type Review<Key extends string> = Record<Key, string> & { event_id: string; mode: string; created_at: string }

/** What was studied for the first time in a period, and what was reviewed. */
export interface LearningHistory {
  firstStudied: {
    words: FirstStudy<'word_id'>[]
    phrases: FirstStudy<'phrase_id'>[]
    unmatched: (FirstStudy<'user_entry_id'> & Pick<rows.UnmatchedProgressRow, 'merged_at' | 'merged_to_word_id' | 'merged_to_phrase_id'>)[]
  }
  events: {
    words: Review<'word_id'>[]
    phrases: Review<'phrase_id'>[]
    unmatched: (Review<'user_entry_id'> & { merged_word_id: string | null; merged_phrase_id: string | null })[]
  }
}

/**
 * No order is asked for, so a caller has to match the rows by `id` and not by position.
 */
export function getWordsByIds(ids: readonly unknown[]): Promise<Pick<WordRow, 'id' | 'lemma' | 'normalized_lemma'>[]> {
  return inBatches(distinct(ids), batch => cloud.rest(select('words', ['id', 'lemma', 'normalized_lemma']) + at`&id=in.(${batch})`))
}

export async function getRecentLearningRecords(userId: string, limit = 30): Promise<LearningRecord[]> {
  const student = textOf(userId)
  if (!student) return []
  const sessionIdentity = cloud.sessionIdentity()
  // `|| 30` catches 0 and NaN before the range of 1 to 30 is applied: 0 gives 30, -5 gives 1 and
  // 200 gives 30.
  const parameters = { p_student_id: student, p_limit: Math.min(30, Math.max(1, limit || 30)) }
  const records = await cloud.rpc<LearningRecord[]>('get_student_recent_learning_records', parameters, { sessionIdentity })
  // A single row of somebody else rejects the whole answer instead of being filtered out. An empty
  // array passes, because `every` holds for it.
  if (Array.isArray(records) && records.every(record => record?.user_id === student)) return records
  throw new AppError('学生答题记录作用域校验失败，请返回后重试', { code: 'STUDENT_SCOPE_MISMATCH' })
}

type Period = [startAt: number | string | Date, endAt: number | string | Date]
type OfLearner = CallOptions & { userId?: string }

/** Reads rows of a learner's period; without `userId` the signed-in user's. */
async function periodReader([startAt, endAt]: Period, { userId, ...options }: OfLearner) {
  const start = new Date(startAt)
  const end = new Date(endAt)
  // The negated `<` also refuses unreadable dates: their time is NaN, and a comparison with NaN is
  // false. Equal moments are refused too, since such a period would contain nothing.
  if (!(start.getTime() < end.getTime())) throw new AppError('学习记录日期范围无效')
  const sessionIdentity = options.sessionIdentity ?? cloud.sessionIdentity()
  const user = await cloud.getUser(sessionIdentity)
  // The account may have changed while `getUser` was waiting, so this comes before the user is
  // looked at.
  cloud.assertSessionIdentity(sessionIdentity)
  if (!user) throw new AppError('请重新登录')
  // An id from the caller must have the form of a UUID, 8-4-4-4-12 hexadecimal digits in either
  // case. An empty one isn't an error and falls back to the signed-in user below.
  if (userId && !/^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i.test(userId)) throw new AppError('学习记录账号无效')
  const owner = userId || user.id
  const read = <Row>(table: string, columns: string[], time: string, filters: string, key: string) => {
    // The start belongs to the period and the end doesn't, so an answer on the border of two
    // neighbouring periods is counted once. `key` settles the order of rows with the same time,
    // which paging needs.
    const period = at`&user_id=eq.${owner}&${time}=gte.${start}&${time}=lt.${end}&order=${time},${key}`
    return cloud.pagedRest<Row>(select(table, columns) + period + filters, 500, { ...options, sessionIdentity })
  }
  /** Answers, by what was asked. */
  async function events(filter: string): Promise<LearningHistory['events']> {
    // The three tables differ in the column that names the item, and only unmatched entries have
    // the merge columns. Voided answers are left out whatever the caller's filter is.
    const answers = <Row>(table: string, key: string, ...more: string[]) =>
      read<Row>(table, ['event_id', key, 'mode', 'created_at', ...more], 'created_at', `&${filter}&voided_at=is.null`, 'event_id')
    type Events = LearningHistory['events']
    const [words, phrases, unmatched] = await Promise.all([
      answers<Events['words'][number]>('learning_events', 'word_id'),
      answers<Events['phrases'][number]>('phrase_learning_events', 'phrase_id'),
      answers<Events['unmatched'][number]>('user_unmatched_learning_events', 'user_entry_id', 'merged_word_id', 'merged_phrase_id'),
    ])
    return { words, phrases, unmatched }
  }
  // `assertCurrent` is handed over and not called here, because the caller's reads only start once
  // it has this object.
  return { read, events, assertCurrent: () => cloud.assertSessionIdentity(sessionIdentity) }
}

export async function getLearningHistoryByPeriod(...[startAt, endAt, options = {}]: [...Period, OfLearner?]): Promise<LearningHistory> {
  const { read, events, assertCurrent } = await periodReader([startAt, endAt], options)
  // Rows whose `first_studied_at` is null drop out by themselves, since a comparison with null
  // doesn't hold in SQL.
  const firstStudied = <Row>(table: string, key: string, ...more: string[]) =>
    read<Row>(table, [key, 'first_studied_at', ...more], 'first_studied_at', '', key)
  type First = LearningHistory['firstStudied']
  const merged = ['merged_at', 'merged_to_word_id', 'merged_to_phrase_id']
  // If one of the four reads fails, the whole call fails, so a caller doesn't mistake part of a
  // history for all of it.
  const [words, phrases, unmatched, reviews] = await Promise.all([
    firstStudied<First['words'][number]>('user_word_progress', 'word_id'),
    firstStudied<First['phrases'][number]>('user_phrase_progress', 'phrase_id'),
    firstStudied<First['unmatched'][number]>('user_unmatched_word_progress', 'user_entry_id', ...merged),
    events('mode=in.(review,weak)'),
  ])
  assertCurrent()
  return { firstStudied: { words, phrases, unmatched }, events: reviews }
}

/** What was answered wrongly at first. */
export async function getWrongAnswersByPeriod(
  ...[startAt, endAt, options = {}]: [...Period, OfLearner?]
): Promise<LearningHistory['events']> {
  const { events, assertCurrent } = await periodReader([startAt, endAt], options)
  const wrong = await events('first_attempt_correct=eq.false')
  assertCurrent()
  return wrong
}

export async function getContentMarks(userId: string, options: CallOptions = {}): Promise<rows.ContentMarks> {
  if (!userId) return noMarks()
  const sessionIdentity = options.sessionIdentity ?? cloud.sessionIdentity()
  // `mark` is a sample row whose keys are the columns to read. `upsertContentMarks` takes its
  // columns from the same samples, so a field added there is both read and written.
  const read = <Row>(table: string, mark: object, key: string) =>
    cloud.pagedRest<Row>(select(table, ['user_id', ...Object.keys(mark)]) + at`&user_id=eq.${userId}&order=${key}`, 500, {
      sessionIdentity,
    })
  const [words, phrases, unmatched] = await Promise.all([
    read<rows.ContentMarks['words'][number]>('user_word_marks', rows.wordMark, 'word_id'),
    read<rows.ContentMarks['phrases'][number]>('user_phrase_marks', rows.phraseMark, 'phrase_id'),
    read<rows.ContentMarks['unmatched'][number]>('user_unmatched_marks', rows.unmatchedMark, 'user_entry_id').catch(error => {
      // A 404 counts as a backend without this table, and the marks of words and phrases still
      // come through. Other errors go on, because an empty list would look like a learner without
      // marks.
      if (errorStatus(error) === 404) return []
      throw error
    }),
  ])
  return { words, phrases, unmatched }
}

export async function getOwnContentMarks(): Promise<rows.ContentMarks> {
  const { user, identity: sessionIdentity } = await cloud.learningWriteContext()
  if (!user) return noMarks()
  return getContentMarks(user.id, { sessionIdentity }).catch(error => {
    // A 404 for the word or phrase table isn't caught in `getContentMarks` and ends up here, where
    // it gives no marks at all.
    if (errorStatus(error) === 404) return noMarks()
    throw error
  })
}

export async function upsertContentMarks(
  words: readonly (typeof rows.wordMark)[],
  phrases: readonly (typeof rows.phraseMark)[],
  unmatched: readonly (typeof rows.unmatchedMark)[],
  options?: WriteOptions,
) {
  const { user, identity: sessionIdentity } = await cloud.learningWriteContext(options)
  if (!user) return
  // `user_id` is added after `known` has picked the columns, so it is the signed-in user's
  // whatever the mark holds. An empty list sends no request.
  const write = async (table: string, key: string, mark: object, marks: readonly object[]) => {
    if (!marks.length) return
    const body = marks.map(row => ({ ...known(Object.keys(mark), row), user_id: user.id }))
    await cloud.rest(at`${table}?on_conflict=user_id,${key}`, { method: 'POST', prefer: MERGE, body, sessionIdentity })
  }
  // One after the other: when a write fails, the later tables stay untouched and the earlier ones
  // keep what they got. The caller can send everything again, since rows merge on user and item.
  await write('user_word_marks', 'word_id', rows.wordMark, words)
  await write('user_phrase_marks', 'phrase_id', rows.phraseMark, phrases)
  await write('user_unmatched_marks', 'user_entry_id', rows.unmatchedMark, unmatched)
}
