/*
 * Draws two dialogs for the run in `listening`, one for how it plays and one for when it stops,
 * and turns what is chosen in them into calls on its player. The settings sheet keeps no copy of
 * the settings: a change goes to the player, from there to the training, and the sheet is then
 * drawn anew from the player. What the module itself remembers is whether the field for a number
 * is open and which sleep time was last chosen.
 */
import type { Command } from '../../core/commands.ts'
import { html } from '../../core/markup.ts'
import { closeDialog, openDialog } from '../../core/page/dialogs.ts'
import { patch } from '../../core/patch.ts'
import { changeScope, changeTrainingSettings } from './audio-training.ts'
import { fallSilent, listening, listeningTraining, stopPreview } from './listening.ts'
import { SLEEP_MINUTES, SLEEP_OVER } from './player.ts'
import { RATES, type TrainingScope, type TrainingSettings } from './training.ts'
import { choicesMarkup, scopesMarkup } from './training-page.ts'

/** The sheets of the listening page. */

/** The field for another number of plays is open. */
let custom = false

const FEW = [1, 2, 3]
const rateText = (rate: number) => rate.toFixed(1)

function settingsMarkup() {
  if (!listening) return html``
  const { run, player } = listening
  const { mode, repeats, rate } = player.settings
  // A count without a button of its own opens the field too: 5 does, and so does 0, which is
  // endless play and leaves the field empty.
  const own = custom || !FEW.includes(repeats)
  const radio = (name: string, value: number, label: string, chosen: boolean) =>
    html`<button type="button" role="radio" data-audio-setting="${name}" data-value="${value}" aria-checked="${String(chosen)}">${label}</button>`
  return html`${scopesMarkup(run.scope)}
    <h3>播放方式</h3>
    ${choicesMarkup(
      'data-audio-mode',
      [
        ['rapid', '速刷模式', '仅播放单词'],
        ['basic', '基础模式', '播放单词 + 词义'],
        ['advanced', '进阶模式', '播放单词 + 例句'],
      ],
      mode,
    )}
    <h3>单词播放次数</h3>
    <div class="segmented wide" role="radiogroup" aria-label="单词播放次数">${FEW.map(times => radio('repeats', times, `${times}次`, !own && times === repeats))}
      <button type="button" role="radio" data-audio-action="custom-repeats" aria-checked="${String(own)}">自定义</button></div>
    ${
      own &&
      html`<form class="custom audio-custom-repeats" novalidate>
        <label>播放次数<input class="field" name="repeats" type="text" inputmode="numeric" autocomplete="off" value="${repeats || ''}"></label>
        <button class="button secondary compact">应用</button>
      </form>
      <p class="note" role="status">${repeats === 0 && '当前为无限播放，应用次数后生效'}</p>`
    }
    <h3>倍速</h3>
    <div class="segmented wide" role="radiogroup" aria-label="倍速">${RATES.map(value => radio('rate', value, rateText(value), value === rate))}</div>`
}

function showListeningSettings() {
  custom = false
  openDialog('播放设置', html`<div class="training-sheet">${settingsMarkup()}</div>`)
}

const redraw = (inside: Element) => patch(inside.closest('.training-sheet') as Element, settingsMarkup())

function set(inside: Element, changes: Partial<TrainingSettings>) {
  if (!listening) return
  stopPreview()
  // The player takes the changes first, because what is passed on next is its whole settings, not
  // just the ones that changed.
  listening.player.set(changes)
  changeTrainingSettings(listening.player.settings)
  redraw(inside)
}

function openCustom(button: Element) {
  custom = true
  // The field is in the page only after this, so selecting its text has to wait for it.
  redraw(button)
  document.querySelector<HTMLInputElement>('.audio-custom-repeats input')?.select()
}

function applyCustom(form: HTMLElement) {
  const field = form.querySelector('input') as HTMLInputElement
  const text = field.value.trim()
  const repeats = Number(text)
  // An empty text would become 0, hence its own check. 0, 2.5 and -1 are refused, so endless play
  // can't be entered here; 12 passes.
  const valid = text !== '' && Number.isSafeInteger(repeats) && repeats >= 1
  field.setAttribute('aria-invalid', String(!valid))
  if (valid) return set(form, { repeats })
  // Relies on the markup above, where the note follows the form directly.
  const note = form.nextElementSibling as HTMLElement
  note.textContent = '请输入正整数播放次数'
  note.classList.add('failed')
  field.focus()
}

/** The last choice. */
let minutes = 0

function showTimer() {
  // `sleepAt` is a moment, not a choice, so `minutes` has to tell which choice to mark.
  const { sleepAt = 0, error } = listening?.player ?? {}
  // Once the time is over none of them holds.
  const current = sleepAt > 0 ? String(minutes) : error === SLEEP_OVER ? null : '0'
  const choices = [...SLEEP_MINUTES.map(value => [String(value), `${value} 分钟`] as const), ['0', '不开启'] as const]
  openDialog('定时关闭', choicesMarkup('data-audio-timer', choices, current))
}

export const listeningSheetCommands: Command[] = [
  {
    on: '[data-audio-scope]',
    when: () => listening !== null,
    run({ dataset }) {
      if (!listening) return
      // The run falls silent before its scope is changed; the settings sheet goes along as a
      // callback.
      fallSilent()
      closeDialog()
      changeScope(listeningTraining, dataset.audioScope as TrainingScope, showListeningSettings)
    },
  },
  { on: '[data-audio-mode]', run: button => set(button, { mode: button.dataset.audioMode as TrainingSettings['mode'] }) },
  {
    on: '[data-audio-setting]',
    run(button) {
      const { audioSetting, value } = button.dataset
      // Cleared before the redraw in `set`, or the field would stay open with 2 chosen.
      if (audioSetting === 'repeats') custom = false
      set(button, { [audioSetting as 'repeats' | 'rate']: Number(value) })
    },
  },
  { on: '[data-audio-action="custom-repeats"]', run: openCustom },
  { on: '.listening [data-audio-action="settings"]', run: showListeningSettings },
  { on: '.listening [data-audio-action="timer"]', run: showTimer },
  {
    on: '[data-audio-timer]',
    run({ dataset }) {
      minutes = Number(dataset.audioTimer)
      listening?.player.sleepIn(minutes)
      closeDialog()
    },
  },
]
export const listeningSubmits: Command<SubmitEvent>[] = [{ on: '.audio-custom-repeats', run: applyCustom }]
