/*
 * Draws the part of a word book's page on which its teacher arranges work, and carries out the
 * buttons for assigning, dictation and a new version. The markup is empty for a book that isn't
 * the signed-in teacher's own. The commands don't get the book from the button: they go by
 * openedWordbook, the record of the page that is open, and openBook checks ownership and archiving
 * again before a revision or a paper is begun.
 */
import type { TeacherWordbookAssignment, UserWordbook } from '../cloud/wordbooks.ts'
import type { Command } from '../core/commands.ts'
import { html, type Markup } from '../core/markup.ts'
import { toast } from '../core/page/display.ts'
import { navigateTo } from '../core/page/navigate.ts'
import { icon } from '../core/page/room-icons.ts'
import { pinPage } from '../core/pin.ts'
import { canManageTeacherContent } from '../core/routes.ts'
import { signedInId } from '../core/state.ts'
import { setTeacherDictationSource } from '../dictation/source.ts'
import { wordbookAssignmentState } from '../learning/assignment.ts'
import { beginNextVersion } from '../library/import/begin-wordbook.ts'
import { restoreImportDrafts } from '../library/import/import-draft.ts'
import { selectedUserWordbook } from '../library/own/user-wordbooks.ts'
import { openedWordbook } from '../library/own/wordbook-items.ts'
import { showTeacherAssignmentForm } from './assign.ts'
import { keepTeacherContentFresh, teacherContent, teacherContentError, withoutReplaced } from './content.ts'

/** What a teacher does with an own word book, on the book's page. */

const isOwn = ({ audience, owner_id }: Pick<UserWordbook, 'audience' | 'owner_id'>) =>
  canManageTeacherContent() && audience === 'teacher' && owner_id === signedInId()

/** Who was given the book, and how far they are; empty for any other book. */
export function teacherWordbookManagementMarkup(book: UserWordbook): Markup | false {
  if (!isOwn(book)) return false
  keepTeacherContentFresh()
  // Content may not be there yet; then the count is left out and no assignments are listed.
  const content = teacherContent()
  const given = withoutReplaced(content?.wordbooks.find(({ id }) => id === book.id)?.assignments ?? [])
  // Cancelled ones stay in the list but not in the count: 3 given, 1 of them cancelled, show 2.
  const standing = given.filter(({ status }) => status !== 'cancelled').length
  return html`<section class="card arrangement"><p class="head"><b>教学安排</b>${content && html`<span>${standing} 个布置</span>`}</p>
    ${
      book.archived_at
        ? html`<p class="note">词书已归档，只保留既有布置、学习结果和取消入口。</p>`
        : html`<p class="actions"><button class="button primary" type="button" data-action="assign-teacher-wordbook">布置给学生</button>
            <button class="button secondary" type="button" data-action="dictation-from-teacher-wordbook">生成默写卷</button>
            <button class="button secondary" type="button" data-action="revise-teacher-wordbook">创建新版本</button></p>`
    }
    ${
      teacherContentError &&
      html`<p class="notice error" role="alert">${icon('alert', 'small')}<span>${teacherContentError}</span>
        <button class="button text compact" type="button" data-action="retry-teacher-content">重试</button></p>`
    }
    ${
      given.length > 0 &&
      html`<details><summary>查看布置与学习进度${icon('down', 'small')}</summary>
        <ul class="given">${given.map(assignmentMarkup)}</ul></details>`
    }</section>`
}

/**
 * One entry of the list; a cancelled assignment keeps its figures but has no button to cancel it.
 */
function assignmentMarkup(assignment: TeacherWordbookAssignment): Markup {
  const { id, student_name, version_no, status, learned_count, total_count, mastered_count } = assignment
  const { label, dailyNewWords } = wordbookAssignmentState(assignment)
  return html`<li class="row"><span>${student_name || '学生'}</span>${
    status !== 'cancelled' &&
    html`<button class="icon-button" type="button" data-cancel-wordbook-assignment="${id}" aria-label="取消布置给${student_name || '学生'}">取消布置</button>`
  }<small><span>v${version_no}</span> · <span>${label}</span> · <span>每日 ${dailyNewWords} 词</span></small>
    <small><span>已学 ${learned_count} / ${total_count}</span> · <span>掌握 ${mastered_count}</span></small></li>`
}

/** The book whose page is open, if the teacher may change it. */
function openBook(refusal: string): UserWordbook | null {
  const { book } = openedWordbook
  // No book, or one of somebody else, ends in silence, while an archived one says why with the
  // refusal.
  if (!book || !isOwn(book)) return null
  // Fields of the selected book win over those of the opened one, so its archived_at decides if it
  // has one.
  const shown = { ...book, ...selectedUserWordbook() }
  if (shown.archived_at) toast(refusal)
  return shown.archived_at ? null : shown
}

/** Opens the book's entries as they are, links and full documents included, to be changed and saved as the next revision. */
async function showTeacherWordbookRevision() {
  const current = pinPage()
  // The teacher may leave while drafts are restored, so the page is checked after the wait, and
  // the book is looked up only then.
  await restoreImportDrafts()
  const book = current() && openBook('归档词书不能创建新版本')
  if (!book) return
  await beginNextVersion(book)
}

/** Takes the book's entries to where papers are made. */
function prepareTeacherWordbookDictation() {
  const book = openBook('归档词书不能生成新试卷')
  if (!book) return
  const { revisionId, items } = openedWordbook
  if (items.length === 0) return toast('当前词书没有可出题的词条')
  const { id: wordbookId, title, revision } = book
  // A book without a revision counts as version 1.
  const versionNo = revision?.version_no ?? 1
  // The list is copied, so that later changes to the opened book's array don't reach the paper;
  // the entries themselves are shared. The source is set before the page changes, for the export
  // page to find.
  setTeacherDictationSource({ ownerId: signedInId(), wordbookId, revisionId, versionNo, title: title || '教师词书', items: [...items] })
  navigateTo('export')
}

/**
 * The selectors have to match the data-action values in the markup above.
 */
export const wordbookCommands: Command[] = [
  { on: '[data-action="dictation-from-teacher-wordbook"]', run: prepareTeacherWordbookDictation },
  { on: '[data-action="assign-teacher-wordbook"]', run: () => showTeacherAssignmentForm('wordbook', openedWordbook.book?.id ?? '') },
  { on: '[data-action="revise-teacher-wordbook"]', run: showTeacherWordbookRevision },
]
