import type { ReviewItem } from '../engine/book-review.ts'
import type { ItemIdentityKey } from '../engine/types.ts'
import { cloud } from './cloud.ts'
import { AppError, sessionChangedError } from './errors.ts'
import { at, distinct, inBatches, KEEP_FIRST, known, select, type WriteOptions } from './rest.ts'
import { withKnownColumns } from './schema.ts'
import type { CallOptions } from './session.ts'

export interface ReadingCompletion {
  /** SHA-256 of what was read, in hexadecimal digits. */
  reading_key: string
  completed_at: string
}

const isReadingKey = (key: unknown) => typeof key === 'string' && /^[0-9a-f]{64}$/.test(key)

/** A person's settings; which columns there are is told where settings are described. */
export type SettingsRow = Record<string, unknown>

export async function getSettingsForUser(userId: string, options: CallOptions = {}): Promise<SettingsRow | null> {
  const sessionIdentity = options.sessionIdentity ?? cloud.sessionIdentity()
  const [found] = await cloud.rest<SettingsRow[]>(at`user_settings?select=*&user_id=eq.${userId}`, { sessionIdentity })
  return found ?? null
}

export async function getOwnSettings() {
  const { user, identity: sessionIdentity } = await cloud.learningWriteContext()
  return user ? getSettingsForUser(user.id, { sessionIdentity }) : null
}

/** Changes the columns that the row has. An older backend takes those that it knows. */
/** Gives the clocks that the backend has kept: it believes none that is ahead. */
export async function upsertSettings(row: SettingsRow, options?: WriteOptions): Promise<Record<string, number>> {
  const { user, identity: sessionIdentity } = await cloud.learningWriteContext(options)
  let clocks: Record<string, number> = {}
  if (!user) return clocks
  const names = Object.keys(row)
  const each = names.map(name => [name])
  await withKnownColumns(names, each, async columns => {
    const body = [{ ...known(columns, row), user_id: user.id }]
    const prefer = 'resolution=merge-duplicates,return=representation'
    const [stored] =
      (await cloud.rest<SettingsRow[]>('user_settings?on_conflict=user_id', { method: 'POST', prefer, body, sessionIdentity })) ?? []
    clocks = (stored?.changes ?? {}) as Record<string, number>
  })
  return clocks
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

// Listening and spelling

export type TrainingKind = 'listening' | 'dictation'
export interface TrainingProgressRow {
  user_id: string
  kind: TrainingKind
  payload: unknown
  revision: number
  updated_at: string
}

/** What other devices have saved since the revisions that this one knows. */
export async function getOwnAudioTrainingProgress(
  known: Partial<Record<TrainingKind, number>> = {},
  options?: WriteOptions,
): Promise<TrainingProgressRow[]> {
  const { user, identity: sessionIdentity } = await cloud.learningWriteContext(options)
  if (!user) return []
  const read = <Row>(columns: string[], kinds: string[]) =>
    cloud.rest<Row[]>(select('audio_training_progress', columns) + at`&user_id=eq.${user.id}&kind=in.(${kinds})&limit=2`, {
      ...options,
      sessionIdentity,
    })
  // The lists are long: only what is new is read whole.
  const there = await read<Pick<TrainingProgressRow, 'kind' | 'revision'>>(['kind', 'revision'], ['listening', 'dictation'])
  const newer = there.filter(({ kind, revision }) => revision > (known[kind] ?? 0)).map(({ kind }) => kind)
  return newer.length > 0 ? read(['user_id', 'kind', 'payload', 'revision', 'updated_at'], newer) : []
}

/** Fails with status 409 when another device has saved since `revision`. */
export async function saveAudioTrainingProgress(
  kind: TrainingKind,
  payload: unknown,
  revision: number,
  options?: WriteOptions,
): Promise<TrainingProgressRow> {
  const { user, identity: sessionIdentity } = await cloud.learningWriteContext(options)
  if (!user) throw new AppError('请先登录')
  const parameters = { p_kind: kind, p_payload: payload, p_expected_revision: revision }
  const saved = await cloud.rpc<TrainingProgressRow>('save_audio_training_progress', parameters, { sessionIdentity })
  const row = [saved].flat()[0]
  if (row?.user_id !== user.id || row.kind !== kind || !Number.isInteger(row.revision)) throw new AppError('训练进度保存回执无效')
  return row
}

// Rounds through a whole book

export interface BookReviewAnswer {
  event_id: string
  round_id: string
  content_key: ItemIdentityKey
  correct: boolean
  occurred_at: string
}
export interface PreparedRound {
  round: { id: string; started_at: string }
  /** The items that were answered. */
  item_overrides: ReviewItem[]
}

/** The learner's round of a book as it is now; a new one under `roundId` when there is none, or to begin again. */
export async function beginBookReview(
  scopeKey: string,
  title: string,
  itemKeys: readonly ItemIdentityKey[],
  roundId: string,
  restart = false,
  options?: WriteOptions,
): Promise<PreparedRound> {
  const { user, identity: sessionIdentity } = await cloud.learningWriteContext(options)
  if (!user) throw sessionChangedError()
  const parameters = { p_scope_key: scopeKey, p_book_title: title, p_items: itemKeys, p_round_id: roundId, p_restart: restart }
  return cloud.rpc('prepare_book_review_round', parameters, { sessionIdentity })
}

/** At most 100. One that comes twice counts once. */
export async function submitBookReviewAnswers(answers: readonly BookReviewAnswer[], options?: WriteOptions): Promise<void> {
  const { user, identity: sessionIdentity } = await cloud.learningWriteContext(options)
  if (!user) throw sessionChangedError()
  const columns = ['event_id', 'round_id', 'content_key', 'correct', 'occurred_at']
  const sent = answers.map(answer => known(columns, answer))
  await cloud.rpc('submit_book_review_answers', { p_answers: sent }, { sessionIdentity })
}
