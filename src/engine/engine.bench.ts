/*
 * Measures how long the engine takes on a book of 20,000 words, once for the questions and answers
 * of a whole study session and once for the list of due items. Both benches build their data first
 * and time only the calls that matter, collecting milliseconds in arrays. Those arrays become
 * median and 99th percentile figures, each returned beside its limit.
 */
import { applyAnswer } from './answer.ts'
import { sampleBook } from './book.fixture.ts'
import { optionPool } from './pool.ts'
import { normalizeProgress } from './progress.ts'
import { generateQuestion, seededRandom } from './question.ts'
import { dueRows, scheduleRow } from './schedule.ts'
import { advanceSession, createSession } from './session.ts'
import { getCurrentStudyDay } from './study-day.ts'
import type { ProgressEntry, StudySession } from './types.ts'

const BOOK = 20_000

/** Times of one thing done again and again, set against limits for the usual and the slowest time. */
function figures(label: string, times: number[], median: number, p99: number) {
  // The comparison is needed since sorting without one goes by text and puts 10 before 9. A rank
  // is rounded down: of 50 times the median is at index 24 and the 99th percentile at 48, the
  // second slowest.
  const sorted = times.toSorted((a, b) => a - b)
  const at = (share: number) => sorted[Math.floor(share * (sorted.length - 1))]
  return [
    { label: `${label}, median`, value: at(0.5), limit: median, unit: 'ms' },
    { label: `${label}, 99th percentile`, value: at(0.99), limit: p99, unit: 'ms' },
  ]
}

/**
 * The work must be synchronous: of a promise only the time until it is returned would count.
 */
function timed(times: number[], work: () => void) {
  const started = performance.now()
  work()
  times.push(performance.now() - started)
}

export const benches: { name: string; run(): Promise<{ label: string; value: number; limit: number; unit: string }[]> }[] = [
  {
    name: `A study session in a book of ${BOOK} words`,
    async run() {
      const book = sampleBook(BOOK)
      const random = seededRandom('bench')
      const progress = new Map<string, ProgressEntry>()
      const questions: number[] = []
      const answers: number[] = []
      const task = book.filter((_, index) => index % 40 === 0)
      let session: StudySession = { ...createSession({ items: task }), contentPool: book }
      while (session.cursor < session.queue.length) {
        const item = session.queue[session.cursor]
        // Ids are read as “word-” and the index in the book, so the target is found without a
        // search.
        const target = book[Number(item.contentId.slice('word-'.length))]
        const key = `${item.contentId}:${item.direction}`
        timed(questions, () => {
          const pool = optionPool('word', [session.contentPool ?? [], book])
          const options = { random: seededRandom(item.itemId), previousDistractorIds: session.previousDistractors[key] }
          session.previousDistractors[key] = generateQuestion(target, pool, item.direction, options).distractorIds
        })
        timed(answers, () => {
          const firstAttemptCorrect = random() < 0.85
          const result = applyAnswer({ session, progress: progress.get(item.contentId), firstAttemptCorrect, reuseContentPool: true })
          progress.set(item.contentId, result.progress)
          session = advanceSession(result.session, { reuseContentPool: true })
        })
      }
      return [...figures('preparing the next question', questions, 2, 8), ...figures('applying an answer', answers, 2, 8)]
    },
  },
  {
    name: `Everything that is due among ${BOOK} studied words`,
    async run() {
      const book = sampleBook(BOOK)
      const now = Date.now()
      const day = 86_400_000
      const entries = book.map(({ contentId }, index) => {
        const passes = { day0Pass1Completed: true, day0Pass2Completed: true, day0Pass3Completed: true }
        // Due times run from 20 days ago to 69 days ahead, so 4682 of the 20,000 entries have one
        // that isn't later than now.
        const times = { firstStudied: now - 200 * day, actualReviewedAt: now - 9 * day, nextDue: now + ((index % 90) - 20) * day }
        return normalizeProgress({ contentId, ...passes, ...times })
      })
      const times: number[] = []
      for (let run = 0; run < 50; run += 1) {
        // Rows are made outside the timed part, so the figure holds only the selection and the
        // study day.
        const rows = entries.map(scheduleRow)
        timed(times, () => dueRows(rows, getCurrentStudyDay(now)))
      }
      return figures('the due list', times, 30, 100)
    },
  },
]
