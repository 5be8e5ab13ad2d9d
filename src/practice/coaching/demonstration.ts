import type { StudyRun } from '../../core/borrowed.ts'
import { toast } from '../../core/display.ts'
import { itemOfKey } from '../../engine/items.ts'
import type { StudyItem } from '../../engine/types.ts'
import { leaveStudyRun, showStudyRun } from '../../study/run.ts'
import {
  advancePractice,
  answerPractice,
  openDetail,
  type Practice,
  skipInPractice,
  startPractice,
  stepOf,
} from '../favourites/practice.ts'

interface Demonstration {
  items: readonly StudyItem[]
  /** Where wrong options come from. */
  pool: readonly StudyItem[]
  bookName: string
  /** What follows the end. */
  exit(): unknown
}

/** A teacher goes through words with a whole class. Nothing of it is recorded for anybody. */
export function beginDemonstration({ items, pool, bookName, exit }: Demonstration) {
  let practice = startPractice(items, pool)
  const run: StudyRun = {
    source: `小班课 · ${bookName}`,
    coaches: 'class',
    looksUpMeanings: true,
    progressOf: ({ contentId }) => practice.state.progress[contentId],
    isMastered: () => false,
    answer: option => practice.state.phase === 'QUESTION' && go(answerPractice(practice, itemOfKey(option).contentId)),
    detail: () => go(openDetail(practice)),
    advance: () => practice.state.session.pendingAdvance && go(advancePractice(practice, items, pool)),
    skip: () => go(skipInPractice(practice, items, pool)),
    exit() {
      leaveStudyRun()
      exit()
    },
  }
  function go(next: Practice) {
    practice = next
    if (practice.state.phase !== 'COMPLETE') return showStudyRun(run, stepOf(practice, items, pool))
    toast('本次带背完成')
    run.exit()
  }
  go(practice)
}
