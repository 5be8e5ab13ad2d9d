import { align } from '../import/likeness.ts'

/** In a paragraph and its translation, hardly any sentence lacks a counterpart. */
const WITHIN = { alone: -3, several: -2 }

/**
 * For each sentence of a paragraph the part of the translation that says the same, which it may share with its neighbour: translators make
 * one of two, and two of one. Empty where that can't be told, null where it is so for all of them.
 */
export function matchSentences(texts: readonly string[], translations: readonly string[], space: string): string[] | null {
  const found = texts.map(() => '')
  for (const [own, other] of align(texts, translations, WITHIN)) found.fill(translations.slice(...other).join(space), ...own)
  return found.some(Boolean) ? found : null
}
