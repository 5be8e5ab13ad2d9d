import { type AiFormat, isAiFormat } from '../../../supabase/functions/_shared/ai-protocol.ts'
import { textOf } from '../../engine/loose.ts'
import { cloud } from '../cloud.ts'
import { AppError } from '../errors.ts'
import type { CallOptions, SessionIdentity } from '../session.ts'
import { type DirectAnswer, directAiProviderRequest } from './direct.ts'
import { checkedApiKey, checkedBaseUrl, checkedModel } from './relays.ts'
import { seal, unseal } from './sealed.ts'

/** The learner's own provider on this device. It never reaches the backend. */
export interface LocalAiProviderConfig {
  provider: 'custom'
  apiFormat: AiFormat
  baseUrl: string
  model: string
  apiKey: string
  /** Stories are written by this provider. The three are equal. */
  enabled: boolean
  isDefault: boolean
  useLocal: boolean
  savedAt: number
}

/** What a form gives; fields that are missing or empty stay as they are stored. */
export interface LocalAiProviderDraft {
  provider?: string
  apiFormat?: string
  route?: 'official' | 'custom'
  useLocal?: boolean
  baseUrl?: string
  model?: string
  apiKey?: string
  clearKey?: boolean
}

/** As it is stored: the key only sealed. Older records have it as it is. */
type StoredConfig = Omit<LocalAiProviderConfig, 'apiKey'> & { sealedKey: string; apiKey?: string }

const RECORD = 'quillora_local_ai_custom_v2:'
/** Where one record for the whole device used to be. */
const DEVICE_RECORD = 'quillora_local_ai_custom_v1'
const NO_ACCESS = '未开通自定义 AI 接口权限'
const NO_STORAGE = '当前设备无法使用本地存储，请检查浏览器或应用权限'

/** The backend's last answer, and the record of the account that it was for. */
let access: { identity: SessionIdentity; allowed: boolean; config: LocalAiProviderConfig | null } | null = null

const storageKey = (owner: string) => (/^[A-Za-z0-9_-]{1,128}$/.test(owner) ? RECORD + owner : '')
const baseAddress = (value: unknown) => textOf(value).replace(/\/+$/, '')

function readRecord<T>(key: string): Partial<T> | null {
  try {
    const record = key && JSON.parse(localStorage.getItem(key) ?? 'null')
    return typeof record === 'object' ? record : null
  } catch {
    return null
  }
}

async function storedConfig(owner: string): Promise<LocalAiProviderConfig | null> {
  const record = readRecord<StoredConfig>(storageKey(owner))
  if (!record) return null
  const { apiFormat, baseUrl, model, sealedKey, useLocal, savedAt } = record
  const own = useLocal === true
  const config: LocalAiProviderConfig = {
    provider: 'custom',
    apiFormat: isAiFormat(apiFormat) ? apiFormat : 'openai_chat_completions',
    baseUrl: textOf(baseUrl),
    model: textOf(model),
    apiKey: sealedKey ? await unseal(sealedKey, owner) : textOf(record.apiKey),
    enabled: own,
    isDefault: own,
    useLocal: own,
    savedAt: Number(savedAt) || 0,
  }
  if (config.apiKey && !sealedKey) await store(owner, config).catch(console.warn)
  return config
}

async function store(owner: string, { apiKey, ...config }: LocalAiProviderConfig) {
  try {
    const record: StoredConfig = { ...config, sealedKey: apiKey && (await seal(apiKey, owner)) }
    localStorage.setItem(storageKey(owner), JSON.stringify(record))
  } catch (cause) {
    throw new AppError(NO_STORAGE, { data: { cause } })
  }
}

/** Asks the backend whether the signed-in account may use a provider of its own, and reads the one that it has here. */
export async function refreshLocalAiAccess({ sessionIdentity, signal }: CallOptions = {}): Promise<boolean> {
  const identity = sessionIdentity ?? cloud.sessionIdentity()
  cloud.assertSessionIdentity(identity)
  access = null
  if (!identity.userId) return false
  const answer = await cloud.rpc<{ user_id: string; allowed: boolean }>('get_local_ai_access', {}, { sessionIdentity: identity, signal })
  cloud.assertSessionIdentity(identity)
  if (answer?.user_id !== identity.userId || typeof answer.allowed !== 'boolean') throw new AppError('AI 接口权限读取失败')
  const config = answer.allowed ? await storedConfig(identity.userId) : null
  cloud.assertSessionIdentity(identity)
  access = { identity, allowed: answer.allowed, config }
  return answer.allowed
}

const granted = () => (access?.allowed && cloud.isSessionIdentityCurrent(access.identity) ? access : null)

function requireAccess() {
  const current = granted()
  if (!current) throw new AppError(NO_ACCESS)
  return current
}

export const canUseLocalAiProvider = () => granted() !== null
export const getLocalAiProviderConfig = (): LocalAiProviderConfig | null => granted()?.config ?? null
export const hasLocalAiProviderKey = () => Boolean(getLocalAiProviderConfig()?.apiKey)
export const localAiProviderKeyLastFour = () => getLocalAiProviderConfig()?.apiKey.slice(-4) ?? ''

/** Checks what was entered and stores it. The official route takes any address and model, so that nothing typed is lost. */
export async function saveLocalAiProviderConfig(draft: LocalAiProviderDraft): Promise<void> {
  const current = requireAccess()
  if (textOf(draft.provider ?? 'custom').toLowerCase() !== 'custom') return
  const owner = current.identity.userId
  if (!storageKey(owner)) throw new AppError('请先登录后保存本机 AI 接口')
  const before = current.config
  const own = draft.useLocal === true || draft.route === 'custom'
  const typed = textOf(draft.apiKey)
  if (draft.clearKey && typed) throw new AppError('不能同时更新并删除本机 API 密钥', { field: 'apiKey' })
  const apiFormat = textOf(draft.apiFormat || before?.apiFormat || 'openai_chat_completions').toLowerCase()
  if (!isAiFormat(apiFormat)) throw new AppError('请选择有效的接口协议')
  let baseUrl = baseAddress(draft.baseUrl || before?.baseUrl)
  let model = textOf(draft.model || before?.model)
  if (own) {
    baseUrl = checkedBaseUrl(baseUrl)
    model = checkedModel(model)
  }
  const apiKey = draft.clearKey ? '' : checkedApiKey(typed) || before?.apiKey || ''
  if (own && !apiKey) throw new AppError('启用本机自定义接口前请填写 API 密钥', { field: 'apiKey' })
  if (draft.clearKey && !before?.apiKey) {
    localStorage.removeItem(storageKey(owner))
    current.config = null
    return
  }
  const route = { enabled: own, isDefault: own, useLocal: own }
  const config: LocalAiProviderConfig = { provider: 'custom', apiFormat, baseUrl, model, apiKey, ...route, savedAt: Date.now() }
  await store(owner, config)
  current.config = config
}

/** The first account with the right that opens the page takes over what the device had for all. */
export async function migrateLegacyLocalAiProviderConfig(): Promise<boolean> {
  const current = granted()
  if (!current || current.config || !storageKey(current.identity.userId)) return false
  const old = readRecord<Record<string, unknown>>(DEVICE_RECORD)
  const apiKey = textOf(old?.apiKey)
  if (!old || !apiKey) return false
  const format = textOf(old.apiFormat || old.api_format).toLowerCase()
  const own = old.useLocal === true || old.isDefault === true
  const config: LocalAiProviderConfig = {
    provider: 'custom',
    apiFormat: isAiFormat(format) ? format : 'openai_chat_completions',
    baseUrl: baseAddress(old.baseUrl || old.base_url),
    model: textOf(old.model),
    apiKey,
    enabled: own,
    isDefault: own,
    useLocal: own,
    savedAt: Date.now(),
  }
  try {
    await store(current.identity.userId, config)
    localStorage.removeItem(DEVICE_RECORD)
  } catch {
    return false
  }
  current.config = config
  return true
}

/** Asks the provider for a word, with what the form holds laid over what is stored. Saves nothing. */
export async function testLocalAiProvider(draft: LocalAiProviderDraft): Promise<DirectAnswer> {
  const sessionIdentity = cloud.sessionIdentity()
  if (!(await refreshLocalAiAccess({ sessionIdentity }))) throw new AppError(NO_ACCESS)
  const before = getLocalAiProviderConfig()
  const apiFormat = textOf(draft.apiFormat || before?.apiFormat).toLowerCase()
  const provider = {
    apiFormat: isAiFormat(apiFormat) ? apiFormat : 'openai_chat_completions',
    baseUrl: baseAddress(draft.baseUrl ?? before?.baseUrl),
    model: textOf(draft.model ?? before?.model),
    apiKey: checkedApiKey(draft.apiKey) || before?.apiKey || '',
  } as const
  return directAiProviderRequest(provider, [{ role: 'user', content: 'Reply with OK only.' }], { minimal: true, timeoutMs: 20_000 })
}
