import { ANSWER_UNUSABLE, AppError } from '../../cloud/errors.ts'
import {
  isFromPdf,
  isPersonal,
  type Language,
  type LocalArticle,
  type SentencePair,
  type Translatable,
  type TranslationBatch,
} from '../article.ts'
import { countWords } from '../import/languages.ts'
import { languageOf, paragraphs, splitSentences } from '../reading/sentences.ts'

/** How a text is cut for its translation, and the pieces put together again. */

/** Is every line a paragraph? PDF files break lines where they end on the paper. */
export const hasLineParagraphs = (article: Pick<LocalArticle, 'sourceType' | 'sourceName'>) =>
  isPersonal(article) && !isFromPdf(article.sourceName)

const other = (language: Language): Language => (language === 'en' ? 'zh' : 'en')

/** Somebody has typed or imported the translation: no model made it. */
export const hasOwnTranslation = ({ translation, translatedFromLanguage }: Partial<Translatable>): boolean =>
  Boolean(translation?.trim()) && !translatedFromLanguage

/** What is sent. A text that was Chinese first is always translated from that. */
export function translationSource({ content, translation, translatedFromLanguage }: Partial<Translatable>): {
  source: string
  target: Language
} {
  if (translatedFromLanguage === 'zh' && translation?.trim()) return { source: translation, target: 'en' }
  return { source: content ?? '', target: other(languageOf(content ?? '')) }
}

/** One request translates so many characters; Chinese ones become several in English. */
const MOST: Record<Language, number> = { en: 3000, zh: 8000 }

/** Pieces that end with a paragraph, else with a sentence. Joined, they are the text. */
export function translationChunks(text: string, target: Language, { lineBreaks = false } = {}): string[] {
  const chunks: string[] = []
  for (let start = 0; start < text.length; ) {
    const end =
      start + MOST[target] < text.length
        ? start + pieceLength(text.slice(start, start + 2 * MOST[target]), target, lineBreaks)
        : text.length
    chunks.push(text.slice(start, end))
    start = end
  }
  return chunks.filter(chunk => chunk.trim())
}

/** Where to cut the beginning of a text, given twice as long as a piece may be. */
function pieceLength(text: string, target: Language, lineBreaks: boolean): number {
  const most = MOST[target]
  const breaks = [...text.slice(0, most).matchAll(lineBreaks ? /\n+/g : /\n[ \t]*\n+/g)]
  const last = breaks.at(-1)
  if (last) return last.index + last[0].length
  let [at, whole] = [0, 0]
  for (const sentence of splitSentences(text, other(target))) {
    at = text.indexOf(sentence, at) + sentence.length
    if (at > most) break
    whole = at
  }
  if (whole >= most / 2) return whole
  return /[\ud800-\udbff]/.test(text[most - 1]) ? most - 1 : most
}

/** The whole translation piece by piece, with what an earlier attempt has got already. */
export function translationBatches(text: Translatable, lineBreaks: boolean): TranslationBatch[] {
  const { source, target } = translationSource(text)
  return translationChunks(source, target, { lineBreaks }).map(chunk => {
    const known = text.translationBatches.find(
      batch =>
        batch.source === chunk && batch.targetLanguage === target && batch.alignment === 'sentence-v1' && batch.lineBreaks === lineBreaks,
    )
    const fresh = { operationId: '', content: '', sentencePairs: [], paragraphPairs: [], provider: '', model: '' }
    return { source: chunk, targetLanguage: target, alignment: 'sentence-v1', lineBreaks, ...fresh, ...known }
  })
}

/** By the batches of the stored text: a text that is stored anew has others. */
const estimates = new WeakMap<readonly TranslationBatch[], number>()

/** How many words would still be sent. */
export function translationWordEstimate(text: Translatable, article: Pick<LocalArticle, 'sourceType' | 'sourceName'>): number {
  const known = estimates.get(text.translationBatches)
  if (known !== undefined) return known
  const missing = translationBatches(text, hasLineParagraphs(article)).filter(({ content }) => !content)
  const words = missing.reduce((sum, { source }) => sum + countWords(source), 0)
  estimates.set(text.translationBatches, words)
  return words
}

// Putting it together

const bare = (text: string) => text.replace(/\s+/g, '')

interface Group {
  pieces: string[]
  pairs: SentencePair[]
}

/** The smallest groups in which pieces of a text and pairs say the same. Null when they don't. */
function groups(pieces: readonly string[], pairs: readonly SentencePair[], from: Language): Group[] | null {
  const found: Group[] = []
  let [nextPiece, nextPair] = [0, 0]
  while (nextPiece < pieces.length) {
    const group: Group = { pieces: [], pairs: [] }
    let [text, given] = ['', '']
    do {
      if (text.length <= given.length) {
        if (nextPiece === pieces.length) return null
        text += bare(pieces[nextPiece])
        group.pieces.push(pieces[nextPiece++])
      } else {
        if (nextPair === pairs.length) return null
        given += bare(pairs[nextPair][from])
        group.pairs.push(pairs[nextPair++])
      }
    } while (text !== given)
    found.push(group)
  }
  return nextPair === pairs.length ? found : null
}

const joined = (texts: readonly string[], language: Language) => texts.join(language === 'en' ? ' ' : '')

/** The pairs of a text's paragraphs and sentences from those of its pieces. Fails when these don't make up the text. */
export function alignedPairs(source: string, target: Language, batches: readonly TranslationBatch[], lineBreaks: boolean) {
  const from = other(target)
  const pair = (text: string, pairs: readonly SentencePair[]) => {
    const translated = joined(
      pairs.map(one => one[target]),
      target,
    )
    return target === 'en' ? { en: translated, zh: text } : { en: text, zh: translated }
  }
  const originals = paragraphs(source, lineBreaks)
  const whole = groups(
    originals,
    batches.flatMap(batch => batch.paragraphPairs),
    from,
  )
  if (!whole?.every(({ pieces }) => pieces.length === 1)) throw new AppError('AI 段落对照与原文不一致，请重试', { code: ANSWER_UNUSABLE })
  const paragraphPairs = whole.map(({ pieces, pairs }) => pair(pieces[0], pairs))

  const given = batches.flatMap(batch => batch.sentencePairs)
  if (target === 'en' || batches.length === 1) return { paragraphPairs, sentencePairs: given }
  // A piece may have ended within a sentence.
  const sentences = originals.flatMap(paragraph => splitSentences(paragraph, from))
  const cut = groups(sentences, given, from)
  if (!cut) throw new AppError('AI 句子对照与原文不一致，请重试', { code: ANSWER_UNUSABLE })
  return { paragraphPairs, sentencePairs: cut.map(({ pieces, pairs }) => pair(joined(pieces, from), pairs)) }
}
