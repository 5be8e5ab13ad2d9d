import type { StudyItem } from './types.ts'

/** IPA as dictionaries for learners write it. */
const CONVENTION: [RegExp, string][] = [
  [/ɹ/g, 'r'],
  [/ɚ([ˈˌ])/g, 'ə$1r'],
  [/ɚ/g, 'ər'],
  [/ɝ/g, 'ɜːr'],
  [/ɛ/g, 'e'],
  [/ɐ/g, 'ə'],
  [/ɾ/g, 't'],
  [/ᵻ/g, 'ɪ'],
]

const OTHER = /[ɹɚɝɛɐɾᵻ]/

export function normalizeEnglishDisplayIpa(ipa: unknown): string {
  // Whole books pass here, and most of their IPA needs no change.
  if (typeof ipa === 'string' && !OTHER.test(ipa)) return ipa
  return CONVENTION.reduce((text, [found, becomes]) => text.replace(found, becomes), String(ipa ?? ''))
}

/** The display form without the slashes around it. */
export function cleanEnglishDisplayIpa(ipa: unknown): string {
  return normalizeEnglishDisplayIpa(ipa)
    .trim()
    .replace(/^\/+|\/+$/g, '')
    .trim()
}

/** A copy with its IPA in the display form. */
export function normalizeStudyItemDisplayIpa(item: StudyItem): StudyItem {
  const copy = { ...item }
  for (const name of ['ipaUs', 'ipaUk', 'ipa'] as const) if (copy[name]) copy[name] = cleanEnglishDisplayIpa(copy[name])
  return copy
}
