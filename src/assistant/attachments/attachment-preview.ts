/*
 * Draws the cards of attached files and opens a sheet that shows a picture, the pages of a PDF or
 * plain text. A press on a card leads through `openAttachment` to `preview`, which opens the sheet
 * at once and lets `show` fill it when the content is there. Since the sheet may close during any
 * wait, the content is put in only while `isOpen` holds. Object addresses and the PDF document
 * live until the sheet closes. The pager's buttons reach the open document through the module's
 * `turn`.
 */
import { isPdfName, withPdf } from '../../articles/import/file.ts'
import { AppError } from '../../cloud/errors.ts'
import type { Command } from '../../core/commands.ts'
import { failureText } from '../../core/failure.ts'
import { element, html, type Markup } from '../../core/markup.ts'
import { openDialog, pinDialog } from '../../core/page/dialogs.ts'
import { toast } from '../../core/page/display.ts'
import { icon } from '../../core/page/room-icons.ts'
import { getAttachment } from '../conversations/history.ts'
import type { Attachment } from '../tools/tool.ts'
import { isReadableImage, paintPage } from './attachment-reader.ts'

/** The files beside the composer, and a look into each. */

/** `draft`: chosen for the next instruction; `retained`: kept with the conversation. */
export type FileScope = 'draft' | 'retained'
export type ListedFile = Pick<Attachment, 'id' | 'name' | 'kind'>

/** The cards of one scope, for the composer's `.files`. `removing`: a removal is being saved, and no other can begin. */
export function attachmentCards(files: readonly ListedFile[], scope: FileScope, { removing = false } = {}): Markup {
  const card = ({ id, name, kind }: ListedFile, i: number) => {
    // A draft is removed by its place in the list, a retained file by its id.
    const remove = scope === 'draft' ? html`data-assistant-remove-file="${i}"` : html`data-assistant-remove-retained="${id}"`
    return html`<span class="file${scope === 'retained' && ' kept'}">${icon(kind === 'image' ? 'camera' : 'article', 'small')}
      <button type="button" data-assistant-open-file="${i}" data-assistant-file-scope="${scope}">${name}</button>
      <button class="icon-button" type="button" ${remove} aria-label="删除附件 ${name}" ${removing && html`disabled`}>${icon('close')}</button></span>`
  }
  return html`<div class="ai-assistant-attachments${scope === 'retained' && ' ai-assistant-retained-files'}">${files.map(card)}</div>`
}

/** Opens what a card stands for. `file` is what the list holds at its place: nothing when it has gone. */
export async function openAttachment(scope: FileScope, file: Attachment | ListedFile | undefined): Promise<void> {
  try {
    if (!file) throw new AppError('附件已不存在')
    await preview(scope === 'draft' ? (file as Attachment) : getAttachment(file.id)).ready
  } catch (error) {
    // Covers what fails before the sheet stands, such as a file that has gone. Later failures are
    // shown inside the sheet by `preview`.
    toast(failureText(error, '附件暂时无法打开'))
  }
}

// The sheet

/** Turns the pages of the open document. */
let turn = (_: number) => {}

export const previewCommands: Command[] = [{ on: '[data-attachment-turn]', run: ({ dataset }) => turn(Number(dataset.attachmentTurn)) }]

interface Preview {
  /** Settles when the content is shown, or why there is none. */
  ready: Promise<void>
}

export function preview(attachment: Attachment): Preview {
  const addresses: string[] = []
  let close = () => {}
  // A promise beside the callback, so that `showPdf` can wait for the closing.
  const closed = new Promise<void>(resolve => {
    close = resolve
  })
  const root = openDialog(
    attachment.name || '附件',
    html`<div class="attachment" tabindex="0" role="region" aria-label="附件内容"></div>
      <footer class="pager" hidden>
        <button class="button text" type="button" data-attachment-turn="-1">上一页</button><span role="status"></span>
        <button class="button text" type="button" data-attachment-turn="1">下一页</button>
      </footer>`,
    {
      closed() {
        close()
        // An object address keeps its file in memory until it is revoked.
        for (const address of addresses) URL.revokeObjectURL(address)
      },
    },
  )
  const button = root.querySelector<HTMLElement>('.close')
  button?.setAttribute('aria-label', '关闭附件预览')
  button?.focus()
  const sheet: Sheet = {
    root,
    isOpen: pinDialog(root),
    closed,
    addressOf(file) {
      addresses.push(URL.createObjectURL(file))
      return addresses.at(-1)!
    },
  }
  // The reason takes the place of the content, so `ready` resolves after a failed reading too. If
  // the sheet has closed meanwhile, nothing is shown.
  const ready = show(sheet, attachment).catch(error => {
    const reason = failureText(error, '附件暂时无法打开')
    if (sheet.isOpen()) fill(sheet, element(html`<p class="failed" role="alert">${reason}</p>`))
  })
  return { ready }
}

interface Sheet {
  root: HTMLElement
  isOpen(): boolean
  closed: Promise<void>
  /** Holds until the sheet closes. */
  addressOf(file: Blob): string
}

function fill({ root }: Sheet, content: HTMLElement) {
  const place = root.querySelector<HTMLElement>('.attachment')
  place?.replaceChildren(content)
  // Without this a new page would open where the last one was scrolled to.
  place?.scrollTo(0, 0)
}

/**
 * The type may be a MIME type or, where the file had none, the kind of source found while its text
 * was read; both forms are checked.
 */
const isPdf = ({ name, type }: Attachment) => isPdfName(name) || ['application/pdf', 'text_pdf', 'ocr_pdf'].includes(type)

async function show(sheet: Sheet, attachment: Attachment) {
  const { kind, type, name, file, dataUrl = '', content } = attachment
  if (kind === 'image' || isReadableImage(type)) {
    // The original file is preferred to the data URL, which may hold a reduced JPEG. A data URL of
    // another picture type counts as no source.
    const source = file ? sheet.addressOf(file) : /^data:image\/(?:jpeg|png|webp);base64,/.test(dataUrl) && dataUrl
    if (!source) throw new AppError('图片原件暂时无法读取')
    return fill(sheet, element(html`<img src="${source}" alt="${name || '附件图片'}">`))
  }
  // A PDF whose file isn't there goes on to its extracted text, which is labelled as such.
  if (file && isPdf(attachment)) return showPdf(sheet, file)
  // An empty `content` is shown as it is; the file is read only when `content` is null or
  // undefined.
  const text = content ?? (await file?.text()) ?? ''
  if (sheet.isOpen())
    fill(sheet, element(html`<div>${isPdf(attachment) && html`<p class="muted">PDF 提取文本</p>`}<pre>${text}</pre></div>`))
}

/** Settles with the first page. The document stays open as long as the sheet. */
const showPdf = (sheet: Sheet, file: Blob) =>
  new Promise<void>((resolve, reject) => {
    withPdf(
      file,
      async pdf => {
        // Returning here ends the work of `withPdf`, and the `then` below settles the promise
        // although no page was shown.
        if (!sheet.isOpen()) return
        await showPages(sheet, pdf)
        resolve()
        // `ready` has settled by now; the wait only keeps the callback, and with it the document,
        // from ending.
        await sheet.closed
      },
      { drawn: true },
    ).then(resolve, reject)
  })

async function showPages(sheet: Sheet, pdf: Parameters<typeof paintPage>[0]) {
  const { root } = sheet
  const place = root.querySelector<HTMLElement>('.attachment')!
  const footer = root.querySelector<HTMLElement>('.pager')!
  // The order matters: the first button goes back and the second forward, and `draw` disables them
  // by index.
  const buttons = [...footer.querySelectorAll('button')]
  footer.hidden = false
  let shown = 0
  let drawing = false
  async function draw(number: number) {
    // A press during a drawing is ignored, not queued, and so is a step past either end.
    if (drawing || !sheet.isOpen() || number < 1 || number > pdf.numPages) return
    drawing = true
    // Noted before the buttons are disabled, because a disabled button can lose the focus.
    const focused = document.activeElement
    for (const button of buttons) button.disabled = true
    footer.querySelector('span')!.textContent = `${number} / ${pdf.numPages}`
    // Between 200 and 900 CSS pixels, then up to twice that on dense screens. A place 390 wide
    // gives 374, and a pixel ratio of 3 counts as 2, so the canvas is 748 pixels wide.
    const width = Math.min(900, Math.max(200, place.clientWidth - 16))
    try {
      const canvas = await paintPage(pdf, number, () => width * Math.min(2, devicePixelRatio))
      canvas.role = 'img'
      canvas.ariaLabel = `PDF 第${number}页`
      if (sheet.isOpen()) fill(sheet, canvas)
      // Set after the painting succeeded: when page 3 fails, `shown` stays 2 and the next press
      // forward tries page 3 again.
      shown = number
    } finally {
      drawing = false
      buttons[0].disabled = shown <= 1
      buttons[1].disabled = shown >= pdf.numPages
      // Gives the focus back only if it was lost. On the last page the forward button stays
      // disabled, so the content gets it instead.
      if (document.activeElement === document.body) (buttons.find(button => button === focused && !button.disabled) ?? place).focus()
    }
  }
  // Replaced by each document that is opened. After the sheet has closed, `draw` returns at its
  // first check.
  turn = step => {
    draw(shown + step).catch(error => {
      if (sheet.isOpen()) fill(sheet, element(html`<p class="failed" role="alert">${failureText(error, '附件暂时无法打开')}</p>`))
    })
  }
  // Awaited without a catch of its own: a failure on the first page goes up to `preview`, which
  // shows the reason.
  await draw(1)
}
