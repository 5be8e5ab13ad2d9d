import { afterEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { sha256Hex } from '../../core/files/digest.ts'
import { saveFile } from '../../core/files/save-file.ts'
import type { Lesson, SharedCard } from '../lesson.ts'
import { teacherView } from '../view.ts'
import { lessonRecorder } from './recorder.ts'
import { saveRecording } from './recording-file.ts'

// With `spy` the real function stays in place and its calls are noted. The second test replaces
// its result, so no download starts there.
vi.mock('../../core/files/save-file.ts', { spy: true })

afterEach(() => {
  vi.unstubAllGlobals()
  document.body.replaceChildren()
})

/** Whether closing the page now would be asked about. */
const asks = () => !dispatchEvent(new Event('beforeunload', { cancelable: true }))

/**
 * Has just the fields that `syncAudio` reads. The tone plays from the beginning, so the track is
 * live, and its pitch tells later whose voice it was.
 */
const participant = (context: AudioContext, frequency: number) => {
  const tone = new OscillatorNode(context, { frequency })
  const out = context.createMediaStreamDestination()
  tone.connect(out)
  tone.start()
  const [mediaStreamTrack] = out.stream.getAudioTracks()
  return { trackPublications: new Map([['voice', { isMuted: false, track: { kind: 'audio', mediaStreamTrack } }]]) }
}

/** How much of a tone there is in a moment. */
function strength(samples: Float32Array, frequency: number) {
  // The angle by which the wave turns from one sample to the next: 300 Hz at 48,000 samples a
  // second takes 160 samples for a full turn.
  const turn = (2 * Math.PI * frequency) / 48_000
  const part = (wave: (angle: number) => number) => samples.reduce((sum, sample, i) => sum + sample * wave(i * turn), 0) / samples.length
  // Sine and cosine together make the result independent of where in its wave the tone starts. A
  // pure tone of height 1 gives about 0.5.
  return Math.hypot(part(Math.sin), part(Math.cos))
}

// It listens to real sound, which a busy machine breaks off.
test('records who can be heard, asks before the page is closed, and saves what there is when the class ends', { retry: 2 }, async () => {
  document.body.innerHTML = '<div id="toast"></div>'
  const dialog = teacherView()
  document.body.append(dialog)
  dialog.show()
  // Browsers may hold sound back until someone has touched the page.
  await userEvent.click(document.body)
  const context = new AudioContext({ sampleRate: 48_000 })
  const folder = await (await navigator.storage.getDirectory()).getDirectoryHandle(crypto.randomUUID(), { create: true })
  // Has to be there before `lessonRecorder` is called, which decides at once whether a folder will
  // be asked for.
  vi.stubGlobal('showDirectoryPicker', async () => folder)

  const bob = participant(context, 1500)
  const remoteParticipants = new Map([
    ['ann', participant(context, 700)],
    ['bob', bob],
  ])
  const lesson = { dialog, me: participant(context, 300), room: { remoteParticipants }, isLive: () => true, tip: vi.fn() }
  // A standing card gets a surface of 1440 by 1920. The scale is the smaller of 3.27 and 3, so the
  // card fills 1320 by 1920, with 60 pixels free on either side.
  const canvas = Object.assign(document.createElement('canvas'), { width: 440, height: 640 })
  const drawRecording: SharedCard['drawRecording'] = (brush, ...place) => {
    brush.fillStyle = 'white'
    brush.fillRect(...place)
  }
  const recorder = lessonRecorder(lesson as unknown as Lesson, { canvas, drawRecording } as SharedCard)
  const button = dialog.querySelector<HTMLButtonElement>('[data-record]')!
  expect(asks()).toBe(false)
  await userEvent.click(button)
  await vi.waitFor(() => expect(button.textContent).toContain('停止录屏'))
  expect(asks()).toBe(true)
  bob.trackPublications.get('voice')!.isMuted = true
  // The recorder doesn't watch `isMuted`; it compares the microphones only when it is told to.
  recorder.syncAudio()
  const mutedAt = context.currentTime
  await vi.waitFor(() => expect(dialog.querySelector('[data-recording]')?.textContent).toMatch(/录制中 0:(0[2-9]|[1-9]\d)/))
  // The timer on the page goes on even if the sound stalls, so the sound's own clock must show two
  // seconds without Bob.
  await vi.waitFor(() => expect(context.currentTime).toBeGreaterThan(mutedAt + 2))
  recorder.stop()
  expect(button.textContent).toContain('保存中…')
  expect(asks()).toBe(true)
  // The text while saving doesn't contain these characters, so this waits until saving is over.
  await vi.waitFor(() => expect(button.textContent).toContain('录屏'))
  expect(asks()).toBe(false)
  expect(lesson.tip).not.toHaveBeenCalled()

  const names: string[] = []
  for await (const name of folder.keys()) names.push(name)
  expect(names).toEqual([expect.stringMatching(/^词屿带背-\d{14}-\d{3}\.webm$/)])
  const film = await (await (await folder.getFileHandle(names[0])).getFile()).arrayBuffer()
  await folder.removeEntry(names[0])
  const video = Object.assign(document.createElement('video'), { src: URL.createObjectURL(new Blob([film])) })
  await new Promise(resolve => video.addEventListener('loadeddata', resolve))
  expect([video.videoWidth, video.videoHeight]).toEqual([1440, 1920])

  // Decoding takes the buffer away from `film`, so the video's Blob had to be made before.
  const sound = (await context.decodeAudioData(film)).getChannelData(0)
  expect(sound.length).toBeGreaterThan(90_000)
  // No longer than the tones need to be told apart.
  const moments = Array.from({ length: Math.floor(sound.length / 960) }, (_, i) => sound.subarray(i * 960, (i + 1) * 960))
  // A moment of 960 samples is 20 ms and holds 6, 14 and 30 whole waves of the three tones, so
  // none of them shows up in the strength of another.
  const heard = moments.map(moment => [300, 700, 1500].map(tone => strength(moment, tone)))
  expect(heard.some(([teacher, ann, muted]) => Math.min(teacher, ann) > 0.05 && muted < teacher / 10)).toBe(true)
  await context.close()
})

test('a recording that its place refuses is not lost', async () => {
  const film = new Blob([crypto.getRandomValues(new Uint8Array(60_000)), new Uint8Array(600_000)], { type: 'video/webm' })
  vi.mocked(saveFile).mockReturnValue(true)
  // Tidying up fails as well, which must not keep the film from being downloaded.
  const full = { getFileHandle: () => Promise.reject(new Error('Disk full')), removeEntry: () => Promise.reject(new Error('Not there')) }
  await expect(saveRecording(film, 0, full as unknown as FileSystemDirectoryHandle)).rejects.toThrow('请检查所选文件夹是否可写')
  expect(saveFile).toHaveBeenCalledExactlyOnceWith(expect.stringMatching(/-000\.webm$/), 'video/webm', film)

  const parts: string[] = []
  const host = {
    platform: () => 'android',
    beginClassroomRecording: () => 'id',
    // Takes a part only if it follows the last one without a gap. The 660,000 bytes come in three:
    // two of 262,144 and one of 135,712.
    appendClassroomRecording: (_: string, offset: number, part: string) => offset === parts.length * 262_144 && parts.push(part) > 0,
    finishClassroomRecording: vi.fn(() => true),
    abortClassroomRecording: vi.fn(),
  }
  vi.stubGlobal('QuilloraAndroid', host)
  expect(await saveRecording(film, 0)).toBe('下载/Quillora/课堂录屏')
  // Each part is decoded by itself, because each ends in its own padding.
  const kept = Uint8Array.from(parts.map(atob).join(''), sign => sign.charCodeAt(0))
  expect(await sha256Hex(kept)).toBe(await sha256Hex(new Uint8Array(await film.arrayBuffer())))
  expect(host.abortClassroomRecording).not.toHaveBeenCalled()
  // Otherwise the first part would be refused for its offset, and `finishClassroomRecording` would
  // never be reached.
  parts.length = 0
  host.finishClassroomRecording.mockReturnValue(false)
  await expect(saveRecording(film, 0)).rejects.toThrow()
  expect(host.abortClassroomRecording).toHaveBeenCalledWith('id')
})
