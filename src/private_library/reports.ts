import { AppError } from '../cloud/errors.ts'
import { isUuid } from '../engine/uuid.ts'
import { enqueue } from './outbox.ts'
import type { ReportStatus, WordReport } from './records.ts'
import { isUnanswered, type ListPage, readList, request } from './requests.ts'
import { type LibraryRun, ready, recordOf, recordsOf } from './store.ts'
import { targetOf } from './target.ts'

/** Reports of something wrong with a word, and what became of them. */

/** What can be wrong; the form offers it in this order. */
export const WORD_FEEDBACK_LABELS: Record<string, string> = {
  meaning: '中文释义有误',
  similar_options: '选项意思过于相似',
  part_of_speech: '词性有误',
  phonetic: '音标有误',
  pronunciation: '发音有误',
  example: '例句有误',
  collocation: '固定搭配有误',
  inflection_derivation: '词形 / 派生词有误',
  other: '其他',
}

const STATUSES: Record<ReportStatus, string> = { pending: '待处理', in_progress: '处理中', resolved: '已修复', rejected: '已驳回' }

/** A status as it is shown: its text, and the name that its colour goes by. */
export const feedbackStatusMeta = (status: string): { label: string; tone: ReportStatus } =>
  Object.hasOwn(STATUSES, status)
    ? { label: STATUSES[status as ReportStatus], tone: status as ReportStatus }
    : { label: status || '未知', tone: 'pending' }

/** A report as the form gives it. */
type NewReport = Pick<WordReport, 'word_text' | 'feedback_type' | 'description' | 'word_snapshot'> &
  Partial<Omit<WordReport, 'status' | 'admin_note' | 'user_id'>>

/** Keeps a report and sends it when that is possible. */
export async function submitFeedback(report: NewReport): Promise<WordReport> {
  const run = await ready()
  const id = report.id ?? crypto.randomUUID()
  if (!isUuid(id)) throw new AppError('反馈标识无效', { code: 'INVALID_ID', status: 400 })
  const body = { ...report, ...targetOf({ ...report.word_snapshot, ...report }) }
  const now = new Date().toISOString()
  const shows = { ...body, id, user_id: run.owner, status: 'pending', admin_note: '', created_at: now, updated_at: now }
  return enqueue(run, `feedback:${id}`, { method: 'POST', path: '/v1/feedback', body, shows, operationId: id })
}

const newestFirst = (reports: WordReport[]) =>
  reports.sort((a, b) => (a.created_at === b.created_at ? 0 : a.created_at < b.created_at ? 1 : -1))

/** The learner's own reports, or everybody's for an administrator, the newest first. Offline, the own ones that the device has. */
export async function loadWordFeedbackRecords(all = false): Promise<WordReport[]> {
  const run = await ready()
  if (all) return everybodys(run)
  await readList<ListPage<WordReport>>(run, '/v1/feedback', page => page.items.map(report => [`feedback:${report.id}`, report])).catch(
    error => {
      // Without any, nobody knows whether there are some.
      if (!run.isCurrent() || !isUnanswered(error) || ownReports().length === 0) throw error
    },
  )
  return ownReports()
}

/** The learner's own reports as far as the page knows them. */
export const ownReports = () => newestFirst(recordsOf('feedback').map(({ data }) => data))

/** Has the service still to confirm that it has the own report? */
export const isUnsent = ({ id }: WordReport) => Boolean(recordOf(`feedback:${id}`)?.pendingOperationId)

/** Other people's reports are never kept on the device. */
async function everybodys(run: LibraryRun): Promise<WordReport[]> {
  const found: WordReport[] = []
  await readList<ListPage<WordReport>>(run, '/v1/admin/feedback', page => {
    found.push(...page.items)
    return []
  })
  return found
}

/** An administrator's answer to a report. */
export async function updateFeedback(
  { id, user_id }: Pick<WordReport, 'id' | 'user_id'>,
  status: Exclude<ReportStatus, 'pending'>,
  adminNote = '',
): Promise<WordReport> {
  const run = await ready()
  const body = { status, admin_note: adminNote, operation_id: crypto.randomUUID() }
  const { item } = await request<{ item: WordReport }>(run, `/v1/admin/feedback/${user_id}/${id}`, { method: 'PATCH', body })
  return item
}
