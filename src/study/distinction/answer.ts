/*
 * Builds the question put to the AI gateway about two mixed-up words, and turns the loose reply
 * into the same shape as the preset. A reply passes two gates in order: normalizeResult reads it
 * field by field and gives null when it is about other words, then validateAI measures the texts
 * that are left. Both have to pass before a result can be drawn.
 */
import { isShortText } from '../../../supabase/functions/_shared/translations.ts'
import type { DistinctionRequest, DistinctionWord } from '../../cloud/ai/ai.ts'
import { onlyText, recordOf } from '../../engine/loose.ts'
import { type Distinction, sameWord } from './preset.ts'

/** What the AI gateway is asked about two words, and what counts as its answer. */

const LONGEST_PRESET = 360

/**
 * The order of words carries meaning: the right answer first, the learner's choice second. A known
 * difference goes along as a preset unless it comes from the dictionary or is too long; one of 361
 * characters is left out.
 */
export function requestInput({ words, difference, source, direction, prompt }: Distinction): DistinctionRequest {
  const known = source !== 'dictionary' && difference.length <= LONGEST_PRESET
  const [right, chosen] = words
  return {
    direction,
    question: prompt,
    correct_word: right.word,
    selected_word: chosen.word,
    words: words.map(({ word, partOfSpeech, meaning }) => ({ word, partOfSpeech, meaning })),
    ...(known && { preset: { schemaVersion: 1, status: 'ok', words, difference, examples: [], usage: '' } }),
  }
}

/**
 * Anything but an array counts as an empty list, so a malformed reply ends in null and not in an
 * exception.
 */
const listOf = (value: unknown) => (Array.isArray(value) ? value.map(recordOf) : [])

/** The answer about these two words; null when it is about anything else. */
export function normalizeResult(raw: unknown, preset: Distinction): Distinction | null {
  const answer = recordOf(raw)
  if (answer.schemaVersion !== 1 || answer.status !== 'ok') return null
  const [one, other, more] = listOf(answer.words).map(
    (word): DistinctionWord => ({
      word: onlyText(word.word),
      partOfSpeech: onlyText(word.partOfSpeech),
      meaning: onlyText(word.meaning),
      collocation: onlyText(word.collocation),
    }),
  )
  // A third word is refused as well as a missing one. The pair must also stand in the order that
  // was asked, because the panel marks the first word as the right answer.
  if (!one || !other || more || !sameWord(one, preset.words[0]) || !sameWord(other, preset.words[1])) return null
  const examples = listOf(answer.examples).map(({ word, en, zh }) => ({ word: onlyText(word), en: onlyText(en), zh: onlyText(zh) }))
  return { ...preset, words: [one, other], difference: onlyText(answer.difference), usage: onlyText(answer.usage), examples }
}

/**
 * Empty and missing values fail; a length equal to the limit passes.
 */
const isWithin = (value: string | undefined, most: number) => Boolean(value) && value!.length <= most

/** Whether everything is there that a learner is shown, and no more than has room. */
export const validateAI = ({ words, difference, usage, examples }: Distinction): boolean =>
  isShortText(difference, 180) &&
  isShortText(usage, 400) &&
  examples.length === 2 &&
  words.every(
    ({ word, partOfSpeech, meaning, collocation }) =>
      isWithin(word, 100) && partOfSpeech.length <= 50 && isWithin(meaning, 200) && isWithin(collocation, 160),
  ) &&
  words.every(word => examples.some(example => sameWord(example, word) && isWithin(example.en, 300) && isWithin(example.zh, 200)))
