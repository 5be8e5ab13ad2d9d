import type { Command } from '../core/commands.ts'
import { failureText } from '../core/failure.ts'
import { busyButton } from '../core/forms.ts'
import { closeDialog } from '../core/page/dialogs.ts'
import { toast } from '../core/page/display.ts'
import { pinPage } from '../core/pin.ts'
import { currentBookCompletionMetrics } from '../learning/counts.ts'
import { allDueProgressEntries } from '../learning/lists.ts'
import { beginStudySession } from './begin.ts'
import { beginWithTask } from './learning-task.ts'
import { setTodayTarget, todayTarget } from './plan/today.ts'

const SLOW_MS = 120

/** Runs the start of a session for a button: once at a time, and with a word when it takes long. */
export async function runStudyButton(button: HTMLElement | null, start: () => Promise<unknown>): Promise<void> {
  if (!(button instanceof HTMLButtonElement) || button.disabled) return
  const releases = [busyButton(button)]
  const slow = setTimeout(() => releases.push(busyButton(button, '正在准备…')), SLOW_MS)
  try {
    await start()
  } catch (error) {
    toast(`学习启动失败：${failureText(error, '请稍后重试')}`)
  } finally {
    clearTimeout(slow)
    for (const release of releases) release()
  }
}

/** How many items "再学" adds when its button doesn't say. */
const DEFAULT_BATCH = 10

async function addMore(button: HTMLElement) {
  // There is nothing more to learn: the whole book is reviewed.
  if (currentBookCompletionMetrics().complete) toast('当前词书初学已完成，临时加量已暂停')
  else {
    setTodayTarget(todayTarget() + (Number(button.dataset.count) || DEFAULT_BATCH))
    toast('今日目标已加量')
  }
  await beginStudySession('new')
}

/** Goes on with what a teacher has set, in its book: what is due comes first. */
async function continueWithTask() {
  const current = pinPage()
  await beginWithTask(true)
  if (!current()) return
  await beginStudySession(allDueProgressEntries().length > 0 ? 'review' : 'new')
}

/** Every button that starts a session names its mode. */
const MODES = ['new', 'review', 'history', 'weak'] as const
const modeOf = ({ dataset }: HTMLElement) => MODES.find(mode => mode === (dataset.startStudy ?? dataset.homeStudy)) ?? 'new'

export const studyStartCommands: Command[] = [
  {
    on: '[data-start-study], [data-home-study]',
    run(button) {
      closeDialog()
      return runStudyButton(button, () => beginStudySession(modeOf(button)))
    },
  },
  { on: '[data-action="continue-learning"]', run: button => runStudyButton(button, continueWithTask) },
  { on: '[data-action="add-more"]', run: button => runStudyButton(button, () => addMore(button)) },
]
