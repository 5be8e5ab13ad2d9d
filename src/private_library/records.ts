import type { SaveMethod } from '../cloud/save-wordbook.ts'
import type { SavedWordbook, WordbookRequest } from '../cloud/wordbooks.ts'
import type { CompleteVocabularyDocument } from '../engine/complete-vocabulary.ts'
import type { LibraryItem, Target, TargetKey } from './target.ts'

/** What the device keeps of the private library. Rows are as the service sends them; times are ISO 8601 texts in UTC. */

/** One item and the personal word books that hold it. In none: it was a favourite once, which other devices must learn. */
export interface Favorite extends LibraryItem {
  is_favorite: boolean
  books: string[]
  /** When each book last took or lost the item: a time, `|` and the operation's id. */
  membership_ops: Record<string, { present: boolean; order: string }>
  /** When all books lost it. */
  clear_order?: string | null
  added_at?: string | null
  created_at?: string
  updated_at?: string
}

export interface PersonalWordbookRow {
  id: string
  name: string
  /** "收藏单词", which every account has. */
  is_system: boolean
  deleted: boolean
  created_at: string
  updated_at: string
}

export interface SavedNote {
  text: string
  /** What the next save is built on; null for a note that the service doesn't have yet. */
  version: string | null
  updated_at: string | null
}

export interface WordNote extends SavedNote, Target {
  display_text: string
  meaning_zh: string
  /** Another device has saved another text: the learner chooses. */
  conflict?: boolean
  /** The service's note, where it differs from this one. */
  remote?: SavedNote
  /** The service has refused the text for good: it stays here until it is saved again. */
  unsynced?: boolean
  syncError?: string
}

export interface NoteListPage {
  items: WordNote[]
  cursor: string | null
}

export type ReportStatus = 'pending' | 'in_progress' | 'resolved' | 'rejected'

/** A learner's report of something wrong with a word. */
export interface WordReport extends Partial<Target> {
  id: string
  user_id: string
  word_text: string
  source_id: string | null
  source_name: string | null
  feedback_type: string
  description: string
  /** The word as the learner saw it. */
  word_snapshot: Record<string, unknown>
  app_version: string | null
  build: string | null
  platform: string | null
  locale: string
  search_pack_version: string | null
  status: ReportStatus
  admin_note: string
  handled_at: string | null
  created_at: string
  updated_at: string
}

export interface LibrarySettings {
  rich_wordbook_prompt: string
}

/** Practice of one personal word book. */
export interface FavoritePractice {
  state: Record<string, unknown> | null
  /** The service's revision that this copy has or was built on. */
  revision: number
  /** It holds what the service hasn't got yet. */
  dirty: boolean
  /** A save whose answer never came: it goes again under the same id. */
  attempt?: { state: Record<string, unknown>; revision: number; operationId: string }
}

interface Kinds {
  favorite: Favorite
  book: PersonalWordbookRow
  defaultBook: { default_book_id: string }
  /** There once all favourites were read: the counts are known. */
  favoriteListState: { updatedAt: number }
  note: WordNote
  noteList: NoteListPage
  feedback: WordReport
  settings: LibrarySettings
  practice: FavoritePractice
  rich: CompleteVocabularyDocument
  'import-result': { result: SavedWordbook; fingerprint: string }
  legacyFavoriteMigration: { completed: boolean }
}

export type Kind = keyof Kinds
type Single = 'defaultBook' | 'favoriteListState' | 'noteList' | 'settings' | 'legacyFavoriteMigration'
/** The kind, and what the record belongs to where there are several. */
export type RecordId = Single | `${'favorite' | 'note'}:${TargetKey}` | `${Exclude<Kind, Single | 'favorite' | 'note'>}:${string}`
export type KindOf<Id extends string> = Id extends `${infer Name}:${string}` ? Name & Kind : Id & Kind
export type DataOf<Id extends string> = Kinds[KindOf<Id>]
export type { Kinds }

export interface LibraryRecord<Data = unknown> {
  /** The owner, `|` and the id. */
  key: string
  id: RecordId
  owner: string
  data: Data
  /** The newest write that the service hasn't confirmed; null: this is what the service has. */
  pendingOperationId: string | null
  /** Under the writes that wait: what the service has. */
  confirmed?: Data
  savedAt: number
}

/** A write that the service hasn't confirmed yet. */
export interface Write {
  /** The owner, `|` and the id. */
  key: string
  /** The operation's id: the service does each once, however often it comes. */
  id: string
  owner: string
  createdAt: number
  kind?: undefined
  /** What shows it. */
  recordId: RecordId
  method: 'PUT' | 'POST' | 'PATCH'
  path: string
  body: Record<string, unknown>
  /** The fields of the record that it changes; null: nothing is shown before the service has it. */
  shows: Record<string, unknown> | null
  /** A note's: it waits for the learner's choice. */
  noteConflict?: boolean
  /** A note's: the unsent saves that it took the place of. One of them may have arrived all the same. */
  replaces?: string[]
}

/** A full word book on its way: first the book itself, then its document. */
export interface ImportWrite {
  /** The owner, `|rich-import:` and the id. */
  key: string
  id: string
  owner: string
  createdAt: number
  kind: 'rich_import'
  method: SaveMethod
  request: WordbookRequest
  document: CompleteVocabularyDocument
  fingerprint: string
  /** Known once the book is saved. */
  result?: SavedWordbook
}

export type OutboxEntry = Write | ImportWrite
