import { AppError } from '../cloud/errors.ts'
import { browserDatabase, result } from '../core/store/database.ts'
import { type ArticleInput, clipped, isPersonal, type LocalArticle, normalizeArticle } from './article.ts'

/** The articles of all accounts on this device. They never leave it through here. */

const ARTICLES = 'articles'
/** What outside tools and the assistant have done, so that doing it again changes nothing. */
const OPERATIONS = 'external-imports'

const transact = browserDatabase<typeof ARTICLES | typeof OPERATIONS>({
  name: 'quillora_articles_v1',
  version: 2,
  upgrade(database, transaction) {
    const articles = database.objectStoreNames.contains(ARTICLES)
      ? transaction.objectStore(ARTICLES)
      : database.createObjectStore(ARTICLES, { keyPath: 'id' })
    if (!articles.indexNames.contains('ownerId')) articles.createIndex('ownerId', 'ownerId')
    if (!articles.indexNames.contains('ownerUpdated')) articles.createIndex('ownerUpdated', ['ownerId', 'updatedAt'])
    if (!database.objectStoreNames.contains(OPERATIONS)) database.createObjectStore(OPERATIONS, { keyPath: 'id' })
  },
  texts: {
    missing: '当前设备不支持本地文章库',
    unopened: '本地文章库打开失败',
    busy: '本地文章库正在被其他页面占用',
    failed: '本地文章库操作失败',
  },
})

interface Guard {
  /** Fails when the caller's account is no longer signed in: then nothing is written. */
  assertCurrent?(): void
}

const notFound = () => new AppError('未找到这篇文章', { code: 'ARTICLE_NOT_FOUND' })
export const operationConflict = () => new AppError('该 operationId 已用于不同的文章内容', { code: 'OPERATION_CONFLICT' })
const revisionOf = (article: LocalArticle) => article.revision ?? 0

/** Fails when somebody has changed the article since `expected`. */
export function checkRevision(article: LocalArticle, expected: unknown) {
  if (!Number.isSafeInteger(expected) || Number(expected) < 0) {
    throw new AppError('expectedRevision 必须是非负整数', { code: 'INVALID_REVISION' })
  }
  if (revisionOf(article) === expected) return
  throw new AppError('文章已被修改，请先读取最新版本', { code: 'ARTICLE_REVISION_CONFLICT' })
}

const rowOf = (transaction: IDBTransaction, id: string) =>
  result<LocalArticle | undefined>(transaction.objectStore(ARTICLES).get(clipped(id, 100)))

/** An article of this account; somebody else's counts as missing. */
async function ownRow(transaction: IDBTransaction, owner: string, id: string): Promise<LocalArticle> {
  const article = await rowOf(transaction, id)
  if (article?.ownerId !== clipped(owner, 80)) throw notFound()
  return article
}

// Reading

/** Favourites first, the last marked before the others; then by the last change. */
export async function list(owner: string): Promise<LocalArticle[]> {
  const ownerId = clipped(owner, 80)
  if (!ownerId) return []
  const rows = await transact([ARTICLES], 'readonly', transaction =>
    result<LocalArticle[]>(transaction.objectStore(ARTICLES).index('ownerId').getAll(ownerId)),
  )
  return rows.sort(inOrder)
}

export const inOrder = (a: LocalArticle, b: LocalArticle) =>
  Number(b.favorite) - Number(a.favorite) ||
  (b.favoriteAt ?? 0) - (a.favoriteAt ?? 0) ||
  (b.updatedAt ?? 0) - (a.updatedAt ?? 0) ||
  (a.id < b.id ? -1 : 1)

/** Null when there is none. */
export async function get(owner: string, id: string): Promise<LocalArticle | null> {
  const article = await transact([ARTICLES], 'readonly', transaction => rowOf(transaction, id))
  return article && article.ownerId === clipped(owner, 80) ? article : null
}

// Writing

interface SaveOptions extends Guard {
  /** The article has to be there, as it was read: otherwise nothing is written. */
  expectedRevision?: number
}

/** Stores a new article, or what has become of one. Whether it is a favourite is left as it was: `toggleFavorite` changes that. */
export async function save(
  owner: string,
  input: ArticleInput,
  { expectedRevision, assertCurrent }: SaveOptions = {},
): Promise<LocalArticle> {
  const article = normalizeArticle(input, owner)
  return transact([ARTICLES], 'readwrite', async transaction => {
    const stored = await rowOf(transaction, article.id)
    assertCurrent?.()
    if (stored && stored.ownerId !== article.ownerId) throw new AppError('文章不属于当前账号')
    if (expectedRevision !== undefined) {
      if (!stored) throw notFound()
      checkRevision(stored, expectedRevision)
    }
    if (stored) {
      article.createdAt = stored.createdAt || article.createdAt
      article.favorite = stored.favorite
      article.favoriteAt = stored.favoriteAt ?? null
    }
    article.revision = stored ? revisionOf(stored) + 1 : 1
    transaction.objectStore(ARTICLES).put(article)
    return article
  })
}

/** Marks an article, or takes the mark away; without `favorite` the other of the two. */
export const toggleFavorite = (owner: string, id: string, favorite?: boolean): Promise<LocalArticle> =>
  transact([ARTICLES], 'readwrite', async transaction => {
    const article = await ownRow(transaction, owner, id)
    const now = Date.now()
    article.favorite = favorite ?? !article.favorite
    article.favoriteAt = article.favorite ? now : null
    article.updatedAt = now
    article.revision = revisionOf(article) + 1
    transaction.objectStore(ARTICLES).put(article)
    return article
  })

export const remove = (owner: string, id: string): Promise<void> =>
  transact([ARTICLES], 'readwrite', async transaction => {
    const article = await ownRow(transaction, owner, id)
    transaction.objectStore(ARTICLES).delete(article.id)
  })

/** Nothing of a deleted account stays. Gives how many records it had. */
export function clearOwner(owner: string): Promise<{ articles: number; operations: number }> {
  const ownerId = clipped(owner, 80)
  if (!ownerId) return Promise.reject(new AppError('清理文章需要指定账号'))
  return transact([ARTICLES, OPERATIONS], 'readwrite', async transaction => {
    const articles = transaction.objectStore(ARTICLES)
    const operations = transaction.objectStore(OPERATIONS)
    const ids = await result(articles.index('ownerId').getAllKeys(ownerId))
    for (const id of ids) articles.delete(id)
    const keys = IDBKeyRange.bound(`${ownerId}:`, `${ownerId}:\uffff`)
    const count = await result(operations.count(keys))
    operations.delete(keys)
    return { articles: ids.length, operations: count }
  })
}

// Operations that take effect once

/** What an operation did. `deleted`: the article is gone by now. */
export interface ArticleOperation {
  operationId: string
  operationType?: 'update'
  payloadHash: string
  articleId: string
  title: string
  revision: number
  status: 'saved' | 'deleted'
  chapterCount?: number
  sentencePairCount?: number
  paragraphCount?: number
  originalChars?: number
  translatedChars?: number
}
export interface ArticleSummary {
  chapterCount: number
  sentencePairCount: number
  paragraphCount: number
}
interface Receipt extends ArticleOperation {
  id: string
  ownerId: string
  createdAt: number
}
interface OperationOptions extends Guard {
  operationId: string
  /** The SHA-256 of what was asked for, in lower case. */
  payloadHash: string
}

function identity(owner: string, operation: string) {
  const ownerId = clipped(owner, 80)
  if (!ownerId) throw new AppError('文章需要归属当前账号')
  const operationId = String(operation).toLowerCase()
  if (!/^[\da-f]{8}-[\da-f]{4}-[1-8][\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/.test(operationId)) {
    throw new AppError('operationId 必须是 UUID', { code: 'INVALID_OPERATION_ID' })
  }
  return { id: `${ownerId}:${operationId}`, ownerId, operationId }
}
const isHash = (hash: string) => /^[\da-f]{64}$/.test(hash)

async function outcome(transaction: IDBTransaction, id: string): Promise<ArticleOperation | null> {
  const receipt = await result<Receipt | undefined>(transaction.objectStore(OPERATIONS).get(id))
  if (!receipt) return null
  const { id: _, ownerId, createdAt: __, ...operation } = receipt
  const article = await rowOf(transaction, receipt.articleId)
  return { ...operation, status: article?.ownerId === ownerId ? 'saved' : 'deleted' }
}

/** Null for an operation that has never taken effect. */
export async function getImportOperation(owner: string, operationId: string): Promise<ArticleOperation | null> {
  const { id } = identity(owner, operationId)
  return transact([ARTICLES, OPERATIONS], 'readonly', transaction => outcome(transaction, id))
}

type Replayable = ArticleOperation & { replayed: boolean }

/** Runs `write` unless the operation has been done: then it says what came of it. */
async function once(
  { id, ownerId, operationId }: ReturnType<typeof identity>,
  { payloadHash, assertCurrent }: OperationOptions,
  write: (transaction: IDBTransaction) => Promise<Omit<ArticleOperation, 'operationId' | 'payloadHash' | 'status'>>,
): Promise<Replayable> {
  const done = await transact([ARTICLES, OPERATIONS], 'readwrite', async transaction => {
    const earlier = await outcome(transaction, id)
    assertCurrent?.()
    if (earlier) {
      if (earlier.payloadHash === payloadHash) return { ...earlier, replayed: true }
      throw operationConflict()
    }
    const operation: ArticleOperation = { operationId, payloadHash, status: 'saved', ...(await write(transaction)) }
    assertCurrent?.()
    const receipt: Receipt = { id, ownerId, ...operation, createdAt: Date.now() }
    transaction.objectStore(OPERATIONS).add(receipt)
    return { ...operation, replayed: false }
  })
  assertCurrent?.()
  return done
}

/** Stores a new article, the same operation never twice. */
export async function importOnce(
  owner: string,
  input: ArticleInput,
  options: OperationOptions & { summary?: ArticleSummary },
): Promise<Replayable> {
  const operation = identity(owner, options.operationId)
  if (!isHash(options.payloadHash)) throw new AppError('导入内容校验值无效')
  return once(operation, options, async transaction => {
    const article = normalizeArticle({ ...input, id: '', sourceType: 'manual', revision: 1 }, owner)
    transaction.objectStore(ARTICLES).add(article)
    const { chapterCount, sentencePairCount = 0, paragraphCount = 0 } = options.summary ?? {}
    return {
      articleId: article.id,
      title: article.title,
      chapterCount: chapterCount || article.chapters.length || 1,
      sentencePairCount,
      paragraphCount,
      originalChars: article.content.length,
      translatedChars: article.translation.length,
      revision: 1,
    }
  })
}

/** Replaces the text of an article of the learner's own, the same operation never twice. What `input` lacks is emptied. */
export async function updateOnce(
  owner: string,
  articleId: string,
  input: ArticleInput,
  options: OperationOptions & { expectedRevision: number },
): Promise<Replayable> {
  const operation = identity(owner, options.operationId)
  if (!isHash(options.payloadHash)) throw new AppError('更新内容校验值无效')
  return once(operation, options, async transaction => {
    const stored = await ownRow(transaction, owner, articleId)
    if (!isPersonal(stored)) throw new AppError('只能修改自建文章', { code: 'ARTICLE_NOT_EDITABLE' })
    checkRevision(stored, options.expectedRevision)
    const { id, sourceType, favorite, favoriteAt, createdAt } = stored
    const article = normalizeArticle({ ...input, id, sourceType, favorite, favoriteAt, createdAt }, owner)
    article.revision = revisionOf(stored) + 1
    article.updatedAt = Date.now()
    transaction.objectStore(ARTICLES).put(article)
    return { operationType: 'update', articleId: id, title: article.title, revision: article.revision }
  })
}
