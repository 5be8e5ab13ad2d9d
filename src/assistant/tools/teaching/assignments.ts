/*
 * Lets teachers give word books to students, take them back, and see how the class is doing. An
 * assignment is planned per student from what each has already, grouped into requests, stored as a
 * receipt, sent, and then read back from the dashboard; the result is stored once all students are
 * found there. Cancelling starts from the active rows and checks each answer. The confirmation
 * sentences come from the same functions as the work, so both follow the same rules. Changes end
 * by refreshing the lists shown, and the read helpers further down give shorter views of the same
 * rows.
 */
import { AppError } from '../../../cloud/errors.ts'
import { getDaysOfClass } from '../../../cloud/learning/events.ts'
import { getMyDictationAssignments } from '../../../cloud/teaching/dictations.ts'
import { getLatestStudyDays } from '../../../cloud/teaching/students.ts'
import {
  assignTeacherWordbook,
  cancelTeacherWordbookAssignment,
  getTeacherContentDashboard,
  getUserWordbookItems,
  getUserWordbooks,
  type TeacherWordbookAssignment,
  type WordbookAssignment,
} from '../../../cloud/wordbooks.ts'
import { addStudyDays, weekBounds } from '../../../engine/study-day.ts'
import { currentStudyDay } from '../../../learning/study-day.ts'
import { loadUserWordbookCatalog } from '../../../library/own/user-wordbooks.ts'
import { invalidateTeacherContentDashboard, withoutReplaced } from '../../../teaching/content.ts'
import { dailyValue, learningTotals, rowsBetween } from '../../../teaching/statistics.ts'
import { invalidate as forgetStudents } from '../../../teaching/student-data.ts'
import { calendarDay, dateKey, stableId } from '../keys.ts'
import { get, put, recordKey } from '../records.ts'
import { idOrName, integer, object, text, type ValueOf } from '../schema.ts'
import { DONE, nothingThere, pageOf, paging, run, type ToolContext, type ToolResult, tool, unread } from '../tool.ts'
import { type AccountRow, namesOf, newcomersText, resolveStudents, studentsSchema } from './accounts.ts'

/** Word books that teachers give their students. */

/** Shown lists have what the assistant has changed. That they can't be read now undoes nothing. */
export async function refreshWordbooks(context: ToolContext): Promise<void> {
  forgetStudents()
  invalidateTeacherContentDashboard()
  await run(context, () => loadUserWordbookCatalog(true).catch(() => {}))
}

/** First and last day of a plan, as they were asked for. Nobody can do a task whose last day is over. */
export function datesOf({ startDate, dueDate, durationDays }: { startDate?: string; dueDate?: string; durationDays?: number }) {
  const today = calendarDay()
  const first = dateKey(startDate || today, '开始')
  // A given last day goes before a number of days. The first day counts as one of them: 7 days
  // from the 1st end on the 7th, hence the minus one. With neither, the plan has no end.
  const last = dueDate ? dateKey(dueDate, '截止') : durationDays ? addStudyDays(first, durationDays - 1) : null
  if (last && last < first) throw new AppError('截止日期不能早于开始日期', { code: 'INVALID_ARGUMENTS' })
  if (last && last < today) throw new AppError(`截止日期${last}已经过去，今天是${today}`, { code: 'INVALID_ARGUMENTS' })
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
  /**
   * Without a result, the requests may have been sent in part, in full or not at all.
   */
  requests: AssignmentRequest[]
  result?: ToolResult
}

interface Revision {
  title: string
  count: number
}

/** The revision that is to be given, of a book of the teacher's own. */
async function ownRevision(context: ToolContext, revisionId: string, wordbookId?: string): Promise<Revision> {
  if (wordbookId) {
    // One item is enough, because just the book and its revision are looked at, not the words.
    const page = await run(context, () => getUserWordbookItems(wordbookId, { revisionId, singlePage: true, limit: 1 }))
    // No page at all leaves both undefined, and then the checks below fail like those of a wrong
    // book.
    const { wordbook, revision } = page ?? {}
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
  // Without the book's id, a revision is found if it is the current one of a book in the
  // dashboard. Older ones need the id, which leads to the branch above.
  const book = wordbooks.find(({ current_revision_id, archived_at }) => current_revision_id === revisionId && !archived_at)
  if (!book) throw new AppError('请先保存并选择有权布置的教师词书版本', { code: 'REVISION_NOT_FOUND' })
  return { title: book.title, count: book.item_count }
}

const MOST_A_DAY = 1000

interface Plan {
  startDate?: string
  dueDate?: string
  dailyNewWords?: number
  durationDays?: number
}

/** What students have of the book, in all its versions. */
async function givenOf(context: ToolContext, { revisionId, wordbookId }: { revisionId: string; wordbookId?: string }) {
  const { wordbooks } = await run(context, getTeacherContentDashboard)
  // Either key will do, since callers may know the revision alone. A book that isn't found counts
  // as given to nobody.
  const book = wordbooks.find(({ id, current_revision_id }) => id === wordbookId || current_revision_id === revisionId)
  return book?.assignments.filter(({ status }) => status !== 'cancelled') ?? []
}

/**
 * What each of the students is asked to do, one request for all who get the same. Who changes one thing of a task keeps the rest, each student
 * their own, unless its time is over. Whoever names only the number of days gets the daily words and the last day from it.
 */
function planned(
  given: readonly TeacherWordbookAssignment[],
  { revisionId, durationDays, ...wanted }: Plan & { revisionId: string },
  students: readonly AccountRow[],
  count: number,
): AssignmentRequest[] {
  // Rows of this very revision are sorted to the front, so that `find` below prefers them; a row
  // of another version serves where there is none.
  const isThis = (row: TeacherWordbookAssignment) => row.revision_id === revisionId
  // The book may have been revised since it was given.
  const rows = given.filter(row => row.status === 'active').sort((a, b) => Number(isThis(b)) - Number(isThis(a)))
  // A task that ends today isn't over yet, and one without a last day never is.
  const isOver = ({ due_date }: TeacherWordbookAssignment) => Boolean(due_date && due_date < calendarDay())
  // Rounded up, so that the words fit into the days: 100 words in 7 days make 15 a day. The bounds
  // keep an empty book at 1 and 5000 words in 2 days at 1000 instead of 2500. Without a number of
  // days it is 30.
  const daily = durationDays ? Math.min(MOST_A_DAY, Math.max(1, Math.ceil((count || 0) / durationDays))) : 30
  const requests = new Map<string, AssignmentRequest>()
  for (const { id } of students) {
    // A number of days asks for a new plan, so nothing is kept from the present task then, neither
    // its start nor its end.
    const present = durationDays ? undefined : rows.find(row => row.student_id === id && !isOver(row))
    const { first, last } = datesOf({
      startDate: wanted.startDate || present?.start_date,
      dueDate: wanted.dueDate || present?.due_date || undefined,
      durationDays,
    })
    // What is asked for goes first, then what the student has, then the computed or usual number.
    const plan = { startDate: first, dueDate: last, dailyNewWords: wanted.dailyNewWords ?? present?.daily_new_words ?? daily }
    // The plan itself is the key: if two students get 30 a day and a third keeps 20, there are two
    // requests, the first with both ids.
    const key = JSON.stringify(plan)
    requests.set(key, { revisionId, ...plan, studentIds: [...(requests.get(key)?.studentIds ?? []), id] })
  }
  return [...requests.values()]
}

/** How a task ends, behind what it is. */
export const endText = (dueDate: unknown) => (dueDate ? `，${dueDate}截止` : '')

/** Who has learnt all of the book before, as one of their weak words: they aren't asked for it, and it counts as done at once. */
export function finishedText(assignments: readonly Pick<TeacherWordbookAssignment, 'student_name' | 'status'>[]): string {
  // A row counts as learnt before when it is completed right after being given; other states add
  // no name.
  const names = assignments.flatMap(({ status, student_name }) => (status === 'completed' ? student_name : []))
  return names.length > 0 ? `；${names.join('、')}已学过全部词条，任务显示为已完成` : ''
}

/** The students' rows that say what was asked for. A book can have been given before: its older versions go on until this one begins. */
async function standing(context: ToolContext, requests: readonly AssignmentRequest[]) {
  const { wordbooks } = await run(context, getTeacherContentDashboard)
  const rows = wordbooks.flatMap(({ assignments }) => assignments)
  // A row must agree in revision, student, daily words and both days. One left from an earlier
  // plan therefore doesn't pass for the new one. Students without such a row are dropped, which
  // makes the list shorter than the students asked for; the caller notices by that.
  return requests.map(request => {
    const given = request.studentIds.flatMap(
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
    // Compared by identity, which works because the found rows come from these same books.
    const book = wordbooks.find(({ assignments }) => assignments.some(row => given.includes(row)))
    // Active rows of another revision mean that the same student still has an older version of
    // this book.
    const isOlder = (row: TeacherWordbookAssignment) =>
      row.status === 'active' && row.revision_id !== request.revisionId && request.studentIds.includes(row.student_id)
    return { given, replaces: book?.assignments.some(isOlder) ?? false }
  })
}

export const assignWordbook = tool({
  name: 'assign_wordbook',
  title: '布置词书',
  description:
    '布置已保存的教师词书真实修订给授权学生并回读；旧版同时传wordbookId。已在进行的，未给的保持不变；新布置默认每日30、不造截止日期。',
  inputSchema: object(
    {
      revisionId: text(100),
      wordbookId: idOrName('wordbook'),
      studentIds: studentsSchema,
      dailyNewWords: integer(),
      durationDays: integer(1, 3650),
      startDate: text(10),
      dueDate: text(10),
    },
    ['revisionId'],
  ),
  roles: ['teacher', 'admin'],
  accountData: true,
  confirmation: {
    async subject(args, context) {
      const students = await resolveStudents(context, args.studentIds)
      const { title, count } = await ownRevision(context, args.revisionId, args.wordbookId)
      // Read for two uses: the plans keep what students have, and the last part of the sentence
      // names those who have nothing yet.
      const given = await givenOf(context, args)
      const tasks = planned(given, args, students, count).map(({ studentIds, dailyNewWords, startDate, dueDate }) => {
        const who = namesOf(students.filter(({ id }) => studentIds.includes(id)))
        return `${who}，每天${dailyNewWords}个，${startDate}开始${endText(dueDate)}`
      })
      return `将《${title}》布置给${tasks.join('；')}${newcomersText(students, id => given.some(row => row.student_id === id))}`
    },
    otherwise: '布置词书',
  },
  async work(args, context) {
    // Made from user, operation and arguments, so a retry of the same operation comes to the same
    // receipt, and a different request to another.
    const id = await stableId(context.identity.userId, 'assignment', context.operationId, args)
    const key = recordKey(context, 'assignment', id)
    const known = await run(context, () => get<AssignmentReceipt>(key))
    // A finished operation is answered from its receipt, and nothing is sent a second time.
    if (known?.result) return { ...known.result, reused: true }
    // On a retry the students are the ids in the stored requests, not the names looked up anew.
    // They are still checked against those the caller may give something now.
    const students = await resolveStudents(context, known?.requests.flatMap(({ studentIds }) => studentIds) ?? args.studentIds)
    const { title, count } = await ownRevision(context, args.revisionId, args.wordbookId)
    const requests = known?.requests ?? planned(await givenOf(context, args), args, students, count)
    // Must be stored before the first request goes out. If sending breaks off halfway, the next
    // run finds the same requests and sends them all again, instead of planning from half-changed
    // rows.
    if (!known) await run(context, () => put(key, { requests }))
    for (const request of requests) await run(context, () => assignTeacherWordbook(request))
    const found = await standing(context, requests)
    const assignments = found.flatMap(({ given }) => given)
    const replaces = found.some(({ replaces }) => replaces)
    const { revisionId } = args
    // No result is stored on this way out, so the receipt stays open and a retry sends and reads
    // again.
    if (assignments.length < students.length) {
      const details = { revisionId, studentIds: students.map(({ id }) => id) }
      throw new AppError('布置已提交，但回读尚未确认，请重试核对', { code: 'ASSIGNMENT_READBACK_FAILED', details })
    }
    const tasks = requests.map(({ studentIds, dailyNewWords, dueDate }) => {
      const names = students.flatMap(({ id, display_name }) => (studentIds.includes(id) ? display_name : [])).join('、')
      return `${names}，每天${dailyNewWords}个${endText(dueDate)}`
    })
    // There is at least one request, because resolving fails without students. Its numbers are
    // reported for all just when it is the only one.
    const [{ dailyNewWords, startDate, dueDate }] = requests
    const result: ToolResult = {
      assigned: true,
      saved: true,
      verified: true,
      revisionId,
      title,
      ...(requests.length === 1 && { dailyNewWords, startDate, dueDate }),
      // All of 45 rows, three times over, is more than small models take.
      assignments: assignments.map(({ student_name, status }) => ({ student_name, status })),
      summary: `已将《${title}》布置给${tasks.join('；')}${finishedText(assignments)}${replaces ? '；从开始那天起代替之前布置的版本' : ''}`,
    }
    // The receipt is closed before the lists are refreshed: from here on, a retry is answered from
    // it.
    await run(context, () => put(key, { requests, result }))
    await refreshWordbooks(context)
    return result
  },
})

/** Tasks with all who have the same, as the model is shown them: in a term, a class has hundreds. */
export function byTask<Task extends object, Name extends string>(name: Name, given: readonly (readonly [task: Task, who: string])[]) {
  const rows = new Map<string, { task: Task; who: string[] }>()
  for (const [task, who] of given) {
    // Tasks are the same when their JSON is, and that includes the order of fields, so callers
    // must build all their tasks alike. Groups keep the order in which they first appear.
    const key = JSON.stringify(task)
    rows.set(key, { task, who: [...(rows.get(key)?.who ?? []), who] })
  }
  return [...rows.values()].map(({ task, who }) => ({ ...task, [name]: who }))
}

/**
 * Just the fields that a student's own row and a teacher's row have in common, so that both can be
 * shown by one function.
 */
type Given = Pick<WordbookAssignment, 'status' | 'start_date' | 'due_date' | 'daily_new_words'>
const givenBook = (title: string, { status, start_date, due_date, daily_new_words }: Given) => ({
  title,
  status,
  startDate: start_date,
  dueDate: due_date,
  dailyNewWords: daily_new_words,
})

const PAPERS_SHOWN = 20

/** What teachers have given to the account itself beside tasks with official books, as its page 任务 has it: their own word books, and dictations. */
export async function ownGiven(context: ToolContext) {
  const [books, papers] = await run(context, () => Promise.all([getUserWordbooks('assigned'), getMyDictationAssignments()]))
  // Books without an assignment are left out, and of the dictations the first ones up to the limit
  // are kept, in the order in which they come.
  return {
    wordbooks: books.flatMap(({ title, assignment }) => (assignment ? givenBook(title, assignment) : [])),
    dictations: papers.slice(0, PAPERS_SHOWN).map(({ paper, assigned_at, due_at, status }) => ({
      title: paper.title,
      items: paper.item_count,
      assignedAt: assigned_at,
      dueAt: due_at,
      status,
    })),
  }
}

/** Those that these students have from their teacher. */
export async function givenBooksOf(context: ToolContext, students: readonly AccountRow[]) {
  const { wordbooks } = await run(context, getTeacherContentDashboard)
  return wordbooks.flatMap(({ title, assignments }) =>
    assignments
      .filter(({ status, student_id }) => status !== 'cancelled' && students.some(({ id }) => id === student_id))
      .map(row => ({ ...givenBook(title, row), student: row.student_name })),
  )
}

/** Do students have the book now? Those who have learnt all of it review it. */
export async function isGiven(context: ToolContext, wordbookId: string): Promise<boolean> {
  const { wordbooks } = await run(context, getTeacherContentDashboard)
  const given = wordbooks.find(({ id }) => id === wordbookId)?.assignments ?? []
  return given.some(({ status }) => status === 'active' || status === 'completed')
}

/** Teachers rarely say the whole title. */
export function unknownBook(books: readonly { title: string }[]) {
  // With no books to offer, the message leaves out the list and the words before it.
  const titles = books.map(({ title }) => title).join('、')
  return nothingThere(`这本词书${titles && `，可选：${titles}`}`)
}

/** The students who still have the book, with what was given to them. */
async function openAssignments(context: ToolContext, { wordbookId, revisionId, studentIds }: Taken) {
  const students = await resolveStudents(context, studentIds)
  const { wordbooks } = await run(context, getTeacherContentDashboard)
  const book = wordbooks.find(({ id }) => id === wordbookId)
  // Without a revision, all versions that a student still has are meant.
  const rows = (book?.assignments ?? []).filter(row => row.status === 'active' && (!revisionId || row.revision_id === revisionId))
  // A student with two active versions appears twice here, once for each row to cancel, but once
  // in `who` below, which is for naming people.
  const given = rows.flatMap(row => students.filter(({ id }) => id === row.student_id).map(student => ({ id: row.id, student })))
  // A book that isn't there fails differently from one that nobody has any more; the first offers
  // the titles that can still be cancelled.
  if (!book) throw unknownBook(wordbooks.filter(({ assignments }) => assignments.some(({ status }) => status === 'active')))
  if (!given.length) throw nothingThere('还在进行的布置')
  return { title: book.title, given, who: students.filter(student => given.some(row => row.student === student)) }
}

const takenSchema = object({ wordbookId: idOrName('wordbook'), revisionId: text(100), studentIds: studentsSchema }, [
  'wordbookId',
  'studentIds',
])
type Taken = ValueOf<typeof takenSchema>

export const cancelWordbookAssignment = tool({
  name: 'cancel_wordbook_assignment',
  title: '取消词书任务',
  description: '取消布置给这些学生的词书；只取消其中一版才给revisionId。',
  inputSchema: takenSchema,
  roles: ['teacher', 'admin'],
  accountData: true,
  confirmation: {
    async subject(args, context) {
      const { title, who } = await openAssignments(context, args)
      return `取消布置给${namesOf(who)}的《${title}》`
    },
    otherwise: '取消词书布置',
  },
  async work(args, context) {
    // Looked up again after the confirmation, so what gets cancelled are the rows that are active
    // now.
    const { title, given, who } = await openAssignments(context, args)
    const ended: [ReturnType<typeof givenBook>, string][] = []
    // One after the other: if one fails, those before it stay cancelled. A later call goes on with
    // the rest, since cancelled rows are no longer among the active ones.
    for (const { id, student } of given) {
      const assignment = await run(context, () => cancelTeacherWordbookAssignment(id))
      // The answer must be about this very row and say that it is cancelled; an empty answer fails
      // too.
      if (assignment?.id !== id || assignment.status !== 'cancelled') throw unread('取消布置尚未确认，请重试核对')
      ended.push([givenBook(title, assignment), student.display_name])
    }
    await refreshWordbooks(context)
    const names = who.map(({ display_name }) => display_name).join('、')
    // Whoever wants it back wants it as it was.
    const tasks = byTask('students', ended)
    return { ...DONE, cancelled: true, tasks, summary: `已取消布置给${names}的《${title}》，已有学习记录保留` }
  },
})

/** What each of these students did in the last seven days, and since Monday: whoever is compared is compared by the same days. */
async function weekOfClass(studentIds: readonly string[], context: ToolContext) {
  const today = currentStudyDay()
  // Six days back and today make seven. The start of the week is never further back than that, so
  // one read serves both the week's totals and the single days.
  const rows = await run(context, () => getDaysOfClass(studentIds, addStudyDays(today, -6)))
  // Given back as a function, so that the class is read once and each student's part is then
  // picked out of the rows.
  return (id: string) => {
    const own = rows.filter(row => row.user_id === id)
    const { newWords, reviewWords } = learningTotals(rowsBetween(own, weekBounds(today).start, today))
    const days = own.map(row => ({
      date: row.study_date,
      newWords: dailyValue(row, 'newWords'),
      planned: row.asked_new ?? row.target_new,
      reviewed: dailyValue(row, 'reviewWords'),
    }))
    // Days with nothing learnt or reviewed are dropped, even if words were planned for them, so
    // the list can have gaps.
    return { thisWeek: { newWords, reviewed: reviewWords }, days: days.filter(day => day.newWords + day.reviewed > 0) }
  }
}

/** How far the students are with a book. */
const progressOf = (assignments: readonly TeacherWordbookAssignment[]) =>
  byTask(
    'learned',
    assignments.map(({ status, start_date, due_date, daily_new_words, student_name, learned_count, total_count }) => [
      { status, startDate: start_date, dueDate: due_date, dailyNewWords: daily_new_words },
      `${student_name} ${learned_count}/${total_count}`,
    ]),
  )

export const getTeacherDashboard = tool({
  name: 'get_teacher_dashboard',
  title: '读取教学任务',
  reads: true,
  description:
    '读取当前账号教师词书、布置给了谁和各人背了多少（given）、默写任务（notHandedIn是没交的人），及全部学生最近学习的日期、本周合计和近7天每天新学、复习的词数，planned是当天该新学几个（排名、谁没背或没背完看这里）。布置了哪些任务用manage_learning_task的list，那里还有官方词书的。',
  inputSchema: object(paging),
  roles: ['teacher', 'admin'],
  accountData: true,
  async work(wanted, context) {
    const [dashboard, latest] = await run(context, () => Promise.all([getTeacherContentDashboard(), getLatestStudyDays()]))
    const lastDays = new Map(latest.map(row => [row.user_id, row.study_date]))
    // The same paging applies to students, books and papers alike, each list with its own counts;
    // just the items on the page are turned into their short form.
    const page = <Item, Shown>(items: readonly Item[], show: (item: Item) => Shown) => {
      const found = pageOf(items, wanted)
      return { ...found, items: found.items.map(show) }
    }
    const shown = pageOf(dashboard.students, wanted)
    // The students are paged before their days are read, so that the query covers those on this
    // page and not the whole class.
    const ids = shown.items.map(({ id }) => id)
    const weekOf = await weekOfClass(ids, context)
    // A student without any study day gets null, not a missing field.
    const students = shown.items.map(({ id, display_name: name }) => ({ id, name, lastStudied: lastDays.get(id) ?? null, ...weekOf(id) }))
    // A short form for the model: renamed fields, counts in place of papers' rows, and books' rows
    // grouped by task. The full dashboard is returned beside it.
    const modelResult = {
      students: { ...shown, items: students },
      wordbooks: page(dashboard.wordbooks, book => ({
        id: book.id,
        title: book.title,
        revisionId: book.current_revision_id,
        items: book.item_count,
        archived: Boolean(book.archived_at),
        given: progressOf(withoutReplaced(book.assignments)),
      })),
      papers: page(dashboard.papers, paper => ({
        id: paper.id,
        title: paper.title,
        createdAt: paper.created_at,
        status: paper.status,
        items: paper.item_count,
        given: paper.assignments.length,
        completed: paper.assignments.filter(({ status }) => status === 'completed').length,
        notHandedIn: paper.assignments.flatMap(({ status, student_name }) => (['assigned', 'opened'].includes(status) ? student_name : [])),
      })),
    }
    return { ...dashboard, modelResult }
  },
})
