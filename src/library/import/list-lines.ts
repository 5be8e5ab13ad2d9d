import { withoutRadicals } from '../../engine/meaning.ts'
import { exampleLookupVariants } from '../../engine/word-forms.ts'
import { chineseAt, goesOn, isBetween, isLabel, LONGEST_ENTRY, piecesOf } from './list-pieces.ts'
import { CHINESE, HAN } from './vocabulary-rows.ts'

/**
 * The lines of a word list, all in the same form: English, then Chinese, without numbers, bullets and pages. What most lines have in common
 * tells how the list is written.
 */

export interface Line {
  text: string
  /** From 1. */
  lineNumber: number
  source: string
  /** A page stood behind its entry, as in most lines. */
  hasPage: boolean
}

// Signs

const WRITTEN_OUT: Record<string, string> = {
  noun: 'n.',
  verb: 'v.',
  adjective: 'adj.',
  adverb: 'adv.',
  preposition: 'prep.',
  conjunction: 'conj.',
  pronoun: 'pron.',
}
const LONG = Object.keys(WRITTEN_OUT).join('|')
const LONG_LABEL = new RegExp(`^(?:${LONG})$|(?<=[a-z] \\(?)(?:${LONG})(?=\\)? ?[${HAN}])`)
/** Cards of other applications are pieces of web pages. */
const MARKUP = /<\/?(?:[abiu]|br|div|em|font|img|li|ol|p|span|strong|sub|sup|ul)(?:\s[^<>]*)?\/?>|&nbsp;|\[sound:[^\][]*\]/gi

/** A line in the usual signs: without markup and the quotes of a cell, in the letters of an English keyboard. Chinese punctuation belongs to meanings. */
function plain(line: string): string {
  const text = withoutRadicals(line)
    .replace(/[Ａ-Ｚａ-ｚ０-９．［］＊＋]/g, sign => String.fromCharCode(sign.charCodeAt(0) - 0xfee0))
    .replace(/^(?:["“]([^"”]+)["”]|['‘]([^'’]+)['’])/, '$1$2')
    .replace(/\*\*|`|\ufe0f|(?<=^|[\t,;])"|"(?=[\t,;]|$)/g, '')
    .replace(MARKUP, ' ')
    .replace(/\|+/g, '\t')
    .trim()
  // A "proper noun 专有名词" is no entry of "proper".
  return text.includes('词') ? text : text.replace(LONG_LABEL, label => WRITTEN_OUT[label])
}

/** AI chats name what each line of an entry tells: “释义：丰富的”. */
const FIELD = /^(?:单词|英文|音标|发音|中文|(?:中文)?(?:释义|意思|含义|翻译))\s*[:：]\s*(?=\S)/
const LABEL_FIELD = /^词性\s*[:：]\s*(?:.*?([a-z]+\.).*|(.词|形容词).*)$/
const IN_CHINESE: Record<string, string> = {
  名词: 'n.',
  动词: 'v.',
  形容词: 'adj.',
  副词: 'adv.',
  介词: 'prep.',
  连词: 'conj.',
  代词: 'pron.',
}

/** A cell of a table that has several lines. */
const CELL = /(?<=[\t,])"(?:[^"\t]|"")*"(?=[\t,]|\r?\n|$)/g

// Numbers and pages

/** What stands before an entry: any sign but the hyphen of “-able”, boxes to tick, and letters as in “A. above”. */
const BULLET =
  /^(?:-\s+|[^\p{L}\p{N}\p{Sc}\s°.([（【「/{-]|[\u2460-\u249b]|\d\u20e3|[([（][ ivx]{0,4}[)\]）]|[A-Za-z][)）]|[A-Z][.、](?: (?=[a-z])|(?=[a-z]{3}))|\s)+/u
const NUMBER = /^[([（【「]?\d{1,4}\s*(?:[.．、,，:：)）\]】」]|\t)\s*(?=[^\d\s])/
/** Without a sign behind it, a number may belong to the entry: “24 hours”. In a list there is a next one. */
const BARE_NUMBER = new RegExp(
  `(?:(?<=^|\\t)|(?<= {2}|\\u3000{2}|[${HAN}] )(?=\\d+ [A-Za-z]))(\\d{1,4})(?:[ \\t]{1,9}(?=[^\\d\\s.,、)])|(?=[a-z]{3}))`,
  'gm',
)

/** Where in a textbook an entry stands, in the first columns. */
const PLACE = /^(?:(?:[A-Za-z]{0,7}\.? ?\d+|第\S{1,5})\t\s*)+(?=([^\t]+)\t)/
/** The same at the end, and how important the entry is. */
const PAGE = /\s(?:[Pp]\.?\s?\d{1,3}|[★☆*]{1,5})$|[\t,;]\s{0,3}\d{1,4}$/
/** Any such sign behind the Chinese, where most lines have one: `(12)`, `U1`, `…… 12`, `2027-01-02`. */
const LISTED_PAGE = new RegExp(
  `(?<=[${HAN})）】；。！？…])(?:\\s*[,;]\\s*|\\s+(?:[.…·]{2,}\\s*)?[([（]?|[([（])[Pp]{0,2}\\.?\\s?[LMSU]?\\d[\\d\\s/:-]*[)\\]）]?(?=\\t|$)`,
  'g',
)

// Order

const ENDS_ENGLISH = new RegExp(`[A-Za-z][^A-Za-z${HAN}]*$`)
const CHAPTER = /^(?:第\S{1,3}[课元章节]|[一二三四五六七八九十]、|例句?[:：])/
/** “苹果 apple” and “n. 苹果 apple”, but no heading. */
function beginsChinese(text: string): boolean {
  const before = text.slice(0, Math.max(0, chineseAt(text)))
  return ENDS_ENGLISH.test(text) && CHINESE.test(text) && !CHAPTER.test(text) && (!/[A-Za-z]/.test(before) || isLabel(before))
}

const NEXT_NUMBER = new RegExp(`(?<=[A-Za-z.)] )\\d{1,4} (?=[${HAN}])`, 'g')
/** The entries of a line that begin in Chinese, each as two columns with the English first. */
function turned(text: string): string {
  // Right at the beginning, a part of speech would be taken for a word, and the next entry's number for the end of the English.
  const line = ` ${text.replace(NEXT_NUMBER, '')}`
  const { kinds, at } = piecesOf(line)
  const entries = Array.from(
    kinds.matchAll(/((?:l-*)?c[^el]*)(l?)-*([ef](?:[ef-]*[ef])?)/g),
    ({ index, 0: { length }, 1: chinese, 2: label, 3: english }) => {
      const part = (first: number, count: number) => line.slice(at[first], at[first + count]).trim()
      const meaning = part(index, chinese.length).replace(/[\s:：=,，—–-]+$/, '')
      return `${part(index + length - english.length, english.length)}\t${part(index + chinese.length, label.length)} ${meaning}`
    },
  )
  return entries.join('\t') || text
}

/** “n. gravity 重力” with the part of speech behind its word. */
function labelBehind(entry: string): string {
  const [label = ''] = /^[(（[]?(?:[A-Za-z]{1,6}\.[^A-Za-z]*)+(?<=[\s)）\]])(?=[A-Za-z])/.exec(entry) ?? []
  if (!isLabel(label)) return entry
  const word = entry.slice(label.length, chineseAt(entry))
  return `${word.trim()}\t${label.trim()} ${entry.slice(label.length + word.length)}`
}

/** “go went gone 去”, “lie, lay, lain 躺”, “good better best 好的” */
const FORMS = new RegExp(
  `^([A-Za-z]+)([\\s,，/—–-]{1,3})([A-Za-z]+(?:/[A-Za-z]+)?\\2[A-Za-z]+(?:/[A-Za-z]+)?)(?=[^A-Za-z]*(?:[a-z]{1,4}\\. ?)?[${HAN}])`,
)
/** A word with its own forms in the next column: “catch a cold” has none. */
const withForms = (entry: string) =>
  entry.replace(FORMS, (written, word: string, _, forms: string) =>
    forms.match(/[A-Za-z]+/g)!.every(form => exampleLookupVariants(form).includes(word.toLowerCase())) ? `${word}\t${forms}` : written,
  )

/** What stands above a part of a list or on the edge of its page: "Unit 3 旅行", "II. 短语", "Page 12". */
const HEADING = new RegExp(
  `^(?:(?:starter |welcome )?(?:unit|lesson|module|chapter|part|section|list|day|week|book|text|topic|test|page)s? ?(?:\\d|(?:one|two|three|four|five|six|seven|eight|nine|ten)(?! ?[a-z]))|(?:[ivx]{1,4}|[a-z])[.、] ?[${HAN}])`,
  'i',
)
export const isHeading = (text: string) => HEADING.test(text) && !goesOn(text)

/** Above a whole list. Taken for the first meaning, it would give each word its neighbour's. */
const TITLE = /[:：]$|单词|词汇|词组|短语|第.{1,3}[课元]|册/

/** Whether a line is a headword, `e`, or a meaning, `c`, and nothing else. */
function kindOf({ text }: Line): string {
  if (/[A-Za-z]/.test(text)) return CHINESE.test(text) || isHeading(text) || isBetween(text) ? '-' : 'e'
  return CHINESE.test(text) ? 'c' : '-'
}

/**
 * Joins headwords with their meanings where each has a line of its own and the meaning comes first, or where one column was copied after the
 * other. A headword above its meaning stays as it is, since more may follow there.
 */
function joined(lines: readonly Line[]): Line[] {
  const kinds = lines.map((line, i) => (i === 0 && TITLE.test(line.text) ? '-' : kindOf(line))).join('')
  const alone = kinds.replaceAll('-', '')
  const isChineseFirst = /^c+e.*ce+$/.test(alone) && 2 * alone.length > kinds.length
  const meanings = new Map<number, number>()
  for (const { 0: run, index } of kinds.matchAll(isChineseFirst ? /c+e+/g : /e{3,}c{3,}/g)) {
    const count = run.replaceAll('c', '').length
    const first = index + run.indexOf('e')
    const distance = isChineseFirst ? -count : count
    // There may be a heading above the meanings, but none of them may be missing.
    if (isChineseFirst ? 2 * count > run.length : 2 * count !== run.length) continue
    for (let at = first; at < first + count; at += 1) meanings.set(at, at + distance)
  }
  const taken = new Set(meanings.values())
  return lines.flatMap((line, at) => {
    const meaning = lines[meanings.get(at) ?? -1]
    if (!meaning) return taken.has(at) ? [] : line
    return { ...line, text: `${line.text}\t${meaning.text}`, source: `${line.source} ${meaning.source}` }
  })
}

// All together

const isMost = (lines: readonly string[], test: (line: string) => boolean) => 2 * lines.filter(test).length > lines.length

/** The lines that hold letters: what holds none, as a page number or a ruled line, can't be lost. */
export function linesOf(value: string): { lines: Line[]; count: number } {
  const all = value
    .replace(/^\ufeff/, '')
    .replace(CELL, cell => cell.replace(/\s*\n\s*/g, '；'))
    .split(/\r?\n/)
  const given = all.flatMap((line, i) => {
    const source = line.trim()
    return /\p{L}/u.test(source) ? { text: plain(source), lineNumber: i + 1, source } : []
  })

  // How the list is written
  const entries = given.flatMap(({ text }) => (text.length < LONGEST_ENTRY && CHINESE.test(text) ? text : []))
  const isPaged = entries.length > 1 && isMost(entries, text => text.search(LISTED_PAGE) > 0)
  const isChineseFirst = isMost(
    entries.filter(text => /[A-Za-z]/.test(text)),
    text => beginsChinese(text.replace(NUMBER, '')),
  )
  const numbers = new Set(Array.from(value.matchAll(BARE_NUMBER), ([, number]) => Number(number)))
  const counts = (number: number) => numbers.has(number + 1) || numbers.has(number - 1)

  const lines = given.map((line): Line => {
    const isEntry = line.text.length < LONGEST_ENTRY && CHINESE.test(line.text)
    // Before a part of speech it is the word: MP3, A4.
    const placed = line.text.replace(PLACE, (place, next: string) => (isBetween(next) ? place : ''))
    const unpaged = isEntry && isPaged ? placed.replace(LISTED_PAGE, '') : placed
    const bare = (isEntry ? unpaged.replace(PAGE, '') : unpaged)
      .replace(BARE_NUMBER, (written, number: string) => (counts(Number(number)) ? `${number}. ` : written))
      .replace(BULLET, '')
      .replace(NUMBER, '')
      .replace(BULLET, '')
      .replace(FIELD, '')
      .replace(LABEL_FIELD, (field, label?: string, name = '') => label ?? IN_CHINESE[name] ?? field)
    const ordered = isChineseFirst && isEntry && beginsChinese(bare) ? turned(bare) : bare
    return { ...line, text: isEntry ? withForms(labelBehind(ordered)) : ordered, hasPage: unpaged !== placed }
  })
  return { lines: joined(lines), count: all.length }
}
