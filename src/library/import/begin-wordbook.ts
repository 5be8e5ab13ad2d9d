import type { UserWordbook } from '../../cloud/wordbooks.ts'
import type { Command } from '../../core/commands.ts'
import { html } from '../../core/markup.ts'
import { openDialog } from '../../core/page/dialogs.ts'
import { pinPage } from '../../core/pin.ts'
import { onAccountSwitch } from '../../core/state.ts'
import type { StudyItem } from '../../engine/types.ts'
import { correctedEntry } from '../own/corrected-entry.ts'
import { openedWordbook } from '../own/wordbook-items.ts'
import { showImportDraft } from './import-composer.ts'
import { emptyDraft, resumeDraft, type SaidOfEntry, takeDraft, type UserWordbookImportDraft, wordbookDraft } from './import-draft.ts'
import { checkLink, type ImportEntry, importEntries, savedEntry, takeCompleteEntry } from './import-entry.ts'
import { matchOfficialContent } from './official-matches.ts'

/**
 * Word books that are made of something: the next version of a book, or a book of favourites. Each press of the button makes them anew, unless
 * changes were left there. Then their maker chooses: to begin anew all the same, or to go on. Who goes on finds all as it was left, and takes
 * over what the source says otherwise since: words that were added or removed there, and each text that was corrected. The question names them.
 */

/** What the question is about: the book as it is made anew. */
let asked: UserWordbookImportDraft | null = null
onAccountSwitch(() => {
  asked = null
})

export const saidOf = ({ inputText, meaningZh, completeEntry }: ImportEntry): SaidOfEntry => ({
  inputText,
  meaningZh,
  whole: completeEntry ? JSON.stringify(completeEntry) : '',
})
const isSame = (one: SaidOfEntry | undefined, other: SaidOfEntry | undefined) =>
  one?.inputText === other?.inputText && one?.meaningZh === other?.meaningZh && one?.whole === other?.whole

export function beginWordbook(anew: UserWordbookImportDraft) {
  const left = resumeDraft(anew.source)
  if (!left?.changed) return begin(anew)
  asked = anew
  const names = [...new Set([...anew.said.keys(), ...left.said.keys()])]
  const changed = names.filter(name => !isSame(anew.said.get(name), left.said.get(name)))
  const words = changed.map(name => (anew.said.get(name) ?? left.said.get(name)!).inputText)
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

/** Entries of a book; what they are linked to is looked for anew where they were corrected into something else. */
async function savedEntries(shown: readonly StudyItem[]): Promise<ImportEntry[]> {
  const items = shown.map(savedEntry)
  const isOther = ({ candidates }: ImportEntry, i: number) => Boolean(shown[i].correctionCount) && !candidates.length
  const others = items.filter(isOther)
  const found = others.length ? importEntries(await matchOfficialContent(others).catch(() => [])) : []
  const linked = new Map(found.map(entry => [entry.from, entry]))
  return items.map(entry => linked.get(entry.from) ?? entry)
}

/** The next version of the book whose page is open, with its entries as they are. */
export async function beginNextVersion({ id: targetWordbookId, title, description, source_type: sourceType }: UserWordbook) {
  const { revisionId: expectedRevisionId, items: shown } = openedWordbook
  const base = { expectedRevisionId, expectedCorrections: shown.reduce((sum, { correctionCount = 0 }) => sum + correctionCount, 0) }
  const current = pinPage()
  const items = await savedEntries(shown)
  if (!current()) return
  const said = new Map(items.map(entry => [entry.from!, saidOf(entry)]))
  beginWordbook({ ...emptyDraft(targetWordbookId), said, targetWordbookId, base, title, description, sourceType, items })
}

/** A text that is being written is nobody's to change. */
const isWritten = ({ items }: UserWordbookImportDraft) => items.length === 0

function begin(anew: UserWordbookImportDraft) {
  takeDraft(anew)
  showImportDraft()
}

/** An entry as it was left, with the texts that its source has corrected since. */
function caughtUp(mine: ImportEntry, before: SaidOfEntry, now: ImportEntry): ImportEntry {
  if (isSame(saidOf(mine), before)) return now
  const meaningZh = now.meaningZh === before.meaningZh ? mine.meaningZh : now.meaningZh
  const entry = { ...(now.inputText === before.inputText ? mine : now), meaningZh }
  if (mine.completeEntry) entry.completeEntry = correctedEntry(mine.completeEntry, entry.inputText, meaningZh)
  takeCompleteEntry(entry)
  checkLink(entry)
  return entry
}

function resume() {
  const anew = asked!
  const left = wordbookDraft()!
  // Who has heard what was saved meanwhile may save something else in its place.
  left.base = anew.base
  if (!isWritten(left)) {
    const source = new Map(anew.items.map(entry => [entry.from, entry]))
    left.items = left.items.flatMap(mine => {
      const before = left.said.get(mine.from ?? '')
      const now = source.get(mine.from)
      if (!before) return mine
      if (!now) return []
      return isSame(before, anew.said.get(mine.from!)) ? mine : caughtUp(mine, before, now)
    })
    for (const [at, entry] of anew.items.entries()) if (!left.said.has(entry.from!)) left.items.splice(at, 0, entry)
    left.said = anew.said
  }
  showImportDraft()
}

export const beginCommands: Command[] = [
  { on: '[data-action="begin-import-anew"]', run: () => begin(asked!) },
  { on: '[data-action="resume-import"]', run: resume },
]
