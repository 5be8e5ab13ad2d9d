import { AppError } from '../../cloud/errors.ts'
import { type ArticleChapter, chapterId, plainLines, type SentencePair } from '../article.ts'
import { detectLanguage } from './languages.ts'
import { pairParagraphs } from './pairs.ts'

/** The chapters of a text that somebody brings in. */

// Numbers

const ROMAN: Record<string, number> = { I: 1, V: 5, X: 10, L: 50, C: 100, D: 500, M: 1000 }
const DIGITS = ['零〇', '一壹', '二两贰', '三叁', '四肆', '五伍', '六陆', '七柒', '八捌', '九玖']
const UNITS: Record<string, number> = { 十: 10, 拾: 10, 百: 100, 佰: 100, 千: 1000, 仟: 1000 }

const ONES = ['one', 'two', 'three', 'four', 'five', 'six', 'seven', 'eight', 'nine']
const TEENS = ['ten', 'eleven', 'twelve', 'thirteen', 'fourteen', 'fifteen', 'sixteen', 'seventeen', 'eighteen', 'nineteen']
const TENS = ['twenty', 'thirty', 'forty', 'fifty', 'sixty', 'seventy', 'eighty', 'ninety']
/** Each stands at the place that it names. */
const WORDS = ['zero', ...ONES, ...TEENS, ...TENS.flatMap(ten => [ten, ...ONES.map(one => `${ten}-${one}`)])]

/** The number that digits, words, Roman letters or Chinese signs write; NaN when they are mixed. */
export function readNumeral(numeral: string): number {
  if (/^\d+$/.test(numeral)) return Number(numeral)
  const word = WORDS.indexOf(numeral.toLowerCase().replace(' ', '-'))
  if (word >= 0) return word
  if (/^[ivxlcdm]+$/i.test(numeral)) {
    const values = [...numeral.toUpperCase()].map(letter => ROMAN[letter])
    return values.reduce((sum, value, i) => sum + (value < (values[i + 1] ?? 0) ? -value : value), 0)
  }
  const digits = [...numeral].map(sign => DIGITS.findIndex(signs => signs.includes(sign)))
  if (!digits.includes(-1)) return Number(digits.join(''))
  let total = 0
  let section = 0
  let digit = 0
  for (const [i, sign] of [...numeral].entries()) {
    if (digits[i] >= 0) digit = digits[i]
    else if (sign === '万') {
      total += (section + digit) * 10_000
      section = 0
      digit = 0
    } else if (UNITS[sign]) {
      section += (digit || 1) * UNITS[sign]
      digit = 0
    } else return Number.NaN
  }
  return total + section + digit
}

// Headings

export interface Heading {
  title: string
  /** The chapter number that it names. */
  number: number | null
  /** Written with “##”. */
  marked: boolean
}

const WORD = WORDS.toReversed().join('|').replaceAll('-', '[ -]')
const ENGLISH = new RegExp(`^chapter[ \\t]+(\\d+|[ivxlcdm]+|${WORD})(?=$|[ \\t.:：、—–-])(.*)$`, 'i')
const CHINESE = /^第[ \t]*([零〇一二三四五六七八九十百千万两壹贰叁肆伍陆柒捌玖拾佰仟\d]+)[ \t]*章(?=$|[ \t:：、.．—–（(《【-])(.*)$/
export function numberedHeading(line: string): Heading | null {
  const english = ENGLISH.exec(line)
  const [, numeral, rest] = english ?? CHINESE.exec(line) ?? []
  if (!numeral) return null
  // “Chapter 3 explains why” is a sentence.
  return english && /^[a-z]/.test(rest.trim()) ? null : { title: line, number: readNumeral(numeral), marked: false }
}

export function headingOf(text: string): Heading | null {
  const line = text.trim()
  const [marked, rest = ''] = /^##(?:[ \t]+(.*))?$/.exec(line) ?? []
  if (marked === undefined) return numberedHeading(line)
  const title = ` ${rest}`.replace(/(?<![ \t])[ \t]+#+[ \t]*$/, '').trim()
  if (!title) throw new AppError('章节标题不能为空，请在 ## 后填写标题', { code: 'ARTICLE_CHAPTER_TITLE_EMPTY' })
  return { title, number: numberedHeading(title)?.number ?? null, marked: true }
}

/** The lines that are headings, by their positions; a table of contents has none. */
export interface Headings {
  all: Map<number, Heading>
  /** Those that begin a chapter; the others belong to the text. */
  counting: Set<number>
}

export function findHeadings(lines: readonly string[]): Headings {
  const all = new Map<number, Heading>()
  for (const [i, line] of lines.entries()) {
    const heading = headingOf(line)
    if (heading) all.set(i, heading)
  }
  const contents = contentsLines(lines, all)
  const found = [...all].filter(([i]) => !contents.has(i))
  const marked = found.filter(([, heading]) => heading.marked)
  return { all: new Map(found), counting: new Set(withText(lines, marked.length > 0 ? marked : found).map(([i]) => i)) }
}

type Found = [at: number, heading: Heading]

/**
 * A title with the number of its own chapter belongs to the text: some files give each one twice, or on every page, or tell the halves of a
 * chapter apart. Where most headings have no text, they are a list in one.
 */
function withText(lines: readonly string[], headings: readonly Found[]): readonly Found[] {
  const once = headings.filter(([, { number }], at) => number === null || number !== headings[at - 1]?.[1].number)
  const isEmpty = ([i]: Found, next?: Found) => lines.slice(i + 1, next?.[0]).every(line => !line.trim())
  const empty = once.filter((heading, at) => !heading[1].marked && isEmpty(heading, once[at + 1]))
  return empty.length * 2 > once.length ? [] : once
}

/** A wrapped line of a table of contents is no longer. */
const LONGEST_ENTRY = 80

/** A book's table of contents names its chapters, with next to nothing between them, before they come. */
function contentsLines(lines: readonly string[], headings: Map<number, Heading>): Set<number> {
  const contents = new Set<number>()
  const unmarked = [...headings].filter(([, { marked }]) => !marked)
  // A translation that stands behind the book has the same numbers.
  const nameOf = ({ title, number }: Heading) => `${detectLanguage(title)} ${number}`
  const last = new Map(unmarked.map(([i, heading]) => [nameOf(heading), i]))
  let before = -1
  for (const [at, [i, heading]] of unmarked.entries()) {
    const { number } = heading
    // A title and its translation stand together and name one chapter.
    const next = unmarked.slice(at + 1, at + 4).find(([, other]) => other.number !== number)
    if (!next || last.get(nameOf(heading))! < next[0]) continue
    const between = lines.slice(i + 1, next[0]).filter((line, at) => line.trim() && !headings.has(i + 1 + at))
    const isShort = between.join('').length < LONGEST_ENTRY
    // The last entry may have a whole preface behind it.
    if (isShort || (contents.has(before) && next[1].number! < number!)) contents.add(i)
    before = i
  }
  return contents
}

// Chapters

export type TextName = '原文' | '译文' | '中英对照 TXT'
export interface Section {
  title: string
  number: number | null
  content: string
}

/** What stands before the first heading. */
const PREFACE = '前言'

/** Chapter numbers have to rise; some may be missing. A book in several parts counts anew in each. */
export function checkNumbers(sections: readonly Pick<Section, 'title' | 'number'>[], name: TextName) {
  let last = -1
  for (const { title, number } of sections) {
    if (number === null) continue
    if (!Number.isSafeInteger(number) || (number <= last && !(number === 1 && last > 1))) {
      throw new AppError(`${name}“${title}”章号重复或顺序错误，请检查章节标题`, {
        code: 'ARTICLE_CHAPTER_NUMBER_INVALID',
        field: fieldOf(name),
      })
    }
    last = number
  }
}

/** Where the text with that name was typed in. */
const fieldOf = (name: TextName) => (name === '译文' ? 'translation' : 'source')

export const emptyChapterError = (name: TextName, title: string) =>
  new AppError(`${name}“${title}”没有正文，请补充内容`, { code: 'ARTICLE_CHAPTER_EMPTY', field: fieldOf(name) })

function sectionsOf(text: string, name: TextName): Section[] {
  const lines = plainLines(text.replace(/^\ufeff/, '')).split('\n')
  const { all, counting } = findHeadings(lines)
  if (counting.size === 0) return []
  const starts = [...counting]
  const body = (from: number, to?: number) => lines.slice(from, to).join('\n').trim()
  const preface = body(0, starts[0])
  const sections: Section[] = preface ? [{ title: PREFACE, number: null, content: preface }] : []
  for (const [i, start] of starts.entries()) {
    const { title, number } = all.get(start)!
    const content = body(start + 1, starts[i + 1])
    // A chapter may still be without a translation.
    if (!content && name !== '译文') throw emptyChapterError(name, title)
    sections.push({ title, number, content })
  }
  checkNumbers(sections, name)
  return sections
}

/** A chapter as an import gives it; the store fills in the rest. */
export type ImportedChapter = Pick<
  ArticleChapter,
  'id' | 'title' | 'content' | 'translation' | 'sentencePairs' | 'paragraphPairs' | 'sentenceTranslations'
>

export const importedChapter = (
  index: number,
  title: string,
  { content, translation, sentencePairs, paragraphPairs }: Omit<ImportedChapter, 'id' | 'title' | 'sentenceTranslations'>,
): ImportedChapter => ({
  id: chapterId(index + 1),
  title: title || PREFACE,
  content,
  translation,
  sentencePairs,
  paragraphPairs,
  sentenceTranslations: {},
})

/** The chapters of a text with those of its translation. None when it has no headings. `known`: paragraphs that go together. */
export function parse(content: string, translation = '', known: readonly SentencePair[] = []): ImportedChapter[] {
  const originals = sectionsOf(content, '原文')
  if (originals.length === 0) return []
  const translations = translation.trim() ? sectionsOf(translation, '译文') : null
  // Titles that nobody has marked, and that the translation lacks, are lines of the text.
  if (translations?.length === 0 && !/^[ \t]*##[ \t]/m.test(content)) return []
  // So may what stands before the first one: often that is only the book's title.
  if (translations?.length && originals[0].title === PREFACE && translations[0].title !== PREFACE) {
    translations.unshift({ title: PREFACE, number: null, content: '' })
  }
  if (translations && translations.length !== originals.length) {
    throw new AppError(`原文分为 ${originals.length} 章，译文分为 ${translations.length} 章，请让两者章节数量一致（含前言）`, {
      code: 'ARTICLE_CHAPTER_COUNT_MISMATCH',
    })
  }
  for (const [i, { title, number }] of originals.entries()) {
    const translated = translations?.[i]
    if (!translated || number === null || translated.number === null || translated.number === number) continue
    throw new AppError(`第 ${i + 1} 个章节的章号不一致：原文“${title}”，译文“${translated.title}”，请检查缺章或错序`, {
      code: 'ARTICLE_CHAPTER_NUMBER_MISMATCH',
    })
  }
  return originals.map(({ title, content }, i) => {
    const translation = translations?.[i].content ?? ''
    return importedChapter(i, title, {
      content,
      translation,
      sentencePairs: [],
      paragraphPairs: pairParagraphs(content, translation, known),
    })
  })
}
