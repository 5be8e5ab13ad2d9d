import {
  type AiStoryProgress,
  type AiStoryResult,
  generateAiStory,
  type StoryArticle,
  type StoryLevel,
  sameWords,
} from '../../cloud/ai/stories.ts'
import { AppError, isAbortError } from '../../cloud/errors.ts'
import { failureText } from '../../core/failure.ts'
import { html } from '../../core/markup.ts'
import { toast } from '../../core/page/display.ts'
import { type DockRow, dockRows, syncDock } from '../../core/page/dock.ts'
import { icon } from '../../core/page/room-icons.ts'
import { pinAccount } from '../../core/pin.ts'
import { onAccountSwitch } from '../../core/state.ts'
import type { StudyDay } from '../../engine/types.ts'
import { currentBookTitle } from '../../learning/current-book.ts'
import { currentStudyDay } from '../../learning/study-day.ts'
import { forgetUnfinished, keepStory, rememberUnfinished, storiesSince, unfinishedStory } from './story-store.ts'
import { aiStoryMeaningHints } from './story-words.ts'

/** The one generation of memory stories. It goes on while the learner uses other pages, and each story is stored as it arrives. */

export interface StorySession {
  status: 'idle' | 'generating' | 'ready' | 'error'
  words: readonly string[]
  level: StoryLevel
  progress: AiStoryProgress | null
  result: AiStoryResult | null
  /** The articles that hold the stories, by their text. */
  saved: ReadonlyMap<string, string>
  error: string
}

const NOTHING = { progress: null, result: null, saved: new Map(), error: '' } as const
const idle = (): StorySession => ({ status: 'idle', words: [], level: 'intermediate', ...NOTHING })
export let session = idle()
let running: AbortController | null = null

function stop() {
  running?.abort()
  running = null
}
onAccountSwitch(() => {
  stop()
  session = idle()
})

/** Draws the page, if it is open. */
let follow = () => {}
export function followStory(draw: () => void) {
  follow = draw
}

/** The study day on which the generation has come as far as it is. */
let lastChange: StudyDay = ''

function change(changes: Partial<StorySession>) {
  session = { ...session, ...changes }
  lastChange = currentStudyDay()
  follow()
  syncDock()
}

/** Makes room for a new generation with the same words. The stories stay among the articles. */
export function clearStory() {
  stop()
  change({ status: 'idle', ...NOTHING })
}

export function cancelStory() {
  if (session.status !== 'generating') return
  running?.abort()
  toast('正在取消生成，已完成的文章会保留')
}

/** `typed`: the words as they stood in the box, with what else was said of them. */
export async function beginStory(words: readonly string[], level: StoryLevel, typed = '') {
  stop()
  const mine = new AbortController()
  running = mine
  const account = pinAccount()
  const current = () => running === mine && account()
  change({ status: 'generating', words, level, ...NOTHING, progress: { stage: 'planning', completed: 0, total: 0 } })

  // What was begun for these words and broke off goes on: nobody pays for a story twice.
  const before = unfinishedStory()
  const begun = before?.level === level && sameWords(before.words, words) ? before : null
  const record = begun ?? { words: [...words], level, since: Date.now() }
  rememberUnfinished(record)

  const sourceName = currentBookTitle()
  const saving = new Map<string, Promise<void>>()
  function store(story: StoryArticle, { provider, model }: AiStoryResult): Promise<void> {
    const { content } = story
    const save = async () => {
      try {
        const { id } = await keepStory(story, { level, provider, model, sourceName })
        if (current()) change({ saved: new Map([...session.saved, [content, id]]) })
      } catch (error) {
        console.warn('A story could not be stored', error)
        saving.delete(content)
      }
    }
    const saved = saving.get(content) ?? save()
    saving.set(content, saved)
    return saved
  }
  /** What could not be stored is tried once more. Gives how many stories the device has and how many it hasn't. */
  async function storeAll() {
    const { result } = session
    const stories = result?.articles ?? []
    await Promise.all(stories.map(story => store(story, result!)))
    const kept = stories.filter(({ content }) => session.saved.has(content)).length
    return { kept, lost: stories.length - kept }
  }

  try {
    const result = await generateAiStory({
      words,
      level,
      signal: mine.signal,
      hints: aiStoryMeaningHints(words, typed),
      earlier: begun ? { plan: begun.plan, articles: await storiesSince(begun) } : undefined,
      onProgress(progress) {
        if (!current()) return
        const { plan, result } = progress
        if (plan) rememberUnfinished({ ...record, plan })
        for (const story of result?.articles ?? []) void store(story, result!)
        change({ progress, ...(result && { result }) })
      },
    })
    if (!current()) return
    change({ result })
    const { lost } = await storeAll()
    if (!current()) return
    const error = lost > 0 ? `故事已生成，但有 ${lost} 篇未能保存到本机` : ''
    if (error) toast(error)
    else forgetUnfinished()
    change({ status: 'ready', error })
  } catch (error) {
    if (!current()) return
    const { kept, lost } = await storeAll()
    if (!current()) return
    if (error instanceof AppError && error.code === 'INVALID_STORY_BATCH') forgetUnfinished()
    const cancelled = isAbortError(error)
    const what = cancelled ? '已取消生成' : failureText(error, '生成失败，请稍后重试')
    const where = [kept > 0 && `已完成的 ${kept} 篇已保存在本机`, lost > 0 && `有 ${lost} 篇未能保存到本机`].filter(Boolean).join('，')
    if (where) change({ status: cancelled ? 'ready' : 'error', error: `${what}；${where}${cancelled ? '' : '，可稍后重新生成补齐'}。` })
    else change({ status: 'error', error: cancelled ? '已取消生成，尚未完成可保存的文章。' : what })
  }
  if (running === mine) running = null
}

// On other pages

function statusText({ status, progress, result }: StorySession): string {
  if (status === 'generating') return progress?.total ? `正在生成 ${progress.completed}/${progress.total}` : '正在整理词汇'
  return status === 'ready' ? `已生成 ${result?.articles.length ?? 0} 篇` : '需要查看'
}

dockRows.push((): DockRow | null => {
  if (session.status === 'idle') return null
  // On the next day nobody looks for yesterday's story there. It stays on its page.
  if (session.status !== 'generating' && lastChange !== currentStudyDay()) return null
  return {
    route: 'ai-story',
    icon: 'story',
    title: 'AI 记忆文章',
    status: statusText(session),
    after:
      session.status === 'generating'
        ? undefined
        : html`<button class="icon-button" type="button" data-action="close-ai-story" aria-label="关闭文章提示">${icon('close')}</button>`,
  }
})
