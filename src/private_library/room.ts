/*
 * Gathers the library's pages, guards and handlers for clicks, inputs and submits into a few
 * exported tables, loads their styles, and passes on some functions of neighbouring modules.
 */
import '../styles/rooms.css'
import '../styles/words.css'
import './favourites.css'
import './notes.css'
import { needsAccount } from '../core/page/gate.ts'
import { personalWordbookCommands, renderFavorites, renderPersonalWordbookDetail } from './favourites-page.ts'
import { libraryTabCommands } from './library-tabs.ts'
import { noteCommands, noteInputs } from './note-editor.ts'
import { notesPage, notesPageCommands, notesPageSubmits } from './notes-page.ts'
import { wordbookSheetCommands, wordbookSubmits } from './wordbook-sheets.ts'

export { clearRichCache } from './rich-documents.ts'
export { preloadFavoriteLibrary } from './star.ts'
export { clearAccountLocalData } from './store.ts'
export { showAddToOtherPersonalWordbook } from './wordbook-sheets.ts'

export const pages = {
  favorites: { draw: renderFavorites },
  'favorite-wordbook': { draw: renderPersonalWordbookDetail },
  'my-notes': notesPage,
}
/**
 * The selector goes by `data-action`, so an action renamed in the markup must be renamed here as
 * well.
 */
export const guards = [needsAccount('[data-action="create-personal-wordbook"], [data-action="refresh-pack-favorites"]')]
/**
 * Each module keeps its own list; a command added there turns up here without a change.
 */
export const clicks = [...personalWordbookCommands, ...libraryTabCommands, ...wordbookSheetCommands, ...notesPageCommands, ...noteCommands]
export const inputs = noteInputs
export const submits = [...wordbookSubmits, ...notesPageSubmits]
