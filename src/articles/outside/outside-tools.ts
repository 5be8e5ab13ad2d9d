import { AppError } from '../../cloud/errors.ts'
import { sha256Hex } from '../../core/files/digest.ts'
import { externalToolIdentity, pinAccount } from '../../core/pin.ts'
import { state } from '../../core/state.ts'
import { type ArticleChapter, chapterId, isPersonal, type LocalArticle } from '../article.ts'
import { type ParsedArticleImport, parseImport } from '../import/import-text.ts'
import { pairParagraphs } from '../import/pairs.ts'
import { type ArticleText, type PreparedSummary, prepare } from '../import/prepare.ts'
import { load } from '../list.ts'
import { openArticle } from '../reading/article-page.ts'
import { joinedChapters } from '../reading/works.ts'
import * as store from '../store.ts'

/** The learner's own articles for programs outside the page, and for the assistant. Memory stories and classic books aren't theirs. */

interface ArticleImport extends ArticleText {
  operationId?: unknown
}
interface ArticleUpdate extends ArticleImport {
  articleId?: unknown
  /** The revision that the change was made on. */
  expectedRevision?: unknown
}
type Preview = PreparedSummary & { status: 'preview' }
export type OperationResult = Omit<store.ArticleOperation, 'payloadHash' | 'operationType'> & { replayed?: boolean }

const invalid = (message: string) => new AppError(message, { code: 'INVALID_INPUT' })

export const resultOf = <T extends store.ArticleOperation>({ payloadHash: _, operationType: __, ...result }: T) => result

const summaryOf = ({ id, title, revision, content, translation, sourceName, createdAt, updatedAt }: LocalArticle) => ({
  articleId: id,
  title,
  revision: revision ?? 0,
  originalChars: content.length,
  translatedChars: translation.length,
  sourceName,
  createdAt,
  updatedAt,
})

function articleIdOf({ articleId }: { articleId?: unknown }): string {
  const id = typeof articleId === 'string' ? articleId.trim() : ''
  if (!id || id.length > 100) throw invalid('请提供文章标识')
  return id
}

/** Only text comes in from outside. */
function textFile<T extends ArticleText>(input: T): T & { sourceName: string } {
  const sourceName = input?.sourceName || 'external-article.txt'
  if (typeof sourceName !== 'string' || !/\.txt$/i.test(sourceName)) throw invalid('外部文章导入仅接受 TXT 文字')
  return { ...input, sourceName }
}

/** What tells one request from another under the same operation id. */
const payloadHash = (input: ArticleText, ...before: unknown[]) =>
  sha256Hex(
    JSON.stringify([
      ...before,
      input.title,
      input.content,
      input.translation ?? '',
      input.sourceName ?? null,
      ...('author' in input ? [input.author] : []),
    ]),
  )

/** What each chapter was before: it has the same title, at the same place if there are several, or shares a line. */
function chaptersBefore(chapters: readonly Partial<ArticleChapter>[], all: readonly ArticleChapter[]): (ArticleChapter | undefined)[] {
  const left = new Set(all)
  const linesOf = ({ content = '' }: Partial<ArticleChapter>) => content.split('\n').filter(line => line.trim())
  const take = (found: ArticleChapter | undefined) => {
    if (found) left.delete(found)
    return found
  }
  const known = new Map(all.map(chapter => [chapter, linesOf(chapter)]))
  const named = chapters.map(({ title }, i) => take([all[i], ...left].find(other => left.has(other) && other.title === title)))
  return chapters.map((chapter, i) => {
    const lines = new Set(linesOf(chapter))
    return named[i] ?? take([...left].find(other => known.get(other)!.some(line => lines.has(line))))
  })
}

/** Each chapter under its old name, by which it is known as read, and with the sentences that were translated in it. */
function withNames(chapters: readonly Partial<ArticleChapter>[], all: readonly ArticleChapter[]): Partial<ArticleChapter>[] {
  const before = chaptersBefore(chapters, all)
  const names = new Set(all.map(({ id }) => id))
  let number = 0
  const newName = () => {
    do number += 1
    while (names.has(chapterId(number)))
    return chapterId(number)
  }
  return chapters.map((chapter, i) => {
    const { id = newName(), sentenceTranslations = {} } = before[i] ?? {}
    return { ...chapter, id, sentenceTranslations }
  })
}

/** The text of an update, as far as it is known already. What is left as it was keeps its translation and the pairs of its sentences. */
function keptText(article: LocalArticle, { content, translation }: ArticleText): ParsedArticleImport | undefined {
  if (typeof content !== 'string' || (translation ?? '') !== article.translation) return undefined
  if (content.trim() === article.content) return article
  const { chapters: all, paragraphPairs: known, sentencePairs } = article
  if (all.length === 0 && translation) return { ...parseImport(content.trim(), article.translation, { known }), sentencePairs }
  const text = parseImport(content.trim())
  if (!all.some(({ translation }) => translation) || text.chapters.length === 0) return undefined
  const befores = chaptersBefore(text.chapters, all)
  const chapters = text.chapters.map((chapter, i) => {
    const before = befores[i]
    if (!before?.translation || chapter.translation) return chapter
    const { translation, sentencePairs, paragraphPairs } = before
    if (before.content === chapter.content) return { ...before, id: chapter.id, title: chapter.title }
    return { ...chapter, translation, sentencePairs, paragraphPairs: pairParagraphs(chapter.content, translation, paragraphPairs) }
  })
  return { ...text, chapters, translation: joinedChapters(chapters, 'translation') }
}

/** The operations for one caller, as long as `isActive` says that its authorisation holds. What is repeated under its operation id takes effect once. */
export function createExternalArticleService(isActive: () => boolean) {
  /** The account of an operation. Its steps run through `step`: none counts once the account or the authorisation is gone. */
  function begin() {
    const owner = externalToolIdentity()?.userId
    if (!owner) throw new AppError('请先登录后导入文章', { code: 'AUTH_REQUIRED' })
    const account = pinAccount()
    const assertCurrent = () => {
      if (!isActive() || !account()) throw new AppError('账号或连接已变化，请重新连接后操作', { code: 'ACCOUNT_CHANGED' })
    }
    const step = async <T>(work: Promise<T>): Promise<T> => {
      const value = await work
      assertCurrent()
      return value
    }
    return { owner, assertCurrent, step }
  }
  type Run = ReturnType<typeof begin>

  async function ownArticle({ owner, step }: Run, id: string): Promise<LocalArticle> {
    const article = await step(store.get(owner, id))
    if (!article) throw new AppError('未找到这篇文章', { code: 'ARTICLE_NOT_FOUND' })
    if (!isPersonal(article)) throw new AppError('文章工具只处理自建文章', { code: 'ARTICLE_NOT_EDITABLE' })
    return article
  }

  /** The article that is to be changed, and its new text. What the change leaves out of its origin stays. */
  async function prepareUpdate(run: Run, input: ArticleUpdate) {
    const article = await ownArticle(run, articleIdOf(input))
    store.checkRevision(article, input.expectedRevision)
    const { author, sourceName } = article
    const text = { ...input, author: input.author ?? author, sourceName: input.sourceName ?? sourceName }
    const parsed = keptText(article, input)
    const sameText = parsed === article
    const prepared = prepare(text, { parsed, before: article, enforceTxtBytes: !sameText })
    const { chapters = [] } = prepared.article
    // Translations of single sentences know to which they belong.
    const kept = sameText ? article : { sentenceTranslations: article.sentenceTranslations }
    return { ...prepared, before: article, article: { ...kept, ...prepared.article, chapters: withNames(chapters, article.chapters) } }
  }

  /** Answers from the first time if the operation has been done; else `write` does it. */
  async function once(
    { owner, step }: Run,
    operationId: unknown,
    hashing: Promise<string>,
    write: (operation: { operationId: string; payloadHash: string }) => ReturnType<typeof store.importOnce>,
  ): Promise<OperationResult> {
    const id = String(operationId)
    const hash = await step(hashing)
    const known = await step(store.getImportOperation(owner, id))
    if (known && known.payloadHash !== hash) throw store.operationConflict()
    if (known) return { ...resultOf(known), replayed: true }
    const done = await step(write({ operationId: id, payloadHash: hash }))
    if (!done.replayed) await step(load(true))
    return resultOf(done)
  }

  return {
    async preview(input: ArticleText): Promise<Preview> {
      begin()
      return { ...prepare(textFile(input), { enforceTxtBytes: true }).summary, status: 'preview' }
    },

    async import(input: ArticleImport) {
      const run = begin()
      const text = textFile(input)
      return once(run, input.operationId, payloadHash(text), operation => {
        const { article, summary } = prepare(text, { enforceTxtBytes: true })
        return store.importOnce(run.owner, article, { ...operation, summary, assertCurrent: run.assertCurrent })
      })
    },

    /** Null for an operation that has never taken effect. */
    async getOperation(operationId: unknown): Promise<OperationResult | null> {
      const { owner, step } = begin()
      const known = await step(store.getImportOperation(owner, String(operationId)))
      return known && resultOf(known)
    },

    async list({ limit = 20, offset = 0 }: { limit?: number; offset?: number } = {}) {
      const { owner, step } = begin()
      const isWithin = (value: number, least: number, most: number) => Number.isSafeInteger(value) && value >= least && value <= most
      if (!isWithin(limit, 1, 100) || !isWithin(offset, 0, 100_000)) throw invalid('文章分页参数无效')
      const articles = (await step(store.list(owner))).filter(isPersonal)
      return { items: articles.slice(offset, offset + limit).map(summaryOf), total: articles.length, limit, offset }
    },

    async get(input: { articleId?: unknown }) {
      const article = await ownArticle(begin(), articleIdOf(input))
      const { author, content, translation } = article
      return { ...summaryOf(article), ...(author && { author }), content, translation }
    },

    async previewUpdate(input: ArticleUpdate): Promise<Preview & { articleId: string; revision: number }> {
      const { before, summary } = await prepareUpdate(begin(), input)
      return { ...summary, articleId: before.id, revision: before.revision ?? 0, status: 'preview' }
    },

    /** `request` is what was asked for, if the caller has added to it: by that, a repetition is known. */
    async update(input: ArticleUpdate, request: ArticleText = input) {
      const run = begin()
      const id = articleIdOf(input)
      const hashing = payloadHash(request, 'update', id, input.expectedRevision)
      return once(run, input.operationId, hashing, async operation => {
        const { article } = await prepareUpdate(run, input)
        const expectedRevision = input.expectedRevision as number
        return store.updateOnce(run.owner, id, article, { ...operation, expectedRevision, assertCurrent: run.assertCurrent })
      })
    },
  }
}

/** Shows an article that a program outside has just stored. */
export async function openExternalArticle(id: string, isActive: () => boolean) {
  await load(true)
  if (!isActive()) throw new AppError('授权已失效')
  state.ui.articleFilter = 'all'
  openArticle(id)
}
