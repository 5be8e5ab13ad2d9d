import { searchPackUrl } from '../cloud/configuration.ts'
import { android, desktop } from '../core/host.ts'
import { latest, singleFlight } from '../core/pin.ts'
import { workerCalls } from '../core/worker-calls.ts'
import { bookArrived } from '../learning/current-book.ts'
import type { DictionarySearchResult } from './hits.ts'
import type { HostDictionary } from './host-pack.ts'
import { storedManifest } from './pack-store.ts'
import type { PackWork } from './pack-worker.ts'

// The dictionary that the device has with it. All the work is done beside the page.

let asked: Promise<HostDictionary | null> | null = null
/** The application around the page may have a dictionary of its own. */
function hostDictionary() {
  if (!android() && !desktop()) return null
  asked ??= import('./host-pack.ts').then(own => own.hostDictionary())
  return asked
}

const PATIENCE = { ms: 15_000, late: '本地查词超时，请重试' }

const pack = workerCalls<PackWork>(
  () => new Worker(new URL('./pack-worker.ts', import.meta.url), { type: 'module' }),
  '本地查词暂不可用，请重试',
)

/** While a pack is being brought. */
export let arriving: Promise<void> | null = null
/** How many this page has brought. */
let brought = 0

/** Brings the newest pack, or finds it on the device. What fails leaves the old one in use. */
export const install = singleFlight(() => {
  const installed = bring()
  const done = () => {
    arriving = null
  }
  arriving = installed.then(done, done)
  return installed
})

async function bring() {
  const host = await hostDictionary()
  if (host) return { alreadyInstalled: true, ...(await host.install()) }
  const installed = await pack.ask('install', [searchPackUrl()])
  if (installed.alreadyInstalled) return installed
  navigator.storage?.persist?.().catch(() => {})
  brought += 1
  // The next search begins with the new pack, and with the memory that the old one took.
  pack.end('搜索包已更新，请重新查词')
  return installed
}

/** The pack on the device, looked through to the last byte. */
export async function status() {
  const host = await hostDictionary()
  if (host) return host.status()
  const stored = await pack.ask('status', [])
  if (!stored) return { installed: false as const, storage: 'opfs-or-indexeddb' }
  const { manifest, storage } = stored
  return { installed: true as const, contentVersion: manifest.content_version, storage, bytes: manifest.uncompressed_bytes }
}

/** What the pack on the device says of itself, without looking through it. */
export async function metadata() {
  const host = await hostDictionary()
  if (host) return host.status()
  const manifest = await storedManifest()
  if (!manifest) return { installed: false as const, metadataOnly: true }
  const { content_version: contentVersion, counts = {}, database_sha256, uncompressed_bytes: bytes } = manifest
  return { installed: true as const, contentVersion, counts, database_sha256, bytes, metadataOnly: true }
}

const newest = latest()
let typed: Promise<void> | null = null

interface PackSearchOptions {
  /**
   * Of the searches that somebody types and that still wait, only the newest is made; the others find nothing. One that finds nothing,
   * or that a new pack cuts off, is made again with the pack that is being brought.
   */
  typing?: boolean
}

/** Entries that fit an English or a Chinese text, typing errors included; none without a pack. */
export async function search(query: string, limit = 24, { typing = false }: PackSearchOptions = {}): Promise<DictionarySearchResult[]> {
  const host = await hostDictionary()
  const ask = () => (host ? host.search(query, limit) : pack.ask('search', [query, limit], PATIENCE))
  if (!typing) return ask()
  const current = newest()
  if (typed) await typed
  if (!current()) return []
  const known = brought
  const isOld = () => arriving !== null || brought > known
  const answer = ask()
  const done = () => {
    typed = null
  }
  typed = answer.then(done, done)
  const hits = await answer.catch(error => {
    if (!isOld()) throw error
    return []
  })
  if (hits.length > 0 || !isOld()) return hits
  await arriving
  return current() ? ask() : []
}

/** Somebody is about to look something up: a device that got no pack yet, whatever was the matter, tries again. */
export async function prepare() {
  const { installed } = await status()
  if (installed) return
  await bookArrived()
  await refreshSearchPackSilently()
}

/** Keeps the pack up to date without anybody noticing. */
export async function refreshSearchPackSilently() {
  if (!navigator.onLine) return
  try {
    const { alreadyInstalled } = await install()
    if (!alreadyInstalled) await status()
  } catch (error) {
    console.warn('Search pack background refresh failed', error)
  }
}
