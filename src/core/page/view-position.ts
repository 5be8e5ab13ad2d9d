import { content } from '../markup.ts'
import { onAccountSwitch, state } from '../state.ts'
import { saveState } from '../store/save.ts'

/** Where the reader is on a page. */
export interface ViewPosition {
  key: string
  owner: string
  top: number
  left: number
  panels: { index: number; top: number; left: number }[]
}

const PANELS = '[data-scroll], .tabs, .item-study-panel'
const MAX_PANELS = 100

/** Two drawings with the same key show the same view. */
export function currentViewKey() {
  const { route, study, ui } = state
  if (route === 'article-detail')
    return [route, ui.readerBookId ?? ui.articleId, ui.readerBookId ? ui.readerChapterId : ui.articleChapterId].join(':')
  if (route !== 'study') return route
  const { session, phase } = study
  return `study:${session?.sessionId ?? ''}:${session?.queue[session.cursor]?.itemId ?? ''}:${phase}`
}
const owner = () => String(state.cloudProfile?.id ?? 'guest')
const fits = (position: ViewPosition | null): position is ViewPosition => position?.key === currentViewKey() && position.owner === owner()

/** The view that is drawn; empty before the first one. */
let drawnKey = ''
/** Waits until the page has grown enough to reach it. */
let pending: ViewPosition | null = null
let frame = 0
/** Where the reader left each page, and the control that had the focus there, for the step back to it. */
const left = new Map<string, ViewPosition & { control: Place | null }>()
let returning = false
onAccountSwitch(() => {
  drawnKey = ''
  left.clear()
  dropPendingView()
})

const panels = () => [...content().querySelectorAll(PANELS)]

const capture = (): ViewPosition => ({
  key: drawnKey,
  owner: owner(),
  top: window.scrollY,
  left: window.scrollX,
  panels: panels().map((panel, index) => ({ index, top: panel.scrollTop, left: panel.scrollLeft })),
})

function restore(position: ViewPosition) {
  window.scrollTo({ top: position.top, left: position.left, behavior: 'instant' })
  const found = panels()
  for (const { index, top, left } of position.panels.slice(0, MAX_PANELS)) found[index]?.scrollTo({ top, left, behavior: 'instant' })
}

function reached({ top, panels: rows }: ViewPosition) {
  if (window.scrollY < top - 1) return false
  const found = panels()
  return rows.every(row => row.top <= 0 || (found[row.index]?.scrollTop ?? -1) >= row.top - 1)
}

/** Goes on towards the place where the reader was; call it when a page has filled in content later. */
export function restorePendingView() {
  if (!pending) return
  if (fits(pending)) {
    restore(pending)
    if (reached(pending)) pending = null
  } else pending = null
}

/** The reader scrolls: nothing is put back any more. */
export function dropPendingView() {
  pending = null
  cancelAnimationFrame(frame)
  frame = 0
}

/** Content arrives piece by piece; the place is looked for once a frame. */
export function followGrowingPage() {
  new MutationObserver(() => {
    if (!pending || frame) return
    frame = requestAnimationFrame(() => {
      frame = 0
      restorePendingView()
    })
  }).observe(content(), { childList: true, subtree: true })
}

/** For a page that is hidden or closed. */
export function rememberVisiblePosition() {
  if (!drawnKey || drawnKey !== currentViewKey()) return
  state.ui.resumeView = capture()
  saveState()
}

/** The page that is drawn next is one that the reader comes back to. */
export function returnToPlace() {
  returning = true
}

// What was typed, and where

type Field = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement
const TYPED = 'input[id]:not([type=password], [type=file], [type=hidden]), textarea[id], select[id]'

/** The value that the page itself wrote into a field. */
function written(field: Field) {
  if (field instanceof HTMLSelectElement)
    return [...field.options].find(option => option.defaultSelected)?.value ?? field.options[0]?.value ?? ''
  return field instanceof HTMLInputElement && ['checkbox', 'radio'].includes(field.type) ? String(field.defaultChecked) : field.defaultValue
}

/** Returns what puts back every value that was typed, unless the page writes another one now. */
function keepInputs() {
  const rows = [...content().querySelectorAll<Field>(TYPED)].map(field => ({
    id: field.id,
    written: written(field),
    value: field.value,
    checked: field instanceof HTMLInputElement && field.checked,
  }))
  return () => {
    for (const row of rows) {
      const field = document.getElementById(row.id) as Field | null
      if (!field?.matches(TYPED) || !content().contains(field) || written(field) !== row.written) continue
      if (field instanceof HTMLInputElement) field.checked = row.checked
      if (field.value !== row.value) field.value = row.value
    }
  }
}

/** A box that is ticked. */
export const BOX = '[type="checkbox"], [type="radio"]'
export const PRESSABLE = `button, a[href], label, summary, ${BOX}, [role="button"], [data-route], [data-action]`

/** What a control is, so that its successor on a page that was drawn anew can be found. */
export function signature(element: Element) {
  const data = Object.entries((element as HTMLElement).dataset ?? {})
    .map(([name, value]) => `${name}=${value}`)
    .sort()
  return [element.localName, element.id, element.getAttribute('name'), element.getAttribute('aria-label'), ...data].join('|')
}
/** A control among those that are the same in all that tells them apart. */
interface Place {
  name: string
  signature: string
  at: number
}
const alike = (name: string, wanted: string, root: Element) =>
  [...root.querySelectorAll<HTMLElement>(name)].filter(element => signature(element) === wanted)
const findPlace = ({ name, signature, at }: Place, root: Element) => alike(name, signature, root)[at]
function placeOf(element: HTMLElement, root: Element): Place {
  const [name, wanted] = [element.localName, signature(element)]
  return { name, signature: wanted, at: alike(name, wanted, root).indexOf(element) }
}

/** What had the focus last. A button that is busy is disabled: browsers take the focus from it without a word. */
let lastFocused: HTMLElement | null = null
function holder() {
  const { activeElement, body } = document
  return activeElement === body && lastFocused?.isConnected && lastFocused.matches(':disabled') ? lastFocused : activeElement
}

/** A control that can be pressed again gets the focus back that it had before it was busy. */
export function followFocus() {
  document.addEventListener('focusin', ({ target }) => {
    lastFocused = target as HTMLElement
  })
  new MutationObserver(changes => {
    const enabled = changes.some(({ target }) => target === lastFocused) && !lastFocused?.matches(':disabled')
    if (enabled && document.activeElement === document.body) lastFocused?.focus({ preventScroll: true })
  }).observe(document.body, { subtree: true, attributeFilter: ['disabled'] })
}

/** Returns what finds a control again, or the one that stands in its place by then. */
export function trace(element: HTMLElement, root: Element = document.body) {
  const place = placeOf(element, root)
  return () => (element.isConnected ? element : findPlace(place, root))
}

/** Returns what gives the focus back to a control, or to the one that stands in its place by then. */
export function keepFocus(element: Element | null = holder(), root: Element = document.body) {
  if (!(element instanceof HTMLElement) || element === document.body || !root.contains(element)) return () => false
  const find = trace(element, root)
  const selection = element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement ? selectionOf(element) : null
  return () => {
    let successor = find()
    if (!successor) return false
    if (document.activeElement === successor) return true
    if (successor.matches(':disabled')) {
      lastFocused = successor
      return true
    }
    const untold = successor !== element && element.matches('[type=number], [type=email]')
    if (untold && element.isEqualNode(successor)) {
      // Such a field doesn't tell what is marked in it: it comes back itself, and knows.
      successor.replaceWith(element)
      successor = element
    }
    successor.focus({ preventScroll: true })
    // Another value has come meanwhile. What is typed takes its place: it isn't put before it.
    if (untold && (successor as HTMLInputElement).value !== (element as HTMLInputElement).value) (successor as HTMLInputElement).select()
    if (selection) (successor as HTMLInputElement).setSelectionRange(...selection)
    return document.activeElement === successor
  }
}

function selectionOf(field: HTMLInputElement | HTMLTextAreaElement): [number, number] | null {
  return field.selectionStart === null || field.selectionEnd === null ? null : [field.selectionStart, field.selectionEnd]
}

/**
 * Call it before a page is drawn anew, and its result after. The same view keeps its place, what was typed and the focus; one that
 * the reader comes back to keeps its place; any other begins at the top.
 */
export function keepPlace() {
  cancelAnimationFrame(frame)
  frame = 0
  const key = currentViewKey()
  const same = drawnKey === key
  const focused = holder() as HTMLElement
  const inContent = content().contains(focused)
  if (drawnKey && !same && !drawnKey.startsWith('study:')) {
    // A field would open the keyboard of a phone.
    const control = inContent && focused.matches(PRESSABLE) ? placeOf(focused, content()) : null
    left.set(drawnKey, { ...capture(), control })
  }
  const before = returning ? left.get(key) : null
  const known = returning ? before : drawnKey ? null : state.ui.resumeView
  const position = fits(pending) ? pending : same ? capture() : (known ?? null)
  pending = !same && fits(position) ? position : null
  returning = false
  const inputs = same ? keepInputs() : null
  const focus = same ? keepFocus(focused, content()) : null
  return () => {
    drawnKey = currentViewKey()
    if (same) inputs?.()
    if (fits(position)) {
      restore(position)
      const { scrollY } = window
      // Once more when the new page has its layout, unless it was put somewhere else meanwhile.
      frame = requestAnimationFrame(() => {
        frame = 0
        if (fits(position) && window.scrollY === scrollY) restore(position)
      })
    } else window.scrollTo({ top: 0, left: 0, behavior: 'instant' })
    if (before?.control && fits(before)) findPlace(before.control, content())?.focus({ preventScroll: true })
    // A control that is gone, or a sheet that led here, leaves the focus at the page's beginning, not at the document's, unless the page has
    // put it somewhere itself.
    if ((inContent || !same) && !focus?.() && document.activeElement === document.body) content().focus({ preventScroll: true })
    restorePendingView()
  }
}
