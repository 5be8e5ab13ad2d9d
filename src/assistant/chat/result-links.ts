/*
 * Takes the user from a button to what it stands for. A wordbook is opened by the same tool that
 * the assistant uses, an article by its id, and any other known route just by going there, if the
 * role allows it. An article-detail link without an id is treated like such a plain route.
 */
import { openExternalArticle } from '../../articles/outside/outside-tools.ts'
import { AppError } from '../../cloud/errors.ts'
import { navigateTo } from '../../core/page/navigate.ts'
import { pinPage } from '../../core/pin.ts'
import { isRoute, roleCanOpenRoute } from '../../core/routes.ts'
import { currentIdentity, isIdentityCurrent } from '../conversations/in-memory.ts'
import { openWordbook } from '../tools/studying/practice.ts'
import type { ResultLink, ToolContext } from '../tools/tool.ts'

/** Opens what a button under the conversation leads to. */
export async function openResult({ route, params = {} }: ResultLink): Promise<void> {
  const identity = currentIdentity()
  if (!identity) throw new AppError('请先登录')
  // Both are pinned before anything is awaited: the first fails when the account changes, the
  // second when the user goes elsewhere.
  const [isCurrent, page] = [() => isIdentityCurrent(identity), pinPage()]
  const id = (name: string) => String(params[name] ?? '')
  if (route === 'user-wordbook') {
    const call = crypto.randomUUID()
    const context: ToolContext = {
      identity,
      isCurrent: page,
      operationId: call,
      callId: call,
      taskId: '',
      userTurn: 0,
      attachments: [],
      said: [],
      chat: [],
      signal: new AbortController().signal,
    }
    const revisionId = id('revisionId')
    // With params { id: 7 } this is { wordbookId: '7' }: an empty revisionId adds no field at all.
    const book = { wordbookId: id('wordbookId') || id('id'), ...(revisionId && { revisionId }) }
    await openWordbook.work(book, context).catch(error => {
      // The book is open by now, or the user has gone elsewhere and stays there.
      if (page()) throw error.code === 'WORDBOOK_READ_DENIED' ? new AppError('这本词书已删除') : error
    })
  } else if (route === 'article-detail' && id('articleId')) await openExternalArticle(id('articleId'), isCurrent)
  else if (isRoute(route) && roleCanOpenRoute(route)) navigateTo(route)
}
