/*
 * Fills a sheet with a pressed sentence or its paragraph and the translation, and has a missing
 * sentence translated by AI. `openSentence` finds the row in the shown text and keeps it in
 * `sheet`, from which `draw` builds the content. What was asked for lives in `own`, which
 * `translateSentence` changes before it draws again. Both belong to one opened text, so
 * `closeSentence` has to run before another is shown.
 */
import { translateArticle } from '../../cloud/ai/ai.ts'
import { AppError, isAbortError } from '../../cloud/errors.ts'
import type { Command } from '../../core/commands.ts'
import { failureText } from '../../core/failure.ts'
import { html, type Markup, put } from '../../core/markup.ts'
import { closeDialog, openDialog, pinDialog } from '../../core/page/dialogs.ts'
import { icon } from '../../core/page/room-icons.ts'
import { change } from '../../engine/change.ts'
import type { SentenceTranslation } from '../article.ts'
import { countWords } from '../import/languages.ts'
import type { SentenceRow } from '../translation/align.ts'
import { needsNewOperation } from '../translation/translation.ts'
import { markPressed, showAbove, shown } from './reader.ts'
import { changeSection } from './works.ts'

/** A sentence or a paragraph with its translation. One that a sentence lacks can be asked for. */

type Scope = 'sentence' | 'paragraph'

/** What the learner has asked for since the text was opened. */
interface Own extends SentenceTranslation {
  error: string
  /**
   * Set while a request runs: it disables the button and turns away a second request.
   */
  request: AbortController | null
}
/**
 * By sentence id. Dismissing the sheet leaves the entries, so a running request goes on and its
 * result is there when the sentence is opened again.
 */
const own = new Map<string, Own>()
let sheet: { root: HTMLElement; row: SentenceRow; scope: Scope } | null = null

export function closeSentence() {
  for (const { request } of own.values()) request?.abort()
  own.clear()
  if (sheet) closeDialog(sheet.root)
  sheet = null
}

const oneLine = (text: string) => text.replace(/\s+/g, ' ').trim()

/** A translation made for this very sentence goes before the others. */
function ownOf({ id, text }: SentenceRow): Own | undefined {
  const known = own.get(id)
  if (known) return known
  // It may have stood elsewhere when it was translated.
  const all = shown?.section.sentenceTranslations ?? {}
  // The id alone is not enough: the stored text must match too, with its white space collapsed.
  // Otherwise a sentence that took over an old id would get a foreign translation.
  const saved = [all[id], ...Object.values(all)].find(one => one?.en === oneLine(text))
  if (!saved) return undefined
  const restored = { ...saved, error: '', request: null }
  own.set(id, restored)
  return restored
}
/**
 * An entry whose `zh` is still empty, while it is awaited or after a failure, falls back to the
 * aligned translation.
 */
const translationOf = (row: SentenceRow) => ownOf(row)?.zh || row.translation

function paragraphTranslation({ paragraphIndex, paragraphTranslation: whole }: SentenceRow): string {
  if (whole) return whole
  const sentences = (shown?.rows ?? []).filter(row => row.paragraphIndex === paragraphIndex).map(translationOf)
  // One untranslated sentence leaves the whole paragraph without a translation, rather than with a
  // gap: '甲', '' and '丙' give ''.
  return sentences.every(Boolean) ? sentences.join('') : ''
}

export function openSentence(pressed: HTMLElement, scope: Scope) {
  const row = shown?.rows.find(({ id }) => id === pressed.dataset.readerSentence)
  // A double tap can arrive here twice, from the second tap and from `dblclick`; the sheet that is
  // already open then stays.
  if (!row || (sheet?.row === row && sheet.scope === scope && sheet.root.isConnected)) return
  const marked = scope === 'sentence' ? pressed : (pressed.parentElement as HTMLElement)
  const close = () => {
    sheet = null
    markPressed(null)
  }
  const title = scope === 'sentence' ? '句子翻译' : '段落翻译'
  const root = openDialog(title, html``, {
    plain: true,
    dismiss: close,
  })
  markPressed(marked)
  root.querySelector('.sheet')?.classList.add('aligned')
  // `draw` reads this variable, and `showAbove` measures the sheet, so both come after it.
  sheet = { root, row, scope }
  draw()
  showAbove(marked, root.querySelector('.sheet'))
}

function draw() {
  // Also called when a request ends. By then the sheet may be closed or show another sentence, and
  // whatever is open now gets drawn.
  if (!sheet?.root.isConnected || !shown) return
  const { root, row, scope } = sheet
  const isEnglish = shown.language === 'en'
  const [from, to] = isEnglish ? ['en', 'zh-CN'] : ['zh-CN', 'en']
  const title = scope === 'sentence' ? '句子翻译' : '段落翻译'
  const translation = scope === 'sentence' ? translationOf(row) : paragraphTranslation(row)
  put(
    root.querySelector('.sheet') as HTMLElement,
    html`<h2>${title}</h2>
      <button class="icon-button close" type="button" data-action="modal-close" aria-label="关闭${title}">${icon('close')}</button>
      <p class="prose" lang="${from}">${scope === 'sentence' ? row.text : row.paragraphText}</p>
      ${translation ? html`<p class="prose" lang="${to}">${translation}</p>` : missingMarkup(row, scope, isEnglish)}`,
  )
}

function missingMarkup(row: SentenceRow, scope: Scope, isEnglish: boolean): Markup {
  // It may not be clear which part of the paragraph's translation belongs to the sentence.
  const whole = scope === 'sentence' && row.paragraphTranslation
  if (!isEnglish && !whole) return html`<p class="note">请使用文章的 AI 翻译生成英文</p>`
  if (scope === 'paragraph') return html`<p class="note">暂无对应段落译文</p>`
  const { request, error } = ownOf(row) ?? {}
  return html`<p class="note">暂无对应句子译文${whole && '，整段译文是：'}</p>
    ${whole && html`<p class="prose" lang="${isEnglish ? 'zh-CN' : 'en'}">${whole}</p>`}
    ${
      isEnglish &&
      html`<button class="button secondary wide" type="button" data-reader-translate-sentence="${row.id}" ${request && html`disabled`}>${
        request ? '翻译中…' : `AI翻译（${countWords(row.text)}词）`
      }</button>`
    }
    ${error && html`<p class="failed" role="status">${error}</p>`}`
}

/** Asks for one sentence. Its operation id is stored first, so that a repetition costs nothing. */
async function translateSentence() {
  const text = shown
  if (!sheet || !text || !pinDialog(sheet.root)()) return
  const { row } = sheet
  const { at } = text.section
  const blank = { en: oneLine(row.text), zh: '', operationId: '', provider: '', model: '', error: '', request: null }
  const mine: Own = ownOf(row) ?? blank
  if (mine.request || mine.zh) return
  // `draw` finds a new entry through this map; without it the button would not show that the
  // request runs.
  own.set(row.id, mine)
  const request = new AbortController()
  change(mine, { request, error: '' })
  draw()
  const wanted = () => shown === text && !request.signal.aborted
  const save = () => {
    const { en, zh, operationId, provider, model } = mine
    return changeSection(at, stored => {
      // The stored text may have been edited since it was opened. The second comparison accepts a
      // sentence whose line breaks or spaces differ.
      const isThere = stored.content.includes(row.text) || oneLine(stored.content).includes(en)
      if (!isThere) throw new AppError('文章内容已修改，请重新打开文章')
      return { sentenceTranslations: { ...stored.sentenceTranslations, [row.id]: { en, zh, operationId, provider, model } } }
    })
  }
  try {
    if (!mine.operationId) {
      mine.operationId = crypto.randomUUID()
      await save()
    }
    // The text may have been closed during the save. The stored id then waits, with an empty `zh`,
    // for the next attempt.
    if (!wanted()) return
    const { operationId } = mine
    const { content, provider, model } = await translateArticle(row.text, { scope: 'sentence', operationId, signal: request.signal })
    change(mine, { zh: content.trim(), provider, model })
    await save()
  } catch (error) {
    // After other failures the id stays, so that the next click repeats the same operation.
    if (needsNewOperation(error)) mine.operationId = ''
    // If the second save failed, `zh` is already filled, and the check at the top would refuse
    // another attempt.
    mine.zh = ''
    if (!isAbortError(error)) mine.error = failureText(error, '翻译失败，请重试')
  } finally {
    // Must come before `draw`, or the button would stay disabled.
    mine.request = null
    if (wanted()) draw()
  }
}

export const sentenceCommands: Command[] = [{ on: '[data-reader-translate-sentence]', run: translateSentence }]
