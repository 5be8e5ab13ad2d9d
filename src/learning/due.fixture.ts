/*
 * Stores progress for the given word ids under `id:` keys, with one timestamp five days back as
 * first study, last review and due time, so they are all overdue.
 */
import { normalizeProgress } from '../engine/progress.ts'
import { setProgress } from './progress.ts'

/** Learned official words that were to be reviewed days ago. */
export function makeDue(...ids: string[]) {
  const passed = { day0Pass1Completed: true, day0Pass2Completed: true, day0Pass3Completed: true, reviewStage: 1 }
  const time = Date.now() - 5 * 86_400_000
  for (const contentId of ids)
    setProgress(
      `id:${contentId}`,
      normalizeProgress({
        contentType: 'word',
        contentId,
        ...passed,
        firstStudied: time,
        lastReviewed: time,
        nextDue: time,
      }),
    )
}
