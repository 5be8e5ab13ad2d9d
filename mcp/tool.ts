import type { ToolScope } from '../src/assistant/connections/remote-setup.ts'

/** What a tool works with: the key that calls it, and everything that the key may reach. */
export interface ToolUse {
  /** Asks the page that has the account's articles. */
  page(deviceId: unknown, method: string, params: object): Promise<object>
  /** The account's open pages. */
  devices(): object[]
  /** Asks the backend with the owner's rights, if the key has the right for it. */
  backend<T>(tool: string, request: object): Promise<T>
}

export type Given = Record<string, unknown>

export interface Tool {
  title: string
  description: string
  /** The key needs all of them. */
  scopes: readonly ToolScope[]
  /** One of them is enough. */
  any?: true
  /** It changes what the learner has or sees. */
  acts?: true
  properties: Record<string, object>
  required?: readonly string[]
  /** Of what was given, only the `properties` come here, and all that are `required`. */
  run(use: ToolUse, given: Given): Promise<object>
}

/** A failure that is told to the AI client. */
export class ToolFailure extends Error {
  readonly code: string
  constructor(code: string, message: string) {
    super(message)
    this.code = code
  }
}
export const invalid = (message: string) => new ToolFailure('INVALID_INPUT', message)

/** The rights that a key lacks for a tool. */
export function missingScopes({ scopes, any }: Pick<Tool, 'scopes' | 'any'>, held: readonly string[]): readonly ToolScope[] {
  const missing = scopes.filter(scope => !held.includes(scope))
  return any && missing.length < scopes.length ? [] : missing
}

// Arguments

/** Texts are long, but few. The protocol's own checks of many more would keep everybody waiting for seconds. */
export const MOST_VALUES = 20_000

export const text = (description: string, limits = {}) => ({ type: 'string', description, ...limits })
export const place = { offset: { type: 'integer', minimum: 0, description: '上一页给出的 nextOffset' } }
export const operation = { operationId: text('这次写入的 UUID；重试时它和内容都保持不变', { format: 'uuid' }) }

/** Where in a list or text to begin. */
export function offsetOf({ offset }: Given): number {
  const from = Number(offset ?? 0)
  if (!Number.isSafeInteger(from) || from < 0 || from > 1e9) throw invalid('offset 必须是非负整数')
  return from
}

// Results

/** AI clients show their models no more of a result, and some of them cut out its middle. */
const LONGEST_RESULT = 8000
const LONGEST_CURSOR = 400
const fits = (result: object) => JSON.stringify(result).length <= LONGEST_RESULT

/** As many of the items as one result holds. `next` tells where those that follow begin; `more`: there are some behind these. */
export function listResult<Item>(rest: object, items: readonly Item[], more: boolean, next: (shown: readonly Item[]) => object) {
  let room = LONGEST_RESULT - JSON.stringify(rest).length - LONGEST_CURSOR
  const full = items.findIndex(item => (room -= JSON.stringify(item).length + 1) < 0)
  const shown = full < 0 ? items : items.slice(0, Math.max(1, full))
  return { ...rest, items: shown, ...((more || full >= 0) && next(shown)) }
}

/** The place behind the letter that begins before it, should it lie within one. */
const whole = (text: string, at: number) => (/[\ud800-\udbff]/.test(text.charAt(at - 1)) && at < text.length ? at + 1 : at)

/** As much of some long texts as one result holds, each from this place on. The end is told in `last` alone. */
export function textResult<Name extends string>(rest: object, texts: Record<Name, string>, offset: number, last: object) {
  const longest = Math.max(...Object.values<string>(texts).map(({ length }) => length))
  for (let size = LONGEST_RESULT; ; size = Math.floor(size * 0.9)) {
    const end = offset + size
    const pieces = Object.entries<string>(texts).map(([name, text]) => [name, text.slice(whole(text, offset), whole(text, end))])
    const result = { ...rest, ...Object.fromEntries(pieces), ...(end < longest ? { nextOffset: end } : last) }
    if (fits(result) || size < 100) return result
  }
}
