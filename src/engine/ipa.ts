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

const FIELDS = [['ipaUs', 'ipa_us'], ['ipaUk', 'ipa_uk'], ['ipa']] as const

/** A copy with its IPA in the display form; fields that the item never had stay absent. */
export function normalizeStudyItemDisplayIpa<Item extends object>(item: Item): Item {
  const copy = { ...item } as Record<string, unknown>
  for (const [camel, snake] of FIELDS) {
    const value = copy[camel] || (snake && copy[snake]) || ''
    const hasSnake = snake !== undefined && snake in copy
    if (!value && !(camel in copy) && !hasSnake) continue
    copy[camel] = cleanEnglishDisplayIpa(value)
    if (hasSnake) copy[snake] = copy[camel]
  }
  return copy as Item
}
