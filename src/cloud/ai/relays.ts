/*
 * Lets an administrator list, save and test AI relays and set their money budgets. Drafts are
 * checked and normalised here, then sent to the backend as RPC parameters; a failed check throws
 * an `AppError` before any request goes out, often with the form field it belongs to. The address,
 * model and key checks also serve the learner's own provider on the device, so a change to them
 * affects both kinds of settings. Budget amounts arrive as typed yuan and leave as whole
 * millionths.
 */
import { type AiFormat, isAiFormat } from '../../../supabase/functions/_shared/ai-protocol.ts'
import { textOf } from '../../engine/loose.ts'
import { cloud } from '../cloud.ts'
import { isSecureAddress } from '../configuration.ts'
import { AppError } from '../errors.ts'
import { aiGatewayRequest } from './ai.ts'

/** A relay as the backend tells it: never with its key. */
export interface AiProviderRow {
  provider: string
  display_name: string
  priority: number
  api_format: AiFormat
  base_url: string
  model: string
  enabled: boolean
  is_default: boolean
  daily_user_limit: number
  has_api_key: boolean
  api_key_last_four: string
  updated_at: string
}

export interface AiProviderDraft {
  provider: string
  apiFormat: string
  baseUrl: string
  model: string
  /**
   * Null or left out, the name isn't sent at all. An empty text is an error instead.
   */
  displayName?: string | null
  priority?: number | null
  enabled: boolean
  /**
   * Left out, it is sent as false, not as "unchanged".
   */
  isDefault?: boolean
  dailyUserLimit: number
  /** Empty: the stored one stays. */
  apiKey?: string
  clearKey?: boolean
}

/** Amounts are millionths of a yuan; prices are for a million tokens. */
export interface AiBudgetRow {
  /** `total`, or a relay. */
  scope: string
  monthly_limit: number
  input_price: number
  cached_input_price: number | null
  output_price: number
  /** This month's spending. */
  used: number
  /** The prices were entered for the address, protocol and model that the relay has now. */
  price_confirmed: boolean
}

export interface AiMoneyBudget {
  configs: AiBudgetRow[]
}

type Amount = string | number

export interface AiBudgetDraft {
  scope: string
  /** In yuan, as typed. */
  monthlyLimit: Amount
  /**
   * A relay's budget needs both the input and the output price; for `total` they are ignored.
   */
  inputPrice?: Amount
  outputPrice?: Amount
  cachedInputPrice?: Amount | null
  /** What the prices are for. */
  baseUrl?: string
  model?: string
  apiFormat?: string
}

/**
 * Control characters, so tabs and line breaks inside a value are refused too.
 */
const UNPRINTABLE = /[\u0000-\u001f\u007f]/
const lower = (value: unknown) =>
  String(value ?? '')
    .trim()
    .toLowerCase()
const isScope = (name: string) => /^[a-z][a-z0-9_-]{0,79}$/.test(name)
/**
 * Relays and the overall budget share one set of scope names, so `total` can't be a relay.
 */
const isRelay = (name: string) => isScope(name) && name !== 'total'
const isLine = (text: string, most: number) => text.length > 0 && text.length <= most && !UNPRINTABLE.test(text)

/** The base address as it is stored, or the reason why it can't be one. */
export function checkedBaseUrl(value: unknown): string {
  const address = String(value ?? '')
    .trim()
    .replace(/\/+$/, '')
  // Has to come first, because `new URL` below would throw a plain `TypeError` without a field.
  if (!URL.canParse(address)) throw new AppError('请输入有效的 HTTPS 接口地址', { field: 'baseUrl' })
  if (!isSecureAddress(address)) throw new AppError('接口地址必须使用 HTTPS，且不能包含账号、查询参数或锚点', { field: 'baseUrl' })
  // Looks only at the end of the path: `/v1/messages` is refused, `/messages/v1` passes.
  if (/\/(chat\/completions|messages)\/?$/i.test(new URL(address).pathname)) {
    throw new AppError('请填写基础地址，不要包含 chat/completions 或 messages', { field: 'baseUrl' })
  }
  // The typed text, not the parsed URL, so nothing beyond the trimming above is normalised.
  return address
}

export function checkedModel(value: unknown): string {
  const model = textOf(value)
  if (!isLine(model, 200)) throw new AppError('请输入有效的模型名称', { field: 'model' })
  return model
}

/** The new key, or empty text. */
export function checkedApiKey(value: unknown): string {
  const key = textOf(value)
  // Empty text passes, which lets callers tell "nothing typed" from a malformed key.
  if (key && !isLine(key, 2000)) throw new AppError('API 密钥格式无效', { field: 'apiKey' })
  return key
}

export const getAiProviderConfigs = (): Promise<AiProviderRow[]> =>
  cloud.pagedRest('rpc/admin_list_ai_provider_configs', 500, { method: 'POST', body: {} })

export async function saveAiProviderConfig(draft: AiProviderDraft): Promise<AiProviderRow> {
  const { priority = null, displayName = null, dailyUserLimit, clearKey = false } = draft
  const provider = lower(draft.provider)
  if (!isRelay(provider)) throw new AppError('请选择有效的后台中转线路')
  // The upper bound is the largest signed 32-bit integer. Null skips the check and leaves the
  // priority out of the request.
  if (priority !== null && !(Number.isInteger(priority) && priority >= 1 && priority <= 2147483647))
    throw new AppError('优先级须为正整数', { field: 'priority' })
  const name = displayName?.trim()
  if (name !== undefined && !isLine(name, 80)) throw new AppError('请填写有效的中转名称', { field: 'displayName' })
  const format = lower(draft.apiFormat)
  if (!isAiFormat(format)) throw new AppError('请选择有效的接口格式')
  const baseUrl = checkedBaseUrl(draft.baseUrl)
  const model = checkedModel(draft.model)
  if (!Number.isInteger(dailyUserLimit) || dailyUserLimit < 1 || dailyUserLimit > 200) throw new AppError('每日次数必须是 1–200 的整数')
  const key = checkedApiKey(draft.apiKey)
  // A new key and a wish to clear the stored one contradict each other, so neither is guessed at.
  if (key && clearKey) throw new AppError('不能同时更新并清空 API 密钥', { field: 'apiKey' })
  // An empty key goes out as null, which together with `p_clear_key` false keeps the stored one.
  // Priority and name are spread in only when given, so the parameter is absent rather than null.
  return cloud.rpc('admin_save_ai_provider_config', {
    p_provider: provider,
    p_api_format: format,
    p_base_url: baseUrl,
    p_model: model,
    p_enabled: draft.enabled === true,
    p_is_default: draft.isDefault === true,
    p_daily_user_limit: dailyUserLimit,
    p_api_key: key || null,
    p_clear_key: clearKey === true,
    ...(priority !== null && { p_priority: priority }),
    ...(name !== undefined && { p_display_name: name }),
  })
}

/** Asks the relay as it is stored for short answers. `limits` says what it can't do, in words. */
export async function testAiProvider(name: string): Promise<{ provider: string; model: string; limits: string[] }> {
  // Only the name is sent, so changes in a form count for the test once they are saved.
  const provider = lower(name)
  if (!isRelay(provider)) throw new AppError('请选择有效的 AI 接口')
  return aiGatewayRequest('test', { provider })
}

export const getAiMoneyBudget = () => cloud.rpc<AiMoneyBudget>('admin_get_ai_money_budget')

/** Yuan to millionths, without the rounding of fractions. */
function millionths(amount: Amount | undefined): number {
  // Takes plain decimals only: signs, exponents, leading zeros and a seventh decimal don't match,
  // and neither does a missing amount. No match gives an empty array, which leaves `valid`
  // undefined.
  const [valid, whole, decimals = ''] = /^(0|[1-9]\d{0,6})(?:\.(\d{1,6}))?$/.exec(textOf(amount)) ?? []
  if (valid === undefined) throw new AppError('金额须为 0–1000000 元，最多六位小数')
  // Works on the digits as text: `12.5` gives whole 12 and decimals `5`, padded to `500000`, so
  // 12,000,000 + 500,000 = 12,500,000.
  const value = Number(whole) * 1_000_000 + Number(decimals.padEnd(6, '0'))
  // The pattern admits seven whole digits, up to 9999999.999999, so the real limit is needed here:
  // 1000000 passes and 1000000.000001 doesn't.
  if (value > 1_000_000_000_000) throw new AppError('金额超出范围')
  return value
}

/** Saves the overall budget, or a relay's with its prices. */
export async function saveAiMoneyBudget(draft: AiBudgetDraft): Promise<AiMoneyBudget> {
  const scope = lower(draft.scope)
  if (!isScope(scope)) throw new AppError('预算线路无效')
  const limit = { p_scope: scope, p_monthly_limit: millionths(draft.monthlyLimit) }
  // The overall budget has no prices; those in the draft are neither checked nor sent.
  if (scope === 'total') return cloud.rpc('admin_save_ai_money_budget', limit)
  const input = millionths(draft.inputPrice)
  // An empty cached price means that there is none and leaves the parameter out, whereas `0` is a
  // real price and is sent.
  const cached = textOf(draft.cachedInputPrice) ? millionths(draft.cachedInputPrice!) : null
  // Both are whole millionths here, so the comparison is exact, and equal prices are allowed.
  if (cached !== null && cached > input) throw new AppError('缓存输入单价不能高于输入单价', { field: 'cachedInputPrice' })
  return cloud.rpc('admin_save_ai_money_budget', {
    ...limit,
    p_input_price: input,
    p_output_price: millionths(draft.outputPrice),
    ...(cached !== null && { p_cached_input_price: cached }),
    p_base_url: draft.baseUrl ?? '',
    p_model: draft.model ?? '',
    p_api_format: draft.apiFormat ?? '',
  })
}
