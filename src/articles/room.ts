/*
 * Joins what the modules for the library, reading, import and translation handle into one list for
 * each kind of event, and loads the styles of these pages. A module's new handlers get through
 * here by way of the list it exports; a new list has to be spread into the matching one below.
 */
import '../styles/rooms.css'
import './articles.css'
import { needsAccount } from '../core/page/gate.ts'
import { importChanges, importCommands, importInputs, importSubmits } from './import/import-composer.ts'
import { libraryPageCommands, renderLibrary } from './library-page.ts'
import { detailCommands, handleBack, leaveDetail, renderDetail } from './reading/article-page.ts'
import { completionCommands } from './reading/completion.ts'
import { followReading } from './reading/places.ts'
import { followPresses, moveInText, pressGuards, readerCommands } from './reading/reader.ts'
import { controlChanges, controlCommands, controlGuards, controlInputs, followControls, putSizeAway } from './reading/reader-controls.ts'
import { clearMarks } from './reading/reading-marks.ts'
import { sentenceCommands } from './reading/sentence-sheet.ts'
import { clearOwner as clearArticles } from './store.ts'
import { pickerChanges, pickerCommands } from './translation/translation-picker.ts'

export { renderLibrary } from './library-page.ts'
export { runRequest } from './outside/outside-requests.ts'
export { syncReadingProgress } from './reading/completion.ts'

/**
 * The library is drawn without arguments, whatever the caller passes; the detail page's functions
 * are handed over as they are.
 */
export const pages = {
  'article-library': { draw: () => renderLibrary() },
  'article-detail': { draw: renderDetail, leave: leaveDetail, back: handleBack },
}
/**
 * A further control that needs an account has to be named in this selector.
 */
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

/**
 * Both run at the same time. If one fails, the whole is rejected at once while the other still
 * goes on, so a failure doesn't mean that nothing was deleted.
 */
export const clearOwner = (owner: string) => Promise.all([clearArticles(owner), clearMarks(owner)])
