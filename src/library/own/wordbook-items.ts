import { AppError } from '../../cloud/errors.ts'
import {
  getUserWordbookItems,
  getUserWordbooks,
  type ItemCorrection,
  type UserWordbook,
  type WordbookItemRow,
  type WordbookPage,
} from '../../cloud/wordbooks.ts'
import { failureText, inTime } from '../../core/failure.ts'
import { render } from '../../core/page/render.ts'
import { latest, pinAccount } from '../../core/pin.ts'
import { row } from '../../core/routes.ts'
import { onLearningReset, signedInId, state } from '../../core/state.ts'
import { changeContent, forget, isFresh, type LoadedContent, load, ownedKey, peek } from '../../core/store/content-cache.ts'
import type { CompleteEntry } from '../../engine/complete-vocabulary.ts'
import type { StudyItem } from '../../engine/types.ts'
import { wordbookAssignmentState } from '../../learning/assignment.ts'
import { rememberStudyItem } from '../../learning/item-cache.ts'
import { getRichRevision } from '../../private_library/rich-documents.ts'
import { readCompleteEntries } from '../import/complete-document.ts'
import { normalizeWordbookItems } from './revision-items.ts'
import { readOwn, userWordbookRevisionId } from './user-wordbooks.ts'

// A revision and its copy on the device

/** All there is of a revision. */
export interface RevisionContent {
  wordbook: WordbookPage['wordbook']
  rows: readonly WordbookItemRow[]
  /** Those of its full document, in the order of the rows. */
  completeEntries: readonly CompleteEntry[] | null
}

export const revisionKey = (revisionId: string) => ownedKey(state.cloudProfile?.id ?? '', `revision:${revisionId}`)

async function fetchRevision(wordbookId: string, revisionId: string, expected?: number): Promise<RevisionContent> {
  const page = await inTime(signal => getUserWordbookItems(wordbookId, { revisionId, expected, signal }))
  // No revision is empty: some network has answered in the backend's place.
  if (!page?.items.length) throw new AppError('词书内容读取失败')
  const { wordbook, items: rows } = page
  if (!rows.some(item => item.source_metadata.complete_schema)) return { wordbook, rows, completeEntries: null }
  const completeEntries = readCompleteEntries(await getRichRevision(revisionId))
  if (!completeEntries) throw new AppError('完整词条资料暂不可用，请重试')
  return { wordbook, rows, completeEntries }
}

/**
 * The device's copy at once, with the backend's answer behind it; without a copy that answer. `expected`: the entries, if that is known.
 * `ttl`: a copy that is younger will do.
 */
export const loadRevision = (wordbookId: string, revisionId: string, expected?: number, ttl = 0): Promise<LoadedContent<RevisionContent>> =>
  load(revisionKey(revisionId), () => fetchRevision(wordbookId, revisionId, expected), { force: ttl === 0, ttl })

export const readRevisionCopy = async (revisionId: string): Promise<RevisionContent | null> =>
  (await peek<RevisionContent>(revisionKey(revisionId)))?.data ?? null

/** Of each word book the revision that holds now: the newest of an own one, and of a teacher's the one that was given last. */
export type Revisions = Readonly<Record<string, string | undefined>>

async function readPresentRevisions(): Promise<Revisions> {
  const [own, assigned] = await Promise.all([readOwn(), getUserWordbooks('assigned')])
  const given = assigned.filter(({ assignment }) => wordbookAssignmentState(assignment).canStudy)
  return Object.fromEntries([...own, ...given.reverse()].map(book => [book.id, userWordbookRevisionId(book)]))
}

const presentKey = () => ownedKey(signedInId(), 'present-revisions')

/** As the backend has them, or had them a minute ago; fails when it can't be asked. */
export async function presentRevisions(): Promise<Revisions> {
  const lately = { ttl: 60_000 }
  const { record, refresh } = await load(presentKey(), readPresentRevisions, lately)
  const present = (await refresh) ?? record
  // After a failure nobody asks for a while, and the device's record is as old as it is.
  if (!isFresh(present, lately)) throw new AppError('词书列表读取失败')
  return present.data
}

/** As the device knows them: another one may have made a newer revision since. */
export const knownRevisions = async (): Promise<Revisions> => (await peek<Revisions>(presentKey()))?.data ?? {}

/** For a book that was deleted, or may not be read any more. */
export const forgetRevision = (revisionId: string) => forget(revisionKey(revisionId))

/** Takes a correction over into the device's copy. */
export const correctRevisionCopy = (revisionId: string, revisionItemId: string, correction: ItemCorrection) =>
  changeContent<RevisionContent>(revisionKey(revisionId), content => ({
    ...content,
    rows: content.rows.map(item => {
      if (item.revision_item_id !== revisionItemId || item.correction_count > correction.correction_no) return item
      const { correction_no: correction_count, ...corrected } = correction
      return { ...item, ...corrected, correction_count }
    }),
  }))

export function userWordbookItems({ wordbook, rows, completeEntries }: RevisionContent): StudyItem[] {
  const [{ revision_id: revisionId }] = rows
  const book = {
    userWordbookOwnerId: wordbook.owner_id,
    userWordbookAudience: wordbook.audience,
    userWordbookTitle: wordbook.title,
  }
  return normalizeWordbookItems(rows, { wordbookId: wordbook.id, revisionId, completeEntries }).map(item => ({ ...item, ...book }))
}

// The book whose page is open

interface OpenedWordbook {
  book: UserWordbook | null
  revisionId: string
  status: 'idle' | 'loading' | 'ready' | 'error'
  items: readonly StudyItem[]
  /** Why there are no items, or that these are only the device's copy. */
  error: string
}
const closed = (): OpenedWordbook => ({ book: null, revisionId: '', status: 'idle', items: [], error: '' })

export let openedWordbook = closed()
const newest = latest()
onLearningReset(() => {
  newest()
  openedWordbook = closed()
})

/** Changes what the open page shows. */
export function setOpenedWordbook(change: Partial<OpenedWordbook>) {
  openedWordbook = { ...openedWordbook, ...change }
  if (row(state.route).room === 'library') render()
}

/** Reads a book for its page, unless it is there. `force`: asks the backend anew. Never fails: the page tells how it went. */
export async function loadUserWordbookDetails(book: UserWordbook, force = false): Promise<void> {
  const revisionId = userWordbookRevisionId(book)
  const same = openedWordbook.book?.id === book.id && openedWordbook.revisionId === revisionId
  if (same && !force && ['loading', 'ready'].includes(openedWordbook.status)) return
  const [account, mine] = [pinAccount(), newest()]
  const current = () => account() && mine()
  if (!revisionId) return setOpenedWordbook({ ...closed(), book, status: 'error', error: '词书版本不可用' })
  const show = (content: RevisionContent) => {
    const items = userWordbookItems(content)
    for (const item of items) rememberStudyItem(item)
    setOpenedWordbook({ book: { ...book, ...content.wordbook }, status: 'ready', items, error: '' })
  }
  setOpenedWordbook(same && openedWordbook.status === 'ready' ? { error: '' } : { ...closed(), book, revisionId, status: 'loading' })
  try {
    const { record, refresh } = await loadRevision(book.id, revisionId, book.revision?.item_count)
    if (!current()) return
    show(record.data)
    const newer = await refresh
    if (newer && current()) show(newer.data)
  } catch (error) {
    if (!current()) return
    if (openedWordbook.status === 'ready') setOpenedWordbook({ error: '当前显示本机缓存' })
    else setOpenedWordbook({ status: 'error', error: failureText(error, '词书内容读取失败') })
  }
}
