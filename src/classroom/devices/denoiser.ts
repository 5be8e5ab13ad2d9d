// Takes the noise out of a voice, on the audio thread.

import createRNNWasmModule from '@jitsi/rnnoise-wasm/dist/rnnoise.js'

declare class AudioWorkletProcessor {
  readonly port: MessagePort
}
declare function registerProcessor(name: string, processor: new (options: AudioWorkletNodeOptions) => AudioWorkletProcessor): void

/** RNNoise knows this many samples at a time, 10 ms of sound, and counts loudness in 16 bits. */
const FRAME = 480
const LOUDEST = 32_768

class ClassroomDenoiser extends AudioWorkletProcessor {
  private frame: Float32Array = new Float32Array(0)
  private offset = 0
  private denoise?: () => void

  constructor({ processorOptions }: AudioWorkletNodeOptions) {
    super()
    this.start(processorOptions.wasmBinary).then(
      () => this.port.postMessage('ready'),
      () => this.port.postMessage('unavailable'),
    )
  }

  private async start(wasmBinary: ArrayBuffer) {
    const library = await createRNNWasmModule({ wasmBinary })
    const state = library._rnnoise_create(0)
    const buffer = library._malloc(FRAME * Float32Array.BYTES_PER_ELEMENT)
    if (!state || !buffer) throw new Error('No memory')
    this.frame = library.HEAPF32.subarray(buffer / Float32Array.BYTES_PER_ELEMENT)
      .subarray(0, FRAME)
      .fill(0)
    this.denoise = () => library._rnnoise_process_frame(state, buffer, buffer)
  }

  /** What goes out is what came in one frame earlier. */
  process([input]: Float32Array[][], [output]: Float32Array[][]): boolean {
    const from = input?.[0]
    const to = output?.[0]
    if (!from || !to || !this.denoise) return true
    const { frame } = this
    for (let i = 0; i < from.length; i++) {
      to[i] = frame[this.offset] / LOUDEST
      frame[this.offset++] = from[i] * LOUDEST
      if (this.offset === FRAME) {
        this.denoise()
        this.offset = 0
      }
    }
    return true
  }
}

registerProcessor('classroom-denoiser', ClassroomDenoiser)
