// Records the lesson as the teacher sees it: the card with everything written on it, and every microphone that the class hears.

import { isAbortError } from '../../cloud/errors.ts'
import { failureText, inTime } from '../../core/failure.ts'
import { isAndroidClient, isDesktopClient } from '../../core/host.ts'
import { html, put } from '../../core/markup.ts'
import { toast } from '../../core/page/display.ts'
import { newCanvas } from '../card/capture.ts'
import type { Lesson, Recorder, SharedCard } from '../lesson.ts'
import { browserRecorder, canEncodeLesson, encodeLesson, type LessonWriter } from './encoder.ts'
import { saveRecording } from './recording-file.ts'

/**
 * All that belongs to one recording. `record` makes it and gives it up again if the start fails;
 * once it is in `recording`, `stop` is what ends it.
 */
interface Recording {
  /** Mixes the voices and plays them to nobody. */
  audio: AudioContext
  mix: MediaStreamAudioDestinationNode
  /**
   * Keyed by track, so that `syncAudio` can tell which voices are new and which are gone.
   */
  voices: Map<MediaStreamTrack, AudioNode>
  folder?: FileSystemDirectoryHandle
  started: number
  writer?: LessonWriter
  ticking?: ReturnType<typeof setInterval>
  /**
   * Set before `stop` first waits. From then on a second stop, new pictures and changes of
   * microphones are ignored.
   */
  stopping?: boolean
  /**
   * Can be set while the writer is still being opened, before `recording` points here.
   */
  failed?: boolean
}

const TICK_MS = 100
/** Without a loudspeaker some browsers never begin to play. */
const SILENCE_MS = 3000
const LONG = 1920
const SHORT = 1440

type FolderPicker = (options: { id: string; mode: 'readwrite' }) => Promise<FileSystemDirectoryHandle>
const folderPicker = () => (window as { showDirectoryPicker?: FolderPicker }).showDirectoryPicker

/** None when the teacher has thought better of it, or can't choose. */
async function pickFolder({ tip }: Lesson) {
  try {
    // The browser's function must be called on `window`; taken off it, it would throw.
    return await folderPicker()!.call(window, { id: 'quillora-classroom-recordings', mode: 'readwrite' })
  } catch (error) {
    if (!isAbortError(error)) tip('无法选择录屏保存位置，请检查文件夹权限')
    // Null ends the start. It differs from the undefined of a device where no folder is asked for,
    // with which `start` goes on.
    return null
  }
}

/** Draws the card as large as it fits on the surface, in its middle. */
function drawFitted(brush: CanvasRenderingContext2D, { canvas, drawRecording }: SharedCard) {
  const { width, height } = brush.canvas
  // The smaller ratio, so that neither side sticks out. A card of 440 by 640 on 1440 by 1920 is
  // enlarged 3 times, not 3.27.
  const scale = Math.min(width / canvas.width, height / canvas.height)
  const [across, down] = [canvas.width, canvas.height].map(side => Math.round(side * scale))
  brush.fillStyle = '#0c1421'
  // The whole surface is painted each time, or remains of an earlier card of another shape would
  // stay at the edges.
  brush.fillRect(0, 0, width, height)
  drawRecording(brush, Math.round((width - across) / 2), Math.round((height - down) / 2), across, down)
}

/**
 * `stop` calls this after the writer has finished, since ending the tracks of the mix also ends
 * the writer's sound.
 */
function release({ audio, mix, voices, ticking }: Recording) {
  clearInterval(ticking)
  for (const voice of voices.values()) voice.disconnect()
  for (const track of mix.stream.getTracks()) track.stop()
  audio.close().catch(() => {})
}

function advice({ folder }: Recording) {
  if (isAndroidClient()) return '请检查手机存储空间后重试'
  return folder ? '请检查所选文件夹是否可写' : '请检查浏览器的下载权限'
}

/**
 * Three variables hold the state: `starting` from the click until the start is settled,
 * `recording` while there is something to save, and `disposed` once the class is over, which is
 * final. Drawing, sound and stopping all go by `recording` and do nothing without it.
 */
export function lessonRecorder(lesson: Lesson, card: SharedCard): Recorder {
  const { dialog, tip, room, me } = lesson
  const button = dialog.querySelector<HTMLButtonElement>('[data-record]')!
  const label = button.querySelector('span')!
  const status = dialog.querySelector<HTMLElement>('[data-recording]')!
  const picksFolder = Boolean(folderPicker()) && !isAndroidClient() && (isDesktopClient() || matchMedia('(pointer: fine)').matches)
  let recording: Recording | null = null
  let starting = false
  let disposed = false
  /** The surface doesn't show what the card shows. */
  let changed = true
  // Asked again after each wait of the start, because the class can end while a dialog is open or
  // the sound is being woken.
  const wanted = () => !disposed && lesson.isLive()
  /** The recording would be lost with the page. */
  const askBeforeLeaving = (event: Event) => event.preventDefault()

  function show(text: string, { pressed = false, disabled = false } = {}) {
    label.textContent = text
    button.ariaPressed = String(pressed)
    button.disabled = disabled
  }

  async function start() {
    if (starting || disposed) return
    if (typeof AudioContext !== 'function') return tip('当前浏览器不支持录屏，请使用 Chrome 或 Edge')
    if (isDesktopClient() && !folderPicker()) return tip('无法选择保存位置，请更新 WebView2 后重试')
    starting = true
    button.disabled = true
    try {
      const folder = picksFolder ? await pickFolder(lesson) : undefined
      if (folder !== null && wanted()) await record(folder)
    } catch (error) {
      console.warn('Recording:', error)
      tip(failureText(error, '无法开始录屏，请使用支持录屏的 Chrome 或 Edge'))
    }
    starting = false
    // If the recording broke right at its start, `stop` is already saving, and the button has to
    // stay off until that is done.
    button.disabled = Boolean(recording?.stopping)
  }

  async function record(folder?: FileSystemDirectoryHandle) {
    // With this sink the context runs without a loudspeaker. Browsers that don't know the option
    // ignore it and use the usual output.
    const options: AudioContextOptions & { sinkId: object } = { sampleRate: 48_000, sinkId: { type: 'none' } }
    const audio = new AudioContext(options)
    const mine: Recording = { audio, mix: audio.createMediaStreamDestination(), voices: new Map(), folder, started: Date.now() }
    try {
      await inTime(() => audio.resume(), SILENCE_MS, '没有可用的声音输出，请接上耳机或音箱后再录屏')
      if (wanted()) mine.writer = await openWriter(mine)
    } finally {
      // Also runs when something above throws. Only a recording that has a writer and is still
      // wanted keeps its sound.
      if (!mine.writer || !wanted()) release(mine)
    }
    // The film is thrown away, but the writer must still end to let go of what it holds.
    if (!wanted()) return void mine.writer?.finish().catch(() => {})
    // Must come before the next calls: `syncAudio` and `paint` look for the recording here.
    recording = mine
    addEventListener('beforeunload', askBeforeLeaving)
    syncAudio()
    show('停止录屏', { pressed: true })
    follow(mine)
    // `fail` stops only what is in `recording`. A failure from before that moment left just its
    // mark, which is acted on here.
    if (mine.failed) void stop()
  }

  async function openWriter(mine: Recording): Promise<LessonWriter | undefined> {
    const { stream } = mine.mix
    const surface = newCanvas('', { alpha: false })
    // The shape is settled once for the whole film. A card that is turned later is fitted into it
    // with free space beside it.
    const lying = card.canvas.width >= card.canvas.height
    surface.width = lying ? LONG : SHORT
    surface.height = lying ? SHORT : LONG
    const brush = surface.getContext('2d')!
    brush.imageSmoothingQuality = 'high'
    // The writers call this before they take a picture. If drawing throws, `changed` stays true
    // and the next picture tries again.
    const draw = () => {
      if (changed) drawFitted(brush, card)
      changed = false
    }
    const failed = (error: unknown) => fail(mine, error)
    const encodes = await canEncodeLesson(surface)
    if (!wanted()) return
    // No support and a failed start both lead to the browser's own recorder.
    const writer = encodes && (await encodeLesson(surface, stream.getAudioTracks()[0], draw, failed).catch(() => null))
    return writer || browserRecorder(surface, stream, draw, failed)
  }

  /** What is recorded by then is saved. */
  function fail(mine: Recording, error: unknown) {
    console.warn('Recording:', error)
    mine.failed = true
    if (recording === mine) void stop()
  }

  /** Films the card now and then even if nothing changes, and says how long. */
  function follow(mine: Recording) {
    // A screen reader tells that it records, not every second of it.
    put(status, html`<span class="state wrong">录制中 <span role="timer">0:00</span></span>`)
    status.hidden = false
    const timer = status.querySelector('[role=timer]')!
    const begun = performance.now()
    // The surface is new and empty, while `changed` may still be false from an earlier recording.
    changed = true
    paint(true)
    mine.ticking = setInterval(() => {
      paint()
      const seconds = Math.floor((performance.now() - begun) / 1000)
      const time = `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`
      // Ten ticks a second, but the page is touched only when the text differs: 75 seconds give
      // 1:15.
      if (timer.textContent !== time) timer.textContent = time
    }, TICK_MS)
  }

  function paint(force = false) {
    const mine = recording
    if (!mine || mine.stopping) return
    try {
      mine.writer?.paint(force)
    } catch (error) {
      fail(mine, error)
    }
  }

  /** Brings the mix in line with the microphones that are on. */
  function syncAudio() {
    if (!recording || recording.stopping) return
    const { audio, mix, voices } = recording
    const heard = new Set<MediaStreamTrack>()
    for (const { trackPublications } of [me, ...room.remoteParticipants.values()]) {
      for (const { track, isMuted } of trackPublications.values()) {
        if (track?.kind === 'audio' && !isMuted && track.mediaStreamTrack.readyState === 'live') heard.add(track.mediaStreamTrack)
      }
    }
    // A Map may lose entries while it is being walked through. Voices that are still heard stay
    // connected, so they have no break.
    for (const [track, voice] of voices) {
      if (heard.has(track)) continue
      voice.disconnect()
      voices.delete(track)
    }
    for (const track of heard) {
      if (voices.has(track)) continue
      const voice = audio.createMediaStreamSource(new MediaStream([track]))
      voice.connect(mix)
      voices.set(track, voice)
    }
  }

  async function stop() {
    const mine = recording
    if (!mine?.writer || mine.stopping) return
    mine.stopping = true
    show('保存中…', { disabled: true })
    status.hidden = true
    try {
      // Finishing comes first, as only then is there a file. A place comes back only from the
      // phone; after a folder or a download nothing is said unless the recording broke off.
      const place = await saveRecording(await mine.writer.finish(), mine.started, mine.folder)
      if (place) toast(`${mine.failed ? '已保存录制完成的部分到' : '录屏已保存到'} ${place}`)
      else if (mine.failed) toast('录屏中断，已导出录制完成的部分')
    } catch (error) {
      console.warn('Recording:', error)
      toast(failureText(error, `录屏保存失败，${advice(mine)}`))
    }
    // Reached after a failed save too, so that the button can start a new recording.
    release(mine)
    removeEventListener('beforeunload', askBeforeLeaving)
    recording = null
    show('录屏')
  }

  button.addEventListener('click', () => void (recording ? stop() : start()))
  button.disabled = false
  return {
    syncAudio,
    paint() {
      // The writer may skip this picture if the last one is too recent. The mark stays, and a
      // later tick draws the change.
      changed = true
      paint()
    },
    stop() {
      // Comes first, so that a start still under way gives up at its next check.
      disposed = true
      void stop()
    },
  }
}
