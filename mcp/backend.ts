import { Refusal } from '../server/http.ts'
import { digest } from '../server/tokens.ts'
import { scopeTitles } from '../src/assistant/connections/remote-setup.ts'
import { ToolFailure } from './tool.ts'

export interface ToolKey {
  id: string
  user_id: string
  scopes: string[]
}

/** A request may have to wait behind the longest transaction of another. */
const PATIENCE_MS = 30_000

/** What the remote tools ask of the backend at this address. */
export function askBackend(url: string, serviceKey: string) {
  const send = (path: string, token: string, body?: object) =>
    fetch(url.replace(/\/+$/, '') + path, {
      method: body ? 'POST' : 'GET',
      headers: { apikey: serviceKey, Authorization: `Bearer ${token}`, 'Content-Type': 'application/json' },
      body: body && JSON.stringify(body),
      signal: AbortSignal.timeout(PATIENCE_MS),
    }).catch(() => null)

  async function ask<T>(path: string, token: string, body?: object): Promise<T | null> {
    const reply = await send(path, token, body)
    // A token that doesn't hold. The service's own key always does.
    if (token !== serviceKey && (reply?.status === 401 || reply?.status === 403)) return null
    if (!reply?.ok) throw new Refusal(503, { message: 'The backend does not answer' })
    return (await reply.json()) as T
  }

  return {
    /** Whose key it is, and what it opens at this moment. */
    findKey: async (key: string) =>
      /^ql_[0-9a-f]{64}$/.test(key) ? ask<ToolKey>('/rest/v1/rpc/find_tool_key', serviceKey, { p_key_hash: digest(key) }) : null,
    /** The account that is signed in with this token. */
    findAccount: async (token: string) => (await ask<{ id: string }>('/auth/v1/user', token))?.id ?? null,

    /** Does something with the rights of the key's owner. */
    async use<T>(key: string, tool: string, request: object): Promise<T> {
      const body = { p_key_hash: digest(key), p_tool: tool, p_request: request }
      const reply = await send('/rest/v1/rpc/use_tool_key', serviceKey, body)
      const value = await reply?.json().catch(() => null)
      if (reply?.ok && value) return value as T
      throw failureOf(value)
    },
  }
}
export type ToolBackend = ReturnType<typeof askBackend>

/** Why the backend has refused, as an AI client is told it. */
function failureOf(refusal: { code?: string; hint?: string; message?: string; details?: string } | null): ToolFailure {
  const { code = '', hint, message = '', details } = refusal ?? {}
  if (hint === 'SCOPE_REQUIRED') return scopeRequired(details?.split(' ') ?? [])
  if (code.startsWith('PT')) return new ToolFailure(hint ?? 'REFUSED', message)
  if (code === '22023') return new ToolFailure('INVALID_INPUT', message)
  // What the database can't hold today it can't hold tomorrow.
  if (/^(22|23514)/.test(code)) return new ToolFailure('INVALID_INPUT', '内容无法保存')
  console.error('The backend has failed', code, message)
  return new ToolFailure('SERVICE_UNAVAILABLE', '词屿暂时没有回答，请稍后重试；写入时沿用原 operationId 和内容')
}

export const scopeRequired = (scopes: readonly string[]) => new ToolFailure('SCOPE_REQUIRED', `密钥缺少权限：${scopeTitles(scopes)}`)
