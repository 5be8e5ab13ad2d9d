/*
 * Plays two ways into the dictionary: by keyboard on a desktop page and by touch on a phone. The
 * first test follows a chain of entries and then walks the browser's history back and forth,
 * checking that search text and shown word belong together at each stop. The second sends raw
 * touch events to tell a pull from other movements, then opens a word from a study card. Both read
 * the current state through query and shownWord, which look at the page anew at each call.
 */
import type { Page } from 'playwright'
import { expect, test } from 'vitest'
import { makeAccount } from '../support/accounts.ts'
import { button, DESKTOP, followed, PHONE, settled, startPage } from '../support/page.ts'

const site = startPage()

const query = (page: Page) => page.getByLabel('查词', { exact: true })
const shownWord = (page: Page) => page.locator('[data-current-word]').textContent()

test('an entry is found by keyboard, a word of its example leads further, and one step back to what was looked for', async () => {
  const page = await site.open({ ...DESKTOP, account: await makeAccount() })
  // The shortcut needs a page that already listens, so the home page has to stand before the keys
  // are pressed.
  await button(page, '新学').waitFor()
  await page.keyboard.press('Control+k')
  await query(page).waitFor()
  await page.keyboard.type('犹豫')
  await page.getByText(/^\d+ 条结果$/).waitFor()
  const row = page.locator('[data-lookup-result]').filter({ has: page.getByText('hesitate', { exact: true }) })
  await row.focus()
  await page.keyboard.press('Enter')
  await button(page, '完成查看').waitFor()
  expect(await shownWord(page)).toBe('hesitate')

  await button(page, 'questions').click()
  await page.getByText('例句词形：questions').waitFor()
  await button(page, '查看完整详情').click()
  await expect.poll(() => shownWord(page)).toBe('question')
  await followed(page, 'study')
  await page.goBack()
  await query(page).waitFor()
  expect(await query(page).inputValue()).toBe('犹豫')
  await page.goForward()
  await expect.poll(() => shownWord(page)).toBe('question')
  // Going forward has to bring the entry alone, without the search field still open over it or
  // beside it.
  expect(await query(page).count()).toBe(0)
  await button(page, '返回上一页').click()
  await button(page, '删除hesitate').click()
  await page.keyboard.press('Escape')
  // While the dictionary is open the page behind it is inert. Were it left so after Escape, it
  // would look normal and answer no click.
  await expect.poll(() => page.evaluate(() => document.getElementById('app')?.inert)).toBe(false)
  expect(await page.locator('h1').first().textContent()).toMatch(/(好|夜深了)！$/)
  await page.context().close()
})

test('pulling the home page down opens the dictionary, and a word that is tapped on a card is explained beside it', async () => {
  const page = await site.open({ ...PHONE, isMobile: true, account: await makeAccount() })
  await button(page, '新学').waitFor()
  await page.waitForFunction(() => document.querySelector('.pull'))
  // Playwright's touchscreen can tap but not drag, so the movement is sent through the browser's
  // own protocol.
  const touch = await page.context().newCDPSession(page)
  // The finger starts at 100, 100 and moves in ten equal steps: pull(160, 150) goes 16 down and 15
  // aside with each. The count at the end does not wait, so the dictionary must be there as soon
  // as the finger is lifted.
  const pull = async (down: number, aside = 0) => {
    await touch.send('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints: [{ x: 100, y: 100 }] })
    for (let step = 1; step <= 10; step++) {
      await touch.send('Input.dispatchTouchEvent', {
        type: 'touchMove',
        touchPoints: [{ x: 100 + (aside * step) / 10, y: 100 + (down * step) / 10 }],
      })
    }
    await touch.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] })
    return query(page).count()
  }
  // The three run one after another on the same page: 90 is too short, 160 with 150 aside is too
  // slanted, and 160 straight down opens it. The order matters, because the last one leaves the
  // dictionary open.
  expect([await pull(90), await pull(160, 150), await pull(160)]).toEqual([0, 0, 1])
  await button(page, '关闭').click()

  await button(page, '新学').click()
  await page.locator('[data-study-option]').first().click()
  // The option was tapped blindly, so either button may follow. Waiting for both at once keeps the
  // check in the next line from looking too early.
  await button(page, '学习本词').or(button(page, '下一词')).waitFor()
  if (await button(page, '学习本词').isVisible()) await button(page, '学习本词').click()
  await settled(page)
  const studied = await shownWord(page)
  // Leaves out words that begin with the studied one, in any case, since its own forms in the
  // example would not lead to another entry.
  const word = page.locator('.example-word').filter({ hasNotText: new RegExp(`^${studied}`, 'i') })
  await word.first().tap()
  await page.locator('.found header').waitFor()
  await page.locator('.found').getByRole('button').last().waitFor()
  await button(page, '关闭').tap()
  // Closing must leave the card on the same word and no word of the example still highlighted.
  expect([await shownWord(page), await page.locator('.is-active').count()]).toEqual([studied, 0])
  await page.context().close()
})
