import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type BrowserContextOptions, chromium, type Page } from 'playwright'
import { build, type Plugin } from 'vite'
import { afterAll, beforeAll, inject } from 'vitest'
import { createPage } from '../../server/page.ts'
import type { Route } from '../../src/core/routes.ts'
import type { Account } from './accounts.ts'
import { launchOptions } from './chromium.mjs'
import { serve } from './site.ts'

export const PHONE = { viewport: { width: 390, height: 844 }, hasTouch: true } satisfies BrowserContextOptions
export const DESKTOP = { viewport: { width: 1280, height: 800 } } satisfies BrowserContextOptions

/** A camera and a microphone that everybody may use. */
const FAKE_DEVICES = ['--use-fake-device-for-media-stream', '--use-fake-ui-for-media-stream']

export interface OpenOptions extends BrowserContextOptions {
  /** Signed in already, as if by an earlier visit. */
  account?: Account
  /** In the phone's or the desktop's application. */
  host?: 'android' | 'desktop'
}

type Site = Awaited<ReturnType<typeof start>>

/**
 * At the top of a file: the built page beside the shared backend, and a browser to visit it with, from before the first test until after the
 * last. Every visitor has a browser profile of its own.
 *
 * While its reader rests, the page fetches the files of all rooms: a third of what a visit costs. Only journeys that go on without a network
 * need that, and ask for it with `ahead`. For the others a room's files come when somebody enters it.
 */
export function startPage({ ahead = false } = {}): Site {
  const site = {} as Site
  beforeAll(async () => {
    await start(site, ahead)
  })
  afterAll(() => site.close?.())
  return site
}

interface Served {
  /** Called for each file: it can hold it back, name another one in its place, or fail and so break the connection off. */
  before?(file: string): string | undefined | Promise<string | undefined>
}

async function start(site: Served, ahead: boolean) {
  const built = await fetch(inject('builtPage'))
  if (!built.ok) throw new Error(await built.text())
  let page = createPage(await built.text())
  const folders: string[] = []
  const backend = inject('backendUrl')
  const settings = JSON.stringify({ url: backend, publishableKey: inject('publishableKey'), remoteMcpUrl: `${backend}/mcp` })
  const { url, close } = await serve(async request => {
    request.url = (await site.before?.(request.url ?? '')) ?? request.url
    if (request.url === '/configuration.js') {
      return { status: 200, headers: { 'Content-Type': 'text/javascript' }, body: `window.QUILLORA_SUPABASE = ${settings}` }
    }
    if (ahead || request.url !== '/') return page(request)
    request.headers['accept-encoding'] = ''
    const reply = await page(request)
    return { ...reply, body: reply.body && String(reply.body).replace(/(id="roomFiles">)[^<]*/, '$1{}') }
  })
  const browser = await chromium.launch(launchOptions(...FAKE_DEVICES))

  return Object.assign(site, {
    url,
    /** Another build takes the place of the last one. */
    async publish(plugins: Plugin[]) {
      const folder = mkdtempSync(join(tmpdir(), 'quillora-page-'))
      folders.push(folder)
      await build({ logLevel: 'error', plugins, build: { outDir: folder, emptyOutDir: true } })
      page = createPage(folder)
    },
    async open({ account, host, ...options }: OpenOptions = PHONE): Promise<Page> {
      // A journey sees the files that its site sends, unless it is about the copy that a browser keeps of them.
      const context = await browser.newContext({ locale: 'zh-CN', timezoneId: process.env.TZ, serviceWorkers: 'block', ...options })
      context.setDefaultTimeout(Number(process.env.PATIENCE_MS))
      await context.addInitScript(keepNotices)
      if (host) await context.addInitScript({ path: `server/stand-ins/${host}-host.js` })
      if (account) {
        const session = JSON.stringify(account.session)
        await context.addInitScript(text => {
          if (!sessionStorage.visited) localStorage.quillora_supabase_session_v1 = text
          sessionStorage.visited = '1'
        }, session)
      }
      const visitor = await context.newPage()
      await visitor.goto(url)
      return visitor
    },
    async close() {
      await browser.close()
      close()
      for (const folder of folders) rmSync(folder, { recursive: true, force: true })
    },
  })
}

declare global {
  /** The page's notices that no test has asked for yet: on a busy machine one can be gone before the test looks. */
  var notices: string[]
}

function keepNotices() {
  globalThis.notices = []
  const note = (changes: MutationRecord[]) => {
    for (const { target, addedNodes } of changes) {
      const tells = target instanceof Element && target.matches('#toast, .class-dialog .tip')
      if (tells && addedNodes.length > 0) notices.push(target.textContent ?? '')
    }
  }
  new MutationObserver(note).observe(document, { childList: true, subtree: true })
}

/** The page tells this, or has told it since the last time that a test asked. */
export const notice = (page: Page, text: string | RegExp) =>
  page
    .waitForFunction(wanted => {
      const at = notices.findIndex(told => (typeof wanted === 'string' ? told === wanted : wanted.test(told)))
      return at >= 0 && notices.splice(0, at + 1)
    }, text)
    .catch(async error => {
      throw new Error(`No notice "${text}", but ${await page.evaluate(() => JSON.stringify(notices))}`, { cause: error })
    })

export const button = (page: Page, name: string | RegExp) => page.getByRole('button', { name, exact: true })

/** Opens a page, also one to which no button leads from here. */
export const goTo = (page: Page, route: Route) =>
  page.evaluate(wanted => {
    const way = Object.assign(document.createElement('button'), { hidden: true })
    way.dataset.route = wanted
    document.getElementById('app')!.append(way)
    way.click()
    way.remove()
  }, route)

/**
 * The Me page says that the backend has everything: it stays open. What a device has just stored, another one shows only if it is opened, or
 * refreshed, after that.
 */
export async function sent(page: Page) {
  await goTo(page, 'me')
  await page
    .locator('#syncStatus')
    .getByText(/^(已同步|学习记录已连接)/)
    .waitFor()
}

/** Nothing that was clicked waits for its room any more. */
export const settled = (page: Page) => page.waitForFunction(() => !document.querySelector('[aria-busy="true"], .late'))

/** The browser's history has followed the page: its steps lead on from there. */
export const followed = (page: Page, route: string, sheets = 0) =>
  page.waitForFunction(wanted => {
    const { route, sheets } = history.state?.quilloraRouteSnapshot ?? {}
    return `${route} ${sheets}` === wanted
  }, `${route} ${sheets}`)
