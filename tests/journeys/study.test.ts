/*
 * Drives the study screens from the first question to the finished day, by keyboard, by touch, and
 * as objects of an accessibility check. Each journey starts in `beginStudying` with a fresh
 * account and a chosen number of new words, and then moves on by waiting for the phases QUESTION,
 * FEEDBACK and ITEM_STUDY. `studyByKeys` carries what it has learned in a map that the caller
 * keeps, so the reviews of the next day can be answered from it. `faults` returns its findings as
 * text instead of failing, so that one run reports on all the screens it was called for.
 */
import axe from 'axe-core'
import type { Page } from 'playwright'
import { expect, test } from 'vitest'
import { GLOBAL_FONT_LEVELS } from '../../src/core/settings/choices.ts'
import { APP_THEMES } from '../../src/core/settings/themes.ts'
import { makeAccount } from '../support/accounts.ts'
import { button, DESKTOP, type OpenOptions, PHONE, startPage } from '../support/page.ts'

const site = startPage()

const title = (page: Page) => page.locator('h1').first()

/** A new learner with so many new words a day, at the first question. */
async function beginStudying(dailyNew: number, options: OpenOptions) {
  // The number has to be saved before study begins, as the later counts, such as 2 / 2 and 0 / 5,
  // rest on it.
  const page = await site.open({ ...options, account: await makeAccount() })
  await button(page, '我的').click()
  await page.getByLabel('每日新词', { exact: true }).fill(String(dailyNew))
  await button(page, '保存每日新词').click()
  await button(page, '首页').click()
  await button(page, '新学').click()
  await page.locator('[data-study-phase="QUESTION"]').waitFor()
  return page
}

const options = (page: Page) => page.locator('[data-study-option]')
const phase = (page: Page, name: string) => page.locator(`[data-study-phase="${name}"]`).waitFor()

/** Answers with the keys 1 to 4 until nothing is left, and learns from every mistake. */
async function studyByKeys(page: Page, known: Map<string, string>) {
  // The limit of 40 questions keeps a word that returns for ever from hanging the test; the
  // caller's check of the title then fails instead.
  for (let step = 0; step < 40 && (await options(page).count()) > 0; step++) {
    const asked = (await title(page).textContent()) ?? ''
    const texts = (await options(page).allTextContents()).map(text => text.trim())
    // An unknown word gives index -1, which becomes 0, so key 1 is pressed. If the third option
    // turns out correct, its text is stored, and the next time the word is asked that text is
    // looked up wherever it stands: at index 1 it means key 2.
    const choice = Math.max(0, texts.indexOf(known.get(asked) ?? ''))
    await page.keyboard.press(String(choice + 1))
    await page.locator('[data-study-phase="FEEDBACK"], [data-study-phase="ITEM_STUDY"]').waitFor()
    const right = await options(page).evaluateAll(all => all.findIndex(option => option.matches('.correct')))
    // No option marked correct means that the page has gone straight on to the word's card; the
    // choice then counts as right and is remembered.
    known.set(asked, texts[right < 0 ? choice : right])
    // Only the feedback needs this key. Pressed when the card is already open, it would be one
    // Enter too many.
    if (right >= 0) await page.keyboard.press('Enter')
    await phase(page, 'ITEM_STUDY')
    await page.keyboard.press('Enter')
    await page.locator('[data-study-phase="QUESTION"], .completion').waitFor()
  }
}

test('a learner finishes the day, and the reviews of the next, with the keyboard alone', async () => {
  const page = await beginStudying(2, DESKTOP)
  const known = new Map<string, string>()
  await studyByKeys(page, known)
  expect(await title(page).textContent()).toBe('今日新词学习完成')
  expect(await page.locator('.count').textContent()).toMatch('2 / 2')

  // Exactly a day later by the page's clock, set before the reload so that the page starts up on
  // the next day and finds the reviews due.
  await page.clock.setFixedTime(Date.now() + 24 * 3_600_000)
  await page.reload()
  for (const mode of ['new', 'review']) {
    await page.locator(`[data-home-study="${mode}"]:enabled`).click()
    await phase(page, 'QUESTION')
    await studyByKeys(page, known)
    // Leaves the finished new words for the home screen, where the button for the reviews is.
    // After the reviews the page stays, as their title is checked next.
    if (mode === 'new') await page.keyboard.press('Alt+ArrowLeft')
  }
  expect(await title(page).textContent()).toBe('今日到期复习完成')
  // Today's new words are done as well.
  expect(await page.locator('.completion button').textContent()).toBe('再学 10 个')
  await page.context().close()
})

test('a tapped option is painted in the next frame; a swipe leaves the card; a word can be put off, marked, or looked at again', async () => {
  const page = await beginStudying(5, PHONE)
  // Click and frame callback are set up in one call inside the page. Two calls from the test would
  // let several frames pass between them and hide a late repaint.
  const painted = await page.evaluate(
    () =>
      new Promise<string>(done => {
        document.querySelector<HTMLElement>('[data-study-option]')?.click()
        requestAnimationFrame(() => done([...document.querySelectorAll('.option')].map(option => option.className).join()))
      }),
  )
  expect(painted).toContain('correct')

  const first = await page.locator('[data-current-word]').textContent()
  const learn = button(page, '学习本词')
  await learn.or(button(page, '下一词')).waitFor()
  // Depending on the answer, the card is either one tap away or already there; both ways meet at
  // ITEM_STUDY.
  if (await learn.isVisible()) await learn.tap()
  await phase(page, 'ITEM_STUDY')
  await button(page, '下一词').waitFor()
  await page.locator('.item-study-panel li').first().waitFor()

  // Playwright's own touchscreen can only tap, so the swipe is sent as raw touch events over the
  // Chromium protocol.
  const touch = await page.context().newCDPSession(page)
  const at = (type: 'touchStart' | 'touchMove', y: number) => touch.send('Input.dispatchTouchEvent', { type, touchPoints: [{ x: 60, y }] })
  const swipe = async () => {
    // The finger goes up 90 px, from 400 to 310, in three moves at the same x. The returned count
    // is 1 once the next question has come, and until then the poll swipes again.
    await at('touchStart', 400)
    for (const y of [380, 350, 310]) await at('touchMove', y)
    await touch.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] })
    return page.locator('[data-study-phase="QUESTION"]').count()
  }
  // One that a busy machine draws out doesn't count.
  await expect.poll(swipe).toBe(1)
  const second = await page.locator('[data-current-word]').textContent()
  expect(second).not.toBe(first)

  await button(page, '查看上一个单词详情').tap()
  await button(page, '完成查看').waitFor()
  expect(await title(page).textContent()).toBe(first)
  // The browser's back button must close the look at the earlier word and bring back the same
  // question, not leave the study screen.
  await page.goBack()
  await phase(page, 'QUESTION')
  expect(await title(page).textContent()).toBe(second)

  await button(page, '跳过').tap()
  await expect.poll(() => title(page).textContent()).not.toBe(second)
  const third = await title(page).textContent()
  // Neither the word answered once nor the one put off counts as finished.
  expect(await page.locator('.count').textContent()).toMatch('0 / 5')
  await button(page, '掌握').tap()
  await expect.poll(() => title(page).textContent()).not.toBe(third)
  // Another word takes its place.
  expect(await page.locator('.count').textContent()).toMatch('0 / 5')
  await page.context().close()
})

/** What is wrong with a screen for anybody: in any theme, and in any text size at several widths. */
async function faults(page: Page): Promise<string[]> {
  // Needs `axe.source` to have been evaluated in the page already, since `window.axe` comes from
  // there.
  const found = await page.evaluate(async themes => {
    const { dataset } = document.documentElement
    const chosen = dataset.theme
    const problems: string[] = []
    for (const theme of themes) {
      dataset.theme = theme
      // Colours are judged as they are at the end of a transition. Endless animations are left out
      // because `finish()` throws on them.
      for (const animation of document.getAnimations()) if (animation.effect?.getComputedTiming().iterations === 1) animation.finish()
      // The first theme gets the full set of rules, the others only the contrast check, which
      // keeps the run short.
      const rules = theme === themes[0] ? {} : { runOnly: ['color-contrast'] }
      const { violations } = await (window as unknown as { axe: typeof axe }).axe.run(document, rules)
      for (const { id, nodes } of violations) problems.push(`${theme} ${id} ${nodes[0].html}`)
    }
    dataset.theme = chosen
    return problems
  }, Object.keys(APP_THEMES))
  const before = page.viewportSize() ?? DESKTOP.viewport
  for (const width of [320, 390, 1280]) {
    await page.setViewportSize({ width, height: 800 })
    for (const { scale } of Object.values(GLOBAL_FONT_LEVELS)) {
      const wide = await page.evaluate(async size => {
        document.documentElement.style.setProperty('--app-text-scale', String(size))
        // Changing a custom property fires no resize event, so code that measures on resize has to
        // be told.
        dispatchEvent(new Event('resize'))
        // The second callback comes a frame after the first, so the new size has been laid out
        // before anything is measured.
        await new Promise(done => requestAnimationFrame(() => requestAnimationFrame(done)))
        const boxes = document.querySelectorAll<HTMLElement>('html, .sheet, .option, .prompt, .item-study-panel')
        // A box is at fault when its content is wider than itself: 340 px of content in a box of
        // 320. An element without a class is named by its tag.
        return [...boxes].filter(box => box.scrollWidth > box.clientWidth).map(box => box.className || box.localName)
      }, scale)
      if (wide.length > 0) found.push(`${width} px, text ${scale}: ${wide} is too wide`)
    }
  }
  await page.evaluate(() => document.documentElement.style.setProperty('--app-text-scale', '1'))
  // The size is put back because the journey goes on with the same page after the check.
  await page.setViewportSize(before)
  return found
}

test('nothing on the study screens stands in the way of anybody', async () => {
  const page = await beginStudying(3, PHONE)
  await page.evaluate(axe.source)
  const found: Record<string, string[]> = {}
  found.question = await faults(page)
  // The screen after a mistake is wanted, but which option is wrong isn't known. The first one is
  // tapped, word after word, until one is marked wrong, at most 20 times.
  for (let tries = 0; tries < 20 && (await page.locator('.option.wrong').count()) === 0; tries++) {
    if (await button(page, '下一词').isVisible()) await button(page, '下一词').tap()
    await options(page).first().tap()
    await page.locator('[data-study-phase="FEEDBACK"], [data-study-phase="ITEM_STUDY"]').waitFor()
  }
  found.feedback = await faults(page)
  await button(page, '学习本词').tap()
  await page.locator('.item-study-panel li').first().waitFor()
  found.card = await faults(page)
  await button(page, '学习设置').tap()
  found.more = await faults(page)
  await button(page, '学习设置').last().tap()
  await button(page, '知识点排序').tap()
  found.order = await faults(page)
  const order = () => page.locator('[data-study-order-key]').allInnerTexts()
  // One press moves the first entry down by one place. The same order is expected again after the
  // settings have been closed and reopened.
  await page.locator('[data-study-order-key]').first().press('ArrowDown')
  expect((await order()).slice(0, 2)).toEqual(['词形', '词组'])
  await button(page, '完成').tap()
  await button(page, '朗读设置').tap()
  await page.getByRole('radio', { name: '不朗读' }).check()
  found.reading = await faults(page)
  await page.keyboard.press('Escape')
  // What was chosen is still chosen.
  await page.evaluate(() => document.querySelector<HTMLElement>('[data-action="study-filter"]')?.click())
  await button(page, '学习设置').last().tap()
  await button(page, '朗读设置').tap()
  expect(await page.getByRole('radio', { name: '不朗读' }).isChecked()).toBe(true)
  await button(page, '完成').tap()
  await button(page, '知识点排序').tap()
  expect((await order()).slice(0, 2)).toEqual(['词形', '词组'])
  // Compared only at the end, so a failure lists the faults of each screen by its name.
  expect(Object.entries(found).filter(([, problems]) => problems.length > 0)).toEqual([])
  await page.context().close()
})
