import { assistantGenerate, type GenerationAnswer, type GenerationInput } from '../../cloud/ai/ai.ts'
import { AppError } from '../../cloud/errors.ts'
import { liveRun } from '../conversations/in-memory.ts'
import { assertAgreed, recordUsage } from '../tasks/allowance.ts'
import { stableId } from './keys.ts'
import { run, type ToolContext } from './tool.ts'

/** Has the model write something for a tool. The same operation id is answered with what is settled already, and counted once. */
export async function generate(context: ToolContext, { operationId, ...request }: Omit<GenerationInput, 'onDelta'>): Promise<unknown> {
  const id = await stableId(operationId ?? context.operationId, 'assistant-content-v1')
  const { identity: sessionIdentity, signal, taskId } = context
  const ask = () => {
    const task = liveRun(taskId)
    if (task) assertAgreed(task)
    return assistantGenerate({ ...request, operationId: id }, { sessionIdentity, signal }).catch(error => {
      // An answer that is of no use has cost something as well, each time.
      const { usage, quota } = (error?.data ?? {}) as Partial<GenerationAnswer>
      if (usage) recordUsage(usage, quota, { taskId, operationId: crypto.randomUUID() })
      throw error
    })
  }
  const { value, usage, quota } = await run(context, ask)
  recordUsage(usage, quota, { taskId, operationId: id })
  if (value === undefined || value === null || value === '')
    throw new AppError('生成内容尚未完成，请继续任务', { code: 'ASSISTANT_GENERATION_INVALID' })
  return value
}
