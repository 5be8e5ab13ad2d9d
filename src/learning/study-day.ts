import { cloud } from '../cloud/cloud.ts'
import { studyPreviewReturnStack } from '../core/borrowed.ts'
import { features } from '../core/features.ts'
import { render } from '../core/page/render.ts'
import { latest } from '../core/pin.ts'
import { state } from '../core/state.ts'
import { saveState } from '../core/store/save.ts'
import { addStudyDays, DAY_MS, getCurrentStudyDay, setStudyTimeZones, studyDayStart } from '../engine/study-day.ts'
import type { StudyDay } from '../engine/types.ts'
import { dropStudySession } from './drop-session.ts'

/** A timer stands still while the device sleeps: the clock is looked at this often. */
const LOOK_MS = 60_000

export const currentStudyDay = (time: number = Date.now()): StudyDay => getCurrentStudyDay(time)

/** The day that the page works on. Lists, counts and targets all read it, so that they change together. */
export const processedStudyDay = (): StudyDay => state.study.lastProcessedStudyDay || currentStudyDay()

export const nextStudyDayBoundaryAt = (time: number = Date.now()) => studyDayStart(addStudyDays(currentStudyDay(time), 1))

/** For study starts: `const current = studyStart()`, and after each wait `if (!current()) return`. A newer start or a new day ends it. */
export const studyStart = latest()

/** So long a journey is remembered: of earlier days nothing is counted anew. */
const REMEMBERED_MS = 30 * DAY_MS

/** Days that have been are those of the place where the device was then. */
function noteTimeZone(now: number) {
  const { timeZone } = new Intl.DateTimeFormat().resolvedOptions()
  // A stay that begins later was noted while the clock was ahead.
  const recent = state.timeZones.filter(({ since }, at, all) => since <= now && (all[at + 1]?.since ?? now) > now - REMEMBERED_MS)
  if (recent.at(-1)?.timeZone !== timeZone || recent.length === 0) recent.push({ timeZone, since: now })
  state.timeZones = recent
  setStudyTimeZones(recent)
}

/** True when a new day has begun. Yesterday's session and allocation are dropped then. */
export function processCurrentStudyDay(time: number = Date.now()): boolean {
  noteTimeZone(time)
  const day = currentStudyDay(time)
  // Under a word that is being looked at lies the learner's own study.
  const [study, ...previews] = [...studyPreviewReturnStack.map(frame => frame.study), state.study]
  if (study.lastProcessedStudyDay === day) return false
  studyStart()
  for (const preview of previews) preview.lastProcessedStudyDay = day
  study.lastProcessedStudyDay = day
  dropStudySession(study)
  return true
}

let boundary: ReturnType<typeof setTimeout> | undefined

export const cancelStudyDayBoundaryRefresh = () => clearTimeout(boundary)

/** Waits for the next day. A hidden page doesn't: it looks when it comes back. */
export function scheduleStudyDayBoundaryRefresh(time: number = Date.now()): boolean {
  cancelStudyDayBoundaryRefresh()
  if (document.hidden) return false
  const delay = Math.min(LOOK_MS, Math.max(1, nextStudyDayBoundaryAt(time) - time))
  boundary = setTimeout(() => refreshStudyDayOnForeground(), delay)
  return true
}

/** Looks whether a new day has begun, and shows it. True then: whatever was asked for belonged to yesterday. */
export function refreshStudyDayOnForeground(time: number = Date.now()): boolean {
  const changed = processCurrentStudyDay(time)
  scheduleStudyDayBoundaryRefresh(time)
  if (!changed) return false
  saveState()
  render()
  if (cloud.configured() && cloud.session?.access_token) {
    features.profileRefresh
      .refreshCloudProfileIfNeeded({ forceRequest: true })
      .catch((error: unknown) => console.warn('Study-day cloud refresh failed', error))
  }
  return true
}
