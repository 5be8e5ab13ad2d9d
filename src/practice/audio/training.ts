import type { TrainingKind } from '../../cloud/learning/training.ts'
import { spokenMeaningParts, spokenWord } from '../../core/sound/speech.ts'
import type { StudyItem } from '../../engine/types.ts'

/** What listening and spelling share: their settings, and what is said of a word. */

export type { TrainingKind }

export interface TrainingSettings {
  /** What listening says of an item. */
  mode: 'basic' | 'advanced' | 'rapid'
  /** How often an item is played; 0 means again and again. */
  repeats: number
  rate: number
  accent: 'en-US' | 'en-GB'
  /** What spelling asks with. */
  dictationMode: 'pronunciation' | 'meaning'
  /** Kept for older versions, as the next one. */
  interval: number
  autoNext: boolean
}

/** What a training covers. */
export const SCOPES = { 'today-new': '当日新学', 'today-review': '当日复习', custom: '自定义日期', book: '整本词书' }
export type TrainingScope = keyof typeof SCOPES
export const scopeFrom = (saved: unknown): TrainingScope => (Object.hasOwn(SCOPES, String(saved)) ? (saved as TrainingScope) : 'book')

/** The last settings of a kind, for the next run. */
export type SavedTrainingSettings = Partial<TrainingSettings> & { scope?: TrainingScope }

export const RATES = [0.8, 1, 1.2, 1.5]
const oneOf = <T>(choices: readonly T[], value: unknown, otherwise: T) => choices.find(choice => choice === value) ?? otherwise

/** Valid settings from a saved copy of any age. */
export function normalizeSettings(
  saved: Partial<Record<keyof TrainingSettings, unknown>> | null | undefined,
  kind: TrainingKind,
): TrainingSettings {
  const { mode, repeats = 2, rate, accent, dictationMode, interval, autoNext } = saved ?? {}
  const times = Number(repeats)
  const possible = kind === 'dictation' ? [1, 2, 3].includes(times) : Number.isSafeInteger(times) && times >= 0
  return {
    mode: oneOf(['basic', 'advanced', 'rapid'], mode, 'basic'),
    repeats: possible ? times : 2,
    rate: oneOf(RATES, Number(rate) === 1.4 ? 1.5 : Number(rate), 1),
    accent: oneOf(['en-US', 'en-GB'], accent, 'en-US'),
    dictationMode: oneOf(['pronunciation', 'meaning'], dictationMode, 'pronunciation'),
    interval: oneOf([2, 4, 6, 8], Number(interval), 2),
    autoNext: autoNext !== false,
  }
}

/** One piece of speech. */
export interface SpokenSegment {
  text: string
  lang: string
  rate: number
}

/** Chinese is never spoken faster. */
const CHINESE_RATE = 0.9

/** What is said of an item, in this order. */
export function segmentsFor(
  { word, meaning, exampleEn }: Pick<StudyItem, 'word' | 'meaning' | 'exampleEn'>,
  { mode, rate, accent }: Pick<TrainingSettings, 'mode' | 'rate' | 'accent'>,
): SpokenSegment[] {
  const english = (text: string): SpokenSegment => ({ text, lang: accent, rate })
  const said = [english(spokenWord(word))]
  if (mode === 'advanced' && exampleEn) said.push(english(exampleEn))
  if (mode === 'basic') {
    for (const text of spokenMeaningParts(meaning)) said.push({ text, lang: 'zh-CN', rate: Math.min(CHINESE_RATE, rate) })
  }
  return said
}

/** A copy in random order. */
export function shuffle<T>(list: readonly T[], random = Math.random): T[] {
  const mixed = [...list]
  for (let last = mixed.length - 1; last > 0; last--) {
    const other = Math.min(last, Math.max(0, Math.floor(random() * (last + 1))))
    ;[mixed[last], mixed[other]] = [mixed[other], mixed[last]]
  }
  return mixed
}
