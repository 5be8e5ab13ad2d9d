import { element, html } from '../core/markup.ts'
import { icon } from '../core/page/icons.ts'
import { canOpen, open } from './lookup-sheet.ts'

/** Pulling the page down from its top opens the dictionary. */

const ENOUGH = 76
const FARTHEST = 112
/** From here on the finger pulls and doesn't scroll. */
const TAKES_OVER = 10
/** The sign follows the finger more slowly. */
const RESISTANCE = 0.72
/** Further aside than this part of the way down, it is no pull. */
const ASIDE = 0.8

const NOT_HERE = 'input, textarea, select, [contenteditable="true"], .modal, .sheet'

const sign = element(html`<p class="pull" aria-hidden="true" hidden>${icon('search', 'small')}<span>下拉查词</span></p>`)
let pull: { x: number; y: number; distance: number } | null = null

/** Whether the element lies in something that was scrolled down itself. */
function inScrolledPart(target: Element, root: Element): boolean {
  for (let part: Element | null = target; part; part = part === root ? null : part.parentElement) {
    if (part.scrollTop > 1 && /auto|scroll/.test(getComputedStyle(part).overflowY)) return true
  }
  return false
}

let touch = new AbortController()

function end() {
  pull = null
  sign.hidden = true
  touch.abort()
}

function move(event: TouchEvent) {
  if (!pull || event.touches.length !== 1) return
  const [{ clientX, clientY }] = event.touches
  const down = clientY - pull.y
  if (down <= 0 || Math.abs(clientX - pull.x) > ASIDE * down || window.scrollY > 0) return end()
  pull.distance = Math.min(FARTHEST, RESISTANCE * down)
  if (pull.distance < TAKES_OVER) return
  if (event.cancelable) event.preventDefault()
  const ready = pull.distance >= ENOUGH
  sign.hidden = false
  sign.style.setProperty('--pull', `${Math.round(pull.distance)}px`)
  sign.classList.toggle('ready', ready)
  sign.querySelector('span')!.textContent = ready ? '松开查词' : '下拉查词'
}

function release() {
  const far = pull !== null && pull.distance >= ENOUGH
  end()
  if (far && canOpen()) open()
}

function follow(place: HTMLElement, signal?: AbortSignal) {
  place.addEventListener('touchmove', move, { passive: false, signal })
  place.addEventListener('touchend', release, { passive: true, signal })
  place.addEventListener('touchcancel', end, { passive: true, signal })
}

export function installPull(root: HTMLElement) {
  document.body.append(sign)
  root.addEventListener(
    'touchstart',
    ({ touches, target }) => {
      end()
      if (touches.length !== 1 || window.scrollY > 0 || !canOpen() || !(target instanceof Element)) return
      if (target.closest(NOT_HERE) || inScrolledPart(target, root)) return
      pull = { x: touches[0].clientX, y: touches[0].clientY, distance: 0 }
      // When the page is drawn anew under the finger, nobody else hears of it.
      touch = new AbortController()
      follow(target as HTMLElement, touch.signal)
    },
    { passive: true },
  )
  // Only what is followed from the beginning can be kept from scrolling.
  follow(root)
}
