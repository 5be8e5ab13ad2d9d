/*
 * Compares what writtenRecord makes of a text with the value expected, where undefined stands for
 * no record. The samples go through one at a time, and a second test gives it very long repetitive
 * texts to bound the time it takes.
 */
import { expect, test } from 'vitest'
import { writtenRecord } from './written-json.ts'

test.each([
  ['{"a":1}', { a: 1 }],
  ['好的，以下是结果：\n```json\n{"a":[1,2]}\n```\n希望有用 {^_^}', { a: [1, 2] }],
  ['{"a":[1,2,],"b":"x, ",}', { a: [1, 2], b: 'x, ' }],
  ['```json\n{"a":[{"b":"c"}\n```\nHope it helps!', { a: [{ b: 'c' }] }],
  ['{"a":[{"b":"c"}]\n希望对你有帮助！', { a: [{ b: 'c' }] }],
  ['{"a":[{"b":1],"c":2}', { a: [{ b: 1 }], c: 2 }],
  ['{“a”：“他说，好”，“b”：［true］}', { a: '他说，好', b: [true] }],
  ['{"a":"第一行\n他说"你好"，然后说：“再见”。","b":"\\"ok\\""}', { a: '第一行\n他说"你好"，然后说：“再见”。', b: '"ok"' }],
  [`{'a': True, 'b': "I don't", 'c': 'it\\'s', d: None}`, { a: true, b: "I don't", c: "it's", d: null }],
  ['用户想要{打开词书}，所以：\n{"a":1}', { a: 1 }],
  // What is cut off in the middle of a text says something else.
  ['{"text":"不要删除这', undefined],
  ['Sorry, {this is no JSON', undefined],
  ['没有', undefined],
])('%s', (text, value) => expect(writtenRecord(text)).toEqual(value))

test('whatever a model writes is read at once', () => {
  const begun = process.cpuUsage()
  for (const text of ['" a', '{"a":', '[', '" ', '“', ", '", '{"a":"\\"']) writtenRecord(`{${text.repeat(300_000)}`)
  // Some end in line breaks until they have no more room.
  expect(writtenRecord(`{"a":1,${'\n'.repeat(200_000)}`)).toEqual({ a: 1 })
  // User time comes in microseconds, so dividing by 1000 gives milliseconds: the eight calls share
  // five seconds of processor time, and waiting for other processes doesn't count.
  expect(process.cpuUsage(begun).user / 1000).toBeLessThan(5000)
})
