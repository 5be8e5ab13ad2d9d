import type { Language, SentencePair } from '../article.ts'
import { detectLanguage } from './languages.ts'
import { align, lengthOf, traitsOf } from './likeness.ts'

/** Which paragraphs of a text and of its translation say the same. */

export interface Paragraph {
  text: string
  /** Its place among the others; those that are undecided have none. */
  at: number
  /** Undecided is also “harbour 港口”: a word or a title with its meaning; “Tom：你好！” is a sentence. */
  language: Language | 'und'
}
interface Match {
  en: readonly Paragraph[]
  zh: readonly Paragraph[]
}

const isUndecided = (text: string) => /[A-Za-z]{2}/.test(text) && /[\u3400-\u9fff][）)]?$/.test(text)

export function numbered(texts: readonly string[]): Paragraph[] {
  let at = 0
  return texts.map(text => {
    const language = isUndecided(text) ? 'und' : detectLanguage(text)
    return { text, at: language === 'und' && text ? at : at++, language }
  })
}

export const sizeOf = (paragraphs: readonly Paragraph[]) => paragraphs.reduce((sum, { text }) => sum + lengthOf(text), 0)
export const textOf = (paragraphs: readonly Paragraph[]) => paragraphs.map(({ text }) => text).join('')

/** How many of the common words in the texts are in what was found for them. */
export function wordsFound(matches: readonly Match[]): number {
  const found = matches.flatMap(({ en, zh }) => {
    const { signs } = traitsOf(textOf(zh))
    return en.flatMap(({ text }) => traitsOf(text).words.map(word => word.some(sign => signs.has(sign))))
  })
  return found.filter(Boolean).length / Math.max(1, found.length)
}

export const pairsOf = ({ en, zh }: Match): SentencePair[] => en.map(({ text }) => ({ en: text, zh: textOf(zh) }))

/** What is known to translate each paragraph. */
type Known = ReadonlyMap<string, ReadonlySet<string>>
/** That outweighs what they say; where they stand only helps. */
const [KNOWN, BESIDE] = [100, 5]

/** What two matches have between them is compared once more: there, a translation stands as far from its text as theirs do. */
function withGaps(en: readonly Paragraph[], zh: readonly Paragraph[], matches: readonly Match[]): Match[] {
  const [places, placesZh] = [en, zh].map(all => new Map(all.map((one, i) => [one, i])))
  return matches.flatMap((next, k) => {
    const last = matches[k - 1]
    if (!last) return next
    const [before, beforeZh] = [last.en[last.en.length - 1], last.zh[last.zh.length - 1]]
    const own = en.slice(places.get(before)! + 1, places.get(next.en[0]))
    const other = zh.slice(placesZh.get(beforeZh)! + 1, placesZh.get(next.zh[0]))
    if (own.length === 0 || other.length === 0) return next
    const distances = [beforeZh.at - before.at, next.zh[0].at - next.en[0].at]
    const extra = (i: number, j: number) => BESIDE * distances.filter(distance => distance === other[j].at - own[i].at).length
    return [...matchesOf(own, other, extra), next]
  })
}

const textsOf = (all: readonly Paragraph[]) => all.map(({ text }) => text)
/** A question or an option is no part of the paragraph before it. */
const ITEM = /^(?:\d{1,3}|[A-H])[.．、](?!\d)/
const untilItem = ([first, ...others]: readonly Paragraph[]) => {
  const end = others.findIndex(({ text }) => ITEM.test(text))
  return [first, ...(end < 0 ? others : others.slice(0, end))]
}
const matchesOf = (en: readonly Paragraph[], zh: readonly Paragraph[], extra: (i: number, j: number) => number): Match[] =>
  align(textsOf(en), textsOf(zh), { extra }).map(([own, other]) => ({ en: untilItem(en.slice(...own)), zh: zh.slice(...other) }))

/** Which paragraphs say the same. Where both languages alternate, a translation always stands on the same side of its text. */
export function matchParagraphs(en: readonly Paragraph[], zh: readonly Paragraph[], known: Known = new Map()): Match[] {
  const [traits, traitsZh] = [en, zh].map(all => all.map(({ text }) => traitsOf(text)))
  const places = new Map(zh.map(({ at }, j) => [at, j]))
  /** How many of the words are in what stands on that side of their text. */
  const foundBeside = (side: number) =>
    en.reduce((sum, { at }, i) => {
      const there = traitsZh[places.get(at + side) ?? -1]?.signs
      return sum + traits[i].words.filter(signs => signs.some(sign => there?.has(sign))).length
    }, 0)
  const [behind, before] = [foundBeside(1), foundBeside(-1)]
  const side = behind >= before ? 1 : -1
  const isBeside = (one: Paragraph, other: Paragraph) => other.at - one.at === side
  const matchesWith = (beside: number) =>
    matchesOf(en, zh, (i, j) => (known.get(en[i].text)?.has(zh[j].text) ? KNOWN : 0) + (isBeside(en[i], zh[j]) ? beside : 0))
  // A translation has about half of them, a reader's note far fewer.
  const half = traits.reduce((sum, { words }) => sum + words.length, 0) / 2
  const matches = matchesWith(BESIDE * Math.min(1, Math.max(behind, before) / Math.max(half, en.length)))
  // Where half of them surely have their translation beside them, so have the proverbs among them, which say it in other words.
  const sure = matches.filter(({ en, zh }) => isBeside(en[en.length - 1], zh[0])).length
  const neighbours = en.filter(({ at }) => places.has(at + side)).length
  if (neighbours > 2 && sure < neighbours && sure * 2 >= neighbours) return matchesWith(2 * BESIDE)
  // As many on both sides, which are as long, go together one by one, unless one of them surely goes elsewhere.
  const difference = (one: Paragraph, i: number) => Math.abs(lengthOf(one.text) - lengthOf(zh[i].text))
  const isInOrder =
    neighbours < 2 &&
    en.length === zh.length &&
    en.reduce((sum, one, i) => sum + difference(one, i), 0) < 0.4 * sizeOf(en) &&
    matches.length * 5 >= en.length &&
    matches.every(match => en.indexOf(match.en[0]) === zh.indexOf(match.zh[0]) && match.en.length === match.zh.length)
  return isInOrder ? en.map((one, i) => ({ en: [one], zh: [zh[i]] })) : withGaps(en, zh, matches)
}

const linesOf = (text: string) => text.split('\n').flatMap(line => line.trim() || [])

/** The paragraphs of a text with those of its translation. Those that are known as pairs stay together as long as nobody changes them. */
export function pairParagraphs(content: string, translation: string, known: readonly SentencePair[] = []): SentencePair[] {
  const [originals, translations] = [linesOf(content), linesOf(translation)]
  const [there, kept] = [new Set(translations), new Map<string, Set<string>>()]
  for (const { en, zh } of known) if (there.has(zh)) kept.set(en, (kept.get(en) ?? new Set()).add(zh))
  const all = numbered([...originals, '', ...translations])
  const [rows, rowsZh] = [all.slice(0, originals.length), all.slice(originals.length + 1)]
  // Of both, the Chinese one has more Chinese lines: in “Jennifer: 真的吗？” there are more letters than signs.
  const chinese = (all: readonly Paragraph[]) => all.filter(({ text }) => detectLanguage(text) === 'zh').length / all.length
  const language = chinese(rowsZh) > chinese(rows) ? 'zh' : 'en'
  const en = rows.filter(other => other.language !== language && other.language !== 'und')
  const zh = rowsZh.filter(({ text }) => detectLanguage(text) === language)
  const matches = matchParagraphs(en, zh, kept)
  // As many on both sides go together one by one, also titles and phrases, unless one of them is known to go elsewhere.
  const isInOrder =
    rows.length === rowsZh.length &&
    matches.every(({ en, zh }) => en.length === 1 && zh.length === 1 && rows.indexOf(en[0]) === rowsZh.indexOf(zh[0]))
  return isInOrder ? rows.map(({ text }, i) => ({ en: text, zh: rowsZh[i].text })) : matches.flatMap(pairsOf)
}
