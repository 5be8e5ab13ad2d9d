import { cloud } from '../cloud/cloud.ts'
import { AppError } from '../cloud/errors.ts'
import type { CallOptions } from '../cloud/session.ts'
import type { ImportResult, ImportWrite, VocabularyDocument } from './records.ts'
import { isUnanswered, request } from './requests.ts'
import { change, type LibraryRun } from './store.ts'
import { isUuid } from './target.ts'

/** What saves a full word book's own rows; each goes once for a request id. */
export type ImportMethod =
  'createPersonalWordbook' | 'createTeacherWordbook' | 'publishTeacherWordbookRevision' | 'publishPersonalWordbookRevision'
export type ImportCall = (request: Record<string, unknown>, options: CallOptions) => Promise<ImportResult>

/** The calls of the backend by their names in the outbox. */
export const importCalls: Partial<Record<string, ImportCall>> = {}

/** Sends a word book and then its document. What was done already isn't done again. */
export async function sendImport(run: LibraryRun, write: ImportWrite): Promise<void> {
  const result = write.result ?? (await saveBook(run, write))
  const path = `/v1/rich/${result.revision_id}`
  const send = () =>
    request<{ document: VocabularyDocument }>(run, path, { method: 'PUT', body: { operation_id: write.id, document: write.document } })
  const { document } = await send().catch(error => {
    if (!run.isCurrent() || !isUnanswered(error)) throw error
    return send()
  })
  await change(run, async changes => {
    if (!(await changes.entry(write))) return
    changes.unqueue(write)
    changes.put(`rich:${result.revision_id}`, document)
    changes.put(`import-result:${write.id}`, { result, fingerprint: write.fingerprint })
  })
}

async function saveBook(run: LibraryRun, write: ImportWrite): Promise<ImportResult> {
  const call = importCalls[write.method]
  if (!call) throw new AppError('词书保存服务暂不可用', { code: 'IMPORT_METHOD_UNAVAILABLE' })
  await run.after(cloud.ensureSession(run.identity))
  const result = await call(write.request, { sessionIdentity: run.identity })
  if (!isUuid(result?.revision_id)) throw new AppError('词书修订保存结果无效', { code: 'INVALID_REVISION_RESULT' })
  await change(run, async changes => {
    if (await changes.entry(write)) changes.queue({ ...write, result })
  })
  return result
}
