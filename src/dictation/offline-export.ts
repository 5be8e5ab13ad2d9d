/*
 * Exports a range of words as a PDF or CSV file without having the backend keep a paper. Both
 * kinds run through `exportRange`, which prepares the items under a guard, calls the writer it was
 * given and turns the outcome into a toast and a result. For a PDF, `offlineDocument` chooses
 * between a teaching guide, a word list and a dictation sheet, and adds a way for the host to
 * print it where the host has one.
 */
import { failureText } from '../core/failure.ts'
import { saveFile, tableCell } from '../core/files/save-file.ts'
import { android } from '../core/host.ts'
import { toast } from '../core/page/display.ts'
import { state } from '../core/state.ts'
import { localDateKey } from '../engine/study-day.ts'
import { stageOf } from '../learning/progress.ts'
import { captureDictationExportGuard, currentDictationDraft, defaultTitle, type ExportGuard } from './draft.ts'
import { buildPaperItems, nativePayload, type PaperItem, paperInHost } from './paper.ts'
import { download, type WriteInHost } from './pdf.ts'
import { dictationDocument, vocabularyDocument } from './print-documents.ts'
import { dictationRangeLabel, dictationSelection, prepareDictationSelection, type RangeKind, STAGE } from './selection.ts'
import { coachingSource, dictationBookCode, dictationBookTitle } from './source.ts'
import { buildTeachingGuide } from './teaching-guide.ts'

/** What is exported without the backend. */

const exportFileName = (range: RangeKind, ending: 'pdf' | 'csv') => `Quillora_${dictationBookCode()}_${range}_${localDateKey()}.${ending}`

export interface PaperExport {
  fileName: string
  itemCount: number
  /** Of an online paper. */
  paperId?: string
}

/** Exports a range once its items are at hand, and tells how it went; null when there is nothing to show for it. */
async function exportRange(
  range: RangeKind,
  kind: 'PDF' | 'CSV',
  write: (items: readonly PaperItem[], fileName: string, guard: ExportGuard) => Promise<boolean> | boolean,
): Promise<PaperExport | null> {
  // Named before the wait, so an export begun just before midnight carries the day on which it
  // began.
  const fileName = exportFileName(range, kind === 'PDF' ? 'pdf' : 'csv')
  const guard = captureDictationExportGuard()
  try {
    const items = await prepareDictationSelection(range, guard)
    if (!items) return null
    if (items.length === 0) toast('当前没有可导出的词')
    // The writer never sees an empty list. When it returns false, there is neither a success
    // message nor a result.
    if (items.length === 0 || !(await write(items, fileName, guard))) return null
    // The guard only holds back the message here; the caller gets the result even if the view has
    // changed.
    if (guard.isViewCurrent()) toast(`${kind} 已导出`)
    return { fileName, itemCount: items.length }
  } catch (error) {
    if (guard.isViewCurrent()) toast(`${kind} 导出失败：${failureText(error, '请稍后重试')}`)
    return null
  }
}

/** The words of a range with their meanings; of a lesson, what the teacher has chosen to print. `wanted`: by whoever asked for it. */
export const savePdf = (range: RangeKind, wanted = () => true) =>
  exportRange(range, 'PDF', async (items, name, guard) => {
    const isCurrent = () => wanted() && guard.isCurrent()
    const { text, inHost } = await offlineDocument(items, range, name)
    // Checked once the document is built, and handed on so that `download` can ask again.
    return isCurrent() && download(text, name, isCurrent, inHost)
  })

async function offlineDocument(
  items: readonly PaperItem[],
  range: RangeKind,
  fileName: string,
): Promise<{ text: string; inHost: WriteInHost }> {
  const host = android()
  const lesson = coachingSource()
  const { themeKey } = state.settings
  const [bookTitle, label] = [dictationBookTitle(), dictationRangeLabel(range)]
  const title = currentDictationDraft().title.trim() || bookTitle
  // A lesson without a print type becomes a dictation from English to Chinese; without a lesson it
  // is the word list.
  const type = lesson ? (lesson.printType ?? 'en_to_zh') : 'answers'
  if (lesson && type === 'guide') {
    const text = await buildTeachingGuide(lesson, items)
    // A refusal by the host becomes an error instead of a quiet false.
    const print = () => {
      if (!host?.printCoachingHtml?.(lesson.title, text)) throw new Error('打印服务不可用')
      return true
    }
    return { text, inHost: host?.printCoachingHtml && print }
  }
  if (type !== 'en_to_zh' && type !== 'zh_to_en') {
    // A list is no dictation, unless somebody has called it that.
    const name = title === defaultTitle() ? bookTitle : title
    // Put together only when the host writes the list. There, only an explicit false counts as
    // failure, so a host method that returns nothing has succeeded.
    const list = () => JSON.stringify(items.map(({ word, meaning }) => ({ word, meaning })))
    return {
      text: vocabularyDocument({ title: name, label, items, themeKey }),
      inHost: host?.saveVocabularyPdf && (() => host.saveVocabularyPdf?.(fileName, name, label, list(), themeKey) !== false),
    }
  }
  const paper = { title, bookTitle, filterLabel: label, direction: type, themeKey, offline: true }
  // The last argument lets in official phrases that an online paper refuses. More than 500 items
  // still throw, and `exportRange` shows the reason.
  const payload = nativePayload({ ...paper, items: buildPaperItems(items, type, true) })
  return { text: dictationDocument(payload), inHost: paperInHost(payload, fileName) }
}

export function buildCsv(range: RangeKind): string {
  const rows = dictationSelection(range).map((item, i) =>
    [i + 1, tableCell(item.word), tableCell(item.meaning), tableCell(STAGE[stageOf(item)])].join(),
  )
  // Without the mark at its beginning, spreadsheets take Chinese for something else.
  return `\ufeff${['No.,Word,Meaning,Stage', ...rows].join('\r\n')}`
}

/**
 * `buildCsv` reads the selection itself, so it relies on `exportRange` having prepared the range
 * first.
 */
export const saveDictationCsv = (range: RangeKind) => exportRange(range, 'CSV', (_, name) => saveFile(name, 'text/csv', buildCsv(range)))
