import { AppError } from '../cloud/errors.ts'
import { failureText } from '../core/failure.ts'
import { render } from '../core/page/render.ts'
import { latest, pinAccount } from '../core/pin.ts'
import type { Route } from '../core/routes.ts'
import { onAccountSwitch, signedInId, state } from '../core/state.ts'
import type { ArticleInput, LocalArticle } from './article.ts'
import { syncReadingProgress } from './reading/completion.ts'
import * as store from './store.ts'

/** The account's articles in memory: read once, then kept in step with what the page itself stores. */

interface ArticleList {
  status: 'idle' | 'loading' | 'ready' | 'error'
  articles: readonly LocalArticle[]
  error: string
}
const NONE: ArticleList = { status: 'idle', articles: [], error: '' }
export let articleList = NONE
let reading: Promise<unknown> = Promise.resolve()
const newest = latest()
onAccountSwitch(() => {
  newest()
  articleList = NONE
})

const PAGES: readonly Route[] = ['favorites', 'article-library', 'article-detail']
/** Run when articles have changed: for pages that show some besides their own matter. */
export const afterArticles: (() => void)[] = []
/** Draws the page anew if it shows articles. */
export function drawArticles() {
  if (PAGES.includes(state.route)) render()
  for (const follow of afterArticles) follow()
}

/** The account's articles. `force` reads them again: somebody else has changed them, or it failed before. Never fails: look at `articleList`. */
export async function load(force = false): Promise<readonly LocalArticle[]> {
  if (!signedInId()) return []
  if (force || articleList.status === 'idle') reading = read()
  if (articleList.status === 'loading') await reading
  return articleList.articles
}

async function read() {
  const [account, last] = [pinAccount(), newest()]
  articleList = { ...articleList, status: 'loading', error: '' }
  void syncReadingProgress()
  let next: ArticleList
  try {
    next = { status: 'ready', articles: await store.list(signedInId()), error: '' }
  } catch (error) {
    next = { status: 'error', articles: [], error: failureText(error, '文章库读取失败') }
  }
  if (!account()) return
  // A newer reading brings what this one has missed.
  if (!last()) return reading
  articleList = next
  drawArticles()
}

export const articleById = (id: string | null) => articleList.articles.find(article => article.id === id)

/** An article was stored. */
export function keep(article: LocalArticle) {
  // Of a list that could not be read, one article isn't the whole.
  if (articleList.status !== 'ready') return void load(true)
  const { articles } = articleList
  // One that is there already keeps its place under the finger, until the list is read again.
  const isThere = articles.some(({ id }) => id === article.id)
  const now = isThere ? articles.map(one => (one.id === article.id ? article : one)) : [...articles, article].sort(store.inOrder)
  articleList = { ...articleList, articles: now }
}

export async function remove(id: string) {
  const account = pinAccount()
  await store.remove(signedInId(), id)
  if (account()) articleList = { ...articleList, articles: articleList.articles.filter(article => article.id !== id) }
}

const MOST_ATTEMPTS = 5

/**
 * Changes a stored article, as it is by then: whatever somebody else writes at the same moment stays. `change` fails when its change
 * doesn't fit any more. `create` is stored first when there is no such article; without it, a deleted one stays deleted.
 */
export async function changeArticle(id: string, change: (article: LocalArticle) => ArticleInput, create?: ArticleInput) {
  const [account, owner] = [pinAccount(), signedInId()]
  const assertCurrent = () => {
    if (!account()) throw new AppError('账号已切换')
  }
  for (let attempt = 1; ; attempt++) {
    const stored = (await store.get(owner, id)) ?? (create && (await store.save(owner, create, { assertCurrent })))
    assertCurrent()
    if (!stored) throw new AppError('文章已删除')
    try {
      const saved = await store.save(owner, change(stored), { expectedRevision: stored.revision ?? 0, assertCurrent })
      assertCurrent()
      keep(saved)
      return saved
    } catch (error) {
      const outrun = error instanceof AppError && error.code === 'ARTICLE_REVISION_CONFLICT'
      if (!outrun || attempt === MOST_ATTEMPTS) throw error
    }
  }
}
