/*
 * Turns source tables into raw word book documents, checks documents, and fills their gaps with
 * sounds, examples and phrases. A table becomes entries through column positions that the source
 * reference gives or the headings suggest; that result is unchecked until parseDocument has read
 * it. Enrichment takes a document that was read already, adds to it by position in the list of
 * matches, and reads it once more, so what callers get has passed the parser. Faults come out as
 * AppError with a code and, for a bad document, the paths to mend.
 */
import { getLearningItemsByIds, getWordStudyDetails } from '../../../cloud/content.ts'
import { AppError } from '../../../cloud/errors.ts'
import type { CompleteEntry, CompleteVocabularyDocument } from '../../../engine/complete-vocabulary.ts'
import { COMPLETE_VOCABULARY_SCHEMA } from '../../../engine/items.ts'
import { isRecord } from '../../../engine/loose.ts'
import { parseCompleteVocabularyJson } from '../../../library/import/complete-document.ts'
import type { CompleteVocabularyIssue } from '../../../library/import/complete-entry.ts'
import { lookupLocalPhonetics } from '../../../library/import/material-reader.ts'
import { CHINESE, lexicalTypeOf, type VocabularyMatch } from '../../../library/import/vocabulary-rows.ts'
import { readSource, type SourceTable } from '../content/builtin.ts'
import { posKey } from '../keys.ts'
import type { SourceRef } from '../schema.ts'
import { run, type ToolContext } from '../tool.ts'

/** The documents of full word books: made of what the application has, and filled up from the dictionary. */

type Parsed = ReturnType<typeof parseCompleteVocabularyJson> & { document: CompleteVocabularyDocument }

/** As much of what is wrong as a model can mend at once. */
export const issueFields = (issues: readonly CompleteVocabularyIssue[]) =>
  issues.slice(0, 20).map(({ path, message }) => ({ path, message }))

/** Reads a document, or tells what is wrong with it. Whoever doesn't name its form means ours. */
export function parseDocument(document: unknown, options: Parameters<typeof parseCompleteVocabularyJson>[1] = {}): Parsed {
  // The schema stands before the spread, so one that the document names itself wins over ours.
  // What isn't a record goes to the parser unchanged, which then judges it.
  const parsed = parseCompleteVocabularyJson(isRecord(document) ? { schema: COMPLETE_VOCABULARY_SCHEMA, ...document } : document, options)
  if (parsed.document) return parsed as Parsed
  const fields = issueFields(parsed.errors)
  const message = fields
    .slice(0, 4)
    .map(issue => `${issue.path}：${issue.message}`)
    .join('；')
  // The message quotes at most four faults, while the details carry up to twenty.
  throw new AppError(message || '完整词条格式无效', { code: 'INVALID_DOCUMENT', details: { fields } })
}

// From a table

const ENGLISH = ['原形', '单词', '英文', '词', '名称']
const isMeaning = (name: string) => /释义|中文|词义|意思/.test(name)
const isForm = (name: string) => /过去|分词|词形|复数|比较级|最高级/.test(name)

/** Some tables have two lists side by side, under the same names. */
function sideBySide({ columns = [], rows = [] }: SourceTable['sections'][number]) {
  // The search starts at 1 to find the first heading a second time: 单词, 释义, 单词, 释义 gives a width
  // of 2. Without a repetition, or without columns, the result is -1 and the table stays as it is.
  const width = columns.indexOf(columns[0], 1)
  if (width < 0) return { columns, rows }
  // The halves alternate, left and right of row one, then of row two, so the entries follow the
  // rows and not one list after the other. Halves with nothing in them, as where the right list is
  // shorter, are dropped below.
  const halves = rows.flatMap(row => [row.slice(0, width), row.slice(width)])
  return { columns: columns.slice(0, width), rows: halves.filter(row => row.some(Boolean)) }
}

function entriesOf(section: SourceTable['sections'][number], ref: SourceRef) {
  const { columns, rows } = sideBySide(section)
  const named = columns.findIndex(name => ENGLISH.includes(name))
  // A column given in the reference wins over the headings. Where no heading is known, -1 becomes
  // 0, the first column.
  const lemmaAt = ref.lemmaColumn ?? Math.max(0, named)
  const meant = columns.findIndex(isMeaning)
  // Without a heading for the meaning, the last column is taken: of 单词, 音标, 备注 that is column 2.
  const meaningAt = ref.meaningColumn ?? (meant < 0 ? columns.length - 1 : meant)
  const formsAt = ref.formColumns ?? columns.flatMap((name, at) => (isForm(name) && at !== lemmaAt ? at : []))
  // One heading for a past form makes the whole table one of verbs, and each of its entries gets
  // “v.”.
  const isVerb = columns.some(name => /过去式|过去分词/.test(name))
  return rows.map(row => {
    const cell = (at: number) => (row[at] ?? '').normalize('NFKC').trim()
    const printed = cell(lemmaAt)
    // NFKC has turned full-width brackets into plain ones by now, so one pattern is enough.
    // “colour (color)” gives the lemma “colour”, and the printed text is kept among
    // forms_in_material.
    const lemma = printed.replace(/\s*\([^()]*\)$/, '')
    const meaning_zh = (row[meaningAt] ?? '').trim()
    // One row without a lemma or a Chinese meaning stops the whole source, because a wrong column
    // would spoil the other rows too.
    if (!lemma || !CHINESE.test(meaning_zh)) throw new AppError('附录缺少英文或释义，请明确表格列', { code: 'SOURCE_COLUMNS_REQUIRED' })
    const forms = formsAt.map(cell).filter(Boolean)
    // The Set drops forms that are printed twice. The note keeps the form columns with their
    // headings, blank cells included.
    return {
      lemma,
      display: ref.displayFormat === 'with_forms' && forms.length ? [lemma, ...forms].join(' / ') : lemma,
      lexical_type: lexicalTypeOf(lemma),
      forms_in_material: [...new Set([...(printed === lemma ? [] : [printed]), ...forms])],
      senses: [{ part_of_speech: isVerb ? 'v.' : '', meaning_zh }],
      review_note: formsAt.map(at => `${columns[at] ?? ''}：${cell(at)}`).join('；'),
    }
  })
}

/**
 * Both the page that is taken when only an offset is given and the most that one document may
 * hold.
 */
const MOST_ENTRIES = 1000

/** A source that the application has, as a document that is still to be read. Nothing of it is left out without a word. */
export async function appendixDocument(context: ToolContext, ref: SourceRef, title: string) {
  const source = await readSource(context, ref)
  let entries = source.sections.flatMap(section => (section.rows?.length ? entriesOf(section, ref) : []))
  // Counted before the cut, so that the size error tells how much there is to divide.
  const itemCount = entries.length
  const { offset = 0, limit = MOST_ENTRIES } = ref
  // Of wrong answers only that part was read.
  const cut = ref.kind !== 'error_history' && (ref.offset !== undefined || ref.limit !== undefined)
  // An offset of 1000 without a limit takes entries 1000 to 1999, counted from 0.
  if (cut) entries = entries.slice(offset, offset + limit)
  if (!entries.length) throw new AppError('当前资料还没有可用词条', { code: 'CONTENT_NOT_FOUND' })
  // Reached by a large source without offset and limit, and also by a limit above 1000.
  if (entries.length > MOST_ENTRIES) {
    const message = '资料须分成每份1至1000条的词书，不能截断导入；可明确用sourceRef.offset/limit分册'
    throw new AppError(message, { code: 'SOURCE_SIZE_LIMIT', details: { itemCount } })
  }
  return { schema: COMPLETE_VOCABULARY_SCHEMA, title: title || source.title, entries }
}

// From the dictionary

interface Additions {
  includeExamples?: boolean
  includePhrases?: boolean
}

/**
 * Rows keep their order within a word, which decides what the limits below let through. Missing
 * rows give an empty map.
 */
function byWord<Row extends { word_id: string }>(rows: readonly Row[] = []): ReadonlyMap<string, Row[]> {
  const found = new Map<string, Row[]>()
  for (const row of rows) {
    const own = found.get(row.word_id)
    if (own) own.push(row)
    else found.set(row.word_id, [row])
  }
  return found
}

/**
 * Counted for each sense, while the limit on phrases is for the whole word.
 */
const EXAMPLES_ADDED = 3
const PHRASES_ADDED = 20

/** Adds what the dictionary knows of the entries, where they say nothing themselves. `matches` are in the order of the entries. */
export async function enrichDocument(
  context: ToolContext,
  { document }: Parsed,
  matches: readonly Pick<VocabularyMatch, 'matchedWordId'>[],
  { includeExamples = true, includePhrases = true }: Additions = {},
): Promise<Parsed> {
  // The device comes first, so its sounds go before those of the service, which fill only what is
  // still blank.
  const entries = await Promise.all(document.entries.map(entry => withSound(context, entry)))
  const ids = [...new Set(matches.flatMap(({ matchedWordId }) => matchedWordId ?? []))]
  // Nothing to ask the service for, but the entries may have new sounds, so they are read again
  // all the same.
  if (!ids.length) return parseDocument({ ...document, entries })
  const [{ words }, details] = await run(context, () =>
    Promise.all([getLearningItemsByIds(ids, []), includeExamples || includePhrases ? getWordStudyDetails(ids) : null]),
  )
  const wordOf = new Map(words.map(word => [word.word_id, word]))
  // Parts of speech are compared as posKey gives them, here and in the filter below.
  const partOf = new Map(details?.senses.map(sense => [sense.id, posKey(sense.part_of_speech)]))
  const examplesOf = byWord(includeExamples ? details?.examples : [])
  const phrasesOf = byWord(includePhrases ? details?.phrases : [])

  // Position i ties an entry to its match; a list in another order would give words the content of
  // others.
  const filled = entries.map((entry, i) => {
    const word = wordOf.get(matches[i]?.matchedWordId ?? '')
    if (!word) return entry
    const examples = examplesOf.get(word.word_id) ?? []
    // An example is left out only if its sense is known to be of another part of speech. For “v.”
    // one of a noun sense goes, and one without a known sense stays. Two verb senses get the same
    // examples.
    const fitting = (part: string) =>
      examples
        .filter(({ sense_id }) => !part || !partOf.has(sense_id ?? '') || partOf.get(sense_id!) === posKey(part))
        .slice(0, EXAMPLES_ADDED)
        .flatMap(({ sentence: { sentence_en, sentence_zh } }) => (sentence_en ? { sentence_en, sentence_zh } : []))
    const phrases = (phrasesOf.get(word.word_id) ?? [])
      .slice(0, PHRASES_ADDED)
      .flatMap(({ display, meaning_zh }) => (display && meaning_zh ? { text: display, meaning_zh } : []))
    // What the entry says itself wins. Examples are filled in sense by sense, but phrases only if
    // the entry has none.
    return {
      ...entry,
      ipa_uk: entry.ipa_uk || word.ipa_uk,
      ipa_us: entry.ipa_us || word.ipa_us,
      senses: entry.senses.map(sense => (sense.examples.length ? sense : { ...sense, examples: fitting(sense.part_of_speech) })),
      phrases: entry.phrases.length ? entry.phrases : phrases,
    }
  })
  return parseDocument({ ...document, entries: filled })
}

/** The entry with the sound that the device knows. */
async function withSound(context: ToolContext, entry: CompleteEntry): Promise<CompleteEntry> {
  if (entry.lexical_type === 'phrase' || (entry.ipa_uk && entry.ipa_us)) return entry
  // A failed lookup counts as no sound, so it can't stop the whole document.
  const sound = await run(context, () => lookupLocalPhonetics(entry.lemma).catch(() => null))
  return { ...entry, ipa_uk: entry.ipa_uk || (sound?.ipaUk ?? ''), ipa_us: entry.ipa_us || (sound?.ipaUs ?? '') }
}
