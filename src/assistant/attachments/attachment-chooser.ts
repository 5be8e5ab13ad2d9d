/*
 * Lets a person choose files and returns them as attachments. `choose` asks for the source in a
 * sheet, then takes one file from the phone's chooser where there is one, or several from a file
 * input of the browser, and has them read. One choice is under way at a time: `endLast` holds the
 * way to end it, and a new choice or an account switch calls it. What arrives after that, or for
 * another identity, is dropped.
 */
import { AppError } from '../../cloud/errors.ts'
import type { Command } from '../../core/commands.ts'
import { failureText } from '../../core/failure.ts'
import { chooseHostFile, type HostFile } from '../../core/files/open-file.ts'
import { android } from '../../core/host.ts'
import { element, html } from '../../core/markup.ts'
import { closeDialog, dialogOpen, openDialog } from '../../core/page/dialogs.ts'
import { toast } from '../../core/page/display.ts'
import { icon } from '../../core/page/room-icons.ts'
import { onAccountSwitch } from '../../core/state.ts'
import { currentIdentity, isIdentityCurrent } from '../conversations/in-memory.ts'
import type { Attachment } from '../tools/tool.ts'
import { attachmentName, FILE_ACCEPT, IMAGE_ACCEPT, isReadableImage, MAX_INLINE_IMAGE_BYTES, read } from './attachment-reader.ts'

/** Where the user takes files for the assistant from. */

const SOURCES = {
  file: { name: '文件', icon: 'article', label: '选择文件', accept: FILE_ACCEPT },
  album: { name: '相册', icon: 'album', label: '从相册选择', accept: IMAGE_ACCEPT },
  camera: { name: '拍照', icon: 'camera', label: '拍照上传', accept: 'image/*' },
} as const
type Source = keyof typeof SOURCES

/** Ends the choice that is open, with nothing. */
let endLast = () => {}
export const cancelChoice = () => endLast()
onAccountSwitch(cancelChoice)

/** What the user has chosen, ready to be sent; nothing when the user thinks better of it. `reading`: the files are there, and read now. */
export async function choose(reading = () => {}): Promise<Attachment[]> {
  cancelChoice()
  const identity = currentIdentity()
  if (!identity) throw new AppError('请先登录')
  if (dialogOpen()) return []
  const ended = new AbortController()
  endLast = () => ended.abort()
  const { signal } = ended
  // Asked again after each wait, because the choice may have ended or the account changed in the
  // meantime.
  const wanted = () => !signal.aborted && isIdentityCurrent(identity)
  // Lets `choose` return on an abort even when the sheet or a picker gives no answer.
  const nothing = new Promise<Attachment[]>(resolve => signal.addEventListener('abort', () => resolve([])))
  const work = async () => {
    const source = await askSource()
    if (!source || !wanted()) return []
    if (android()?.chooseAssistantAttachment) {
      // The phone reads them before it shows the page again.
      reading()
      // `endLast` stays in force here, so a new choice also ends a reading on the phone.
      return fromHost(source, signal)
    }
    const files = await pickFiles(source, signal)
    if (!wanted() || files.length === 0) return []
    // The next choice, for another conversation, leaves these alone.
    endLast = () => {}
    reading()
    return readAll(files, wanted)
  }
  try {
    const chosen = await Promise.race([work(), nothing])
    return wanted() ? chosen : []
  } catch (error) {
    // A failure is reported only to someone still waiting for the files; after an end it counts as
    // no choice.
    if (wanted()) throw error
    return []
  }
}

// The sheet

let answer = (_: Source | null) => {}

function askSource(): Promise<Source | null> {
  const rows = Object.entries(SOURCES).map(
    (
      [source, row],
      i,
    ) => html`<button class="shortcut-card" type="button" role="menuitem" data-attachment-source="${source}" ${i === 0 && html`autofocus`}>
      ${icon(row.icon)}<b>${row.name}</b></button>`,
  )
  return new Promise(resolve => {
    answer = resolve
    openDialog(
      '添加附件',
      html`<div class="shortcut-grid" role="menu" aria-label="附件来源">${rows}</div>
        <button class="button text wide" type="button" data-attachment-cancel>取消</button>`,
      { closed: () => resolve(null) },
    )
  })
}

export const chooserCommands: Command[] = [
  {
    on: '[data-attachment-source]',
    run(button) {
      // The answer goes before the closing. Closing resolves the same promise with null, and a
      // promise keeps its first result.
      answer(button.dataset.attachmentSource as Source)
      closeDialog(button)
    },
  },
  { on: '[data-attachment-cancel]', run: closeDialog },
]

// The phone's own chooser

async function fromHost(source: Source, signal: AbortSignal): Promise<Attachment[]> {
  let id = ''
  // A failure to close the chooser is only logged, so that it can't take the place of the
  // attachment or of the error from reading it.
  const release = () => {
    try {
      android()?.cancelAssistantAttachment?.(id)
    } catch (error) {
      console.warn('The chooser of the phone could not be closed', error)
    }
  }
  signal.addEventListener('abort', release)
  try {
    // The request id is noted before the chooser opens: `release` needs it to name the request,
    // and the attachment takes it as its own id.
    const answer = await chooseHostFile(requestId => {
      id = requestId
      android()?.chooseAssistantAttachment?.(requestId, source)
    }, '读取附件失败')
    return answer.cancelled ? [] : [hostAttachment(id, answer)]
  } finally {
    signal.removeEventListener('abort', release)
    // After an abort the listener has released the request already; otherwise it is done here,
    // whether the reading succeeded or failed.
    if (!signal.aborted) release()
  }
}

/** So many bytes stand in a base64 text. */
const bytesIn = (base64: string) => (base64.length * 3) / 4 - (base64.match(/=*$/)?.[0].length ?? 0)

function hostAttachment(
  id: string,
  { ok, error, kind, dataUrl = '', filename, fileName, mimeType, text, sourceType }: HostFile,
): Attachment {
  if (!ok) throw new AppError(error || '读取附件失败')
  const name = filename || fileName
  // Whatever doesn't parse as a base64 picture leaves `base64` undefined and has to bring text
  // instead, or it is refused below.
  const [, type, base64] = kind === 'image' ? (dataUrl.match(/^data:(image\/\w+);base64,([\w+/]+=*)$/) ?? []) : []
  if (base64 && isReadableImage(type)) {
    // Measured without decoding: 213,336 base64 characters stand for 160,002 bytes, which is too
    // many, but ending in `==` they stand for 160,000, which just passes.
    if (bytesIn(base64) > MAX_INLINE_IMAGE_BYTES) throw new AppError('图片过大，请缩小后重试')
    return { id, name: attachmentName(name || '图片'), type: mimeType || 'image/jpeg', kind: 'image', dataUrl }
  }
  if (!text?.trim()) throw new AppError('没有读取到附件内容')
  return { id, name: attachmentName(name || '附件'), type: mimeType || sourceType || 'text/plain', kind: 'document', content: text }
}

// The browser's chooser

/** A picker that is closed without a choice may not say so: the next choice, or the account's end, then ends this one. */
function pickFiles(source: Source, signal: AbortSignal): Promise<File[]> {
  const { accept, label } = SOURCES[source]
  const isCamera = source === 'camera'
  // The camera gives one picture; the other sources allow several files.
  const input = element<HTMLInputElement>(
    html`<input type="file" accept="${accept}" aria-label="${label}" ${isCamera ? html`capture="environment"` : html`multiple`} hidden>`,
  )
  document.body.append(input)
  return new Promise<File[]>(resolve => {
    input.addEventListener('change', () => resolve([...(input.files ?? [])]))
    input.addEventListener('cancel', () => resolve([]))
    // The first of the three events settles the promise and the others change nothing. The input
    // is then removed from the page in each case.
    signal.addEventListener('abort', () => resolve([]))
    input.click()
  }).finally(() => input.remove())
}

/** A file that can't be read doesn't keep the others back: the user is told which one. */
async function readAll(files: readonly File[], wanted: () => boolean): Promise<Attachment[]> {
  const chosen: Attachment[] = []
  const failures: { name: string; error: unknown }[] = []
  for (const file of files) {
    // What was read so far is returned, but `choose` drops it, since the same check fails there.
    if (!wanted()) break
    try {
      // One file may give several attachments: a scanned PDF yields one for each page.
      chosen.push(...(await read(file)))
    } catch (error) {
      failures.push({ name: attachmentName(file.name), error })
    }
  }
  const [first] = failures
  if (!first || !wanted()) return chosen
  // A single failure is thrown as it is, so its code and details reach the caller.
  if (chosen.length === 0 && failures.length === 1) throw first.error
  // Files that failed for the same reason share one sentence: two unreadable files `a` and `b` are
  // told as `“a”、“b”未添加：` and the reason once.
  const reasons = new Map<string, string[]>()
  for (const { name, error } of failures) {
    const reason = failureText(error, '读取文件失败')
    reasons.set(reason, [...(reasons.get(reason) ?? []), `“${name}”`])
  }
  const told = [...reasons].map(([reason, names]) => `${names.join('、')}未添加：${reason}`).join('；')
  // With nothing to return, the failures become the error. Otherwise they are shown in passing and
  // the readable files go on.
  if (chosen.length === 0) throw new AppError(told)
  toast(told)
  return chosen
}
