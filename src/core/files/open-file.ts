import { AppError } from '../../cloud/errors.ts'

/** Are bytes that stand for no ASCII sign in pairs, as in Chinese? The signs of Western languages stand between ASCII letters. */
function isPaired(bytes: Uint8Array): boolean {
  let [pairs, single] = [0, 0]
  for (let i = 0; i < bytes.length; i += 1) {
    if (bytes[i] < 0x80) continue
    if (bytes[i + 1] >= 0x80) {
      pairs += 1
      i += 1
    } else single += 1
  }
  return pairs > single
}

const count = (text: string, sign: RegExp) => text.match(sign)?.length ?? 0
/** No Chinese text goes without them, in either spelling. */
const COMMON = /[，。的一是不了我]/g

/**
 * A text file as it was meant. Windows writes UTF-16 with a mark, and without one GB18030 or Big5 for Chinese and Windows-1252 for English. A
 * file that was cut somewhere has a broken sign or two.
 */
export async function readTextFile(file: Blob): Promise<string> {
  const bytes = new Uint8Array(await file.arrayBuffer())
  const [first, second] = bytes
  const decoded = (encoding: string) => new TextDecoder(encoding).decode(bytes)
  if (first === 0xff && second === 0xfe) return decoded('utf-16le')
  if (first === 0xfe && second === 0xff) return decoded('utf-16be')
  const text = decoded('utf-8')
  if (count(text, /\ufffd/g) * 3 <= count(text, /[^\u0000-\u007f\ufffd]/g)) return text
  const [likely, other] = [decoded(isPaired(bytes) ? 'gb18030' : 'windows-1252'), decoded('big5')]
  return count(other, COMMON) > count(likely, COMMON) ? other : likely
}

/** A line of a photographed word list. */
export interface MaterialVocabularyRow {
  english: string
  chinese: string
}

/** What the host has made of a file that somebody chose, or why there is nothing. Who asks takes the fields that concern it. */
export interface HostFile {
  requestId: string
  ok?: boolean
  /** Nothing was chosen, and nobody needs to be told. */
  cancelled?: boolean
  error?: string
  text?: string
  sourceType?: string
  /** The text was recognised in a picture. */
  ocrUsed?: boolean
  /** A photographed word list in two columns. */
  vocabularyRows?: MaterialVocabularyRow[]
  sourceName?: string
  filename?: string
  fileName?: string
  kind?: string
  /** A picture, encoded in base64. */
  dataUrl?: string
  mimeType?: string
}

/** Opens a file chooser of the phone's application, which also reads PDF files and pictures. It answers once, when the reader is done. */
export function chooseHostFile(choose: (requestId: string) => void, unopened: string): Promise<HostFile> {
  const requestId = crypto.randomUUID()
  return new Promise((resolve, reject) => {
    const answered = (event: Event) => {
      const { detail } = event as CustomEvent<HostFile>
      if (detail?.requestId !== requestId) return
      removeEventListener('quillora:material-import-result', answered)
      resolve(detail)
    }
    addEventListener('quillora:material-import-result', answered)
    try {
      choose(requestId)
    } catch {
      removeEventListener('quillora:material-import-result', answered)
      reject(new AppError(unopened))
    }
  })
}
