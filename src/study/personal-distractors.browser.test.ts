/*
 * Checks which wrong options the questions offer: words the learner has mixed up, even from
 * another book, but nothing foreign in somebody's own word book. Questions are made by real
 * sessions, and only the first test replaces the backend's answer. What is known of mix-ups lives
 * in module memory and outlasts a test, so the last one clears it first.
 */
import { afterEach, expect, it, vi } from 'vitest'
import * as backend from '../cloud/content.ts'
import { runLearningResets, state } from '../core/state.ts'
import { sampleBook } from '../engine/book.fixture.ts'
import type { StudyItem } from '../engine/types.ts'
import { setStudyItems, WORDS } from '../learning/current-book.ts'
import { cacheStudyItems } from '../learning/item-cache.ts'
import { beginStudySession } from './begin.ts'
import { applyLocalConfusionAnswer, personalConfusionStatsFor } from './personal-distractors.ts'
import { generateStudyQuestion, warmMixUps } from './question.ts'
import { openLearner, tap } from './study.fixture.ts'

// Calls are recorded, but the module's real functions run unless a test replaces them.
vi.mock('../cloud/content.ts', { spy: true })
afterEach(() => {
  vi.restoreAllMocks()
})

it('offers what the learner took for a word again, also when it stands in another book', async () => {
  const row = { word_id: 'elsewhere', lemma: 'zephyr', meaning_zh: 'n. 和风', cumulative_wrong_count: 9, recent_wrong_score: 9 }
  // Every word asked about gets the same candidate in both directions. The row 'broken' has
  // neither lemma nor meaning and has to be dropped.
  vi.mocked(backend.getPersonalizedDistractorContext).mockImplementation(async ids => ({
    targets: ids.flatMap(target_word_id =>
      ['en_to_zh', 'zh_to_en'].map(direction => ({ target_word_id, direction, candidates: [row, { word_id: 'broken' }] })),
    ),
  }))
  await openLearner({ dailyNew: 20 })
  await beginStudySession('new')
  await warmMixUps()
  // Ids go out in batches of up to 32 and a word is asked about once, so a single call is enough.
  expect(backend.getPersonalizedDistractorContext).toHaveBeenCalledTimes(1)
  const questions = state.study.session!.queue.slice(1, 20).map(entry => generateStudyQuestion(entry))
  const offered = questions.filter(question => question?.options.some(({ contentId }) => contentId === 'elsewhere'))
  // It stands far from all words of the book.
  expect(offered.length).toBeGreaterThan(1)
})

it('keeps to somebody’s own word book, whatever was studied before, and also when an official one is in study', async () => {
  await openLearner({ dailyNew: 20 })
  const official = WORDS
  // Puts the official words within reach, so that one could slip into the options.
  await cacheStudyItems(official)
  const list = sampleBook(12).map(item => ({ ...item, contentId: `own-${item.contentId}`, userWordbookId: 'list' }))
  setStudyItems(list)
  await beginStudySession('new')
  const session = state.study.session!
  const entries = session.queue.slice(0, 12)
  const offered = () => entries.flatMap(entry => generateStudyQuestion(entry)!.options.map(({ contentId }) => contentId))
  const isOther = (id: string) => !id.startsWith('own-')
  // Twelve questions with four options each make 48, all from the list's own twelve words.
  expect([offered().length, offered().filter(isOther)]).toEqual([48, []])
  setStudyItems(official)
  // The session keeps its list although the current book is now the official one. Prepared
  // questions are thrown away so that the options are chosen anew.
  Object.assign(session, { mode: 'review', contentPool: list, preGeneratedQuestions: {} })
  expect([offered().length, offered().filter(isOther)]).toEqual([48, []])
})

it('counts a mix-up when it is made; what was mixed up long ago fades', async () => {
  // Drops what earlier tests have left in memory, which could change the counts below.
  runLearningResets()
  await openLearner()
  await beginStudySession('new')
  const question = state.study.question!
  const target = WORDS.find(({ contentId }) => contentId === question.contentId)!
  const wrong = question.options.find(({ contentId }) => contentId !== question.contentId)!
  await tap(false)
  expect(personalConfusionStatsFor(target, question.direction)?.[wrong.contentId]).toMatchObject({
    cumulativeWrongCount: 1,
    recentWrongScore: 1,
  })
  const month = 30 * 86_400_000
  // Without a selected word the answer counts as right. The time given lies whole months ahead of
  // now.
  const again = (selected: StudyItem | null, months: number) =>
    applyLocalConfusionAnswer(target, question.direction, [wrong.contentId], selected, !selected, Date.now() + months * month)
  again(null, 1)
  const stat = () => personalConfusionStatsFor(target, question.direction)![wrong.contentId]
  expect(stat()).toMatchObject({ cumulativeWrongCount: 1, consecutiveCorrectCount: 1 })
  // One half-life of thirty days turns the score of 1 into 1 × 0.5 = 0.5, while the total stays at
  // 1. The comparison is loose because a few milliseconds pass between the two answers.
  expect(stat().recentWrongScore).toBeCloseTo(0.5)
})
