import { AppError } from '../../cloud/errors.ts'
import { isRecord } from '../../engine/loose.ts'
import { stableId } from './keys.ts'
import { get, put, recordKey } from './records.ts'
import { isWaiting, question, run, type Tool, type ToolContext, type ToolResult } from './tool.ts'

/**
 * Work of several steps as one tool. What each step gives is kept before the next one begins: whoever calls it again, after a lost line or
 * a closed page, goes on where it stopped, and every write of the second attempt is known as that of the first.
 */

interface Receipt {
  /** What was asked for. */
  fingerprint: string
  steps: Record<string, ToolResult>
  completed?: ToolResult
}

/** Ends the work with a question to the user. */
class Asked {
  readonly result: ToolResult
  constructor(result: ToolResult) {
    this.result = result
  }
}

export function askUser(...asked: Parameters<typeof question>): never {
  throw new Asked(question(...asked))
}
/** Ends the work with a question, and tells the model more than stands in it. */
export function askWith(details: ToolResult, text: string): never {
  throw new Asked({ ...details, ...question(text) })
}

export const unconfirmed = (message: string, code: string, details?: Record<string, unknown>) => new AppError(message, { code, details })

/** What came of it, unless it failed or the user has to answer first. */
function outcome(result: ToolResult): ToolResult {
  if (!isRecord(result)) throw unconfirmed('任务返回无效回执', 'WORKFLOW_STEP_UNCONFIRMED')
  if (isWaiting(result)) throw new Asked(result)
  if (result.ok !== false && result.isError !== true) return result
  const { code = 'WORKFLOW_STEP_FAILED', message = '任务未完成', details } = result.error ?? {}
  throw new AppError(message, { code, details, recoverable: result.recoverable })
}

export interface Workflow {
  /** Does it once, under an operation of its own. Its result is kept. */
  step(name: string, work: (child: ToolContext) => Promise<ToolResult>): Promise<ToolResult>
  /** A tool as a step. `operation`: the same one for other calls that want the same of it. */
  use(name: string, tool: Tool, args: Record<string, unknown>, operation?: string): Promise<ToolResult>
}

/** Runs the steps of a tool's call, or what is left of them. */
export async function fixedWorkflow(
  context: ToolContext,
  name: string,
  args: object,
  work: (workflow: Workflow) => Promise<ToolResult>,
): Promise<ToolResult> {
  const { operationId, callId } = context
  if (!operationId) throw new AppError('执行任务需要稳定的操作编号', { code: 'INVALID_OPERATION_ID' })
  const key = recordKey(context, `workflow:${name}`, operationId)
  const fingerprint = JSON.stringify(args)
  const receipt = (await run(context, () => get<Receipt>(key))) ?? { fingerprint, steps: {} }
  if (receipt.fingerprint !== fingerprint) throw new AppError('同一操作编号不能执行不同任务', { code: 'OPERATION_CONFLICT' })
  if (receipt.completed) return receipt.completed

  const step: Workflow['step'] = async (stepName, action) => {
    const known = receipt.steps[stepName]
    if (known) return known
    const child = { ...context, operationId: await stableId(operationId, stepName), callId: `${callId || name}:${stepName}` }
    const result = outcome(await run(context, () => action(child)))
    receipt.steps[stepName] = result
    await run(context, () => put(key, receipt))
    return result
  }
  const use: Workflow['use'] = (stepName, tool, input, operation) =>
    step(stepName, child => tool.execute(withoutGaps(input), { ...child, operationId: operation ?? child.operationId }))
  try {
    const result = outcome(await work({ step, use }))
    receipt.completed = { ...result, goalCompleted: true }
    await run(context, () => put(key, receipt))
    return receipt.completed
  } catch (error) {
    if (error instanceof Asked) return { ...withDone(error.result, Object.values(receipt.steps)), goalCompleted: false }
    throw error
  }
}

const SAVED_ALREADY = '已保存的不要再做一次。用户改了安排时，直接用已有的继续，词书用assign_existing_wordbook'

/** The question, with what is there already: whoever says no to the rest finds it, and the model doesn't make it again for another date. */
function withDone({ question, modelResult, ...asked }: ToolResult, steps: readonly ToolResult[]): ToolResult {
  const saved = steps.filter(step => step.saved === true && step.summary)
  const links = saved.flatMap(step => step.links ?? [])
  const told = [...saved.map(({ summary }) => summary), question].join('。')
  const more = { question: told, ...(links.length > 0 && { links, note: SAVED_ALREADY }) }
  return { ...asked, ...more, ...(isRecord(modelResult) && { modelResult: { ...modelResult, ...more } }) }
}

/** Arguments that weren't given are no arguments. */
const withoutGaps = (input: Record<string, unknown>) => Object.fromEntries(Object.entries(input).filter(([, value]) => value !== undefined))
