import { type CloudProfile, state } from '../core/state.ts'
import { setWebLearningHydratedOwner } from '../core/store/persist.ts'
import { normalizeProgress } from '../engine/progress.ts'
import { DAY_MS } from '../engine/study-day.ts'
import type { ProgressEntry } from '../engine/types.ts'
import { setBooks, setLibraryStatus, setStudyItems } from '../learning/current-book.ts'
import { setProgress } from '../learning/progress.ts'
import { progressRecordsInSteps } from '../learning/roster.ts'
import { processCurrentStudyDay } from '../learning/study-day.ts'
import { wordStudyItemFromRow } from '../learning/study-items.ts'
import { type HomeFirstFrame, keepFirstFrame, renderHome } from './home.ts'

/** For tests and measurements: a signed-in learner whose book holds `words`, with `studied` words of all books in the progress. */
export function signInLearner({ words = 0, studied = 0 } = {}) {
  state.cloudProfile = { id: 'ann', role: 'user', display_name: '林晓', email: 'lin@example.com' } as CloudProfile
  state.cloudOwnerId = 'ann'
  state.library.selectedBookCode = 'cet4'
  setWebLearningHydratedOwner('ann')
  processCurrentStudyDay()
  setBooks([{ id: 'book', code: 'cet4', name: '四级核心词汇' } as never])
  setStudyItems(
    Array.from({ length: words }, (_, i) => wordStudyItemFromRow({ word_id: `w${i}`, lemma: `word${i}`, raw_meaning: `n. 词${i}` })),
  )
  setLibraryStatus('ready')
  // One word in five belongs to the book in study.
  for (let i = 0; i < studied; i++) learnt(i % 5 === 0 && i / 5 < words ? `w${i / 5}` : `other${i}`, i)
}

/** A word met `days` ago and reviewed since; some of them are due, some went wrong. */
function learnt(id: string, days: number) {
  const now = Date.now()
  const started = now - (1 + (days % 700)) * DAY_MS
  const last = Math.max(started, now - (days % 200) * DAY_MS)
  const wrong = days % 29 === 0 ? 3 : 0
  studyWord(id, {
    firstStudied: started,
    lastAttemptAt: last,
    lastReviewed: last,
    actualReviewedAt: last,
    reviewStage: 1 + (days % 5),
    nextDue: last + (days % 10 === 0 ? 5 : 220) * DAY_MS,
    reviewCount: 4 + (days % 5),
    wrongCount: wrong,
    weaknessScore: wrong,
  })
}

/** Puts a word with its first day done into the progress; the fields tell the rest. */
export function studyWord(id: string, fields: Partial<ProgressEntry>) {
  const passed = { day0Pass1Completed: true, day0Pass2Completed: true, day0Pass3Completed: true }
  setProgress(`id:${id}`, normalizeProgress({ contentType: 'word', contentId: id, ...passed, ...fields }))
}

/** What the next start draws first. */
export function firstFrame(): HomeFirstFrame | null {
  keepFirstFrame()
  return state.ui.homeFirstFrame
}

/** Milliseconds of the first drawing after a start, which has shown what was told last and read the records behind it. */
export async function timeStart(frame: HomeFirstFrame): Promise<number[]> {
  renderHome(frame)
  document.body.getBoundingClientRect()
  await readRecords()
  const began = performance.now()
  renderHome()
  document.body.getBoundingClientRect()
  return [performance.now() - began]
}

/** Milliseconds of each of so many drawings, with an answer before each. */
export function timeDrawings(count: number): number[] {
  const keys = Object.keys(state.progress)
  return Array.from({ length: count }, (_, i) => {
    const key = keys[(i * 997) % keys.length]
    setProgress(key, { ...state.progress[key], updatedAt: Date.now() })
    const began = performance.now()
    renderHome()
    document.body.getBoundingClientRect()
    return performance.now() - began
  })
}

/** For how long each step of reading all progress holds the page, when nothing was read before. */
export function timeReadingSteps(): Promise<number[]> {
  state.progress = { ...state.progress }
  return readRecords()
}

/** Reads all progress. Gives the milliseconds of each step. */
async function readRecords(): Promise<number[]> {
  const steps: number[] = []
  let began = performance.now()
  await progressRecordsInSteps(async () => {
    steps.push(performance.now() - began)
    await new Promise(resolve => setTimeout(resolve))
    began = performance.now()
    return true
  })
  return steps
}
