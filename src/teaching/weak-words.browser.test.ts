/*
 * Draws the page of weak words in a browser, first from progress kept on the device with the
 * network refused, then from backend rows of a student that a teacher opens. Both tests compare
 * the text of the content element, in which runs of white space are made one so that a sentence
 * can span several elements.
 */
import { expect, it, vi } from 'vitest'
import { ask, makeAccount } from '../../tests/support/accounts.ts'
import { state } from '../core/state.ts'
import { normalizeProgress } from '../engine/progress.ts'
import { setProgress } from '../learning/progress.ts'
import { openLearner } from '../study/study.fixture.ts'
import * as room from './room.ts'
import { openStudent } from './student.fixture.ts'

const page = () => document.getElementById('content')?.textContent?.replace(/\s+/g, ' ') ?? ''

it("shows the learner's own weak words, and tells of those that can't be read", async () => {
  await openLearner()
  const weak = { weaknessScore: 6, wrongCount: 4, reviewCount: 5, reviewCorrectStreak: 2, lastWeakEventAt: Date.now(), firstStudied: 1 }
  for (const contentId of ['word-1', 'gone']) setProgress(`id:${contentId}`, normalizeProgress({ ...weak, contentId, contentType: 'word' }))
  // With no fetch the warm-up can't bring the second word, so the page ends on its last drawing:
  // of 2 weak entries 1 is listed and 1 missing.
  vi.spyOn(window, 'fetch').mockRejectedValue(new TypeError('Failed to fetch'))
  state.route = 'weak-words'
  await room.pages['weak-words'].draw()
  expect(page()).toContain('当前有 1 个词需要加强，到期时答对才计入连对 另有 1 个错词的资料暂不可用，联网后请重试。')
  expect(page()).toContain('错 4 次 · 连对 2/3 移出')
  vi.restoreAllMocks()
})

it("shows a teacher a student's weak words as the backend has them", async () => {
  const teacher = await makeAccount('teacher')
  const student = await makeAccount('student', { displayName: '小雨', teacher })
  const [word, known] = await ask<{ id: string; lemma: string }[]>('service', '/rest/v1/words?select=id,lemma&limit=2')
  const row = { user_id: student.id, word_id: word.id, weakness_score: 4, wrong_count: 3, review_correct_streak: 1 }
  // Three right reviews in a row take a word off the list before its score has gone down.
  await ask('service', '/rest/v1/user_word_progress', { body: [row, { ...row, word_id: known.id, review_correct_streak: 3 }] })
  openStudent(teacher, 'teacher', student.id, 'weak-words')
  await expect.poll(page).toContain('小雨当前有 1 个词需要加强')
  expect(page()).toContain(word.lemma)
  expect(page()).toContain('错 3 次 · 连对 1/3 移出')
  // A teacher only looks: the button that starts a study round is drawn with the learner's own
  // words.
  expect(document.querySelector('[data-start-study]')).toBeNull()
})
