/*
 * Paints four stripes, sends them as video from one peer connection to another in the same page,
 * and compares the pixels of the playing video with the colours painted. Both descriptions are
 * passed on by hand without their color-space line, so the receiver isn't told which colours a
 * picture has.
 */
import { expect, test, vi } from 'vitest'
import { newCanvas } from './capture.ts'
import { filmOf } from './film.ts'

const COLOURS = ['#eff6ff', '#111111', '#e5324a', '#1962dc']

test('a card arrives in its own colours where nobody passes on which ones a picture has', async () => {
  const canvas = newCanvas('', { alpha: false })
  Object.assign(canvas, { width: 320, height: 80 })
  const brush = canvas.getContext('2d')!
  COLOURS.forEach((colour, i) => {
    brush.fillStyle = colour
    brush.fillRect(i * 80, 0, 80, 80)
  })
  const film = filmOf(canvas)
  const ends = [new RTCPeerConnection(), new RTCPeerConnection()]
  const [from, to] = ends
  const video = Object.assign(document.createElement('video'), { muted: true })
  to.ontrack = ({ track }) => {
    video.srcObject = new MediaStream([track])
    void video.play()
  }
  from.addTrack(film.track)
  /** As media services do. */
  const describe = async (end: RTCPeerConnection) => {
    await end.setLocalDescription()
    // The candidates travel only inside the description, so it is read once all of them are
    // gathered.
    await vi.waitFor(() => expect(end.iceGatheringState).toBe('complete'))
    const { type, sdp } = end.localDescription!
    return { type, sdp: sdp.replace(/a=extmap:.*color-space\r\n/g, '') }
  }
  await to.setRemoteDescription(await describe(from))
  await from.setRemoteDescription(await describe(to))

  const seen = newCanvas()
  Object.assign(seen, { width: 320, height: 80 })
  /** By how much a colour is off at most. */
  const faults = () => {
    // Nothing repaints the canvas, so each try sends its picture again; one sent before the
    // connection stands would not arrive.
    film.show()
    const picture = seen.getContext('2d')!
    picture.drawImage(video, 0, 0, 320, 80)
    return COLOURS.map((colour, i) => {
      const pixel = picture.getImageData(i * 80 + 40, 40, 1, 1).data
      // For '#e5324a' the offsets 1, 3 and 5 give 229, 50 and 74, compared with the pixel at x =
      // 200, the middle of the third stripe.
      return Math.max(...[1, 3, 5].map((at, part) => Math.abs(Number.parseInt(colour.slice(at, at + 2), 16) - pixel[part])))
    })
  }
  await vi.waitFor(() => expect(Math.max(...faults())).toBeLessThanOrEqual(2), { timeout: 60_000 })
  film.stop()
  for (const end of ends) end.close()
})
