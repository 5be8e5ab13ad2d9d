import { textOf } from '../engine/loose.ts'
import { byPinyin, classList } from '../engine/names.ts'
import { cloud } from './cloud.ts'
import { AppError } from './errors.ts'
import { at, distinct, inBatches, readPages, select } from './rest.ts'
import type { CallOptions } from './session.ts'

export type WordbookSourceType = 'pasted_pairs' | 'article' | 'txt' | 'text_pdf' | 'image_ocr' | 'scan_pdf_ocr'
export type MatchStatus = 'exact' | 'inflection' | 'variant' | 'phrase' | 'manual' | 'unmatched'

/** One entry of a book that is to be saved. */
export interface WordbookItemInput {
  input_text: string
  /** Without it the input text. */
  display_text?: string
  meaning_zh?: string
  lexical_type?: 'word' | 'phrase'
  /** The official word or phrase that the entry is linked to. */
  word_id?: string
  phrase_id?: string
  match_status?: MatchStatus
  association_version?: string
  /** Kept whole. Without it the entry's position. */
  source_metadata?: { source_order: number; complete_schema?: string; [field: string]: unknown }
}

/** A book that is to be saved. A save that is repeated with its request id makes no second one. */
export interface WordbookRequest {
  requestId: string
  /** A book that an earlier save under this id has made, with other content, gets this as its next revision. */
  replaces?: boolean
  title: string
  description?: string
  sourceType?: WordbookSourceType
  items: readonly WordbookItemInput[]
  /** The book that gets a new revision. */
  wordbookId?: string | null
  /** The revision that the new one replaces; a teacher's book can do without it. */
  expectedRevisionId?: string | null
  /** How often that had been corrected when the new one was made of it. */
  expectedCorrections?: number
  /** A document with full entries is stored beside the revision. */
  completeImport?: boolean
}

export interface SavedWordbook {
  wordbook_id: string
  revision_id: string
  version_no: number
  item_count: number
}

/** An official word or phrase that a text can be linked to. */
export interface MatchCandidateRow {
  matched_word_id: string | null
  matched_phrase_id: string | null
  match_status: MatchStatus
  match_confidence: number
  matched_display: string
  official_meaning_zh: string
}
/** What the backend finds for one text: the best target, and all of them. */
export interface MatchRow extends MatchCandidateRow {
  source_order: number
  input_text: string
  user_entry_id: string | null
  candidates: MatchCandidateRow[]
}

const text = null as string | null

const userWordbook = {
  id: '',
  owner_id: '',
  title: '',
  description: '',
  audience: 'personal' as 'personal' | 'teacher',
  source_type: 'pasted_pairs' as WordbookSourceType,
  current_revision_id: text,
  archived_at: text,
  created_at: '',
  updated_at: '',
}
const revision = {
  id: '',
  wordbook_id: '',
  version_no: 0,
  status: 'published',
  item_count: 0,
  content_hash: text,
  title_snapshot: text,
  description_snapshot: text,
  source_type_snapshot: null as WordbookSourceType | null,
  created_at: '',
  published_at: text,
  updated_at: '',
}
const assignment = {
  id: '',
  revision_id: '',
  teacher_id: '',
  student_id: '',
  start_date: '',
  due_date: text,
  daily_new_words: 0,
  status: 'active' as 'active' | 'completed' | 'expired' | 'cancelled',
  created_at: '',
  updated_at: '',
}
export type WordbookRevision = typeof revision
export type WordbookAssignment = typeof assignment

export type WordbookScope = 'mine' | 'teacher' | 'assigned'
/** A book as one of its revisions has it. */
export type UserWordbook = typeof userWordbook & {
  /** Null when it may not be seen. */
  revision: WordbookRevision | null
  catalog_scope: WordbookScope
  /** How a student was given the book. */
  assignment?: WordbookAssignment
}

/** An entry of a revision, with the official content that it was matched to when it was saved, and today. */
export interface WordbookItemRow {
  revision_item_id: string
  revision_id: string
  source_order: number
  user_entry_id: string
  input_text: string
  display_text: string
  meaning_zh: string
  original_display_text: string
  original_meaning_zh: string
  matched_word_id: string | null
  matched_phrase_id: string | null
  match_status: MatchStatus
  current_matched_word_id: string | null
  current_matched_phrase_id: string | null
  current_match_status: MatchStatus
  current_association_version: string | null
  current_matched_at: string | null
  official_key: string | null
  official_text: string | null
  correction_id: string | null
  correction_count: number
  corrected_at: string | null
  source_metadata: { source_order?: number; complete_schema?: string; [field: string]: unknown }
}

export interface WordbookPage {
  wordbook: Pick<typeof userWordbook, 'id' | 'owner_id' | 'audience' | 'title' | 'description' | 'archived_at' | 'current_revision_id'>
  revision: Pick<WordbookRevision, 'id' | 'status' | 'version_no' | 'item_count'>
  items: WordbookItemRow[]
  pagination: { total_count: number; has_more: boolean }
}

export interface ItemCorrection {
  correction_id: string
  correction_no: number
  corrected_at: string
  display_text: string
  meaning_zh: string
}
export interface ItemCorrections {
  original: { display_text: string; meaning_zh: string }
  corrections: ItemCorrection[]
}

const PAGE = 500

const withRevision = (book: typeof userWordbook, shown: WordbookRevision | null, catalog_scope: WordbookScope): UserWordbook => ({
  ...book,
  title: shown?.title_snapshot || book.title,
  description: shown?.description_snapshot ?? book.description,
  source_type: shown?.source_type_snapshot || book.source_type,
  revision: shown,
  catalog_scope,
})

/** The learner's own books, open or archived ones, all of a teacher's, or those that teachers gave the learner, one for each time. */
export async function getUserWordbooks(
  scope: WordbookScope = 'mine',
  { includeCancelled = false, archived = false }: { includeCancelled?: boolean; archived?: boolean } = {},
): Promise<UserWordbook[]> {
  const options = { sessionIdentity: cloud.sessionIdentity() }
  const owner = (await cloud.getUser(options.sessionIdentity))?.id
  if (!owner) return []
  const read = async <Row extends { id: string }>(path: string) => cloud.pagedRest<Row>(path, PAGE, options)
  const revisions = async (ids: unknown[]) => {
    const found = await inBatches(distinct(ids), batch =>
      read<WordbookRevision>(select('user_wordbook_revisions', revision) + at`&id=in.(${batch})&order=version_no.desc,id`),
    )
    return new Map(found.map(row => [row.id, row]))
  }
  const books = select('user_wordbooks', userWordbook)
  if (scope !== 'assigned') {
    const open = scope === 'mine' ? `&archived_at=${archived ? 'not.is' : 'is'}.null` : ''
    const audience = scope === 'teacher' ? 'teacher' : 'personal'
    const own = await read<typeof userWordbook>(
      `${books + at`&owner_id=eq.${owner}&audience=eq.${audience}`}${open}&order=updated_at.desc,id`,
    )
    const current = await revisions(own.map(book => book.current_revision_id))
    return own.map(book => withRevision(book, current.get(book.current_revision_id ?? '') ?? null, scope))
  }
  const standing = includeCancelled ? '' : '&status=neq.cancelled'
  const given = await read<WordbookAssignment>(
    `${select('user_wordbook_assignments', assignment) + at`&student_id=eq.${owner}`}${standing}&order=created_at.desc,id`,
  )
  const assigned = await revisions(given.map(row => row.revision_id))
  const ids = distinct([...assigned.values()].map(row => row.wordbook_id))
  const found = await inBatches(ids, batch => read<typeof userWordbook>(books + at`&id=in.(${batch})&order=updated_at.desc,id`))
  const bookOf = new Map(found.map(book => [book.id, book]))
  return given.flatMap(row => {
    const shown = assigned.get(row.revision_id)
    const book = bookOf.get(shown?.wordbook_id ?? '')
    return shown && book ? [{ ...withRevision(book, shown, 'assigned'), assignment: row }] : []
  })
}

export interface WordbookItemsOptions extends CallOptions {
  revisionId?: string | null
  limit?: number
  offset?: number
  singlePage?: boolean
  /** About how many entries the revision has: their pages come together. */
  expected?: number
}

/** A revision's entries, from `offset` on; without a revision the current one's. */
export async function getUserWordbookItems(wordbookId: string, options: WordbookItemsOptions = {}): Promise<WordbookPage | null> {
  const { revisionId, limit, singlePage, expected = 0, signal } = options
  const pinned = { signal, sessionIdentity: options.sessionIdentity ?? cloud.sessionIdentity() }
  const size = Math.min(PAGE, Math.max(1, limit || PAGE))
  const start = Math.max(0, options.offset ?? 0)
  const read = (offset: number, revision = revisionId) =>
    cloud.rpc<WordbookPage | null>(
      'read_user_wordbook_page',
      { p_wordbook_id: wordbookId, p_revision_id: revision || null, p_limit: size, p_offset: offset },
      pinned,
    )
  /** Where the pages begin of a revision with so many entries. */
  const offsets = (count: number) => Array.from({ length: Math.ceil((count - start) / size) }, (_, page) => start + page * size)
  const pages = await readPages(singlePage || expected <= start ? [start] : offsets(expected), read)
  const [first] = pages
  if (!first) return null
  const all = singlePage ? [start] : offsets(Math.max(first.pagination?.total_count ?? 0, start))
  pages.push(...(await readPages(all.slice(pages.length), offset => read(offset, first.revision.id))))
  const items = pages.map(page => (Array.isArray(page?.items) ? page.items : []))
  // A part of the book would pass for the whole.
  if (all.slice(0, -1).some((_, page) => !items[page].length)) throw new AppError('词书内容不完整，请重试')
  return { ...first, ...pages.at(-1), items: items.flat() }
}

/** The rules by which texts are linked to official content. */
export const ASSOCIATION_VERSION = 'sql-foundation-v2'

/** The official content that each text means, in the order of the texts. A form is taken for its word only where that means the same. */
export async function previewUserVocabularyMatches(
  items: readonly { input_text: string; lexical_type?: 'word' | 'phrase'; meaning_zh?: string }[],
  options: CallOptions = {},
): Promise<MatchRow[]> {
  // A meaning's beginning tells enough.
  const given = items.map(item => ({ ...item, meaning_zh: item.meaning_zh?.slice(0, 100) }))
  const parameters = { p_items: given, p_association_version: ASSOCIATION_VERSION }
  return cloud.rpc('preview_user_vocabulary_matches', parameters, options)
}

// Saving

/** The request as the backend takes it. */
export function normalizeUserWordbookRequest({ requestId, title, description, sourceType, items }: WordbookRequest) {
  const rows = items.flatMap((item, i) => {
    const input_text = item.input_text.trim()
    if (!input_text) return []
    return {
      ...item,
      input_text,
      display_text: (item.display_text ?? input_text).trim(),
      meaning_zh: item.meaning_zh ?? '',
      source_metadata: item.source_metadata ?? { source_order: i + 1 },
    }
  })
  if (!rows.length) throw new AppError('词书至少需要一个词条')
  return {
    p_request_id: requestId,
    p_title: title.trim(),
    p_description: description?.trim() ?? '',
    p_source_type: sourceType ?? 'pasted_pairs',
    p_items: rows,
  }
}

function signedIn(options: CallOptions): CallOptions {
  const sessionIdentity = options.sessionIdentity ?? cloud.sessionIdentity()
  cloud.assertSessionIdentity(sessionIdentity)
  if (!sessionIdentity.userId || !cloud.session?.access_token) throw new AppError('请先登录')
  return { ...options, sessionIdentity }
}

/** A new book of the learner's own. */
export async function createPersonalWordbook(request: WordbookRequest, options: CallOptions = {}): Promise<SavedWordbook> {
  const parameters = { p_request: normalizeUserWordbookRequest(request), p_complete_import: request.completeImport === true }
  return cloud.rpc('create_member_personal_wordbook', parameters, signedIn(options))
}

/** The next revision of a learner's book, unless another one was published meanwhile. */
export async function publishPersonalWordbookRevision(request: WordbookRequest, options: CallOptions = {}): Promise<SavedWordbook> {
  const { wordbookId, expectedRevisionId, completeImport } = request
  if (!wordbookId || !expectedRevisionId) throw new AppError('请先读取当前个人词书版本')
  const parameters = {
    p_request: { ...normalizeUserWordbookRequest(request), p_wordbook_id: wordbookId },
    p_complete_import: completeImport === true,
    p_expected_revision_id: expectedRevisionId,
  }
  return cloud.rpc('publish_personal_wordbook_revision', parameters, signedIn(options))
}

export async function createTeacherWordbook(request: WordbookRequest, options: CallOptions = {}): Promise<SavedWordbook> {
  return cloud.rpc('create_and_publish_teacher_wordbook', normalizeUserWordbookRequest(request), options)
}

/** The next revision of a teacher's book. What students were given stays as it is. */
export async function publishTeacherWordbookRevision(request: WordbookRequest, options: CallOptions = {}): Promise<SavedWordbook> {
  const { wordbookId, expectedRevisionId, expectedCorrections } = request
  const parameters = {
    ...normalizeUserWordbookRequest(request),
    p_wordbook_id: wordbookId ?? '',
    ...(expectedRevisionId && { p_expected_revision_id: expectedRevisionId, p_expected_corrections: expectedCorrections ?? null }),
  }
  return cloud.rpc('publish_teacher_wordbook_revision', parameters, options)
}

export async function archiveUserWordbook(wordbookId: string, archived = true): Promise<void> {
  await cloud.rpc('set_user_wordbook_archived', { p_wordbook_id: wordbookId, p_archived: archived })
}

// Corrections

function itemId(revisionItemId: string) {
  const id = textOf(revisionItemId)
  if (!id) throw new AppError('词条身份无效，请刷新后重试')
  return id
}

/** Corrects an entry in place: it keeps its id, and what was learned of it. */
export async function correctUserWordbookItem(revisionItemId: string, displayText: string, meaningZh: string): Promise<ItemCorrection> {
  const id = itemId(revisionItemId)
  const display = displayText.trim()
  const meaning = meaningZh.trim()
  if (!display || display.length > 300) throw new AppError('单词或词组须为 1–300 个字符')
  if (!meaning || meaning.length > 1000) throw new AppError('中文释义须为 1–1000 个字符')
  return cloud.rpc('correct_user_wordbook_item', { p_revision_item_id: id, p_display_text: display, p_meaning_zh: meaning })
}

export async function getUserWordbookItemCorrections(revisionItemId: string): Promise<ItemCorrections> {
  return cloud.rpc('list_user_wordbook_item_corrections', { p_revision_item_id: itemId(revisionItemId) })
}

// What a teacher gives students

export interface AssignmentRequest {
  revisionId: string
  studentIds: readonly string[]
  startDate: string
  dueDate?: string | null
  dailyNewWords?: number
}

export async function assignTeacherWordbook(request: AssignmentRequest): Promise<WordbookAssignment[]> {
  const { revisionId, studentIds, startDate, dueDate, dailyNewWords = 30 } = request
  return cloud.rpc('assign_teacher_wordbook', {
    p_revision_id: revisionId,
    p_student_ids: studentIds,
    p_start_date: startDate,
    p_due_date: dueDate || null,
    p_daily_new_words: dailyNewWords,
  })
}

export const cancelTeacherWordbookAssignment = (assignmentId: string): Promise<WordbookAssignment> =>
  cloud.rpc('cancel_teacher_wordbook_assignment', { p_assignment_id: assignmentId })

/** How far a student has come with a word book that a teacher gave. */
export interface TeacherWordbookAssignment
  extends Pick<WordbookAssignment, 'id' | 'status' | 'start_date' | 'due_date' | 'daily_new_words' | 'updated_at'> {
  revision_id: string
  student_id: string
  student_name: string
  version_no: number
  learned_count: number
  total_count: number
  mastered_count: number
}

/** A dictation paper with what its students have done. */
export interface TeacherPaper {
  id: string
  title: string
  status: 'active' | 'revoked' | 'archived'
  direction: 'en_to_zh' | 'zh_to_en'
  item_count: number
  created_at: string
  answers_open: boolean
  answer_policy: 'immediate' | 'manual' | 'scheduled'
  scheduled_open_at: string | null
  active_token_count: number
  assignments: {
    id: string
    student_id: string
    student_name: string
    status: 'assigned' | 'opened' | 'completed' | 'cancelled'
    assessment_status: 'submitted' | 'skipped' | null
    score_percent: number | null
    wrong_count: number
  }[]
  error_distribution: { error_type: string; count: number }[]
  wrong_items: { sort_order: number; prompt_text: string; wrong_count: number }[]
}

/** What a teacher has for students, and what has become of it. */
export interface TeacherContentDashboard {
  students: { id: string; display_name: string; email?: string }[]
  wordbooks: (typeof userWordbook & { item_count: number; assignments: TeacherWordbookAssignment[] })[]
  papers: TeacherPaper[]
}

export async function getTeacherContentDashboard(): Promise<TeacherContentDashboard> {
  const found = await cloud.rpc<Partial<TeacherContentDashboard> | null>('get_teacher_content_dashboard')
  const students = classList(found?.students ?? [])
  const names = new Map(students.map(({ id, display_name }) => [id, display_name]))
  /** The newest of a student comes first. */
  const inOrder = <Given extends { assignments: { student_id: string; student_name: string }[] }>(given: Given[] = []): Given[] =>
    given.map(one => {
      const named = one.assignments.map(each => ({ ...each, student_name: names.get(each.student_id) ?? each.student_name }))
      return { ...one, assignments: byPinyin(named, ({ student_name }) => student_name) }
    })
  return {
    students,
    wordbooks: inOrder(found?.wordbooks),
    papers: inOrder(found?.papers),
  }
}
