/*
 * Draws the dialogs for personal wordbooks and carries out what their buttons and name form ask
 * for. Buttons carry an action and a book id in their data attributes; the command tables at the
 * end lead a press back into this module, which reads the id from the button. Deleting, choosing
 * the default and adding a word run through `carryOut`, while creating and renaming go through
 * `runForm`. `waiting` holds the word being placed from the choosing sheet through to the form for
 * a new book, and is cleared on dismissal, success or an account switch.
 */
import type { AppError } from '../cloud/errors.ts'
import type { Command } from '../core/commands.ts'
import { failureText } from '../core/failure.ts'
import { refuseForm, runForm, typedIn } from '../core/forms.ts'
import { html, put } from '../core/markup.ts'
import { cancelButton, closeDialog, openDialog, pinDialog } from '../core/page/dialogs.ts'
import { toast } from '../core/page/display.ts'
import { showGuestLoginPrompt } from '../core/page/gate.ts'
import { icon } from '../core/page/icons.ts'
import { markBusy } from '../core/page/startup.ts'
import { patch } from '../core/patch.ts'
import { pinAccount } from '../core/pin.ts'
import { onAccountSwitch, state } from '../core/state.ts'
import {
  createPersonalWordbook,
  deletePersonalWordbook,
  type PersonalWordbook,
  personalWordbooks,
  renamePersonalWordbook,
  SAVE_UNCONFIRMED,
  setDefaultPersonalWordbook,
} from './books.ts'
import { getPersonalWordbookMemberships, getPersonalWordbooks } from './favourite-lists.ts'
import { leaveBook } from './favourites-page.ts'
import { addWordToPersonalWordbook } from './memberships.ts'
import { onLibraryChange } from './store.ts'
import { favoriteLibraryItem, type Keepable } from './target.ts'
import { personalWordbookById } from './wordbook-view.ts'

/** Does what a sheet's button says and closes the sheet. After a failure the button can be pressed again. */
async function carryOut(button: HTMLElement, failed: string, work: () => Promise<unknown>, done: () => unknown) {
  // The button itself may be drawn anew meanwhile.
  const sheet = button.closest('.sheet') ?? button
  // Both pins are taken before the work starts: after the wait they tell whether the account and
  // the dialog are still those of the press.
  const [account, dialog] = [pinAccount(), pinDialog(sheet)]
  const release = markBusy(button)
  try {
    await work()
    // After an account switch the result concerns somebody else's library, so nothing is closed or
    // announced.
    if (!account()) return
    // A sheet closed during the wait skips just this step; `done` still runs, so success is
    // reported either way.
    if (dialog()) closeDialog(sheet)
    done()
  } catch (error) {
    // Unlike success, a failure stays silent once the sheet is gone.
    if (account() && dialog()) toast(`${failed}：${failureText(error, '请稍后重试')}`)
  } finally {
    // Runs after the early return too, so the button doesn't stay busy.
    release()
  }
}

/**
 * Looks the book up at the moment of the press, so the sheet opens with its present name and
 * flags; undefined if the book is gone.
 */
const bookOf = ({ dataset }: HTMLElement) => personalWordbookById(dataset.wordbookId)

// A book's own sheets

const choice = (action: string, { id }: PersonalWordbook, label: string, look?: string) =>
  html`<button ${look && html`class="${look}"`} type="button" data-action="${action}" data-wordbook-id="${id}">${label}</button>`

/**
 * The flags decide the buttons: a default system book gets both notes and no button, an ordinary
 * one gets no note and all three.
 */
function showPersonalWordbookActions(book: PersonalWordbook) {
  openDialog(
    book.name,
    html`${book.is_default && html`<p class="note">当前默认收藏单词本</p>`}
      ${book.is_system && html`<p class="note">系统单词本不可删除</p>`}
      <div class="choices">
        ${!book.is_default && choice('set-default-personal-wordbook', book, '设为默认收藏单词本')}
        ${!book.is_system && choice('rename-personal-wordbook', book, '重命名')}
        ${!book.is_system && choice('confirm-delete-personal-wordbook', book, '删除单词本', 'danger')}
      </div>`,
  )
}

function showPersonalWordbookExportActions({ id, name }: PersonalWordbook) {
  // Hides the outer `choice` within this function, because these buttons also need `data-room` and
  // an arrow.
  const choice = (action: string, label: string) =>
    html`<button type="button" data-room="dictation" data-action="${action}" data-wordbook-id="${id}">${label}${icon('next')}</button>`
  openDialog(
    '导出',
    html`<p class="note">${name}</p>
      <div class="choices">
        ${choice('create-wordbook-from-personal-wordbook', '生成自建词书')}${choice('dictation-from-personal-wordbook', '默写')}
      </div>`,
  )
}

/**
 * Deletion takes two presses: the first action leads here, and the button drawn here carries the
 * one that deletes.
 */
function showDeletePersonalWordbookConfirmation(book: PersonalWordbook) {
  openDialog(
    `删除“${book.name}”`,
    html`<p class="note">只删除这个单词本及其中的收录关系，不会删除学习记录。此操作不可撤销。</p>
      <div class="actions">
        ${choice('delete-personal-wordbook', book, '确认删除', 'button primary danger')}
        ${cancelButton}
      </div>`,
  )
}

function deleteBook(button: HTMLElement) {
  const { wordbookId = '' } = button.dataset
  return carryOut(
    button,
    '删除失败',
    () => deletePersonalWordbook(wordbookId),
    () => {
      // Checked after the deletion, not at the press: whoever has moved to another page or book
      // meanwhile stays there.
      if (state.route === 'favorite-wordbook' && state.ui.personalWordbookId === wordbookId) leaveBook()
      toast('单词本已删除，学习记录已保留')
    },
  )
}

const makeDefault = (button: HTMLElement) =>
  carryOut(
    button,
    '设置失败',
    () => setDefaultPersonalWordbook(button.dataset.wordbookId ?? ''),
    () => toast('默认收藏单词本已更新'),
  )

// A book's name

/** Gives a book another name, or makes a new one, which takes up the word that waits. */
function showPersonalWordbookEditor(book?: PersonalWordbook) {
  // The id on the form is what `saveName` goes by: with one it renames, without one it creates.
  // Dismissing the form drops the word, or a book created later would take it up.
  openDialog(
    book ? '重命名单词本' : '新建单词本',
    html`<form class="form" id="personalWordbookForm" data-wordbook-id="${book?.id}">
      <label>名称<input class="field" id="personalWordbookName" name="name" required maxlength="50" autocomplete="off" autofocus
        placeholder="例如：本周重点词" value="${book?.name}"></label>
      <button class="button primary">${book ? '保存名称' : '创建单词本'}</button>
    </form>`,
    { dismiss: forgetWord },
  )
}

async function saveName(form: HTMLFormElement) {
  const { wordbookId } = form.dataset
  const name = typedIn(form, 'name')
  // Taken before the wait, since `waiting` can be cleared while the book is being created.
  const word = waiting?.item
  let done = wordbookId ? '单词本名称已更新' : '单词本已创建'
  await runForm(form, {
    busy: wordbookId ? '保存中...' : '创建中...',
    // A rejected rename or creation ends in `failed` and keeps the form open for another try. A
    // word that can't be added merely lengthens the message, and the form closes as after a
    // success.
    async work() {
      if (wordbookId) return void (await renamePersonalWordbook(wordbookId, name))
      const book = await createPersonalWordbook(name)
      // The book is there, whatever becomes of the word: made once more, it would be refused.
      if (word)
        await addWordToPersonalWordbook(word, book.id).catch(error => {
          done += `，但收藏失败：${failureText(error, '请稍后重试')}`
        })
    },
    done() {
      forgetWord()
      closeDialog(form)
      toast(done)
    },
    failed(error) {
      // With this code it isn't known whether the name was saved, so the message neither blames
      // the name field nor speaks of a failure.
      const isUnsure = (error as AppError).code === SAVE_UNCONFIRMED
      const refusal = isUnsure ? {} : { field: 'name', what: wordbookId ? '重命名失败' : '创建失败' }
      refuseForm(form, failureText(error, '请稍后重试'), refusal)
    },
  })
}

// Which books hold a word

/** The word for which a book is being chosen, and the list in which that is done. */
let waiting: { item: Keepable; list: Element } | null = null
const forgetWord = () => {
  waiting = null
}
// Otherwise a word chosen under one account could land in a book of the next.
onAccountSwitch(forgetWord)

/** Offers the books into which a word can be put. */
export async function showAddToOtherPersonalWordbook(item: Keepable): Promise<void> {
  if (!state.cloudProfile) return showGuestLoginPrompt()
  const sheet = openDialog(
    '收藏到…',
    html`<p class="note subject" lang="en">${favoriteLibraryItem(item).display_text}</p>
      <div class="choices keep"><p class="muted" role="status">正在读取单词本…</p></div>`,
    { dismiss: forgetWord },
  )
  // This object also marks the opening of the sheet: opened again for the same word, it is a
  // different object, and the late answer of the first opening is ignored.
  const mine = { item, list: sheet.querySelector('.keep') as Element }
  waiting = mine
  // Books already at hand show at once; with none, the loading line stays while they are fetched.
  drawBooks()
  try {
    await getPersonalWordbooks()
    if (waiting === mine) drawBooks()
  } catch (error) {
    // Replaces the whole list, including books drawn before the request failed.
    if (waiting === mine) put(mine.list, html`<p class="notice error" role="alert">${failureText(error, '请稍后重试')}</p>`)
  }
}

function drawBooks() {
  const books = personalWordbooks()
  // `waiting` can outlast its list, so a list that has left the page isn't drawn.
  if (!waiting?.list.isConnected || books.length === 0) return
  const { item, list } = waiting
  const holding = getPersonalWordbookMemberships(item)
  // Books that hold the word are disabled. A count of 0 is shown as 0; the dash stands for null or
  // undefined.
  patch(
    list,
    html`${books.map(({ id, name, is_default, word_count }) => {
      const held = holding.includes(id)
      return html`<button type="button" data-action="add-word-to-personal-wordbook" data-wordbook-id="${id}" ${held && html`disabled`}>
        <span>${name}<small>${word_count ?? '—'} 个单词${is_default && ' · 默认'}</small></span>${held ? html`<i>已收藏</i>` : html`<b>加入</b>`}
      </button>`
    })}
    <button type="button" data-action="create-personal-wordbook" data-add-pending-word="true">＋ 新建单词本</button>`,
  )
}
// Registered once for good: with no word waiting, `drawBooks` returns at once.
for (const kind of ['favorite', 'book', 'defaultBook'] as const) onLibraryChange(kind, drawBooks)

function addWord(button: HTMLElement) {
  if (!waiting) return toast('当前单词已失效，请重新打开')
  const { item } = waiting
  return carryOut(
    button,
    '收藏失败',
    () => addWordToPersonalWordbook(item, button.dataset.wordbookId),
    () => {
      // Another word may have been chosen during the wait, and that one must stay.
      if (waiting?.item === item) forgetWord()
      toast('已加入单词本')
    },
  )
}

/**
 * Turns a function of a book into a button's handler; a press for a book that no longer exists
 * does nothing.
 */
const onBook = (run: (book: PersonalWordbook) => unknown) => (button: HTMLElement) => {
  const book = bookOf(button)
  return book && run(book)
}

export const wordbookSheetCommands: Command[] = [
  {
    on: '[data-action="create-personal-wordbook"]',
    run({ dataset }) {
      // Just the button in the choosing sheet has this mark. From elsewhere, a word left waiting
      // must not slip into the new book.
      if (dataset.addPendingWord !== 'true') forgetWord()
      showPersonalWordbookEditor()
    },
  },
  { on: '[data-action="personal-wordbook-actions"]', run: onBook(showPersonalWordbookActions) },
  { on: '[data-action="export-personal-wordbook"]', run: onBook(showPersonalWordbookExportActions) },
  { on: '[data-action="rename-personal-wordbook"]', run: onBook(showPersonalWordbookEditor) },
  { on: '[data-action="set-default-personal-wordbook"]', run: makeDefault },
  { on: '[data-action="confirm-delete-personal-wordbook"]', run: onBook(showDeletePersonalWordbookConfirmation) },
  { on: '[data-action="delete-personal-wordbook"]', run: deleteBook },
  { on: '[data-action="add-word-to-personal-wordbook"]', run: addWord },
]
export const wordbookSubmits: Command<SubmitEvent>[] = [{ on: '#personalWordbookForm', run: form => saveName(form as HTMLFormElement) }]
