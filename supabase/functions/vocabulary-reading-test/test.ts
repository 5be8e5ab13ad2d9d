// How a test is drawn from the words, and what its answers say.

/** Results of other words are never compared with these. */
export const DATASET = 'quillora_words_1'
/** Nor those of other rules. Tests that were begun before guesses were counted end as they began. */
export const ALGORITHM = 'quillora_original_2'
const WITHOUT_GUESSES = 'quillora_original_1'
export const algorithmOf = ({ algorithm = WITHOUT_GUESSES }: TestState) => algorithm

/** What a question may take. */
export const ITEM_MS = 10_000
const THOUSANDS = 20

interface TestKind {
  bank: 'frequency' | 'tianjin'
  /** How many words of each thousand are asked. Learners meet most of their limits in the lower ones, which are asked more closely. */
  asked(level: number): number
}

export const TESTS: Record<string, TestKind> = {
  reading_vst_basic: { bank: 'frequency', asked: level => (level <= 10 ? 3 : 1) },
  reading_vst_20k: { bank: 'frequency', asked: level => (level <= 10 ? 6 : 4) },
  reading_vst_tianjin: { bank: 'tianjin', asked: () => THOUSANDS },
}

export interface BankItem {
  word: string
  level: number
  meanings: { right: string; wrong: string[] }
}

export type OptionId = 'a' | 'b' | 'c' | 'd'
const OPTION_IDS = ['a', 'b', 'c', 'd'] as const

export interface TestItem {
  word: string
  level: number
  /** In the order of their ids. */
  options: string[]
  /** `none`: the word's meaning isn't among them. */
  right: OptionId | 'none'
}

export interface TestAnswer {
  type: 'answered' | 'unknown' | 'timeout'
  option: string | null
}

export interface TestState {
  /** The rule by which it is scored. */
  algorithm?: string
  startedAt: string
  items: TestItem[]
  answers: TestAnswer[]
  /** Time spent on the current question, and on all before it. */
  activeMs: number
  elapsedMs: number
  completedAt?: string
}

type Random = () => number

function shuffled<T>(list: readonly T[], random: Random): T[] {
  const copy = [...list]
  for (let last = copy.length - 1; last > 0; last -= 1) {
    const other = Math.floor(random() * (last + 1))
    ;[copy[last], copy[other]] = [copy[other]!, copy[last]!]
  }
  return copy
}

/** So often none of the options is right: guessing doesn't pay. */
const WITHOUT_RIGHT = 0.1

function question({ word, level, meanings }: BankItem, random: Random): TestItem {
  const without = random() < WITHOUT_RIGHT
  const wrong = shuffled(meanings.wrong, random)
  const options = shuffled(without ? wrong.slice(0, 4) : [meanings.right, ...wrong.slice(0, 3)], random)
  return { word, level, options, right: without ? 'none' : OPTION_IDS[options.indexOf(meanings.right)]! }
}

/** Goes through all thousands again and again, the first time from easy to hard: so there is an estimate early. */
export function drawTest(kind: TestKind, bank: readonly BankItem[], random: Random = Math.random): TestItem[] {
  const levels = [...new Set(bank.map(({ level }) => level))].sort((a, b) => a - b)
  const words = levels.map(level =>
    shuffled(
      bank.filter(item => item.level === level),
      random,
    ).slice(0, kind.asked(level)),
  )
  const rounds = Array.from({ length: Math.max(0, ...words.map(({ length }) => length)) }, (_, round) =>
    words.flatMap(list => list[round] ?? []),
  )
  return rounds.flatMap((round, i) => (i === 0 ? round : shuffled(round, random))).map(item => question(item, random))
}

/** How often a guess finds the right one of four meanings. So many of those that were right stand against each wrong one. */
const LUCK = (1 - WITHOUT_RIGHT) / 4
const LUCKY = LUCK / (1 - LUCK)

export const isRight = (item: TestItem, answer: TestAnswer) => answer.type === 'answered' && answer.option === item.right

export interface Score {
  /** By thousand: how many words were asked, and how many of them known. */
  levels: Record<string, { asked: number; known: number }>
  /** Of each thousand as many words are known as the asked ones tell. */
  size: number
  /** How far the size may be off. */
  doubt: number
}

export function scoreOf(state: TestState): Score {
  const { items, answers } = state
  const cost = algorithmOf(state) === WITHOUT_GUESSES ? 0 : LUCKY
  const levels: Score['levels'] = {}
  const luck: Record<string, number> = {}
  answers.forEach((answer, i) => {
    const item = items[i]!
    const level = (levels[item.level] ??= { asked: 0, known: 0 })
    level.asked += 1
    if (isRight(item, answer)) level.known += 1
    else if (answer.type === 'answered') luck[item.level] = (luck[item.level] ?? 0) + cost
  })
  const all = Object.values(levels)
  const known = Object.entries(levels).reduce((sum, [level, { asked, known }]) => sum + (known - (luck[level] ?? 0)) / asked, 0)
  const size = Math.max(0, 1000 * known)
  // Few answers prove little, even when they agree.
  const variance = all.reduce((sum, { asked, known }) => {
    const share = (known + 0.5) / (asked + 1)
    return sum + (share * (1 - share)) / (asked + 1)
  }, 0)
  return { levels, size: Math.round(size), doubt: 1000 * Math.sqrt(variance) }
}

/** Between which sizes the learner's lies, once every thousand has been asked. */
export function runningRange(state: TestState): { lower: number; upper: number } | null {
  const { levels, size, doubt } = scoreOf(state)
  if (Object.keys(levels).length < new Set(state.items.map(({ level }) => level)).size) return null
  const hundreds = (value: number) => Math.max(0, Math.round(value / 100) * 100)
  return { lower: hundreds(size - doubt), upper: hundreds(size + doubt) }
}

export const optionsOf = ({ options }: TestItem) => options.map((text, i) => ({ id: OPTION_IDS[i]!, text }))
