import { hyphenBetween } from '../../engine/spelling.ts'
import { numberedHeading } from './headings.ts'
import { detectLanguage } from './languages.ts'

/** A line on a page. */
export interface Line {
  text: string
  /** Where it begins and ends, from the left. */
  x: number
  end: number
  /** From below. */
  y: number
  /** Of its letters. */
  height: number
  /** What stands below its page: it comes behind the paragraph, which may go on on the next one. */
  notes?: readonly Line[]
}

/** A line in a column, from the left edge of that. */
interface Placed extends Line {
  indent: number
  width: number
  /** How wide the text is. */
  space: number
  isChinese: boolean
}

const CHINESE = /[\u3001-\u9fff\uff01-\uff5e]/
const isOnlyChinese = ({ text }: Line) => CHINESE.test(text) && !/[A-Za-z]/.test(text)
const isOnlyEnglish = ({ text }: Line) => /[A-Za-z]/.test(text) && !CHINESE.test(text)
const isAlike = (one: Line, other: Line) => Math.abs(one.height - other.height) < one.height * 0.15

/** The smallest value that counts: a tenth of them may be smaller. */
const lowest = (values: readonly number[]) => values.toSorted((a, b) => a - b)[Math.floor(values.length / 10)] ?? 0

/** No page is wider, in heights of its letters: such a line is a paragraph that nothing has cut. */
const WIDEST = 60
const isWhole = ({ width, height }: Pick<Placed, 'width' | 'height'>) => width > WIDEST * height

/** So many lines before tell how wide the text is: beside a picture it is narrower. */
const NEAR = 8

function placed(columns: readonly (readonly Line[])[]): Placed[] {
  const lines = columns.flatMap(column => {
    const left = lowest(column.map(({ x }) => x))
    return column.map(line => ({ ...line, indent: line.x - left, width: line.end - left, isChinese: detectLanguage(line.text) === 'zh' }))
  })
  return lines.map((line, i) => {
    const near = lines
      .slice(Math.max(0, i - NEAR), i + 2)
      .filter(other => isAlike(line, other) && line.isChinese === other.isChinese && isWhole(line) === isWhole(other))
    return { ...line, space: Math.max(...near.map(({ width }) => width)) }
  })
}

/** How much room a line would have left with the first word of the next one, as a part of the whole. */
function roomIn({ space, width }: Placed, { text, x, end }: Line): number {
  const [word] = /^(?:[\u3001-\u9fff\uff01-\uff5e]|[^\s\u3001-\u9fff\uff01-\uff5e]+ ?)/.exec(text) ?? [text]
  return (space - width - ((end - x) / text.length) * word.length) / space
}

/** A full line may seem to have so much room left, since letters aren't equally wide. One that stops early has clearly more. */
const [SLACK, CLEARLY] = [0.02, 0.1]

const endsSentence = (text: string) => /[.!?。！？…:：]["'”’」』）)]*$/.test(text)
const isTitle = ({ text }: Line) => /^(?:#|【[^】]*】$)/.test(text) || numberedHeading(text) !== null
/** Of a question or an answer in an examination, of an entry in a list, or of what somebody says in a dialogue. */
const OPENING = /^(?:【|(?:\d{1,3}|[A-G])[.．、)]\s*\D|\[[A-Z]\]|[•·●-]\s|[A-Z][A-Za-z]{0,15}[:：])/

/** No page is narrower, in heights of its letters: shorter lines are notes, verses and entries of lists. */
const NARROWEST = 11

/** Whether a sentence goes on in the next line: in small letters, or behind a full line of Chinese. */
const breaksOff = (line: Placed, next: Line) =>
  line.width >= NARROWEST * line.height &&
  ((/[A-Za-z,;-]$/.test(line.text) && /^[a-z]/.test(next.text)) ||
    (/[\u3400-\u9fff，、]$/.test(line.text) && /^[\u3400-\u9fff]/.test(next.text) && roomIn(line, next) < CLEARLY))

/**
 * Whether lines end at the edge of a page: a good part of the text breaks off there, and hardly any of it before, as in a poem. Where no
 * sentence ends, it is a poem or a list, too.
 */
function areWrapped(lines: readonly Placed[]): boolean {
  let [broken, stopped, all] = [0, 0, 0]
  for (const [i, line] of lines.entries()) {
    const next = lines[i + 1]
    all += line.width
    // The entries of a list stop anywhere.
    if (!next || endsSentence(line.text) || OPENING.test(next.text)) continue
    if (roomIn(line, next) > CLEARLY) stopped += line.width
    else if (breaksOff(line, next)) broken += line.width
  }
  return broken > Math.max(3 * stopped, all / 10) && lines.some(({ text }) => /[a-z][.!?]["'”’)]*(?:\s|$)|[。！？]/.test(text))
}

/** Whether a sentence goes on from the columns of one page to those of the next. */
export function goesOn(page: readonly (readonly Line[])[], next: readonly (readonly Line[])[]): boolean {
  const lines = placed([...page, ...next])
  const at = page.flat().length
  const [last, first] = [lines[at - 1], lines[at]]
  return Boolean(last && first) && areWrapped(lines) && breaksOff(last, first)
}

/**
 * The paragraphs of a text in columns, each in one line. A page knows lines only: one goes on in the next when that one's first word had no
 * room in it. Where there is a gap, an indentation or another size of letters, a paragraph begins in any case.
 */
export function paragraphsOf(columns: readonly (readonly Line[])[], known: { pitch?: number; isWrapped?: boolean } = {}): string[] {
  const gapBetween = (before: Line, line: Line) => (before.y - line.y) / line.height
  const lines = placed(columns)
  const pitch =
    known.pitch ?? lowest(columns.flatMap(column => column.slice(1).map((line, i) => gapBetween(column[i], line))).filter(gap => gap > 0.8))
  const isWrapped = known.isWrapped ?? areWrapped(lines)

  const begins = (before: Placed, line: Placed) => {
    if (!isWrapped || isWhole(before) || gapBetween(before, line) > pitch * 1.3 || !isAlike(before, line) || isTitle(line)) return true
    // The row of a table may go on on the next page, where its first column has no end.
    if ((isOnlyEnglish(before) && isOnlyChinese(line)) || (isOnlyChinese(before) && isOnlyEnglish(line))) return true
    if (isTitle(before) && !/^[a-z]/.test(line.text)) return true
    // So does each entry of a list.
    const ended = endsSentence(before.text) || (OPENING.test(before.text) && OPENING.test(line.text))
    if (ended && (line.indent > line.height * 0.8 || OPENING.test(line.text) || before.isChinese !== line.isChinese)) return true
    return !breaksOff(before, line) && roomIn(before, line) > SLACK
  }

  const paragraphs: string[][] = []
  const notesOf = (line?: Line) => (line?.notes ? paragraphsOf([line.notes], { isWrapped }).map(text => [text]) : [])
  let notes: string[][] = []
  for (const [i, line] of lines.entries()) {
    const before = lines[i - 1]
    notes.push(...notesOf(before))
    if (i === 0 || begins(before, line)) {
      paragraphs.push(...notes, [line.text])
      notes = []
      continue
    }
    const paragraph = paragraphs[paragraphs.length - 1]
    const hyphen = hyphenBetween(before.text, line.text)
    const isOne = /\w-$/.test(before.text) || (before.isChinese && line.isChinese && !/\w\n\w/.test(`${before.text}\n${line.text}`))
    if (hyphen !== null) paragraph.push(paragraph.pop()!.slice(0, -1) + hyphen, line.text)
    else paragraph.push(isOne ? '' : ' ', line.text)
  }
  return [...paragraphs, ...notes, ...notesOf(lines.at(-1))].map(pieces => pieces.join(''))
}
