/*
 * Puts a stub in the place of the phone's application: it records what it is asked to say or stop,
 * and told sends the events that would come back. The text must reach the stub unchanged, and the
 * promise must follow only the events that carry its own id.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { speakText } from './speech.ts'

const told = (detail: object) => dispatchEvent(new CustomEvent('quillora:speech-state', { detail }))

afterEach(() => {
  vi.unstubAllGlobals()
})

it('speaks with the voice of the phone’s application, one text at a time', async () => {
  const said: unknown[][] = []
  const stopped: string[] = []
  vi.stubGlobal('QuilloraAndroid', {
    speakTraining: (...how: unknown[]) => said.push(how),
    stopTrainingSpeech: (id: string) => stopped.push(id),
  })
  const heard: number[] = []
  const options = { lang: 'en-GB', rate: 0.9, onBoundary: (at: number) => heard.push(at) }
  const first = speakText('A quiet river', options)
  await vi.waitFor(() => expect(said).toHaveLength(1))
  const [text, lang, rate, id] = said[0]
  expect([text, lang, rate]).toEqual(['A quiet river', 'en-GB', 0.9])
  told({ id: 'another', status: 'done' })
  told({ id, status: 'boundary', charIndex: 2 })
  // The text has 13 characters, so a boundary at 99 is reported as 13.
  told({ id, status: 'boundary', charIndex: 99 })
  expect(heard).toEqual([2, 13])

  const second = speakText('runs on', options)
  await expect(first).rejects.toMatchObject({ name: 'AbortError' })
  expect(stopped).toEqual([id])
  await vi.waitFor(() => expect(said).toHaveLength(2))
  told({ id: said[1][3], status: 'done' })
  await second

  const third = speakText('for ever', options)
  await vi.waitFor(() => expect(said).toHaveLength(3))
  // Without a message in the event, the error carries the default text.
  told({ id: said[2][3], status: 'error' })
  await expect(third).rejects.toThrow('系统语音播放失败')
})
