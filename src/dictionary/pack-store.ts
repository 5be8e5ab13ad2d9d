import { hex, sha256Hex } from '../core/files/digest.ts'
import { browserDatabase, result } from '../core/store/database.ts'
import { type SearchPackManifest, validManifest } from './pack-format.ts'

// The installed pack and the one before it. The database lies in a file of the browser's own, or in IndexedDB where there are no files.

type Bytes = Uint8Array<ArrayBuffer>
export type PackStorage = 'opfs' | 'indexeddb'

type Slot =
  | { storage: 'opfs'; file_name: string; manifest: SearchPackManifest }
  | { storage: 'indexeddb'; bytes: ArrayBuffer; manifest: SearchPackManifest }
type FileSlot = Extract<Slot, { storage: 'opfs' }>
interface Both<T> {
  format_version: 2
  active: T | null
  previous: T | null
}

export interface StoredPack {
  bytes: Bytes
  manifest: SearchPackManifest
  storage: PackStorage
}

const RECORD = 'active-record-v2'
/** The manifests alone, for whoever only asks what is there. */
const MANIFESTS = 'active-metadata-v2'
const OLD_FILE = 'quillora-search-v2.sqlite'
const FILE_NAME = /^quillora-search-v2(?:-[0-9a-f]{16}-[0-9a-f]{16})?\.sqlite$/

const transact = browserDatabase<'files'>({
  name: 'quillora_search_pack_v2',
  version: 1,
  upgrade(database) {
    if (!database.objectStoreNames.contains('files')) database.createObjectStore('files')
  },
  texts: {
    missing: '当前浏览器不能保存离线词典',
    unopened: 'IndexedDB 打开失败',
    busy: 'IndexedDB 打开失败',
    failed: 'IndexedDB 保存失败',
  },
})

const read = <T>(key: string) =>
  transact(['files'], 'readonly', transaction =>
    result<T | undefined>(transaction.objectStore('files').get(key), 'IndexedDB 读取失败'),
  ).catch(() => undefined)

function write(active: Slot, previous: FileSlot | null) {
  const record: Both<Slot> = { format_version: 2, active, previous }
  const manifests: Both<SearchPackManifest> = { format_version: 2, active: active.manifest, previous: previous?.manifest ?? null }
  return transact(['files'], 'readwrite', async transaction => {
    const files = transaction.objectStore('files')
    files.put(record, RECORD)
    files.put(manifests, MANIFESTS)
  })
}

// Files

const folder = () => navigator.storage.getDirectory()
const removeFile = (name: string) =>
  folder()
    .then(files => files.removeEntry(name))
    .catch(() => {})

async function readFile(name: string): Promise<Bytes> {
  const handle = await (await folder()).getFileHandle(name)
  return new Uint8Array(await (await handle.getFile()).arrayBuffer())
}

/** A new file for each pack: the one in use is never touched. */
async function writeFile(manifest: SearchPackManifest, bytes: Bytes): Promise<string> {
  const random = hex(crypto.getRandomValues(new Uint8Array(8)))
  const name = `quillora-search-v2-${manifest.database_sha256.slice(0, 16)}-${random}.sqlite`
  const handle = await (await folder()).getFileHandle(name, { create: true })
  try {
    const writer = await handle.createWritable()
    await writer.write(bytes).catch(async error => {
      await writer.abort().catch(() => {})
      throw error
    })
    await writer.close()
    if (!(await isWhole(await readFile(name), manifest))) throw new Error('OPFS 搜索数据库写入校验失败')
  } catch (error) {
    await removeFile(name)
    throw error
  }
  return name
}

// Packs

const isWhole = async (bytes: Bytes, { uncompressed_bytes: size, database_sha256: digest }: SearchPackManifest) =>
  bytes.byteLength === size && (await sha256Hex(bytes)) === digest

async function readSlot(slot: Slot | null | undefined): Promise<StoredPack | null> {
  if (!slot || !validManifest(slot.manifest)) return null
  const { manifest, storage } = slot
  if (storage === 'opfs' && !FILE_NAME.test(slot.file_name)) return null
  const bytes = storage === 'opfs' ? await readFile(slot.file_name).catch(() => null) : new Uint8Array(slot.bytes)
  return bytes && (await isWhole(bytes, manifest)) ? { bytes, manifest, storage } : null
}

/** Everything that may hold a pack, the newest first. The last two are those of older installations, which are only read. */
async function slots(): Promise<(Slot | null | undefined)[]> {
  const record = await read<Both<Slot>>(RECORD)
  const manifest = await read<SearchPackManifest>('active-meta')
  const whole = await read<{ manifest: SearchPackManifest; bytes: ArrayBuffer }>('active-database')
  return [
    record?.active,
    record?.previous,
    manifest && { storage: 'opfs', file_name: OLD_FILE, manifest },
    whole && { storage: 'indexeddb', ...whole },
  ]
}

/** The newest pack on the device that is whole. */
export async function storedRecord(): Promise<StoredPack | null> {
  for (const slot of await slots()) {
    const found = await readSlot(slot)
    if (found) return found
  }
  return null
}

/** The manifest of the pack on the device, without looking at the pack itself. */
export async function storedManifest(): Promise<SearchPackManifest | null> {
  const manifests = await read<Both<SearchPackManifest>>(MANIFESTS)
  const known = [manifests?.active, manifests?.previous].find(validManifest)
  return known ?? (await slots()).map(slot => slot?.manifest).find(validManifest) ?? null
}

const isReusable = (slot: Slot | null | undefined): slot is FileSlot => slot?.storage === 'opfs' && validManifest(slot.manifest)

/** Keeps a database that was checked, and with it the one that it replaces. Until all is written, the old one counts. */
export async function persist(manifest: SearchPackManifest, bytes: Bytes): Promise<PackStorage> {
  const record = await read<Both<Slot>>(RECORD)
  const previous = isReusable(record?.active) ? record.active : null
  let storage: PackStorage = 'opfs'
  let file = ''
  try {
    file = await writeFile(manifest, bytes)
    await write({ storage, file_name: file, manifest }, previous)
  } catch {
    if (file) await removeFile(file)
    storage = 'indexeddb'
    await write({ storage, bytes: bytes.slice().buffer, manifest }, previous)
  }
  await removeOthers([file, previous?.file_name, OLD_FILE]).catch(() => {})
  return storage
}

/** Older packs, and what installations have left whose page was closed before their end. */
async function removeOthers(used: unknown[]) {
  for await (const name of (await folder()).keys()) if (FILE_NAME.test(name) && !used.includes(name)) await removeFile(name)
}
