import { isAbortError } from '../../cloud/errors.ts'
import { rawMeaningOf, withoutRadicals } from '../../engine/meaning.ts'
import { PART_OF_SPEECH } from '../../engine/rare-meanings.ts'
import { failureText } from '../failure.ts'
import { android, hostTakes } from '../host.ts'
import { toast } from '../page/display.ts'
import { state } from '../state.ts'
import * as pronunciation from './pronunciation.ts'

export interface SpeechOptions {
  /** `en-US`, `en-GB` or `zh-CN`. */
  lang: string
  rate?: number
  signal?: AbortSignal
  /** Goes on while the application is in the background. */
  listening?: boolean
  /** Hears at which character of the text the voice is. Only the device's own voice can tell: it reads the text then. */
  onBoundary?(at: number): void
}

export const aborted = () => new DOMException('播放已暂停', 'AbortError')
/** Ends what is being said: there is one voice for the whole page, and the newest text has it. */
let stopCurrent: (() => void) | null = null

/** Says a text; resolves at its end. Fails with an AbortError when another text takes its place. English has a better voice than the device's, if it can be reached. */
export function speakText(text: string, options: SpeechOptions): Promise<void> {
  if (options.lang.startsWith('en-') && !options.onBoundary) {
    stopCurrent?.()
    return pronunciation.speak(text, { ...options, fallback: ({ signal }) => speakOnDevice(text, { ...options, signal }) })
  }
  pronunciation.cancel()
  return speakOnDevice(text, options)
}

/** A voice that hasn't ended after a long time doesn't answer any more. */
export const limitSpeech = (text: string, rate: number, stop: (error: Error) => void) =>
  setTimeout(() => stop(new Error('系统语音无响应，请检查语音数据或重试')), Math.min(240_000, Math.max(30_000, (text.length * 450) / rate)))

function speakOnDevice(text: string, options: SpeechOptions): Promise<void> {
  if (android()?.speakTraining && android()?.stopTrainingSpeech) return speakWithHost(text, options)
  const { lang, rate = 1, signal, onBoundary } = options
  return new Promise((resolve, reject) => {
    if (signal?.aborted) throw aborted()
    stopCurrent?.()
    if (typeof speechSynthesis === 'undefined') throw new Error('当前设备不支持朗读')
    const utterance = new SpeechSynthesisUtterance(text)
    const limit = limitSpeech(text, rate, error => stop(error))
    const end = () => {
      clearTimeout(limit)
      signal?.removeEventListener('abort', cancel)
      utterance.onend = utterance.onerror = utterance.onboundary = null
      if (stopCurrent === cancel) stopCurrent = null
    }
    const stop = (error: unknown) => {
      end()
      speechSynthesis.cancel()
      reject(error)
    }
    const cancel = () => stop(aborted())
    stopCurrent = cancel
    signal?.addEventListener('abort', cancel)
    // Safari's engine never ends what begins while it tells of another text's end.
    utterance.onend = () =>
      setTimeout(() => {
        end()
        resolve()
      })
    utterance.onerror = event => {
      end()
      reject(new Error('语音播放失败：请检查系统语音', { cause: event.error }))
    }
    if (onBoundary) utterance.onboundary = ({ charIndex }) => onBoundary(Math.min(text.length, charIndex))
    try {
      speechSynthesis.cancel()
      utterance.rate = rate
      chooseVoice(utterance, lang)
      speechSynthesis.speak(utterance)
    } catch (error) {
      stop(error)
    }
  })
}

async function speakWithHost(text: string, { signal, ...options }: SpeechOptions) {
  stopCurrent?.()
  const stop = new AbortController()
  const cancel = () => stop.abort()
  stopCurrent = cancel
  try {
    const { speakInHost } = await import('./host-voice.ts')
    await speakInHost(text, { ...options, signal: signal ? AbortSignal.any([signal, stop.signal]) : stop.signal })
  } finally {
    if (stopCurrent === cancel) stopCurrent = null
  }
}

function chooseVoice(utterance: SpeechSynthesisUtterance, lang: string) {
  utterance.lang = lang
  const voices = speechSynthesis.getVoices()
  // Some browsers list their voices only after something was said.
  if (!lang.startsWith('en-') || voices.length === 0) return
  const wanted = lang.toLowerCase()
  const fitting = voices.filter(voice => {
    const tag = voice.lang
      .replaceAll('_', '-')
      .toLowerCase()
      .replace(/^en-latn-/, 'en-')
    return tag === wanted || tag.startsWith(`${wanted}-`)
  })
  const voice = fitting.find(({ localService }) => localService) ?? fitting[0]
  if (!voice) throw new Error(`未找到${lang === 'en-GB' ? '英音' : '美音'}，请在系统中安装对应的英语语音包`)
  utterance.voice = voice
}

/** An English headword as it is said. */
export const spokenWord = pronunciation.normalizeText

const LABELS = new RegExp(`\\b(?:${PART_OF_SPEECH}|interj|phrv?)\\.[\\s&/]*`, 'gi')

/** A Chinese meaning in the pieces in which it is read aloud. */
export const spokenMeaningParts = (meaning: string) =>
  // Voices skip radicals.
  withoutRadicals(rawMeaningOf({ meaning: meaning.normalize('NFKC') }))
    .replace(LABELS, '')
    .replace(/\s+/g, ' ')
    .split(/[;；,，]+/)
    .map(part => part.trim())
    .filter(Boolean)

/** Reads an English text aloud because the reader asked for it. */
export async function speak(text: string, accent?: string) {
  const { accent: usual, rate } = state.settings
  const host = android()
  // An older application says it by itself, and tells nothing about it.
  if (host?.speak && !host.speakTraining && hostTakes('Speech', () => host.speak!(text, accent || usual, rate))) return
  try {
    await speakText(spokenWord(text), { lang: accent || usual, rate })
  } catch (error) {
    if (!isAbortError(error)) toast(failureText(error, '朗读失败，请检查系统语音设置'))
  }
}
