import { spawnSync } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { type BrowserContext, type BrowserContextOptions, chromium, type Page, type Request } from 'playwright'
import { ROOT, type RunningServer, startServer } from '../../server/server.ts'
import { makeDemonstrationAccounts } from '../../server/stand-ins/demonstration.ts'
import { launchOptions } from '../support/chromium.mjs'

declare global {
  var aheadMs: number
}

export const DAY_MS = 86_400_000
const ZONE = 'Asia/Shanghai'
/** Midnight of the first day, a Monday. */
const FIRST_DAY = Date.parse('2027-09-06T00:00+08:00')
/** The date of a day of the term; the first is 0. */
export const dateOf = (day: number) => new Date(FIRST_DAY + day * DAY_MS + 8 * 3_600_000).toISOString().slice(0, 10)
/** The study day of a moment: it begins at 04:00. */
export const studyDayOf = (time: number) => new Date(time + 4 * 3_600_000).toISOString().slice(0, 10)

/** The address and the password with which somebody signs in. */
export interface Person {
  name: string
  email: string
  password: string
}

/** A phone or a computer. It keeps what its browser has stored until it is lost. */
export interface Device {
  name: string
  context: BrowserContext
  /** The open page; none while the device is put away. */
  page: Page | null
  /** Has no network. */
  offline: boolean
}

const SIZES = { phone: { viewport: { width: 390, height: 844 }, hasTouch: true }, computer: { viewport: { width: 1280, height: 800 } } }
const KINDS = {
  phone: SIZES.phone,
  /** Keeps the whole application, and opens without a network. */
  installed: { ...SIZES.phone, serviceWorkers: 'allow' },
  /** With the phone's application around the page. */
  android: SIZES.phone,
  computer: SIZES.computer,
} satisfies Record<string, BrowserContextOptions>

const devices = new Set<Device>()
const dataDir = mkdtempSync(join(tmpdir(), 'quillora-term-'))
let server: RunningServer
const browser = await chromium.launch(launchOptions('--use-fake-device-for-media-stream', '--use-fake-ui-for-media-stream'))

/** Starts the system as `npm start` does, and gives its administrator. */
export async function openSchool(): Promise<Person> {
  const built = spawnSync(process.execPath, [resolve(ROOT, 'node_modules/vite/bin/vite.js'), 'build', '--logLevel=warn'], {
    cwd: ROOT,
    stdio: 'inherit',
  })
  if (built.status !== 0) throw new Error('The page could not be built')
  await goTo(0, '07:00')
  server = await startServer({ port: Number(process.env.PORT || 0), dataDir, page: 'built' })
  const people: { email: string; password: string }[] = []
  await makeDemonstrationAccounts(server.db, accounts => people.push(...accounts))
  return { name: '管理员', ...people.find(({ email }) => email.startsWith('admin'))! }
}

/** The system is stopped, and started again with what it had stored. */
export async function restart() {
  const port = Number(new URL(server.url).port)
  await server.close()
  server = await startServer({ port, dataDir, page: 'built' })
}

export async function closeSchool() {
  await browser.close()
  await server?.close()
  rmSync(dataDir, { recursive: true, force: true })
}

/** Asks the database itself. */
export async function query<Row>(text: string, ...values: unknown[]): Promise<Row[]> {
  const [rows] = await server.db.transaction([{ text, values }], true)
  return rows as Row[]
}

// Time

const clocks = new BroadcastChannel('clock')

/** Puts all clocks forward to a time of a day. Meanwhile the open pages are out of sight, and what they have asked for is answered. */
export async function goTo(day: number, time: string) {
  const [hours, minutes] = time.split(':').map(Number)
  const ahead = FIRST_DAY + day * DAY_MS + hours * 3_600_000 + minutes * 60_000 - (Date.now() - globalThis.aheadMs)
  if (ahead < globalThis.aheadMs && globalThis.aheadMs !== 0) throw new Error(`${dateOf(day)} ${time} is over`)
  const pages = [...devices].flatMap(({ page }) => page ?? [])
  await Promise.all(pages.map(page => page.evaluate(turn, true)))
  await settled()
  globalThis.aheadMs = ahead
  clocks.postMessage(ahead)
  await Promise.all([...devices].map(({ context }) => context.addInitScript(put, ahead)))
  await Promise.all(pages.map(page => page.evaluate(put, ahead)))
  await Promise.all(pages.map(page => page.evaluate(turn, false)))
}

/** No page waits for the backend any more: what it shows is as new as it can be. */
export async function settled() {
  for (let quiet = 0; quiet < 5; quiet = asked.size > 0 ? 0 : quiet + 1) await new Promise(resolve => setTimeout(resolve, 50))
}

const put = (ahead: number) => {
  globalThis.aheadMs = Math.max(globalThis.aheadMs ?? 0, ahead)
}

/** The page is hidden, or comes back into sight. */
function turn(hidden: boolean) {
  Object.defineProperty(document, 'hidden', { value: hidden, configurable: true })
  document.dispatchEvent(new Event('visibilitychange'))
}

/** What the pages have asked the backend for, and haven't heard of yet. */
const asked = new Map<Request, Page>()

// Devices

/** A new device, on which nobody has signed in. */
export async function unpack(name: string, kind: keyof typeof KINDS): Promise<Device> {
  const context = await browser.newContext({
    locale: 'zh-CN',
    timezoneId: ZONE,
    reducedMotion: 'reduce',
    serviceWorkers: 'block',
    ...KINDS[kind],
  })
  context.setDefaultTimeout(60_000)
  await context.addInitScript({ path: join(ROOT, 'tests/term/clock.js') })
  // What runs in the page was compiled with calls of this.
  await context.addInitScript('globalThis.__name = named => named')
  await context.addInitScript(put, globalThis.aheadMs)
  if (kind === 'android') await context.addInitScript({ path: join(ROOT, 'server/stand-ins/android-host.js') })
  const device: Device = { name, context, page: null, offline: false }
  devices.add(device)
  return device
}

/** The device's page, opened when it isn't. */
export async function open(device: Device): Promise<Page> {
  if (device.page) return device.page
  const page = await device.context.newPage()
  device.page = page
  page.on('request', request => /\/(auth|rest|functions)\/v1\//.test(request.url()) && asked.set(request, page))
  page.on('requestfinished', request => asked.delete(request))
  page.on('requestfailed', request => asked.delete(request))
  page.on('pageerror', error => console.log(`    ${device.name}: ${error.stack}`))
  await page.goto(server.url)
  return page
}

export async function setOffline(device: Device, offline: boolean) {
  device.offline = offline
  await device.context.setOffline(offline)
}

/** The page is closed; the device keeps what it has stored. */
export async function putAway(device: Device) {
  const { page } = device
  device.page = null
  await page?.close()
  forget(page)
}

/** The device is gone, with all that is stored on it alone. */
export async function lose(device: Device) {
  const { page } = device
  devices.delete(device)
  device.page = null
  await device.context.close()
  forget(page)
}

function forget(page: Page | null) {
  for (const [request, asking] of asked) if (asking === page) asked.delete(request)
}

/** Pictures of all open pages, for whoever looks into a failure. */
export async function takePictures(): Promise<string> {
  const folder = mkdtempSync(join(tmpdir(), 'term-screens-'))
  for (const { name, page } of devices) await page?.screenshot({ path: join(folder, `${name}.png`), timeout: 5000 }).catch(() => {})
  return folder
}
