import { AppError } from '../../cloud/errors.ts'
import { getUserWordbooks, type UserWordbook } from '../../cloud/wordbooks.ts'
import { ownStudy } from '../../core/borrowed.ts'
import { pinAccount } from '../../core/pin.ts'
import { changeSettings } from '../../core/settings/settings.ts'
import { state } from '../../core/state.ts'
import { saveState } from '../../core/store/save.ts'
import { change } from '../../engine/change.ts'
import { timestampOf } from '../../engine/study-day.ts'
import { wordbookAssignmentState } from '../../learning/assignment.ts'
import {
  clearActiveUserWordbookStudy,
  currentStudyContextKey,
  hasActiveUserWordbookStudy,
  isBookInHand,
  wordbookKey,
} from '../../learning/current-book.ts'
import { dropStudySession } from '../../learning/drop-session.ts'
import { loadLibrary } from '../book.ts'
import { restoreActiveUserWordbookLibrary } from './active-wordbook.ts'
import { userWordbookRevisionId } from './user-wordbooks.ts'
import { loadRevision } from './wordbook-items.ts'

/** Opening users' word books: every device goes on with the one that was opened last. `givesWay` says when a teacher's comes in its place. */

/** Why a book can't be studied now; empty when it can. */
function studyObstacle({ archived_at, assignment }: UserWordbook): string {
  if (!assignment) return archived_at ? '词书已归档，只保留既有布置与学习历史' : ''
  if (wordbookAssignmentState(assignment).canStudy) return ''
  return assignment.status === 'cancelled' ? '任务已取消' : '任务尚未开始'
}

/**
 * Opens a user's word book, as one of its revisions has it: it is the one in study then, if that is still wanted when its content is here.
 * Without it everything stays as it is.
 */
export async function activateUserWordbookStudy(book: UserWordbook, wanted = () => true): Promise<void> {
  if (!(await takeUp(book, wanted))) return
  changeSettings({ wordbookInStudy: wordbookKey(book) })
  saveState()
}

/** True when the book is in study. */
async function takeUp(book: UserWordbook, wanted: () => boolean): Promise<boolean> {
  const obstacle = studyObstacle(book)
  if (obstacle) throw new AppError(obstacle)
  const revisionId = userWordbookRevisionId(book)
  if (!revisionId) throw new AppError('词书版本不可用')
  const account = pinAccount()
  // The old book stays in use until the new one is here.
  await loadRevision(book.id, revisionId, book.revision?.item_count)
  if (!account() || !wanted()) return false
  const before = { ...state.library }
  change(state.library, {
    activeUserWordbookId: book.id,
    activeUserRevisionId: revisionId,
    activeUserWordbookTitle: book.title,
    activeUserOwnerId: state.cloudProfile?.id ?? null,
    activeUserWordbookSourceOwnerId: book.owner_id,
    activeUserWordbookAudience: book.audience,
    activeUserAssignment: book.assignment ?? null,
  })
  try {
    await restoreActiveUserWordbookLibrary()
  } catch (error) {
    if (account()) {
      change(state.library, before)
      void loadLibrary(true).catch(() => {})
    }
    throw error
  }
  if (!account()) return false
  // Who has begun to study it meanwhile goes on, and so does whatever has the study screen.
  const study = ownStudy()
  if (study.session?.studyContextKey !== currentStudyContextKey()) dropStudySession(study)
  change(state.quick, { search: '', page: 0, ...(before.activeUserWordbookId !== book.id && { filter: 'all' }) })
  return true
}

/** Takes up what was opened on another device. A book that is gone since, or may not be studied any more, leaves the official one. */
export async function followOpenedWordbook(): Promise<void> {
  const [account, key] = [pinAccount(), state.settings.wordbookInStudy]
  // Who has begun to study meanwhile, or opened another one, goes on with that.
  const current = () => account() && state.settings.wordbookInStudy === key && !isBookInHand()
  const shelves = key ? await Promise.all((['assigned', 'mine', 'teacher'] as const).map(scope => getUserWordbooks(scope))) : []
  const book = shelves.flat().find(found => wordbookKey(found) === key && !studyObstacle(found))
  if (!current()) return
  if (book) {
    await takeUp(book, current)
    return
  }
  if (key) changeSettings({ wordbookInStudy: '' })
  if (!hasActiveUserWordbookStudy()) return
  clearActiveUserWordbookStudy()
  state.library.contentType = 'word'
  dropStudySession()
  saveState()
}

const givenNow = async () => (await getUserWordbooks('assigned')).filter(({ assignment }) => wordbookAssignmentState(assignment).taskActive)

/** Who studies phrases on this device goes back to the word book that was opened last, if a teacher asks for anything. */
export async function leavePhraseBook(hasTask: boolean): Promise<void> {
  if (hasTask || (await givenNow()).length > 0) await followOpenedWordbook()
}

/** Opens what the teacher wants done first, of all that was given at a time that leads before the book in study. */
export async function openGivenWordbook(leads: (givenAt: number) => boolean): Promise<void> {
  const key = state.settings.wordbookInStudy
  const asked = (await givenNow()).flatMap(book => {
    const givenAt = timestampOf(book.assignment?.created_at)
    return wordbookKey(book) !== key && leads(givenAt) ? { book, givenAt, last: book.assignment?.due_date ?? '9999' } : []
  })
  const [first] = asked.sort((a, b) => a.last.localeCompare(b.last) || a.givenAt - b.givenAt)
  // Who has chosen another book meanwhile, also an official one, stays with that.
  const wanted = () => state.settings.wordbookInStudy === key && !isBookInHand() && leads(first.givenAt)
  if (first) await activateUserWordbookStudy(first.book, wanted)
}
