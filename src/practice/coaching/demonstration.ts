import type { StudyRun } from '../../core/borrowed.ts'
import { toast } from '../../core/page/display.ts'
import { onAccountSwitch } from '../../core/state.ts'
import { itemOfKey } from '../../engine/items.ts'
import type { StudyItem } from '../../engine/types.ts'
import { leaveStudyRun, showStudyRun } from '../../study/run.ts'
import {
  advancePractice,
  answerPractice,
  openDetail,
  type Practice,
  type PracticeState,
  skipInPractice,
  startPractice,
  stepOf,
} from '../favourites/practice.ts'

interface Demonstration {
  items: readonly StudyItem[]
  /** Where wrong options come from. */
  pool: readonly StudyItem[]
  bookName: string
  /** Who takes part. */
  roster?: string
}

/** What the teacher has left before its end: with the same words and the same class it goes on. */
let left: { state: PracticeState; roster: string } | null = null
onAccountSwitch(() => {
  left = null
})

const leftBy = (roster: string) => (left?.roster === roster ? left.state : null)
/** Does a lesson with these words go on where it was left? */
export const goesOn = (items: readonly StudyItem[], roster: string) =>
  String(leftBy(roster)?.ids) === String(items.map(({ contentId }) => contentId))

/** A teacher goes through words with a whole class. Nothing of it is recorded for anybody. */
export function beginDemonstration({ items, pool, bookName, roster = '' }: Demonstration) {
  let practice = startPractice(items, pool, leftBy(roster))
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
    exit: leaveStudyRun,
  }
  function go(next: Practice) {
    practice = next
    const over = practice.state.phase === 'COMPLETE'
    left = over ? null : { state: practice.state, roster }
    if (!over) return showStudyRun(run, stepOf(practice, items, pool))
    toast('本次带背完成')
    run.exit()
  }
  go(practice)
}
