import { expect, test } from 'vitest'
import { leavesOut, wholeText } from './whole-text.ts'

const ARTICLE = 'Every autumn they meet by the old mill.\n\nSam said, "Well... I grew it."\n\nThey cooked soup for the whole street.'
const chat = ['你好', `${ARTICLE}\n\n帮我存到文章库`, '好的']

test.each([
  ['Every autumn they meet by the old mill.\n\n……\n\nThey cooked soup for the whole street.', ARTICLE],
  ['Every autumn they…for the whole street.', ARTICLE],
  ['Every autumn they meet by the old mill.\n（中间略）\nfor the whole street.', ARTICLE],
  [ARTICLE, ARTICLE],
])('%s', (written, whole) => expect(wholeText(written, { chat })).toBe(whole))

test('what was written anew stays, and half a text is none', () => {
  for (const own of [ARTICLE.replace('meet by', 'gather at').replace('grew', 'raised'), 'Once... there was a cat.', 'A\n…\nB']) {
    expect(wholeText(own, { chat })).toBe(own)
  }
  expect(() => wholeText('Every autumn they meet by the old mill.\n……', { chat })).toThrow('正文不完整')
})

test.each([
  ['Every spring they meet by the old mill.\n\n……\n\nThey cooked soup for the whole street.', true],
  ['Every autumn they…for the whole street.', true],
  [ARTICLE.replace('autumn', 'spring'), false],
  ['Well... they met.', false],
])('in the place of the article: %s', (written, is) => expect(leavesOut(written, ARTICLE)).toBe(is))
