import { answerFor, CONFIGURATION, isApplication, type Shell } from './shell-rules.ts'

/** Keeps the whole application on the device, each build in a cache of its own, and opens it from there. */

interface WorkerEvent extends Event {
  waitUntil(work: Promise<unknown>): void
}
interface FetchEvent extends WorkerEvent {
  request: Request
  respondWith(answer: Promise<Response>): void
}
interface WindowClient {
  url: string
  focus(): Promise<unknown>
}
interface WorkerScope {
  registration: ServiceWorkerRegistration
  clients: {
    claim(): Promise<void>
    matchAll(options: { type: 'window'; includeUncontrolled: boolean }): Promise<WindowClient[]>
    openWindow(address: string): Promise<unknown>
  }
  skipWaiting(): Promise<void>
  addEventListener<E extends Event>(type: string, heard: (event: E) => void): void
}
const worker = globalThis as unknown as WorkerScope

/** The build puts it in. */
declare const __SHELL__: Shell
const shell = __SHELL__

const PREFIX = 'quillora-static-'
const OWN = PREFIX + shell.build
const { scope } = worker.registration
const addressOf = (path: string) => new URL(path, scope).href

/** The last one made comes last. */
const otherShells = async () => (await caches.keys()).filter(name => name.startsWith(PREFIX) && name !== OWN)

// A new build

/** On a first visit the page's own requests share the line with these: few at a time leave it room. */
const AT_ONCE = 2

async function fillCache() {
  const cache = await caches.open(OWN)
  const older = await Promise.all([OWN, ...(await otherShells()).reverse()].map(name => caches.open(name)))
  const waiting = Object.entries(shell.files)
  const run = async () => {
    for (let next = waiting.shift(); next; next = waiting.shift()) {
      const [path, integrity] = next
      await cache.put(addressOf(path), (await keptBefore(older, path, integrity)) ?? (await download(path, integrity)))
    }
  }
  await Promise.all(Array.from({ length: AT_ONCE }, run))
}

/** Most files are the same in the next build. */
async function keptBefore(older: Cache[], path: string, integrity: string) {
  for (const cache of integrity ? older : []) {
    const response = await cache.match(addressOf(path))
    if (response && (await digestOf(response.clone())) === integrity) return response
  }
}

async function digestOf(response: Response) {
  const digest = await crypto.subtle.digest('SHA-256', await response.arrayBuffer())
  return `sha256-${btoa(String.fromCharCode(...new Uint8Array(digest)))}`
}

/** Some networks answer with a page of their own, whatever was asked for. */
const isPage = ({ headers }: Response) => Boolean(headers.get('Content-Type')?.startsWith('text/html'))

/** One missing file costs a first visit its whole copy. A line or a server that is gone for some seconds doesn't. */
const PAUSES_MS = [0, 1000, 5000, 20_000]

async function download(path: string, integrity: string) {
  const options: RequestInit = { credentials: 'omit', integrity, priority: 'low' }
  const ask = async (cache?: RequestCache) => {
    const response = await fetch(addressOf(path), { ...options, cache }).catch(() => null)
    return response && !integrity && isPage(response) ? null : response
  }
  // What the page itself has just read comes from the browser's own cache, unless that holds an older one.
  let response = await ask()
  for (const pause of PAUSES_MS) {
    if (response && response.status < 500) break
    await new Promise(resolve => setTimeout(resolve, pause))
    response = await ask('reload')
  }
  if (!response?.ok) throw new Error(`无法预缓存 ${path}（${response ? `HTTP ${response.status}` : '没有收到'}）`)
  // Some servers lead from a document to its folder, and an answer that was led elsewhere opens no page.
  return response.redirected ? new Response(response.body, response) : response
}

async function install() {
  try {
    await fillCache()
  } catch (error) {
    await caches.delete(OWN)
    throw error
  }
}

/** Lies in the cache of each build that has ever opened a page. */
const USED = addressOf('used')

/** Pages of the build before stay open, and go on with its files. One that the learner has put off until the next came has no pages. */
async function activate() {
  const others = await otherShells()
  const used = await Promise.all(others.map(async name => Boolean(await caches.match(USED, { cacheName: name }))))
  const before = others.at(used.lastIndexOf(true))
  await Promise.all(others.filter(name => name !== before).map(name => caches.delete(name)))
  await (await caches.open(OWN)).put(USED, new Response())
  await worker.clients.claim()
}

worker.addEventListener<WorkerEvent>('install', event => event.waitUntil(install()))
worker.addEventListener<WorkerEvent>('activate', event => event.waitUntil(activate()))
worker.addEventListener<MessageEvent>('message', ({ data }) => {
  if (data?.type === 'SKIP_WAITING') void worker.skipWaiting()
})

// Requests

const ownCopy = (path: string) => caches.match(addressOf(path), { cacheName: OWN })

async function openPage({ request }: FetchEvent, path: string) {
  const copy = await ownCopy(path)
  if (copy) return copy
  // The browser has cleared the cache.
  return fetch(request).catch(
    () =>
      new Response('页面资源暂不可用，请联网后重新打开词屿。', {
        status: 503,
        headers: { 'Content-Type': 'text/plain; charset=utf-8', 'Cache-Control': 'no-store' },
      }),
  )
}

const keptFile = async ({ request }: FetchEvent, path: string) =>
  (await ownCopy(path)) ?? (await caches.match(addressOf(path))) ?? fetch(request)

/** Each start of a system on this machine may have another configuration; elsewhere the next start of the page is soon enough. */
const LOCAL = /^(localhost|.+\.localhost|127\.[\d.]+|\[::1\])$/.test(new URL(scope).hostname)
const patienceFor = (path: string) => (path !== CONFIGURATION ? 3000 : LOCAL ? 30_000 : 0)

/** What the server has now is kept in any case. The copy stands in for it while the server doesn't answer. */
async function renewedFile(event: FetchEvent, path: string) {
  const copy = await ownCopy(path)
  const renewed = fetch(event.request, { cache: 'no-cache' }).then(async response => {
    if (response.ok && isPage(response)) throw new Error(`${path}: a page`)
    if (response.ok) await (await caches.open(OWN)).put(addressOf(path), response.clone())
    // A server that fails, or a network that leads elsewhere.
    else if (copy) throw new Error(`${path}: HTTP ${response.status}`)
    return response
  })
  if (!copy) return renewed
  event.waitUntil(renewed.catch(() => undefined))
  const late = new Promise<Response>(resolve => setTimeout(resolve, patienceFor(path), copy))
  return Promise.race([renewed.catch(() => copy), late])
}

const answers = { page: openPage, renewed: renewedFile, kept: keptFile }

worker.addEventListener<FetchEvent>('fetch', event => {
  const answer = answerFor(event.request, scope, shell)
  if (answer) event.respondWith(answers[answer.kind](event, answer.path))
})

// Notifications

/** Leads back to the application, which is opened where it isn't. */
async function showPage() {
  const pages = await worker.clients.matchAll({ type: 'window', includeUncontrolled: true })
  const page = pages.find(({ url }) => isApplication(url.slice(scope.length).replace(/[?#].*/s, '')))
  await (page ? page.focus() : worker.clients.openWindow(scope))
}

worker.addEventListener<WorkerEvent & { notification: Notification }>('notificationclick', event => {
  event.notification.close()
  event.waitUntil(showPage())
})
