import { studyRun } from '../../core/borrowed.ts'
import { type Route, row } from '../../core/routes.ts'
import { state } from '../../core/state.ts'
import { saveState } from '../../core/store/save.ts'
import { hasActiveUserWordbookStudy, libraryStatus } from '../../learning/current-book.ts'
import { dailyRecord } from '../../learning/daily-record.ts'
import { currentStudyDay } from '../../learning/study-day.ts'
import { touchDailyRecord } from './today.ts'

/** Study time is recorded in pieces, so that little is lost when the page is killed. */
const PIECE_MS = 15_000
/** A longer piece was slept through, and counts for nothing: else a lid that is opened for a moment would make the new day one of study. */
const LONGEST_MS = 60_000
/** Here the learner has the book in study before them; courses have words of their own. */
const OF_BOOK: readonly Route[] = ['study', 'listening', 'audio-dictation']

interface Running {
  timer: ReturnType<typeof setInterval>
  route: Route
  begun: number
  /** When the last piece was recorded. */
  since: number
}
let running: Running | null = null

/** Since when the study screen has been in sight without a break; 0 when it isn't. */
export const studyingSince = () => (running?.route === 'study' ? running.begun : 0)

const queueItem = () => state.study.session?.queue[state.study.session.cursor]

export function shouldRunStudyTimer(route: Route = state.route): boolean {
  if (!state.cloudProfile || !row(route).countsStudyTime) return false
  if (route !== 'study') return true
  const run = studyRun()
  return !state.study.previewOnly && (!run || Boolean(run.countsStudyTime)) && libraryStatus === 'ready' && queueItem() !== undefined
}

/** Starts the timer, keeps it running, or stops it; the piece that ends is recorded. */
export function syncStudyTimer(active: boolean) {
  const wanted = active && !document.hidden
  if (wanted && running?.route === state.route) return
  if (running) {
    recordStudyTime(true)
    clearInterval(running.timer)
    running = null
  }
  if (!wanted) return
  const now = Date.now()
  running = { timer: setInterval(recordStudyTime, PIECE_MS), route: state.route, begun: now, since: now }
}

/** Adds the time since the last piece to today's record. `force`: also when its screen has just been left. */
export function recordStudyTime(force = false) {
  if (!running) return
  const { route, since } = running
  const now = Date.now()
  running.since = now
  const seconds = Math.floor((now - since) / 1000)
  if (seconds <= 0 || now - since > LONGEST_MS || !state.cloudProfile) return
  if (route === 'study' && state.study.previewOnly) return
  if (!force && document.hidden) return

  const day = currentStudyDay(now)
  const record = dailyRecord(day)
  const item = route === 'study' ? queueItem() : undefined
  const phrase = item ? item.contentType === 'phrase' : state.library.contentType === 'phrase'
  const field = phrase ? 'phraseStudySeconds' : 'studySeconds'
  record[field] += seconds
  if (hasActiveUserWordbookStudy() && OF_BOOK.includes(route)) {
    const book = String(state.library.activeUserWordbookId)
    const times = (record.wordbookStudySeconds ??= {})
    times[book] ??= { studySeconds: 0, phraseStudySeconds: 0 }
    times[book][field] += seconds
  }
  touchDailyRecord(day)
  saveState()
}
