import type { Command } from '../../core/commands.ts'
import { html } from '../../core/markup.ts'
import { openDialog } from '../../core/page/dialogs.ts'
import { onAccountSwitch } from '../../core/state.ts'
import { showImportDraft } from './import-composer.ts'
import { resumeDraft, takeDraft, type UserWordbookImportDraft, wordbookDraft } from './import-draft.ts'

/**
 * Word books that are made of something: the next version of a book, or a book of favourites. Each press of the button makes them anew, unless
 * changes were left there. Then their maker chooses: to begin anew all the same, or to go on. Who goes on finds the words that were added to the
 * source since, corrected there or removed as they are there now, and all others as they were left. The question names them.
 */

/** What the question is about: the book as it is made anew, and the words of which its source says something else than before. */
let asked: { anew: UserWordbookImportDraft; words: readonly string[] } | null = null
onAccountSwitch(() => {
  asked = null
})

export function beginWordbook(anew: UserWordbookImportDraft) {
  const left = resumeDraft(anew.source)
  if (!left?.changed) return begin(anew)
  const words = [...new Set([...anew.said.keys(), ...left.said.keys()])].filter(word => anew.said.get(word) !== left.said.get(word))
  asked = { anew, words }
  const named = words.slice(0, MOST_NAMED).join('、') + (words.length > MOST_NAMED ? ` 等 ${words.length} 个` : '')
  openDialog(
    '继续上次的修改？',
    html`<p class="note">“${anew.title}”有未保存的修改。</p>
      ${named && html`<p class="note">此后原来的词条又有变动（${named}），继续修改时${isWritten(left) ? '不会包含这些变动' : '会一并更新'}。</p>`}
      <div class="actions">
        <button class="button secondary" type="button" data-action="begin-import-anew">重新开始</button>
        <button class="button primary" type="button" data-action="resume-import">继续修改</button>
      </div>`,
  )
}
const MOST_NAMED = 8

/** A text that is being written is nobody's to change. */
const isWritten = ({ items }: UserWordbookImportDraft) => items.length === 0

function begin(anew: UserWordbookImportDraft) {
  takeDraft(anew)
  showImportDraft()
}

function resume() {
  const { anew, words } = asked!
  const left = wordbookDraft()!
  // Who has heard what was saved meanwhile may save something else in its place.
  left.baseRevisionId = anew.baseRevisionId
  if (!isWritten(left)) {
    const changed = new Set(words)
    left.items = left.items.filter(({ inputText }) => !changed.has(inputText))
    for (const [at, entry] of anew.items.entries()) if (changed.has(entry.inputText)) left.items.splice(at, 0, entry)
    left.said = anew.said
  }
  showImportDraft()
}

export const beginCommands: Command[] = [
  { on: '[data-action="begin-import-anew"]', run: () => begin(asked!.anew) },
  { on: '[data-action="resume-import"]', run: resume },
]
