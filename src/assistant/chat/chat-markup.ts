/*
 * Builds the markup of the conversation page from plain values and changes nothing itself. `PAGE`
 * is the fixed frame; the functions give the contents of its parts, which `render` in the chat
 * page puts in again whenever the conversation changes. Buttons for messages, choices and outputs
 * carry their position in the conversation's list, and the chat commands use that number to find
 * the entry again. Pieces written as `condition && html` stay empty when the condition fails.
 */
import type { AssistantQuota } from '../../cloud/ai/ai.ts'
import { html, type Markup } from '../../core/markup.ts'
import { icon, type RoomIconName } from '../../core/page/room-icons.ts'
import { attachmentCards } from '../attachments/attachment-preview.ts'
import { current, type Snapshot } from '../conversations/in-memory.ts'
import type { ChatMessage, TaskStep } from '../conversations/parts.ts'
import type { TaskStatus } from '../conversations/run.ts'
import { replyText } from '../conversations/texts.ts'
import { statusLabels } from '../history/history-markup.ts'
import type { Composer } from './composer.ts'
import { replyMarkup } from './reply-markup.ts'

/** The pieces of the conversation's page, as they are drawn. */

export const isActive = (snapshot = current()) => snapshot?.status === 'planning' || snapshot?.status === 'running'

/**
 * The page's drawing finds these parts by their classes. The article for the streamed reply has to
 * stay last in `.messages`, because finished messages are put in before it, and its inner `div`
 * takes the growing text. `aria-live="off"` keeps a screen reader from announcing each bit of it.
 */
export const PAGE = html`<section class="assistant"><header></header><div class="log" role="log" aria-label="对话" tabindex="0"><div class="empty" hidden>${icon('spark')}<b>说出你想做的事</b><p>比如“把昨天错的词做成一份默写”。</p></div><div class="messages"><article class="message" data-assistant-stream="" aria-live="off" hidden><div></div></article></div><div class="work"></div><div class="offers"></div></div><div class="status" role="status"></div><form class="composer" id="aiAssistantForm"></form></section>`

export function headerMarkup(points: unknown, held: boolean): Markup {
  // Anything but a finite number from zero up hides the line. Zero is shown as 0, and 1234 as
  // 1,234.
  const known = typeof points === 'number' && Number.isFinite(points) && points >= 0
  return html`<div><h1>AI 助手</h1>${
    known && html`<p aria-label="今日剩余 ${points} 点">剩余 ${points.toLocaleString('en-US')} 点</p>`
  }</div><button class="button text compact" type="button" data-assistant-action="history">记录</button><button class="button text compact" type="button" data-assistant-action="new" ${held && html`disabled`}>新对话</button>`
}

export function messageMarkup(message: ChatMessage, index: number): Markup {
  const copy = (label: string) =>
    html`<button class="icon-button" type="button" data-assistant-copy="${index}" aria-label="${label}" title="复制">${icon('copy')}</button>`
  // A receipt is decided before the role, so it is a bare line with neither copy nor edit button.
  if (message.receipt) return html`<p class="done">${icon('check', 'small')}${replyText(message.content)}</p>`
  const note = message.onlyWords && html`<small class="muted">这次没有改动词屿里的内容。</small>`
  if (message.role === 'assistant')
    return html`<article class="message"><div>${replyMarkup(message)}</div>${note}${copy('复制回复')}</article>`
  return html`<article class="message user"><p>${message.content}</p>${copy('复制指令')}<button class="icon-button" type="button" data-assistant-edit="${index}" aria-label="编辑指令" title="编辑">${icon('edit')}</button></article>`
}

// What was done

const STEP_ICONS: Partial<Record<TaskStep['status'], RoomIconName>> = {
  completed: 'check',
  waiting: 'timer',
  paused: 'pause',
  cancelled: 'stop',
}
/**
 * Failed steps are left out and not counted: of three steps with one failed, the heading says 2.
 * Without a conversation the list is empty.
 */
const listedSteps = (snapshot: Snapshot | null) => snapshot?.steps.filter(({ status }) => status !== 'error') ?? []

function stepMarkup({ status, title, summary }: TaskStep): Markup {
  // A status without an icon of its own, such as `running`, gets the spinner.
  const name = STEP_ICONS[status]
  // A summary goes before the stock text; a finished step without one has no second line.
  const text = replyText(summary) || (status === 'running' && '正在执行')
  return html`<li data-status="${status}">${name ? icon(name, 'small') : html`<i class="spinner"></i>`}<span>${title}</span>${text && html`<small>${text}</small>`}</li>`
}

/**
 * An empty label falls back to the position counted from one, so index 1 reads “选项 2”.
 */
export const choiceMarkup = ({ label }: { label: string }, i: number): Markup =>
  html`<button class="button secondary" type="button" data-assistant-choice="${i}">${replyText(label) || `选项 ${i + 1}`}</button>`

/** To be seen while something is done, and when it has failed; the user may open and close them in between. */
export const stepsMarkup = (snapshot: Snapshot | null): Markup | false => {
  const steps = listedSteps(snapshot)
  // The wanted state is part of `data-steps` as well: when a task ends well, the value goes from
  // “id true” to “id false”, which sets a real change of state apart from a mere redraw.
  const open = isActive(snapshot) || snapshot?.status === 'error'
  return (
    steps.length > 0 &&
    html`<details class="steps" data-steps="${snapshot?.id} ${String(open)}" ${open && html`open`}><summary>操作记录 · ${steps.length}${icon('down', 'small')}</summary><ol>${steps.map(stepMarkup)}</ol></details>`
  )
}

export const outputMarkup = ({ label }: { label: string }, i: number): Markup =>
  html`<button class="button secondary wide" type="button" data-assistant-output="${i}">${replyText(label) || '查看结果'}${icon('next', 'small')}</button>`

// The line above the field

const COLOURS: Record<TaskStatus, string> = {
  planning: 'busy',
  running: 'busy',
  waiting: 'fuzzy',
  paused: 'fuzzy',
  completed: 'correct',
  cancelled: '',
  error: 'wrong',
}

/** A reply speaks for itself; what tools have done is said to be done. */
function statusText(snapshot: Snapshot): string {
  const { status, messages, outputs, liveStatus } = snapshot
  // What the task says of itself at the moment goes before the general label.
  if (isActive(snapshot)) return replyText(liveStatus) || statusLabels[status]
  if (status !== 'completed') return statusLabels[status]
  const last = messages.at(-1)
  const replied = last?.role === 'assistant' && (last.contentReply || last.fallbackReply)
  // A completed task whose last message is a reply gets no text. If it ended with outputs but no
  // reply, the label says that it is done; with no messages, steps or outputs there is nothing to
  // report.
  return !replied && (messages.length || listedSteps(snapshot).length || outputs.length) ? statusLabels.completed : ''
}

interface Surroundings {
  /**
   * Missing until the points have been read, and then no notice about the setup is shown.
   */
  quota?: AssistantQuota
  /** The last conversation is being brought back. */
  restoring: boolean
  /**
   * Empty when nothing failed; otherwise it brings the retry button, whatever the conversation's
   * status.
   */
  restoreError: string
}

export function statusMarkup(snapshot: Snapshot | null, { quota, restoring, restoreError }: Surroundings): Markup {
  // Restoring hides the conversation's own status. Past this line a text without `restoring` can
  // only come from a snapshot, which is why `snapshot!` holds below.
  const text = restoring ? '正在恢复任务…' : snapshot && statusText(snapshot)
  const { configured, enabled } = quota ?? {}
  // Compared with `false` itself, so an unknown setting isn't reported as missing. An assistant
  // that isn't configured is reported as such even if it is also switched off.
  const missing = configured === false ? 'AI 助手待配置' : enabled === false && 'AI 助手未开启'
  const command = (verb: string, label: string) =>
    html`<button class="button text compact" type="button" data-assistant-action="${verb}">${label}</button>`
  // The conversation's own error goes before a failed restore, so one alert is shown at a time.
  const error = snapshot?.error || restoreError
  return html`${text && html`<span class="state ${restoring ? 'busy' : COLOURS[snapshot!.status]}">${text}</span>`}${
    missing && html`<span class="state">${missing}</span>`
  }${!restoring && snapshot && ['error', 'cancelled', 'paused'].includes(snapshot.status) && command('resume', '继续')}${
    isActive(snapshot) && command('cancel', '停止')
  }${restoreError && command('restore', '重试')}${error && html`<p role="alert">${replyText(error) || '操作未完成，请重试'}</p>`}`
}

// Where the user writes

interface Writing extends Pick<Composer, 'text' | 'attachments' | 'reading' | 'editing'> {
  /** Files that the conversation has already. */
  kept: Snapshot['attachments']
  hint: string
  /**
   * Locks the attach button, as an unfinished reading of files does; the field itself stays open
   * for writing.
   */
  busy: boolean
  /** What is written can be sent. */
  ready: boolean
  removing: boolean
}

/**
 * The line break after the opening `textarea` tag is needed: an HTML parser drops the first one
 * there, so without it a text beginning with an empty line would lose that line. The send buttons
 * have no `type` and therefore submit the form, while the others are marked `button` so that they
 * don't.
 */
export const composerMarkup = ({ text, attachments, reading, editing, kept, hint, busy, ready, removing }: Writing): Markup =>
  html`<textarea name="instruction" rows="3" aria-label="指令" placeholder="${hint}">
${text}</textarea><div class="files" ${
    !kept.length && !attachments.length && !reading && html`hidden`
  }>${kept.length > 0 && attachmentCards(kept, 'retained', { removing })}${attachments.length > 0 && attachmentCards(attachments, 'draft', { removing })}${
    reading && html`<span class="file" role="status"><i class="spinner"></i>正在读取附件…</span>`
  }</div><button class="icon-button attach" type="button" data-assistant-action="attach" aria-label="添加附件" ${
    (busy || reading) && html`disabled`
  }>${icon('attach')}</button><button class="button text compact cancel" type="button" data-assistant-action="cancel-edit" ${
    !editing && html`hidden`
  }>取消</button>${
    editing
      ? html`<button class="icon-button send" ${!ready && html`disabled`}>重新发送</button>`
      : html`<button class="icon-button send" aria-label="发送" ${!ready && html`disabled`}>${icon('send')}</button>`
  }`
