import { deriveMasteryStage, WEAK_NO_LONGER, WEAKNESS_THRESHOLD } from './progress.ts'
import { dueOn } from './schedule.ts'
import { DAY_MS } from './study-day.ts'
import type { ProgressEntry, StudyDay } from './types.ts'

/** Which items a learner needs to work on. It follows from the progress alone: everybody who may read that finds the same ones. */

const RECENT_DAYS = 90

/** How much an item needs attention: how often and how lately it went wrong, and whether it is due. */
export function attentionAt(now: number, day: StudyDay): (progress: ProgressEntry) => number {
  const isDue = dueOn(day)
  return progress => {
    const wrong = progress.wrongCount ?? 0
    if (deriveMasteryStage(progress) === 'mastered' || progress.reviewCorrectStreak >= WEAK_NO_LONGER) return 0
    const activity = progress.lastWeakEventAt || progress.lastAttemptAt || progress.lastReviewed
    const ageDays = activity ? Math.max(0, (now - activity) / DAY_MS) : 0
    const recency = Math.max(0.25, 0.95 ** Math.min(60, ageDays))
    const errorRate = Math.min(1, wrong / Math.max(1, progress.reviewCount ?? 0))
    const stubborn = ageDays >= RECENT_DAYS || wrong < 2 ? 0 : wrong === 2 ? 2 : 2.5
    const due = isDue(progress) ? 0.8 : 0
    const slipped = progress.lastResult === 'wrong' ? 0.8 : 0
    const score = progress.weaknessScore * recency + 2 * errorRate + due + slipped + stubborn
    // What went wrong twice of late is always weak.
    return stubborn ? Math.max(WEAKNESS_THRESHOLD, score) : score
  }
}

/** Puts weak items into order: due ones first, then by how much they need attention. */
export function weakestFirst<Row extends { progress: ProgressEntry }>(rows: readonly Row[], now: number, day: StudyDay): Row[] {
  const isDue = dueOn(day)
  const attention = attentionAt(now, day)
  return rows
    .map(row => ({ row, progress: row.progress, due: isDue(row.progress) ? 1 : 0, score: attention(row.progress) }))
    .sort(
      (a, b) =>
        b.due - a.due ||
        b.score - a.score ||
        (b.progress.lastWeakEventAt ?? 0) - (a.progress.lastWeakEventAt ?? 0) ||
        (a.progress.nextDue || Number.MAX_VALUE) - (b.progress.nextDue || Number.MAX_VALUE),
    )
    .map(({ row }) => row)
}
