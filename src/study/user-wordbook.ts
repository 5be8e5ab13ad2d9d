/*
 * Handles two kinds of button for a user's word book: one starts a study session with the whole
 * book, the other opens a single entry in the quick preview. Starting a session first makes the
 * book the active one and only then begins the session in mode 'new'. Both handlers find out what
 * was clicked from the shared state of the opened book.
 */
import type { UserWordbook } from '../cloud/wordbooks.ts'
import type { Command } from '../core/commands.ts'
import { failureText } from '../core/failure.ts'
import { toast } from '../core/page/display.ts'
import { pinPage } from '../core/pin.ts'
import { activateUserWordbookStudy } from '../library/own/opened-wordbook.ts'
import { selectedUserWordbook } from '../library/own/user-wordbooks.ts'
import { openedWordbook } from '../library/own/wordbook-items.ts'
import { beginStudySession } from './begin.ts'
import { openQuickStudy } from './preview.ts'
import { runStudyButton } from './start-commands.ts'

// The book's page

/** Studies a user's word book from its page. */
export async function requestUserWordbookStudy(book: UserWordbook): Promise<void> {
  // Who has left the page meanwhile goes on with the old book.
  const current = pinPage()
  await activateUserWordbookStudy(book, current)
  if (current()) await beginStudySession('new')
}

const start = (button: HTMLElement) =>
  runStudyButton(button, async () => {
    // A selected book goes before the opened one. With neither, the click passes without a
    // message.
    const book = selectedUserWordbook() ?? openedWordbook.book
    try {
      if (book) await requestUserWordbookStudy(book)
    } catch (error) {
      toast(failureText(error, '词书学习启动失败'))
    }
  })

function openItem({ dataset }: HTMLElement) {
  const item = openedWordbook.items.find(({ revisionItemId }) => revisionItemId === dataset.revisionItemId)
  if (item) openQuickStudy(item, 'user-wordbook')
  else toast('词条已更新，请刷新后重试')
}

export const userWordbookStudyCommands: Command[] = [
  { on: '[data-action="start-user-wordbook-study"]', run: start },
  { on: '[data-action="open-user-wordbook-item"]', run: openItem },
]
