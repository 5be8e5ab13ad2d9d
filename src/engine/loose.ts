/** What comes from outside and hasn't been looked at yet: rows, files, answers of hosts and models, saved copies of any age. */
export type Loose = Record<string, unknown>

export const isRecord = (value: unknown): value is Loose => typeof value === 'object' && value !== null && !Array.isArray(value)
/** The record, or an empty one. */
export const recordOf = (value: unknown): Loose => (isRecord(value) ? value : {})

/** Any value as a text without space around it; empty when there is none. */
export const textOf = (value: unknown) => String(value ?? '').trim()
/** A text without space around it; empty for any other value. */
export const onlyText = (value: unknown) => (typeof value === 'string' ? value.trim() : '')
