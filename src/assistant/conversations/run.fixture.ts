import { bringToFront, currentIdentity } from './in-memory.ts'
import { newRun, say, type TaskRun } from './run.ts'

/** A conversation that has just begun, shown on the page. */
export function beginConversation(instruction: string, changes: Partial<TaskRun> = {}): TaskRun {
  const begun: TaskRun = { ...newRun(currentIdentity()!), status: 'waiting', ...changes }
  say(begun, 'user', instruction)
  bringToFront(begun)
  return begun
}
