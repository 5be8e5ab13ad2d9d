import { cloud } from './cloud.ts'
import type { CallOptions } from './session.ts'

/** What the backend tells of a key with which the learner's own AI clients sign in. The key itself it never knows. */
export interface ExternalApiKey {
  id: string
  label: string
  /** `wordbooks:`, `notes:` or `articles:` with `read` or `write`. */
  scopes: string[]
  /** None: it doesn't end by itself. */
  expires_at?: string | null
  revoked_at?: string | null
  created_at: string
}

const TIMEOUT_MS = 20_000

export async function listExternalApiKeys({ signal, ...options }: CallOptions = {}): Promise<ExternalApiKey[]> {
  const limit = AbortSignal.timeout(TIMEOUT_MS)
  const answer = await cloud.rpc<{ keys?: ExternalApiKey[] }>(
    'list_external_api_keys',
    {},
    { ...options, signal: signal ? AbortSignal.any([signal, limit]) : limit },
  )
  if (!Array.isArray(answer?.keys)) throw new TypeError('The backend has told no keys')
  return answer.keys
}
