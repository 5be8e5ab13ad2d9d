import type { CompleteEntry } from '../../engine/complete-vocabulary.ts'
import type { WordDetailRecord } from '../../learning/word-details.ts'
import { beyondTaught } from './taught-phrases.ts'

/** What the tabs of the word card list, in the order in which it is shown. */
export interface DetailRows {
  phrases: { text: string; meaning: string; books?: string; english?: string; chinese?: string }[]
  /** Each kind of form with its forms. */
  inflections: { label: string; forms: string[] }[]
  derivatives: { word: string; pos: string; meaning: string }[]
}

/** An exam's name as it is compared: content names the same one in several ways. */
export function examKey(exam: unknown): string {
  const key = String(exam ?? '')
    .toLowerCase()
    .replace(/[^a-z0-9]/g, '')
  return key === 'postgrad' ? 'kaoyan' : key
}

const collator = new Intl.Collator('en')
const compare = (a: string | number, b: string | number) =>
  typeof a === 'number' && typeof b === 'number' ? a - b : collator.compare(String(a), String(b))

/** Sorts rows by their keys, the first of which matters most. */
export function sortedBy<Row>(rows: readonly Row[], keysOf: (row: Row) => (string | number)[]): Row[] {
  return rows
    .map(row => ({ row, keys: keysOf(row) }))
    .sort((a, b) => a.keys.map((key, i) => compare(key, b.keys[i])).find(order => order !== 0) ?? 0)
    .map(({ row }) => row)
}

/** Lets the first row of each key pass. Rows without one don't. */
function once<Row>(keyOf: (row: Row) => string) {
  const seen = new Set<string>()
  return (row: Row) => {
    const key = keyOf(row)
    return key !== '' && !seen.has(key) && Boolean(seen.add(key))
  }
}

const FORMS: Record<string, string> = {
  third_person_singular: '第三人称单数',
  present_participle: '现在分词/动名词',
  past: '过去式',
  past_participle: '过去分词',
  plural: '复数',
  comparative: '比较级',
  superlative: '最高级',
  special_form: '特殊形式',
}
const PARTS_OF_SPEECH = ['noun', 'verb', 'adjective', 'adjective_satellite', 'adverb']
const rankIn = (order: readonly string[], name: string) => (order.includes(name) ? order.indexOf(name) : order.length)

/**
 * `exam`: that of the word's book; its phrases come before those of others. `entry`: what a learner's own book says, which comes first.
 * `taught`: the meaning that the book teaches, where phrases with others would only confuse.
 */
export function itemStudyDetailRows(record: WordDetailRecord | undefined, exam = '', entry?: CompleteEntry, taught = ''): DetailRows {
  const rows: DetailRows = record
    ? { phrases: phrasesOf(record, examKey(exam), taught), inflections: inflectionsOf(record), derivatives: derivativesOf(record) }
    : { phrases: [], inflections: [], derivatives: [] }
  if (!entry) return rows
  const { phrases, review_note, forms_in_material: forms } = entry
  const own = phrases.map(({ text, meaning_zh: meaning, sentence_en: english, sentence_zh: chinese }) => ({
    text,
    meaning,
    english,
    chinese,
  }))
  const inflections = [notedInflections(review_note), rows.inflections, forms.length > 0 ? [{ label: '词形变化', forms }] : []]
  return { ...rows, phrases: own.length > 0 ? own : rows.phrases, inflections: inflections.find(({ length }) => length > 0) ?? [] }
}

const NOTED = /^(过去式|过去分词|第三人称单数|现在分词(?:\/动名词)?|复数|比较级|最高级|原形|词形|特殊形式)\s*[:：]\s*(.+)$/

/** The forms that the note on an entry lists, as in "过去式：went；过去分词：gone". */
function notedInflections(note: string): DetailRows['inflections'] {
  const groups = new Map<string, string[]>()
  for (const part of note.split(/[；;\r\n]+/)) {
    const [, label, text] = NOTED.exec(part.trim()) ?? []
    if (label) groups.set(label, [...(groups.get(label) ?? []), ...text.split(/[、/／]+/).map(form => form.trim())])
  }
  return [...groups].map(([label, forms]) => ({ label, forms: [...new Set(forms.filter(Boolean))] }))
}

/** The words of a phrase, whoever or whatever may follow them: “differ from sth” is the “differ from” of a phrase book. */
const wordsOf = ({ display }: { display: string }) =>
  display
    .toLowerCase()
    .replace(/(?:\s+(?:sb|sth)\b|\s*…|[.!?])+$/, '')
    .trim()

const phrasesOf = (record: WordDetailRecord, exam: string, taught: string) => {
  const isBeyond = taught ? beyondTaught(taught, record) : () => false
  const phrases = sortedBy(
    record.phrases.filter(row => !isBeyond(row.meaning_zh)),
    row => [
      row.role_rank,
      exam && examKey(row.book_exam) === exam ? 0 : 1,
      row.core_rank,
      row.book_sort_order,
      row.item_sequence,
      row.display,
    ],
  )
  const inBooks = new Set(phrases.filter(({ book_names }) => book_names.length > 0).map(wordsOf))
  return phrases
    .filter(row => row.book_names.length > 0 || !inBooks.has(wordsOf(row)))
    .filter(once(wordsOf))
    .map(({ display, meaning_zh, book_names }) => ({ text: display, meaning: meaning_zh, books: book_names.join(' · ') }))
}

function inflectionsOf({ inflections }: WordDetailRecord) {
  // Everybody knows how to put an s to a noun.
  const telling = inflections.filter(
    row => row.form_text.trim() && (row.form_type !== 'plural' || row.rule_type !== 'deterministic_rule' || row.is_irregular),
  )
  const groups = new Map<string, Set<string>>()
  const order = Object.keys(FORMS)
  for (const row of sortedBy(telling, ({ form_type, pos, form_text }) => [
    rankIn(order, form_type),
    rankIn(PARTS_OF_SPEECH, pos),
    form_text,
  ])) {
    const label = FORMS[row.form_type] ?? (row.form_type || FORMS.special_form)
    groups.set(label, (groups.get(label) ?? new Set()).add(row.form_text))
  }
  return [...groups].map(([label, forms]) => ({ label, forms: [...forms] }))
}

function derivativesOf({ derivations, families }: WordDetailRecord) {
  const derived = sortedBy(derivations, row => [rankIn(PARTS_OF_SPEECH, row.target_pos), row.target_word])
    .map(row => ({
      id: row.target_word_id || row.target_word,
      word: row.target_word.trim(),
      pos: row.target_pos,
      meaning: row.meaning_zh.trim(),
    }))
    .filter(row => row.word && row.meaning)
  const related = families.map(row => ({
    id: row.related_word_id || row.related_word,
    word: row.related_word.trim(),
    pos: '',
    meaning: row.meaning_zh,
  }))
  const rows = [...derived, ...related.filter(row => row.word)].filter(once(row => row.id))
  return sortedBy(rows, row => [rankIn(PARTS_OF_SPEECH, row.pos), row.word]).map(({ word, pos, meaning }) => ({ word, pos, meaning }))
}
