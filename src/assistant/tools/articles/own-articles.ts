import { createExternalArticleService, type OperationResult } from '../../../articles/outside/outside-tools.ts'
import { AppError } from '../../../cloud/errors.ts'
import { isRecord } from '../../../engine/loose.ts'
import { generate } from '../generate.ts'
import { question, type ToolContext, type ToolResult } from '../tool.ts'

/** What the assistant's work on articles has in common. */

/** The learner's own articles, for as long as the call is wanted. */
export const articlesOf = ({ isCurrent }: ToolContext) => createExternalArticleService(isCurrent)

export const unusable = (message: string) => new AppError(message, { code: 'ASSISTANT_GENERATION_INVALID' })

/** What the model has written, as the record that it was asked for. */
export async function written(context: ToolContext, request: Parameters<typeof generate>[1]) {
  const answer = await generate(context, request)
  if (!isRecord(answer)) throw unusable('生成内容格式不完整，请继续重试')
  return answer
}

export const goneSince = () => new AppError('文章保存后已被删除', { code: 'ARTICLE_NOT_FOUND' })

/** The result of a call that has stored an article, now or at an earlier attempt. */
export function savedArticle(receipt: OperationResult, done = '已保存'): ToolResult {
  if (receipt.status === 'deleted') throw goneSince()
  const { articleId, title } = receipt
  const route = 'article-detail'
  const links = [{ label: `查看文章《${title}》`, route, params: { articleId } }]
  return { ...receipt, saved: true, route, links, summary: `${done}《${title}》` }
}

const CONFLICT = 'ARTICLE_REVISION_CONFLICT'
export const revisionConflict = (message: string) => new AppError(message, { code: CONFLICT })

/** An article that isn't as the model has read it is left alone: the user says how it goes on. */
export const unlessChanged =
  <Args>(action: (args: Args, context: ToolContext) => Promise<ToolResult>) =>
  (args: Args, context: ToolContext): Promise<ToolResult> =>
    action(args, context).catch((error: AppError) => {
      if (error.code !== CONFLICT) throw error
      return { ok: false, error: { code: CONFLICT, message: error.message }, ...question('按这篇文章现在的内容继续吗？') }
    })

/** How long an article is, as reading it or listing it tells. */
const lengthOf = (article: ToolResult, ...names: string[]) =>
  Number(names.map(name => article[name]).find(value => value !== undefined) ?? 0)
export const sourceLength = (article: ToolResult) => lengthOf(article, 'contentCharacters', 'originalChars')
export const translationLength = (article: ToolResult) => lengthOf(article, 'translationCharacters', 'translatedChars')
