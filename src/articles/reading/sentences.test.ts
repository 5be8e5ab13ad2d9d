/*
 * Pins down how article text is cut: into sentences, into pieces for a voice, into words that can
 * be tapped, and into sentences matched with their translation. The splitter goes through one
 * table twice, first with the runtime's own Intl.Segmenter and then with that taken away, so both
 * ways have to give the same cuts. That test swaps a global and loads modules again, so the order
 * of its steps matters; the others are plain calls that share no state.
 */
import { expect, test, vi } from 'vitest'
import { alignSentences } from '../translation/align.ts'
import { cleanCuratedText, readingSpeechChunks, readingText, speechChunks, splitSentences, wordMarkup } from './sentences.ts'

test('sentences end where a reader ends them, also where the browser has no rules for it', async () => {
  const cases: [string, 'en' | 'zh', string[]][] = [
    ['Mr. Smith arrived. He sat\ndown.', 'en', ['Mr. Smith arrived.', 'He sat\ndown.']],
    ['He met Gen. Lee and J. K. Wood of the U.S. Army. Who?', 'en', ['He met Gen. Lee and J. K. Wood of the U.S. Army.', 'Who?']],
    ['It was Leeds vs. York on Dec. 5. Who won?', 'en', ['It was Leeds vs. York on Dec. 5.', 'Who won?']],
    ['“Stop!” he cried at No. 5. “Why?!” “Why not?”', 'en', ['“Stop!” he cried at No. 5.', '“Why?!”', '“Why not?”']],
    ['21. Who came? A. He did. B. Nobody.', 'en', ['21. Who came?', 'A. He did.', 'B. Nobody.']],
    [
      'He left.[1][a] “Why?”[2] See p. 12. It was cold.3 Nobody came.',
      'en',
      ['He left.[1][a]', '“Why?”[2]', 'See p. 12.', 'It was cold.3', 'Nobody came.'],
    ],
    ['他来了。她说：“走！”', 'zh', ['他来了。', '她说：“走！”']],
    ['“停！”他喊道。“走吧。”她说。“好。”门开了。', 'zh', ['“停！”他喊道。', '“走吧。”她说。', '“好。”', '门开了。']],
    ['他说。“走吧！”（没人动。）', 'zh', ['他说。', '“走吧！”', '（没人动。）']],
    ['他来了。[1] 她走了。', 'zh', ['他来了。[1]', '她走了。']],
    ['', 'en', []],
  ]
  const check = (split: typeof splitSentences) => {
    for (const [text, language, sentences] of cases) expect(split(text, language)).toEqual(sentences)
  }
  check(splitSentences)
  // A single capital before a full stop is an initial in “J. K. Wood” but ends the sentence here.
  // It stands outside the table, so only the first splitter is asked.
  expect(splitSentences('It was plan B. Then he left.')).toHaveLength(2)
  vi.stubGlobal('Intl', { Segmenter: undefined })
  // sentences.ts has been loaded by the import at the top. Without this, the import below would
  // give that same copy and the table would run twice on one splitter.
  vi.resetModules()
  // Has to come before sentences.ts, which may then take its segmenter from the replacement
  // already while it loads.
  await import('../../core/page/older-browsers.ts')
  const older = await import('./sentences.ts')
  check(older.splitSentences)
  // Without the browser's rules “Dr.” before a number ends a sentence, whereas the table keeps
  // “No. 5” and “Dec. 5” together.
  expect(older.splitSentences('J. K. Rowling wrote it. Ask the Dr. 5 times.')).toEqual([
    'J. K. Rowling wrote it.',
    'Ask the Dr.',
    '5 times.',
  ])
  const pieces = (granularity: 'grapheme' | 'word') =>
    Array.from(new Intl.Segmenter(undefined, { granularity }).segment('Cafe\u0301, 咖啡'), ({ segment }) => segment)
  // The accent is a code point of its own, yet stays with its letter.
  expect(pieces('grapheme')).toEqual(['C', 'a', 'f', 'e\u0301', ',', ' ', '咖', '啡'])
  // The replacement knows no Chinese words: 咖啡 comes out as two pieces, one for each character.
  expect(pieces('word')).toEqual(['Cafe\u0301', ',', ' ', '咖', '啡'])
  vi.unstubAllGlobals()
})

test('a novel without paragraphs is cut in a moment', () => {
  // About 670,000 characters in one paragraph, with an abbreviation in each sentence. No time is
  // measured: a cut whose cost grows with the square of the length would run into the test
  // runner's limit.
  const sentences = Array.from({ length: 20_000 }, (_, i) => `He saw ${i} of them, e.g. three. `)
  expect(splitSentences(sentences.join(''))).toEqual(sentences.map(sentence => sentence.trim()))
})

const pair = (en: string, zh: string) => ({ en, zh })
/**
 * Takes the text, its translation, pairs of sentences, pairs of paragraphs and options, and leaves
 * the ids out of the result.
 */
const found = (...args: Parameters<typeof alignSentences>) =>
  alignSentences(...args).map(({ text, translation, alignment }) => [text, translation, alignment])

test('each sentence gets its translation', () => {
  // Pairs that make up the whole text say where its sentences end.
  expect(found('Dr. No. Yes.', '', [pair('Dr. No.', '不博士。'), pair('Yes.', '是。')])).toEqual([
    ['Dr. No.', '不博士。', 'provided'],
    ['Yes.', '是。', 'provided'],
  ])
  // The pair is found in spite of its two spaces. It covers only part of the text, so the
  // sentences around it are reported as missing.
  expect(found('One came. Two left.\n\nNobody.', '', [pair('Two  left.', '两个走了。')])).toEqual([
    ['One came.', '', 'missing'],
    ['Two left.', '两个走了。', 'provided'],
    ['Nobody.', '', 'missing'],
  ])
  // The paragraph's own pair goes before 甲。 from the whole translation, and its two Chinese
  // sentences stay together for the one English sentence.
  expect(found('One came.\n\nA. came. B left. C stayed.', '甲。\n\n乙。丙。', [], [pair('One came.', '来了。一个。')])[0]).toEqual([
    'One came.',
    '来了。一个。',
    'provided-paragraph',
  ])
  expect(found('One came. Two left.', '来了一个。走了两个。')).toEqual([
    ['One came.', '来了一个。', 'structure'],
    ['Two left.', '走了两个。', 'structure'],
  ])
  // A translator may make one sentence of two, and two of the next: as many of them say nothing.
  expect(
    found(
      '"Is there any soup left?" asked Anna. She put down her bag. Outside it had begun to snow again, and the cat came in. It was hungry.',
      '“还有汤吗？”安娜放下包问道。外面又下起了雪。猫走了进来。它饿了。',
    ).map(([, translation]) => translation),
  ).toEqual(['“还有汤吗？”安娜放下包问道。', '“还有汤吗？”安娜放下包问道。', '外面又下起了雪。猫走了进来。', '它饿了。'])
  // So may two paragraphs have one translation between them.
  const shared = ['He mended clocks. He had none himself.', 'People often asked him why.']
  expect(
    found(
      shared.join('\n\n'),
      '',
      [],
      shared.map(en => pair(en, '他修理钟表。他自己却一只也没有。人们常常问他为什么。')),
    ).map(([, translation]) => translation),
  ).toEqual(['他修理钟表。', '他自己却一只也没有。', '人们常常问他为什么。'])
  // Here the pair covers two sentences with one. The first gets all of it, marked as matched by
  // structure, since nobody has said which part belongs to it.
  expect(found('One came. Two left.', '', [], [pair('One came. Two left.', '来了一个，走了两个。')])[0]).toEqual([
    'One came.',
    '来了一个，走了两个。',
    'structure',
  ])
  // Ids count paragraphs and sentences from zero. With `lineBreaks` the second line is a paragraph
  // of its own, hence p1s0 and not p0s1.
  expect(alignSentences('One.\nTwo.', '一。\n二。', [], [], { lineBreaks: true }).map(({ id }) => id)).toEqual(['p0s0', 'p1s0'])
  // A title without a translation has none, though the translation ends with a remark that the text lacks.
  expect(found('Rain\n\nIt rained.', '下雨了。\n\n再见！', [], [pair('It rained.', '下雨了。')])).toEqual([
    ['Rain', '', 'missing'],
    ['It rained.', '下雨了。', 'provided-paragraph'],
  ])
})

test('what is shown of a story and of an old book', () => {
  const content = 'x\n## English Story\nA fox.\n## 中文译文\n一只狐狸。\n## Words\nfox'
  // The “x” before the first heading and everything from “## Words” on fall away. The translation
  // comes out of the content because the article's own is empty.
  expect(readingText({ sourceType: 'ai', content, translation: '' })).toEqual({ content: 'A fox.', translation: '一只狐狸。' })
  expect(readingText({ sourceType: 'manual', content, translation: '' }).content).toBe(content)
  // The picture's line and the asterisks go, and the blank lines they leave shrink to one.
  expect(cleanCuratedText('A.\n\ncover.jpg (12.5 KB)\n\n* * *\n\nblock-T HE fox\nIHAD it')).toBe('A.\n\nTHE fox\nI HAD it')
})

test('a voice gets sentences, and long ones in pieces', () => {
  // Without a space to cut at, the limit itself is the cut: 500 = 240 + 240 + 20.
  expect(speechChunks('a'.repeat(500), 240).map(chunk => chunk.length)).toEqual([240, 240, 20])
  // A run of marks ends one sentence, however long it is; a pattern that goes back over the run
  // again and again would get stuck here.
  expect(splitSentences(`No${'!'.repeat(200_000)}`, 'en')).toHaveLength(1)
  expect(readingSpeechChunks('One came. Two left.\n\nNobody.')).toEqual(['One came.', 'Two left.', 'Nobody.'])
})

test('English words can be tapped', () => {
  const words = [...wordMarkup("<b> It's a café, mother-in-law, rock’n’roll 3").text.matchAll(/data-reader-word="([^"]*)"/g)].map(
    ([, word]) => word,
  )
  // The values are read from the markup, so the straight apostrophe is escaped. A word takes
  // several hyphens but only one curly apostrophe, which splits rock’n’roll after the n; the 3 is
  // no word.
  expect(words).toEqual(['b', 'It&#39;s', 'a', 'café', 'mother-in-law', 'rock’n', 'roll'])
})
