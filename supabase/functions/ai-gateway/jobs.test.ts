import { expect, test } from 'vitest'
import { stepJob } from './jobs.ts'
import type { Said } from './provider.ts'

test('a step tells the model of each tool in one line', () => {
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
  const parts = question.messages[1]!.content as { text: string }[]
  expect(JSON.parse(parts.map(({ text }) => text).join('')).input.tools).toEqual([
    'study{words:string[],scope?:"weak"|"all",limit?:integer≤50,place?:{id?:string|null（词书）}}开始学习。',
  ])
})

test('a step that is answered in words is answered', () => {
  const { read } = stepJob([{ role: 'user', content: '我有几本词书' }], [], null)
  const answer = (text: string) => read({ text, end: 'stop' } as Said, { provider: '', model: '' })
  expect(answer('你有 2 本词书。')).toEqual({ message: '你有 2 本词书。', toolCalls: [], done: true })
  for (const text of ['[[APP]]', '{"message":', ' ']) expect(() => answer(text), text).toThrow()
})
