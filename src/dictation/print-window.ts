import { fitPages } from './fit-pages.ts'

const PAINTED_MS = 40

/** Opens the window while the click still allows it; what it shows comes later. Null when the browser refuses. */
export function reserveWindow(): Window | null {
  const popup = window.open('', '_blank', 'popup')
  if (!popup?.document) return null
  popup.opener = null
  write(
    popup,
    '<!doctype html><html lang="zh-CN"><head><meta charset="utf-8"><title>正在准备 PDF</title></head><body style="padding: 32px; font: 16px sans-serif">正在准备打印内容…</body></html>',
  )
  return popup
}

/** Shows a document in a window and opens its print dialog. False when there is no window. */
export function openPrintWindow(text: string, popup = reserveWindow()): boolean {
  if (!popup || popup.closed) return false
  write(popup, text)
  const print = async () => {
    await popup.document.fonts.ready.catch(() => {})
    fitPages(popup.document)
    await new Promise(painted => setTimeout(painted, PAINTED_MS))
    popup.focus()
    popup.print()
  }
  if (popup.document.readyState === 'complete') void print()
  else popup.addEventListener('load', () => void print(), { once: true })
  return true
}

function write({ document }: Window, text: string) {
  document.open()
  document.write(text)
  document.close()
}
