/*
 * Draws the sheet on which a reader ticks, corrects and titles the words found in a text, and
 * turns the ticked ones into a wordbook draft. The material draft from importDrafts() is the
 * shared state: inputs write into it at once, and counting and collecting read it rather than the
 * page. Submitting collects the entries, has them matched with official content, checks that they
 * are still what was asked for, then hands over a new draft and opens the preview. A material
 * draft must exist before the sheet is opened.
 */
import { AppError } from '../../cloud/errors.ts'
import type { WordbookSourceType } from '../../cloud/wordbooks.ts'
import type { Command } from '../../core/commands.ts'
import { failureText } from '../../core/failure.ts'
import { runForm, showStatus } from '../../core/forms.ts'
import { html, type Markup } from '../../core/markup.ts'
import { toast } from '../../core/page/display.ts'
import { normalizeVocabularyDisplay, normalizeVocabularyText } from '../../engine/spelling.ts'
import { emptyDraft, importDrafts, MATERIAL, type MaterialImportDraft, takeDraft } from './import-draft.ts'
import { importEntries } from './import-entry.ts'
import { showUserWordbookPreview } from './import-preview.ts'
import { CHANGED_MEANWHILE, drawRows, footMarkup, openImportSheet, placeOf } from './import-sheet.ts'
import type { MaterialCandidate } from './material-analysis.ts'
import type { LocalMatchType } from './material-match.ts'
import { matchOfficialContent } from './official-matches.ts'
import { meaningInOneLine } from './pasted-list.ts'
import { HEADWORD, lexicalTypeOf, MAX_HEADWORD, MAX_MEANING } from './vocabulary-rows.ts'

const SOURCES: Record<WordbookSourceType, { label: string; title: string }> = {
  pasted_pairs: { label: '本地材料', title: '材料生词' },
  article: { label: '粘贴文章', title: '粘贴文章生词' },
  txt: { label: 'TXT', title: 'TXT 生词' },
  text_pdf: { label: '文字 PDF', title: 'PDF 阅读生词' },
  image_ocr: { label: '图片 OCR', title: '图片阅读生词' },
  scan_pdf_ocr: { label: '扫描 PDF OCR', title: '扫描 PDF 生词' },
}
/**
 * Object.hasOwn ignores inherited keys, so a string such as "toString" is refused, which the `in`
 * operator would accept.
 */
export const isSourceType = (type: unknown): type is WordbookSourceType => typeof type === 'string' && Object.hasOwn(SOURCES, type)
export const materialSourceLabel = (type: WordbookSourceType) => SOURCES[type].label
export const materialDefaultTitle = (type: WordbookSourceType) => SOURCES[type].title

const KINDS: Record<LocalMatchType, string> = {
  exact: '官方词',
  inflection: '词形归并',
  variant: '拼写变体',
  phrase: '最长词组',
  ambiguous: '本地识别',
  unmatched: '未匹配',
}

/** What an entry takes over of the forms in which a word stood in the text. */
const [MOST_FORMS, LONGEST_FORM] = [8, 100]

/**
 * Reads the draft afresh on each call, and gives an empty list when there is none.
 */
const candidates = () => importDrafts().material?.candidates ?? []
const chosen = () => candidates().filter(({ selected }) => selected)

/** Lets the reader choose among the words that were found, and correct them. */
export function showMaterialCandidateReview() {
  const draft = importDrafts().material!
  const form = openImportSheet(
    '确认候选词',
    html`<form class="import" id="materialCandidateForm">
      <p class="note"><span>${materialSourceLabel(draft.sourceType)} · 共识别 ${draft.candidates.length} 个候选</span><b></b></p>
      <div class="body form">
        <label>词书名称<input class="field" name="title" required maxlength="120" value="${draft.title}"></label>
        <p class="tools"><button class="button text compact" type="button" data-action="material-select-all">全选</button>
          <button class="button text compact" type="button" data-action="material-select-none">清空</button><span>可改英文和中文释义</span></p>
        <ul></ul>
        <p class="note">功能词和没有释义的词默认未选。大小写、复数和时态已合并；最终只同步勾选的词条及频次，不同步材料原文。</p>
      </div>
      ${footMarkup({ action: 'back-to-material-import', label: '重新选择材料' }, '匹配所选词条')}
    </form>`,
  )
  // Both callbacks look up the candidates when they are called, so a row drawn later shows the
  // draft as it is then. The index given to markup must agree with what placeOf finds for an input
  // of that row.
  drawRows(form.querySelector('ul')!, {
    count: () => candidates().length,
    className: 'candidate lines',
    first: 12,
    markup: at => rowMarkup(candidates()[at]),
  })
  showCount(form)
}

function rowMarkup(candidate: MaterialCandidate): Markup {
  const { inputText, meaningZh, selected, searchPack, localMatchType, frequency, observedForms } = candidate
  // The search pack changes the label of exact matches alone; an inflection or variant from it
  // keeps its own label.
  const kind = searchPack && localMatchType === 'exact' ? '搜索词' : KINDS[localMatchType]
  return html`<label class="tick"><input type="checkbox" data-material-select aria-label="选择 ${inputText}" ${selected && html`checked`}></label>
    <p class="kind">${kind} · 出现 ${frequency || 1} 次</p>
    <input class="field" lang="en" data-material-english required maxlength="${MAX_HEADWORD}" spellcheck="false" autocapitalize="none" autocorrect="off"
      aria-label="英文词条" value="${inputText}">
    <input class="field" data-material-meaning maxlength="${MAX_MEANING}" placeholder="中文释义（匹配后可自动带入）" aria-label="中文释义"
      value="${meaningInOneLine(meaningZh)}">
    ${observedForms.length > 0 && html`<small>原文形式：${observedForms.slice(0, 4).join('、')}</small>`}`
}

/**
 * Counts in the draft, not among the checkboxes, so candidates without a drawn row are counted
 * too.
 */
function showCount(form: Element) {
  form.querySelector('.note b')!.textContent = `${chosen().length} 个已选`
}

/**
 * Setting `checked` from a script fires no event, so the input commands below don't run. That is
 * why the draft and the boxes are both changed here; boxes exist just for the drawn rows.
 */
function selectAll(button: HTMLElement, selected: boolean) {
  const form = button.closest('form')!
  for (const candidate of candidates()) candidate.selected = selected
  for (const box of form.querySelectorAll<HTMLInputElement>('[data-material-select]')) box.checked = selected
  showCount(form)
}

/** The chosen words as entries of a book, each once. */
function collectMaterialCandidates({ sourceType }: MaterialImportDraft) {
  const seen = new Set<string>()
  return chosen().flatMap(({ inputText: written, meaningZh, frequency, observedForms }) => {
    const inputText = normalizeVocabularyDisplay(written)
    // One malformed ticked word stops the whole collection, so nothing is sent until it is
    // corrected or unticked.
    if (!HEADWORD.test(inputText)) throw new AppError(`“${inputText || '空白词条'}”格式不正确`)
    const normalizedText = normalizeVocabularyText(inputText)
    // Two rows can become the same word once they are corrected. The first one stays, and the
    // later one's meaning and frequency are dropped, not added.
    if (seen.has(normalizedText)) return []
    seen.add(normalizedText)
    const observed_forms = observedForms.slice(0, MOST_FORMS).map(form => form.slice(0, LONGEST_FORM))
    // The word is already in `seen`, so its size is this entry's place counted from 1. If the
    // second of three rows repeats the first, the entries get 1 and 2, without a gap.
    return {
      sourceOrder: seen.size,
      lineNumber: 0,
      inputText,
      normalizedText,
      lexicalType: lexicalTypeOf(normalizedText),
      meaningZh: meaningInOneLine(meaningZh),
      material: { source_kind: sourceType, frequency: Math.max(1, frequency), observed_forms },
    }
  })
}

/** Finds official content for the chosen words, and makes the draft of a book of them. */
async function previewMaterialCandidates(form: HTMLFormElement) {
  const draft = importDrafts().material!
  // The `required` attribute accepts a title of spaces, so it is checked again here, before the
  // form goes busy.
  if (!draft.title.trim()) return toast('请填写词书名称')
  let asked = ''
  await runForm(form, {
    busy: '正在匹配...',
    async work() {
      showStatus(form, '')
      const items = collectMaterialCandidates(draft)
      asked = JSON.stringify(items)
      if (!items.length) throw new AppError('请至少选择一个候选词')
      return matchOfficialContent(items)
    },
    done(matched) {
      // The rows can be edited while the answer is awaited. Collecting them again and comparing
      // the JSON finds a change in words, meanings or ticks, and the outdated answer is then not
      // used. The title isn't part of the comparison; its latest value goes into the draft.
      if (JSON.stringify(collectMaterialCandidates(draft)) !== asked) return showStatus(form, CHANGED_MEANWHILE)
      // The reader's own meaning wins; the official one fills in where that is empty.
      const items = importEntries(matched.map(item => ({ ...item, meaningZh: item.meaningZh || meaningInOneLine(item.officialMeaningZh) })))
      takeDraft({ ...emptyDraft(MATERIAL), changed: true, title: draft.title, sourceType: draft.sourceType, items })
      showUserWordbookPreview()
    },
    failed(error) {
      const reason = failureText(error, '候选词匹配失败')
      showStatus(form, reason, true)
      toast(reason)
    },
  })
}

type Change = (candidate: MaterialCandidate, input: HTMLInputElement) => void
/**
 * Makes an input command out of a change to one candidate. The row's position is the index into
 * the draft, so candidates must not be reordered or removed while the sheet is open. The count is
 * refreshed afterwards, since a change may also set the tick.
 */
const changing = (change: Change) => (input: HTMLElement) => {
  change(candidates()[placeOf(input)], input as HTMLInputElement)
  showCount(input.closest('form')!)
}

export const reviewCommands: Command[] = [
  { on: '[data-action="material-select-all"]', run: button => selectAll(button, true) },
  { on: '[data-action="material-select-none"]', run: button => selectAll(button, false) },
]
export const reviewInputs: Command[] = [
  {
    on: '#materialCandidateForm [name="title"]',
    run(input) {
      importDrafts().material!.title = (input as HTMLInputElement).value
    },
  },
  {
    on: '[data-material-select]',
    run: changing((candidate, { checked }) => {
      candidate.selected = checked
    }),
  },
  {
    on: '[data-material-english]',
    run: changing((candidate, { value }) => {
      // Kept as typed; normalizing waits for collectMaterialCandidates, so the text isn't altered
      // under the reader's cursor.
      candidate.inputText = value
    }),
  },
  {
    on: '[data-material-meaning]',
    run: changing((candidate, input) => {
      candidate.meaningZh = input.value
      // Who writes what a word means wants to have it.
      if (!input.value.trim()) return
      // Emptying the meaning again leaves the tick as it is.
      candidate.selected = true
      input.closest('li')!.querySelector<HTMLInputElement>('[data-material-select]')!.checked = true
    }),
  },
]
export const reviewSubmits: Command<SubmitEvent>[] = [
  { on: '#materialCandidateForm', run: form => previewMaterialCandidates(form as HTMLFormElement) },
]
