/*
 * Shows the prompt that goes with the composer's import mode in a sheet, where it can be edited,
 * saved to the account and copied. The simple prompt lives in the study preferences in `state`,
 * the complete one in the settings record. Typing goes into `unsaved`, which wins over the stored
 * text when the sheet is drawn and is cleared by a successful save or an account switch. Code that
 * goes on after a request first checks the account and the sheet it began with.
 */
import { AppError } from '../../cloud/errors.ts'
import type { Command } from '../../core/commands.ts'
import { failureText } from '../../core/failure.ts'
import { copyText } from '../../core/files/clipboard.ts'
import { html } from '../../core/markup.ts'
import { openDialog, pinDialog } from '../../core/page/dialogs.ts'
import { toast } from '../../core/page/display.ts'
import { pinAccount } from '../../core/pin.ts'
import { saveStudyPreferenceChanges } from '../../core/settings/settings.ts'
import { onAccountSwitch, state } from '../../core/state.ts'
import { configured } from '../../private_library/requests.ts'
import { getSettings, patchSettings } from '../../private_library/settings.ts'
import { recordOf } from '../../private_library/store.ts'
import { type ImportMode, wordbookDraft } from './import-draft.ts'
import { completeWordbookPrompt } from './import-prompts.ts'

/** The texts with which an AI makes the lists and documents that can be imported. */

const LONGEST = 6000

/** What the learner gives an AI to get a text for the mode. */
export const currentWordbookPrompt = (mode: ImportMode): string =>
  mode === 'complete' ? completeWordbookPrompt(recordOf('settings')?.data.rich_wordbook_prompt ?? '') : state.settings.wordbookPrompt

/** Changed texts that aren't saved: closing the sheet keeps them. */
let unsaved: Partial<Record<ImportMode, string>> = {}
// Without this, the next account would find the former one's draft in its sheet and could save it
// as its own.
onAccountSwitch(() => {
  unsaved = {}
})

const shownMode = (): ImportMode => wordbookDraft()?.importMode ?? 'simple'
const part = <E extends HTMLElement>(selector: string) => document.querySelector<E>(`#wordbookPromptModal ${selector}`)
const promptField = () => part<HTMLTextAreaElement>('textarea')

/** Shows the prompt of the composer's mode above it. */
export function showWordbookPromptEditor() {
  const mode = shownMode()
  openDialog(
    mode === 'complete' ? '完整词条提示词' : '简易导入提示词',
    html`<p class="note">编辑后保存到当前账号，其他设备会自动同步。</p>
      <div class="form"><textarea class="field" rows="11" spellcheck="false" aria-label="提示词" readonly>
${unsaved[mode] ?? currentWordbookPrompt(mode)}</textarea></div>
      <div class="actions">
        <button class="button secondary" type="button" data-action="edit-wordbook-prompt">编辑</button>
        <button class="button secondary" type="button" data-action="save-wordbook-prompt" disabled>保存</button>
        <button class="button primary" type="button" data-action="copy-wordbook-prompt">复制</button>
      </div>`,
    { layer: 'wordbookPromptModal' },
  )
  // A kept draft opens ready for editing, and nothing is fetched that could replace it. Only the
  // complete prompt is asked for anew.
  if (unsaved[mode] !== undefined) setWordbookPromptEditing(true)
  else if (mode === 'complete') void showNewestPrompt()
}

/** Another device may have changed it. What is being written stays. */
async function showNewestPrompt() {
  const field = promptField()!
  // Both are pinned before the request, so that the answer is measured against the account and
  // sheet that asked for it.
  const [account, open] = [pinAccount(), pinDialog(field)]
  try {
    await getSettings()
  } catch {
    // The last known one shows.
    return
  }
  // `readOnly` is read after the wait: whoever pressed edit in the meantime keeps the text in the
  // field.
  if (account() && open() && field.readOnly) field.value = currentWordbookPrompt('complete')
}

function setWordbookPromptEditing(editing: boolean) {
  const field = promptField()!
  field.readOnly = !editing
  part<HTMLButtonElement>('[data-action="edit-wordbook-prompt"]')!.disabled = editing
  part<HTMLButtonElement>('[data-action="save-wordbook-prompt"]')!.disabled = !editing
  field.focus({ preventScroll: true })
}

async function saveWordbookPrompt() {
  const mode = shownMode()
  const field = promptField()!
  const typed = field.value.trim()
  // Counted after trimming: 6000 characters pass, 6001 don't. The message has the number written
  // out, so it must change along with `LONGEST`.
  if (typed.length > LONGEST) return toast('提示词不能超过 6000 个字符')
  const [account, open] = [pinAccount(), pinDialog(field)]
  try {
    if (mode === 'simple') saveStudyPreferenceChanges({ wordbookPrompt: typed })
    else {
      // Thrown, not returned, so that it ends in the `catch` below like a failed request. The
      // draft stays in `unsaved`.
      if (!configured()) throw new AppError('提示词同步暂不可用')
      await patchSettings({ rich_wordbook_prompt: completeWordbookPrompt(typed) })
    }
    // The order matters: after a switch, `unsaved` belongs to another account and must not be
    // touched. With the same account the draft is done with even if the sheet was closed; only the
    // field and the toast need it open.
    if (!account()) return
    delete unsaved[mode]
    if (!open()) return
    field.value = currentWordbookPrompt(mode)
    setWordbookPromptEditing(false)
    toast(mode === 'simple' ? '提示词已保存并同步到当前账号' : '完整词条提示词已保存')
  } catch (error) {
    if (account() && open()) toast(`保存失败：${failureText(error, '请重试')}`)
  }
}

async function copyWordbookPrompt() {
  try {
    await copyText(promptField()?.value || currentWordbookPrompt('simple'))
    toast('提示词已复制')
  } catch {
    toast('复制失败，请长按文本复制')
  }
}

export const promptCommands: Command[] = [
  { on: '[data-action="open-wordbook-prompt"]', run: showWordbookPromptEditor },
  { on: '[data-action="edit-wordbook-prompt"]', run: () => setWordbookPromptEditing(true) },
  { on: '[data-action="save-wordbook-prompt"]', run: saveWordbookPrompt },
  { on: '[data-action="copy-wordbook-prompt"]', run: copyWordbookPrompt },
]
export const promptInputs: Command[] = [
  {
    on: '#wordbookPromptModal textarea',
    run(field) {
      // An emptied field is kept as '' and counts as a draft: `??` and the test for `undefined`
      // let it through, so the sheet opens again empty and editable.
      unsaved[shownMode()] = (field as HTMLTextAreaElement).value
    },
  },
]
