/*
 * Gathers the dictation pages, the account guard for two export buttons and the handlers for
 * clicks, inputs, changes and submits into one set of exported lists. It has no logic of its own:
 * each handler comes from the module that implements it. Importing it also loads three style
 * sheets, and it passes on the functions that open an answer or set a teacher's source.
 */
import '../styles/rooms.css'
import './answer.css'
import './export.css'
import { needsAccount } from '../core/page/gate.ts'
import { historyCommands, historySubmits } from '../practice/history-picker.ts'
import { answerCommands, dictationAnswerPage } from './answer.ts'
import { exportChanges, exportCommands, exportInputs, exportPage } from './export-page.ts'
import { wordbookExportCommands } from './from-wordbook.ts'
import { onlinePaperCommands } from './online-paper.ts'
import { recordsCommands } from './records-export.ts'

export { openDictationAnswerToken, resumePendingDictationAnswer } from './answer.ts'
export { setTeacherDictationSource } from './source.ts'

export const pages = { 'dictation-answer': dictationAnswerPage, export: exportPage }
export const guards = [needsAccount('[data-action="export-dictation"], [data-action="export-csv"]')]
export const clicks = [
  ...exportCommands,
  ...onlinePaperCommands,
  ...answerCommands,
  ...wordbookExportCommands,
  ...recordsCommands,
  ...historyCommands,
]
export const inputs = exportInputs
export const changes = exportChanges
export const submits = historySubmits
