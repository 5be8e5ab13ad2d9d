import { learningStoreOwnerId, STATE_SCHEMA_VERSION, state } from '../core/state.ts'
import { webLearningStoreAvailable } from '../core/store/learning-database.ts'
import { commitLearningAnswer } from '../core/store/learning-store.ts'
import { queueAnswerWrite, storeProgressEntry, webStoreReady } from '../core/store/persist.ts'
import { durableRuntimeStateSnapshot } from '../core/store/save.ts'
import { clockAfter } from '../engine/study-day.ts'
import type { LearningEvent, ProgressEntry } from '../engine/types.ts'
import { dailyRecord } from '../learning/daily-record.ts'
import { currentStudyDay } from '../learning/study-day.ts'

/** Stores an answer on the device with everything that it changed in `state`: all of it, or nothing and an error. Save the state afterwards. */
export async function persistLearningTransaction(
  event: LearningEvent,
  progressKey: string,
  progress: ProgressEntry,
  now: number,
): Promise<void> {
  const owner = learningStoreOwnerId()
  if (!owner || owner !== event.user_id) throw new Error('学习记录与当前账号不匹配')
  if (!webLearningStoreAvailable()) throw new Error('当前浏览器无法安全保存学习记录')
  // Counted without the stored records, the answer would overwrite them.
  if (!webStoreReady()) throw new Error('本机学习记录尚未读取，请稍后重试')
  state.schemaVersion = STATE_SCHEMA_VERSION
  // Later than every saved copy, which don't know of the answer: where two copies differ, the last one counts.
  state.stateSavedAt = clockAfter(state.stateSavedAt, now)
  const dailyDate = currentStudyDay(now)
  // Taken now: an account switch while earlier writes run leaves it whole.
  const answer = {
    event,
    progressKey,
    progress,
    dailyDate,
    daily: dailyRecord(dailyDate),
    runtime: durableRuntimeStateSnapshot(),
    updatedAt: state.stateSavedAt,
  }
  await queueAnswerWrite(() => commitLearningAnswer(owner, answer))
}

/** Stores a mark of mastery with the progress that it changes: both, or neither. Save the state afterwards. */
export function storeMastery(progressKey: string, progress: ProgressEntry) {
  state.stateSavedAt = clockAfter(state.stateSavedAt)
  storeProgressEntry(progressKey, progress, durableRuntimeStateSnapshot())
}
