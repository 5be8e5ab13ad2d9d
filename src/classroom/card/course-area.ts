import { change } from '../../engine/change.ts'
import type { Lesson } from '../lesson.ts'

// What a student sees of the teacher's card: the live video, or the newest still picture while that isn't ready.

const HOLD_MS = 350
const LONGEST_SIDE = 1200
/** Red, green and blue together: what a lit pixel has at least. */
const DARK = 72

interface Area {
  heldAt: number
  shownAt: number
  /** Of the picture that came by message. */
  address: string
  decoding: number
}
const areas = new WeakMap<Lesson, Area>()
function areaOf(lesson: Lesson): Area {
  const area = areas.get(lesson) ?? { heldAt: 0, shownAt: 0, address: '', decoding: 0 }
  areas.set(lesson, area)
  return area
}

const partsOf = ({ dialog }: Lesson) => ({
  waiting: dialog.querySelector<HTMLElement>('.picture > p')!,
  held: dialog.querySelector<HTMLCanvasElement>('.picture > canvas')!,
  snapshot: dialog.querySelector<HTMLImageElement>('.picture > img')!,
  video: dialog.querySelector<HTMLVideoElement>('.picture > video')!,
})
export const courseVideo = (lesson: Lesson) => partsOf(lesson).video

export function showCourse(lesson: Lesson, ready: boolean) {
  if (lesson.teaching) return
  const { heldAt, shownAt } = areaOf(lesson)
  const { waiting, held, snapshot, video } = partsOf(lesson)
  const shown = ready ? video : shownAt > heldAt ? snapshot : heldAt > 0 ? held : waiting
  // A video that isn't displayed at all would stop.
  for (const part of [waiting, held, snapshot, video]) part.classList.toggle('unseen', part !== shown)
}

const sample = document.createElement('canvas')
change(sample, { width: 12, height: 8 })
const pixels = sample.getContext('2d', { willReadFrequently: true })

/** Some browsers show a black picture where none has arrived. */
export function hasCourseFrame(video: HTMLVideoElement): boolean {
  if (!pixels) return true
  try {
    pixels.drawImage(video, 0, 0, sample.width, sample.height)
    const { data } = pixels.getImageData(0, 0, sample.width, sample.height)
    for (let i = 0; i < data.length; i += 4) if (data[i]! + data[i + 1]! + data[i + 2]! > DARK) return true
  } catch {}
  return false
}

/** Keeps what the video shows, for when it stops. */
export function holdCourseFrame(lesson: Lesson, video: HTMLVideoElement) {
  const area = areaOf(lesson)
  const now = Date.now()
  if (now - area.heldAt < HOLD_MS) return
  const { held } = partsOf(lesson)
  const scale = Math.min(1, LONGEST_SIDE / Math.max(video.videoWidth, video.videoHeight))
  const [width, height] = [video.videoWidth, video.videoHeight].map(side => Math.max(1, Math.round(side * scale))) as [number, number]
  if (held.width !== width || held.height !== height) change(held, { width, height })
  try {
    held.getContext('2d')?.drawImage(video, 0, 0, width, height)
    area.heldAt = now
  } catch {}
}

/** Shows a picture that came by message, unless a newer one is there before it. */
export async function showSnapshot(lesson: Lesson, picture: Blob) {
  const area = areaOf(lesson)
  const mine = ++area.decoding
  const address = URL.createObjectURL(picture)
  const image = new Image()
  image.src = address
  const decoded = await image.decode().then(
    () => true,
    () => false,
  )
  if (!decoded || !lesson.isLive() || area.decoding !== mine) return URL.revokeObjectURL(address)
  const past = area.address
  change(area, { address, shownAt: Date.now() })
  const { snapshot, video } = partsOf(lesson)
  snapshot.src = address
  URL.revokeObjectURL(past)
  showCourse(lesson, !video.classList.contains('unseen'))
}

/** The teacher has left the room: the last picture stays. */
export function loseCourse(lesson: Lesson) {
  areaOf(lesson).decoding += 1
  showCourse(lesson, false)
}

export const closeCourse = (lesson: Lesson) => URL.revokeObjectURL(areaOf(lesson).address)
