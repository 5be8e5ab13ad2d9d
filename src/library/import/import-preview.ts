/*
 * Draws the entries of the current draft as editable rows and writes each correction straight into
 * that draft. The form is built first with empty holders, which are then filled with the unread
 * lines, the rows and the counts. A row is tied to its entry by position alone, so the list on the
 * page and `items` must stay in step. A handler made by `editing` finds the entry, changes it,
 * checks whether its link still holds and refreshes what depends on it. The draft needs at least
 * one entry before the sheet is drawn.
 */
import type { MatchStatus } from '../../cloud/wordbooks.ts'
import type { Command } from '../../core/commands.ts'
import { html, type Markup, put } from '../../core/markup.ts'
import { toast } from '../../core/page/display.ts'
import type { CompleteEntry } from '../../engine/complete-vocabulary.ts'
import { normalizeVocabularyDisplay, normalizeVocabularyText } from '../../engine/spelling.ts'
import { isLemma, renameCompleteEntry } from '../own/corrected-entry.ts'
import { changeCompleteField, changeCompleteList, completePreviewEditorMarkup } from '../own/entry-editor.ts'
import { wordbookDraft } from './import-draft.ts'
import { checkLink, type ImportEntry, isDoubtful, isMisspelt, linkOf, takeCompleteEntry } from './import-entry.ts'
import { drawRows, footMarkup, openImportSheet, placeOf } from './import-sheet.ts'
import { linkCorrected } from './official-matches.ts'
import { meaningInOneLine } from './pasted-list.ts'
import { lexicalTypeOf, MAX_HEADWORD, MAX_MEANING } from './vocabulary-rows.ts'

/**
 * The type asks for a label for each status, but savedEntry casts its status from a stored item,
 * hence the fallback in the lookup below.
 */
const MATCH_LABELS: Record<MatchStatus, string> = {
  exact: '精确匹配',
  inflection: '词形匹配',
  variant: '拼写变体',
  phrase: '词组匹配',
  manual: '手动确认',
  unmatched: '保留为用户词条',
}
/** How an entry was linked to official content. */
export const userWordbookPreviewMatchLabel = (status: MatchStatus): string => MATCH_LABELS[status] ?? '已匹配'

/** What becomes of a teacher's book that students have already. */
export const revisionNote = html`<p class="note">保存为新版本，已布置给学生的旧版本保持不变。</p>`

/**
 * Gives the draft's own array, so a splice on it changes the draft. It is asked anew each time
 * because `items` may be replaced as a whole.
 */
const items = () => wordbookDraft()?.items ?? []

// The sheet

/** Shows what the draft has become, so that every entry can be changed before it is saved. */
export function showUserWordbookPreview() {
  const { title, targetWordbookId } = wordbookDraft()!
  const form = openImportSheet(
    targetWordbookId ? '创建词书新版本' : '导入预览',
    html`<form class="import" id="userWordbookPreviewForm">
      <p class="note"></p>
      ${targetWordbookId && revisionNote}
      <div class="body form">
        <label>词书名称<input class="field" name="title" required maxlength="120" value="${title}"></label>
        <div class="unread"></div>
        <ol></ol>
      </div>
      ${footMarkup({ action: 'edit-user-wordbook-import', label: '返回修改' }, '确认并保存')}
    </form>`,
  )
  drawUnread(form)
  drawEntries(form)
  // A browser can't point at a field that is hidden in a closed block.
  form.addEventListener('invalid', ({ target }) => (target as Element).closest('details')?.setAttribute('open', ''), true)
}

/** Lines that couldn't be read stay above the entries until they are mended or dismissed. */
export function drawUnread(form: HTMLFormElement) {
  const { unread = [] } = wordbookDraft()!
  // The whole block is drawn anew because `data-unread` holds a line's index, and indexes shift
  // when a line goes. The button for all lines appears from two lines on.
  put(
    form.querySelector('.unread')!,
    html`${
      unread.length > 0 &&
      html`<p class="note">${unread.length} 行没有读懂：改好后加入，或忽略。
        ${unread.length > 1 && html`<button class="button text compact" type="button" data-action="dismiss-unread-lines">全部忽略</button>`}</p>`
    }
      ${unread.map(
        ({ source, message }, i) => html`<div data-unread="${i}">
          <input class="field" aria-label="没有读懂的内容" maxlength="${MAX_HEADWORD + MAX_MEANING}" value="${source}">
          <small>${message}</small>
          <button class="button text compact" type="button" data-action="take-unread-line">加入</button>
          <button class="button text compact" type="button" data-action="dismiss-unread-line">忽略</button></div>`,
      )}`,
  )
}

/** Draws every entry anew. */
export function drawEntries(form: HTMLFormElement) {
  // The first entry decides the layout for the whole list, so the list must not be empty here.
  const full = Boolean(items()[0].completeEntry)
  drawRows(form.querySelector('ol')!, {
    count: () => items().length,
    className: full ? 'entry lines full' : 'entry lines',
    first: full ? 1 : 10,
    // Reads the entry at the time of the call, so a row that is filled later, after a deletion,
    // still gets the right entry and number.
    markup: at => entryMarkup(items()[at], at),
  })
  showCount(form)
}

/** Brings an entry before the reader, at the first of its fields that has to be filled in. */
export function pointAtEntry(form: HTMLFormElement, at: number) {
  const row = form.querySelectorAll('ol > li')[at]
  if (!row) return
  // A row may still be empty; its fields must exist before the browser can point at one.
  if (!row.firstChild) put(row, entryMarkup(items()[at], at))
  row.scrollIntoView({ block: 'center' })
  form.reportValidity()
}

/** What is to be checked, and of which entries. */
const DOUBTS = { 释义: isDoubtful, 拼写: isMisspelt }

function showCount(form: Element) {
  const matched = items().filter(linkOf).length
  // Takes the first `.note` in the form. The revision note and the unread lines use the same
  // class, so the paragraph for the counts must stay ahead of them.
  put(
    form.querySelector('.note')!,
    html`<span>${items().length} 个词条 · ${matched} 个已匹配</span>
      ${Object.entries(DOUBTS).map(([name, isDoubtful]) => {
        const count = items().filter(isDoubtful).length
        return (
          count > 0 &&
          html`<button class="button text compact" type="button" data-action="show-doubtful-entry" data-doubt="${name}">${count} 个${name}待核对</button>`
        )
      })}`,
  )
}

/** The next entry whose meaning may be another word's, or whose word may be misspelt. */
function showDoubtful(button: HTMLElement) {
  const isDoubtful = DOUBTS[button.dataset.doubt as keyof typeof DOUBTS]
  const form = button.closest('form')!
  const rows = [...form.querySelectorAll('ol > li')]
  const after = rows.findIndex(row => row.matches('.shown'))
  // Looks behind the row marked `shown`, then from the top again. With doubtful entries at 2 and
  // 7, a click at 2 leads to 7 and the next one back to 2. With no mark `after` is -1, so the
  // search starts at 0.
  const next = items().findIndex((entry, at) => at > after && isDoubtful(entry))
  const at = next < 0 ? items().findIndex(isDoubtful) : next
  rows[after]?.classList.remove('shown')
  rows[at]?.classList.add('shown')
  pointAtEntry(form, at)
}

/**
 * The paragraph with number and delete button must stay the first element, because deleteEntry
 * renumbers through it. A full entry shows its meaning as plain text, since that is derived from
 * its senses; a simple one has a field for it.
 */
function entryMarkup(entry: ImportEntry, at: number): Markup {
  const { inputText, meaningZh, completeEntry } = entry
  return html`<p class="side"><span>${at + 1}</span><button class="icon-button" type="button" data-action="delete-user-wordbook-preview"
      aria-label="删除第 ${at + 1} 个词条">删除</button></p>
    <label><span>英文</span><input class="field" lang="en" data-user-wordbook-english required maxlength="${MAX_HEADWORD}"
      spellcheck="false" autocapitalize="none" autocorrect="off" value="${inputText}"></label>
    ${
      completeEntry
        ? html`<p class="line"><span>中文释义</span><span class="field" data-user-wordbook-meaning-summary>${meaningZh}</span></p>
          <details class="whole" open>${completePreviewEditorMarkup(completeEntry)}</details>`
        : html`<label><span>中文释义</span><input class="field" data-user-wordbook-meaning required maxlength="${MAX_MEANING}" value="${meaningInOneLine(meaningZh)}"></label>`
    }
    <label><span>关联方式</span><select class="field" data-user-wordbook-match ${!entry.asFound && html`disabled`}>${choicesMarkup(entry)}</select></label>
    <p class="result">${resultMarkup(entry)}</p>`
}

function choicesMarkup(entry: ImportEntry): Markup {
  // linkOf returns the very object from `candidates`, so comparing by identity finds the selected
  // option. Option values are indexes into that array, with -1 for no link, just as `choice` has
  // them.
  const chosen = linkOf(entry)
  return html`${entry.candidates.map(
    (candidate, i) =>
      html`<option value="${i}" ${candidate === chosen && html`selected`}>${candidate.displayText || '官方词条'} · ${userWordbookPreviewMatchLabel(candidate.matchStatus)}</option>`,
  )}
    <option value="-1" ${!chosen && html`selected`}>保留为用户词条 · ${entry.completeEntry ? '使用完整资料' : '暂无详细资料'}</option>`
}

function resultMarkup(entry: ImportEntry): Markup {
  const link = linkOf(entry)
  const target = link ? link.displayText || '官方词条' : '未匹配'
  // `link!` holds because isDoubtful is true only if a linked candidate has a meaning to compare.
  return html`官方目标：<b>${target}</b>；用户释义：<b>${entry.meaningZh || '暂无释义'}</b>
    ${isDoubtful(entry) && html`<em>与官方释义“${meaningInOneLine(link!.meaningZh)}”不同，请核对</em>`}
    ${isMisspelt(entry) && html`<em>词库中没有“${entry.misspelt}”，请核对拼写</em>`}`
}

// Corrections. The draft has them at once.

type Field = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement

/** Changes the entry of a row as its field says, and shows what follows from it. */
function editing(change: (entry: ImportEntry, value: string, field: Field) => void) {
  return (element: HTMLElement) => {
    const field = element as Field
    const row = field.closest('.entry')!
    const entry = items()[placeOf(row)]
    // The change comes first, then the check, then the drawing, each relying on the one before.
    // Typing “abandom” over “abandon” suspends the link and disables the select; typing the old
    // word again brings the link back, since `choice` was kept.
    change(entry, field.value, field)
    checkLink(entry)
    refreshEntry(row, entry)
  }
}

/** Full entries that are being renamed, and whether their lemma goes with them: halfway, both may look the same. */
const renamed = new WeakMap<CompleteEntry, boolean>()

function rename(entry: ImportEntry, value: string, field: Field) {
  const { completeEntry } = entry
  if (completeEntry) {
    // Decided at the first keystroke and kept until leaveEnglish forgets it, so one renaming
    // treats the lemma the same way throughout.
    const withLemma = renamed.get(completeEntry) ?? isLemma(completeEntry)
    renamed.set(completeEntry, withLemma)
    renameCompleteEntry(completeEntry, value, withLemma)
    takeCompleteEntry(entry)
    // refreshEntry doesn't touch the editor's fields, so the lemma shown there is brought up to
    // date here.
    const lemma = field.closest('.entry')?.querySelector<HTMLInputElement>('[data-complete-preview-field="lemma"]')
    if (lemma) lemma.value = completeEntry.lemma
  } else {
    entry.inputText = normalizeVocabularyDisplay(value)
    entry.normalizedText = normalizeVocabularyText(value)
    // Follows from the normalized text, so it has to be set after it.
    entry.lexicalType = lexicalTypeOf(entry.normalizedText)
  }
}

/** A corrected word may be an official one. */
async function leaveEnglish(field: HTMLElement) {
  const row = field.closest('.entry')!
  const entry = items()[placeOf(row)]
  if (entry.completeEntry) renamed.delete(entry.completeEntry)
  // The texts are those for which the link was found, perhaps because they were typed back, so no
  // new search is needed.
  if (entry.asFound) return
  await linkCorrected([entry])
  // During the search the word may have been changed again or the row removed; then the result
  // isn't drawn.
  if (!entry.asFound || !row.isConnected) return
  // The options have to be redrawn before refreshEntry selects one by its value, as the candidates
  // may be new.
  put(row.querySelector('[data-user-wordbook-match]')!, choicesMarkup(entry))
  refreshEntry(row, entry)
}

/**
 * Updates only what follows from an entry and leaves the text fields alone, so that the cursor
 * stays where somebody is typing.
 */
function refreshEntry(row: Element, entry: ImportEntry) {
  const choice = row.querySelector<HTMLSelectElement>('[data-user-wordbook-match]')!
  choice.value = String(linkOf(entry) ? entry.choice : -1)
  choice.disabled = !entry.asFound
  const summary = row.querySelector('[data-user-wordbook-meaning-summary]')
  if (summary) summary.textContent = entry.meaningZh
  put(row.querySelector('.result')!, resultMarkup(entry))
  showCount(row.closest('form')!)
}

function deleteEntry(button: HTMLElement) {
  // An empty list would make showImportDraft take the draft for one that hasn't been matched.
  if (items().length === 1) return toast('至少保留一个词条')
  const row = button.closest('.entry')!
  // Read before the row is removed, because afterwards it has neither a form nor a parent.
  const [at, form, list] = [placeOf(row), row.closest('form')!, row.parentElement!]
  items().splice(at, 1)
  row.remove()
  // Only rows from the gap on change their number: after deleting the third of five, `at` is 2 and
  // the last two become 3 and 4. Rows not yet filled are skipped and get their number when they
  // are drawn.
  for (let i = at; i < list.children.length; i++) {
    const [number, remove] = list.children[i].firstElementChild?.children ?? []
    if (!number) continue
    number.textContent = String(i + 1)
    remove.setAttribute('aria-label', `删除第 ${i + 1} 个词条`)
  }
  showCount(form)
  // Focus goes to the row that moved up, or to the new last one: deleting the fifth of five gives
  // min(4, 3) = 3.
  list.children[Math.min(at, list.children.length - 1)].querySelector('button')?.focus({ preventScroll: true })
}

function changeList(button: HTMLElement) {
  const { completePreviewList: list = '', completePreviewRemove: remove } = button.dataset
  const row = button.closest('.entry')!
  const entry = items()[placeOf(row)]
  const whole = entry.completeEntry!
  // Without a remove index the list grows, otherwise that item goes. A returned text is a refusal,
  // shown before anything is redrawn.
  const refusal = changeCompleteList(whole, list, remove === undefined ? undefined : Number(remove))
  if (refusal) return toast(refusal)
  takeCompleteEntry(entry)
  const block = row.querySelector('details')!
  put(block, completePreviewEditorMarkup(whole))
  refreshEntry(row, entry)
  // On with what was added, or with the list.
  const buttons = [...block.querySelectorAll<HTMLElement>(`[data-complete-preview-list="${list}"]`)]
  const grow = buttons.find(({ dataset }) => !dataset.completePreviewRemove)
  // The list has a remove button for each item and one to add, so the last item's index is the
  // number of buttons less two: three items make four buttons and index 2. The closing dot keeps
  // item 1 from matching item 10.
  const added = block.querySelector<HTMLElement>(`[data-complete-preview-field^="${list}.${buttons.length - 2}."]`)
  ;(remove === undefined ? added : grow)?.focus()
}

export const previewCommands: Command[] = [
  { on: '[data-action="delete-user-wordbook-preview"]', run: deleteEntry },
  { on: '[data-action="change-complete-preview-list"]', run: changeList },
  { on: '[data-action="show-doubtful-entry"]', run: showDoubtful },
]
export const previewInputs: Command[] = [
  {
    on: '#userWordbookPreviewForm [name="title"]',
    // The title belongs to no row, so it doesn't go through `editing`.
    run(field) {
      wordbookDraft()!.title = (field as HTMLInputElement).value
    },
  },
  { on: '[data-user-wordbook-english]', run: editing(rename) },
  {
    on: '[data-user-wordbook-meaning]',
    run: editing((entry, value) => {
      entry.meaningZh = value.trim()
    }),
  },
  {
    on: '[data-complete-preview-field]',
    run: editing((entry, value, { dataset }) => {
      // The full entry is changed first and the row's texts are then derived from it, so a new
      // lemma can suspend the link too.
      changeCompleteField(entry.completeEntry!, dataset.completePreviewField!, value)
      takeCompleteEntry(entry)
    }),
  },
]
export const previewChanges: Command[] = [
  { on: '[data-user-wordbook-english]', run: leaveEnglish },
  {
    on: '[data-user-wordbook-match]',
    run: editing((entry, value) => {
      // Choosing -1 unlinks the entry but leaves its candidates, so the choice can be taken back.
      entry.choice = Number(value)
    }),
  },
]
