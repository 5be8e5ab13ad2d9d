import { cloud } from './cloud.ts'
import { AppError } from './errors.ts'
import { at, distinct, inBatches, KEEP_FIRST, known, MERGE_AND_TELL, select, type WriteOptions } from './rest.ts'
import * as rows from './rows.ts'
import { withKnownColumns } from './schema.ts'
import type { CallOptions } from './session.ts'

export interface ReadingCompletion {
  /** SHA-256 of what was read, in hexadecimal digits. */
  reading_key: string
  completed_at: string
}

const isReadingKey = (key: unknown) => typeof key === 'string' && /^[0-9a-f]{64}$/.test(key)

const SETTINGS = ['user_id', ...Object.keys(rows.settings)]
const SHORTCUTS = 'home_shortcut_order'
/** Columns that were added together, newest first. */
const LATER_SETTINGS = [
  [SHORTCUTS],
  ['item_study_tab_order', 'detail_read_aloud_mode'],
  ['wordbook_prompt'],
  ['theme_key', 'theme_version', 'review_history_days'],
  ['font_scale_version'],
  ['study_font_level', 'selected_book_code', 'sequence_mode'],
]

/** An older backend's row lacks the newer columns. */
export async function getSettingsForUser(userId: string, options: CallOptions = {}): Promise<rows.Remote<rows.CloudSettingsRow> | null> {
  const sessionIdentity = options.sessionIdentity ?? cloud.sessionIdentity()
  const found = await withKnownColumns(SETTINGS, LATER_SETTINGS, columns =>
    cloud.rest<rows.Remote<rows.CloudSettingsRow>[]>(select('user_settings', columns) + at`&user_id=eq.${userId}`, { sessionIdentity }),
  )
  return found[0] ?? null
}

export async function getOwnSettings() {
  const { user, identity: sessionIdentity } = await cloud.learningWriteContext()
  return user ? getSettingsForUser(user.id, { sessionIdentity }) : null
}

/** Tells whether the order of the home shortcuts was stored, when the row has it. The backend passes over a row older than its own. */
export async function upsertSettings(
  row: Partial<rows.CloudSettingsRow>,
  options?: WriteOptions,
): Promise<{ homeShortcutOrderSaved: boolean } | undefined> {
  const { user, identity: sessionIdentity } = await cloud.learningWriteContext(options)
  if (!user) return undefined
  const homeShortcutOrderSaved = await withKnownColumns(SETTINGS, LATER_SETTINGS, async columns => {
    const body = [known(columns, { ...row, user_id: user.id })]
    const path = 'user_settings?on_conflict=user_id&select=user_id'
    const stored = await cloud.rest<object[]>(path, { method: 'POST', prefer: MERGE_AND_TELL, body, sessionIdentity })
    return columns.includes(SHORTCUTS) && stored.length > 0
  })
  return SHORTCUTS in row ? { homeShortcutOrderSaved } : undefined
}

/** Which of these texts have been read to their end. */
export async function getArticleReadingProgress(keys: readonly string[], options: CallOptions = {}): Promise<ReadingCompletion[]> {
  if (!Array.isArray(keys) || !keys.every(isReadingKey)) throw new AppError('章节标识无效')
  const sessionIdentity = options.sessionIdentity ?? cloud.sessionIdentity()
  cloud.assertSessionIdentity(sessionIdentity)
  const { userId } = sessionIdentity
  if (!userId) throw new AppError('请先登录')
  return inBatches(distinct(keys), batch => {
    const path = select('article_reading_progress', ['reading_key', 'completed_at'])
    const chosen = at`&user_id=eq.${userId}&reading_key=in.(${batch})&order=reading_key`
    return cloud.pagedRest<ReadingCompletion>(path + chosen, 100, { ...options, sessionIdentity })
  })
}

/** The first completion stays. */
export async function completeArticleReadingProgress(completions: readonly ReadingCompletion[], options?: WriteOptions) {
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
