/*
 * Writes memory stories around a list of words and, unless save is false, stores each as an
 * article. generateStory cleans the words, cuts them into groups and takes each group through
 * write, which asks the model, and store, which prepares and imports the answer. Each group has
 * its own operation id, which serves the request to the model, the import and the search for an
 * earlier receipt. That is how a repeated call passes over the groups that are already stored.
 */
import { importedLines } from '../../../articles/article.ts'
import { pairParagraphs } from '../../../articles/import/pairs.ts'
import { prepare } from '../../../articles/import/prepare.ts'
import { load } from '../../../articles/list.ts'
import { resultOf } from '../../../articles/outside/outside-tools.ts'
import { importOnce } from '../../../articles/store.ts'
import { AppError } from '../../../cloud/errors.ts'
import { sha256Hex } from '../../../core/files/digest.ts'
import { stableId } from '../keys.ts'
import { boolean, described, freeObject, list, object, strings, text, type ValueOf } from '../schema.ts'
import { assertCurrent, run, type ToolContext, type ToolResult, tool } from '../tool.ts'
import { articlesOf, goneSince, savedArticle, unusable, written } from './own-articles.ts'

/** Stories around given words, stored among the learner's own articles. */

/** Also what it is to be like: “要搞笑的” has no other way to the model. */
export const storyLevel = described(text(60), '难度，也可加题材和语气，如：高中，搞笑')

const inputSchema = object(
  {
    words: strings,
    level: storyLevel,
    meaningHints: list(described(freeObject, '{word,meaning}')),
    /** False: they are only shown. */
    save: boolean,
    /** Without it, the model names them. */
    title: text(120),
  },
  ['words'],
)
type Request = ValueOf<typeof inputSchema>

/** One story can't hold more words. */
const GROUP = 60
/**
 * Refuses a longer title from the user if the story is to be saved, and cuts one that the model
 * has made up.
 */
const LONGEST_TITLE = 80

const PROMPT =
  '根据目标词写一篇自然连贯的英语记忆故事，并给出完整中文译文。仅返回 JSON {"title":"标题","content":"英文正文","translation":"中文译文"}。目标词尽量采用指定中文义，难度、题材和语气遵从level，避免把词硬塞成清单。'

/**
 * What isn't a string becomes empty. The callers take that as missing: no content is an error, no
 * title falls back, and an empty translation is let through.
 */
const storyText = (value: unknown) => (typeof value === 'string' ? importedLines(value).trim() : '')

async function generateStory(request: Request, context: ToolContext): Promise<ToolResult> {
  const { save = true } = request
  // Trimming comes before the set, so “ apple” and “apple” count once. Case is kept apart: “Apple”
  // and “apple” are two words.
  const words = [...new Set(request.words.map(word => word.trim()).filter(Boolean))]
  if (words.length < 3 || words.length > 500) throw new AppError('故事需要 3–500 个单词或词组', { code: 'ASSISTANT_STORY_WORDS' })
  const title = request.title?.trim() ?? ''
  if (save && title.length > LONGEST_TITLE) throw new AppError(`文章标题最多 ${LONGEST_TITLE} 字符`, { code: 'INVALID_INPUT' })

  const articles: ToolResult[] = []
  // 130 words give the offsets 0, 60 and 120, so groups of 60, 60 and 10.
  for (let offset = 0; offset < words.length; offset += GROUP) {
    const group = words.slice(offset, offset + GROUP)
    // The offset tells the groups of one call apart. A change of GROUP would move the offsets, and
    // with them the ids under which earlier receipts are looked up.
    const operationId = await stableId(context.operationId, 'story', offset)
    const done = save && (await run(context, () => articlesOf(context).getOperation(operationId)))
    if (!done) {
      const story = await write({ ...request, words: group, title }, operationId, context)
      // Each story is stored before the next one is written, so a failure in the third group
      // leaves the first two with receipts to be found.
      articles.push(save ? await store(story, operationId, context) : { ...story, words: group })
    } else if (done.status === 'saved') articles.push(savedArticle(done))
  }
  const { length: count } = articles
  // There is at least one group, so nothing is left only when the receipt of each group says that
  // its article was deleted. Such a story isn't written again; if others remain, they are returned
  // without it.
  if (count === 0) throw goneSince()
  const summary = save ? `已生成并保存${count}篇记忆文章` : `已生成${count}篇记忆文章，未保存`
  return { articles, saved: save, count, links: articles.flatMap(({ links = [] }) => links), summary }
}

/**
 * The hints aren't cut to the group: each request carries all of them beside its own words. A
 * given title goes to the model too, and wins over the one in the answer.
 */
async function write({ words, level, meaningHints = [], title }: Request, operationId: string, context: ToolContext) {
  const input = { words, level: level || 'intermediate', meaningHints, ...(title && { title }) }
  const answer = await written(context, { kind: 'story', operationId, prompt: PROMPT, input })
  const content = storyText(answer.content)
  if (!content) throw unusable('故事正文不完整')
  return {
    title: title || storyText(answer.title).slice(0, LONGEST_TITLE) || '记忆文章',
    content,
    translation: storyText(answer.translation),
  }
}

/** Stores a story. A line in it that looks like a heading divides nothing: the story is paid for, and has to be storable. */
async function store({ title, content, translation }: Awaited<ReturnType<typeof write>>, operationId: string, context: ToolContext) {
  const parsed = { content, translation, chapters: [], sentencePairs: [], paragraphPairs: pairParagraphs(content, translation) }
  const { article, summary } = prepare({ title, content, translation, sourceName: 'AI记忆文章.txt' }, { parsed })
  const payloadHash = await sha256Hex(JSON.stringify(article))
  const options = { operationId, payloadHash, summary, assertCurrent: () => assertCurrent(context) }
  const stored = await run(context, () => importOnce(context.identity.userId!, article, options))
  await run(context, () => load(true))
  return savedArticle(resultOf(stored))
}

export const generateMemoryStory = tool({
  name: 'generate_memory_story',
  title: '生成记忆文章',
  description: '围绕指定词生成分级双语记忆文章并实际保存。用户给了标题就逐字传入title，未给就不传，由模型命名。',
  inputSchema,
  preserveOnEdit: () => true,
  stages: ['按指定词汇分组生成', '保存本机文章', '返回实际入口'],
  accountData: true,
  confirmation: false,
  work: generateStory,
})
