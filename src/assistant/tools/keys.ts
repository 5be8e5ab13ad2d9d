import { AppError } from '../../cloud/errors.ts'
import { sha256Hex } from '../../core/files/digest.ts'
import { titleKey } from '../../courses/titles.ts'
import { wordKey } from '../../engine/meaning.ts'

/** Ids, dates and texts, in the form in which they are compared. */

const asText = (value: unknown) => (typeof value === 'string' ? value : (JSON.stringify(value) ?? ''))

/** The same id for the same values, on every device and at every attempt: the backend recognises a repeated step by it. */
export async function stableId(...values: unknown[]): Promise<string> {
  const digits = await sha256Hex(values.map(asText).join('\u0001'))
  return `${digits.slice(0, 8)}-${digits.slice(8, 12)}-5${digits.slice(13, 16)}-a${digits.slice(17, 20)}-${digits.slice(20, 32)}`
}

/** The date in China, `2026-12-31`. Study days begin later; this is the calendar's. */
export const calendarDay = (moment: number | Date = Date.now()) =>
  new Date(moment).toLocaleDateString('sv-SE', { timeZone: 'Asia/Shanghai' })

/** Today, as a model has to be told: it knows neither the date nor the day of the week. */
export const namedToday = () => `${calendarDay()} ${new Date().toLocaleDateString('zh-CN', { timeZone: 'Asia/Shanghai', weekday: 'long' })}`

/** The text, when it is a date that exists. */
export function dateKey(value: string, label: string): string {
  const date = /^\d{4}-\d\d-\d\d$/.test(value) ? new Date(`${value}T00:00:00Z`) : null
  if (!date || Number.isNaN(date.getTime()) || !date.toISOString().startsWith(value)) {
    throw new AppError(`${label}日期无效`, { code: 'INVALID_ARGUMENTS', details: { allowed: 'YYYY-MM-DD', today: namedToday() } })
  }
  return value
}

/** A text as names, addresses and words are compared: without the marks in which the application tells of them, 《第一课》 and “王芳”. */
export const normalize = (value: unknown) => wordKey(String(value ?? '').replace(/^\s*[《“"]+|[》”"]+\s*$/g, ''))

/**
 * Are the letters of what somebody says in the name, in this order? 高考词汇 may be 高考核心词汇 as well as 2027天津高考词汇. Only for official books:
 * among one's own, 第三单元 would be 第十三单元.
 */
export function isShortFor(said: unknown, name: unknown): boolean {
  const letters = normalize(name)
  let at = 0
  return [...titleKey(normalize(said))].every(letter => {
    at = letters.indexOf(letter, at) + 1
    return at > 0
  })
}

const PARTS_OF_SPEECH: Record<string, string> = Object.fromEntries(
  [
    ['verb', 'v', 'vt', 'vi', 'verb', '动词'],
    ['noun', 'n', 'noun', '名词'],
    ['adjective', 'adj', 'adjective', '形容词'],
    ['adverb', 'adv', 'adverb', '副词'],
  ].flatMap(([key, ...labels]) => labels.map(label => [label, key])),
)

/** A part of speech as it is compared. */
export function posKey(value: unknown): string {
  const label = normalize(value).replaceAll('.', '')
  return Object.hasOwn(PARTS_OF_SPEECH, label) ? PARTS_OF_SPEECH[label] : label
}
