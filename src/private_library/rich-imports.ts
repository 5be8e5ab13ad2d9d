import { cloud } from '../cloud/cloud.ts'
import { AppError } from '../cloud/errors.ts'
import type { CallOptions } from '../cloud/session.ts'
import type { SavedWordbook, WordbookRequest } from '../cloud/wordbooks.ts'
import * as wordbooks from '../cloud/wordbooks.ts'
import { isUuid } from '../engine/uuid.ts'
import type { CompleteVocabularyDocument } from '../library/import/complete-document.ts'
import type { ImportMethod, ImportWrite } from './records.ts'
import { isUnanswered, request } from './requests.ts'
import { type Changes, change, type LibraryRun } from './store.ts'

/** What saves a word book, or a revision of one, by its name in the outbox. */
export const importCalls = {
  createPersonalWordbook: wordbooks.createPersonalWordbook,
  createTeacherWordbook: wordbooks.createTeacherWordbook,
  publishPersonalWordbookRevision: wordbooks.publishPersonalWordbookRevision,
  publishTeacherWordbookRevision: wordbooks.publishTeacherWordbookRevision,
}

/** Saves a word book, or a revision of one. */
export async function saveWordbook(method: ImportMethod, request: WordbookRequest, options: CallOptions = {}): Promise<SavedWordbook> {
  try {
    return await importCalls[method](request, options)
  } catch (error) {
    const made = request.replaces && madeBefore(error)
    if (!made) throw error
    const revise = method.includes('Teacher') ? importCalls.publishTeacherWordbookRevision : importCalls.publishPersonalWordbookRevision
    const revision = { requestId: crypto.randomUUID(), wordbookId: made.wordbook_id, expectedRevisionId: made.revision_id }
    return revise({ ...request, ...revision }, options)
  }
}

/** The book that the request's id stands for already, when that is why it was refused. */
function madeBefore(error: unknown): Pick<SavedWordbook, 'wordbook_id' | 'revision_id'> | null {
  const { hint, details } = ((error as { data?: unknown }).data ?? {}) as { hint?: string; details?: string }
  return hint === 'OPERATION_CONFLICT' && details ? JSON.parse(details) : null
}

/** The write as it was read, and not another one that has taken its place since. */
export const stillWaits = async (changes: Changes, write: ImportWrite) => (await changes.entry(write))?.fingerprint === write.fingerprint

/** Sends a word book and then its document. What was done already isn't done again. */
export async function sendImport(run: LibraryRun, write: ImportWrite): Promise<void> {
  const result = write.result ?? (await saveBook(run, write))
  const path = `/v1/rich/${result.revision_id}`
  // A revision gets its document once.
  const body = { operation_id: result.revision_id, document: write.document }
  const send = () => request<{ document: CompleteVocabularyDocument }>(run, path, { method: 'PUT', body })
  const { document } = await send().catch(error => {
    if (!run.isCurrent() || !isUnanswered(error)) throw error
    return send()
  })
  await change(run, async changes => {
    if (!(await stillWaits(changes, write))) return
    changes.unqueue(write)
    changes.put(`rich:${result.revision_id}`, document)
    changes.put(`import-result:${write.id}`, { result, fingerprint: write.fingerprint })
  })
}

async function saveBook(run: LibraryRun, write: ImportWrite) {
  await run.after(cloud.ensureSession(run.identity))
  const result = await saveWordbook(write.method, write.request, { sessionIdentity: run.identity })
  if (!isUuid(result?.revision_id)) {
    const error = 'INVALID_REVISION_RESULT'
    throw new AppError('词书修订保存结果无效', { code: error, status: 422, data: { error } })
  }
  await change(run, async changes => {
    if (await stillWaits(changes, write)) changes.queue({ ...write, result })
  })
  return result
}
