/*
 * Runs the sheet in which an article is entered, from opening the dialog to storing the result.
 * Text reaches the fields by typing, from kept drafts or through `readFile` and `applyFileText`;
 * on submit, `saveImportedArticle` hands the fields to `prepare` and then to `save`. What a file
 * brought is held per form in `drafts`, and per account in `files` from the closing of one sheet
 * to the opening of the next. Its parse is used again only while both text fields still read as
 * they were recorded. The command lists at the end tie selectors to these handlers.
 */
import { AppError, errorField } from '../../cloud/errors.ts'
import type { Command } from '../../core/commands.ts'
import { draftOf, keepDraft } from '../../core/drafts.ts'
import { failureText } from '../../core/failure.ts'
import { copyText } from '../../core/files/clipboard.ts'
import { chooseHostFile } from '../../core/files/open-file.ts'
import { busyButton, pinForm, refuseForm, runForm, showStatus, typedIn } from '../../core/forms.ts'
import { android } from '../../core/host.ts'
import { html } from '../../core/markup.ts'
import { closeDialog, openDialog } from '../../core/page/dialogs.ts'
import { toast } from '../../core/page/display.ts'
import { icon } from '../../core/page/room-icons.ts'
import { pinAccount } from '../../core/pin.ts'
import { signedInId } from '../../core/state.ts'
import { importLimits } from '../article.ts'
import { keep } from '../list.ts'
import { openArticle } from '../reading/article-page.ts'
import { save } from '../store.ts'
import { isPdfName, type ReadFile, read } from './file.ts'
import { ARTICLE_IMPORT_EXAMPLE, ARTICLE_IMPORT_RULES, importPrompt } from './import-rules.ts'
import { type ParsedArticleImport, parseImport } from './import-text.ts'
import { detectLanguage } from './languages.ts'
import { prepare } from './prepare.ts'

/** The sheet in which a learner brings in an article: pasted, or from a file that is read on the device. */

const megabytes = (bytes: number) => Math.round(bytes / 1024 / 1024)

/**
 * The names serve as form control names and as endings of the draft keys, such as `article-title`.
 * `saveImportedArticle` takes the values apart by position, so a new order here has to be followed
 * there.
 */
const FIELDS = ['title', 'author', 'source', 'translation']

/** By account, the file from which the texts of a closed sheet came. */
const files = new Map<string, Draft | undefined>()

export function showArticleImportComposer() {
  const { maxPdfBytes, maxTxtBytes } = importLimits
  // Taken when the sheet opens, so that closing it files the draft under the account that opened
  // it, even if another one is signed in by then.
  const owner = signedInId()
  const root = openDialog(
    '导入个人文章',
    html`<button class="button text compact beside" type="button" data-action="toggle-article-import-rules" aria-expanded="false" aria-controls="articleImportRules">规则</button>
    <form id="articleImportForm"><div class="body form article-import">
      <section class="rules" id="articleImportRules" data-article-import-rules hidden>
        <ol>${ARTICLE_IMPORT_RULES.map(rule => html`<li>${rule}</li>`)}</ol><pre>${ARTICLE_IMPORT_EXAMPLE}</pre>
        <button class="button secondary compact" type="button" data-action="copy-article-import-rules">${icon('copy', 'small')}<span>复制 AI 提示词</span></button>
      </section>
      <label>文章标题<input class="field" name="title" maxlength="80" placeholder="请输入文章标题" autofocus></label>
      <label>文章作者<input class="field" name="author" maxlength="80" placeholder="可选"></label>
      <button class="button secondary compact" type="button" data-action="choose-article-file">${icon('import', 'small')}选择 PDF / TXT</button>
      <input type="file" data-article-file accept=".pdf,application/pdf,.txt,text/plain" aria-label="选择 PDF / TXT" hidden>
      <small data-article-limits>PDF最多${megabytes(maxPdfBytes)}MB，TXT最多${megabytes(maxTxtBytes)}MB，文章保存到本地</small>
      <p class="status" role="status"></p>
      <label>英文文章<textarea class="field" name="source" rows="6" spellcheck="false" lang="en" placeholder="粘贴英文文章或中英对照内容"></textarea></label>
      <label>中文文章<textarea class="field" name="translation" rows="6" spellcheck="false" placeholder="粘贴中文文章"></textarea></label>
    </div>
    <div class="actions"><button class="button secondary" type="button" data-action="give-up-article-import">取消</button>
      <button class="button primary" type="submit">保存文章</button></div></form>`,
    {
      // `form` is declared below this call, so the callback must not run before `openDialog` has
      // returned. If no file was read into the form, `undefined` is stored.
      closed() {
        files.set(owner, drafts.get(form))
      },
    },
  )
  root.querySelector('.sheet')?.classList.add('framed')
  const form = root.querySelector('form')!
  for (const name of FIELDS) field(form, name).value = draftOf(`article-${name}`)
  const file = files.get(owner)
  // The restored record may be older than the restored texts. That does no harm, since saving
  // compares the two before it uses the parse.
  if (file) drafts.set(form, file)
}

/** A text that is being pasted and corrected outlives its sheet and the page. */
const keepTyped = (typed: HTMLElement) => {
  // The element may also be a textarea; the cast only gives access to `name` and `value`, which
  // both kinds have.
  const { name, value } = typed as HTMLInputElement
  keepDraft(`article-${name}`, value)
}

/** The text is saved, or nobody wants it any more. */
function closeSheet(form: HTMLFormElement) {
  // Closing comes first: `closed()` puts the form's draft back into `files`, and forgetting
  // afterwards takes it out again. In the other order the discarded file would be there when the
  // sheet is next opened.
  closeDialog(form)
  forgetTyped()
}
function forgetTyped() {
  files.delete(signedInId())
  for (const name of FIELDS) keepDraft(`article-${name}`, '')
}

function toggleRules(button: HTMLElement) {
  const rules = document.getElementById('articleImportRules') as HTMLElement
  rules.hidden = !rules.hidden
  button.ariaExpanded = String(!rules.hidden)
  if (!rules.hidden) rules.scrollIntoView({ block: 'nearest' })
}

async function copyRules(button: HTMLElement) {
  // Both outcomes become a boolean, so a refused clipboard leads to the hint to copy by hand
  // instead of a rejected promise.
  const copied = await copyText(importPrompt()).then(
    () => true,
    () => false,
  )
  // Only the span is rewritten; setting the text of the whole button would remove its icon.
  const label = button.querySelector('span')
  if (label) label.textContent = copied ? '已复制' : '重新复制'
  toast(copied ? 'AI 提示词已复制' : '复制失败，请选中规则文字后复制')
}

// Files

/** What a file has brought into a form. As long as nobody changes the fields, it needn't be taken apart again. */
interface Draft {
  source: string
  translation: string
  sourceName: string
  /**
   * Null when the text could not be taken apart. The fields are filled all the same, and saving
   * then passes no ready parse to `prepare`.
   */
  parsed: ParsedArticleImport | null
}
/**
 * Held weakly, so an entry can go together with its form once the sheet is gone.
 */
const drafts = new WeakMap<HTMLFormElement, Draft>()

const field = (form: HTMLFormElement, name: string) => form.elements.namedItem(name) as HTMLInputElement

function chooseFile(button: HTMLElement) {
  const form = button.closest('form')!
  const host = android()
  // Without a picker in the host, the hidden file input is clicked instead; its change event then
  // leads to `readChosen`.
  if (!host?.chooseArticleFile) return form.querySelector<HTMLInputElement>('[data-article-file]')?.click()
  return readFile(form, '正在选择并提取文字…', async () => {
    const choose = (id: string) => host.chooseArticleFile?.(id, JSON.stringify(importLimits))
    const { ok, cancelled, error, text = '', sourceType, sourceName, filename } = await chooseHostFile(choose, '无法打开文件选择器，请重试')
    if (cancelled) return null
    if (!ok) throw new AppError(error || '文件读取失败')
    if (!text.trim()) throw new AppError('文件中没有可提取的文字')
    const name = (sourceName || filename || '').slice(0, 120)
    // Either the reported type or the file name is enough to make it a PDF. This decides whether
    // `applyFileText` treats line ends as soft wraps.
    return { text, sourceName: name, sourceType: /pdf/i.test(sourceType ?? '') || isPdfName(name) ? 'text_pdf' : 'txt' }
  })
}

function readChosen(input: HTMLInputElement) {
  // The file has to be taken out before the value is cleared, because clearing also empties
  // `input.files`.
  const file = input.files?.[0]
  // The same file can be chosen again.
  input.value = ''
  if (file && input.form) return readFile(input.form, '正在本地提取文字…', () => read(file, importLimits))
}

/** Fills the form with what `find` brings; null when nothing was chosen. */
async function readFile(form: HTMLFormElement, waiting: string, find: () => Promise<ReadFile | null>) {
  // `current()` is asked again after the wait, on success and on failure, so that a result
  // arriving late writes nothing into a form that no longer counts. The button is released in
  // either case.
  const current = pinForm(form)
  const release = busyButton(form.querySelector('[data-action="choose-article-file"]'))
  showStatus(form, waiting)
  try {
    const found = await find()
    if (!current()) return
    if (found) applyFileText(form, found)
    else showStatus(form, '')
  } catch (error) {
    if (current()) showStatus(form, failureText(error, '文件读取失败'), true)
  } finally {
    release()
  }
}

/**
 * Fills the fields. A text that can't be taken apart stands there as it is, to be corrected. Often each language has a file of its own: one
 * without the other leaves what stands beside it.
 */
function applyFileText(form: HTMLFormElement, { text, sourceName, sourceType }: ReadFile) {
  const softWraps = sourceType === 'text_pdf'
  let parsed: ParsedArticleImport | null = null
  let refusal = ''
  // Sets `parsed` and `refusal` for the code below. A refusal also resets `parsed`, so when the
  // second call fails, the result of the first is not stored as if it belonged to both texts.
  const parsedOf = (...texts: Parameters<typeof parseImport>) => {
    try {
      parsed = parseImport(...texts)
    } catch (error) {
      parsed = null
      refusal = failureText(error, '文件读取失败')
    }
    return parsed
  }
  const found = parsedOf(text, '', { softWraps })
  const content = (found?.content ?? text).trim()
  const translation = found?.translation.trim() ?? ''
  const isChinese = !translation && detectLanguage(content) === 'zh'
  const other = typedIn(form, isChinese ? 'source' : 'translation').trim()
  // The other field is kept only if it holds the opposite language. For an English file beside a
  // Chinese text, `beside` is that Chinese; if the translation field holds English, it is replaced
  // by nothing.
  const beside = !translation && detectLanguage(other) === (isChinese ? 'en' : 'zh') ? other : ''
  const source = isChinese ? beside : content
  const chinese = isChinese ? content : translation || beside
  // Parses both sides together, now that each has its field. The empty `known` keeps paragraphs
  // set by the first pass from being joined again as soft wraps. After a refusal this is skipped,
  // so the first message stands.
  if (found && beside) parsedOf(source, chinese, { softWraps, known: [] })
  field(form, 'source').value = source
  field(form, 'translation').value = chinese
  // As the fields give it back.
  drafts.set(form, { source: typedIn(form, 'source'), translation: typedIn(form, 'translation'), sourceName, parsed })
  const title = field(form, 'title')
  // A title already entered stays. Otherwise `Trip.PDF` gives `Trip`, cut to 80 characters,
  // because `maxlength` doesn't limit values set by a script.
  if (!title.value.trim()) title.value = sourceName.replace(/\.(?:pdf|txt)$/i, '').slice(0, 80)
  // Values set by a script fire no input event, so the drafts have to be kept by hand.
  for (const name of FIELDS) keepTyped(field(form, name))
  const kept = `文字已提取，“${isChinese ? '英文' : '中文'}文章”里原有的内容作为${isChinese ? '原文' : '译文'}保留`
  const filled = translation ? '中英对照已分别填入，可修改后保存' : beside ? kept : '文字已提取，可修改后保存'
  showStatus(form, refusal || filled, Boolean(refusal))
}

// Saving

const linesOf = (...texts: string[]) => texts.flatMap(text => text.split('\n').flatMap(line => line.trim() || []))

/** The file that the texts come from, or did before they were corrected. */
function sourceNameOf(draft: Draft | undefined, ...texts: string[]): string | undefined {
  const lines = new Set(linesOf(...texts))
  // One shared line that isn't blank is enough. If a file brought lines A and B and the fields now
  // hold A and C, its name stays; if neither A nor B is left, the article gets no source name.
  return draft && linesOf(draft.source, draft.translation).some(line => lines.has(line)) ? draft.sourceName : undefined
}

function saveImportedArticle(form: HTMLFormElement) {
  const [title, author, source, chinese] = FIELDS.map(name => typedIn(form, name).trim())
  showStatus(form, '')
  const missing = title ? (source || chinese ? '' : '请粘贴文章内容') : '请输入文章标题'
  if (missing) {
    const name = title ? 'source' : 'title'
    refuseForm(form, missing, { field: name })
    return field(form, name).focus()
  }
  const draft = drafts.get(form)
  // Compared untrimmed, as `applyFileText` recorded them. Without a draft the first comparison is
  // already false.
  const unchanged = draft?.source === typedIn(form, 'source') && draft.translation === typedIn(form, 'translation')
  const account = pinAccount()
  const assertCurrent = () => {
    if (!account()) throw new AppError('账号已切换，请重新导入文章')
  }
  return runForm(form, {
    busy: '保存中...',
    async work() {
      const sourceName = sourceNameOf(draft, source, chinese)
      // With Chinese alone, `source` is empty, so the Chinese becomes the content and the
      // translation stays empty. With both, English is the content and Chinese the translation.
      const input = { title, author, content: source || chinese, translation: source && chinese, sourceName }
      const { article } = prepare(input, { parsed: (unchanged && draft.parsed) || undefined, before: draft?.parsed })
      const saved = await save(signedInId(), article, { assertCurrent })
      // Asked once more, since the account may change while `save` is awaited; only then does the
      // article enter the list.
      assertCurrent()
      keep(saved)
      // Also when the sheet was closed meanwhile.
      forgetTyped()
      return saved
    },
    done({ id }) {
      closeSheet(form)
      openArticle(id)
      toast('文章已保存到本机')
    },
    failed(error) {
      refuseForm(form, failureText(error, '本地文章库不可用'), { field: errorField(error), what: '保存失败' })
      document.getElementById('refusal')?.scrollIntoView({ block: 'nearest' })
    },
  })
}

export const importCommands: Command[] = [
  { on: '[data-action="open-article-import"]', run: showArticleImportComposer },
  { on: '[data-action="give-up-article-import"]', run: button => closeSheet(button.closest('form')!) },
  { on: '[data-action="toggle-article-import-rules"]', run: toggleRules },
  { on: '[data-action="copy-article-import-rules"]', run: copyRules },
  { on: '[data-action="choose-article-file"]', run: chooseFile },
]
/**
 * The file input has no `name`, so choosing a file doesn't pass through `keepTyped`.
 */
export const importInputs: Command[] = [{ on: '#articleImportForm [name]', run: keepTyped }]
export const importChanges: Command[] = [{ on: '[data-article-file]', run: input => readChosen(input as HTMLInputElement) }]
export const importSubmits: Command<SubmitEvent>[] = [
  { on: '#articleImportForm', run: form => saveImportedArticle(form as HTMLFormElement) },
]
