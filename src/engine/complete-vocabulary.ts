import type { COMPLETE_VOCABULARY_SCHEMA } from './items.ts'

/** Where in the learner's material something stands. */
export interface CompleteSource {
  file: string
  page: string
  chapter: string
  paragraph: string
}
interface Reviewed {
  review_status: 'pending'
  review_note: string
}
/** A sentence with its translation. */
export interface CompleteExample extends Reviewed {
  sentence_en: string
  sentence_zh: string
  /** Taken from the material, or added. */
  origin?: 'material' | 'ai'
  source?: CompleteSource | null
  translation_origin: 'ai'
}
/** A collocation; its sentence may be missing. */
export interface CompletePhrase extends CompleteExample {
  text: string
  meaning_zh: string
  annotation_origin: 'ai'
}
export interface CompleteSense extends Reviewed {
  part_of_speech: string
  meaning_zh: string
  ipa_uk: string
  ipa_us: string
  examples: CompleteExample[]
  annotation_origin: 'ai'
}
/** A headword with all there is to study of it. */
export interface CompleteEntry extends Reviewed {
  lemma: string
  display: string
  lexical_type: 'word' | 'phrase'
  ipa_uk: string
  ipa_us: string
  forms_in_material: string[]
  senses: CompleteSense[]
  phrases: CompletePhrase[]
  annotation_origin: 'ai'
}

/** A word book with everything there is to study of its entries. */
export interface CompleteVocabularyDocument {
  schema: typeof COMPLETE_VOCABULARY_SCHEMA
  title: string
  entries: CompleteEntry[]
}
