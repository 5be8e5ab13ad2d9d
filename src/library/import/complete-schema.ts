/*
 * Builds a JSON Schema description of the full word-book document and checks values against it.
 * Small helpers make the nodes, which are put together from the inside out, from examples up to
 * the document, with the same length limits that the field reader applies. The options decide
 * which fields are required and how many entries are allowed. The validator walks a value and its
 * description side by side and returns the departures as issues instead of throwing, so it
 * understands just the keywords used here.
 */
import { COMPLETE_VOCABULARY_SCHEMA } from '../../engine/items.ts'
import { type CompleteVocabularyIssue, LIMITS } from './complete-entry.ts'

/** As much of JSON Schema as the description of full word-book documents uses. */
interface JsonSchema {
  type: string | string[]
  enum?: string[]
  maxLength?: number
  properties?: Record<string, JsonSchema>
  required?: string[]
  /**
   * The validator refuses unlisted fields in every object and doesn't look at this flag; it is
   * there for others who read the description.
   */
  additionalProperties?: false
  items?: JsonSchema
  minItems?: number
  maxItems?: number
}

interface SchemaOptions {
  /** An AI fills all fields; a person may leave some out. */
  generated?: boolean
  maxItems?: number
  /** One of several documents: it may be empty, and says whether the material is exhausted. */
  envelope?: boolean
}

const text = (maxLength: number): JsonSchema => ({ type: 'string', maxLength })
const choice = (...values: string[]): JsonSchema => ({ type: 'string', enum: values })
/**
 * Without a third argument a list may be empty; the senses of an entry ask for at least one.
 */
const list = (items: JsonSchema, maxItems: number, minItems = 0): JsonSchema => ({ type: 'array', items, maxItems, minItems })
const record = (properties: Record<string, JsonSchema>, required: string[]): JsonSchema => ({
  type: 'object',
  properties,
  required,
  additionalProperties: false,
})

/**
 * The parser uses this too, so both hold to the same bound: nothing given means 1000, 0 becomes 1,
 * and 9000 becomes 5000.
 */
export const clampedItems = (maxItems = 1000) => Math.min(5000, Math.max(1, maxItems))

/** The description of a full word-book document, as AI models take it. */
export function completeVocabularyJsonSchema({ generated = false, maxItems, envelope = false }: SchemaOptions = {}): JsonSchema {
  // A page may be a number here because the entry reader turns it into text.
  const { file, page, chapter, paragraph } = {
    file: text(LIMITS.place),
    page: { type: ['string', 'number'] },
    chapter: text(LIMITS.place),
    paragraph: text(LIMITS.place),
  }
  // Who writes one of several documents is told to leave these out.
  const provenance: Record<string, JsonSchema> = envelope
    ? {}
    : {
        origin: choice('material', 'ai'),
        source: { type: ['object', 'null'], properties: { file, page, chapter, paragraph }, additionalProperties: false },
        annotation_origin: choice('ai'),
        translation_origin: choice('ai'),
        review_status: choice('pending'),
      }
  /** A record whose own fields an AI has to give, all of them. */
  const described = (own: Record<string, JsonSchema>, required: string[]) =>
    record({ ...own, ...provenance }, generated ? Object.keys(own) : required)

  const ipa = { ipa_uk: text(LIMITS.ipa), ipa_us: text(LIMITS.ipa) }
  const review_note = text(LIMITS.note)
  const excerpt = { sentence_en: text(LIMITS.sentence), sentence_zh: text(LIMITS.sentence), review_note }
  // With `generated` the second argument is ignored and all fields of the excerpt are required.
  // Origin, source and the like stay optional in either case, as they are not among a record's own
  // fields.
  const example = described(excerpt, ['sentence_en'])
  const phrase = described({ text: text(LIMITS.lemma), meaning_zh: text(LIMITS.meaning), ...excerpt }, ['text', 'meaning_zh'])
  const sense = described(
    {
      part_of_speech: text(LIMITS.partOfSpeech),
      meaning_zh: text(LIMITS.meaning),
      ...ipa,
      examples: list(example, LIMITS.examples),
      review_note,
    },
    ['meaning_zh'],
  )
  const entry = described(
    {
      lemma: text(LIMITS.lemma),
      display: text(LIMITS.lemma),
      lexical_type: choice('word', 'phrase'),
      ...ipa,
      forms_in_material: list(text(LIMITS.lemma), LIMITS.forms),
      senses: list(sense, LIMITS.senses, 1),
      phrases: list(phrase, LIMITS.phrases),
      review_note,
    },
    ['lemma', 'senses'],
  )
  // One of several documents may find nothing, so its list of entries can be empty. An ordinary
  // document needs at least one.
  const document: Record<string, JsonSchema> = {
    schema: choice(COMPLETE_VOCABULARY_SCHEMA),
    title: text(LIMITS.title),
    entries: list(entry, clampedItems(maxItems), envelope ? 0 : 1),
    ...(envelope && { exhausted: { type: 'boolean' } }),
  }
  // An envelope has to give all its top-level fields even when it is not generated, or nobody
  // could tell whether the material is exhausted.
  return record(document, generated || envelope ? Object.keys(document) : ['schema', 'entries'])
}

/** Where a value departs from its description. */
export function validateCompleteVocabularyShape(value: unknown, schema: JsonSchema, path = ''): CompleteVocabularyIssue[] {
  // The entry number stays 0, as the walk knows only paths; the place is told by `path`.
  const issue = (message: string, at = path) => ({ lineNumber: 0, entryNumber: 0, path: at, message, source: '' })
  // `typeof` says 'object' for null and for arrays, so these two are named first.
  const kind = value === null ? 'null' : Array.isArray(value) ? 'array' : typeof value
  const types = [schema.type].flat()
  // A value of the wrong type gets this one issue. Its length or fields would mean nothing, so the
  // walk stops here.
  if (!types.includes(kind)) return [issue(`此字段应为 ${types.join('/')} 类型`)]
  const found = schema.enum && !schema.enum.includes(value as string) ? [issue('字段值不符合词书格式')] : []
  if (typeof value === 'string' && value.length > (schema.maxLength ?? Number.POSITIVE_INFINITY))
    found.push(issue(`此字段最多 ${schema.maxLength} 个字符`))
  if (Array.isArray(value)) {
    // Where no maximum is given, the array's own length stands in, so the comparison can't fail.
    const { items, minItems = 0, maxItems = value.length } = schema
    if (value.length > maxItems || value.length < minItems) found.push(issue('数组数量不符合词书格式'))
    // Items are checked even when their number is wrong, so one run reports both.
    for (const [i, item] of value.entries()) if (items) found.push(...validateCompleteVocabularyShape(item, items, `${path}[${i}]`))
  } else if (kind === 'object') {
    const { properties = {}, required = [] } = schema
    const fields = value as Record<string, unknown>
    // At the root the path is empty, and the name stands alone: `schema`, not `.schema`.
    const at = (name: string) => (path ? `${path}.${name}` : name)
    for (const name of required) if (!Object.hasOwn(fields, name)) found.push(issue('缺少必需字段', at(name)))
    for (const [name, field] of Object.entries(fields)) {
      // Only own properties count. A field named `toString` would otherwise be found on the
      // prototype and taken for a described one.
      if (Object.hasOwn(properties, name)) found.push(...validateCompleteVocabularyShape(field, properties[name], at(name)))
      else found.push(issue('词书格式不包含此字段', at(name)))
    }
  }
  return found
}
