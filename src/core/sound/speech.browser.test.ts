/*
 * Drives two texts through `speakText` with a faked `speak` that notes whether `telling` was true
 * when each text began.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { speakText } from './speech.ts'

afterEach(() => vi.restoreAllMocks())

it('begins no text while the browser still tells of the end of another', async () => {
  let telling = false
  const begun: [text: string, telling: boolean][] = []
  vi.spyOn(speechSynthesis, 'speak').mockImplementation(utterance => {
    begun.push([utterance.text, telling])
    setTimeout(() => {
      telling = true
      // Queued before `onend` queues its own timer, so `telling` is false again by the time
      // `speakText` resolves.
      setTimeout(() => {
        telling = false
      })
      utterance.onend?.(new Event('end') as SpeechSynthesisEvent)
    })
  })
  for (const text of ['实现', '达到']) await speakText(text, { lang: 'zh-CN' })
  expect(begun).toEqual([
    ['实现', false],
    ['达到', false],
  ])
})
