import { type AssistantQuota, getAssistantQuota } from '../../cloud/ai/ai.ts'
import { failureText } from '../../core/failure.ts'
import { fitText } from '../../core/forms.ts'
import { content, drawPage, element, html, type Markup } from '../../core/markup.ts'
import { dialogOpen } from '../../core/page/dialogs.ts'
import { toast } from '../../core/page/display.ts'
import { patch } from '../../core/patch.ts'
import { latest, pinAccount } from '../../core/pin.ts'
import { normalizedProfileRole } from '../../core/routes.ts'
import { onAccountSwitch, signedInId, state } from '../../core/state.ts'
import { localDateKey } from '../../engine/study-day.ts'
import { markRead } from '../conversations/history.ts'
import { current, type Snapshot, subscribe } from '../conversations/in-memory.ts'
import type { ChatMessage } from '../conversations/parts.ts'
import {
  choiceMarkup,
  composerMarkup,
  headerMarkup,
  isActive,
  messageMarkup,
  outputMarkup,
  PAGE,
  statusMarkup,
  stepsMarkup,
} from './chat-markup.ts'
import { changeComposer, chosenFolder, composer, showComposer } from './composer.ts'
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

// What is left of the day's points

let reading: { quota: AssistantQuota; at: number } | null = null
let readFor = ''
const newest = latest()

/** Reads it once a day for each account and role; whoever could not be told, or could not use the assistant, is told on the next visit. */
export async function refreshQuota({ force = false } = {}) {
  const who = `${signedInId()} ${normalizedProfileRole()} ${localDateKey()}`
  if (!force && readFor === who) return
  readFor = who
  const [account, last] = [pinAccount(), newest()]
  const quota = await getAssistantQuota().catch(() => null)
  if (!account() || !last()) return
  if (quota) reading = { quota, at: Date.now() }
  if (!quota || quota.configured === false || quota.enabled === false) readFor = ''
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
  patch(part('header')!, headerMarkup(reading?.quota.remaining_points, isHeld()))
  part('.log > .empty')!.hidden = Boolean(snapshot?.messages.length) || isHeld('restoring')
  drawMessages(snapshot?.messages ?? [], busy)
  drawReply(snapshot)
  drawWork(snapshot)
  drawPiece('.offers', snapshot?.status === 'waiting' && snapshot.choices.map(choiceMarkup))
  patch(part('.status')!, statusMarkup(snapshot, { quota: reading?.quota, restoring: isHeld('restoring'), restoreError }))
  drawComposer(snapshot, busy)
  // Whose button has done its work by keyboard writes on.
  if (focused && (!focused.isConnected || focused.matches(':disabled'))) instructionField()?.focus({ preventScroll: true })
  drawnId = snapshot?.id ?? ''
  toEnd()
  queueRead()
}

// Messages

const written = new WeakMap<Element, ChatMessage>()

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

function drawPiece(selector: string, markup: Markup | Markup[] | false | undefined) {
  const piece = part(selector)!
  patch(piece, html`${markup}`)
  piece.hidden = !piece.firstChild
}

function drawWork(snapshot: Snapshot | null) {
  const work = part('.work')!
  const reading = below(work) > NEAR_PX
  drawPiece('.work', html`${stepsMarkup(snapshot)}${snapshot?.outputs.map(outputMarkup)}`)
  // What came last is to be seen.
  if (!reading) work.scrollTop = work.scrollHeight
}

// Where the user writes

/** An instruction goes with all of its files. */
export const canSend = ({ text, reading } = composer()) => text.trim() !== '' && !reading && !isActive() && !isHeld()

function drawComposer(snapshot: Snapshot | null, busy: boolean) {
  const form = part<HTMLFormElement>('.composer')!
  const { editing } = composer()
  const folder = !snapshot && chosenFolder()
  const hint = snapshot?.status === 'waiting' ? '补充信息或继续说明要求' : folder ? `在「${folder.title}」中输入指令` : '输入指令'
  form.classList.toggle('editing', Boolean(editing))
  patch(
    form,
    composerMarkup({ ...composer(), kept: snapshot?.attachments ?? [], hint, busy, ready: canSend(), removing: isHeld('removing') }),
  )
  fitText(instructionField()!)
}

/** What is typed is kept for the conversation; of the page only the button hangs on it. */
export function noteTyping(text: string) {
  changeComposer({ text })
  part<HTMLButtonElement>('.send')!.disabled = !canSend()
  fitText(instructionField()!)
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
