/*
 * Hands a text to the phone's application and turns the window events that come back into one
 * promise. Each request has an id, and events with another id are passed over. However the promise
 * ends, over is aborted, which removes the listeners and clears the time limit.
 */
import { android } from '../host.ts'
import { aborted, limitSpeech, type SpeechOptions } from './speech.ts'

interface SpeechState {
  id: string
  status: 'done' | 'error' | 'stopped' | 'boundary'
  message?: string
  charIndex?: number
}

/**
 * Keeps ids apart when two requests fall within the same millisecond.
 */
let requests = 0

/** Says a text with the voice of the phone's application. Fails with an AbortError when it is stopped. */
export function speakInHost(text: string, { lang, rate = 1, signal, onBoundary, listening }: SpeechOptions): Promise<void> {
  requests += 1
  const id = `quillora-training-${listening ? 'listening-' : ''}${Date.now()}-${requests}`
  const over = new AbortController()
  const spoken = new Promise<void>((resolve, reject) => {
    if (signal?.aborted) throw aborted()
    const stop = (error: Error) => {
      // Rejecting comes first, so a stopped event sent in answer can no longer change the error.
      reject(error)
      android()?.stopTrainingSpeech?.(id)
    }
    const limit = limitSpeech(text, rate, stop)
    over.signal.addEventListener('abort', () => clearTimeout(limit))
    signal?.addEventListener('abort', () => stop(aborted()), { signal: over.signal })
    const heard = (event: Event) => {
      const { detail } = event as CustomEvent<SpeechState | null>
      if (detail?.id !== id) return
      const { status, message, charIndex = -1 } = detail
      if (status === 'boundary') {
        if (charIndex >= 0) onBoundary?.(Math.min(text.length, Math.floor(charIndex)))
      } else if (status === 'done') resolve()
      else reject(status === 'stopped' ? aborted() : new Error(message || '系统语音播放失败'))
    }
    // Listens before speaking begins, so that an early event is not missed.
    addEventListener('quillora:speech-state', heard, { signal: over.signal })
    android()?.speakTraining?.(text, lang, rate, id)
  })
  return spoken.finally(() => over.abort())
}
