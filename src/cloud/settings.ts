/*
 * Keeps two things per person in the backend: a row of settings, and the texts that were read to
 * their end. Reads work under the caller's session identity or the current one. Writes get the
 * user and the identity together from `learningWriteContext`, and every request passes that
 * identity on, so one call stays with one account. Reading progress is checked before anything is
 * sent, and goes out in batches.
 */
import { cloud } from './cloud.ts'
import { AppError } from './errors.ts'
import { at, distinct, inBatches, KEEP_FIRST, known, MERGE_AND_TELL, select, type WriteOptions } from './rest.ts'
import { withKnownColumns } from './schema.ts'
import type { CallOptions } from './session.ts'

export interface ReadingCompletion {
  /** SHA-256 of what was read, in hexadecimal digits. */
  reading_key: string
  completed_at: string
}

/**
 * Exactly 64 lower-case digits: a digest in upper case is refused, so one text can't be stored
 * under two spellings.
 */
const isReadingKey = (key: unknown) => typeof key === 'string' && /^[0-9a-f]{64}$/.test(key)

/** A person's settings; which columns there are is told where settings are described. */
export type SettingsRow = Record<string, unknown>

export async function getSettingsForUser(userId: string, options: CallOptions = {}): Promise<SettingsRow | null> {
  const sessionIdentity = options.sessionIdentity ?? cloud.sessionIdentity()
  const [found] = await cloud.rest<SettingsRow[]>(at`user_settings?select=*&user_id=eq.${userId}`, { sessionIdentity })
  // `upsertSettings` writes with `user_id` as the conflict key, so one row at most is expected; an
  // empty list gives null.
  return found ?? null
}

export async function getOwnSettings() {
  const { user, identity: sessionIdentity } = await cloud.learningWriteContext()
  return user ? getSettingsForUser(user.id, { sessionIdentity }) : null
}

/**
 * Changes the columns that the row has. An older backend takes those that it knows. Gives the clocks that the backend has kept: it believes
 * none that is ahead.
 */
export async function upsertSettings(row: SettingsRow, write?: WriteOptions): Promise<Record<string, number>> {
  const { user, identity: sessionIdentity } = await cloud.learningWriteContext(write)
  let clocks: Record<string, number> = {}
  if (!user) return clocks
  const names = Object.keys(row)
  const each = names.map(name => [name])
  await withKnownColumns(names, each, async columns => {
    // `user_id` comes after the spread: a `user_id` in `row` can't send the settings to somebody
    // else's row.
    const body = [{ ...known(columns, row), user_id: user.id }]
    const options = { method: 'POST', prefer: MERGE_AND_TELL, body, sessionIdentity } as const
    const [stored] = (await cloud.rest<SettingsRow[]>('user_settings?on_conflict=user_id', options)) ?? []
    // Replaced, not merged: if this callback runs again with other columns, the last answer
    // counts. Without `changes` the result is an empty object.
    clocks = (stored?.changes ?? {}) as Record<string, number>
  })
  return clocks
}

/** Which of these texts have been read to their end. */
export async function getArticleReadingProgress(keys: readonly string[], options: CallOptions = {}): Promise<ReadingCompletion[]> {
  if (!Array.isArray(keys) || !keys.every(isReadingKey)) throw new AppError('章节标识无效')
  const sessionIdentity = options.sessionIdentity ?? cloud.sessionIdentity()
  // The caller may have taken the identity before a wait; a stale one throws here, before its
  // `userId` gets into the query.
  cloud.assertSessionIdentity(sessionIdentity)
  const { userId } = sessionIdentity
  if (!userId) throw new AppError('请先登录')
  // Without `distinct` a repeated key could fall into two batches and its row come back twice. The
  // order by `reading_key` keeps pages steady, but holds only within a batch.
  return inBatches(distinct(keys), batch => {
    const path = select('article_reading_progress', ['reading_key', 'completed_at'])
    const chosen = at`&user_id=eq.${userId}&reading_key=in.(${batch})&order=reading_key`
    return cloud.pagedRest<ReadingCompletion>(path + chosen, 100, { ...options, sessionIdentity })
  })
}

/** The first completion stays. */
export async function completeArticleReadingProgress(completions: readonly ReadingCompletion[], options?: WriteOptions) {
  // `row?.` makes a null entry fail the check instead of raising a TypeError: the key is then
  // undefined and the date is never looked at.
  const valid = (row: ReadingCompletion) => isReadingKey(row?.reading_key) && !Number.isNaN(Date.parse(row.completed_at))
  if (!Array.isArray(completions) || !completions.every(valid)) throw new AppError('阅读记录无效')
  if (!completions.length) return
  const { user, identity: sessionIdentity } = await cloud.learningWriteContext(options)
  if (!user) throw new AppError('请先登录')
  await inBatches(completions, async batch => {
    const body = batch.map(row => ({
      user_id: user.id,
      reading_key: row.reading_key,
      completed_at: new Date(row.completed_at).toISOString(),
    }))
    const path = 'article_reading_progress?on_conflict=user_id,reading_key'
    await cloud.rest(path, { method: 'POST', prefer: KEEP_FIRST, body, sessionIdentity })
    return []
  })
}
