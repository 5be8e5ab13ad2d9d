import { fieldOf, keyOf, studyItemCacheKey } from './items.ts'
import { rawMeaningOf } from './meaning.ts'
import { type Candidate, fitsBeside, kindOf, type Pool, type QuestionItem } from './pool.ts'
import { DAY_MS, timestampOf } from './study-day.ts'
import type { QuestionDirection } from './types.ts'

/** Values by a candidate's id, identity key or lower-case text. */
type ByCandidate = Readonly<Record<string, object>> | ReadonlyMap<string, object>

export interface DistractorOptions {
  /** Ids or identity keys: distractors of the last question about this item, which step back. */
  previousDistractorIds?: readonly string[]
  /** Ids or identity keys that are never used. */
  excludedDistractorIds?: readonly string[]
  /** Words that learners take for the target. */
  confusionWords?: readonly string[]
  confusionRelations?: ByCandidate | null
  /** What this learner took for the target before. */
  personalConfusionStats?: ByCandidate | null
  now?: number
}

interface DistractorSignal {
  excluded: boolean
  baseWeight: number
  relationTypes: string[]
  personalWeight: number
  recentWrongScore: number
  cumulativeWrongCount: number
  consecutiveCorrectCount: number
  inCooldown: boolean
  hasSignal: boolean
}

/** A candidate with its place in the order for one question. */
export interface Distractor {
  candidate: Candidate
  signal: DistractorSignal
  /** It stood in the last question about the target. */
  previous: boolean
  score: number
  /** 0 known to be confused, 1 similar spelling, 2 the same kind, 3 any other, 4 a phrase beside a word or a word beside a phrase. */
  tier: number
  similarity: number
  distance: number
  jitter: number
}

/** Words that are at least this similar look alike. */
const SIMILAR_SPELLING = 0.58
const HALF_LIFE_DAYS = 30

export const bounded = (random: number) => Math.min(0.999999, Math.max(0, random))

const amount = (record: unknown, ...names: string[]) => Math.max(0, Number(fieldOf(record, names) ?? 0) || 0)

/** How much a candidate tempts this learner: fresh mistakes count, right answers in a row make up for them. */
export function personalizedDistractorSignal(
  relation: object | null | undefined,
  statistic: object | null | undefined,
  direction: QuestionDirection,
  now: number,
): DistractorSignal {
  const types = fieldOf(relation, ['relationTypes', 'relation_types'])
  const type = fieldOf(relation, ['relationType', 'relation_type'])
  const eligible = fieldOf(relation, ['distractorEligible', 'distractor_eligible'])
  const baseWeight = amount(relation, 'baseWeight', 'base_weight')
  // What was confused in one direction says nothing about the other.
  const known = [undefined, direction].includes(fieldOf(statistic, ['direction']) as QuestionDirection | undefined) ? statistic : null
  const recent = amount(known, 'recentWrongScore', 'recent_wrong_score')
  const updatedAt = timestampOf(fieldOf(known, ['updatedAt', 'updated_at', 'lastWrongAt', 'last_wrong_at']))
  const age = updatedAt ? Math.max(0, now - updatedAt) / DAY_MS : 0
  const recentWrongScore = recent * 0.5 ** (age / HALF_LIFE_DAYS)
  const cumulativeWrongCount = amount(known, 'cumulativeWrongCount', 'cumulative_wrong_count')
  const consecutiveCorrectCount = amount(known, 'consecutiveCorrectCount', 'consecutive_correct_count')
  const recovery = Math.max(0.12, 0.72 ** Math.min(consecutiveCorrectCount, 8))
  const cooldownUntil = timestampOf(fieldOf(known, ['cooldownUntil', 'cooldown_until']))
  return {
    excluded: eligible === false || eligible === 0 || Boolean(fieldOf(relation, ['equivalentVariant', 'equivalent_variant'])),
    baseWeight,
    relationTypes: Array.isArray(types) ? types.map(String) : type ? [String(type)] : [],
    personalWeight: recovery * Math.min(12, 1.35 * recentWrongScore + 0.38 * Math.log(1 + cumulativeWrongCount)),
    recentWrongScore,
    cumulativeWrongCount,
    consecutiveCorrectCount,
    inCooldown: cooldownUntil > now,
    hasSignal: baseWeight > 0 || recent > 0 || cumulativeWrongCount > 0 || cooldownUntil > 0,
  }
}
const NO_SIGNAL = personalizedDistractorSignal(null, null, 'en_to_zh', 0)

function valueFor(values: ByCandidate | null | undefined, candidate: Candidate): object | undefined {
  if (!values) return undefined
  for (const name of [candidate.item.contentId, studyItemCacheKey(candidate.item), candidate.lower]) {
    const found = values instanceof Map ? values.get(name) : Object.hasOwn(values, name) && (values as Record<string, object>)[name]
    if (found) return found
  }
  return undefined
}

const namesIn = (values: ByCandidate | null | undefined): string[] =>
  values instanceof Map ? [...values.keys()] : Object.keys(values ?? {})

/** Below 0 when `a` is the better distractor. */
function compare(a: Distractor, b: Distractor): number {
  return (
    b.score - a.score ||
    a.tier - b.tier ||
    Number(a.previous) - Number(b.previous) ||
    (a.tier === 1 ? b.similarity - a.similarity : 0) ||
    a.distance - b.distance ||
    a.jitter - b.jitter
  )
}

/** Two ordered lists as one. The second is only read as far as it is needed. */
function* merged(first: Iterable<Distractor>, second: Iterator<Distractor>): Generator<Distractor> {
  let next = second.next()
  for (const distractor of first) {
    for (; !next.done && compare(next.value, distractor) < 0; next = second.next()) yield next.value
    yield distractor
  }
  for (; !next.done; next = second.next()) yield next.value
}

/** Personal questions draw from what this learner confuses; the others take the best distractors. */
export const isPersonal = (target: QuestionItem, options: DistractorOptions) =>
  target.contentType === 'word' && Boolean(options.confusionRelations || options.personalConfusionStats)

const isPhrase = (kind: string) => kind.startsWith('phrase ')

/**
 * The items that can stand beside the target, the best distractors first. Only those that stand out in some way are
 * compared with each other; the rest of the book follows in its own order, as far as it is asked for.
 */
export function distractorsFor(
  target: QuestionItem,
  pool: Pool,
  direction: QuestionDirection,
  options: DistractorOptions,
  random: () => number,
): Iterable<Distractor> {
  const { candidates, jitters } = pool
  const { contentType: type, word: text } = target
  const { confusionRelations, personalConfusionStats, now = Date.now() } = options
  const personal = isPersonal(target, options)
  const kind = kindOf(target)
  const order = target.sourceOrder ?? 0
  for (let position = 0; position < jitters.length; position += 1) jitters[position] = random()

  const withIds = (ids: readonly string[] = []) => new Set(ids.flatMap(id => pool.byId(String(id))))
  const previous = withIds(options.previousDistractorIds)
  const excluded = withIds(options.excludedDistractorIds)
  const confused = new Set(options.confusionWords?.flatMap(word => pool.byText(keyOf(word))))
  // “depend on” looks like “depend”, but means the same.
  const alike = isPhrase(kind) ? [] : [...pool.similarTo(text, SIMILAR_SPELLING)]
  const similar = new Map(alike.filter(([position]) => !isPhrase(pool.kindOf(position))))
  const personalNames = personal ? [...namesIn(confusionRelations), ...namesIn(personalConfusionStats)] : []
  const related = personalNames.flatMap(name => [...pool.byId(name), ...pool.byText(name)])

  const fits = (position: number) => {
    const { item, lower } = candidates[position]
    if (!item.contentId || excluded.has(position) || !fitsBeside(type, item)) return false
    // The target itself, or another entry of the same word, which would be as right.
    if ((item.contentId === target.contentId && item.contentType === type) || lower === text.toLowerCase()) return false
    return (direction === 'zh_to_en' ? item.word : rawMeaningOf(item)) !== ''
  }
  const likeness = (position: number) => {
    const other = pool.kindOf(position)
    return other === kind ? 2 : isPhrase(other) === isPhrase(kind) ? 3 : 4
  }

  const rank = (position: number): Distractor => {
    const candidate = candidates[position]
    const relation = personal ? valueFor(confusionRelations, candidate) : undefined
    const statistic = personal ? valueFor(personalConfusionStats, candidate) : undefined
    const signal = relation || statistic ? personalizedDistractorSignal(relation, statistic, direction, now) : NO_SIGNAL
    const similarity = similar.get(position) ?? 0
    const like = likeness(position)
    const confusion = confused.has(position)
    const heuristic = (confusion ? 2.4 : 0) + 3 * signal.baseWeight + 1.25 * similarity + (like === 2 ? 0.35 : 0)
    return {
      candidate,
      signal,
      previous: previous.has(position),
      score: personal ? heuristic + signal.personalWeight : 0,
      tier: confusion ? 0 : similarity ? 1 : like,
      similarity,
      distance: Math.abs(candidate.order - order),
      jitter: jitters[position],
    }
  }

  const special = new Set([...confused, ...previous, ...similar.keys(), ...related])
  const standingOut = [...special].filter(fits).map(rank)
  function* others() {
    for (const like of [2, 3, 4]) {
      for (const positions of pool.outwards(order)) {
        const fitting = positions.filter(position => !special.has(position) && likeness(position) === like && fits(position))
        yield* fitting.map(rank).sort(compare)
      }
    }
  }
  return merged(standingOut.filter(({ signal }) => !signal.excluded).sort(compare), others())
}

/** Draws some of the distractors, the tempting ones more often; now and then one that usually stays behind. */
export function weightedDistractorSelection<Fair extends Distractor>(
  distractors: readonly Fair[],
  count: number,
  random: () => number,
  explorationRate: number,
): Fair[] {
  const rest = [...distractors]
  const limit = Math.min(count, rest.length)
  const chosen: Fair[] = []
  if (rest.length > limit && random() < explorationRate) {
    chosen.push(...rest.splice(limit + Math.floor(bounded(random()) * (rest.length - limit)), 1))
  }
  const weigh = ({ score, signal, previous }: Distractor) =>
    Math.max(0.08, (1 + 0.45 * Math.max(0, score)) * (signal.inCooldown ? 0.1 : previous ? 0.16 : 1))
  while (chosen.length < limit) {
    let left = random() * rest.reduce((total, distractor) => total + weigh(distractor), 0)
    const drawn = rest.findIndex(distractor => (left -= weigh(distractor)) <= 0)
    chosen.push(...rest.splice(drawn < 0 ? rest.length - 1 : drawn, 1))
  }
  return chosen
}
