import { type Command, isFirstTap } from '../../core/commands.ts'
import { html } from '../../core/markup.ts'
import { closeDialog, dialogOpen, openDialog } from '../../core/page/dialogs.ts'
import { type ToolContext, visibleTitle } from '../tools/tool.ts'

/** The sheet on which a person agrees to what the assistant is about to do. Its answer is no, however it disappears, but for one press. */

const HEADINGS: Record<string, string> = {
  delete_wordbook: '删除词书',
  delete_article: '删除文章',
  manage_favorite_wordbook: '删除收藏词本',
}

/** The sheet that is open was agreed to. */
let agreed = false

/** `name` says what the action is done to, or what it does. It is shown whole: nobody agrees to what they haven't seen. */
export async function confirm(action: string, details: Record<string, unknown>, { signal, isCurrent }: ToolContext): Promise<boolean> {
  // What a person is busy with isn't taken from them.
  if (signal.aborted || !isCurrent() || dialogOpen()) return false
  return new Promise(answer => {
    const sheet = openDialog(
      HEADINGS[action] ?? '确认操作',
      html`<p class="asked">${visibleTitle(details.name ?? details.title, '所选内容')}</p>
        <div class="actions"><button class="button secondary" type="button" data-assistant-confirm="cancel">取消</button>
          <button class="button primary ${HEADINGS[action] && 'danger'}" type="button" data-assistant-confirm="confirm">确认</button></div>`,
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
