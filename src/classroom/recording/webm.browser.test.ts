/*
 * Each test makes a small film by another way and reads it back. The first feeds `beginFilm`
 * directly under a clock that it turns by hand, the second goes through the worker with a real
 * tone, and the third makes the browser's recorder write WebM. Length, seeking, sound and colours
 * are then checked on the finished file, with the browser's own player and decoder or with
 * mediabunny.
 */
import { ALL_FORMATS, BlobSource, Input } from 'mediabunny'
import { expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { browserRecorder, encodeLesson } from './encoder.ts'
import { beginFilm } from './webm.ts'
import { clock } from './webm-format.ts'

test('a film can be searched to any moment; where the device slept, picture and sound go on together', async () => {
  let time = performance.now()
  // The film's `clock` reads this too, so minutes of film need no waiting.
  const watch = vi.spyOn(performance, 'now').mockImplementation(() => time)
  const failed = vi.fn()
  const shape = { width: 300, height: 200 }
  const surface = Object.assign(document.createElement('canvas'), shape)
  const brush = surface.getContext('2d')!
  // This stream never gives any sound, so all the sound in the file is silence that the film fills
  // in by itself.
  const film = await beginFilm(shape, new ReadableStream(), failed)
  for (let seconds = 0; seconds <= 200; seconds += 2, time += 2000) {
    // Shows the time as the length of a bar.
    brush.fillStyle = 'white'
    brush.fillRect(0, 0, 300, 200)
    brush.fillStyle = 'black'
    // One pixel for each second, so a picture can be dated by where its bar ends.
    brush.fillRect(0, 0, seconds, 200)
    await film.add(new VideoFrame(surface, { timestamp: clock() }))
    // An hour of sleep. The next picture comes 3602 seconds after this one; the film keeps 2 of
    // them and puts it at 102, so the end is still at 200.
    if (seconds === 100) time += 3_600_000
  }
  const file = await film.finish()
  watch.mockRestore()
  expect(failed).not.toHaveBeenCalled()

  const sound = await new Input({ source: new BlobSource(file), formats: ALL_FORMATS }).getPrimaryAudioTrack()
  expect(await sound?.computeDuration()).toBeCloseTo(200, 0)
  const video = Object.assign(document.createElement('video'), { muted: true, src: URL.createObjectURL(file) })
  await new Promise(resolve => video.addEventListener('loadedmetadata', resolve))
  expect(video.duration).toBeCloseTo(200, 0)
  const seen = new OffscreenCanvas(300, 1).getContext('2d', { willReadFrequently: true })!
  // One moment after the sleep, one long before it and one near the end, so the player has to jump
  // both ways.
  for (const moment of [101, 13, 187]) {
    video.currentTime = moment
    await new Promise(resolve => video.addEventListener('seeked', resolve, { once: true }))
    seen.drawImage(video, 0, 0)
    // Every fourth byte is the red of a pixel. The first light one is where the bar ends; pictures
    // 2 seconds apart and blurred edges explain the tolerance.
    const row = seen.getImageData(0, 0, 300, 1).data.filter((_, i) => i % 4 === 0)
    expect(Math.abs(row.findIndex(light => light > 127) - moment)).toBeLessThan(4)
  }
})

/** Players that don't expect them show light colours as white. */
async function hasWideColours(file: Blob) {
  const picture = await new Input({ source: new BlobSource(file), formats: ALL_FORMATS }).getPrimaryVideoTrack()
  return Boolean((await picture!.getColorSpace()).fullRange)
}

async function playTone() {
  await userEvent.click(document.body)
  const context = new AudioContext({ sampleRate: 48_000 })
  await context.resume()
  const out = context.createMediaStreamDestination()
  const tone = new OscillatorNode(context)
  tone.connect(out)
  tone.start()
  return { context, stream: out.stream }
}

test('what is said while the page is busy is not lost', async () => {
  const { context, stream } = await playTone()
  const surface = Object.assign(document.createElement('canvas'), { width: 300, height: 200 })
  const brush = surface.getContext('2d')!
  const [track] = stream.getAudioTracks()
  const film = await encodeLesson(surface, track, () => brush.fillRect(0, 0, 300, 200), vi.fn())
  film.paint(true)
  // The sound's own clock: it stands still while the machine pauses.
  const begun = context.currentTime
  await new Promise(resolve => setTimeout(resolve, 1000))
  // An empty loop on purpose: it blocks the page until the sound has run for 4 seconds, or gives
  // up after a minute.
  for (const end = Date.now() + 60_000; context.currentTime < begun + 4 && Date.now() < end; );
  const file = await film.finish()
  const sound = await context.decodeAudioData(await file.arrayBuffer())
  await context.close()
  // A full sine is above 0.1 in about 94% of its samples, so 4 seconds count as about 3.7. Losing
  // the blocked time would leave far less than 3.2.
  const loud = sound.getChannelData(0).filter(sample => Math.abs(sample) > 0.1).length
  expect(loud / sound.sampleRate).toBeGreaterThan(3.2)
  expect(await hasWideColours(file)).toBe(false)
})

test('a film that the browser records by itself has a length as well', async () => {
  // Otherwise Chromium takes MP4.
  vi.spyOn(MediaRecorder, 'isTypeSupported').mockImplementation(type => type.includes('vp8'))
  const { context, stream } = await playTone()
  const surface = Object.assign(document.createElement('canvas'), { width: 300, height: 200 })
  const brush = surface.getContext('2d')!
  const film = browserRecorder(surface, stream, () => brush.fillRect(0, 0, 300, 200), vi.fn())
  film.paint()
  const file = await film.finish()
  const video = Object.assign(document.createElement('video'), { src: URL.createObjectURL(file) })
  await new Promise(resolve => video.addEventListener('loadedmetadata', resolve))
  await context.close()
  // A film without a length would report an infinite one and fail here.
  expect(video.duration).toBeLessThan(60)
  expect(await hasWideColours(file)).toBe(false)
})
