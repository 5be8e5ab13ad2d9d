import { spokenWord } from '../../core/sound/speech.ts'
import { isWrittenAs } from '../../engine/american.ts'
import type { StudyItem } from '../../engine/types.ts'
import { exampleLookupVariants } from '../../engine/word-forms.ts'
import { shuffle } from './training.ts'

/** A spelling run: every word once in random order, then once more those that were misspelt. Items stand in it by their keys. */

export interface SpellingProgress {
  started: boolean
  order: readonly string[]
  /** What this pass asks. */
  queue: readonly string[]
  mistakes: readonly string[]
  /** The second pass. */
  reviewing: boolean
  index: number
  currentKey: string
  /** As typed so far. */
  answer: string
  result: { correct: boolean; answer: string } | null
  correct: number
  answered: number
  reviewCorrect: number
  reviewAnswered: number
  finished: boolean
}

const ask = (run: Omit<SpellingProgress, 'currentKey' | 'answer' | 'result'>): SpellingProgress => ({
  ...run,
  currentKey: run.queue[run.index] ?? '',
  answer: '',
  result: null,
})

export function beginSpelling(keys: readonly string[], started = false, random?: () => number): SpellingProgress {
  const order = shuffle(keys, random)
  const scores = { correct: 0, answered: 0, reviewCorrect: 0, reviewAnswered: 0 }
  return ask({ started, order, queue: order, mistakes: [], reviewing: false, index: 0, ...scores, finished: false })
}

/** A saved run when it can go on over the items that there are now. */
export function restoreSpelling(saved: Partial<SpellingProgress> | null, keys: readonly string[]): SpellingProgress | null {
  const { started, order, queue, mistakes = [], index, currentKey } = saved ?? {}
  if (!started || !Array.isArray(order) || !Array.isArray(queue)) return null
  const known = new Set(keys)
  if (![...order, ...queue, ...mistakes].every(key => known.has(key))) return null
  const at = Number(index)
  if (!Number.isInteger(at) || at < 0 || at >= queue.length || queue[at] !== currentKey) return null
  const run = { ...saved, mistakes, index: at } as SpellingProgress
  // What has come since is asked at the end of the first pass.
  const asked = new Set(order)
  const more = run.reviewing || run.finished ? [] : shuffle(keys.filter(key => !asked.has(key)))
  return more.length > 0 ? { ...run, order: [...order, ...more], queue: [...queue, ...more] } : run
}

/** A Chinese keyboard gives full-width letters, its own apostrophes and long dashes, but no “é”. */
const plain = (text: string) =>
  text
    .normalize('NFKD')
    .replace(/\p{M}/gu, '')
    .replace(/[‘’]/g, "'")
    .replace(/[‐‑‒–—−]/g, '-')
    .trim()
    .replace(/\s+/g, ' ')
    .toLocaleLowerCase('en')

const WITH_ANOTHER = /^(([a-z])[a-z]+) ?[(（]=?(\2[a-z]+)[)）]$/i
/** The other way to write a word, as in “yoghurt (yogurt)”. In “foot (feet)” it is another form. */
function otherSpelling(text: string): string {
  const [, word = '', , other = ''] = WITH_ANOTHER.exec(text) ?? []
  return exampleLookupVariants(other).includes(word.toLowerCase()) ? '' : other
}

/** Nobody hears the gaps of “take … into account” and “the more …, the more …”. */
const withoutGaps = (text: string) =>
  text
    .replace(/\s*(?:…|\.{3})\s*/g, ' ')
    .replaceAll(' ,', ',')
    .trim()
/** Nobody types the dots of “sth.” and “P.E.” */
const typed = (text: string) =>
  withoutGaps(plain(text))
    .replace(/(?<=[a-z])[.!?。]/g, '')
    .replace(/,(?=\S)/g, ', ')

const HALVES = /\s|^([a-z])[a-z]+\/\1[a-z]+$/i

/**
 * A phrase as it stands, and as it is heard: “one's” sounds like “someone's”. What stands in brackets, as in “colo(u)r” or “(be) worth doing”,
 * may be left out, as may the comma of “No, thanks!” Of “be/get used to” or “even if / even though” one is enough. Alone, the half of “w/o” or
 * “black/white” is not, but that of “math/maths” is.
 */
const spellings = (word: string) =>
  [word, word.replaceAll(',', ''), spokenWord(word), word.replace(/\s+\/\s+/g, '/'), ...word.split(/\s+\/\s+/), otherSpelling(word)]
    .map(withoutGaps)
    // Words in brackets often stand without spaces: “be good at(doing)sth.”
    .flatMap(text => [text, text.replace(/[(（][^()（）]{2,}[)）]/g, ' $& ')])
    .flatMap(text => [text, text.replace(/[()（）]/g, ''), text.replace(/[(（][^()（）]*[)）]/g, '')])
    .flatMap(text => (HALVES.test(text.trim()) ? [text, text.replace(/(\S+?)\/\S+/g, '$1'), text.replace(/\S+?\/(\S+)/g, '$1')] : text))
    .map(typed)

export function checkSpelling(run: SpellingProgress, word: string, answer: string): SpellingProgress {
  const given = typed(answer)
  const correct = given !== '' && spellings(word).some(text => isWrittenAs(given, text))
  const right = Number(correct)
  const checked = { ...run, answer, result: { correct, answer } }
  if (run.reviewing) return { ...checked, reviewAnswered: run.reviewAnswered + 1, reviewCorrect: run.reviewCorrect + right }
  return {
    ...checked,
    answered: run.answered + 1,
    correct: run.correct + right,
    mistakes: correct ? run.mistakes : [...run.mistakes, run.currentKey],
  }
}

/** The words that sound like another one, in America or in Britain: “sea” and “see”. */
export function soundingAlike(items: readonly Pick<StudyItem, 'word' | 'ipaUs' | 'ipaUk'>[]): ReadonlySet<string> {
  const bySound = new Map<string, Set<string>>()
  for (const { word, ipaUs, ipaUk } of items) {
    for (const sound of [ipaUs && `us ${ipaUs}`, ipaUk && `uk ${ipaUk}`]) {
      if (sound) bySound.set(sound, (bySound.get(sound) ?? new Set()).add(word))
    }
  }
  return new Set([...bySound.values()].filter(words => words.size > 1).flatMap(words => [...words]))
}

export const isLast = ({ index, queue }: SpellingProgress) => index === queue.length - 1
export const leadsToMistakes = (run: SpellingProgress) => isLast(run) && !run.reviewing && run.mistakes.length > 0

export function nextSpelling(run: SpellingProgress, random?: () => number): SpellingProgress {
  if (leadsToMistakes(run)) return ask({ ...run, reviewing: true, queue: shuffle(run.mistakes, random), index: 0 })
  return isLast(run) ? { ...run, finished: true } : ask({ ...run, index: run.index + 1 })
}
