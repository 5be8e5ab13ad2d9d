/*
 * Checks how material becomes study candidates, from cleaning and splitting a text to matching its
 * words and phrases and gathering them with counts. One small index is turned into a single
 * matcher, which the tests for matching, texts and photographed rows share, so a changed index
 * entry can shift results in several of them. Limits and malformed input are covered too: a text
 * fails with a message, while bad rows give null.
 */
import { expect, test } from 'vitest'
import { analyzeText, analyzeVocabularyRows, cleanExtractedText, tokenize } from './material-analysis.ts'
import { createMatcher, type MaterialMatchIndex } from './material-match.ts'

/**
 * Several entries exist for one case each: `gone` leads to a word that `w` lacks, `leaves` leads
 * to two words, and `left` is both a word of its own and a form of `leave`. `took off` has no
 * meaning, but shares `phr_1` with `take off`.
 */
const index: MaterialMatchIndex = {
  schema_version: 1,
  w: [
    ['go', 'go', 'v. 去', 'ɡoʊ', 'ɡəʊ'],
    ['leaf', 'leaf', 'n. 叶子'],
    ['leave', 'leave', 'v. 离开'],
    ['left', 'left', 'adj. 左边的'],
    ['colour', 'colour', 'n. 颜色'],
    ['company', 'company', 'n. 公司', '', '', 1],
    ['the', 'the', 'art. 这', '', '', 1],
    ["don't", "don't", 'aux. 不', '', '', 1],
  ],
  p: [
    ['took off', '', 'phr_1'],
    ['take off', 'take off', 'phr_1', '起飞'],
    ['take off from', 'take off from', 'phr_2', '从……起飞'],
    ['look after', 'look after', 'phr_3', '照顾'],
    ['the left', 'the left', 'phr_4', '左派'],
  ],
  a: [
    ['went', 'inflection', 'word', 'go', 1],
    ['leaves', 'inflection', 'word', 'leave', 0.9],
    ['leaves', 'inflection', 'word', 'leaf', 1],
    ['color', 'spelling_variant', 'word', 'colour', 1],
    ['gone', 'inflection', 'word', 'missing', 1],
    ['left', 'inflection', 'word', 'leave', 1],
  ],
}
const matcher = createMatcher(index)
const analyze = (text: string) => analyzeText(text, matcher).candidates
const names = (text: string) => analyze(text).map(({ inputText, frequency }) => `${inputText} ${frequency}`)

test('a form leads to its word, or to all that it can be', () => {
  const found = ['Go', 'went', 'color', 'leaves', 'gone', 'take off'].map(text => matcher.resolve(text))
  expect(found.map(({ matchType, targetKey }) => [matchType, targetKey])).toEqual([
    ['exact', 'go'],
    ['inflection', 'go'],
    ['variant', 'colour'],
    ['ambiguous', null],
    ['unmatched', null],
    ['phrase', 'phr_1'],
  ])
  // `leaf` comes first with 1 against 0.9, although `a` names `leave` before it.
  expect(found[3].candidates.map(({ display }) => display)).toEqual(['leaf', 'leave'])
  // What is mostly a form is one in a text, and itself in a list.
  expect([matcher.resolve('left', true).targetKey, matcher.resolve('left').targetKey]).toEqual(['leave', 'left'])
  expect(() => createMatcher({ ...index, schema_version: 3 })).toThrow('材料匹配索引格式不受支持')
})

test('a text becomes words, whatever its layout did to it', () => {
  const words = (text: string) => tokenize(cleanExtractedText(text)).map(({ raw }) => raw)
  expect(words('The new phone—Apple’s thinnest—went on sale')).toEqual(['The', 'new', 'phone', "Apple's", 'thinnest', 'went', 'on', 'sale'])
  // Addresses vanish whole, even the bare `done.com`, so no piece of them is counted as a word.
  expect(words('See https://www.example.com/a?b=c, (mail@example.org) or example.com: done.com')).toEqual(['See', 'or'])
  // A hyphen at a line end is dropped before a small letter, but `Exam-` and `Ple` stay apart
  // because of the capital.
  expect(words('An exam-\r\n  ple of well–known U.S. poli\u00adcy; I don’t. Exam-\nPle café 3D')).toEqual([
    'An',
    'example',
    'of',
    'well-known',
    'U.S.',
    'policy',
    'I',
    "don't",
    'Exam',
    'Ple',
    'cafe',
    'D',
  ])
  const whole =
    'old-fashioned older state-of-the-art partner part-time thirty-one so-called social hard-working hardware two-year-old example'
  // The part before the break can't decide alone: `old-` keeps its hyphen in `old-fashioned` and
  // loses it in `older`.
  const divided =
    'old-\nfashioned old-\ner state-\nof-the-\nart part-\nner part-\ntime thirty-\none so-\ncalled so-\ncial hard-\nworking hard-\nware two-year-\nold exam-\nple'
  expect(words(divided)).toEqual(whole.split(' '))
})

test('occurrences are gathered under their word, phrases first and function words last', () => {
  // A phrase may run over a line break, as `take off from` does, but not over a comma, so `look,
  // after` stays two words. The single `leaves` counts once for both `leaf` and `leave`, and
  // `goes`, which has no alias here, stays itself.
  expect(names('The company went. The Foo goes; foo. They take off\nfrom the company’s roof, look, after leaves. I don’t go.')).toEqual([
    'take off from 1',
    'company 2',
    'go 2',
    'Foo 2',
    'goes 1',
    'roof 1',
    'look 1',
    'leaf 1',
    'leave 1',
    'the 3',
    'They 1',
    'after 1',
    'I 1',
    "don't 1",
  ])
  const [takeOff, company] = analyze('They took off, the companies: company, Company')
  expect(takeOff).toMatchObject({ inputText: 'take off', normalizedText: 'take off', observedForms: ['took off'] })
  expect(company).toMatchObject({ inputText: 'company', observedForms: ['company', 'Company'], meaningZh: 'n. 公司', selected: true })
  expect(analyze("the x we're each other's EST").filter(({ selected }) => selected)).toEqual([])
  // A list can name them, a text with “the left shoe” doesn't.
  expect([analyze('the left shoe')[0].inputText, matcher.resolve('the left').targetKey]).toEqual(['leave', 'phr_4'])
  // The phrase takes two of the four tokens, which leaves three candidates: `take off`, `and` and
  // `go`.
  expect(analyzeText('take off and go', matcher).stats).toEqual({
    characterCount: 15,
    tokenCount: 4,
    phraseOccurrences: 1,
    uniqueCandidateCount: 3,
    selectedCandidateCount: 2,
    collapsedOccurrenceCount: 0,
  })
})

test('what is too much is said', () => {
  // Small enough that each case breaks one limit: `a b c` passes with three tokens, then fails
  // with three candidates.
  const limits = { maxChars: 1000, maxTokens: 3, maxCandidates: 2 }
  const cases: [text: string, message: string][] = [
    [' \n', '没有可分析的英文内容'],
    ['你好', '没有识别到英文单词'],
    ['a'.repeat(1001), '材料文字过长，最多支持 1,000 个字符'],
    ['a b c d', '材料单词过多，最多支持 3 个'],
    ['a b c', '候选词过多（3），请缩短材料后重试'],
  ]
  for (const [text, message] of cases) expect(() => analyzeText(text, matcher, limits)).toThrow(message)
  // In minutes, if the accents were put in order first, or each space were tried as the one before a dash.
  expect(cleanExtractedText(`cafe${'\u0301\u0323'.repeat(400_000)}`)).toBe('cafe')
  expect(cleanExtractedText(`a${' '.repeat(400_000)}b \n— c`)).toBe('a b - c')
})

test('a photographed list keeps its own meanings; one broken row makes it a text', () => {
  const rows = [
    { english: 'apple', chinese: '苹果' },
    { english: '(give up)', chinese: ' 放弃 ' },
    { english: 'Apple', chinese: '苹果树' },
    { english: 'went', chinese: '' },
    { english: 'abandon (V.)', chinese: '放弃' },
  ]
  const { candidates, stats } = analyzeVocabularyRows(rows, matcher)!
  // `Apple` joins `apple`, so the count is 2 and both meanings are kept. `went` has no meaning in
  // its row and borrows that of `go`, yet keeps its own spelling.
  expect(candidates).toMatchObject([
    { inputText: 'apple', meaningZh: '苹果；苹果树', frequency: 2, selected: true },
    { inputText: 'give up', lexicalType: 'phrase', meaningZh: '放弃' },
    { inputText: 'went', meaningZh: 'v. 去', localMatchType: 'inflection' },
    { inputText: 'abandon', meaningZh: 'V. 放弃' },
  ])
  // Each row counts as one token, even `give up`; five rows become four candidates, so one was
  // collapsed.
  expect(stats).toMatchObject({ tokenCount: 5, phraseOccurrences: 1, collapsedOccurrenceCount: 1 })
  // Each broken row follows five good ones, so null shows that a single one rejects the whole
  // list.
  for (const broken of [{ english: 'a\tb', chinese: '' }, { english: 'a', chinese: 'b' }, null])
    expect(analyzeVocabularyRows([...rows, broken as never], matcher)).toBeNull()
  expect(analyzeVocabularyRows([], matcher)).toBeNull()
})
