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

export interface NewApiKey {
  p_label: string
  /** SHA-256 of the key. */
  p_key_hash: string
  p_scopes: string[]
  p_expires_at: string
}

const TIMEOUT_MS = 20_000

function call<T>(name: string, parameters: object, { signal, ...options }: CallOptions) {
  const limit = AbortSignal.timeout(TIMEOUT_MS)
  return cloud.rpc<T>(name, parameters, { ...options, signal: signal ? AbortSignal.any([signal, limit]) : limit })
}

export async function listExternalApiKeys(options: CallOptions = {}): Promise<ExternalApiKey[]> {
  const answer = await call<{ keys?: ExternalApiKey[] }>('list_external_api_keys', {}, options)
  if (!Array.isArray(answer?.keys)) throw new TypeError('The backend has told no keys')
  return answer.keys
}

/** The same digest again makes no second key. */
export async function createExternalApiKey(key: NewApiKey, options: CallOptions = {}): Promise<ExternalApiKey> {
  const answer = await call<Partial<ExternalApiKey> | null>('create_external_api_key', key, options)
  if (!answer?.id || !Array.isArray(answer.scopes)) throw new TypeError('The backend has told no key')
  return answer as ExternalApiKey
}

/** Gives whether the backend says that nobody can use the key any more. */
export async function revokeExternalApiKey(id: string, options: CallOptions = {}): Promise<boolean> {
  const answer = await call<{ revoked?: boolean; revoked_at?: string } | null>('revoke_external_api_key', { p_key_id: id }, options)
  return answer?.revoked === true || Boolean(answer?.revoked_at)
}
