/*
 * Follows one reader on a phone through an article of their own and then a classic book. The
 * article is saved, translated and scrolled to paragraph 40, and has to open there again, first in
 * a second tab and then in the same one. The book part walks back screen by screen.
 */
import type { Page } from 'playwright'
import { expect, test } from 'vitest'
import { makeAccount } from '../support/accounts.ts'
import { PHONE, startPage } from '../support/page.ts'

const site = startPage()

const paragraph = (number: number) => `${number}. Nora counted the steps down to the water. The fog had eaten the harbour wall.`

test('an article is brought in, translated, and found again where it was left; every step back leads where the reader came from', async () => {
  const page = await site.open({ ...PHONE, account: await makeAccount() })
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  await page.getByRole('button', { name: /^个人文章/ }).click()
  await page.getByText('导入文章').click()
  await page.getByLabel('文章标题').fill('The Lighthouse')
  await page.getByLabel('英文文章').fill(Array.from({ length: 80 }, (_, i) => paragraph(i + 1)).join('\n'))
  await button('保存文章').click()

  await page.getByText('本章AI翻译').click()
  await page.getByText('第 3 句的译文。第 4 句的译文。').last().waitFor()
  const sentence = (tab: Page) => tab.locator('[data-reader-sentence]', { hasText: /^40\. / })
  // Polls, as the place is restored some time after the text appears. Less than 100 px from the
  // top edge, above or below, counts as found.
  const isAtTop = (tab: Page) =>
    expect.poll(() => sentence(tab).evaluate(found => Math.abs(found.getBoundingClientRect().top) < 100)).toBe(true)
  const first = sentence(page)
  await first.evaluate(sentence => sentence.scrollIntoView({ block: 'start' }))
  // It is remembered when the reader rests, also should this page never be left.
  await page.waitForFunction(() =>
    Object.entries(localStorage).some(
      ([key, places]) => key.startsWith('quillora_reading_places') && JSON.parse(places)[0].paragraphs > 30,
    ),
  )
  // A tab of the same context shares its localStorage. The first page is still open on the
  // article, so the place can't come from leaving it.
  const next = await page.context().newPage()
  await next.goto(site.url)
  await next.getByRole('button', { name: /^个人文章/ }).click()
  await next.getByRole('tab', { name: '自建文章 1' }).click()
  await next.getByText('The Lighthouse').click()
  await isAtTop(next)
  await next.close()
  await page.goBack()
  await page.getByRole('tab', { name: '自建文章 1' }).waitFor()
  await page.getByText('The Lighthouse').click()
  await isAtTop(page)
  await page.goBack()

  await page.getByRole('tab', { name: '经典书籍' }).click()
  await page.getByText('爱丽丝梦游仙境').click()
  await page.getByText('A Mad Tea Party').click()
  await page.locator('[data-reader-word]').first().click()
  await page.locator('.found').waitFor()
  // One step back each: text, chapters, covers, home. The looked-up word must be gone after the
  // first step and mustn't return with a later one.
  for (const place of ['.prose', '.chapters', '.covers', '.home']) {
    await page.goBack()
    await page.locator(place).first().waitFor()
    expect(await page.locator('.found').count()).toBe(0)
  }
})
