import { aiStoryEnglishSection, type MeaningHint, storyMessages, storyOf } from '../../../supabase/functions/_shared/story.ts'
import { cloud } from '../cloud.ts'
import { AppError, aiStoryCancelledError, errorStatus, isAbortError, serverCode } from '../errors.ts'
import { type AiUsage, aiGatewayRequest } from './ai.ts'
import { directAiProviderRequest } from './direct.ts'
import { getLocalAiProviderConfig, refreshLocalAiAccess } from './own.ts'
import { aiStoryMissingLimit, aiStoryMissingWords, partitionAiStoryWords } from './story-text.ts'

export type { MeaningHint }
export type StoryLevel = 'beginner' | 'intermediate' | 'advanced'

export interface StoryArticle {
  /** “# title”, “## English Story”, “## 中文译文”, “## 目标词义”. */
  content: string
  words: readonly string[]
  /** Written for the words that the others left out. */
  supplement?: true
}

/** Which words go into which story, and who writes them. */
export interface StoryPlan {
  groups: string[][]
  provider: string
  model: string
  /** The gateway knows the plan by it: for a day it counts each of its stories once, however often it is asked for. */
  batch_token?: string
}

export interface AiStoryResult {
  /** In the order of their words, whatever came first. */
  articles: StoryArticle[]
  word_count: number
  missing_words: string[]
  provider: string
  model: string
  usage: AiUsage | null
  /** More stories are to come. */
  incomplete: boolean
}

export interface AiStoryProgress {
  stage: 'planning' | 'generating' | 'retrying' | 'supplement' | 'supplement-failed'
  completed: number
  total: number
  /** The story that is tried again, from 0. */
  index?: number
  missingCount?: number
  /** Once it is known. */
  plan?: StoryPlan
  /** Whenever there is one story more. */
  result?: AiStoryResult
}

export interface StoryRequest {
  words: readonly string[]
  level: StoryLevel
  hints: readonly MeaningHint[]
  /** What an earlier generation for the same words has left, which ended too early. It isn't written again. */
  earlier?: { plan?: StoryPlan; articles: readonly StoryArticle[] }
  onProgress?(progress: AiStoryProgress): void
  signal: AbortSignal
}

// Who writes

interface Writer {
  plan: StoryPlan
  usage(): AiUsage | null
  /** The text of a story. `part` is its place in the plan; null for the one that is added at the end. */
  write(words: readonly string[], part: number | null): Promise<string>
}

const hintsFor = (hints: readonly MeaningHint[], words: readonly string[]) => hints.filter(({ word }) => words.includes(word))

async function gatewayWriter({ words, level, hints, earlier, signal }: StoryRequest): Promise<Writer> {
  const options = { signal, sessionIdentity: cloud.sessionIdentity() }
  let usage: AiUsage | null = null
  async function ask<T>(action: string, payload: object) {
    const answer = await aiGatewayRequest<T & { usage?: AiUsage }>(action, payload, options)
    usage = answer.usage ?? usage
    return answer
  }
  async function begin(): Promise<StoryPlan> {
    const answer = await ask<Partial<StoryPlan>>('story-plan', { words, level, meaning_hints: hints })
    const { groups, provider = '', model = '', batch_token } = answer
    if (!groups?.length || !batch_token) throw new AppError('AI 未返回有效的文章生成计划，请重试')
    return { groups, provider, model, batch_token }
  }
  const plan = earlier?.plan?.batch_token ? earlier.plan : await begin()
  return {
    plan,
    usage: () => usage,
    async write(part, index) {
      const payload = { batch_token: plan.batch_token, words: part, meaning_hints: hintsFor(hints, part) }
      const { article } = await (index === null
        ? ask<{ article?: StoryArticle }>('story-supplement', payload)
        : ask<{ article?: StoryArticle }>('story-part', { ...payload, part_index: index }))
      return article?.content ?? ''
    },
  }
}

const STORY_TIMEOUT_MS = 120_000

/** The learner's own provider, if there is one and the account may use it. */
async function ownWriter({ words, level, hints, signal }: StoryRequest): Promise<Writer | null> {
  const sessionIdentity = cloud.sessionIdentity()
  const isAllowed = () => refreshLocalAiAccess({ sessionIdentity, signal })
  const allowed = await isAllowed().catch(() => false)
  cloud.assertSessionIdentity(sessionIdentity)
  const config = getLocalAiProviderConfig()
  if (!allowed || !config?.useLocal || !config.apiKey) return null
  return {
    plan: { groups: partitionAiStoryWords(words), provider: config.provider, model: config.model },
    usage: () => null,
    async write(part) {
      if (!(await isAllowed())) throw new AppError('未开通自定义 AI 接口权限', { status: 403, code: 'LOCAL_AI_ACCESS_DENIED' })
      const options = { signal, temperature: 0.7, maxTokens: 6000, timeoutMs: STORY_TIMEOUT_MS }
      const answer = await directAiProviderRequest(config, storyMessages(part, level, hintsFor(hints, part)), options)
      const content = storyOf(answer.content)
      if (aiStoryEnglishSection(content)) return content
      throw new AppError('AI 返回的故事结构不完整，系统将自动重试', { status: 502, code: 'PROVIDER_INVALID_FORMAT' })
    },
  }
}

// Failures

const FINAL_CODES = [
  'CREDITS_REQUIRED',
  'DAILY_LIMIT',
  'MONTHLY_LIMIT',
  'INVALID_STORY_BATCH',
  'PROVIDER_CHANGED',
  'PROVIDER_AUTH_FAILED',
  'PROVIDER_BALANCE_EMPTY',
  'PROVIDER_CONTENT_FILTER',
]
const FINAL_STATUSES = [400, 401, 402, 403, 409, 422]

const codeOf = (error: unknown) => serverCode(error) || (error instanceof AppError ? error.code : undefined)
/** Whether the same request may succeed in a moment. */
export const isRetryableAiStoryError = (error: unknown) =>
  !FINAL_CODES.includes(codeOf(error) ?? '') && !FINAL_STATUSES.includes(errorStatus(error) ?? 0)

/** What waiting doesn't mend. */
const REFUSALS: Record<number, string> = {
  401: '接口密钥无效，请在 AI 接口设置中更正',
  402: '接口余额不足，请充值后再试',
}

/** A provider may refuse in English: its words are better than none. What a browser says of a lost line isn't. */
function reasonOf(error: unknown): string {
  const message = error instanceof AppError ? error.message : ''
  if (/\p{Script=Han}/u.test(message)) return message
  const status = errorStatus(error) ?? 0
  return REFUSALS[status] || (status > 0 && message) || '请稍后重试'
}

/** Before the second and the third attempt. */
const PAUSES_MS = [900, 2200]

/** The signal ends it early. */
function pause(ms: number, signal: AbortSignal) {
  return new Promise<void>(resolve => {
    const timer = setTimeout(resolve, ms)
    signal.addEventListener('abort', () => {
      clearTimeout(timer)
      resolve()
    })
  })
}

// The stories

const AT_ONCE = 2
export const sameWords = (a: readonly string[], b: readonly string[]) => a.length === b.length && a.every((word, i) => word === b[i])

/**
 * Writes stories that use the words, and another one when too many are still missing. `onProgress` gets each of them as it comes; what
 * follows doesn't change them. A story that fails doesn't stop the others.
 */
export async function generateAiStory(request: StoryRequest): Promise<AiStoryResult> {
  const { words, signal, earlier, onProgress } = request
  const assertWanted = () => {
    if (signal.aborted) throw aiStoryCancelledError()
  }
  const tell = (progress: AiStoryProgress) => {
    try {
      onProgress?.(progress)
    } catch (error) {
      console.warn('A story’s progress could not be shown', error)
    }
  }

  assertWanted()
  tell({ stage: 'planning', completed: 0, total: 0 })
  const own = await ownWriter(request)
  assertWanted()
  const { plan, usage, write } = own ?? (await gatewayWriter(request))
  const { groups, provider, model } = plan
  const found = (part: readonly string[]) => earlier?.articles.find(article => sameWords(article.words, part))
  const articles = groups.map(found)
  const result = (incomplete = true): AiStoryResult => {
    const done = articles.filter(article => article !== undefined)
    const missing_words = aiStoryMissingWords(
      done.map(({ content }) => content),
      words,
    )
    return { articles: done, word_count: words.length, missing_words, provider, model, usage: usage(), incomplete }
  }
  const counts = () => ({ completed: articles.filter(Boolean).length, total: groups.length })
  tell({ stage: 'generating', ...counts(), plan, ...(articles.some(Boolean) && { result: result() }) })

  async function attempt(part: readonly string[], index: number | null): Promise<StoryArticle> {
    assertWanted()
    const text = await write(part, index).catch(error => {
      assertWanted()
      throw error
    })
    const content = text.trim()
    if (!content) throw new AppError('AI 没有返回故事正文', { status: 422 })
    return { content, words: part }
  }

  async function persist(part: readonly string[], index: number): Promise<StoryArticle> {
    for (const shortest of PAUSES_MS) {
      try {
        return await attempt(part, index)
      } catch (error) {
        if (isAbortError(error) || !isRetryableAiStoryError(error)) throw error
        tell({ stage: 'retrying', ...counts(), index })
        // A busy service is left alone for as long as it asks.
        await pause(Math.max(shortest, (error instanceof AppError && error.retryAfterMs) || 0), signal)
      }
    }
    return attempt(part, index)
  }

  const failures: { index: number; error: unknown }[] = []
  let next = 0
  async function work() {
    for (let index = next++; index < groups.length; index = next++) {
      if (articles[index]) continue
      try {
        articles[index] = await persist(groups[index], index)
        tell({ stage: 'generating', ...counts(), result: result() })
      } catch (error) {
        if (signal.aborted) throw aiStoryCancelledError()
        failures.push({ index, error })
      }
    }
  }
  await Promise.all(Array.from({ length: AT_ONCE }, work))

  const [first] = failures.sort((a, b) => a.index - b.index)
  if (first) {
    const reason = reasonOf(first.error)
    const code = codeOf(first.error) || 'AI_STORY_PART_FAILED'
    throw new AppError(`第 ${first.index + 1}/${groups.length} 篇生成失败：${reason}`, { code })
  }

  const missing = result().missing_words
  if (missing.length > aiStoryMissingLimit(words)) {
    tell({ stage: 'supplement', ...counts(), missingCount: missing.length })
    try {
      articles.push({ ...(found(missing) ?? (await attempt(missing, null))), supplement: true })
      tell({ stage: 'generating', completed: articles.length, total: articles.length, result: result() })
    } catch (error) {
      assertWanted()
      console.warn('The missing words got no story', error)
      tell({ stage: 'supplement-failed', ...counts(), missingCount: missing.length })
    }
  }
  return result(false)
}
