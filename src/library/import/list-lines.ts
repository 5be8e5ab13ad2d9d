import { withoutRadicals } from '../../engine/meaning.ts'
import { exampleLookupVariants, irregularPlurals, irregularVerbs } from '../../engine/word-forms.ts'
import { chineseAt, goesOn, isBetween, isLabel, LONGEST_ENTRY, piecesOf, withoutAnySounds } from './list-pieces.ts'
import { CHINESE, HAN } from './vocabulary-rows.ts'

/**
 * The lines of a word list, all in the same form: English, then Chinese, without numbers, bullets and pages. Each step takes the whole list,
 * since what most lines have in common tells how it is written.
 */

export interface Line {
  text: string
  /** From 1. */
  lineNumber: number
  source: string
  /** A page stood behind its entry, as in most lines. */
  hasPage: boolean
  /** A headword or a meaning, and nobody knows of which line: next to another one, it would become a wrong entry. */
  isLost?: boolean
}

const isMost = (lines: readonly Line[], test: (text: string) => boolean) => 2 * lines.filter(({ text }) => test(text)).length > lines.length
const hasChinese = ({ text }: Line) => text.length < LONGEST_ENTRY && CHINESE.test(text)

// Signs

/** A cell of a table that has several lines. */
const CELL = /(?<=[\t,])"(?:[^"\t]|"")*"(?=[\t,]|\r?\n|$)/g
/** Cards of other applications are pieces of web pages. */
const MARKUP = /<\/?(?:[abiu]|br|div|em|font|img|li|ol|p|span|strong|sub|sup|ul)(?:\s[^<>]*)?\/?>|&nbsp;|\[sound:[^\][]*\]/gi

/** “borrow 借入 vs lend 借出” */
const VERSUS = new RegExp(`(?<=[${HAN}）)]\\s?)vs\\.?(?=\\s?[A-Za-z])(?![A-Za-z])`, 'gi')

/**
 * A line in the usual signs: without markup, the quotes of a cell and what nobody sees, in the letters of an English keyboard. Chinese punctuation
 * belongs to meanings.
 */
const plain = (line: string) =>
  withoutRadicals(line)
    .replace(/[Ａ-Ｚａ-ｚ０-９．［］＊＋]/g, sign => String.fromCharCode(sign.charCodeAt(0) - 0xfee0))
    .replace(/\*\*|`|\p{Cf}|\ufe0f|(?<=^|[\t,;])"|"(?=[\t,;]|$)/gu, '')
    .replace(/(?<!\w)\*(?=\S)([^*]+)(?<=\S)\*/g, '$1')
    .replace(MARKUP, ' ')
    .replace(VERSUS, '/')
    .replace(/\|+/g, '\t')
    .trim()

// Pages

/** Where in a textbook an entry stands, in the first columns: “12”, “第一课”, “必修一⇥Unit 1”, “七上U1”. */
const PLACE = new RegExp(
  `^(?:(?:[A-Za-z]{0,7}\\.? ?\\d+|第\\S{1,5}|[${HAN}\\d]{1,12}(?<=[册上下一二三四五六七八九])\\s?(?:[Uu]nit|UNIT|[Mm]odule|[Ll]esson|[ULM]) ?\\d+)\\t\\s*)+(?=([^\\t]+)\\t)`,
)
/** A page at the end, or how important the entry is; in lists that were exported here, how well it is known. */
const PAGE = /\s(?:[Pp]\.?\s?\d{1,3}|[★☆*]{1,5})$|[\t,;]\s{0,3}(?:\d{1,4}|未学习|学习中|巩固中|已掌握)$/
/**
 * What is a page only where most lines have one behind their Chinese: `(12)`, `U1`, `…… 12`, `2027-01-02`; or, in the column behind the word, how
 * often that comes up.
 */
const LISTED_PAGE = new RegExp(
  `(?<=[A-Za-z][^\\t${HAN}]*)\\t\\s*\\d+\\s*(?=\\t)|(?<=[${HAN})）】；。！？…])(?:\\s*[,;]\\s*|\\s+(?:[.…·]{2,}\\s*)?[([（]?|[([（])[Pp]{0,2}\\.?\\s?[LMSU]?\\d[\\d\\s/:-]*[)\\]）]?(?=\\t|\\s{2}|$)`,
  'g',
)

function withoutPages(lines: readonly Line[]): Line[] {
  const entries = lines.filter(hasChinese)
  const isPaged = entries.length > 1 && isMost(entries, text => text.search(LISTED_PAGE) > 0)
  return lines.map(line => {
    // Before a part of speech it is the word: MP3, A4.
    const text = line.text.replace(PLACE, (place, next: string) => (isBetween(next) ? place : ''))
    if (!hasChinese(line)) return { ...line, text }
    const unlisted = isPaged ? text.replace(LISTED_PAGE, '') : text
    return { ...line, text: unlisted.replace(PAGE, ''), hasPage: unlisted !== text }
  })
}

// Numbers

/** What stands before an entry, in any order. */
const BEFORE = new RegExp(
  `^(?:${[
    // Signs, but not the hyphen of “-able”, and boxes to tick
    `[^\\p{L}\\p{N}\\p{Sc}°.([（【「/{“-]|“(?![${HAN}])|-\\s+|[([（][ ivx]{0,4}[)\\]）]`,
    // “A. above”, “②”, “(3) able”
    '[A-Za-z][)）]|[A-Z][.、](?: (?=[a-z])|(?=[a-z]{3}))|[\\u2460-\\u249b]|\\d\\u20e3',
    '[([（【「]?\\d{1,4}\\s*[\\t.、,，:：)）\\]】」]\\s*(?=[^\\d\\s])',
    // What messages say of a list, in its line: “今天听写：apple 苹果，pear 梨”, but not “单词：word”
    `(?:[A-Z][A-Za-z]{0,6} ?\\d|[^A-Za-z\\t:：]){0,40}(?:单词|词汇|词组|短语|[听默]写)[^A-Za-z\\t:：]{0,5}[:：]\\s*(?=[A-Za-z][^${HAN}]*[${HAN}])`,
    // What AI chats call a line: “释义：丰富的”
    '(?:单词|英文|音标|发音|词性|中文|(?:中文)?(?:释义|意思|含义|翻译))\\s*[:：]\\s*(?=\\S)',
  ].join('|')})+`,
  'u',
)
/** Without a sign behind it, a number may belong to the entry: “24 hours”. In a list there is a next one. */
const BARE_NUMBER = new RegExp(
  `(?:(?<=^|\\t)|(?<= {2}|\\u3000{2}|[${HAN}] )(?=\\d+ {1,9}[A-Za-z]))(\\d{1,4})(?:[ \\t]{1,9}(?=[^\\d\\s.,、)])|(?=[a-z]{3}))`,
  'g',
)

function withoutNumbers(lines: readonly Line[]): Line[] {
  const numbers = new Set(lines.flatMap(({ source }) => Array.from(source.matchAll(BARE_NUMBER), ([, number]) => Number(number))))
  const counts = (number: number) => numbers.has(number + 1) || numbers.has(number - 1)
  return lines.map(line => {
    // Further entries in the line keep theirs, in the usual form.
    const text = line.text.replace(BARE_NUMBER, (written, number: string) => (counts(Number(number)) ? `${number}. ` : written))
    return { ...line, text: text.replace(BEFORE, '') }
  })
}

// Order

/** What stands above a part of a list or on the edge of its page: "Unit 3 旅行", "PEP六年级下册 Unit 1", "第二课 Food", "ABB型", "II. 短语", "Page 12". */
const HEADING = new RegExp(
  `^(?:(?:starter |welcome )?(?:unit|lesson|module|chapter|part|section|list|day|week|book|text|topic|test|page)s? ?(?:\\d|(?:one|two|three|four|five|six|seven|eight|nine|ten)(?! ?[a-z]))|(?:[ivx]{1,4}|[a-z])[.、] ?[${HAN}]|pep[^a-z]{0,5}[一二三四五六1-6]|a\\W{0,2}[ab]\\W{0,2}[abc] ?[型式]|第\\S{1,3}[课元章节]|[一二三四五六七八九十]、|例句?[:：]|.*[${HAN}][:：]$)`,
  'i',
)
/** What calls the lines below it by their name: “KET词汇”, “U3 单词”, but not “Vocabulary 词汇” and “What's this word? 这是什么单词” */
const NAME_OF_LIST = new RegExp(`^[A-Z][^a-z.${HAN}]*[${HAN}]*(?:单词|词汇|短语|词组|生词|高频词)表?$`)
export const isHeading = (text: string) => (HEADING.test(text) || NAME_OF_LIST.test(text)) && !goesOn(text)

/** Letters of a meaning: “把A比作B”, “维生素C”, “AI技术”, “阻止sb做sth” */
const LETTERS = `(?<![A-Za-z] ?)([A-HJ-Z]|sb|sth|[A-Z]+(?=[${HAN}]))(?![\\w'-])`
const ALL_LETTERS = new RegExp(LETTERS, 'g')
/** Beside English, only what that has again: “把A比作B compare A to B”, but not “一只猫 A cat” */
const LETTERS_AGAIN = new RegExp(`${LETTERS}(?=(?:(?:sb|sth|[^a-z])*[${HAN}])?[^${HAN}]*(?<![A-Za-z])\\1(?![A-Za-z]))`, 'g')
const ENGLISH_WORD = new RegExp(`(?<![A-Za-z])(?!(?:sb|sth)(?![A-Za-z]))[A-Za-z]{2,}(?![A-Za-z${HAN}])`)
/** A line whose meaning is all Chinese, as long as it was. */
const withoutLetters = (text: string) =>
  text.replace(ENGLISH_WORD.test(text) ? LETTERS_AGAIN : ALL_LETTERS, letters => '某'.repeat(letters.length))

/** At the end of the line or of a column. */
const ENDS_ENGLISH = new RegExp(`[A-Za-z][^A-Za-z\\t${HAN}]*(?:\\t|$)`)
/** “苹果 apple” and “n. 苹果 apple”, but no heading. */
function beginsChinese(line: string): boolean {
  const text = withoutLetters(line)
  const before = text.slice(0, chineseAt(text))
  return ENDS_ENGLISH.test(text) && !isHeading(text) && (!/[A-Za-z]/.test(before) || isLabel(before))
}

/** “碳中和（carbon neutrality）” */
const IN_BRACKETS = /^([^A-Za-z]+)[(（]([^()（）]+)[)）]$/
/** “1 放弃 abandon 2 能力 ability” */
const NEXT_NUMBER = new RegExp(`(?<=[A-Za-z.)] +)\\d{1,4} (?=[${HAN}])`, 'g')
/** What parts a meaning from the English behind it: “分享→share”, “分享 = share”, but not “你好吗？How are you?” */
const PARTING = /[^\p{L}\p{N}\p{Pe}\p{Pf}\p{Sc}.…。?!？！%]+$/u
/** The entries of a line that begin in Chinese, each as two columns with the English first. */
function turned(text: string): string {
  // Right at the beginning, a part of speech would be taken for a word.
  const line = ` ${withoutAnySounds(text).replace(NEXT_NUMBER, '').replace(IN_BRACKETS, '$1 $2')}`
  const { kinds, at } = piecesOf(withoutLetters(line))
  const part = ([first, end]: readonly number[] = [0, 0]) => line.slice(at[first], at[end]).replace(/\s+/g, ' ').trim()
  const found = [...kinds.matchAll(/((?:l-*)?c[^el]*(?:l-*c[^el]*)*)(?:(l)-*)?([ef](?:[ef-]*[ef])?)/dg)]
  const entries = found.map(({ index, 0: { length }, indices = [] }, i) => {
    const [, meaning, label, english] = indices.map(part)
    // Further columns, such as an example, belong to the meaning, as they do where the English comes first.
    const rest = part([index + length, found[i + 1]?.index ?? kinds.length])
    return `${english}\t${label} ${meaning.replace(PARTING, '')}${/\p{L}/u.test(rest) ? ` ${rest}` : ''}`
  })
  return entries.join('\t') || text
}

/** “go went gone 去”, “lie, lay, lain 躺”, “box - boxes 盒子”, “go (went/gone) 去”. With the flag `u`, Safari wouldn't find the second sign. */
const FORMS = new RegExp(
  `^([A-Za-z]+)([\\s,，/→—–-]{1,3}|\\s?[(（])([A-Za-z]+(?:/[A-Za-z]+)?(?:\\2[A-Za-z]+(?:/[A-Za-z]+)?){0,3})(?!:?[A-Za-z\\u00c0-\\u02d0/.])(?=[^A-Za-z]*(?:[a-z]{1,4}\\. ?)?[${HAN}])`,
)
/** “so-so”, “bye bye”, “many more”, “see-saw” */
const PHRASE = /^(?:([a-z]+)[ -]\1|[a-z]+ more|see-saw)$/i
/** “sheep sheep” and “cut cut” are none. */
const isPhrase = (text: string, word: string) =>
  PHRASE.test(text) && ![irregularPlurals, irregularVerbs].some(table => table.get(word)?.flat().includes(word))
/** A word with its own forms in the next column: “catch a cold” has none. */
const withForms = (entry: string) =>
  entry.replace(FORMS, (written, word: string, sign: string, forms: string) =>
    !isPhrase(word + sign + forms, word) &&
    forms.match(/[A-Za-z]+/g)!.every(form => exampleLookupVariants(form).includes(word.toLowerCase()))
      ? `${word}\t${/[(（]/.exec(sign) ?? ''}${forms}`
      : written,
  )

/** Entries with the English first, then what belongs to its meaning. */
function englishFirst(lines: readonly Line[]): Line[] {
  // “英 /…/ 美 /…/” is none, though it begins in Chinese.
  const isEntry = (line: Line) => hasChinese(line) && !isBetween(line.text)
  const isChineseFirst = isMost(
    lines.filter(line => isEntry(line) && /[A-Za-z]/.test(line.text)),
    beginsChinese,
  )
  return lines.map(line => {
    if (!isEntry(line)) return line
    const text = isChineseFirst && beginsChinese(line.text) ? turned(line.text) : line.text
    return { ...line, text: withForms(text) }
  })
}

// Headwords and meanings on lines of their own

/** Above a whole list. Taken for the first meaning, it would give each word its neighbour's. */
const TITLE = /[:：]$|单词|词汇|词组|短语|第.{1,3}[课元]|册/
/** Above a table whose cells have a line each. */
const COLUMN = /^(?:序号|英文|音标|词性|中文|(?:中文)?(?:释义|意思|含义|词义|翻译)|例句)$/
const FIRST_ROW = 6

/** Whether a line is a headword, `e`, or a meaning, `c`, and nothing else; `l` is a meaning with its part of speech. */
function kindOf(line: Line): string {
  const { text } = line
  // “T恤衫” is Chinese.
  if (hasChinese(line)) return goesOn(text) ? 'l' : /^[c-]+$/.test(piecesOf(withoutLetters(text)).kinds) ? 'c' : '-'
  if (!/[A-Za-z]/.test(text)) return '-'
  return isHeading(text) || isBetween(text) ? '-' : 'e'
}

/** A headword and what stands on another line: its meaning, or how it sounds. */
export const together = (headword: Line, other: Line): Line => ({
  lineNumber: headword.lineNumber,
  text: `${headword.text}\t${other.text}`,
  source: `${headword.source} ${other.source}`,
  hasPage: other.hasPage,
})

/**
 * Joins headwords with their meanings where each has a line of its own and the meaning comes first, or where one column was copied after the
 * other. A headword above its meaning stays as it is, since more may follow there.
 */
function joined(lines: readonly Line[]): Line[] {
  const kinds = lines
    .map((line, i) => ((i === 0 && TITLE.test(line.text)) || (i < FIRST_ROW && COLUMN.test(line.text)) ? '-' : kindOf(line)))
    .join('')
  const alone = kinds.replaceAll('-', '').replaceAll('l', 'c')
  const isChineseFirst = /^(?:c+e.*ce+|c{3,}e{3,})$/.test(alone) && 2 * alone.length > kinds.length
  const entries: (Line | null)[] = [...lines]
  // A single word has fewer parts of speech.
  for (const { 0: run, index } of kinds.matchAll(isChineseFirst ? /(?<![cl])[cl]+e+/g : /(?<!e)(?:e{5,}[cl]{5,}|e{3,}c{3,})/g)) {
    const count = run.replace(/[cl]/g, '').length
    const first = index + run.length - 2 * count
    for (let at = index; at < index + run.length; at += 1) entries[at] = { ...lines[at], isLost: true }
    // There may be a heading above a meaning, but in a column nothing may be missing.
    if (isChineseFirst && count < 3 ? first < index : first !== index) continue
    for (let at = first; at < first + count; at += 1) {
      const [headword, meaning] = isChineseFirst ? [at + count, at] : [at, at + count]
      entries[headword] = together(lines[headword], lines[meaning])
      entries[meaning] = null
    }
  }
  return entries.filter(line => line !== null)
}

// All together

/** The lines that hold letters: what holds none, as a page number or a ruled line, can't be lost. */
export function linesOf(value: string): { lines: Line[]; count: number } {
  const all = value
    .replace(/^\ufeff/, '')
    .replace(CELL, cell => cell.replace(/\s*\n\s*/g, '；'))
    .split(/\r?\n/)
  const given = all.map((line, i) => ({ text: plain(line.trim()), lineNumber: i + 1, source: line.trim(), hasPage: false }))
  // Pages go first: between two columns, one looks like the number of the next entry.
  const bare = withoutNumbers(withoutPages(given))
  // Lines without letters may have had a number, but would part headwords from their meanings.
  const written = bare.filter(({ text }) => /\p{L}/u.test(text))
  // Which language comes first, only whole entries tell: lines are joined last.
  return { lines: joined(englishFirst(written)), count: all.length }
}
