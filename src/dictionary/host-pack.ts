/*
 * Gives the phone's and the desktop's bridge the same three calls, so that callers needn't know
 * which one answers. A phone that can tell its pack's status is taken first, then a desktop that
 * can be invoked. What a phone answers goes through `read`, while the desktop's answers are handed
 * on as they come.
 */
import { searchPackUrl } from '../cloud/configuration.ts'
import { AppError } from '../cloud/errors.ts'
import { inTime } from '../core/failure.ts'
import { type AndroidHost, android, type DesktopHost, desktop } from '../core/host.ts'
import type { DictionarySearchResult } from './hits.ts'
import { packBase } from './pack-install.ts'

/** The dictionary that the phone's or the desktop's application has with it, and searches itself. */

interface HostPack {
  installed: boolean
  contentVersion?: string
  alreadyInstalled?: boolean
  database_sha256?: string
}

const PATIENCE_MS = 15_000
const manifestUrl = () => new URL('latest.json', packBase(searchPackUrl())).href

/** An answer, or the failure that it tells. */
function read<T>(answer: unknown): T {
  let value = answer
  try {
    if (typeof answer === 'string') value = JSON.parse(answer)
  } catch (cause) {
    console.warn(cause)
    throw new AppError('Android 搜索桥返回异常')
  }
  // Null has no `error` to read, hence the empty object; the answer itself is still returned as
  // null.
  const { error } = (value ?? {}) as { error?: unknown }
  if (error) throw new AppError(String(error))
  return value as T
}

/**
 * Shared by all searches of the page, so that two running at once have different ids.
 */
let searches = 0

function searchLater(host: AndroidHost, query: string, limit: number): Promise<DictionarySearchResult[]> {
  searches += 1
  const id = `quillora-search-${searches}`
  const over = new AbortController()
  const found = new Promise<DictionarySearchResult[]>((resolve, reject) => {
    const heard = (event: Event) => {
      const { detail } = event as CustomEvent<{ id: string; results?: unknown; error?: string } | null>
      if (detail?.id !== id) return
      try {
        // A failure goes in whole, so that `read` throws it; results may be a list or its JSON
        // text.
        resolve(read(detail.error ? detail : (detail.results ?? [])))
      } catch (error) {
        reject(error)
      }
    }
    // Listening comes before asking, since the host may answer within the call.
    addEventListener('quillora:search-result', heard, { signal: over.signal })
    host.searchLocalPackAsync?.(query, limit, id)
  })
  // Answered, failed or out of time, the listener is taken off.
  return inTime(() => found, PATIENCE_MS, '本地查词超时，请重试').finally(() => over.abort())
}

const onPhone = (host: AndroidHost) => ({
  install: async () => read<HostPack>(host.installSearchPack?.(manifestUrl())),
  status: async () => read<HostPack>(host.searchPackStatus?.()),
  // An empty answer counts as no hits, because parsing empty text would throw.
  search: async (query: string, limit: number): Promise<DictionarySearchResult[]> =>
    host.searchLocalPackAsync ? searchLater(host, query, limit) : read(host.searchLocalPack?.(query, limit) || '[]'),
})
export type HostDictionary = ReturnType<typeof onPhone>

const onDesk = (invoke: NonNullable<DesktopHost['invoke']>): HostDictionary => ({
  install: () => invoke('install_search_pack', { manifestUrl: manifestUrl() }),
  status: () => invoke('search_pack_status'),
  search: (query, limit) => invoke('search_local_pack', { query, limit }),
})

/** Null when the application leaves that to the page. */
export async function hostDictionary(): Promise<HostDictionary | null> {
  const phone = android()
  if (phone?.searchPackStatus) return onPhone(phone)
  const invoke = desktop()?.invoke
  if (!invoke) return null
  const pack = onDesk(invoke)
  // Other failures of the status still give the pack.
  return pack.status().then(
    () => pack,
    error => (/unknown command|not found/i.test(String(error?.message ?? error)) ? null : pack),
  )
}
