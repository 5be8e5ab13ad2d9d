// Two ways to make a film of a surface and a track of sound: coding it ourselves, or leaving it all to the browser.

import { workerCalls } from '../../core/worker-calls.ts'
import { filmOf } from '../card/film.ts'
import { clock, SECOND, SOUND, SOUND_BITS, VIDEO_BITS, videoOf } from './webm-format.ts'
import type { FilmWork } from './webm-worker.ts'

export interface LessonWriter {
  /** Films the surface as it is now, unless the last picture is only a moment old. `force` films it in any case. */
  paint(force?: boolean): void
  /** Ends the film and gives it. */
  finish(): Promise<Blob>
}

const FRAME_GAP = 48_000

/** Browsers know it, the language's types don't. */
declare const MediaStreamTrackProcessor: new (options: {
  track: MediaStreamTrack
  maxBufferSize?: number
}) => { readable: ReadableStream<AudioData> }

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
  track: MediaStreamTrack,
  draw: () => void,
  failed: (error: unknown) => void,
): Promise<LessonWriter> {
  // Some web views know it only for pictures. A second of sound, in packets of 10 ms, can wait on a busy machine.
  const { readable } = new MediaStreamTrackProcessor({ track, maxBufferSize: 100 })
  const film = workerCalls<FilmWork>(() => new Worker(new URL('./webm-worker.ts', import.meta.url), { type: 'module' }), '')
  const { width, height } = surface
  try {
    await film.ask('begin', [{ width, height }, readable], null, [readable])
  } catch (error) {
    film.end('')
    throw error
  }
  let closing = false
  const broke = (error: unknown) => {
    if (!closing) failed(error)
  }
  film.ask('lasts', []).catch(broke)

  let waiting = 0
  let last = Number.NEGATIVE_INFINITY
  let gap = FRAME_GAP
  const paint = (force = false) => {
    const now = clock()
    if (closing || (!force && (waiting > 1 || now - last < gap))) return
    draw()
    const picture = new VideoFrame(surface, { timestamp: now })
    waiting += 1
    film
      .ask('add', [picture], null, [picture])
      .catch(broke)
      .finally(() => {
        waiting -= 1
      })
    last = now
    // Where pictures take long, most of the time belongs to the pen.
    gap = Math.min(Math.max(FRAME_GAP, (clock() - now) * 4), 2 * SECOND)
  }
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
        return await film.ask('finish', [])
      } finally {
        film.end('')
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
  const pictures = filmOf(surface)
  pictures.track.contentHint = 'detail'
  stream.addTrack(pictures.track)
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
    pictures.show()
  }
  return {
    paint,
    async finish() {
      draw()
      await pictures.show()
      // The first data come after 600 ms, and a film without any can't be saved.
      await new Promise(resolve => setTimeout(resolve, Math.max(100, 750 - (performance.now() - begun))))
      if (recorder.state !== 'inactive') recorder.stop()
      const film = await file
      pictures.stop()
      if (!film.type.includes('webm')) return film
      // A film that can't be searched is better than none.
      return import('./webm-copy.ts').then(({ searchable }) => searchable(film)).catch(() => film)
    },
  }
}
