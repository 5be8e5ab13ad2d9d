/*
 * Offers the assistant's tools for listing, reading, saving, changing and deleting articles, and
 * for reading the material attached to a conversation. Long texts leave in pages that never split
 * a surrogate pair. In the other direction the model may abridge a text it writes, and it is made
 * whole from the chat or the stored article before it is saved. Changing and deleting need the
 * revision that was last read, and an update first looks up its operation, so that a repeat isn't
 * worked out against the text it has already changed. The text extracted from an attachment is
 * kept on the attachment itself, and later pages are cut from it.
 */
import { read } from '../../../articles/import/file.ts'
import { load } from '../../../articles/list.ts'
import * as store from '../../../articles/store.ts'
import { stopTranslation } from '../../../articles/translation/translation.ts'
import { AppError } from '../../../cloud/errors.ts'
import { recordUsage } from '../../tasks/allowance.ts'
import { readPicture } from '../../tasks/reply.ts'
import { integer, object, text } from '../schema.ts'
import { type Attachment, run, type ToolContext, type ToolResult, tool } from '../tool.ts'
import { wholeText } from '../whole-text.ts'
import { articlesOf, revisionConflict, savedArticle, unlessChanged } from './own-articles.ts'

const id = text(100)
/** A whole book. */
const LONGEST = 16_000_000
const longText = text(LONGEST)
const revision = integer(0, Number.MAX_SAFE_INTEGER)

// Long texts by pages

const page = { offset: integer(0, LONGEST), limit: integer(1, 60_000) }

/**
 * True when the position lies between the two halves of a surrogate pair. At 0 the slice is a
 * single unit, so the start of a text is never torn.
 */
const isTorn = (text: string, at: number) => /^[\ud800-\udbff][\udc00-\udfff]/.test(text.slice(Math.max(0, at - 1), at + 1))

/** The same part of each text. No character is torn apart. */
function pageOf(
  texts: readonly string[],
  { offset = 0, limit = 16_000 }: { offset?: number; limit?: number },
  refusal: ConstructorParameters<typeof AppError>,
) {
  // The longest text sets the total. A shorter one just yields an empty string once the offset is
  // past its end.
  const totalCharacters = Math.max(...texts.map(({ length }) => length))
  // An offset equal to the total is allowed and gives an empty page with hasMore false.
  if (offset > totalCharacters) throw new AppError(...refusal)
  const isBetween = (at: number) => texts.some(text => isTorn(text, at))
  let start = offset
  let end = Math.min(offset + limit, totalCharacters)
  // Loops, because a step that suits one text may land inside a character of another. The start
  // only moves back and the end only forward, so a page may be slightly longer than its limit but
  // skips nothing.
  while (isBetween(start)) start -= 1
  while (isBetween(end)) end += 1
  const hasMore = end < totalCharacters
  // nextOffset is the adjusted end, so the next page starts exactly where this one stops.
  const place = { offset: start, totalCharacters, hasMore, ...(hasMore && { nextOffset: end }) }
  return { pages: texts.map(text => text.slice(start, end)), place }
}

// Articles

export const listArticles = tool({
  name: 'list_articles',
  title: '查询文章',
  reads: true,
  description: '读取当前设备的文章目录。',
  inputSchema: object({ query: text(200), offset: integer(0, 100_000), limit: integer(1, 100) }),
  async work({ query = '', offset = 0, limit = 20 }, context): Promise<ToolResult> {
    const wanted = query.trim().toLocaleLowerCase()
    // A blank query takes the plain listing. Any other loads the articles with their texts,
    // because the search goes through title, original and translation.
    if (!wanted) return run(context, () => articlesOf(context).list({ offset, limit }))
    const articles = await run(context, () => store.list(context.identity.userId!))
    const found = articles.filter(({ title, content, translation }) =>
      [title, content, translation].join('\n').toLocaleLowerCase().includes(wanted),
    )
    // Cut after the search, so total counts all the matches and not just those on this page.
    const items = found.slice(offset, offset + limit).map(({ id, title, revision, content, translation }) => ({
      articleId: id,
      title,
      revision: revision ?? 0,
      originalChars: content.length,
      translatedChars: translation.length,
    }))
    return { items, total: found.length, offset, limit }
  },
})

export const getArticle = tool({
  name: 'get_article',
  title: '读取文章',
  reads: true,
  description:
    '分页读取当前设备账号内的文章原文、译文和版本，默认16000字符；按nextOffset继续，totalCharacters/hasMore说明是否还有正文，不能把片段当全文。',
  inputSchema: object({ articleId: id, ...page }, ['articleId']),
  async work({ articleId, ...wanted }, context): Promise<ToolResult> {
    const { content, translation, ...article } = await run(context, () => articlesOf(context).get({ articleId }))
    // The chapters are taken from the stored article, and if none is found there the list is
    // empty.
    const stored = await run(context, () => store.get(context.identity.userId!, article.articleId))
    // Both texts are cut at the same offsets. With 20000 characters of original and 9000 of
    // translation, the default first page holds 16000 and all 9000, and the page at 16000 holds
    // 4000 and an empty translation.
    const { pages, place } = pageOf([content, translation], wanted, ['文章读取范围无效', { code: 'ASSISTANT_ARTICLE_PAGE_INVALID' }])
    const chapters = (stored?.chapters ?? []).map(({ id, title, content, translation }, i) => ({
      id,
      title,
      index: i + 1,
      originalChars: content.length,
      translatedChars: translation.length,
    }))
    // Given apart, since totalCharacters is only the longer of the two.
    const lengths = { contentCharacters: content.length, translationCharacters: translation.length }
    return { ...article, chapters, content: pages[0], translation: pages[1], ...place, ...lengths }
  },
})

export const importArticle = tool({
  name: 'import_article',
  title: '保存文章',
  description:
    '将整理或生成的文章实际保存到本机文章库，原文与译文不上传云存储。正文、译文自己带省略号时，末尾加【全文完整】。对话里已有的，只写开头和结尾各一整句原话，中间写【照抄】，软件取全文。',
  inputSchema: object({ title: text(120), content: longText, translation: longText, sourceName: text(120) }, ['title', 'content']),
  preserveOnEdit: () => true,
  accountData: true,
  confirmation: false,
  async work({ title, content, translation, sourceName = '' }, context): Promise<ToolResult> {
    const name = sourceName.trim() || 'assistant-article.txt'
    // Cut to 116 so that with the ending it stays within the 120 characters that the schema allows
    // for a name.
    const file = /\.txt$/i.test(name) ? name : `${name.slice(0, 116)}.txt`
    const { operationId } = context
    const whole = (text: string) => wholeText(text, context.chat)
    // A missing or empty translation is passed on as it is and not completed from the chat.
    const article = { title, content: whole(content), translation: translation && whole(translation), sourceName: file }
    return savedArticle(await run(context, () => articlesOf(context).import({ ...article, operationId })))
  },
})

/**
 * Uses the reading tool's work directly and asks for one character of text, as only the title is
 * wanted.
 */
const titleOf = async (articleId: string, context: ToolContext) => String((await getArticle.work({ articleId, limit: 1 }, context)).title)

/** A whole book would lie between the question and its answer. */
const MOST_SHOWN = 400

/** What the user is asked to agree to: of a long text the part that begins with the first line that is new, or within it if that is long. */
function changedPart(text: string, before: string): string {
  // Short texts are shown entire. An empty one gets a visible word, so the user sees that the text
  // would be cleared.
  if (text.length <= MOST_SHOWN) return text || '（空）'
  let same = 0
  // Stops at the first unit that differs, or at the end of the new text if it merely lost its
  // tail.
  while (same < text.length && text[same] === before[same]) same += 1
  // Starts at the beginning of the changed line, but at most 100 characters before the change.
  // With the first difference at 600, a line starting at 580 is shown from 580, and one starting
  // at 200 from 500.
  const start = Math.max(text.lastIndexOf('\n', same - 1) + 1, same - MOST_SHOWN / 4)
  const end = start + MOST_SHOWN
  return `${start > 0 ? '……' : ''}${text.slice(start, end)}${end < text.length ? '…' : ''}（共 ${text.length} 字）`
}

/**
 * A missing field means no change, while an empty string can mean that the text is to be cleared.
 */
interface ArticleTexts {
  title?: string
  content?: string
  translation?: string
}

/** What is to change. Some models fill every field in: an empty one beside others says nothing, and would take a translation away. */
function told<Change extends ArticleTexts>({ title, content, translation, ...article }: Change) {
  const given = Object.entries({ title, content, translation }).filter(([, text]) => text !== undefined)
  // With a title of "Foxes" and two empty texts, only the title is left. An empty translation sent
  // alone has nothing filled beside it, so it stays and clears the translation.
  const filled = given.filter(([, text]) => text?.trim())
  return { ...article, ...(Object.fromEntries(filled.length > 0 ? filled : given) as ArticleTexts) }
}

/**
 * Empty for a mere change of title, which is how the confirmation below knows that no text is at
 * stake.
 */
function textsOf(change: ArticleTexts) {
  const { content, translation } = told(change)
  return [content, translation].filter(text => text !== undefined)
}

/** The new texts, whole, and those whose place they take. */
async function newTexts(change: ArticleTexts & { articleId: string }, context: ToolContext) {
  const { articleId, content, translation } = told(change)
  // The call goes straight to work, because the input schema would allow no more than 60000
  // characters, and a part of the stored text would not do for comparing or completing.
  const { title, ...article } = await getArticle.work({ articleId, limit: LONGEST }, context)
  const texts = Object.entries({ content, translation }).flatMap(([part, given]) => {
    if (given === undefined) return []
    const before = String(article[part] ?? '')
    // A first translation has been shown in the chat, as a new article has.
    const text = wholeText(given, before ? [before] : context.chat)
    // The abridged text was completed to exactly what is stored, so the model's change got lost in
    // the part it left out. It is told so and can try again. A full text that equals the stored
    // one passes.
    if (text !== given && text === before) {
      throw new AppError('和原文一样，没有修改', { code: 'INVALID_ARGUMENTS', recoverable: true })
    }
    return [{ part, text, before }]
  })
  return { title: String(title), texts }
}

export const updateArticle = tool({
  name: 'update_article',
  title: '修改文章',
  description:
    '编辑本机文章，expectedRevision须取自get_article，不能覆盖版本冲突。译文不会随正文改变，需要时一起给。正文、译文给修改后的全文，自己带省略号时末尾加【全文完整】；不变的长段落只写开头和结尾各一整句原话，中间写【照抄】。',
  inputSchema: object({ articleId: id, expectedRevision: revision, title: text(120), content: longText, translation: longText }, [
    'articleId',
    'expectedRevision',
  ]),
  accountData: true,
  // What stood there is lost.
  confirmation: {
    // A new title alone is saved without asking. New original or translated text has to be agreed
    // to.
    when: change => textsOf(change).length > 0,
    texts: change => textsOf(change),
    async subject(change, context) {
      // Shows the completed texts, the same way the work below builds them, and not the abridged
      // ones the model sent.
      const { title, texts } = await newTexts(change, context)
      const news = texts.map(({ part, text, before }) => {
        // Both lengths are named when a text shrinks, as the excerpt alone would not show how much
        // goes missing.
        const shorter = text.length < before.length ? `\n（原有 ${before.length} 字，现在 ${text.length} 字）` : ''
        return `${part === 'content' ? '正文' : '译文'}改为：${changedPart(text, before)}${shorter}`
      })
      return `《${title}》的${news.join('\n')}`
    },
    otherwise: '修改文章',
  },
  work: unlessChanged(async (change, context) => {
    const articles = articlesOf(context)
    const present = await run(context, () => articles.get(change))
    const { operationId } = context
    // On a repeat the article already holds the new text, so completing the abridged one again
    // would fail as no change. With the operation found, no texts are worked out.
    const done = await run(context, () => articles.getOperation(operationId))
    const { texts } = done ? { texts: [] } : await newTexts(change, context)
    const whole = Object.fromEntries(texts.map(({ part, text }) => [part, text]))
    // Later spreads win: the present article is the base, then what was told, then the completed
    // texts in place of the abridged ones. The change goes along a second time because it carries
    // the expected revision.
    return savedArticle(await run(context, () => articles.update({ ...present, ...told(change), ...whole, operationId }, change)), '已修改')
  }),
})

export const deleteArticle = tool({
  name: 'delete_article',
  title: '删除文章',
  description: '删除当前设备文章，沿用原确认。',
  // Without it the article stays: the model reads it before the user is asked.
  inputSchema: object({ articleId: id, expectedRevision: revision }, ['articleId', 'expectedRevision']),
  accountData: true,
  confirmation: {
    subject: ({ articleId }, context) => titleOf(articleId, context),
    otherwise: '所选文章',
    loses: '删除文章',
  },
  work: unlessChanged(async ({ articleId, expectedRevision }, context) => {
    const { revision, title, articleId: id } = await run(context, () => articlesOf(context).get({ articleId }))
    // Must match exactly, so an article changed since it was read is not deleted on the strength
    // of its older text.
    if (expectedRevision !== revision) throw revisionConflict('请先读取文章的当前版本')
    // Stopped before the removal, so that no translation goes on for an article that is gone.
    stopTranslation(id)
    await run(context, () => store.remove(context.identity.userId!, id))
    // Comes after the removal, so that what is loaded no longer includes the article.
    await run(context, () => load(true))
    return { deleted: true, articleId: id, summary: `已删除《${title}》` }
  }),
})

// Material

/** The text of a file or a picture, read once for the conversation. */
async function readWhole(attachment: Attachment, context: ToolContext): Promise<string> {
  const { content, file, name, type, kind, dataUrl } = attachment
  // Text that came with the attachment or was extracted earlier is used first, so later pages cost
  // neither a model call nor another parse.
  if (content?.trim()) return content
  if (kind === 'image' && dataUrl) {
    const { text, usage, quota, operationId } = await run(context, () => readPicture(attachment, context))
    // Recorded only here, where a picture was really read by the model. Text already kept returns
    // before this.
    recordUsage(usage, quota, { taskId: context.taskId, operationId })
    // Written onto the shared attachment object, so a later call finds it even in another context.
    attachment.content = text
  } else if (file) {
    attachment.content = (await run(context, () => read(new File([file], name, { type })))).text
  } else throw new AppError('请添加已能提取文字的 TXT、PDF 或图片资料', { code: 'MATERIAL_UNREADABLE' })
  return attachment.content
}

export const extractMaterial = tool({
  name: 'extract_material',
  title: '读取材料',
  reads: true,
  description:
    '分页读取本次上传的TXT/PDF/图片实际文字，默认每次16000字符，按nextOffset继续直至hasMore=false；返回总长，不能静默省略后文，不能读取任意设备路径。',
  inputSchema: object({ attachmentId: id, content: longText, filename: text(), ...page }),
  async work({ attachmentId, content: given = '', filename = '', ...wanted }, context): Promise<ToolResult> {
    const { attachments } = context
    // With a single attachment no id is needed. With several the empty string is meant to match
    // none, which leads to the error below.
    const meant = attachmentId ?? (attachments.length === 1 ? attachments[0].id : '')
    // Text passed in directly takes precedence, and the attachments are then not looked at, even
    // if an id is given too.
    const attachment = given.trim() ? undefined : attachments.find(({ id }) => id === meant)
    if (!given.trim() && !attachment) {
      if (!attachments.length) throw new AppError('请先添加需要处理的文件', { code: 'ASSISTANT_ATTACHMENT_MISSING' })
      // Ids and names are listed together, so that the model can choose from the message without
      // another call.
      const known = attachments.map(({ id, name }) => `${id}（${name}）`).join('、')
      throw new AppError(`请给出attachmentId：${known}`, { code: 'INVALID_ARGUMENTS', recoverable: true })
    }
    const text = attachment ? await readWhole(attachment, context) : given
    const { pages, place } = pageOf([text], wanted, ['材料读取范围无效', { code: 'ASSISTANT_MATERIAL_PAGE_INVALID' }])
    // The attachment's own name wins over the one given, which serves only for text passed in
    // directly.
    return { ...(attachment && { attachmentId: attachment.id }), filename: attachment?.name ?? filename, content: pages[0], ...place }
  },
})
