import { AppError, errorStatus } from '../../cloud/errors.ts'
import { getUserWordbooks, type UserWordbook, type WordbookAssignment } from '../../cloud/wordbooks.ts'
import { learningCommitSettled } from '../../core/answer-lock.ts'
import { ownStudy, studyPreviewReturnStack } from '../../core/borrowed.ts'
import { failureText } from '../../core/failure.ts'
import { toast } from '../../core/page/display.ts'
import { navigateTo } from '../../core/page/navigate.ts'
import { render } from '../../core/page/render.ts'
import { pinAccount } from '../../core/pin.ts'
import { changeSettings } from '../../core/settings/settings.ts'
import { type StudyMode, state } from '../../core/state.ts'
import { saveState } from '../../core/store/save.ts'
import { change } from '../../engine/change.ts'
import { sessionRemaining } from '../../engine/session.ts'
import { wordbookAssignmentState } from '../../learning/assignment.ts'
import { BOOKS, clearActiveUserWordbookStudy, libraryStatus, setLibraryStatus } from '../../learning/current-book.ts'
import { dropStudySession } from '../../learning/drop-session.ts'
import { loadLibrary } from '../book.ts'
import { isShown, libraryLoad, setLibraryCacheState, showNoBook, showUserWordbook } from '../install.ts'
import { applyPublishedBookCatalog, loadPublishedBookCatalog } from '../official/catalogue.ts'
import { forgetRevision, loadRevision, type RevisionContent, readRevisionCopy, revisionKey, userWordbookItems } from './wordbook-items.ts'

/** The book may not be studied any more. */
const denied = (message: string) => new AppError(message, { code: 'WORDBOOK_DENIED', status: 403 })
const CANCELLED = '任务已取消'
/** An expired login, or a backend that is busy, says nothing about the book. */
const isDenied = (error: unknown) => [400, 403, 404].includes(errorStatus(error) ?? 0)

const mayStudy = () => {
  const { activeUserAssignment } = state.library
  return !activeUserAssignment || wordbookAssignmentState(activeUserAssignment).canStudy
}

/** Makes the book the one in use, unless just this is in use already: the learner may be about to answer. */
function show(content: RevisionContent, source: 'cached' | 'refreshing' | 'fresh') {
  const { library } = state
  const { title, owner_id, audience } = content.wordbook
  change(library, {
    activeUserWordbookTitle: title,
    activeUserWordbookSourceOwnerId: owner_id,
    activeUserWordbookAudience: audience,
  })
  const key = revisionKey(content.rows[0].revision_id)
  if (!showUserWordbook(key, JSON.stringify(content), () => userWordbookItems(content), source)) return
  // A running session takes over what has changed.
  state.ui.studyProgressRefreshRevision += 1
  render()
}

const ACROSS_BOOKS: readonly StudyMode[] = ['review', 'history', 'weak']

/** The chosen official book comes in place of one that may not be studied any more, as it would at the next start. */
async function leaveBook(revisionId: string, reason: string) {
  void forgetRevision(revisionId)
  clearActiveUserWordbookStudy()
  changeSettings({ wordbookInStudy: '' })
  const study = ownStudy()
  const { filter, session } = study
  // Nobody has asked for new words of that one, nor for more when all was done. What is due or weak is asked on, in whatever book it was learned.
  const goesOn = ACROSS_BOOKS.includes(filter) && (!session || sessionRemaining(session) > 0)
  dropStudySession(study)
  const loaded = loadLibrary(true).catch(error => console.warn('The chosen book could not be opened', error))
  const [over] = studyPreviewReturnStack
  if (!goesOn && over?.route === 'study') over.route = 'home'
  if (!goesOn && !over && state.route === 'study') navigateTo('home', { recordParent: false })
  saveState()
  toast(reason)
  await loaded
}

/** At start: shows the device's copy of the user's word book in study. False without one, or when it may not be studied today. */
export async function hydrateActiveUserWordbook(): Promise<boolean> {
  const revisionId = state.library.activeUserRevisionId
  const account = pinAccount()
  const copy = revisionId && mayStudy() ? await readRevisionCopy(revisionId) : null
  if (!copy || !account() || state.library.activeUserRevisionId !== revisionId) return false
  show(copy, 'cached')
  return true
}

/** The assignment as it is now. Fails when the teacher has taken the book back. */
async function refreshAssignment(current: () => boolean) {
  const { activeUserAssignment: before, activeUserWordbookId, activeUserRevisionId } = state.library
  if (!before) return
  const books = await getUserWordbooks('assigned')
  if (!current()) return
  const isIt = ({ id, assignment }: UserWordbook) =>
    id === activeUserWordbookId && assignment?.revision_id === activeUserRevisionId && assignment.id === before.id
  const assignment = books.find(isIt)?.assignment
  if (!assignment) throw denied(CANCELLED)
  const { canStudy, taskActive } = wordbookAssignmentState(assignment)
  if (!canStudy) throw denied('任务尚未开始')
  if (!taskActive && books.some(isGivenSince)) throw denied(CANCELLED)
  state.library.activeUserAssignment = assignment
  if (assignment.updated_at === before.updated_at) return
  // The teacher asks for another number of words, or until another day.
  saveState()
  render()
}

/** The teacher has given the book in study again since, mostly in its next version. */
function isGivenSince({ id, assignment }: UserWordbook) {
  const { activeUserWordbookId, activeUserAssignment: before } = state.library
  const isLater = Boolean(assignment && before && assignment.created_at > before.created_at)
  return isLater && id === activeUserWordbookId && wordbookAssignmentState(assignment).canStudy
}

async function givenInstead(): Promise<WordbookAssignment | null> {
  const books = state.library.activeUserAssignment ? await getUserWordbooks('assigned').catch(() => []) : []
  return books.find(isGivenSince)?.assignment ?? null
}

/** Another revision of the book takes the place of the one in study. What was begun with that goes on. */
async function changeRevision(next: string, activeUserAssignment: WordbookAssignment | null, current: () => boolean) {
  const { activeUserWordbookId: id, activeUserRevisionId: before } = state.library
  const { record, refresh } = await loadRevision(id!, next)
  const { data } = (await refresh) ?? record
  // Never while an answer is being stored.
  await learningCommitSettled()
  if (!current()) return
  change(state.library, { activeUserRevisionId: next, activeUserAssignment })
  if (activeUserAssignment) changeSettings({ wordbookInStudy: activeUserAssignment.id })
  show(data, 'fresh')
  saveState()
  if (before && before !== next) void forgetRevision(before)
}

/** An own book is studied as it was saved last, on whatever device. */
async function takeNewRevision({ wordbook }: RevisionContent, current: () => boolean) {
  const { activeUserAssignment: assignment, activeUserRevisionId: before } = state.library
  const { owner_id, current_revision_id: next } = wordbook
  if (!current() || assignment || owner_id !== state.cloudProfile?.id || !next || next === before) return
  await changeRevision(next, null, current)
}

/** For the names of the books that items were learned in, and that a teacher asks for. */
async function readOfficialBooks(current: () => boolean) {
  if (BOOKS.length > 0) return
  const published = await loadPublishedBookCatalog().catch(() => null)
  if (!published || !current()) return
  applyPublishedBookCatalog(published)
  render()
}

/**
 * Loads the user's word book in study: the device's copy at once, the backend's answer behind it. Fails when it can't be used: one that
 * may not be studied any more has given way to the chosen official one by then.
 */
export async function restoreActiveUserWordbookLibrary({ waitForRefresh = false } = {}): Promise<void> {
  const { activeUserWordbookId: wordbookId, activeUserRevisionId: revisionId } = state.library
  if (!wordbookId || !revisionId) return
  const [account, newest] = [pinAccount(), libraryLoad()]
  const current = () => account() && newest() && state.library.activeUserRevisionId === revisionId
  const key = revisionKey(revisionId)
  if (!isShown(key) && !(await hydrateActiveUserWordbook()) && current()) {
    setLibraryStatus('loading')
    render()
  }
  if (!current()) return

  async function update() {
    void readOfficialBooks(current)
    const [{ record, refresh }] = await Promise.all([loadRevision(wordbookId!, revisionId!), refreshAssignment(current)])
    if (!current()) return
    show(record.data, refresh ? 'refreshing' : 'fresh')
    const newer = await refresh
    if (newer && current()) show(newer.data, 'fresh')
    await takeNewRevision((newer ?? record).data, current)
  }
  const updated = update().catch(async error => {
    const given = isDenied(error) && (await givenInstead())
    if (given && current()) return changeRevision(given.revision_id, given, current)
    // Never while an answer is being stored.
    if (isDenied(error)) await learningCommitSettled()
    if (!current()) return
    if (isDenied(error)) await leaveBook(revisionId, failureText(error, state.library.activeUserAssignment ? CANCELLED : '词书已删除'))
    else if (isShown(key)) return setLibraryCacheState('offline')
    else {
      showNoBook(failureText(error, '词书加载失败'))
      saveState()
      render()
    }
    throw error
  })
  if (waitForRefresh || libraryStatus !== 'ready') return updated
  updated.catch(error => console.warn('The word book in study could not be refreshed', error))
}
