import { isRecord } from '../../engine/loose.ts'
import { isUuid } from '../../engine/uuid.ts'
import type { CallReceipt } from '../conversations/parts.ts'
import { addOutput, countRecheck, expectProof, report, type TaskRun } from '../conversations/run.ts'
import { replyText } from '../conversations/texts.ts'
import { safeData } from '../tools/schema.ts'
import type { ResultLink, Tool, ToolResult } from '../tools/tool.ts'
import { failureCode, replyBlocked } from './failures.ts'
import { PREPARATION_TOOLS } from './patterns.ts'

/** What the result of a call proves, and what of it the conversation keeps. */

const PROOFS = ['saved', 'assigned', 'exported', 'deleted', 'completed', 'cancelled', 'archived']

/** Was something really done? A request that was sent, or a page that was opened, proves nothing. */
export function authority(result: ToolResult | undefined): boolean {
  if (!result) return false
  if (result.verified === true || result.goalCompleted === true) return true
  if (result.submitted === true && result.completed !== true) return false
  return PROOFS.some(name => result[name] === true) || (Array.isArray(result.assignments) && result.assignments.length > 0)
}

/** The same, and not only that there was nothing to do: what then is to be said, the planner knows. */
export const changedSomething = (result: ToolResult | undefined) => authority(result) && result?.saved !== false

export const receiptsOf = ({ receipts }: Pick<TaskRun, 'receipts'>) => [...new Set(receipts.values())]

/** The calls that were made for this instruction, or whose results it has taken over. */
export const callsOf = (run: Pick<TaskRun, 'receipts' | 'userTurn'>) =>
  receiptsOf(run).filter(({ userTurn, reusedInUserTurn }) => userTurn === run.userTurn || reusedInUserTurn === run.userTurn)

/** What was really done for this instruction. */
export const evidenceOf = (run: Pick<TaskRun, 'receipts' | 'userTurn'>) =>
  callsOf(run).filter(({ status, result }) => status === 'completed' && authority(result))

/** Was a change tried for this instruction? Then its receipt tells what came of it. */
export const triedChange = (run: Pick<TaskRun, 'receipts' | 'userTurn'>) =>
  callsOf(run).some(
    ({ name, readOnly, attempted, status }) => !readOnly && !PREPARATION_TOOLS.includes(name) && (attempted || status === 'completed'),
  )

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
    addOutput(run, safeData({ label: named, route, params }))
  }
}

// What the planner hears

const COMPLETION_CHECK =
  '请按已有真实回执核验操作结果；打开页面或提交请求不代表保存完成。没有回执的就是没有做：用户要在应用里做的，现在就调用工具；不是要做什么、或本来就是这样的，requiresAction和claims返回false，把刚才的答复原样再给一次，用户还没有看到它。有操作失败而不必再做的，done返回false，说明情况。若需要本人输入请明确返回等待状态。'

/** Has the planner look again at an answer that nothing proves. */
export function recheck(run: TaskRun) {
  countRecheck(run)
  const verifiedReceipts = evidenceOf(run).map(({ id, operationId, name, result }) => ({
    callId: id,
    operationId,
    tool: name,
    objectId: result?.wordbookId ?? result?.articleId ?? result?.id ?? null,
  }))
  const result = { ok: false, code: 'COMPLETION_EVIDENCE_REQUIRED', message: COMPLETION_CHECK, verifiedReceipts }
  report(run, { name: 'completion_check', result })
}

/** Remembers whether something still waits for its confirmation. */
export function trackOutcome(
  run: Pick<TaskRun, 'messages' | 'requiresAction' | 'verificationPending'>,
  { id, name }: Pick<CallReceipt, 'id' | 'name'>,
  result: ToolResult,
) {
  const { submitted, completed, requiresVerification, opened, goalCompleted, verified } = result
  if ((submitted === true && completed !== true) || requiresVerification === true) expectProof(run, true)
  if (opened === true && goalCompleted !== true && verified !== true && run.requiresAction) expectProof(run, true)
  if (authority(result)) expectProof(run, false)
  if (name !== 'inspect_ui' || verified === true || !run.verificationPending) return
  const message = '当前界面快照可供核对，但没有权威保存回执。请核对实际状态后返回可验证的完成依据，不能把提交/打开当作保存成功。'
  report(run, { id, name, result: { verificationNeeded: true, message } })
}
