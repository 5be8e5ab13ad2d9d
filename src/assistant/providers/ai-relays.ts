/*
 * Draws the admin page of AI relays below their budget card, and handles the clicks and form
 * submits made there. The cards come from the rows that ai-providers.ts holds: a read fetches
 * relays and budget, keeps them, then draws. A new relay goes into the same rows, but its form is
 * appended to the list instead of redrawing the page, so text typed in the other forms stays. A
 * test writes its outcome into the notice of the form whose button was pressed.
 */
import { getAiMoneyBudget, getAiProviderConfigs, testAiProvider } from '../../cloud/ai/relays.ts'
import type { Command } from '../../core/commands.ts'
import { failureText } from '../../core/failure.ts'
import type { Page } from '../../core/features.ts'
import { busyButton } from '../../core/forms.ts'
import { drawPage, element, html, type Markup } from '../../core/markup.ts'
import { failureMarkup, loadingMarkup, titleMarkup, toast } from '../../core/page/display.ts'
import { icon } from '../../core/page/icons.ts'
import { latest, pinPage } from '../../core/pin.ts'
import {
  type AiProviderConfig,
  aiProviderConfigRows,
  aiProviderLabel,
  defaultAiProviderConfig,
  keepAiProviderConfig,
  keepAiProviderConfigs,
} from './ai-providers.ts'
import { aiMoneyBudgetCard, aiProviderConfigCard, isAdmin, submitAiMoneyForm, submitAiProviderForm } from './ai-relay-form.ts'
import { priorityField, relayForms, relayList } from './ai-relay-order.ts'

const pageMarkup = (body: Markup) => html`<div class="stack connections relays">
    <header class="page-head"><h1 class="page-title">后台 AI 配置</h1>
      <button class="button secondary compact" type="button" data-action="add-ai-provider">${icon('plus', 'small')}添加中转</button></header>
    ${body}
  </div>`

const retry = html`<button class="button secondary" type="button" data-action="retry-ai-provider-config">重试</button>`

function drawRelays() {
  drawPage(
    pageMarkup(html`${aiMoneyBudgetCard()}
      <p class="muted">金额以元计，单价为每百万 token 的价格。</p>
      <div class="stack" data-ai-provider-list>${aiProviderConfigRows().map(aiProviderConfigCard)}</div>`),
  )
}

const newest = latest()

/** The relays and what they cost: as they were read last, or, when asked for (`force`), as they are now. */
export async function renderAdminAiConfig(force = false) {
  // Rows that are already held are drawn without a request. An empty list is read again even
  // without `force`.
  if (!force && aiProviderConfigRows().length) return drawRelays()
  const [page, last] = [pinPage(), newest()]
  // An answer counts only while the same page is open, no newer read has begun and the user is
  // still an admin. It is asked after the wait, on success and on failure, so a late answer can't
  // draw over something else.
  const current = () => page() && last() && isAdmin()
  drawPage(pageMarkup(loadingMarkup('读取配置...')))
  try {
    // A budget that can't be read becomes null and the relays still appear; relays that can't be
    // read fail the whole read.
    const [rows, budget] = await Promise.all([getAiProviderConfigs(), getAiMoneyBudget().catch(() => null)])
    if (!current()) return
    keepAiProviderConfigs(rows, budget)
    drawRelays()
  } catch (error) {
    if (!current()) return
    drawPage(html`${titleMarkup('AI 接口配置')}
      ${failureMarkup('配置读取失败', failureText(error, '请稍后重试'), retry)}`)
  }
}

export const aiRelaysPage: Page = {
  draw() {
    // A list that is already on the page is left alone, since drawing anew would replace its
    // forms.
    if (!relayList()) void renderAdminAiConfig()
  },
}

function addRelay() {
  if (!isAdmin()) return toast('仅管理员可以配置 AI 接口')
  const list = relayList()
  if (!list) return
  // Takes the priorities as they stand in the forms, saved or not, and goes one above the highest:
  // 1, 4 and an empty field give 5, no forms give 1. The cap means that a form at 2147483647
  // yields that same number again.
  const priority = Math.min(Math.max(0, ...relayForms().map(form => Number(priorityField(form).value) || 0)) + 1, 2147483647)
  const provider = `relay_${crypto.randomUUID()}`
  const draft: AiProviderConfig = { ...defaultAiProviderConfig(provider), displayName: `中转 ${priority}`, priority, isDraft: true }
  keepAiProviderConfig(draft)
  const form = element<HTMLFormElement>(aiProviderConfigCard(draft))
  list.append(form)
  form.scrollIntoView({ block: 'nearest' })
  ;(form.elements.namedItem('displayName') as HTMLInputElement).focus({ preventScroll: true })
}

/** Asks a relay, as it is stored, for what the application will ask it. */
async function testRelay(button: HTMLElement) {
  if (!isAdmin()) return toast('仅管理员可以测试后台 AI 接口')
  const wanted = button.dataset.provider!
  // What a notice says is gone before it can be acted on.
  const note = button.closest('form')!.querySelector<HTMLElement>('.limits')!
  // Empty text also hides the notice, so a test that reports no limits leaves none behind.
  const keep = (text: string) => {
    note.textContent = text
    note.hidden = !text
  }
  keep('')
  const release = busyButton(button, '测试中...')
  try {
    const { provider, model, limits } = await testAiProvider(wanted)
    toast(`${aiProviderLabel(provider)} ${model} 连接正常`)
    keep(limits.join('；'))
  } catch (error) {
    // A gateway may name the relay by its number; here it has its name.
    const reason = failureText(error, '').replace(/^\s*中转\s*\d+\s*/, '') || '连接失败'
    toast(`${aiProviderLabel(wanted)}：${reason}`)
    keep(reason)
  } finally {
    release()
  }
}

export const aiRelayCommands: Command[] = [
  { on: '[data-action="retry-ai-provider-config"]', run: () => renderAdminAiConfig(true) },
  { on: '[data-action="add-ai-provider"]', run: addRelay },
  { on: '[data-action="test-ai-provider"]', run: testRelay },
]
export const aiRelaySubmits: Command<SubmitEvent>[] = [
  { on: '[data-ai-provider-form]', run: form => submitAiProviderForm(form as HTMLFormElement) },
  { on: '[data-ai-money-form]', run: form => submitAiMoneyForm(form as HTMLFormElement) },
]
