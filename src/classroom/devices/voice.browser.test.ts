/*
 * Checks in a real browser that classroomVoiceTrack takes steady noise out and falls back to the
 * plain track when it can't. A generated loop of noise serves as the microphone, and listen
 * measures how loud a track is, so that both results can be told apart by numbers.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { classroomAudioContext, classroomVoiceTrack } from './voice.ts'

const contexts: AudioContext[] = []
afterEach(async () => {
  vi.restoreAllMocks()
  // splice(0) empties the list while closing, so no context is closed twice.
  await Promise.all(contexts.splice(0).map(context => context.close()))
})

function sound() {
  const context = classroomAudioContext()
  if (!context) throw new Error('No sound here')
  contexts.push(context)
  return context
}

/** Runs already, however long that takes. */
async function running() {
  const context = sound()
  await context.resume()
  return context
}

/** A microphone in a room with a fan. */
function microphone() {
  const context = sound()
  const buffer = new AudioBuffer({ length: context.sampleRate, sampleRate: context.sampleRate })
  const samples = buffer.getChannelData(0)
  // Each sample keeps 98% of the one before and adds a random step of at most 0.025 either way.
  // That settles at a loudness of about 0.07, well above the 0.02 asked for below.
  for (let i = 1; i < samples.length; i++) samples[i] = samples[i - 1] * 0.98 + (Math.random() - 0.5) / 20
  const source = new AudioBufferSourceNode(context, { buffer, loop: true })
  const { stream } = source.connect(new MediaStreamAudioDestinationNode(context, { channelCount: 1 })) as MediaStreamAudioDestinationNode
  source.start()
  return stream
}

/** How loud a track is just now. */
function listen(track: MediaStreamTrack) {
  const context = sound()
  const analyser = new AnalyserNode(context, { fftSize: 8192 })
  context.createMediaStreamSource(new MediaStream([track])).connect(analyser)
  const samples = new Float32Array(8192)
  return () => {
    analyser.getFloatTimeDomainData(samples)
    // The root mean square: samples that are all 0.5 give 0.5.
    return Math.hypot(...samples) / Math.sqrt(samples.length)
  }
}

test('noise is taken out of a voice that is being sent; without the means for that the plain voice goes on, and the next microphone tries again', async () => {
  // A press lets the browser run sound.
  await userEvent.click(document.body)
  const stream = microphone()
  const [raw] = stream.getAudioTracks()
  expect(await classroomVoiceTrack(null, stream, raw)).toBe(raw)

  // Only the first fetch gets the 404; later ones go through to the real function.
  const fetched = vi.spyOn(window, 'fetch').mockResolvedValueOnce(new Response(null, { status: 404 }))
  const plain = listen(await classroomVoiceTrack(await running(), stream, raw))
  await vi.waitFor(() => expect(plain()).toBeGreaterThan(0.02))
  expect(fetched).toHaveBeenCalledOnce()

  const clean = listen(await classroomVoiceTrack(await running(), stream, raw))
  // Sound has to arrive first, or a track that is still silent would pass the next check.
  await vi.waitFor(() => expect(clean()).toBeGreaterThan(0))
  await vi.waitFor(() => expect(clean()).toBeLessThan(0.002))
  // The source is still loud, so the quiet comes from the denoising.
  await vi.waitFor(() => expect(plain()).toBeGreaterThan(0.02))
})
