/*
 * Checks the rules between the backend's loose answers and the page, without browser or network.
 * `item` and `open` build raw answers that are valid by default, and each case spoils or adds one
 * thing. The cases cover reading a paper, completing a summary and building what is sent.
 */
import { expect, test } from 'vitest'
import { id } from '../../tests/support/ids.ts'
import { buildSubmission, type Judgement, normalizeAccess, resultSummary, scoreLabel } from './assessment.ts'

const item = (n: number, more: object = {}) => ({
  paper_item_id: id(n),
  sort_order: n,
  prompt_text: `word ${n}`,
  answer_text: `词 ${n}`,
  ...more,
})
/**
 * The title has blanks and a line break on purpose, to show that they are reduced to single
 * spaces.
 */
const open = (items: unknown, more: object = {}) => ({ status: 'open', paper_id: id(9), title: ' 第一\n单元 ', items, ...more })

test('a paper is taken as the backend tells it, or refused', () => {
  // The items come in reverse and have to be sorted by `sort_order`. The reason `guess` isn't a
  // known one and becomes null, while the paper is still accepted.
  const paper = normalizeAccess(open([item(2), item(1, { self_correct: false, error_type: 'guess' })], { direction: 'zh_to_en' }))
  expect(paper).toMatchObject({ title: '第一 单元', direction: 'zh_to_en', skipped: false, result: null })
  expect(paper.items.map(({ prompt, errorType }) => [prompt, errorType])).toEqual([
    ['word 1', null],
    ['word 2', null],
  ])
  // Before the answers are open, nothing else counts.
  expect(normalizeAccess({ status: 'not_open', items: 'x' })).toMatchObject({ status: 'not_open', title: '默写试卷', items: [] })
  for (const strange of [null, 'open', { status: 'OPEN' }]) expect(normalizeAccess(strange).status).toBe('invalid')
  // One blank answer refuses the whole paper. The number in the message is the place in the list
  // as received.
  const refusals: [object, string][] = [
    [open([item(1)], { paper_id: 'x' }), '试卷标识无效'],
    [open([]), '试卷没有可显示的题目'],
    [open([item(1), item(2, { answer_text: ' ' })]), '第 2 题答案数据无效'],
  ]
  for (const [answer, reason] of refusals) expect(() => normalizeAccess(answer)).toThrow(reason)
})

test('a score stands as it was given, and what is missing follows from the rest', () => {
  // In the first row the missing score is 7 of 10, so 70, and the 0 wrong ones become 10 − 7 = 3.
  // In the second a given score of 0 stands. The third has no item count, so 1 + 3 = 4, and 250 is
  // cut to 100.
  const summaries: [object | null, number[]][] = [
    [{ item_count: 10, correct_count: 7, wrong_count: 0 }, [10, 7, 3, 70, 0]],
    [{ item_count: 10, correct_count: 7, wrong_count: 3, score_percent: 0, weak_count: 2 }, [10, 7, 3, 0, 2]],
    [{ correct_count: 1, wrong_count: 3, score_percent: 250 }, [4, 1, 3, 100, 0]],
    [null, [0, 0, 0, 0, 0]],
  ]
  for (const [answer, summary] of summaries) expect(Object.values(resultSummary(answer))).toEqual(summary)
  // One decimal place at most, and none for a whole number: 87.25 becomes 87.3, and 90.0 becomes
  // 90.
  expect([87.5, 90, 87.25, 33.33].map(scoreLabel)).toEqual(['87.5', '90', '87.3', '33.3'])
})

test('an assessment is sent when every answer is judged, the wrong ones with their reason', () => {
  const { items } = normalizeAccess(open([item(1), item(2)]))
  // Judgements go to the items by position, so passing only one leaves item 2 unjudged.
  const send = (...judged: Judgement[]) => buildSubmission(items, new Map(judged.map((judgement, i) => [id(i + 1), judgement])))
  const right = { correct: true, errorType: null }
  expect(() => send(right)).toThrow('请完成第 2 题自评')
  expect(() => send(right, { correct: false, errorType: null })).toThrow('请选择第 2 题的错误类型')
  expect(send(right, { correct: false, errorType: 'omitted' })).toEqual([
    { paper_item_id: id(1), self_correct: true, error_type: null },
    { paper_item_id: id(2), self_correct: false, error_type: 'omitted' },
  ])
})
