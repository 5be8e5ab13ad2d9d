import '../styles/rooms.css'
import './library.css'
import { bookCommands, renderBooks } from './books-page.ts'
import { prepareStudying } from './study-ahead.ts'

export { hydrateActiveUserWordbook, restoreActiveUserWordbookLibrary } from './active-wordbook.ts'

export const pages = {
  books: {
    draw() {
      renderBooks()
      void prepareStudying()
    },
  },
}
export const clicks = bookCommands
