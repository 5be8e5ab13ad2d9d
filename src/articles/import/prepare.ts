/*
 * Turns what somebody hands over, of unknown types, into an article to store and the figures about
 * it. The fields are checked one after the other, and the first that fails ends it with an error
 * that mostly names its field. Then the text is taken apart, unless the caller did that before,
 * and its result is checked again for being empty or too long. The stored texts and the figures
 * come from that result, not from the raw input.
 */
import { AppError } from '../../cloud/errors.ts'
import { type ArticleInput, checkLength, importLimits, isFromPdf } from '../article.ts'
import type { ArticleSummary } from '../store.ts'
import { type ParsedArticleImport, parseImport } from './import-text.ts'

/** An article that somebody hands over: the composer, or a program outside. */
export interface ArticleText {
  title?: unknown
  content?: unknown
  translation?: unknown
  author?: unknown
  /** The name of the file that it came from. */
  sourceName?: unknown
}

export interface PreparedSummary extends ArticleSummary {
  title: string
  originalChars: number
  translatedChars: number
}

const invalid = (message: string, field?: string) => new AppError(message, { code: 'INVALID_INPUT', field })
const isGiven = (value: unknown) => value !== undefined && value !== null

/**
 * A missing value, also null, becomes an empty text. Anything else that is no string is refused,
 * not converted.
 */
function givenText(value: unknown, refusal: string, field?: string): string {
  if (!isGiven(value)) return ''
  if (typeof value !== 'string') throw invalid(refusal, field)
  return value
}

interface Options {
  /** What the text was taken apart into before. */
  parsed?: ParsedArticleImport
  /** The same before somebody corrected the text. */
  before?: Pick<ParsedArticleImport, 'paragraphPairs' | 'chapters'> | null
  /** It comes from outside, where no file was measured. */
  enforceTxtBytes?: boolean
}

/** Checks an article and takes it apart; gives what is stored, and its figures. */
export function prepare(
  input: ArticleText,
  { parsed, before, enforceTxtBytes }: Options = {},
): { article: ArticleInput; summary: PreparedSummary } {
  // `typeof` calls arrays and null objects too, so both are refused by themselves.
  if (typeof input !== 'object' || input === null || Array.isArray(input)) throw invalid('文章参数无效')
  const title = typeof input.title === 'string' ? input.title.trim() : ''
  if (!title) throw invalid('请输入文章标题', 'title')
  // Counted after trimming: 80 characters pass, 81 do not.
  if (title.length > 80) throw invalid('文章标题最多 80 字符', 'title')
  const author = givenText(input.author, '文章作者最多 80 字符', 'author').trim()
  if (author.length > 80) throw invalid('文章作者最多 80 字符', 'author')
  if (typeof input.content !== 'string' || !input.content.trim()) throw invalid('请粘贴文章内容', 'source')
  const given = givenText(input.translation, '中文译文必须是文字', 'translation')
  // A long file name is cut, not refused.
  const sourceName = givenText(input.sourceName, '文件名必须是文字').trim().slice(0, 120)
  const { maxTxtBytes } = importLimits
  // Bytes of both texts together, before trimming. A Chinese character usually takes three:
  // 700,000 of them are 2,100,000 bytes, more than the 2,097,152 of 2 MB.
  if (enforceTxtBytes && new TextEncoder().encode(input.content + given).length > maxTxtBytes) {
    throw new AppError(`TXT 最多支持 ${(maxTxtBytes / 1024 / 1024).toLocaleString('zh-CN')} MB`, { code: 'ARTICLE_TXT_TOO_LARGE' })
  }

  // Pairs of the whole text and of its chapters in one list, so that the parser can keep them
  // together after a correction.
  const known = before ? [before, ...before.chapters].flatMap(({ paragraphPairs }) => paragraphPairs) : undefined
  // With `parsed` given, neither `known` nor the file name has any influence on the result.
  const text = parsed ?? parseImport(input.content.trim(), given.trim(), { softWraps: isFromPdf(sourceName), known })
  const content = text.content.trim()
  const translation = text.translation.trim()
  // The raw text was not empty, but what is left after taking it apart may be.
  if (!content) throw invalid('文章内容不能为空', 'source')
  checkLength({ content, translation })
  const { chapters, sentencePairs, paragraphPairs } = text
  // A text without chapters counts as one section, so `chapterCount` is at least 1 while the
  // stored `chapters` stay empty.
  const sections = chapters.length > 0 ? chapters : [{ content, sentencePairs }]
  const count = (size: (section: (typeof sections)[number]) => number) => sections.reduce((sum, section) => sum + size(section), 0)
  return {
    article: { title, author, content, translation, chapters, sentencePairs, paragraphPairs, sourceName, sourceType: 'manual' },
    summary: {
      title,
      chapterCount: sections.length,
      sentencePairCount: count(section => section.sentencePairs.length),
      paragraphCount: count(section => section.content.split('\n').filter(line => line.trim()).length),
      originalChars: content.length,
      translatedChars: translation.length,
    },
  }
}
