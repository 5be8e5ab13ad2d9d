import { type Command, isFirstTap } from '../../core/commands.ts'
import { html } from '../../core/markup.ts'
import { closeDialog, dialogOpen, openDialog } from '../../core/page/dialogs.ts'
import type { ToolContext } from './tool.ts'

/** The sheet on which a person agrees to what the assistant is about to do. Its answer is no, however it disappears, but for one press. */

/** The sheet that is open was agreed to. */
let agreed = false

/**
 * `name` says what is changed, or what is done. It is shown whole: nobody agrees to what they haven't seen. Where something is lost, `loses` is
 * the heading.
 */
export async function confirm(name: string, { signal, isCurrent }: ToolContext, loses?: string): Promise<boolean> {
  // What a person is busy with isn't taken from them.
  if (signal.aborted || !isCurrent() || dialogOpen()) return false
  return new Promise(answer => {
    const sheet = openDialog(
      loses ?? '确认操作',
      html`<p class="asked">${name}</p>
        <div class="actions"><button class="button secondary" type="button" data-assistant-confirm="cancel">取消</button>
          <button class="button primary ${loses && 'danger'}" type="button" data-assistant-confirm="confirm">确认</button></div>`,
      {
        closed() {
          signal.removeEventListener('abort', stop)
          const yes = agreed && isCurrent()
          agreed = false
          answer(yes)
        },
      },
    )
    const stop = () => void closeDialog(sheet)
    signal.addEventListener('abort', stop)
  })
}

/** Only a press by a person counts, none that a script has made, and no second tap: the next sheet may lie there already, unread. */
export const confirmCommands: Command[] = [
  {
    on: '[data-assistant-confirm]',
    when: (button, event) => event.isTrusted && isFirstTap(button, event),
    run(button) {
      agreed = button.dataset.assistantConfirm === 'confirm'
      closeDialog(button)
    },
  },
]
