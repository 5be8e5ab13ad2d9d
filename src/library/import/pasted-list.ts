import { withoutRadicals } from '../../engine/meaning.ts'
import { PART_OF_SPEECH } from '../../engine/rare-meanings.ts'
import { normalizeVocabularyDisplay, normalizeVocabularyText } from '../../engine/spelling.ts'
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

/** Word lists as people have them: from textbooks, spreadsheets, dictionaries, photographs and messages. */

const LABEL = `(?:v\\.t|v\\.i|link(?:ing)?\\s?v|${PART_OF_SPEECH}|interj|excl|modal v|quant|phr|pl|ad|a)`
/** Some write them with a capital, others without the dot; no headword ends in one of these. */
const PLAIN_LABEL = '(?:link(?:ing)? ?v|aux v|n|vt|vi|v|adj|adv|prep|conj|pron|num|aux|interj|quant|abbr)'
const CAPITALISED = 'N|V|Vt|Vi|Adj|Adv|Prep|Conj|Pron|Num|Int|Interj|Phr'
const CAPITAL_LABEL = `(?:${CAPITALISED}|${CAPITALISED.toUpperCase()})`
const LETTER = new RegExp(`[A-Za-z${HAN}]`)
/** Parts of speech, each with what may separate it from the next. */
const LABELS = new RegExp(`(?<![A-Za-z])(?:(?:${LABEL}|${CAPITAL_LABEL})\\.|${PLAIN_LABEL}(?![A-Za-z]))[\\s/&,]*`, 'g')
const isLabel = (text: string) => /[A-Za-z]/.test(text) && !LETTER.test(text.replace(LABELS, ''))
const WRITTEN_OUT: Record<string, string> = {
  noun: 'n.',
  verb: 'v.',
  adjective: 'adj.',
  adverb: 'adv.',
  preposition: 'prep.',
  conjunction: 'conj.',
  pronoun: 'pron.',
}
/**
 * Where the meaning begins, though its first Chinese character stands later: at a part of speech, the number of its first sense, the next
 * column of a table, a bracket that stays open or holds other forms or spellings, or what is used like the headword or together with it.
 */
const MEANING_BEGINS = new RegExp(
  [
    // In “be + adj. + of sb.” it stands for a word.
    `(?:(?<!\\+)[\\s(:：,，;；]|(?<=\\)))(?:${LABEL}|${CAPITAL_LABEL})\\.(?:(?![A-Za-z]|\\s*\\+)|(?=${LABEL}\\.))`,
    `(?:\\s|\\()${PLAIN_LABEL}(?:\\s*[/&,]\\s*${PLAIN_LABEL}){0,3}[\\s),，:：]*$`,
    `\\(${PLAIN_LABEL}\\)`,
    '[\u2460-\u249b\\t|]|[\\s(]1[.、)](?!\\d)',
    '\\((?=[^()]{0,80}[,，=]|(?:N?AmE|BrE|also) [a-z-])|=(?=\\s?[A-Za-z])|\\+(?=[A-Za-z])|,(?= ?[a-z]+, ?[a-z]+\\s*$)',
    '[({<〔〈《「“][^)({<〔〈《「“]*$|[[【]',
  ].join('|'),
)

const IPA = `[^\\x00-\\x7f${HAN}]`
const PHONETIC = 'ˈˌəɪʊɔæʌɑɒɜθðʃʒŋː'
const SOUND = `(?:${[
  `\\[[^\\][\\x80-\\uffff]*${IPA}[^\\][${HAN}]*\\]`,
  `/[^/\\x80-\\uffff]*${IPA}[^/${HAN}]*/`,
  `\\[(?!${LABEL}\\b)[a-z:']+\\]`,
  `(?<=^|\\s)/[a-z:']+/`,
  `\\[(?:[英美]\\s*[^\\][${HAN}]+)+\\]`,
  `[({][^(){}${HAN}${PHONETIC}]*[${PHONETIC}][^(){}${HAN}]*[)}]`,
  // In a column of its own
  `(?<=[\\s,])[a-z(]*[${PHONETIC}][a-z()ɡɛ'.:${PHONETIC}]*(?=[\\s,]|$)`,
].join('|')})`
/** Whose sound it is. “US” and “UK” are words, too. */
const COUNTRY = `(?:(?:[英美]式?|KK|DJ)[:：]?|(?:UK|US)(?:[:：]|(?=\\s*${SOUND}\\s*(?:UK|US))|(?<=[/\\]]\\s*(?:UK|US))))`
/** How a headword sounds, in one or several countries. */
const SOUNDS = new RegExp(`(?:(?:${COUNTRY}\\s*)?${SOUND}[\\s,，;；]*)+`)
/** An entry without the sound that stands before its meaning, or at its end. */
function unpronounced(entry: string): string {
  const sounds = SOUNDS.exec(entry)
  if (!sounds) return entry
  const [before, after] = [entry.slice(0, sounds.index), entry.slice(sounds.index + sounds[0].length)]
  return CHINESE.test(before) && (after || !/[^\x00-\x7f]/.test(sounds[0])) ? entry : `${before} ${after}`
}

/** What belongs to the entry above: a part of speech with its meaning. A textbook gives each a line of its own. */
function goesOn(line: string): boolean {
  const text = unpronounced(line)
  const chinese = text.search(CHINESE)
  return chinese > 0 && isLabel(text.slice(0, chinese)) && !WORD_LIKE_LABEL.test(text)
}
/** The word, as in "prep n. 准备" and "link v. 连接": verbs like “seem”, which are marked as link v., mean something else. */
const WORD_LIKE_LABEL = /^[^A-Za-z]*(?:prep\s+n\b|link\s+v\b.*[连联链接])/

/** A line in the usual signs: without markup and the quotes of a cell, in the letters of an English keyboard. Chinese punctuation belongs to meanings. */
function plain(line: string): string {
  const text = withoutRadicals(line)
    .replace(/[Ａ-Ｚａ-ｚ０-９．［］＊＋]/g, sign => String.fromCharCode(sign.charCodeAt(0) - 0xfee0))
    .replace(/^["“]([^"”]+)["”]/, '$1')
    .replace(/\*\*|`|(?<=^|[\t,;])"|"(?=[\t,;]|$)/g, '')
    .replace(MARKUP, ' ')
  // A "proper noun 专有名词" is no entry of "proper".
  return text.endsWith('词') ? text : text.replace(LONG_LABEL, label => WRITTEN_OUT[label])
}
/** Cards of other applications are pieces of web pages. */
const MARKUP = /<\/?(?:[abiu]|br|div|em|font|img|li|ol|p|span|strong|sub|sup|ul)(?:\s[^<>]*)?\/?>|&nbsp;|\[sound:[^\]]*\]/gi
const LONG_LABEL = new RegExp(
  `^(?:${Object.keys(WRITTEN_OUT).join('|')})$|(?<=[a-z] \\(?)(?:${Object.keys(WRITTEN_OUT).join('|')})(?=\\)? ?[${HAN}])`,
)

const BULLET =
  /^(?:[-–—]\s+|(?:[*★☆▲△◆◇■·•●▪◦►▶→☐□√✓|>\u2460-\u2473]|\p{Extended_Pictographic}|\d?\ufe0f?\u20e3|\ufe0f|[([（][ x]?[)\]）]|[A-Za-z][)）]|[A-Z][.、] (?=[a-z]))\s*)+/u
const NUMBER = new RegExp(`^[([（【「]?(\\d{1,4})(?:\\s*[.．、,:：)）\\]】」]\\s*|\\t\\s*|( +))(?=[*★☆A-Za-z${HAN}])`)
/** What stands above a part of a list or on the edge of its page: "Unit 3 旅行", "II. 短语", "Page 12". */
const HEADING = new RegExp(
  `^(?:(?:starter |welcome )?(?:unit|lesson|module|chapter|part|section|list|day|week|book|text|topic|test|page)s? ?(?:\\d|(?:one|two|three|four|five|six|seven|eight|nine|ten)(?! ?[a-z]))|(?:[ivx]{1,4}|[a-z])[.、] ?[${HAN}])`,
  'i',
)
/** Columns that tell where in a textbook an entry stands. */
const PLACE = /^(?:(?:(?:unit|module|lesson|book|list|day|week|page|p)\.? ?\d+|第\S{1,5})\t\s*)+/i
/** The end of one entry and the beginning of the next, where a list stands in columns. */
const GAP = '(?:\\t+| {2,}|\\u3000{2,})'
const NEXT_COLUMN = new RegExp(
  `(?<=[${HAN})）】。；;…])(?:${GAP}(?=\\d{1,4} [A-Za-z])|(?:${GAP}|\\s*\\|\\s*|\\s*(?=[(（\\d\\u2460-\\u2473]))(?=(?:(?:[\\u2460-\\u2473]|[(（]?\\d{1,4}[.、)）])\\s*)?[A-Za-z]))`,
)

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
  const [bracketed, label] = /^[(（[【]([^)）\]】]{1,40})[)）\]】]\s*/.exec(meaning) ?? []
  return bracketed && isLabel(label.trim()) ? `${label.trim()} ${meaning.slice(bracketed.length)}` : meaning
}

/** What a meaning like ……的数量 or ……之一 leaves open. */
const OPEN = /(?:…+|\.{3,})(?=的(?!确)|之)/

/** What is counted, not the end of the English: 1990年代, 12个. */
const COUNTED = /^(?:世纪|年(?!级)|[月天个岁]|小时|分钟)/

/** Where the first Chinese word begins. One like T恤, VIP客户 or 1990年代 begins with what the English has as well: T-shirt or t-shirt, VIP, 1990s. */
function beginOfChinese(text: string): number {
  const chinese = text.search(CHINESE)
  const open = OPEN.exec(text)
  if (open && open.index + open[0].length === chinese) return open.index
  const [, letters = ''] = /\s([A-Za-z\d]{1,9})$/.exec(text.slice(Math.max(0, chinese - 10), Math.max(0, chinese))) ?? []
  const begins = chinese - letters.length
  const otherwise = letters.toLowerCase() + (letters.length > 1 ? '\\b' : '-')
  const isRepeated = () => new RegExp(`\\b(?:${letters}|${otherwise})`).test(text.slice(0, begins))
  const isCounted = /^\d+$/.test(letters) && COUNTED.test(text.slice(chinese))
  return isCounted || (/[A-Z\d]/.test(letters) && isRepeated()) ? begins : chinese
}

/** What stands between headword and meaning, though a single dot belongs to the headword. */
const SEPARATES = /[\s:：\-‐‑‒–—−,，、;；=+|/>→*★☆~～…]/
const DOTS = /^\.\.|^.\.\./

/** The page of a textbook, or how important a word is. */
const PAGE = /\s(?:[Pp]\.?\s?\d{1,3}|[★☆*]{1,5})$|[\t,;]\s*\d{1,4}$/
/** In a table of commas, the part of speech and the column behind it. */
const LABEL_COLUMN = new RegExp(`^(${LABEL}\\.)[,;](?=[${HAN}])`)

/** “the + 比较级, the + 比较级 越……越……”: here the English isn't over with the first Chinese word. */
const PATTERN =
  /\+\s*(?:动词|动名词|名词|形容词|副词|代词|比较级|最高级|不定式|从句|宾语|过去分词|现在分词|原形)[^\s,，]*[\s,，].*[\u3400-\u9fff]/

/** The same where a whole list has it behind each entry, or in a column of its own: `(12)`, `p. 12`, `12`. */
const LISTED_PAGE = /(?:\s[(（[]?|[(（[])(?:[Pp]{1,2}\.?\s?)?\d{1,3}[)）\]]?(?=\t|$)/g

/** The English and the Chinese half of an entry, as they were written; null when it has only one. */
export function halvesOf(entry: string): { english: string; meaning: string } | null {
  // A paragraph is no entry, and the patterns below would take their time over it.
  if (entry.length > 4 * MAX_MEANING || !CHINESE.test(entry)) return null
  const text = unpronounced(entry).replace(PAGE, '').trim()
  const chinese = beginOfChinese(text)
  if (chinese <= 0) return null
  if (PATTERN.test(text)) return { english: text, meaning: '' }
  const before = text.slice(0, chinese).replace(/（/g, '(').replace(/）/g, ')')
  const label = before.search(MEANING_BEGINS)
  const begins = label > 0 ? label : chinese
  const meaning = text
    .slice(begins)
    .replace(/[\s|]+/g, ' ')
    .replace(/^[\s:：,，;；]+/, '')
    .replace(LABEL_COLUMN, '$1 ')
  let end = begins
  while (SEPARATES.test(text.charAt(end - 1)) || DOTS.test(text.slice(Math.max(0, end - 2), end + 1))) end -= 1
  const english = text.slice(0, end)
  return { english, meaning: unwrapped(meaning.trim()) }
}

/** Where the next entry of a row begins that stands in a message: "apple 苹果，banana 香蕉". Letters like those of X光, other forms of the word and what follows an "opp." belong to the meaning. */
const NEXT_IN_ROW = new RegExp(
  `(?<=[${HAN})）])(?:[，,、；;]\\s*| )(?=[a-z][a-z' .-]*[(（:：=]?\\s?[${HAN}])(?!to |[a-z.]+\\. [a-z]|[a-z' .-]*(?:的|过去|现在分词|复数|单数|比较级|最高级))`,
)

function isEntry(column: string): boolean {
  const english = halvesOf(column)?.english ?? ''
  return HEADWORD.test(english) && !english.endsWith('.') && english.split(/\s+/).length <= 5 && !goesOn(column)
}

/** A line's entries: several when it has columns or is a list itself, each a short headword with its meaning. */
function entriesOf(line: string): string[] {
  if (line.length > LONGEST_ROW) return [line]
  const columns = line.split(NEXT_COLUMN).map((column, i) => (i ? column.replace(BULLET, '').replace(NUMBER, '') : column))
  if (columns.every(isEntry) && columns.length > 1) return columns
  const row = line.split(NEXT_IN_ROW)
  // What is used together with a word stands behind its meaning, what belongs to that in brackets.
  const first = halvesOf(row[0])?.english.toLowerCase()
  const belongs = (column: string) => ` ${column} `.includes(` ${first} `) || /^[^(（]*[)）]/.test(column)
  return !row.slice(1).some(belongs) && row.every(isEntry) ? row : [line]
}

const LONGEST_ROW = 100_000
const ORDER = '请按“英文 中文释义”填写'
const TOO_LONG = '词条或释义过长'
/** How a word sounds, or its part of speech, on a line of its own. */
const isBetween = (text: string) => text.replace(SOUNDS, '') === '' || isLabel(text)

/** An entry has another meaning, in the next line or further down. Tells when that is too much. */
export function addMeaning(meaning: string, entry: VocabularyImportItem): string {
  if (entry.meaningZh.includes(meaning)) return ''
  const both = `${entry.meaningZh.replace(/[;；]$/, '')}；${meaning}`
  if (both.length > MAX_MEANING) return TOO_LONG
  entry.meaningZh = both
  return ''
}

/** A cell of a table that has several lines. */
const CELL = /\t"(?:[^"\t]|"")*"(?=\t|\r?\n|$)/g

/** “苹果 n. apple”, also with a number before it, but no heading. */
const CHINESE_FIRST = new RegExp(
  `^(?!第|[一二三四五六七八九十]、)([^A-Za-z]*[${HAN}][^A-Za-z]*?)[\\s:：=,，—-]*\\s((?:${LABEL}\\.\\s*)*)(\\(?[A-Za-z][^${HAN}]*)$`,
)
const turned = (text: string) => unpronounced(` ${text}`).trim().replace(CHINESE_FIRST, '$3\t$2$1')
/** Whether most of a list's lines are written so. In others it would be a heading, or an order to the reader. */
function beginsInChinese(lines: readonly string[]): boolean {
  const entries = lines.filter(line => line.length < MAX_MEANING && CHINESE.test(line) && /[A-Za-z]/.test(line))
  return 2 * entries.filter(line => CHINESE_FIRST.test(line.trim())).length > entries.length
}

/** Reads pasted lines, each an English headword with its Chinese meaning, which may go on in the next lines or begin there. */
export function parsePastedVocabularyPairs(value: string, { maxItems = 1000 }: { maxItems?: number } = {}) {
  const lines = value
    .replace(/^\ufeff/, '')
    .replace(CELL, cell => cell.replace(/\s*\n\s*/g, '；'))
    .split(/\r?\n/)
  const chineseFirst = beginsInChinese(lines)
  const items: VocabularyImportItem[] = []
  const errors: VocabularyImportIssue[] = []
  const known = new Map<string, VocabularyImportItem>()
  const written = lines.filter(line => CHINESE.test(line))
  const paged = written.filter(line => line.trim().search(LISTED_PAGE) > 0).length
  const isPaged = paged > 1 && paged > written.length / 2
  let duplicateCount = 0
  let lastNumber = 0
  /** A line's text with its number, from 1. */
  type Line = { text: string; lineNumber: number; source: string }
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
    const halves = halvesOf(entry)
    if (!halves) return ORDER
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

  function goOn(line: Line) {
    const message = above ? addMeaning(line.text.replace(/[\s|]+/g, ' '), above) : ORDER
    if (message) refuse(message, line)
  }

  function take(line: Line) {
    const message = entriesOf(line.text)
      .map(entry => read(entry, line.lineNumber))
      .find(Boolean)
    if (message) refuse(message, line)
  }

  // A book that was pasted by mistake isn't read to its end.
  const isTooMuch = () => Math.max(items.length, errors.length, duplicateCount) > maxItems

  for (const [index, given] of lines.entries()) {
    if (isTooMuch()) break
    const source = given.trim()
    // A page number or a ruled line holds nothing that could be lost.
    if (!/\p{L}/u.test(source)) continue
    let text = plain(source).replace(PLACE, '')
    if (isPaged && CHINESE.test(source)) text = text.replace(LISTED_PAGE, '')
    const first = headword
    headword = null
    if (first && isBetween(text)) {
      headword = { ...first, text: `${first.text} ${text}`, source: `${first.source} ${source}` }
      continue
    }
    if (first && (goesOn(text) || CHINESE.test(text.charAt(0)))) {
      const whole = { ...first, text: `${first.text}\t${text}`, source: `${first.source} ${source}` }
      if (goesOn(whole.text)) goOn(whole)
      else take(whole)
      continue
    }
    if (first) refuse(ORDER, first)
    if (goesOn(text)) {
      const line = { lineNumber: index + 1, source }
      // A cell of several lines has the row's next cells behind its last one.
      const [cell, ...next] = text.split(NEXT_COLUMN)
      const isRow = next.length > 0 && next.every(isEntry)
      goOn({ ...line, text: isRow ? cell : text })
      if (isRow) take({ ...line, text: next.join('\t') })
      continue
    }
    text = text.replace(BULLET, '')
    // Without a sign behind it, a number belongs to the list only when that counts.
    const [numbering, number, blank] = NUMBER.exec(text) ?? []
    const next = `${Number(number) + 1} `
    const counts = () =>
      Number(number) === lastNumber + 1 ||
      lines[index + 1]?.trim().startsWith(next) ||
      lines[index - 1]?.trim().startsWith(`${Number(number) - 1} `) ||
      new RegExp(`${GAP}${next}`).test(text)
    if (numbering && (!blank || counts())) {
      text = text.slice(numbering.length).replace(BULLET, '')
      lastNumber = Number(number)
    }
    if (chineseFirst) text = turned(text)
    const line = { text, lineNumber: index + 1, source }
    if (HEADING.test(text)) refuse(ORDER, line)
    else if (!CHINESE.test(unpronounced(text)) && /^[A-Za-z]/.test(text)) headword = line
    else take(line)
  }
  if (headword) refuse(ORDER, headword)
  if (isTooMuch()) errors.push({ lineNumber: 0, message: `一次最多导入 ${maxItems} 个词条`, source: '' })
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
