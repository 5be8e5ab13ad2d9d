import type { ArticleInput, LocalArticle } from '../../articles/article.ts'
import { drawArticles, keep, load } from '../../articles/list.ts'
import { readingText } from '../../articles/reading/sentences.ts'
import { get, save } from '../../articles/store.ts'
import type { StoryArticle, StoryLevel, StoryPlan } from '../../cloud/ai/stories.ts'
import { AppError } from '../../cloud/errors.ts'
import { sha256Hex } from '../../core/files/digest.ts'
import { pinAccount } from '../../core/pin.ts'
import { signedInId } from '../../core/state.ts'
import { ownerKey } from '../../core/store/persist.ts'

/** What a generation leaves on the device: its stories among the articles and, until all of them are there, what it was about. */

// Stories

type Source = Pick<LocalArticle, 'level' | 'provider' | 'model' | 'sourceName'>

/** Stores a story as an article. One that is there already is left as the reader has it. */
export async function keepStory({ content, words }: StoryArticle, source: Source): Promise<LocalArticle> {
  const [account, owner] = [pinAccount(), signedInId()]
  const assertCurrent = () => {
    if (!account()) throw new AppError('账号已切换')
  }
  const id = await sha256Hex(`${owner}\n${content}`)
  const stored = await get(owner, id)
  const { content: excerpt } = readingText({ content, translation: '', sourceType: 'ai' })
  const input: ArticleInput = { id, sourceType: 'ai', content, excerpt, words: [...words], ...source }
  const article = stored ?? (await save(owner, input, { assertCurrent }))
  assertCurrent()
  keep(article)
  drawArticles()
  return article
}

// A generation that has not ended well

interface Unfinished {
  words: string[]
  level: StoryLevel
  since: number
  plan?: StoryPlan
}

const key = () => ownerKey('quillora_story_v1', signedInId())
/** The gateway gives its stories again for a day. */
const KEPT_MS = 20 * 3_600_000

export function unfinishedStory(): Unfinished | null {
  try {
    const record: Unfinished | null = JSON.parse(localStorage.getItem(key()) ?? 'null')
    return record && Array.isArray(record.words) && Date.now() - record.since < KEPT_MS ? record : null
  } catch {
    return null
  }
}

export function rememberUnfinished(record: Unfinished) {
  try {
    localStorage.setItem(key(), JSON.stringify(record))
  } catch {
    // Without room it can't go on after the page was closed.
  }
}

export const forgetUnfinished = () => localStorage.removeItem(key())

/** The stories that an unfinished generation has on the device. */
export async function storiesSince({ since, level }: Unfinished): Promise<StoryArticle[]> {
  const articles = await load()
  return articles.filter(article => article.sourceType === 'ai' && article.level === level && article.createdAt >= since)
}
