import type { ToolResult } from '../tools/tool.ts'

/** What a conversation is made of: what was said, and the calls with what came of them. */

/** What the user sees of the conversation. */
export interface ChatMessage {
  id: string
  role: 'user' | 'assistant'
  content: string
  at: number
  attachmentIds?: string[]
  /** An answer that was offered and pressed: names in it are other people's words. */
  chosen?: boolean
  /** The model's own formatted reply: one that was asked for, or one in place of a plan that failed. */
  contentReply?: boolean
  fallbackReply?: boolean
  /** The application's own line about what it has done. Nothing that a model writes has this mark. */
  receipt?: boolean
  /** Content that the application has shown: a list, a lesson, exercises with the answers to them. */
  shown?: { answers?: string }
  /** The model's words, where something was to be done, or is said to be, and nothing was. */
  onlyWords?: boolean
}

/** What the planner is told of it. Only `role` and `content` leave the device. */
export interface ModelMessage {
  role: 'user' | 'assistant'
  content: string
  /** The result of a call, or a note of the engine: not the user's words. */
  receipt?: boolean
  /** The calls that it proposes. */
  callIds?: string[]
  /** What is said once a direct command is done. */
  completionMessage?: string
}

/** A call as the user sees it. */
export interface TaskStep {
  id: string
  name: string
  title: string
  status: 'running' | 'waiting' | 'completed' | 'error' | 'cancelled' | 'paused'
  startedAt: number
  finishedAt?: number
  summary: string
  error: string
}

/** One call and what came of it. It may stand under several call ids; its operation id never changes. */
export interface CallReceipt {
  id: string
  modelId: string
  name: string
  arguments: Record<string, unknown>
  operationId: string
  /** The same for the same call with the same arguments. */
  fingerprint: string
  readOnly: boolean
  status: 'pending' | 'waiting' | 'completed' | 'failed'
  userTurn: number
  /** It has begun, so it may have been done even if no result came. */
  attempted?: boolean
  result?: ToolResult
  /** How many writes were done when this one was. */
  completedMutationVersion?: number
  /** How many were done when this one failed. */
  failedMutationVersion?: number
  /** The message that shows its result. */
  presentationMessageId?: string
  /** The line that tells what it has done. */
  lineId?: string
  /** The edited instruction that took it over. */
  reusedInUserTurn?: number
  directCommand?: boolean
}

export interface DirectCall {
  /** `direct` for a command of the user's. */
  id?: string
  name: string
  arguments: Record<string, unknown>
  /** What the planner has said beside it. */
  message?: string
  completionMessage?: string
}

export interface TokenUsage {
  inputTokens: number
  outputTokens: number
  totalTokens: number
  cachedInputTokens?: number
  uncachedInputTokens?: number
}
