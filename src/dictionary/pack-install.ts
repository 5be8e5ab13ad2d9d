import { isSecureAddress } from '../cloud/configuration.ts'
import { sha256Hex } from '../core/files/digest.ts'
import { MAX_COMPRESSED_BYTES, MAX_DATABASE_BYTES, MAX_MANIFEST_BYTES, type SearchPackManifest, validManifest } from './pack-format.ts'

// Brings the pack from the server. Every read ends at the size that was promised, and only what has the right digests is handed on.

const WRONG_SIZE = '搜索包下载大小与清单不一致'

/** Whoever serves the pack learns nothing of the reader, and no copy on the way stands in for it. */
const request = (address: URL, signal?: AbortSignal) => fetch(address, { cache: 'no-store', credentials: 'omit', signal })

export function packBase(address: string): URL {
  if (!isSecureAddress(address)) throw new Error('搜索包地址未配置')
  return new URL(`${address.replace(/\/+$/, '')}/`)
}

async function readBytes(
  body: ReadableStream<Uint8Array<ArrayBuffer>> | null,
  maximum: number,
  expected?: number,
  tooLarge = WRONG_SIZE,
): Promise<Uint8Array<ArrayBuffer>> {
  const reader = body?.getReader()
  if (!reader) throw new Error('当前浏览器不支持安全下载搜索包')
  const chunks: Uint8Array<ArrayBuffer>[] = []
  let size = 0
  try {
    for (;;) {
      const { done, value } = await reader.read()
      if (done) break
      size += value.byteLength
      if (size > Math.min(maximum, expected ?? maximum)) throw new Error(tooLarge)
      chunks.push(value)
    }
    if (expected !== undefined && size !== expected) throw new Error(WRONG_SIZE)
  } catch (error) {
    reader.cancel().catch(() => {})
    throw error
  }
  return new Uint8Array(await new Blob(chunks).arrayBuffer())
}

/** What is said of the pack below this address; nothing when it can't be read. */
export async function readManifest(address: string, signal?: AbortSignal): Promise<unknown> {
  const response = await request(new URL('latest.json', packBase(address)), signal)
  if (!response.ok) throw new Error(`搜索包清单读取失败（${response.status}）`)
  const bytes = await readBytes(response.body, MAX_MANIFEST_BYTES, undefined, '搜索包清单过大')
  try {
    return JSON.parse(new TextDecoder().decode(bytes))
  } catch {
    return undefined
  }
}

/** What the pack below this address is now. */
export async function fetchManifest(address: string): Promise<SearchPackManifest> {
  const manifest = await readManifest(address)
  if (!validManifest(manifest)) throw new Error('搜索包清单格式不兼容')
  return manifest
}

/** The database that the manifest promises, byte for byte. */
export async function downloadDatabase(address: string, manifest: SearchPackManifest): Promise<Uint8Array<ArrayBuffer>> {
  const response = await request(new URL(manifest.artifact, packBase(address)))
  if (!response.ok) throw new Error(`搜索包下载失败（${response.status}）`)
  const announced = response.headers.get('content-length')
  if (announced !== null && Number(announced) !== manifest.compressed_bytes) {
    await response.body?.cancel()
    throw new Error(WRONG_SIZE)
  }
  const compressed = await readBytes(response.body, MAX_COMPRESSED_BYTES, manifest.compressed_bytes)
  if ((await sha256Hex(compressed)) !== manifest.compressed_sha256) throw new Error('搜索包压缩文件校验失败')
  if (typeof DecompressionStream === 'undefined') throw new Error('当前浏览器不支持搜索包解压')
  const unpacked = new Blob([compressed]).stream().pipeThrough(new DecompressionStream('gzip'))
  const bytes = await readBytes(unpacked, MAX_DATABASE_BYTES, manifest.uncompressed_bytes)
  if ((await sha256Hex(bytes)) !== manifest.database_sha256) throw new Error('搜索数据库校验失败')
  return bytes
}
