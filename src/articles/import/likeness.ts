import { COMMON_WORDS } from './common-words.ts'
import { detectLanguage } from './languages.ts'

/** Which parts of an English and of a Chinese text say the same: paragraphs, or the sentences of one. */

/** What a text is compared by. */
export interface Traits {
  /** Of each common word the signs that translate it, and what stays the same: numbers, marks. Those of a Chinese text count for nothing. */
  words: readonly (readonly string[])[]
  /** What occurs in it. */
  signs: ReadonlySet<string>
  length: number
}

/** “stopped”, “stops” and “stop” have the same; it needn't be a word. */
export const stemOf = (word: string) =>
  word
    .toLowerCase()
    .replace(/['’]s$/, '')
    .replace(/(?:ies|ied)$/, 'y')
    .replace(/(?<=..[a-z])(?:ing|ed|es|s|e)$/, '')
    .replace(/([^aeiouls])\1$/, '$1')

/** `dear`: no example is a letter. */
const SIGNS = new Map(Array.from(`${COMMON_WORDS} dear亲爱尊敬`.matchAll(/([a-z]+)(\S+)/g), ([, word, signs]) => [word, [...signs]]))
const MARKS = new Map([
  ['？', '?'],
  ['！', '!'],
  ['“', '"'],
  ['「', '"'],
])

/** How much a text says: a Chinese sign is worth about three letters. */
export const lengthOf = (text: string) => text.length + 2.2 * (text.match(/[\u3001-\u9fff\uff01-\uff5e]/g)?.length ?? 0)

export function traitsOf(text: string): Traits {
  const words = new Map<string, readonly string[]>()
  const signs = new Set<string>()
  for (const part of text.match(/[A-Za-z]+(?:['’][a-z]+)?|\d+|[?!"“？！「\u3400-\u9fff]/g) ?? []) {
    const sign = MARKS.get(part) ?? part.toLowerCase()
    signs.add(sign)
    if (sign >= '\u3400') continue
    const stem = stemOf(sign)
    const known = SIGNS.get(stem) ?? (/[a-z]/.test(sign) ? null : [sign])
    if (known) words.set(stem, known)
  }
  return { words: [...words.values()], signs, length: lengthOf(text) }
}

const OWN_WORDS = ['app', 'email']
/** Whether a Chinese text speaks of English words: “这里的 would 表示过去的习惯”. A translation has only names, addresses and what Chinese says, too. */
export const quotesEnglish = (text: string) =>
  (text.replace(/[（(][^）)]*[）)]/g, '').match(/(?<![A-Za-z.@/])[a-z]{2,}(?![A-Za-z@]|\.[a-z])/g) ?? []).some(
    word => SIGNS.has(stemOf(word)) && !OWN_WORDS.includes(word),
  )

type Range = readonly [from: number, to: number]
/** Some texts of each language that say the same. */
interface Group {
  en: Range
  zh: Range
}
/** Where they stand in the text and in its translation. */
type Pair = readonly [Range, Range]

/** Of the common words in a text, its translation has so many. */
const FOUND = 0.52
/** How often one is in another text by chance, for each sign there. */
const CHANCE = 0.0042

/** So many lines may translate one paragraph: some translations have one for each sentence. */
const MOST = 12
/** A text may have no counterpart, or one that was cut into several. */
const STEPS: readonly (readonly [down: number, across: number])[] = [
  [1, 0],
  [0, 1],
  [1, 1],
  ...Array.from({ length: MOST - 1 }, (_, i) => i + 2).flatMap(count => [[1, count] as const, [count, 1] as const]),
]

interface Options {
  /** What else speaks for two texts. */
  extra?: (i: number, j: number) => number
  /** How likely it is that one has no counterpart, and that several have one. */
  alone?: number
  several?: number
}

/** As many are compared at once: the time for a book would grow with its square. */
const AT_ONCE = 100

/**
 * Which parts of a text and of its translation say the same, whichever is the English one. Both go on in the same order: what goes together on
 * most of the ways through them, weighed by how well they fit. Where another way fits nearly as well, nobody can tell, and there is nothing.
 */
export function align(texts: readonly string[], translations: readonly string[], { extra = () => 0, ...options }: Options = {}): Pair[] {
  const [one, other] = [texts.map(traitsOf), translations.map(traitsOf)]
  if (detectLanguage(texts.join('\n')) !== 'zh') return alignTraits(one, other, { extra, ...options }).map(({ en, zh }) => [en, zh])
  return alignTraits(other, one, { extra: (i, j) => extra(j, i), ...options }).map(({ en, zh }) => [zh, en])
}

function alignTraits(
  en: readonly Traits[],
  zh: readonly Traits[],
  { extra, ...options }: Required<Pick<Options, 'extra'>> & Options,
): Group[] {
  const found: Group[] = []
  for (let [i, j] = [0, 0]; i < en.length && j < zh.length; ) {
    const from = [i, j]
    const isLast = Math.max(en.length - i, zh.length - j) <= AT_ONCE
    const groups = sureGroups(en.slice(i, i + AT_ONCE), zh.slice(j, j + AT_ONCE), {
      ...options,
      extra: (one, other) => extra(from[0] + one, from[1] + other),
    })
    // What follows can still change the later ones.
    if (!isLast) groups.length = Math.ceil((groups.length * 3) / 4)
    found.push(...groups.map(({ en, zh }): Group => ({ en: [i + en[0], i + en[1]], zh: [j + zh[0], j + zh[1]] })))
    if (isLast) break
    const last = groups.at(-1)
    i += last?.en[1] ?? AT_ONCE
    j += last?.zh[1] ?? AT_ONCE
  }
  return found
}

/** More likely than not by far. */
const SURE = 0.8

function sureGroups(en: readonly Traits[], zh: readonly Traits[], { extra, alone = -1, several = -3.5 }: Options): Group[] {
  const width = zh.length + 1
  const size = (en.length + 1) * width
  const fitOf = fits(en, zh)
  const none = () => new Float64Array(size).fill(Number.NEGATIVE_INFINITY)
  const gains = new Float64Array(size * STEPS.length).fill(Number.NEGATIVE_INFINITY)
  /** The ways that lead to each place, and those that lead on from there. */
  const [before, behind] = [none(), none()]
  before[0] = 0
  behind[size - 1] = 0
  for (let i = 0, at = 0; i <= en.length; i += 1) {
    for (let j = 0; j < width; j += 1, at += 1) {
      for (let step = 0; step < STEPS.length; step += 1) {
        const [down, across] = STEPS[step]
        if (down > i || across > j) continue
        const isPair = down > 0 && across > 0
        const gain = isPair ? fitOf(i, j, down, across) + extra!(i - 1, j - across) + (down === across ? 0 : several) : alone
        if (gain < -20) continue
        gains[at * STEPS.length + step] = gain
        before[at] = either(before[at], before[at - down * width - across] + gain)
      }
    }
  }
  /** How likely it is that two texts belong together, whatever else does. */
  const together = new Float64Array(size)
  for (let i = en.length, at = size - 1; i >= 0; i -= 1) {
    for (let j = zh.length; j >= 0; j -= 1, at -= 1) {
      for (let step = 0; step < STEPS.length; step += 1) {
        const gain = gains[at * STEPS.length + step]
        if (gain === Number.NEGATIVE_INFINITY) continue
        const [down, across] = STEPS[step]
        const from = at - down * width - across
        const sum = behind[at] + gain
        behind[from] = either(behind[from], sum)
        const share = Math.exp(before[from] + sum - before[size - 1])
        if (share < 0.001) continue
        for (let one = i - down; one < i; one += 1)
          for (let other = j - across; other < j; other += 1) together[one * width + other] += share
      }
    }
  }
  const groups: Group[] = []
  for (let i = 0; i < en.length; i += 1) {
    for (let j = 0; j < zh.length; j += 1) {
      if (together[i * width + j] < SURE) continue
      const last = groups.at(-1)
      if (last && (last.en[1] > i || last.zh[1] > j))
        Object.assign(last, { en: [last.en[0], i + 1], zh: [last.zh[0], Math.max(j + 1, last.zh[1])] })
      else groups.push({ en: [i, i + 1], zh: [j, j + 1] })
    }
  }
  return groups
}

/** The logarithm of a sum of two numbers, of which only the logarithms are known. */
function either(one: number, other: number): number {
  if (one < other - 8) return other
  if (other < one - 8) return one
  return Math.max(one, other) + Math.log1p(Math.exp(-Math.abs(one - other)))
}

/** For each place and each number of texts before it, what their sum gives. */
function ofLast(values: readonly number[], give: (sum: number) => number): Float64Array {
  const all = new Float64Array((values.length + 1) * (MOST + 1))
  for (let at = 1; at <= values.length; at += 1)
    for (let [count, sum] = [1, 0]; count <= Math.min(MOST, at); count += 1)
      all[at * (MOST + 1) + count] = give((sum += values[at - count]))
  return all
}

/** How much likelier it is, as a logarithm, that the last texts before two places say the same than that they don't. */
function fits(en: readonly Traits[], zh: readonly Traits[]) {
  const width = zh.length + 1
  const places = new Map<string, number[]>()
  for (const [j, { signs }] of zh.entries())
    for (const sign of signs) {
      const known = places.get(sign)
      if (known) known.push(j)
      else places.set(sign, [j])
    }
  /** How many words of a text, and of all up to it, are in the last so many before a place. */
  const row = width * (MOST + 1)
  const found = new Uint16Array((en.length + 1) * row)
  const foundInAll = new Uint16Array((en.length + 1) * width)
  for (const [i, { words }] of en.entries()) {
    const own = (i + 1) * row
    for (const signs of words) {
      const there = new Set(signs.flatMap(sign => places.get(sign) ?? []))
      for (const j of there)
        for (let next = j + 1; next < width && next <= j + MOST && (next === j + 1 || !there.has(next - 1)); next += 1)
          for (let across = next - j; across <= MOST; across += 1) found[own + next * (MOST + 1) + across] += 1
    }
    for (let j = 1; j < width; j += 1) foundInAll[(i + 1) * width + j] = foundInAll[i * width + j] + found[own + j * (MOST + 1) + 1]
  }
  const sizes = [en, zh].map(all =>
    ofLast(
      all.map(({ length }) => length),
      sum => Math.log(sum + 12),
    ),
  )
  const words = ofLast(
    en.map(one => one.words.length),
    sum => sum * Math.log(1 - FOUND),
  )
  /** What each word that is found says. */
  const hit = ofLast(
    zh.map(one => one.signs.size + 1),
    sum => Math.log(FOUND / (1 - Math.exp(-CHANCE * sum)) + 1 - FOUND) - Math.log(1 - FOUND),
  )
  return (i: number, j: number, down: number, across: number): number => {
    const [one, other] = [i * (MOST + 1) + down, j * (MOST + 1) + across]
    const hits = down === 1 ? found[i * row + other] : foundInAll[i * width + j] - foundInAll[(i - down) * width + j]
    // Several of one language say more than a word or two of what the other one does. To skip the rest saves a third of the time.
    if (hits < down + across - 2) return Number.NEGATIVE_INFINITY
    const longer = sizes[0][one] - sizes[1][other]
    return hits * hit[other] + words[one] + Math.max(-6, 1 - (4 + Math.exp(sizes[0][one]) / 12) * longer * longer)
  }
}
