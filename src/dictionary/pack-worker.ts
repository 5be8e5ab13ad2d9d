import '../core/page/older-browsers.ts'
import initSqlJs from 'sql.js'
import wasm from 'sql.js/dist/sql-wasm-browser.wasm?url'
import { serveCalls } from '../core/worker-calls.ts'
import type { SearchPackManifest } from './pack-format.ts'
import { downloadDatabase, fetchManifest } from './pack-install.ts'
import { checkPackDatabase, queryDatabase } from './pack-queries.ts'
import { type PackStorage, persist, type StoredPack, storedRecord } from './pack-store.ts'

/** Keeps the offline dictionary and searches it, beside the page: tens of megabytes are read, checked and unpacked here. */

/** It remembers for good that it couldn't start, so it starts only with what was fetched. */
async function engine() {
  const response = await fetch(wasm)
  if (!response.ok) throw new Error(`${wasm}: ${response.status}`)
  return initSqlJs({ wasmBinary: await response.arrayBuffer() })
}
let starting: ReturnType<typeof engine> | null = null

async function openDatabase(bytes: Uint8Array) {
  starting ??= engine()
  const { Database } = await starting.catch(error => {
    starting = null
    throw new Error('SQLite 搜索运行时未加载', { cause: error })
  })
  const database = new Database(bytes)
  try {
    checkPackDatabase(database)
    return database
  } catch (error) {
    database.close()
    throw error
  }
}

async function openStored() {
  const stored = await storedRecord()
  if (!stored) return null
  const { bytes, ...about } = stored
  return { ...about, database: await openDatabase(bytes) }
}

let pack: ReturnType<typeof openStored> | null = null

/** The pack on the device, opened once. After a failure the next call tries again. */
function openPack() {
  pack ??= openStored().catch(error => {
    pack = null
    throw error
  })
  return pack
}

/** The pack on the device; when it is another one than wanted, another tab may have brought that since. */
async function packWith(digest: string) {
  const open = await openPack().catch(() => null)
  if (open?.manifest.database_sha256 === digest) return open
  pack = null
  const stored = await openPack().catch(() => null)
  open?.database.close()
  return stored?.manifest.database_sha256 === digest ? stored : null
}

type InstalledPack = SearchPackManifest & { storage: PackStorage; alreadyInstalled: boolean }

/** Two tabs don't bring the same pack. */
const alone = <T>(install: () => Promise<T>): Promise<T> => navigator.locks?.request('quillora_search_pack', install) ?? install()

async function installPack(address: string): Promise<InstalledPack> {
  const manifest = await fetchManifest(address)
  const stored = await packWith(manifest.database_sha256)
  if (stored) return { ...manifest, storage: stored.storage, alreadyInstalled: true }

  const { quota = Infinity, usage = 0 } = (await navigator.storage?.estimate?.()) ?? {}
  if (quota - usage < manifest.uncompressed_bytes + 1024 * 1024) throw new Error('设备空间不足，无法下载搜索包')
  const bytes = await downloadDatabase(address, manifest)
  const database = await openDatabase(bytes)
  database.close()
  return { ...manifest, storage: await persist(manifest, bytes), alreadyInstalled: false }
}

const work = {
  install: (address: string) => alone(() => installPack(address)),
  async status(): Promise<Omit<StoredPack, 'bytes'> | null> {
    const stored = await openPack()
    return stored && { manifest: stored.manifest, storage: stored.storage }
  },
  async search(query: string, limit?: number) {
    if (!query.trim()) return []
    const stored = await openPack()
    return stored ? queryDatabase(stored.database, query, limit) : []
  },
}
export type PackWork = typeof work

serveCalls(work)
