import { isAbortError } from '../../cloud/errors.ts'
import { failureText } from '../../core/failure.ts'
import { preloadPronunciations } from '../../core/sound/pronunciation.ts'
import { speakText } from '../../core/sound/speech.ts'
import { state } from '../../core/state.ts'
import type { StudyItem } from '../../engine/types.ts'
import { after } from './clock.ts'
import { normalizeSettings, segmentsFor, type TrainingSettings } from './training.ts'

/** Plays a list of items one after another, round and round, until somebody or something stops it. */

const PAUSE_MS = 650
/** So many items are fetched before their turn, the current one among them. */
const AHEAD = 6

export const SLEEP_MINUTES = [15, 30, 45, 60]
export const SLEEP_OVER = '定时已结束'

/** The learner may choose another one while it plays. */
const accent = () => state.settings.accent

interface PlayerOptions {
  items: readonly StudyItem[]
  settings: TrainingSettings
  /** Where it begins. */
  index: number
  /** Finds what is to be said of an item besides its word. */
  resolve(item: StudyItem, settings: TrainingSettings, signal: AbortSignal): Promise<StudyItem>
  changed(): void
  /** It has stopped by itself. */
  failed(message: string): void
}

export type Player = ReturnType<typeof createPlayer>

export function createPlayer({ items, settings: given, index: first, resolve, changed, failed }: PlayerOptions) {
  let settings = given
  let index = first
  /** Complete plays of the current item. */
  let completed = 0
  /** The next piece of the current play. */
  let segment = 0
  let error = ''
  /** Runs while it plays; every stop ends it. */
  let run: AbortController | null = null
  /** What is left of the pause after a play. */
  let owed = 0
  let waitEnds = 0
  let sleepAt = 0
  let stopSleep = () => {}
  let disposed = false
  let fetched = ''

  function notify() {
    if (disposed) return
    fetchAhead()
    changed()
  }

  const segmentsOf = (item: StudyItem) => segmentsFor(item, { ...settings, accent: accent() })
  const englishOf = (item: StudyItem) => segmentsOf(item).flatMap(({ text, lang }) => (lang === accent() ? text : []))

  function fetchAhead() {
    const wanted = `${index} ${accent()} ${settings.mode}`
    if (fetched !== wanted) void preloadPronunciations(items.slice(index, index + AHEAD).flatMap(englishOf), accent())
    fetched = wanted
  }

  function stop(message = '') {
    if (waitEnds) owed = Math.max(0, waitEnds - Date.now())
    waitEnds = 0
    run?.abort()
    run = null
    if (message) error = message
    notify()
  }

  function beginItem() {
    completed = segment = owed = 0
  }

  /** Changes what is played; goes on at once when it was playing. */
  function change(what: () => void) {
    const wasPlaying = run !== null
    stop()
    what()
    beginItem()
    error = ''
    notify()
    if (wasPlaying) play()
  }

  const sleepIsOver = () => sleepAt > 0 && Date.now() >= sleepAt
  function fallAsleep() {
    setSleep(0)
    stop(SLEEP_OVER)
  }
  function setSleep(minutes: number) {
    stopSleep()
    sleepAt = SLEEP_MINUTES.includes(minutes) ? Date.now() + minutes * 60_000 : 0
    if (sleepAt) stopSleep = after(sleepAt - Date.now(), fallAsleep)
  }

  function play() {
    if (disposed || run || items.length === 0) return
    if (sleepIsOver()) return fallAsleep()
    run = new AbortController()
    error = ''
    notify()
    void playOn(run)
  }

  async function playOn(mine: AbortController) {
    const live = () => run === mine
    try {
      while (live()) {
        if (sleepIsOver()) return fallAsleep()
        if (owed > 0) await pause(owed, mine.signal)
        if (!live()) return
        if (settings.repeats > 0 && completed >= settings.repeats) {
          index = (index + 1) % items.length
          beginItem()
          notify()
        }
        const item = await resolve(items[index], settings, mine.signal)
        if (!live()) return
        void preloadPronunciations(englishOf(item), accent())
        const said = segmentsOf(item)
        while (segment < said.length) {
          const { text, ...how } = said[segment]
          await speakText(text, { ...how, signal: mine.signal, listening: true })
          if (!live()) return
          segment += 1
          notify()
        }
        completed += 1
        segment = 0
        owed = PAUSE_MS
        notify()
      }
    } catch (cause) {
      if (!live()) return
      const message = isAbortError(cause) ? '播放已中断，点击继续' : failureText(cause, '播放失败，请重试')
      stop(message)
      failed(message)
    }
  }

  function pause(ms: number, signal: AbortSignal) {
    owed = ms
    waitEnds = Date.now() + ms
    return new Promise<void>((resume, reject) => {
      const cancel = after(ms, () => {
        owed = waitEnds = 0
        resume()
      })
      signal.addEventListener('abort', () => {
        cancel()
        reject(signal.reason)
      })
    })
  }

  return {
    get index() {
      return index
    },
    get item(): StudyItem | undefined {
      return items[index]
    },
    get playing() {
      return run !== null
    },
    get completed() {
      return completed
    },
    get error() {
      return error
    },
    get settings() {
      return settings
    },
    /** When it stops by itself; 0 when it doesn't. */
    get sleepAt() {
      return sleepAt
    },
    play,
    pause: () => stop(),
    /** Another item, counted on round the list. */
    step: (by: number) =>
      change(() => {
        index = (index + by + items.length) % Math.max(1, items.length)
      }),
    set: (changes: Partial<TrainingSettings>) =>
      change(() => {
        settings = normalizeSettings({ ...settings, ...changes }, 'listening')
      }),
    /** Turns the timer off unless it knows the minutes. */
    sleepIn(minutes: number) {
      setSleep(minutes)
      notify()
    },
    dispose() {
      stop()
      disposed = true
      stopSleep()
    },
  }
}
