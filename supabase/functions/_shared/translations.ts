// What counts as a translation: the gateway keeps nothing else, and the page shows nothing else.

export interface TranslationPair {
  en: string
  zh: string
}

export interface ArticleTranslation {
  content: string
  provider: string
  model: string
  alignment?: 'sentence-v1'
  sentencePairs?: TranslationPair[]
  paragraphPairs?: TranslationPair[]
}

const MEANING_LIMIT = 1200
const TRANSLATION_LIMIT = 24_000
const CONTROL = /[\u0000-\u0008\u000b\u000c\u000e-\u001f\u007f]/
const HAN = /\p{Script=Han}/u
const bare = (text: string) => text.replace(/\s+/g, '')

/** A text that is not blank and holds no control character but tabs and line ends. */
export const isCleanText = (value: unknown, most = Infinity): value is string =>
  typeof value === 'string' && value.trim() !== '' && value.length <= most && !CONTROL.test(value)

const COUNTED = /\p{Script=Han}|[\p{Script=Latin}\p{N}'’-]+/gu

/** A clean text of at most so many 字, as models count when they are asked for that: a whole English word is one. */
export const isShortText = (value: unknown, most: number): value is string =>
  isCleanText(value, 4 * most) && (value.match(COUNTED)?.length ?? 0) <= most

export const isWordMeaning = (value: unknown) => isCleanText(value, MEANING_LIMIT) && HAN.test(value) && !/[<>]/.test(value)

/** The whole translation of the source into the language. */
export function isTranslation(content: unknown, source: string, target: 'en' | 'zh'): boolean {
  if (!isCleanText(content, TRANSLATION_LIMIT)) return false
  if (target === 'zh') return true
  if (HAN.test(content) || content.includes('```')) return false
  return /\p{Script=Latin}/u.test(content) || (content === source && !/\p{L}/u.test(source))
}

/** The pairs, joined, are the source and its translation: nothing is missing, doubled or changed. */
export function isAligned({ alignment, content, sentencePairs, paragraphPairs }: ArticleTranslation, source: string, target: 'en' | 'zh') {
  const from = target === 'en' ? 'zh' : 'en'
  return (
    alignment === 'sentence-v1' &&
    [sentencePairs, paragraphPairs].every(
      pairs =>
        Array.isArray(pairs) &&
        pairs.length > 0 &&
        pairs.every(pair => isCleanText(pair?.en) && isCleanText(pair?.zh)) &&
        bare(pairs.map(pair => pair[from]).join('')) === bare(source) &&
        bare(pairs.map(pair => pair[target]).join('')) === bare(content),
    )
  )
}
