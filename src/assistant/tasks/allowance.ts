import type { AssistantQuota } from '../../cloud/ai/ai.ts'
import { AppError } from '../../cloud/errors.ts'
import { isRecord, type Loose } from '../../engine/loose.ts'
import { foreground, isCurrent, liveRun, publish } from '../conversations/in-memory.ts'
import type { TokenUsage } from '../conversations/parts.ts'
import { addTokens, setQuota, type TaskRun } from '../conversations/run.ts'
import { safeData } from '../tools/schema.ts'

/** What the model's answers cost. An instruction doesn't use up the day by itself: the user is asked before it goes on. */

/** A tenth of a usual day. When less than four times that is left, a quarter of it. */
const MUCH = 100_000
/** What a few steps take. */
const LITTLE = 20_000

/** Its name keeps replies of the model from taking the place of the question. */
export const MUCH_USED = 'ASSISTANT_BUDGET_ASKED'

/** Asked before every request that costs something. Whoever goes on has agreed to as much again. */
export function assertAgreed({ usage, agreedTokens, quota }: Pick<TaskRun, 'usage' | 'agreedTokens' | 'quota'>) {
  const used = usage.totalTokens - agreedTokens
  const left = quota?.remaining_points ?? Number.POSITIVE_INFINITY
  if (used < Math.max(LITTLE, Math.min(MUCH, (left + used) / 4))) return
  const points = (amount: number) => `${amount.toLocaleString('en-US')} 点`
  const rest = Number.isFinite(left) ? `，今天还剩 ${points(left)}` : ''
  throw new AppError(`做到这里用了 ${points(used)}${rest}。要接着做吗？`, { code: MUCH_USED })
}

// What requests have taken

const amount = (...values: unknown[]) => {
  const given = values.find(value => value !== undefined && value !== null)
  return Math.max(0, Number(given ?? 0) || 0)
}

/** Tokens, in whichever way a provider tells of them. */
function tokensOf(usage: Loose): TokenUsage {
  const inputTokens = amount(usage.input_tokens, usage.inputTokens, usage.prompt_tokens)
  const outputTokens = amount(usage.output_tokens, usage.outputTokens, usage.completion_tokens)
  const sum = { inputTokens, outputTokens, totalTokens: amount(usage.total_tokens, usage.totalTokens, inputTokens + outputTokens) }
  if (usage.cache_reported !== true && !('cached_input_tokens' in usage) && !('cachedInputTokens' in usage)) return sum
  const cachedInputTokens = Math.min(inputTokens, amount(usage.cached_input_tokens, usage.cachedInputTokens))
  const uncached = amount(usage.uncached_input_tokens, usage.uncachedInputTokens, inputTokens - cachedInputTokens)
  return { ...sum, cachedInputTokens, uncachedInputTokens: uncached }
}

type Account = Pick<TaskRun, 'usage' | 'usageOperations' | 'quota' | 'quotaUpdatedAt'>

export function takeQuota(run: Account, quota: unknown) {
  if (isRecord(quota)) setQuota(run, safeData(quota) as unknown as AssistantQuota)
}

/** Counts what a request took, once for each operation. */
export function addUsage(run: Account, reported: object | undefined, quota: unknown, operationId?: string | null) {
  if (operationId && run.usageOperations.has(operationId)) return
  addTokens(run, tokensOf((reported ?? {}) as Loose), operationId)
  takeQuota(run, quota)
}

/** What a failed request took all the same. */
export function addFailedUsage(run: Account, failure: unknown, operationId: string | null) {
  const { usage, quota, data } = (failure ?? {}) as AppError & {
    usage?: object
    quota?: unknown
    data?: { usage?: object; quota?: unknown }
  }
  const spent = usage ?? data?.usage
  if (spent) addUsage(run, spent, quota ?? data?.quota, operationId)
}

/** Counts what a tool had the model write. */
export function recordUsage(
  usage: object | undefined,
  quota: unknown,
  { taskId, operationId }: { taskId: string; operationId: string },
): boolean {
  const run = liveRun(taskId) ?? foreground()
  if (!run || run.controller.signal.aborted || !isCurrent(run)) return false
  addUsage(run, usage, quota, operationId)
  publish(run)
  return true
}
