/*
 * Holds the one camera track that is being sent and decides what follows when it fails.
 * cameraInput removes the old track and, if wanted, opens a new one; followEnd and repairCamera
 * react to a track that ended or a picture that stands still. Both compare their track with the
 * module's camera variable, so a track that was replaced meanwhile is left alone. Where recovery
 * fails, turnOff switches the control off and shows a tip.
 */
import type { Lesson } from '../lesson.ts'
import type { Publication, PublishOptions } from '../room-client.ts'
import { tileOf } from '../tiles.ts'
import type { Watched } from '../videos.ts'
import { controlOf, isOn, ownTrack, showDevice, wantedDevice } from './controls.ts'

// The own camera: opened and sent, opened anew when its driver has ended it, attached anew when its picture stands still

const PICTURE: MediaTrackConstraints = { width: { ideal: 640 }, height: { ideal: 360 }, frameRate: { ideal: 20, max: 25 } }
const SENT: PublishOptions = {
  source: 'camera',
  videoCodec: 'vp8',
  simulcast: false,
  videoEncoding: { maxBitrate: 420_000, maxFramerate: 20 },
}
/**
 * The least time between two automatic reopenings: a camera that ends 30 seconds after one is
 * turned off, after 50 seconds it is opened again.
 */
const REOPEN_EVERY_MS = 45_000
const REPAIR_EVERY_MS = 15_000
const STUCK_MS = 5500

/** The camera that is being sent. */
let camera: MediaStreamTrack | null = null
let reopenedAt = 0

/** Turns the camera off, or opens and sends it. */
export async function cameraInput(lesson: Lesson, enable: boolean): Promise<Publication | undefined> {
  const { me } = lesson
  // Cleared before the first wait, so that a followEnd still busy with the old track gives up.
  camera = null
  const last = ownTrack(lesson, 'camera')
  if (last) {
    await me.unpublishTrack(last, true)
    last.stop()
  }
  if (!enable) return undefined
  const stream = await navigator.mediaDevices.getUserMedia({ video: { ...PICTURE, ...wantedDevice(lesson, 'camera') }, audio: false })
  const [track] = stream.getVideoTracks()
  if (!track) throw new DOMException('The camera has no picture', 'NotFoundError')
  // The class may have ended while the browser asked for permission; an unstopped track would keep
  // the camera on.
  if (!lesson.isLive()) {
    track.stop()
    return undefined
  }
  camera = track
  // stop() fires no ended event, so turning the camera off on this page doesn't lead to followEnd.
  track.addEventListener('ended', () => followEnd(lesson, track))
  try {
    const publication = await me.publishTrack(track, SENT)
    if (!publication.track) throw new Error('The camera is not sent')
    return publication
  } catch (error) {
    // Nothing half opened stays behind; the caller gets the error to explain it.
    camera = null
    track.stop()
    throw error
  }
}

/**
 * Anything but 'granted' counts as no, also a browser that rejects the query, so that reopening
 * brings up no permission prompt.
 */
const isAllowed = () =>
  navigator.permissions.query({ name: 'camera' }).then(
    ({ state }) => state === 'granted',
    () => false,
  )

/** A driver has ended the picture, not this page. */
async function followEnd(lesson: Lesson, ended: MediaStreamTrack) {
  const isMine = () => lesson.isLive() && camera === ended
  if (!isMine()) return
  tileOf(lesson, lesson.me).classList.remove('pictured')
  const allowed = await isAllowed()
  // Asked again, because the camera may have been turned off or replaced during the wait.
  if (!isMine()) return
  const control = controlOf(lesson, 'camera')
  const now = Date.now()
  if (!document.hidden && allowed && now - reopenedAt > REOPEN_EVERY_MS && !control.disabled) {
    reopenedAt = now
    // Keeps presses away while the camera opens; repairCamera also stays out as long as the
    // control is disabled.
    control.disabled = true
    const publication = await cameraInput(lesson, true).catch(() => undefined)
    control.disabled = false
    if (publication) return
  }
  await turnOff(lesson, '摄像头已断开，请重新开启')
}

async function turnOff(lesson: Lesson, tip: string) {
  if (!lesson.isLive()) return
  const control = controlOf(lesson, 'camera')
  showDevice(lesson, 'camera', false)
  control.disabled = true
  // A failure is swallowed here, or the control would stay disabled.
  await cameraInput(lesson, false).catch(() => {})
  control.disabled = false
  if (lesson.isLive()) lesson.tip(tip)
}

let repairing = false
const repairedAt = new WeakMap<HTMLVideoElement, number>()

/**
 * Takes milliseconds without progress. While a repair runs the answer is no, so that a second one
 * doesn't start beside it.
 */
export const cameraIsStuck = (still: number) => still > STUCK_MS && !repairing

/** The own picture stands still although the camera is on. */
export async function repairCamera(lesson: Lesson, video: HTMLVideoElement, entry: Watched) {
  const { track, publication } = entry
  const media = track.mediaStreamTrack
  const control = controlOf(lesson, 'camera')
  const stillOn = () => lesson.isLive() && !control.disabled && isOn(control)
  if (!stillOn() || media !== camera) return
  repairing = true
  try {
    // Thrown only to reach the catch below, which turns the camera off.
    if (media.readyState !== 'live' || media.muted || !media.enabled || publication.isMuted) throw new Error('The camera gives no picture')
    await track.resumeUpstream?.()
    if (!stillOn()) return
    const now = Date.now()
    // A second standstill of the same video element within 15 seconds of a repair counts as
    // lasting.
    if (now - (repairedAt.get(video) ?? 0) < REPAIR_EVERY_MS) throw new Error('The camera has stopped again')
    repairedAt.set(video, now)
    entry.advancedAt = now
    track.detach(video)
    track.attach(video)
    await video.play()
  } catch {
    if (stillOn()) await turnOff(lesson, '摄像头画面中断，请重新开启摄像头')
  } finally {
    repairing = false
  }
}
