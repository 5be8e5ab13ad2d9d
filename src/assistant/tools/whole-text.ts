import { withoutEmphasis } from '../../../supabase/functions/_shared/marks.ts'
import { AppError } from '../../cloud/errors.ts'

/** Of the text, and not of grammar, as in “that（作宾语可省略）”. */
const NOTE =
  /(?:[原正全前后上下]文|中间|此处|以[上下]|其余|其他|段)(?:内容|部分|段落?|文字|保持|均|都|从|省)*(?:略|不变)|(?:text|article|paragraphs?|middle|rest)[\w ]{0,16}(?:omitted|unchanged)/
/** What models write in the place of what they leave out. */
const GAP = new RegExp(String.raw`…+|⋯+|\.{3,}|[（([【](?:…+|\.{3,}|略|[^（）()[\]【】\n]{0,16}(?:${NOTE.source})[.…。]*)[）)\]】]`)
const ANYWHERE = new RegExp(GAP.source, 'g')
/** In a list only these are gaps: a phrase has dots of its own, as “so … that 如此……以至于”. */
const LINES = new RegExp(`^[^\\S\\n]*(?:${GAP.source})[^\\S\\n]*$`, 'gm')

/** How the model marks dots that leave nothing out, once it was asked: it may have to write “not only … but also”. */
const OWN_DOTS = /⋯/g

/** Fewer letters than that stand in many places. */
const SHORTEST_MARK = 4
/** So many on one side of a gap don't stand in the source by chance. */
const COPIED = 8
/**
 * So many beside a gap tell its place: as many as were copied, or those of the line or the sentence alone, where something else was changed.
 */
const [LONG, SHORT] = [200, 24]
/** No more than that is looked at beside a gap: the text may be a book. */
const NEAR = 1000

const lines = (text: string) => text.trim().split(/\s*\n\s*/)
const lineBefore = (text: string) => lines(text.slice(-NEAR)).at(-1)!.slice(-SHORT).trimStart()
const lineBehind = (text: string) => lines(text.slice(0, NEAR))[0].slice(0, SHORT).trimEnd()
const sentences = (text: string) => text.split(/(?<=[.!?。！？])(?!["”])/)

/** As long as the text, without what models change where they copy: curved quotes, and where a line is broken. */
const plain = (text: string) => text.replace(OWN_DOTS, '…').replace(/[‘’]/g, "'").replace(/[“”]/g, '"').replace(/\s/g, ' ')
const bare = (text: string) => plain(text).replaceAll(' ', '')

interface Source {
  text: string
  known: string
  letters: string
}

/** Whether the source has the same dots. */
function hasDots(before: string, dots: string, behind: string, { letters }: Source): boolean {
  const [above, below] = [lineBefore(before), lineBehind(behind)]
  const sides = [above + dots, dots + below].map(bare).filter(side => side.length > dots.length)
  // Something else may have been changed in the line.
  const near = [sentences(above).at(-1)! + dots, dots + sentences(below)[0]].map(bare).filter(side => side.length >= dots.length + COPIED)
  return [...sides, ...near].some(side => letters.includes(side))
}

interface Place {
  /** What stands beside the gap was copied from the source. */
  isCopied: boolean
  /** How much of it. */
  copied: number
  /** What the source has in the gap, if each side stands in one place. */
  missing?: string
}

function placeOf(before: string, behind: string, { text, known }: Source): Place {
  const [above, below] = [lineBefore(before), lineBehind(behind)]
  const [upper, lower] = [before.slice(-NEAR).trim(), behind.slice(0, NEAR).trim()]
  const starts = [...[LONG, SHORT].map(size => upper.slice(-size).trimStart()), above, sentences(above).at(-1)!.trimStart()]
  const ends = [...[LONG, SHORT].map(size => lower.slice(0, size).trimEnd()), below, sentences(below)[0]]
  const [start = '', end = ''] = [starts, ends].map(marks => marks.map(plain).find(words => known.includes(words)))
  const copied = start.length + end.length
  const isCopied = Boolean(start && end) || Math.max(start.length, end.length) >= COPIED
  if (Math.min(start.length, end.length) < SHORTEST_MARK) return { isCopied, copied }
  const from = known.indexOf(start) + start.length
  const to = known.indexOf(end, from)
  const isClear = to >= 0 && known.lastIndexOf(start) + start.length === from && known.lastIndexOf(end) === to
  return { isCopied, copied, missing: isClear ? text.slice(from, to) : undefined }
}

const ADVICE = '请给出全文，或在省略处前后都写上原话，中间用……；正文自己的省略号写成⋯，软件会还原'
const incomplete = (advice: string) => new AppError(`正文不完整：${advice}`, { code: 'INVALID_ARGUMENTS', recoverable: true })

/**
 * A text of which the model has left something out that stands in what it changes (`present`), or else in the chat: to write all of it once more
 * costs a lot, and many leave out the middle by themselves. Where the place isn't clear, the model has to write more, and where the chat has
 * several versions, such as an essay and its correction, what differs in them: nobody else knows which is meant.
 * What is stored is plain: words that the chat shows in bold would stand there between asterisks.
 */
export function wholeText(written: string, chat: readonly string[], { present = '', isList = false } = {}): string {
  const text = withoutEmphasis(written)
  const gaps = isList ? LINES : ANYWHERE
  const dots = text.match(gaps) ?? []
  if (dots.length === 0) return text.replace(OWN_DOTS, '…')
  const sources = [present, ...chat].map(withoutEmphasis).map(each => ({ text: each, known: plain(each), letters: bare(each) }))
  /** How long the text is of which little may be left: the one that is changed, or one that has words beside new dots, such as a letter's last. */
  let longest = 0
  const whole = text.split(gaps).reduce((before, behind, i) => {
    const gap = dots[i - 1]
    const places = sources.map(source => placeOf(before, behind, source))
    // Three dots for a full stop leave nothing out.
    const texts = places.map(({ missing = '' }) => (/[\p{L}\p{N}]/u.test(missing) ? missing : ''))
    // What is changed comes first, unless more was copied from another version, such as its correction.
    const isRival = (place: Place) => !texts[0] || place === places[0] || place.copied > places[0].copied
    const versions = new Set(texts.filter((text, i) => text && isRival(places[i])).map(bare))
    const missing = texts.find(Boolean)
    const isLine = !before.trim() || (/\n\s*$/.test(before.slice(-NEAR)) && /^\s*(?:\n|$)/.test(behind.slice(0, NEAR)))
    const isClear = ({ missing }: Place) => missing !== undefined
    if (isClear(places[0]) ? !texts[0] : !missing && places.some(isClear)) return before + gap + behind
    // The chat has the same dots also where the model has shown the text in short: then much is missing.
    const isMuch = missing !== undefined && missing.length > SHORT
    const origins = isMuch && texts[0] ? [sources[0]] : sources
    const isTold = !(isLine && missing) && origins.some(source => hasDots(before, gap, behind, source))
    const isMarked = gap.startsWith('⋯')
    if (isTold || isMarked) {
      // A sentence may have both parts of a phrase of which the notes speak.
      if (isMuch && (!isMarked || /[.!?。！？\n]/.test(missing))) throw incomplete(ADVICE)
      return before + gap + behind
    }
    if (versions.size > 1) throw incomplete('对话里有不止一个版本，它们不同的地方要写全，只有相同的部分可以省略')
    if (missing) return before.trimEnd() + missing + behind.trimStart()
    // Dots within a line can be new, but not beside what was copied.
    if (isLine || places.some(({ isCopied }) => isCopied)) throw incomplete(ADVICE)
    const known = sources.filter((_, i) => i === 0 || places[i].copied > 1)
    longest = Math.max(longest, ...known.map(({ text }) => text.length))
    return before + gap + behind
  })
  if (whole.length < longest / 2) throw incomplete(ADVICE)
  return whole.replace(OWN_DOTS, '…')
}
