import { markRead } from '../assistant/history.ts'
import { type ChatMessage, current, type Snapshot, subscribe, type TaskStatus, type TaskStep } from '../assistant/run.ts'
import { replyText } from '../assistant/texts.ts'
import { type AssistantQuota, getAssistantQuota } from '../cloud/ai.ts'
import { toast } from '../core/display.ts'
import { failureText } from '../core/failure.ts'
import { content, drawPage, element, html, type Markup } from '../core/markup.ts'
import { dialogOpen } from '../core/page/dialogs.ts'
import { patch } from '../core/patch.ts'
import { latest, pinAccount } from '../core/pin.ts'
import { icon, type RoomIconName } from '../core/room-icons.ts'
import { normalizedProfileRole } from '../core/routes.ts'
import { onAccountSwitch, signedInId, state } from '../core/state.ts'
import { attachmentCards } from './attachment-preview.ts'
import { changeComposer, chosenFolder, composer, showComposer } from './composer.ts'
import { statusLabels } from './history-markup.ts'
import { replyMarkup } from './reply-markup.ts'
import { growReply, inTurn } from './reply-stream.ts'

/**
 * The conversation with the assistant. It is drawn piece by piece into what stands there: the field in which the user writes is never
 * replaced, so that a word that an input method is putting together survives every step of a task.
 */

const isShown = () => state.route === 'ai-assistant' && signedInId() !== ''
const page = () => content().querySelector<HTMLElement>(':scope > .assistant')
const part = <E extends HTMLElement = HTMLElement>(selector: string) => page()?.querySelector<E>(selector)
export const instructionField = () => part<HTMLTextAreaElement>('textarea')

// What has to end before the user goes on

/** The last conversation is brought back, another one is opened, an attachment is removed, or a change of the list is saved. */
type Hold = 'restoring' | 'switching' | 'removing' | 'saving'
let holds = new Set<Hold>()
let restoreError = ''

export const isHeld = (...some: Hold[]) => (some.length > 0 ? some.some(hold => holds.has(hold)) : holds.size > 0)

/** Keeps the user from changing the conversation while something is done with it. */
export async function holding<T>(hold: Hold, work: () => Promise<T>): Promise<T> {
  const mine = holds
  mine.add(hold)
  render()
  try {
    return await work()
  } finally {
    mine.delete(hold)
    if (mine === holds) render()
  }
}

export function showRestoreError(text: string) {
  restoreError = text
}

export const isActive = (snapshot = current()) => snapshot?.status === 'planning' || snapshot?.status === 'running'

// What is left of the day's points

let reading: { quota: AssistantQuota; at: number } | null = null
let readFor = ''
const newest = latest()

/** Reads it once for each account and role. */
export async function refreshQuota({ force = false } = {}) {
  const who = `${signedInId()} ${normalizedProfileRole()}`
  if (!force && readFor === who) return
  readFor = who
  const [account, last] = [pinAccount(), newest()]
  const quota = await getAssistantQuota().catch(() => null)
  if (!account() || !last()) return
  if (quota) reading = { quota, at: Date.now() }
  render()
}

/** Answers of the assistant tell it as well. */
function noteQuota({ quota, quotaUpdatedAt: at }: Snapshot) {
  if (quota && (!reading || at > reading.at || reading.quota.configured === false)) reading = { quota, at: at || reading?.at || 0 }
}

// Drawing

onAccountSwitch(() => {
  page()?.remove()
  holds = new Set()
  restoreError = ''
  reading = null
  readFor = ''
  newest()
  following = true
})

const PAGE = html`<section class="assistant"><header></header><div class="log" role="log" aria-label="对话" tabindex="0"><div class="empty" hidden>${icon('spark')}<b>说出你想做的事</b><p>比如“把昨天错的词做成一份默写”。</p></div><div class="messages"><article class="message" data-assistant-stream="" aria-live="off" hidden><div></div></article></div><div class="work"></div><div class="offers"></div></div><div class="status" role="status"></div><form class="composer" id="aiAssistantForm"></form></section>`

/** The conversation that is drawn. */
let drawnId = ''

/** Draws the page from the conversation as it is now. */
export function render() {
  if (!isShown()) return
  const snapshot = current()
  showComposer(snapshot?.id ?? '')
  if (!page()) {
    drawPage(PAGE)
    follow(part('.log')!)
    drawnId = ''
  }
  if (drawnId !== (snapshot?.id ?? '')) following = true
  const busy = isActive(snapshot) || isHeld()
  const focused = page()!.querySelector(':focus-visible')
  patch(part('header')!, headerMarkup())
  part('.log > .empty')!.hidden = Boolean(snapshot?.messages.length) || isHeld('restoring')
  drawMessages(snapshot?.messages ?? [], busy)
  drawReply(snapshot)
  drawWork(snapshot)
  drawPiece('.offers', snapshot?.status === 'waiting' && snapshot.choices.map(choiceMarkup))
  patch(part('.status')!, statusMarkup(snapshot))
  drawComposer(snapshot, busy)
  // Whose button has done its work by keyboard writes on.
  if (focused && (!focused.isConnected || focused.matches(':disabled'))) instructionField()?.focus({ preventScroll: true })
  drawnId = snapshot?.id ?? ''
  toEnd()
  queueRead()
}

function headerMarkup(): Markup {
  const points = reading?.quota.remaining_points
  const known = typeof points === 'number' && Number.isFinite(points) && points >= 0
  return html`<div><h1>AI 助手</h1>${
    known && html`<p aria-label="今日剩余 ${points} 点">剩余 ${points.toLocaleString('en-US')} 点</p>`
  }</div><button class="button text compact" type="button" data-assistant-action="history">记录</button><button class="button text compact" type="button" data-assistant-action="new" ${isHeld() && html`disabled`}>新对话</button>`
}

// Messages

const written = new WeakMap<Element, ChatMessage>()

function messageMarkup(message: ChatMessage, index: number): Markup {
  const copy = (label: string) =>
    html`<button class="icon-button" type="button" data-assistant-copy="${index}" aria-label="${label}" title="复制">${icon('copy')}</button>`
  if (message.role === 'assistant') return html`<article class="message"><div>${replyMarkup(message)}</div>${copy('复制回复')}</article>`
  return html`<article class="message user"><p>${message.content}</p>${copy('复制指令')}<button class="icon-button" type="button" data-assistant-edit="${index}" aria-label="编辑指令" title="编辑">${icon('edit')}</button></article>`
}

/** Only what is new is written: a long conversation costs no more than a short one. */
function drawMessages(messages: readonly ChatMessage[], busy: boolean) {
  const list = part('.messages')!
  const stream = list.lastElementChild!
  messages.forEach((message, i) => {
    const old = list.children[i]
    const was = written.get(old)
    if (was?.id === message.id && was.content === message.content) return
    const next = element(messageMarkup(message, i))
    written.set(next, message)
    if (old === stream) stream.before(next)
    else old.replaceWith(next)
  })
  while (list.children.length > messages.length + 1) stream.previousElementSibling?.remove()
  const edited = composer().editing?.messageId
  for (const article of list.children) article.classList.toggle('editing', written.get(article)?.id === edited && edited !== undefined)
  for (const button of list.querySelectorAll<HTMLButtonElement>('[data-assistant-edit]'))
    button.disabled = busy || composer().reading !== null
}

/** The reply that is being written. */
function drawReply(snapshot: Snapshot | null) {
  const bubble = part('[data-assistant-stream]')!
  const text = snapshot?.replyPreview ?? ''
  bubble.dataset.assistantStream = snapshot?.id ?? ''
  bubble.hidden = !text.trim()
  if (text.trim()) growReply(bubble.firstElementChild!, text)
  else bubble.firstElementChild!.replaceChildren()
}

function drawPreview() {
  const snapshot = current()
  if (!isShown() || !snapshot || part('[data-assistant-stream]')?.dataset.assistantStream !== snapshot.id) return
  drawReply(snapshot)
  toEnd()
}

// What was done

const STEP_ICONS: Partial<Record<TaskStep['status'], RoomIconName>> = {
  completed: 'check',
  waiting: 'timer',
  paused: 'pause',
  cancelled: 'stop',
}
const listedSteps = (snapshot: Snapshot | null) => snapshot?.steps.filter(({ status }) => status !== 'error') ?? []

function stepMarkup({ status, title, summary }: TaskStep): Markup {
  const name = STEP_ICONS[status]
  const text = replyText(summary) || (status === 'running' && '正在执行')
  return html`<li data-status="${status}">${name ? icon(name, 'small') : html`<i class="spinner"></i>`}<span>${title}</span>${text && html`<small>${text}</small>`}</li>`
}

const choiceMarkup = ({ label }: { label: string }, i: number): Markup =>
  html`<button class="button secondary" type="button" data-assistant-choice="${i}">${replyText(label) || `选项 ${i + 1}`}</button>`

function drawPiece(selector: string, markup: Markup | Markup[] | false | undefined) {
  const piece = part(selector)!
  patch(piece, html`${markup}`)
  piece.hidden = !piece.firstChild
}

/** Whether the steps were to be seen at the last drawing; the user may open and close them in between. */
let unfolded = false

function drawWork(snapshot: Snapshot | null) {
  const steps = listedSteps(snapshot)
  const wanted = isActive(snapshot) || snapshot?.status === 'error'
  const present = part<HTMLDetailsElement>('.steps')
  const open = present && drawnId === snapshot?.id && wanted === unfolded ? present.open : wanted
  unfolded = wanted
  const list =
    steps.length > 0 &&
    html`<details class="steps" ${open && html`open`}><summary>操作记录 · ${steps.length}${icon('down', 'small')}</summary><ol>${steps.map(stepMarkup)}</ol></details>`
  const links = snapshot?.outputs.map(
    ({ label }, i) =>
      html`<button class="button secondary wide" type="button" data-assistant-output="${i}">${replyText(label) || '查看结果'}${icon('next', 'small')}</button>`,
  )
  drawPiece('.work', html`${list}${links}`)
}

// The line above the field

const COLOURS: Record<TaskStatus, string> = {
  ...{ planning: 'busy', running: 'busy', waiting: 'fuzzy', paused: 'fuzzy', completed: 'correct', cancelled: '', error: 'wrong' },
}

/** A reply speaks for itself; what tools have done is said to be done. */
function statusText(snapshot: Snapshot): string {
  const { status, messages, outputs, liveStatus } = snapshot
  if (isActive(snapshot)) return replyText(liveStatus) || statusLabels[status]
  if (status !== 'completed') return statusLabels[status]
  const last = messages.at(-1)
  const replied = last?.role === 'assistant' && (last.contentReply || last.fallbackReply)
  return !replied && (messages.length || listedSteps(snapshot).length || outputs.length) ? statusLabels.completed : ''
}

function statusMarkup(snapshot: Snapshot | null): Markup {
  const restoring = isHeld('restoring')
  const text = restoring ? '正在恢复任务…' : snapshot && statusText(snapshot)
  const { configured, enabled } = reading?.quota ?? {}
  const missing = configured === false ? 'AI 助手待配置' : enabled === false && 'AI 助手未开启'
  const command = (verb: string, label: string) =>
    html`<button class="button text compact" type="button" data-assistant-action="${verb}">${label}</button>`
  const error = snapshot?.error || restoreError
  return html`${text && html`<span class="state ${restoring ? 'busy' : COLOURS[snapshot!.status]}">${text}</span>`}${
    missing && html`<span class="state">${missing}</span>`
  }${!restoring && snapshot && ['error', 'cancelled', 'paused'].includes(snapshot.status) && command('resume', '继续')}${
    isActive(snapshot) && command('cancel', '停止')
  }${restoreError && command('restore', '重试')}${error && html`<p role="alert">${replyText(error) || '操作未完成，请重试'}</p>`}`
}

// Where the user writes

/** An instruction goes with all of its files. */
export const canSend = ({ text, reading } = composer()) => text.trim() !== '' && !reading && !isActive() && !isHeld()

function drawComposer(snapshot: Snapshot | null, busy: boolean) {
  const form = part<HTMLFormElement>('.composer')!
  const { text, attachments, reading, editing } = composer()
  const folder = !snapshot && chosenFolder()
  const hint = snapshot?.status === 'waiting' ? '补充信息或继续说明要求' : folder ? `在「${folder.title}」中输入指令` : '输入指令'
  const kept = snapshot?.attachments ?? []
  const removing = isHeld('removing')
  const idle = canSend()
  form.classList.toggle('editing', Boolean(editing))
  patch(
    form,
    html`<textarea name="instruction" rows="3" maxlength="16000" aria-label="指令" placeholder="${hint}"></textarea><div class="files" ${
      !kept.length && !attachments.length && !reading && html`hidden`
    }>${kept.length > 0 && attachmentCards(kept, 'retained', { removing })}${attachments.length > 0 && attachmentCards(attachments, 'draft', { removing })}${
      reading && html`<span class="file" role="status"><i class="spinner"></i>正在读取附件…</span>`
    }</div><button class="icon-button attach" type="button" data-assistant-action="attach" aria-label="添加附件" ${
      (busy || reading) && html`disabled`
    }>${icon('attach')}</button><button class="button text compact cancel" type="button" data-assistant-action="cancel-edit" ${
      !editing && html`hidden`
    }>取消</button>${
      editing
        ? html`<button class="icon-button send" ${!idle && html`disabled`}>重新发送</button>`
        : html`<button class="icon-button send" aria-label="发送" ${!idle && html`disabled`}>${icon('send')}</button>`
    }`,
  )
  const field = instructionField()!
  if (field.value !== text) field.value = text
}

/** What is typed is kept for the conversation; of the page only the button hangs on it. */
export function noteTyping(text: string) {
  changeComposer({ text })
  part<HTMLButtonElement>('.send')!.disabled = !canSend()
}

// The end of the conversation

/** Nearer to the end than this, the reader follows what comes. */
const NEAR_PX = 70
/** What the user has seen to this point was read. */
const READ_PX = 8
let following = true

const below = ({ scrollHeight, clientHeight, scrollTop }: Element) => scrollHeight - clientHeight - scrollTop

function toEnd() {
  const log = part('.log')
  if (log && following) log.scrollTop = log.scrollHeight
}

/** The reader at the end of the conversation stays there, also when the field below it grows. */
function follow(log: HTMLElement) {
  log.addEventListener('scroll', () => {
    following = below(log) < NEAR_PX
    queueRead()
  })
  new ResizeObserver(toEnd).observe(log)
}

export function followFromNow() {
  following = true
}

let frame = 0
let marking = false

const unreadNow = () => {
  const snapshot = current()
  const visible = isShown() && !dialogOpen() && !isHeld('switching', 'restoring') && !document.hidden && document.hasFocus()
  return visible && snapshot?.unread ? snapshot : null
}

/** Marks a finished conversation as read once its end is to be seen. */
export function queueRead() {
  const seen = unreadNow()
  if (!seen || frame || marking) return
  frame = requestAnimationFrame(async () => {
    frame = 0
    const log = part('.log')
    const now = unreadNow()
    if (now?.id !== seen.id || now.completionVersion !== seen.completionVersion) return
    if (!log?.clientHeight || below(log) > READ_PX) return
    const account = pinAccount()
    marking = true
    try {
      await markRead(seen.id, seen.completionVersion)
    } catch (error) {
      if (account()) toast(failureText(error, '已读状态保存失败'))
    } finally {
      marking = false
    }
    const next = current()
    if (next?.id !== seen.id || next.completionVersion !== seen.completionVersion) queueRead()
  })
}

/** Follows the conversations as long as the page lives. */
export function followConversations() {
  subscribe((snapshot, { behind, streaming }) => {
    if (streaming) return inTurn(drawPreview)
    if (behind) return
    if (snapshot) noteQuota(snapshot)
    render()
  })
  document.addEventListener('visibilitychange', queueRead)
  window.addEventListener('focus', queueRead)
  // A reply that came under a sheet is seen when the sheet closes.
  new MutationObserver(queueRead).observe(document.body, { childList: true })
}
