import type { AiTokens } from '../_shared/ai-protocol.ts'
import { type Env, Refusal } from '../_shared/answers.ts'
import { procedure } from '../_shared/backend.ts'
import { ask, mostTokens, PATIENCE_MS, ProviderFault, type Question, type Relay, type Said } from './provider.ts'

export type Allowance = 'tokens' | 'distinctions' | 'translations' | 'stories'

/** One request of a person. The same one again is answered with what is settled, and counted once. */
export interface Operation {
  user: string
  id: string
  /** What makes another request with this id a different one. */
  content: unknown
  allowance?: Allowance
  /** After so many failures the id is spent. */
  mostAttempts?: number
  /** The relay to use; administrators only. */
  only?: string
  /** How long the answer may take, when that is less than usual. */
  patience?: number
}

/** What is asked of a model, and how its answer becomes the one that is kept. A refusal of the answer doesn't count as one. */
export interface Job<Answer> {
  question: Question
  read(said: Said, relay: { provider: string; model: string }): Answer
}

export interface Usage {
  input_tokens: number
  output_tokens: number
  total_tokens: number
  cached_input_tokens: number
}

export interface Settled<Answer> {
  answer: Answer
  usage: Usage
  quota: unknown
}

type Begun =
  | { state: 'begun' }
  | { state: 'settled'; answer: { answer: never; usage: Usage }; quota: unknown }
  | { state: 'running' | 'conflict' | 'exhausted' | 'limit'; quota: unknown }

/** A client that asks again while the first attempt still runs is kept waiting for so long. */
const WAIT_MS = 20_000
/** Overloaded providers are left alone for a while, in seconds. */
const PAUSE = '15'

const hex = (bytes: ArrayBuffer) => Array.from(new Uint8Array(bytes), byte => byte.toString(16).padStart(2, '0')).join('')
export const digest = async (value: unknown) => hex(await crypto.subtle.digest('SHA-256', new TextEncoder().encode(JSON.stringify(value))))

/** An id for requests that bring none: the same for the same content. */
export async function idOf(value: unknown) {
  const [, a, b, c, d, e] = /^(.{8})(.{4}).(.{3}).(.{3})(.{12})/.exec(await digest(value))!
  return `${a}-${b}-5${c}-8${d}-${e}`
}

const usageOf = ({ input, cached, output }: AiTokens): Usage => ({
  input_tokens: input,
  output_tokens: output,
  total_tokens: input + output,
  cached_input_tokens: cached,
})

const LIMITS: Record<Allowance, string> = {
  tokens: '今日剩余 AI 点数不足，请明天再试',
  distinctions: '今日辨析次数已用完，北京时间 00:00 重置',
  translations: '今日翻译次数已用完，北京时间 00:00 重置',
  stories: '今日故事篇数已用完，北京时间 00:00 重置',
}

const tokenParameters = (tokens: AiTokens | null) => ({
  p_input_tokens: tokens?.input ?? null,
  p_cached_tokens: tokens?.cached ?? null,
  p_output_tokens: tokens?.output ?? null,
})

/** Runs a job once for its operation. */
export async function settle<Answer>(
  env: Env,
  operation: Operation,
  job: Job<Answer>,
  onText?: (piece: string) => void,
): Promise<Settled<Answer>> {
  const which = { p_user_id: operation.user, p_id: operation.id }
  const input = mostTokens(job.question)
  const begun = await begin(env, operation, operation.allowance === 'tokens' ? input + job.question.maxTokens : 1)
  if (begun.state === 'settled') return { ...(begun.answer as { answer: Answer; usage: Usage }), quota: begun.quota }

  const finish = (answer: object | null, tokens: AiTokens | null) =>
    procedure(env, 'finish_ai_operation', { ...which, p_answer: answer, ...tokenParameters(tokens) })
  let tokens: AiTokens | null = { input: 0, cached: 0, output: 0 }
  try {
    const { said, relay } = await askRelays(env, operation, job.question, input, onText)
    tokens = said.tokens
    const usage = usageOf(tokens)
    const answer = job.read(said, relay)
    return { answer, usage, quota: await finish({ answer, usage }, tokens) }
  } catch (fault) {
    if (fault instanceof ProviderFault) tokens = fault.tokens
    const quota = await finish(null, tokens).catch(() => undefined)
    if (!(fault instanceof Refusal)) throw fault
    throw new Refusal(fault.status, fault.message, fault.code, { ...fault.data, ...(tokens?.input && { usage: usageOf(tokens) }), quota })
  }
}

async function begin(env: Env, operation: Operation, amount: number): Promise<Extract<Begun, { state: 'begun' | 'settled' }>> {
  const parameters = {
    p_user_id: operation.user,
    p_id: operation.id,
    p_fingerprint: await digest(operation.content),
    p_allowance: operation.allowance ?? null,
    p_amount: amount,
    p_most_attempts: operation.mostAttempts ?? null,
  }
  for (const since = Date.now(); ; await new Promise(done => setTimeout(done, 1000))) {
    const begun = await procedure<Begun>(env, 'begin_ai_operation', parameters)
    if (begun.state === 'begun' || begun.state === 'settled') return begun
    const { state, quota } = begun
    if (state === 'conflict') throw new Refusal(409, '请求标识已用于其他内容，请重新发起', 'OPERATION_CONFLICT', { quota })
    if (state === 'exhausted') throw new Refusal(429, '这次请求多次失败，请重新发起', 'RETRY_LIMIT', { quota })
    if (state === 'limit') throw new Refusal(429, LIMITS[operation.allowance!], 'DAILY_LIMIT', { quota })
    if (Date.now() - since > WAIT_MS) throw new Refusal(425, '上一次请求仍在处理，请稍后继续', 'SETTLEMENT_PENDING', { quota })
  }
}

/** The relays in their order, until one answers. */
async function askRelays(env: Env, operation: Operation, question: Question, input: number, onText?: (piece: string) => void) {
  const { user, id, only, patience: most = PATIENCE_MS } = operation
  const which = { p_user_id: user, p_id: id }
  const patience = Math.min(Number(env.AI_PATIENCE_MS) || PATIENCE_MS, most)
  const started = Date.now()
  const tried: string[] = []
  let spoken = false
  let worst: ProviderFault | null = null
  const speak =
    onText &&
    ((piece: string) => {
      spoken = true
      onText(piece)
    })
  for (;;) {
    const parameters = { ...which, p_input_tokens: input, p_output_tokens: question.maxTokens, p_tried: tried, p_only: only ?? null }
    const relay = await procedure<Relay | { reason: 'budget' | 'none' }>(env, 'take_ai_relay', parameters)
    if ('reason' in relay) throw worst ? final(worst, only) : unavailable(relay.reason, only)
    try {
      const maxTokens = relay.max_tokens ?? question.maxTokens
      const said = await ask(relay, { ...question, maxTokens }, patience - (Date.now() - started), speak)
      if (said.end === 'length' && relay.max_tokens && !spoken) throw overBudget(only, said.tokens)
      return { said, relay }
    } catch (fault) {
      if (!(fault instanceof ProviderFault)) throw fault
      console.error('ai-gateway', relay.provider, fault.code)
      if (worst?.code !== 'PROVIDER_OVERLOADED') worst = fault
      await procedure(env, 'settle_ai_relay', { ...which, ...tokenParameters(fault.tokens) })
      if (!fault.elsewhere || spoken || Date.now() - started > patience / 2) throw final(fault, only)
      tried.push(relay.provider)
    }
  }
}

/** Only when no provider has room, the whole service asks for a pause; not when a single one was to be asked. */
const final = (fault: ProviderFault, only?: string) =>
  fault.code === 'PROVIDER_OVERLOADED' && !only ? new Refusal(503, fault.message, fault.code, { retryAfter: PAUSE }) : fault

/** Whoever tests a single provider is the one who sets the budgets. */
const overBudget = (only?: string, tokens?: AiTokens) =>
  new ProviderFault(429, 'MONTHLY_LIMIT', `本月 AI 预算不足，请${only ? '提高“中转上限”或“月度总预算”' : '联系管理员'}`, { tokens })

function unavailable(reason: 'budget' | 'none', only?: string) {
  if (reason === 'budget') return overBudget(only)
  if (only) return new Refusal(409, '接口尚未就绪，请启用并保存密钥和单价后再测试', 'AI_NOT_CONFIGURED')
  return new Refusal(503, 'AI 服务尚未配置，请联系管理员', 'AI_NOT_CONFIGURED')
}
