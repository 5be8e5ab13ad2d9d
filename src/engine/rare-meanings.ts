import { fieldOf } from './items.ts'
import { LOOKUP_SENSES, RARE_MEANINGS } from './rare-meanings-data.ts'

/** Parts of speech as word lists abbreviate them; a longer one stands before a shorter one that begins it. */
export const PART_OF_SPEECH = 'vlink|modal|usage|abbr|prep|pron|conj|suff|pref|adj|adv|aux|det|num|ord|art|int|idm|vi|vt|n|v'

export interface RareSense {
  /** Full names joined by `+`: `noun+verb`. */
  part_of_speech: string
  /** As displayed: `v. n.` */
  pos_label: string
  /** Glosses separated by `，`. */
  meaning: string
  /** Ordinary glosses that this sense stands in for. */
  replaces?: readonly string[]
}
export interface RareWord {
  rare: readonly RareSense[]
  /** Keys of the word's detail senses that the rare ones supersede. */
  ignored_sense_keys?: readonly string[]
}
/** Words that carry a rarer sense which exams ask for, by lower-case lemma. */
export type RareMeanings = Readonly<Record<string, RareWord>>
/** Part of speech and meaning of every sense of a word, by lower-case lemma. */
export type LookupSenses = Readonly<Record<string, readonly (readonly [partOfSpeech: string, meaning: string])[]>>

const LABEL = new RegExp(`^(?:(?:${PART_OF_SPEECH})\\.\\s*(?:[/+]\\s*)?)+`, 'i')
const ABBREVIATION = new RegExp(PART_OF_SPEECH, 'gi')
const MARKER = /^僻\s*[:：]\s*/
const NAMES: Record<string, string> = {
  n: 'noun',
  v: 'verb',
  vi: 'verb',
  vt: 'verb',
  vlink: 'verb',
  adj: 'adjective',
  adv: 'adverb',
  prep: 'preposition',
  pron: 'pronoun',
  conj: 'conjunction',
  det: 'determiner',
  num: 'numeral',
  int: 'interjection',
  abbr: 'abbreviation',
}
const LABELS: Record<string, string> = {
  noun: 'n.',
  verb: 'v.',
  linking_verb: 'vlink.',
  adjective: 'adj.',
  adverb: 'adv.',
  preposition: 'prep.',
  pronoun: 'pron.',
  conjunction: 'conj.',
  determiner: 'det.',
  numeral: 'num.',
  interjection: 'int.',
  abbreviation: 'abbr.',
}

/** Splits a meaning into its glosses; what stands in brackets stays together. */
function glossesOf(text: string): string[] {
  const glosses = ['']
  let depth = 0
  for (const character of text) {
    if ('（([【'.includes(character)) depth += 1
    else if ('）)]】'.includes(character)) depth = Math.max(0, depth - 1)
    if (depth === 0 && '；;，,、'.includes(character)) glosses.push('')
    else glosses[glosses.length - 1] += character
  }
  return glosses.map(gloss => gloss.trim()).filter(Boolean)
}

const keyOfGloss = (gloss: string) =>
  gloss
    .normalize('NFKC')
    .toLowerCase()
    .replace(/[\s\p{P}\p{S}]/gu, '')

const typesOfLabel = (label: string) => [...new Set((label.toLowerCase().match(ABBREVIATION) ?? []).map(name => NAMES[name] ?? name))]

/** Merges the rare senses of a word list into meanings. `lookupSenses` are the whole meanings that a dictionary lookup shows. */
export function create(words: RareMeanings, lookupSenses: LookupSenses = {}) {
  const projections = new Map<string, string>()

  /** The item's row; user entries, phrases and books shown verbatim keep their own wording. */
  function rowOf(item: unknown): RareWord | undefined {
    if (typeof item !== 'object' || item === null) return undefined
    const record = item as Record<string, unknown>
    const local = record.local_item as Record<string, unknown> | null | undefined
    if (fieldOf(record, ['userEntryId', 'user_entry_id', 'userWordbookId', 'completeEntry', 'userMeaningZh', 'sourceMeaningOnly']))
      return undefined
    if (local?.userWordbookId || local?.sourceMeaningOnly || String(record.result_key ?? '').startsWith('user:')) return undefined
    for (const name of ['contentType', 'content_type', 'entityType']) if (record[name] && record[name] !== 'word') return undefined
    const word = fieldOf(record, [
      'normalizedLemma',
      'normalized_lemma',
      'wordKey',
      'word_key',
      'word',
      'lemma',
      'raw_word',
      'display_text',
    ])
    const key = String(word ?? '')
      .trim()
      .toLowerCase()
    return Object.hasOwn(words, key) ? words[key] : undefined
  }

  const has = (item: unknown): boolean => rowOf(item) !== undefined

  /** The rare senses first, then what the sources say besides them, each gloss once for a part of speech. */
  function merge(item: unknown, sources: string | readonly string[]): string {
    const texts = typeof sources === 'string' ? [sources] : sources
    const row = rowOf(item)
    if (!row) return texts.filter(Boolean).join('\n')

    const covered = new Set<string>()
    const seen = new Set<string>()
    const mark = (key: string, types: readonly string[]) => {
      covered.add(key)
      for (const type of types) seen.add(`${type}:${key}`)
    }
    const output: string[] = []
    for (const sense of row.rare) {
      output.push(`${sense.pos_label} 僻：${sense.meaning}`)
      const types = sense.part_of_speech.split('+').map(type => (type === 'linking_verb' ? 'verb' : type))
      for (const gloss of [...glossesOf(sense.meaning), ...(sense.replaces ?? [])]) mark(keyOfGloss(gloss), types)
    }

    const lines: { label: string; glosses: string[] }[] = []
    for (const line of texts.flatMap(text => String(text ?? '').split(/\r?\n/))) {
      const label = LABEL.exec(line.trim())?.[0] ?? ''
      const body = line.trim().slice(label.length).trim()
      if (!body || (label && MARKER.test(body))) continue
      const types = typesOfLabel(label)
      const glosses = glossesOf(body)
        .map(gloss => gloss.replace(MARKER, ''))
        .filter(gloss => {
          if (!label) return true
          const key = keyOfGloss(gloss)
          if (!key || types.every(type => seen.has(`${type}:${key}`))) return false
          mark(key, types)
          return true
        })
      lines.push({ label: label.trim(), glosses })
    }
    for (const { label, glosses } of lines) {
      // A gloss without a part of speech adds nothing when any labelled line has it.
      const left = glosses.filter(gloss => {
        if (label) return true
        const key = keyOfGloss(gloss)
        if (!key || covered.has(key)) return false
        covered.add(key)
        return true
      })
      if (left.length) output.push(`${label} ${left.join('；')}`.trim())
    }
    return output.join('\n')
  }

  const meaningOf = (item: unknown, raw: string): string => (has(item) ? merge(item, raw) : raw)

  /** The public meaning of a word that a lookup found; empty when the word isn't listed. */
  function lookupMeaning(result: unknown): string {
    if (typeof result !== 'object' || result === null) return ''
    const found = result as Record<string, unknown>
    const local = found.local_item as Record<string, unknown> | null | undefined
    if (found.content_type !== 'word' || found.user_entry_id || String(found.result_key ?? '').startsWith('user:')) return ''
    if (local?.userEntryId || local?.completeEntry || local?.userWordbookId) return ''
    const word = String(found.target_key || found.display_text || '')
      .trim()
      .toLowerCase()
    if (!Object.hasOwn(lookupSenses, word) || !Object.hasOwn(words, word)) return ''
    let projection = projections.get(word)
    if (projection === undefined) {
      const lines = lookupSenses[word].map(([types, meaning]) => {
        const labels = types.split('+').flatMap(type => LABELS[type] ?? [])
        return `${labels.join('/')} ${meaning}`
      })
      projection = merge({ word }, lines)
      projections.set(word, projection)
    }
    return projection
  }

  /** A word's detail senses without those that its rare senses supersede. */
  function detailSenses<Sense extends { sense_key?: string | null }>(item: unknown, senses: readonly Sense[] | null | undefined): Sense[] {
    const ignored = rowOf(item)?.ignored_sense_keys ?? []
    return (senses ?? []).filter(sense => !ignored.includes(sense.sense_key ?? ''))
  }

  return { has, merge, meaningOf, lookupMeaning, detailSenses }
}

export const { has, merge, meaningOf, lookupMeaning, detailSenses } = create(RARE_MEANINGS, LOOKUP_SENSES)
