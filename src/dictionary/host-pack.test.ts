/*
 * Puts made-up phone and desktop bridges on the global object and checks what `hostDictionary`
 * makes of them. Each phone case answers in its own way and expects either the list found or the
 * message of the failure. The desktop test checks what goes through `invoke`, then lets every
 * command be refused and expects null.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { QUILLORA_SUPABASE } from '../cloud/configuration.ts'
import type { AndroidHost } from '../core/host.ts'
import { hostDictionary } from './host-pack.ts'

afterEach(() => {
  vi.unstubAllGlobals()
})

const phone: AndroidHost = { searchPackStatus: () => '{"installed":true,"contentVersion":"7"}' }
const answer = (detail: object) => dispatchEvent(Object.assign(new Event('quillora:search-result'), { detail }))
/**
 * Both events come while the search call is still running, so the listener must already be there.
 * The first has a foreign id and has to be passed over, or `x` would be the result.
 */
const later = (outcome: object): AndroidHost => ({
  ...phone,
  searchLocalPackAsync(_, __, id) {
    answer({ id: 'another', results: ['x'] })
    answer({ id, ...outcome })
  },
})

test.each<[string, AndroidHost, unknown]>([
  ['at once', { ...phone, searchLocalPack: (query, most) => JSON.stringify([query, most]) }, ['plum', 5]],
  ['with nothing', { ...phone, searchLocalPack: () => '' }, []],
  ['with a failure', { ...phone, searchLocalPack: () => '{"error":"词典损坏"}' }, '词典损坏'],
  ['with nonsense', { ...phone, searchLocalPack: () => '[' }, 'Android 搜索桥返回异常'],
  ['later', later({ results: ['plum'] }), ['plum']],
  ['later, with text', later({ results: '["plum"]' }), ['plum']],
  ['later, with a failure', later({ error: '词典损坏' }), '词典损坏'],
])('a phone that answers %s', async (_, host, expected) => {
  const page = new EventTarget()
  vi.stubGlobal('addEventListener', page.addEventListener.bind(page))
  vi.stubGlobal('dispatchEvent', page.dispatchEvent.bind(page))
  vi.stubGlobal('QuilloraAndroid', host)
  vi.spyOn(console, 'warn').mockReturnValue()
  const pack = await hostDictionary()
  expect(await pack!.status()).toEqual({ installed: true, contentVersion: '7' })
  // A failure becomes its message here, so one comparison serves both outcomes.
  expect(await pack!.search('plum', 5).catch(error => error.message)).toEqual(expected)
})

test('a desktop application searches its own dictionary, or leaves that to the page', async () => {
  QUILLORA_SUPABASE.url = 'https://words.example/'
  const invoke = vi.fn(async (command: string, _: object) => (command === 'search_local_pack' ? ['plum'] : { installed: true }))
  vi.stubGlobal('QuilloraDesktop', { invoke })
  const pack = await hostDictionary()
  expect(await pack!.search('plum', 5)).toEqual(['plum'])
  await pack!.install()
  const manifestUrl = 'https://words.example/storage/v1/object/public/app-releases/search-packs/v2/latest.json'
  expect(invoke.mock.lastCall).toEqual(['install_search_pack', { manifestUrl }])
  // This refuses the status command too, and its wording is what turns the outcome into null
  // rather than a pack.
  invoke.mockRejectedValue(new Error('Unknown command search_pack_status'))
  expect(await hostDictionary()).toBeNull()
})
