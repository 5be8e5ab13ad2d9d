/*
 * Takes the text of a word book, either pasted pairs or JSON, and turns it into entries. What is
 * typed, loaded from a file or chosen as a tab goes into the current draft, and the form is drawn
 * from that draft, so a redraw loses no text. Submitting parses the draft's text, matches it,
 * stores the entries in the draft and hands over to the preview; the way back writes the entries
 * out as text again. Whether `items` is empty decides which of the two sheets is shown. A draft
 * must be taken up before the handlers run, because they read it unconditionally.
 */
import { AppError } from '../../cloud/errors.ts'
import type { Command } from '../../core/commands.ts'
import { failureText } from '../../core/failure.ts'
import { readTextFile } from '../../core/files/open-file.ts'
import { pinForm, runForm, showStatus } from '../../core/forms.ts'
import { yieldStudyFeedbackFrame } from '../../core/idle.ts'
import { html, type Markup, put } from '../../core/markup.ts'
import { closeDialog } from '../../core/page/dialogs.ts'
import { toast } from '../../core/page/display.ts'
import { icon } from '../../core/page/room-icons.ts'
import { ownWordbookLabel } from '../../core/routes.ts'
import { change } from '../../engine/change.ts'
import { COMPLETE_VOCABULARY_MAX_BYTES, documentOf, parseCompleteVocabularyJson } from './complete-document.ts'
import {
  dropImportDraft,
  emptyDraft,
  type ImportMode,
  NOTHING,
  restoreImportDrafts,
  resumeDraft,
  takeDraft,
  type UserWordbookImportDraft,
  wordbookDraft,
} from './import-draft.ts'
import { importEntries } from './import-entry.ts'
import { revisionNote, showUserWordbookPreview } from './import-preview.ts'
import { CHANGED_MEANWHILE, footMarkup, issuesText, openImportSheet } from './import-sheet.ts'
import { prepareMaterial } from './material-reader.ts'
import { matchOfficialContent } from './official-matches.ts'
import { parsePastedVocabularyPairs, vocabularyText } from './pasted-list.ts'
import { CHINESE, MOST_ENTRIES } from './vocabulary-rows.ts'

/**
 * The tabs are drawn in the order of these keys, and each key is also the name under which
 * `rawByMode` keeps its text.
 */
const MODES: Record<ImportMode, { tab: string; label: string; placeholder: string }> = {
  simple: {
    tab: '英文＋释义',
    label: '英文＋中文释义',
    placeholder: '每行一个“英文 + 中文释义”\n例如：abandon 放弃\neconomic 经济的\ncarbon neutrality 碳中和',
  },
  complete: { tab: '完整词条', label: '完整词条 JSON', placeholder: '粘贴完整词条 JSON' },
}

/** Goes on with the book that was begun, or begins one. */
async function resumeUserWordbookImport() {
  // Has to finish first: resumeDraft looks only in memory, so without it a draft kept on the
  // device would be missed and an empty one put in its place.
  await restoreImportDrafts()
  if (!resumeDraft(NOTHING)) takeDraft(emptyDraft())
  showImportDraft()
}

/** Shows the word book that was taken up where its maker left it. */
export function showImportDraft() {
  if (wordbookDraft()!.items.length > 0) showUserWordbookPreview()
  else showUserWordbookComposer()
}

/** Shows it where its text is written. */
function showUserWordbookComposer() {
  const draft = wordbookDraft()!
  openImportSheet(
    draft.targetWordbookId ? '创建词书新版本' : `创建${ownWordbookLabel()}`,
    html`<form class="import" id="userWordbookComposerForm" data-import-mode="${draft.importMode}">${composerMarkup(draft, true)}</form>`,
  )
  // The sheet is already open and doesn't wait for this; a failure here is ignored.
  prepareMaterial().catch(() => {})
}

/**
 * `begins` is passed only when the sheet opens, so that the title takes the focus then but not
 * after a change of tab. HTML drops the line break right after the textarea's opening tag, so a
 * text that itself starts with an empty line keeps it.
 */
function composerMarkup({ importMode: mode, title, rawByMode, targetWordbookId }: UserWordbookImportDraft, begins = false): Markup {
  const { label, placeholder } = MODES[mode]
  return html`<button class="button text compact beside" type="button" data-action="open-wordbook-prompt">提示词</button>
    ${targetWordbookId && revisionNote}
    <div class="body form">
      <div class="segmented wide" role="tablist" aria-label="导入方式">${Object.entries(MODES).map(
        ([name, { tab }]) =>
          html`<button type="button" role="tab" aria-selected="${String(name === mode)}" data-wordbook-import-mode="${name}">${tab}</button>`,
      )}</div>
      <label>词书名称<input class="field" name="title" required maxlength="120" placeholder="例如：本周阅读生词" value="${title}" ${begins && html`autofocus`}></label>
      ${
        mode === 'complete' &&
        html`<button class="button secondary wide" type="button" data-action="choose-wordbook-json">${icon('import', 'small')}选择 JSON 文件</button>
          <input id="completeWordbookFile" type="file" accept=".json,application/json" aria-label="选择 JSON 文件" hidden>`
      }
      <label class="source">${label}<textarea class="field" name="source" rows="9" required spellcheck="false" placeholder="${placeholder}">
${rawByMode[mode]}</textarea></label>
    </div>
    ${footMarkup({ action: 'give-up-import', label: '取消' }, '预览匹配结果')}`
}

const composing = (inside: Element) => inside.closest<HTMLFormElement>('#userWordbookComposerForm')!
const fieldOf = (form: HTMLFormElement, name: string) => form.elements.namedItem(name) as HTMLInputElement

/**
 * Any named field other than the title counts as the text of the current mode, so a further named
 * field would need a branch of its own.
 */
function takeTyped(field: HTMLElement) {
  const { name, value } = field as HTMLInputElement
  const draft = wordbookDraft()!
  if (name === 'title') draft.title = value
  else draft.rawByMode[draft.importMode] = value
}

function chooseMode(tab: HTMLElement) {
  const form = composing(tab)
  const draft = wordbookDraft()!
  // Set before the markup is made, which reads the mode from the draft. The other mode's text
  // stays in `rawByMode` and is there again on switching back.
  draft.importMode = tab.dataset.wordbookImportMode as ImportMode
  form.dataset.importMode = draft.importMode
  put(form, composerMarkup(draft))
  form.querySelector<HTMLElement>('[aria-selected="true"]')?.focus()
}

async function readJsonFile(input: HTMLInputElement) {
  const file = input.files?.[0]
  // Emptied at once, so that choosing the same file again still fires a change event. `file` has
  // been taken out before.
  input.value = ''
  if (!file) return
  if (file.size > COMPLETE_VOCABULARY_MAX_BYTES) return toast('完整词条文件不能超过 5 MB')
  const form = composing(input)
  const current = pinForm(form)
  // Switching tabs redraws the form and takes this input out of the page, so a file that arrives
  // late can't land in the other mode's text.
  const here = () => current() && input.isConnected
  try {
    const text = await readTextFile(file)
    if (!here()) return
    const [title, source] = [fieldOf(form, 'title'), fieldOf(form, 'source')]
    source.value = text
    if (!title.value.trim()) title.value = parseCompleteVocabularyJson(text).title
    // Values set by script fire no input event, so the draft has to be told of both fields here.
    takeTyped(title)
    takeTyped(source)
    showStatus(form, 'JSON 已读取')
  } catch (error) {
    if (here()) toast(`文件读取失败：${failureText(error, '请重试')}`)
  }
}

/** Reads the text and finds official content for its entries. */
export async function previewUserWordbookImport(form: HTMLFormElement) {
  const draft = wordbookDraft()!
  const { importMode: mode, rawByMode } = draft
  // A copy of the text as submitted; `done` compares it with the draft, which may be edited during
  // the matching.
  const source = rawByMode[mode]
  if (!draft.title.trim()) return toast('请填写词书名称')
  await runForm(form, {
    busy: '正在匹配...',
    async work() {
      showStatus(form, '')
      await yieldStudyFeedbackFrame()
      // An opening brace followed by a quote, with or without a code fence before it, is taken for
      // JSON: ```json {"title" matches, abandon 放弃 doesn't.
      if (mode === 'simple' && /^\s*(?:```\w*\s*)?\{\s*"/.test(source)) throw new AppError('这是完整词条 JSON，请粘贴到“完整词条”里')
      const read = mode === 'complete' ? parseCompleteVocabularyJson : parsePastedVocabularyPairs
      const { items, errors } = read(source, mode === 'complete' ? {} : { maxItems: MOST_ENTRIES })
      const isWhole = mode === 'complete' || errors.some(({ lineNumber }) => lineNumber === 0)
      // Must come before the general check, which would also throw for an empty list but without
      // this hint. `source` is here the failed line, not the whole text.
      if (mode === 'simple' && !items.length && errors.some(({ source }) => !CHINESE.test(source)))
        throw new AppError('没有中文释义。只有英文的单词或文章，请用“材料导入”，会自动配上释义')
      if (!items.length || (errors.length && isWhole)) throw new AppError(issuesText(errors) || '请检查输入格式')
      return { matched: await matchOfficialContent(items), unread: errors }
    },
    done({ matched, unread }) {
      if (draft.importMode !== mode || rawByMode[mode] !== source) return showStatus(form, CHANGED_MEANWHILE)
      // Turns `said` round, from text to name, so that a parsed entry finds its origin again.
      // Where two share a text the later one wins; a new text gets undefined.
      const from = new Map([...draft.said].map(([name, { inputText }]) => [inputText, name]))
      const items = importEntries(matched).map(entry => ({ ...entry, from: from.get(entry.inputText) }))
      change(draft, { items, unread, sourceType: 'pasted_pairs' })
      showUserWordbookPreview()
    },
    failed: error => showStatus(form, failureText(error, '匹配失败，请稍后重试'), true),
  })
}

/** Makes a text of the entries again. */
function returnToUserWordbookComposer() {
  const draft = wordbookDraft()!
  const whole = documentOf(draft.title, draft.items)
  draft.importMode = whole ? 'complete' : 'simple'
  const written = draft.items.map(item => ({ lineNumber: item.lineNumber, source: vocabularyText([item]) }))
  const lines = [...written, ...(draft.unread ?? [])].sort((a, b) => a.lineNumber - b.lineNumber)
  draft.rawByMode[draft.importMode] = whole ? JSON.stringify(whole, null, 2) : lines.map(({ source }) => source).join('\n')
  // Comes last, since the text above is made from these lists. Empty `items` also make
  // showImportDraft open the composer again.
  change(draft, { items: [], unread: [] })
  showUserWordbookComposer()
}

export const composerCommands: Command[] = [
  { on: '[data-action="create-user-wordbook"]', run: resumeUserWordbookImport },
  { on: '[data-wordbook-import-mode]', run: chooseMode },
  {
    on: '[data-action="choose-wordbook-json"]',
    run: button => composing(button).querySelector<HTMLElement>('#completeWordbookFile')?.click(),
  },
  { on: '[data-action="edit-user-wordbook-import"]', run: returnToUserWordbookComposer },
  {
    on: '[data-action="give-up-import"]',
    // Two forms share this action, so the one around the button tells which draft goes.
    run(button) {
      dropImportDraft(button.closest('#materialImportForm') ? 'material' : 'wordbook')
      closeDialog(button)
    },
  },
]
export const composerInputs: Command[] = [{ on: '#userWordbookComposerForm [name]', run: takeTyped }]
export const composerChanges: Command[] = [{ on: '#completeWordbookFile', run: input => readJsonFile(input as HTMLInputElement) }]
export const composerSubmits: Command<SubmitEvent>[] = [
  { on: '#userWordbookComposerForm', run: form => previewUserWordbookImport(form as HTMLFormElement) },
]
