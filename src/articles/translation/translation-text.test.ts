/*
 * Checks the pure text work around a translation: cutting a text into pieces, choosing which
 * language is the source, joining the pairs of the pieces, and reusing pieces from an earlier
 * attempt. No request is made; the batches that would come from a model are built by hand. The
 * expected lengths depend on the limits in the tested module, 8000 characters for a piece going
 * into Chinese and 3000 into English.
 */
import { expect, test } from 'vitest'
import type { Translatable, TranslationBatch } from '../article.ts'
import { alignedPairs, translationBatches, translationChunks, translationSource } from './translation-text.ts'

/**
 * One sentence of exactly this length: for 1000 it is 5 + 198 × 5 + 4 = 999 characters, and a dot
 * fills it up.
 */
const sentence = (length: number) => `Once ${'more '.repeat(length / 5 - 2)}end.`.padEnd(length, '.')

test('a text is cut after its paragraphs, else after its sentences, else anywhere but within a sign', () => {
  // Line breaks stay with the piece before them, hence 5002 and 5001. A space between sentences
  // goes to the next piece, hence 5000 and 5001. The emoji takes two code units, at 2999 and 3000,
  // so the cut moves one back from 3000 and leaves 2 + 10. In the last case the second piece is
  // nothing but white space and is dropped.
  const cases: [text: string, target: 'en' | 'zh', lineBreaks: boolean, lengths: number[]][] = [
    ['a'.repeat(8000), 'zh', false, [8000]],
    [`${'a'.repeat(5000)}\n\n${'b'.repeat(5000)}`, 'zh', false, [5002, 5000]],
    [`${'a'.repeat(5000)}\n${'b'.repeat(5000)}`, 'zh', true, [5001, 5000]],
    [`${sentence(5000)} ${sentence(5000)}`, 'zh', false, [5000, 5001]],
    // A sentence that ends before the middle would leave too short a piece.
    [`${sentence(1000)} ${'a'.repeat(9000)}`, 'zh', false, [8000, 2001]],
    [`${'字'.repeat(2999)}😀${'字'.repeat(10)}`, 'en', false, [2999, 12]],
    [`${'a'.repeat(7999)}\n\n${' \n'.repeat(4)}`, 'zh', false, [7999]],
  ]
  for (const [text, target, lineBreaks, lengths] of cases) {
    const chunks = translationChunks(text, target, { lineBreaks })
    expect(chunks.map(chunk => chunk.length)).toEqual(lengths)
    // Not equality, since a blank piece at the end is left out.
    expect(text.startsWith(chunks.join(''))).toBe(true)
  }
})

test('what was Chinese first is translated from that again', () => {
  const made = { content: 'He came.', translation: '他来了。', translatedFromLanguage: 'zh' } as const
  expect(translationSource(made)).toEqual({ source: '他来了。', target: 'en' })
  expect(translationSource({ ...made, translatedFromLanguage: 'en' })).toEqual({ source: 'He came.', target: 'zh' })
})

const batch = (pairs: [en: string, zh: string][], paragraphs = pairs): TranslationBatch => ({
  ...{
    source: '',
    targetLanguage: 'zh',
    operationId: '1',
    content: '…',
    alignment: 'sentence-v1',
    lineBreaks: false,
    provider: '',
    model: '',
  },
  sentencePairs: pairs.map(([en, zh]) => ({ en, zh })),
  paragraphPairs: paragraphs.map(([en, zh]) => ({ en, zh })),
})

test('pieces that end within a sentence or a paragraph are joined again, and what doesn’t fit is refused', () => {
  const text = 'One is here. Two\ngoes on.\n\nThree.'
  // The first piece stops after “Two”, in the middle of both a sentence and a paragraph, so its
  // last pair has to be merged with the first of the second piece.
  const whole = [
    batch(
      [
        ['One is here.', '一。'],
        ['Two', '二'],
      ],
      [['One is here. Two', '一。二']],
    ),
    batch([
      ['goes on.', '继续。'],
      ['Three.', '三。'],
    ]),
  ]
  // Pieces and pairs are compared without white space, but the English comes from the text itself
  // and so keeps its line break. The Chinese parts are joined without a space.
  expect(alignedPairs(text, 'zh', whole, false)).toEqual({
    paragraphPairs: [
      { en: 'One is here. Two\ngoes on.', zh: '一。二继续。' },
      { en: 'Three.', zh: '三。' },
    ],
    sentencePairs: [
      { en: 'One is here.', zh: '一。' },
      { en: 'Two\ngoes on.', zh: '二继续。' },
      { en: 'Three.', zh: '三。' },
    ],
  })
  // In turn: no pairs at all, one pair that runs across two paragraphs, and a pair left over at
  // the end. Each fails at the paragraphs, before sentences are looked at.
  const wrong = [[], [batch([['One is here. Two goes on. Three.', '一二三']])], [...whole, batch([['Four.', '四。']])]]
  for (const batches of wrong) expect(() => alignedPairs(text, 'zh', batches, false)).toThrow('AI 段落对照与原文不一致，请重试')
})

test('pieces that are there already are taken over as long as the text is the same', () => {
  const content = `${'a'.repeat(7000)}\n\n${'b'.repeat(7000)}`
  const text: Translatable = {
    content,
    translation: '',
    sourceLanguage: '',
    translatedFromLanguage: '',
    sentencePairs: [],
    paragraphPairs: [],
    sentenceTranslations: {},
    translationOperationId: '',
    translationProvider: '',
    translationModel: '',
    translationBatches: [],
  }
  const done = translationBatches(text, false).map((one, i) => ({
    ...one,
    operationId: `${i}`,
    content: '…',
  }))
  const ids = (of: string, lineBreaks = false) =>
    translationBatches({ ...text, content: of, translationBatches: done }, lineBreaks).map(({ operationId }) => operationId)
  expect(ids(content)).toEqual(['0', '1'])
  expect(ids(`${content}!`)).toEqual(['0', ''])
  // The cuts fall in the same places here, yet pieces made under the other rule for paragraphs are
  // not reused.
  expect(ids(content, true)).toEqual(['', ''])
})
