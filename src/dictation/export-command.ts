import { AppError } from '../cloud/errors.ts'
import { content } from '../core/markup.ts'
import { navigateTo } from '../core/page/navigate.ts'
import { openRoom } from '../core/rooms.ts'
import { changeDictationDraft, currentDictationDraft, type DictationDraft } from './draft.ts'
import { type PaperExport, saveDictationCsv, savePdf } from './offline-export.ts'
import { createOnlineDictationPdf, type RequestIdOf } from './online-paper.ts'
import { setTeacherDictationSource, type TeacherDictationSource } from './source.ts'

/** An export that somebody has asked for in words: the page makes it, as if it had been filled in by hand. */

export interface ExportCommand {
  source: TeacherDictationSource
  format: 'pdf' | 'csv'
  settings: Partial<DictationDraft>
  requestIdOf?: RequestIdOf
}

/** Fails when there is no file in the end; the page says why. `wanted`: by whoever asked for it. */
export async function executeExportCommand(
  { source, format, settings, requestIdOf }: ExportCommand,
  wanted: () => boolean,
): Promise<PaperExport> {
  await openRoom('dictation')
  if (!wanted()) throw new DOMException('No longer wanted', 'AbortError')
  setTeacherDictationSource(source)
  changeDictationDraft(settings)
  navigateTo('export')
  const { range, outputMode } = currentDictationDraft()
  const button = () => content().querySelector<HTMLButtonElement>('[data-action="export-dictation"]')!
  const done = await (format === 'csv'
    ? saveDictationCsv(range)
    : outputMode === 'offline'
      ? savePdf(range, wanted)
      : createOnlineDictationPdf(button(), wanted, requestIdOf))
  if (!done) throw new AppError('导出结果尚未确认，请查看导出页面的提示')
  return done
}
