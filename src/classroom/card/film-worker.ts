import '../../core/page/older-browsers.ts'
import { serveCalls } from '../../core/worker-calls.ts'
import { inVideoColours } from '../video-colours.ts'

/** Sends the class pictures of the card beside the page. */

let sent: WritableStreamDefaultWriter<VideoFrame>

const work = {
  begin: (frames: WritableStream<VideoFrame>) => {
    sent = frames.getWriter()
  },
  async show(picture: VideoFrame) {
    const frame = await inVideoColours(picture, 'smpte170m')
    // Nobody may take it any more.
    await sent.write(frame).catch(() => frame.close())
  },
}
export type SendingWork = typeof work

serveCalls(work)
