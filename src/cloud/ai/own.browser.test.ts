/*
 * Runs the device-side provider settings in a real browser against a real backend, with a fresh
 * account for each test. The settings module keeps the backend's last answer in memory, so a test
 * has to refresh access before it can save or read a configuration. Sealed records live in
 * `localStorage` and carry over from one step to the next within a test.
 */
import { beforeEach, expect, inject, test } from 'vitest'
import { type Account, ask, makeAccount } from '../../../tests/support/accounts.ts'
import { signInAs } from '../cloud.fixture.ts'
import * as own from './own.ts'

const KEY = 'quillora-demonstration'
const provider = () => ({ baseUrl: `${inject('backendUrl')}/ai-provider/v1`, model: 'demonstration', apiKey: KEY })
let account: Account

beforeEach(async () => {
  localStorage.clear()
  account = await makeAccount()
  signInAs(account)
  // Gives the account the right in the backend. The second account made in the first test gets no
  // such row, so its refresh answers false.
  await ask('service', '/rest/v1/user_custom_ai_access', { body: { user_id: account.id } })
})

test('the key stays on the device, sealed, and with its account', async () => {
  // The right exists by now, but saving goes by the answer held in memory, and there is none until
  // the first refresh.
  await expect(own.saveLocalAiProviderConfig(provider())).rejects.toThrow('未开通自定义 AI 接口权限')
  expect(await own.refreshLocalAiAccess()).toBe(true)
  await own.saveLocalAiProviderConfig({ ...provider(), route: 'custom' })
  expect(own.localAiProviderKeyLastFour()).toBe('tion')
  expect(JSON.stringify({ ...localStorage })).not.toContain(KEY)

  const other = await makeAccount()
  signInAs(other)
  // The first two values are read before the refresh starts. Signing in as somebody else is
  // therefore enough to hide the first account's configuration, although its answer is still in
  // memory.
  expect([own.canUseLocalAiProvider(), own.getLocalAiProviderConfig(), await own.refreshLocalAiAccess()]).toEqual([false, null, false])
  signInAs(account)
  await own.refreshLocalAiAccess()
  expect(own.getLocalAiProviderConfig()).toMatchObject({ apiKey: KEY, useLocal: true, baseUrl: provider().baseUrl })
  // Writes a record of the older form, with a readable `apiKey` and no `sealedKey`. The first
  // refresh reads the key and stores it again sealed; the second must open that sealed record.
  localStorage[`quillora_local_ai_custom_v2:${account.id}`] = JSON.stringify(own.getLocalAiProviderConfig())
  for (let i = 0; i < 2; i++) {
    await own.refreshLocalAiAccess()
    expect([own.getLocalAiProviderConfig()?.apiKey, JSON.stringify({ ...localStorage }).includes(KEY)]).toEqual([KEY, false])
  }

  await own.saveLocalAiProviderConfig({ route: 'official', clearKey: true })
  expect(own.getLocalAiProviderConfig()).toMatchObject({ apiKey: '', useLocal: false, model: 'demonstration' })
  // The step before emptied the key but kept address and model. Clearing again with no key left
  // removes the whole record.
  await own.saveLocalAiProviderConfig({ clearKey: true })
  expect(own.getLocalAiProviderConfig()).toBeNull()
})

test('a draft is refused with its reason, and the first account takes over an older record', async () => {
  await own.refreshLocalAiAccess()
  // Each change is laid over a valid draft, so one check alone can fail. The empty model and key
  // are refused because this new account has nothing stored to fall back on.
  const refused: [own.LocalAiProviderDraft, string][] = [
    [{ apiKey: 'x', clearKey: true }, '不能同时更新并删除本机 API 密钥'],
    [{ apiFormat: 'smoke signals' }, '请选择有效的接口协议'],
    [{ baseUrl: 'http://ai.example/v1' }, '接口地址必须使用 HTTPS，且不能包含账号、查询参数或锚点'],
    [{ baseUrl: 'https://ai.example/v1/messages' }, '请填写基础地址，不要包含 chat/completions 或 messages'],
    [{ model: '' }, '请输入有效的模型名称'],
    [{ apiKey: 'x'.repeat(2001) }, 'API 密钥格式无效'],
    [{ apiKey: '' }, '启用本机自定义接口前请填写 API 密钥'],
  ]
  for (const [change, message] of refused) {
    await expect(own.saveLocalAiProviderConfig({ ...provider(), useLocal: true, ...change })).rejects.toThrow(message)
  }
  localStorage.quillora_local_ai_custom_v1 = JSON.stringify({
    base_url: 'https://ai.example/',
    model: 'm',
    apiKey: ' old ',
    isDefault: true,
  })
  // The refused drafts have stored nothing, which the takeover requires. The second call returns
  // false because the account has a configuration by then.
  expect([await own.migrateLegacyLocalAiProviderConfig(), await own.migrateLegacyLocalAiProviderConfig()]).toEqual([true, false])
  expect(own.getLocalAiProviderConfig()).toMatchObject({ baseUrl: 'https://ai.example', apiKey: 'old', useLocal: true })
  expect(localStorage.quillora_local_ai_custom_v1).toBeUndefined()
})

test('the page asks the provider itself, in either protocol', async () => {
  for (const apiFormat of ['openai_chat_completions', 'anthropic_messages']) {
    expect(await own.testLocalAiProvider({ ...provider(), apiFormat })).toMatchObject({ content: 'OK', provider: 'custom', status: 200 })
  }
  // The typed key is tried without being saved, and the provider's own message and status reach
  // the caller.
  await expect(own.testLocalAiProvider({ ...provider(), apiKey: 'wrong' })).rejects.toMatchObject({
    message: 'Incorrect API key provided',
    status: 401,
  })
  await expect(own.testLocalAiProvider({ ...provider(), baseUrl: 'http://127.0.0.1:1/v1' })).rejects.toThrow('跨域策略')
})
