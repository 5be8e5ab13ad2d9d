/*
 * Brings in one article as a chain of steps: the text is taken from an attachment, read page by
 * page, or from pasted content, then stored, translated if wanted and read back. importOne runs
 * the steps through use, each under a key of its own, and hands the articleId of the import on to
 * the translation and the readback. attachmentText gives its text only when the pages add up to
 * the total they announce. Success is returned only after the stored article has been held against
 * the last receipt.
 */
import { AppError } from '../../../cloud/errors.ts'
import { boolean, enumeration, object, text, type ValueOf } from '../schema.ts'
import { type ToolResult, tool, unread } from '../tool.ts'
import { askUser, fixedWorkflow, unconfirmed, type Workflow } from '../workflow.ts'
import { extractMaterial, getArticle, importArticle } from './articles.ts'
import { sourceLength, translationLength } from './own-articles.ts'
import { translateArticle } from './translation.ts'

/** Imports a file or a text whole, and has it translated. */

const importSchema = object(
  {
    title: text(80),
    attachmentId: text(100),
    content: text(16_000_000),
    translation: text(16_000_000),
    sourceName: text(120),
    translate: boolean,
    direction: enumeration(['auto', 'en', 'zh']),
  },
  ['title'],
)

const PAGE = 60_000
const incomplete = (message: string) => new AppError(message, { code: 'MATERIAL_PAGE_INCOMPLETE' })

/** The whole text of an attachment. */
async function attachmentText({ use }: Workflow, attachmentId: string) {
  let content = ''
  let filename = ''
  // The total comes from the first page and stays for the whole loop, so a later page that reports
  // another one ends the reading. The loop has no condition: it is left by return or throw.
  for (let offset = 0, total: unknown; ; ) {
    const page = await use(`extract:${offset}`, extractMaterial, { attachmentId, offset, limit: PAGE })
    total ??= page.totalCharacters
    if (typeof page.content !== 'string' || page.offset !== offset || !Number.isInteger(total) || page.totalCharacters !== total) {
      throw incomplete('资料分页不完整，请重新读取文件')
    }
    content += page.content
    filename ||= String(page.filename ?? '')
    if (!page.hasMore) {
      // With a total of 130000, full pages start at 0, 60000 and 120000, and the joined text has
      // to come to exactly 130000. A last page that is short fails here.
      if (content.length !== total) throw incomplete('资料文字尚未完整读取')
      return { content, filename }
    }
    // An offset that stood still or went back would have the same text read again without end.
    const next = page.nextOffset
    if (!Number.isInteger(next) || (next as number) <= offset) throw incomplete('资料分页位置无效')
    offset = next as number
  }
}

async function importOne(workflow: Workflow, args: ValueOf<typeof importSchema>): Promise<ToolResult> {
  const { use } = workflow
  const { attachmentId, translation, translate = false, direction } = args
  // As the library keeps it.
  const title = args.title.trim()
  if (!title) askUser('请提供文章标题')
  if (attachmentId && args.content !== undefined) {
    throw new AppError('请选择附件或粘贴正文中的一种资料来源', { code: 'INVALID_ARGUMENTS' })
  }
  const { content = '', filename } = attachmentId ? await attachmentText(workflow, attachmentId) : { content: args.content, filename: '' }
  if (!content.trim()) askUser('请添加要导入的资料或粘贴文章正文')
  // A name from the caller goes before that of the file. Without either, the empty string becomes
  // undefined.
  const sourceName = (args.sourceName || filename).slice(0, 120) || undefined
  const imported = await use('import', importArticle, { title, content, translation, sourceName })
  const { articleId } = imported
  if (imported.saved !== true || !articleId) throw unconfirmed('文章导入尚未确认', 'WORKFLOW_IMPORT_UNCONFIRMED')
  // The latest receipt, from the translation if there was one: its revision is what the readback
  // has to show.
  let last = imported
  if (translate) {
    last = await use('translate', translateArticle, { articleId, scope: 'all', direction })
    if (last.saved !== true || last.articleId !== articleId) {
      throw unconfirmed('文章已导入，翻译尚未保存，请继续原任务', 'WORKFLOW_TRANSLATION_UNCONFIRMED')
    }
  }
  const article = await use('readback', getArticle, { articleId, limit: 1 })
  // A translation is required only where one was ordered. One that came with the arguments is just
  // reported, as translated.
  const complete = article.title === title && sourceLength(article) > 0 && (!translate || translationLength(article) > 0)
  if (!complete || (last.revision !== undefined && article.revision !== last.revision)) throw unread('文章保存回读不一致，请继续原任务')
  return {
    saved: true,
    verified: true,
    imported: true,
    translated: translationLength(article) > 0,
    articleId,
    revision: article.revision,
    summary: translate ? `已导入《${title}》并保存全文翻译` : `已导入《${title}》`,
    links: [{ label: title, route: 'article-detail', params: { articleId } }],
  }
}

export const importArticleWorkflow = tool({
  name: 'import_article_workflow',
  title: '导入文章',
  description:
    '一次完成资料导入及可选翻译：读取所选TXT/PDF/图片全部分页文字，或用content（同import_article），按原文章规则导入本机，可选全文翻译并保存、回读核对。重试沿原导入与翻译回执，不重复建文章或生成已完成片段。原文与译文只存当前设备。可completeAfterTools:true；文件路径不能代替本次attachmentId。',
  inputSchema: importSchema,
  preserveOnEdit: () => true,
  stages: ['读取完整附件或正文', '保存本机文章', '按需翻译', '核对保存结果'],
  accountData: true,
  confirmation: false,
  work: (args, context) => fixedWorkflow(context, 'import_article_workflow', args, workflow => importOne(workflow, args)),
})
