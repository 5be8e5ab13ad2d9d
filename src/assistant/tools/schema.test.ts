/*
 * Pins down how tool arguments are cleaned and checked and how results are copied. `validate` and
 * `checkArguments` run over similar schemas but differ in wording, paths and error details, so
 * each has its own table of refusals. The remaining cases cover accepted values, the dropping of
 * empty fields by `onlyGiven`, and the masking and cycle check of `safeData`.
 */
import { expect, it } from 'vitest'
import {
  checkArguments,
  enumeration,
  freeObject,
  integer,
  object,
  onlyGiven,
  type Schema,
  safeData,
  strings,
  text,
  validate,
} from './schema.ts'

const nullable: Schema = { type: ['string', 'null'] }

// List positions in messages count from one: in `['a', 5]` the misfit has index 1 and is reported
// as `names[2]`.
it.each<[unknown, Schema, string]>([
  [0, nullable, '参数类型不正确'],
  [3.5, { type: 'integer' }, '参数类型不正确'],
  [Number.POSITIVE_INFINITY, { type: 'number' }, '参数类型不正确'],
  ['四个汉字', text(3), '参数长度不正确'],
  [{ names: ['a', 5] }, object({ names: strings }), '参数.names[2]类型不正确'],
  [{ a: 1 }, object({}), '参数包含不允许的字段'],
  [{ deep: [JSON.parse('{"constructor":1}')] }, {}, '参数.deep[1]包含不允许的字段'],
  [{}, object({ a: text() }, ['a']), '参数缺少a'],
])('refuses what a planner may not propose: %j', (value, schema, message) => {
  expect(() => validate(value, schema)).toThrow(message)
})

it('tells a planner what it may say instead', () => {
  // Returns undefined when nothing is thrown, so the matches below fail if `validate` accepts the
  // value.
  const refusal = (value: unknown) => {
    try {
      validate(value, object({ version: text(), mode: enumeration(['append', 'replace']) }))
    } catch (error) {
      return error
    }
  }
  expect(refusal({ expectedVersion: 'a' })).toMatchObject({ details: { unknown: 'expectedVersion', allowed: ['version', 'mode'] } })
  expect(refusal({ mode: 'new' })).toMatchObject({ details: { allowed: ['append', 'replace'] } })
})

// `JSON.parse` makes `__proto__` an own key that the check can see; an object literal would treat
// it as the prototype. The sizes 301 and 1001 are one above the defaults of `text` and `list`.
it.each<[unknown, Schema, string]>([
  [{}, object({ title: text(), content: text() }, ['title', 'content']), '缺少参数：title'],
  [{ title: 'x'.repeat(301) }, object({ title: text() }), 'title.文字长度无效'],
  [{ title: null }, object({ title: text() }), 'title.文字长度无效'],
  [{ foo: 1 }, object({}), '未知参数：foo'],
  [{ free: JSON.parse('{"__proto__":1}') }, object({ free: { type: 'object' } }), '参数字段无效'],
  [{ n: '5' }, object({ n: integer() }), 'n.数量无效'],
  [{ names: Array(1001).fill('') }, object({ names: strings }), 'names.列表长度无效'],
  [{ value: 5 }, object({ value: { type: ['string', 'boolean'] } }), 'value.参数类型无效'],
])('refuses arguments that a tool does not take: %j', (value, schema, message) => {
  expect(() => checkArguments(value, schema)).toThrow(message)
})

it('takes what fits', () => {
  for (const value of [null, 'text']) {
    validate(value, nullable)
    checkArguments(value, nullable)
  }
  // A required field only has to be present, so null passes where no type is stated.
  validate({ a: null }, { required: ['a'] })
  checkArguments({ n: 5.0 }, object({ n: integer() }, ['n']))
})

it('takes what is empty for what is left out, unless it is an answer', () => {
  const plan = object({ day: text(10), who: strings })
  const texts = { id: text(), version: nullable, note: text(1500), title: text(80), way: enumeration(['up']) }
  const fields = { ...texts, daily: integer(), from: integer(0), plan, free: freeObject }
  const given = {
    id: 'a',
    version: null,
    note: '',
    title: '',
    way: '',
    daily: 0,
    from: 0,
    plan: { day: '', who: [] },
    free: { n: 1, prompt: '', other: null },
  }
  // `daily` goes because 0 is below its minimum of 1, while `from` allows 0. An empty `note` stays
  // since its limit of 1500 exceeds 200. `plan` loses `day`, is left with only an empty list, and
  // is then dropped whole.
  expect(onlyGiven(given, object(fields, ['id']))).toEqual({ id: 'a', version: null, note: '', from: 0, free: { n: 1, prompt: '' } })
  expect(onlyGiven({ document: { entries: [] } }, object({ document: freeObject }))).toEqual({})
})

it('copies data without secrets, and refuses circles', () => {
  const shared = { n: 1 }
  // `shared` appears twice without being a circle, since only objects on the current path count.
  const copy = safeData({ password: { a: 1 }, Authorization: 'x', access_token: 'y', token: 'z', list: [shared, shared] })
  expect(copy).toEqual({ password: '[已隐藏]', Authorization: '[已隐藏]', access_token: '[已隐藏]', token: 'z', list: [shared, shared] })
  expect(copy.list[0]).not.toBe(shared)
  const circle: unknown[] = []
  circle.push({ circle })
  expect(() => safeData(circle)).toThrow('工具返回了循环数据')
})
