/*
 * Draws the administrator's cards for the relays and the total budget, and saves what is typed in
 * them. Cards are drawn from the records kept in `ai-providers.ts`, and a relay's submit compares
 * its form with those same records to send just what differs. Answers go back into the records
 * before a card is drawn anew from them. A relay is saved before its prices, and its record is
 * updated in between, so a second submit after refused prices sends the prices alone.
 */
import { type AiBudgetRow, saveAiMoneyBudget, saveAiProviderConfig } from '../../cloud/ai/relays.ts'
import { errorField } from '../../cloud/errors.ts'
import { failureText } from '../../core/failure.ts'
import { refuseForm, runForm } from '../../core/forms.ts'
import { content, element, html, type Markup } from '../../core/markup.ts'
import { toast } from '../../core/page/display.ts'
import { pinAccount } from '../../core/pin.ts'
import { normalizedProfileRole } from '../../core/routes.ts'
import {
  type AiProviderConfig,
  aiBudget,
  aiProviderConfig,
  doubtAiPrices,
  keepAiBudget,
  keepAiProviderConfig,
  normalizeAiProtocol,
  normalizeAiProviderConfig,
  protocolOptions,
} from './ai-providers.ts'
import { relayForms, reorderAiProviderForms } from './ai-relay-order.ts'

// Amounts are stored in millionths of a yuan, and shown and typed in yuan.
const yuan = (amount: number) => amount / 1_000_000

function amountField(name: string, label: string, amount: number) {
  // One step is one stored unit: 2000000 is shown as 2, and the smallest amount that can be typed,
  // 0.000001, is 1 in storage.
  return html`<label>${label}<input class="field" name="${name}" type="number" inputmode="decimal" required
    min="0" max="1000000" step="0.000001" value="${yuan(amount)}"></label>`
}

/** What this month has cost, beside what it may. */
const usedMarkup = ({ used, monthly_limit: most }: AiBudgetRow) =>
  html`本月占用 <b>${yuan(used)}</b> 元<i class="bar thin" style="--value:${most ? Math.min(100, Math.round((used / most) * 100)) : 0}%"></i>`

/**
 * A cached price of null is shown as the input price. `pricesDiffer` falls back in the same way,
 * so an untouched field doesn't count as a change.
 */
const pricesMarkup = (budget: AiBudgetRow) => html`<div class="pair prices">
    ${amountField('monthlyLimit', '中转上限', budget.monthly_limit)}
    ${amountField('inputPrice', '输入单价', budget.input_price)}
  </div>
  <div class="pair">
    ${amountField('cachedInputPrice', '缓存输入单价', budget.cached_input_price ?? budget.input_price)}
    ${amountField('outputPrice', '输出单价', budget.output_price)}
  </div>`

export function aiProviderConfigCard(config: AiProviderConfig): Markup {
  const { provider, hasApiKey, enabled } = config
  // Undefined when no budget is known and the relay isn't a draft. The card then has no price
  // fields, and `typedRelay` gives `prices` as false.
  const budget = aiBudget(provider)
  return html`<form class="card form" data-ai-provider-form="${provider}" autocomplete="off">
    <input class="field name" name="displayName" aria-label="中转名称" required maxlength="80" value="${config.displayName}">
    <div class="pair">
      <label>优先级<input class="field" name="priority" type="number" inputmode="numeric" required min="1" max="2147483647" value="${config.priority}"></label>
      <label class="check"><input type="checkbox" name="enabled" ${enabled && html`checked`}>启用</label>
    </div>
    <div class="pair">
      <label>协议<select class="field" name="apiFormat">${protocolOptions(config.apiFormat, 'short')}</select></label>
      <label>模型<input class="field" name="model" required maxlength="200" value="${config.model}"></label>
    </div>
    <label>地址<input class="field" name="baseUrl" type="url" required maxlength="2048" value="${config.baseUrl}"></label>
    <label>密钥<input class="field" name="apiKey" type="password" maxlength="2000" autocomplete="new-password"
      placeholder="${hasApiKey && `••••${config.apiKeyLastFour}`}"></label>
    ${hasApiKey && html`<label class="check"><input type="checkbox" name="clearKey">删除密钥</label>`}
    ${budget && pricesMarkup(budget)}
    <div class="foot">
      <p class="used">${budget && usedMarkup(budget)}</p>
      <button class="button text" type="button" data-action="test-ai-provider" data-provider="${provider}" ${!(enabled && hasApiKey) && html`disabled`}>测试</button>
      <button class="button secondary" type="submit">保存</button>
    </div>
    <p class="notice limits" role="status" hidden></p>
  </form>`
}

export function aiMoneyBudgetCard(): Markup {
  // Without a total the card offers a retry instead of a form with zeros, which could be saved by
  // mistake as the budget.
  const budget = aiBudget('total')
  if (!budget) {
    return html`<div class="notice error" role="alert"><b>预算读取失败</b>
      <button class="button text compact" type="button" data-action="retry-ai-provider-config">重试</button></div>`
  }
  return html`<form class="card form total" data-ai-money-form="total">
    ${amountField('monthlyLimit', '月度总预算', budget.monthly_limit)}
    <div class="foot"><p class="used">${usedMarkup(budget)}</p><button class="button secondary" type="submit">保存</button></div>
  </form>`
}

// Saving

export const isAdmin = () => normalizedProfileRole() === 'admin'

/** What a relay's form holds. */
function typedRelay(form: HTMLFormElement) {
  const values = new FormData(form)
  const text = (name: string) => String(values.get(name) ?? '').trim()
  // These three form the `binding` that the prices belong to. They are compared as one and sent
  // with both the relay and its prices.
  const [apiFormat, baseUrl, model] = [normalizeAiProtocol(text('apiFormat')), text('baseUrl').replace(/\/+$/, ''), text('model')]
  return {
    displayName: text('displayName'),
    priority: Number(text('priority')),
    enabled: values.has('enabled'),
    apiKey: text('apiKey'),
    clearKey: values.has('clearKey'),
    binding: { apiFormat, baseUrl, model },
    prices: values.has('monthlyLimit') && {
      monthlyLimit: text('monthlyLimit'),
      inputPrice: text('inputPrice'),
      cachedInputPrice: text('cachedInputPrice'),
      outputPrice: text('outputPrice'),
    },
  }
}
type TypedRelay = ReturnType<typeof typedRelay>

/** Why it can't be saved as it is, and the field that it concerns. */
function faultOf(
  { displayName, priority, enabled, apiKey, clearKey, binding }: TypedRelay,
  before: AiProviderConfig,
): [reason: string, field: string] | null {
  if (!displayName || displayName.length > 80 || /[\u0000-\u001f\u007f]/.test(displayName)) return ['请填写有效的中转名称', 'displayName']
  // An emptied field arrives as `Number('')`, which is 0, and is refused here, as is 1.5. The
  // upper end is the same as the field's `max`.
  if (!Number.isInteger(priority) || priority < 1 || priority > 2147483647) return ['优先级须为正整数', 'priority']
  if (!binding.baseUrl) return ['请填写基础地址', 'baseUrl']
  if (!binding.model) return ['请填写模型名称', 'model']
  // `enabled` is what is ticked now, not what is stored, so a relay can be switched off and lose
  // its key in one save.
  if (clearKey && enabled) return ['删除密钥前请先关闭接口', 'apiKey']
  if (clearKey && apiKey) return ['不能同时更新并删除 API 密钥', 'apiKey']
  // Either a stored key or a typed one is enough.
  if (enabled && !before.hasApiKey && !apiKey) return ['启用接口前请填写 API 密钥', 'apiKey']
  return null
}

/**
 * Compares just the names that `one` has, so `other` may be a whole record. `NoInfer` lets the
 * first argument alone decide the type, and a name that the record lacks is then a type error.
 */
const differs = <T extends object>(one: T, other: NoInfer<T>) =>
  Object.entries(one).some(([name, value]) => other[name as keyof T] !== value)

function pricesDiffer({ prices }: TypedRelay, budget: AiBudgetRow | undefined) {
  if (!prices) return false
  // Missing or unconfirmed prices count as different even if the amounts are the same, so that
  // they are sent again after the binding has changed.
  if (!budget?.price_confirmed) return true
  // Both sides are compared as numbers in yuan, so a typed `2.0` equals a stored 2000000.
  const typed = [prices.monthlyLimit, prices.inputPrice, prices.cachedInputPrice, prices.outputPrice].map(Number)
  const stored = [budget.monthly_limit, budget.input_price, budget.cached_input_price ?? budget.input_price, budget.output_price].map(yuan)
  return typed.some((amount, i) => amount !== stored[i])
}

/** Saves a relay and then its prices, as far as something has changed. Both are finished also when the reader leaves the page. */
export async function submitAiProviderForm(form: HTMLFormElement) {
  if (!isAdmin()) return toast('仅管理员可以配置 AI 接口')
  // Enter can submit while the priority field still has the focus, before `followPriority` has had
  // its turn.
  reorderAiProviderForms()
  const provider = form.dataset.aiProviderForm!
  const before = aiProviderConfig(provider)
  const typed = typedRelay(form)
  const fault = faultOf(typed, before)
  if (fault) return refuseForm(form, fault[0], { field: fault[1] })

  const { binding, prices, apiKey, clearKey, displayName, priority, enabled } = typed
  const moved = differs(binding, before)
  // A draft is sent in any case, since the backend doesn't have it yet.
  const relayDiffers = before.isDraft || apiKey || clearKey || moved || differs({ displayName, priority, enabled }, before)
  if (!relayDiffers && !pricesDiffer(typed, aiBudget(provider))) return toast('已保存')
  // Pinned before the first wait, to be asked again between the two requests.
  const account = pinAccount()
  return runForm(form, {
    busy: '保存中...',
    async work() {
      if (relayDiffers) {
        // The card has no field for this limit, so the stored value is passed on.
        const { dailyUserLimit } = before
        const relay = { provider, ...binding, displayName, priority, enabled, dailyUserLimit, apiKey, clearKey }
        const saved = normalizeAiProviderConfig(await saveAiProviderConfig(relay))
        // Has to come before the new record is kept. A draft's zero prices come from `aiBudget`
        // only while its record says `isDraft`; this stores them, so that the card still has price
        // fields if saving the prices fails.
        if (moved) doubtAiPrices(provider)
        // The relay counts as saved from here on. The key field is emptied next, or the typed key
        // would make a second submit send the relay again.
        keepAiProviderConfig(saved)
        ;(form.elements.namedItem('apiKey') as HTMLInputElement).value = ''
      }
      // Compared anew, because `doubtAiPrices` may have changed the budget: a new model with the
      // same price of 2 still sends the prices. Nothing more is sent once `account()` is false.
      if (prices && account() && pricesDiffer(typed, aiBudget(provider))) {
        keepAiBudget(provider, await saveAiMoneyBudget({ scope: provider, ...prices, ...binding }))
      }
    },
    done() {
      // Who has left and come back looks at another form by now.
      const shown = relayForms().find(({ dataset }) => dataset.aiProviderForm === provider)
      // Replaces this one card, so text typed in the others stays. If the page has been left there
      // is no card, and the records alone are up to date.
      shown?.replaceWith(element(aiProviderConfigCard(aiProviderConfig(provider))))
      reorderAiProviderForms()
      toast('已保存')
    },
    failed: error => refuseForm(form, failureText(error, '请稍后重试'), { field: errorField(error), what: '保存失败' }),
  })
}

export function submitAiMoneyForm(form: HTMLFormElement) {
  if (!isAdmin()) return toast('仅管理员可以配置 AI 预算')
  const monthlyLimit = String(new FormData(form).get('monthlyLimit') ?? '')
  return runForm(form, {
    busy: '保存中...',
    // The total is sent without a comparison, as the text that was typed.
    work: () => saveAiMoneyBudget({ scope: 'total', monthlyLimit }),
    done(budget) {
      // Kept before the card is drawn, since `aiMoneyBudgetCard` reads the budget from there.
      keepAiBudget('total', budget)
      content().querySelector('[data-ai-money-form]')?.replaceWith(element(aiMoneyBudgetCard()))
      toast('预算已保存')
    },
    failed: error => refuseForm(form, failureText(error, '请稍后重试'), { what: '保存失败' }),
  })
}
