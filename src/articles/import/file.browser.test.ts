/*
 * Puts files made in memory through `read` in a browser and compares the text, name and kind that
 * come out, or the message it fails with. The stream iterator is deleted before the first test,
 * and `read` loads the PDF package only when a PDF comes, so that package meets the changed stream
 * too.
 */
import { expect, test } from 'vitest'
import { importLimits } from '../article.ts'
import { read } from './file.ts'
import { pdfFile } from './pdf.fixture.ts'

// As in Safari.
Reflect.deleteProperty(ReadableStream.prototype, Symbol.asyncIterator)
// Static imports run before the deletion above, whatever their place; only an awaited import comes
// after it.
await import('../../core/page/older-browsers.ts')

test('a PDF comes in with its paragraphs, whatever the pages cut', async () => {
  // The indent of 90 against 72 is all that shows “Nobody” to begin a paragraph.
  const page = (number: number, ...lines: string[]) => [
    ['The Lighthouse', 72, 800] as const,
    ...lines.map((text, i) => [text, text.startsWith('Nobody') ? 90 : 72, 700 - i * 14] as const),
    [String(number), 290, 40] as const,
  ]
  const file = pdfFile('A book.PDF', [
    [
      ['Chapter 1: Home', 72, 780, 20],
      ['at Last', 72, 752, 20],
      ['She opened the door and', 72, 700],
      ['went in.', 72, 686],
      ['It was dark.', 72, 650],
    ],
    page(2, 'The house was dark and quite', 'empty. She called.', 'Nobody answered, and the'),
    page(3, 'wind blew.'),
    page(4, 'The end.', '(Really.)'),
  ])
  const { text, sourceName, sourceType } = await read(file)
  expect({ sourceName, sourceType }).toEqual({ sourceName: 'A book.PDF', sourceType: 'text_pdf' })
  // The running title stands on three pages but is kept once, and the page numbers are gone.
  expect(text.split('\n\n')).toEqual([
    'Chapter 1: Home at Last',
    'She opened the door and went in.',
    'It was dark.',
    'The Lighthouse',
    'The house was dark and quite empty. She called.',
    'Nobody answered, and the wind blew.',
    'The end.',
    '(Really.)',
  ])
})

test('Chinese that a PDF writes in a font of the reader’s device', async () => {
  expect((await read(pdfFile('a.pdf', [[['<C4E3BAC3>', 72, 700]]]))).text).toBe('你好')
})

test('text files from Windows', async () => {
  const gbk = new Uint8Array([0xc4, 0xe3, 0xba, 0xc3, 13, 10, 65, 0])
  expect(await read(new File([gbk], '课文.TXT'))).toEqual({ text: '你好\nA', sourceName: '课文.TXT', sourceType: 'txt' })
  const western = new Uint8Array([0x93, 0x44, 0x6f, 0x6e, 0x92, 0x74, 0x85, 0x94, 0x20, 0x63, 0x61, 0x66, 0xe9])
  expect((await read(new File([western], 'a.txt'))).text).toBe('“Don’t…” café')
})

test('what can’t be read is told', async () => {
  // 40,000 characters, above the default 30,000.
  const long = 'word '.repeat(8000)
  // These files carry no type, so the ending of the name decides.
  const cases: [File, string][] = [
    [new File(['x'], 'a.docx'), '请选择 PDF 或 TXT 文件'],
    [new File([' \n'], 'a.txt'), '文件中没有可读取的文字'],
    [new File([long], 'a.txt'), '文章过长，原文和译文各最多支持 30,000 个字符，请分篇导入'],
    [new File([new Uint8Array(2 * 1024 * 1024 + 1)], 'a.txt'), 'TXT 文件过大，最大支持 2 MB'],
    [new File(['%PDF-1.4 nothing'], 'a.pdf'), 'PDF 已损坏或格式不受支持，请换一个文件或直接粘贴文字'],
    [pdfFile('a.pdf', [[]]), 'PDF 没有可提取的文字。扫描件可在 Android APP 中识别，或识别后粘贴文字'],
  ]
  for (const [file, message] of cases) await expect(read(file)).rejects.toThrow(message)
  // Only the last space is trimmed: 39,999 remain.
  expect((await read(new File([long], 'a.txt'), importLimits)).text).toHaveLength(long.length - 1)
})
