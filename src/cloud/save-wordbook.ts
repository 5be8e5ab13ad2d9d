import { COMPLETE_VOCABULARY_SCHEMA } from '../engine/items.ts'
import type { CallOptions } from './session.ts'
import {
  ASSOCIATION_VERSION,
  createPersonalWordbook,
  createTeacherWordbook,
  type MatchStatus,
  publishPersonalWordbookRevision,
  publishTeacherWordbookRevision,
  type SavedWordbook,
  type WordbookItemInput,
  type WordbookRequest,
} from './wordbooks.ts'

/** What saves a word book, or a revision of one, by its name in the outbox. */
export const saveCalls = { createPersonalWordbook, createTeacherWordbook, publishPersonalWordbookRevision, publishTeacherWordbookRevision }
export type SaveMethod = keyof typeof saveCalls

/** `ofTeacher`: the book can be given to students. With `wordbookId` that book gets a revision. */
export function saveMethod(ofTeacher: boolean, wordbookId?: string | null): SaveMethod {
  if (wordbookId) return ofTeacher ? 'publishTeacherWordbookRevision' : 'publishPersonalWordbookRevision'
  return ofTeacher ? 'createTeacherWordbook' : 'createPersonalWordbook'
}

interface EntryToSave {
  inputText: string
  meaningZh: string
  lexicalType: 'word' | 'phrase'
  /** The official word or phrase that the entry is linked to. */
  link?: { targetType: 'word' | 'phrase'; targetId: string; matchStatus: MatchStatus } | null
  /** The book's document tells more of it. */
  complete: boolean
  /** What else is kept of where it comes from. */
  source?: object
}

/** The entry as the backend takes it, with its place in the book. */
export const itemInput = (
  { inputText, meaningZh, lexicalType, link, complete, source }: EntryToSave,
  place: number,
): WordbookItemInput => ({
  input_text: inputText,
  meaning_zh: meaningZh,
  lexical_type: lexicalType,
  ...(link && { [`${link.targetType}_id`]: link.targetId, association_version: ASSOCIATION_VERSION }),
  match_status: link?.matchStatus ?? 'unmatched',
  source_metadata: { source_order: place + 1, ...(complete && { complete_schema: COMPLETE_VOCABULARY_SCHEMA }), ...source },
})

/** Saves a word book, or a revision of one. */
export async function saveWordbook(method: SaveMethod, request: WordbookRequest, options: CallOptions = {}): Promise<SavedWordbook> {
  try {
    return await saveCalls[method](request, options)
  } catch (error) {
    const made = request.replaces && madeBefore(error)
    if (!made) throw error
    const { wordbook_id: wordbookId, revision_id: expectedRevisionId } = made
    const revision = { requestId: crypto.randomUUID(), wordbookId, expectedRevisionId, expectedCorrections: undefined }
    return saveCalls[saveMethod(method.includes('Teacher'), wordbookId)]({ ...request, ...revision }, options)
  }
}

/** The book that the request's id stands for already, when that is why it was refused. */
function madeBefore(error: unknown): Pick<SavedWordbook, 'wordbook_id' | 'revision_id'> | null {
  const { hint, details } = ((error as { data?: unknown }).data ?? {}) as { hint?: string; details?: string }
  return hint === 'OPERATION_CONFLICT' && details ? JSON.parse(details) : null
}
