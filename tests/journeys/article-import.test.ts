/*
 * Brings articles in through the import sheet, typed or from files, and checks what the reader
 * then shows. One test runs through all cases in a single page, so each import also shows whether
 * the one before has left something in the sheet. openImport and save frame a case; chooseFile and
 * told stand for a file and the message about it.
 */
import type { Page } from 'playwright'
import { expect, test } from 'vitest'
import { pdfFile } from '../../src/articles/import/pdf.fixture.ts'
import { makeAccount } from '../support/accounts.ts'
import { button, notice, PHONE, startPage } from '../support/page.ts'

const site = startPage()

/**
 * Gives back a polling expectation, so the caller adds what it should be. The text is read again
 * until it fits, because extracting takes time.
 */
const told = (page: Page) => expect.poll(() => page.locator('#articleImportForm .status').textContent())

async function openImport(page: Page) {
  await button(page, '导入文章').click()
  await page.getByRole('dialog', { name: '导入个人文章' }).waitFor()
}
/** Saves, and gives the text that the reader shows then. */
async function save(page: Page) {
  await button(page, '保存文章').click()
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  return page.locator('.reading')
}
/**
 * The content comes from memory, so no files need to lie beside the test.
 */
const chooseFile = (page: Page, name: string, mimeType: string, buffer: Buffer) =>
  page.locator('[data-article-file]').setInputFiles({ name, mimeType, buffer })

test('a bilingual text, a Windows file and a PDF of 200 pages come in through the sheet', async () => {
  const page = await site.open({ ...PHONE, account: await makeAccount() })
  await page.locator('[data-action="open-article-library"]').click()

  await openImport(page)
  // Saving without a title is refused, and the sheet stays open for it.
  await button(page, '保存文章').click()
  await notice(page, '请输入文章标题')
  await page.getByLabel('文章标题').fill('The rain')
  await page.getByLabel('英文文章').fill('It was raining.\n下雨了。\nNobody came.\n没有人来。')
  // A slip beside the sheet loses nothing.
  await page.mouse.click(10, 10)
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await openImport(page)
  const article = await save(page)
  await article.getByText('没有人来。').filter({ visible: true }).waitFor()
  // The languages alternate line by line; the English is collected on its own, a paragraph for
  // each line.
  expect(await article.locator('.prose').first().innerText()).toBe('It was raining.\n\nNobody came.')

  await button(page, '返回').click()
  await openImport(page)
  // Closing by accident keeps the draft, saving clears it.
  expect(await page.getByLabel('英文文章').inputValue()).toBe('')
  // These bytes aren't valid UTF-8, so the encoding has to be found out. The line break of two
  // bytes comes out as one \n.
  await chooseFile(page, '你好.txt', 'text/plain', Buffer.from([0xc4, 0xe3, 0xba, 0xc3, 0x0d, 0x0a, 0xc4, 0xe3]))
  await told(page).toBe('文字已提取，可修改后保存')
  expect(await page.getByLabel('中文文章').inputValue()).toBe('你好\n你')
  // The title is the file name without its ending.
  expect(await page.getByLabel('文章标题').inputValue()).toBe('你好')
  // The other language may have a file of its own.
  await chooseFile(page, 'hello.txt', 'text/plain', Buffer.from('Hello\nYou'))
  await told(page).toBe('文字已提取，“中文文章”里原有的内容作为译文保留')
  await (await save(page)).getByText('你', { exact: true }).filter({ visible: true }).waitFor()
  await button(page, '返回').click()
  await openImport(page)

  // A chapter that lacks its text can be corrected.
  await chooseFile(page, 'draft.txt', 'text/plain', Buffer.from('## One\n## Two\nText.'))
  await told(page).toBe('原文“One”没有正文，请补充内容')
  await page.getByLabel('英文文章').fill('## One\nText.\n## Two\nText.')
  await (await save(page)).getByText('Two').waitFor()

  await button(page, '返回').click()
  await openImport(page)
  // Each entry is a text with its place and, for headings, a size. A heading stands where i is a
  // multiple of 20, which gives ten chapters; the tenth begins at i = 180, page 181. A sentence
  // ends on the last line of every twentieth page, so a chapter is one sentence of 600 lines,
  // crossed by a running title and page numbers.
  const pages = Array.from({ length: 200 }, (_, i) => [
    ['A long book', 72, 800] as const,
    ...(i % 20 ? [] : [[`Chapter ${i / 20 + 1}: Part ${i / 20 + 1}`, 72, 760, 20] as const]),
    ...Array.from(
      { length: 30 },
      (_, line) =>
        [`this is line ${line} of page ${i + 1}, and ${(i + 1) % 20 || line < 29 ? 'it' : 'the end.'}`, 72, 720 - line * 16] as const,
    ),
    [String(i + 1), 290, 40] as const,
  ])
  await chooseFile(page, 'A long book.pdf', 'application/pdf', Buffer.from(await pdfFile('', pages).arrayBuffer()))
  await told(page).toBe('文字已提取，可修改后保存')
  const book = await save(page)
  await book.getByText('Part 10').click()
  await book.getByText('this is line 0 of page 181').waitFor()
  // One sentence over twenty pages.
  expect(await book.locator('.prose').first().locator('p').count()).toBe(1)
})
