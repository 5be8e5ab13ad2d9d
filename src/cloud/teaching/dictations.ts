import type { QuestionDirection } from '../../engine/types.ts'
import { cloud } from '../cloud.ts'
import { at, distinct, inBatches, select } from '../rest.ts'

/** One item of an online paper, as the backend receives it: with the id of what it counts for. */
export interface DictationPaperItem {
  word_id?: string
  phrase_id?: string
  user_entry_id?: string
  prompt_text: string
  answer_text: string
  meaning_snapshot: string
  display_text: ''
}

/** When the answers can be read. */
export type AnswerPolicy = 'immediate' | 'scheduled' | 'manual'

export interface DictationPackageRequest {
  /** Sent again with the same id, the request gives the same paper. */
  requestId: string
  title: string
  direction: QuestionDirection
  answerPolicy: AnswerPolicy
  /** ISO text. */
  scheduledOpenAt: string | null
  items: readonly DictationPaperItem[]
  /** The revision of a user word book that the items come from. */
  sourceRevisionId: string | null
}

export interface DictationPackage {
  paper_id: string
  /** The secret in the paper's code. Nobody tells it again. */
  access_token: string
  created_at: string
}

/** One answer as the student judges it. */
export interface SelfAssessmentRow {
  paper_item_id: string
  self_correct: boolean
  error_type: string | null
}

export async function createDictationPackage(request: DictationPackageRequest): Promise<DictationPackage> {
  return cloud.rpc('create_dictation_package', {
    p_title: request.title.trim(),
    p_direction: request.direction,
    p_answer_policy: request.answerPolicy,
    p_scheduled_open_at: request.scheduledOpenAt,
    p_items: request.items,
    p_source_revision_id: request.sourceRevisionId,
    p_token_expires_at: null,
    p_request_id: request.requestId,
  })
}

/** The printed codes of the paper open nothing from then on. */
export async function revokeDictationAccessToken(paperId: string): Promise<void> {
  await cloud.rpc('revoke_dictation_access_token', { p_paper_id: paperId })
}

export async function deleteDictationPaper(paperId: string): Promise<void> {
  await cloud.rpc('delete_dictation_paper', { p_paper_id: paperId })
}

export async function openDictationAnswers(paperId: string): Promise<void> {
  await cloud.rpc('open_dictation_answers', { p_paper_id: paperId })
}

export interface AnswerPolicyRequest {
  paperId: string
  answerPolicy: AnswerPolicy
  scheduledOpenAt: string | null
}

export async function setDictationAnswerPolicy({ paperId, answerPolicy, scheduledOpenAt }: AnswerPolicyRequest): Promise<void> {
  const policy = { p_answer_policy: answerPolicy, p_scheduled_open_at: scheduledOpenAt }
  await cloud.rpc('set_dictation_answer_policy', { p_paper_id: paperId, ...policy })
}

export interface PaperAssignmentRequest {
  paperId: string
  studentIds: readonly string[]
  dueAt?: string | null
}

export async function assignDictationPaper({ paperId, studentIds, dueAt }: PaperAssignmentRequest): Promise<void> {
  await cloud.rpc('assign_dictation_paper', { p_paper_id: paperId, p_student_ids: studentIds, p_due_at: dueAt || null })
}

export async function cancelDictationAssignment(assignmentId: string): Promise<void> {
  await cloud.rpc('cancel_dictation_assignment', { p_assignment_id: assignmentId })
}

// What students do with a paper

/** The paper behind a code, with its answers once they are open. */
export async function resolveDictationForAssessment(token: string): Promise<unknown> {
  return cloud.rpc('resolve_dictation_access_for_assessment', { p_token: token })
}

/** A paper that the student was given, with its answers once they are open. */
export async function readAssignedDictationForAssessment(paperId: string): Promise<unknown> {
  return cloud.rpc('read_assigned_dictation_for_assessment', { p_paper_id: paperId })
}

export async function skipDictationSelfAssessment(paperId: string): Promise<void> {
  await cloud.rpc('skip_dictation_self_assessment', { p_paper_id: paperId })
}

export async function submitDictationSelfAssessment(paperId: string, items: readonly SelfAssessmentRow[]): Promise<unknown> {
  return cloud.rpc('submit_dictation_self_assessment', { p_paper_id: paperId, p_items: items })
}

const text = null as string | null
const assignment = {
  id: '',
  paper_id: '',
  teacher_id: '',
  student_id: '',
  assigned_at: '',
  due_at: text,
  status: 'assigned' as 'assigned' | 'opened' | 'completed' | 'cancelled',
}
const paper = {
  id: '',
  title: '',
  direction: 'en_to_zh' as QuestionDirection,
  answer_policy: 'manual' as AnswerPolicy,
  scheduled_open_at: text,
  opened_at: text,
  status: 'active' as 'active' | 'revoked' | 'archived',
  item_count: 0,
  source_revision_id: text,
}
export type DictationAssignment = typeof assignment & { paper: typeof paper }

const PAGE = 500

/** The papers that the student was given, the newest first. */
export async function getMyDictationAssignments(): Promise<DictationAssignment[]> {
  const options = { sessionIdentity: cloud.sessionIdentity() }
  const student = (await cloud.getUser(options.sessionIdentity))?.id
  if (!student) return []
  const given = await cloud.pagedRest<typeof assignment>(
    `${select('dictation_assignments', assignment) + at`&student_id=eq.${student}`}&status=neq.cancelled&order=assigned_at.desc,id`,
    PAGE,
    options,
  )
  const papers = await inBatches(distinct(given.map(row => row.paper_id)), ids =>
    cloud.pagedRest<typeof paper>(`${select('dictation_papers', paper) + at`&id=in.(${ids})`}&order=id`, PAGE, options),
  )
  const paperOf = new Map(papers.map(row => [row.id, row]))
  return given.flatMap(row => {
    const paper = paperOf.get(row.paper_id)
    return paper ? [{ ...row, paper }] : []
  })
}
