/*
 * Runs the reading, choosing and previewing of attachments in a browser, because the checks need
 * canvas, image decoding and file inputs. Pictures and PDFs are made on the spot and handed to
 * `read` directly or through the chooser's file input; a resulting data URL is decoded again so
 * that its pixels can be looked at. Clicks travel through the app's own command handler, which is
 * set up before each test with a fresh page and a room holding the chooser and preview commands.
 * The chooser tests sign an account in, because `choose` rejects without one.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { makeAccount } from '../../../tests/support/accounts.ts'
import { handleClick } from '../../app/commands.ts'
import { pdfFile, scannedPdf } from '../../articles/import/pdf.fixture.ts'
import type { AndroidHost } from '../../core/host.ts'
import { closeDialog, dialogOpen } from '../../core/page/dialogs.ts'
import { openTestPage } from '../../core/page.fixture.ts'
import { addRoom } from '../../core/rooms.ts'
import { assistantOf } from '../tools/context.fixture.ts'
import { cancelChoice, choose, chooserCommands } from './attachment-chooser.ts'
import { preview, previewCommands } from './attachment-preview.ts'
import { MAX_INLINE_IMAGE_BYTES, read } from './attachment-reader.ts'

beforeEach(() => {
  openTestPage()
  addRoom('assistant', { clicks: [...chooserCommands, ...previewCommands] })
  document.addEventListener('click', handleClick)
})
afterEach(() => {
  document.removeEventListener('click', handleClick)
  // Repeated until nothing is left to close, so a sheet that a failed test left open doesn't reach
  // the next one.
  while (closeDialog());
  // As long as this object stands, a choice is put to the phone instead of a file input.
  Reflect.deleteProperty(globalThis, 'QuilloraAndroid')
})

/** Left half black, right half as `noise` says. */
async function jpeg(width: number, height: number, noise = false): Promise<Uint8Array> {
  const canvas = new OffscreenCanvas(width, height)
  const context = canvas.getContext('2d')!
  const pixels = context.createImageData(width, height)
  // Without noise each channel is 255, opaque white. With it the bytes jump about between 0 and
  // 250 (0, 138, 25, …), which compresses badly and so gives a big file.
  for (let i = 0; i < pixels.data.length; i += 1) pixels.data[i] = noise ? (i * 7919) % 251 : 255
  context.putImageData(pixels, 0, 0)
  context.fillRect(0, 0, width / 2, height)
  return new Uint8Array(await (await canvas.convertToBlob({ type: 'image/jpeg', quality: 0.95 })).arrayBuffer())
}

/** The camera was held sideways: what is stored at the left belongs at the top. */
function sideways(bytes: Uint8Array): Uint8Array {
  const mark = 'ffe100224578696600004d4d002a00000008000101120003000000010006000000000000'
  const exif = Uint8Array.from(mark.match(/../g)!, byte => Number.parseInt(byte, 16))
  // A JPEG has to begin with its two-byte start marker, so the block goes right behind it and the
  // rest follows unchanged.
  return new Uint8Array([...bytes.subarray(0, 2), ...exif, ...bytes.subarray(2)])
}

const photo = (bytes: Uint8Array, name = '照片\t1.JPG') => new File([bytes as BlobPart], name, { type: 'image/jpeg' })

async function looksOf(dataUrl = '') {
  const blob = await (await fetch(dataUrl)).blob()
  const bitmap = await createImageBitmap(blob)
  const context = new OffscreenCanvas(bitmap.width, bitmap.height).getContext('2d')!
  context.drawImage(bitmap, 0, 0)
  // `x` and `y` are fractions of the size: 0.9 of 200 pixels is column 180. Red alone tells black
  // from white, and the threshold in the middle forgives what JPEG blurs.
  const shade = (x: number, y: number) =>
    context.getImageData(x * bitmap.width, y * bitmap.height, 1, 1).data[0] < 128 ? 'black' : 'white'
  // Both samples lie near the right edge. As `jpeg` draws it, both are white; with black turned to
  // the top they differ, and turned the wrong way they would be swapped.
  return { type: blob.type, bytes: blob.size, size: [bitmap.width, bitmap.height], top: shade(0.9, 0.1), bottom: shade(0.9, 0.9) }
}

test('a photo taken sideways is upright', async () => {
  const [{ dataUrl, ...about }] = await read(photo(sideways(await jpeg(400, 200))))
  // The tab in the file's name has become a space.
  expect(about).toMatchObject({ name: '照片 1.JPG', type: 'image/jpeg', kind: 'image', file: expect.any(File) })
  expect(await looksOf(dataUrl)).toMatchObject({ type: 'image/jpeg', size: [200, 400], top: 'black', bottom: 'white' })
})

test('a large photo is made smaller until it can travel', async () => {
  const [{ dataUrl }] = await read(photo(await jpeg(3200, 2400, true)))
  const { bytes, size } = await looksOf(dataUrl)
  expect(bytes).toBeLessThanOrEqual(MAX_INLINE_IMAGE_BYTES)
  expect(size[0]).toBeLessThan(1600)
  // One decimal place allows the ratio to be off by less than 0.05, since sides in whole pixels
  // rarely give exactly 4:3.
  expect(size[0] / size[1]).toBeCloseTo(4 / 3, 1)
})

test('a scanned PDF is read as pictures, one with text as text', async () => {
  const pages = await read(scannedPdf('词表.pdf', [await jpeg(400, 200), 'black']))
  expect(pages.map(({ name, kind }) => [name, kind])).toEqual([
    ['词表.pdf 第1页', 'image'],
    ['词表.pdf 第2页', 'image'],
  ])
  // The sample is taken at the right, where the half-black picture is white; pages in the wrong
  // order would fail here.
  expect((await looksOf(pages[0].dataUrl)).top).toBe('white')
  expect((await looksOf(pages[1].dataUrl)).top).toBe('black')
  const [text] = await read(pdfFile('a.pdf', [[['Hello there.', 72, 700]]]))
  expect(text).toMatchObject({ kind: 'document', type: 'application/pdf', content: 'Hello there.' })
})

// The big file has 15,728,641 bytes, one more than 15 MB. The JPG and the HEIC hold the same
// single byte, so their different messages come from the type, not the content. Blanks and line
// breaks alone count as no text.
test.each([
  [new File(['x'], 'a.jpg', { type: 'image/jpeg' }), '图片已损坏或格式不受支持'],
  [new File([new Uint8Array(15 * 1024 * 1024 + 1)], 'a.png'), '图片文件过大，最大支持 15 MB'],
  [new File(['x'], 'a.heic', { type: 'image/heic' }), '图片格式不受支持，请选择 JPG、PNG 或 WebP'],
  [new File([' \n'], 'a.txt', { type: 'text/plain' }), '文件中没有可读取的文字'],
])('refuses what it can’t read: %#', async (file, message) => {
  await expect(read(file)).rejects.toThrow(message)
})

const press = (selector: string) => document.querySelector<HTMLElement>(selector)!.click()
const soon = () => new Promise(done => setTimeout(done))

/** Opens the picker; gives what it would be handed. */
async function pick(source: string) {
  // Keeps the browser's native file dialog from opening, which no test could answer.
  const opened = vi.spyOn(HTMLInputElement.prototype, 'click').mockImplementation(() => {})
  press(`[data-attachment-source="${source}"]`)
  await vi.waitFor(() => expect(opened).toHaveBeenCalled())
  opened.mockRestore()
  const input = document.querySelector<HTMLInputElement>('body > input[type=file]')!
  // Handing over the files is a separate step, so that a test can let something happen while the
  // picker is open.
  return (files: File[]) => {
    // A `FileList` can't be constructed directly, so a `DataTransfer` supplies one. Setting
    // `files` fires no event; `change` has to be sent by hand.
    const chosen = new DataTransfer()
    for (const file of files) chosen.items.add(file)
    input.files = chosen.files
    input.dispatchEvent(new Event('change'))
  }
}

test('a slow picker loses nothing, and a broken file keeps no other back', async () => {
  await expect(choose()).rejects.toThrow('请先登录')
  assistantOf(await makeAccount())
  const chosen = choose()
  const hand = await pick('album')
  // The window has its focus back 600 ms before the files arrive. The choice must not take that
  // for a cancelled picker.
  window.dispatchEvent(new Event('focus'))
  await new Promise(done => setTimeout(done, 600))
  hand([photo(await jpeg(40, 20), '1.jpg'), new File(['x'], '2.jpg'), photo(await jpeg(40, 20), '3.jpg')])
  expect((await chosen).map(({ name }) => name)).toEqual(['1.jpg', '3.jpg'])
  expect(document.getElementById('toast')!.textContent).toBe('“2.jpg”未添加：图片已损坏或格式不受支持')

  // A single refused file rejects with the bare reason; when several are refused and none is left,
  // each reason is preceded by its file's name.
  const broken = choose()
  ;(await pick('file'))([new File(['x'], '2.jpg')])
  await expect(broken).rejects.toThrow('图片已损坏或格式不受支持')
  const several = choose()
  ;(await pick('file'))([new File([''], 'blank.txt', { type: 'text/plain' }), new File(['x'], 'a.heic', { type: 'image/heic' })])
  await expect(several).rejects.toThrow(
    '“blank.txt”未添加：文件中没有可读取的文字；“a.heic”未添加：图片格式不受支持，请选择 JPG、PNG 或 WebP',
  )
})

test('closing the sheet, another choice and another account end a choice with nothing', async () => {
  assistantOf(await makeAccount())
  const closed = choose()
  closeDialog()
  expect(await closed).toEqual([])
  const waiting = choose()
  await pick('file')
  const next = choose()
  // The second choice settles the first with an empty list and takes its input out of the
  // document.
  expect(await waiting).toEqual([])
  expect(document.querySelector('body > input[type=file]')).toBeNull()
  assistantOf(await makeAccount())
  cancelChoice()
  expect(await next).toEqual([])
})

test('the phone’s own chooser answers its own request', async () => {
  assistantOf(await makeAccount())
  const calls: string[][] = []
  const host: AndroidHost = {
    chooseAssistantAttachment: (id, source) => void calls.push([id, source]),
    cancelAssistantAttachment: id => void calls.push([id, 'released']),
  }
  Object.assign(globalThis, { QuilloraAndroid: host })
  const answer = (detail: object) => dispatchEvent(new CustomEvent('quillora:material-import-result', { detail }))
  const ask = async () => {
    const chosen = choose()
    // Marks a rejection as handled, so that it can't fail the run before `expect` looks at it;
    // `chosen` itself still rejects.
    chosen.catch(() => {})
    press('[data-attachment-source="camera"]')
    await soon()
    // The promise is wrapped in an object, because returning it bare would make `await ask()` wait
    // for an answer that is yet to be sent.
    return { chosen, id: calls.at(-1)![0] }
  }
  const dataUrl = 'data:image/png;base64,AAAA'
  const first = await ask()
  // An answer with a foreign id must leave the choice open; otherwise its text would turn up in
  // the result below.
  answer({ requestId: 'other', ok: true, text: 'not mine' })
  answer({ requestId: first.id, ok: true, kind: 'image', dataUrl, mimeType: 'image/png' })
  expect(await first.chosen).toEqual([{ id: first.id, name: '图片', type: 'image/png', kind: 'image', dataUrl }])
  expect(calls).toEqual([
    [first.id, 'camera'],
    [first.id, 'released'],
  ])
  const large = await ask()
  // 213,336 base64 characters stand for 160,002 bytes (four characters for three bytes).
  answer({ requestId: large.id, ok: true, kind: 'image', dataUrl: `data:image/png;base64,${'A'.repeat(213_336)}` })
  await expect(large.chosen).rejects.toThrow('图片过大，请缩小后重试')
  const empty = await ask()
  answer({ requestId: empty.id, ok: true, text: ' ' })
  await expect(empty.chosen).rejects.toThrow('没有读取到附件内容')
})

test('a PDF is looked at page by page, a text as it was read', async () => {
  const file = pdfFile('a.pdf', [[['One', 72, 700]], [['Two', 72, 700]]])
  await preview({ id: '1', name: 'a.pdf', type: 'application/pdf', kind: 'document', file }).ready
  // Taken once and read again after the turn, so the pager has to be updated in place, not
  // replaced.
  const footer = document.querySelector('.pager')!
  const stands = () => [
    footer.textContent!.replace(/\s+/g, ' ').trim(),
    [...footer.querySelectorAll('button')].map(({ disabled }) => disabled),
  ]
  expect(stands()).toEqual(['上一页1 / 2 下一页', [true, false]])
  press('[data-attachment-turn="1"]')
  await vi.waitFor(() => expect(stands()).toEqual(['上一页2 / 2 下一页', [false, true]]))
  expect(document.querySelector('canvas')!.ariaLabel).toBe('PDF 第2页')
  closeDialog()
  expect(dialogOpen()).toBe(false)

  // With no file the extracted text is shown, and `<b>` has to appear as characters, not as an
  // element.
  await preview({ id: '2', name: 'b.pdf', type: 'text_pdf', kind: 'document', content: '<b>' }).ready
  expect(document.querySelector('.attachment')!.textContent).toBe('PDF 提取文本<b>')
  // A web address is not loaded as the picture; the notice stands in its place.
  await preview({ id: '3', name: '', type: 'image/png', kind: 'image', dataUrl: 'https://a.example/x.png' }).ready
  expect(document.querySelector('.attachment [role=alert]')!.textContent).toBe('图片原件暂时无法读取')
})
