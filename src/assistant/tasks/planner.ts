import { type AssistantStepAnswer, type AssistantStepInput, assistantStep } from '../../cloud/ai/ai.ts'
import { AppError } from '../../cloud/errors.ts'
import { clone } from '../../engine/clone.ts'
import { isRecord } from '../../engine/loose.ts'
import { checkpoint } from '../conversations/checkpoints.ts'
import { assertRunning, publish } from '../conversations/in-memory.ts'
import type { DirectCall } from '../conversations/parts.ts'
import { acceptPlan, beginPlan, countUselessPlan, settlePlan, type TaskRun, tellPlanner, workOn } from '../conversations/run.ts'
import { appFeatures } from '../tools/application/features.ts'
import { presentState } from '../tools/application/present.ts'
import { object, safeData } from '../tools/schema.ts'
import { getWordErrorHistory } from '../tools/studying/learning-data.ts'
import { getTeacherDashboard } from '../tools/teaching/assignments.ts'
import type { Tool } from '../tools/tool.ts'
import { tools } from '../tools/tools.ts'
import { addFailedUsage, addUsage } from './allowance.ts'
import { failureCode } from './failures.ts'
import { directCommand, harderGrammarCommand, SHOW_CONVERSATION } from './patterns.ts'
import { plannerMessages } from './planner-messages.ts'

/** One step of planning: what the model is offered, and what it proposes. */

// The tools of a conversation

/** The engine's own, which needs no frame. */
function showConversation({ chat }: TaskRun): Tool {
  async function work() {
    const text = chat.map(({ role, content }) => `【${role === 'user' ? '用户' : '助手'}】${content}`).join('\n\n')
    return {
      presentation: { text },
      modelResult: { messageCount: chat.length, source: 'visible-conversation', includesInternalMessages: false },
    }
  }
  return {
    name: SHOW_CONVERSATION,
    title: '显示对话原文',
    description: '本机展示当前窗口真实用户/助手消息，不含内部记录，无需重写。',
    inputSchema: object({}),
    presentResult: true,
    stages: [],
    isOpen: () => true,
    accountData: () => false,
    readOnly: () => true,
    preserveOnEdit: () => false,
    work,
    execute: work,
  }
}

/**
 * All that the account can have done here. Every step tells the model of all of it, in the same words: nobody can guess from an instruction which
 * tools it will take, a model that has to ask for one costs a request more, and providers charge little for a beginning that they know.
 */
export function definitions(run: TaskRun): Tool[] {
  assertRunning(run)
  return [...tools.filter(tool => tool.isOpen()), showConversation(run)]
}

const descriptor = ({ name, description, inputSchema, stages }: Tool) => ({
  name,
  description: description + (stages.length ? `软件固定流程：${stages.join('→')}。` : ''),
  inputSchema,
})

// What it proposes

export interface Proposal {
  message: string
  toolCalls: unknown[]
  done: boolean
  claims?: boolean
  completeAfterTools?: true
  requiresAction?: boolean
}

const invalidPlan = (message: string) => new AppError(message, { code: 'INVALID_ASSISTANT_PLAN' })

export function parseProposal(answer: unknown): Proposal {
  if (!isRecord(answer)) throw invalidPlan('AI 返回的任务步骤无效，请重试')
  const { toolCalls = [], claims, requiresAction } = answer
  const message = String(answer.message ?? '')
  if (!Array.isArray(toolCalls)) throw invalidPlan('AI 返回的操作列表无效，请重试')
  if (!toolCalls.length && !message.trim()) throw invalidPlan('AI 未返回有效答复或操作，请重试当前步骤')
  return {
    message,
    toolCalls,
    done: answer.done === true,
    ...(typeof claims === 'boolean' && { claims }),
    ...(answer.completeAfterTools === true && { completeAfterTools: true }),
    ...(typeof requiresAction === 'boolean' && { requiresAction }),
  }
}

// The step

/** The answer is lost or of no use, and nothing was done for it: a new request may be made. */
const ASKED_ANEW = [
  ...['ASSISTANT_STEP_SETTLED', 'ASSISTANT_INVALID_RESPONSE', 'ASSISTANT_INVALID_TOOL'],
  ...['ASSISTANT_OUTPUT_INCOMPLETE', 'INVALID_TOOL', 'OUTPUT_INCOMPLETE'],
]
const MOST_CORRECTIONS = 1
const LOST = '上个规划响应未收到，没有据此执行任何工具。根据已有成功回执重新规划；若存在结果尚未确认的业务操作，先核查，不要重复创建。'

const UNUSABLE = '上一个答复不能用，没有据此执行任何工具。请重新给出下一步，只输出要求的JSON对象。'

/** The call that has asked, with the offered answer that was pressed. Where it was all that was to be done, there is nothing more to plan. */
function answeredCall({ chat, messages, receipts, userTurn }: TaskRun): DirectCall | null {
  if (!chat.findLast(({ role }) => role === 'user')?.chosen) return null
  const call = [...receipts.values()].findLast(call => call.status === 'waiting' && call.userTurn === userTurn)
  const proposal = messages.findLast(({ callIds }) => callIds?.includes(call?.id ?? ''))
  const field = call?.result?.fills
  if (!field || proposal?.callIds?.length !== 1) return null
  const { completeAfterTools, message } = JSON.parse(proposal.content)
  if (!completeAfterTools) return null
  return { id: 'answered', name: call.name, arguments: { ...call.arguments, [field]: messages.at(-1)!.content }, message }
}

/** What the user has said so plainly that no model has to be asked. */
function directPlan(run: TaskRun) {
  const last = run.messages.at(-1)
  const isSaid = last?.role === 'user' && !last.receipt
  const command = (isSaid && (answeredCall(run) ?? directCommand(last.content))) || harderGrammarCommand(run)
  // Whose mistakes a teacher asks for, only the conversation tells, and so it may be with what is to be learnt: a word book that was just made.
  if (command?.name === getWordErrorHistory.name && getTeacherDashboard.isOpen()) return null
  if (run.chat.length > 1 && (command?.arguments.mode === 'new' || command?.arguments.mode === 'review')) return null
  return command && definitions(run).some(({ name }) => name === command.name) ? command : null
}

async function answerOf(run: TaskRun): Promise<AssistantStepAnswer> {
  if (run.directPlan) {
    const { id = 'direct', name, arguments: args, message = '' } = run.directPlan
    const toolCalls = [{ id, name, arguments: clone(args) }]
    return { message, toolCalls, done: false, requiresAction: true, completeAfterTools: true }
  }
  const input: AssistantStepInput = {
    messages: plannerMessages(run),
    tools: definitions(run).map(descriptor),
    operationId: run.planOperationId!,
    appContext: safeData({ ...appFeatures(), now: presentState() }),
  }
  return assistantStep(input, { sessionIdentity: run.identity, signal: run.controller.signal })
}

/** Notes what was wrong with the step. True: the planner may be asked again at once. */
async function corrected(run: TaskRun, failure: unknown): Promise<boolean> {
  const code = failureCode(failure)
  addFailedUsage(run, failure, run.planOperationId)
  if (!ASKED_ANEW.includes(code)) return false
  settlePlan(run)
  const { message, details, data } = failure as AppError & { data?: { details?: unknown } }
  const more = details ?? data?.details
  const why = `${message || code}${more ? JSON.stringify(more) : ''}`
  tellPlanner(run, { role: 'user', content: code === 'ASSISTANT_STEP_SETTLED' ? LOST : `${UNUSABLE}（${why}）` })
  if (run.planningCorrections >= MOST_CORRECTIONS) return false
  countUselessPlan(run)
  await checkpoint(run)
  return true
}

/** Asks what to do next. Null: the answer was of no use, and the planner is to be asked again. */
export async function planStep(run: TaskRun): Promise<(Proposal & { completionMessage?: string }) | null> {
  workOn(run, 'planning')
  publish(run)
  // A request whose answer was lost keeps its id: it is answered from what is settled, and not paid twice.
  if (!run.planOperationId) beginPlan(run, directPlan(run))
  await checkpoint(run)
  assertRunning(run)
  let answer: AssistantStepAnswer
  try {
    answer = await answerOf(run)
  } catch (failure) {
    assertRunning(run)
    if (await corrected(run, failure)) return null
    throw failure
  }
  assertRunning(run)
  addUsage(run, answer?.usage, answer?.quota, run.planOperationId)
  settlePlan(run)
  const proposal = parseProposal(answer)
  const completionMessage = run.directPlan?.completionMessage
  acceptPlan(run, proposal)
  return { ...proposal, ...(completionMessage && { completionMessage }) }
}
