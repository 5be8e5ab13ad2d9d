const TEXT_KEPT_MS = 1000
/** A large file may still be being written. */
const FILE_KEPT_MS = 60_000

/** Hands a text, or a file that is made already, to the browser as a download. */
export function saveFile(name: string, type: string, content: string | Uint8Array<ArrayBuffer>) {
  const link = document.createElement('a')
  const text = typeof content === 'string'
  link.href = URL.createObjectURL(new Blob([content], { type: text ? `${type};charset=utf-8` : type }))
  link.download = name
  link.click()
  setTimeout(() => URL.revokeObjectURL(link.href), text ? TEXT_KEPT_MS : FILE_KEPT_MS)
  return true
}
