import { Refusal } from '../http.ts'
import { digest } from '../tokens.ts'

export interface ToolKey {
  id: string
  user_id: string
  scopes: string[]
}

/** A request may have to wait behind the longest transaction of another. */
const PATIENCE_MS = 30_000

/** What the remote tools ask of the backend at this address. */
export function askBackend(url: string, serviceKey: string) {
  async function ask<T>(path: string, token: string, body?: object): Promise<T | null> {
    const reply = await fetch(url.replace(/\/+$/, '') + path, {
      method: body ? 'POST' : 'GET',
      headers: { apikey: serviceKey, Authorization: `Bearer ${token}`, 'Content-Type': 'application/json' },
      body: body && JSON.stringify(body),
      signal: AbortSignal.timeout(PATIENCE_MS),
    }).catch(() => null)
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
  }
}
export type ToolBackend = ReturnType<typeof askBackend>
