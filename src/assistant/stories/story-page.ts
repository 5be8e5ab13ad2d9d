/*
 * Draws the page where a learner's words become stories, from the session that story.ts shares.
 * Submitting parses the box and either shows a refusal or begins a generation; each change of the
 * session then redraws the page while it is open. Typed text is kept as a draft, so a redraw can
 * put it back. Guests see the same form with a built-in sample below it.
 */
import { deriveTitle } from '../../articles/article.ts'
import { afterArticles, articleById } from '../../articles/list.ts'
import { languageOf, paragraphs, readingText, wordMarkup } from '../../articles/reading/sentences.ts'
import type { AiStoryProgress, AiStoryResult, StoryArticle, StoryLevel } from '../../cloud/ai/stories.ts'
import type { Command } from '../../core/commands.ts'
import { draftOf, keepDraft } from '../../core/drafts.ts'
import { typedIn } from '../../core/forms.ts'
import { content, drawPage, html, type Markup } from '../../core/markup.ts'
import { icon } from '../../core/page/room-icons.ts'
import { isGuestMode } from '../../core/routes.ts'
import { state } from '../../core/state.ts'
import { usualName } from '../providers/ai-providers.ts'
import { beginStory, cancelStory, clearStory, followStory, type StorySession, session } from './story.ts'
import { unfinishedStory } from './story-store.ts'
import { FEWEST_WORDS, MOST_WORDS, parseWords } from './story-words.ts'

/** Stories made of the learner's own words: the words, and what has become of them. */

/** What is typed before the stories are asked for. */
const STORY_DRAFT = 'ai-story-words'

/**
 * The keys are the option values, and `submit` hands the chosen one to `beginStory` as the level.
 */
const LEVELS: [StoryLevel, string][] = [
  ['beginner', '初中 · 短句'],
  ['intermediate', '高中 · 自然表达'],
  ['advanced', '大学及以上 · 丰富语境'],
]

// The form

/** What the status line and the button say while stories are written. */
function progressTexts({ stage, completed, total, index = 0, missingCount }: AiStoryProgress): [status: string, button: string] {
  // With one of three stories done this reads 正在生成 1/3.
  const counted = `正在生成 ${completed}/${total}`
  if (stage === 'planning') return ['正在根据中文释义和共同场景整理词汇…', '正在规划文章…']
  if (stage === 'supplement') return [`${missingCount} 个目标词未出现，正在生成一篇补漏故事。`, '正在补漏']
  if (stage === 'supplement-failed') return [`补漏故事暂未完成，当前仍遗漏 ${missingCount} 个目标词。`, counted]
  if (stage === 'retrying') {
    // `index` counts from zero: index 1 of 3 is shown as 第 2/3 篇.
    return [`第 ${index + 1}/${total} 篇暂未返回正文，正在重试；已生成 ${completed}/${total} 篇。`, `重试中 ${completed}/${total}`]
  }
  // The stages with texts of their own have returned by now; what is left differs only by whether
  // there is something to read yet.
  if (completed > 0) return [`已生成 ${completed}/${total} 篇，可先阅读，继续生成中。`, counted]
  return [`正在分篇生成，已完成 0/${total} 篇。可以先去使用其他功能。`, counted]
}

/** Why the words that were sent last make no story. */
let refusal = ''

function formMarkup({ status, words, level, progress, error }: StorySession): Markup {
  // Both are needed: `progressTexts` takes a progress apart, and one left from an ended generation
  // must not lock the button.
  const busy = status === 'generating' && progress ? progressTexts(progress) : null
  const fill = (label: string, command: Markup) => html`<button class="button text compact" type="button" ${command}>${label}</button>`
  // The box shows the draft first and the session's words only without one. A draft that is a
  // single line break still counts as text, which is how an emptied box stays empty. In the status
  // line a refusal comes before an error of the session, and both before the progress.
  return html`<form class="form" id="aiStoryForm">
    <div class="fill"><label for="aiStoryWords">目标单词或词组</label>
      ${fill('今日新学', html`data-action="fill-ai-story-words" data-scope="today-new"`)}
      ${fill('今日复习', html`data-action="fill-ai-story-words" data-scope="today-review"`)}
      ${fill('自定义', html`data-action="open-ai-story-history" data-room="practice"`)}</div>
    <textarea class="field" id="aiStoryWords" name="words" rows="6" required spellcheck="false" autocapitalize="off" autocorrect="off"
      placeholder="每行一个，或用逗号分隔&#10;例如：abandon, take off, courage">${draftOf(STORY_DRAFT) || words.join('\n')}</textarea>
    <label class="select">故事难度<select class="field" id="aiStoryLevel" name="level">${LEVELS.map(
      ([key, label]) => html`<option value="${key}" ${key === level && html`selected`}>${label}</option>`,
    )}</select></label>
    <div class="actions"><button class="button primary" ${busy && html`disabled`}>${busy?.[1] ?? '生成记忆故事'}</button>
      <button class="button text" type="button" data-action="cancel-ai-story" ${!busy && html`disabled`}>取消生成</button></div>
    <p class="status${(refusal || error) && ' failed'}" id="aiStoryStatus" role="status">${refusal || error || busy?.[0]}</p>
  </form>`
}

// The stories

const proseMarkup = (text: string, tappable = false): Markup =>
  html`<div class="prose" lang="${languageOf(text) === 'en' ? 'en' : 'zh-CN'}" ${tappable && html`data-room="dictionary"`}>${paragraphs(
    text,
  ).map(
    paragraph => html`<p style="--signs:${paragraph.length}">${tappable ? wordMarkup(paragraph, 'data-example-word') : paragraph}</p>`,
  )}</div>`

/**
 * Has to match the heading in the story's text exactly. Where it is absent, the split has no
 * second part and the list of meanings is left out.
 */
const MEANINGS = '## 目标词义'

/** The English text with words that can be looked up, its translation, and what the words mean in it. */
function storyMarkup(text: string, words: readonly string[]): Markup {
  // For a text in the expected form this gives the English part and the translation separately.
  // Getting the whole text back means that it could not be divided, and it is then shown as plain
  // paragraphs.
  const { content: english, translation } = readingText({ content: text, translation: '', sourceType: 'ai' })
  // Its parts aren't told apart.
  if (english === text) return html`${paragraphs(text).map(paragraph => proseMarkup(paragraph))}`
  // Each names its word; a line without one says goodbye.
  const meanings = text.split(MEANINGS)[1]?.match(/.*[a-z].*/gi) ?? []
  // Only the English can be tapped for the dictionary. List marks are cut from the meanings, as
  // the list draws its own: "- calm：词义" becomes "calm：词义", and "2、storm" becomes "storm".
  return html`<h3 lang="en">${deriveTitle(text, words)}</h3>${proseMarkup(english, true)}${proseMarkup(translation)}
    ${meanings.length > 0 && html`<ul class="meanings" aria-label="目标词义">${meanings.map(line => html`<li>${line.trim().replace(/^([-*•]|\d+[.、])\s*/, '')}</li>`)}</ul>`}`
}

function articleMarkup({ content, words, supplement }: StoryArticle, title: string): Markup {
  // `session.saved` leads from a story's text to the id of its article. Until the story is stored
  // there is no article, and so no button for the star.
  const article = articleById(session.saved.get(content) ?? null)
  return html`<article class="card"><header><b>${supplement ? '补漏故事' : title}</b><span>${words.length} 个目标词</span></header>
    ${storyMarkup(content, words)}
    ${
      article &&
      html`<button class="button text compact" type="button" data-room="articles" data-toggle-local-article-favorite="${article.id}"
        aria-pressed="${String(article.favorite)}">${icon('star', 'small')}${article.favorite ? '已收藏' : '收藏文章'}</button>`
    }</article>`
}

/**
 * Leaves out what isn't known, separator included. Without a limit the usage is dropped; with a
 * limit but no count it starts from 0, as in 今日 0/20.
 */
function sourceText({ provider, model, usage }: AiStoryResult): string {
  return [usualName(provider) ?? 'AI 接口', model, usage?.limit !== undefined && `今日 ${usage.used ?? 0}/${usage.limit}`]
    .filter(Boolean)
    .join(' · ')
}

/**
 * Covered words are the words asked for less the missing ones, not a count over the saved stories:
 * 3 asked and 1 missing gives 2, however many stories are saved. While the result is incomplete,
 * the missing ones are told as a current state.
 */
function savedText({ missing_words, incomplete, word_count }: AiStoryResult): string {
  const missing = missing_words.length > 0 && `${incomplete ? '当前' : '已完成，'}遗漏 ${missing_words.length} 个目标词。`
  const saved = session.saved.size > 0 && `已保存 ${session.saved.size} 篇到本机文章库，共覆盖 ${word_count - missing_words.length} 个词`
  return [missing, saved].filter(Boolean).join('')
}

const resultsMarkup = (title: string, result: AiStoryResult, facts: [source: string, saved: string]): Markup =>
  html`<section class="results" id="aiStoryResult">
    <header class="section-head"><h2>${title}</h2><span id="aiStoryProvider">${facts[0]}</span></header>
    <p id="aiStorySavedNote">${facts[1]}</p>
    ${result.articles.map((article, i) => articleMarkup(article, result.articles.length > 1 ? `记忆文章 ${i + 1}` : '记忆文章'))}
    <button class="button secondary wide" type="button" data-action="ai-story-again">重新生成</button></section>`

/** What guests see. */
const SAMPLE: StoryArticle = {
  words: ['courage', 'journey', 'discover'],
  content: `Lily was afraid of the dark, so it took courage to follow her grandfather into the cave. “Every journey has a dark part,” he said, and put out the lamp. Only then did she discover the tiny blue lights above them: thousands of glow-worms, like a sky that nobody else had ever seen.

莉莉怕黑，所以跟着爷爷走进山洞，需要很大的勇气。“每段旅程都有黑暗的一段。”爷爷说着，熄了灯。这时她才发现，头顶上有无数蓝色的小光点：成千上万只萤火虫，像一片谁也没见过的星空。`,
}
/**
 * Only the articles of this are drawn, because the guest page passes its own two facts to
 * `resultsMarkup`.
 */
const sampleResult: AiStoryResult = {
  articles: [SAMPLE],
  word_count: SAMPLE.words.length,
  missing_words: [],
  provider: '',
  model: '',
  usage: null,
  incomplete: false,
}

// The page

function pageMarkup(): Markup {
  const guest = isGuestMode()
  const { status, words, result } = session
  // A generation that broke off goes on with the same words.
  const shown = guest ? { ...session, words: SAMPLE.words } : status === 'idle' && words.length === 0 ? { ...session, ...begun() } : session
  return html`<header class="topline"><button class="icon-button" type="button" data-action="navigate-back" aria-label="返回">${icon('back')}</button></header>
    <header class="page-head"><h1 class="page-title">AI编故事背单词</h1>
      <button class="button text compact" type="button" data-room="articles" data-action="open-article-library">文章收藏</button></header>
    ${formMarkup(shown)}
    ${guest ? resultsMarkup('示例故事', sampleResult, ['', '']) : result && resultsMarkup('生成结果', result, [sourceText(result), savedText(result)])}`
}

/**
 * `unfinishedStory` gives null when nothing is remembered or the record is too old, and the form
 * then starts with no words at the middle level.
 */
function begun() {
  const { words = [], level = 'intermediate' } = unfinishedStory() ?? {}
  return { words, level }
}

/**
 * Finds the section that `draw` puts on the page; null while the content holds another page.
 */
const page = () => content().querySelector('.story')

const draw = () => drawPage(html`<section class="story">${pageMarkup()}</section>`)

followStory(() => {
  // A generation goes on while the learner is elsewhere, so changes also arrive when this page
  // isn't shown. Drawing then would replace the page that is.
  if (state.route !== 'ai-story' || !page()) return
  // Has to be looked up before `draw`, to tell results that have just appeared from those that
  // were there already.
  const before = page()?.querySelector('.results')
  draw()
  // Later ones come below, where nobody is disturbed.
  const results = page()?.querySelector('.results')
  // Scrolls once, when the first results appear in the lower half of the window: in one 800 pixels
  // high, below 400.
  if (!before && results && results.getBoundingClientRect().top > innerHeight / 2) results.scrollIntoView({ behavior: 'smooth' })
})

// A star was given in the library or here.
afterArticles.push(() => state.route === 'ai-story' && page() && draw())

export const storyPage = {
  draw,
  // Forgets the refusal, which would otherwise greet the next visit. The session is left alone, so
  // a running generation isn't stopped by leaving.
  leave() {
    refusal = ''
  },
}

function submit(form: HTMLElement) {
  const typed = typedIn(form as HTMLFormElement, 'words')
  const words = parseWords(typed)
  // Both bounds are allowed: 3 and 500 words pass, 2 and 501 are refused. The count is taken after
  // parsing, so repeated words count once. Words that pass also wipe an earlier refusal.
  refusal =
    words.length < FEWEST_WORDS
      ? `请至少输入 ${FEWEST_WORDS} 个单词或词组`
      : words.length > MOST_WORDS
        ? `一次最多使用 ${MOST_WORDS} 个单词或词组`
        : ''
  // The draft is still there at this point, so the refused text is drawn back into the box and can
  // be corrected.
  if (refusal) return draw()
  // With the draft gone, the form falls back on the words of the session.
  keepDraft(STORY_DRAFT, '')
  // The typed text goes along with the words, because parsing drops the meanings that may stand
  // beside them.
  return beginStory(words, typedIn(form as HTMLFormElement, 'level') as StoryLevel, typed)
}

export const storyPageCommands: Command[] = [
  { on: '[data-action="cancel-ai-story"]', run: cancelStory },
  { on: '[data-action="close-ai-story"]', run: clearStory },
  {
    on: '[data-action="ai-story-again"]',
    run() {
      clearStory()
      // Looked up after clearing, so the focus goes to the box that is on the page by then.
      page()?.querySelector<HTMLElement>('#aiStoryWords')?.focus()
    },
  },
]
export const storyInputs: Command[] = [
  {
    on: '#aiStoryWords',
    // A guest's box holds the sample's words, and edits to them must not become a draft.
    when: () => !isGuestMode(),
    // Also that it was emptied: the words from before don't come back.
    run: box => keepDraft(STORY_DRAFT, (box as HTMLTextAreaElement).value || '\n'),
  },
]
export const storySubmits: Command<SubmitEvent>[] = [{ on: '#aiStoryForm', run: submit }]
