import { restoreRecord } from './checkpoints.ts'
import { bringToFront, currentIdentity, say, type TaskRun } from './run.ts'

/** A conversation that has just begun, shown on the page. */
export function beginConversation(instruction: string, changes: Partial<TaskRun> = {}): TaskRun {
  const identity = currentIdentity()!
  const run = restoreRecord(
    {
      schemaVersion: 1,
      revision: '',
      id: crypto.randomUUID(),
      ownerId: identity.userId,
      title: '',
      folderId: '',
      status: 'waiting',
      error: '',
      question: '',
      choices: [],
      chat: [],
      messages: [],
      steps: [],
      outputs: [],
      receipts: [],
      pendingIds: [],
      attachments: [],
      usageOperations: [],
      agreedTokens: 0,
      quota: null,
      quotaUpdatedAt: 0,
      usage: { inputTokens: 0, outputTokens: 0, totalTokens: 0 },
      userTurn: 0,
      editedTurn: false,
      planCount: 0,
      nextPlanLimit: 64,
      planOperationId: null,
      replyOperationId: null,
      directPlan: null,
      directReply: false,
      useAppTools: false,
      requiresAction: false,
      verificationPending: false,
      correctionCount: 0,
      planningCorrections: 0,
      completionRechecks: 0,
      mutationVersion: 0,
      completionVersion: 0,
      readCompletionVersion: 0,
      startedAt: Date.now(),
      updatedAt: Date.now(),
    },
    identity,
  )!
  // Nothing of it is on the device yet.
  const begun: TaskRun = { ...run, ...changes }
  say(begun, 'user', instruction)
  bringToFront(begun)
  return begun
}
