/*
 * Checks how a day's counters grow on a device, are packed into a batch, acknowledged, and merged
 * with rows of the backend. The first cases trace single records with small numbers. The last one
 * plays three devices against an in-memory backend in random steps, lost answers included, and
 * compares the totals with a separate tally. Batch ids come from one running counter, because
 * acknowledgements and the played backend tell batches apart by id.
 */
import { describe, expect, it } from 'vitest'
import { NOTHING } from '../../tests/support/nothing.ts'
import {
  acknowledgeBatch,
  type BookTimes,
  COUNTERS,
  type Counts,
  captureChanges,
  type DailyActivityRecord,
  type DailyIncrementBatch,
  ensureRecord,
  hasPending,
  mergeBookTime,
  mergeRemoteRecord,
  prepareBatch,
  type RemoteDailyRow,
} from './daily-sync.ts'
import { seededRandom } from './question.ts'

const DAY = '2026-09-11'
const row = (total_actions: number, updated_at = 1, more = {}): RemoteDailyRow => ({
  study_date: DAY,
  total_actions,
  updated_at: new Date(updated_at).toISOString(),
  ...more,
})
let batches = 0
const prepare = (record: DailyActivityRecord) => prepareBatch(record, { day: DAY, snapshot: {} }, () => `batch${++batches}`)

describe('a day’s record', () => {
  it('grows from an old bare number', () => {
    expect(ensureRecord(7)).toMatchObject({ totalActions: 7, newLearned: 0, newWordIds: [], updatedAt: 0 })
    // A bare number counts as already known to the backend, so nothing is pending; with the legacy
    // flag the 7 becomes a floor that the backend has yet to reach.
    expect([hasPending(ensureRecord(7)), hasPending(ensureRecord(7, true)), hasPending(null)]).toEqual([false, true, false])
  })

  it('sends growth only, less what was undone', () => {
    const record = ensureRecord(10)
    record.totalActions += 3
    expect(hasPending(record)).toBe(true)
    captureChanges(record)
    record.totalActions -= 1
    // The first capture leaves a growth of 3 and an observed 13; the next look finds 12, so 3 + 12
    // - 13 = 2.
    expect(prepare(record)).toMatchObject({ day: DAY, delta: { totalActions: 2 }, floor: NOTHING, resetAt: 0 })
    expect(prepare(ensureRecord(7, true))).toMatchObject({ delta: { totalActions: 0 }, floor: { totalActions: 7 } })
  })

  it('sends a lost batch again unchanged, and later growth after it', () => {
    const record = ensureRecord(null)
    record.totalActions = 3
    const batch = prepare(record)
    record.totalActions = 5
    // The 2 answers since then are captured but stay out of the waiting batch, whose content must
    // not change under its id.
    expect(prepare(record)).toEqual(batch)
    expect(() => acknowledgeBatch(record, batch, { daily: { ...row(15), study_date: '2026-09-10' } })).toThrow('学习统计同步结果无效')
    expect(acknowledgeBatch(record, { ...batch, id: 'other' }, { daily: row(15) })).toBe(false)
    expect(acknowledgeBatch(record, batch, { daily: row(15, 99) })).toBe(true)
    // 15 from the backend plus the 2 counted meanwhile make 17, and those 2 form the next batch.
    expect([record.totalActions, record.updatedAt, prepare(record).delta.totalActions]).toEqual([17, 99, 2])
  })

  it('takes a newer row’s counters, and keeps what only the device knows', () => {
    const local = ensureRecord(10)
    Object.assign(local, { newWordIds: ['w'], phraseTotalActions: 4, chosen: { cet4: ['word:q'] }, newLearned: 2, updatedAt: 5 })
    // The row's clock 9 is newer than the record's 5, so a new record is built from the row; item
    // counters still take the larger value, here 2 over 1.
    const merged = mergeRemoteRecord(local, row(12, 9, { new_words: 1 }))
    expect(merged).toMatchObject({
      totalActions: 12,
      newWordIds: ['w'],
      phraseTotalActions: 4,
      chosen: { cet4: ['word:q'] },
      newLearned: 2,
      updatedAt: 9,
    })
    expect(merged.syncV1).toBe(local.syncV1)
    expect(mergeRemoteRecord(local, row(12, 3))).toBe(local)
    expect(mergeRemoteRecord(null, row(12))).toMatchObject({ totalActions: 12, syncV1: { delta: NOTHING, observed: { totalActions: 12 } } })
  })
})

it('counts everything once, whatever several devices do in whatever order', () => {
  const random = seededRandom('devices')
  // The backend: adds a batch once, raises totals to the floors, answers with the day's totals.
  const totals: Counts = {}
  const books: BookTimes = {}
  const applied = new Set<string>()
  let clock = 0
  const dailyRow = () => row(0, clock, Object.fromEntries(COUNTERS.map(([name, column]) => [column, totals[name] ?? 0])))
  const bookRows = () =>
    Object.entries(books).map(([id, time]) => ({ wordbook_id: id, study_seconds: time.studySeconds, phrase_study_seconds: 0 }))
  const apply = (batch: DailyIncrementBatch) => {
    // A batch sent again after a lost answer has the same id and must add nothing.
    if (!applied.has(batch.id)) {
      applied.add(batch.id)
      for (const [name] of COUNTERS) totals[name] = Math.max((totals[name] ?? 0) + (batch.delta[name] ?? 0), batch.floor[name] ?? 0)
      for (const [id, time] of Object.entries(batch.bookDelta)) {
        books[id] = { studySeconds: (books[id]?.studySeconds ?? 0) + time.studySeconds, phraseStudySeconds: 0 }
      }
    }
    clock += 1
    return { daily: dailyRow(), book_times: bookRows() }
  }

  const devices: DailyActivityRecord[] = [ensureRecord(null), ensureRecord(null), ensureRecord(null)]
  let answers = 0
  let seconds = 0
  const send = (index: number, lost = false) => {
    const batch = prepare(devices[index])
    const answer = apply(batch)
    // With a lost answer the backend has counted the batch, but the device still holds it and
    // sends it again next time.
    if (!lost) acknowledgeBatch(devices[index], batch, answer)
  }
  const pull = (index: number) => {
    devices[index] = mergeRemoteRecord(devices[index], dailyRow())
    for (const times of bookRows()) mergeBookTime(devices[index], times)
  }
  for (let step = 0; step < 3000; step += 1) {
    const index = Math.floor(random() * devices.length)
    const record = devices[index]
    const action = random()
    if (action < 0.6) {
      record.totalActions += 1
      record.studySeconds += 5
      const time = ((record.wordbookStudySeconds ??= {}).book ??= { studySeconds: 0, phraseStudySeconds: 0 })
      time.studySeconds += 5
      record.updatedAt = ++clock
      answers += 1
      seconds += 5
    } else if (action < 0.8) pull(index)
    else send(index, action > 0.93)
  }
  devices.forEach((_, index) => {
    // The first send may only repeat a batch whose answer was lost; growth counted after it goes
    // out with the second.
    send(index)
    send(index)
  })
  // Pulling waits until all devices have sent, or the earlier ones would miss what the later ones
  // add.
  devices.forEach((_, index) => {
    pull(index)
  })
  expect([totals.totalActions, books.book.studySeconds]).toEqual([answers, seconds])
  for (const record of devices) {
    expect([record.totalActions, record.studySeconds, record.wordbookStudySeconds!.book.studySeconds]).toEqual([answers, seconds, seconds])
    expect(hasPending(record)).toBe(false)
  }
})
