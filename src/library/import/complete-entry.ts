import type { CompleteEntry, CompleteExample, CompletePhrase, CompleteSense, CompleteSource } from '../../engine/complete-vocabulary.ts'
import { type Loose, textOf } from '../../engine/loose.ts'
import { normalizeVocabularyDisplay } from '../../engine/spelling.ts'
import { CHINESE, lexicalTypeOf, type VocabularyImportIssue } from './vocabulary-rows.ts'

export interface CompleteVocabularyIssue extends VocabularyImportIssue {
  /** From 1; 0 when it is about the document. */
  entryNumber: number
  /**
   * Such as `entries[0].senses[1].meaning_zh`; empty when the whole document is meant.
   */
  path: string
}

/** The greatest number of characters or items. */
export const LIMITS = {
  title: 120,
  lemma: 300,
  ipa: 200,
  forms: 100,
  senses: 30,
  phrases: 100,
  examples: 10,
  partOfSpeech: 80,
  meaning: 1000,
  sentence: 6000,
  note: 1000,
  page: 100,
  place: 300,
}

/**
 * Tab, line feed and carriage return are left out of the ranges, so text of several lines is
 * accepted.
 */
const CONTROL = /[\u0000-\u0008\u000b\u000c\u000e-\u001f]/
/** A word or phrase as dictionaries print it: a pavement café, more haste, less speed, a salary of £8,000, 100% sure. */
const PRINTED = /^[\p{Script=Latin}\p{Sc}\d][\p{Script=Latin}\p{Sc}\d.,!?%'’"“”\-–\s/&()…:;+]*$/u
/**
 * The pattern alone would accept 100%, which has no letter. At least one plain letter from a to z
 * is needed as well.
 */
const isPrinted = (text: string) => PRINTED.test(text) && /[a-z]/i.test(text)

/** Reads the fields of an entry or document and keeps what is wrong with them. */
export class FieldReader {
  readonly errors: CompleteVocabularyIssue[] = []
  readonly warnings: CompleteVocabularyIssue[] = []
  /**
   * The caller sets this before it reads each entry, and each issue copies the value of that
   * moment.
   */
  entryNumber = 0

  #issue(path: string, message: string): CompleteVocabularyIssue {
    return { lineNumber: 0, entryNumber: this.entryNumber, path, message, source: '' }
  }
  error(path: string, message: string) {
    this.errors.push(this.#issue(path, message))
  }
  warn(path: string, message: string) {
    this.warnings.push(this.#issue(path, message))
  }

  text(value: unknown, path: string, limit: number, required = false): string {
    // A missing optional field becomes an empty string. A missing required one goes on to the type
    // check and is reported there.
    if (!required && (value === null || value === undefined)) return ''
    if (typeof value !== 'string') {
      this.error(path, '此字段应为文本')
      return ''
    }
    const text = value.trim()
    // These checks don't exclude each other, so one field can be given several errors.
    if (required && !text) this.error(path, '此字段不能为空')
    if (text.length > limit) this.error(path, `此字段最多 ${limit} 个字符`)
    if (CONTROL.test(text)) this.error(path, '文本含不支持的控制字符')
    // Cut even after the error, so that later steps such as normalizing work on bounded text.
    return text.slice(0, limit)
  }

  record(value: unknown, path: string): Loose | null {
    if (typeof value === 'object' && value !== null && !Array.isArray(value)) return value as Loose
    this.error(path, '此项应为 JSON 对象')
    return null
  }

  /** The items that `read` makes something of. */
  list<T>(value: unknown, path: string, limit: number, read: (item: unknown, path: string) => T | null, required = false): T[] {
    if (!required && (value === null || value === undefined)) return []
    if (!Array.isArray(value)) {
      this.error(path, '此字段应为数组')
      return []
    }
    if (required && value.length === 0) this.error(path, '至少需要一个义项')
    // Of 31 senses the first 30 are still read. The document is refused anyway, but their own
    // errors are told in the same run.
    if (value.length > limit) this.error(path, `此数组最多 ${limit} 项`)
    const items = value.slice(0, limit).map((item, i) => read(item, `${path}[${i}]`))
    // `read` gives null for items that are blank or not usable. They are dropped after the paths
    // are made, so a path keeps the item's position in the input.
    return items.filter(item => item !== null)
  }
}

/**
 * Set whatever the input says, so an import can't bring along a review status of its own.
 */
const PENDING = { review_status: 'pending' } as const

/** The list without later copies. */
export function withoutCopies<T>(list: readonly T[]): T[] {
  const seen = new Set<string>()
  // The size on the left is read before `add` runs. A new item makes it grow, 0 < 1, and is kept;
  // a copy leaves it as it is, 1 < 1, and is dropped. Items are equal when their JSON is, which
  // includes the order of their keys.
  return list.filter(item => seen.size < seen.add(JSON.stringify(item)).size)
}

function readSource(reader: FieldReader, value: unknown, path: string, origin: unknown): CompleteSource | null {
  // An explicit null is a valid way to say that there is no source. A missing field doesn't get
  // here, as the caller leaves it out.
  if (value === null) return null
  // Content from an AI has no place in the material, so a source given for it is dropped with a
  // warning and the import can go on.
  if (origin === 'ai') {
    reader.warn(path, 'AI 补充内容的材料出处已移除')
    return null
  }
  const source = reader.record(value, path)
  if (!source) return null
  // A page may be a number, and 12 becomes '12'. Other values go on unchanged, and `text` refuses
  // those that are not strings.
  const page = Number.isFinite(source.page) ? String(source.page) : source.page
  return {
    file: reader.text(source.file, `${path}.file`, LIMITS.place),
    page: reader.text(page, `${path}.page`, LIMITS.page),
    chapter: reader.text(source.chapter, `${path}.chapter`, LIMITS.place),
    paragraph: reader.text(source.paragraph, `${path}.paragraph`, LIMITS.place),
  }
}

/**
 * Serves examples and phrases alike. An example must have its English sentence; a phrase may do
 * without, and then no translation is missed either.
 */
function readExample(reader: FieldReader, fields: Loose, path: string, needsSentence: boolean): CompleteExample {
  const { origin } = fields
  const known = origin === 'material' || origin === 'ai'
  // An empty or missing origin is accepted and the field is left out of the result. Another value,
  // such as 'book', is an error.
  if (origin && !known) reader.error(`${path}.origin`, '内容类型无效')
  const example: CompleteExample = {
    sentence_en: reader.text(fields.sentence_en, `${path}.sentence_en`, LIMITS.sentence, needsSentence),
    sentence_zh: reader.text(fields.sentence_zh, `${path}.sentence_zh`, LIMITS.sentence),
    ...(known && { origin }),
    ...(fields.source !== undefined && { source: readSource(reader, fields.source, `${path}.source`, origin) }),
    translation_origin: 'ai',
    ...PENDING,
    review_note: reader.text(fields.review_note, `${path}.review_note`, LIMITS.note),
  }
  if (example.sentence_en && !example.sentence_zh) reader.warn(`${path}.sentence_zh`, '缺少中文翻译')
  return example
}

/** Who finds no example leaves the fields of one empty, as our prompt says. */
const isLeftEmpty = (fields: Loose, first: string) =>
  first in fields && [fields.text, fields.meaning_zh, fields.sentence_en, fields.sentence_zh].every(text => !textOf(text))

function readPhrase(reader: FieldReader, value: unknown, path: string): CompletePhrase | null {
  const fields = reader.record(value, path)
  // A phrase whose `text` key is there but whose texts are all blank is skipped in silence. One
  // without the key is read on and reported as incomplete.
  if (!fields || isLeftEmpty(fields, 'text')) return null
  return {
    ...readExample(reader, fields, path, false),
    text: reader.text(fields.text, `${path}.text`, LIMITS.lemma, true),
    meaning_zh: reader.text(fields.meaning_zh, `${path}.meaning_zh`, LIMITS.meaning, true),
    annotation_origin: 'ai',
  }
}

function readSense(reader: FieldReader, value: unknown, path: string): CompleteSense | null {
  const fields = reader.record(value, path)
  if (!fields) return null
  const meaning_zh = reader.text(fields.meaning_zh, `${path}.meaning_zh`, LIMITS.meaning, true)
  // An empty meaning has been reported by `text` already, so it is not tested for Chinese as well.
  if (meaning_zh && !CHINESE.test(meaning_zh)) reader.error(`${path}.meaning_zh`, '需要中文释义')
  const part_of_speech = reader.text(fields.part_of_speech, `${path}.part_of_speech`, LIMITS.partOfSpeech)
  if (!part_of_speech) reader.warn(`${path}.part_of_speech`, '缺少词性标注，导入后待核验')
  return {
    part_of_speech,
    meaning_zh,
    ipa_uk: reader.text(fields.ipa_uk, `${path}.ipa_uk`, LIMITS.ipa),
    ipa_us: reader.text(fields.ipa_us, `${path}.ipa_us`, LIMITS.ipa),
    examples: reader.list(fields.examples, `${path}.examples`, LIMITS.examples, (item, at) => {
      const example = reader.record(item, at)
      return example && !isLeftEmpty(example, 'sentence_en') ? readExample(reader, example, at, true) : null
    }),
    annotation_origin: 'ai',
    ...PENDING,
    review_note: reader.text(fields.review_note, `${path}.review_note`, LIMITS.note),
  }
}

/** Senses that say the same become one, with all their examples. */
export function mergeSenses(senses: readonly CompleteSense[]): CompleteSense[] {
  const merged = new Map<string, CompleteSense>()
  for (const sense of senses) {
    // Examples are left out of the key, since they are what gets joined. Pronunciation and note
    // are in it, so senses that differ in these stay apart.
    const key = JSON.stringify([sense.part_of_speech, sense.meaning_zh, sense.ipa_uk, sense.ipa_us, sense.review_note])
    const first = merged.get(key)
    // Setting a key again keeps its first position in the map, so senses stay in the order of
    // first appearance. Joined examples can exceed their limit, which the document parser checks
    // afterwards.
    merged.set(key, { ...sense, examples: withoutCopies([...(first?.examples ?? []), ...sense.examples]) })
  }
  return [...merged.values()]
}

/** What the learner is asked for: a line for each sense. */
export const completeVocabularyMeaning = ({ senses }: Pick<CompleteEntry, 'senses'>): string =>
  senses.map(({ part_of_speech, meaning_zh }) => `${part_of_speech} ${meaning_zh}`.trim()).join('\n')

export const MEANING_TOO_LONG = '合并后的学习释义超过 1000 个字符，请精简后导入'

/** An entry in its one form, or null; what is wrong with it is told to the reader. */
export function normalizeCompleteVocabularyEntry(value: unknown, path: string, reader: FieldReader): CompleteEntry | null {
  const fields = reader.record(value, path)
  if (!fields) return null
  const lemma = normalizeVocabularyDisplay(reader.text(fields.lemma, `${path}.lemma`, LIMITS.lemma, true))
  // Without a display form the lemma is used. An empty string is not replaced, and is refused as a
  // required field.
  const display = normalizeVocabularyDisplay(reader.text(fields.display ?? lemma, `${path}.display`, LIMITS.lemma, true))
  if (!isPrinted(lemma)) reader.error(`${path}.lemma`, '英文词或词组格式不正确')
  if (!isPrinted(display)) reader.error(`${path}.display`, '英文词或词组格式不正确')
  // A type that is given wins over the one derived from the lemma. After an invalid one the entry
  // is built as a word, but the error stands.
  const type = fields.lexical_type ?? lexicalTypeOf(lemma)
  if (type !== 'word' && type !== 'phrase') reader.error(`${path}.lexical_type`, '词条类型只允许 word 或 phrase')
  const senses = reader.list(fields.senses, `${path}.senses`, LIMITS.senses, (item, at) => readSense(reader, item, at), true)
  // In the list of forms an empty string is dropped, while one of nothing but spaces is an error.
  // Equal forms are kept once, compared after trimming.
  const entry: CompleteEntry = {
    lemma,
    display,
    lexical_type: type === 'phrase' ? 'phrase' : 'word',
    ipa_uk: reader.text(fields.ipa_uk, `${path}.ipa_uk`, LIMITS.ipa),
    ipa_us: reader.text(fields.ipa_us, `${path}.ipa_us`, LIMITS.ipa),
    forms_in_material: [
      ...new Set(
        reader.list(fields.forms_in_material, `${path}.forms_in_material`, LIMITS.forms, (item, at) =>
          item === '' ? null : reader.text(item, at, LIMITS.lemma, true),
        ),
      ),
    ],
    senses: mergeSenses(senses),
    phrases: withoutCopies(reader.list(fields.phrases, `${path}.phrases`, LIMITS.phrases, (item, at) => readPhrase(reader, item, at))),
    annotation_origin: 'ai',
    ...PENDING,
    review_note: reader.text(fields.review_note, `${path}.review_note`, LIMITS.note),
  }
  // One pronunciation, British or American, on the entry or on any sense, is enough to avoid the
  // warning.
  if (![entry, ...senses].some(({ ipa_uk, ipa_us }) => ipa_uk || ipa_us)) reader.warn(path, '缺少音标，导入后待核验')
  // The limit is for all senses together, with parts of speech and line breaks: a meaning of 999
  // characters after 'v. ' makes 1002 and is refused.
  if (completeVocabularyMeaning(entry).length > LIMITS.meaning) reader.error(`${path}.senses`, MEANING_TOO_LONG)
  return entry
}
