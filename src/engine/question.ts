import type { SynonymGroup } from './meaning.ts'
import type { ContentType, ItemIdentityKey, QuestionDirection } from './types.ts'

const todo = (): never => {
  throw new Error('not yet')
}
/** Values by a candidate's id, identity key or lower-case text. */
export type ByCandidate<Value> = Readonly<Record<string, Value>> | ReadonlyMap<string, Value>

export interface QuestionOptions {
  /** The target's type when it names none. */
  contentType?: string
  random?(): number
  previousDistractorIds?: readonly string[]
  excludedDistractorIds?: readonly string[]
  confusionWords?: readonly string[]
  confusionRelations?: ByCandidate<object> | null
  personalConfusionStats?: ByCandidate<object> | null
  synonymGroups?: readonly SynonymGroup[] | null
  explorationRate?: number
  now?: number
}
export interface GeneratedOption<Item = object> {
  content: Item
  contentType: ContentType
  contentId: string
  /** The text on the option. */
  label: string
  /** The option's meaning, whatever the direction. */
  meaningLabel: string
  correct: boolean
}
export interface DistractorSignal {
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
export interface GeneratedQuestion<Item = object> {
  contentType: ContentType
  contentId: string
  direction: QuestionDirection
  prompt: string
  options: GeneratedOption<Item>[]
  distractorIds: string[]
  distractorIdentityKeys: ItemIdentityKey[]
  distractorSignals: ({ entityId: string } & Omit<DistractorSignal, 'excluded' | 'hasSignal'>)[]
  optionGeneratorVersion: 'personalized-static-v1' | 'legacy-static-v1'
}

/** Numbers from 0 to 1; the same seed gives the same ones on every machine. */
export function seededRandom(_seed?: unknown): () => number {
  return todo()
}
export function personalizedDistractorSignal(
  _relation: object | null | undefined,
  _statistic: object | null | undefined,
  _direction: QuestionDirection,
  _now: number,
): DistractorSignal {
  return todo()
}
/**
 * The pool of a question's options: of all sources, in order, the items that fit a target of this type, each identity once.
 * Remembered while the sources hold the same items, so that asking for it before every question costs next to nothing.
 */
export function optionPool<Item extends object>(_type: ContentType, _sources: readonly (readonly Item[])[]): readonly Item[] {
  return todo()
}
export function generateQuestion<Item extends object>(
  _target: Item,
  _pool: readonly Item[],
  _direction: QuestionDirection,
  _options: QuestionOptions = {},
): GeneratedQuestion<Item> {
  return todo()
}
