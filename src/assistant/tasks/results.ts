import type { AssistantQuota } from '../../cloud/ai/ai.ts'
import type { AppError } from '../../cloud/errors.ts'
import { isRecord, type Loose } from '../../engine/loose.ts'
import { isUuid } from '../../engine/uuid.ts'
import type { CallReceipt, TaskRun } from '../conversations/run.ts'
import { replyText } from '../conversations/texts.ts'
import { safeData } from '../tools/schema.ts'
import type { ResultLink, Tool, ToolResult } from '../tools/tool.ts'
import { failureCode, replyBlocked } from './failures.ts'
import { asksForChange, claimsChange, PREPARATION_TOOLS } from './patterns.ts'

/** What the result of a call proves, and what of it the conversation keeps. */

const PROOFS = ['saved', 'assigned', 'exported', 'deleted', 'completed', 'cancelled', 'archived']

/** Was something really done? A request that was sent, or a page that was opened, proves nothing. */
export function authority(result: ToolResult | undefined): boolean {
  if (!result) return false
  if (result.verified === true || result.goalCompleted === true) return true
  if (result.submitted === true && result.completed !== true) return false
  return PROOFS.some(name => result[name] === true) || (Array.isArray(result.assignments) && result.assignments.length > 0)
}

export const receiptsOf = ({ receipts }: Pick<TaskRun, 'receipts'>) => [...new Set(receipts.values())]

const callsOf = (run: Pick<TaskRun, 'receipts' | 'userTurn'>) =>
  receiptsOf(run).filter(({ userTurn, reusedInUserTurn }) => userTurn === run.userTurn || reusedInUserTurn === run.userTurn)

/** What was really done for this instruction. */
export const evidenceOf = (run: Pick<TaskRun, 'receipts' | 'userTurn'>) =>
  callsOf(run).filter(({ status, result }) => status === 'completed' && authority(result))

type Spoken = Pick<TaskRun, 'receipts' | 'userTurn' | 'chat'>
const wantsChange = ({ chat }: Spoken) => asksForChange(chat.findLast(({ role }) => role === 'user')?.content ?? '')

/** Does the model speak of something as done that wasn't? What was done for an earlier instruction may be spoken of. */
export function claimsTooMuch(run: Spoken, text: string): boolean {
  if (!claimsChange(text) || evidenceOf(run).some(({ readOnly }) => !readOnly)) return false
  return wantsChange(run) || !receiptsOf(run).some(({ lineId }) => lineId)
}

/** Is the answer no more than words, though something was to be done, or is said to be? */
export function isOnlyWords(run: Spoken, text: string): boolean {
  const tried = callsOf(run).some(
    ({ name, readOnly, attempted, status }) => !readOnly && !PREPARATION_TOOLS.includes(name) && (attempted || status === 'completed'),
  )
  return !tried && (wantsChange(run) || claimsTooMuch(run, text))
}

const VERBS = { deleted: '已删除', assigned: '已布置', exported: '已导出', archived: '已归档', cancelled: '已取消', saved: '已保存' }

/** What a call has done, in the application's own words. */
export function doneText({ title }: Pick<Tool, 'title'>, result: ToolResult): string {
  const said = replyText(result.summary).trim()
  if (said) return said
  const verb = Object.entries(VERBS).find(([name]) => result[name] === true)?.[1] ?? '已完成'
  const name = String(titleOf(result) ?? '').trim()
  return `${title}${name && !isUuid(name) ? `“${name}”` : ''}：${verb}`
}

const CORRECTABLE = `INVALID_TOOL_ARGUMENTS INVALID_INPUT INVALID_ARGUMENT INVALID_ARGUMENTS INVALID_PARAMETER INVALID_DOCUMENT
  CAPABILITY_UNAVAILABLE ASSISTANT_GENERATION_INVALID GENERATION_INVALID GENERATION_SOURCE_MISMATCH GENERATION_EMPTY
  SOURCE_COLUMNS_REQUIRED SOURCE_SIZE_LIMIT CONTENT_NOT_FOUND WORDBOOK_READ_DENIED DRAFT_NOT_FOUND ASSISTANT_UI_STALE
  ASSISTANT_UI_ACTION ASSISTANT_UI_UNAVAILABLE WORD_COUNT_MISMATCH`.split(/\s+/)

/** May the planner try again with other arguments? */
export function correctable(failure: unknown): boolean {
  const code = failureCode(failure)
  if (replyBlocked(failure) && code !== 'WORDBOOK_READ_DENIED') return false
  const { recoverable, data } = (failure ?? {}) as { recoverable?: boolean; data?: { recoverable?: boolean } }
  return recoverable === true || data?.recoverable === true || CORRECTABLE.includes(code)
}

// Buttons

const LINK_LABELS: Record<string, string> = { 'article-detail': '查看文章', 'favorite-wordbook': '查看收藏词本' }

function titleOf({ title, book, wordbook }: ToolResult): unknown {
  const [shelf, own] = [book, wordbook].map(value => (isRecord(value) ? value : {}))
  const revision = isRecord(own.revision) ? own.revision : {}
  return title ?? shelf.title ?? shelf.name ?? own.title ?? revision.title_snapshot
}

/** Adds the result's links to the conversation, one for each place, under the newest name that a person can read. */
export function addOutputs(run: Pick<TaskRun, 'outputs'>, result: ToolResult) {
  for (const { label, route, params = {} } of Array.isArray(result.links) ? (result.links as ResultLink[]) : []) {
    if (typeof label !== 'string' || typeof route !== 'string') continue
    const fallback = LINK_LABELS[route] ?? '查看词书'
    const named = [label.trim(), String(titleOf(result) ?? '').trim(), fallback].find(name => name && !isUuid(name))!
    const link = safeData({ label: named, route, params })
    const place = (output: ResultLink) => JSON.stringify([output.route, output.params])
    const known = run.outputs.findIndex(output => place(output) === place(link))
    run.outputs.splice(known < 0 ? run.outputs.length : known, 1, link)
  }
}

// What the planner hears

/** Adds a result to what the planner knows. It is data, marked as such, never the user's words. */
export function report(run: Pick<TaskRun, 'messages'>, toolResult: { id?: string; name: string; operationId?: string; result: unknown }) {
  run.messages.push({ role: 'user', receipt: true, content: JSON.stringify({ toolResult }) })
}

/** Remembers whether something still waits for its confirmation. */
export function trackOutcome(
  run: Pick<TaskRun, 'messages' | 'requiresAction' | 'verificationPending'>,
  { id, name }: Pick<CallReceipt, 'id' | 'name'>,
  result: ToolResult,
) {
  const { submitted, completed, requiresVerification, opened, goalCompleted, verified } = result
  if ((submitted === true && completed !== true) || requiresVerification === true) run.verificationPending = true
  if (opened === true && goalCompleted !== true && verified !== true && run.requiresAction) run.verificationPending = true
  if (authority(result)) run.verificationPending = false
  if (name !== 'inspect_ui' || verified === true || !run.verificationPending) return
  const message = '当前界面快照可供核对，但没有权威保存回执。请核对实际状态后返回可验证的完成依据，不能把提交/打开当作保存成功。'
  report(run, { id, name, result: { verificationNeeded: true, message } })
}

// Tokens

const amount = (...values: unknown[]) => {
  const given = values.find(value => value !== undefined && value !== null)
  return Math.max(0, Number(given ?? 0) || 0)
}

type Account = Pick<TaskRun, 'usage' | 'usageOperations' | 'quota' | 'quotaUpdatedAt'>

export function takeQuota(run: Account, quota: unknown) {
  if (!isRecord(quota)) return
  run.quota = safeData(quota) as unknown as AssistantQuota
  run.quotaUpdatedAt = Date.now()
}

/** Counts what a request took, once for each operation. */
export function addUsage(run: Account, reported: object | undefined, quota: unknown, operationId?: string | null) {
  if (operationId) {
    if (run.usageOperations.has(operationId)) return
    run.usageOperations.add(operationId)
  }
  const usage = (reported ?? {}) as Loose
  const input = amount(usage.input_tokens, usage.inputTokens, usage.prompt_tokens)
  const output = amount(usage.output_tokens, usage.outputTokens, usage.completion_tokens)
  const sum = run.usage
  sum.inputTokens += input
  sum.outputTokens += output
  sum.totalTokens += amount(usage.total_tokens, usage.totalTokens, input + output)
  if (usage.cache_reported === true || 'cached_input_tokens' in usage || 'cachedInputTokens' in usage) {
    const cached = Math.min(input, amount(usage.cached_input_tokens, usage.cachedInputTokens))
    sum.cachedInputTokens = (sum.cachedInputTokens ?? 0) + cached
    sum.uncachedInputTokens =
      (sum.uncachedInputTokens ?? 0) + amount(usage.uncached_input_tokens, usage.uncachedInputTokens, input - cached)
  }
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
