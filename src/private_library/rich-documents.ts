import { AppError } from '../cloud/errors.ts'
import type { SaveMethod } from '../cloud/save-wordbook.ts'
import { normalizeUserWordbookRequest, type SavedWordbook, type WordbookRequest } from '../cloud/wordbooks.ts'
import { sha256Hex } from '../core/files/digest.ts'
import type { CompleteVocabularyDocument } from '../engine/complete-vocabulary.ts'
import { COMPLETE_VOCABULARY_SCHEMA } from '../engine/items.ts'
import { isUuid } from '../engine/uuid.ts'
import { flush } from './outbox.ts'
import type { ImportWrite } from './records.ts'
import { configured, isUnanswered, request } from './requests.ts'
import { changeRecords, type LibraryRun, onLibraryReset, ready, recordsOf, removeRecords, stored, storedWrites } from './store.ts'

/** The documents of full word books: everything that the book's maker wrote about its words. Each belongs to one revision of the book. */

const MOST_ENTRIES = 1000
const LARGEST = 8 * 1024 * 1024

const invalidId = (message: string) => new AppError(message, { code: 'INVALID_ID', status: 400 })
const deleted = () => new AppError('词书已删除', { code: 'NOT_FOUND', status: 404 })

/** Revisions that are gone: what is still on its way to the device isn't kept. */
const deletedRevisions = new Set<string>()
/** Rises when the device's documents are dropped: what was read before isn't kept either. */
let generation = 0
onLibraryReset(() => {
  deletedRevisions.clear()
  generation += 1
})

function checkRevision(revision: string) {
  if (!isUuid(revision)) throw invalidId('词书修订标识无效')
}

// Saving a book with its document

/**
 * Saves a word book, or a new revision of one, together with its document. The same request never makes two. One that `replaces` takes
 * the place of an earlier one under its id that still waits.
 */
export async function saveRichWordbook(
  method: SaveMethod,
  request: WordbookRequest,
  document: CompleteVocabularyDocument,
): Promise<SavedWordbook> {
  const run = await ready()
  if (!configured()) throw new AppError('私人词库云同步尚未配置', { code: 'SERVICE_UNAVAILABLE', status: 503 })
  const { length } = document?.schema === COMPLETE_VOCABULARY_SCHEMA && Array.isArray(document.entries) ? document.entries : []
  if (length < 1 || length > MOST_ENTRIES) throw new AppError('完整词汇文件格式无效', { code: 'INVALID_DOCUMENT', status: 400 })
  // What can never be saved doesn't get into the outbox.
  normalizeUserWordbookRequest(request)
  if (method === 'publishPersonalWordbookRevision' && !(request.wordbookId && request.expectedRevisionId)) {
    throw new AppError('请先读取当前个人词书版本', { status: 400 })
  }
  const id = request.requestId
  if (!isUuid(id)) throw invalidId('导入请求标识无效')
  const bytes = new TextEncoder().encode(JSON.stringify({ document, operation_id: id })).length
  if (bytes > LARGEST) throw new AppError('词汇内容超过大小限制', { code: 'PAYLOAD_TOO_LARGE', status: 413 })

  const fingerprint = await run.after(fingerprintOf({ method, request, document }))
  const key = `${run.owner}|rich-import:${id}`
  const write: ImportWrite = {
    key,
    id,
    owner: run.owner,
    kind: 'rich_import',
    method,
    request,
    document,
    fingerprint,
    createdAt: Date.now(),
  }
  const done = await changeRecords(run, async changes => {
    const receipt = (await changes.record(`import-result:${id}`))?.data
    const known = receipt ?? (await changes.entry(write))
    const same = known?.fingerprint === fingerprint
    if (known && !same && !request.replaces) {
      throw new AppError('请求标识已用于不同词书', { code: 'OPERATION_CONFLICT', status: 409 })
    }
    if (!same) changes.queue(write)
    return same ? receipt?.result : undefined
  })
  if (done) return done
  const { refused } = await flush()
  const receipt = await stored(run, `import-result:${id}`)
  if (receipt?.data.fingerprint === fingerprint) return receipt.data.result
  throw refused.get(id) ?? new AppError('完整词书仍在等待同步', { code: 'IMPORT_PENDING' })
}

const fingerprintOf = (content: object) => sha256Hex(JSON.stringify(content))

// Reading

/** The document of a book that is still on its way. */
async function waitingDocument(run: LibraryRun, revision: string): Promise<CompleteVocabularyDocument | null> {
  const found = (await storedWrites(run)).find(entry => entry.kind && entry.result?.revision_id === revision)
  return found?.kind ? found.document : null
}

/** A revision's document as the service has it; offline, as the device has it. Null when there is none. */
export async function getRichRevision(revision: string): Promise<CompleteVocabularyDocument | null> {
  const run = await ready()
  checkRevision(revision)
  const begun = generation
  const read = () => request<{ document: CompleteVocabularyDocument | null }>(run, `/v1/rich/${revision}`)
  try {
    let { document } = await read()
    if (!document) {
      const waiting = await waitingDocument(run, revision)
      if (!waiting) return null
      await flush().catch(() => run.assertCurrent())
      ;({ document } = await read())
      if (!document) return waiting
    }
    if (deletedRevisions.has(revision.toLowerCase())) throw deleted()
    if (generation === begun) await changeRecords(run, async changes => changes.put(`rich:${revision}`, document))
    return document
  } catch (error) {
    if (!run.isCurrent() || !isUnanswered(error)) throw error
    const here = await getCachedRichRevision(revision)
    if (!here) throw error
    return here
  }
}

/** A revision's document as the device has it, also while it is on its way to the service. */
export async function getCachedRichRevision(revision: string): Promise<CompleteVocabularyDocument | null> {
  const run = await ready()
  checkRevision(revision)
  if (deletedRevisions.has(revision.toLowerCase())) return null
  return (await stored(run, `rich:${revision}`))?.data ?? waitingDocument(run, revision)
}

/** Drops the device's documents. They are read anew when they are needed. */
export async function clearRichCache(): Promise<void> {
  const run = await ready()
  generation += 1
  await removeRecords(run, 'rich:')
}

// Deleting a book

interface Deletion {
  wordbook_id: string
  owner_id: string
  revision_ids: string[]
  cleanup_complete: boolean
}

/** What a refusal tells of a book that is gone, though not everything of it is cleared away yet. */
const deletionIn = (error: unknown): Deletion | undefined =>
  error instanceof AppError && error.code === 'DELETION_CLEANUP_PENDING' ? (error.data as { deletion?: Deletion }).deletion : undefined

/**
 * Deletes a word book of the learner's own with everything that belongs to it, also on the device. When the service hasn't cleared
 * everything away, the same call again makes it go on.
 */
export async function deleteUserWordbook(book: string): Promise<Deletion> {
  const id = book.toLowerCase()
  if (!isUuid(id)) throw invalidId('词书标识无效')
  const run = await ready()
  const deletion = await request<Deletion>(run, `/v1/user-wordbooks/${id}/delete`, { method: 'POST', body: {} }).then(
    answer => {
      if (answer.cleanup_complete) return answer
      throw new AppError('词书删除尚未完成，请重试', { code: 'DELETE_UNCONFIRMED' })
    },
    error => {
      const begun = deletionIn(error)
      if (begun && run.isCurrent()) return { ...begun, cleanup_complete: false }
      throw error
    },
  )
  const { wordbook_id, owner_id, revision_ids } = deletion
  if (wordbook_id !== id || owner_id !== run.owner || !Array.isArray(revision_ids)) {
    throw new AppError('词书删除结果尚未确认，请重试', { code: 'DELETE_UNCONFIRMED' })
  }
  for (const revision of revision_ids) deletedRevisions.add(revision.toLowerCase())
  const writes = await storedWrites(run)
  await changeRecords(run, async changes => {
    for (const revision of revision_ids) changes.remove(`rich:${revision}`)
    // The same draft, saved once more, makes a book again.
    for (const receipt of recordsOf('import-result')) if (receipt.data.result.wordbook_id === id) changes.remove(receipt.id)
    for (const entry of writes) {
      if (entry.kind && [entry.result?.wordbook_id, entry.request.wordbookId].includes(id)) changes.unqueue(entry)
    }
  })
  return deletion
}

/** The ids of deleted books of which the service still has something to clear away. */
export async function getUserWordbookDeletions(): Promise<string[]> {
  const { items } = await request<{ items: Pick<Deletion, 'wordbook_id'>[] }>(await ready(), '/v1/user-wordbooks/deletions')
  return items.map(({ wordbook_id }) => wordbook_id)
}
