import { cloud } from '../../cloud/cloud.ts'
import { privateLibraryUrl } from '../../cloud/configuration.ts'
import { AppError } from '../../cloud/errors.ts'
import type { SessionIdentity } from '../../cloud/session.ts'
import type { StudyItem } from '../../engine/types.ts'
import { onAccountSwitch } from '../state.ts'
import { forgetHeard, hearAgain, isAudio, isHeard, keepAudio, MAX_AUDIO_BYTES, type Spoken, spokenKey, storedAudio } from './audio-cache.ts'
import { voice } from './voice.ts'

// English read by the speech service. It has to begin at once, or the device's own voice speaks in its place.

const START_MS = 1300
const PAUSE_S = 15
const LONGEST_PAUSE_S = 300
const MAX_TEXT = 600
const PRELOAD_ITEMS = 8
const PRELOAD_QUEUE = 16
const PRELOADS_AT_ONCE = 2
const PRELOAD_MS = 4000

const cancelled = () => new DOMException('播放已取消', 'AbortError')

/** Raised when the account changes: nothing that began before goes on. */
let epoch = 0
/** Until then the service is left alone. */
let pausedUntil = 0
let playing: AbortController | null = null

const pause = (seconds = PAUSE_S) => {
  pausedUntil = Math.max(pausedUntil, Date.now() + seconds * 1000)
}

/** An English text as it is said: alternatives with a pause between them, abbreviations in full. */
export const normalizeText = (text: string): string =>
  text
    .normalize('NFKC')
    .replace(/\s*[/／·•]\s*/g, ', ')
    .replace(/\bsth\b\.?/gi, 'something')
    .replace(/\bsb\b\.?/gi, 'somebody')
    .replace(/\bone['’]s\b/gi, "someone's")
    .replace(/\s+/g, ' ')
    .trim()

const canBeSaid = ({ userId, accent, text }: Spoken) =>
  Boolean(userId && text) && ['en-US', 'en-GB'].includes(accent) && [...text].length <= MAX_TEXT && !/[\u0000-\u001f\u007f]/.test(text)

/** Whose work it is, and whether it still matters. */
function pinSpeaker() {
  const identity = cloud.sessionIdentity()
  const began = epoch
  return { identity, current: () => epoch === began && cloud.isSessionIdentityCurrent(identity) }
}
type Speaker = ReturnType<typeof pinSpeaker>

/** The result, or an AbortError as soon as the signal says so. */
function until<T>(signal: AbortSignal, result: Promise<T>): Promise<T> {
  return new Promise((resolve, reject) => {
    const stop = () => reject(cancelled())
    signal.addEventListener('abort', stop)
    result.then(resolve, reject).finally(() => signal.removeEventListener('abort', stop))
    if (signal.aborted) stop()
  })
}

// Audio

interface Load {
  abort: AbortController
  /** How many wait for it; without anybody it ends. */
  waiting: number
  audio: Promise<Blob>
}
const loads = new Map<string, Load>()

async function loadAudio(spoken: Spoken, speaker: Speaker, signal: AbortSignal): Promise<Blob> {
  const key = spokenKey(spoken)
  const known = hearAgain(key)
  if (known) return known
  let load = loads.get(key)
  if (!load) {
    const abort = new AbortController()
    load = { abort, waiting: 0, audio: readAudio(spoken, speaker, abort.signal) }
    loads.set(key, load)
  }
  load.waiting += 1
  try {
    return await until(signal, load.audio)
  } finally {
    load.waiting -= 1
    if (load.waiting === 0) {
      load.abort.abort()
      if (loads.get(key) === load) loads.delete(key)
    }
  }
}

async function readAudio(spoken: Spoken, { identity, current }: Speaker, signal: AbortSignal): Promise<Blob> {
  const check = () => {
    if (signal.aborted || !current()) throw cancelled()
  }
  const stored = await storedAudio(spoken)
  check()
  const audio = stored ?? (await requestAudio(spoken, identity, signal))
  check()
  keepAudio(spoken, audio, current)
  return audio
}

async function requestAudio({ text, accent }: Spoken, identity: SessionIdentity, signal: AbortSignal): Promise<Blob> {
  const service = privateLibraryUrl()
  if (!service || !navigator.onLine || Date.now() < pausedUntil) throw new AppError('在线发音超时')
  const token = (await cloud.ensureSession(identity))?.access_token
  if (!token) throw new AppError('请先登录')
  const response = await fetch(`${service}/v1/tts`, {
    method: 'POST',
    credentials: 'omit',
    cache: 'no-store',
    redirect: 'error',
    signal,
    headers: { Authorization: `Bearer ${token}`, 'Content-Type': 'application/json', Accept: 'audio/mpeg' },
    body: JSON.stringify({ text, accent }),
  })
  if (!response.ok) {
    const wait = response.headers.get('Retry-After') ?? ''
    pause(/^\d+$/.test(wait) ? Math.min(LONGEST_PAUSE_S, Math.max(PAUSE_S, Number(wait))) : PAUSE_S)
    throw new AppError('在线发音不可用', { status: response.status })
  }
  const type = response.headers.get('Content-Type')?.split(';')[0].trim()
  const isTooLong = Number(response.headers.get('Content-Length') ?? 0) > MAX_AUDIO_BYTES
  const audio = type === 'audio/mpeg' && !isTooLong ? await response.blob() : null
  if (!audio || !isAudio(audio)) throw new AppError('发音音频无效')
  return audio
}

// Speaking

export interface SpeakOptions {
  lang?: string
  rate?: number
  signal?: AbortSignal
  /** Says the text in another way; resolves at its end. */
  fallback?(options: { signal: AbortSignal }): Promise<void>
}

/** Says a text; resolves at its end. A newer one takes its place, and it fails with an AbortError. */
export async function speak(value: string, { lang = 'en-US', rate = 1, signal, fallback }: SpeakOptions = {}): Promise<void> {
  cancel()
  if (signal?.aborted) throw cancelled()
  const mine = new AbortController()
  const stop = () => mine.abort()
  signal?.addEventListener('abort', stop)
  playing = mine
  const speaker = pinSpeaker()
  const spoken = { userId: speaker.identity.userId, accent: lang, text: normalizeText(value) }
  try {
    const said = canBeSaid(spoken) && (await sayOnline(spoken, speaker, rate, mine.signal))
    if (said) return
    if (mine.signal.aborted || (spoken.userId && !speaker.current())) throw cancelled()
    if (!fallback) throw new AppError('当前设备不支持朗读')
    await until(mine.signal, fallback({ signal: mine.signal }))
  } finally {
    signal?.removeEventListener('abort', stop)
    if (playing === mine) playing = null
  }
}

export function cancel() {
  playing?.abort()
  playing = null
}

/** Whether the service's audio was heard to its end. */
async function sayOnline(spoken: Spoken, speaker: Speaker, rate: number, signal: AbortSignal): Promise<boolean> {
  const late = new AbortController()
  const deadline = setTimeout(() => {
    pause()
    late.abort()
  }, START_MS)
  const either = AbortSignal.any([signal, late.signal])
  try {
    const audio = await loadAudio(spoken, speaker, either)
    await play(audio, spoken.text, rate, either, () => clearTimeout(deadline))
    return true
  } catch {
    return false
  } finally {
    clearTimeout(deadline)
  }
}

async function play(audio: Blob, text: string, rate: number, signal: AbortSignal, started: () => void) {
  const element = voice()
  const address = URL.createObjectURL(audio)
  element.src = address
  element.defaultPlaybackRate = element.playbackRate = Math.min(2, Math.max(0.5, rate))
  const longest = Math.min(240_000, Math.max(30_000, (text.length * 600) / element.playbackRate))
  let guard: ReturnType<typeof setTimeout> | undefined
  const ended = new Promise<void>((resolve, reject) => {
    // A call, or headphones that were unplugged, have paused it: nothing may speak in its place.
    guard = setTimeout(() => element.paused || reject(), longest)
    element.onended = () => resolve()
    element.onerror = reject
    element.onplaying = started
    element.play().then(started, reject)
  })
  try {
    await until(signal, ended)
  } finally {
    clearTimeout(guard)
    URL.revokeObjectURL(address)
    // A newer text may have it already.
    if (element.src === address) {
      element.onended = element.onerror = element.onplaying = null
      element.pause()
      element.removeAttribute('src')
    }
  }
}

// Before somebody listens

interface Preload {
  spoken: Spoken
  speaker: Speaker
  done: Promise<void>
  finish(): void
}
const preloads = new Map<string, Preload>()
let queue: Preload[] = []
let running = 0

/** Brings the audio of the next items and their examples. Resolves when all of it is there or given up; never fails. */
export async function preloadPronunciations(items: readonly (string | StudyItem)[], accent = 'en-US'): Promise<void> {
  if (!navigator.onLine || Date.now() < pausedUntil) return
  const speaker = pinSpeaker()
  const texts = items.slice(0, PRELOAD_ITEMS).flatMap(item => (typeof item === 'string' ? item : [item.word, item.exampleEn ?? '']))
  const wanted = [...new Set(texts.map(normalizeText))]
    .map(text => ({ userId: speaker.identity.userId, accent, text }))
    .filter(spoken => canBeSaid(spoken) && !isHeard(spokenKey(spoken)))
  await Promise.all(wanted.map(spoken => preloads.get(spokenKey(spoken))?.done ?? preload(spoken, speaker)))
}

function preload(spoken: Spoken, speaker: Speaker): Promise<void> {
  if (queue.length >= PRELOAD_QUEUE) queue.shift()?.finish()
  const key = spokenKey(spoken)
  let resolve = () => {}
  const done = new Promise<void>(end => {
    resolve = end
  })
  const job: Preload = {
    spoken,
    speaker,
    done,
    finish() {
      if (preloads.get(key) === job) preloads.delete(key)
      resolve()
    },
  }
  preloads.set(key, job)
  queue.push(job)
  pump()
  return done
}

function pump() {
  while (running < PRELOADS_AT_ONCE && queue.length) {
    const job = queue.shift()!
    if (!job.speaker.current() || Date.now() < pausedUntil) {
      job.finish()
      continue
    }
    running += 1
    loadAudio(job.spoken, job.speaker, AbortSignal.timeout(PRELOAD_MS))
      .catch(() => {
        if (job.speaker.current()) pause()
      })
      .finally(() => {
        running -= 1
        job.finish()
        pump()
      })
  }
}

/** Forgets the account's audio and what was under way; what lies on the device waits for its return. */
export function reset() {
  epoch += 1
  cancel()
  for (const { abort } of loads.values()) abort.abort()
  loads.clear()
  for (const job of queue) job.finish()
  queue = []
  forgetHeard()
  pausedUntil = 0
}
onAccountSwitch(reset)
