import { serverCode } from '../../cloud/errors.ts'
import { failureText } from '../../core/failure.ts'
import type { CallReceipt, ChatMessage } from '../conversations/parts.ts'
import type { Ending, TaskRun } from '../conversations/run.ts'
import { MUCH_USED } from './allowance.ts'
import { asksForWordErrors } from './patterns.ts'

/** What a failure means for the conversation: may the model's own words take the place of what failed, and how is it said? */

interface Failure {
  code?: string
  status?: number
  message?: string
}

export const failureCode = (failure: unknown) => String((failure as Failure | null)?.code || serverCode(failure) || '')

const BLOCKED_STATUS = [401, 402, 403, 425, 429, 499]
const BLOCKED_CODE = new RegExp(
  `^(?:WORD)?WORKFLOW_|(?:^|_)(?:${[
    'DENIED|FORBIDDEN|UNAUTHORIZED|LOGIN_REQUIRED|ACCOUNT_CHANGED|STALE_ACCOUNT|CANCELLED|DISABLED|NOT_CONFIGURED',
    'QUOTA|BUDGET|CREDITS_REQUIRED|(?:DAILY|MONTHLY|RATE|CONCURRENCY)_LIMIT|USAGE_UNKNOWN|USAGE_UNAVAILABLE|SETTLEMENT_PENDING',
    'CHECKPOINT_FAILED|UNCONFIRMED|READBACK_FAILED|IMPORT_PENDING|SYNC_FAILED',
    '(?:OPERATION|VERSION|REVISION)_CONFLICT|REVISION_NOT_FOUND|FAVORITES_EMPTY|EMPTY_DOCUMENT',
  ].join('|')})(?:_|$)`,
)

/** A condition of the account, a limit or an unconfirmed write: no text of the model may cover it up. */
export const replyBlocked = (failure: unknown) =>
  BLOCKED_STATUS.includes((failure as Failure | null)?.status ?? 0) || BLOCKED_CODE.test(failureCode(failure))

/** Does the instruction concern what belongs to the account? `accountData` tells it of a call. */
export const isBusiness = (
  { pendingCalls, receipts, userTurn }: Pick<TaskRun, 'pendingCalls' | 'receipts' | 'userTurn'>,
  accountData: (call: CallReceipt) => boolean,
) =>
  (pendingCalls.length > 0 && accountData(pendingCalls[0])) ||
  [...receipts.values()].some(
    call => call.userTurn === userTurn && accountData(call) && (call.attempted || call.status === 'completed' || call.status === 'failed'),
  )

/** The plan could not be made or used. */
const PLAN_FAILURES = [
  'ASSISTANT_INVALID_RESPONSE',
  'ASSISTANT_INVALID_TOOL',
  'ASSISTANT_OUTPUT_INCOMPLETE',
  'ASSISTANT_COMPLEXITY_LIMIT',
  'INVALID_TOOL',
  'OUTPUT_INCOMPLETE',
  'INVALID_ASSISTANT_PLAN',
  'ASSISTANT_CALL_CONFLICT',
  'ASSISTANT_ANSWER_MISSING',
  'ASSISTANT_UNVERIFIED_COMPLETION',
  'ASSISTANT_DIRECT_UNCONFIRMED',
  'ASSISTANT_NO_PROGRESS',
]

type Ended = Pick<TaskRun, 'pendingCalls' | 'replyOperationId' | 'controller'>

/** After a failure: does the model answer in its own words? `asked` is the instruction that was worked on. */
export const repliesInstead = (
  { pendingCalls, replyOperationId, controller }: Ended,
  failure: unknown,
  { business, asked }: { business: boolean; asked: ChatMessage | undefined },
) =>
  !business &&
  !replyOperationId &&
  !controller.signal.aborted &&
  !replyBlocked(failure) &&
  !(asked && asksForWordErrors(asked)) &&
  pendingCalls[0]?.name !== 'get_word_error_history' &&
  (pendingCalls.length > 0 || PLAN_FAILURES.includes(failureCode(failure)))

/** Why a reply failed is worth telling where the user can do something about it. */
const TOLD = [
  'PROVIDER_IMAGE_UNSUPPORTED',
  'ASSISTANT_REPLY_MATERIAL_LIMIT',
  'PROVIDER_CONTENT_FILTER',
  'PROVIDER_STREAM_INTERRUPTED',
  'ASSISTANT_STREAM_INTERRUPTED',
]

/** How the work ends with a failure, and what is said of it. */
export function endOf({ replyOperationId, controller }: Ended, failure: unknown, business: boolean): { status: Ending; error: string } {
  const code = failureCode(failure)
  const message = (failure as Failure | null)?.message
  if (controller.signal.aborted || code === 'ASSISTANT_CANCELLED') return { status: 'cancelled', error: '' }
  if (code === MUCH_USED) return { status: 'paused', error: message ?? '' }
  if (!business && replyOperationId && !replyBlocked(failure)) {
    return { status: 'paused', error: (TOLD.includes(code) && message) || REPLY_UNAVAILABLE }
  }
  return { status: 'error', error: failureText(failure, '任务失败，请重试') }
}

export const REPLY_UNAVAILABLE = 'AI 暂时无法回复，请稍后继续'
