import { pinDialog } from './page/dialogs.ts'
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
  const release = busyButton(form, busy)
  try {
    const result = await work()
    if (current()) await done(result)
  } catch (error) {
    if (current()) failed(error)
  } finally {
    release()
  }
}

export function pinForm(form: HTMLFormElement) {
  const account = pinAccount()
  const dialog = form.closest('.modal') ? pinDialog(form) : () => true
  return () => account() && dialog()
}

/** What was typed into a field; empty when the form has none of that name. */
export const typedIn = (form: HTMLFormElement, name: string) => String(new FormData(form).get(name) ?? '')

/** Disables the submit button under another label; the result gives it back. */
export function busyButton(form: HTMLFormElement, label: string) {
  const button = form.querySelector<HTMLButtonElement>('button[type="submit"], button:not([type])')
  if (!button) return () => {}
  const { textContent } = button
  const focused = document.activeElement === button
  button.disabled = true
  button.textContent = label
  return () => {
    button.disabled = false
    button.textContent = textContent
    if (focused && document.activeElement === document.body) button.focus()
  }
}
