import type { MaterialVocabularyRow } from '../../core/files/open-file.ts'
import { withoutRadicals } from '../../engine/meaning.ts'
import { hyphenBetween, normalizeVocabularyDisplay, normalizeVocabularyText } from '../../engine/spelling.ts'
import type { Association, LocalMatchType, MaterialMatcher, Token } from './material-match.ts'
import { halvesOf } from './pasted-list.ts'
import { CHINESE, HEADWORD, type LexicalType, lexicalTypeOf, MAX_HEADWORD, MAX_MEANING } from './vocabulary-rows.ts'

/** A word or phrase of a text that may be worth learning. */
export interface MaterialCandidate {
  identity: string
  inputText: string
  normalizedText: string
  lexicalType: LexicalType
  localMatchType: LocalMatchType
  localCandidates: Association[]
  meaningZh: string
  ipaUs: string
  ipaUk: string
  searchPack: boolean
  frequency: number
  /** As they stand in the text; the first eight. */
  observedForms: string[]
  stopword: boolean
  selected: boolean
  /** From 1. */
  sourceOrder: number
}

export interface MaterialAnalysis {
  candidates: MaterialCandidate[]
  stats: {
    characterCount: number
    tokenCount: number
    phraseOccurrences: number
    uniqueCandidateCount: number
    selectedCandidateCount: number
    collapsedOccurrenceCount: number
  }
}

export interface Limits {
  maxChars: number
  maxTokens: number
  maxCandidates: number
}
const LIMITS: Limits = { maxChars: 500_000, maxTokens: 50_000, maxCandidates: 5000 }
const MAX_FORMS = 8

const STOPWORDS = new Set(
  `a an the and or but if because as until while of at by for with about against between into through during before after above below to from
  up down in out on off over under again further then once here there when where why how all any both each few more most other some such no nor
  not only own same so than too very can will just should now is am are was were be been being have has had having do does did doing would could
  might must shall may this that these those i me my myself we our ours ourselves us you your yours yourself yourselves he him his himself she her
  hers herself it its itself they them their theirs themselves what which who whom whose also however therefore`.split(/\s+/),
)
/** “don't”, “we're”, “there's”: function words in one. */
const CONTRACTION = /^(?:[a-z]+n't|(?:i|you|he|she|it|we|they|that|there|here|who|what|where|how|when|why|let)'(?:s|m|re|ve|ll|d))$/
const isFunctionWord = (text: string) => STOPWORDS.has(text) || CONTRACTION.test(text)

const grouped = (count: number) => count.toLocaleString('zh-CN')

// Text

const bare = (text: string) => text.replace(/\p{M}/gu, '')
/** “café” as “cafe”: the words of a text are found without accents. Those that stand apart go first: putting many in order takes minutes. */
export const withoutAccents = (text: string) => bare(bare(text).normalize('NFKD')).normalize('NFKC')

/** Where something is on the internet. Its pieces are no words. */
const ADDRESS = /(?<!\S)\S*(?:@|:\/\/|www\.|[a-z\d]\.(?:com|org|net|edu|gov|cn)\b)\S*/gi

/** A text as it was meant: without addresses, and the breaks and signs of its layout. */
export function cleanExtractedText(value: string): string {
  return withoutAccents(withoutRadicals(value).replace(/^\ufeff/, ''))
    .replaceAll('\u00ad', '')
    .replace(ADDRESS, '|')
    .replace(/[‘’]/g, "'")
    .replace(/[‐‑‒–−]/g, '-')
    .replace(/(?<!\s)\s*[—―]+\s*/g, ' - ')
    .replace(
      /(?<=[A-Za-z]{2})-[^\S\n]*\n\s*(?=([a-z]{2,}(?:-[a-z])?))/g,
      (_, next: string, at: number, all: string) => hyphenBetween(all.slice(Math.max(0, at - 20), at + 1), next)!,
    )
    .replace(/\r\n?/g, '\n')
    .replace(/[\t\f\v ]+/g, ' ')
    .replace(/\n{3,}/g, '\n\n')
    .trim()
}

/** The English words of a clean text. */
export function tokenize(text: string): Token[] {
  return Array.from(text.matchAll(/(?:[A-Za-z]\.){2,}|[A-Za-z]+(?:['-][A-Za-z]+)*/g), ({ 0: raw, index }) => ({
    raw,
    normalized: raw.toLowerCase(),
    start: index,
    end: index + raw.length,
  }))
}

// Candidates

const candidateOf = (found: Association, identity: string, lexicalType: LexicalType): MaterialCandidate => ({
  identity,
  inputText: found.display,
  normalizedText: found.normalized,
  lexicalType,
  localMatchType: found.matchType,
  localCandidates: found.candidates,
  meaningZh: found.meaningZh,
  ipaUs: found.ipaUs,
  ipaUk: found.ipaUk,
  searchPack: found.searchPack,
  frequency: 0,
  observedForms: [],
  stopword: false,
  selected: true,
  sourceOrder: 0,
})

function count(candidate: MaterialCandidate, form: string) {
  const { observedForms } = candidate
  candidate.frequency += 1
  if (observedForms.length < MAX_FORMS && !observedForms.includes(form)) observedForms.push(form)
}

function checkCount(candidates: { size: number }, { maxCandidates }: Limits) {
  if (candidates.size > maxCandidates) throw new Error(`候选词过多（${candidates.size}），请缩短材料后重试`)
}

function result(found: Iterable<MaterialCandidate>, counts: { characterCount: number; tokenCount: number; phraseOccurrences: number }) {
  const candidates = [...found]
  candidates.forEach((candidate, i) => {
    candidate.sourceOrder = i + 1
  })
  const occurrences = candidates.reduce((sum, { frequency }) => sum + frequency, 0)
  const stats = {
    ...counts,
    uniqueCandidateCount: candidates.length,
    selectedCandidateCount: candidates.filter(({ selected }) => selected).length,
    collapsedOccurrenceCount: occurrences - candidates.length,
  }
  return { candidates, stats }
}

/** The words and phrases of a text, the most useful first. The longest phrase wins over the words in it. */
export function analyzeText(value: string, matcher: MaterialMatcher, limits: Partial<Limits> = {}): MaterialAnalysis {
  const most = { ...LIMITS, ...limits }
  const text = cleanExtractedText(value)
  if (!text) throw new Error('没有可分析的英文内容')
  if (text.length > most.maxChars) throw new Error(`材料文字过长，最多支持 ${grouped(most.maxChars)} 个字符`)
  const tokens = tokenize(text)
  if (!tokens.length) throw new Error('没有识别到英文单词')
  if (tokens.length > most.maxTokens) throw new Error(`材料单词过多，最多支持 ${grouped(most.maxTokens)} 个`)

  const found = new Map<string, MaterialCandidate>()
  function add(match: Association, form: string, stopword: boolean) {
    const identity = match.targetKey === null ? `unmatched:${match.normalized}` : `${match.targetType}:${match.targetKey}`
    let candidate = found.get(identity)
    if (!candidate) {
      candidate = candidateOf(match, identity, match.targetType ?? 'word')
      candidate.stopword = stopword
      // Nobody can learn a word without its meaning: most are names.
      candidate.selected = !stopword && match.normalized.length > 1 && match.meaningZh !== ''
      found.set(identity, candidate)
    }
    count(candidate, form)
  }

  /** Each word of the text is looked up once. */
  const known = new Map<string, Association[]>()
  function meant({ raw, normalized }: Token) {
    let matches = known.get(normalized)
    if (!matches) {
      const match = matcher.resolve(raw, true)
      // Somebody's: the noun.
      const noun = match.matchType === 'unmatched' && normalized.endsWith("'s") ? matcher.resolve(raw.slice(0, -2), true) : match
      matches = noun.candidates.length ? noun.candidates.map(one => ({ ...one, normalized: normalizeVocabularyText(one.display) })) : [noun]
      known.set(normalized, matches)
    }
    return matches
  }

  let phraseOccurrences = 0
  for (let i = 0; i < tokens.length; i += 1) {
    const longest = matcher.longestPhrase(text, tokens, i)
    if (longest) {
      add(longest.phrase, text.slice(tokens[i].start, tokens[longest.last].end), false)
      phraseOccurrences += 1
      i = longest.last
    } else {
      const { raw, normalized } = tokens[i]
      // “does” is none, whatever else it may mean; “other's” is none either.
      for (const match of meant(tokens[i])) add(match, raw, isFunctionWord(normalized) || isFunctionWord(match.normalized))
    }
  }
  checkCount(found, most)
  // What stands first in the text stays first among equals.
  const order = [...found.values()].sort(
    (a, b) =>
      Number(a.stopword) - Number(b.stopword) ||
      Number(a.lexicalType === 'word') - Number(b.lexicalType === 'word') ||
      b.frequency - a.frequency,
  )
  return result(order, { characterCount: text.length, tokenCount: tokens.length, phraseOccurrences })
}

// Lists

const CONTROL = /[\u0000-\u001f\u007f]/

/** The row's halves as they were meant; null when it is no entry. */
function cleanRow(row: MaterialVocabularyRow | null): MaterialVocabularyRow | null {
  const { english, chinese } = row ?? {}
  if (typeof english !== 'string' || typeof chinese !== 'string' || CONTROL.test(english + chinese)) return null
  if (english.length > MAX_HEADWORD || chinese.length > MAX_MEANING) return null
  const text = normalizeVocabularyDisplay(normalizeVocabularyDisplay(english).replace(/^\(([^()]*)\)$/, '$1'))
  // Some lists have the part of speech in the English column.
  const halves = halvesOf(`${text}\t${chinese}`) ?? { english: text, meaning: chinese.trim() }
  return HEADWORD.test(halves.english) && (!halves.meaning || CHINESE.test(halves.meaning))
    ? { english: halves.english, chinese: halves.meaning }
    : null
}

/** The entries of a photographed list. Null when a row is no entry: the text is to be analysed then. */
export function analyzeVocabularyRows(
  rows: readonly MaterialVocabularyRow[] | null | undefined,
  matcher: MaterialMatcher,
  limits: Partial<Limits> = {},
): MaterialAnalysis | null {
  const most = { ...LIMITS, ...limits }
  if (!Array.isArray(rows) || !rows.length) return null
  if (rows.length > most.maxTokens) throw new Error(`材料单词过多，最多支持 ${grouped(most.maxTokens)} 个`)
  const clean = rows.map(cleanRow)
  if (!clean.every(row => row !== null)) return null
  const characterCount = clean.reduce((sum, { english, chinese }) => sum + english.length + chinese.length, 0)
  if (characterCount > most.maxChars) throw new Error(`材料文字过长，最多支持 ${grouped(most.maxChars)} 个字符`)

  const found = new Map<string, MaterialCandidate>()
  const meanings = new Map<string, Set<string>>()
  for (const { english, chinese } of clean) {
    const normalized = normalizeVocabularyText(english)
    const identity = `${lexicalTypeOf(normalized)}:${normalized}`
    const candidate = found.get(identity) ?? {
      ...candidateOf(matcher.resolve(english), identity, lexicalTypeOf(normalized)),
      inputText: english,
    }
    found.set(identity, candidate)
    checkCount(found, most)
    count(candidate, english)
    if (!chinese) continue
    const own = (meanings.get(identity) ?? new Set()).add(chinese)
    meanings.set(identity, own)
    candidate.meaningZh = [...own].join('；')
    if (candidate.meaningZh.length > MAX_MEANING) throw new Error('合并后的词条释义过长，请缩短材料后重试')
  }
  const phraseOccurrences = clean.filter(({ english }) => english.includes(' ')).length
  return result(found.values(), { characterCount, tokenCount: rows.length, phraseOccurrences })
}
