import { AppError } from '../../cloud/errors.ts'
import type { TaskRun } from '../conversations/run.ts'

/** An instruction doesn't use up the day by itself: the user is asked before it goes on. */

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
