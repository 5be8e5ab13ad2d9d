import type { Language, SentencePair } from '../article.ts'
import { detectLanguage } from './languages.ts'

/** Which paragraphs of a text and of its translation say the same. */

export interface Paragraph {
  text: string
  /** Its place among the others. */
  at: number
  /** Undecided is also “harbour 港口”: a word or a title with its meaning. A sentence, as in “Tom：你好！”, has its full stop. */
  language: Language | 'und'
}
interface Match {
  en: readonly Paragraph[]
  zh: readonly Paragraph[]
  /** How well both go together: about 1, and more where they stand beside each other. */
  fit: number
}

export const numbered = (texts: readonly string[]): Paragraph[] =>
  texts.map((text, at) => ({
    text,
    at,
    language: /[\u3400-\u9fff]$/.test(text) && /[A-Za-z]{2}/.test(text) ? 'und' : detectLanguage(text),
  }))

/** How much paragraphs say: a Chinese sign is worth about three letters. */
export const sizeOf = (paragraphs: readonly Paragraph[]) =>
  paragraphs.reduce((sum, { text }) => sum + text.length + 2.2 * (text.match(/[\u3001-\u9fff\uff01-\uff5e]/g)?.length ?? 0), 0)
export const textOf = (paragraphs: readonly Paragraph[]) => paragraphs.map(({ text }) => text).join('')

const endsSentence = ({ text }: Paragraph) => /[.!?。！？]/.test(text.slice(-2))
/** Of each paragraph, alone and with the one before it. Of short ones, the size says less. */
const sizesOf = (all: readonly Paragraph[]) =>
  [1, 2].map(count => all.map((_, i) => Math.log(sizeOf(all.slice(Math.max(0, i + 1 - count), i + 1)) + 12)))

/** How many paragraphs of each language go together: one may have no counterpart, or one that was cut in two. */
const STEPS = [
  [1, 0],
  [0, 1],
  [1, 1],
  [1, 2],
  [2, 1],
] as const

/**
 * Both languages go on in the same order. Of all ways to go through them, the best one is that on which most fits: they are as long as each
 * other, a sentence is no translation of a title, and a translation often stands beside its text.
 */
function bestMatches(en: readonly Paragraph[], zh: readonly Paragraph[]): Match[] {
  const [sizes, sizesZh] = [sizesOf(en), sizesOf(zh)]
  const [ends, endsZh] = [en.map(endsSentence), zh.map(endsSentence)]
  const fitOf = (i: number, j: number, down: number, across: number) => {
    const [first, last] = [en[i - down].at, en[i - 1].at]
    const [firstZh, lastZh] = [zh[j - across].at, zh[j - 1].at]
    // Two that go together also stand together.
    if (last - first >= down || lastZh - firstZh >= across) return Number.NEGATIVE_INFINITY
    const isBeside = firstZh - last === 1 || first - lastZh === 1
    const difference = Math.abs(sizes[down - 1][i - 1] - sizesZh[across - 1][j - 1])
    return (1 - 1.4 * difference) * (isBeside ? 1.5 : 1) - (ends[i - 1] === endsZh[j - 1] ? 0 : 0.4) - (down === across ? 0 : 0.3)
  }
  const width = zh.length + 1
  const sums = new Float64Array((en.length + 1) * width).fill(Number.NEGATIVE_INFINITY, 1)
  const steps = new Uint8Array(sums.length)
  for (let at = 1; at < sums.length; at += 1) {
    const [i, j] = [Math.floor(at / width), at % width]
    for (let step = 0; step < STEPS.length; step += 1) {
      const [down, across] = STEPS[step]
      if (down > i || across > j) continue
      const sum = sums[at - down * width - across] + (down && across ? fitOf(i, j, down, across) : 0)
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

export function matchParagraphs(en: readonly Paragraph[], zh: readonly Paragraph[]): Match[] {
  const matches = bestMatches(en.slice(0, AT_ONCE), zh.slice(0, AT_ONCE))
  if (Math.max(en.length, zh.length) <= AT_ONCE) return matches
  // What follows can still change the later ones.
  const sure = matches.slice(0, Math.ceil(matches.length / 2))
  const last = sure.at(-1)
  const after = (all: readonly Paragraph[], some: readonly Paragraph[] = all.slice(0, AT_ONCE)) =>
    all.filter(({ at }) => at > (some.at(-1)?.at ?? 0))
  return [...sure, ...matchParagraphs(after(en, last?.en), after(zh, last?.zh))]
}

/** The paragraphs of a text with those of its translation. */
export function pairParagraphs(content: string, translation: string): SentencePair[] {
  const [originals, translations] = [content, translation].map(text => text.split('\n').flatMap(line => line.trim() || []))
  if (originals.length === translations.length) return originals.map((en, i) => ({ en, zh: translations[i] }))
  const all = numbered([...originals, '', ...translations])
  const language = detectLanguage(translation)
  const en = all.filter(other => other.at < originals.length && other.language !== language && other.language !== 'und')
  const zh = all.filter(other => other.at > originals.length && other.language === language)
  return matchParagraphs(en, zh).flatMap(match => match.en.map(({ text }) => ({ en: text, zh: textOf(match.zh) })))
}
