/*
 * Follows one account on a phone and a desktop through one long test. The phone stars three words,
 * two of them offline, and once it is online again and `sent` has resolved, the desktop has to
 * list the same books and words. The desktop then takes the favourites away again, by key and by
 * deleting the book, and the phone has to end up empty as well. Each part builds on the words and
 * the book that the part before it left, so the steps can't change places.
 */
import type { Page } from 'playwright'
import { expect, test } from 'vitest'
import { makeAccount } from '../support/accounts.ts'
import { button, DESKTOP, followed, notice, PHONE, sent, startPage } from '../support/page.ts'

const site = startPage({ ahead: true })

const title = (page: Page) => page.locator('h1').first()

async function openFavourites(page: Page) {
  await button(page, '我的').click()
  await button(page, /我的收藏/).click()
  await page.getByRole('heading', { name: '我的单词本' }).waitFor()
}

/** The books with their sizes, and all favourites. */
const listed = async (page: Page) => ({
  books: (await page.locator('.shelf .book').allTextContents()).map(text => text.replace(/\s+/g, ' ').trim()),
  words: await page.locator('.words b').allTextContents(),
})

test('words are starred and put into books without a network, and are on the other device afterwards', async () => {
  const account = await makeAccount()
  const phone = await site.open({ ...PHONE, account })
  const desktop = await site.open({ ...DESKTOP, account })
  // So that its page is at hand when the line is gone.
  await button(phone, '我的').click()
  await button(phone, /我的收藏/).waitFor()
  await button(phone, '首页').click()
  await button(phone, '新学').click()
  await phone.locator('[data-study-phase="QUESTION"]').waitFor()
  const first = (await title(phone).textContent()) ?? ''

  // Click and reading both run inside the page, with no round trip to the test between them. The
  // attribute has to be right in the very next animation frame; a missing star gives null and
  // fails as well.
  const painted = await phone.evaluate(
    () =>
      new Promise<string | null>(done => {
        const star = document.querySelector<HTMLElement>('[data-action="study-toggle-favorite"]')
        star?.click()
        requestAnimationFrame(() => done(star?.getAttribute('aria-pressed') ?? null))
      }),
  )
  expect(painted).toBe('true')
  await button(phone, '取消收藏').waitFor()
  await button(phone, '收藏到指定单词本').tap()
  await button(phone, '＋ 新建单词本').tap()
  // The tags have to survive as plain text. Were they parsed as markup, the text content would
  // lack them and the comparison with `kept` would fail.
  await phone.getByLabel('名称').fill('考前<b>看</b>📚')
  await button(phone, '创建单词本').tap()
  await notice(phone, '单词本已创建')

  await phone.context().setOffline(true)
  await button(phone, '跳过').tap()
  // The next word must have replaced the first before its title is read, or `second` could hold
  // the first word again.
  await expect.poll(() => title(phone).textContent()).not.toBe(first)
  const second = (await title(phone).textContent()) ?? ''
  await button(phone, '收藏').tap()
  await notice(phone, '已加入默认收藏单词本')
  // Sooner it would be a double tap.
  await phone.waitForTimeout(300)
  await button(phone, '跳过').tap()
  await expect.poll(() => title(phone).textContent()).not.toBe(second)
  const third = (await title(phone).textContent()) ?? ''
  await button(phone, '收藏').tap()
  await button(phone, '收藏到指定单词本').tap()
  await button(phone, /^考前/).tap()
  await notice(phone, '已加入单词本')
  await phone.locator('.back').tap()
  await openFavourites(phone)
  // The first and the third word were put into the named book and count only there, hence 2 in it
  // and 1 in the default book. The word list has all three, the one starred last on top.
  const kept = { books: ['系收藏单词1 个单词 · 默认收藏', '词考前<b>看</b>📚2 个单词'], words: [third, second, first] }
  expect(await listed(phone)).toEqual(kept)
  await phone.context().setOffline(false)
  await sent(phone)

  await openFavourites(desktop)
  await button(desktop, '刷新').click()
  await expect.poll(() => listed(desktop)).toEqual(kept)

  // A favourite opens as the word that it is, and the way back leads to the list.
  await desktop.locator('.words .open').first().click()
  await desktop.getByText('词条详情').waitFor()
  expect(await title(desktop).textContent()).toBe(third)
  expect(await button(desktop, '取消收藏').getAttribute('aria-pressed')).toBe('true')
  await button(desktop, '返回上一页').click()
  await title(desktop).getByText('我的单词本').waitFor()

  // With the keyboard: the next row gets the focus.
  await button(desktop, '取消收藏').first().focus()
  await desktop.keyboard.press('Enter')
  await expect.poll(async () => (await listed(desktop)).words).toEqual([second, first])
  // Nothing sets the focus again before this key press, so it removes the second word only if the
  // focus has moved by itself.
  await desktop.keyboard.press('Enter')
  await expect.poll(async () => (await listed(desktop)).words).toEqual([first])

  // The book alone holds the last word.
  await desktop.locator('.book', { hasText: '考前' }).click()
  await title(desktop).getByText('考前').waitFor()
  await button(desktop, '练习').click()
  await desktop.locator('[data-study-phase="QUESTION"]').waitFor()
  await followed(desktop, 'study')
  await desktop.goBack()
  await button(desktop, '管理单词本').click()
  await button(desktop, '删除单词本').click()
  await button(desktop, '确认删除').click()
  await desktop.getByText('暂无收藏').waitFor()
  await sent(desktop)
  await openFavourites(phone)
  await button(phone, '刷新').tap()
  // The first word was never unstarred by hand: deleting the only book that held it has to remove
  // the favourite too.
  await expect.poll(() => listed(phone)).toEqual({ books: ['系收藏单词0 个单词 · 默认收藏'], words: [] })
})
