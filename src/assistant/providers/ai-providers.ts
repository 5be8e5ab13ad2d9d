import { type AiFormat, isAiFormat } from '../../../supabase/functions/_shared/ai-protocol.ts'
import type { AiBudgetRow, AiMoneyBudget, AiProviderRow } from '../../cloud/ai/relays.ts'
import { html } from '../../core/markup.ts'

/** A provider that the service sends requests to, as the administrator's page knows it. */
export interface AiProviderConfig {
  provider: string
  displayName: string
  /** The lowest is asked first. */
  priority: number
  /** Entered on the page, and never saved yet. */
  isDraft: boolean
  apiFormat: AiFormat
  baseUrl: string
  model: string
  enabled: boolean
  dailyUserLimit: number
  hasApiKey: boolean
  apiKeyLastFour: string
}

export const AI_PROTOCOLS: Record<AiFormat, { label: string; short: string; hint: string }> = {
  openai_chat_completions: {
    label: 'OpenAI Chat Completions',
    short: 'OpenAI',
    hint: '请求会按 OpenAI 兼容格式发送（通常使用 /chat/completions）。',
  },
  anthropic_messages: {
    label: 'Anthropic Messages',
    short: 'Anthropic',
    hint: '请求会按 Anthropic Messages 格式发送（基础地址后使用 /v1/messages）。',
  },
}

export const protocolOptions = (chosen: AiFormat, name: 'label' | 'short') =>
  Object.entries(AI_PROTOCOLS).map(
    ([format, names]) => html`<option value="${format}" ${format === chosen && html`selected`}>${names[name]}</option>`,
  )

const ALIASES: Record<string, AiFormat> = {
  anthropic: 'anthropic_messages',
  'anthropic-compatible': 'anthropic_messages',
  anthropic_compatible: 'anthropic_messages',
}

/** The protocol behind any of its names; the usual one behind any other text. */
export function normalizeAiProtocol(value: unknown): AiFormat {
  const name = String(value ?? '')
    .trim()
    .toLowerCase()
  return isAiFormat(name) ? name : (ALIASES[name] ?? 'openai_chat_completions')
}

const NAMES: Record<string, string> = { custom: '中转 1', deepseek: '中转 2', mimo: '中转 3' }
const keyOf = (provider: unknown) =>
  String(provider ?? '')
    .trim()
    .toLowerCase()
/** Some relays have a name before anybody gives them one. */
export const usualName = (provider: unknown): string | undefined => NAMES[keyOf(provider)]
const isRelay = (provider: string) => /^[a-z][a-z0-9_-]{0,79}$/.test(provider) && provider !== 'total'

export const defaultAiProviderConfig = (provider: string): AiProviderConfig => ({
  provider,
  displayName: NAMES[provider] ?? '中转',
  priority: Math.max(Object.keys(NAMES).indexOf(provider), 0) + 1,
  isDraft: false,
  apiFormat: 'openai_chat_completions',
  baseUrl: '',
  model: '',
  enabled: false,
  dailyUserLimit: 20,
  hasApiKey: false,
  apiKeyLastFour: '',
})

const whole = (value: unknown, most: number, usual: number) =>
  Number.isInteger(Number(value)) && Number(value) >= 1 && Number(value) <= most ? Number(value) : usual

/** A row of the backend as a record; what it lacks is as usual. */
export function normalizeAiProviderConfig(row: Partial<AiProviderRow>): AiProviderConfig {
  const usual = defaultAiProviderConfig(keyOf(row.provider))
  const hasApiKey = Boolean(row.has_api_key)
  return {
    ...usual,
    displayName: (row.display_name ?? usual.displayName).trim(),
    priority: whole(row.priority, Infinity, usual.priority),
    apiFormat: normalizeAiProtocol(row.api_format),
    baseUrl: (row.base_url ?? '').trim().replace(/\/+$/, ''),
    model: (row.model ?? '').trim(),
    enabled: Boolean(row.enabled),
    dailyUserLimit: whole(row.daily_user_limit, 200, usual.dailyUserLimit),
    hasApiKey,
    apiKeyLastFour: hasApiKey ? String(row.api_key_last_four ?? '').slice(-4) : '',
  }
}

// What was read last. It is the service's own and the same for every administrator, so it outlives an account.

const relays = new Map<string, AiProviderConfig>()
const budgets = new Map<string, AiBudgetRow>()

/** In the order in which they are asked. */
export const aiProviderConfigRows = () =>
  [...relays.values()].sort((one, other) => one.priority - other.priority || one.provider.localeCompare(other.provider))

export const aiProviderConfig = (provider: string) => relays.get(provider) ?? defaultAiProviderConfig(provider)

export function keepAiProviderConfig(config: AiProviderConfig) {
  relays.set(config.provider, config)
}

/** Takes over what the backend has, in place of everything. */
export function keepAiProviderConfigs(rows: readonly AiProviderRow[], budget: AiMoneyBudget | null) {
  relays.clear()
  budgets.clear()
  for (const config of rows.map(normalizeAiProviderConfig)) {
    if (isRelay(config.provider) && !relays.has(config.provider)) keepAiProviderConfig(config)
  }
  for (const row of budget?.configs ?? []) budgets.set(row.scope, row)
}

const UNPRICED = { monthly_limit: 0, input_price: 0, cached_input_price: null, output_price: 0, used: 0, price_confirmed: false }

/** The budget of a relay, or the overall one (`total`); none when it couldn't be read. */
export const aiBudget = (scope: string): AiBudgetRow | undefined =>
  budgets.get(scope) ?? (relays.get(scope)?.isDraft ? { scope, ...UNPRICED } : undefined)

/** Takes over one budget; others may be on their way. */
export function keepAiBudget(scope: string, { configs }: AiMoneyBudget) {
  const row = configs.find(config => config.scope === scope)
  if (row) budgets.set(scope, row)
}

/** The prices were for another address, protocol or model. Those of a draft are kept from now on, so that they can still be entered. */
export function doubtAiPrices(scope: string) {
  const row = aiBudget(scope)
  if (row) budgets.set(scope, { ...row, price_confirmed: false })
}

export const aiProviderLabel = (provider: string) => relays.get(keyOf(provider))?.displayName || usualName(provider) || '中转'
