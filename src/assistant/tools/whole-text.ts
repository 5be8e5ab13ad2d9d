import { withoutEmphasis, withoutFence } from '../../../supabase/functions/_shared/marks.ts'
import { AppError } from '../../cloud/errors.ts'

/**
 * What the model writes into articles and word lists. To write a long text once more costs a lot, so it may leave out what stands in the article
 * that it changes, or in the chat. Dots don't say whether it has: stories, phrases and templates have them as well. So it says what it means by two
 * marks that no text has of its own, and nothing is guessed: where it says nothing, or a place isn't certain, it is asked. A whole text with the
 * second mark is always taken.
 */

/** Stands in the place of what is to be copied. Some models change the brackets, or say more in them. “【请勿照抄】” is of a text. */
const COPY = /[[［【]{1,2}[^\n[\]［］【】勿]{0,9}照抄[^\n[\]［］【】]*[\]］】]{1,2}/g
/** Stands at the end of a text whose dots are its own. */
const WHOLE = /`?[[［【（(]{1,2}[全正译]文完整[\]］】）)]{1,2}[`。]?/g

/** What else models write in the place of what they leave out: dots, a note, or a mark that is half right. */
const DOTS = /[…⋯]+|(?:[.。·]\s?){3,}/g
/** Of the text, and not of grammar, as in “that（作宾语可省略）”. */
const NOTE =
  /(?:^|[。！？\n[［【（(]\s?)[原正全前后上下文中间此处以其余他剩内容部分段落第一二两三四五六七八九十\d至到面续保持均都从省]*(?:略|不变|同[原前上])|照抄|全文.{0,2}完整|[[［【（(<][^\n\]］】）)>]{1,20}原文|[[(<][^\])>\n]{0,40}\b(?:omitted|unchanged|as above|as before|rest of|remaining)\b/gi

/** The model is told what to do; its user, should it fail for good, only what has happened. */
function incomplete(...places: string[]) {
  const advice =
    '没有写出的请补全；不变的长段落可以写【照抄】，紧挨着它前后各留一整句在原文里只出现一次的原话。一处不少、省略号和括号都是正文自己的，才在末尾加【全文完整】（正文、译文分别加）'
  const details = { places: places.slice(0, 9).map(place => place.trim()), advice }
  return new AppError('正文可能不完整，没有保存', { code: 'INVALID_ARGUMENTS', recoverable: true, details })
}

/** “Mr.” and “2.” end none. */
const sentences = (text: string) => text.split(/(?=[\p{L}\p{N}])(?<=(?:(?<!\d|\b\p{Lu}\p{L}?)\.|[!?。！？\n])[^\p{L}\p{N}]*)/u)

/** Finds the words also with other quotes, and broken into lines elsewhere. */
const patternOf = (words: string) =>
  words
    .trim()
    .replace(/[\\^$.*+?()[\]{}|]/g, '\\$&')
    .replace(/["“”]/g, '["“”]')
    .replace(/['‘’]/g, "['‘’]")
    .replace(/\s+/g, '\\s+')

/** So much beside a mark tells its place, or nothing does. */
const MOST_LETTERS = 300

/** Where the source has the words beside a mark: as many sentences, from the nearest on, as stand in one place only. */
function placeOf(source: string, words: string, side: 'before' | 'behind') {
  const near = side === 'before' ? words.trimEnd().slice(-MOST_LETTERS) : words.trimStart().slice(0, MOST_LETTERS)
  const all = sentences(near.trim())
  for (let count = 1; count <= all.length; count += 1) {
    const pattern = (side === 'before' ? all.slice(-count) : all.slice(0, count)).map(patternOf).join('\\s*')
    // A part of a sentence may have been changed, and stand elsewhere by chance.
    const whole = side === 'before' ? `${pattern}(?:(?<=\\p{P})|(?=\\s*(?:\\n|$)))` : `(?=\\S)(?<=(?:^|[\\p{P}\\n])\\s*)${pattern}`
    const [place, another] = source.matchAll(new RegExp(whole, 'gu'))
    if (!another) return place
  }
  return undefined
}

/** What the source has between the words, unless it tells the text in short itself, by dots or a note. */
function between(before: string, behind: string, source: string): string[] {
  const [above, below] = [placeOf(source, before, 'before'), placeOf(source, behind, 'behind')]
  const from = above ? above.index + above[0].length : source.length
  if (!below || from > below.index) return []
  const found = source.slice(from, below.index)
  const isShort = found.trim() !== '' && !/[\p{L}\p{N}]/u.test(found.replace(/[[［【（(<][^\n]*?[\]］】）)>]/g, ''))
  return isShort ? [] : [found]
}

/** The text with what is to be copied from the sources. What the chat shows in bold is stored plain. */
function withCopies(written: string, sources: readonly string[]): string {
  const known = sources.map(withoutEmphasis)
  const parts = withoutFence(withoutEmphasis(written).replace(WHOLE, '').trimEnd()).split(COPY)
  return parts.reduce((before, behind) => {
    const found = known.flatMap(source => between(before, behind, source))
    // Of an essay and its correction, nobody else knows which is meant.
    const versions = new Set(found.map(text => patternOf(text).replaceAll('\\s+', '')))
    if (versions.size !== 1) throw incomplete(`${before.slice(-20)}【照抄】${behind.slice(0, 20)}`)
    return before.trimEnd() + found[0] + behind.trimStart()
  })
}

/** `sources`: the article that is changed, or else what stands in the chat. */
export function wholeText(written: string, sources: readonly string[]): string {
  const said = written.replace(COPY, '\n')
  const places = [NOTE, DOTS].flatMap(sign => [...said.matchAll(sign)].map(({ index }) => said.slice(Math.max(0, index - 9), index + 20)))
  if (places.length > 0 && !written.match(WHOLE)) throw incomplete(...places)
  return withCopies(written, sources)
}

/** In a list, phrases have dots, and a line without words leaves something out. */
export const wholeList = (written: string, chat: readonly string[]) =>
  withCopies(written.replace(/^(?=.*[.…⋯])[^\p{L}\p{N}\n]+$/gmu, '【照抄】'), chat)
