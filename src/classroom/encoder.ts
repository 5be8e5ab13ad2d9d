// Two ways to make a film of a surface and a track of sound: coding it ourselves, or leaving it all to the browser.

import type { EncodedPacket, StreamTargetChunk } from 'mediabunny'

export interface LessonWriter {
  /** Films the surface as it is now, unless the last picture is only a moment old. `force` films it in any case. */
  paint(force?: boolean): void
  /** Ends the film and gives it. */
  finish(): Promise<Blob>
}

const FRAME_RATE = 20
const VIDEO_BITS = 5_500_000
const SOUND_BITS = 128_000
const RATE = 48_000

// Times are counted in microseconds from the beginning of the film.
const SECOND = 1_000_000
const FRAME_GAP = 48_000
const KEY_GAP = 2 * SECOND
const SILENT_FRAMES = 960
/** What the film keeps of the time while the device sleeps. */
const MOST_SLEEP = 2 * SECOND
/** What can wait for a busy page: 1 s in packets of 10 ms. */
const MOST_WAITING = 100
const lasting = (frames: number) => (frames * SECOND) / RATE

/** Browsers know it, the language's types don't. */
declare const MediaStreamTrackProcessor: new (options: {
  track: MediaStreamTrack
  maxBufferSize?: number
}) => { readable: ReadableStream<AudioData> }

const videoOf = ({ width, height }: HTMLCanvasElement): VideoEncoderConfig => ({
  codec: 'vp8',
  width,
  height,
  framerate: FRAME_RATE,
  bitrate: VIDEO_BITS,
  latencyMode: 'realtime',
  hardwareAcceleration: 'prefer-software',
})
const SOUND: AudioEncoderConfig = { codec: 'opus', numberOfChannels: 2, sampleRate: RATE, bitrate: SOUND_BITS }

/** Whether `encodeLesson` can work here. */
export async function canEncodeLesson(surface: HTMLCanvasElement): Promise<boolean> {
  const needed = ['VideoEncoder', 'AudioEncoder', 'MediaStreamTrackProcessor', 'VideoFrame', 'AudioData']
  if (!needed.every(name => name in window)) return false
  const answers = await Promise.all([VideoEncoder.isConfigSupported(videoOf(surface)), AudioEncoder.isConfigSupported(SOUND)])
  return answers.every(({ supported }) => supported)
}

/** A WebM file that can be searched to any moment. `draw` brings the surface up to date. */
export async function encodeLesson(
  surface: HTMLCanvasElement,
  sound: MediaStreamTrack,
  draw: () => void,
  failed: (error: unknown) => void,
): Promise<LessonWriter> {
  const { EncodedAudioPacketSource, EncodedPacket, EncodedVideoPacketSource, Output, StreamTarget, WebMOutputFormat } = await import(
    'mediabunny'
  )
  // Some web views know it only for pictures.
  const reader = new MediaStreamTrackProcessor({ track: sound, maxBufferSize: MOST_WAITING }).readable.getReader()
  const type = 'video/webm'
  let file = new Blob([], { type })
  /** The browser keeps the pieces, on the disk when they are many. At the end some early bytes are written again. */
  const write = ({ data, position }: StreamTargetChunk) => {
    file = new Blob([file.slice(0, position), data, file.slice(position + data.length)], { type })
  }
  const target = new StreamTarget(new WritableStream({ write }), { chunked: true, chunkSize: 2 ** 21 })
  const film = new Output({ format: new WebMOutputFormat(), target })
  const pictures = new EncodedVideoPacketSource('vp8')
  const sounds = new EncodedAudioPacketSource('opus')
  film.addVideoTrack(pictures, { frameRate: FRAME_RATE })
  film.addAudioTrack(sounds)
  await film.start()

  let closing = false
  let begun = performance.now()
  let lastPicture = -1
  let frames = 0
  const soundEnd = () => lasting(frames)
  /**
   * The time of the film. Players put sound together without its gaps: if pictures alone were late by a sleep, they would be so up to the end.
   */
  const now = () => {
    const time = (performance.now() - begun) * 1000
    const asleep = time - Math.max(lastPicture, soundEnd()) - MOST_SLEEP
    if (asleep > 0) begun += asleep / 1000
    return Math.round(Math.min(time, time - asleep))
  }

  const add = async <M>(source: { add(packet: EncodedPacket, meta?: M): Promise<void> }, packet: EncodedPacket, meta?: M) => {
    try {
      await source.add(packet, meta)
    } catch (error) {
      failed(error)
    }
  }

  // Sound
  const soundEncoder = new AudioEncoder({
    output: (chunk, meta) => void add(sounds, EncodedPacket.fromEncodedChunk(chunk), meta),
    error: failed,
  })
  soundEncoder.configure(SOUND)

  const encodeSound = (data: Float32Array<ArrayBuffer>, numberOfFrames: number) => {
    const timestamp = Math.round(soundEnd())
    const packet = new AudioData({ format: 'f32-planar', sampleRate: RATE, numberOfChannels: 2, numberOfFrames, timestamp, data })
    try {
      soundEncoder.encode(packet)
      frames += numberOfFrames
    } finally {
      packet.close()
    }
  }
  const silence = new Float32Array(SILENT_FRAMES * 2)
  const fillSilence = (until: number) => {
    if (soundEncoder.state !== 'configured') return
    while (soundEnd() + lasting(SILENT_FRAMES) <= until) encodeSound(silence, SILENT_FRAMES)
  }
  encodeSound(silence, SILENT_FRAMES)

  /** Between the clock of the sound and ours. What waited while the page was busy, comes late but says when it began. */
  let clocks = Number.POSITIVE_INFINITY
  const keepSound = (heard: AudioData) => {
    const { numberOfFrames: length, numberOfChannels, timestamp } = heard
    const apart = now() - lasting(length) - timestamp
    if (apart < clocks || apart > clocks + MOST_WAITING * 15_000) clocks = apart
    if (closing || soundEncoder.state !== 'configured') return
    const began = timestamp + clocks
    if (soundEnd() > began + 150_000) return
    if (began > soundEnd() + 80_000) fillSilence(began)
    const samples = new Float32Array(length * 2)
    for (const channel of [0, 1]) {
      const planeIndex = Math.min(channel, numberOfChannels - 1)
      heard.copyTo(samples.subarray(channel * length, (channel + 1) * length), { planeIndex, format: 'f32-planar' })
    }
    encodeSound(samples, length)
  }
  const listen = async () => {
    for (;;) {
      if (soundEncoder.encodeQueueSize > 35) {
        await new Promise(next => soundEncoder.addEventListener('dequeue', next, { once: true }))
        continue
      }
      const { value: heard, done } = await reader.read()
      if (done) return
      try {
        keepSound(heard)
      } finally {
        heard.close()
      }
    }
  }
  listen().catch(error => {
    if (!closing) failed(error)
  })

  // Pictures
  const videoEncoder = new VideoEncoder({
    output: (chunk, meta) => void add(pictures, EncodedPacket.fromEncodedChunk(chunk), meta),
    error: failed,
  })
  videoEncoder.configure(videoOf(surface))
  let lastKey = Number.NEGATIVE_INFINITY
  let missedAt = -1
  let gap = FRAME_GAP

  const paint = (force = false) => {
    if (closing || videoEncoder.state !== 'configured') return
    const timestamp = lastPicture < 0 ? 0 : Math.max(lastPicture + 1, now())
    if (!force && (videoEncoder.encodeQueueSize > 2 || (lastPicture >= 0 && timestamp - lastPicture < gap))) return
    const from = performance.now()
    draw()
    const frame = new VideoFrame(surface, { timestamp, duration: SECOND / FRAME_RATE })
    try {
      const keyFrame = timestamp - lastKey >= KEY_GAP
      videoEncoder.encode(frame, { keyFrame })
      lastPicture = timestamp
      if (keyFrame) lastKey = timestamp
    } finally {
      frame.close()
    }
    // Where pictures take long, most of the time belongs to the pen.
    gap = Math.min(Math.max(FRAME_GAP, (performance.now() - from) * 4000), KEY_GAP)
    // Sound that is missing may only wait while the page is busy. If there is still none at the next picture, there is silence.
    const missing = timestamp > soundEnd() + 250_000
    if (missing && soundEnd() === missedAt) fillSilence(timestamp - 80_000)
    missedAt = missing ? soundEnd() : -1
  }

  const encoders = [videoEncoder, soundEncoder]
  return {
    paint,
    async finish() {
      try {
        paint(true)
      } catch {
        // The film ends a moment earlier.
      }
      closing = true
      try {
        fillSilence(lastPicture)
        reader.cancel().catch(() => {})
        await Promise.allSettled(encoders.map(encoder => encoder.state === 'configured' && encoder.flush()))
        await film.finalize()
        return file
      } finally {
        for (const encoder of encoders) if (encoder.state !== 'closed') encoder.close()
      }
    },
  }
}

/** Where that can't be: MP4 or WebM, as the browser likes. The pictures join the sound in `stream`. */
export function browserRecorder(
  surface: HTMLCanvasElement,
  stream: MediaStream,
  draw: () => void,
  failed: (error: unknown) => void,
): LessonWriter {
  const [pictures] = surface.captureStream(FRAME_RATE).getVideoTracks() as CanvasCaptureMediaStreamTrack[]
  pictures.contentHint = 'detail'
  stream.addTrack(pictures)
  const mimeType = ['video/mp4', 'video/webm;codecs=vp8,opus', 'video/webm'].find(type => MediaRecorder.isTypeSupported(type))
  const recorder = new MediaRecorder(stream, { mimeType, videoBitsPerSecond: VIDEO_BITS, audioBitsPerSecond: SOUND_BITS })
  const pieces: Blob[] = []
  const file = new Promise<Blob>(resolve => {
    recorder.onstop = () => resolve(new Blob(pieces, { type: recorder.mimeType || pieces[0]?.type }))
  })
  recorder.ondataavailable = ({ data }) => {
    if (data.size) pieces.push(data)
  }
  recorder.onerror = failed
  const begun = performance.now()
  recorder.start(600)

  const paint = () => {
    draw()
    pictures.requestFrame?.()
  }
  return {
    paint,
    async finish() {
      paint()
      // The first data come after 600 ms, and a film without any can't be saved.
      await new Promise(resolve => setTimeout(resolve, Math.max(100, 750 - (performance.now() - begun))))
      if (recorder.state !== 'inactive') recorder.stop()
      return file
    },
  }
}
