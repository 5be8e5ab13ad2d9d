import { workerCalls } from '../../core/worker-calls.ts'
import type { SendingWork } from './film-worker.ts'

const FRAMES = 20

/** Where it exists, a frame costs next to nothing. A browser that films the canvas by itself can halt the pen for longer than a frame lasts. */
type Generator = MediaStreamTrack & { writable: WritableStream<VideoFrame> }
const { MediaStreamTrackGenerator: Generator } = globalThis as {
  MediaStreamTrackGenerator?: new (options: { kind: 'video' }) => Generator
}

export interface Film {
  track: MediaStreamTrack
  /** Sends what is on the canvas now; resolves when that has been done. */
  show(): unknown
  stop(): void
}

/** A canvas as video. */
export function filmOf(canvas: HTMLCanvasElement): Film {
  if (!Generator) {
    // Firefox gives such pictures the colours of videos by itself.
    const [track] = canvas.captureStream(FRAMES).getVideoTracks() as CanvasCaptureMediaStreamTrack[]
    return { track, show: () => track.requestFrame?.(), stop: () => track.stop() }
  }
  const track = new Generator({ kind: 'video' })
  const sending = workerCalls<SendingWork>(() => new Worker(new URL('./film-worker.ts', import.meta.url), { type: 'module' }), '')
  sending.ask('begin', [track.writable], null, [track.writable]).catch(() => {})
  let changed = false
  let sent: Promise<void> | null = null
  async function send() {
    while (changed && track.readyState === 'live') {
      changed = false
      const picture = new VideoFrame(canvas, { timestamp: performance.now() * 1000 })
      await sending.ask('show', [picture], null, [picture]).catch(() => {})
    }
    sent = null
  }
  return {
    track,
    show() {
      changed = true
      sent ??= send()
      return sent
    },
    stop() {
      track.stop()
      sending.end('')
    },
  }
}
