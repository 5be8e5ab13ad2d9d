/*
 * Drives the app in a browser to check what surrounds its pages: steps back and forward, sheets,
 * themes, signing in, starting or failing without the backend, and accessibility. Each test opens
 * a page of its own, as a guest or with an account, and closes its context at the end. Where the
 * order of events within moments matters, the steps run inside the page instead of through
 * separate Playwright calls. Within a test, the steps rely on the page on which the previous ones
 * ended.
 */
import axe from 'axe-core'
import type { Page } from 'playwright'
import { expect, inject, test } from 'vitest'
import { APP_THEMES } from '../../src/core/settings/themes.ts'
import { makeAccount } from '../support/accounts.ts'
import { DESKTOP, followed, goTo, PHONE, settled, startPage } from '../support/page.ts'

const site = startPage()

const title = (page: Page) => page.locator('h1').first()
/**
 * A name given as a string also matches a part of a button's name, and the first match wins.
 * `main` is confined to the bottom bar, so a button of the same name in the page isn't taken for a
 * tab.
 */
const control = (page: Page, name: string) => page.getByRole('button', { name }).first()
const main = (page: Page, name: string) => page.locator('#bottomNav').getByRole('button', { name })

async function enterAsGuest(options = PHONE as object) {
  const page = await site.open(options)
  await control(page, '游客模式').click()
  // Either one shows that the home page is there. Both may be present, and waiting on two matches
  // would throw, hence the `first()`.
  await control(page, '当前词书').or(page.getByText('雅思核心词汇')).first().waitFor()
  return page
}

/** On a mouse that has one; the browser itself goes back, too, unless the page prevents it. */
async function pressBackButton(page: Page) {
  // Playwright's own mouse knows only the left, middle and right buttons, so the event goes
  // through the DevTools protocol, which ties this helper to Chromium.
  const devtools = await page.context().newCDPSession(page)
  const press = (type: 'mousePressed' | 'mouseReleased') =>
    devtools.send('Input.dispatchMouseEvent', { type, x: 600, y: 600, button: 'back', clickCount: 1 })
  await press('mousePressed')
  await press('mouseReleased')
}

test('a step back leads to the same page, whatever asks for it', async () => {
  const page = await enterAsGuest(DESKTOP)
  const ways: Record<string, () => Promise<unknown>> = {
    browser: () => page.goBack(),
    keyboard: () => page.keyboard.press('Alt+ArrowLeft'),
    mouse: () => pressBackButton(page),
    screen: () => control(page, '返回上一级').click(),
  }
  for (const [way, back] of Object.entries(ways)) {
    await main(page, '我的').click()
    await page.getByText('显示设置').click()
    await page.getByText('界面皮肤').click()
    await page.getByRole('radio', { name: '星海夜航' }).click()
    expect(await page.locator('html').getAttribute('data-theme')).toBe('night-study')
    // The theme was chosen but not saved, so leaving has to bring the old one back. In the round
    // for the button on the screen, the theme page is left by its cancel button, and the back
    // button takes the second step.
    await (way === 'screen' ? control(page, '取消').click() : back())
    await expect.poll(() => title(page).textContent(), { message: way }).toBe('显示设置')
    expect(await page.locator('html').getAttribute('data-theme')).toBe('clear-blue')
    await back()
    await page.locator('.nav-btn.active', { hasText: '我的' }).waitFor()
  }
  // Forward again, and a sheet that the browser's step back closes.
  await followed(page, 'me')
  // The last step back was a click on the page's own button. Going forward works only if that
  // click moved through the history instead of adding an entry to it.
  await page.goForward()
  await expect.poll(() => title(page).textContent()).toBe('显示设置')
  await control(page, '返回上一级').click()
  await main(page, '首页').click()
  await control(page, '新学').click()
  await page.getByRole('dialog', { name: '登录后可使用' }).waitFor()
  await followed(page, 'home', 1)
  await page.goBack()
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  expect(await page.locator('.nav-btn.active').textContent()).toBe('首页')

  // A browser that takes its time for a step of the page's own isn't asked twice: the second step would leave the page.
  await page.evaluate(() => {
    // Bound, because the native method throws when it is called without its history object.
    const back = history.back.bind(history)
    history.back = () => setTimeout(back, 700)
  })
  await main(page, '我的').click()
  await main(page, '首页').click()
  // Long enough for two delayed steps in a row, 1400 ms, so a second one would have shown by now.
  await page.waitForTimeout(1500)
  expect(page.url()).toBe(site.url)

  // Nor does a step back that had to wait lead away from what was opened meanwhile.
  await main(page, '我的').click()
  await page.getByText('显示设置').click()
  await page.getByText('界面皮肤').click()
  await followed(page, 'theme-settings')
  // All three clicks happen in one run of script, so the step back that the first asks for is
  // still pending when the theme page is opened again. `history.back` is still the delayed one
  // from above.
  await page.evaluate(async () => {
    // Listening starts before the clicks so that the event can't be missed, and the timeout lets
    // the page's own handlers for it finish first.
    const stepped = new Promise(done => addEventListener('popstate', () => setTimeout(done), { once: true }))
    for (const control of ['[data-action="cancel-theme"]', '#desktopBackButton', '[data-route="theme-settings"]'])
      document.querySelector<HTMLElement>(control)?.click()
    await stepped
  })
  expect(await title(page).textContent()).toBe('界面皮肤')
  await page.context().close()
})

test('what was typed into a sheet outlives a text that lies above it, and a selection that ends outside', async () => {
  const page = await site.open(PHONE)
  await control(page, '登录').click()
  const email = page.getByLabel('邮箱')
  await email.fill('lin@example.com')
  await control(page, '用户协议').click()
  const sheets = page.getByRole('dialog')
  expect(await sheets.count()).toBe(2)
  await page.goBack()
  await expect.poll(() => sheets.count()).toBe(1)
  // Pressed in the field and released outside the sheet: the browser then sends the click to an
  // ancestor of both places, which could pass for a click beside the sheet.
  await email.hover()
  await page.mouse.down()
  await page.mouse.move(20, 20)
  await page.mouse.up()
  expect(await email.inputValue()).toBe('lin@example.com')
  // A whole click at the same spot does close the sheet, which shows that the point lies outside
  // it.
  await page.mouse.click(20, 20)
  expect(await sheets.count()).toBe(0)
  await page.context().close()
})

test('a word that was looked up leads back to its place in the list, and the page starts while the backend is silent', async () => {
  const page = await site.open({ ...PHONE, account: await makeAccount('user', { displayName: '林晓' }) })
  const book = page.getByRole('button', { name: '雅思核心词汇' })
  await book.waitFor()
  // The reload below gets no answer from the backend, so the first sync has to be through before
  // the test goes on.
  await expect.poll(() => page.evaluate(() => performance.getEntriesByName('sync_end').length)).toBeGreaterThan(0)

  await book.click()
  const row = page.locator('[data-quick-item]').nth(20)
  await row.scrollIntoViewIfNeeded()
  await row.focus()
  await page.keyboard.press('ArrowLeft')
  await control(page, '详情').click()
  const word = page.locator('.study-word')
  await word.waitFor()
  await page.goBack()
  await title(page).filter({ hasText: '快速筛词' }).waitFor()
  // Together these show that the place was restored: the row is no lower than the screen, and the
  // page is not back at its top.
  await expect.poll(() => row.evaluate(element => element.getBoundingClientRect().top)).toBeLessThan(PHONE.viewport.height)
  expect(await page.evaluate(() => scrollY)).toBeGreaterThan(0)
  await page.goForward()
  await word.waitFor()
  await page.goBack()

  // A handler that neither answers nor aborts leaves the requests hanging, so the page gets no
  // error that it could react to.
  await page.route(`${inject('backendUrl')}/**`, () => {})
  await page.reload()
  await book.waitFor()
  await control(page, '新学').click()
  await page.locator('[data-study-option]').first().waitFor()
  // The reload began a new list of performance entries, so this counts the present start only.
  expect(await page.evaluate(() => performance.getEntriesByName('cached_home_frame').length)).toBe(1)
  await page.context().close()
})

test('what a guest has chosen does not reach the account that signs in', async () => {
  const { email, password } = await makeAccount('user', { displayName: '林晓' })
  const page = await enterAsGuest()
  await main(page, '我的').click()
  await page.getByText('显示设置').click()
  await page.getByText('界面皮肤').click()
  await page.getByRole('radio', { name: '星海夜航' }).click()
  // Saved this time, so the guest really has a theme that could be carried over to the account.
  await control(page, '保存皮肤').click()
  await control(page, '返回上一级').click()
  await main(page, '首页').click()
  await control(page, '新学').click()
  await page.getByRole('dialog').getByRole('button', { name: '登录' }).click()
  await page.getByLabel('邮箱').fill(email)
  await page.getByLabel('密码').fill(password)
  for (const box of await page.getByRole('checkbox').all()) await box.check()
  await page.getByRole('dialog').getByRole('button', { name: '登录' }).click()
  await title(page).filter({ hasText: '林晓' }).waitFor()
  expect(await page.locator('html').getAttribute('data-theme')).toBe('clear-blue')
  await page.context().close()
})

const THEMES = Object.values(APP_THEMES)

test.each([
  ['phone', PHONE, THEMES],
  ['desktop', DESKTOP, THEMES.slice(0, 1)],
])('nothing stands in the way of anybody, in any theme (%s)', async (_, size, themes) => {
  const page = await enterAsGuest(size)
  // Put into the page once, which is enough as long as the rounds below don't reload it.
  await page.evaluate(axe.source)
  const found = new Set<string>()
  // Another theme changes nothing but the colours.
  let rules: string[] | undefined
  // Collects what it finds instead of failing at once, so one run names every place with a
  // violation.
  const check = async (place: string) => {
    await settled(page)
    const violations = await page.evaluate(async rules => {
      // Colours are judged in their final state, so animations that run once are brought to their
      // end. Endless ones have to be left out, since `finish()` throws for them.
      for (const animation of document.getAnimations()) if (animation.effect?.getComputedTiming().iterations === 1) animation.finish()
      const { violations } = await (window as unknown as { axe: typeof axe }).axe.run(document, rules ? { runOnly: rules } : {})
      return violations.map(({ id, nodes }) => `${id} ${nodes[0].html}`)
    }, rules)
    for (const violation of violations) found.add(`${place}: ${violation}`)
  }
  for (const { name } of themes) {
    await main(page, '我的').click()
    await page.getByText('显示设置').click()
    await page.getByText('界面皮肤').click()
    await page.getByRole('radio', { name }).click()
    await check(`${name}, themes`)
    await control(page, '保存皮肤').click()
    await check(`${name}, settings`)
    await control(page, '返回上一级').click()
    // The home page comes last because the button for the sheet is pressed there.
    for (const tab of ['我的', '词书', '首页']) {
      await main(page, tab).click()
      await check(`${name}, ${tab}`)
    }
    await control(page, '新学').click()
    await check(`${name}, sheet`)
    await control(page, '关闭').click()
    // From the second theme on, only contrast is checked; the first round ran with `rules`
    // undefined and so with axe's default set.
    rules = ['color-contrast']
  }
  expect([...found]).toEqual([])
  await page.context().close()
})

test('a page whose records could not be read reads them when it is opened again', async () => {
  const page = await site.open({ ...PHONE, account: await makeAccount() })
  await main(page, '首页').waitFor()
  const backend = /\/(rest|functions)\/v1\//
  for (const [route, failed, read] of [
    ['vocabulary-size', '重新读取', '标准测试'],
    ['my-notes', '重试', '暂无笔记'],
  ] as const) {
    // Aborted requests fail at once, so the page shows its button for another try.
    await page.route(backend, request => request.abort())
    await goTo(page, route)
    await control(page, failed).waitFor()
    await page.unroute(backend)
    // That button is never pressed: leaving and opening the page again has to be enough to read
    // the records, now that requests get through.
    await goTo(page, 'home')
    await goTo(page, route)
    await page.getByText(read, { exact: true }).waitFor()
  }
  await page.context().close()
})
