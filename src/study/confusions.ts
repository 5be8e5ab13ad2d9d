/*
 * Loads the confusion groups and the index of wrong options together and turns them into maps by
 * word key, which the lookups at the end read synchronously. Until a load has succeeded, those
 * lookups find no groups and only personal relations. The group bank is required, while a missing
 * index merely leaves the relations empty.
 */
import { AppError } from '../cloud/errors.ts'
import { readStaticData, sharedData } from '../core/static-data.ts'
import { keyOf } from '../engine/items.ts'
import type { QuestionDirection, StudyItem } from '../engine/types.ts'
import type { ConfusionGroup } from './distinction/preset.ts'
import { personalRelationsFor } from './personal-distractors.ts'

/** Words that are easily confused: groups with questions about them, and which words are good wrong options for which. */

export interface ConfusionQuestion {
  id: string
  question: string
  options: string[]
  acceptedAnswers: string[]
  explanation: string
  group: ConfusionGroup & { id: string }
}

/** What speaks for a wrong option, and what against it. */
export interface ConfusionRelation {
  baseWeight: number
  relationTypes: string[]
  direction: string
  distractorEligible: boolean
  /** Another spelling of the same word. */
  equivalentVariant?: boolean
}

interface ConfusionLibrary {
  groups: (ConfusionGroup & { id: string })[]
  questions: ConfusionQuestion[]
  /** The other words of a word's groups. */
  words: ReadonlyMap<string, ReadonlySet<string>>
  /**
   * Outer key: the word asked about; inner key: the candidate for a wrong option.
   */
  relations: ReadonlyMap<string, Readonly<Record<string, ConfusionRelation>>>
}

interface FileQuestion {
  id?: string
  stem?: string
  options?: string[]
  answer?: string
  explanation?: string
}

function normalizeConfusions(raw: unknown, index: unknown): ConfusionLibrary {
  const groups = (raw as { groups?: (ConfusionLibrary['groups'][number] & { questions?: FileQuestion[] })[] } | null)?.groups
  if (!Array.isArray(groups)) throw new AppError('题库缺少 groups')
  const words = new Map<string, Set<string>>()
  for (const group of groups) {
    const names = group.words.map(({ word }) => keyOf(word)).filter(Boolean)
    // A word in several groups collects the others of all of them: groups a, b and a, c give a →
    // b, c, but b → a only.
    for (const name of names) words.set(name, new Set([...(words.get(name) ?? []), ...names.filter(other => other !== name)]))
  }
  // An incomplete question is left out without refusing the bank; the answer must equal one of the
  // two to four options exactly.
  const questions = groups.flatMap(group =>
    (group.questions ?? []).flatMap(({ id, stem, options = [], answer = '', explanation = '' }) =>
      id && stem && options.length >= 2 && options.length <= 4 && options.includes(answer)
        ? { id, question: stem, options, acceptedAnswers: [answer], explanation, group }
        : [],
    ),
  )
  if (questions.length === 0) throw new AppError('题库中没有有效题目')
  const { targets = {} } = (index ?? {}) as { targets?: Record<string, unknown[]> }
  // Where two rows of a target have the same candidate key, the later one replaces the earlier.
  const relations = new Map(
    Object.entries(targets).map(([target, rows]) => [keyOf(target), Object.fromEntries(rows.flatMap(relationFrom))] as const),
  )
  return { groups, questions, words, relations }
}

/**
 * Returns a list of one pair or none, so that flatMap drops unusable rows. A row [“Adapt”, -3,
 * null, null, 1] gets weight 0, no types, “bidirectional”, and is eligible.
 */
function relationFrom(row: unknown): [string, ConfusionRelation][] {
  if (!Array.isArray(row) || !row[0]) return []
  const [candidate, weight, types, direction, eligible] = row
  const relation = {
    baseWeight: Math.max(0, Number(weight) || 0),
    relationTypes: Array.isArray(types) ? types.map(String) : [],
    direction: String(direction || 'bidirectional'),
    distractorEligible: Number(eligible) === 1,
  }
  return [[keyOf(String(candidate)), relation]]
}

/** Without the index there are still the groups. */
export const confusionLibrary = sharedData(async force => {
  // The catch belongs to the index alone: a failure of the bank still rejects the whole load.
  const [bank, index] = await Promise.all([
    readStaticData('easy_confusion_questions.json', '题库', force),
    readStaticData('confusion_distractor_index.json', '易错词关系', force).catch(error => {
      console.warn('Static confusion relation index unavailable', error)
      return null
    }),
  ])
  return normalizeConfusions(bank, index)
})
export const loadEasyConfusionLibrary = confusionLibrary.load

const wordOf = (item: StudyItem) => (item.contentType === 'word' ? keyOf(item.word) : '')

/** The words of a word's groups. */
export const confusionWordsFor = (item: StudyItem): string[] => [...(confusionLibrary.value?.words.get(wordOf(item)) ?? [])]

/** What is known of wrong options for a word, by the candidate's text or id. Null when nothing is. */
export function confusionRelationsFor(item: StudyItem, direction: QuestionDirection): Record<string, ConfusionRelation> | null {
  // Personal relations are spread last, so one replaces the index's whole relation for the same
  // key; the two aren't merged. The direction asked for narrows nothing from the index, whose
  // relations carry their own.
  const all = { ...confusionLibrary.value?.relations.get(wordOf(item)), ...personalRelationsFor(item, direction) }
  return Object.keys(all).length > 0 ? all : null
}
