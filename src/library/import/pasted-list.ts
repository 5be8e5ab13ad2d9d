import { withoutWord } from '../../engine/asked-meaning.ts'
import { normalizeVocabularyDisplay, normalizeVocabularyText } from '../../engine/spelling.ts'
import { isHeading, type Line, linesOf, together } from './list-lines.ts'
import { chineseAt, goesOn, isBetween, isLabelInside, LONGEST_ENTRY, piecesOf, withoutSounds, withShortLabel } from './list-pieces.ts'
import {
  CHINESE,
  HAN,
  HEADWORD,
  lexicalTypeOf,
  MAX_HEADWORD,
  MAX_MEANING,
  type VocabularyImportIssue,
  type VocabularyImportItem,
} from './vocabulary-rows.ts'

/**
 * Word lists as people have them: from textbooks, spreadsheets, dictionaries, photographs and messages. What most lines have in common tells
 * how the list is written; by that, each line becomes entries. A line that doesn't fit is told, never dropped.
 */

// An entry

const BRACKETS: Record<string, string> = { '(': ')', '（': '）', '【': '】', '〔': '〕', '〈': '〉', '「': '」', '“': '”', '[': ']' }

/** A meaning without the brackets that stand around all of it, or around its part of speech. */
function unwrapped(meaning: string): string {
  const last = BRACKETS[meaning[0]]
  const inner = meaning.slice(1, -1)
  if (last && meaning.endsWith(last) && !inner.includes(meaning[0]) && !inner.includes(last)) return inner.trim()
  const [bracketed, label] = /^[(（[【<〈]([A-Za-z][^)）\]】>〉]{0,40})[)）\]】>〉][\s*:：–—-]*/.exec(meaning) ?? []
  return bracketed && isLabelInside(label) ? `${label.trim()} ${meaning.slice(bracketed.length)}` : meaning
}

/** A part of speech and what parts it from its meaning: “v.,放弃”, “verb – 放弃”. */
const LABEL_COLUMN = new RegExp(`^([A-Za-z]+\\.?)\\s?[,;:：=–—-]+\\s?(?=[(（]?[${HAN}])`)

/** The English and the Chinese half of an entry, as they were written; null when it has only one. */
export function halvesOf(entry: string): { english: string; meaning: string } | null {
  if (entry.length > LONGEST_ENTRY || !CHINESE.test(entry)) return null
  const text = withoutSounds(entry)
  const { kinds, at } = piecesOf(text)
  // The meaning begins with the first piece that is neither English nor a sign.
  const [english] = /^[e-]*e/.exec(kinds) ?? []
  if (!english) return null
  const meaning = text
    .slice(at[kinds.search(/[^e-]|$/)])
    .replace(/\s+/g, ' ')
    .replace(/^[\s:：,，;；–—-]+/, '')
    .replace(LABEL_COLUMN, '$1 ')
  return { english: text.slice(0, at[english.length]), meaning: withShortLabel(unwrapped(meaning.trim())) }
}

// Several entries in a line

/** Not “sb对” and “sth感兴趣” of “使sb对sth感兴趣” */
const isEntry = (text: string) => {
  const english = normalizeVocabularyDisplay(halvesOf(text)?.english ?? '')
  return HEADWORD.test(english) && !/^(?:sb|sth)\.?$/.test(english) && !goesOn(text)
}

/** “They left.”, but not “help sb.” or “at 5 a.m.” */
const isStatement = (english: string) => /\.$/.test(english) && !/\b(?:sb|sth|etc|[A-Z]|[ap]\.m)\.$/.test(english)
const isSentence = (english: string) => /[!?]$/.test(english) || isStatement(english)

/** “went 去，go 的过去式”, “happy 快乐的 opp. sad 悲伤的” */
const EXPLAINS = new RegExp(`^(?:[a-z.]+\\.\\s|[^${HAN}]*(?:的|过去式|过去分词|现在分词|复数|单数|比较级|最高级))`)
/** Whether a text belongs to the word before it: as an example, as what is used together with it, or as a form of it. */
function belongsTo(word: string, text: string): boolean {
  const english = halvesOf(text)?.english ?? ''
  return withoutWord(english, word) !== english || (isSentence(english) && !isSentence(word)) || EXPLAINS.test(text)
}

/** What may stand between two entries in a message. */
const BETWEEN = /^[\s，,、；;。？！/→↔≠—–-]*$/

/**
 * A line's entries: several when it has columns or is a list itself, each a headword with its meaning. Otherwise the English behind a
 * meaning belongs to that: it is an example, or what is used together with the word.
 */
function entriesOf(line: string): string[] {
  if (line.length > LONGEST_ROW) return [line]
  const { kinds, at } = piecesOf(line)
  const isTable = line.includes('\t')
  /** Where English follows Chinese: the end of the one, and the start of the other behind its number. */
  const places = Array.from(kinds.matchAll(/(?=[ne])(?<=c[tf-]*)(?:n-*)?e/g), ({ index, 0: { length } }) => {
    let last = index
    while (/[tf-]/.test(kinds[last - 1])) last -= 1
    const between = line.slice(at[last], at[index])
    const isColumn = isTable ? between.includes('\t') : length > 1 || /\s{2}/.test(between)
    return { end: at[last], between, start: at[index + length - 1], isColumn }
  })
  const columns = places.filter(({ isColumn }) => isColumn)
  // “用email联系” is no entry, but three of that kind are a list.
  const isRow = !isTable && places.every(({ between }) => BETWEEN.test(between) && (between || places.length > 1))
  for (const starts of isRow ? [columns, places] : [columns]) {
    const [first, ...others] = [0, ...starts.map(({ start }) => start)].map((start, i) => line.slice(start, starts[i]?.end))
    const word = halvesOf(first)?.english ?? ''
    if ((isEntry(first) || goesOn(first)) && others.every(isEntry) && !others.every(entry => belongsTo(word, entry)))
      return [first, ...others]
  }
  return [line]
}

const LONGEST_ROW = 100_000

// A list

const ORDER = '请按“英文 中文释义”填写'
/** A part of speech before its word, or grown together with it: “n. gravity 重力”, “gravityn. 重力”. */
const NO_WORD = /^[a-z]*(?:[ntvi]|ad?[jv]?|prep|conj|num)\.(?:$|\s[a-z]{2})/
const TOO_LONG = '词条或释义过长'

/** An entry has another meaning, in the next line or further down. Tells when that is too much. */
export function addMeaning(meaning: string, entry: VocabularyImportItem): string {
  if (entry.meaningZh.includes(meaning)) return ''
  const both = `${entry.meaningZh.replace(/[;；]$/, '')}；${meaning}`
  if (both.length > MAX_MEANING) return TOO_LONG
  entry.meaningZh = both
  return ''
}

/** “放弃”, “（使）平静” */
const isMeaning = (text: string) => chineseAt(text) >= 0 && !/[A-Za-z]/.test(text.slice(0, chineseAt(text)))

/** Whether a meaning is the rest of one that had no room in the line before. */
const isRest = (line: Line, before: Line) => /[，,、；;（(]$/.test(before.text) || (line.hasPage && !before.hasPage)

/** What phrases say of themselves isn't in their examples: “give sb. a hand”, “keep doing sth.” */
const OWN_WORD = /\b(?!(?:sb|sth|one's|do|doing)\b)[A-Za-z'-]{2,}/g

/** Whether a sentence has most words of the entry above it. “I'm fine.” below “hello” is to be learned, too. */
function isExample(sentence: string, entry: string): boolean {
  if (!isSentence(sentence) || isSentence(entry)) return false
  const words = entry.match(OWN_WORD) ?? []
  return 2 * words.filter(word => withoutWord(sentence, word) !== sentence).length > words.length
}

/** Whether most words have an example below them. */
function hasExamples(items: readonly VocabularyImportItem[]): boolean {
  const words = items.filter(({ inputText }) => !isSentence(inputText)).length
  return 2 * items.filter(({ inputText }, i) => i > 0 && isExample(inputText, items[i - 1].inputText)).length > words
}

/** Reads pasted lines, each an English headword with its Chinese meaning, which may go on in the next lines or begin there. */
export function parsePastedVocabularyPairs(value: string, { maxItems = 1000 }: { maxItems?: number } = {}) {
  const { lines, count } = linesOf(value)
  const items: VocabularyImportItem[] = []
  const errors: VocabularyImportIssue[] = []
  const known = new Map<string, VocabularyImportItem>()
  let duplicateCount = 0
  /** The entry above, whose meaning may go on. */
  let above: VocabularyImportItem | null = null
  /** A headword whose meaning is still to come. */
  let headword = null as Line | null

  const refuse = (message: string, { lineNumber, source }: Line) => {
    errors.push({ lineNumber, message, source })
    above = null
  }

  /** Takes an entry over, or tells what is wrong with it. */
  function read(entry: string, lineNumber: number): string {
    if (goesOn(entry)) return above ? addMeaning(entry.replace(/\s+/g, ' ').trim(), above) : ORDER
    const halves = halvesOf(entry)
    if (!halves || NO_WORD.test(halves.english)) return ORDER
    const inputText = normalizeVocabularyDisplay(halves.english)
    if (!HEADWORD.test(inputText)) return '英文词或词组格式不正确'
    if (inputText.length > MAX_HEADWORD || halves.meaning.length > MAX_MEANING) return TOO_LONG
    const normalizedText = normalizeVocabularyText(inputText)
    above = known.get(normalizedText) ?? null
    if (above) {
      duplicateCount += 1
      return addMeaning(halves.meaning, above)
    }
    const [sourceOrder, lexicalType] = [items.length + 1, lexicalTypeOf(normalizedText)]
    above = { sourceOrder, lineNumber, inputText, normalizedText, lexicalType, meaningZh: halves.meaning }
    known.set(normalizedText, above)
    items.push(above)
    return ''
  }

  function take(line: Line) {
    const message = entriesOf(line.text)
      .map(entry => read(entry, line.lineNumber))
      .find(Boolean)
    if (message) refuse(message, line)
  }

  function goOn(entry: VocabularyImportItem, line: Line) {
    if (entry.meaningZh.length + line.text.length > MAX_MEANING) refuse(TOO_LONG, line)
    else entry.meaningZh += line.text
  }

  // A book that was pasted by mistake isn't read to its end.
  const isTooMuch = () => Math.max(items.length, errors.length, duplicateCount) > maxItems

  for (const [i, line] of lines.entries()) {
    if (isTooMuch()) break
    const { text } = line
    const first = headword
    const whole = first && together(first, line)
    headword = null
    if (line.isLost) {
      if (first) refuse(ORDER, first)
      refuse(ORDER, line)
    } else if (whole && isBetween(text)) headword = whole
    else if (whole && (goesOn(text) || isMeaning(text))) take(whole)
    else {
      if (first) refuse(ORDER, first)
      if (isHeading(text)) refuse(ORDER, line)
      else if (/^[A-Za-z][^\t]*$/.test(withoutSounds(text)) && !CHINESE.test(withoutSounds(text))) headword = line
      else if (above && isMeaning(text) && isRest(line, lines[i - 1])) goOn(above, line)
      else take(line)
    }
  }
  if (headword) refuse(ORDER, headword)
  if (isTooMuch()) errors.push({ lineNumber: 0, message: `一次最多导入 ${maxItems} 个词条`, source: '' })
  const examples = new Set(hasExamples(items) ? items.filter(({ inputText }) => isSentence(inputText)) : [])
  for (const item of examples) errors.push({ lineNumber: item.lineNumber, message: '这是例句', source: vocabularyText([item]) })
  const entries = items.filter(item => !examples.has(item)).slice(0, maxItems)
  return { items: entries.map((item, i) => ({ ...item, sourceOrder: i + 1 })), errors, duplicateCount, sourceLineCount: count }
}

export type WordList = ReturnType<typeof parsePastedVocabularyPairs>

/** A short English text with a meaning behind it, and no sentence: “The climate (气候) is changing.” explains one of its words. */
const isWord = ({ inputText, meaningZh }: VocabularyImportItem) =>
  inputText.split(' ').length <= 5 && !isSentence(inputText) && !LINE.test(inputText) && !GLOSS.test(meaningZh)
/** Songs and subtitles have no full stops: “I was wondering”. */
const LINE = /^[A-Z]\S*(?: [a-z]\S*){2}/
const GLOSS = new RegExp(`[${HAN}][)）]\\s*[a-z]`)

/** What a text holds when half of its lines are a word list; null for an article, also beside its translation. */
export function wordListIn(text: string, maxItems: number): WordList | null {
  if (!CHINESE.test(text)) return null
  const list = parsePastedVocabularyPairs(text, { maxItems })
  const { items, errors } = list
  if (2 * items.filter(isWord).length < Math.max(3, items.length + errors.length)) return null
  const tooMuch = errors.find(({ lineNumber }) => lineNumber === 0)
  if (tooMuch) throw new Error(tooMuch.message)
  return list
}

/** A meaning in one line. */
export const meaningInOneLine = (meaning: string) => meaning.trim().replace(/\s*[\r\n]+\s*/g, '；')

/** Entries as `parsePastedVocabularyPairs` reads them again. A tab keeps a meaning whole that has other letters. */
export const vocabularyText = (items: readonly Pick<VocabularyImportItem, 'inputText' | 'meaningZh'>[]): string =>
  items
    .map(({ inputText, meaningZh }) => {
      const meaning = meaningInOneLine(meaningZh)
      return `${inputText}${CHINESE.test(meaning.charAt(0)) && !/[A-Za-z\d]/.test(meaning) ? ' ' : '\t'}${meaning}`
    })
    .join('\n')
