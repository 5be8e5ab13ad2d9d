import { getPersonalizedDistractorContext } from '../cloud/content.ts'
import { pinAccount } from '../core/pin.ts'
import { onLearningReset, state } from '../core/state.ts'
import { fieldOf } from '../engine/items.ts'
import type { Loose } from '../engine/loose.ts'
import { DAY_MS, timestampOf } from '../engine/study-day.ts'
import type { QuestionDirection, StudyItem } from '../engine/types.ts'
import type { ConfusionRelation } from './confusions.ts'

/** Which words the learner takes for which: from the account's answers on all devices, and from those given since. Kept only in memory. */

/** How often one word was taken for another. */
interface ConfusionStat {
  direction: QuestionDirection
  cumulativeWrongCount: number
  /** Fades: it halves in thirty days. */
  recentWrongScore: number
  consecutiveCorrectCount: number
  lastWrongAt: string | null
  lastCorrectAt: string | null
  /** Until then the word stays away from the target's questions. */
  cooldownUntil: string | null
  updatedAt: string
}
interface Target {
  relations: Record<string, ConfusionRelation>
  stats: Record<string, ConfusionStat>
}

/** By word and direction. */
const targets = new Map<string, Target>()
/** The words that were taken for others, by id. They may come from another book. */
const candidates = new Map<string, StudyItem>()
/** Words that were asked about. */
const asked = new Set<string>()
onLearningReset(() => {
  for (const memory of [targets, candidates, asked]) memory.clear()
})

const keyOf = (wordId: string, direction: string) => `${wordId}:${direction}`
const targetOf = (item: StudyItem, direction: QuestionDirection) =>
  item.contentType === 'word' ? targets.get(keyOf(item.contentId, direction)) : undefined

export const personalRelationsFor = (item: StudyItem, direction: QuestionDirection) => targetOf(item, direction)?.relations
/** By the candidates' ids; null when the learner has mixed up nothing. */
export function personalConfusionStatsFor(item: StudyItem, direction: QuestionDirection) {
  const stats = targetOf(item, direction)?.stats
  return stats && Object.keys(stats).length > 0 ? stats : null
}
export const personalCandidates = (): readonly StudyItem[] => [...candidates.values()]

// From the backend

const BATCH = 32

/** Asks once about each of the words. True when something new is known. */
export async function warmPersonalizedDistractorContext(items: readonly StudyItem[]): Promise<boolean> {
  if (!state.cloudProfile) return false
  const current = pinAccount()
  const ids = [...new Set(items.flatMap(({ contentType, contentId }) => (contentType === 'word' ? contentId : [])))].filter(
    id => id && !asked.has(id),
  )
  let found = false
  for (let from = 0; from < ids.length; from += BATCH) {
    const batch = ids.slice(from, from + BATCH)
    const answer = await getPersonalizedDistractorContext(batch)
    if (!current()) return false
    found = consumePersonalizedDistractorContext(answer, batch) || found
  }
  return found
}

/** Takes an answer of the backend in. Rows that make no sense are left out. */
export function consumePersonalizedDistractorContext(answer: unknown, requestedIds: readonly string[]): boolean {
  const { targets: listed, generated_at } = (answer ?? {}) as { targets?: Loose[]; generated_at?: string }
  const rows = Array.isArray(answer) ? (answer as Loose[]) : Array.isArray(listed) ? listed : []
  const updatedAt = generated_at ?? new Date().toISOString()
  const fresh = new Map<string, Target>()
  for (const row of rows) {
    const id = String(fieldOf(row, ['target_word_id', 'word_id']) ?? '')
    const direction = row.direction as QuestionDirection
    if (!id || !['en_to_zh', 'zh_to_en'].includes(direction)) continue
    const target = fresh.get(keyOf(id, direction)) ?? { relations: {}, stats: {} }
    fresh.set(keyOf(id, direction), target)
    for (const other of Array.isArray(row.candidates) ? (row.candidates as Loose[]) : [row]) {
      const candidate = candidateFrom(other)
      if (!candidate || candidate.contentId === id) continue
      candidates.set(candidate.contentId, candidate)
      target.relations[candidate.contentId] = relationFrom(other)
      target.stats[candidate.contentId] = statFrom(other, direction, updatedAt)
    }
  }
  for (const [key, target] of fresh) targets.set(key, target)
  for (const id of requestedIds) asked.add(id)
  return fresh.size > 0
}

const text = (row: Loose, ...names: string[]) => String(fieldOf(row, names) ?? '').trim()
const count = (row: Loose, name: string) => Math.max(0, Number(row[name]) || 0)
/** Behind every word of a book. */
const FAR = 1_000_000

function candidateFrom(row: Loose): StudyItem | null {
  const contentId = text(row, 'candidate_word_id', 'word_id')
  const word = text(row, 'lemma', 'candidate_lemma')
  const meaning = text(row, 'meaning_zh', 'raw_meaning')
  if (!contentId || !word || !meaning) return null
  const sourceOrder = Number(row.source_order) || FAR
  return { contentType: 'word', contentId, word, normalizedLemma: text(row, 'normalized_lemma') || word, meaning, sourceOrder }
}

const relationFrom = (row: Loose): ConfusionRelation => ({
  baseWeight: count(row, 'base_weight'),
  relationTypes: Array.isArray(row.relation_types) ? row.relation_types.map(String) : [],
  direction: text(row, 'relation_direction') || 'bidirectional',
  distractorEligible: row.distractor_eligible !== false && row.distractor_eligible !== 0,
  equivalentVariant: row.equivalent_variant === true,
})

const statFrom = (row: Loose, direction: QuestionDirection, updatedAt: string): ConfusionStat => ({
  direction,
  cumulativeWrongCount: count(row, 'cumulative_wrong_count'),
  recentWrongScore: count(row, 'recent_wrong_score'),
  consecutiveCorrectCount: count(row, 'consecutive_correct_count'),
  lastWrongAt: text(row, 'last_wrong_at') || null,
  lastCorrectAt: text(row, 'last_correct_at') || null,
  cooldownUntil: text(row, 'cooldown_until') || null,
  updatedAt: text(row, 'updated_at') || updatedAt,
})

// From the answers on this device

const HALF_LIFE_DAYS = 30
const COOLDOWN_MS = 15 * 60_000
const MOST_PRESENTED = 3

/** Counts an answer. `presentedIds`: the words among the options; `selected`: the one that was chosen. */
export function applyLocalConfusionAnswer(
  { contentType, contentId }: StudyItem,
  direction: QuestionDirection,
  presentedIds: readonly string[],
  selected: StudyItem | null,
  correct: boolean,
  now: number,
) {
  if (contentType !== 'word' || !state.cloudProfile) return
  const key = keyOf(contentId, direction)
  const target = targets.get(key) ?? { relations: {}, stats: {} }
  const at = new Date(now).toISOString()
  const presented = [...new Set(presentedIds)].filter(id => id && id !== contentId).slice(0, MOST_PRESENTED)
  for (const id of presented) {
    const before = target.stats[id]
    const age = Math.max(0, now - (timestampOf(before?.updatedAt) || now)) / DAY_MS
    const faded = (before?.recentWrongScore ?? 0) * 0.5 ** (age / HALF_LIFE_DAYS)
    const wrong = !correct && id === selected?.contentId
    target.stats[id] = {
      direction,
      cumulativeWrongCount: (before?.cumulativeWrongCount ?? 0) + Number(wrong),
      recentWrongScore: faded + Number(wrong),
      consecutiveCorrectCount: wrong ? 0 : (before?.consecutiveCorrectCount ?? 0) + Number(correct),
      lastWrongAt: wrong ? at : (before?.lastWrongAt ?? null),
      lastCorrectAt: correct ? at : (before?.lastCorrectAt ?? null),
      cooldownUntil: new Date(now + COOLDOWN_MS).toISOString(),
      updatedAt: at,
    }
    // It can be an option again when another book is studied.
    if (wrong && selected?.meaning) candidates.set(id, { ...selected, sourceOrder: FAR })
  }
  targets.set(key, target)
}
