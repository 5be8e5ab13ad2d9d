import { AppError } from '../../../cloud/errors.ts'
import { withoutWord } from '../../../engine/asked-meaning.ts'
import type { CompleteEntry } from '../../../engine/complete-vocabulary.ts'
import { COMPLETE_VOCABULARY_SCHEMA } from '../../../engine/items.ts'
import { isRecord, textOf } from '../../../engine/loose.ts'
import { normalizeVocabularyText } from '../../../engine/spelling.ts'
import { parseCompleteVocabularyJson } from '../../../library/import/complete-document.ts'
import { completeVocabularyJsonSchema } from '../../../library/import/complete-schema.ts'

/** What a model has written of a word book: is it in form, does it keep to the material, what does it add? */

type Issue = ReturnType<typeof parseCompleteVocabularyJson>['errors'][number]

export interface Assessment {
  /** The answer's record; null when it is none. */
  answer: Record<string, unknown> | null
  /** The entries as they came; null when there is no list of them. */
  entries: readonly unknown[] | null
  issues: Issue[]
  /** The places of the entries that are not in form. */
  invalid: number[]
}

export const batchSchema = (quantity: number) =>
  completeVocabularyJsonSchema({ generated: true, envelope: true, maxItems: Math.max(1, quantity) })

const issue = (path: string, message: string): Issue => ({ lineNumber: 0, entryNumber: 0, path, message, source: '' })

const TYPES: unknown[] = ['word', 'phrase']

/** A “noun” is a word: which of the two it is, the headword says. */
function withKnownType(entry: unknown): unknown {
  if (!isRecord(entry) || TYPES.includes(entry.lexical_type)) return entry
  const { lexical_type, ...rest } = entry
  return rest
}

/**
 * Judges each entry of an answer alone: one that is wrong costs no other. What we know ourselves, such as the book's title, and fields that are
 * left out because they are empty, are no reason to ask again.
 */
export function assess(raw: unknown, { title, quantity }: { title: string; quantity: number }): Assessment {
  const none = (message: string, answer: Assessment['answer'] = null) => ({
    answer,
    entries: null,
    issues: [issue('', message)],
    invalid: [],
  })
  if (!isRecord(raw)) return none('返回内容不是有效JSON')
  if (!Array.isArray(raw.entries)) return none('缺少entries', raw)
  const entries = raw.entries.slice(0, quantity).map(withKnownType)
  // More than was asked for is left for the next batch. Who has nothing to write has written all.
  const exhausted = entries.length === raw.entries.length && (raw.exhausted === true || !entries.length)
  const answer = { schema: COMPLETE_VOCABULARY_SCHEMA, title, entries, exhausted }
  const issues: Issue[] = []
  const invalid: number[] = []
  for (const [i, entry] of entries.entries()) {
    const { errors } = parseCompleteVocabularyJson({ schema: COMPLETE_VOCABULARY_SCHEMA, title, entries: [entry] })
    if (!errors.length) continue
    invalid.push(i)
    issues.push(...errors.map(error => ({ ...error, path: error.path.replace(/^entries\[0\]/, `entries[${i}]`) })))
  }
  return { answer, entries, issues, invalid }
}

// A repair mends the form and nothing else

const KEPT = ['lemma', 'display', 'meaning_zh', 'sentence_en', 'sentence_zh', 'text']
const LISTS = ['senses', 'examples', 'phrases']

function changed(message: string, path: string): never {
  throw new AppError(message, { code: 'GENERATION_REPAIR_CHANGED_CONTENT', details: { path } })
}

/** Fails when the repaired entry says something else than the one before. */
export function assertPreserved(before: unknown, after: unknown, path = ''): void {
  if (!isRecord(before)) return
  const repaired = isRecord(after) ? after : {}
  const at = (name: string) => (path ? `${path}.${name}` : name)
  for (const name of KEPT) {
    const text = before[name]
    if (typeof text !== 'string' || !text.trim()) continue
    if (textOf(repaired[name]) !== text.trim()) changed('格式修复改变了原词、原义项或原句，已保留原批次', at(name))
  }
  const rows = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])
  const forms = rows(repaired.forms_in_material)
  for (const form of rows(before.forms_in_material)) {
    if (typeof form === 'string' && !forms.includes(form)) changed('格式修复丢失了材料原词形', at('forms_in_material'))
  }
  for (const name of LISTS) {
    const found = rows(repaired[name])
    for (const [i, row] of rows(before[name]).entries()) assertPreserved(row, found[i], `${at(name)}[${i}]`)
  }
}

// The material

/** The English words of a text alone: it has other capital letters, commas and quotation marks than a model that quotes it. */
const wordsIn = (text: string) =>
  ` ${
    normalizeVocabularyText(text)
      .toLowerCase()
      .match(/[\p{Script=Latin}\p{N}]+/gu)
      ?.join(' ') ?? ''
  } `

/** The entries with only what stands in the material: an altered sentence costs itself, not the word, and no other one. Fails when nothing is left. */
export function fromMaterial(entries: readonly CompleteEntry[], material: string, allowExamples: boolean): CompleteEntry[] {
  const whole = wordsIn(material)
  const named = (text: string) => whole.includes(wordsIn(text))
  const quoted = (text: string) => allowExamples || named(text)
  // “boiling” in the material is boil, also where the model doesn't say so.
  const isThere = ({ lemma, display, forms_in_material }: CompleteEntry) =>
    [lemma, display, ...forms_in_material].some(named) || withoutWord(material, lemma) !== material
  const found = entries.filter(isThere)
  if (entries.length && !found.length) {
    throw new AppError(`生成词条${entries[0].lemma}未在所选材料中找到`, { code: 'GENERATION_SOURCE_MISMATCH' })
  }
  return found.map(entry => ({
    ...entry,
    forms_in_material: entry.forms_in_material.filter(named),
    senses: entry.senses.map(sense => ({ ...sense, examples: sense.examples.filter(example => quoted(example.sentence_en)) })),
    phrases: entry.phrases
      .filter(phrase => quoted(phrase.text))
      .map(phrase => (quoted(phrase.sentence_en) ? phrase : { ...phrase, sentence_en: '', sentence_zh: '' })),
  }))
}

// Merging

/** Entries with the same key are of the same headword. */
export const entryKey = ({ lemma, lexical_type }: CompleteEntry) => `${lexical_type}:${normalizeVocabularyText(lemma)}`

function withNew<Row>(rows: readonly Row[], more: readonly Row[]): Row[] {
  const known = new Set(rows.map(row => JSON.stringify(row)))
  return [...rows, ...more.filter(row => !known.has(JSON.stringify(row)))]
}

/** The entries of all batches, each headword once. */
export class MergedEntries {
  readonly #entries = new Map<string, CompleteEntry>()

  /** Tells how many headwords are new. */
  add(entries: readonly CompleteEntry[]): number {
    const before = this.count
    for (const entry of entries) {
      const key = entryKey(entry)
      const first = this.#entries.get(key)
      const joined = first && {
        ...first,
        forms_in_material: [...new Set([...first.forms_in_material, ...entry.forms_in_material])],
        ipa_uk: first.ipa_uk || entry.ipa_uk,
        ipa_us: first.ipa_us || entry.ipa_us,
        senses: withNew(first.senses, entry.senses),
        phrases: withNew(first.phrases, entry.phrases),
      }
      this.#entries.set(key, joined ?? entry)
    }
    return this.count - before
  }

  get count(): number {
    return this.#entries.size
  }
  get list(): CompleteEntry[] {
    return [...this.#entries.values()]
  }
}
