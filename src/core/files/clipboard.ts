import { AppError } from '../../cloud/errors.ts'

/** Puts a text on the clipboard, also where the browser lends it only to a selection. */
export async function copyText(text: string): Promise<void> {
  try {
    await navigator.clipboard.writeText(text)
  } catch {
    copySelected(text)
  }
}

function copySelected(text: string) {
  const field = document.createElement('textarea')
  field.value = text
  field.readOnly = true
  field.style.cssText = 'position: fixed; left: -9999px'
  const { activeElement } = document
  document.body.append(field)
  try {
    field.select()
    if (!document.execCommand('copy')) throw new AppError('复制失败，请重试')
  } finally {
    field.remove()
    if (activeElement instanceof HTMLElement) activeElement.focus({ preventScroll: true })
  }
}
