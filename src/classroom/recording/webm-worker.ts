import '../../core/page/older-browsers.ts'
import { serveCalls } from '../../core/worker-calls.ts'
import { inVideoColours } from '../video-colours.ts'
import { beginFilm } from './webm.ts'
import type { Shape } from './webm-format.ts'

/** Makes a film beside the page: while that is busy drawing, no word of the lesson gets lost. */

let film: Awaited<ReturnType<typeof beginFilm>>
let added = Promise.resolve()
let fail: (error: unknown) => void
const failure = new Promise<never>((_, reject) => {
  fail = reject
})

const work = {
  begin: async (shape: Shape, sound: ReadableStream<AudioData>) => {
    film = await beginFilm(shape, sound, fail)
  },
  /** Ends only with a failure. */
  lasts: () => failure,
  add(picture: VideoFrame) {
    added = added.then(async () => film.add(await inVideoColours(picture, 'bt709')))
    return added
  },
  async finish() {
    await added.catch(() => {})
    return film.finish()
  },
}
export type FilmWork = typeof work

serveCalls(work)
