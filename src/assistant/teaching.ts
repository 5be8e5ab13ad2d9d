/*
 * Gives teachers, and in a few actions students, the assistant's tools for word book assignments,
 * teacher-student relationships, coaching lessons, official learning tasks and report comments.
 * Cloud calls in the tools' work go through `run` with the context. Where a tool checks a write,
 * it compares the returned or re-read state with what was asked for, and throws an error instead
 * of reporting success when the two differ. After a change, cached lists and student views are
 * dropped so that they load again. Some results carry a `modelResult`, a shorter form beside the
 * full data.
 */
import { AppError } from '../cloud/errors.ts'
import {
  createLearningTask,
  getLearningTask,
  getLearningTasksForStudent,
  getTeachingRelationships,
  inviteStudent,
  respondToTeacherInvitation,
  unlinkTeacherStudent,
  updateLearningTaskStatus,
} from '../cloud/people.ts'
import { type CoachingContext, type CoachingFacts, type CoachingRecords, wordCoaching } from '../cloud/practice.ts'
import { loadTeacherNote, NOTE_LIMIT, saveTeacherNote } from '../cloud/reports.ts'
import {
  assignTeacherWordbook,
  cancelTeacherWordbookAssignment,
  getTeacherContentDashboard,
  getUserWordbookItems,
  type TeacherWordbookAssignment,
} from '../cloud/wordbooks.ts'
import { addStudyDays, weekBounds } from '../engine/study-day.ts'
import { loadUserWordbookCatalog } from '../library/user-wordbooks.ts'
import { invalidateTeacherContentDashboard } from '../teaching/content.ts'
import { invalidate } from '../teaching/student-data.ts'
import { dropEveryView } from '../teaching/views.ts'
import { resolveStudents } from './accounts.ts'
import { calendarDay, dateKey, get, put, recordKey, stableId } from './records.ts'
import { boolean, enumeration, integer, object, strings, text } from './schema.ts'
import { pageOf, paging, question, requireRole, run, type Tool, type ToolContext, type ToolResult, tool } from './tool.ts'

/** What teachers do with the assistant's help. */

const unread = (message: string, details?: Record<string, unknown>) => new AppError(message, { code: 'SAVE_READBACK_FAILED', details })
/**
 * Spread into a result once the state asked for has been seen. Word book assignments, prepared
 * lessons and report comments set `saved` and `verified` themselves, without `goalCompleted`.
 */
const done = { saved: true, verified: true, goalCompleted: true }

/** Shown lists have what the assistant has changed. That they can't be read now undoes nothing. */
export async function refreshWordbooks(context: ToolContext): Promise<void> {
  invalidateTeacherContentDashboard()
  // The catch sits inside the callback: a failed reload is swallowed there, while an error raised
  // by `run` itself would still reach the caller.
  await run(context, () => loadUserWordbookCatalog(true).catch(() => {}))
}

/** First and last day of a plan, as they were asked for. */
export function datesOf({ startDate, dueDate }: { startDate?: string; dueDate?: string }) {
  // A missing or empty start means today. A missing end stays null, which means that the plan has
  // no last day.
  const first = dateKey(startDate || calendarDay(), '开始')
  const last = dueDate ? dateKey(dueDate, '截止') : null
  // Equal days pass, so a plan may begin and end on the same day.
  if (last && last < first) throw new AppError('截止日期不能早于开始日期', { code: 'INVALID_ARGUMENTS' })
  return { first, last }
}

// Word books for students

interface AssignmentRequest {
  revisionId: string
  studentIds: string[]
  startDate: string
  dueDate: string | null
  dailyNewWords: number
}
/** What was asked for, kept before it is sent: a retry sends the same, even on the next day. */
interface AssignmentReceipt {
  request: AssignmentRequest
  /**
   * Set once the read-back has matched. A receipt without it means that the request may or may not
   * have arrived, so the next call sends it again.
   */
  result?: ToolResult
}

interface Revision {
  title: string
  count: number
}

/** The revision that is to be given, of a book of the teacher's own. */
async function ownRevision(context: ToolContext, revisionId: string, wordbookId?: string): Promise<Revision> {
  // With a book id, the named revision itself is loaded, so an older published one can be given
  // too. Without it, only revisions that are current on the dashboard can be found.
  if (wordbookId) {
    // One item is enough, because only the details of the book and its revision are used.
    const page = await run(context, () => getUserWordbookItems(wordbookId, { revisionId, singlePage: true, limit: 1 }))
    const { wordbook, revision } = page ?? {}
    // The first comparison also covers an empty answer: without a book it is false, and the fields
    // after it are not touched. Each condition fails with the same error, which does not tell the
    // user which one it was.
    const fits =
      wordbook?.id === wordbookId &&
      wordbook.owner_id === context.identity.userId &&
      wordbook.audience === 'teacher' &&
      !wordbook.archived_at &&
      revision?.id === revisionId &&
      revision.status === 'published'
    if (!fits) throw new AppError('这本词书暂时无法布置', { code: 'REVISION_NOT_FOUND' })
    return { title: wordbook.title, count: revision.item_count }
  }
  const { wordbooks } = await run(context, getTeacherContentDashboard)
  // A revision that a newer one has replaced is not found here, nor is one of an archived book.
  const book = wordbooks.find(({ current_revision_id, archived_at }) => current_revision_id === revisionId && !archived_at)
  if (!book) throw new AppError('请先保存并选择有权布置的教师词书版本', { code: 'REVISION_NOT_FOUND' })
  return { title: book.title, count: book.item_count }
}

/**
 * Caps only the amount worked out from a number of days. A daily amount that was asked for is not
 * cut to it here.
 */
const MOST_A_DAY = 1000

interface Plan {
  startDate?: string
  dueDate?: string
  dailyNewWords?: number
  durationDays?: number
}

/** Whoever names only the number of days gets the daily words and the last day from it. */
function planned({ durationDays, ...wanted }: Plan, count: number) {
  const { first, last } = datesOf(wanted)
  // Without a number of days nothing is derived: the last day stays open unless it was named, and
  // the daily amount falls back to 30.
  if (!durationDays) return { startDate: first, dueDate: last, dailyNewWords: wanted.dailyNewWords ?? 30 }
  // Rounded up so that the words fit into the days: 100 words in 7 days give 15 a day, as 14 would
  // leave two over. A book with no words still gives 1, and 50000 words in 10 days give 1000
  // instead of 5000.
  const daily = Math.min(MOST_A_DAY, Math.max(1, Math.ceil((count || 0) / durationDays)))
  // The first day counts, hence the minus one: 7 days from 1 March end on 7 March. A last day or
  // daily amount that was named wins over the derived one, each on its own.
  return { startDate: first, dueDate: last ?? addStudyDays(first, durationDays - 1), dailyNewWords: wanted.dailyNewWords ?? daily }
}

/** The students' rows that say what was asked for. A book can have been given before: older rows stand beside them. */
async function standing(context: ToolContext, request: AssignmentRequest): Promise<TeacherWordbookAssignment[]> {
  const { wordbooks } = await run(context, getTeacherContentDashboard)
  const rows = wordbooks.flatMap(({ assignments }) => assignments)
  // Gives at most one row per requested student and nothing for a student without a match, so the
  // caller can compare lengths to see whether everybody has the assignment. Amount and both dates
  // must match as well; otherwise an older assignment of the same revision would pass for the new
  // one. Two open ends match, since both are null.
  return request.studentIds.flatMap(
    student =>
      rows.find(
        row =>
          row.revision_id === request.revisionId &&
          row.student_id === student &&
          row.status !== 'cancelled' &&
          row.daily_new_words === request.dailyNewWords &&
          row.start_date === request.startDate &&
          row.due_date === request.dueDate,
      ) ?? [],
  )
}

/**
 * Works from a stored receipt so that it can be repeated. The order matters: keep the request,
 * send it, read it back, keep the result. Whatever step fails, the next call with the same
 * operation and arguments finds the receipt and takes up from there.
 */
export const assignWordbook = tool({
  name: 'assign_wordbook',
  title: '布置词书',
  description: '布置已保存的教师词书真实修订给授权学生并回读；旧版同时传wordbookId。默认每日30、不造截止日期。',
  inputSchema: object(
    {
      revisionId: text(100),
      wordbookId: text(100),
      studentIds: strings,
      studentQuery: text(200),
      dailyNewWords: integer(),
      durationDays: integer(1, 3650),
      startDate: text(10),
      dueDate: text(10),
    },
    ['revisionId'],
  ),
  roles: ['teacher', 'admin'],
  accountData: true,
  async work(args, context) {
    // Made from the user, the operation and the arguments: changed arguments lead to another
    // receipt and thus to a new assignment.
    const id = await stableId(context.identity.userId, 'assignment', context.operationId, args)
    const key = recordKey(context, 'assignment', id)
    const known = await run(context, () => get<AssignmentReceipt>(key))
    // A finished assignment is answered from its receipt, without another check or write.
    if (known?.result) return { ...known.result, reused: true }
    // A retry takes the students from the receipt. Searching by `studentQuery` again could find
    // other people than the first time.
    const students = await resolveStudents(context, known ? { studentIds: known.request.studentIds } : args)
    const { title, count } = await ownRevision(context, args.revisionId, args.wordbookId)
    // The kept request goes first. A plan without a start date, first sent on 10 March, would
    // otherwise start on 11 March when retried a day later, and the read-back would look for a
    // different row.
    const request = known?.request ?? {
      ...{ revisionId: args.revisionId, studentIds: students.map(student => student.id) },
      ...planned(args, count),
    }
    // Must come before the sending: if the connection breaks during the write, the retry still
    // knows exactly what was sent.
    if (!known) await run(context, () => put(key, { request }))
    await run(context, () => assignTeacherWordbook(request))
    const assignments = await standing(context, request)
    const { revisionId, studentIds, startDate, dueDate, dailyNewWords } = request
    // One missing student is enough to fail. The receipt then has no result yet, so a retry sends
    // and checks the same request again.
    if (assignments.length < studentIds.length) {
      const details = { revisionId, studentIds }
      throw new AppError('布置已提交，但回读尚未确认，请重试核对', { code: 'ASSIGNMENT_READBACK_FAILED', details })
    }
    const names = students.map(({ display_name }) => display_name).join('、')
    const result: ToolResult = {
      ...{ assigned: true, saved: true, verified: true, revisionId, title },
      students: students.map(({ id, display_name }) => ({ id, display_name })),
      ...{ dailyNewWords, startDate, dueDate, assignments },
      summary: `已将《${title}》布置给${names}，每天${dailyNewWords}个`,
    }
    // Kept before the lists are refreshed, so an interruption there can't cause the assignment to
    // be sent once more.
    await run(context, () => put(key, { request, result }))
    await refreshWordbooks(context)
    return result
  },
})

const cancelAssignment = tool({
  name: 'cancel_wordbook_assignment',
  title: '取消词书任务',
  description: '取消当前账号有权管理的词书布置。',
  inputSchema: object({ assignmentId: text(100) }, ['assignmentId']),
  roles: ['teacher', 'admin'],
  accountData: true,
  async work({ assignmentId }, context) {
    const assignment = await run(context, () => cancelTeacherWordbookAssignment(assignmentId))
    // The returned row is the proof: it has to be the one asked for and be cancelled. An empty
    // answer ends here too.
    if (assignment?.id !== assignmentId || assignment.status !== 'cancelled') throw unread('取消布置尚未确认，请重试核对')
    await refreshWordbooks(context)
    return { ...done, cancelled: true, assignment, summary: '布置已取消，已有学习记录保留' }
  },
})

const teacherDashboard = tool({
  name: 'get_teacher_dashboard',
  title: '读取教学任务',
  description: '读取当前账号教师词书、真实布置、学生及默写任务。',
  inputSchema: object(paging),
  roles: ['teacher', 'admin'],
  accountData: true,
  async work(wanted, context) {
    const dashboard = await run(context, getTeacherContentDashboard)
    // The same paging arguments apply to all four lists, so asking for the next part moves them
    // together. Rows are shortened after the cut, and whatever else `pageOf` reports is kept.
    const page = <Item, Shown>(items: readonly Item[], show: (item: Item) => Shown) => {
      const found = pageOf(items, wanted)
      return { ...found, items: found.items.map(show) }
    }
    // Takes the assignments out of their books and gives each the title of its book. Cancelled
    // ones are not filtered out, which is why the status is passed on below.
    const assignments = dashboard.wordbooks.flatMap(({ title, assignments }) => assignments.map(row => ({ title, ...row })))
    const modelResult = {
      students: page(dashboard.students, ({ id, display_name }) => ({ id, name: display_name })),
      wordbooks: page(dashboard.wordbooks, book => ({
        ...{ id: book.id, title: book.title, revisionId: book.current_revision_id, items: book.item_count },
        archived: Boolean(book.archived_at),
      })),
      assignments: page(assignments, row => ({
        ...{ id: row.id, title: row.title, student: row.student_name, status: row.status, startDate: row.start_date },
        ...{ dueDate: row.due_date, dailyNewWords: row.daily_new_words, learned: row.learned_count, total: row.total_count },
      })),
      papers: page(dashboard.papers, paper => ({
        ...{ id: paper.id, title: paper.title, status: paper.status, items: paper.item_count },
        given: paper.assignments.length,
        completed: paper.assignments.filter(({ status }) => status === 'completed').length,
      })),
    }
    return { ...dashboard, modelResult }
  },
})

// Teachers and students

const relationships = tool({
  name: 'manage_teaching_relationship',
  title: '管理师生关系',
  description: '读取师生关系、邀请学生、接受/拒绝邀请或解绑学生，权限由原服务端校验。',
  inputSchema: object(
    {
      action: enumeration(['list', 'invite', 'respond', 'unlink']),
      email: text(200),
      invitationId: text(100),
      accept: boolean,
      studentId: text(100),
    },
    ['action'],
  ),
  accountData: true,
  // Who teaches somebody reads everything that the student learns.
  confirmation: {
    // Listing, inviting and declining go ahead without a question. Accepting opens the student's
    // records to a teacher, and unlinking ends a relationship.
    when: ({ action, accept }) => action === 'unlink' || (action === 'respond' && accept === true),
    async subject({ action, invitationId, studentId }, { identity }) {
      const { invitations, students, teacher } = await getTeachingRelationships()
      if (action === 'respond') {
        return `接受${invitations.find(({ id }) => id === invitationId)?.teacher_name || '这位教师'}的邀请，对方可查看你的学习记录`
      }
      // Both sides can unlink. One's own id means that a student leaves the teacher; another id
      // means that a teacher lets a student go.
      if (studentId === identity.userId) return `解除与${teacher?.display_name || '教师'}的师生关系`
      const student = students.find(({ id }) => id === studentId)
      return `解除与${student ? `${student.display_name}（${student.email}）` : '这名学生'}的师生关系`
    },
    otherwise: '修改师生关系',
  },
  async work({ action, email = '', invitationId = '', accept, studentId = '' }, context) {
    // Ends here without a read-back, because the relationship only comes about when the student
    // accepts. So the result says saved, but not verified.
    if (action === 'invite') {
      await run(context, () => inviteStudent(email))
      return { saved: true, summary: '邀请已提交；该邮箱的学生会收到，接受后建立师生关系' }
    }
    if (action === 'respond') await run(context, () => respondToTeacherInvitation(invitationId, accept as boolean))
    if (action === 'unlink') await run(context, () => unlinkTeacherStudent(studentId))
    const found = await run(context, getTeachingRelationships)
    if (action === 'list') {
      // Only the students are paged for the model; the other fields go along whole.
      const students = pageOf(found.students, { limit: 200 })
      return { ...found, modelResult: { ...found, students } }
    }
    // Comes before the check: the change may have been made even if the read-back doesn't show it
    // yet, and old views would then be wrong.
    dropEveryView()
    // True while the old state remains. An answered invitation must be gone, and after accepting
    // there must also be a teacher. After unlinking, a student must have no teacher, and a teacher
    // must no longer have that student in the list.
    const still =
      action === 'respond'
        ? found.invitations.some(({ id }) => id === invitationId) || (accept && !found.teacher)
        : studentId === context.identity.userId
          ? found.teacher
          : found.students.some(({ id }) => id === studentId)
    if (still) throw unread('师生关系尚未回读确认，请重试核对')
    return { ...done, action, teacher: found.teacher, summary: '师生关系已更新' }
  },
})

// Coaching

/** As many ids as the model needs to go on. */
const IDS_SHOWN = 200

const coaching = tool({
  name: 'word_coaching',
  title: '单词带背',
  description:
    '调用原单词带背流程读取、准备或恢复课堂；paper仅记录用户明确说已实际教过的词，master按明确指令标记。保存真实记录，不代学生作答。',
  inputSchema: object(
    {
      action: enumeration(['overview', 'book', 'prepare', 'get', 'start', 'paper', 'master']),
      studentId: text(100),
      bookId: text(100),
      lessonId: text(100),
      wordId: text(100),
      wordIds: strings,
      mastered: boolean,
    },
    ['action'],
  ),
  roles: ['teacher', 'admin'],
  stages: ['确认教学关系和学生', '复用带背课堂', '保存明确的实际教学记录'],
  accountData: true,
  async work(args, context): Promise<ToolResult> {
    const { action, lessonId, ...data } = args
    // The same operation with the same arguments gives the same id, so a repeated call can be
    // recognised as the same one.
    const operationId = await stableId(context.identity.userId, context.operationId, args)
    const { identity: sessionIdentity, signal } = context
    // A named lesson is addressed by its own id. Without one the operation's id takes its place,
    // so repeating a call names the same lesson instead of a further one.
    const ask = <Answer>(name: string) =>
      run(context, () => wordCoaching<Answer>(name, { ...data, id: lessonId || operationId, operationId }, { sessionIdentity, signal }))
    if (action === 'overview') return ask<ToolResult>(action)
    if (action === 'book') {
      const facts = await ask<CoachingFacts>(action)
      // A progress row alone doesn't count as studied; it needs a first study time.
      const studied = facts.progress.filter(row => row.first_studied_at).map(row => row.word_id)
      // Counts cover everything while the ids are cut: with 350 studied words the model sees 350
      // as the count and the first 200 ids.
      const shown = { studiedCount: studied.length, studiedWordIds: studied.slice(0, IDS_SHOWN), masteredCount: facts.masteredIds.length }
      return { ...facts, modelResult: { ...shown, masteredWordIds: facts.masteredIds.slice(0, IDS_SHOWN), active: facts.active ?? null } }
    }
    if (action === 'paper' || action === 'master') {
      const records = await ask<CoachingRecords>(action)
      const words = records.items.map(({ wordId }) => wordId)
      const taught = new Set(records.progress.filter(row => row.first_studied_at).map(row => row.word_id))
      // For `paper`, each returned word must now have a first study time. For `master`, the word's
      // place in the mastered list must agree with the wish, so taking the mark away is confirmed
      // by its absence. A missing `mastered` counts as false.
      const stands =
        action === 'paper'
          ? words.every(id => taught.has(id))
          : records.masteredIds.includes(args.wordId ?? '') === (args.mastered === true)
      if (!stands) throw unread('带背记录尚未回读确认，请重试核对')
      if (args.studentId) invalidate(args.studentId)
      return { ...records, ...done, modelResult: { ...done, action, count: words.length } }
    }
    // A lesson that is there already goes on where it was.
    const lesson = await ask<CoachingContext>(action === 'start' ? 'prepare' : action)
    const { id, studentId, bookId, items, state } = lesson
    // A lesson counts as ended when its state holds no further question. The count covers all
    // items, though only the first ones are passed on.
    const shown = { id, studentId, bookId, count: items.length, ended: !state.question, words: items.slice(0, IDS_SHOWN) }
    // Reading claims no save: for `get` this is false, and spreading false adds no fields.
    const saved = action !== 'get' && { saved: true, verified: true }
    return { ...lesson, ...saved, modelResult: { ...shown, ...saved } }
  },
})

// Tasks with official books

const learningTasks = tool({
  name: 'manage_learning_task',
  title: '管理学习任务',
  description: '查询或管理现有官方词书学习任务。创建沿用原界面所需截止日期；每日量未说明默认30。',
  inputSchema: object(
    {
      action: enumeration(['list', 'create', 'cancel', 'complete']),
      studentId: text(100),
      taskId: text(100),
      bookId: text(100),
      startDate: text(10),
      dueDate: text(10),
      dailyNewWords: integer(),
      note: text(500),
    },
    ['action'],
  ),
  stages: ['确认学生和词书任务', '执行所选操作', '读取实际状态'],
  accountData: true,
  async work({ action, studentId, taskId, bookId, startDate, dueDate, dailyNewWords = 30, note }, context) {
    const tasksOf = (student: string) => run(context, () => getLearningTasksForStudent(student))
    if (action === 'list') {
      // Without a student id, the list is that of the signed-in user, so students can ask for
      // their own tasks.
      const tasks = await tasksOf(studentId || context.identity.userId)
      return { tasks, modelResult: pageOf(tasks, {}) }
    }
    // Checked here and not through `roles`, because listing above is open to other accounts as
    // well.
    requireRole('teacher', 'admin')
    if (action !== 'create') {
      if (!taskId) throw new AppError('请选择实际学习任务', { code: 'CONTENT_NOT_FOUND' })
      const task = await run(context, () => getLearningTask(taskId))
      // When a student is named too, the task must belong to that student. This stops a mixed-up
      // task id from changing somebody else's task.
      if (!task || (studentId && task.student_id !== studentId)) {
        throw new AppError('未找到有权管理的学习任务', { code: 'CONTENT_NOT_FOUND' })
      }
      const status = action === 'cancel' ? 'cancelled' : 'completed'
      // A task that already has the wanted status is not written again, but it still goes through
      // the read-back below.
      const reused = task.status === status
      if (!reused) await run(context, () => updateLearningTaskStatus(taskId, status))
      // Uses the student from the task itself, since `studentId` may have been left out.
      const now = (await tasksOf(task.student_id)).find(({ id }) => id === taskId)
      if (now?.status !== status) throw unread('学习任务状态尚未回读确认，请重试核对')
      invalidate(task.student_id)
      return { ...done, action, task: now, reused }
    }
    const [student] = await resolveStudents(context, { studentIds: [studentId ?? ''] })
    // Missing details lead to a question to the user instead of an error. It also means that
    // `last` is set from here on.
    if (!bookId || !dueDate) return question('请指定官方词书和这项学习任务的截止日期')
    const { first, last } = datesOf({ startDate, dueDate })
    // Serves twice: before the write it finds an equal active task, so a repeated request creates
    // no second one; after the write it proves that the task is there. The note is not part of the
    // comparison.
    const own = async () =>
      (await tasksOf(student.id)).find(
        task =>
          task.status === 'active' &&
          task.teacher_id === context.identity.userId &&
          task.book_id === bookId &&
          task.start_date === first &&
          task.due_date === last &&
          task.daily_new_words === dailyNewWords,
      )
    const present = await own()
    if (present) return { ...done, action, task: present, reused: true }
    const wanted = {
      student_id: student.id,
      book_id: bookId,
      daily_new_words: dailyNewWords,
      start_date: first,
      due_date: last as string,
      note,
    }
    await run(context, () => createLearningTask(wanted))
    const task = await own()
    if (!task) throw unread('学习任务尚未回读确认，请重试核对')
    invalidate(student.id)
    return { ...done, action, task, summary: `已为${student.display_name}创建学习任务，每天${dailyNewWords}个` }
  },
})

// Reports

const teacherNote = tool({
  name: 'teacher_note',
  title: '管理教师评语',
  description: '读取或保存所选学生的原日报/周报评语。',
  inputSchema: object(
    {
      action: enumeration(['read', 'save']),
      studentId: text(100),
      reportType: enumeration(['daily', 'weekly']),
      periodStart: text(10),
      periodEnd: text(10),
      note: text(1500),
    },
    ['action', 'studentId', 'reportType', 'periodStart', 'periodEnd'],
  ),
  roles: ['teacher', 'admin'],
  stages: ['确认学生和报告日期', '沿原评语接口读写'],
  accountData: true,
  async work({ action, studentId, reportType, periodStart, periodEnd, note = '' }, context) {
    const first = dateKey(periodStart, '开始')
    const last = dateKey(periodEnd, '截止')
    // A week is worked out from its first day and then compared with both dates. Monday 10 to
    // Sunday 16 March 2025 passes; 11 to 17 March fails, because that week starts on the 10th. A
    // daily report needs the same day twice.
    const { start, end } = reportType === 'daily' ? { start: first, end: first } : weekBounds(first)
    if (start !== first || end !== last) throw new AppError('日报为一天，周报为周一至周日', { code: 'INVALID_ARGUMENTS' })
    if (action === 'read') return { note: await run(context, () => loadTeacherNote(studentId, reportType, first, last)) }
    // The schema has one upper length for both kinds of report; this limit depends on the kind.
    if (note.length > NOTE_LIMIT[reportType]) throw new AppError('评语超过当前报告的字数限制', { code: 'INVALID_ARGUMENTS' })
    // Passes the signed-in user's id along, which the `read` action does not, and serves both for
    // the plan below and for the read-back.
    const own = () => run(context, () => loadTeacherNote(studentId, reportType, first, last, context.identity.userId))
    // The row that is saved contains the plan for the next period as well. It is read first and
    // written back, because otherwise saving a comment would empty it.
    const next_period_plan = (await own())?.next_period_plan ?? ''
    const row = {
      student_id: studentId,
      report_type: reportType,
      period_start: first,
      period_end: last,
      teacher_comment: note,
      next_period_plan,
    }
    await run(context, () => saveTeacherNote(row))
    const saved = await own()
    if (saved?.teacher_comment !== note) throw unread('教师评语尚未回读确认')
    dropEveryView()
    return { ...saved, saved: true, verified: true }
  },
})

/**
 * A tool defined above also has to be listed here to be handed out with the others.
 */
export const teachingTools: Tool[] = [
  assignWordbook,
  cancelAssignment,
  relationships,
  teacherDashboard,
  coaching,
  learningTasks,
  teacherNote,
]
