/*
 * Pins down what replies, titles and names lose or keep, and which failures block a reply, mostly
 * through tables of input and expected text.
 */
import { expect, test } from 'vitest'
import { failureCode, replyBlocked } from '../tasks/failures.ts'
import { conversationTitle, historyName, plainText, replyText } from './texts.ts'

test('plain text loses the marks of Markdown, and nothing else', () => {
  // The fence line is emptied but its line break stays, hence the blank line. Four underscores
  // survive because only a pair with no underscore beside it is removed.
  expect(plainText('## Words\n- **take** `off`\n1. one\n```js\n____ a * b')).toBe('Words\ntake off\n1. one\n\n____ a * b')
})

test('a reply names no ids and revisions, and keeps the words that look like them', () => {
  const id = '0f8e8d0c-4b1e-4c55-9a53-2f0f6f6f2a11'
  // Without a separator, a number before 个 is a count and stays, and "Vocabulary" stays because it
  // holds no digit.
  const cases = {
    '已保存词书，ID：abc123。': '已保存词书。',
    '修订版本 3 已发布': '已发布',
    [`已布置（学生ID: ${id}，任务 id ${id}）。`]: '已布置。',
    [`已保存《四级》，wordbook_id=${id}，revision: ${id}`]: '已保存《四级》',
    '《IELTS Revision Vocabulary》 已保存': '《IELTS Revision Vocabulary》 已保存',
    '已修订 3 个词条': '已修订 3 个词条',
    'He said: an id card, a kid': 'He said: an id card, a kid',
    '第 2 次修订已保存；': '已保存',
  }
  for (const [text, shown] of Object.entries(cases)) expect(replyText(text), text).toBe(shown)
})

test('no text of a model or a tool holds the page', () => {
  const begun = process.cpuUsage()
  // Gaps are cut to 100 signs before the patterns run; "revision" is no gap, so its 8,000 repeats
  // reach them whole.
  for (const unit of ['\t', '、', ' |', 'revision']) expect(replyText(`id${unit.repeat(64_000 / unit.length)}x`)).toMatch(/x$/)
  // Microseconds of processor time become milliseconds, one budget for all four units.
  expect(process.cpuUsage(begun).user / 1000).toBeLessThan(3000)
})

test('a conversation is called after its first instruction', () => {
  const cases = {
    '': '新任务',
    '麻烦 帮我': '新任务',
    '请你帮我 做一本\n  词书': '做一本',
    [`我想要${'词'.repeat(20)}`]: '词'.repeat(20),
    [`${'😀'.repeat(21)}`]: `${'😀'.repeat(19)}…`,
  }
  // Length counts code points: 21 emoji become 19 and an ellipsis, with no pair split.
  for (const [text, title] of Object.entries(cases)) expect(conversationTitle(text), text).toBe(title)
  expect(historyName(` ${'名'.repeat(120)} `)).toHaveLength(120)
  for (const name of [' ', '名'.repeat(121)]) expect(() => historyName(name)).toThrow('名称须为1至120个字')
})

test('no words of the model cover up limits, rights and unconfirmed writes', () => {
  const blocked = ['SAVE_READBACK_FAILED', 'WORDWORKFLOW_ANY', 'DAILY_LIMIT', 'STALE_ACCOUNT_CHANGED', 'ASSISTANT_CHECKPOINT_FAILED']
  for (const code of blocked) expect(replyBlocked({ code }), code).toBe(true)
  // A bare LIMIT passes, though DAILY_LIMIT blocks.
  for (const code of ['ASSISTANT_INVALID_RESPONSE', 'LIMIT', 'QUOTATION_MISSING']) expect(replyBlocked({ code }), code).toBe(false)
  expect(replyBlocked({ status: 429 })).toBe(true)
  expect(failureCode({ data: { code: 'MONTHLY_LIMIT' } })).toBe('MONTHLY_LIMIT')
})
