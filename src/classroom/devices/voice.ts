// What the class hears of a microphone: without rumble and noise, and evenly loud. Whatever of this can't run is left out.

import library from '@jitsi/rnnoise-wasm/dist/rnnoise.wasm?url'
import processor from './denoiser.ts?worker&url'

const RATE = 48_000
/** A context that hasn't begun by then isn't allowed to. */
const START_MS = 1000

export const voiceConstraints: MediaTrackConstraints = {
  echoCancellation: true,
  noiseSuppression: true,
  autoGainControl: false,
  channelCount: 1,
}

/** To be made while the press on the microphone is still being handled: later a browser may refuse to let it run. */
export function classroomAudioContext(): AudioContext | null {
  try {
    const context = new AudioContext({ sampleRate: RATE })
    context.resume().catch(() => {})
    return context
  } catch {
    return null
  }
}

/** Some phones cancel only a part of the echo unless they are asked for all of it. */
export async function preferFullEchoCancellation(track: MediaStreamTrack): Promise<void> {
  try {
    const { echoCancellation } = track.getCapabilities()
    if (!echoCancellation?.includes('all') || track.getSettings().echoCancellation === 'all') return
    await track.applyConstraints({ ...track.getConstraints(), echoCancellation: { exact: 'all' } })
  } catch {
    // It keeps what it has.
  }
}

/** The track to send: the microphone's voice as it comes out of the context, or the microphone itself. */
export async function classroomVoiceTrack(
  context: AudioContext | null,
  stream: MediaStream,
  raw: MediaStreamTrack,
): Promise<MediaStreamTrack> {
  if (!context) return raw
  try {
    // A microphone can be there sooner than the context.
    await Promise.race([context.resume(), new Promise(resolve => setTimeout(resolve, START_MS))])
    if (context.state !== 'running') return raw
    const filter = new BiquadFilterNode(context, { type: 'highpass', frequency: 85, Q: Math.SQRT1_2 })
    const compressor = new DynamicsCompressorNode(context, { threshold: -16, knee: 12, ratio: 3 })
    const output = new MediaStreamAudioDestinationNode(context, { channelCount: 1 })
    context.createMediaStreamSource(stream).connect(filter).connect(compressor).connect(output)
    suppressNoise(context, filter, compressor).catch(() => {})
    return output.stream.getAudioTracks()[0] ?? raw
  } catch {
    return raw
  }
}

/** Joins the running chain between two of its parts, and leaves it again if it fails. */
async function suppressNoise(context: AudioContext, before: AudioNode, after: AudioNode) {
  if (context.sampleRate !== RATE || !context.audioWorklet) return
  const [wasmBinary] = await Promise.all([loadDenoiserBinary(), context.audioWorklet.addModule(processor)])
  const open = () => context.state !== 'closed'
  if (!open()) return
  const denoiser = new AudioWorkletNode(context, 'classroom-denoiser', {
    channelCount: 1,
    channelCountMode: 'explicit',
    outputChannelCount: [1],
    processorOptions: { wasmBinary },
  })
  denoiser.port.onmessage = ({ data }) => {
    denoiser.port.onmessage = null
    if (data !== 'ready' || !open()) return
    before.disconnect(after)
    before.connect(denoiser).connect(after)
    denoiser.onprocessorerror = () => {
      if (!open()) return
      before.disconnect(denoiser)
      denoiser.disconnect()
      before.connect(after)
    }
  }
}

let binary: Promise<ArrayBuffer> | null = null

/** The compiled RNNoise, fetched once. After a failure the next microphone tries again. */
export function loadDenoiserBinary(): Promise<ArrayBuffer> {
  binary ??= fetch(library).then(response => {
    if (!response.ok) throw new Error(`${library}: ${response.status}`)
    return response.arrayBuffer()
  })
  binary.catch(() => {
    binary = null
  })
  return binary
}
