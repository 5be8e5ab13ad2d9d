import '../styles/rooms.css'
import './notes.css'
import { noteCommands, noteInputs } from './note-editor.ts'
import { notesPage, notesPageCommands, notesPageSubmits } from './notes-page.ts'

export const pages = { 'my-notes': notesPage }
export const clicks = [...notesPageCommands, ...noteCommands]
export const inputs = noteInputs
export const submits = notesPageSubmits

export { preloadFavoriteLibrary } from './favourites.ts'
export { clearRichCache } from './rich-documents.ts'
