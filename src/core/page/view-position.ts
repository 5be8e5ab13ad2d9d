import { content } from '../markup.ts'
import { BOX, kindOf } from '../patch.ts'
import { type Route, row } from '../routes.ts'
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

/** What the pages are about that show now one thing, now another. */
const SUBJECTS: Partial<Record<Route, () => unknown[]>> = {
  study: () => {
    const { session, phase } = state.study
    return [session?.sessionId, session?.queue[session.cursor]?.itemId, phase]
  },
  'article-detail': () => {
    const { readerBookId, readerChapterId, articleId, articleChapterId } = state.ui
    return readerBookId ? [readerBookId, readerChapterId] : [articleId, articleChapterId]
  },
  'user-wordbook': () => [state.library.selectedUserWordbookId],
  'favorite-wordbook': () => [state.ui.personalWordbookId],
  'common-appendix-detail': () => [state.ui.commonAppendixId],
}

/** Two drawings with the same key show the same view: the later one changes only what differs. */
function currentViewKey() {
  const { route, ui } = state
  return [route, ...(SUBJECTS[route]?.() ?? (row(route).keepsStudent ? [ui.studentId] : []))].join(':')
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

/** Goes on towards the place where the reader was. */
function restorePendingView() {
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

// The focus

export const PRESSABLE = `button, a[href], label, summary, ${BOX}, [role="button"], [data-route], [data-action]`

/** A control among those that are the same in all that tells them apart. */
interface Place {
  kind: string
  at: number
}
const alike = (kind: string) => [...content().querySelectorAll<HTMLElement>(PRESSABLE)].filter(control => kindOf(control) === kind)
const findPlace = ({ kind, at }: Place): HTMLElement | undefined => alike(kind)[at]
const placeOf = (control: HTMLElement): Place => ({ kind: kindOf(control), at: alike(kindOf(control)).indexOf(control) })

/** What had the focus last. A button that is busy is disabled: browsers take the focus from it without a word. */
let lastFocused: HTMLElement | null = null
function holder() {
  const { activeElement, body } = document
  return activeElement === body && lastFocused?.matches(':disabled') ? lastFocused : (activeElement as HTMLElement)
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

/** Gives the focus to a control, or to the one that stands in its place by now; without any, to the page's beginning. */
function focusAgain(control: HTMLElement) {
  const [successor, ...others] = control.isConnected ? [control] : alike(kindOf(control))
  const next = successor && others.length === 0 ? successor : content()
  lastFocused = next
  next.focus({ preventScroll: true })
}

/** Returns what gives the focus back to the control that has it now. */
export function keepFocus() {
  const control = holder()
  return () => focusAgain(control)
}

/**
 * Call it before a page is drawn, and its result after. Another view than before is drawn anew: one that the reader comes back to in its
 * place, any other from the top.
 */
export function openView() {
  const key = currentViewKey()
  const same = drawnKey === key
  const focused = holder()
  const before = returning ? left.get(key) : null
  const position = before ?? (drawnKey || returning ? null : state.ui.resumeView)
  returning = false
  if (!same) {
    if (drawnKey && !drawnKey.startsWith('study:')) {
      // A field would open the keyboard of a phone.
      const control = content().contains(focused) && focused.matches(PRESSABLE) ? placeOf(focused) : null
      left.set(drawnKey, { ...capture(), control })
    }
    dropPendingView()
    content().replaceChildren()
  }
  return () => {
    drawnKey = currentViewKey()
    if (!same) {
      showFrom(position)
      if (before?.control && fits(before)) findPlace(before.control)?.focus({ preventScroll: true })
    }
    if (document.activeElement !== document.body) return
    // Also when a sheet has led here, the page doesn't begin with the document.
    if (!same) content().focus({ preventScroll: true })
    else if (!focused.isConnected) focusAgain(focused)
  }
}

function showFrom(position: ViewPosition | null) {
  if (!fits(position)) return window.scrollTo({ top: 0, left: 0, behavior: 'instant' })
  pending = position
  restorePendingView()
  const { scrollY } = window
  // Once more when the new page has its layout, unless it was put somewhere else meanwhile.
  frame = requestAnimationFrame(() => {
    frame = 0
    if (fits(position) && window.scrollY === scrollY) restore(position)
  })
}
