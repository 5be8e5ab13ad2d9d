import type { Language, SentencePair } from '../article.ts'
import { languageOf, paragraphs, sentencesOfEach } from '../reading/sentences.ts'
import { matchSentences } from './match-sentences.ts'

/** A sentence with what is known of its translation. */
export interface SentenceRow {
  /** `p0s0` is the first sentence of the first paragraph; translations of single sentences are kept under it. */
  id: string
  paragraphIndex: number
  sentenceIndex: number
  text: string
  paragraphText: string
  paragraphTranslation: string
  translation: string
  alignment: Alignment
}

/**
 * How the translation was found: given for the sentence, given for a paragraph of one sentence, or taken from the place in the translated
 * paragraph that says the same. `paragraph`: only that of the whole paragraph is known. `saved`: made for this one sentence.
 */
export type Alignment = 'provided' | 'provided-paragraph' | 'structure' | 'paragraph' | 'missing' | 'saved'

interface Options {
  /** Every line is a paragraph. */
  lineBreaks?: boolean
}

const oneLine = (text: string) => text.replace(/\s+/g, ' ').trim()

/** Gives each pair once, in the order in which they were handed in. */
function pairTaker(pairs: readonly SentencePair[]) {
  const waiting = new Map<string, string[]>()
  for (const { en, zh } of pairs) waiting.set(en, [...(waiting.get(en) ?? []), zh])
  return (text: string) => waiting.get(oneLine(text))?.shift()
}

/** The pairs of each paragraph, if they make up the whole text; they then say where its sentences end. */
function completeGroups(source: readonly string[], pairs: readonly SentencePair[]): SentencePair[][] | null {
  let next = 0
  const groups: SentencePair[][] = []
  for (const paragraph of source) {
    const text = oneLine(paragraph)
    const begin = next
    let at = 0
    while (at < text.length) {
      const pair = pairs[next]
      if (!pair || !text.startsWith(pair.en, at)) return null
      at += pair.en.length
      if (at < text.length && text[at] !== ' ') return null
      at += 1
      next += 1
    }
    groups.push(pairs.slice(begin, next))
  }
  return next > 0 && next === pairs.length ? groups : null
}

/** Every sentence of a text with its translation, as far as one can tell. */
export function alignSentences(
  source: string,
  translation = '',
  sentencePairs: readonly SentencePair[] = [],
  paragraphPairs: readonly SentencePair[] = [],
  { lineBreaks = false }: Options = {},
): SentenceRow[] {
  const language = languageOf(source)
  const other: Language = language === 'en' ? 'zh' : 'en'
  const usable = (pairs: readonly SentencePair[]) =>
    pairs.map(({ en, zh }) => ({ en: oneLine(en), zh: zh.trim() })).filter(({ en, zh }) => en && zh)
  const originals = paragraphs(source, lineBreaks)
  const translations = paragraphs(translation, lineBreaks)
  // Pairs say which paragraph has none.
  const sameShape = paragraphPairs.length === 0 && originals.length === translations.length
  const pairs = usable(sentencePairs)
  const groups = completeGroups(originals, pairs)
  const takeSentence = pairTaker(groups ? [] : pairs)
  const takeParagraph = pairTaker(usable(paragraphPairs))

  const sentences = groups?.map(group => group.map(({ en }) => en)) ?? sentencesOfEach(originals, language)
  const provided = sentences.map((texts, p) => texts.map((text, i) => groups?.[p][i].zh ?? takeSentence(text)))
  const given = originals.map(takeParagraph)
  const beside = given.map((text, p) => text ?? (sameShape ? translations[p] : ''))
  const others = sentencesOfEach(
    beside.map((text, p) => (provided[p].includes(undefined) ? text : '')),
    other,
  )

  // A translator may make one paragraph of several: they share it.
  const isShared = (p: number) => given[p] !== undefined && given[p] === given[p + 1] && originals[p] !== originals[p + 1]
  const matched: (readonly string[] | undefined)[] = []
  for (let p = 0, next = 1; p < originals.length; p = next, next += 1) {
    while (isShared(next - 1)) next += 1
    const together = sentences.slice(p, next)
    const found = matchSentences(together.flat(), others[p], other === 'en' ? ' ' : '')
    let from = 0
    for (const { length } of together) matched.push(found?.slice(from, (from += length)))
  }

  return originals.flatMap((paragraphText, paragraphIndex) => {
    const [texts, known, whole] = [sentences[paragraphIndex], provided[paragraphIndex], given[paragraphIndex]]
    let found = matched[paragraphIndex]
    let how: Alignment = found ? 'structure' : whole === undefined ? 'missing' : 'paragraph'
    if (whole !== undefined && texts.length === 1 && !(found && (isShared(paragraphIndex) || isShared(paragraphIndex - 1)))) {
      found = [whole]
      how = 'provided-paragraph'
    }
    return texts.map((text, sentenceIndex) => ({
      id: `p${paragraphIndex}s${sentenceIndex}`,
      paragraphIndex,
      sentenceIndex,
      text,
      paragraphText,
      paragraphTranslation: beside[paragraphIndex],
      translation: known[sentenceIndex] ?? found?.[sentenceIndex] ?? '',
      alignment: known[sentenceIndex] === undefined ? how : 'provided',
    }))
  })
}
