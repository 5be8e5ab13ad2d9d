/*
 * Runs the whole way from a document's text to the finished PDF in a browser and looks at the
 * result. `download` draws the pages and passes the file to `saveFile`, which is spied on;
 * `pagesOf` takes the bytes from that call and decodes the JPEGs inside. Some cases check only the
 * document's text, without printing it.
 */
import decodeQR from 'qr/decode.js'
import { beforeEach, expect, test, vi } from 'vitest'
import { doors } from '../app/rooms.ts'
import { features } from '../core/features.ts'
import { saveFile } from '../core/files/save-file.ts'
import { download } from './pdf.ts'
import { dictationDocument, vocabularyDocument } from './print-documents.ts'

// Spied on rather than replaced: `download` returns what `saveFile` returns, and `pagesOf` expects
// true.
vi.mock('../core/files/save-file.ts', { spy: true })

beforeEach(() => {
  features.doors = doors
  // Forgets earlier calls, so `lastCall` and `not.toHaveBeenCalled` speak of the current test
  // alone.
  vi.mocked(saveFile).mockReset()
})

/** Prints a document and gives the pictures of its pages. */
async function pagesOf(text: string): Promise<ImageBitmap[]> {
  expect(await download(text, 'paper.pdf')).toBe(true)
  const [name, type, file] = vi.mocked(saveFile).mock.lastCall as [string, string, Uint8Array<ArrayBuffer>]
  expect([name, type]).toEqual(['paper.pdf', 'application/pdf'])
  // One character per byte, so an index found in the text is also a position in the file.
  const latin = new TextDecoder('latin1').decode(file)
  // Only picture streams name a filter right before their length, so the drawing commands of the
  // pages are not matched.
  const pictures = [...latin.matchAll(/\/Filter \/DCTDecode \/Length (\d+) >>\nstream\n/g)]
  return Promise.all(
    pictures.map(({ 0: head, 1: length, index }) => {
      // The match ends with the newline after `stream`, which is where the JPEG begins.
      const start = index + head.length
      return createImageBitmap(new Blob([file.slice(start, start + Number(length))]))
    }),
  )
}

const paper = (count: number, prompt: (i: number) => string, accessUrl = '') =>
  dictationDocument({
    schemaVersion: 1,
    title: '第三单元',
    bookTitle: '四级',
    filterLabel: '全部词汇',
    createdAt: null,
    themeKey: 'clear-blue',
    direction: 'zh_to_en',
    answerPolicy: 'immediate',
    scheduledOpenAt: '',
    accessUrl,
    items: Array.from({ length: count }, (_, i) => ({ sortOrder: i + 1, promptText: prompt(i) })),
  })

/** What a picture may be as high as for its width without being squeezed. */
const FULL = 773.85 / 527.25

test('the code on a printed paper leads to its answers', async () => {
  const address = `https://abcdefghijklmnopqrst.example.com/functions/v1/dictation-answer?token=${'0123456789abcdef'.repeat(4)}`
  // 60 prompts at 50 a page make two pages.
  const pages = await pagesOf(paper(60, () => 'n. 讲座；讲课', address))
  expect(pages).toHaveLength(2)
  // `decodeQR` throws when it finds no code, which becomes null: the first page must lead to the
  // address and the second must have no code.
  const codes = pages.map(page => {
    const canvas = new OffscreenCanvas(page.width, page.height)
    const context = canvas.getContext('2d')!
    context.drawImage(page, 0, 0)
    try {
      return decodeQR(context.getImageData(0, 0, page.width, page.height))
    } catch {
      return null
    }
  })
  expect(codes).toEqual([address, null])
})

test('long prompts go on to the next page and are never squeezed', async () => {
  // Even numbers land in the left cell of a row, so every row has one long prompt that makes it
  // taller.
  const long = (i: number) => (i % 2 === 0 ? 'n. 数字；人物；身材；图形 v. 认为；计算；出现；是重要部分；用数字表示' : 'n. 词')
  const pages = await pagesOf(paper(100, long))
  // 100 prompts are laid out as two pages; a third picture shows that rows went on to another
  // page.
  expect(pages).toHaveLength(3)
  for (const { width, height } of pages) expect(height / width).toBeLessThanOrEqual(FULL)
})

const list = (count: number) => {
  // The markup in title and meaning has to come out as text, which the test of the cut list
  // checks.
  const items = Array.from({ length: count }, (_, i) => ({ word: `word ${i}`, meaning: '<b>释义</b>' }))
  return vocabularyDocument({ title: '<i>四级', label: '全部词汇', items, themeKey: 'night-study' })
}

test('the largest book is printed whole', () => {
  expect(list(7000)).toContain('word 6999')
})

test('a list is cut between its rows', async () => {
  const text = list(200)
  expect(text).toContain('&lt;b&gt;释义&lt;/b&gt;')
  const pages = await pagesOf(text)
  // 200 words are 100 rows, spread over four pages.
  expect(pages).toHaveLength(4)
  for (const { width, height } of pages) expect(height / width).toBeLessThanOrEqual(FULL)
})

test('the longest book is printed whole', () => {
  const items = Array.from({ length: 6000 }, (_, i) => ({ word: `word ${i + 1}`, meaning: '释义' }))
  const text = vocabularyDocument({ title: '考研', label: '全部词汇', items, themeKey: 'clear-blue' })
  expect(text).toContain('共 6000 项')
  expect(text).toContain('word 6000<')
})

test('a paper that nobody wants any more is not offered', async () => {
  let asked = 0
  // `isCurrent` is asked after the printer is loaded, then before each page. The third answer is
  // the first false one, so one page has been drawn when `download` stops at the second.
  expect(await download(paper(100, String), 'paper.pdf', () => ++asked < 3)).toBe(false)
  expect(saveFile).not.toHaveBeenCalled()
  // The hidden frame must be gone on this early way out too.
  expect(document.querySelector('iframe[aria-hidden="true"]')).toBeNull()
})
