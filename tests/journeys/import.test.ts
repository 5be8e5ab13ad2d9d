/*
 * Drives the import of word books through the browser, from pasted pairs, an article, a text file
 * and a JSON document, and then reads the stored rows to see what was really kept. Each test makes
 * its own account, reaches the books through openBooks and works on the sheets by their visible
 * labels. A draft is closed, reloaded or refused on the way, and has to survive that until save
 * sends it. What counts in the end comes from booksOf, which asks the service and not the page,
 * with newest bringing the rows of the last revision into a comparable order.
 */
import type { Page } from 'playwright'
import { expect, test } from 'vitest'
import { fullBook } from '../../src/library/full-book.fixture.ts'
import { type Account, ask, makeAccount } from '../support/accounts.ts'
import { button, DESKTOP, notice, PHONE, startPage } from '../support/page.ts'

const site = startPage({ ahead: true })

const sheet = (page: Page, name: string) => page.getByRole('dialog', { name })
/**
 * Gives a polling assertion and not a text, so the caller has to await the matcher. It reads the
 * status line again until the matcher fits or the time is up.
 */
const told = (page: Page) => expect.poll(() => page.locator('.import .status').textContent())
/**
 * A click near the top left corner of the page. The tests use it to close an open sheet without
 * touching any of its buttons.
 */
const tapBeside = (page: Page) => page.mouse.click(20, 20)
/**
 * Waits for the sheet to be gone before it looks for the notice, so that a caller goes on with the
 * page of the saved book and not with a sheet that still covers it.
 */
async function save(page: Page) {
  await button(page, '确认并保存').click()
  await sheet(page, '导入预览').waitFor({ state: 'detached' })
  await notice(page, '词书已保存并同步')
}

/**
 * The account stands after the size in the options, so nothing in the size can replace it. Waiting
 * for the create button means that a caller can click in the list at once.
 */
async function openBooks(account: Account, size: object = PHONE) {
  const page = await site.open({ ...size, account })
  await button(page, '词书').click()
  await button(page, '＋ 创建').waitFor()
  return page
}

/**
 * Mirrors the select of booksOf, down to the renamed revisions and items. The cast in ask checks
 * nothing while the test runs, so a column that changes there has to change here too.
 */
interface Saved {
  title: string
  source_type: string
  revisions: { id: string; version_no: number; items: { display_text: string; meaning_zh: string; source_metadata: object }[] }[]
}
/** The account's books, with what stands in them. */
const booksOf = ({ id }: Account) =>
  ask<Saved[]>(
    'service',
    `/rest/v1/user_wordbooks?owner_id=eq.${id}&select=title,source_type,revisions:user_wordbook_revisions!wordbook_id(id,version_no,items:user_wordbook_revision_items(display_text,meaning_zh,source_metadata))`,
  )
/** The texts of a book's newest revision, in their order. */
const newest = ({ revisions }: Saved) =>
  revisions
    .sort((a, b) => b.version_no - a.version_no)[0]
    .items.sort((a, b) => order(a) - order(b))
    .map(({ display_text, meaning_zh }) => `${display_text} ${meaning_zh}`)
/**
 * The query asks for no order, so the place of an item has to come from its metadata. The outer
 * type is a plain object, hence the cast.
 */
const order = ({ source_metadata }: { source_metadata: object }) => (source_metadata as { source_order: number }).source_order

/** The next request arrives, but its answer doesn't. */
const loseAnswer = (page: Page, path: string) =>
  page.route(
    path,
    async route => {
      // The request is really sent and its answer awaited before the page is told that the
      // connection failed. Aborting without the fetch would test a request that never arrived,
      // which is the easier case. As the route holds for one request, the next attempt goes
      // through untouched.
      await route.fetch()
      await route.abort()
    },
    { times: 1 },
  )

test('a pasted list outlives a sheet that was closed and a page that was thrown away, and becomes one book although its first answer was lost', async () => {
  const account = await makeAccount()
  const page = await openBooks(account)
  await button(page, '＋ 创建').click()
  await page.getByLabel('词书名称').fill('三月阅读')
  const text = page.getByLabel('英文＋中文释义')
  // Three kinds of line: a word with its part of speech, a line without any English, and a word
  // whose meaning stands in full-width brackets. The second is the one that has to turn up as
  // unread, while the others become entries.
  await text.fill('reluctant adj. 不情愿的\n没有英文\ncitywalk（城市漫步）')
  await button(page, '预览匹配结果').click()
  const unread = page.getByLabel('没有读懂的内容')
  await unread.waitFor()
  await tapBeside(page)
  await button(page, '＋ 创建').click()
  // The sheet was closed by the tap and opened again, so this text comes from the kept draft.
  expect(await unread.inputValue()).toBe('没有英文')
  await button(page, '忽略').click()

  // A locator is looked up anew at each use. The same constant therefore finds the field of the
  // reopened sheet further down, and not the one that was closed.
  const meaning = page.locator('[data-user-wordbook-meaning]').first()
  await meaning.fill('勉强的')
  await page.goBack()
  await sheet(page, '导入预览').waitFor({ state: 'detached' })
  await button(page, '＋ 创建').click()
  expect(await meaning.inputValue()).toBe('勉强的')

  // Has to be in place before the click, or the request could pass with its answer.
  await loseAnswer(page, '**/rpc/create_member_personal_wordbook')
  await button(page, '确认并保存').click()
  await told(page).toBe('网络连接失败，请检查网络后重试')
  await page.reload()
  await button(page, '词书').click()
  await button(page, '＋ 创建').click()
  // The draft changes after the service already got the first request. The next save thus carries
  // another content under the same draft, and the book must end with the later meaning, not with
  // the one that was sent first.
  await page.locator('[data-user-wordbook-meaning]').nth(1).fill('在城市里散步')
  await save(page)
  await page.locator('.word-book').getByText('在城市里散步').waitFor()
  const books = await booksOf(account)
  // All titles of the account are compared, so a second book made by the repeated save would show
  // up as a second title.
  expect(books.map(({ title }) => title)).toEqual(['三月阅读'])
  expect(newest(books[0])).toEqual(['reluctant 勉强的', 'citywalk 在城市里散步'])

  // The next book is another one.
  await button(page, '返回上一级').click()
  await button(page, '＋ 创建').click()
  // The saved draft must be used up: if it were still there, the next list would begin with the
  // words of the last one.
  expect(await text.inputValue()).toBe('')
  await page.context().close()
})

test('the words of an article, and of a text file, become a book once they were looked through', async () => {
  const account = await makeAccount()
  const page = await openBooks(account, DESKTOP)
  await button(page, '材料导入').click()
  await button(page, '分析粘贴内容').click()
  await told(page).toBe('请粘贴英文文章，或从设备选择文件')
  await page.getByLabel('粘贴英文文章').fill('She wandered through the citywalk. I didn’t.')
  await button(page, '分析粘贴内容').click()
  // Matches a candidate by the box inside it, so the count follows the ticks as they change.
  const ticked = page.locator('.candidate:has(:checked)')
  // The one that is ticked from the start is wander, found through its form wandered. The word
  // citywalk is offered too, but unticked.
  await expect.poll(() => ticked.count()).toBe(1)
  // Nobody can learn a word that has no meaning.
  await page.getByLabel('选择 citywalk').check()
  // Counted from zero, this is the meaning of the second candidate field. It is filled before the
  // sheet is closed, so the reopened sheet has to bring back both the tick and the text.
  await page.getByLabel('中文释义').nth(1).fill('城市漫步')
  await tapBeside(page)
  await button(page, '材料导入').click()
  await button(page, '匹配所选词条').click()
  await save(page)

  await button(page, '返回上一级').click()
  await button(page, '材料导入').click()
  const file = page.locator('[data-material-browser-file]')
  await file.setInputFiles({ name: 'a.pdf', mimeType: 'application/pdf', buffer: Buffer.from('%PDF') })
  await told(page).toBe('浏览器仅支持 TXT；PDF 和图片请在 Android APP 中使用设备端 OCR。')
  // As an editor on a Chinese Windows writes it.
  await file.setInputFiles({ name: 'a.txt', mimeType: 'text/plain', buffer: Buffer.from('She didn\xa1\xaft wander.', 'latin1') })
  // With the apostrophe read in the wrong encoding the word around it could fall apart into other
  // candidates. One tick, as in the article, shows that the bytes were understood.
  await expect.poll(() => ticked.count()).toBe(1)
  await button(page, '匹配所选词条').click()
  await save(page)

  // The rows come in no promised order. Sorting by the source type puts the article before the
  // text file, which the destructuring relies on.
  const [article, txt] = (await booksOf(account)).sort((a, b) => a.source_type.localeCompare(b.source_type))
  expect([article.title, txt.title]).toEqual(['粘贴文章生词', 'TXT 生词'])
  // Eleven characters are enough for citywalk, a space and the first two characters of its
  // meaning: 8 + 1 + 2. The meaning of wander was not typed here, so just its beginning is
  // matched.
  expect(newest(article).map(entry => entry.slice(0, 11))).toEqual([expect.stringMatching(/^wander /), 'citywalk 城市'])
  expect(article.revisions[0].items.find(({ display_text }) => display_text === 'wander')?.source_metadata).toEqual({
    source_order: 1,
    source_kind: 'article',
    frequency: 1,
    observed_forms: ['wandered'],
  })
  await page.context().close()
})

test('a full document of a thousand entries is corrected and saved, offline first, as one book', async () => {
  const account = await makeAccount()
  const page = await openBooks(account)
  await button(page, '＋ 创建').click()
  await page.getByRole('tab', { name: '完整词条' }).click()
  const buffer = Buffer.from(JSON.stringify(fullBook(1000)))
  await page.locator('#completeWordbookFile').setInputFiles({ name: 'a.json', mimeType: 'application/json', buffer })
  await told(page).toBe('JSON 已读取')
  await button(page, '预览匹配结果').click()

  // Looked up anew at each use, like the other locators, so it also serves after the list was
  // scrolled far away and back.
  const first = page.locator('.entry').first()
  await button(page, '添加例句').first().click()
  // The keys go to whatever has the focus. This works because adding an example puts the cursor
  // into its new field, and fails if that stops.
  await page.keyboard.type('It weathered.')
  await first.locator('summary').click()
  // The index counts from zero and the label of the button from one, so nth(500) is entry 501.
  await page.locator('.entry').nth(500).scrollIntoViewIfNeeded()
  await button(page, '删除第 501 个词条').click()
  await page.context().setOffline(true)
  await button(page, '确认并保存').click()
  // The wording is left open here; what matters is that a save without a network says something
  // and leaves the sheet to be worked on.
  await told(page).not.toBe('')

  await page.context().setOffline(false)
  await first.scrollIntoViewIfNeeded()
  await first.locator('summary').click()
  await first.getByLabel('词性').first().fill('vt.')
  await save(page)

  const [book, ...others] = await booksOf(account)
  // One book and no others, although it was saved twice. Of the 1000 entries one was deleted,
  // which leaves 999, and the first carries the part of speech that was changed after the failed
  // save.
  expect([others, book.title, newest(book).length, newest(book)[0]]).toEqual([
    [],
    '课文词汇',
    999,
    expect.stringContaining('vt. 经受住；挺过\nv. '),
  ])
  // Asked as the learner and not as the service, so it also shows that the owner can read the
  // document. The typed sentence is at index 1, behind the example that the entry already had.
  const { document } = await ask<{ document: { entries: { senses: { examples: { sentence_en: string }[] }[] }[] } }>(
    account,
    `/functions/v1/private-library/v1/rich/${book.revisions[0].id}`,
  )
  expect(document.entries[0].senses[0].examples[1].sentence_en).toBe('It weathered.')
  await page.context().close()
})
