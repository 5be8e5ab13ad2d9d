/*
 * Drives a phone-sized browser page through a grammar practice, the words that are easily
 * confused, and the way from a word's card to its lesson. The page and its account are made once
 * before the tests and shared, so stored progress carries over; the later two tests set the
 * viewport and load the site anew, because the page may stand anywhere by then. The helpers open a
 * course or a grammar point from where the page stands. Where real finger movement or tight timing
 * counts, input is sent through a DevTools session instead of the usual clicks.
 */
import type { Locator, Page } from 'playwright'
import { beforeAll, expect, test } from 'vitest'
import { makeAccount } from '../support/accounts.ts'
import { button, DESKTOP, PHONE, settled, startPage } from '../support/page.ts'

const site = startPage()
/** One learner's page for all tests: to open it takes longer than what they do there. */
let page: Page
beforeAll(async () => {
  page = await site.open({ ...PHONE, account: await makeAccount() })
})

/**
 * Gives the counter's text, such as `3 / 8`. Callers poll it after a move, since the new question
 * may appear a moment later.
 */
const count = (page: Page) => page.locator('.study-toolbar .count b').textContent()

/** Opens a course from the home page. */
async function enter(page: Page, course: string) {
  await page.locator(`[data-route="${course}"]`).first().click()
  await settled(page)
}
async function openPoint(page: Page) {
  await button(page, /^二、冠词/).click()
  await page.locator('[data-grammar-point]').first().click()
}

/** Draws a finger over the question. */
async function swipe(page: Page, dx: number, dy: number) {
  // A box exists only while the question is visible, so a practice has to be open before this is
  // called.
  const box = (await page.locator('.stem').boundingBox())!
  const session = await page.context().newCDPSession(page)
  // `part` is the share of the way done: with `dx` -150 the finger stands 0, 37.5, 75, 112.5 and
  // at last 150 px left of the middle. It starts 200 px below the upper edge of the stem.
  const at = (part: number) => [{ x: box.x + box.width / 2 + dx * part, y: box.y + 200 + dy * part }]
  await session.send('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints: at(0) })
  for (const part of [0.25, 0.5, 0.75, 1]) await session.send('Input.dispatchTouchEvent', { type: 'touchMove', touchPoints: at(part) })
  // The protocol wants an empty list here, because no finger is left on the screen.
  await session.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] })
  await session.detach()
}

/** Both clicks are on their way before the page sees the first. */
async function doubleClick(page: Page, target: Locator) {
  // Hovering scrolls the target into view. The box is measured afterwards, as the mouse events
  // below need its place in the viewport.
  await target.hover()
  const { x, y, width, height } = (await target.boundingBox())!
  const session = await page.context().newCDPSession(page)
  const click = (type: 'mousePressed' | 'mouseReleased', clickCount: number) =>
    session.send('Input.dispatchMouseEvent', { type, clickCount, button: 'left', x: x + width / 2, y: y + height / 2 })
  // Sends press 1, release 1, press 2, release 2 in this order without waiting for a reply in
  // between. Waiting after the first pair would give the page time to swap the button before the
  // second.
  await Promise.all([1, 2].flatMap(count => [click('mousePressed', count), click('mouseReleased', count)]))
  await session.detach()
}

test('a grammar practice goes on where it was left, and two tabs keep each other’s answers', async () => {
  // Both tabs open the practice before anything is answered, so each starts from the same empty
  // state.
  await enter(page, 'grammar-learning')
  await openPoint(page)
  const other = await page.context().newPage()
  await other.goto(site.url)
  await enter(other, 'grammar-learning')
  await openPoint(other)
  for (const tab of [page, other]) await button(tab, /^开始练习/).click()

  // Browsers hold everything back on a page that lies behind.
  await page.bringToFront()
  // Wrong, so that the rule is told.
  await page.locator('.option', { hasText: 'the' }).click()
  // The second click would leave the rule unread.
  await doubleClick(page, button(page, '提交答案'))
  await page
    .getByLabel('回答错误')
    .getByText(/正确答案：an/)
    .waitFor()
  await button(page, '收藏题目').click()
  await button(page, '下一题').press('Enter')
  // From question 2, left leads to 3 and right leads back to 2; the 10 px of drift downwards must
  // not matter.
  await swipe(page, -150, 10)
  await expect.poll(() => count(page)).toBe('3 / 8')
  await swipe(page, 150, 10)
  await expect.poll(() => count(page)).toBe('2 / 8')
  // As far down as across: this must not turn the question.
  await swipe(page, -100, 100)
  // The choice is made now but submitted only after the other tab has stored its own answer.
  await page.locator('.option').first().click()
  expect(await count(page)).toBe('2 / 8')

  await other.bringToFront()
  await button(other, '题目总览').click()
  await other.locator('.numbers button').nth(4).click()
  await other.locator('.option').first().click()
  await button(other, '提交答案').click()
  // The browser tells a tab a little later what another one has stored.
  const stored = () => Object.entries(localStorage).find(([key]) => key.startsWith('quillora_grammar_progress'))?.[1]
  const answered = await other.evaluate(stored)
  await expect.poll(() => page.evaluate(stored)).toBe(answered)
  await other.close()
  // Written on top of the other tab's answer. A tab that stored nothing but its own copy would
  // lose that one, and the overview below would show 2 instead of 3 answered.
  await button(page, '提交答案').click()

  await page.reload()
  await enter(page, 'grammar-learning')
  await button(page, /^二、冠词/).click()
  await page.locator('[data-grammar-point]').first().click()
  // The practice resumes at question 2, where this tab stood last, not at the fifth, which the
  // other tab answered. The three answers are questions 1 and 2 from here and that fifth one.
  await button(page, '继续练习 · 第 2/8 题').click()
  await button(page, '题目总览').click()
  await page.getByText('已答 3 / 8').waitFor()
  await page.keyboard.press('Escape')

  await button(page, '返回').click()
  await button(page, '返回上一级').click()
  await button(page, '收藏').click()
  // Only the first question was bookmarked, so the practice holds one.
  await button(page, '开始收藏练习 · 1 题').click()
  await expect.poll(() => count(page)).toBe('1 / 1')
})

test('the keyboard alone is enough for words that are easily confused', async () => {
  await page.setViewportSize(DESKTOP.viewport)
  await page.goto(site.url)
  await enter(page, 'confusion')
  await page.locator('.option').first().focus()
  await page.keyboard.press('Enter')
  await button(page, '提交答案').focus()
  await page.keyboard.press('Enter')
  await page.getByText('解析').waitFor()
  // No focus is set from here on. The page itself has to put it where Enter leads to the next
  // question, and one Tab later on something that Enter selects.
  await page.keyboard.press('Enter')
  await expect.poll(() => count(page)).toMatch(/^2 \//)
  await page.keyboard.press('Tab')
  await page.keyboard.press('Enter')
  await page.locator('.option[aria-pressed="true"]').waitFor()
})

test('the card of a word leads to the lesson that explains it, and back', async () => {
  await page.setViewportSize(PHONE.viewport)
  await page.goto(site.url)
  await enter(page, 'quick')
  await page.getByLabel('搜索单词或释义').fill('deviate')
  await button(page, /^展开操作菜单/).click()
  await button(page, '详情').click()
  await page.getByRole('tab', { name: '词根词缀' }).click()
  // The computed `font` holds style, weight, size and family in one string, so a single comparison
  // covers them.
  const look = () => page.locator('.equation').evaluate(line => getComputedStyle(line).font)
  const before = await look()
  await button(page, /^-ate/).click()
  await page.getByText('规则说明').waitFor()
  await button(page, '返回上一级').click()
  await page.getByRole('tab', { name: '词根词缀' }).waitFor()
  expect(await page.locator('[data-current-word]').textContent()).toBe('deviate')
  // The courses bring styles of their own along.
  expect(await look()).toBe(before)
})
