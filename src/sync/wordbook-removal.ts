import { AppError } from '../cloud/errors.ts'
import { archiveUserWordbook, type UserWordbook } from '../cloud/wordbooks.ts'
import type { Command } from '../core/commands.ts'
import { failureText } from '../core/failure.ts'
import { busyButton } from '../core/forms.ts'
import { html } from '../core/markup.ts'
import { cancelButton, closeDialog, openDialog, pinDialog } from '../core/page/dialogs.ts'
import { toast } from '../core/page/display.ts'
import { navigateTo } from '../core/page/navigate.ts'
import { pinAccount } from '../core/pin.ts'
import { canManageTeacherContent, ownWordbookLabel } from '../core/routes.ts'
import { state } from '../core/state.ts'
import { saveState } from '../core/store/save.ts'
import { clearActiveUserWordbookStudy } from '../learning/current-book.ts'
import { dropStudySession } from '../learning/drop-session.ts'
import { loadLibrary } from '../library/book.ts'
import { loadUserWordbookCatalog, selectedUserWordbook } from '../library/own/user-wordbooks.ts'
import { forgetRevision, openedWordbook } from '../library/own/wordbook-items.ts'
import { deleteUserWordbook } from '../private_library/rich-documents.ts'
import { sendBefore } from './flush.ts'
import { reconcileCloudLearningHistoryReset } from './history-reset.ts'

/** Archives a learner's own word book, or deletes it for good. */

/** Asks first. The sheet keeps its book, whatever the page under it shows by then. */
function ask(verb: string, action: string, consequence: (book: UserWordbook) => string) {
  const book = selectedUserWordbook() ?? openedWordbook.book
  if (!book) return
  openDialog(
    `${verb}“${book.title || '未命名词书'}”？`,
    html`<p class="note">${consequence(book)}</p>
      <div class="actions">
        ${cancelButton}
        <button class="button primary danger" type="button" data-action="${action}" data-wordbook-id="${book.id}">确认${verb}</button>
      </div>`,
  )
}

export const afterArchiving = ({ audience }: Pick<UserWordbook, 'audience'>) =>
  audience === 'teacher' && canManageTeacherContent()
    ? '归档后不能再布置、创建新版本或生成试卷；已有布置、学习结果和学习历史会保留。'
    : `归档后不再显示在“${ownWordbookLabel()}”，已有学习历史会保留。`

export const afterDeleting = ({ audience }: Pick<UserWordbook, 'audience'>) =>
  `词书、全部版本和能确定来源的关联学习记录将永久删除，无法恢复。无法归属的旧统计会保留。其他自建或老师布置的词书里也有的词，学习记录会保留。${
    audience === 'teacher' ? '已布置的任务和关联默写试卷也会删除。' : ''
  }`

/** Runs `work` with its button disabled under another label. */
async function hold<T>(button: HTMLElement, label: string, work: () => Promise<T>): Promise<T> {
  const release = busyButton(button, label)
  try {
    return await work()
  } finally {
    release()
  }
}

/** From the page of the book that is gone. Who has left that meanwhile stays where they are. */
async function returnToBooks(button: HTMLElement, notice: string) {
  closeDialog(button)
  if (state.route === 'user-wordbook' && state.library.selectedUserWordbookId === button.dataset.wordbookId) {
    state.library.wordbookSection = 'personal'
    navigateTo('books', { recordParent: false })
  } else saveState()
  await loadUserWordbookCatalog(true)
  toast(notice)
}

async function archive(button: HTMLElement) {
  const [account, sheet] = [pinAccount(), pinDialog(button)]
  const current = () => account() && sheet()
  try {
    await hold(button, '正在归档...', () => archiveUserWordbook(button.dataset.wordbookId!))
    if (current()) await returnToBooks(button, '词书已归档，学习历史已保留')
  } catch (error) {
    if (current()) toast(`归档失败：${failureText(error, '请稍后重试')}`)
  }
}

// Deleting

/** What is left when the book is gone, but not everything went well. Deleting it once more does the rest. */
const RESTS = {
  records: { note: '词书已删除，学习记录刷新失败。请重试刷新。', label: '刷新记录' },
  cleanup: { note: '词书已删除，部分内容清理尚未完成。请重试完成清理。', label: '重试清理' },
}

/**
 * Deletes a book, and takes the learning history as the backend has it then. What was learned here must be there before: it would pass
 * for a part of the old history. `left` hears what is still to be done.
 */
export const deleteBook = (id: string, left: (rest: keyof typeof RESTS) => void = () => {}) =>
  sendBefore(async () => {
    const owner = String(state.cloudProfile?.id)
    const { cleanup_complete, revision_ids } = await deleteUserWordbook(id)
    left('records')
    for (const revision of revision_ids) void forgetRevision(revision)
    const studied = state.library.activeUserWordbookId === id
    if (studied) {
      clearActiveUserWordbookStudy()
      dropStudySession()
    }
    try {
      // Whoever asked for it a moment earlier may have got the old answer.
      if (!(await reconcileCloudLearningHistoryReset(owner))) await reconcileCloudLearningHistoryReset(owner)
    } finally {
      if (studied) loadLibrary(true).catch(error => console.warn('The chosen book could not be opened', error))
    }
    if (cleanup_complete) return
    left('cleanup')
    throw new AppError('部分内容清理尚未完成')
  })

let deleting = false

/** Goes on when the sheet is closed. */
async function remove(button: HTMLElement) {
  if (deleting) return
  deleting = true
  const current = pinAccount()
  let rest: keyof typeof RESTS | undefined
  try {
    await hold(button, '正在删除...', () => deleteBook(button.dataset.wordbookId!, left => (rest = left)))
    if (current()) await returnToBooks(button, '词书已删除')
  } catch (error) {
    if (!current()) return
    toast(`删除未完成：${failureText(error, '请稍后重试')}`)
    const note = button.closest('.sheet')?.querySelector('.note')
    if (!rest || !note) return
    note.textContent = RESTS[rest].note
    button.textContent = RESTS[rest].label
    button.classList.remove('danger')
  } finally {
    deleting = false
  }
}

export const removalCommands: Command[] = [
  {
    on: '[data-action="archive-user-wordbook"]',
    run: () => ask('归档', 'confirm-archive-user-wordbook', afterArchiving),
  },
  { on: '[data-action="confirm-archive-user-wordbook"]', run: archive },
  {
    on: '[data-action="delete-user-wordbook"]',
    run: () => ask('删除', 'confirm-delete-user-wordbook', afterDeleting),
  },
  { on: '[data-action="confirm-delete-user-wordbook"], [data-action="retry-delete-user-wordbook"]', run: remove },
]
