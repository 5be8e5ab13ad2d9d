/*
 * Turns taps, typing and submitting on the conversation page into work on the composer and the
 * task, and shows a running task to the rest of the app. Buttons carry an index in a data
 * attribute, which a command looks up in the current conversation or composer before it acts. Work
 * that waits pins the account first, and where it touches a draft the composer's id too, so a late
 * result neither reaches another account nor lands in another conversation's draft. Changes to the
 * composer are followed by `render`, which draws them. `openChat` has to run once to connect the
 * page, the dock and the phone to the conversations.
 */
import { type Command, isFirstTap } from '../../core/commands.ts'
import { failureText } from '../../core/failure.ts'
import type { Page } from '../../core/features.ts'
import { copyText } from '../../core/files/clipboard.ts'
import { android } from '../../core/host.ts'
import { html } from '../../core/markup.ts'
import { toast } from '../../core/page/display.ts'
import { type DockRow, dockRows, syncDock } from '../../core/page/dock.ts'
import { icon } from '../../core/page/room-icons.ts'
import { pinAccount } from '../../core/pin.ts'
import { onAccountSwitch } from '../../core/state.ts'
import { choose } from '../attachments/attachment-chooser.ts'
import { type FileScope, openAttachment } from '../attachments/attachment-preview.ts'
import { removeAttachment } from '../conversations/history.ts'
import { current, runningTask, subscribe } from '../conversations/in-memory.ts'
import { statusLabels } from '../history/history-markup.ts'
import { cancel, resume, submit } from '../tasks/tasks.ts'
import type { Attachment } from '../tools/tool.ts'
import { isActive } from './chat-markup.ts'
import {
  canSend,
  followConversations,
  followFromNow,
  holding,
  instructionField,
  isHeld,
  noteTyping,
  refreshQuota,
  render,
} from './chat-page.ts'
import { changeComposer, chosenFolder, composer, composerId, emptyComposer, expectConversation, joined } from './composer.ts'
import { messageText } from './reply-markup.ts'
import { openResult } from './result-links.ts'
import { newConversation, restoreLast } from './shown-conversation.ts'

/** What the user can do in the conversation. */

export const chatPage: Page = {
  draw() {
    render()
    void refreshQuota()
    void restoreLast()
  },
}

/** A failure is told to the account that has asked. */
async function telling(otherwise: string, work: () => Promise<unknown>) {
  // Pinned before the work starts; after a switch of account the failure is dropped silently.
  const account = pinAccount()
  try {
    await work()
  } catch (error) {
    if (account()) toast(failureText(error, otherwise))
  }
}

// Instructions

async function send() {
  const { text, attachments, editing } = composer()
  const instruction = text.trim()
  // Read before `submit`, which may bring a conversation into being. The chosen folder is passed
  // on just for a first instruction.
  const begins = !current()
  if (!canSend()) return
  const [account, id, folder] = [pinAccount(), composerId(), chosenFolder()]
  // Emptied before the wait, so that the user can already write the next instruction; what is
  // needed of the old draft was taken out above.
  emptyComposer()
  if (begins) expectConversation()
  followFromNow()
  render()
  try {
    await submit(instruction, {
      attachments: [...attachments],
      ...(begins && folder && { folderId: folder.id }),
      ...(editing && { editedMessageId: editing.messageId }),
    })
  } catch (error) {
    // Under another account the draft isn't put back and nothing is told.
    if (!account()) return
    expectConversation(false)
    // Refused before anything was done: it stands where it was written, before what was typed since.
    changeComposer({ ...joined({ text: instruction, attachments }, composer(id)), editing }, id)
    toast(failureText(error, '任务未能开始'))
  }
  render()
}

function edit({ dataset }: HTMLElement) {
  const message = current()?.messages[Number(dataset.assistantEdit)]
  if (message?.role !== 'user' || isActive() || isHeld('restoring')) return
  const { text, attachments, editing } = composer()
  // Going from one edited message to another keeps the first draft. With “abc” in the field,
  // editing message 1 and then message 3 still leaves “abc” in `before`, and `endEdit` brings it
  // back.
  const before = editing?.before ?? { text, attachments }
  changeComposer({ text: message.content, attachments: [], editing: { messageId: message.id, before } })
  writeOn()
}

function endEdit() {
  const { editing } = composer()
  if (!editing) return
  // Clearing `reading` also gives up files that are still being read: `attach` then no longer
  // finds its own mark and drops them.
  changeComposer({ ...editing.before, reading: null, editing: null })
  writeOn()
}

function writeOn() {
  render()
  // The field is looked up after `render`, which has put the new text in, so that the caret goes
  // behind its last character.
  const field = instructionField()
  field?.focus()
  field?.setSelectionRange(field.value.length, field.value.length)
}

/**
 * Without an instruction the task simply resumes; an offered choice passes its value. Commands
 * have to wrap the call, or the tapped element would arrive as the instruction.
 */
const goOn = (instruction?: string) => telling('任务无法继续', () => resume(instruction))

function answer({ dataset }: HTMLElement) {
  const choice = current()?.choices[Number(dataset.assistantChoice)]
  // A choice tapped while the task is active, or one that is gone by now, does nothing.
  if (choice && !isActive()) return goOn(choice.value)
}

// Files

const attach = () =>
  telling('读取文件失败', async () => {
    if (isActive()) return
    // The symbol belongs to this one reading, so an earlier reading that ends late can't clear the
    // mark of a newer one.
    const [account, id, reading] = [pinAccount(), composerId(), Symbol()]
    let files: Attachment[] = []
    try {
      // The mark is set in the callback, not before the call. If the callback never ran, the check
      // at the end finds no mark and leaves the composer alone.
      files = await choose(() => {
        changeComposer({ reading }, id)
        render()
      })
    } finally {
      // They wait where they were chosen, whatever is shown by now, unless the user has given them up.
      if (account() && composer(id).reading === reading) {
        // Adds to the attachments as they are now, not as they were at the start. After a failure
        // `files` is still empty, so this merely ends the reading.
        changeComposer({ attachments: [...composer(id).attachments, ...files], reading: null }, id)
        render()
      }
    }
  })

function dropFile({ dataset }: HTMLElement) {
  const dropped = Number(dataset.assistantRemoveFile)
  // Compares positions, not files, so of two equal attachments just the tapped one goes.
  changeComposer({ attachments: composer().attachments.filter((_, i) => i !== dropped) })
  render()
}

function removeKept({ dataset }: HTMLElement) {
  if (isActive()) return toast('请先停止当前任务后再删除附件')
  if (isHeld('removing')) return
  // `holding` stands inside `telling`, so the hold is lifted before a failure is told.
  return telling('附件删除未能保存', () => holding('removing', () => removeAttachment(dataset.assistantRemoveRetained!)))
}

function openFile({ dataset }: HTMLElement) {
  const scope = dataset.assistantFileScope as FileScope
  // Drafts come from the composer, files of other scopes from the conversation; an index that no
  // longer fits gives `undefined`.
  const files = scope === 'draft' ? composer().attachments : current()?.attachments
  return openAttachment(scope, files?.[Number(dataset.assistantOpenFile)])
}

// Commands

const verb = (name: string) => `[data-assistant-action="${name}"]`

export const chatCommands: Command[] = [
  { on: '[data-assistant-remove-file]', run: dropFile },
  { on: '[data-assistant-remove-retained]', run: removeKept },
  { on: '[data-assistant-open-file]', run: openFile },
  {
    on: '[data-assistant-copy]',
    run({ dataset }) {
      const message = current()?.messages[Number(dataset.assistantCopy)]
      if (message) return telling('复制失败', () => copyText(messageText(message)))
    },
  },
  { on: '[data-assistant-edit]', run: edit },
  { on: '[data-assistant-choice]', when: isFirstTap, run: answer },
  {
    on: '[data-assistant-output]',
    run({ dataset }) {
      const link = current()?.outputs[Number(dataset.assistantOutput)]
      if (link) return telling('结果暂时无法打开', () => openResult(link))
    },
  },
  // Both stand in the same place.
  { on: verb('cancel'), when: isFirstTap, run: () => cancel() },
  { on: verb('resume'), when: isFirstTap, run: () => goOn() },
  { on: verb('cancel-edit'), run: endEdit },
  { on: verb('restore'), run: () => restoreLast({ again: true }) },
  { on: verb('new'), run: () => telling('新任务未能开始', () => newConversation()) },
  { on: verb('attach'), run: attach },
  { on: '[data-action="close-assistant"]', run: dismissDockRow },
]

/**
 * Typing goes to `noteTyping` and not to `render`, so a keystroke doesn't draw the whole page.
 */
export const chatInputs: Command[] = [{ on: '#aiAssistantForm textarea', run: field => noteTyping((field as HTMLTextAreaElement).value) }]

export const chatSubmits: Command<SubmitEvent>[] = [{ on: '#aiAssistantForm', run: send }]

// On other pages

/** The task whose row the user has closed. */
let dismissed = ''
onAccountSwitch(() => {
  dismissed = ''
})

dockRows.push((): DockRow | null => {
  // Only the id of the closed row is remembered, so the next task shows its row again.
  const task = runningTask()
  if (!task || task.id === dismissed) return null
  return {
    route: 'ai-assistant',
    icon: 'spark',
    title: 'AI 助手',
    status: statusLabels[task.status],
    after: html`<button class="icon-button" type="button" data-action="close-assistant" aria-label="关闭助手悬浮入口">${icon('close')}</button>`,
  }
})

function dismissDockRow() {
  dismissed = runningTask()?.id ?? ''
  syncDock()
}

/** The phone lets the page work on in the background while a task runs. */
let working = false

function followWork() {
  subscribe((_, { streaming }) => {
    // Growing reply text changes neither the dock row nor whether a task runs.
    if (streaming) return
    syncDock()
    // The phone is told of changes alone: when a task starts `working` turns true and one call
    // goes out; further updates of the running task end here.
    if (working === (runningTask() !== null)) return
    working = !working
    android()?.setAssistantBackground?.(working)
  })
  // Once the phone has ended background work, no task may go on, whichever conversation it belongs
  // to.
  window.addEventListener('quillora:assistant-background-stopped', () => cancel({ all: true }))
}

export function openChat() {
  followConversations()
  followWork()
}
