/*
 * Lets the assistant manage who teaches whom, word lessons, tasks with official books and
 * teachers' notes. Each tool pairs a confirmation, which puts the coming change into a sentence,
 * with the work that carries it out. Tasks and notes share helpers between the two (plannedTask,
 * openTasks, periodOf), so a rule changed there changes what is announced and what is done alike.
 * Changes are followed by a check of the resulting records, and a mismatch throws instead of
 * reporting success. Cached student data or views are dropped after that check, since they would
 * otherwise show the state before.
 */
import { getLearningItemsByIds, getPublishedWordbooks } from '../../../cloud/content.ts'
import { AppError } from '../../../cloud/errors.ts'
import type { LearningTaskRow } from '../../../cloud/rows.ts'
import { type CoachingContext, type CoachingFacts, type CoachingRecords, wordCoaching } from '../../../cloud/teaching/coaching.ts'
import { loadTeacherNote, NOTE_LIMIT, type ReportType, saveTeacherNote } from '../../../cloud/teaching/reports.ts'
import {
  getTeachingRelationships,
  inviteStudent,
  respondToTeacherInvitation,
  unlinkTeacherStudent,
} from '../../../cloud/teaching/students.ts'
import { createLearningTask, getLearningTasksForStudent, taskOn, updateLearningTaskStatus } from '../../../cloud/teaching/tasks.ts'
import { canManageTeacherContent, normalizedProfileRole } from '../../../core/routes.ts'
import { weekBounds } from '../../../engine/study-day.ts'
import { invalidate } from '../../../teaching/student-data.ts'
import { dropEveryView } from '../../../teaching/views.ts'
import { calendarDay, dateKey, stableId } from '../keys.ts'
import { boolean, enumeration, idOrName, integer, object, strings, text } from '../schema.ts'
import { DONE, given, nothingThere, pageOf, question, requireRole, run, type ToolContext, type ToolResult, tool, unread } from '../tool.ts'
import { type AccountRow, accounts, nameOf, namesOf, newcomersText, resolveStudents, studentsSchema } from './accounts.ts'
import { byTask, datesOf, givenBooksOf, ownGiven } from './assignments.ts'

/** What teachers do with the assistant's help. */

// Teachers and students

export const manageTeachingRelationship = tool({
  name: 'manage_teaching_relationship',
  title: '管理师生关系',
  reads: ['list'],
  description: '读取师生关系、邀请学生、接受/拒绝邀请或解绑学生，权限由原服务端校验。',
  inputSchema: object(
    {
      action: enumeration(['list', 'invite', 'respond', 'unlink']),
      email: text(200),
      invitationId: text(100),
      accept: boolean,
      studentId: idOrName('student'),
    },
    ['action'],
  ),
  accountData: true,
  // Who teaches somebody reads everything that the student learns.
  confirmation: {
    async subject({ action, email, invitationId, accept, studentId }, { identity }) {
      if (action === 'invite') return `邀请 ${given(email, '学生的邮箱')} 做你的学生`
      // Invitations, students and teacher come from one reading, so the sentence names the people
      // behind the ids. An id that is not among them stops here, before anything is changed.
      const { invitations, students, teacher } = await getTeachingRelationships()
      if (action === 'respond') {
        const invitation = invitations.find(({ id }) => id === invitationId)
        if (!invitation) throw nothingThere('这份邀请')
        const whose = `${invitation.teacher_name || '这位教师'}的邀请`
        return given(accept, 'accept') ? `接受${whose}，对方可查看你的学习记录` : `拒绝${whose}`
      }
      // Either side can end the relationship. One's own id means that a student leaves the
      // teacher; another id has to be one of the caller's students.
      if (studentId === identity.userId) return `解除与${teacher?.display_name || '教师'}的师生关系`
      const student = students.find(({ id }) => id === studentId)
      if (!student) throw nothingThere('这名学生')
      return `解除与${student.display_name}（${student.email}）的师生关系`
    },
    otherwise: '修改师生关系',
  },
  async work({ action, email = '', invitationId = '', accept, studentId = '' }, context) {
    if (action === 'invite') {
      await run(context, () => inviteStudent(email))
      // Nothing is read back for an invitation: the relationship exists only once the student
      // accepts, so the summary promises no more than that it was sent.
      return { saved: true, summary: '邀请已提交；该邮箱的学生会收到，接受后建立师生关系' }
    }
    if (action === 'respond') await run(context, () => respondToTeacherInvitation(invitationId, accept as boolean))
    if (action === 'unlink') await run(context, () => unlinkTeacherStudent(studentId))
    // Serves twice: it is the answer to "list", and for the other two actions the state by which
    // their change is checked.
    const found = await run(context, getTeachingRelationships)
    if (action === 'list') {
      const students = pageOf(found.students, { limit: 200 })
      return { ...found, modelResult: { ...found, students } }
    }
    dropEveryView()
    // Truthy while the old state lasts. After a response the invitation must be gone and, if it
    // was accepted, a teacher must be there; after unlinking, the teacher or the student must have
    // disappeared, depending on whose id was given.
    const still =
      action === 'respond'
        ? found.invitations.some(({ id }) => id === invitationId) || (accept && !found.teacher)
        : studentId === context.identity.userId
          ? found.teacher
          : found.students.some(({ id }) => id === studentId)
    if (still) throw unread('师生关系尚未回读确认，请重试核对')
    return { ...DONE, action, teacher: found.teacher }
  },
})

// Coaching

const studentOf = ({ studentId = '' }: { studentId?: string }, context: ToolContext) => resolveStudents(context, [studentId])

/** As many ids as the model needs to go on. */
const IDS_SHOWN = 200

export const coachWords = tool({
  name: 'word_coaching',
  title: '单词带背',
  reads: ['overview', 'book', 'get'],
  description:
    '调用原单词带背流程读取、准备或恢复课堂；book是学生在一本官方词书里背了多少；paper仅记录用户明确说已实际教过的词，master按明确指令标记，都要给含有这些词的官方词书bookId。保存真实记录，不代学生作答。',
  inputSchema: object(
    {
      action: enumeration(['overview', 'book', 'prepare', 'get', 'start', 'paper', 'master']),
      studentId: idOrName('student'),
      bookId: idOrName('official'),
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
  confirmation: {
    async subject(args, context) {
      const { action, lessonId, wordId = '', wordIds = [], mastered = true, studentId = '', bookId = '' } = args
      // These two write learning records directly, without a lesson. They need the book, and their
      // sentence lists the words by name.
      const marks = action === 'paper' || action === 'master'
      if (marks && !bookId) throw new AppError('请给出含有这些词的官方词书', { code: 'INVALID_ARGUMENTS' })
      // Going on with a named lesson replaces nothing, so there is no sentence for it.
      if (!marks && lessonId) return null
      const who = namesOf(await studentOf(args, context))
      if (!marks) {
        const { identity: sessionIdentity, signal } = context
        // Looks whether a group of words is still unfinished for this student and book. Only then
        // does a new lesson cost something, and only then is there a sentence.
        const { active } = await wordCoaching<CoachingFacts>('book', { studentId, bookId }, { sessionIdentity, signal })
        return active ? `开始${who}的新一组带背，没有完成的那一组不再继续` : null
      }
      // "paper" takes the list wordIds, "master" the single wordId. The ids are turned into words
      // here, because a person can't judge a list of ids.
      const { words } = await getLearningItemsByIds(action === 'paper' ? wordIds : [wordId], [])
      if (!words.length) throw nothingThere('这些单词')
      const listed = words.map(({ lemma }) => lemma).join('、')
      return `${who}的学习记录：${listed}${action === 'paper' ? '已教过' : mastered ? '已掌握，不再安排' : '尚未掌握'}`
    },
    otherwise: '更改学生的学习记录',
  },
  async work(args, context): Promise<ToolResult> {
    const { action, lessonId, mastered = true, ...place } = args
    // The default of true for mastered is sent only with "master"; the other actions go out
    // without the field.
    const data = action === 'master' ? { ...place, mastered } : place
    const operationId = await stableId(context.identity.userId, context.operationId, args)
    const { identity: sessionIdentity, signal } = context
    // Sends one action with the shared arguments. A named lesson keeps its id, while a new one
    // takes the operation's id, which is derived from the user, the operation and the arguments.
    const ask = <Answer>(name: string) =>
      run(context, () => wordCoaching<Answer>(name, { ...data, id: lessonId || operationId, operationId }, { sessionIdentity, signal }))
    if (action === 'overview') return ask<ToolResult>(action)
    if (action === 'book') {
      const facts = await ask<CoachingFacts>(action)
      const studied = facts.progress.filter(row => row.first_studied_at).map(row => row.word_id)
      // The counts are taken from the full lists and the ids cut afterwards: with 350 studied
      // words the model reads 350 but gets 200 ids. The caller still receives all the facts.
      const shown = { studiedCount: studied.length, studiedWordIds: studied.slice(0, IDS_SHOWN), masteredCount: facts.masteredIds.length }
      return { ...facts, modelResult: { ...shown, masteredWordIds: facts.masteredIds.slice(0, IDS_SHOWN), active: facts.active ?? null } }
    }
    if (action === 'paper' || action === 'master') {
      const records = await ask<CoachingRecords>(action)
      const words = records.items.map(({ wordId }) => wordId)
      // A progress row alone doesn't mean that a word was taught; it must have a first day of
      // study.
      const taught = new Set(records.progress.filter(row => row.first_studied_at).map(row => row.word_id))
      // For "paper", each returned word must have been studied. For "master", being in the list
      // must agree with what was wanted: mastered false with the id absent gives false === false,
      // which stands.
      const stands = action === 'paper' ? words.every(id => taught.has(id)) : records.masteredIds.includes(args.wordId ?? '') === mastered
      if (!stands) throw unread('带背记录尚未确认保存，请重试核对')
      if (args.studentId) invalidate(args.studentId)
      return { ...records, ...DONE, modelResult: { ...DONE, action, count: words.length } }
    }
    // A lesson that is there already goes on where it was.
    const lesson = await ask<CoachingContext>(action === 'start' ? 'prepare' : action)
    const { id, studentId, bookId, items, state } = lesson
    // A lesson without a next question is over. As with the book, count covers all words even
    // where the list is cut.
    const shown = { id, studentId, bookId, count: items.length, ended: !state.question, words: items.slice(0, IDS_SHOWN) }
    // False when a lesson is only read, and spreading false adds nothing, so "get" never claims to
    // have saved.
    const saved = action !== 'get' && { saved: true, verified: true }
    return { ...lesson, ...saved, modelResult: { ...shown, ...saved } }
  },
})

// Tasks with official books

interface WantedTask {
  /**
   * Everything is optional, because what is left out is taken from the task that the student has
   * already.
   */
  bookId?: string
  startDate?: string
  dueDate?: string
  dailyNewWords?: number
  note?: string
}

/** The task as it is to be: who changes one thing of what the student does with this book keeps the rest. Null without a last day. */
function plannedTask({ bookId, startDate, dueDate, dailyNewWords, note }: WantedTask, tasks: readonly LearningTaskRow[]) {
  // Days are compared as text, which works only while they are written year first with leading
  // zeros, like '2025-03-09'. A task whose last day is today still counts.
  const ofBook = tasks.filter(task => task.book_id === bookId && task.due_date >= calendarDay())
  // Looks for the task to be changed within the wanted days. Without a last day the search is
  // open-ended, as '9999-12-31' sorts behind any day in ordinary use.
  const present = taskOn(ofBook, startDate || calendarDay(), dueDate || '9999-12-31')
  // With a present task until 2025-03-31 at 20 a day and only dailyNewWords 10 wanted, its dates
  // are handed on, and the plan differs from the old one in the 10 alone.
  const { first, last } = datesOf({ startDate: startDate || present?.start_date, dueDate: dueDate || present?.due_date })
  // The daily number goes from the wish to the present task and then to 30. A blank note counts as
  // none given and keeps the present one, unlike the number, where a 0 would be taken as it is.
  return (
    last && {
      daily_new_words: dailyNewWords ?? present?.daily_new_words ?? 30,
      start_date: first,
      due_date: last,
      note: note?.trim() || present?.note || undefined,
      ...(present && { review_mode: present.review_mode }),
    }
  )
}

const bookOf = async (bookId: string) => `《${(await getPublishedWordbooks()).find(({ id }) => id === bookId)?.name ?? '官方词书'}》`

/** All of whom the same is said, together. */
function together<Row extends { student: AccountRow; text: string }>(rows: readonly Row[]) {
  // The set keeps the order in which texts first appear, and with it the order of the students.
  // For A "x", B "y", C "x" the result is "x" with A and C, then "y" with B.
  const texts = [...new Set(rows.map(({ text }) => text))]
  // Students are told apart by object, not by id, so rows about one student must carry the same
  // account object. Then somebody with two tasks of the same text is named once.
  return texts.map(text => ({ text, students: [...new Set(rows.filter(row => row.text === text).map(({ student }) => student))] }))
}

/** What the students are to do. Null where nobody has a last day: the work asks for it. Where some have, it would change theirs before it asks. */
async function plansText(wanted: WantedTask & { bookId: string }, students: readonly AccountRow[]): Promise<string | null> {
  const plans: { student: AccountRow; text: string }[] = []
  // All tasks are read at the same time, but the answers keep the order of the students, so the
  // sentences do too.
  const each = await Promise.all(students.map(async student => ({ student, tasks: await getLearningTasksForStudent(student.id) })))
  for (const { student, tasks } of each) {
    const plan = plannedTask(wanted, tasks)
    if (!plan) continue
    const { start_date, due_date, daily_new_words, note } = plan
    // A student has one official book at a time.
    const other = taskOn(tasks, start_date, due_date)
    // Only a different book is worth a warning. A new task with the same book is the usual way of
    // changing it.
    const instead = other && other.book_id !== wanted.bookId ? `\n这些天不再背之前布置的${await bookOf(other.book_id)}` : ''
    const text = `${start_date}至${due_date}，每天${daily_new_words}个${note ? `，并留言：${note}` : ''}${instead}`
    plans.push({ student, text })
  }
  if (!plans.length) return null
  // Maps a student with a plan to nothing and one without to the name, so filtering and naming
  // happen in one pass.
  const without = students.flatMap(student => (plans.some(plan => plan.student === student) ? [] : student.display_name))
  // All or nobody: if two of three students have this book and no last day is given, the third is
  // named in the error and nothing is set for the other two either.
  if (without.length > 0) {
    const message = `${without.join('、')}现在没有这项任务：要一起布置，请说明截止日期；不要的话，只写其余的学生`
    throw new AppError(message, { code: 'INVALID_ARGUMENTS' })
  }
  const book = await bookOf(wanted.bookId)
  const given = together(plans).map(({ text, students }) => `给${namesOf(students)}布置学习任务：${book}，${text}`)
  // Any task with this book that was not cancelled counts as having it, including one that is
  // completed or past. newcomersText gets the students with this test, to tell who would be new to
  // the book.
  const having = each.filter(({ tasks }) => tasks.some(task => task.book_id === wanted.bookId && task.status !== 'cancelled'))
  return given.join('\n') + newcomersText(students, id => having.some(({ student }) => student.id === id))
}

/** Whose tasks are meant. Who names one that is there needn't say whose it is. */
const studentsOfTask = (
  context: ToolContext,
  { action, taskId, studentIds }: { action: string; taskId?: string; studentIds?: string[] },
) => (action !== 'create' && taskId && !studentIds?.length ? accounts(context) : resolveStudents(context, studentIds))

/** What the students still have to do, all of it or what is named. A task that was replaced is among it: it would count again. */
async function openTasks(students: readonly AccountRow[], { bookId, taskId }: { bookId?: string; taskId?: string }) {
  // An id that is missing or empty narrows nothing, so with neither, all active tasks up to and
  // including those that end today are taken.
  const isOpen = ({ id, status, due_date, book_id }: LearningTaskRow) =>
    status === 'active' && due_date >= calendarDay() && (!bookId || book_id === bookId) && (!taskId || id === taskId)
  const found = await Promise.all(
    students.map(async student => (await getLearningTasksForStudent(student.id)).filter(isOpen).map(task => ({ student, task }))),
  )
  // A student without open tasks is passed over in silence; it is an error only if nobody has one.
  if (!found.flat().length) throw nothingThere('还在进行的学习任务')
  return found.flat()
}

/** The result with its tasks: the model is told of those who have the same together. */
function withTasks(result: ToolResult, set: readonly { student: AccountRow; task: LearningTaskRow }[]): ToolResult {
  // The name is kept apart from the facts, since students can only be put together if the rest of
  // their entries is equal.
  const told = set.map(({ student, task }) => {
    const { status, start_date: startDate, due_date: dueDate, daily_new_words: dailyNewWords, note } = task
    return [{ status, startDate, dueDate, dailyNewWords, note }, student.display_name] as const
  })
  // The caller gets the full rows, one for each student and task; only the model's share is
  // grouped.
  return { ...result, tasks: set.map(({ task }) => task), modelResult: { ...result, tasks: byTask('students', told) } }
}

/** Sets the task of one student, and tells what goes on behind it. */
async function setTask(context: ToolContext, student: AccountRow, bookId: string, wanted: WantedTask) {
  const tasksNow = () => run(context, () => getLearningTasksForStudent(student.id))
  // Read before the creation for two reasons: the plan fills its gaps from these tasks, and their
  // ids show later whether the returned task is new.
  const before = await tasksNow()
  const plan = plannedTask({ bookId, ...wanted }, before)
  if (!plan) return null
  const [created] = await run(context, () => createLearningTask({ student_id: student.id, book_id: bookId, ...plan }))
  const tasks = await tasksNow()
  // An empty answer leaves created undefined, so no id matches and the task counts as unconfirmed.
  // From here on the stored row is used, not the plan, and the text tells what was really saved.
  const task = tasks.find(({ id }) => id === created?.id)
  if (!task) throw unread('学习任务尚未确认保存，请重试核对')
  invalidate(student.id)
  // On the days before the new one and behind it, an older one counts.
  const others = tasks.filter(({ id, status }) => id !== task.id && status === 'active')
  const today = calendarDay()
  // Matters only if the new task starts later than today; otherwise no days are left in between.
  const until = task.start_date > today ? taskOn(others, today) : null
  // One older task can do both: today being 03-10, a new task from 03-15 to 03-31 inside an old
  // one from 03-01 to 04-30 leaves the old one in force before and after, and both sentences are
  // added.
  const older = others.find(({ due_date }) => due_date > task.due_date)
  const goesOn = [
    until && `；${task.start_date}之前仍有之前的任务，每天${until.daily_new_words}个，需要的话可以取消`,
    older && `；之后到${older.due_date}仍有之前的任务，每天${older.daily_new_words}个，需要的话可以取消`,
  ]
  const text = `每天${task.daily_new_words}个，${task.due_date}截止${goesOn.filter(Boolean).join('')}`
  // The id was there before the call if creating gave back an existing task instead of a new one.
  // The same account object is passed on, because together compares by it.
  return { task, older: [until, older], text, student, reused: before.some(({ id }) => id === task.id) }
}

export const manageLearningTask = tool({
  name: 'manage_learning_task',
  title: '管理学习任务',
  reads: ['list'],
  description:
    '查询学习任务（wordbooks是老师自制词书的任务，dictations是老师给本人的默写，completed为已交），或管理官方词书的任务，可一次布置给多名学生。创建沿用原界面所需截止日期；每日量未说明默认30。要改任务就用同一本书新建一个，只给要改的，其余不变：同一天只有最新的任务有效。取消或结束的是所给学生（和词书）还在进行的全部任务，只是其中一项才给taskId（list这一名学生就有）。',
  inputSchema: object(
    {
      action: enumeration(['list', 'create', 'cancel', 'complete']),
      studentIds: studentsSchema,
      bookId: idOrName('official'),
      taskId: text(100),
      startDate: text(10),
      dueDate: text(10),
      dailyNewWords: integer(),
      note: text(500),
    },
    ['action'],
  ),
  stages: ['确认学生和词书任务', '执行所选操作', '读取实际状态'],
  accountData: true,
  confirmation: {
    async subject(args, context) {
      const { action, bookId } = args
      // The work itself tells what is missing.
      if (!canManageTeacherContent() || (action === 'create' && !bookId)) return null
      const students = await studentsOfTask(context, args)
      if (action === 'create') {
        // Checked here so that an unknown book ends in a clear error, not in a sentence with the
        // general name that bookOf falls back to.
        if (!(await getPublishedWordbooks()).some(({ id }) => id === bookId)) throw nothingThere('这本官方词书')
        return plansText({ ...args, bookId: bookId! }, students)
      }
      // The same selection that the work makes later, so the sentence lists each task that would
      // be ended, also where the request named none.
      const open = await openTasks(students, args)
      // Gives promises, since the book's name has to be looked up; they are awaited together
      // before the texts are grouped.
      const told = open.map(async ({ student, task }) => {
        const text = `从${task.start_date}到${task.due_date}的学习任务：${await bookOf(task.book_id)}，每天${task.daily_new_words}个`
        return { student, text }
      })
      const verb = action === 'cancel' ? '取消' : '结束'
      return together(await Promise.all(told))
        .map(({ text, students }) => `${verb}${namesOf(students)}${text}`)
        .join('\n')
    },
    otherwise: '更改学习任务',
  },
  async work({ action, studentIds, bookId, taskId, ...wanted }, context): Promise<ToolResult> {
    const tasksOf = (student: string) => run(context, () => getLearningTasksForStudent(student))
    // Stands before the check of the role on purpose of order: students may list their own tasks,
    // and moving requireRole up would lock them out.
    if (action === 'list') {
      // Whoever teaches, and names nobody, speaks of what the class has to do.
      const named = studentIds?.length ? await resolveStudents(context, studentIds) : null
      // Null marks a caller who doesn't teach. It decides below whose tasks are read and which
      // form the answer has.
      const students = canManageTeacherContent() ? (named ?? (await accounts(context))) : null
      const books = await run(context, getPublishedWordbooks)
      const found = await Promise.all(
        (students ?? [{ id: context.identity.userId!, display_name: '' }]).map(async ({ id, display_name: student }) => {
          const tasks = await tasksOf(id)
          const today = taskOn(tasks, calendarDay())
          // Compared by object, so at most the row that taskOn picked is marked. The student's
          // name is added only if there is one; for one's own tasks it is empty and left out.
          return tasks.map(task => ({ ...task, countsToday: task === today, ...(student && { student }) }))
        }),
      )
      const tasks = found.flat().map(task => ({ ...task, book: books.find(({ id }) => id === task.book_id)?.name }))
      const page = <Item>(items: readonly Item[]) => pageOf(items, { limit: 200 })
      if (!students) {
        // Somebody who doesn't teach also gets what teachers gave them besides the official books;
        // teachers instead see below what they gave to the students.
        const given = await ownGiven(context)
        return { tasks, ...given, modelResult: { ...page(tasks), ...given, wordbooks: page(given.wordbooks) } }
      }
      const wordbooks = await givenBooksOf(context, students)
      // Only facts that several students can share go into an entry. One that differs for each of
      // them would keep equal tasks from being put together.
      const shown = tasks.map(task => {
        const { id, book, status, start_date: startDate, due_date: dueDate, daily_new_words: dailyNewWords, note, countsToday } = task
        const givenOn = calendarDay(new Date(task.created_at))
        const about = { book, status, countsToday, givenOn, startDate, dueDate, dailyNewWords, note }
        // That is why the id is shown for a single student only: there is nobody to group with,
        // and it is needed to cancel just one task.
        return [{ ...about, ...(students.length === 1 && { taskId: id }) }, task.student ?? ''] as const
      })
      const modelResult = {
        ...page(byTask('students', shown)),
        wordbooks: page(
          byTask(
            'students',
            wordbooks.map(({ student, ...book }) => [book, student] as const),
          ),
        ),
      }
      return { tasks, wordbooks, modelResult }
    }
    // What follows changes tasks, so the role is required here, before students are looked up.
    requireRole('teacher', 'admin')
    const students = await studentsOfTask(context, { action, taskId, studentIds })
    if (action !== 'create') {
      const status = action === 'cancel' ? 'cancelled' : 'completed'
      const ended = []
      // The open tasks are gathered once, before the first change. Then each is ended and checked
      // in turn, so a failure stops the rest but leaves those already ended as they are.
      for (const { student, task } of await run(context, () => openTasks(students, { bookId, taskId }))) {
        await run(context, () => updateLearningTaskStatus(task.id, status))
        // The row that was read back is kept for the answer, so the result shows the new status,
        // not the one from before.
        const now = (await tasksOf(student.id)).find(({ id }) => id === task.id)
        if (now?.status !== status) throw unread('学习任务状态尚未回读确认，请重试核对')
        invalidate(student.id)
        ended.push({ task: now, student })
      }
      const names = [...new Set(ended.map(({ student }) => student.display_name))].join('、')
      return withTasks({ ...DONE, action, summary: `已${action === 'cancel' ? '取消' : '结束'}${names}的学习任务` }, ended)
    }
    // One question covers both gaps: a missing book, found at once, and a missing last day, which
    // shows only when setTask finds none in the student's present tasks either.
    const missing = question('请指定官方词书和这项学习任务的截止日期')
    if (!bookId) return missing
    const set: NonNullable<Awaited<ReturnType<typeof setTask>>>[] = []
    // One student after the other, in the given order. An error on the way leaves the tasks of the
    // earlier students in place.
    for (const student of students) {
      const done = await setTask(context, student, bookId, wanted)
      if (!done) return missing
      set.push(done)
    }
    const told = together(set).map(({ text, students }) => `${students.map(({ display_name }) => display_name).join('、')}，${text}`)
    // Counts as reused only if this holds for each student; a single new task makes it false. The
    // older tasks that stay in force go along by id, so that they can be cancelled next.
    const result = {
      ...DONE,
      action,
      reused: set.every(({ reused }) => reused),
      stillActive: set.flatMap(({ older }) => older.flatMap(other => other?.id ?? [])),
      summary: `已布置学习任务${await bookOf(bookId)}：${told.join('；')}`,
    }
    return withTasks(result, set)
  },
})

// Reports

/** The student as people know them. A report is about somebody whom the caller looks after. */
async function studentOfReport(context: ToolContext, id: string) {
  // Administrators may choose among all accounts, others only among their students, so an id from
  // elsewhere ends in an error before a note is read or written.
  const known = await accounts(context, normalizedProfileRole() === 'admin' ? 'all' : 'students')
  if (!known.some(student => student.id === id)) throw nothingThere('这名学生')
  return nameOf(known, id)
}

interface Period {
  reportType: ReportType
  periodStart: string
  periodEnd: string
}

function periodOf({ reportType, periodStart, periodEnd }: Period) {
  const first = dateKey(periodStart, '开始')
  const last = dateKey(periodEnd, '截止')
  // A day is its own start and end, so a daily report needs the same date twice. For a week,
  // 2024-01-01 to 2024-01-07 passes, while a start on 2024-01-03 fails, as its week begins on the
  // 1st.
  const { start, end } = reportType === 'daily' ? { start: first, end: first } : weekBounds(first)
  if (start !== first || end !== last) throw new AppError('日报为一天，周报为周一至周日', { code: 'INVALID_ARGUMENTS' })
  return { first, last, text: reportType === 'daily' ? `${first}的日报` : `${first}至${last}的周报` }
}

export const teacherNote = tool({
  name: 'teacher_note',
  title: '管理教师评语',
  reads: ['read'],
  description: '读取或保存所选学生的原日报/周报评语，周报为周一至周日。保存会取代原来的；要加一句，先read，再把原文一起写上。',
  inputSchema: object(
    {
      action: enumeration(['read', 'save']),
      studentId: idOrName('student'),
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
  // Who dictates the text says nothing of which student is meant: several can have the same name.
  confirmation: {
    async subject({ studentId, note, ...report }, context) {
      const comment = given(note, '评语').trim()
      const { first, last, text } = periodOf(report)
      const whose = `${await studentOfReport(context, studentId)}${text}`
      // With the caller's id, so the text quoted as replaced is the caller's own note, the one
      // that saving would overwrite.
      const own = await loadTeacherNote(studentId, report.reportType, first, last, context.identity.userId)
      const before = own?.teacher_comment.trim()
      // Nothing is added for a first note or for the same text again; otherwise the old one is
      // quoted in full, since it can't be read there afterwards.
      const instead = before && before !== comment ? `\n取代原来的：${before}` : ''
      return (comment ? `写入${whose}的评语：${note}` : `清空${whose}的评语`) + instead
    },
    otherwise: '保存评语',
  },
  async work({ action, studentId, note: written, ...report }, context) {
    const { reportType } = report
    const { first, last, text } = periodOf(report)
    const who = await studentOfReport(context, studentId)
    // Ends before a text is asked for or anything is written. Unlike the readings around the save,
    // this one is not narrowed to the caller's id.
    if (action === 'read') return { note: await run(context, () => loadTeacherNote(studentId, reportType, first, last)) }
    const note = given(written, '评语')
    // The limit depends on the type of report, so the schema's single maximum can't stand in for
    // this check.
    if (note.length > NOTE_LIMIT[reportType]) throw new AppError('评语超过当前报告的字数限制', { code: 'INVALID_ARGUMENTS' })
    const own = () => run(context, () => loadTeacherNote(studentId, reportType, first, last, context.identity.userId))
    // The row to be saved has a field for the next period's plan too. The stored plan is carried
    // over, or changing the comment would replace it with an empty string.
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
    // Compared to the letter, blanks included, with the text that was sent. Only then are the
    // views dropped and the summary says whether the note was saved or, for a blank text, cleared.
    if (saved?.teacher_comment !== note) throw unread('教师评语尚未回读确认')
    dropEveryView()
    const summary = `已${note.trim() ? '保存' : '清空'}${who}${text}的评语`
    return { ...saved, saved: true, verified: true, summary }
  },
})
