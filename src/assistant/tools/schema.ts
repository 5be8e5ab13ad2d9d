import { AppError } from '../../cloud/errors.ts'
import { isRecord } from '../../engine/loose.ts'

/** What the arguments of a tool may be: the model is shown it, and every call is checked against it. */
interface Rules {
  type?: string | readonly string[]
  description?: string
  enum?: readonly unknown[]
  minimum?: number
  maximum?: number
  minLength?: number
  maxLength?: number
  minItems?: number
  maxItems?: number
  items?: Rules
  required?: readonly string[]
  properties?: Record<string, Rules>
  additionalProperties?: boolean
  /** What the id is of. Its name may stand there as well. */
  names?: 'student' | 'account' | 'wordbook' | 'official' | 'favourites'
}

declare const value: unique symbol
/** `Value` is the type of what fits; it exists for the compiler only. */
export type Schema<Value = unknown> = Rules & { readonly [value]?: Value }
export type ValueOf<Checked> = Checked extends Schema<infer Value> ? Value : never

export const text = (maxLength = 300): Schema<string> => ({ type: 'string', maxLength })
export const idOrName = (names: Schema['names']): Schema<string> => ({ ...text(200), names })
export const integer = (minimum = 1, maximum = 1000): Schema<number> => ({ type: 'integer', minimum, maximum })
export const enumeration = <const Value extends string>(values: readonly Value[]): Schema<Value> => ({ type: 'string', enum: values })
export const boolean: Schema<boolean> = { type: 'boolean' }
export const list = <Item>(items: Schema<Item>, maxItems = 1000): Schema<Item[]> => ({ type: 'array', items, maxItems })
export const strings = list(text())
export const freeObject: Schema<Record<string, unknown>> = { type: 'object' }
/** A schema with a word to the model. */
export const described = <Value>(schema: Schema<Value>, description: string): Schema<Value> => ({ ...schema, description })

/** An object with these fields and no others. */
export const object = <Fields extends Record<string, Schema>, Required extends keyof Fields & string = never>(
  properties: Fields,
  required: readonly Required[] = [],
): Schema<{ [Name in Required]: ValueOf<Fields[Name]> } & { [Name in Exclude<keyof Fields, Required>]?: ValueOf<Fields[Name]> }> => ({
  type: 'object',
  properties,
  required,
  additionalProperties: false,
})

/** Ready-made content that a word book is made of. */
export const sourceSchema = object(
  {
    kind: enumeration(['appendix', 'official_wordbook', 'favorite_wordbook', 'weak_words', 'error_history']),
    id: text(160),
    offset: integer(0, 25_000),
    limit: integer(1, 1000),
    lemmaColumn: integer(0, 30),
    meaningColumn: integer(0, 30),
    formColumns: list(integer(0, 30), 20),
    displayFormat: enumeration(['lemma', 'with_forms']),
    includeExamples: boolean,
    includePhrases: boolean,
  },
  ['kind'],
)
export type SourceRef = ValueOf<typeof sourceSchema>

/** Names that reach an object's prototype. */
const BLOCKED = new Set(['__proto__', 'prototype', 'constructor'])

const TYPES: Record<string, (value: unknown) => boolean> = {
  null: value => value === null,
  object: isRecord,
  array: Array.isArray,
  integer: Number.isInteger,
  number: Number.isFinite,
  string: value => typeof value === 'string',
  boolean: value => typeof value === 'boolean',
}

const outside = (size: number, least = Number.NEGATIVE_INFINITY, most = Number.POSITIVE_INFINITY) => size < least || size > most

// What the planner proposes

/** Ids, names and dates. In longer texts, people may want nothing to stand. */
const LONGEST_NAME = 200

/** An object that says nothing, such as an assignment to nobody. */
const isHollow = (value: unknown) => isRecord(value) && Object.values(value).every(field => Array.isArray(field) && field.length === 0)

/** What a call says. Some models name every field, and leave empty, or give null or 0 for, what they have nothing to say of. */
export function onlyGiven(value: unknown, { properties = {}, items }: Schema = {}): unknown {
  if (Array.isArray(value)) return value.map(item => onlyGiven(item, items))
  if (!isRecord(value)) return value
  const isGiven = ([name, field]: [string, unknown]) => {
    const { type, enum: choices, maxLength = Number.POSITIVE_INFINITY, minimum = 0 } = properties[name] ?? {}
    if (field === null) return [type].flat().includes('null')
    return field === 0 ? minimum <= 0 : field !== '' || !(choices || maxLength <= LONGEST_NAME)
  }
  const given = Object.entries(value)
    .filter(isGiven)
    .map(([name, field]) => [name, onlyGiven(field, properties[name])] as const)
  return Object.fromEntries(given.filter(([, field]) => !isHollow(field)))
}

/** Fails with the first misfit, in words that let the planner correct its call. Applies no bound that the schema doesn't state. */
export function validate(value: unknown, schema: Schema = {}, path = '参数'): void {
  function refuse(reason: string, more?: Record<string, unknown>): never {
    const details = { allowed: schema.enum ?? schema.description ?? schema.type, ...more }
    throw new AppError(path + reason, { code: 'INVALID_TOOL_ARGUMENTS', details })
  }
  const same = JSON.stringify(value)
  if (schema.enum && !schema.enum.some(allowed => JSON.stringify(allowed) === same)) refuse('不在允许范围内')
  if (schema.type && ![schema.type].flat().some(type => Object.hasOwn(TYPES, type) && TYPES[type](value))) refuse('类型不正确')
  if (typeof value === 'number' && outside(value, schema.minimum, schema.maximum)) refuse('超出允许范围')
  if (typeof value === 'string' && outside(value.length, schema.minLength, schema.maxLength)) refuse('长度不正确')
  if (Array.isArray(value)) {
    if (outside(value.length, schema.minItems, schema.maxItems)) refuse('数量不正确')
    for (const [at, item] of value.entries()) validate(item, schema.items, `${path}[${at + 1}]`)
  } else if (isRecord(value)) {
    const { properties = {}, required = [] } = schema
    for (const name of required) if (!Object.hasOwn(value, name)) refuse(`缺少${name}`)
    for (const [name, field] of Object.entries(value)) {
      const known = Object.hasOwn(properties, name)
      if (BLOCKED.has(name) || (!known && schema.additionalProperties === false)) {
        refuse('包含不允许的字段', { unknown: name, allowed: Object.keys(properties) })
      }
      validate(field, known ? properties[name] : {}, `${path}.${name}`)
    }
  }
}

// What a tool takes, whoever calls it

const kindOf = (value: unknown) => (value === null ? 'null' : Array.isArray(value) ? 'array' : typeof value)

/** Checks a tool's arguments before anything of it runs. Texts, lists and numbers have a greatest size here even where the schema says none. */
export function checkArguments(value: unknown, schema: Schema | undefined, path = ''): void {
  function refuse(message: string): never {
    throw new AppError(message, { code: 'INVALID_ARGUMENTS' })
  }
  if (!schema) return
  const { type } = schema
  if (typeof type === 'object') {
    const kind = kindOf(value)
    if (!type.includes(kind)) refuse(`${path}参数类型无效`)
    if (kind !== 'null') checkArguments(value, { ...schema, type: kind }, path)
    return
  }
  if (type === 'object') {
    if (!isRecord(value)) refuse(`${path || '参数'}须为对象`)
    const { properties = {}, required = [] } = schema
    for (const name of required) if (value[name] === undefined) refuse(`缺少参数：${path}${name}`)
    for (const [name, field] of Object.entries(value)) {
      if (BLOCKED.has(name)) refuse('参数字段无效')
      if (Object.hasOwn(properties, name)) checkArguments(field, properties[name], `${path}${name}.`)
      else if (schema.additionalProperties === false) refuse(`未知参数：${path}${name}`)
    }
  } else if (type === 'array') {
    if (!Array.isArray(value) || value.length > (schema.maxItems ?? 1000)) refuse(`${path}列表长度无效`)
    for (const item of value) checkArguments(item, schema.items, path)
  } else if (type === 'string') {
    if (typeof value !== 'string' || value.length > (schema.maxLength ?? 10_000)) refuse(`${path}文字长度无效`)
  } else if (type === 'integer') {
    if (!Number.isInteger(value) || outside(value as number, schema.minimum ?? 0, schema.maximum ?? 1000)) refuse(`${path}数量无效`)
  } else if (type === 'boolean' && typeof value !== 'boolean') refuse(`${path}须为是或否`)
  if (schema.enum && !schema.enum.includes(value)) refuse(`${path}选项无效`)
}

// What is stored, published or sent to the model

const SECRET =
  /^(?:access[_-]?token|refresh[_-]?token|api[_-]?key|service[_-]?role(?:[_-]?key)?|private[_-]?key|authorization|password|secret)$/i

function copied(value: unknown, path: Set<object>): unknown {
  if (typeof value !== 'object' || value === null) return value
  if (path.has(value)) throw new AppError('工具返回了循环数据', { code: 'INVALID_TOOL_RESULT' })
  path.add(value)
  const copy = Array.isArray(value)
    ? value.map(item => copied(item, path))
    : Object.fromEntries(
        Object.entries(value)
          .filter(([name]) => !BLOCKED.has(name))
          .map(([name, field]) => [name, SECRET.test(name) ? '[已隐藏]' : copied(field, path)]),
      )
  path.delete(value)
  return copy
}

/** A copy that shares nothing with the original and holds no secrets. */
export const safeData = <Value>(value: Value): Value => copied(value, new Set()) as Value
