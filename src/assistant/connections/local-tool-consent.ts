import type { Command } from '../../core/commands.ts'
import { html, type Markup } from '../../core/markup.ts'
import { closeDialog, dialogOpen, openDialog } from '../../core/page/dialogs.ts'
import { toast } from '../../core/page/display.ts'
import { render } from '../../core/page/render.ts'
import { state } from '../../core/state.ts'
import { SCOPES, type ToolScope } from './remote-setup.ts'

/** A program on this computer wants to reach the learner's articles: the learner decides, on the page of the local tools or on a sheet. */

/** What these programs may be allowed. */
export type Scope = Extract<ToolScope, `articles:${string}`>
export const allScopes: Scope[] = ['articles:read', 'articles:write']

/** What the learner has allowed, or why there is nothing. A request that was dropped gets no answer. */
type Decision = Scope[] | 'refused' | 'late' | 'dropped'

interface Question {
  id: string
  name: string
  scopes: readonly Scope[]
  selected: readonly Scope[]
  settle(decision: Decision): void
}
let question: Question | null = null
let sheet: HTMLElement | null = null
/** The last one has waited in vain; the page says so until it is left. */
let lapsed = false
export function forgetLapse() {
  lapsed = false
}

const PATIENCE_MS = 115_000

export const consentOpen = () => question !== null
export const consentLapsed = () => lapsed
export const localToolsShown = () => state.route === 'local-external-tools'

const elsewhere = () => toast('有工具请求连接，请在“我的 → 外部工具 → 连接本机文章工具”处理')

/** Asks the learner. One program at a time. */
export function askConsent(id: string, name: string, scopes: readonly Scope[]): Promise<Decision> {
  return new Promise(resolve => {
    const timer = setTimeout(() => settle('late'), PATIENCE_MS)
    const settle = (decision: Decision) => {
      clearTimeout(timer)
      question = null
      lapsed = decision === 'late'
      if (sheet) closeDialog(sheet)
      resolve(decision)
    }
    question = { id, name, scopes, selected: scopes, settle }
    lapsed = false
    if (localToolsShown()) return render()
    if (dialogOpen()) return elsewhere()
    const closed = () => {
      sheet = null
      if (question?.id === id) elsewhere()
    }
    sheet = openDialog('连接请求', html`<div class="stack connections">${questionMarkup(question)}</div>`, { closed })
  })
}

/** The account has changed, or the host: nobody waits for the answer any more. */
export function dropConsent() {
  question?.settle('dropped')
  lapsed = false
}

const questionMarkup = ({ id, name, scopes, selected }: Question): Markup =>
  html`<p>${name}</p>
    <fieldset class="scopes" data-external-request="${id}"><legend>文章权限</legend>${scopes.map(
      scope =>
        html`<label class="check"><input type="checkbox" data-external-scope="${scope}" ${selected.includes(scope) && html`checked`}>${SCOPES[scope]}</label>`,
    )}</fieldset>
    <p class="muted">文章仅本机保存。授权至退出词屿或切换账号。</p>
    <div class="pairs"><button class="button secondary" type="button" data-external-action="reject">拒绝</button>
      <button class="button primary" type="button" data-external-action="approve">允许连接</button></div>`

/** The open question as the page's first card. */
export const consentMarkup = (): Markup | null =>
  question && html`<section class="card stack"><h2>连接请求</h2>${questionMarkup(question)}</section>`

function approve() {
  if (!question) return
  const { selected, settle } = question
  if (selected.length === 0) return toast('请至少选择一项文章权限')
  settle([...selected])
}

/** The page and the sheet can both show the question. */
function tick(box: HTMLElement) {
  const group = box.closest<HTMLElement>('[data-external-request]')
  if (!question || group?.dataset.externalRequest !== question.id) return
  const { scopes, selected } = question
  const changed = box.dataset.externalScope
  const ticked = scopes.filter(scope => (scope === changed ? (box as HTMLInputElement).checked : selected.includes(scope)))
  question.selected = ticked
  for (const shown of document.querySelectorAll<HTMLInputElement>('[data-external-request] [data-external-scope]')) {
    shown.checked = ticked.includes(shown.dataset.externalScope as Scope)
  }
}

export const consentCommands: Command[] = [
  { on: '[data-external-action="approve"]', run: approve },
  { on: '[data-external-action="reject"]', run: () => question?.settle('refused') },
]
export const consentChanges: Command[] = [{ on: '[data-external-scope]', run: tick }]
