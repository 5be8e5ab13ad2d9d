import { element, html } from './markup.ts'
import { pinDialog } from './page/dialogs.ts'
import { toast } from './page/display.ts'
import { free, held } from './patch.ts'
import { pinAccount } from './pin.ts'

/** The operation behind a form. */
export interface FormWork<T> {
  /** What the button says meanwhile. */
  busy: string
  work(): Promise<T>
  done(result: T): unknown
  failed(error: unknown): unknown
  /** Does the result still count? By default: same account, and the form's sheet still open. */
  current?: () => boolean
}

/**
 * Runs a form's operation with its button disabled. A result that no longer counts is dropped without a word.
 * After a failure the form can be sent again.
 */
export async function runForm<T>(form: HTMLFormElement, { busy, work, done, failed, current = pinForm(form) }: FormWork<T>) {
  if (!current()) return
  forgetRefusal(form)
  const release = busyForm(form, busy)
  try {
    const result = await work()
    if (current()) await done(result)
  } catch (error) {
    if (current()) failed(error)
  } finally {
    release()
  }
}

/** Tells how it goes, or what is wrong, above the buttons. */
export function showStatus(form: HTMLFormElement, text: string, failed = false) {
  const line = form.querySelector('.status')!
  line.classList.toggle('failed', failed)
  line.textContent = text
}

// Why a form was refused

interface Refusal {
  /** The name of the field that it concerns. */
  field?: string
  /** The operation, as the notice calls it. */
  what?: string
}

/** Tells why a form was refused: in a notice, and under the field that it concerns until something is typed. */
export function refuseForm(form: HTMLFormElement, reason: string, { field: name, what }: Refusal = {}) {
  toast(what ? `${what}：${reason}` : reason)
  forgetRefusal(form)
  const fields = [...form.querySelectorAll<HTMLElement>('label > .field')]
  const concerned = fields.find(field => field.getAttribute('name') === name)
  const field = concerned ?? fields.at(-1)
  if (!field) return
  const label = field.parentElement as Element
  held.set(label, label)
  // It describes the field, and is no part of its name.
  field.after(element(html`<small class="failed" id="refusal" aria-hidden="true">${reason}</small>`))
  field.setAttribute('aria-describedby', 'refusal')
  if (concerned) concerned.setAttribute('aria-invalid', 'true')
  form.addEventListener('input', () => forgetRefusal(form), { once: true })
}

function forgetRefusal(form: HTMLFormElement) {
  const reason = form.querySelector('#refusal')
  if (!reason) return
  const field = reason.previousElementSibling
  held.delete(reason.parentElement as Element)
  reason.remove()
  field?.removeAttribute('aria-invalid')
  field?.removeAttribute('aria-describedby')
}

export function pinForm(form: HTMLFormElement) {
  const account = pinAccount()
  const dialog = form.closest('.modal') ? pinDialog(form) : () => true
  return () => account() && dialog()
}

/** What was typed into a field; empty when the form has none of that name. */
export const typedIn = (form: HTMLFormElement, name: string) => String(new FormData(form).get(name) ?? '')

/** Disables the submit button under another label; the result gives it back. It may stand outside the form. */
const busyForm = (form: HTMLFormElement, label: string) =>
  busyButton(
    [...form.elements].find(control => control instanceof HTMLButtonElement && control.type === 'submit'),
    label,
  )

/** Disables a button, perhaps under another label, also while the page is drawn anew; the result ends that. */
export function busyButton(button: Element | undefined, label?: string) {
  if (!(button instanceof HTMLButtonElement)) return () => {}
  if (!held.has(button)) held.set(button, button.cloneNode(true))
  button.disabled = true
  if (label) button.textContent = label
  return () => free(button)
}

/** Makes a field as high as its text where `field-sizing` doesn't: in Safari and Firefox. */
export function fitText(field: HTMLTextAreaElement) {
  if (CSS.supports('field-sizing: content')) return
  field.style.blockSize = '0'
  field.style.blockSize = `${field.scrollHeight}px`
}
