/*
 * Serves the files of a folder to GET and HEAD requests. `find` turns the path into a file, from
 * memory as long as its modification time is the same, and `page` chooses the type, encoding and
 * caching headers for it. The map of files belongs to one `createPage` call and grows with the
 * files asked for.
 */
import { createHash } from 'node:crypto'
import { readFile, stat } from 'node:fs/promises'
import type { IncomingMessage } from 'node:http'
import { extname, join, sep } from 'node:path'
import { promisify } from 'node:util'
import { brotliCompress, constants, gzip } from 'node:zlib'
import { decodedPath, type Reply } from './http.ts'

const TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.mjs': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json; charset=utf-8',
  '.jsonl': 'application/jsonl; charset=utf-8',
  '.map': 'application/json; charset=utf-8',
  '.webmanifest': 'application/manifest+json; charset=utf-8',
  '.txt': 'text/plain; charset=utf-8',
  '.svg': 'image/svg+xml; charset=utf-8',
  '.wasm': 'application/wasm',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.webp': 'image/webp',
  '.ico': 'image/x-icon',
  '.woff2': 'font/woff2',
  '.mp3': 'audio/mpeg',
}
/**
 * Tested against the content type, not the extension: `image/svg+xml` and
 * `application/manifest+json` match, while PNG or WOFF2, compressed already, don't.
 */
const SHRINKS = /^text\/|json|javascript|svg|wasm/
const brotli = promisify(brotliCompress)
const compress: Record<string, (bytes: Buffer) => Promise<Buffer>> = {
  // Brotli's default quality, 11, is far slower, and here the first visitor waits for the result.
  br: bytes => brotli(bytes, { params: { [constants.BROTLI_PARAM_QUALITY]: 5 } }),
  gzip: promisify(gzip),
}

/**
 * `encoded` holds promises, not bytes, so requests that come during a compression wait for the
 * same one.
 */
interface File {
  modified: number
  bytes: Buffer
  tag: string
  encoded: Map<string, Promise<Buffer>>
}

/** The built page. Files are kept in memory, compressed once. */
export function createPage(folder: string) {
  const files = new Map<string, File>()

  async function find(path: string): Promise<File | null> {
    // `join` resolves `..`, so the result has to be checked. With the separator, `/srv/dist`
    // doesn't let `/srv/dist-old` through. `folder` must come normalized and without a separator
    // at its end, or nothing matches.
    const name = join(folder, path)
    if (!name.startsWith(folder + sep) || path.includes('\0')) return null
    const found = await stat(name).catch(() => null)
    if (!found?.isFile()) return null
    const known = files.get(name)
    // A changed file gets a new entry, which drops its old compressed copies as well.
    if (known?.modified === found.mtimeMs) return known
    const bytes = await readFile(name)
    const file = { modified: found.mtimeMs, bytes, tag: createHash('sha256').update(bytes).digest('hex').slice(0, 32), encoded: new Map() }
    files.set(name, file)
    return file
  }

  return async function page(request: IncomingMessage): Promise<Reply> {
    const path = decodedPath(request.url ?? '/')
    const name = path.endsWith('/') ? `${path}index.html` : path
    const file = await find(name)
    if (!file) return { status: 404, headers: { 'Content-Type': 'text/plain; charset=utf-8' }, body: 'Not found' }
    if (request.method !== 'GET' && request.method !== 'HEAD') return { status: 405, headers: { Allow: 'GET, HEAD' } }

    const type = TYPES[extname(name).toLowerCase()] ?? 'application/octet-stream'
    const accepted = String(request.headers['accept-encoding'] ?? '')
    // Files of up to 1024 bytes go out as they are. Brotli is preferred whatever the order in the
    // header: `gzip, deflate, br` gives `br`.
    const encoding = SHRINKS.test(type) && file.bytes.length > 1024 ? ['br', 'gzip'].find(way => accepted.includes(way)) : undefined
    // The tag names the encoding too, as in `"…-br"`, because the compressed bytes differ from the
    // plain ones.
    const headers: Record<string, string> = {
      'Content-Type': type,
      // Names of built files hold their digest, so what they name never changes.
      'Cache-Control': name.startsWith('/assets/') ? 'public, max-age=31536000, immutable' : 'no-cache',
      ETag: `"${file.tag}${encoding ? `-${encoding}` : ''}"`,
      Vary: 'Accept-Encoding',
      'X-Content-Type-Options': 'nosniff',
    }
    // Comes before the compression, so a file that the browser still has costs none.
    if (request.headers['if-none-match'] === headers.ETag) return { status: 304, headers }
    if (!encoding) return { status: 200, headers, body: file.bytes }
    if (!file.encoded.has(encoding)) file.encoded.set(encoding, compress[encoding]!(file.bytes))
    return { status: 200, headers: { ...headers, 'Content-Encoding': encoding }, body: await file.encoded.get(encoding)! }
  }
}
