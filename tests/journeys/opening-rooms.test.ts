/*
 * Opens the parts of the application, called rooms here, while their files are late, broken,
 * replaced or lost. The faults are set through site.before or a route of the browser, and each
 * test then clicks as a visitor would and expects to arrive. They differ in what the page should
 * do about it: wait, offer another try, stay without reloading, reload, or fetch again unnoticed.
 * As the tests share one site, each that sets site.before clears it before it ends.
 */
import { expect, test } from 'vitest'
import { startPage } from '../support/page.ts'

const site = startPage({ ahead: true })

/** The files of a room stay away until they are sent, or every connection to them breaks off. */
function hold(room: string) {
  // Replaced at once by the resolver below, as a promise runs its function immediately. The empty
  // one is there for the compiler.
  let settle: (sent: boolean) => void = () => {}
  const settled = new Promise<boolean>(resolve => {
    settle = resolve
  })
  // Keeps the handler that stood there before, so that holds can be stacked: a file that isn't in
  // this room goes on to the earlier one. Holding account and then library leaves both in force.
  const others = site.before
  site.before = async file => {
    if (file.startsWith(`/assets/${room}-`) && !(await settled)) throw new Error('Connection lost')
    return others?.(file)
  }
  return settle
}

test('files that come late, or not at all, keep nobody from going on', async () => {
  const sendAccount = hold('account')
  const sendLibrary = hold('library')
  const page = await site.open()
  const tab = (name: string) => page.locator('.bottom-nav').getByText(name).click()

  // A click waits for the room that serves it.
  await page.getByText('游客模式').click()
  // The button shows that it is busy while its files are held, so the click was taken and needn't
  // be repeated.
  await page.locator('[data-action="enter-guest"][aria-busy="true"]').waitFor()
  sendAccount(true)
  await page.locator('.home').waitFor()

  await tab('词书')
  await page.getByText('正在打开').waitFor()
  // Leaves while the room is still loading. The late files must not pull the visitor back, and the
  // same room can be asked for again.
  await page.goBack()
  await page.locator('.home').waitFor()
  await tab('词书')
  // A false makes the waiting requests fail, and later ones too, until site.before is cleared
  // below.
  sendLibrary(false)
  await page.getByText('页面加载失败').waitFor()
  site.before = undefined
  await page.getByRole('button', { name: '重试' }).click()
  await page.getByRole('heading', { name: '词书', exact: true }).waitFor()
})

test('a page host that fails for a moment costs nobody the page', async () => {
  // Requests that a service worker makes on the page's behalf can slip past the page's routes, so
  // it is blocked here.
  const page = await site.open({ serviceWorkers: 'block' })
  let loads = 0
  // Counted from after the opening, so the first load isn't among them and 0 means that the page
  // didn't reload itself.
  page.on('load', () => loads++)
  const files = '**/assets/account-*'
  await page.route(files, route => route.fulfill({ status: 502, contentType: 'text/html', body: 'Bad gateway' }))
  await page.getByText('游客模式').click()
  await page.getByText('加载失败，请检查网络后重试').waitFor()
  expect(loads).toBe(0)
  await page.unroute(files)
  await page.getByText('游客模式').click()
  await page.locator('.home').waitFor()
})

test('a page whose files an update has taken away is loaded anew', async () => {
  site.before = file => (file.startsWith('/assets/account-') ? '/assets/gone.js' : undefined)
  const page = await site.open()
  // Awaited after the click but set up before it. Here, unlike in the test above, a reload is what
  // the page has to do.
  const loaded = page.waitForEvent('load')
  await page.getByText('游客模式').click()
  await loaded
  // Has to be cleared before the second click, or the fresh page would meet the same missing file.
  site.before = undefined
  await page.getByText('游客模式').click()
  await page.locator('.home').waitFor()
})

test('nobody notices that each file of a room was lost once', async () => {
  // Before the list of the rooms' files stand those with which the page itself begins.
  const [start] = (await (await fetch(site.url)).text()).split('roomFiles')
  // Each file is refused the first time and passes the second. Files named in the start of the
  // page are left out, because without them nothing would run that could ask again.
  const asked = new Set<string>()
  site.before = file => {
    if (!file.startsWith('/assets/') || start.includes(file) || asked.has(file)) return undefined
    asked.add(file)
    throw new Error('Connection lost')
  }
  const page = await site.open()
  await page.getByText('游客模式').click()
  await page.locator('.home').waitFor()
  site.before = undefined
})
