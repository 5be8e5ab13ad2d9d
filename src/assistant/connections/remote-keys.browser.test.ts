/*
 * Checks the page on which keys for remote tools are listed, made and revoked, and the setup texts
 * that are handed to clients. The calls to the cloud are spied on, and each test decides what they
 * answer, fail with or leave uncertain. The page is driven through its own submit and button
 * commands. Much of it is about what must survive a failure: the list, a half-typed name and a key
 * whose creation is in doubt.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { setAuthorizedKeys } from '../../articles/outside/bridge.ts'
import { cloud } from '../../cloud/cloud.ts'
import { QUILLORA_SUPABASE } from '../../cloud/configuration.ts'
import { AppError } from '../../cloud/errors.ts'
import * as calls from '../../cloud/tool-keys.ts'
import { sha256Hex } from '../../core/files/digest.ts'
import { navigateTo } from '../../core/page/navigate.ts'
import { openTestPage } from '../../core/page.fixture.ts'
import type { CloudProfile } from '../../core/state.ts'
import { remoteKeyCommands, remoteKeySubmits, remoteKeysPage } from './remote-keys.ts'
import { configurations, connectionPrompt } from './remote-setup.ts'

vi.mock('../../cloud/tool-keys.ts', { spy: true })
vi.mock('../../articles/outside/bridge.ts', { spy: true })

/**
 * Without more it has no end and isn't revoked; what is passed in replaces the defaults.
 */
const key = (id: string, more: object = {}): calls.ExternalApiKey => ({ id, label: id, scopes: ['articles:read'], created_at: '', ...more })
const list = vi.mocked(calls.listExternalApiKeys)
const create = vi.mocked(calls.createExternalApiKey)
const revoke = vi.mocked(calls.revokeExternalApiKey)
/**
 * Runs of white space become one space, so that line breaks in the markup don't matter to the
 * comparisons.
 */
const text = () => document.getElementById('content')!.textContent.replace(/\s+/g, ' ')
const notice = () => document.getElementById('toast')!.textContent
const form = () => document.querySelector<HTMLFormElement>('#remoteToolKeyForm')!
const field = (name: string) => form().elements.namedItem(name) as HTMLInputElement
const submit = () => remoteKeySubmits[0]!.run(form(), new SubmitEvent('submit'))
const press = (action: string) => {
  const button = document.querySelector<HTMLElement>(`[data-remote-action="${action}"]`)!
  return remoteKeyCommands[0]!.run(button, new MouseEvent('click'))
}
/**
 * Undefined when the field isn't on the page, which is how the tests see that a key is gone.
 */
const shownKey = () => document.querySelector<HTMLTextAreaElement>('[aria-label="新建 API Key"]')?.value

beforeEach(() => {
  vi.clearAllMocks()
  // Keeps the real function from running; the first test reads what it was given.
  vi.mocked(setAuthorizedKeys).mockReturnValue()
  QUILLORA_SUPABASE.remoteMcpUrl = 'https://tools.example/mcp'
  const state = openTestPage({ 'external-tools': remoteKeysPage })
  cloud.saveSession({ access_token: 't', refresh_token: 'r', expires_at: 9e9, user: { id: 'a', email: '' } })
  state.cloudProfile = { id: 'a', role: 'user' } as CloudProfile
})

test('the list tells what each key opens and until when, also while it is read again or cannot be', async () => {
  list.mockResolvedValue([
    key('one', { expires_at: '2027-01-01T16:30:00Z', scopes: ['articles:read', 'decks:read'] }),
    ...[key('two', { expires_at: 'soon' }), key('three', { revoked_at: '2026-01-01' }), key('four')],
  ])
  navigateTo('external-tools')
  // 16:30 UTC on the first is 00:30 on the second at UTC+8, and the later day is expected. A scope
  // without a title appears under its own name.
  await expect.poll(text).toContain('读取文章、decks:read 到期 2027/1/2')
  // In the order of the list: an end that is no date, a revoked key, and one without an end.
  expect(text()).toMatch(/到期 期限未知.+已撤销.+到期 长期有效/)
  // Four keys, one of them already revoked, leave three buttons.
  expect(document.querySelectorAll('[data-remote-action="revoke"]')).toHaveLength(3)
  expect(vi.mocked(setAuthorizedKeys).mock.lastCall?.[0]).toHaveLength(4)

  field('label').value = 'half-typed'
  // Fails once only; the second refresh gets the four keys again.
  list.mockRejectedValueOnce(new DOMException('', 'TimeoutError'))
  await press('refresh')
  expect(text()).toContain('读取超时，请重试')
  expect(text()).toContain('decks:read')
  // No key is made while the last reading of the list has failed.
  await submit()
  expect(create).not.toHaveBeenCalled()
  await press('refresh')
  expect([field('label').value, text().includes('读取超时')]).toEqual(['half-typed', false])
})

test('an unconfirmed key is sent again as it was, a refused one is given up, and no key outlives the visit', async () => {
  list.mockResolvedValue([])
  navigateTo('external-tools')
  await expect.poll(text).toContain('暂无密钥')
  // Spaces alone don't count as a name.
  field('label').value = '  '
  await submit()
  expect([notice(), create.mock.calls]).toEqual(['请填写名称、有效期并至少选择一项权限', []])

  // A lost connection leaves open whether the key was made. The rejection is used up by the first
  // submit; later ones get the answer set below.
  create.mockRejectedValueOnce(new TypeError('Failed to fetch'))
  create.mockImplementation(async ({ p_label, p_scopes }) => key('new', { label: p_label, scopes: p_scopes }))
  field('label').value = 'First'
  await submit()
  expect(notice()).toBe('创建结果尚未确认，可在此页重试；重试将使用同一密钥和权限')
  field('label').value = 'Second'
  await submit()
  // The name typed meanwhile is ignored: the retry carries the first label, scopes and hash, so it
  // can't make a second key.
  expect(create.mock.calls[1]).toEqual(create.mock.calls[0])
  // The call carries only the hash of the key, while the key itself is shown to the user. That
  // they match proves the shown key is the one from the first attempt.
  expect(await sha256Hex(shownKey()!)).toBe(create.mock.calls[0]![0].p_key_hash)
  expect(field('label').value).toBe('')

  // An answer with a status is a clear refusal, unlike the lost connection above. Nothing is kept
  // for a retry, so the next submit sends 'Fourth' and not 'Third'.
  create.mockRejectedValueOnce(new AppError('最多同时使用 20 个密钥', { status: 400 }))
  field('label').value = 'Third'
  await submit()
  expect(notice()).toBe('最多同时使用 20 个密钥')
  // False means unconfirmed, so the key stays in view; it disappears only after true.
  revoke.mockResolvedValueOnce(false)
  await press('revoke')
  expect([notice(), Boolean(shownKey())]).toEqual(['撤销结果尚未确认', true])
  revoke.mockResolvedValueOnce(true)
  await press('revoke')
  expect([notice(), shownKey()]).toEqual(['密钥已撤销', undefined])

  field('label').value = 'Fourth'
  await submit()
  expect(create.mock.lastCall?.[0].p_label).toBe('Fourth')
  expect(shownKey()).toMatch(/^ql_[0-9a-f]{64}$/)
  navigateTo('me')
  navigateTo('external-tools')
  // Null until the form is drawn, so this waits both for the form and for its button to be usable.
  await expect.poll(() => form() && !form().querySelector('button')!.disabled).toBe(true)
  expect(shownKey()).toBeUndefined()
})

test('clients are told only of an address that nobody can listen to', () => {
  // Missing, not a full address, unencrypted, with a name and password in it, and with a query:
  // both functions have to refuse each one.
  for (const url of [undefined, 'tools', 'http://tools.example/mcp', 'https://a:b@tools.example', 'https://tools.example/?a=b']) {
    expect(() => connectionPrompt(url)).toThrow('远程工具地址无效')
    expect(() => configurations(url, 'ql_1')).toThrow('远程工具地址无效')
  }
  // Plain http passes here because a loopback address doesn't leave the computer.
  expect(connectionPrompt('http://127.0.0.1:4173/mcp').split('\n')[3]).toBe('地址：http://127.0.0.1:4173/mcp')
  // The address comes out in its normal form, with a slash added at the end.
  expect(configurations('https://tools.example', 'ql_1').claudian.mcpServers.quillora).toEqual({
    type: 'http',
    url: 'https://tools.example/',
    headers: { Authorization: 'Bearer ql_1' },
  })
})
