import { android, desktop } from '../../core/host.ts'

const isIpad = () => /iPad/.test(navigator.userAgent) || (navigator.platform === 'MacIntel' && navigator.maxTouchPoints > 1)

/** So long a touch becomes a press that selects text. */
const LONG_PRESS_MS = 350

interface Surroundings {
  root: HTMLElement
  dialog: HTMLElement
  ink: HTMLElement
  signal: AbortSignal
  /** Somebody writes on the card. */
  active(): boolean
  /** Whether a touch of this size must not press anything. */
  guardTouch(width: number, height: number): boolean
}

/** Writing with a hand on the screen, an iPad's browser selects the text beneath. Null on other devices. */
export function protectIpadHandwriting({ root, dialog, ink, signal, active, guardTouch }: Surroundings) {
  if (android() || desktop() || !isIpad()) return null
  dialog.classList.add('class-ipad-web')
  const areas = [root.closest('#app') ?? root, dialog, ink]
  const isInside = (node: unknown) => node instanceof Node && areas.some(area => area.contains(node))
  /** Touches beside the ink, by their ids. */
  const touches = new Map<number, { at: number; blocked: boolean }>()

  const clearSelection = () => {
    const selection = getSelection()
    if (selection && !selection.isCollapsed && [selection.anchorNode, selection.focusNode].some(isInside)) selection.removeAllRanges()
  }
  const refuse = (event: Event) => active() && isInside(event.target) && event.preventDefault()
  document.addEventListener('selectstart', refuse, { signal })
  document.addEventListener('contextmenu', refuse, { signal })
  document.addEventListener('selectionchange', () => active() && clearSelection(), { signal })

  const begin = (event: TouchEvent) => {
    if (!active()) return
    for (const touch of event.changedTouches as Iterable<Touch & { touchType?: string }> & TouchList) {
      if (touch.target === ink) event.preventDefault()
      else if (touch.touchType !== 'stylus' && isInside(touch.target))
        touches.set(touch.identifier, { at: event.timeStamp, blocked: guardTouch(2 * touch.radiusX, 2 * touch.radiusY) })
    }
  }
  const end = (event: TouchEvent) => {
    for (const { identifier } of event.changedTouches) {
      const touch = touches.get(identifier)
      touches.delete(identifier)
      if (touch && (touch.blocked || (active() && event.timeStamp - touch.at > LONG_PRESS_MS))) event.preventDefault()
    }
  }
  const forget = ({ changedTouches }: TouchEvent) => {
    for (const { identifier } of changedTouches) touches.delete(identifier)
  }
  const early = { capture: true, passive: false, signal }
  document.addEventListener('touchstart', begin, early)
  document.addEventListener('touchend', end, early)
  document.addEventListener('touchcancel', forget, early)

  return {
    clearSelection,
    /** What touches the page now is the hand that writes. */
    protectContacts() {
      if (active()) for (const touch of touches.values()) touch.blocked = true
    },
  }
}
