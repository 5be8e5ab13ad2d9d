/*
 * Runs the pronunciation module with a fetch that sends speech requests to the service mock and
 * lets all others through. The fallback mock stands for the device's own voice, so the call counts
 * of the two show which way a text was said. Each test starts with an account of its own and a
 * reset, and ends by deleting that account's stored audio. Where timing matters, timers are faked
 * and the play method is replaced.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { makeAccount } from '../../../tests/support/accounts.ts'
import { signInAs } from '../../cloud/cloud.fixture.ts'
import { QUILLORA_SUPABASE } from '../../cloud/configuration.ts'
import { deleteAudio } from './audio-cache.ts'
import { cancel, normalizeText, preloadPronunciations, reset, speak } from './pronunciation.ts'
import { allowSpeech } from './voice.ts'

const service = vi.fn<typeof fetch>()
const fallback = vi.fn(async () => {})
/**
 * Taken before fetch is stubbed, so that a request passed on does not come back to the stub.
 */
const real = fetch
let userId = ''

beforeEach(async () => {
  const account = await makeAccount()
  userId = account.session.user.id
  signInAs(account)
  reset()
  QUILLORA_SUPABASE.privateLibraryUrl = `${(await import('../../cloud/cloud.ts')).cloud.url}/functions/v1/private-library`
  service.mockReset().mockImplementation(real)
  fallback.mockClear()
  vi.stubGlobal('fetch', (...call: Parameters<typeof fetch>) => (String(call[0]).endsWith('/v1/tts') ? service : real)(...call))
})
afterEach(async () => {
  // This waits for writes under way, so none can fill the cache again after it is deleted.
  await deleteAudio(userId)
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

test('texts are said in full', () => {
  expect(normalizeText('make sth. / do sb a favour')).toBe('make something, do somebody a favour')
  expect(normalizeText(' make up  ONE’S mind ')).toBe("make up someone's mind")
})

test('a word that was heard or fetched before sounds again without a request', async () => {
  // However slow the machine is, no deadline passes.
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  // A preload is limited by this signal and not by setTimeout, so the fake timers alone would not
  // hold it off.
  vi.spyOn(AbortSignal, 'timeout').mockReturnValue(new AbortController().signal)
  vi.spyOn(HTMLMediaElement.prototype, 'play').mockImplementation(async function (this: HTMLMediaElement) {
    this.dispatchEvent(new Event('ended'))
  })
  await preloadPronunciations(['apple', 'apple'])
  expect(service).toHaveBeenCalledTimes(1)
  await speak('apple', { fallback })
  const stored = await caches.open(`quillora-pronunciation-v1-${userId}`)
  // The write goes on after speak has ended, and it gives up once reset has raised the epoch. So
  // the entry must be there before memory is cleared, or the next apple would need a second
  // request.
  await expect.poll(() => stored.keys()).toHaveLength(1)
  reset()
  await speak('apple', { fallback })
  expect([service.mock.calls.length, fallback.mock.calls.length]).toEqual([1, 0])
  // The service is asked only for the two English accents; any other goes straight to the
  // fallback.
  await speak('pear', { lang: 'zh-CN', fallback })
  expect([service.mock.calls.length, fallback.mock.calls.length]).toEqual([1, 1])
})

test('a word sounds by itself where only what was started within a tap may play', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  const free = new WeakSet<HTMLMediaElement>()
  let tapped = true
  vi.spyOn(HTMLMediaElement.prototype, 'play').mockImplementation(async function (this: HTMLMediaElement) {
    // An element played during the tap may play again later; a fresh one would be refused, and the
    // fallback would speak.
    if (tapped) free.add(this)
    if (!free.has(this)) throw new DOMException('', 'NotAllowedError')
    if (this.src) queueMicrotask(() => this.dispatchEvent(new Event('ended')))
  })
  allowSpeech()
  tapped = false
  for (const word of ['apple', 'pear']) await speak(word, { fallback })
  expect(fallback).not.toHaveBeenCalled()
})

test('a word that a call has paused waits for its end', async () => {
  // Time is moved on here, so the start deadline of 1300 ms must really be cleared once play has
  // resolved.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const player = new Promise<HTMLMediaElement>(resolve => {
    vi.spyOn(HTMLMediaElement.prototype, 'play').mockImplementation(async function (this: HTMLMediaElement) {
      resolve(this)
    })
  })
  const said = speak('apple', { fallback })
  const element = await player
  // For apple, 5 × 600 ms is raised to the least guard of 30 s, which passes here. The replaced
  // play leaves the element paused, so the guard does not reject.
  await vi.advanceTimersByTimeAsync(600_000)
  element.dispatchEvent(new Event('ended'))
  await said
  expect(fallback).not.toHaveBeenCalled()
})

test('a service that refuses is left alone for as long as it asks, and the device speaks', async () => {
  const now = Date.now()
  vi.useFakeTimers({ toFake: ['Date', 'setTimeout'], now })
  // Seconds are held between 15 and 300: 1000 becomes 300 and 5 becomes 15. A date is not read and
  // counts as 15.
  const cases: [retryAfter: string, seconds: number][] = [
    ['120', 120],
    ['1000', 300],
    ['5', 15],
    ['Wed, 21 Oct 2026 07:28:00 GMT', 15],
  ]
  for (const [wait, seconds] of cases) {
    // Lifts the pause that plum began in the case before.
    reset()
    service.mockReset().mockImplementation(async () => new Response('', { status: 503, headers: { 'Retry-After': wait } }))
    const began = Date.now()
    await speak('apple', { fallback })
    vi.setSystemTime(began + seconds * 1000 - 500)
    await speak('pear', { fallback })
    expect(service, wait).toHaveBeenCalledTimes(1)
    vi.setSystemTime(began + seconds * 1000 + 500)
    await speak('plum', { fallback })
    expect(service, wait).toHaveBeenCalledTimes(2)
  }
  // Four cases with three texts each, and the device says every one.
  expect(fallback).toHaveBeenCalledTimes(12)
})

test('what comes late, or is no audio, is not waited for', async () => {
  service.mockImplementation(() => new Promise(() => {}))
  await speak('apple', { fallback })
  expect(fallback).toHaveBeenCalledTimes(1)
  // The missed deadline has paused the service; without a reset the large answer would not even be
  // requested.
  reset()
  // The type is right, but 600 KiB is over the limit of 512. No Content-Length is set, so the size
  // shows only in the blob.
  service.mockImplementation(async () => new Response(new Uint8Array(600 * 1024), { headers: { 'Content-Type': 'audio/mpeg' } }))
  await speak('apple', { fallback })
  expect(fallback).toHaveBeenCalledTimes(2)
})

test('a newer text, a stop and another account end what is being said', async () => {
  // Ends only by its signal, so a rejection proves that the stop reached it.
  const endless = ({ signal }: { signal: AbortSignal }) => new Promise<void>((_, reject) => signal.addEventListener('abort', reject))
  const stops = [() => speak('pear', { lang: 'x', fallback }), cancel, reset]
  for (const stop of stops) {
    // As x is no accepted accent, the fallback has already begun when speak returns, and stop
    // meets it running.
    const said = speak('apple', { lang: 'x', fallback: endless })
    stop()
    await expect(said).rejects.toMatchObject({ name: 'AbortError' })
  }
  signInAs(null)
  await speak('apple', { fallback })
  expect(service).not.toHaveBeenCalled()
  await expect(speak('apple')).rejects.toThrow('当前设备不支持朗读')
})
