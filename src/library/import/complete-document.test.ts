/*
 * Runs the word-book importer on whole documents and compares the items, errors, warnings and
 * normalized document it returns with expected ones. Small helpers wrap entries in a valid
 * document and cut errors down to path and message, so a case can state just what differs from one
 * small valid entry. Input comes as parsed objects, as JSON text and as a chat answer with prose
 * around the JSON. The last two tests check the schema description itself and hold the template in
 * the AI prompt to it.
 */
import { expect, test } from 'vitest'
import type { Loose } from '../../engine/loose.ts'
import { parseCompleteVocabularyJson } from './complete-document.ts'
import { completeVocabularyJsonSchema, validateCompleteVocabularyShape } from './complete-schema.ts'
import { DEFAULT_COMPLETE_WORDBOOK_PROMPT } from './import-prompts.ts'

const schema = 'quillora.personal-vocabulary.v1'
const run = {
  lemma: 'run',
  ipa_us: 'rʌn',
  senses: [{ part_of_speech: 'v.', meaning_zh: '跑', examples: [{ sentence_en: 'Run!', sentence_zh: '快跑！', origin: 'material' }] }],
}
/**
 * The spaces around the title are there to be trimmed, and `more` can add or replace fields of the
 * document.
 */
const parse = (entries: unknown, more: Loose = {}) => parseCompleteVocabularyJson({ schema, title: ' 读物 ', entries, ...more })
const told = ({ errors }: ReturnType<typeof parse>) => errors.map(({ path, message }) => [path, message])

test('a document comes out in one form, and reads the same again', () => {
  const source = { file: 'a.pdf', page: 12 }
  const { items, document, errors, warnings } = parse([
    {
      lemma: 'take  off',
      display: 'take (sth) off, quickly',
      forms_in_material: ['took off', 'took off'],
      senses: [{ meaning_zh: '起飞', examples: [{ sentence_en: 'It took off.', origin: 'ai', source }] }],
      phrases: [{ text: 'take off at once', meaning_zh: '立刻起飞', origin: 'material', source }],
      unknown: true,
    },
    run,
  ])
  expect(errors).toEqual([])
  // The order is the order of reading: a sense's part of speech comes before its examples, and the
  // entry's missing pronunciation is noticed once all senses are read. The phrase adds no warning,
  // as it has no English sentence to translate.
  expect(warnings.map(({ path, message }) => `${path} ${message}`)).toEqual([
    'entries[0].senses[0].part_of_speech 缺少词性标注，导入后待核验',
    'entries[0].senses[0].examples[0].source AI 补充内容的材料出处已移除',
    'entries[0].senses[0].examples[0].sentence_zh 缺少中文翻译',
    'entries[0] 缺少音标，导入后待核验',
  ])
  expect(items).toMatchObject([
    { sourceOrder: 1, inputText: 'take (sth) off, quickly', normalizedText: 'take off', lexicalType: 'phrase', meaningZh: '起飞' },
    { sourceOrder: 2, normalizedText: 'run', lexicalType: 'word', meaningZh: 'v. 跑' },
  ])
  const [takeOff] = document!.entries
  expect(takeOff).toMatchObject({ lemma: 'take off', forms_in_material: ['took off'], review_status: 'pending', review_note: '' })
  expect(takeOff).not.toHaveProperty('unknown')
  // The source given with an AI example is dropped, while the same source on the material phrase
  // below is kept, its page 12 turned into text.
  expect(takeOff.senses[0].examples[0].source).toBeNull()
  expect(takeOff.phrases[0].source).toEqual({ file: 'a.pdf', page: '12', chapter: '', paragraph: '' })
  // Normalizing must be stable: the saved form, even with a byte order mark, indentation and
  // trailing newlines, has to give an equal document.
  expect(parseCompleteVocabularyJson(`\ufeff${JSON.stringify(document, null, 2)}\n\n`).document).toEqual(document)
})

test('an answer of an AI is read as it is copied, with what it had to leave empty', () => {
  // Keys that are present but blank mean that nothing was found. Leaving out the key itself would
  // be an error.
  const none = { sentence_en: '', sentence_zh: null, review_note: '' }
  const entry = {
    ...run,
    forms_in_material: [''],
    senses: [{ ...run.senses[0], examples: [none] }],
    phrases: [{ text: '', meaning_zh: '', ...none }],
  }
  // The whole answer is not JSON, so the parser falls back to the part from the first opening
  // brace to the last closing one.
  const { document } = parseCompleteVocabularyJson(
    `好的：\n\`\`\`json\n${JSON.stringify({ schema, entries: [entry] })}\n\`\`\`\n如需更多，请告诉我。`,
  )
  expect(document!.entries).toMatchObject([{ forms_in_material: [], senses: [{ examples: [] }], phrases: [] }])
})

test('entries of one headword are joined', () => {
  const other = { part_of_speech: 'n.', meaning_zh: '赛跑' }
  const { items, duplicateCount, warnings } = parse([
    run,
    { ...run, lemma: 'Run', ipa_us: 'ron', senses: [...run.senses, other], review_note: '查' },
  ])
  expect([items.length, duplicateCount]).toEqual([1, 1])
  // The pronunciations differ, so each moves down to its own senses. That keeps the two senses 跑
  // apart, one with rʌn and one with ron, and the entry itself keeps the first.
  expect(items[0].completeEntry).toMatchObject({
    lemma: 'run',
    ipa_us: 'rʌn',
    review_note: '查',
    senses: [
      { meaning_zh: '跑', ipa_us: 'rʌn', examples: [{ sentence_en: 'Run!' }] },
      { meaning_zh: '跑', ipa_us: 'ron' },
      { meaning_zh: '赛跑', ipa_us: 'ron' },
    ],
  })
  expect(warnings.map(warning => warning.path)).toContain('entries[1].ipa_us')
  const senses = (from: number, count: number) => Array.from({ length: count }, (_, i) => ({ meaning_zh: `义${from + i}` }))
  // Each entry is within the limit of 30 senses, but joined they have 35. The error can therefore
  // come only from the check after joining.
  const tooMuch = parse([
    { ...run, senses: senses(0, 20) },
    { ...run, senses: senses(20, 15) },
  ])
  expect(told(tooMuch)).toEqual([['entries[0]', '同词合并后资料过多，请精简义项、例句或搭配后导入']])
})

test('what is wrong is told with its place, all entries at once', () => {
  const sense = run.senses[0]
  // Each case is an input followed by all the issues it must give, in order. An issue missing from
  // the list fails the case just as a wrong one does.
  const cases: [value: unknown, ...issues: [path: string, message: string][]][] = [
    ['{', ['', '请粘贴有效 JSON 或选择 UTF-8 JSON 文件']],
    [undefined, ['', '请粘贴有效 JSON 或选择 UTF-8 JSON 文件']],
    ['[]', ['', '此项应为 JSON 对象']],
    ['{"entries":[{"\\u005f_proto__":1}]}', ['', 'JSON 含不支持的保留字段']],
    [{ schema: 'v0', entries: [] }, ['schema', `需要格式版本 ${schema}`]],
    [{ schema, entries: [] }, ['entries', '至少需要一个完整词条']],
    [{ schema, entries: Array(1001).fill(run) }, ['entries', '一次最多导入 1000 个词条，请分成多个文件']],
    [
      {
        schema,
        title: '长'.repeat(121),
        entries: [
          { ...run, lemma: '跑', display: 'run', lexical_type: 'idiom' },
          { ...run, senses: [{ ...sense, meaning_zh: 'to run', review_note: '\u0001' }, 7] },
          { ...run, senses: [{ ...sense, examples: [{ origin: 'book' }] }], phrases: {} },
          { ...run, senses: Array(31).fill(sense) },
          { ...run, senses: [{ ...sense, meaning_zh: '长'.repeat(999) }] },
        ],
      },
      ['title', '此字段最多 120 个字符'],
      ['entries[0].lemma', '英文词或词组格式不正确'],
      ['entries[0].lexical_type', '词条类型只允许 word 或 phrase'],
      ['entries[1].senses[0].meaning_zh', '需要中文释义'],
      ['entries[1].senses[0].review_note', '文本含不支持的控制字符'],
      ['entries[1].senses[1]', '此项应为 JSON 对象'],
      ['entries[2].senses[0].examples[0].origin', '内容类型无效'],
      ['entries[2].senses[0].examples[0].sentence_en', '此字段应为文本'],
      ['entries[2].phrases', '此字段应为数组'],
      ['entries[3].senses', '此数组最多 30 项'],
      ['entries[4].senses', '合并后的学习释义超过 1000 个字符，请精简后导入'],
    ],
  ]
  // A document with any error must come back as null, however many of its entries are good.
  for (const [value, ...issues] of cases) {
    const result = parseCompleteVocabularyJson(value)
    expect(told(result)).toEqual(issues)
    expect(result.document).toBeNull()
  }
  expect(told(parseCompleteVocabularyJson({ schema, entries: [run] }, { maxBytes: 50 }))).toEqual([
    ['', '文件超过允许大小（最多 50 字节）'],
  ])
})

test('a document that was made to take for ever is refused at once', () => {
  const senses = (entry: number) => Array.from({ length: 30 }, (_, i) => ({ meaning_zh: `义${entry}-${i}` }))
  // The first case is one lemma with 400,000 combining marks, which is cut to 300 characters
  // before it is normalized. The second has 1000 entries of one headword with 30 different senses
  // each; joining stops once the first entry holds 60.
  const cases = [
    [{ ...run, lemma: `a${'\u0301\u0323'.repeat(200_000)}` }],
    Array.from({ length: 1000 }, (_, i) => ({ ...run, senses: senses(i) })),
  ]
  for (const entries of cases) {
    // CPU time is measured rather than elapsed time, so that other load on the machine counts for
    // little. The figure is in microseconds; divided by 1000 it is held below 10,000 ms.
    const begun = process.cpuUsage()
    expect(parse(entries).document).toBeNull()
    expect(process.cpuUsage(begun).user / 1000).toBeLessThan(10_000)
  }
})

test('a document can be held to its description', () => {
  const description = completeVocabularyJsonSchema({ generated: true, envelope: true, maxItems: 9 })
  expect(description).toMatchObject({
    required: ['schema', 'title', 'entries', 'exhausted'],
    properties: { entries: { minItems: 0, maxItems: 9, items: { additionalProperties: false } } },
  })
  const shape = (value: unknown) =>
    validateCompleteVocabularyShape(value, completeVocabularyJsonSchema()).map(({ path, message }) => [path, message])
  expect(shape({ schema, entries: [run] })).toEqual([])
  // A key replaced after a spread keeps its first position, so `lemma` is reported before `senses`
  // although it is written after it here.
  expect(shape({ schema: 'v0', entries: [{ ...run, senses: [], lemma: 7, note: '' }] })).toEqual([
    ['schema', '字段值不符合词书格式'],
    ['entries[0].lemma', '此字段应为 string 类型'],
    ['entries[0].senses', '数组数量不符合词书格式'],
    ['entries[0].note', '词书格式不包含此字段'],
  ])
  // The entry is good enough for a person's document, but `generated` makes every content field
  // required.
  const strict = parseCompleteVocabularyJson({ schema, title: '', entries: [run] }, { strictFields: true, generated: true })
  expect(told(strict)).toContainEqual(['entries[0].review_note', '缺少必需字段'])
})

test('what we tell an AI fits the format', () => {
  expect(DEFAULT_COMPLETE_WORDBOOK_PROMPT.length).toBeLessThan(6000)
  // Takes the text from the first line that begins with an opening brace to the last line that
  // begins with a closing one, so the template's outer braces must stay unindented.
  const template = JSON.parse(/^\{.*^\}/ms.exec(DEFAULT_COMPLETE_WORDBOOK_PROMPT)![0])
  const issues = validateCompleteVocabularyShape(template, completeVocabularyJsonSchema({ generated: true }))
  // The template may depart from the description at this one place only. Every other required
  // field has to be there with a fitting value.
  expect(issues.map(({ path }) => path)).toEqual(['entries[0].lexical_type'])
})
