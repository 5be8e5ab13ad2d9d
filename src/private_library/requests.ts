import { cloud } from '../cloud/cloud.ts'
import { isSecureAddress, privateLibraryUrl } from '../cloud/configuration.ts'
import { AppError, errorStatus } from '../cloud/errors.ts'
import type { RecordId } from './records.ts'
import { keepRows, type LibraryRun, onLibraryReset, snapshot } from './store.ts'

const TIMEOUT_MS = 30_000
/** Documents of full word books are large. */
const DOCUMENT_TIMEOUT_MS = 90_000
const LONGEST_PAUSE_MS = 300_000

/** Whether this deployment has a private library. Without one everything stays on the device. */
export const configured = () => isSecureAddress(privateLibraryUrl())

/** What a refusal of the service tells besides its code and message. */
export interface Refusal {
  error?: string
  message?: string
  [field: string]: unknown
}

/** No answer of the service came, or it has failed itself: that says nothing about the request. */
export function isUnanswered(error: unknown): boolean {
  const status = errorStatus(error) ?? 0
  return status < 400 || status >= 500
}

// A pause that the service has asked for

let pause: { until: number; error: AppError } | null = null
onLibraryReset(() => {
  pause = null
})

function refuseInPause() {
  if (!pause) return
  if (pause.until > Date.now()) throw pause.error
  pause = null
}

/** How long the service wants to be left alone: whole seconds, or a moment. */
function pauseOf(response: Response): number {
  if (response.status !== 429 && response.status !== 503) return 0
  const wanted = response.headers.get('Retry-After')?.trim() ?? ''
  const moment = Date.parse(wanted)
  if (/^\d+$/.test(wanted)) return Math.min(Number(wanted) * 1000, LONGEST_PAUSE_MS)
  // Dates of any other form are read differently by each browser.
  if (!moment || new Date(moment).toUTCString() !== wanted) return 0
  return Math.min(moment - Date.now(), LONGEST_PAUSE_MS)
}

function keepPause(response: Response, error: AppError) {
  const until = Date.now() + pauseOf(response)
  if (until > Math.max(Date.now(), pause?.until ?? 0)) pause = { until, error }
}

// Requests

interface RequestOptions {
  method?: 'GET' | 'PUT' | 'POST' | 'PATCH'
  body?: object
  signal?: AbortSignal
}

/** One request to the service; `path` begins with `/v1`. */
export async function request<Answer>(run: LibraryRun, path: string, options: RequestOptions = {}): Promise<Answer> {
  run.assertCurrent()
  if (!configured()) throw new AppError('私人词库云同步尚未配置', { code: 'SERVICE_UNAVAILABLE', status: 503 })
  refuseInPause()
  await run.after(cloud.ensureSession(run.identity))
  let response = await send(run, path, options)
  if (response.status === 401 && cloud.session?.refresh_token) {
    await run.after(cloud.refreshSession(run.identity))
    response = await send(run, path, options)
  }
  const text = await run.after(response.text())
  let answer: Refusal | null = null
  try {
    answer = JSON.parse(text)
  } catch {}
  const { status } = response
  if (!answer || typeof answer !== 'object') {
    const error = new AppError('私人词库服务返回无效内容', { code: 'SERVICE_UNAVAILABLE', status })
    keepPause(response, error)
    throw error
  }
  if (response.ok) return answer as Answer
  const error = new AppError(answer.message || '私人词库同步失败', { code: answer.error || 'SYNC_FAILED', status, data: answer })
  keepPause(response, error)
  throw error
}

function send(run: LibraryRun, path: string, { method = 'GET', body, signal }: RequestOptions) {
  const token = cloud.session?.access_token
  if (!token) throw new AppError('请重新登录', { code: 'UNAUTHORIZED', status: 401 })
  const response = fetch(privateLibraryUrl() + path, {
    method,
    headers: { Authorization: `Bearer ${token}`, ...(body && { 'Content-Type': 'application/json' }) },
    body: body && JSON.stringify(body),
    credentials: 'omit',
    cache: 'no-store',
    signal: signal ?? AbortSignal.timeout(path.includes('/rich/') ? DOCUMENT_TIMEOUT_MS : TIMEOUT_MS),
  })
  return run.after(response)
}

export interface ListOptions {
  cursor?: string | null
  limit?: number
  signal?: AbortSignal
}

export interface ListPage<Item> {
  items: Item[]
  /** Where the next page begins; null at the end. */
  cursor: string | null
}

/** One page of a list. */
export function listRemote<Page extends ListPage<unknown>>(
  run: LibraryRun,
  path: string,
  { cursor, limit = 50, signal }: ListOptions = {},
): Promise<Page> {
  const query = new URLSearchParams({ ...(cursor && { cursor }), limit: String(limit) })
  return request(run, `${path}?${query}`, { signal })
}

/** Reads a whole list, and takes over the records that each page gives. */
export async function readList<Page extends ListPage<unknown>>(
  run: LibraryRun,
  path: string,
  recordsOf: (page: Page) => [RecordId, object][],
): Promise<void> {
  const seen = new Set<string>()
  for (let cursor: string | null = null; ; ) {
    const before = snapshot()
    const page: Page = await listRemote<Page>(run, path, { cursor, limit: 100 })
    await keepRows(run, before, recordsOf(page))
    cursor = page.cursor
    if (!cursor) return
    if (seen.has(cursor)) throw new AppError('读取分页失败，请重试')
    seen.add(cursor)
  }
}
