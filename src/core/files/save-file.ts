import { android, hostTakes } from '../host.ts'
import { toast } from '../page/display.ts'

/** What a spreadsheet would take for a formula. */
const FORMULA = /^\s*[=+\-@＝＋－＠]/

/** A cell of a CSV file, which is read as text. */
export const tableCell = (text: string) => `"${(FORMULA.test(text) ? `'${text}` : text).replaceAll('"', '""')}"`

const TEXT_KEPT_MS = 1000
/** A large file may still be being written. */
const FILE_KEPT_MS = 60_000

/** Hands a text, or a file that is made already, to the browser as a download. False when the device has refused it, which the learner is told. */
export function saveFile(name: string, type: string, content: string | Uint8Array<ArrayBuffer> | Blob): boolean {
  const text = typeof content === 'string'
  const host = android()
  if (text && host?.saveText) {
    const saved = hostTakes('Text', () => host.saveText!(name, type, content))
    if (!saved) toast('文件保存失败，请检查存储空间后重试')
    return saved
  }
  const link = document.createElement('a')
  link.href = URL.createObjectURL(new Blob([content], { type: text ? `${type};charset=utf-8` : type }))
  link.download = name
  link.click()
  setTimeout(() => URL.revokeObjectURL(link.href), text ? TEXT_KEPT_MS : FILE_KEPT_MS)
  return true
}
