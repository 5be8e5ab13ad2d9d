/*
 * Checks the path of a comparison without a browser: buildPreset picks what is written about two
 * words, requestInput asks the gateway with it, and normalizeResult and validateAI judge the
 * reply. Between these it checks how meanings are labelled and how a note is searched for a
 * comparison. The cases share one set of words, relations, groups and book texts, so a change to
 * these moves several expectations at once.
 */
import { expect, it } from 'vitest'
import type { WordRelations } from '../card/word-relations.ts'
import { normalizeResult, requestInput, validateAI } from './answer.ts'
import { meaningLabel } from './meanings.ts'
import { noteContains, noteText } from './note-text.ts'
import { buildPreset, type DistinctionInput, extraWords } from './preset.ts'

const word = (text: string, meaning: string, partOfSpeech = '') => ({ word: text, partOfSpeech, meaning })
/**
 * The dots at the end are those of a meaning that was cut short. They must not keep 徘徊 from
 * matching the relation's sense below.
 */
const wander = word('wander', 'v. 漫步；徘徊...')
const wonder = word('wonder', 'v. 想知道\nn. 奇迹')
const wither = word('wither', 'v. 枯萎')
/**
 * Recorded from the side of wander alone. The same pair stands under both kinds with different
 * senses, so the cases can tell which of them was chosen and why.
 */
const relations: WordRelations[] = [
  {
    word: 'wander',
    synonyms: [{ partOfSpeech: 'verb', meaning: '漫步', items: [{ word: 'wonder', meaning: '奇迹', distinction: '近义' }] }],
    confusions: [
      { word: 'wonder', ownMeaning: '徘徊', meaning: '想知道', distinction: '脚走，心想。' },
      { word: 'wither', ownMeaning: '漫步', meaning: '枯萎', distinction: '花会枯萎。' },
    ],
  },
]
/**
 * The summary has a capital, a space and a closing separator on purpose; the expected text is
 * tidied but keeps the capital.
 */
const groups = [
  {
    words: [
      { word: 'wander', pos: 'v.', meaning: '漫步', tip: 'wander off' },
      { word: 'wonder', pos: 'v.', meaning: '想知道', tip: 'wonder why' },
    ],
    summary: 'wander=漫步； Wonder=想知道；',
  },
]
/**
 * Three words are related here, but just the paragraph that speaks of the pair is expected; the
 * one about stroll and the blank one fall away.
 */
const bookDistinctions = [
  { related_words: ['wander', 'wonder', 'stroll'], paragraphs: ['Wander 指漫步，wonder 指想知道。', 'stroll 悠闲。', ' '] },
]
/**
 * By default wander is right and wonder was chosen, with nothing written about them. A case adds
 * the sources it needs.
 */
const preset = (input: Partial<DistinctionInput> = {}) =>
  buildPreset({ target: wander, selected: wonder, options: [], direction: 'en_to_zh', prompt: 'wander', ...input })

// The rows also fix the precedence: a book comes before a relation, and a confusion before a
// near-synonym. With the senses 漫步 and 奇迹 the confusion doesn't fit, so the near-synonym is taken.
// In the last group, source must not be found inside resource.
it.each([
  ['nothing', {}, 'dictionary', ''],
  ['a mix-up before a near-synonym', { relations }, 'confusion', '脚走，心想。'],
  ['the same for the other word', { relations, target: wonder, selected: wander, prompt: 'wonder' }, 'confusion', '脚走，心想。'],
  [
    'a near-synonym in its own sense',
    { relations, target: word('wander', '漫步'), selected: word('wonder', '奇迹') },
    'relation',
    'wonder：近义',
  ],
  ['no other sense', { relations, direction: 'zh_to_en', prompt: '飞行' }, 'dictionary', ''],
  ['a group', { groups }, 'group', 'wander：漫步；Wonder：想知道'],
  [
    'a group with one word at the end of another',
    {
      target: word('resource', '资源'),
      selected: word('source', '来源'),
      groups: [{ words: [word('resource', '资源'), word('source', '来源')], summary: 'resource=可以用；source=从哪里来' }],
    },
    'group',
    'resource：可以用；source：从哪里来',
  ],
  ['a book before all', { relations, groups, bookDistinctions }, 'book', 'Wander 指漫步，wonder 指想知道。'],
] as [string, Partial<DistinctionInput>, string, string][])('finds what is written about two words: %s', (_, input, source, difference) => {
  expect(preset(input)).toMatchObject({ source, difference })
})

it('fills in from a group how the words are used', () => {
  // The collocations come from the group's tips although the difference is taken from the
  // relations.
  expect(preset({ relations, groups })?.words.map(({ collocation }) => collocation)).toEqual(['wander off', 'wonder why'])
})

it('tells of the other options what differs, and knows one word from two', () => {
  const found = preset({ relations, options: [wonder, wither, wander, word('warn', 'v. 警告')] })!
  // The pair moves to the front and isn't repeated, and the others keep their order. Nothing is
  // written about warn, so it is an option but not an extra word.
  expect(found.options.map(option => option.word)).toEqual(['wander', 'wonder', 'wither', 'warn'])
  expect(extraWords(found).map(option => option.word)).toEqual(['wither'])
  // Case and outer spaces don't make another word, and one word can't be compared with itself.
  expect(preset({ selected: word(' Wander', '漫步') })).toBeNull()
})

// In the first row n./v. names two parts of speech, so 记录 gets no label, and adj. is written once
// for two senses. In the second, verb becomes v. and the repeated sense is dropped.
it.each([
  ['n./v. 记录；adj. 创纪录的；adj. 空前的', '', '记录；adj. 创纪录的；空前的'],
  ['漫步；徘徊；漫步', 'verb', 'v. 漫步；徘徊'],
  ['v. 声称\nn. 说法', 'v.', 'v. 声称；n. 说法'],
])('names each part of speech once: %s', (meaning, part, label) => {
  expect(meaningLabel(word('', meaning, part))).toBe(label)
})

it('knows a comparison in a note though its parts of speech were others', () => {
  const found = preset({ relations, options: [wither] })!
  const text = noteText(found, 'comparison', true)
  expect(text).toBe(
    '【wander / wonder 辨析】\nwander：v. 漫步；徘徊...\nwonder：v. 想知道；n. 奇迹\n脚走，心想。\nwither：v. 枯萎\n花会枯萎。',
  )
  const holds = (note: string, expanded = true) => noteContains(note, found, 'comparison', expanded)
  // In turn: the text behind other words, with vi. in place of v., with more than the short form
  // asks for, and without its last character. The last one is no longer the whole comparison.
  expect([holds(`以前\n\n${text}`), holds(text.replaceAll('v. ', 'vi. ')), holds(text, false), holds(text.slice(0, -1))]).toEqual([
    ...[true, true, true, false],
  ])
  // A preset brings neither examples nor a hint, so there is nothing to take, not even a heading.
  expect(noteText(found, 'usage', true)).toBe('')
})

/**
 * The examples stand in the opposite order to the words. That is allowed, as they are matched by
 * word, whereas the words themselves must keep their order.
 */
const answer = {
  schemaVersion: 1,
  status: 'ok',
  words: [
    { ...wander, collocation: 'wander off' },
    { ...wonder, collocation: 'wonder why' },
  ],
  difference: '不同',
  usage: '提示',
  examples: [
    { word: 'wonder', en: 'I wonder.', zh: '我想知道。' },
    { word: 'wander', en: 'I wander.', zh: '我漫步。' },
  ],
}
// The limit of 180 isn't a plain count of characters: 181 times 长 fails, yet the mixed text passes
// with 34 times 11, or 374 characters.
it.each([
  ['a whole answer', {}, true],
  ['another format', { schemaVersion: 2 }, false],
  ['the words in another order', { words: answer.words.toReversed() }, false],
  ['no collocation', { words: [wander, answer.words[1]] }, false],
  ['two examples of one word', { examples: [answer.examples[0], answer.examples[0]] }, false],
  ['three examples', { examples: [...answer.examples, answer.examples[0]] }, false],
  ['a long difference', { difference: '长'.repeat(181) }, false],
  ['as many 字 as were asked for, of which some are words', { difference: 'wander 指漫步，'.repeat(34) }, true],
  ['no object', null, false],
])('takes from the gateway only what can be shown: %s', (_, change, valid) => {
  // Both gates count as one here. A null row is handed over as the raw answer itself.
  const result = normalizeResult(change && { ...answer, ...change }, preset()!)
  expect(result !== null && validateAI(result)).toBe(valid)
})

it('asks with what is known, unless that is too long', () => {
  const asked = (distinction: string) =>
    requestInput(
      preset({
        relations: [{ word: 'wonder', synonyms: [], confusions: [{ word: 'wander', ownMeaning: '奇迹', meaning: '漫步', distinction }] }],
      })!,
    )
  // The relation is recorded under wonder, yet it is found for wander as the target. The direction
  // is written with hyphens in the request.
  expect(asked('短')).toMatchObject({
    direction: 'en-to-zh',
    correct_word: 'wander',
    selected_word: 'wonder',
    preset: { difference: '短' },
  })
  // One character over the limit of 360, so the request goes out without a preset.
  expect(asked('长'.repeat(361)).preset).toBeUndefined()
  expect(requestInput(preset()!).preset).toBeUndefined()
})
