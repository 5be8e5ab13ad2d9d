/*
 * Tests the relay page in a browser with its real records and forms, while the backend's answers
 * are set by mocks. Each test starts with an administrator on the open page, with one stored
 * relay, `main`, and confirmed prices. The saving tests submit forms directly, then compare the
 * toast, the fields and the number of calls.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import * as calls from '../../cloud/ai/relays.ts'
import { AppError } from '../../cloud/errors.ts'
import { navigateTo } from '../../core/page/navigate.ts'
import { openTestPage } from '../../core/page.fixture.ts'
import type { CloudProfile } from '../../core/state.ts'
import { aiProviderConfigRows, aiProviderLabel, keepAiProviderConfigs, normalizeAiProtocol } from './ai-providers.ts'
import { submitAiProviderForm } from './ai-relay-form.ts'
import { aiRelayCommands, aiRelaysPage } from './ai-relays.ts'

// With `spy` the module keeps its real functions and records their calls; `beforeEach` replaces
// the four that would ask the backend here.
vi.mock('../../cloud/ai/relays.ts', { spy: true })

const row = (provider: string, more: object = {}) =>
  ({ provider, display_name: provider, priority: 1, base_url: 'https://ai.example/v1/', model: 'm', ...more }) as calls.AiProviderRow
const money = (scope: string, more: object = {}) => ({
  scope,
  monthly_limit: 5e6,
  input_price: 2e6,
  cached_input_price: null,
  output_price: 8e6,
  used: 0,
  price_confirmed: true,
  ...more,
})
const form = (provider = 'main') => document.querySelector<HTMLFormElement>(`[data-ai-provider-form="${provider}"]`)!
const field = (name: string, of = form()) => of.elements.namedItem(name) as HTMLInputElement
const notice = () => document.getElementById('toast')!.textContent
const saveRelay = vi.mocked(calls.saveAiProviderConfig)
const saveBudget = vi.mocked(calls.saveAiMoneyBudget)

beforeEach(async () => {
  vi.clearAllMocks()
  // The records live in the module and outlast a page, so relays of an earlier test would
  // otherwise still be there.
  keepAiProviderConfigs([], null)
  vi.mocked(calls.getAiProviderConfigs).mockResolvedValue([row('main', { has_api_key: true, api_key_last_four: '7f3a' })])
  vi.mocked(calls.getAiMoneyBudget).mockResolvedValue({ configs: [money('total'), money('main')] })
  // The model is echoed, so that a second submit finds it already stored and doesn't send the
  // relay again.
  saveRelay.mockImplementation(async ({ provider, model }) => row(provider, { model, has_api_key: true }))
  saveBudget.mockImplementation(async ({ scope }) => ({ configs: [money(scope)] }))
  const state = openTestPage({ 'admin-ai-config': aiRelaysPage })
  state.cloudProfile = { id: 'a', role: 'admin' } as CloudProfile
  navigateTo('admin-ai-config')
  // The page waits for its data, so the form isn't there right after the navigation.
  await expect.poll(form).toBeTruthy()
})

test('rows become records: sorted, each once, with the usual values for what is missing', () => {
  const rows = [
    ...[row('b', { priority: 2 }), row('Mimo', { display_name: null, priority: 0 }), row('a', { priority: 2, daily_user_limit: 201 })],
    ...[row('b', { priority: 1 }), row('total'), row('x'.repeat(81)), row('c', { api_key_last_four: '1234' })],
  ]
  // The first `b` wins, so its priority is 2 and not 1. `total` is reserved for the overall
  // budget, and 81 letters are one too many. `Mimo` is put in lower case, and its priority of 0
  // gives way to its usual 3.
  keepAiProviderConfigs(rows, null)
  const found = aiProviderConfigRows()
  expect(found.map(({ provider, priority }) => [provider, priority])).toEqual([
    ['c', 1],
    ['a', 2],
    ['b', 2],
    ['mimo', 3],
  ])
  // This is `c`: its last four digits are dropped because the row doesn't say that it has a key.
  expect(found[0]).toMatchObject({ baseUrl: 'https://ai.example/v1', dailyUserLimit: 20, apiKeyLastFour: '' })
  expect([aiProviderLabel(' MIMO '), aiProviderLabel('custom'), aiProviderLabel('b'), aiProviderLabel('gone')]).toEqual([
    '中转 3',
    '中转 1',
    'b',
    '中转',
  ])
  // `OpenAI-Compatible` isn't a known alias; it gets the usual protocol just as `smoke` does.
  expect([' ANTHROPIC ', 'OpenAI-Compatible', 'smoke'].map(normalizeAiProtocol)).toEqual([
    'anthropic_messages',
    'openai_chat_completions',
    'openai_chat_completions',
  ])
})

test('only what has changed is sent, and prices that failed are sent again alone', async () => {
  await submitAiProviderForm(form())
  expect([notice(), saveRelay.mock.calls, saveBudget.mock.calls]).toEqual(['已保存', [], []])

  field('model').value = 'other'
  field('apiKey').value = 'typed'
  // Refuses one call. The next one gets the answer set in `beforeEach`.
  saveBudget.mockRejectedValueOnce(new AppError('金额超出范围'))
  await submitAiProviderForm(form())
  expect([notice(), field('model').value, field('apiKey').value]).toEqual(['保存失败：金额超出范围', 'other', ''])
  await submitAiProviderForm(form())
  // Two submits, but one relay call: the second found the relay stored and the key field empty.
  expect([notice(), saveRelay.mock.calls.length, saveBudget.mock.calls.length]).toEqual(['已保存', 1, 2])
  // The price was not touched, yet it is sent, because the changed model made it doubtful.
  expect(saveBudget).toHaveBeenLastCalledWith(expect.objectContaining({ scope: 'main', inputPrice: '2', model: 'other' }))
})

function addRelay() {
  aiRelayCommands.find(({ on }) => on.includes('add-ai'))!.run(document.body, new Event('click'))
  // Counts on the new relay being sorted behind `main`.
  const { provider } = aiProviderConfigRows()[1]
  const added = form(provider)
  for (const [name, value] of Object.entries({ model: 'm', baseUrl: 'https://ai.example', apiKey: 'key' })) field(name, added).value = value
  return { provider, added }
}

test('a new relay whose prices were refused still has them to enter when the reader comes back', async () => {
  const { provider, added } = addRelay()
  saveBudget.mockRejectedValueOnce(new AppError('金额超出范围'))
  await submitAiProviderForm(added)
  navigateTo('me')
  navigateTo('admin-ai-config')
  // The relay is no longer a draft, so the field is there only because its zero prices were stored
  // before the refusal.
  expect(field('inputPrice', form(provider))).toBeTruthy()
  await submitAiProviderForm(form(provider))
  expect([saveRelay.mock.calls.length, saveBudget.mock.calls.length]).toEqual([1, 2])
})

test('a new relay and its prices are saved also when the reader leaves meanwhile', async () => {
  const { provider, added } = addRelay()
  // Not awaited, so that the page is left while the save is under way.
  const saving = submitAiProviderForm(added)
  navigateTo('me')
  await saving
  expect([saveRelay.mock.calls.length, saveBudget.mock.calls.length, notice()]).toEqual([1, 1, '已保存'])
  navigateTo('admin-ai-config')
  // The dots stand for a stored key, and show that the card was drawn from the saved record.
  expect(field('apiKey', form(provider)).placeholder).toContain('••••')
  expect(aiProviderConfigRows().find(relay => relay.provider === provider)).toMatchObject({ isDraft: false, hasApiKey: true })
})
