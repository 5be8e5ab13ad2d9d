/*
 * Draws and runs the page on which an account chooses between the official AI route and an
 * interface of its own whose settings the device holds. Opening it asks for the right first, then
 * migrates an older config, and then draws the form from the stored one. Saving and testing read
 * the form through the same check, and typed text lives in the form alone until it is saved. So
 * the code looks for a shown form before it redraws, and the handlers for the two selects patch
 * single elements instead of drawing the page again.
 */
import {
  canUseLocalAiProvider,
  getLocalAiProviderConfig,
  hasLocalAiProviderKey,
  localAiProviderKeyLastFour,
  migrateLegacyLocalAiProviderConfig,
  refreshLocalAiAccess,
  saveLocalAiProviderConfig,
  testLocalAiProvider,
} from '../../cloud/ai/own.ts'
import { checkedApiKey, checkedBaseUrl, checkedModel } from '../../cloud/ai/relays.ts'
import { cloud } from '../../cloud/cloud.ts'
import { AppError, errorField } from '../../cloud/errors.ts'
import type { Command } from '../../core/commands.ts'
import { failureText } from '../../core/failure.ts'
import type { Page } from '../../core/features.ts'
import { busyButton, refuseForm, runForm } from '../../core/forms.ts'
import { content, drawPage, html, type Markup } from '../../core/markup.ts'
import { loadingMarkup, titleMarkup, toast } from '../../core/page/display.ts'
import { navigateTo } from '../../core/page/navigate.ts'
import { latest, pinPage } from '../../core/pin.ts'
import { state } from '../../core/state.ts'
import { AI_PROTOCOLS, aiProviderLabel, normalizeAiProtocol, protocolOptions } from './ai-providers.ts'

/**
 * Null while the loading text or another page is shown. A form that is found may hold typed text,
 * which a redraw could lose.
 */
const shownForm = () => content().querySelector<HTMLFormElement>('[data-local-ai-provider-form]')

/** Which way stories are written now. */
function stateMarkup(own: boolean): Markup {
  // The route is asked before the key, so a stored key isn't mentioned while the official route is
  // chosen.
  if (!own) return html`<b>官方接口</b><span class="chip">官方默认</span>`
  if (!hasLocalAiProviderKey()) return html`<b>尚未配置本机密钥</b><span class="chip">待配置</span>`
  return html`<b>本机已保存 · 尾号 ${localAiProviderKeyLastFour() || '****'}</b><span class="chip correct">本机自定义</span>`
}

function pageMarkup(): Markup {
  // The defaults serve a device that has no config yet: official route and the OpenAI protocol,
  // with address and model undefined.
  const { useLocal = false, apiFormat = 'openai_chat_completions', baseUrl, model } = getLocalAiProviderConfig() ?? {}
  const hasKey = hasLocalAiProviderKey()
  return html`<div class="stack connections">
    ${titleMarkup('本机 AI 接口')}
    <form class="form" id="localAiProviderForm" data-local-ai-provider-form autocomplete="off">
      <p class="head">${stateMarkup(useLocal)}</p>
      <label>使用接口<select class="field" name="route">
        <option value="official">官方接口（默认）</option><option value="custom" ${useLocal && html`selected`}>本机自定义接口</option></select></label>
      <label>接口协议<select class="field" name="apiFormat">${protocolOptions(apiFormat, 'label')}</select>
        <small>${AI_PROTOCOLS[apiFormat].hint}</small></label>
      <label>基础地址<input class="field" name="baseUrl" type="url" maxlength="2048" value="${baseUrl}" placeholder="https://ai.example.com/v1">
        <small>不含 /chat/completions 或 /v1/messages</small></label>
      <label>模型<input class="field" name="model" maxlength="200" value="${model}" placeholder="输入模型名称"></label>
      <label>API 密钥<input class="field" name="apiKey" type="password" maxlength="2000" autocomplete="new-password"
        placeholder="${hasKey ? '留空保持本机密钥' : '输入你自己的 API 密钥'}"></label>
      ${hasKey && html`<label class="check"><input type="checkbox" name="clearKey">删除本机密钥</label>`}
      <p class="notice">配置和密钥仅保存在本机。接口须能从当前网络访问；网页版还须支持跨域访问。</p>
    </form>
    <footer class="action-bar">
      <button class="button text" type="button" data-action="test-local-ai-provider" ${!useLocal && html`disabled`}>测试本机接口</button>
      <button class="button primary" type="submit" form="localAiProviderForm">保存使用方式</button>
    </footer>
  </div>`
}

const drawConfig = () => drawPage(pageMarkup())

const newest = latest()
const leave = () => navigateTo('me', { recordParent: false })

/** Asks the backend whether the account still has the right, and then shows what the device holds. A form that is shown stays as it is. */
export async function renderLocalAiConfig() {
  // Both are taken before the first wait, so that `current` compares with the moment of the call.
  // An answer that arrives after either has turned false is dropped.
  const [page, last] = [pinPage(), newest()]
  const current = () => page() && last()
  if (!shownForm()) drawPage(loadingMarkup('读取中...'))
  let allowed: boolean
  try {
    allowed = await refreshLocalAiAccess({ sessionIdentity: cloud.sessionIdentity() })
  } catch (error) {
    // With a form on the page a failed check stays silent and the input is kept. Without one there
    // is nothing to show, so the reader is told and sent away.
    if (!current() || shownForm()) return
    toast(failureText(error, 'AI 接口权限读取失败'))
    return leave()
  }
  if (!current()) return
  // The shared profile takes the answer also when it is a refusal, before the page is left.
  state.cloudProfile!.custom_ai_enabled = allowed
  if (!allowed) return leave()
  // The migration has to end before the form is drawn, because `pageMarkup` reads the stored
  // config at once. It is a second wait, so the page and the form are looked at again after it.
  await migrateLegacyLocalAiProviderConfig()
  if (current() && !shownForm()) drawConfig()
}

export const localAiPage: Page = {
  draw() {
    // Drawing the page again while its form is shown does nothing, which keeps what is typed.
    if (!shownForm()) void renderLocalAiConfig()
  },
}

// The form

function localAiProviderDraft(form: HTMLFormElement) {
  const values = new FormData(form)
  const text = (name: string) => String(values.get(name) ?? '').trim()
  // Any route but `custom` counts as official. An address that ends in `/v1//` is kept as `/v1`.
  // An unticked box is absent from the form data, as is `clearKey` when no key is stored, and both
  // give false.
  return {
    route: text('route') === 'custom' ? ('custom' as const) : ('official' as const),
    apiFormat: normalizeAiProtocol(text('apiFormat')),
    baseUrl: text('baseUrl').replace(/\/+$/, ''),
    model: text('model'),
    apiKey: text('apiKey'),
    clearKey: values.has('clearKey'),
  }
}

/** The draft of a form, or the reason why it can't be used. On the official route everything can be kept. */
export function validateLocalAiProviderDraft(draft: ReturnType<typeof localAiProviderDraft>) {
  const { route, baseUrl, model, apiKey, clearKey } = draft
  // Nothing is checked on this route, so a half-filled custom setup doesn't stop the reader from
  // going back to the official one.
  if (route === 'official') return draft
  if (!baseUrl) throw new AppError('请填写基础地址', { field: 'baseUrl' })
  checkedBaseUrl(baseUrl)
  checkedModel(model)
  checkedApiKey(apiKey)
  if (clearKey && apiKey) throw new AppError('不能同时更新并删除本机 API 密钥', { field: 'apiKey' })
  // An empty key field means that the stored key stays, which is fine if there is one. With
  // neither a typed nor a stored key this throws, unless `clearKey` is ticked.
  if (!apiKey && !clearKey && !hasLocalAiProviderKey()) throw new AppError('启用本机自定义接口前请填写 API 密钥', { field: 'apiKey' })
  return draft
}

async function checkedDraft(form: HTMLFormElement) {
  // While nobody has answered whether the account has the right, its stored key isn't known either.
  if (!canUseLocalAiProvider()) await refreshLocalAiAccess()
  // The fields are read here, after the possible wait, and not at the moment of the click.
  return validateLocalAiProviderDraft(localAiProviderDraft(form))
}

const saveProvider = (form: HTMLFormElement) =>
  runForm(form, {
    busy: '保存中...',
    async work() {
      const draft = await checkedDraft(form)
      await saveLocalAiProviderConfig(draft)
      return draft
    },
    done({ clearKey }) {
      toast(clearKey ? '本机 API 密钥已删除' : '本机 AI 配置已保存')
      // The reader may have left during the save. Then the toast is enough, and another page must
      // not be drawn over.
      if (!form.isConnected) return
      // The reset empties the key field, which has no value in the markup, before the page is
      // drawn from the saved config.
      form.reset()
      drawConfig()
      // The form is shown by now, so this call doesn't draw it again. It renews the right, and
      // leaves the page if that has been withdrawn.
      void renderLocalAiConfig()
    },
    failed: error => refuseForm(form, failureText(error, '请检查配置'), { field: errorField(error), what: '保存失败' }),
  })

async function testProvider(button: HTMLElement) {
  const form = shownForm()!
  const release = busyButton(button, '测试中...')
  try {
    // A draft that fails the check is refused at its field and ends the test quietly below.
    // Failures of the request itself reach the outer `catch` and become a toast.
    const draft = await checkedDraft(form).catch(error =>
      refuseForm(form, failureText(error, ''), { field: errorField(error), what: '配置无效' }),
    )
    if (!draft) return
    const { provider, model } = await testLocalAiProvider(draft)
    toast(`${aiProviderLabel(provider)} ${model} 连接正常`)
  } catch (error) {
    // Also in the provider's own words.
    toast(`连接失败：${failureText(error, (error as Error).message || '请检查接口地址、协议、模型和网络')}`)
  } finally {
    // Runs after the early return as well, so a refused draft doesn't leave the button busy.
    release()
  }
}

export const localAiCommands: Command[] = [{ on: '[data-action="test-local-ai-provider"]', run: testProvider }]
export const localAiSubmits: Command<SubmitEvent>[] = [
  { on: '[data-local-ai-provider-form]', run: form => saveProvider(form as HTMLFormElement) },
]
export const localAiChanges: Command[] = [
  {
    on: '[data-local-ai-provider-form] [name="route"]',
    run(choice) {
      const test = content().querySelector<HTMLButtonElement>('[data-action="test-local-ai-provider"]')!
      // The markup sets this from the saved route. Here it follows the select, so a custom setup
      // can be tested before it is saved.
      test.disabled = (choice as HTMLSelectElement).value !== 'custom'
    },
  },
  {
    on: '[data-local-ai-provider-form] [name="apiFormat"]',
    run(choice) {
      // Relies on the hint standing directly after the select in `pageMarkup`.
      choice.nextElementSibling!.textContent = AI_PROTOCOLS[normalizeAiProtocol((choice as HTMLSelectElement).value)].hint
    },
  },
]
