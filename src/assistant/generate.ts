import { assistantGenerate, type GenerationInput } from '../cloud/ai.ts'
import { AppError } from '../cloud/errors.ts'
import { stableId } from './records.ts'
import { recordUsage } from './run.ts'
import { run, type ToolContext } from './tool.ts'

/** Has the model write something for a tool. The same operation id is answered with what is settled already, and counted once. */
export async function generate(context: ToolContext, { operationId, ...request }: Omit<GenerationInput, 'onDelta'>): Promise<unknown> {
  const id = await stableId(operationId ?? context.operationId, 'assistant-content-v1')
  const { identity: sessionIdentity, signal, taskId } = context
  const { value, usage, quota } = await run(context, () => assistantGenerate({ ...request, operationId: id }, { sessionIdentity, signal }))
  recordUsage(usage, quota, { taskId, operationId: id })
  if (value === undefined || value === null || value === '')
    throw new AppError('生成内容尚未完成，请继续任务', { code: 'ASSISTANT_GENERATION_INVALID' })
  return value
}
