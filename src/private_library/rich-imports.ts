import { cloud } from '../cloud/cloud.ts'
import { AppError } from '../cloud/errors.ts'
import * as wordbooks from '../cloud/wordbooks.ts'
import type { CompleteVocabularyDocument } from '../library/complete-document.ts'
import type { ImportWrite } from './records.ts'
import { isUnanswered, request } from './requests.ts'
import { change, type LibraryRun } from './store.ts'
import { isUuid } from './target.ts'

/** What saves a word book, or a revision of one, by its name in the outbox. */
export const importCalls = {
  createPersonalWordbook: wordbooks.createPersonalWordbook,
  createTeacherWordbook: wordbooks.createTeacherWordbook,
  publishPersonalWordbookRevision: wordbooks.publishPersonalWordbookRevision,
  publishTeacherWordbookRevision: wordbooks.publishTeacherWordbookRevision,
}

/** Sends a word book and then its document. What was done already isn't done again. */
export async function sendImport(run: LibraryRun, write: ImportWrite): Promise<void> {
  const result = write.result ?? (await saveBook(run, write))
  const path = `/v1/rich/${result.revision_id}`
  const body = { operation_id: write.id, document: write.document }
  const send = () => request<{ document: CompleteVocabularyDocument }>(run, path, { method: 'PUT', body })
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

async function saveBook(run: LibraryRun, write: ImportWrite) {
  await run.after(cloud.ensureSession(run.identity))
  const result = await importCalls[write.method](write.request, { sessionIdentity: run.identity })
  if (!isUuid(result?.revision_id)) {
    const error = 'INVALID_REVISION_RESULT'
    throw new AppError('词书修订保存结果无效', { code: error, status: 422, data: { error } })
  }
  await change(run, async changes => {
    if (await changes.entry(write)) changes.queue({ ...write, result })
  })
  return result
}
