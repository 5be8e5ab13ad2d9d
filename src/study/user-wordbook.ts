import { AppError } from '../cloud/errors.ts'
import type { UserWordbook } from '../cloud/wordbooks.ts'
import type { Command } from '../core/commands.ts'
import { failureText } from '../core/failure.ts'
import { toast } from '../core/page/display.ts'
import { pinAccount, pinPage } from '../core/pin.ts'
import { state } from '../core/state.ts'
import { change } from '../engine/change.ts'
import { wordbookAssignmentState } from '../learning/assignment.ts'
import { dropStudySession } from '../learning/drop-session.ts'
import { loadLibrary } from '../library/book.ts'
import { restoreActiveUserWordbookLibrary } from '../library/own/active-wordbook.ts'
import { selectedUserWordbook, userWordbookRevisionId } from '../library/own/user-wordbooks.ts'
import { loadRevision, openedWordbook } from '../library/own/wordbook-items.ts'
import { beginStudySession } from './begin.ts'
import { openQuickStudy } from './preview.ts'
import { runStudyButton } from './start-commands.ts'

/** Why a book can't be studied now; empty when it can. */
function studyObstacle({ archived_at, assignment }: UserWordbook): string {
  if (!assignment) return archived_at ? '词书已归档，只保留既有布置与学习历史' : ''
  if (wordbookAssignmentState(assignment).canStudy) return ''
  return assignment.status === 'cancelled' ? '任务已取消' : '任务尚未开始'
}

/**
 * Makes a user's word book, as one of its revisions has it, the one in study, if that is still wanted when its content is here. Without it
 * everything stays as it is.
 */
export async function activateUserWordbookStudy(book: UserWordbook, wanted = () => true): Promise<void> {
  const obstacle = studyObstacle(book)
  if (obstacle) throw new AppError(obstacle)
  const revisionId = userWordbookRevisionId(book)
  if (!revisionId) throw new AppError('词书版本不可用')
  const account = pinAccount()
  // The old book stays in use until the new one is here.
  await loadRevision(book.id, revisionId, book.revision?.item_count)
  if (!account() || !wanted()) return
  const before = { ...state.library }
  change(state.library, {
    activeUserWordbookId: book.id,
    activeUserRevisionId: revisionId,
    activeUserWordbookTitle: book.title,
    activeUserOwnerId: state.cloudProfile?.id ?? null,
    activeUserWordbookSourceOwnerId: book.owner_id,
    activeUserWordbookAudience: book.audience,
    activeUserAssignment: book.assignment ?? null,
    selectedUserWordbookId: book.id,
    selectedUserRevisionId: revisionId,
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
  if (!account()) return
  dropStudySession()
  change(state.quick, { search: '', page: 0 })
}

// The book's page

/** Studies a user's word book from its page. */
export async function requestUserWordbookStudy(book: UserWordbook): Promise<void> {
  // Who has left the page meanwhile goes on with the old book.
  const current = pinPage()
  await activateUserWordbookStudy(book, current)
  if (current()) await beginStudySession('new')
}

const start = (button: HTMLElement) =>
  runStudyButton(button, async () => {
    const book = selectedUserWordbook() ?? openedWordbook.book
    try {
      if (book) await requestUserWordbookStudy(book)
    } catch (error) {
      toast(failureText(error, '词书学习启动失败'))
    }
  })

function openItem({ dataset }: HTMLElement) {
  const item = openedWordbook.items.find(({ revisionItemId }) => revisionItemId === dataset.revisionItemId)
  if (item) openQuickStudy(item, 'user-wordbook')
  else toast('词条已更新，请刷新后重试')
}

export const userWordbookStudyCommands: Command[] = [
  { on: '[data-action="start-user-wordbook-study"]', run: start },
  { on: '[data-action="open-user-wordbook-item"]', run: openItem },
]
