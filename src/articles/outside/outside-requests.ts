import { AppError } from '../../cloud/errors.ts'
import type { Loose } from '../../engine/loose.ts'
import { createExternalArticleService, type OperationResult, openExternalArticle } from './outside-tools.ts'

type Service = ReturnType<typeof createExternalArticleService>

/** One who asks from outside the page, and what is answered to them when it comes to nothing. */
export interface Caller {
  /** What they may ask for; everything when it isn't given. */
  methods?: readonly string[]
  /** Whether the request still counts. */
  isActive(): boolean
  unsupported: AppError
  /** No operation has that id. */
  missing: AppError
  /** It counted no longer before the article was shown. */
  expired: AppError
  /** Nor after the work was done: it may have taken effect. */
  unanswered: AppError
}

/** Everything that can be asked for. What an operation takes is checked by the service. */
const operations: Record<string, (service: Service, params: Loose, caller: Caller) => Promise<unknown>> = {
  'articles.list': (service, params) => service.list(params),
  'articles.get': (service, params) => service.get(params),
  'articles.preview': (service, params) => service.preview(params),
  'articles.import': (service, params) => service.import(params),
  'articles.previewUpdate': (service, params) => service.previewUpdate(params),
  'articles.update': (service, params) => service.update(params),
  'operations.get': earlier,
  async 'articles.open'(service, params, caller) {
    const operation = await earlier(service, params, caller)
    if (operation.status === 'deleted') throw new AppError('这篇文章已删除', { code: 'ARTICLE_DELETED' })
    if (!caller.isActive()) throw caller.expired
    await openExternalArticle(operation.articleId, caller.isActive)
    return operation
  },
}

async function earlier(service: Service, { operationId }: Loose, { missing }: Caller): Promise<OperationResult> {
  const operation = await service.getOperation(operationId)
  if (!operation) throw missing
  return operation
}

export async function runRequest(method: unknown, params: unknown, caller: Caller): Promise<unknown> {
  const known = typeof method === 'string' && (caller.methods ?? Object.keys(operations)).includes(method)
  if (!known || typeof params !== 'object' || params === null || Array.isArray(params)) throw caller.unsupported
  const result = await operations[method](createExternalArticleService(caller.isActive), params as Loose, caller)
  if (!caller.isActive()) throw caller.unanswered
  return result
}
