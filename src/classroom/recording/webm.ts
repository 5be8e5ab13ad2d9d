import {
  EncodedAudioPacketSource,
  EncodedPacket,
  EncodedVideoPacketSource,
  Output,
  StreamTarget,
  type StreamTargetChunk,
  WebMOutputFormat,
} from 'mediabunny'
import { clock, FRAME_RATE, SECOND, type Shape, SOUND, SOUND_RATE, videoOf } from './webm-format.ts'

// Makes pictures and sound into a WebM file that can be searched to any moment.

const KEY_GAP = 2 * SECOND
const SILENT_FRAMES = 960
/** What the film keeps of the time while the device sleeps. */
const MOST_SLEEP = 2 * SECOND
const lasting = (frames: number) => (frames * SECOND) / SOUND_RATE

const queueBelow = async (encoder: VideoEncoder | AudioEncoder, most: number) => {
  while (encoder.encodeQueueSize > most) await new Promise(next => encoder.addEventListener('dequeue', next, { once: true }))
}

/**
 * Brings moments of another clock to ours. What had to wait on a busy machine comes late, but says when it was. Nothing waits longer than
 * `most`: then the other clock has stood still.
 */
function follow(most: number) {
  let apart = Number.POSITIVE_INFINITY
  return (moment: number) => {
    const now = clock() - moment
    if (now < apart || now > apart + most) apart = now
    return moment + apart
  }
}

/** An empty film. `file` gives what has been written of it. */
export async function openFilm() {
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
  return { film, pictures, sounds, file: () => file }
}

/** The film begins now. `failed` hears why nothing more can be added. */
export async function beginFilm(shape: Shape, sound: ReadableStream<AudioData>, failed: (error: unknown) => void) {
  const { film, pictures, sounds, file } = await openFilm()
  let closing = false
  let begun = clock()
  let lastPicture = -1
  let frames = 0
  const soundEnd = () => lasting(frames)
  /**
   * The film's time of a moment. Players put sound together without its gaps: if pictures alone were late by a sleep, they would be so up to
   * the end.
   */
  const timeOf = (moment: number) => {
    const time = moment - begun
    const asleep = Math.round(time - Math.max(lastPicture, soundEnd()) - MOST_SLEEP)
    if (asleep > 0) begun += asleep
    return Math.min(time, time - asleep)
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
    const packet = new AudioData({ format: 'f32-planar', sampleRate: SOUND_RATE, numberOfChannels: 2, numberOfFrames, timestamp, data })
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

  const heardAt = follow(1.5 * SECOND)
  const keepSound = (heard: AudioData) => {
    const { numberOfFrames: length, numberOfChannels, timestamp } = heard
    const ended = heardAt(timestamp + lasting(length))
    if (closing || soundEncoder.state !== 'configured') return
    const began = timeOf(ended - lasting(length))
    if (soundEnd() > began + 150_000) return
    if (began > soundEnd() + 80_000) fillSilence(began)
    const samples = new Float32Array(length * 2)
    for (const channel of [0, 1]) {
      const planeIndex = Math.min(channel, numberOfChannels - 1)
      heard.copyTo(samples.subarray(channel * length, (channel + 1) * length), { planeIndex, format: 'f32-planar' })
    }
    encodeSound(samples, length)
  }
  const reader = sound.getReader()
  const listen = async () => {
    for (;;) {
      await queueBelow(soundEncoder, 35)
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
  videoEncoder.configure(videoOf(shape))
  const takenAt = follow(Number.POSITIVE_INFINITY)
  let lastKey = Number.NEGATIVE_INFINITY
  let missedAt = -1

  const encoders = [videoEncoder, soundEncoder]
  return {
    /** Adds a picture that was taken at the moment of its timestamp. Resolves when there is time for another. */
    async add(picture: VideoFrame) {
      if (closing || videoEncoder.state !== 'configured') return picture.close()
      const timestamp = lastPicture < 0 ? 0 : Math.max(lastPicture + 1, timeOf(takenAt(picture.timestamp)))
      const frame = new VideoFrame(picture, { timestamp, duration: SECOND / FRAME_RATE })
      picture.close()
      const keyFrame = timestamp - lastKey >= KEY_GAP
      try {
        videoEncoder.encode(frame, { keyFrame })
      } finally {
        frame.close()
      }
      lastPicture = timestamp
      if (keyFrame) lastKey = timestamp
      // Sound that is missing may only be late. If there is still none at the next picture, there is silence.
      const missing = timestamp > soundEnd() + 250_000
      if (missing && soundEnd() === missedAt) fillSilence(timestamp - 80_000)
      missedAt = missing ? soundEnd() : -1
      await queueBelow(videoEncoder, 2)
    },

    async finish(): Promise<Blob> {
      closing = true
      try {
        fillSilence(lastPicture)
        reader.cancel().catch(() => {})
        await Promise.allSettled(encoders.map(encoder => encoder.state === 'configured' && encoder.flush()))
        await film.finalize()
        return file()
      } finally {
        for (const encoder of encoders) if (encoder.state !== 'closed') encoder.close()
      }
    },
  }
}
