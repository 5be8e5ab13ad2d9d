/*
 * Plays a history of answers through applyAnswer, turns the resulting entry into a row and reads
 * that back with no local entry to fill gaps. Each answer builds on the progress that the one
 * before it left, so their order matters.
 */
import { expect, it } from 'vitest'
import { applyAnswer } from './answer.ts'
import { phraseProgressRow, progressFromRow, schedulingColumns, wordProgressRow } from './progress-rows.ts'
import { createSession, makeQueueItem } from './session.ts'
import { DAY_MS } from './study-day.ts'
import type { ContentType, ProgressEntry } from './types.ts'
import { attentionAt } from './weakness.ts'

/**
 * Noon keeps the sixth day after it on 8 March, the date given below, even if the clocks change by
 * an hour in between.
 */
const start = new Date(2026, 2, 2, 12).getTime()

/** An item that was learnt with one mistake, missed in its first review and then answered right once. */
function learnt(contentType: ContentType): ProgressEntry {
  let progress: ProgressEntry | null = null
  const answers = [
    [0, 'new', false],
    [0, 'new', true],
    [0, 'new', true],
    [0, 'new', true],
    [1, 'review', false],
    [6, 'review', true],
  ] as const
  for (const [day, mode, firstAttemptCorrect] of answers) {
    // The first pass still open, looked up anew because each answer may change it; a review has
    // none.
    const passNumber = mode === 'new' ? ([1, 2, 3] as const).find(pass => !progress?.[`day0Pass${pass}Completed`]) : undefined
    const item = makeQueueItem('a', mode, { contentType, direction: 'en_to_zh', passNumber, relearnStep: progress?.relearningStep || null })
    const session = { ...createSession({ sessionId: 's', now: start }), queue: [item] }
    progress = applyAnswer({ session, item, progress, firstAttemptCorrect, now: start + day * DAY_MS }).progress
  }
  return progress!
}

it('tells every device the same of an item, whatever its type', () => {
  const now = start + 6 * DAY_MS
  for (const type of ['word', 'phrase', 'unmatched'] as const) {
    const entry = learnt(type)
    // Rows of phrases and unmatched items have no review_count: reading adds up these two, which
    // schedulingColumns leaves out.
    const counts = { correct_count: entry.correctCount, wrong_count: entry.wrongCount, last_result: entry.lastResult }
    const row = { word: wordProgressRow, phrase: phraseProgressRow, unmatched: () => ({ ...schedulingColumns(entry), ...counts }) }[type](
      entry,
    )
    const read = progressFromRow(type, 'a', row)
    const attention = attentionAt(now, '2026-03-08')
    const told = (of: ProgressEntry) => [of.lastAttemptAt, of.lastWeakEventAt, of.reviewCount, of.wrongCount, attention(of)]
    // The comparison below could also succeed if both sides had the same wrong time.
    expect(entry.lastAttemptAt, type).toBe(now)
    expect(told(read), type).toEqual(told(entry))
  }
})
