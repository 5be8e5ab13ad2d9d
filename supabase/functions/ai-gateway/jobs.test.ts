/*
 * Checks how jobs read what a model says, without a server or a provider. Each test builds a job,
 * hands its read function a made-up answer and looks at the result, or expects it to throw. Where
 * a reply would be streamed, the same text also goes through withoutMark sign by sign, since the
 * shown pieces and the final reading have to agree on what is hidden.
 */
import { expect, test } from 'vitest'
import { generationJob, stepJob, withoutMark } from './jobs.ts'
import type { Said } from './provider.ts'
import { distinctionJob, translationJob } from './words.ts'

const RELAY = { provider: '', model: '' }
/**
 * An answer that ended normally. The cast is needed because only these two fields are filled in.
 */
const saying = (text: string) => ({ text, end: 'stop' }) as Said

test('a step tells the model of each tool in one line', () => {
  // Covers a list, a choice, a range, a nested object and a type that may be null. Only words is
  // required.
  const inputSchema = {
    type: 'object',
    properties: {
      words: { type: 'array', items: { type: 'string', maxLength: 300 } },
      scope: { type: 'string', enum: ['weak', 'all'] },
      limit: { type: 'integer', minimum: 1, maximum: 50 },
      place: { type: 'object', properties: { id: { type: ['string', 'null'], description: '词书' } } },
    },
    required: ['words'],
    additionalProperties: false,
  }
  const { question } = stepJob([{ role: 'user', content: '你好' }], [{ name: 'study', description: '开始学习。', inputSchema }], null)
  // The content is a list of text parts, which make up valid JSON only when joined.
  const parts = question.messages[1]!.content as { text: string }[]
  // A question mark stands for an optional field. The maximum of 50 is told, while the minimum and
  // the maxLength are left out to keep the line short.
  expect(JSON.parse(parts.map(({ text }) => text).join('')).input.tools).toEqual([
    'study{words:string[],scope?:"weak"|"all",limit?:integer≤50,place?:{id?:string|null（词书）}}开始学习。',
  ])
})

test('a step that is answered in words is answered', () => {
  const { read } = stepJob([{ role: 'user', content: '我有几本词书' }], [], null)
  const answer = (text: string) => read(saying(text), RELAY)
  expect(answer('你有 2 本词书。')).toEqual({ message: '你有 2 本词书。', toolCalls: [], done: true })
  // The mark alone, JSON that breaks off and a blank text are no answers, so reading them throws
  // instead of showing them.
  for (const text of ['[[APP]]', '{"message":', ' ']) expect(() => answer(text), text).toThrow()
})

// The forms differ in where the call stands, in whether it is in a list, and in the name of its
// arguments. In the third, the arguments are JSON inside a string and have to be parsed a second
// time.
test.each([
  '{"toolCalls":[{"name":"open_page","arguments":{"route":"home"}}],"done":false}',
  '{"plan":{"toolCalls":{"name":"open_page","arguments":{"route":"home"}}}}',
  '{"message":"","tool_calls":[{"type":"function","function":{"name":"open_page","arguments":"{\\"route\\":\\"home\\"}"}}]}',
  '好的，我来打开。\n<tool_call>\n{"name":"open_page","parameters":{"route":"home"}}\n</tool_call>',
  '<function=open_page>{"route":"home"}</function>',
  'open_page({"route": "home"})',
  '<｜tool▁call▁begin｜>function<｜tool▁sep｜>open_page\n```json\n{"route":"home"}\n```<｜tool▁call▁end｜>',
])('a call is one in whatever form: %s', text => {
  const { read } = stepJob([], [{ name: 'open_page' }], null)
  expect(read(saying(text), RELAY).toolCalls).toEqual([{ name: 'open_page', arguments: { route: 'home' } }])
})

test('the mark counts in other brackets where nothing else is said, and nobody sees it', () => {
  const { read } = generationJob('chat_reply', '', { autoRoute: true })
  const seen: string[] = []
  // Sends each text both ways, shown sign by sign and read as a whole.
  const answers = (text: string) => {
    const show = withoutMark(piece => seen.push(piece))
    for (const sign of text) show(sign)
    return read(saying(text), RELAY).value
  }
  for (const text of ['[APP]', '【APP】。', '\n[[APP]']) expect(answers(text), text).toEqual({ requiresApp: true })
  expect(seen).toEqual([])
  // Within a sentence the single brackets are ordinary text, so the reply stays an answer.
  expect(answers('在[APP]里打开')).toEqual({ answer: '在[APP]里打开' })
})

// The sign may stand before or after the text, inside or outside a code fence, in other brackets
// or none, and in any case of letters. The undefined in the last row means that no claims field is
// expected.
test.each([
  ['他已经走了。\n[[CLAIMS:false]]', false],
  ['```markdown\n他已经走了。\n\n【CLAIMS：True】。\n```', true],
  ['```\n他已经走了。\n```\nCLAIMS: false', false],
  ['[[CLAIMS:false]]\n他已经走了。', false],
  ['他已经走了。 **[[claims: false]]**', false],
  ['他已经走了。', undefined],
])('a reply says whether it claims something, and nobody sees the sign: %j', (text, claims) => {
  const { read } = generationJob('chat_reply', '', { autoRoute: true })
  expect(read(saying(text), RELAY).value).toEqual({ answer: '他已经走了。', ...(claims !== undefined && { claims }) })
  let seen = ''
  const show = withoutMark(piece => {
    seen += piece
  })
  for (const sign of text) show(sign)
  // Looks only for the sign. The pieces may still hold a code fence that the final reading
  // removes.
  expect(seen).not.toMatch(/claims/i)
})

test('a line of very many asterisks holds nobody up', () => {
  const begin = performance.now()
  // A pattern that started anew at each of the 60,000 asterisks and ran to the end would take some
  // 1.8 billion steps, far more than a second allows.
  generationJob('chat_reply', '', { autoRoute: true }).read(saying('*'.repeat(60_000)), RELAY)
  expect(performance.now() - begin).toBeLessThan(1000)
})

test('what a model calls a word otherwise, or tells in words, is read all the same', () => {
  const words = ['differ', 'suffer'].map(word => ({ word, partOfSpeech: 'v.', meaning: '…' }))
  const { job } = distinctionJob({ direction: 'en-to-zh', question: 'differ', correct_word: 'differ', selected_word: 'suffer', words })
  // The words come in the wrong order, and the second has no name but only a collocation to know
  // it by. The examples name "differ from" and "suffers" instead of the words asked about.
  const answer = {
    difference: '一个是不同，一个是受苦。',
    usage: '想想 different。',
    words: [{ word: 'suffer', collocation: 'suffer from 患' }, { collocation: 'differ from 不同于' }],
    examples: [
      { word: 'differ from', en: 'We differ.', zh: '我们不同。' },
      { word: 'suffers', en: 'He suffers.', zh: '他受苦。' },
    ],
  }
  const { words: told, examples } = job.read(saying(JSON.stringify(answer)), RELAY).distinction as Record<string, Record<string, string>[]>
  // The result follows the order of the question, differ before suffer, whatever order the model
  // chose.
  expect(told!.map(({ collocation }) => collocation)).toEqual(['differ from 不同于', 'suffer from 患'])
  expect(examples!.map(({ en }) => en)).toEqual(['We differ.', 'He suffers.'])

  const article = generationJob('article_translation', '', { content: 'It rained all day. '.repeat(9) })
  // A translation in plain words is taken although it isn't JSON, but the apology below is not
  // mistaken for one.
  expect(article.read(saying('一整天都在下雨。'.repeat(9)), RELAY).value).toEqual({ translation: '一整天都在下雨。'.repeat(9) })
  expect(() => article.read(saying('抱歉，我无法翻译。'), RELAY)).toThrow()

  const meaning = translationJob({ word: 'cronut' }).job
  expect(meaning.read(saying('cronut：n. 可颂甜甜圈'), RELAY).meaning_zh).toBe('cronut：n. 可颂甜甜圈')
  // As with the article, an apology must not be kept as the meaning of the word.
  expect(() => meaning.read(saying('抱歉，我不认识这个词。'), RELAY)).toThrow()
})
