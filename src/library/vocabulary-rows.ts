import type { MatchCandidateRow, MatchRow, MatchStatus } from '../cloud/wordbooks.ts'
import { PART_OF_SPEECH } from '../engine/rare-meanings.ts'
import { normalizeVocabularyDisplay, normalizeVocabularyText } from '../engine/spelling.ts'
import type { CompleteEntry } from './complete-entry.ts'

export type LexicalType = 'word' | 'phrase'

/** An entry on its way into a word book. */
export interface VocabularyImportItem {
  /** From 1, without gaps. */
  sourceOrder: number
  /** In the pasted text, from 1; 0 when the entry stands in no line. */
  lineNumber: number
  inputText: string
  normalizedText: string
  lexicalType: LexicalType
  meaningZh: string
  /** Only when the entry comes from a complete document. */
  completeEntry?: CompleteEntry
}

/** Something in a text or document that can't be taken over. */
export interface VocabularyImportIssue {
  /** 0 when it belongs to no line. */
  lineNumber: number
  message: string
  source: string
}

/** An official word or phrase that an entry can be linked to. */
export interface VocabularyMatchCandidate {
  targetType: LexicalType
  targetId: string
  matchStatus: MatchStatus
  displayText: string
  meaningZh: string
  confidence: number
}

/** An entry with what the backend found for it. */
export interface VocabularyMatch {
  userEntryId: string | null
  matchStatus: MatchStatus
  matchConfidence: number
  /** At most one of the two is set. */
  matchedWordId: string | null
  matchedPhraseId: string | null
  matchedDisplay: string
  officialMeaningZh: string
  /** What can be chosen, the best first. */
  candidates: VocabularyMatchCandidate[]
}

export const MAX_HEADWORD = 300
export const MAX_MEANING = 1000
const HAN = '\u3400-\u9fff\uf900-\ufaff'
export const CHINESE = new RegExp(`[${HAN}]`)
export const HEADWORD = /^[A-Za-z][A-Za-z0-9.'\-\s/&()]*$/

// Headwords

export const lexicalTypeOf = (normalizedText: string): LexicalType => (normalizedText.includes(' ') ? 'phrase' : 'word')

// Pasted lists

const LABEL = `(?:v\\.t|v\\.i|link\\s?v|linkv|${PART_OF_SPEECH}|interj|excl|modal v|quant|phr|pl|ad|a)`
/** Some write them with a capital, others without the dot; no headword ends in one of these. */
const PLAIN_LABEL = '(?:link v|linkv|aux v|n|vt|vi|v|adj|adv|prep|conj|pron|num|aux|interj|quant|abbr)'
const CAPITAL_LABEL = '(?:N|V|Vt|Vi|Adj|Adv|Prep|Conj|Pron|Num|Int|Interj|Phr)'
/**
 * Where the meaning begins, though its first Chinese character stands later: at a part of speech, the number of its first sense, a
 * bracket that stays open, or the next column of a table.
 */
const MEANING_BEGINS = new RegExp(
  [
    `[\\s(:：,，;；](?:${LABEL}|${CAPITAL_LABEL})\\.(?:(?![A-Za-z])|(?=${LABEL}\\.))`,
    `(?:\\s|\\()${PLAIN_LABEL}(?:\\s*[/&,]\\s*${PLAIN_LABEL})*\\s*\\)?\\s*$`,
    '[\u2460-\u249b\\t|]|\\s1[.、)]\\s*$',
    '[({<〔〈《「“][^)]*$|[[【]',
  ].join('|'),
)
/** The bracketed part of speech that a meaning begins with. Each label ends: `adv` read as `ad` and `v` as well would double the time. */
const BRACKETED_LABEL = new RegExp(`^[(（[【]\\s*((?:${LABEL}(?![a-z])\\.?[\\s/&,]*)+)[)）\\]】]\\s*`)

const IPA = `[^\\x00-\\x7f${HAN}]`
const SOUND = [
  `\\[[^\\]${HAN}]*${IPA}[^\\]${HAN}]*\\]`,
  `/[^/${HAN}]*${IPA}[^/${HAN}]*/`,
  `\\[(?!${LABEL}\\b)[a-z:']+\\]`,
  `(?<=\\s)/[a-z:']+/`,
]
/** A headword, and behind it how it sounds in one or several countries. */
const PRONOUNCED = new RegExp(`^([^[${HAN}]+?)(?:[\\s,，;；]*(?:(?:英|美|UK|US)式?[:：]?\\s*)?(?:${SOUND.join('|')}))+`)

/** What belongs to the entry above: a part of speech with its meaning. A textbook gives each a line of its own. */
const GOES_ON = new RegExp(
  `^(?:[(（[【]\\s*)?(?:(?:${LABEL}|${CAPITAL_LABEL})\\.|${PLAIN_LABEL}(?=[\\s/&,)）\\]】${HAN}]))[^A-Za-z]*(?:${LABEL}\\.?[^A-Za-z]*)*[${HAN}]`,
)

/** Letters, digits and signs of a Chinese keyboard that stand for the usual ones. Its punctuation belongs to meanings. */
const halfWidth = (text: string) => text.replace(/[Ａ-Ｚａ-ｚ０-９．［］＊＋]/g, sign => String.fromCharCode(sign.charCodeAt(0) - 0xfee0))

const BULLET = /^(?:[-–—]\s+|[*★☆▲△◆◇■•·●▪◦►▶→☐□√✓|\u2460-\u2473]\s*)+/
const NUMBER = new RegExp(`^[([（]?(\\d{1,4})(?:\\s*[.．、,:：)）\\]]\\s*|\\t\\s*|( +))(?=[*★☆A-Za-z${HAN}])`)
/** The end of one entry and the beginning of the next, where a list stands in columns. */
const NEXT_COLUMN = new RegExp(`(?<=[${HAN})）】。；;…])(?:\\t+| {2,}|\\u3000{2,}|\\s*\\|\\s*)(?=(?:\\d{1,4}[.、)）]\\s*)?[A-Za-z])`)

const BRACKETS: Record<string, string> = {
  '(': ')',
  '（': '）',
  '【': '】',
  '〔': '〕',
  '〈': '〉',
  '《': '》',
  '「': '」',
  '“': '”',
  '[': ']',
}

/** A meaning without the brackets that stand around all of it, or around its part of speech. */
function unwrapped(meaning: string): string {
  const last = BRACKETS[meaning[0]]
  const inner = meaning.slice(1, -1)
  if (last && meaning.endsWith(last) && !inner.includes(meaning[0]) && !inner.includes(last)) return inner.trim()
  return meaning.replace(BRACKETED_LABEL, (_, label: string) => `${label.trim()} `)
}

/** Where the first Chinese word begins. One like T恤 or A和B has a letter before it that the English has as well: T-shirt, between A and B. */
function beginOfChinese(text: string): number {
  const chinese = text.search(CHINESE)
  const [, letter] = /(?:^|\s)([A-Z])$/.exec(text.slice(0, Math.max(0, chinese))) ?? []
  return letter && new RegExp(`\\b${letter}\\b`).test(text.slice(0, chinese - 1)) ? chinese - 1 : chinese
}

/** The English and the Chinese half of an entry, as they were written; null when it has only one. */
function halvesOf(entry: string): { english: string; meaning: string } | null {
  // A paragraph is no entry, and the patterns below would take their time over it.
  if (entry.length > 4 * MAX_MEANING || !CHINESE.test(entry)) return null
  const text = entry.replace(PRONOUNCED, '$1 ').trim()
  const chinese = beginOfChinese(text)
  if (chinese <= 0) return null
  const before = text.slice(0, chinese).replace(/（/g, '(').replace(/）/g, ')')
  const label = before.search(MEANING_BEGINS)
  const begins = label > 0 ? label : chinese
  const meaning = text
    .slice(begins)
    .replace(/[\s|]+/g, ' ')
    .replace(/^[\s:：,，;；]+/, '')
  // Each sign can be read in one way only, or a row of dots would take for ever.
  const english = text.slice(0, begins).replace(/(?:[\s:：\-‐‑‒–—−,，、;；=+|/>→*…]|\.(?=\.)|(?<=\.)\.(?!\.))+$/, '')
  return { english, meaning: unwrapped(meaning.trim()) }
}

/** A line's entries: several when it has columns, each a short headword with its meaning. */
function entriesOf(line: string): string[] {
  const columns = line.split(NEXT_COLUMN).map((column, i) => (i ? column.replace(NUMBER, '') : column))
  if (columns.length === 1) return columns
  const isEntry = (column: string) => {
    const english = halvesOf(column)?.english ?? ''
    return HEADWORD.test(english) && !english.endsWith('.') && english.split(/\s+/).length <= 5 && !GOES_ON.test(column)
  }
  return columns.every(isEntry) ? columns : [line]
}

const ORDER = '请按“英文 中文释义”填写'
const TOO_LONG = '词条或释义过长'
/** How a word sounds, on a line of its own. */
const SOUND_LINE = new RegExp(`^[[/][^${HAN}]*[\\]/]$`)

/** Reads pasted lines, each an English headword with its Chinese meaning, which may go on in the next lines or begin there. */
export function parsePastedVocabularyPairs(value: string, { maxItems = 1000 }: { maxItems?: number } = {}) {
  const lines = value.replace(/^\ufeff/, '').split(/\r?\n/)
  const items: VocabularyImportItem[] = []
  const errors: VocabularyImportIssue[] = []
  const seen = new Set<string>()
  let duplicateCount = 0
  let lastNumber = 0
  /** A line's text with its number, from 1. */
  type Line = { text: string; lineNumber: number; source: string }
  /** The entry above, whose meaning may go on; one that was left out takes what follows along. */
  let above: VocabularyImportItem | 'left out' | null = null
  /** A headword whose meaning is still to come. */
  let headword = null as Line | null

  const refuse = (message: string, { lineNumber, source }: Line) => {
    errors.push({ lineNumber, message, source })
    above = null
  }

  /** Takes an entry over, or tells what is wrong with it. */
  function read(entry: string, lineNumber: number): string {
    const halves = halvesOf(entry)
    if (!halves) return ORDER
    const inputText = normalizeVocabularyDisplay(halves.english)
    if (!HEADWORD.test(inputText)) return '英文词或词组格式不正确'
    if (inputText.length > MAX_HEADWORD || halves.meaning.length > MAX_MEANING) return TOO_LONG
    const normalizedText = normalizeVocabularyText(inputText)
    if (seen.has(normalizedText)) {
      duplicateCount += 1
      above = 'left out'
    } else {
      seen.add(normalizedText)
      const [sourceOrder, lexicalType] = [items.length + 1, lexicalTypeOf(normalizedText)]
      above = { sourceOrder, lineNumber, inputText, normalizedText, lexicalType, meaningZh: halves.meaning }
      items.push(above)
    }
    return ''
  }

  /** The meaning of the entry above has another line. */
  function goOn(line: Line) {
    if (above === null) return refuse(ORDER, line)
    if (above === 'left out') return
    const meaning = `${above.meaningZh}；${line.text.replace(/[\s|]+/g, ' ')}`
    if (meaning.length > MAX_MEANING) return refuse(TOO_LONG, line)
    above.meaningZh = meaning
  }

  function take(line: Line) {
    const message = entriesOf(line.text)
      .map(entry => read(entry, line.lineNumber))
      .find(Boolean)
    if (message) refuse(message, line)
  }

  for (const [index, given] of lines.entries()) {
    const source = given.trim()
    if (!source) continue
    // A cell of a spreadsheet with several lines stands between quotes.
    let text = halfWidth(source).replace(/\*\*|`|(?<=^|\t)"|"(?=\t|$)/g, '')
    const first = headword
    const goesOn = GOES_ON.test(text)
    headword = null
    if (first && (goesOn || CHINESE.test(text.charAt(0)))) {
      take({ ...first, text: `${first.text}\t${text}` })
      continue
    }
    if (first && SOUND_LINE.test(text)) {
      headword = { ...first, text: `${first.text} ${text}` }
      continue
    }
    if (first) refuse(ORDER, first)
    if (goesOn) {
      goOn({ text, lineNumber: index + 1, source })
      continue
    }
    text = text.replace(BULLET, '')
    // Without a sign behind it, a number belongs to the list only when it goes on counting.
    const [numbering, number, blank] = NUMBER.exec(text) ?? []
    if (numbering && (!blank || Number(number) === lastNumber + 1)) {
      text = text.slice(numbering.length).replace(BULLET, '')
      lastNumber = Number(number)
    }
    const line = { text, lineNumber: index + 1, source }
    if (!CHINESE.test(text) && /^[A-Za-z]/.test(text)) headword = line
    else take(line)
  }
  if (headword) refuse(ORDER, headword)
  if (items.length > maxItems) errors.push({ lineNumber: 0, message: `一次最多导入 ${maxItems} 个词条`, source: '' })
  return { items: items.slice(0, maxItems), errors, duplicateCount, sourceLineCount: lines.length }
}

/** A meaning in one line. */
export const meaningInOneLine = (meaning: string) => meaning.trim().replace(/\s*[\r\n]+\s*/g, '；')

/** Entries as `parsePastedVocabularyPairs` reads them again. A tab keeps a meaning whole that begins with other letters. */
export const vocabularyText = (items: readonly Pick<VocabularyImportItem, 'inputText' | 'meaningZh'>[]): string =>
  items
    .map(({ inputText, meaningZh }) => {
      const meaning = meaningInOneLine(meaningZh)
      return `${inputText}${CHINESE.test(meaning.charAt(0)) ? ' ' : '\t'}${meaning}`
    })
    .join('\n')

// Matches

function candidateOf(row: MatchCandidateRow): VocabularyMatchCandidate[] {
  const targetId = row.matched_word_id ?? row.matched_phrase_id
  if (!targetId) return []
  const targetType = row.matched_word_id ? 'word' : 'phrase'
  const { match_status: matchStatus, matched_display: displayText, official_meaning_zh: meaningZh, match_confidence: confidence } = row
  return [{ targetType, targetId, matchStatus, displayText, meaningZh, confidence }]
}

/** Entries with the backend's answer for them, which is in their order. */
export const normalizePreviewMatches = <Item extends VocabularyImportItem>(
  items: readonly Item[],
  matches: readonly MatchRow[],
): (Item & VocabularyMatch)[] =>
  items.map((item, i) => {
    const row = matches[i]
    const [best] = row ? candidateOf(row) : []
    return {
      ...item,
      userEntryId: row?.user_entry_id ?? null,
      matchStatus: best?.matchStatus ?? 'unmatched',
      matchConfidence: best?.confidence ?? 0,
      matchedWordId: best?.targetType === 'word' ? best.targetId : null,
      matchedPhraseId: best?.targetType === 'phrase' ? best.targetId : null,
      matchedDisplay: best?.displayText ?? '',
      officialMeaningZh: best?.meaningZh ?? '',
      candidates: (row?.candidates ?? []).flatMap(candidateOf),
    }
  })
