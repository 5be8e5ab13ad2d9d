/*
 * Opens a sheet for a tapped word, looks the word up and fills the sheet as results come in: an
 * early match first, then the settled one, or else a note with an optional translation. If a
 * dictionary pack is still arriving, the word is looked up once more after it. One lookup is
 * current at a time, held in `shown`; the commands for details, the other word and retrying work
 * on that one. Each write after a wait first checks that the dialog and the account are still the
 * same.
 */
import { type Command, isReadTap } from '../core/commands.ts'
import { content, html, type Markup, put } from '../core/markup.ts'
import { meaningMarkup } from '../core/meanings.ts'
import { closeDialog, openDialog, pinDialog } from '../core/page/dialogs.ts'
import { icon } from '../core/page/icons.ts'
import { pinAccount } from '../core/pin.ts'
import { onAccountSwitch, state } from '../core/state.ts'
import { cleanEnglishDisplayIpa } from '../engine/ipa.ts'
import { type ExampleLookupMatch, lookupExampleWord, verbMeaning } from './find-word.ts'
import type { DictionarySearchResult } from './hits.ts'
import { isCapital, isName } from './names.ts'
import { openDetail, openGlobalDictionaryResult } from './resolve.ts'
import { prepareDictionary } from './search.ts'
import * as searchPack from './search-pack.ts'
import { endTranslation, offerTranslation } from './word-translation.ts'

/** What a tapped word means: the page stays readable beside it. */

interface WordLookupOptions {
  /** Offers the gateway's translation of a word that nobody has. */
  allowAiTranslation?: boolean
  /** Finds the tapped word after the page was drawn anew. */
  again?(): HTMLElement | undefined
}

/**
 * The tapped element may be replaced when the page is drawn anew, and the match grows from null to
 * an early and then a settled one. Both are therefore updated in place.
 */
interface WordLookup extends WordLookupOptions {
  root: HTMLElement
  word: string
  tapped: HTMLElement
  match: ExampleLookupMatch | null
}
/**
 * Null while no sheet is current. The commands read it at the time of the press, not when the
 * sheet was drawn.
 */
let shown: WordLookup | null = null

// Markup

const headMarkup = (word: string) => html`<header>
  <h2 class="study-word small" lang="en" style="--chars:${word.length}">${word}</h2>
  <button class="icon-button example-word-speak" type="button" data-speak="${word}" data-accent="${state.settings.accent}" aria-label="朗读${word}">${icon('speaker')}</button>
</header>`

/**
 * Each row: the name on the button, the accent to speak with, and the field for the pronunciation
 * in an item and in a search result.
 */
const ACCENTS = [
  ['美', 'en-US', 'ipaUs', 'ipa_us'],
  ['英', 'en-GB', 'ipaUk', 'ipa_uk'],
] as const

/**
 * The item's pronunciation goes before the result's. An accent without one gets no button, and the
 * note appears when both are missing.
 */
function ipaMarkup(word: string, { item, result }: ExampleLookupMatch) {
  const known = ACCENTS.flatMap(([name, accent, ofItem, ofResult]) => {
    const ipa = cleanEnglishDisplayIpa(item?.[ofItem] || result?.[ofResult] || '')
    return ipa ? html`<button type="button" data-speak="${word}" data-accent="${accent}">${name} <span>/${ipa}/</span></button>` : []
  })
  return html`<p class="ipa">${known.length > 0 ? known : html`<span class="muted">暂无音标</span>`}</p>`
}

/** What the word itself means besides the one that it is a form of: “works” is 工厂, and “eggs” nothing more. */
function ownMeanings({ other, item, result }: ExampleLookupMatch): string {
  // Both known meanings in one string, so that a sense already shown on the sheet isn't repeated.
  const known = `${item?.meaning}；${result?.meaning_zh}`
  // A “；” starts a new line only before a label such as “n. ”. So “v. 工作；n. 工厂；作品” gives two
  // lines; if 工作 and 作品 are known, the first line goes and the second becomes “n. 工厂”.
  const lines = other?.meaning_zh.split(/\n|；(?=[a-z]+\. )/).flatMap(line => {
    const [label = ''] = /^[a-z]+\. */.exec(line) ?? []
    const senses = line.slice(label.length).split('；')
    const others = senses.filter(sense => !known.includes(sense))
    return others.length > 0 ? label + others.join('；') : []
  })
  return lines?.join('\n') ?? ''
}

/** `settled`: no item is looked for any more. */
function foundMarkup(rawWord: string, match: ExampleLookupMatch, settled: boolean): Markup {
  const { item, result, other } = match
  const word = item?.word || result?.display_text || rawWord
  // Ignores case, so a capital at the start of a sentence doesn't make a word a form. The note
  // with the tapped spelling below does compare case.
  const isForm = word.toLowerCase() !== rawWord.toLowerCase()
  // For a form, the other word's own remaining meanings; otherwise what `verbMeaning` gives for
  // the other word. Empty when there is no other word, and then the button in `named` isn't used.
  const others = isForm ? ownMeanings(match) : other && verbMeaning(other)
  const named = html`<button type="button" lang="en" data-action="example-word-other">${other?.display_text}</button>`
  return html`${headMarkup(word)}
    ${word !== rawWord && html`<small>例句词形：<span lang="en">${rawWord}</span></small>`}
    ${ipaMarkup(word, match)}
    <p class="meaning">${meaningMarkup(item ?? result?.meaning_zh.trim() ?? '', '暂未收录')}${
      others && html`<small>${isForm ? html`${named} 也指` : html`也是 ${named} 的词形`}</small>${meaningMarkup(others)}`
    }</p>
    ${
      item || !settled
        ? html`<button class="button primary wide" type="button" data-action="example-word-detail">查看完整详情</button>`
        : html`<p class="quota">已找到释义，暂不能打开完整详情</p>`
    }`
}

const unavailableMarkup = (word: string, message: string, retry?: Markup) => html`${headMarkup(word)}
  <p class="ipa"><span class="muted">暂无音标</span></p>
  <p class="meaning"><span class="muted">${message}</span></p>
  ${retry}`

// The sheet

/** The word of an element, in an example sentence or in an article. */
const wordOf = ({ dataset }: HTMLElement) => (dataset.exampleWord ?? dataset.readerWord ?? '').trim()

/**
 * Clears marks in the whole document first, so that one word at most is marked even if an earlier
 * element was replaced.
 */
const mark = (tapped: HTMLElement) => {
  for (const word of document.querySelectorAll(':is([data-example-word], [data-reader-word]).is-active')) word.classList.remove('is-active')
  tapped.classList.add('is-active')
}

/**
 * Also runs when the dialog is dismissed, so it must cope with nothing being shown.
 */
function forget() {
  endTranslation()
  shown?.tapped.classList.remove('is-active')
  shown = null
}

export function closeExampleWordLookup() {
  if (!shown) return
  // Taken before `forget`, which sets `shown` to null.
  const { root } = shown
  forget()
  closeDialog(root)
}
onAccountSwitch(closeExampleWordLookup)

/** Shows what the word of an element means. */
export async function showExampleWordLookup(tapped: HTMLElement, options: WordLookupOptions = {}) {
  const word = wordOf(tapped)
  if (word) await look(word, tapped, options)
}

/**
 * Opens the sheet and stays with it until the lookup has settled. A retry comes here too, with the
 * old lookup as its options.
 */
async function look(word: string, tapped: HTMLElement, options: WordLookupOptions) {
  // Has to come before the new sheet is set up: it resets `shown` and ends a running translation.
  closeExampleWordLookup()
  prepareDictionary()
  const root = openDialog(
    '查词',
    html`<div class="found" aria-live="polite"><p class="muted">正在查词…</p></div>
      <button class="button secondary wide" type="button" data-action="modal-close">关闭</button>`,
    { plain: true, dismiss: forget, back },
  )
  // The spread goes first: on a retry the options are the previous lookup, whose root and match
  // must not survive.
  const mine: WordLookup = { ...options, root, word, tapped, match: null }
  const alike = () => [...content().querySelectorAll<HTMLElement>('[data-example-word]')].filter(one => wordOf(one) === word)
  // The place among equal words finds the same one again: for the second “work” it is 1, and after
  // a redraw `alike()[1]` is taken. An element that isn't in the list gives -1, which finds
  // nothing, so the old element is kept.
  const place = alike().indexOf(tapped)
  const again = options.again ?? (() => alike()[place])
  // Makes this lookup the current one, for the first time and when its dialog calls back. It reads
  // `mine`, so it can't run before that is set.
  function back() {
    shown = mine
    if (!mine.tapped.isConnected) mine.tapped = again() ?? mine.tapped
    mark(mine.tapped)
  }
  back()

  const [open, account] = [pinDialog(root), pinAccount()]
  const wanted = () => open() && account()
  const body = root.querySelector('.found') as HTMLElement
  // Judged once from the tapped element, before the waits in which the page may be redrawn.
  const written = { capital: isCapital(word, tapped), name: isName(word, tapped) }
  // An early match is shown unsettled, which keeps the detail button even without an item. The
  // match is stored so that the commands and the error path can use it.
  const show = (match: ExampleLookupMatch, settled: boolean) => {
    if (!wanted()) return
    mine.match = match
    put(body, foundMarkup(word, match, settled))
  }
  try {
    const match = await lookupExampleWord(word, { ...written, wanted, onMatch: early => show(early, false) })
    // When the lookup ends with nothing, an early match still counts.
    const best = match ?? mine.match
    if (best) return show(best, true)
    if (!wanted()) return
    // Names end here, without a translation or a wait for the dictionary.
    if (written.name) return put(body, unavailableMarkup(word, '人名'))
    const { arriving } = searchPack
    put(body, unavailableMarkup(word, arriving ? '正在下载词典，请稍候…' : '暂未收录'))
    // Kept at hand because its text is changed later, without drawing the body again.
    const said = body.querySelector('.meaning > .muted') as HTMLElement
    if (options.allowAiTranslation) offerTranslation(body, word, wanted)
    // Without a download under way the answer is final. Otherwise the word gets one more lookup
    // when the download is done.
    if (!arriving) return
    await arriving
    const late = await lookupExampleWord(word, { ...written, wanted })
    if (!late) said.textContent = '暂未收录'
    else if (wanted()) {
      // Ended before the body that the translation was offered in is replaced.
      endTranslation()
      show(late, true)
    }
  } catch {
    // A failure doesn't take away a match that was already shown; it only settles it. A failed
    // download ends here too and offers a retry.
    if (mine.match) return show(mine.match, true)
    const retry = html`<button class="button secondary wide" type="button" data-example-word-retry>重试</button>`
    if (wanted()) put(body, unavailableMarkup(word, '查词失败，请重试', retry))
  }
}

/**
 * Pinned to the sheet that is current at the press.
 */
const openHit = (hit: DictionarySearchResult) => openGlobalDictionaryResult(hit, pinDialog(shown?.root))

/** The item may still be looked for: then the hit opens. */
function openMatch() {
  // Before a match arrives both are undefined, and a press does nothing.
  const { item, result } = shown?.match ?? {}
  return item ? openDetail(item) : result && openHit(result)
}

export const exampleLookupCommands: Command[] = [
  {
    on: '[data-example-word]',
    when: isReadTap,
    run(tapped, event) {
      event.preventDefault()
      return showExampleWordLookup(tapped)
    },
  },
  { on: '[data-action="example-word-detail"]', run: openMatch },
  { on: '[data-action="example-word-other"]', run: () => shown?.match?.other && openHit(shown.match.other) },
  { on: '[data-example-word-retry]', run: () => shown && look(shown.word, shown.tapped, shown) },
]
