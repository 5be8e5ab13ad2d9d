import type { ArticleInput, Language, LocalArticle, Translatable } from '../../../articles/article.ts'
import { load } from '../../../articles/list.ts'
import { resultOf } from '../../../articles/outside/outside-tools.ts'
import { joinedChapters, textAt } from '../../../articles/reading/works.ts'
import * as store from '../../../articles/store.ts'
import { translateAlone } from '../../../articles/translation/translation.ts'
import {
  hasLineParagraphs,
  hasOwnTranslation,
  translationChunks,
  translationSource,
} from '../../../articles/translation/translation-text.ts'
import { sha256Hex } from '../../../core/files/digest.ts'
import { stableId } from '../keys.ts'
import { get, put, recordKey, remove } from '../records.ts'
import { enumeration, object, strings, text, type ValueOf } from '../schema.ts'
import { assertCurrent, question, run, type ToolContext, type ToolResult, tool } from '../tool.ts'
import { articlesOf, revisionConflict, savedArticle, unlessChanged, unusable, written } from './own-articles.ts'

/**
 * Has the model translate an article or some of its chapters, piece by piece. Each piece is kept on the device as soon as it is there, and
 * all of them are stored with the article at the end.
 */

const inputSchema = object(
  {
    articleId: text(100),
    /** All of it, or one chapter: by its id, title or number. */
    scope: text(40),
    chapterIds: strings,
    direction: enumeration(['auto', 'en', 'zh']),
  },
  ['articleId'],
)
type Request = ValueOf<typeof inputSchema>

/** A text that is to be translated. */
interface Section {
  /** Empty for an article without chapters. */
  chapterId: string
  source: string
  target: Language
}

const CHANGED = '文章或翻译方向已变化，请重新发出翻译指令'

/** The chapters that are meant; the empty id is an article without any. Null when that can't be told. */
function chosen({ chapters }: LocalArticle, { scope = '', chapterIds = [] }: Request): string[] | null {
  const all = ['', 'all', '全文'].includes(scope.trim())
  if (chapters.length === 0) return all && chapterIds.length === 0 ? [''] : null
  const isMeant = ({ id, title }: (typeof chapters)[number], i: number) =>
    chapterIds.length > 0 ? chapterIds.includes(id) : all || [id, title, String(i + 1)].includes(scope.trim())
  const ids = chapters.filter(isMeant).map(({ id }) => id)
  return ids.length > 0 && chapterIds.every(id => ids.includes(id)) ? ids : null
}

/** Is it written in this language already? Names and terms of the other one may stand in it. */
function isIn(text: string, language: Language): boolean {
  const count = (sign: RegExp) => text.match(sign)?.length ?? 0
  return count(/\p{Script=Han}/gu) > count(/[a-z]+/gi) === (language === 'zh')
}

interface Plan {
  article: LocalArticle
  sections: Section[]
}

/** What is to be translated; or what there is to say instead. */
async function planned(request: Request, context: ToolContext): Promise<Plan | ToolResult> {
  const articles = articlesOf(context)
  const { articleId } = await run(context, () => articles.get(request))
  const done = await run(context, () => articles.getOperation(context.operationId))
  if (done) return savedArticle(done, '已翻译')
  const article = await run(context, () => store.get(context.identity.userId!, articleId))
  if (!article) throw revisionConflict(CHANGED)
  const chapterIds = chosen(article, request)
  if (!chapterIds) {
    const options = article.chapters.map(({ id, title }) => ({ label: title, value: id }))
    return question('请选择实际章节或全文翻译。', options)
  }

  const { direction = 'auto' } = request
  const sections = chapterIds.flatMap((chapterId): Section[] => {
    const { source, target } = translationSource(textAt(article, chapterId)!)
    if (direction === 'auto') return [{ chapterId, source, target }]
    return isIn(source, direction) ? [] : [{ chapterId, source, target: direction }]
  })
  if (sections.length === 0) return question(direction === 'en' ? '原文已经是英文，要译成中文吗？' : '原文已经是中文，要译成英文吗？')
  return { article, sections }
}

const isPlan = (found: Plan | ToolResult): found is Plan => 'sections' in found

/** A translation that the learner has brought along is lost when the model's takes its place. */
async function translationSubject(request: Request, context: ToolContext): Promise<string | null> {
  const plan = await planned(request, context)
  if (!isPlan(plan)) return null
  const { article, sections } = plan
  const replaces = sections.some(({ chapterId }) => hasOwnTranslation(textAt(article, chapterId)!))
  return replaces ? `用 AI 译文替换“${article.title}”已有的译文` : null
}

export const translateArticle = tool({
  name: 'translate_article',
  title: '翻译文章',
  description: '翻译所选本机文章或章节并保存译文；chapterIds来自get_article章节目录，scope可all或章节ID/序号。保留未选章节和原文。',
  inputSchema,
  stages: ['确认文章和章节版本', '分段翻译并保留已完成段', '保存', '核对原文和译文'],
  accountData: true,
  confirmation: { subject: translationSubject, otherwise: '重新翻译文章' },
  work: unlessChanged(async (request, context) => {
    const plan = await planned(request, context)
    if (!isPlan(plan)) return plan
    const { article, sections } = plan
    return run(context, () => translateAlone(article.id, () => translate(article, sections, context)))
  }),
})

async function translate(article: LocalArticle, sections: readonly Section[], context: ToolContext): Promise<ToolResult> {
  const changes = new Map<string, Partial<Translatable>>()
  for (const section of sections) changes.set(section.chapterId, await translateSection(article, section, context))
  const saved = await save(article, sections, changes, context)
  for (const section of sections) await run(context, () => remove(progressKey(article, section, context)))
  await run(context, () => load(true))
  return { ...saved, verified: true, translatedChapterIds: sections.map(({ chapterId }) => chapterId).filter(Boolean) }
}

/** Stores the translations with the article as it is by now: a new name or a star that it was given meanwhile stays. */
async function save(before: LocalArticle, sections: readonly Section[], changes: Map<string, Partial<Translatable>>, context: ToolContext) {
  const owner = context.identity.userId!
  const { id } = before
  const article = await run(context, () => store.get(owner, id))
  const isSame = ({ chapterId, source }: Section) => {
    const text = article && textAt(article, chapterId)
    // A translation that the learner has typed meanwhile is nothing that they agreed to lose.
    return text && translationSource(text).source === source && text.translation === textAt(before, chapterId)!.translation
  }
  if (!article || !sections.every(isSame)) throw revisionConflict(CHANGED)
  const chapters = article.chapters.map(chapter => ({ ...chapter, ...changes.get(chapter.id) }))
  const translated: ArticleInput = { ...article, ...changes.get(''), chapters }
  if (chapters.length > 0) {
    translated.translation = joinedChapters(chapters, 'translation')
    if (sections.some(({ target }) => target === 'en')) translated.content = joinedChapters(chapters, 'content')
  }
  const payloadHash = await sha256Hex(JSON.stringify(translated))
  const { operationId } = context
  const options = { operationId, payloadHash, expectedRevision: article.revision ?? 0, assertCurrent: () => assertCurrent(context) }
  return savedArticle(resultOf(await run(context, () => store.updateOnce(owner, id, translated, options))), '已翻译')
}

// One section

/** What there is of a translation. Another call for the same text goes on with it. */
interface Progress extends Omit<Section, 'chapterId'> {
  operationId: string
  /** The translations of the pieces, as far as they have come. */
  results: string[]
}

const progressKey = ({ id }: LocalArticle, { chapterId }: Section, context: ToolContext) =>
  recordKey(context, 'translation', `${id}:${chapterId || 'article'}`)

async function progressOf(key: string, { source, target }: Section, context: ToolContext): Promise<Progress> {
  const { operationId } = context
  const known = await run(context, () => get<Progress>(key))
  if (known?.source === source && known.target === target) return known
  if (known?.operationId === operationId) {
    // The next attempt begins with the text as it is now.
    await run(context, () => remove(key))
    throw revisionConflict(CHANGED)
  }
  return { operationId, source, target, results: [] }
}

const PROMPT =
  '翻译所给文章片段。保留全部段落顺序、专有名词和数字，不概括、不删减；语言方向遵从direction。仅返回JSON {"translation":"当前片段的完整译文"}。'

async function translateSection(article: LocalArticle, section: Section, context: ToolContext): Promise<Partial<Translatable>> {
  const { source, target, chapterId } = section
  const pieces = translationChunks(source, target, { lineBreaks: hasLineParagraphs(article) })
  if (pieces.length === 0 || pieces.join('') !== source) throw unusable('文章分段不完整，请重新读取')
  const key = progressKey(article, section, context)
  const progress = await progressOf(key, section, context)
  const { results } = progress
  await run(context, () => put(key, progress))
  for (const [i, content] of pieces.entries()) {
    if (results[i]) continue
    const operationId = await stableId(progress.operationId, 'translate', article.id, chapterId, target, i, content)
    const input = { content, direction: target, partIndex: i + 1, partCount: pieces.length }
    const answer = await written(context, { kind: 'article_translation', operationId, prompt: PROMPT, input })
    const translation = typeof answer.translation === 'string' ? answer.translation.trim() : ''
    if (!translation) throw unusable('没有生成有效译文')
    results[i] = translation
    await run(context, () => put(key, progress))
  }

  // A paragraph that is longer than a piece stays one.
  const within = target === 'en' ? ' ' : ''
  const translated = results.map((text, i) => text + (/\n\s*$/.test(pieces[i]) ? '\n\n' : within)).join('')
  const caches = { sentencePairs: [], paragraphPairs: [], translationBatches: [], sentenceTranslations: {}, translationOperationId: '' }
  if (target === 'zh') return { ...caches, translation: translated.trim() }
  return { ...caches, content: translated.trim(), translation: source, sourceLanguage: 'en', translatedFromLanguage: 'zh' }
}
