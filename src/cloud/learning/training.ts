import type { ReviewItem } from '../../engine/book-review.ts'
import type { ItemIdentityKey } from '../../engine/types.ts'
import { cloud } from '../cloud.ts'
import { AppError, sessionChangedError } from '../errors.ts'
import { at, known, select, type WriteOptions } from '../rest.ts'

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
