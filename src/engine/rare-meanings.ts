import list from '../../content/rare-senses.ts'
import { keyOf } from './items.ts'
import { isOtherInCapitals } from './spelling.ts'
import type { StudyItem } from './types.ts'

/** Parts of speech as word lists abbreviate them; a longer one stands before a shorter one that begins it. */
export const PART_OF_SPEECH = 'vlink|modal|usage|abbr|prep|pron|conj|suff|pref|adj|adv|aux|det|num|ord|art|int|idm|vi|vt|n|v'

interface RareSense {
  /** As displayed: `v.`, or several: `v. n.` */
  pos_label: string
  /** Glosses separated by `，`. */
  meaning: string
  /** Ordinary glosses that this sense stands in for. */
  replaces?: readonly string[]
}
interface RareWord {
  rare: readonly RareSense[]
  /** Keys of the word's detail senses that the rare ones supersede. */
  ignored_sense_keys?: readonly string[]
}
/** Words that carry a rarer sense which exams ask for, by lower-case lemma. */
export type RareMeanings = Readonly<Record<string, RareWord>>

/** All that a word or phrase means, by its text in lower case, a line for each part of speech: where books teach less, or it has a rare sense. */
export type LookupSenses = Readonly<Record<string, string>>

/** A dictionary entry that was looked up. */
interface LookedUp {
  result_key: string
  content_type: string
  target_key?: string
  display_text: string
  user_entry_id?: string | null
  local_item?: StudyItem
}

/** The parts of speech that a line of a meaning begins with, and the blanks behind them. */
export const LINE_LABEL = new RegExp(`^(?:(?:${PART_OF_SPEECH})\\.\\s*(?:[/+]\\s*)?)+`, 'i')
const ABBREVIATION = new RegExp(PART_OF_SPEECH, 'gi')
/** Stands before rare senses. */
export const RARE_MARKER = /^僻\s*[:：]\s*/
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

/** Splits a text at some characters, but not within brackets. */
export function splitOutsideBrackets(text: string, separators: string): string[] {
  const pieces = ['']
  let depth = 0
  for (const character of text) {
    if ('（([【'.includes(character)) depth += 1
    else if ('）)]】'.includes(character)) depth = Math.max(0, depth - 1)
    if (depth === 0 && separators.includes(character)) pieces.push('')
    else pieces[pieces.length - 1] += character
  }
  return pieces
}

const glossesOf = (text: string) =>
  splitOutsideBrackets(text, '；;，,、')
    .map(gloss => gloss.trim())
    .filter(Boolean)

const keyOfGloss = (gloss: string) =>
  gloss
    .normalize('NFKC')
    .toLowerCase()
    .replace(/[\s\p{P}\p{S}]/gu, '')

const typesOfLabel = (label: string) => [...new Set((label.toLowerCase().match(ABBREVIATION) ?? []).map(name => NAMES[name] ?? name))]

/** What tells which word an item is, and whether its meaning is the official one. */
export type WordedItem = Partial<
  Pick<
    StudyItem,
    'contentType' | 'normalizedLemma' | 'word' | 'userEntryId' | 'userWordbookId' | 'completeEntry' | 'userMeaningZh' | 'sourceMeaningOnly'
  >
>

/** Merges the rare senses of a word list into meanings. */
export function create(words: RareMeanings) {
  /** The item's row; user entries, phrases and books shown verbatim keep their own wording. */
  function rowOf(item: WordedItem): RareWord | undefined {
    const isPrivate = item.userEntryId || item.userWordbookId || item.completeEntry || item.userMeaningZh
    if (isPrivate || item.sourceMeaningOnly || (item.contentType ?? 'word') !== 'word' || isOtherInCapitals(item.word ?? ''))
      return undefined
    const key = keyOf(item.normalizedLemma || item.word)
    return Object.hasOwn(words, key) ? words[key] : undefined
  }

  const has = (item: WordedItem): boolean => rowOf(item) !== undefined

  /** The rare senses first, then what the sources say besides them, each gloss once for a part of speech. */
  function merge(item: WordedItem, sources: string | readonly string[]): string {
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
      const types = typesOfLabel(sense.pos_label)
      for (const gloss of [...glossesOf(sense.meaning), ...(sense.replaces ?? [])]) mark(keyOfGloss(gloss), types)
    }

    const lines: { label: string; glosses: string[] }[] = []
    for (const line of texts.flatMap(text => String(text ?? '').split(/\r?\n/))) {
      const label = LINE_LABEL.exec(line.trim())?.[0] ?? ''
      const body = line.trim().slice(label.length).trim()
      if (!body || (label && RARE_MARKER.test(body))) continue
      const types = typesOfLabel(label)
      const glosses = glossesOf(body)
        .map(gloss => gloss.replace(RARE_MARKER, ''))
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

  const meaningOf = (item: WordedItem, raw: string): string => (has(item) ? merge(item, raw) : raw)

  /** A word's detail senses without those that its rare senses supersede. */
  function detailSenses<Sense extends { sense_key?: string | null }>(
    item: WordedItem,
    senses: readonly Sense[] | null | undefined,
  ): Sense[] {
    const ignored = rowOf(item)?.ignored_sense_keys ?? []
    return (senses ?? []).filter(sense => !ignored.includes(sense.sense_key ?? ''))
  }

  /** All that a listed word or phrase means, the same for whichever source found it; empty for everything else. */
  function lookupMeaning(hit: LookedUp, senses: LookupSenses): string {
    const { userEntryId, completeEntry, userWordbookId } = hit.local_item ?? {}
    const isPrivate = hit.user_entry_id || userEntryId || completeEntry || userWordbookId || hit.result_key.startsWith('user:')
    const isWord = hit.content_type === 'word'
    const text = keyOf((isWord && hit.target_key) || hit.display_text)
    if (isPrivate || hit.content_type === 'unmatched' || !Object.hasOwn(senses, text)) return ''
    return isWord ? merge({ word: text }, senses[text]) : senses[text]
  }

  return { has, merge, meaningOf, detailSenses, lookupMeaning }
}

/** A line of the list: “terminal: adj. （疾病）晚期的 = 末期的”. Nothing where it has another form. */
export function readRareSense(line: string): [word: string, RareWord] | undefined {
  const [, word = '', pos_label = '', meaning = '', replaced] = /^([a-z]+): ((?:[a-z]+\.)+) ([^=]+?)(?: = (.+))?$/.exec(line) ?? []
  return word ? [word, { rare: [{ pos_label, meaning, replaces: replaced?.split('；') }] }] : undefined
}
/** Words that learners know, in senses that they don't. */
export const RARE_MEANINGS: RareMeanings = Object.fromEntries(
  list
    .split('\n')
    .map(readRareSense)
    .filter(row => row !== undefined),
)

export const { has, merge, meaningOf, detailSenses, lookupMeaning } = create(RARE_MEANINGS)
