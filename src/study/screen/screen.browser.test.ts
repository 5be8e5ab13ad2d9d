/*
 * Plays a study session in a real browser page and checks what the learner is shown and told about
 * an answer, and that the layout keeps still from question to feedback to card. Each test opens a
 * learner, begins a new session, answers through the fixture's tap and reads texts and positions
 * out of the document.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { page } from 'vitest/browser'
import { advanceStudyQuestion, enterItemStudy } from '../advance.ts'
import { beginStudySession } from '../begin.ts'
import { openLearner, tap } from '../study.fixture.ts'
// Its styles.
import '../room.ts'

afterEach(() => {
  vi.restoreAllMocks()
})

const text = (selector: string) => document.querySelector(selector)?.textContent
const place = (selector: string) => document.querySelector(selector)?.getBoundingClientRect()
/**
 * A missing element gives NaN instead of 0, so it can't pass for one at the top edge.
 */
const top = (selector: string) => Math.round(place(selector)?.top ?? Number.NaN)

it('shows and says that an answer was right, and moves the bar with every pass', async () => {
  await openLearner({ dailyNew: 2 })
  await beginStudySession('new')
  await tap()
  expect([text('.verdict'), text('#announcement')]).toEqual(['答对了', '答对了'])
  // One sixth is 16.66…, so only its beginning is matched and the rounding of the last digit
  // doesn't matter.
  expect(document.querySelector<HTMLElement>('.study-toolbar .bar')?.style.getPropertyValue('--begun')).toMatch(/^16\.6/)
  advanceStudyQuestion()
  expect(text('#announcement')).toBe('')
  await tap(false)
  expect(text('#announcement')).toBe('答错了')
  enterItemStudy()
  expect([text('.verdict'), text('#announcement')]).toEqual([undefined, ''])
})

it.each([
  [390, 844],
  [375, 553],
  [1280, 800],
])('keeps word, answers and the way on in their places (%i × %i)', async (width, height) => {
  await page.viewport(width, height)
  await openLearner()
  await beginStudySession('new')
  const asked = [top('.study-word'), top('.passes'), top('.option')]
  const side = place('.study-word')?.left
  await tap(false)
  // On a low one what explains the mistake stands in the place of the upper answers: all are in two rows.
  const isLow = width < 640 && height < 700
  // Options in one row share a top, so the number of different tops is the number of rows: four
  // for a column, two for two by two.
  const rows = new Set([...document.querySelectorAll('.option')].map(option => option.getBoundingClientRect().top))
  expect([top('.study-word'), top('.passes'), rows.size]).toEqual([...asked.slice(0, 2), isLow ? 2 : 4])
  if (!isLow) expect(top('.option')).toBe(asked[2])
  expect(place('.study-word')?.left).toBe(side)
  const on = top('.next .primary')
  // On a wide screen the next thing to press lies beside the last one.
  const reach = width < 640 ? 340 : 170
  expect(Math.abs(on - top('.option.wrong'))).toBeLessThan(reach)
  enterItemStudy()
  expect([top('.study-word'), top('.passes'), top('.next .primary')]).toEqual([...asked.slice(0, 2), on])
})
