/*
 * Tests how papers are put together: the order of a day's items, what an item becomes or why it is
 * refused, the address of the answers, the printed payload and the reading of moments. The
 * functions are called directly on small items from the `word` helper, with neither a host nor a
 * backend.
 */
import { expect, test } from 'vitest'
import { answerEndpoint, buildAccessUrl, isSafeAccessUrl } from './access-link.ts'
import { buildDailyNewSelection, buildPaperItems, formatCreatedAt, nativePayload, normalizeCreatedAt, type PaperItem } from './paper.ts'

/**
 * Texts follow from the id: `1` gives the word `w1` and the meaning `n. 1`, unless `more` replaces
 * them.
 */
const word = (contentId: string, more: Partial<PaperItem> = {}): PaperItem => ({
  contentType: 'word',
  contentId,
  word: `w${contentId}`,
  meaning: `n. ${contentId}`,
  ...more,
})

test('the new items of a day keep the order of the book while they are learned', () => {
  const [a, b, c, elsewhere] = ['a', 'b', 'c', 'x'].map(id => word(id))
  // `b` isn't wanted and drops out. `c` was started first but stands after `a` in the book, and
  // `x`, which the book lacks, goes last.
  expect(buildDailyNewSelection([a, b, c], [c], [a, elsewhere, c])).toEqual([a, c, elsewhere])
})

test('items of a paper', () => {
  // The entry id is what lets this phrase onto an online paper. The learner's own meaning replaces
  // the official one, put on one line.
  const linked = word('p', { contentType: 'phrase', userEntryId: 'e', userMeaningZh: '我的\n 释义' })
  const own = word('e', { contentType: 'unmatched', userEntryId: 'e' })
  expect(buildPaperItems([word('1', { userEntryId: 'e' }), linked, own], 'zh_to_en')).toEqual([
    { word_id: '1', prompt_text: 'n. 1', answer_text: 'w1', meaning_snapshot: 'n. 1', display_text: '' },
    { phrase_id: 'p', prompt_text: '我的 释义', answer_text: 'wp', meaning_snapshot: '我的 释义', display_text: '' },
    { user_entry_id: 'e', prompt_text: 'n. e', answer_text: 'we', meaning_snapshot: 'n. e', display_text: '' },
  ])
  // One above the limit; without its first item it is exactly 500.
  const many = Array.from({ length: 501 }, (_, i) => word(String(i)))
  expect(buildPaperItems(many.slice(1), 'en_to_zh')).toHaveLength(500)
  const refused: [PaperItem[], string, string][] = [
    [[], 'en_to_zh', '当前范围没有可出题的词汇'],
    [many, 'en_to_zh', '单份默写卷最多支持 500 题'],
    [[word('1'), word('2', { contentType: 'phrase' })], 'en_to_zh', '第 2 项暂不支持生成联网默写卷'],
    [[word('1', { meaning: ' ' })], 'en_to_zh', '第 1 项暂不支持生成联网默写卷'],
    [[word('1')], 'answers', '请选择有效的出题方向'],
  ]
  for (const [items, direction, reason] of refused) expect(() => buildPaperItems(items, direction)).toThrow(reason)
})

/**
 * Sixteen digits four times make 64, so the slice below is one short.
 */
const TOKEN = '0123456789abcdef'.repeat(4)

test('the address of the answers', () => {
  const endpoint = answerEndpoint('https://a.example/base/?x=1#y')
  expect(endpoint).toBe('https://a.example/base/functions/v1/dictation-answer')
  expect(answerEndpoint('http://127.0.0.1:5173')).toBe('http://127.0.0.1:5173/functions/v1/dictation-answer')
  expect(() => answerEndpoint('http://a.example')).toThrow('答案页必须使用 HTTPS')

  const address = buildAccessUrl(endpoint, TOKEN.toUpperCase())
  expect(address).toBe(`${endpoint}?token=${TOKEN}`)
  expect(() => buildAccessUrl(endpoint, TOKEN.slice(1))).toThrow('答案访问令牌无效')
  expect(() => buildAccessUrl('https://u:p@a.example/functions/v1/dictation-answer', TOKEN)).toThrow('答案页地址不安全')

  expect(isSafeAccessUrl(address)).toBe(true)
  // The changed addresses show that one token, no further parameter, no fragment, HTTPS, no user
  // name and the exact path are needed.
  for (const other of [
    `${address}&token=${TOKEN}`,
    `${address}&x=1`,
    `${address}#x`,
    address.replace('https', 'http'),
    address.replace('a.example', 'u@a.example'),
    address.replace('-answer', '-other'),
    address.toUpperCase(),
    'javascript:alert(1)',
    null,
  ])
    expect(isSafeAccessUrl(other), String(other)).toBe(false)
})

test('what is printed holds no answers', () => {
  const paper = {
    title: ' 第一  单元 ',
    bookTitle: '四级',
    filterLabel: '全部词汇',
    direction: 'zh_to_en',
    themeKey: 'clear-blue',
  } as const
  const items = buildPaperItems([word('1')], 'zh_to_en')
  // Only the prompt is left of the item; its answer and meaning are gone.
  expect(nativePayload({ ...paper, offline: true, items })).toEqual({
    schemaVersion: 1,
    offline: true,
    title: '第一 单元',
    createdAt: null,
    bookTitle: '四级',
    filterLabel: '全部词汇',
    direction: 'zh_to_en',
    answerPolicy: 'immediate',
    scheduledOpenAt: '',
    themeKey: 'clear-blue',
    accessUrl: '',
    items: [{ sortOrder: 1, promptText: 'n. 1' }],
  })
  expect(() => nativePayload({ ...paper, items })).toThrow('答案页地址不安全')
  // Asking for an offline paper doesn't excuse an address: one that is given makes the paper
  // online, and is checked.
  expect(() => nativePayload({ ...paper, offline: true, accessUrl: 'https://a.example', items })).toThrow('答案页地址不安全')
  expect(() => nativePayload({ ...paper, offline: true, items: [{ prompt_text: ' ' }] })).toThrow('默写题目不可为空')
})

// Digits beyond milliseconds are cut, not rounded: `.123987` becomes `.123`. Hour 24 fits the
// pattern but would move to the next day, so it is refused like 29 February 2027.
test.each([
  ['2028-02-29 10:00:00+08:00', '2028-02-29T02:00:00.000Z'],
  ['2026-03-08t01:41:26.123987+0000', '2026-03-08T01:41:26.123Z'],
  ['2027-02-29T10:00:00Z', null],
  ['2026-03-08T24:00:00Z', null],
  ['2026-03-08T10:00:00+24:00', null],
  ['2026-03-08T10:00:00', null],
  [1772934086000, null],
])('the moment %s', (text, moment) => expect(normalizeCreatedAt(text)).toBe(moment))

test('a moment is shown in the time of Beijing', () => {
  // Beijing is eight hours ahead of UTC, so midnight shows as 08:00.
  expect(formatCreatedAt('2026-01-01T00:00:00Z')).toBe('2026-01-01 08:00:00（北京时间）')
  expect(formatCreatedAt(undefined)).toBe('')
})
