import { CLAIMED } from '../../../supabase/functions/_shared/claims.ts'
import { assistantGenerate } from '../../cloud/ai/ai.ts'
import { isRecord } from '../../engine/loose.ts'
import type { TaskRun } from '../conversations/run.ts'
import { addUsage } from './allowance.ts'

const QUESTION = `input.answer 是助手对 input.asked 的答复。它有没有说${CLAIMED}？只回答一个字：有，或者无。`

/**
 * Does an answer claim that something was or will be done in the application? The model says so itself, by a sign that comes with every answer.
 * One that has left it out is asked for it alone: the answer stays as it is, and nobody writes it twice.
 */
export async function claimsSomething(run: TaskRun, answer: string, sign: unknown): Promise<boolean> {
  if (typeof sign === 'boolean') return sign
  const asked = run.chat.findLast(({ role }) => role === 'user')?.content
  const options = { sessionIdentity: run.identity, signal: run.controller.signal }
  // The answer is there, whatever becomes of this.
  const said = await assistantGenerate({ prompt: QUESTION, input: { asked, answer } }, options).catch(() => null)
  addUsage(run, said?.usage, said?.quota)
  return isRecord(said?.value) && /^[^没无不]*有/.test(String(said.value.answer))
}
