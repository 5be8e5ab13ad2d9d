/*
 * Shows the dialogs behind the study page's menu: the study settings, the order of the card's tabs
 * and the read-aloud mode. The commands at the end tie buttons to them, and one dialog leads to
 * another through the data-action of its buttons. Nothing waits for a final confirmation: a
 * changed order or a chosen mode is handed to saveStudyPreferenceChanges at once. While rows are
 * sorted, the list in the document is itself the order, and saveOrder reads it from there.
 */
import type { Command } from '../../core/commands.ts'
import { html, type Markup } from '../../core/markup.ts'
import { openDialog } from '../../core/page/dialogs.ts'
import { icon } from '../../core/page/icons.ts'
import { pinAccount } from '../../core/pin.ts'
import type { DetailReadAloudMode } from '../../core/settings/choices.ts'
import { saveStudyPreferenceChanges } from '../../core/settings/settings.ts'
import { state } from '../../core/state.ts'
import { stopItemStudyReadAloud } from '../card/read-aloud.ts'
import { orderedTabs, TAB_LABELS } from '../card/tabs.ts'
import { currentStudyItem } from '../session.ts'

const choice = (action: string, label: string | Markup) =>
  html`<button type="button" data-action="${action}">${label}${icon('next', 'small')}</button>`
const back = html`<div class="actions"><button class="button primary" type="button" data-action="open-study-filter">完成</button></div>`

export const showStudyMore = () =>
  openDialog(
    '更多',
    html`<div class="choices">${choice('open-study-filter', '学习设置')}${
      currentStudyItem() && choice('open-word-feedback', html`<span>纠错反馈<small>报告释义、词性、音标、例句等问题</small></span>`)
    }</div>`,
  )

export const showStudyFilter = () =>
  openDialog(
    '学习设置',
    html`<div class="choices">${choice('study-knowledge-order', '知识点排序')}${choice('study-read-aloud', '朗读设置')}</div>
    <div class="actions"><button class="button primary" type="button" data-action="modal-close">完成</button></div>`,
  )

// The order of the card's tabs

/** Below this a finger only presses. */
const SLACK = 5

export function showStudyKnowledgeOrder() {
  const sheet = openDialog(
    '知识点排序',
    html`<p class="note">拖动上下排序，越靠上越靠左</p>
    <ul class="choices order">${orderedTabs().map(
      tab => html`<li><button type="button" data-study-order-key="${tab}" aria-label="${TAB_LABELS[tab]}，上下方向键调整顺序">
        <b>${TAB_LABELS[tab]}</b>${icon('handle', 'small')}
      </button></li>`,
    )}</ul>
    ${back}`,
  )
  makeSortable(sheet.querySelector('.order') as HTMLElement)
}

/** Keeps the order in which the list shows the tabs. */
function saveOrder(list: HTMLElement) {
  const shown = [...list.querySelectorAll<HTMLElement>('[data-study-order-key]')].map(row => row.dataset.studyOrderKey)
  // A press without a move, or a row put back in its place, ends here and stores nothing. The keys
  // are compared as joined text, since two separate arrays aren't equal by ===.
  if (shown.join() === orderedTabs().join()) return
  saveStudyPreferenceChanges({ itemStudyTabOrder: shown })
}

const rowOf = ({ target }: Event) => (target as Element).closest<HTMLElement>('li')

function makeSortable(list: HTMLElement) {
  let drag: { row: HTMLElement; pointerId: number; startY: number; moves: boolean; original: Element[]; account(): boolean } | null = null

  list.addEventListener('pointerdown', event => {
    const row = rowOf(event)
    if (!row || !event.isPrimary || event.button !== 0) return
    event.preventDefault()
    row.querySelector('button')?.focus()
    // With the capture, moves and release reach the list even when the pointer has left it. Their
    // target is then the list, so the row has to be remembered in drag.
    list.setPointerCapture(event.pointerId)
    row.classList.add('is-dragging')
    drag = { row, pointerId: event.pointerId, startY: event.clientY, moves: false, original: [...list.children], account: pinAccount() }
  })

  list.addEventListener('pointermove', event => {
    if (event.pointerId !== drag?.pointerId) return
    const { row, startY } = drag
    // Pressed at 100, a finger at 104 moves nothing and one at 105 starts the sorting. From then
    // on moves stays true, so going back to 101 still counts.
    drag.moves ||= Math.abs(event.clientY - startY) >= SLACK
    if (!drag.moves) return
    const others = [...list.children].filter(other => other !== row)
    // The row goes before the first other row whose middle lies below the pointer. With middles at
    // 120 and 170 and the pointer at 130 it lands between them; below both, next is undefined and
    // it goes to the end.
    const next = others.find(other => {
      const { top, height } = other.getBoundingClientRect()
      return top + height / 2 > event.clientY
    })
    if ((next ?? null) !== row.nextElementSibling) list.insertBefore(row, next ?? null)
  })

  const finish = (event: PointerEvent) => {
    if (event.pointerId !== drag?.pointerId) return
    const { row, original, account } = drag
    drag = null
    row.classList.remove('is-dragging')
    // Appending children that are already in the list moves them, which brings back the order from
    // before the drag. After a switch of account nothing is saved, as the order was made under the
    // other one.
    if (event.type === 'pointercancel' || !account()) list.append(...original)
    else saveOrder(list)
  }
  list.addEventListener('pointerup', finish)
  list.addEventListener('pointercancel', finish)

  list.addEventListener('keydown', event => {
    const row = rowOf(event)
    if (!row || (event.key !== 'ArrowUp' && event.key !== 'ArrowDown')) return
    event.preventDefault()
    const neighbour = event.key === 'ArrowUp' ? row.previousElementSibling : row.nextElementSibling
    if (!neighbour) return
    // The neighbour jumps over the row, not the row over the neighbour. Taking the focused row out
    // of the document could lose the focus, and with it the next key press.
    if (event.key === 'ArrowUp') row.after(neighbour)
    else row.before(neighbour)
    saveOrder(list)
  })
}

// Reading aloud

const MODES: Record<DetailReadAloudMode, string> = {
  none: '不朗读',
  word: '朗读词条',
  meaning: '朗读释义',
  meaning_examples: '朗读词条、释义和例句',
}

export function showStudyReadAloudSettings() {
  const chosen = state.settings.detailReadAloudMode
  openDialog(
    '朗读设置',
    html`<div class="choices" role="radiogroup" aria-label="朗读设置">${Object.entries(MODES).map(
      ([mode, label]) =>
        html`<label><input type="radio" name="detailReadAloudMode" value="${mode}" ${mode === chosen && html`checked`}>${label}</label>`,
    )}</div>
    ${back}`,
  )
}

function chooseReadAloud(radio: HTMLElement) {
  // Reading under the former mode is stopped before the new one is stored.
  stopItemStudyReadAloud(false)
  saveStudyPreferenceChanges({ detailReadAloudMode: (radio as HTMLInputElement).value })
}

export const studySettingsCommands: Command[] = [
  { on: '[data-action="study-filter"]', run: showStudyMore },
  { on: '[data-action="open-study-filter"]', run: showStudyFilter },
  { on: '[data-action="study-knowledge-order"]', run: showStudyKnowledgeOrder },
  { on: '[data-action="study-read-aloud"]', run: showStudyReadAloudSettings },
]
export const studySettingsChanges: Command[] = [{ on: 'input[name="detailReadAloudMode"]', run: chooseReadAloud }]
