import { isSecureAddress } from '../cloud/configuration.ts'

/** What names a paper to whoever scans its code. */
export const TOKEN_PATTERN = /^[0-9a-f]{64}$/

const FUNCTION = '/functions/v1/dictation-answer'

/** Where the answers are asked for. */
export function answerEndpoint(backend: string): string {
  const url = new URL(backend)
  if (!isSecureAddress(url.origin)) throw new Error('答案页必须使用 HTTPS')
  url.pathname = url.pathname.replace(/\/$/, '') + FUNCTION
  url.search = ''
  url.hash = ''
  return url.href
}

export function buildAccessUrl(endpoint: string, token: string): string {
  const known = token.trim().toLowerCase()
  if (!TOKEN_PATTERN.test(known)) throw new Error('答案访问令牌无效')
  const url = new URL(endpoint)
  url.search = `?token=${known}`
  if (!isSafeAccessUrl(url.href)) throw new Error('答案页地址不安全')
  return url.href
}

/** An address of answers and nothing else: it is printed, opened and copied. */
export function isSafeAccessUrl(address: unknown): address is string {
  const text = String(address ?? '')
  if (!URL.canParse(text)) return false
  const url = new URL(text)
  const [[name, token] = [], ...others] = [...url.searchParams]
  url.search = ''
  return (
    isSecureAddress(text.split('?')[0]) &&
    !url.hash &&
    url.pathname.endsWith(FUNCTION) &&
    others.length === 0 &&
    name === 'token' &&
    TOKEN_PATTERN.test(token ?? '')
  )
}
