import '../styles/rooms.css'
import './articles.css'
import { needsAccount } from '../core/page/gate.ts'
import { detailCommands, handleBack, leaveDetail, renderDetail } from './article-page.ts'
import { completionCommands } from './completion.ts'
import { importChanges, importCommands, importInputs, importSubmits } from './import-composer.ts'
import { libraryPageCommands, renderLibrary } from './library-page.ts'
import { followReading } from './places.ts'
import { followPresses, moveInText, pressGuards, readerCommands } from './reader.ts'
import { controlChanges, controlCommands, controlGuards, controlInputs, followControls, putSizeAway } from './reader-controls.ts'
import { clearMarks } from './reading-marks.ts'
import { sentenceCommands } from './sentence-sheet.ts'
import { clearOwner as clearArticles } from './store.ts'
import { pickerChanges, pickerCommands } from './translation-picker.ts'

export { syncReadingProgress } from './completion.ts'
export { renderLibrary } from './library-page.ts'
export { runRequest } from './outside-requests.ts'

export const pages = {
  'article-library': { draw: () => renderLibrary() },
  'article-detail': { draw: renderDetail, leave: leaveDetail, back: handleBack },
}
export const guards = [
  ...pressGuards,
  ...controlGuards,
  needsAccount(
    '[data-reader-book], [data-translate-local-article], [data-action="open-article-import"], [data-action="choose-article-file"]',
  ),
]
export const clicks = [
  ...libraryPageCommands,
  ...detailCommands,
  ...readerCommands,
  ...controlCommands,
  ...sentenceCommands,
  ...pickerCommands,
  ...completionCommands,
  ...importCommands,
]
export const inputs = [...controlInputs, ...importInputs]
export const changes = [...controlChanges, ...pickerChanges, ...importChanges]
export const submits = importSubmits
export const keys = [putSizeAway, moveInText]

export function opened() {
  followPresses()
  followControls()
  followReading()
}

export const clearOwner = (owner: string) => Promise.all([clearArticles(owner), clearMarks(owner)])
