import { AppError } from '../cloud/errors.ts'
import { isRecord, type Loose } from '../engine/loose.ts'
import { withoutRadicals } from '../engine/meaning.ts'

/** An article of the learner's own, as the device keeps it. */
export interface LocalArticle extends Translatable {
  id: string
  ownerId: string
  sourceType: SourceType
  title: string
  author: string
  /** Clips of the text, for lists. */
  excerpt: string
  chapters: ArticleChapter[]
  vocabularyNotes: (string | Loose)[]
  /** The words that a memory story was written for, with its level and its author's provider and model. */
  words: string[]
  level: string
  provider: string
  model: string
  /** The imported file's name, or the word book of a memory story. */
  sourceName: string
  favorite: boolean
  favoriteAt: number | null
  createdAt: number
  updatedAt: number
  /** Rises with every write. */
  revision: number
}

/** `imported` is treated like `manual`, `ai` is a memory story, `curated` a chapter of a classic book with what was added to it. */
export type SourceType = (typeof SOURCE_TYPES)[number]
const SOURCE_TYPES = ['manual', 'imported', 'ai', 'curated'] as const
export type Language = 'en' | 'zh'

/** A text with its translation: an article's or a chapter's. */
export interface Translatable {
  /** Of an article with chapters: all of it, headings included. */
  content: string
  translation: string
  sourceLanguage: Language | ''
  translatedFromLanguage: Language | ''
  /** What a translation that is still under way has got so far. */
  translationBatches: TranslationBatch[]
  sentencePairs: SentencePair[]
  paragraphPairs: SentencePair[]
  /** Translations of single sentences, by the reader's sentence id. */
  sentenceTranslations: Record<string, SentenceTranslation>
  translationOperationId: string
  translationProvider: string
  translationModel: string
}
export interface ArticleChapter extends Translatable {
  id: string
  title: string
}

export interface SentencePair {
  en: string
  zh: string
}
export interface SentenceTranslation extends SentencePair {
  operationId: string
  provider: string
  model: string
}
export interface TranslationBatch {
  source: string
  targetLanguage: Language
  operationId: string
  /** Empty until the answer is there. */
  content: string
  alignment: 'sentence-v1' | ''
  lineBreaks: boolean
  sentencePairs: SentencePair[]
  paragraphPairs: SentencePair[]
  provider: string
  model: string
}

/** What a new article is made from; everything but the text may be missing. */
export type ArticleInput = Partial<Omit<LocalArticle, 'chapters'>> & { chapters?: Partial<ArticleChapter>[] }

/** How much is taken in; -1 is no limit. */
export const importLimits = {
  maxPdfBytes: 100 * 1024 * 1024,
  maxTxtBytes: 2 * 1024 * 1024,
  /** Of an article's text and of its translation, each. */
  maxTextChars: -1,
}
export type ArticleLimits = typeof importLimits

export const isPersonal = ({ sourceType }: Pick<LocalArticle, 'sourceType'>) => sourceType !== 'ai' && sourceType !== 'curated'

/** Did the text come from a PDF file? Its lines end where they end on the paper. The assistant hands it over as a text file. */
export const isFromPdf = (sourceName: string) => /\.pdf(?:\.txt)?$/i.test(sourceName)

/** The lines of a text, however its line ends are written. */
export const plainLines = (text: string) => text.replace(/\r\n?/g, '\n')

/**
 * The lines of a text that is brought in: old files mark where a page or they themselves end, and nothing with such a sign can be translated.
 * What is copied from a PDF has radicals in place of the characters that look like them, and one sign for “fi”; Chinese keyboards can write
 * “ａ” for “a”; web pages mark where a word may be divided, and AI chats what is **bold**, in *italics* or a ### title. “##” begins a chapter.
 */
export const importedLines = (text: string) =>
  plainLines(withoutRadicals(text).replace(/^\ufeff/, ''))
    .replace(/\n?[\v\f]/g, '\n')
    .replace(/[\u0000-\u0008\u000e-\u001f\u007f\u00ad\u200b]/g, '')
    .replace(/[\ufb00-\ufb06\uff10-\uff19\uff21-\uff3a\uff41-\uff5a]/g, letters => letters.normalize('NFKC'))
    .replace(/(?<![\w*])(\*{1,3})(?=[^\s*])([^*\n]+)(?<=\S)\1/g, '$2')
    .replace(/^[ \t]*(?:#|#{3,6})[ \t]+(?=\S)/gm, '')

// Checking

const text = (value: unknown) => String(value || '')
export const clipped = (value: unknown, most: number) => text(value).trim().slice(0, most)
const languageOf = (value: unknown) => (value === 'en' || value === 'zh' ? value : '')
const records = (value: unknown) => (Array.isArray(value) ? value.filter(isRecord) : [])
const isMissing = (value: unknown) => value === undefined || value === null

const pairsOf = (value: unknown): SentencePair[] =>
  records(value).flatMap(pair => {
    const en = pair.en ?? pair.english
    const zh = pair.zh ?? pair.chinese
    return typeof en === 'string' && typeof zh === 'string' ? [{ en, zh }] : []
  })

const batchesOf = (value: unknown): TranslationBatch[] =>
  records(value).flatMap(batch => {
    const { source, operationId, content } = batch
    const targetLanguage = languageOf(batch.targetLanguage)
    if (typeof source !== 'string' || !source.trim() || !targetLanguage) return []
    if (typeof operationId !== 'string' || !operationId.trim() || !(isMissing(content) || typeof content === 'string')) return []
    return [
      {
        source,
        targetLanguage,
        operationId: clipped(operationId, 100),
        content: text(content),
        alignment: batch.alignment === 'sentence-v1' ? batch.alignment : '',
        lineBreaks: batch.lineBreaks === true,
        sentencePairs: pairsOf(batch.sentencePairs),
        paragraphPairs: pairsOf(batch.paragraphPairs),
        provider: clipped(batch.provider, 30),
        model: clipped(batch.model, 80),
      },
    ]
  })

const sentencesOf = (value: unknown): Record<string, SentenceTranslation> =>
  Object.fromEntries(
    Object.entries(isRecord(value) ? value : {}).flatMap(([id, saved]) => {
      if (!isRecord(saved) || typeof saved.en !== 'string' || !(isMissing(saved.zh) || typeof saved.zh === 'string')) return []
      const { en, zh, operationId, provider, model } = saved
      return [
        [
          id,
          { en, zh: text(zh), operationId: clipped(operationId, 100), provider: clipped(provider, 30), model: clipped(model, 80) },
        ] as const,
      ]
    }),
  )

const translatable = (input: Loose): Translatable => ({
  content: text(input.content).trim(),
  translation: text(input.translation).trim(),
  sourceLanguage: languageOf(input.sourceLanguage),
  translatedFromLanguage: languageOf(input.translatedFromLanguage),
  translationBatches: batchesOf(input.translationBatches),
  sentencePairs: pairsOf(input.sentencePairs),
  paragraphPairs: pairsOf(input.paragraphPairs),
  sentenceTranslations: sentencesOf(input.sentenceTranslations),
  translationOperationId: clipped(input.translationOperationId, 100),
  translationProvider: clipped(input.translationProvider, 30),
  translationModel: clipped(input.translationModel, 80),
})

export const chapterId = (number: number) => `chapter-${String(number).padStart(3, '0')}`

function chaptersOf(value: unknown): ArticleChapter[] {
  const ids = new Set<string>()
  return (Array.isArray(value) ? value : []).map((input: unknown, index) => {
    const number = index + 1
    if (!isRecord(input)) throw new AppError(`第 ${number} 章格式无效`)
    const id = clipped(input.id, 100) || chapterId(number)
    if (ids.has(id)) throw new AppError('章节编号重复，请重新导入文章')
    ids.add(id)
    const title = text(input.title).trim()
    if (!title) throw new AppError(`第 ${number} 章标题不能为空`)
    const chapter = translatable(input)
    if (!chapter.content) throw new AppError(`“${title}”没有正文，请补充内容`)
    return { id, title, ...chapter }
  })
}

/** A text that is longer than an article may be can't be kept. */
export function checkLength({ content, translation }: Pick<Translatable, 'content' | 'translation'>, { maxTextChars } = importLimits) {
  if (maxTextChars < 0 || Math.max(content.length, translation.length) <= maxTextChars) return
  throw new AppError(`原文和译文各最多支持 ${maxTextChars.toLocaleString('en-US')} 字符，请分篇导入`, {
    code: 'ARTICLE_TEXT_TOO_LONG',
    field: 'source',
  })
}

/** A valid record from whatever somebody wants to keep; says what is missing if it can't be one. */
export function normalizeArticle(article: ArticleInput, owner: string, now = Date.now()): LocalArticle {
  const input: Loose = article
  const ownerId = clipped(owner, 80)
  if (!ownerId) throw new AppError('文章需要归属当前账号')
  const own = translatable(input)
  if (!own.content) throw new AppError('文章内容不能为空', { field: 'source' })
  const sourceType = SOURCE_TYPES.find(type => type === input.sourceType) ?? 'manual'
  if (isPersonal({ sourceType })) checkLength(own)
  const words = (Array.isArray(input.words) ? input.words : []).map(word => clipped(word, 100)).filter(Boolean)
  const favorite = Boolean(input.favorite ?? input.isFavorite)
  const revision = Number(input.revision)
  return {
    id: clipped(input.id, 100) || crypto.randomUUID(),
    ownerId,
    sourceType,
    title: clipped(input.title, 80) || deriveTitle(own.content, words),
    author: clipped(input.author, 80),
    ...own,
    chapters: chaptersOf(input.chapters),
    vocabularyNotes: (Array.isArray(input.vocabularyNotes) ? input.vocabularyNotes : []).flatMap(note =>
      typeof note === 'string' ? [note] : note && typeof note === 'object' ? [JSON.parse(JSON.stringify(note))] : [],
    ),
    excerpt: clipped(input.excerpt || own.content.slice(0, 1000).replace(/\s+/g, ' '), 180),
    words: [...new Set(words)].slice(0, 200),
    level: clipped(input.level, 30),
    provider: clipped(input.provider, 30),
    model: clipped(input.model, 80),
    sourceName: clipped(input.sourceName, 120),
    favorite,
    favoriteAt: favorite ? Number(input.favoriteAt) || now : null,
    createdAt: Number(input.createdAt) || now,
    updatedAt: Number(input.updatedAt) || now,
    revision: Number.isSafeInteger(revision) && revision >= 0 ? revision : 0,
  }
}

/** A title for a text that has none: its first line, unless a story begins there at once, else the words that it was written for. */
export function deriveTitle(content: string, words: readonly string[] = []): string {
  const line = /\S.*/.exec(content)?.[0] ?? ''
  const title = line
    .trim()
    .slice(0, 500)
    .replace(/^#{1,6}\s*/, '')
    .replace(/^title\s*:\s*/i, '')
    .replace(/^[*_`]+|[*_`]+$/g, '')
    .replace(/^English Story$/i, '')
    .trim()
  if (title) return title.slice(0, 80)
  const first = words
    .slice(0, 3)
    .map(word => clipped(word, 80))
    .filter(Boolean)
  return first.length > 0 ? `单词记忆故事 · ${first.join('、')}` : '未命名文章'
}
