/*
 * Checks what the service worker keeps on the device: first that one visit is enough to open
 * without a network, then that builds replace each other when a learner agrees. The server's side
 * is steered through site.before, which can break off a file, swap it for another or let it pass,
 * and through site.publish, which puts out a new build. Both tests wait with kept until a worker
 * controls the page, since a reload before that would prove nothing. The waits are long because a
 * whole build has to be fetched.
 */
import type { Page } from 'playwright'
import { expect, test } from 'vitest'
import { makeAccount } from '../support/accounts.ts'
import { PHONE, startPage } from '../support/page.ts'

const site = startPage({ ahead: true })

/** A build is some hundred files, and nobody hurries to keep them. */
const PATIENCE_MS = 300_000
/**
 * The pages here need the worker to run, so it is allowed explicitly.
 */
const KEEPING = { ...PHONE, serviceWorkers: 'allow' } as const
/** The whole application has come onto the device. */
const kept = (page: Page) => page.waitForFunction(() => navigator.serviceWorker.controller, null, { timeout: PATIENCE_MS })
const tab = (page: Page, name: string) => page.locator('.bottom-nav').getByText(name).click()
const row = (page: Page, name: string) => page.locator('.row', { hasText: name }).click()

test('after one visit, with gaps in the line, it opens without a network, and says what needs one', async () => {
  // The first three requests for files under licenses break off, with gap at 3, 2 and 1; the
  // fourth finds 0 and passes. The worker's own script stays away for as long as line is false.
  let gap = 3
  let line = false
  site.before = file => {
    if ((file === '/service-worker.js' && !line) || (file.startsWith('/licenses/') && gap-- > 0)) throw new Error('Connection lost')
    return undefined
  }
  const page = await site.open({ ...KEEPING, account: await makeAccount() })
  await page.waitForEvent('console', message => message.text().startsWith('The application needs a network'))
  line = true
  // The browser was never offline, just the script was refused, so it sends no event of its own
  // and the test has to do it.
  await page.evaluate(() => dispatchEvent(new Event('online')))
  await page.locator('.home .book').waitFor()
  await kept(page)
  // The page of some network in place of a file, or a refusal.
  for (const answer of ['/', '/nothing.js']) {
    // Stands in for the configuration alone; the other files come as usual. The page must open
    // with either answer.
    site.before = file => (file === '/configuration.js' ? answer : undefined)
    await page.reload()
    await page.locator('.home .book').waitFor()
  }
  site.before = undefined
  await page.context().setOffline(true)
  await page.reload()
  await page.getByText('构词规律').click()
  await page.getByText('名词后缀').waitFor()
  // Starts again at the address itself, so the home page also has to come from the device, and not
  // just the reloaded one.
  await page.goto(site.url)
  await page.locator('.home .book').waitFor()
  await tab(page, '我的')
  await row(page, '我的笔记')
  await page.getByText('网络连接失败').waitFor()

  await page.goto(`${site.url}licenses/index.html`)
  await page.getByText('Noto Sans SC').first().waitFor()
})

test('a new build takes over when the learner agrees, and another page goes on as it is', async () => {
  const page = await site.open(KEEPING)
  await page.getByText('游客模式').click()
  await kept(page)
  const other = await page.context().newPage()
  await other.goto(site.url)
  await tab(other, '我的')
  const typed = other.locator('#dailyNewInput')
  // An unsaved value that a reload would wipe out. It is the witness, further down, that this page
  // was left alone.
  await typed.fill('77')

  // Changes one heading in the source, so that each build can be told by the title of its about
  // page.
  const publish = (name: string) =>
    site.publish([
      { name: 'news', transform: (code, file) => (file.endsWith('/account/about.ts') ? code.replace('关于词屿', name) : null) },
    ])
  // The first is put off until there is another. Nobody is signed in.
  await tab(page, '我的')
  await page.getByText('退出游客模式').click()
  await publish('关于旧词屿')
  await page.reload()
  await page.getByRole('button', { name: '稍后' }).click({ timeout: PATIENCE_MS })
  await page.getByText('游客模式').click()
  const name = '关于新词屿'
  await publish(name)
  await page.reload()
  // Gives 0 while a worker is still installing, because its cache exists before it is full.
  // Otherwise it counts the caches of the builds.
  const builds = () =>
    page.evaluate(async () => {
      const names = (await caches.keys()).filter(name => name.startsWith('quillora-static-'))
      return (await navigator.serviceWorker.getRegistration())?.installing ? 0 : names.length
    })
  // Three builds stand side by side: the first, the one that was put off and the newest. The
  // oldest has to stay, since the other page still runs on it.
  await expect.poll(builds, { timeout: PATIENCE_MS }).toBe(3)
  const refresh = async (shown: Page) => {
    // The wait is set up before the click, or a quick reload could be over before anybody listens.
    const loaded = shown.waitForEvent('load')
    await shown.getByRole('button', { name: '立即刷新' }).click()
    await loaded
  }
  await refresh(page)
  const about = async (shown: Page) => {
    await row(shown, '关于词屿')
    return shown.getByRole('heading', { level: 1 }).textContent()
  }
  await tab(page, '我的')
  expect(await about(page)).toBe(name)

  // Files that the server has no more, and that this page hasn't opened yet.
  await (await page.context().newCDPSession(other)).send('Network.clearBrowserCache')
  // The first page has already moved on to the new build. This one must still have its typed
  // value, show no news of an update and open a room of its own build.
  expect(await typed.inputValue()).toBe('77')
  expect(await other.getByText('新版本已准备好').count()).toBe(0)
  expect(await about(other)).toBe('关于词屿')
  await refresh(other)
  await tab(other, '我的')
  expect(await about(other)).toBe(name)
})
