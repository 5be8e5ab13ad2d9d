import { AppError } from '../../cloud/errors.ts'
import { failureText } from '../../core/failure.ts'
import { change } from '../../engine/change.ts'
import { clone } from '../../engine/clone.ts'
import { isRecord } from '../../engine/loose.ts'
import { checkpoint, checkpointEnd } from '../conversations/checkpoints.ts'
import { assertRunning, isCurrent, publish } from '../conversations/in-memory.ts'
import type { CallReceipt, TaskStep } from '../conversations/parts.ts'
import { addReceipt, addStep, askUser, countCorrections, countWrite, report, say, type TaskRun, workOn } from '../conversations/run.ts'
import { replyText } from '../conversations/texts.ts'
import { onlyGiven, safeData, validate } from '../tools/schema.ts'
import { type Choice, isWaiting, type Tool, type ToolContext, type ToolResult } from '../tools/tool.ts'
import { failureCode } from './failures.ts'
import { PREPARATION_TOOLS, SHOW_CONVERSATION } from './patterns.ts'
import { definitions } from './planner.ts'
import { addOutputs, changedSomething, correctable, doneText, receiptsOf, trackOutcome } from './results.ts'

/**
 * Every call has a receipt, which is kept before the call begins. Its operation id goes to the tool at each attempt: what was done already is
 * recognised, after a lost answer as well as after a closed page.
 */

const MOST_CORRECTIONS = 3

const conflict = (message: string) => new AppError(message, { code: 'ASSISTANT_CALL_CONFLICT' })

// From proposals to receipts

/** Is the call about to be made one that was made before? */
function isRepeated(run: TaskRun, known: CallReceipt, tool: Tool | undefined, readOnly: boolean, preserved: boolean): boolean {
  // Its answer was lost, or it waits for the user: the same operation goes on.
  if (known.status !== 'completed') return known.attempted === true
  const sameTurn = known.userTurn === run.userTurn
  if (readOnly) return sameTurn && tool?.name === SHOW_CONVERSATION
  return (run.editedTurn && preserved) || (sameTurn && known.completedMutationVersion === run.mutationVersion)
}

/** The receipts of the proposed calls, new ones or those of the same calls. */
export function prepareCalls(run: TaskRun, proposed: readonly unknown[]): CallReceipt[] {
  const tools = definitions(run)
  const modelIds = new Set<string>()
  return proposed.map((call, at) => {
    if (!isRecord(call) || typeof call.name !== 'string' || !isRecord(call.arguments ?? {})) {
      throw new AppError('AI 返回的操作参数无效', { code: 'INVALID_ASSISTANT_PLAN' })
    }
    const { name } = call
    const named = String(call.id ?? '') || String(at)
    // Some models give all calls of a step the same id.
    const modelId = modelIds.has(named) ? `${named}-${at}` : named
    modelIds.add(modelId)

    const id = `${run.userTurn}:${run.planCount}:${modelId}`
    const tool = tools.find(tool => tool.name === name)
    const args = onlyGiven(clone(call.arguments ?? {}), tool?.inputSchema) as Record<string, unknown>
    const readOnly = tool?.readOnly(args) ?? false
    const preserved = tool?.preserveOnEdit(args) ?? false
    const fingerprint = JSON.stringify({ name, arguments: args })
    const registered = run.receipts.get(id)
    if (registered && registered.fingerprint !== fingerprint) throw conflict('AI 操作编号冲突，请重新发起任务')
    const known =
      registered ??
      receiptsOf(run).find(receipt => receipt.fingerprint === fingerprint && isRepeated(run, receipt, tool, readOnly, preserved))
    if (known) {
      if (known.status !== 'completed') known.userTurn = run.userTurn
      else if (run.editedTurn) known.reusedInUserTurn = run.userTurn
      addReceipt(run, id, known)
      return known
    }
    const receipt: CallReceipt = {
      id,
      modelId,
      name,
      arguments: args,
      fingerprint,
      readOnly,
      operationId: crypto.randomUUID(),
      status: 'pending',
      userTurn: run.userTurn,
    }
    addReceipt(run, id, receipt)
    return receipt
  })
}

/** A moment as the model has to speak of it: in China, where it may be the next day already, and without its fractions. */
const readable = (value: unknown) =>
  JSON.parse(JSON.stringify(value), (name, field) =>
    /(?:_at|At)$/.test(name) && (typeof field === 'number' ? field > 1e12 : /^\d{4}-\d\d-\d\dT/.test(field))
      ? new Date(field).toLocaleString('sv-SE', { timeZone: 'Asia/Shanghai' }).slice(0, 16)
      : field,
  )

/** Tells the planner what came of a call. */
export function appendReceipt(run: TaskRun, { id, name, operationId }: CallReceipt, result: ToolResult) {
  report(run, { id, name, operationId, result: readable(safeData(result.modelResult ?? result)) })
}

// Reading the same again and again

/** Controls have new references in every look at the page. */
const comparable = (result: unknown) =>
  JSON.stringify(result, (name, value) => (name === 'ref' || name === 'visibleMessageId' ? undefined : value))

function checkRepeatedReading(run: TaskRun, { name, fingerprint, readOnly }: CallReceipt) {
  if (!readOnly && name !== 'open_page') return
  let seen: string[] = []
  for (const { receipt, content } of run.messages) {
    if (!receipt) continue
    const { id, result } = JSON.parse(content).toolResult
    const call = run.receipts.get(id)
    if (call?.userTurn !== run.userTurn || call.status !== 'completed') continue
    if (!call.readOnly && call.name !== 'open_page' && call.name !== 'open_wordbook') seen = []
    else if (call.fingerprint === fingerprint) seen.push(comparable(result))
  }
  if (seen.length < 3 || seen.at(-1) !== seen.at(-2)) return
  throw new AppError('没有新的查询结果，已停止重复查询。请补充具体目标后继续', { code: 'ASSISTANT_NO_PROGRESS' })
}

// Running one

/** Shows a result in the chat, once. The text isn't kept with the result as well, and the planner only learns that it is there. */
function presented(run: TaskRun, receipt: CallReceipt, { presentation, ...result }: ToolResult): ToolResult {
  const text = replyText(presentation?.text).trim()
  if (text && !receipt.presentationMessageId) {
    const shown = receiptsOf(run)
      .filter(({ name, userTurn }) => name === receipt.name && userTurn === receipt.userTurn)
      .map(({ presentationMessageId }) => run.chat.find(({ id }) => id === presentationMessageId))
      .find(message => message?.content === text)
    const answers = presentation?.answers
    receipt.presentationMessageId = (shown ?? say(run, 'assistant', text, { shown: answers ? { answers } : {} }))?.id
  }
  const visibleMessageId = receipt.presentationMessageId
  const presentationDelivered = Boolean(visibleMessageId)
  if (!isRecord(result.modelResult)) return { ...result, presentationDelivered }
  return { ...result, modelResult: { ...result.modelResult, presentationDelivered, ...(visibleMessageId && { visibleMessageId }) } }
}

/** Tells the user what was done, once. A direct command has words of its own. */
function tellDone(run: TaskRun, receipt: CallReceipt, tool: Tool | undefined) {
  const { result, readOnly, directCommand, name, lineId, presentationMessageId } = receipt
  if (!tool || !changedSomething(result) || readOnly || directCommand || presentationMessageId || PREPARATION_TOOLS.includes(name)) return
  if (run.chat.some(({ id }) => id === lineId)) return
  receipt.lineId = say(run, 'assistant', doneText(tool, result!), { receipt: true })?.id
}

function failureOf({ error, code, message, recoverable }: ToolResult): AppError {
  return new AppError(error?.message || message || '操作失败，请重试', {
    code: error?.code || String(code ?? 'ASSISTANT_TOOL_FAILED'),
    details: error?.details,
    recoverable,
  })
}

function choicesOf({ options, error, details }: ToolResult): Choice[] {
  const offered = options ?? error?.details?.candidates ?? (isRecord(details) ? details.candidates : undefined)
  if (!Array.isArray(offered)) return []
  return offered.filter(isRecord).flatMap(({ id, label, value, name, display_name, email }) => {
    const person = [display_name || name, email].filter(Boolean).join(' · ')
    const choice = { label: String(label || person || value || id || ''), value: String(value || id || label || '') }
    return choice.label && choice.value ? [choice] : []
  })
}

function stepOf(run: TaskRun, { id, name }: CallReceipt, tool: Tool | undefined): TaskStep {
  const known = run.steps.find(step => step.id === id)
  if (known) return change(known, { status: 'running', error: '' })
  const title = tool?.title || tool?.description || name
  const step: TaskStep = { id, name, title, status: 'running', startedAt: Date.now(), summary: '', error: '' }
  addStep(run, step)
  return step
}

/** What the planner knows besides the chat: the articles and files that were read, and what it says itself beside its calls. */
function textsKnown({ messages, receipts }: TaskRun): string[] {
  const proposal = messages.findLast(({ callIds }) => callIds?.length)
  const read = [...receipts.values()].flatMap(({ result }) => [result?.content, result?.translation])
  return [...read, proposal && JSON.parse(proposal.content).message].filter(text => typeof text === 'string')
}

const contextOf = (run: TaskRun, { operationId, id }: CallReceipt): ToolContext => {
  const { signal } = run.controller
  const last = run.chat.findLast(({ role }) => role === 'user')
  return {
    identity: run.identity,
    operationId,
    callId: id,
    taskId: run.id,
    userTurn: run.userTurn,
    signal,
    attachments: run.attachments,
    chat: [...run.chat.map(({ content }) => content), ...textsKnown(run)],
    said: run.chat.flatMap(({ role, content, chosen }) => (role === 'user' && !chosen ? content : [])),
    ...(last?.chosen && { pressed: last.content }),
    isCurrent: () => !signal.aborted && isCurrent(run),
  }
}

async function resultOf(run: TaskRun, receipt: CallReceipt, tool: Tool | undefined): Promise<ToolResult> {
  if (!tool) throw new AppError('当前账号没有此操作权限，或操作暂不可用', { code: 'ASSISTANT_TOOL_UNAVAILABLE' })
  validate(receipt.arguments, tool.inputSchema)
  receipt.attempted = true
  await checkpoint(run)
  assertRunning(run)
  const result = (await tool.execute(clone(receipt.arguments), contextOf(run, receipt))) ?? {}
  assertRunning(run)
  if (!isWaiting(result) && (result.ok === false || result.isError === true)) throw failureOf(result)
  return safeData(result)
}

/** Notes a failure. True: the planner may try the call in another way. */
function handedBack(run: TaskRun, receipt: CallReceipt, step: TaskStep, failure: unknown): boolean {
  const stopped = run.controller.signal.aborted
  const message = failureText(failure, '操作失败')
  change(step, stopped ? { status: 'cancelled', error: '' } : { status: 'error', error: message })
  publish(run)
  if (receipt.directCommand || stopped || !correctable(failure) || run.correctionCount >= MOST_CORRECTIONS) return false
  countCorrections(run, { succeeded: false })
  receipt.status = 'failed'
  receipt.failedMutationVersion = run.mutationVersion
  receipt.attempted = false
  const error = { code: failureCode(failure), message, details: (failure as AppError).details ?? null }
  const advice = '此操作未成功。依据错误修正参数或查询真实资料后继续，不要声称已完成。'
  appendReceipt(run, receipt, { ok: false, recoverable: true, error: error as ToolResult['error'], message: advice })
  return true
}

const toolOf = (run: TaskRun, call: CallReceipt) => definitions(run).find(({ name }) => name === call.name)

/** Runs a call, unless it is done. `waiting`: the user has to answer first. `replan`: the planner has to look at the failure. */
export async function execute(run: TaskRun, receipt: CallReceipt): Promise<'waiting' | 'replan' | 'done'> {
  assertRunning(run)
  checkRepeatedReading(run, receipt)
  const tool = toolOf(run, receipt)
  if (receipt.status === 'completed') {
    appendReceipt(run, receipt, receipt.result ?? {})
    tellDone(run, receipt, tool)
    return 'done'
  }
  const step = stepOf(run, receipt, tool)
  workOn(run, 'running')
  publish(run)

  let result: ToolResult
  try {
    result = await resultOf(run, receipt, tool)
  } catch (failure) {
    if (!isCurrent(run) || !handedBack(run, receipt, step, failure)) throw failure
    await checkpoint(run)
    return 'replan'
  }

  const waiting = isWaiting(result)
  if (tool?.presentResult && !waiting) result = presented(run, receipt, result)
  receipt.result = result
  receipt.status = step.status = waiting ? 'waiting' : 'completed'
  if (!waiting && !receipt.readOnly) receipt.completedMutationVersion = countWrite(run)
  if (!PREPARATION_TOOLS.includes(receipt.name)) countCorrections(run, { succeeded: true })
  step.finishedAt = Date.now()
  step.summary = result.summary || result.message || result.question || '已完成'
  appendReceipt(run, receipt, result)
  addOutputs(run, result)
  trackOutcome(run, receipt, result)
  if (waiting) {
    const left = run.pendingCalls.slice(1).flatMap(call => (call.readOnly ? [] : (toolOf(run, call)?.title ?? [])))
    askUser(run, result.question || result.message, choicesOf(result))
    // Whoever says no to one thing may still wait for the next.
    say(run, 'assistant', replyText(run.question) + (left.length ? `\n还没有做：${left.join('、')}` : ''))
  } else tellDone(run, receipt, tool)
  publish(run)
  await (waiting ? checkpointEnd(run) : checkpoint(run))
  assertRunning(run)
  return waiting ? 'waiting' : 'done'
}
