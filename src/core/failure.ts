import { AppError } from '../cloud/errors.ts'

/** A backend that hasn't answered by then won't: the reader can try again. */
const PATIENCE_MS = 90_000
const LATE = '网络太慢，请稍后重试'
/**
 * Where the device can go on with what it has, nobody waits longer for what other devices may have done: a line on which nothing arrives is
 * no slower than none.
 */
export const NEWS_MS = 3000
/** For where a run goes on, it is worth waiting longer: from an older place than another device's it is refused later, with what was done in it. */
export const PLACE_MS = 5000

/** The result of `work`, or a failure when it takes too long; the signal then ends it. */
export async function inTime<T>(work: (signal: AbortSignal) => Promise<T>, patience = PATIENCE_MS, lateText = LATE): Promise<T> {
  const abort = new AbortController()
  let timer: ReturnType<typeof setTimeout> | undefined
  const late = new Promise<never>((_, reject) => {
    timer = setTimeout(() => {
      reject(new AppError(lateText))
      abort.abort()
    }, patience)
  })
  try {
    return await Promise.race([work(abort.signal), late])
  } finally {
    clearTimeout(timer)
  }
}

/** Where a browser keeps nothing for the page, as some do in private windows, only the reader can help. */
export const STORAGE_REFUSED = '浏览器不允许保存数据。请退出无痕模式，或在浏览器设置中允许网站保存数据，再重新打开'

/** What went wrong, in words for the reader. Browsers and servers tell it in English, and hosts may fail with a bare text. */
export function failureText(error: unknown, fallback: string): string {
  const message = typeof error === 'string' ? error : error instanceof Error ? error.message : ''
  if (error instanceof TypeError && /fetch|network|load failed/i.test(message)) return '网络连接失败，请检查网络后重试'
  if (error instanceof DOMException && error.name === 'TimeoutError') return LATE
  if (error instanceof DOMException && error.name === 'SecurityError') return STORAGE_REFUSED
  return /\p{Script=Han}/u.test(message) ? message : fallback
}
