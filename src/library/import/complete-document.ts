/*
 * Turns JSON text or a parsed value into import items, a normalized document and lists of errors
 * and warnings. Size, syntax, root object and format version are checked first, and a failure
 * there ends the reading; after that each entry is normalized, entries of one headword are joined,
 * and the joined ones are checked again. One FieldReader serves a whole run, and its error and
 * warning arrays are the very ones in the result, so whatever it records shows up there. Two
 * smaller functions read back the entries of a saved document and build a document from a book's
 * items.
 */
import type { CompleteEntry, CompleteVocabularyDocument } from '../../engine/complete-vocabulary.ts'
import { COMPLETE_VOCABULARY_SCHEMA } from '../../engine/items.ts'
import { normalizeVocabularyText } from '../../engine/spelling.ts'
import {
  type CompleteVocabularyIssue,
  completeVocabularyMeaning,
  FieldReader,
  LIMITS,
  MEANING_TOO_LONG,
  mergeSenses,
  normalizeCompleteVocabularyEntry,
  withoutCopies,
} from './complete-entry.ts'
import { clampedItems, completeVocabularyJsonSchema, validateCompleteVocabularyShape } from './complete-schema.ts'
import type { VocabularyImportItem } from './vocabulary-rows.ts'

export const COMPLETE_VOCABULARY_MAX_BYTES = 5 * 1024 * 1024

/**
 * Unlike in a plain item, the full entry is required here.
 */
interface CompleteImportItem extends VocabularyImportItem {
  completeEntry: CompleteEntry
}

interface CompleteVocabularyResult {
  items: CompleteImportItem[]
  errors: CompleteVocabularyIssue[]
  /** They don't hinder an import. */
  warnings: CompleteVocabularyIssue[]
  /** Entries that were joined to an earlier one. */
  duplicateCount: number
  /**
   * Counted before joining, so it includes duplicates and entries with errors.
   */
  sourceEntryCount: number
  title: string
  /** Null when anything is wrong. */
  document: CompleteVocabularyDocument | null
}

interface CompleteVocabularyOptions {
  maxItems?: number
  maxBytes?: number
  /** Unknown fields are refused. */
  strictFields?: boolean
  /** An AI has to give all fields. */
  generated?: boolean
}

const RESERVED = ['__proto__', 'prototype', 'constructor']
/**
 * Limits are in UTF-8 bytes, not in string length: a Chinese character such as 跑 has length 1 but
 * takes 3 bytes.
 */
const sizeOf = (text: string) => new TextEncoder().encode(text).length

/** What the text says; whoever copies it from a chat has the words and the signs around it, too. */
function parsed(text: string): { value: unknown } | { message: string } {
  // The second try is for text copied with prose or code fences around it. Without any braces the
  // slice is empty, which fails to parse as well.
  for (const json of [text, text.slice(text.indexOf('{'), text.lastIndexOf('}') + 1)]) {
    let reserved = false
    try {
      // The reviver visits the keys at every depth after escapes are decoded. It returns each
      // field as it is, since returning undefined would delete it.
      const value = JSON.parse(json, (key, field) => {
        reserved ||= RESERVED.includes(key)
        return field
      })
      return reserved ? { message: 'JSON 含不支持的保留字段' } : { value }
    } catch {}
  }
  return { message: '请粘贴有效 JSON 或选择 UTF-8 JSON 文件' }
}

/** The same headword once more: what it adds goes to the first entry. */
function joined(first: CompleteEntry, next: CompleteEntry, path: string, reader: FieldReader): CompleteEntry {
  let [present, added] = [first.senses, next.senses]
  const entry = { ...first }
  for (const accent of ['ipa_uk', 'ipa_us'] as const) {
    // Only two different, non-empty pronunciations are a conflict. Each side's is then copied to
    // those of its senses that have none of their own, before the lists are put together and the
    // origin is lost.
    if (first[accent] && next[accent] && first[accent] !== next[accent]) {
      present = present.map(sense => ({ ...sense, [accent]: sense[accent] || first[accent] }))
      added = added.map(sense => ({ ...sense, [accent]: sense[accent] || next[accent] }))
      reader.warn(`${path}.${accent}`, '同词存在不同读音，已保留在各自义项中，请核验')
    }
    // The first entry's pronunciation wins; the next one's just fills a gap.
    entry[accent] ||= next[accent]
  }
  // This must come after the pronunciations are handed down, because they are part of what makes
  // two senses equal.
  entry.senses = mergeSenses([...present, ...added])
  entry.phrases = withoutCopies([...first.phrases, ...next.phrases])
  entry.forms_in_material = [...new Set([...first.forms_in_material, ...next.forms_in_material])]
  // An empty next note is included in any text, so it adds nothing. If the first note is empty,
  // `trim` removes the leading line break.
  if (!first.review_note.includes(next.review_note)) entry.review_note = `${first.review_note}\n${next.review_note}`.trim()
  return entry
}

const hasTooMuch = ({ senses, phrases, forms_in_material, review_note }: CompleteEntry) =>
  senses.length > LIMITS.senses ||
  senses.some(({ examples }) => examples.length > LIMITS.examples) ||
  phrases.length > LIMITS.phrases ||
  forms_in_material.length > LIMITS.forms ||
  review_note.length > LIMITS.note

/** The entries of a document that was saved with a book; null when it is damaged. */
export function readCompleteEntries(document: Partial<CompleteVocabularyDocument> | null): CompleteEntry[] | null {
  const reader = new FieldReader()
  const entries = document?.entries?.map((entry, i) => normalizeCompleteVocabularyEntry(entry, `entries[${i}]`, reader)) ?? []
  // The cast holds because an entry comes back as null only together with an error. A document
  // without entries counts as damaged too.
  return entries.length && !reader.errors.length ? (entries as CompleteEntry[]) : null
}

/** The document of a book's full entries; null when they are plain ones. */
export const documentOf = (title: string, items: readonly VocabularyImportItem[]): CompleteVocabularyDocument | null =>
  items[0]?.completeEntry ? { schema: COMPLETE_VOCABULARY_SCHEMA, title, entries: items.flatMap(item => item.completeEntry ?? []) } : null

/** Reads a full word-book document, as JSON text or parsed. Whatever is wrong with its entries is told at once. */
export function parseCompleteVocabularyJson(value: unknown, options: CompleteVocabularyOptions = {}): CompleteVocabularyResult {
  const maxItems = clampedItems(options.maxItems)
  // Callers can lower the limit but not raise it: 50 stays 50, 0 becomes 1, and anything above 5
  // MB becomes 5 MB.
  const maxBytes = Math.min(COMPLETE_VOCABULARY_MAX_BYTES, Math.max(1, options.maxBytes ?? COMPLETE_VOCABULARY_MAX_BYTES))
  const reader = new FieldReader()
  const { errors, warnings } = reader
  const result: CompleteVocabularyResult = {
    items: [],
    errors,
    warnings,
    duplicateCount: 0,
    sourceEntryCount: 0,
    title: '',
    document: null,
  }
  const fail = (path: string, message: string) => {
    reader.error(path, message)
    return result
  }

  // A parsed value is turned back into text so that the size limit and the check for reserved keys
  // apply to it as well. `undefined` has no JSON text and becomes an empty string, which is
  // refused as invalid JSON.
  const text = (typeof value === 'string' ? value : (JSON.stringify(value) ?? '')).replace(/^\ufeff/, '').trim()
  if (sizeOf(text) > maxBytes) return fail('', `文件超过允许大小（最多 ${maxBytes} 字节）`)
  const json = parsed(text)
  if ('message' in json) return fail('', json.message)
  const fields = reader.record(json.value, '')
  if (!fields) return result
  if (options.strictFields) {
    errors.push(...validateCompleteVocabularyShape(fields, completeVocabularyJsonSchema({ generated: options.generated, maxItems })))
    // Shape errors end the run here, so that the steps below don't report the same fields again.
    if (errors.length) return result
  }
  if (fields.schema !== COMPLETE_VOCABULARY_SCHEMA) return fail('schema', `需要格式版本 ${COMPLETE_VOCABULARY_SCHEMA}`)
  // A bad title doesn't stop the run; its error is listed along with those of the entries.
  result.title = reader.text(fields.title, 'title', LIMITS.title)
  const { entries } = fields
  if (!Array.isArray(entries) || entries.length === 0) return fail('entries', '至少需要一个完整词条')
  result.sourceEntryCount = entries.length
  if (entries.length > maxItems) return fail('entries', `一次最多导入 ${maxItems} 个词条，请分成多个文件`)

  const merged = new Map<string, CompleteEntry>()
  for (const [i, row] of entries.entries()) {
    const path = `entries[${i}]`
    // The error count before and after tells whether this entry is good, as a faulty one is
    // returned as well. It is left out of the joining, and the loop goes on to find the errors of
    // the rest.
    const before = errors.length
    reader.entryNumber = i + 1
    const entry = normalizeCompleteVocabularyEntry(row, path, reader)
    if (!entry || errors.length > before) continue
    const key = `${entry.lexical_type}:${normalizeVocabularyText(entry.lemma)}`
    const first = merged.get(key)
    // Counts every later copy, even one that is no longer joined because the first has too much.
    if (first) result.duplicateCount += 1
    // One that has too much already is refused below.
    if (!first) merged.set(key, entry)
    else if (!hasTooMuch(first)) merged.set(key, joined(first, entry, path, reader))
  }
  for (const completeEntry of merged.values()) {
    const i = result.items.length
    reader.entryNumber = i + 1
    const meaningZh = completeVocabularyMeaning(completeEntry)
    // Each entry passed this check alone, but joining adds lines, so it is made again on the
    // result.
    if (meaningZh.length > LIMITS.meaning) reader.error(`entries[${i}].senses`, MEANING_TOO_LONG)
    if (hasTooMuch(completeEntry)) reader.error(`entries[${i}]`, '同词合并后资料过多，请精简义项、例句或搭配后导入')
    const { display: inputText, lexical_type: lexicalType } = completeEntry
    const normalizedText = normalizeVocabularyText(completeEntry.lemma)
    result.items.push({ sourceOrder: i + 1, lineNumber: 0, inputText, normalizedText, lexicalType, meaningZh, completeEntry })
  }
  reader.entryNumber = 0
  // The items stay in the result for callers to show, but the document remains null.
  if (errors.length) return result
  const document: CompleteVocabularyDocument = { schema: COMPLETE_VOCABULARY_SCHEMA, title: result.title, entries: [...merged.values()] }
  // The normalized form has fields that the input may have left out, so it can pass the limit
  // although the input did not.
  if (sizeOf(JSON.stringify(document)) > maxBytes) return fail('', `完整资料超过允许大小（最多 ${maxBytes} 字节），请分成多个文件`)
  result.document = document
  return result
}
