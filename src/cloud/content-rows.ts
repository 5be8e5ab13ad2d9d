/** Rows of the official content, in the form of `rows.ts`. */

const text = null as string | null
const number = null as number | null
const json = null as Record<string, unknown> | null

export const wordbook = {
  id: '',
  code: '',
  name: '',
  source_name: text,
  source_version: text,
  source_file_sha256: text,
  source_count: 0,
  unique_count: 0,
  sort_order: 0,
  is_active: true,
  content_license_status: text,
  metadata: json,
}
export type WordbookRow = typeof wordbook

export const phraseBook = {
  id: '',
  code: '',
  name: '',
  exam: text,
  level: text,
  source_count: 0,
  sort_order: 0,
  source_file: text,
  is_active: true,
  learning_strategy: text,
}
export type PhraseBookRow = typeof phraseBook

/** A book's word in the order of its source. */
export const wordbookItem = {
  wordbook_code: '',
  word_id: '',
  word_key: '',
  lemma: '',
  normalized_lemma: '',
  lexical_type: text,
  raw_word: '',
  raw_meaning: '',
  source_order: 0,
  ipa_us: text,
  ipa_uk: text,
}
export type WordbookItemRow = typeof wordbookItem

/** A book's word in the order in which it is studied. */
export const wordbookSequenceItem = {
  wordbook_code: '',
  sequence_order: 0,
  source_order: 0,
  word_id: '',
  word_key: '',
  lemma: '',
  raw_word: '',
  raw_meaning: '',
  ipa_us: text,
  ipa_uk: text,
}
export type WordbookSequenceItemRow = typeof wordbookSequenceItem
export type WordbookEntryRow = WordbookItemRow | WordbookSequenceItemRow

export const phraseItem = {
  phrase_book_id: '',
  book_code: '',
  book_name: '',
  book_exam: text,
  book_level: text,
  sequence: 0,
  phrase_id: '',
  phrase_key: '',
  display: '',
  normalized: '',
  meaning_zh: '',
  source_page: text,
  example_en: '',
  example_zh: '',
}
export type PhraseItemRow = typeof phraseItem

export const word = { id: '', lemma: '', normalized_lemma: '', lexical_type: text }
export type WordRow = typeof word

export const wordbookEntry = {
  word_id: '',
  wordbook_id: '',
  book_code: '',
  raw_word: '',
  raw_meaning: '',
  source_order: 0,
  is_primary: false,
}

/** An official word with its primary book entry. */
export type LearningWordRow = Omit<typeof wordbookEntry, 'is_primary'> &
  Omit<WordRow, 'id'> & { ipa_us?: string | null; ipa_uk?: string | null }

export const pronunciation = {
  word_id: '',
  accent: '',
  ipa: '',
  part_of_speech: text,
  variant_no: 0,
  is_primary: false,
  source: text,
  source_version: text,
  source_license: text,
  confidence: number,
  verified: false,
}
export type PronunciationRow = typeof pronunciation

export interface ContentVersionRow {
  content_key: string
  content_version: string
  updated_at: string
}

export const wordPhrase = {
  word_id: '',
  phrase_id: '',
  display: '',
  meaning_zh: '',
  role: '',
  book_names: [] as string[],
  role_rank: 0,
  book_exam: text,
  book_level: text,
  core_rank: 0,
  book_sort_order: 0,
  item_sequence: 0,
}
export const inflection = {
  word_id: '',
  pos: '',
  form_type: '',
  form_text: '',
  rule_type: text,
  is_irregular: false,
  source: text,
  confidence: 0,
}
export const derivation = {
  source_word_id: '',
  target_word_id: text,
  target_word: '',
  target_pos: '',
  meaning_zh: '',
  relation_type: '',
}
export const family = { word_id: '', related_word_id: text, related_word: '', relation_type: '', meaning_zh: '' }
export const sense = { id: '', sense_key: '', word_id: '', part_of_speech: '', meaning_zh: '', core_rank: 0 }
export const example = {
  word_id: '',
  example_key: '',
  example_rank: 0,
  target_form: text,
  meaning_focus: text,
  common_collocation: text,
  sense_id: text,
}
export type ExampleRow = typeof example & {
  sentence: {
    sentence_en: string
    sentence_zh: string
    source: { exam_scope: string; display_name: string | null; source_authority: string | null }
  }
}

/** What the detail card shows about a set of words. */
export interface WordStudyDetails {
  phrases: (typeof wordPhrase)[]
  inflections: (typeof inflection)[]
  derivations: (typeof derivation)[]
  families: (typeof family)[]
  examples: ExampleRow[]
  senses: (typeof sense)[]
}

/** An entry of a user's word book that no official word matches. */
export interface UnmatchedItemRow {
  user_entry_id: string
  user_wordbook_id: string | null
  revision_id: string | null
  input_text: string
  display_text: string
  meaning_zh: string
  [field: string]: unknown
}

/** An entry that the dictionary search found. */
export interface DictionaryRow {
  result_key: string
  content_type: 'word' | 'phrase'
  word_id: string | null
  phrase_id: string | null
  target_key: string
  display_text: string
  meaning_zh: string
  ipa_us: string
  ipa_uk: string
  source_label: string
  /** Better the lower it is. */
  match_score: number
}
