import { lengthOf } from '../import/pairs.ts'

/** Which sentences of a paragraph and of its translation say the same: translators make one of two, and two of one. */

/** What stays the same in another language. */
interface Traits {
  length: number
  /** Question and exclamation marks. */
  marks: number
  /** Somebody speaks. */
  isSaid: boolean
}

const traitsOf = (text: string): Traits => ({
  length: lengthOf(text),
  marks: 2 * text.split(/[?？]/).length + text.split(/[!！]/).length - 3,
  isSaid: /["“「]/.test(text),
})
const joined = (all: readonly Traits[], end: number, count: number): Traits =>
  all
    .slice(end - count, end)
    .reduce((sum, one) => ({ length: sum.length + one.length, marks: sum.marks + one.marks, isSaid: sum.isSaid || one.isSaid }))

/** How many sentences of each side go together. */
const STEPS = [
  [1, 1],
  [1, 2],
  [2, 1],
  [1, 3],
  [3, 1],
] as const

/** How little two passages look like each other. */
function distance(one: Traits, other: Traits, count: number): number {
  const longer = (one.length - other.length) ** 2 / (one.length + other.length)
  return 0.075 * longer + 0.5 * Math.abs(one.marks - other.marks) + (one.isSaid === other.isSaid ? 0 : 0.5) + 0.6 * (count - 2)
}
/** On average. From there on, the translation leaves something out or tells it in another order. */
const MOST_DISTANCE = 0.6
/** The time grows with the square. */
const MOST_SENTENCES = 500

/** For each sentence the part of the translation that says the same, which it may share with its neighbour. Null where that can't be told. */
export function matchSentences(texts: readonly string[], translations: readonly string[], space: string): string[] | null {
  if (texts.length === 0 || translations.length === 0 || Math.max(texts.length, translations.length) > MOST_SENTENCES) return null
  const [one, other] = [texts.map(traitsOf), translations.map(traitsOf)]
  const total = (all: readonly Traits[]) => all.reduce((sum, { length }) => sum + length, 0)
  const scale = total(one) / total(other)
  for (const traits of other) traits.length *= scale

  const width = other.length + 1
  const sums = new Float64Array((one.length + 1) * width).fill(Number.POSITIVE_INFINITY, 1)
  const steps = new Uint8Array(sums.length)
  for (let at = width + 1; at < sums.length; at += 1) {
    const [i, j] = [Math.floor(at / width), at % width]
    for (const [step, [down, across]] of STEPS.entries()) {
      const before = down > i || across > j ? Number.POSITIVE_INFINITY : sums[at - down * width - across]
      if (before >= sums[at]) continue
      const sum = before + distance(joined(one, i, down), joined(other, j, across), down + across)
      if (sum >= sums[at]) continue
      sums[at] = sum
      steps[at] = step
    }
  }

  // One side has more than three times as many.
  if (sums.at(-1) === Number.POSITIVE_INFINITY) return null
  const found: string[] = []
  let groups = 0
  for (let [i, j] = [one.length, other.length]; i > 0; groups += 1) {
    const [down, across] = STEPS[steps[i * width + j]]
    found.unshift(...Array<string>(down).fill(translations.slice(j - across, j).join(space)))
    i -= down
    j -= across
  }
  return sums.at(-1)! < MOST_DISTANCE * groups ? found : null
}
