import { element, html } from './markup.ts'
import { pinDialog } from './page/dialogs.ts'
import { toast } from './page/display.ts'
import { cover } from './patch.ts'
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
  forgetRefusal()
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

/** The reason that stands under a field: there is one on the page. */
let forgetRefusal = () => {}

/** Tells why a form was refused: in a notice, and under the field that it concerns until something is typed. */
export function refuseForm(form: HTMLFormElement, reason: string, { field: name, what }: Refusal = {}) {
  toast(what ? `${what}：${reason}` : reason)
  forgetRefusal()
  const fields = [...form.querySelectorAll<HTMLElement>('label > .field')]
  const concerned = fields.find(field => field.getAttribute('name') === name)
  const field = concerned ?? fields.at(-1)
  if (!field) return
  // It describes the field, and is no part of its name.
  const text = element(html`<small class="failed" id="refusal" aria-hidden="true">${reason}</small>`)
  forgetRefusal = cover(() => {
    field.after(text)
    field.setAttribute('aria-describedby', 'refusal')
    if (concerned) field.setAttribute('aria-invalid', 'true')
    return () => {
      text.remove()
      field.removeAttribute('aria-invalid')
      field.removeAttribute('aria-describedby')
    }
  })
  form.addEventListener('input', forgetRefusal, { once: true })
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

/** Disables a button, or a field, perhaps under another label, also while the page is drawn anew; the result ends that. */
export function busyButton(button: Element | null | undefined, label?: string) {
  if (!(button instanceof HTMLButtonElement || button instanceof HTMLInputElement)) return () => {}
  return cover(() => {
    // A row of a list says it in its value.
    const place = button.querySelector('.value') ?? button
    const [{ disabled }, drawn] = [button, [...place.childNodes]]
    button.disabled = true
    if (label) place.replaceChildren(label)
    return () => {
      button.disabled = disabled
      if (label) place.replaceChildren(...drawn)
    }
  })
}

/** Makes a field as high as its text where `field-sizing` doesn't: in Safari and Firefox. */
export function fitText(field: HTMLTextAreaElement) {
  if (CSS.supports('field-sizing: content')) return
  field.style.blockSize = '0'
  field.style.blockSize = `${field.scrollHeight}px`
}
