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

/** A text file as it was meant. Windows writes UTF-16 with a mark, and without one GB18030 for Chinese and Windows-1252 for English. */
export async function readTextFile(file: Blob): Promise<string> {
  const bytes = new Uint8Array(await file.arrayBuffer())
  const [first, second] = bytes
  if (first === 0xff && second === 0xfe) return new TextDecoder('utf-16le').decode(bytes)
  if (first === 0xfe && second === 0xff) return new TextDecoder('utf-16be').decode(bytes)
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes)
  } catch {
    return new TextDecoder(isPaired(bytes) ? 'gb18030' : 'windows-1252').decode(bytes)
  }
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
