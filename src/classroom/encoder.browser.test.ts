/*
 * Films ten minutes of simulated time and checks the finished file from outside. The faked clock
 * and the drawn bar advance in step: timestamps come from the clock, the bar's length from
 * `seconds`, so a picture read back after a seek tells when it was made.
 */
import { ALL_FORMATS, BlobSource, Input } from 'mediabunny'
import { expect, test, vi } from 'vitest'
import { encodeLesson } from './encoder.ts'

test('a film of ten minutes can be searched to any moment; where the device slept, picture and sound go on together', async () => {
  let clock = performance.now()
  const watch = vi.spyOn(performance, 'now').mockImplementation(() => clock)
  const failed = vi.fn()
  const surface = Object.assign(document.createElement('canvas'), { width: 300, height: 200 })
  const brush = surface.getContext('2d')!
  /** Shows the time as the length of a bar. */
  let seconds = 0
  const draw = () => {
    brush.fillStyle = 'white'
    brush.fillRect(0, 0, 300, 200)
    brush.fillStyle = 'black'
    brush.fillRect(0, 0, seconds / 2, 200)
  }
  const silent = new AudioContext().createMediaStreamDestination().stream.getAudioTracks()[0]
  const film = await encodeLesson(surface, silent, draw, failed)
  for (; seconds < 600; seconds += 2, clock += 2000) {
    film.paint(true)
    // This hour passes after the picture at 300 s. The next paint finds 3602 s gone, of which the
    // encoder keeps 2 s, so film and bar meet again at 302 s. Ordinary steps of 2 s lose nothing.
    if (seconds === 300) clock += 3_600_000
    await new Promise(resolve => setTimeout(resolve))
  }
  const file = await film.finish()
  watch.mockRestore()
  expect(failed).not.toHaveBeenCalled()

  const input = new Input({ source: new BlobSource(file), formats: ALL_FORMATS })
  const sound = await input.getPrimaryAudioTrack()
  expect(await sound?.computeDuration()).toBeCloseTo(600, 0)

  const video = Object.assign(document.createElement('video'), { muted: true, src: URL.createObjectURL(file) })
  await new Promise(resolve => video.addEventListener('loadedmetadata', resolve))
  expect(video.duration).toBeCloseTo(600, 0)
  const seen = new OffscreenCanvas(300, 1).getContext('2d', { willReadFrequently: true })!
  for (const moment of [301, 13, 587]) {
    video.currentTime = moment
    await new Promise(resolve => video.addEventListener('seeked', resolve, { once: true }))
    seen.drawImage(video, 0, 0)
    const row = seen.getImageData(0, 0, 300, 1).data.filter((_, i) => i % 4 === 0)
    // At 301 s the picture of 300 s is seen: 150 dark pixels, so the first light one has index
    // 150, and doubled that is 300.
    expect(Math.abs(row.findIndex(light => light > 127) * 2 - moment)).toBeLessThan(4)
  }
})
