/*
 * Splits a learner's words into stories and has them written one at a time. `planStory` cuts the
 * groups and hands them to a database procedure, which answers with a token. `writeStory` needs
 * that token: it reads the groups back and accepts only words that belong to them before a model
 * is asked. What links the two calls is kept behind the procedures, not in this module.
 */
import { type Env, Refusal } from '../_shared/answers.ts'
import { procedure } from '../_shared/backend.ts'
import { aiStoryEnglishSection, type MeaningHint, storyMessages, storyOf } from '../_shared/story.ts'
import { isCleanText } from '../_shared/translations.ts'
import { type Fields, finished, isRecord } from './jobs.ts'
import { idOf, type Job, settle } from './operations.ts'

/** One story can't hold more words naturally. */
const WORDS_IN_STORY = 60

interface Batch {
  level: string
  groups: string[][]
}

interface Quota {
  limit: number
  used: number
}

/**
 * One refusal for a bad token, an unknown part and words that don't fit the plan: in each case the
 * learner has to plan again.
 */
const lost = () => new Refusal(400, '故事任务已失效，请重新生成', 'INVALID_STORY_BATCH')

/**
 * One bad word empties the whole list, and both callers refuse an empty list.
 */
const wordsOf = (value: unknown): string[] => (Array.isArray(value) && value.every(word => isCleanText(word, 100)) ? value : [])

/** As much of a meaning as a story needs. */
const LONGEST_MEANING = 300

/**
 * Unlike a word, a bad hint is just left out, since the story can be written without it.
 */
const hintsOf = (value: unknown): MeaningHint[] =>
  Array.isArray(value)
    ? value
        .filter((hint): hint is MeaningHint & Fields => isRecord(hint) && isCleanText(hint.word, 100) && isCleanText(hint.meaning_zh))
        .map(({ word, meaning_zh }) => ({ word, meaning_zh: meaning_zh.slice(0, LONGEST_MEANING) }))
    : []

/** Shares the words out among stories of about the same length. */
export async function planStory(env: Env, user: string, body: Fields) {
  const words = wordsOf(body.words)
  // The default stands in for a missing level only; `null` is refused below.
  const { level = 'intermediate' } = body
  if (words.length < 3 || words.length > 500 || !['beginner', 'intermediate', 'advanced'].includes(level as string)) {
    throw new Refusal(400, '故事需要 3–500 个单词或词组', 'INVALID_INPUT')
  }
  // 61 words make 2 stories, of 30 and 31 words, not one of 60 and one of 1.
  const count = Math.ceil(words.length / WORDS_IN_STORY)
  // Each group ends where the next begins, so no word is lost or used twice by the split.
  const groups = Array.from({ length: count }, (_, i) =>
    words.slice(Math.floor((i * words.length) / count), Math.floor(((i + 1) * words.length) / count)),
  )
  const parameters = { p_user_id: user, p_level: level, p_groups: groups }
  const { batch_token, provider, model, quota } = await procedure<Record<string, string> & { quota: Quota }>(
    env,
    'begin_ai_story',
    parameters,
  )
  // Checked before the token, or a reply with neither would be reported as a used-up quota.
  if (!provider) throw new Refusal(503, 'AI 服务尚未配置，请联系管理员', 'AI_NOT_CONFIGURED')
  if (!batch_token) {
    const left = Math.max(0, quota.limit - quota.used)
    const message = left ? `今天还能生成 ${left} 篇，这些单词需要 ${count} 篇，请减少单词` : '今日故事篇数已用完，北京时间 00:00 重置'
    throw new Refusal(429, message, 'DAILY_LIMIT', { usage: quota })
  }
  return { groups, batch_token, provider, model, usage: quota }
}

/** Writes one story of a plan, or the one for the words that the others left out. */
export async function writeStory(env: Env, user: string, body: Fields) {
  const { batch_token: token } = body
  // A missing index becomes `NaN`, finds no group and ends in `lost()`. A supplement doesn't use
  // it.
  const index = Number(body.part_index)
  if (typeof token !== 'string' || !/^[0-9a-f-]{36}$/.test(token)) throw lost()
  const batch = await procedure<Batch | null>(env, 'get_ai_story', { p_user_id: user, p_token: token })
  if (!batch) throw lost()
  const words = wordsOf(body.words)
  const supplement = body.action === 'story-supplement'
  const known = supplement ? batch.groups.flat() : batch.groups[index]
  // A part has to bring as many words as its group holds; a supplement may bring fewer, from any
  // of the groups.
  if (!known || !words.length || words.length > known.length || (!supplement && words.length < known.length)) throw lost()
  if (!words.every(word => known.includes(word))) throw lost()

  const job: Job<{ article: { content: string; words: string[] } }> = {
    question: { messages: storyMessages(words, batch.level, hintsOf(body.meaning_hints)), maxTokens: 10_000, temperature: 0.7 },
    read(said) {
      const content = storyOf(finished(said))
      if (!aiStoryEnglishSection(content)) throw new Refusal(502, 'AI 返回的故事结构不完整，请重试', 'PROVIDER_INVALID_FORMAT')
      return { article: { content, words } }
    },
  }
  // Only the token and the part go into the id. Supplements of one plan pass the same pair,
  // whatever their words are.
  const id = await idOf([token, supplement ? 'supplement' : index])
  const { answer, usage, quota } = await settle(env, { user, id, content: words, allowance: 'stories' }, job)
  return { ...answer, usage: { ...usage, ...(quota as Quota) } }
}
