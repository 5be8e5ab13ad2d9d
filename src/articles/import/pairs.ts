import type { Language, SentencePair } from '../article.ts'
import { detectLanguage } from './languages.ts'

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
  /** How well both go together: about 1, and more where they stand beside each other. */
  fit: number
}

const isUndecided = (text: string) => /[A-Za-z]{2}/.test(text) && /[\u3400-\u9fff][）)]?$/.test(text)

const NOTE = '(?:讲解|解析|分析|点评|评语|语法点?|词汇|短语|句型|生词|笔记|注释|答案|考点)'
/** What a teacher says of a text translates nothing: “【语法点】…”, “讲解：…”. */
const COMMENT = new RegExp(`^(?:【[^】]{0,4}${NOTE}[^】]{0,4}】|${NOTE}[:：])`)

export function numbered(texts: readonly string[]): Paragraph[] {
  let at = 0
  return texts.map(text => {
    const language = isUndecided(text) || COMMENT.test(text) ? 'und' : detectLanguage(text)
    return { text, at: language === 'und' && text ? at : at++, language }
  })
}

/** How much a text says: a Chinese sign is worth about three letters. */
export const lengthOf = (text: string) => text.length + 2.2 * (text.match(/[\u3001-\u9fff\uff01-\uff5e]/g)?.length ?? 0)
export const sizeOf = (paragraphs: readonly Paragraph[]) => paragraphs.reduce((sum, { text }) => sum + lengthOf(text), 0)
/** About 1 for texts that say as much as each other. Of short ones, the size says less. */
const closeness = (one: number, other: number) => 1 - 1.4 * Math.abs(one - other)
const weightOf = (paragraphs: readonly Paragraph[]) => Math.log(sizeOf(paragraphs) + 12)
/** How much of a text its translation follows: where one says more, so does the other, whatever a Chinese sign is worth there. */
export function translatedSize(matches: readonly Match[]): number {
  const sum = (side: 'en' | 'zh') => matches.reduce((sum, match) => sum + sizeOf(match[side]), 0)
  const scale = Math.min(1.5, Math.max(1 / 1.5, sum('en') / sum('zh')))
  return matches.reduce((all, { en, zh }) => all + sizeOf(en) * closeness(weightOf(en), Math.log(scale * sizeOf(zh) + 12)), 0)
}
export const textOf = (paragraphs: readonly Paragraph[]) => paragraphs.map(({ text }) => text).join('')

export const pairsOf = ({ en, zh }: Match): SentencePair[] => en.map(({ text }) => ({ en: text, zh: textOf(zh) }))

const endsSentence = ({ text }: Paragraph) => /[.!?。！？]/.test(text.slice(-2))

/** So many lines may translate one paragraph: some translations have one for each sentence. */
const COUNTS = Array.from({ length: 13 }, (_, count) => count)
/** How many paragraphs of each language go together: one may have no counterpart, or one that was cut into several. */
const STEPS = [
  [1, 0],
  [0, 1],
  [1, 1],
  ...COUNTS.slice(2).flatMap(count => [
    [1, count],
    [count, 1],
  ]),
]

/** Some paragraphs of one language with nothing of the other one between them. */
interface Run {
  first: number
  last: number
  size: number
  /** Do the first and the last one end a sentence? */
  begins: boolean
  ends: boolean
  /** The other language stands on both sides. */
  isWhole: boolean
}

/** By their number, the runs that end with each paragraph. */
const runsOf = (all: readonly Paragraph[]): (Run | null)[][] =>
  COUNTS.map(count =>
    all.map((last, i) => {
      const first = all[i + 1 - count]
      if (!first || last.at - first.at >= count) return null
      const isWhole = all[i - count]?.at !== first.at - 1 && all[i + 1]?.at !== last.at + 1
      const size = weightOf(all.slice(i + 1 - count, i + 1))
      return { first: first.at, last: last.at, size, begins: endsSentence(first), ends: endsSentence(last), isWhole }
    }),
  )

/** What is known to translate each paragraph. */
type Known = ReadonlyMap<string, ReadonlySet<string>>
/** That outweighs what sizes say. */
const KNOWN = 10

/**
 * Both languages go on in the same order. Of all ways to go through them, the best one is that on which most fits: they are as long as each
 * other, a sentence is no translation of a title, and a translation often stands beside its text.
 */
function bestMatches(en: readonly Paragraph[], zh: readonly Paragraph[], known: Known, isEnglishFirst: boolean): Match[] {
  const [first, second] = isEnglishFirst ? [en, zh] : [zh, en]
  if (first[0].at > second[second.length - 1].at) return []
  const [runs, runsZh] = [runsOf(en), runsOf(zh)]
  const places = new Set(zh.map(({ at }) => at))
  const isAlternating = en.filter(({ at }) => places.has(at + (isEnglishFirst ? 1 : -1))).length * 2 > en.length
  // In an alternating text, what stands beside a title translates it, and not a line that is as long.
  const beside = isAlternating ? 1 : 0.5
  // Before and behind a whole text, people greet and thank; in an alternating one, the last lines still belong to the last paragraph.
  const around = isAlternating ? -0.4 : 0
  const isKnown = (i: number, j: number): boolean => known.get(en[i].text)?.has(zh[j].text) ?? false
  const fitOf = (i: number, j: number, down: number, across: number) => {
    if (known.size > 0 && across === 1 && en.slice(i - down, i).every((_, at) => isKnown(i - down + at, j - 1))) return KNOWN * down
    const run = runs[down][i - 1]
    const runZh = runsZh[across][j - 1]
    if (!run || !runZh || run.first < runZh.first !== isEnglishFirst) return Number.NEGATIVE_INFINITY
    const isBeside = runZh.first - run.last === 1 || run.first - runZh.last === 1
    const fit = closeness(run.size, runZh.size) + (isBeside ? beside : 0)
    const isEven = run.ends === runZh.ends
    // Nor does a title belong to the sentence behind it.
    const isCut = down === across ? 0 : run.begins === runZh.begins ? 0.2 : 0.6
    return fit + (isEven ? (isBeside && runZh.isWhole ? 0.3 : 0) : -0.4) - isCut
  }
  const width = zh.length + 1
  const sums = new Float64Array((en.length + 1) * width).fill(Number.NEGATIVE_INFINITY, 1)
  const steps = new Uint8Array(sums.length)
  for (let at = 1; at < sums.length; at += 1) {
    const i = Math.floor(at / width)
    const j = at % width
    // A sentence translates something, a note needn't.
    const aloneZh = runsZh[1][j - 1]?.ends ? (i === 0 || i === en.length ? around : -0.4) : 0
    for (let step = 0; step < STEPS.length; step += 1) {
      const [down, across] = STEPS[step]
      if (down > i || across > j) continue
      const alone = across ? aloneZh : 0
      const sum = sums[at - down * width - across] + (down && across ? fitOf(i, j, down, across) : alone)
      if (sum <= sums[at]) continue
      sums[at] = sum
      steps[at] = step
    }
  }
  const matches: Match[] = []
  for (let [i, j] = [en.length, zh.length]; i || j; ) {
    const [down, across] = STEPS[steps[i * width + j]]
    if (down && across) matches.unshift({ en: en.slice(i - down, i), zh: zh.slice(j - across, j), fit: fitOf(i, j, down, across) })
    i -= down
    j -= across
  }
  return matches
}

/** The time for a book would grow with its square. */
const AT_ONCE = 200

const fitOf = (matches: readonly Match[]) => matches.reduce((sum, { fit }) => sum + fit, 0)

function matchInParts(en: readonly Paragraph[], zh: readonly Paragraph[], known: Known): Match[] {
  const found: Match[] = []
  for (let [i, j] = [0, 0]; i < en.length && j < zh.length; ) {
    const [matches] = [true, false]
      .map(isEnglishFirst => bestMatches(en.slice(i, i + AT_ONCE), zh.slice(j, j + AT_ONCE), known, isEnglishFirst))
      .toSorted((one, other) => fitOf(other) - fitOf(one))
    if (Math.max(en.length - i, zh.length - j) <= AT_ONCE) return [...found, ...matches]
    // What follows can still change the later ones.
    const sure = matches.slice(0, Math.ceil(matches.length / 2))
    found.push(...sure)
    const last = sure.at(-1)
    i = last ? en.indexOf(last.en.at(-1)!, i) + 1 : i + AT_ONCE
    j = last ? zh.indexOf(last.zh.at(-1)!, j) + 1 : j + AT_ONCE
  }
  return found
}

/**
 * As many on both sides go together one by one, unless each side has a title or a note that the other one lacks: then another way fits clearly
 * better. Of words, phrases and verses, the length says less.
 */
function oneByOne(en: readonly Paragraph[], zh: readonly Paragraph[], best: readonly Match[]): Match[] | null {
  if (en.length !== zh.length) return null
  const matches = en.map((one, i) => ({ en: [one], zh: [zh[i]], fit: closeness(weightOf([one]), weightOf([zh[i]])) }))
  const areSentences = en.filter(endsSentence).length * 2 > en.length
  return fitOf(matches) >= (areSentences ? 0.95 : 0.7) * fitOf(best) ? matches : null
}

export function matchParagraphs(en: readonly Paragraph[], zh: readonly Paragraph[], known: Known = new Map()): Match[] {
  const best = matchInParts(en, zh, known)
  return (known.size === 0 && oneByOne(en, zh, best)) || best
}

const linesOf = (text: string) => text.split('\n').flatMap(line => line.trim() || [])

/** The paragraphs of a text with those of its translation. Those that are known as pairs stay together as long as nobody changes them. */
export function pairParagraphs(content: string, translation: string, known: readonly SentencePair[] = []): SentencePair[] {
  const [originals, translations] = [linesOf(content), linesOf(translation)]
  const [there, kept] = [new Set(translations), new Map<string, Set<string>>()]
  for (const { en, zh } of known) if (there.has(zh)) kept.set(en, (kept.get(en) ?? new Set()).add(zh))
  const all = numbered([...originals, '', ...translations])
  const [rows, rowsZh] = [all.slice(0, originals.length), all.slice(originals.length + 1)]
  const isInOrder = rows.length === rowsZh.length && originals.every((en, i) => kept.get(en)?.has(translations[i]) ?? true)
  const areInOrder = (matches: readonly Match[]) =>
    matches.every(({ en, zh }) => en.length === zh.length && rows.indexOf(en[0]) === rowsZh.indexOf(zh[0]))
  if (isInOrder && (kept.size > 0 || areInOrder(matchParagraphs(rows, rowsZh))))
    return rows.map(({ text }, i) => ({ en: text, zh: rowsZh[i].text }))
  const language = detectLanguage(translation)
  const en = rows.filter(other => other.language !== language && other.language !== 'und')
  const zh = rowsZh.filter(({ text }) => detectLanguage(text) === language)
  return matchParagraphs(en, zh, kept).flatMap(pairsOf)
}
