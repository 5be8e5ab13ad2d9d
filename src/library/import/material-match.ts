import { normalizeVocabularyText } from '../../engine/spelling.ts'
import type { LexicalType } from './vocabulary-rows.ts'

// What is on the device of words and phrases. Rows are lists, read by position: there are tens of thousands.

type WordRow = [key: string, display: string, meaningZh: string, ipaUs?: string, ipaUk?: string, searchPack?: 0 | 1]
type PhraseRow = [text: string, display: string, key: string, meaningZh: string]
/** A phrase in another of its forms. */
type PhraseFormRow = [text: string, display: '', key: string]
type AliasRow = [form: string, stage: string, type: string, key: string, confidence: number]
export interface MaterialMatchIndex {
  schema_version: number
  /** Words. */
  w: WordRow[]
  /** Phrases, each behind its forms. */
  p: (PhraseRow | PhraseFormRow)[]
  /** Forms and other spellings. */
  a: AliasRow[]
}

export type LocalMatchType = 'exact' | 'inflection' | 'variant' | 'phrase' | 'ambiguous' | 'unmatched'

/** What a word or phrase of a text is. */
export interface Association {
  normalized: string
  matchType: LocalMatchType
  /** Null when there is none, or more than one. */
  targetType: LexicalType | null
  targetKey: string | null
  display: string
  meaningZh: string
  ipaUs: string
  ipaUk: string
  /** The word stands in the dictionary alone, in none of the books. */
  searchPack: boolean
  /** The targets of an ambiguous form. */
  candidates: Association[]
}

/** A word of a text. */
export interface Token {
  raw: string
  normalized: string
  start: number
  end: number
}

interface Branch {
  next: Map<string, Branch>
  /** Its key. */
  phrase?: string
}

const STAGES = { inflection: 'inflection', spelling_variant: 'variant' } as const

const wordMatch = (
  [key, display, meaningZh, ipaUs = '', ipaUk = '', searchPack]: WordRow,
  normalized: string,
  matchType: LocalMatchType,
) => ({
  normalized,
  matchType,
  targetType: 'word' as const,
  targetKey: key,
  display,
  meaningZh,
  ipaUs,
  ipaUk,
  searchPack: searchPack === 1,
  candidates: [],
})

const phraseMatch = ([text, display, key, meaningZh]: PhraseRow, matchType: LocalMatchType = 'phrase'): Association => ({
  normalized: text,
  matchType,
  targetType: 'phrase',
  targetKey: key,
  display,
  meaningZh,
  ipaUs: '',
  ipaUk: '',
  searchPack: false,
  candidates: [],
})

const withoutTarget = (input: string, normalized: string, candidates: Association[] = []): Association => ({
  normalized,
  matchType: candidates.length ? 'ambiguous' : 'unmatched',
  targetType: null,
  targetKey: null,
  display: input.trim(),
  meaningZh: '',
  ipaUs: '',
  ipaUk: '',
  searchPack: false,
  candidates,
})

export type MaterialMatcher = ReturnType<typeof createMatcher>

const LETTERS = ['', ...'abcdefghijklmnopqrstuvwxyz']

/** What a word can have been before a typing error: a letter more, fewer or another, or two in each other's place. */
const correctionsOf = (word: string) =>
  Array.from(`${word} `).flatMap((_, i) => {
    const [before, after] = [word.slice(0, i), word.slice(i)]
    return [
      `${before}${after.charAt(1)}${after.charAt(0)}${after.slice(2)}`,
      ...LETTERS.flatMap(letter => [`${before}${letter}${after}`, `${before}${letter}${after.slice(1)}`]),
    ]
  })

/** Finds words and phrases, also in their other forms. */
export function createMatcher(index: MaterialMatchIndex) {
  if (![1, 2].includes(Number(index?.schema_version)) || ![index.w, index.p, index.a].every(Array.isArray))
    throw new Error('材料匹配索引格式不受支持')
  const words = new Map(index.w.map(row => [row[0], row]))
  const phrases = new Map(index.p.map(row => [row[0], row[2]]))
  const phrasesByKey = new Map(index.p.map(row => [row[2], row as PhraseRow]))
  const aliases = new Map<string, AliasRow[]>()
  for (const row of index.a) {
    const rows = aliases.get(row[0])
    if (rows) rows.push(row)
    else aliases.set(row[0], [row])
  }
  const tree: Branch = { next: new Map() }
  for (const row of index.p) {
    const parts = row[0].split(' ')
    // A text that has “the old house” doesn't speak of the old.
    if (parts.length < 2 || (parts.length === 2 && parts[0] === 'the')) continue
    let branch = tree
    for (const part of parts) {
      const next = branch.next.get(part) ?? { next: new Map() }
      branch.next.set(part, next)
      branch = next
    }
    branch.phrase = row[2]
  }

  function targetOf([form, stage, type, key]: AliasRow): Association[] {
    const matchType = STAGES[stage as keyof typeof STAGES]
    const word = type === 'word' ? words.get(key) : undefined
    const phrase = type === 'phrase' ? phrasesByKey.get(key) : undefined
    return word ? [wordMatch(word, form, matchType)] : phrase ? [phraseMatch(phrase, matchType)] : []
  }

  /** What a text has can be a form though it is a word as well: “left” there is “leave”. Only those words have other targets. */
  function resolve(input: string, inText = false): Association {
    const text = normalizeVocabularyText(input)
    // There, the capital letter may be that of the sentence.
    const normalized = inText ? text.toLowerCase() : text
    const word = words.get(normalized)
    if (word && !(inText && aliases.has(normalized))) return wordMatch(word, normalized, 'exact')
    const rows = aliases.get(normalized) ?? []
    for (const stage of Object.keys(STAGES)) {
      const fitting = rows.filter(row => row[1] === stage).sort((a, b) => b[4] - a[4] || (a[3] < b[3] ? -1 : 1))
      const targets = [...new Map(fitting.flatMap(targetOf).map(target => [`${target.targetType}:${target.targetKey}`, target])).values()]
      if (targets.length > 1) return withoutTarget(input, normalized, targets)
      if (targets.length) return targets[0]
    }
    const phrase = phrasesByKey.get(phrases.get(normalized) ?? '')
    return phrase ? phraseMatch(phrase) : withoutTarget(input, normalized)
  }

  const isKnown = (word: string) => words.has(word) || aliases.has(word)
  /** Of a word that nobody knows, only a likeness tells a typing error from a rare word or a name. */
  const isMisspelt = (word: string) => !isKnown(word) && correctionsOf(word).some(isKnown)

  /** The longest phrase that begins at a token, and its last token. Only blanks stand between its words. */
  function longestPhrase(text: string, tokens: readonly Token[], start: number): { phrase: Association; last: number } | null {
    let found: { key: string; last: number } | null = null
    let branch: Branch | undefined = tree
    for (let i = start; i < tokens.length; i += 1) {
      if (i > start && !/^\s+$/.test(text.slice(tokens[i - 1].end, tokens[i].start))) break
      branch = branch.next.get(tokens[i].normalized)
      if (!branch) break
      if (branch.phrase) found = { key: branch.phrase, last: i }
    }
    return found && { phrase: phraseMatch(phrasesByKey.get(found.key)!), last: found.last }
  }

  return { resolve, longestPhrase, isMisspelt }
}
