import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type Browser, chromium, type Page } from 'playwright'
import { build } from 'vite'
import { expect, inject } from 'vitest'
import { createPage } from '../../server/page.ts'
import type * as Device from '../../src/app/device.fixture.ts'
import type { Account } from './accounts.ts'
import { launchOptions } from './chromium.mjs'
import { type Site, serve } from './site.ts'

/** Devices of learners and teachers: real pages, each with a browser profile, a clock and a line of its own. */

/**
 * What a page of a test gets before its first script: a clock and chance of its own, and a line on which one request in three fails.
 * Which ones depends on the seed alone, whatever comes first.
 */
function prepare({ backend, key, session, name }: { backend: string; key: string; session: string; name: string }) {
  const page = window as unknown as Record<string, unknown>
  if (!localStorage.quillora_supabase_session_v1) localStorage.quillora_supabase_session_v1 = session
  page.QUILLORA_SUPABASE = { url: backend, publishableKey: key }
  page.__name = (named: unknown) => named

  const RealDate = Date
  let shift = 0
  page.Date = class extends RealDate {
    constructor(...parts: unknown[]) {
      if (parts.length > 0) super(...(parts as []))
      else super(RealDate.now() + shift)
    }
    static override now = () => RealDate.now() + shift
  }

  const hash = (text: string) => {
    let value = 2166136261
    for (const sign of text) value = Math.imul(value ^ sign.charCodeAt(0), 16777619)
    value = Math.imul(value ^ (value >>> 15), 2246822519)
    return (value ^ (value >>> 13)) >>> 0
  }
  let drawn = 0
  let seed = ''
  Math.random = () => hash(`${seed} ${drawn++}`) / 2 ** 32

  const line = {
    good: true,
    online: true,
    requests: {} as Record<string, number>,
    held: [] as (() => void)[],
    whenLate: null as (() => void) | null,
  }
  page.line = line
  page.step = (at: number, step: string) => {
    shift = at - RealDate.now()
    seed = `${name} ${step}`
    drawn = 0
    line.requests = {}
  }
  const realFetch = fetch
  page.fetch = async (input: string, options: RequestInit) => {
    if (!String(input).startsWith(backend)) return realFetch(input, options)
    if (!line.online) throw new TypeError('Failed to fetch')
    const path = new URL(input).pathname
    line.requests[path] = (line.requests[path] ?? 0) + 1
    const draw = hash(`${seed} ${path} ${line.requests[path]}`)
    const fault = line.good || draw % 3 ? '' : ['lost', 'unanswered', 'refused', 'late'][(draw >> 8) % 4]
    if (fault === 'lost') throw new TypeError('Failed to fetch')
    if (fault === 'refused') return new Response('{"message":"Something went wrong"}', { status: 500 })
    const response = await realFetch(input, options)
    if (fault === 'unanswered') throw new TypeError('Failed to fetch')
    if (fault === 'late') {
      line.whenLate?.()
      // In the background it takes until the device is used again; where the learner waits for it, a moment.
      await new Promise<void>(resolve => (line.whenLate ? line.held.push(resolve) : setTimeout(resolve, 20)))
    }
    return response
  }
}

let folder: string
let site: Site
let browser: Browser

/** The page doesn't start by itself: a test steers it through one module, which is built once, since pages are opened often here. */
export async function startDevices() {
  folder = mkdtempSync(join(tmpdir(), 'quillora-devices-'))
  await build({
    configFile: false,
    logLevel: 'error',
    build: {
      outDir: folder,
      minify: false,
      rolldownOptions: {
        input: 'src/app/device.fixture.ts',
        preserveEntrySignatures: 'strict',
        output: { entryFileNames: 'device.js' },
      },
    },
  })
  writeFileSync(join(folder, 'index.html'), readFileSync('index.html', 'utf8').replace(/<script[^>]* src=.*/g, ''))
  site = await serve(createPage(folder))
  browser = await chromium.launch(launchOptions())
}
export async function stopDevices() {
  await browser?.close()
  site?.close()
  rmSync(folder, { recursive: true, force: true })
}

/** A device of the account, with a browser profile of its own. */
export async function openDevice(account: Account, seed: number, name: string, ahead: number) {
  const context = await browser.newContext({ viewport: { width: 390, height: 844 } })
  const session = JSON.stringify(account.session)
  const setting = { backend: inject('backendUrl'), key: inject('publishableKey'), session, name: `${seed} ${name}` }
  await context.addInitScript(prepare, setting)
  const page: Page = await context.newPage()
  if (process.env.SYNC_LOG) page.on('console', message => console.log(name, message.text()))
  page.on('pageerror', error => console.log(name, error))

  const call = <Name extends keyof typeof Device>(action: Name, ...words: Parameters<(typeof Device)[Name]>) =>
    page.evaluate(`import('/device.js').then(device => device.${action}(...${JSON.stringify(words)}))`) as Promise<
      Awaited<ReturnType<(typeof Device)[Name]>>
    >
  const setLine = (line: { good?: boolean; online?: boolean }) => page.evaluate(`Object.assign(line, ${JSON.stringify(line)})`)

  return {
    name,
    page,
    call,
    setLine,
    close: () => context.close(),
    at: (time: number, step: string) => page.evaluate(`step(${time + ahead}, '${step}')`),
    /** The page is closed in the middle of whatever it does, and opened again. */
    async reopen(time: number, step: string) {
      await page.goto(site.url)
      await this.at(time, step)
      await call('open')
    },
    /** The page is opened and left to itself. */
    async live() {
      await page.goto(site.url)
      await this.at(Date.now(), 'live')
      await call('open', false)
      await expect.poll(() => call('isReady')).toBe(true)
    },
    release: () => page.evaluate('for (const answer of line.held.splice(0)) answer()'),
    /** Goes online with what waits, until that has ended or waits for an answer that is late. */
    exchange: (action: 'refresh' | 'flush') =>
      page.evaluate(`Promise.race([
        import('/device.js').then(device => device.${action}()),
        new Promise(resolve => (line.whenLate = resolve)),
      ]).finally(() => (line.whenLate = null))`),
  }
}
