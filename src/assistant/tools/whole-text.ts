import { withoutEmphasis } from '../../../supabase/functions/_shared/marks.ts'
import { AppError } from '../../cloud/errors.ts'

/** What models write in the place of what they leave out. */
const GAP = /…+|\.{3,}|[（(][^（）()\n]{0,12}(?:略|omitted|不变)[^（）()\n]{0,12}[）)]/
const GAPS = new RegExp(GAP.source, 'g')
const LINE_OF_GAP = new RegExp(`^[ \\t]*(?:${GAP.source})[ \\t]*$`, 'm')

/** So much of the lines on both sides of a gap tells where it stands. */
const MARK = 24
/** Less than that stands in many places. */
const SHORTEST_MARK = 4

const lines = (text: string) => text.trim().split(/\s*\n\s*/)
const lineBefore = (text: string) => lines(text).at(-1)!.slice(-MARK).trimStart()
const lineBehind = (text: string) => lines(text)[0].slice(0, MARK).trimEnd()

const withoutSpace = (text: string) => text.replace(/\s+/g, '')

/** As long as the text, without what models change where they copy: curved quotes, and where a line is broken. */
const plain = (text: string) => text.replace(/[‘’]/g, "'").replace(/[“”]/g, '"').replace(/\s/g, ' ')

/** Where the words stand. -1: nowhere, or they are told to stand in one place and stand in several, as a line of a song. */
function placeOf(words: string, source: string, from: number, once: boolean): number {
  const at = source.indexOf(words, from)
  return once && at >= 0 && source.includes(words, at + 1) ? -1 : at
}

/** The text with what the source has between the two sides of each gap. Other dots stay: they may be part of a text that was written anew. */
function filled(text: string, source: string): string {
  const dots = text.match(GAPS) ?? []
  const [first, ...parts] = text.split(GAP)
  const known = plain(source)
  const bare = withoutSpace(known)
  let [whole, from] = [first, 0]
  for (const [i, part] of parts.entries()) {
    const [begins, ends] = [lineBefore(whole), lineBehind(part)].map(plain)
    // “Well... I see” stands there in the same way: its dots leave nothing out.
    const isOwn = bare.includes(withoutSpace(begins + dots[i] + ends))
    const isClear = !isOwn && Math.min(begins.length, ends.length) >= SHORTEST_MARK
    const isLine = /\n\s*$/.test(whole) && /^\s*\n/.test(part)
    // What is unchanged up to the gap, or from there to the end, tells more than the line beside it.
    const [before, behind] = [whole.trim(), part.trim()].map(plain)
    const start = known.includes(before) ? before : begins
    const at = isClear ? placeOf(start, known, start === before ? 0 : from, isLine && start !== before) : -1
    const end = i === parts.length - 1 ? known.lastIndexOf(behind) : -1
    const gap = at + start.length
    const to = at < 0 ? -1 : end >= gap ? end : placeOf(ends, known, gap, isLine)
    if (to < 0) whole += dots[i] + part
    else {
      whole = whole.trimEnd() + source.slice(gap, to) + part.trimStart()
      from = to
    }
  }
  return whole
}

/**
 * A text of which the model has left something out that stands in the chat, or in what it changes: to write all of it once more costs a lot, and
 * many leave out the middle by themselves. `shown` are those texts, the likeliest first. What is stored is plain: words that the chat shows in bold
 * would stand there between asterisks.
 */
export function wholeText(written: string, shown: readonly string[]): string {
  const [text, ...sources] = [written, ...shown].map(withoutEmphasis)
  if (!GAP.test(text) || sources.some(source => plain(source).includes(plain(text.trim())))) return text
  const whole = sources.map(source => filled(text, source)).find(each => each !== text) ?? text
  const gap = LINE_OF_GAP.exec(whole)
  const marks = gap ? [lineBefore(whole.slice(0, gap.index)), lineBehind(whole.slice(gap.index + gap[0].length))] : []
  const isIn = (source: string) => marks.some(mark => mark.length >= SHORTEST_MARK && plain(source).includes(plain(mark)))
  // The dots may stand within a line, too: the text begins like a much longer one, which has none there.
  const { 0: dots, index } = GAP.exec(text)!
  const before = text.slice(0, index)
  const [opening, end] = [lineBehind(before), lineBefore(before) + dots].map(plain)
  const isShortened = (source: string) =>
    whole === text &&
    opening.length >= MARK / 2 &&
    text.length < source.length / 2 &&
    plain(source).includes(opening) &&
    !plain(source).includes(end)
  if (sources.some(source => (isIn(source) && !LINE_OF_GAP.test(source)) || isShortened(source))) {
    const message = '正文不完整：请给出全文，或在省略处前后都写上原话，中间用……'
    throw new AppError(message, { code: 'INVALID_ARGUMENTS', recoverable: true })
  }
  return whole
}
