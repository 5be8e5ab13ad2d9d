// What a lesson's film is made of

export interface Shape {
  width: number
  height: number
}

export const FRAME_RATE = 20
export const VIDEO_BITS = 5_500_000
export const SOUND_BITS = 128_000
export const SOUND_RATE = 48_000

export const videoOf = ({ width, height }: Shape): VideoEncoderConfig => ({
  codec: 'vp8',
  width,
  height,
  framerate: FRAME_RATE,
  bitrate: VIDEO_BITS,
  latencyMode: 'realtime',
  hardwareAcceleration: 'prefer-software',
})
export const SOUND: AudioEncoderConfig = { codec: 'opus', numberOfChannels: 2, sampleRate: SOUND_RATE, bitrate: SOUND_BITS }

/** Times are counted in microseconds. */
export const SECOND = 1_000_000

/** Runs evenly, from any beginning. */
export const clock = () => Math.round(performance.now() * 1000)
