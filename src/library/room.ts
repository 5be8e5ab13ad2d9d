/*
 * Gathers the pages, guards and event handlers of the library's modules into the exports of one
 * room. The page entries tie drawing and leaving together: leaving the books page clears the mark
 * in user-wordbook-pages.ts, so the next visit reads the lists anew. Handlers are grouped by kind
 * of event, and a module's commands belong to the room only once they are spread into the matching
 * list.
 */
import '../styles/rooms.css'
import './import/import.css'
import './library.css'
import { needsAccount } from '../core/page/gate.ts'
import { bookCommands, readMissingBooks, renderBooks } from './books-page.ts'
import { beginCommands } from './import/begin-wordbook.ts'
import { composerChanges, composerCommands, composerInputs, composerSubmits } from './import/import-composer.ts'
import { keepImportDrafts } from './import/import-draft.ts'
import { previewChanges, previewCommands, previewInputs } from './import/import-preview.ts'
import { saveSubmits } from './import/import-save.ts'
import { enterInRow } from './import/import-sheet.ts'
import { materialChanges, materialCommands, materialInputs, materialSubmits } from './import/material-import.ts'
import { reviewCommands, reviewInputs, reviewSubmits } from './import/material-review.ts'
import { promptCommands, promptInputs } from './import/prompt-sheet.ts'
import { unreadCommands, unreadInputs } from './import/unread-lines.ts'
import { leaveUserWordbookCatalog, renderUserWordbookDetail, userWordbookCommands } from './own/user-wordbook-pages.ts'
import { prepareStudying } from './study-ahead.ts'

export { hydrateActiveUserWordbook, restoreActiveUserWordbookLibrary } from './own/active-wordbook.ts'
export { followOpenedWordbook, leavePhraseBook, openGivenWordbook } from './own/opened-wordbook.ts'

export const pages = {
  books: {
    // The page is drawn before the missing books are asked for. Preparing for study is not
    // awaited; it ends early unless somebody is signed in and the book in study is ready.
    draw() {
      renderBooks()
      readMissingBooks()
      void prepareStudying()
    },
    leave: leaveUserWordbookCatalog,
  },
  'user-wordbook': { draw: renderUserWordbookDetail },
}
/**
 * These selectors match the two buttons in booksHeadMarkup and must change along with their
 * data-action values.
 */
export const guards = [needsAccount('[data-action="create-user-wordbook"], [data-action="import-material"]')]
/**
 * The click commands of user-wordbook-pages.ts serve both pages, since the retry for the lists
 * appears on each of them.
 */
export const clicks = [
  ...bookCommands,
  ...userWordbookCommands,
  ...beginCommands,
  ...composerCommands,
  ...previewCommands,
  ...unreadCommands,
  ...promptCommands,
  ...materialCommands,
  ...reviewCommands,
]
export const inputs = [...composerInputs, ...previewInputs, ...unreadInputs, ...promptInputs, ...materialInputs, ...reviewInputs]
export const changes = [...composerChanges, ...previewChanges, ...materialChanges]
export const submits = [...composerSubmits, ...saveSubmits, ...materialSubmits, ...reviewSubmits]
/**
 * A plain function, not a list of commands with selectors, so it has to tell by itself which key
 * presses concern it.
 */
export const keys = [enterInRow]

/** A phone throws pages away that nobody looks at. */
export const opened = () => document.addEventListener('visibilitychange', keepImportDrafts)
