/*
 * Lists, reads, imports, changes and deletes the signed-in person's articles for the assistant,
 * and gives it the text of attached material. Work on the stores goes through `run` with the
 * context of the tool call. Long texts are handed out in pages by `pageOf`, whose `nextOffset` the
 * caller passes back as `offset` to go on. A deletion must name the revision it was decided on, so
 * an article has to be read first. Text taken from an attachment is kept on the attachment itself,
 * where later pages find it.
 */
import { read } from '../../articles/import/file.ts'
import type { ArticleText } from '../../articles/import/prepare.ts'
import { load } from '../../articles/list.ts'
import * as store from '../../articles/store.ts'
import { stopTranslation } from '../../articles/translation/translation.ts'
import { AppError } from '../../cloud/errors.ts'
import { recordUsage } from '../tasks/allowance.ts'
import { readPicture } from '../tasks/reply.ts'
import { type Attachment, run, type ToolContext, type ToolResult } from '../tools/tool.ts'
import { articlesOf, revisionConflict, savedArticle } from './own-articles.ts'

// Long texts by pages

interface Page {
  offset?: number
  limit?: number
}

/**
 * True when a cut at `at` would part the two halves of a surrogate pair. In `a😀` the emoji takes
 * units 1 and 2: a cut at 2 looks at both halves and is torn, a cut at 1 looks at `a` and the
 * first half and isn't.
 */
const isTorn = (text: string, at: number) => /^[\ud800-\udbff][\udc00-\udfff]/.test(text.slice(Math.max(0, at - 1), at + 1))

/** The same part of each text. No character is torn apart. */
function pageOf(texts: readonly string[], { offset = 0, limit = 16_000 }: Page, refusal: ConstructorParameters<typeof AppError>) {
  // The longest text sets the range, and a shorter one gives an empty page past its end. With
  // 20,000 and 5,000 characters, offset 16,000 gives the last 4,000 of the first and nothing of
  // the second.
  const totalCharacters = Math.max(...texts.map(({ length }) => length))
  // An offset equal to the total is accepted and gives an empty page, so an empty text can be read
  // from 0.
  if (offset > totalCharacters) throw new AppError(...refusal)
  const isBetween = (at: number) => texts.some(text => isTorn(text, at))
  let start = offset
  let end = Math.min(offset + limit, totalCharacters)
  // The start moves back and the end forward, so a page may be slightly longer than `limit`. These
  // are loops because a step that suits one text may land inside a pair of the other. The moved
  // end becomes `nextOffset`, so the next page joins on without gap or overlap.
  while (isBetween(start)) start -= 1
  while (isBetween(end)) end += 1
  const hasMore = end < totalCharacters
  const place = { offset: start, totalCharacters, hasMore, ...(hasMore && { nextOffset: end }) }
  return { pages: texts.map(text => text.slice(start, end)), place }
}

// Articles

export async function listArticles(
  { query = '', offset = 0, limit = 20 }: Page & { query?: string },
  context: ToolContext,
): Promise<ToolResult> {
  const wanted = query.trim().toLocaleLowerCase()
  if (!wanted) return run(context, () => articlesOf(context).list({ offset, limit }))
  const articles = await run(context, () => store.list(context.identity.userId!))
  // The line breaks keep the end of a title and the start of the content from matching together as
  // one word.
  const found = articles.filter(({ title, content, translation }) =>
    [title, content, translation].join('\n').toLocaleLowerCase().includes(wanted),
  )
  const items = found.slice(offset, offset + limit).map(({ id, title, revision, content, translation }) => ({
    articleId: id,
    title,
    revision: revision ?? 0,
    originalChars: content.length,
    translatedChars: translation.length,
  }))
  // `total` counts the matches before paging, so the caller can tell whether more follow.
  return { items, total: found.length, offset, limit }
}

export async function getArticle({ articleId, ...wanted }: Page & { articleId: string }, context: ToolContext): Promise<ToolResult> {
  const { content, translation, ...article } = await run(context, () => articlesOf(context).get({ articleId }))
  // The chapters come from the article stored on the device. When there is none, the list of
  // chapters is empty and the article is still returned.
  const stored = await run(context, () => store.get(context.identity.userId!, article.articleId))
  const { pages, place } = pageOf([content, translation], wanted, ['文章读取范围无效', { code: 'ASSISTANT_ARTICLE_PAGE_INVALID' }])
  const chapters = (stored?.chapters ?? []).map(({ id, title, content, translation }, i) => ({
    id,
    title,
    index: i + 1,
    originalChars: content.length,
    translatedChars: translation.length,
  }))
  // `totalCharacters` is the length of the longer text, so both lengths are given: they show which
  // of the two has run out.
  const lengths = { contentCharacters: content.length, translationCharacters: translation.length }
  return { ...article, chapters, content: pages[0], translation: pages[1], ...place, ...lengths }
}

type Text = Pick<ArticleText, 'title' | 'content' | 'translation'>

export async function importArticle(
  { sourceName = '', ...text }: Text & { sourceName?: string },
  context: ToolContext,
): Promise<ToolResult> {
  const name = sourceName.trim() || 'assistant-article.txt'
  // A name without the ending is cut to 116 characters, which makes 120 with `.txt`. `notes.pdf`
  // becomes `notes.pdf.txt`.
  const file = /\.txt$/i.test(name) ? name : `${name.slice(0, 116)}.txt`
  const { operationId } = context
  return savedArticle(await run(context, () => articlesOf(context).import({ ...text, sourceName: file, operationId })))
}

interface Change extends Text {
  articleId: string
  expectedRevision: number
}

export async function updateArticle(change: Change, context: ToolContext): Promise<ToolResult> {
  const articles = articlesOf(context)
  const present = await run(context, () => articles.get(change))
  const { operationId } = context
  // Fields missing from the change keep their present value, since the article just read is spread
  // first. The change also goes along by itself, with the revision it expects.
  return savedArticle(await run(context, () => articles.update({ ...present, ...change, operationId }, change)), '已修改')
}

export async function deleteArticle({ articleId, expectedRevision }: Partial<Change>, context: ToolContext): Promise<ToolResult> {
  const { revision, title, articleId: id } = await run(context, () => articlesOf(context).get({ articleId }))
  // This comes before anything is stopped or removed. A missing revision is refused like a wrong
  // one: if 3 is expected and the article is at 4, it stays.
  if (expectedRevision !== revision) throw revisionConflict('请先读取文章的当前版本')
  // Stopped before the removal: a running translation finds its signal aborted at its next save
  // and doesn't write to the deleted article.
  stopTranslation(id)
  await run(context, () => store.remove(context.identity.userId!, id))
  await run(context, () => load(true))
  return { deleted: true, articleId: id, summary: `已删除《${title}》` }
}

// Material

/** The text of a file or a picture, read once for the conversation. */
async function textOf(attachment: Attachment, context: ToolContext): Promise<string> {
  const { content, file, name, type, kind, dataUrl } = attachment
  if (content?.trim()) return content
  if (kind === 'image' && dataUrl) {
    const { text, usage, quota, operationId } = await run(context, () => readPicture(attachment, context))
    recordUsage(usage, quota, { taskId: context.taskId, operationId })
    // Kept only after a successful reading, so a failure leaves the picture to be read again on
    // the next request.
    attachment.content = text
  } else if (file) {
    attachment.content = (await run(context, () => read(new File([file], name, { type })))).text
  } else throw new AppError('请添加已能提取文字的 TXT、PDF 或图片资料', { code: 'MATERIAL_UNREADABLE' })
  return attachment.content
}

interface MaterialRequest extends Page {
  attachmentId?: string
  content?: string
  filename?: string
}

export async function extractMaterial(
  { attachmentId, content: given = '', filename = '', ...wanted }: MaterialRequest,
  context: ToolContext,
) {
  // Text given directly wins over an attachment id. The id is then ignored, and is left out of the
  // answer too.
  const attachment = given.trim() ? undefined : context.attachments.find(({ id }) => id === attachmentId)
  if (!given.trim() && !attachment) throw new AppError('请先添加需要处理的文件', { code: 'ASSISTANT_ATTACHMENT_MISSING' })
  const text = attachment ? await textOf(attachment, context) : given
  const { pages, place } = pageOf([text], wanted, ['材料读取范围无效', { code: 'ASSISTANT_MATERIAL_PAGE_INVALID' }])
  return { ...(attachment && { attachmentId }), filename: attachment?.name ?? filename, content: pages[0], ...place }
}
