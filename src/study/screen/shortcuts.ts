import { android } from '../../core/host.ts'
import { dialogOpen } from '../../core/page/dialogs.ts'
import { state } from '../../core/state.ts'
import { hasScrollableSpaceBelow, NOTE, nextButton, selecting } from './swipe.ts'

/** Every shortcut clicks a button of the screen, so that it does exactly what a tap does. */

const plain = (event: KeyboardEvent) =>
  !event.repeat && !event.isComposing && event.keyCode !== 229 && !event.ctrlKey && !event.metaKey && !event.altKey && !event.shiftKey
const EDITABLE = 'input, textarea, select, [contenteditable="true"], [role="textbox"]'
const CONTROLS = `${EDITABLE}, button, a, [role="button"], [role="link"]`

/** The elements at which a key arrives. */
const under = (event: Event) => [event.target, document.activeElement].filter(element => element instanceof Element)
const on = (event: Event, selector: string) => under(event).some(element => element.closest(selector))

function click(button: HTMLButtonElement | null | undefined): boolean {
  if (!button || button.disabled) return false
  button.click()
  return true
}

/** Enter goes on, from the feedback to the card and from the card to the next question. */
export function handleDesktopStudyEnter(event: KeyboardEvent): boolean {
  const { phase, feedback, previewOnly } = state.study
  if (event.key !== 'Enter' || !plain(event) || state.route !== 'study' || !feedback || previewOnly || dialogOpen()) return false
  // The option that was tapped keeps the focus; tapping it again would say nothing new.
  const onOption = phase === 'FEEDBACK' && on(event, '[data-study-option]')
  if (!onOption && on(event, CONTROLS)) return false
  if (phase === 'ITEM_STUDY') return click(nextButton())
  return phase === 'FEEDBACK' && click(document.querySelector<HTMLButtonElement>('[data-action="enter-item-study"]'))
}

/** Events closer together than this belong to one turn of the wheel, or one stroke on a trackpad with all that follows of it. */
const SAME_TURN_MS = 200
let lastWheelAt = 0

/** Turning the wheel further at the end of the card goes on to the next question. */
export function handleStudyWheelAdvance(event: WheelEvent) {
  const begins = event.timeStamp - lastWheelAt > SAME_TURN_MS
  lastWheelAt = event.timeStamp
  const { target } = event
  if (android() || !begins || event.deltaY <= Math.abs(event.deltaX) || event.ctrlKey || event.metaKey || event.altKey) return
  if (
    !(target instanceof Element) ||
    !target.closest('.item-study-screen') ||
    target.closest(`:is(${CONTROLS}):not(.example-word, ${NOTE})`)
  )
    return
  if (target.closest(NOTE) && selecting()) return
  if (!hasScrollableSpaceBelow(target) && click(nextButton())) event.preventDefault()
}
