/*
 * Runs the diagnosis page and its training in a browser against a learner from the study fixture,
 * with the two cloud reads answered by each test. The first test follows the facts from page to
 * study queue and back, where an answer given meanwhile has them read again. The second covers the
 * two ways a start comes to nothing: no word left to ask, and a reader who has left.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { getLearningItemsByIds } from '../cloud/content.ts'
import { type DiagnosisFacts, getLearningDiagnosisFacts } from '../cloud/learning/diagnosis.ts'
import { features } from '../core/features.ts'
import { navigateTo } from '../core/page/navigate.ts'
import { state } from '../core/state.ts'
import { openLearner, tap } from '../study/study.fixture.ts'
import { startDiagnosisTraining } from './diagnosis.ts'
import { pages } from './room.ts'

// With `spy: true` the modules keep their real code and only become observable, so a test has to
// replace each result that it wants to fix.
vi.mock('../cloud/learning/diagnosis.ts', { spy: true })
vi.mock('../cloud/content.ts', { spy: true })

const page = () => document.getElementById('content')?.textContent?.replace(/\s+/g, ' ') ?? ''
const recommend = (...words: [string, string | undefined][]) =>
  words.map(([word_id, direction]) => ({ word_id, direction })) as DiagnosisFacts['training_recommendations']
const facts = (more: DiagnosisFacts = {}): DiagnosisFacts => ({ has_learning_data: true, history: { event_count: 7 }, ...more })

beforeEach(async () => {
  await openLearner()
  features.pages.diagnosis = pages.diagnosis
  vi.mocked(getLearningItemsByIds).mockResolvedValue({ words: [], phrases: [] })
})

it('trains the words that it names, each in its direction, and reads its facts anew after an answer', async () => {
  const named = recommend(['word-3', 'en_to_zh'], ['word-5', undefined], ['gone', 'en_to_zh'], ['word-7', 'zh_to_en'])
  // Marked as known before the start, so `word-7` is named in the button's count of 4 but missing
  // from the queue.
  state.marks.words['word-7'] = { isMasteredOverride: true } as never
  const read = vi.mocked(getLearningDiagnosisFacts).mockResolvedValue(facts({ training_recommendations: named }))
  navigateTo('diagnosis')
  await expect.poll(page).toContain('进行针对训练 · 4词')
  expect(page()).toContain('当前没有触发需要干预的规则')
  await startDiagnosisTraining()
  expect(state.route).toBe('study')
  expect(state.study.session?.queue.map(({ contentId, direction }) => [contentId, direction])).toEqual([
    ['word-3', 'en_to_zh'],
    ['word-5', 'zh_to_en'],
  ])

  // Neither the clock nor the number of answers has moved enough, so the held facts are drawn
  // without a second read.
  navigateTo('diagnosis')
  expect(page()).toContain('7次作答')
  expect(read).toHaveBeenCalledTimes(1)
  navigateTo('study')
  await tap()
  read.mockResolvedValue(facts({ history: { event_count: 8 } }))
  navigateTo('diagnosis')
  expect(page()).toContain('7次作答')
  await expect.poll(page).toContain('8次作答')
})

it('starts nothing for a reader who has gone on, or without the words', async () => {
  const named = recommend(['gone', 'en_to_zh'], ['word-7', 'en_to_zh'])
  vi.mocked(getLearningDiagnosisFacts).mockResolvedValue(facts({ training_recommendations: named }))
  navigateTo('diagnosis')
  await expect.poll(page).toContain('针对训练 · 2词')
  await vi.waitFor(() => expect(getLearningItemsByIds).toHaveBeenCalled())
  // Marked only after the preparation has begun, which shows that the check happens at the start
  // itself.
  state.marks.words['word-7'] = { isMasteredOverride: true } as never
  await startDiagnosisTraining()
  expect(document.getElementById('toast')?.textContent).toBe('针对词尚未缓存，请联网后重试')

  const start = startDiagnosisTraining()
  navigateTo('home')
  await start
  expect([state.route, state.study.session]).toEqual(['home', null])
})
