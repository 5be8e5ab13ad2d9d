import type { Command } from '../core/commands.ts'
import { failureText } from '../core/failure.ts'
import { busyButton } from '../core/forms.ts'
import { html, type Markup, put } from '../core/markup.ts'
import { closeDialog, dialogOpen, openDialog, pinDialog } from '../core/page/dialogs.ts'
import { authLoading } from '../core/page/gate.ts'
import { icon } from '../core/page/icons.ts'
import { afterPress } from '../core/page/press.ts'
import { startupPending } from '../core/page/startup.ts'
import { patch } from '../core/patch.ts'
import { latest, pinAccount } from '../core/pin.ts'
import { onAccountSwitch, state } from '../core/state.ts'
import { change } from '../engine/change.ts'
import { quickItemOf } from '../study/browse/quick-page.ts'
import { closeQuickActions } from '../study/browse/quick-swipe.ts'
import { type DictionarySearchResult, isWrittenApart } from './hits.ts'
import { entryIdentity, forgetLookup, lookupHistory, rememberLookup } from './lookup-history.ts'
import { openGlobalDictionaryResult } from './resolve.ts'
import { type DictionarySearchResponse, prepareDictionary, searchGlobalDictionary } from './search.ts'
import { arriving } from './search-pack.ts'

const LONGEST_QUERY = 80
const TYPING_PAUSE_MS = 240
/** So long the rows of the query before stay, so that a quick answer takes their place at once. */
const OLD_ROWS_MS = 300

/** One opened sheet. It may wait aside while a detail is read that was opened from it. */
interface Lookup {
  root: HTMLElement
  owner: () => boolean
  rows: ShownRow[]
  /** The status line without what is only being done. */
  summary: string
  typing?: ReturnType<typeof setTimeout>
  search: AbortController | null
  /** What was pressed last. */
  pressed?: HTMLElement
}
interface ShownRow {
  hit: DictionarySearchResult
  /** The first one that was shown: it doesn't change under the reader's eyes. */
  meaning: string
}

const lookups = new WeakMap<Element, Lookup>()
const part = ({ root }: Lookup, selector: string) => root.querySelector(selector) as HTMLElement

// Opening and closing

/** Whether a gesture may open the sheet now. */
export function canOpen(): boolean {
  const editing = document.activeElement?.matches('input, textarea, select, [contenteditable="true"]')
  return Boolean(state.cloudProfile) && !authLoading && !startupPending() && !dialogOpen() && !editing
}

/** Opens the dictionary, with a query at once with what it finds. */
export function open(query = '') {
  close()
  prepareDictionary()
  const text = query.trim().slice(0, LONGEST_QUERY)
  const root = openDialog(
    '全局查词',
    html`<div class="lookup">
      <form class="search" role="search" id="lookupForm">
        ${icon('search', 'small')}
        <input id="lookupQuery" type="text" autofocus maxlength="${LONGEST_QUERY}" value="${text}" enterkeyhint="search" autocomplete="off"
          autocapitalize="off" autocorrect="off" spellcheck="false" aria-label="查词" placeholder="英文词、词组或中文释义">
        <button class="button text compact" type="submit">搜索</button>
      </form>
      <div class="history"></div>
      <p class="status" role="status"></p>
      <div class="results"></div>
    </div>`,
    { layer: 'globalLookup', dismiss: () => stop(lookup), back: () => comeBack(lookup) },
  )
  const lookup: Lookup = { root, owner: pinAccount(), rows: [], summary: '', search: null }
  lookups.set(root, lookup)
  drawHistory(lookup)
  if (text) void search(lookup, text)
}

/** To what was pressed; where that was drawn anew, the entry stands first among those looked up last. */
function comeBack(lookup: Lookup) {
  const place = lookup.pressed?.isConnected ? lookup.pressed : lookup.root.querySelector<HTMLElement>('[data-lookup-history]')
  place?.focus({ preventScroll: true })
}

/** Nothing more is looked for. */
function stop(lookup: Lookup | undefined) {
  clearTimeout(lookup?.typing)
  lookup?.search?.abort()
}

export function close() {
  const root = document.getElementById('globalLookup')
  if (!root) return
  stop(lookups.get(root))
  closeDialog(root)
}
onAccountSwitch(close)

// Drawing

function tell(lookup: Lookup, text: string, failed = false) {
  const status = part(lookup, '.status')
  status.classList.toggle('failed', failed)
  status.textContent = text
}

function drawHistory(lookup: Lookup) {
  const history = part(lookup, '.history')
  const rows = lookupHistory()
  history.hidden = rows.length === 0
  put(
    history,
    html`${rows.map(
      ({ display_text: text }, i) => html`<span>
        <button type="button" title="${text}" lang="en" data-lookup-history="${i}">${text}</button>
        <button type="button" aria-label="删除${text}" data-lookup-forget="${i}">${icon('close', 'small')}</button>
      </span>`,
    )}`,
  )
}

/** Each source parts the parts of speech in its own way. */
const PARTS = /\n|；(?=[a-z]+\. )/g

const rowMarkup = ({ hit, meaning }: ShownRow) => html`<button class="row" type="button" data-lookup-result="${rowIdentity(hit)}">
  <span class="label"><b lang="en">${hit.display_text}</b><small>${meaning.replace(PARTS, '　') || '暂无中文释义'}</small></span>${icon('next', 'small')}
</button>`

const drawResults = (lookup: Lookup, markup: Markup) => patch(part(lookup, '.results'), markup)

// Searching

/** The same row in the answers of several sources. */
const rowIdentity = (hit: DictionarySearchResult) => {
  if (hit.result_key.startsWith('user:') || isWrittenApart(hit)) return hit.result_key
  return hit.user_entry_id ? entryIdentity(hit) : `${hit.content_type}:${hit.display_text.normalize('NFKC').trim().toLowerCase()}`
}

/**
 * The rows to show when another source has answered: those that stand there keep their places and their meanings, except that the
 * dictionary can have more than a book. New ones follow, and a better match still goes up; of several that do, the source's own order
 * holds. `shown` has every row of this search.
 */
export function steadyRows(shown: Map<string, ShownRow>, hits: readonly DictionarySearchResult[]): ShownRow[] {
  for (const hit of hits) {
    const identity = rowIdentity(hit)
    const known = shown.get(identity)
    if (known?.hit.match_score !== hit.match_score) shown.delete(identity)
    const isFuller = known?.hit.local_item && !hit.local_item
    shown.set(identity, { hit, meaning: (!isFuller && known?.meaning) || hit.meaning_zh })
  }
  const found = new Set(hits.map(rowIdentity))
  return [...shown].flatMap(([identity, row]) => (found.has(identity) ? row : [])).sort((a, b) => a.hit.match_score - b.hit.match_score)
}

const looking = () => (arriving ? '正在下载词典…' : '正在全词库查找…')
const summaryOf = ({ pending, offline }: DictionarySearchResponse, count: number) =>
  pending && count === 0
    ? looking()
    : pending
      ? `已找到 ${count} 条，正在补充…`
      : offline
        ? '当前为离线结果；联网后可查全部词库'
        : `${count} 条结果`

async function search(lookup: Lookup, query: string) {
  stop(lookup)
  lookup.search = new AbortController()
  const { signal } = lookup.search
  const text = query.trim()
  if (!text) {
    lookup.rows = []
    drawResults(lookup, html``)
    return tell(lookup, (lookup.summary = ''))
  }
  tell(lookup, (lookup.summary = looking()))
  const shown = new Map<string, ShownRow>()
  const show = async (response: DictionarySearchResponse) => {
    clearTimeout(late)
    await afterPress()
    if (signal.aborted) return
    // The best match of a new search stands first.
    if (shown.size === 0) part(lookup, '.results').scrollTop = 0
    lookup.rows = steadyRows(shown, response.results)
    drawResults(
      lookup,
      lookup.rows.length > 0 || response.pending ? html`${lookup.rows.map(rowMarkup)}` : html`<p class="muted none">没有找到匹配词条</p>`,
    )
    tell(lookup, (lookup.summary = summaryOf(response, lookup.rows.length)))
  }
  const late = setTimeout(() => show({ results: [], pending: true }), OLD_ROWS_MS)
  try {
    const first = await searchGlobalDictionary(text, { streamLocal: true, onUpdate: show, signal })
    await show(first)
    if (first.followUp) await show(await first.followUp)
  } catch (error) {
    clearTimeout(late)
    if (signal.aborted) return
    change(lookup, { rows: [], summary: '' })
    drawResults(lookup, html`<p class="muted none">暂时无法查词</p>`)
    tell(lookup, failureText(error, '请检查网络后重试'), true)
  }
}

const queryOf = (lookup: Lookup) => (part(lookup, '#lookupQuery') as HTMLInputElement).value

/** Somebody types: what was looked for is out of date, and the next search waits for a pause. */
function type(lookup: Lookup) {
  stop(lookup)
  lookup.typing = setTimeout(() => search(lookup, queryOf(lookup)), TYPING_PAUSE_MS)
}

// Entries

const newest = latest()

async function openRow(lookup: Lookup, button: HTMLButtonElement, hit: DictionarySearchResult | undefined) {
  if (!hit || !lookup.owner()) return
  const [mine, shown] = [newest(), pinDialog(lookup.root)]
  const current = () => mine() && shown() && lookup.owner()
  lookup.pressed = button
  const release = busyButton(button)
  tell(lookup, '正在打开词条详情…')
  try {
    if (!(await openGlobalDictionaryResult(hit, current))) return
    rememberLookup(hit)
    drawHistory(lookup)
    tell(lookup, lookup.summary)
  } catch (error) {
    if (current()) tell(lookup, failureText(error, '词条详情打开失败'), true)
  } finally {
    release()
  }
}

function forget(lookup: Lookup, at: number) {
  const hit = lookupHistory()[at]
  if (!hit || !lookup.owner()) return
  forgetLookup(hit)
  drawHistory(lookup)
  const next = lookup.root.querySelectorAll<HTMLElement>('[data-lookup-forget]')[at] ?? part(lookup, '.sheet')
  next.focus()
}

// Commands

const onSheet = (run: (lookup: Lookup, element: HTMLElement) => unknown) => (element: HTMLElement) => {
  const lookup = lookups.get(element.closest('#globalLookup') as Element)
  return lookup && run(lookup, element)
}

/** The learner's word of the quick page, with its phrases and relatives. */
function lookUpQuickWord(button: HTMLElement) {
  closeQuickActions()
  const item = quickItemOf(button)
  if (item) open(item.word)
}

export const lookupCommands: Command[] = [
  { on: '[data-action="open-global-lookup"]', run: () => open() },
  { on: '[data-action="quick-lookup"]', run: lookUpQuickWord },
  // A meaning on the card while a teacher coaches.
  { on: '[data-coaching-meaning]', run: ({ dataset }) => open(dataset.coachingMeaning) },
  {
    on: '[data-lookup-result]',
    run: onSheet((lookup, row) => {
      const shown = lookup.rows.find(({ hit }) => rowIdentity(hit) === row.dataset.lookupResult)
      return openRow(lookup, row as HTMLButtonElement, shown?.hit)
    }),
  },
  {
    on: '[data-lookup-history]',
    run: onSheet((lookup, chip) => openRow(lookup, chip as HTMLButtonElement, lookupHistory()[Number(chip.dataset.lookupHistory)])),
  },
  { on: '[data-lookup-forget]', run: onSheet((lookup, button) => forget(lookup, Number(button.dataset.lookupForget))) },
]

/** The arrow keys lead from the field into the results and back. */
export function moveInResults({ key, target }: KeyboardEvent): boolean {
  const step = { ArrowDown: 1, ArrowUp: -1 }[key]
  const places = [...document.querySelectorAll<HTMLElement>('#globalLookup :is(#lookupQuery, [data-lookup-result])')]
  const at = places.indexOf(target as HTMLElement)
  if (!step || at < 0) return false
  places[Math.min(places.length - 1, Math.max(0, at + step))].focus()
  return true
}

export const lookupInputs: Command[] = [{ on: '#lookupQuery', run: onSheet(type) }]
export const lookupSubmits: Command<SubmitEvent>[] = [{ on: '#lookupForm', run: onSheet(lookup => search(lookup, queryOf(lookup))) }]
