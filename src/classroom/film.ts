import { frameOf } from './capture.ts'

const FRAMES = 20

/** Where it exists, a frame costs next to nothing. A browser that films the canvas by itself can halt the pen for longer than a frame lasts. */
type Generator = MediaStreamTrack & { writable: WritableStream<VideoFrame> }
const { MediaStreamTrackGenerator: Generator } = globalThis as {
  MediaStreamTrackGenerator?: new (options: { kind: 'video' }) => Generator
}

export interface Film {
  track: MediaStreamTrack
  /** Sends what is on the canvas now. */
  show(): void
}

/** A canvas as video. */
export function filmOf(canvas: HTMLCanvasElement): Film {
  if (!Generator) {
    const [track] = canvas.captureStream(FRAMES).getVideoTracks()
    return { track, show: () => (track as CanvasCaptureMediaStreamTrack).requestFrame?.() }
  }
  const track = new Generator({ kind: 'video' })
  const writer = track.writable.getWriter()
  return {
    track,
    show() {
      if (track.readyState === 'ended') return
      const frame = frameOf(canvas, performance.now() * 1000)
      // Nobody takes it any more.
      writer.write(frame).catch(() => frame.close())
    },
  }
}
