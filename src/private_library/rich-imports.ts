/*
 * Takes one waiting import to the service in two steps: it makes the book, then puts the document
 * under the revision that came back. The result of the first step is stored with the write, so a
 * later attempt resumes at the second. At the end one transaction replaces the write with the
 * document and a receipt.
 */
import { cloud } from '../cloud/cloud.ts'
import { AppError } from '../cloud/errors.ts'
import { saveWordbook } from '../cloud/save-wordbook.ts'
import type { CompleteVocabularyDocument } from '../engine/complete-vocabulary.ts'
import { isUuid } from '../engine/uuid.ts'
import type { ImportWrite } from './records.ts'
import { isUnanswered, request } from './requests.ts'
import { type Changes, changeRecords, type LibraryRun } from './store.ts'

/** The write as it was read, and not another one that has taken its place since. */
export const stillWaits = async (changes: Changes, write: ImportWrite) => (await changes.entry(write))?.fingerprint === write.fingerprint

/** Sends a word book and then its document. What was done already isn't done again. */
export async function sendImport(run: LibraryRun, write: ImportWrite): Promise<void> {
  const result = write.result ?? (await saveBook(run, write))
  const path = `/v1/rich/${result.revision_id}`
  // A revision gets its document once.
  const body = { operation_id: result.revision_id, document: write.document }
  const send = () => request<{ document: CompleteVocabularyDocument }>(run, path, { method: 'PUT', body })
  // Only a missing answer or a 5xx is tried again, and once; a 403, say, is thrown at once. Both
  // attempts carry the same operation id.
  const { document } = await send().catch(error => {
    if (!run.isCurrent() || !isUnanswered(error)) throw error
    return send()
  })
  await changeRecords(run, async changes => {
    // A newer draft under the same id shares this key, so unqueuing without the check would drop
    // it unsent.
    if (!(await stillWaits(changes, write))) return
    changes.unqueue(write)
    changes.put(`rich:${result.revision_id}`, document)
    changes.put(`import-result:${write.id}`, { result, fingerprint: write.fingerprint })
  })
}

async function saveBook(run: LibraryRun, write: ImportWrite) {
  await run.after(cloud.ensureSession(run.identity))
  const result = await saveWordbook(write.method, write.request, { sessionIdentity: run.identity })
  // Status 422 makes `isUnanswered` false, so this counts as a refusal and not as a lost
  // connection.
  if (!isUuid(result?.revision_id)) {
    const error = 'INVALID_REVISION_RESULT'
    throw new AppError('词书修订保存结果无效', { code: error, status: 422, data: { error } })
  }
  await changeRecords(run, async changes => {
    if (await stillWaits(changes, write)) changes.queue({ ...write, result })
  })
  return result
}
