/*
 * Builds a vocabulary document with `count` made-up words, whose entries differ only in the lemma.
 */
import { COMPLETE_VOCABULARY_SCHEMA } from '../engine/items.ts'

/**
 * Fourteen letters serve as digits, matching the 14 and 196 in `fullBook`: index 15 gives
 * `weacecib`. Lemmas repeat from index 2744 on.
 */
const LETTERS = 'bcdfghklmnprst'
const letter = (i: number) => LETTERS[i % LETTERS.length]

/** A document with everything that there can be of each word. */
export const fullBook = (count: number) => ({
  schema: COMPLETE_VOCABULARY_SCHEMA,
  title: '课文词汇',
  entries: Array.from({ length: count }, (_, i) => ({
    lemma: `wea${letter(i)}e${letter(Math.floor(i / 14))}i${letter(Math.floor(i / 196))}`,
    ipa_uk: 'ˈweðə',
    forms_in_material: ['weathered'],
    senses: ['经受住；挺过', '（使）风化；褪色', '天气'].map((meaning_zh, at) => ({
      part_of_speech: at < 2 ? 'v.' : 'n.',
      meaning_zh,
      examples: [{ sentence_en: 'The shop has weathered three difficult years.', sentence_zh: '这家店挺过了艰难的三年。' }],
    })),
    phrases: [{ text: 'weather the storm', meaning_zh: '渡过难关' }],
  })),
})
