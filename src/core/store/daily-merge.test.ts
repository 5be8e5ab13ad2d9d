/*
 * Checks that merging two copies of one day counts the work of both pages, and what they share
 * only once. The copies are cloned from one base, changed as two pages would change them, and
 * merged; capturing once more then shows what is left to send. The helpers change a record in
 * place, because what the table's callbacks return is ignored.
 */
import { expect, it } from 'vitest'
import {
  acknowledgeBatch,
  captureChanges,
  type DailyActivityRecord,
  ensureRecord,
  mergeRemoteRecord,
  prepareBatch,
} from '../../engine/daily-sync.ts'
import { mergeDailyRecords } from './daily-merge.ts'

const day = '2026-03-04'
const row = (total_actions: number) => ({
  study_date: day,
  total_actions,
  new_words: 0,
  reviewed_words: 0,
  updated_at: '2026-03-04T10:00:00Z',
})
const learn = (record: DailyActivityRecord, ...ids: string[]) => {
  for (const id of ids) {
    record.newWordIds.push(id)
    record.newLearned += 1
    record.totalActions += 1
  }
}
const send = (record: DailyActivityRecord, id: string) => prepareBatch(record, { day, snapshot: {} }, () => id)
const pull = (record: DailyActivityRecord, total: number) => Object.assign(record, mergeRemoteRecord(record, row(total)))

/** Both pages start with 10 answers that the backend knows and one that it doesn't. */
function start() {
  const record = ensureRecord(null)
  record.totalActions = 10
  captureChanges(record)
  // With an empty delta the ten count as confirmed, so only the answer learnt next is growth: 10
  // confirmed and 1 unsent.
  record.syncV1.delta = {}
  learn(record, 'first')
  return record
}

// The growth of both pages, less the base's, goes on top of the higher confirmed count. In the
// third row 2 + 1 - 1 = 2 unsent on 15 confirmed make 17. In the fourth the batch carries 1 and 2
// + 0 - 1 = 1 is unsent, so 10 + 1 + 1 make 12.
it.each<[string, (here: DailyActivityRecord) => void, (there: DailyActivityRecord) => void, total: number, unsent: number]>([
  ['both answer', here => learn(here, 'a'), there => learn(there, 'b', 'c'), 14, 4],
  ['both hear of five answers on a phone', here => pull(here, 15), there => pull(there, 15), 16, 1],
  ['one hears of them, the other answers', here => learn(here, 'a'), there => pull(there, 15), 17, 2],
  ['one sends, the other answers', here => learn(here, 'a'), there => send(there, 'x'), 12, 1],
  [
    'one has sent and heard of the phone, the other answers',
    here => learn(here, 'a'),
    there => acknowledgeBatch(there, send(there, 'x'), { daily: row(16) }),
    17,
    1,
  ],
  ['one takes its answer back', here => (here.totalActions -= 1), there => learn(there, 'b'), 11, 1],
])('adds up two pages of one day: %s', (_, here, there, total, unsent) => {
  const base = start()
  const [mine, stored] = [structuredClone(base), structuredClone(base)]
  here(mine)
  there(stored)
  for (const merged of [mergeDailyRecords(base, mine, stored), mergeDailyRecords(base, stored, mine)]) {
    expect(merged.totalActions).toBe(total)
    // Merging sets the observed total to the merged one, so capturing again must find no further
    // growth.
    captureChanges(merged)
    expect(merged.syncV1!.delta.totalActions).toBe(unsent)
    expect(merged.newLearned).toBe(merged.newWordIds.length)
  }
})

it('keeps the batch that is under way, every word once, and the seconds of each word book', () => {
  const base = start()
  base.wordbookStudySeconds = { own: { studySeconds: 60, phraseStudySeconds: 0 } }
  captureChanges(base)
  const [mine, stored] = [structuredClone(base), structuredClone(base)]
  learn(mine, 'same')
  learn(stored, 'same', 'other')
  mine.wordbookStudySeconds!.own.studySeconds += 5
  stored.wordbookStudySeconds!.own.studySeconds += 7
  send(stored, 'x')
  const merged = mergeDailyRecords(base, mine, stored)
  expect(merged.syncV1?.batch?.id).toBe('x')
  expect(merged.newWordIds).toEqual(['first', 'same', 'other'])
  // Both pages counted 'same', but the count follows the merged list: 3, not 4.
  expect(merged.newLearned).toBe(3)
  // The 60 shared seconds count once: 60 + 5 + 7.
  expect(merged.wordbookStudySeconds?.own.studySeconds).toBe(72)
})
