import { AppError } from '../../cloud/errors.ts'
import { checkpoint, checkpointEnd } from '../conversations/checkpoints.ts'
import { assertRunning, isCurrent, publish } from '../conversations/in-memory.ts'
import type { CallReceipt } from '../conversations/parts.ts'
import { askUser, beginReply, endWith, queueCalls, report, say, sayFirst, type TaskRun, tellPlanner, workOn } from '../conversations/run.ts'
import { replyText } from '../conversations/texts.ts'
import { tools } from '../tools/tools.ts'
import { assertAgreed, takeQuota } from './allowance.ts'
import { execute, prepareCalls } from './calls.ts'
import { claimsSomething } from './claims.ts'
import { endOf, isBusiness, repliesInstead } from './failures.ts'
import { asksForWordErrors, PREPARATION_TOOLS, shouldReplyDirectly } from './patterns.ts'
import { type Proposal, planStep } from './planner.ts'
import { generateChatReply } from './reply.ts'
import { authority, callsOf, changedSomething, evidenceOf, receiptsOf, recheck, triedChange } from './results.ts'

/**
 * One pass: asks the planner, runs what it proposes, and so on until the instruction is answered, the user has to say something, or
 * something fails. It ends in a status, never in a failure. Nothing is called done that no result proves.
 */

const MOST_RECHECKS = 2

const failed = (message: string, code: string) => new AppError(message, { code })
const isPreparation = ({ name }: CallReceipt) => PREPARATION_TOOLS.includes(name)
const turnOf = (run: TaskRun) => receiptsOf(run).filter(({ userTurn }) => userTurn === run.userTurn)

const holdsAccountData = ({ name, arguments: args }: CallReceipt) => tools.some(tool => tool.name === name && tool.accountData(args))

/** Has a write failed, or does it still wait, and none has made that good since? Then no "done" is believed, whatever the planner says was wanted. */
function hasOpenWrite(run: TaskRun): boolean {
  const writes = turnOf(run).filter(call => !call.readOnly && holdsAccountData(call))
  return writes.some(
    ({ name, status, attempted, failedMutationVersion: at = 0 }) =>
      (status === 'failed' || (attempted && status !== 'completed')) &&
      !writes.some(
        later => later.status === 'completed' && later.completedMutationVersion! > at && (later.name === name || authority(later.result)),
      ),
  )
}

/**
 * What was proposed for this instruction and never begun, since a call before it failed or asked the user. Who has made good that one call
 * easily forgets the others.
 */
function leftUndone(run: TaskRun): CallReceipt[] {
  const isDone = ({ status }: CallReceipt) => status === 'completed'
  const isAgain = (call: CallReceipt, others: readonly CallReceipt[]) =>
    call.status === 'pending' && others.some(other => isDone(other) && other.fingerprint === call.fingerprint)
  const writes = turnOf(run).filter((call, _, all) => !call.readOnly && !isAgain(call, all))
  return writes.filter(({ name, status }) => {
    const same = writes.filter(call => call.name === name)
    const since = same.slice(same.findIndex(call => !isDone(call)))
    return status === 'pending' && since.filter(isDone).length < since.length / 2
  })
}

const summaries = (receipts: readonly CallReceipt[]) => {
  const texts = receipts.map(({ result }) => replyText(result?.summary || result?.message).trim())
  return [...new Set(texts.filter(Boolean))].join('\n')
}

// The calls

/** Runs what is to be done. True: the user has to answer first. */
async function runCalls(run: TaskRun): Promise<boolean> {
  while (run.pendingCalls.length) {
    const outcome = await execute(run, run.pendingCalls[0])
    if (outcome === 'waiting') return true
    queueCalls(run, outcome === 'replan' ? [] : run.pendingCalls.slice(1))
  }
  return false
}

/** Do the last calls answer the instruction by themselves? */
async function answeredByCalls(run: TaskRun): Promise<boolean> {
  const proposal = run.messages.findLast(({ callIds }) => callIds?.length)
  const receipts = (proposal?.callIds ?? []).flatMap(id => run.receipts.get(id) ?? [])
  const ofThisTurn = callsOf(run)
  const confirmed =
    receipts.length > 0 &&
    !run.verificationPending &&
    receipts.every(receipt => {
      const proven = changedSomething(receipt.result) || receipt.presentationMessageId
      return ofThisTurn.includes(receipt) && receipt.status === 'completed' && proven
    })
  if (!confirmed) {
    if (receipts.some(({ directCommand, userTurn, status }) => directCommand && userTurn === run.userTurn && status === 'completed')) {
      throw failed('入口操作尚未确认完成，请稍后重试', 'ASSISTANT_DIRECT_UNCONFIRMED')
    }
    return false
  }
  const { completeAfterTools, message } = JSON.parse(proposal!.content)
  if (!completeAfterTools) return false
  if (await asksForRest(run)) return false
  const { completionMessage } = proposal!
  if (completionMessage) say(run, 'assistant', completionMessage, { receipt: true })
  else {
    say(run, 'assistant', summaries(receipts.filter(({ presentationMessageId, lineId }) => !presentationMessageId && !lineId)))
    // A part of the answer, or only that it is going to be done: it was said before.
    sayFirst(run, message)
  }
  endWith(run, 'completed')
  publish(run)
  await checkpointEnd(run)
  return true
}

// The planner's answer

const ONLY_PROGRESS =
  /^(?:(?:已|已经)(?:读取|读到|找到|获取|定位).{0,70}?[，,。\s]+)?我?正在(?:读取|查询|整理|准备|生成|处理|发送|定位)[^?？]*$/

const ANSWER_CHECK =
  '刚才只返回了处理进度，用户尚未收到答案。要在应用里做的，现在就调用工具；其余请根据已有结果直接给具体内容，不要再次重复读取。要展示资料原文可用read_builtin_content的present:true；要当前窗口聊天原文用show_conversation，不把内部工具回执冒充用户已看到的消息。'
const WORDS_CHECK =
  '尚未读取本人的错词记录。问的是有哪些错词时，先用get_word_error_history读取，不要猜造；问的是方法或建议时，直接给出完整答复。'
const REST_CHECK =
  '前面的操作中断时，同一批里后面的还没有做。用户仍然要的，现在按原参数继续做；已经用别的办法做好或不再需要的，直接结束。还没有做：'

/** Has the planner answer better, once for an instruction. False: it was told so before. */
async function sentBack(run: TaskRun, name: string, code: string, message: string): Promise<boolean> {
  const { userTurn } = run
  const isKnown = run.messages.some(({ receipt, content }) => {
    const { toolResult } = receipt ? JSON.parse(content) : ({} as Record<string, never>)
    return toolResult?.name === name && toolResult.result.userTurn === userTurn
  })
  if (isKnown) return false
  report(run, { name, result: { userTurn, code, message } })
  await checkpoint(run)
  return true
}

/** Has the planner go on with what was left behind, or say that it isn't wanted any more. */
async function asksForRest(run: TaskRun): Promise<boolean> {
  const titles = leftUndone(run).map(({ name }) => tools.find(tool => tool.name === name)?.title ?? name)
  if (!titles.length) return false
  return sentBack(run, 'rest_check', 'CALLS_LEFT_UNDONE', `${REST_CHECK}${titles.join('、')}`)
}

const WORD_ERROR_READERS = ['get_word_error_history', 'get_weak_words', 'get_learning_data']

/** Is it about the learner's own mistakes, and nothing has read them? */
function leavesMistakesUnread(run: TaskRun): boolean {
  const asked = run.chat.findLast(({ role }) => role === 'user')
  const isRead = turnOf(run).some(({ name, status }) => status === 'completed' && WORD_ERROR_READERS.includes(name))
  return !isRead && asked !== undefined && asksForWordErrors(asked)
}

/** Takes an answer without calls. False: the planner has to do better. */
async function accepted(run: TaskRun, proposal: Proposal): Promise<boolean> {
  const turn = turnOf(run)
  let { done } = proposal
  let message = proposal.message.trim()
  if (done && !run.requiresAction && leavesMistakesUnread(run)) {
    if (await sentBack(run, 'words_check', 'WORD_ERROR_HISTORY_UNREAD', WORDS_CHECK)) return false
  }
  if (done && (await asksForRest(run))) return false
  if (ONLY_PROGRESS.test(message)) {
    if (!run.requiresAction && turn.some(({ presentationMessageId }) => presentationMessageId)) {
      done = true
      message = ''
    } else {
      if (await sentBack(run, 'answer_check', 'VISIBLE_ANSWER_REQUIRED', ANSWER_CHECK)) return false
      throw failed('AI 尚未提供实际答复，请重试当前问题', 'ASSISTANT_ANSWER_MISSING')
    }
  }

  const evidence = evidenceOf(run)
  const isOpen = run.verificationPending || (run.requiresAction && !evidence.length) || hasOpenWrite(run)
  const isUnproven = !triedChange(run)
  const claims = message !== '' && (isOpen || isUnproven) && (await claimsSomething(run, message, proposal.claims))
  assertRunning(run)
  // That something can't be done, or isn't found, needs no proof, nor does a question. The user may still say more.
  if (isOpen && message && !claims) done = false
  if ((done && isOpen) || (claims && isUnproven && !run.completionRechecks)) {
    if (run.completionRechecks >= MOST_RECHECKS) {
      throw failed('操作尚未核验完成，可继续检查执行结果', 'ASSISTANT_UNVERIFIED_COMPLETION')
    }
    recheck(run)
    await checkpoint(run)
    return false
  }

  const worked = turn.some(receipt => !receipt.readOnly && !isPreparation(receipt) && receipt.result?.saved !== false)
  const contentReply = done && !worked
  let answer = contentReply ? message : replyText(message).trim()
  // It held nothing but ids.
  if (message && !answer) {
    answer = done ? summaries(evidence) : ''
    if (!answer) throw failed('没有收到具体答复，请重试', 'ASSISTANT_ANSWER_MISSING')
  }
  // The application has said it already.
  const told = run.chat.some(({ receipt, content }) => receipt && content === answer)
  const onlyWords = isUnproven && (claims || (proposal.done && run.requiresAction))
  if (!told) say(run, 'assistant', answer, { ...(contentReply && { contentReply }), ...(onlyWords && { onlyWords }) })
  if (done) endWith(run, 'completed')
  else askUser(run, message)
  publish(run)
  await checkpointEnd(run)
  return true
}

/** Plans, and notes the calls that are to be made. True: the instruction is answered. */
async function plan(run: TaskRun): Promise<boolean> {
  const proposal = await planStep(run)
  if (!proposal) return false
  const { completionMessage, ...said } = proposal
  const calls = proposal.toolCalls
  const message: TaskRun['messages'][number] = { role: 'assistant', content: JSON.stringify(said) }
  if (completionMessage) message.completionMessage = completionMessage
  tellPlanner(run, message)
  if (!calls.length) return accepted(run, proposal)
  workOn(run, 'planning', replyText(proposal.message).trim())
  queueCalls(run, prepareCalls(run, calls))
  for (const receipt of run.pendingCalls) if (receipt.modelId === 'direct') receipt.directCommand = true
  message.callIds = run.pendingCalls.map(({ id }) => id)
  publish(run)
  return false
}

/** Was something of the account read or changed? Then no text of the model may cover up a failure. */
const concernsAccount = (run: TaskRun) => isBusiness(run, holdsAccountData)

// The pass

async function work(run: TaskRun): Promise<void> {
  if (!run.replyOperationId && run.pendingCalls.every(isPreparation) && shouldReplyDirectly(run)) {
    beginReply(run, { direct: true })
  }
  if (run.replyOperationId && (await generateChatReply(run))) return
  for (;;) {
    assertRunning(run)
    if (await runCalls(run)) return
    if (await answeredByCalls(run)) return
    if (run.planCount >= run.nextPlanLimit) throw failed('任务步骤较多，点击继续后接着处理', 'ASSISTANT_STEP_LIMIT')
    assertAgreed(run)
    if (await plan(run)) return
  }
}

async function stop(run: TaskRun, failure: unknown) {
  const { status, error } = endOf(run, failure, concernsAccount(run))
  endWith(run, status, error)
  const { quota, data } = (failure ?? {}) as { quota?: unknown; data?: { quota?: unknown } }
  takeQuota(run, quota ?? data?.quota)
  publish(run)
  await checkpointEnd(run)
}

export async function loop(run: TaskRun): Promise<void> {
  const asked = run.chat.findLast(({ role }) => role === 'user')
  try {
    await work(run)
  } catch (first) {
    let failure = first
    if (isCurrent(run) && repliesInstead(run, failure, { business: concernsAccount(run), asked })) {
      beginReply(run, { direct: false })
      try {
        if (await generateChatReply(run)) return
      } catch (second) {
        failure = second
      }
    }
    if (isCurrent(run)) await stop(run, failure)
  }
}
