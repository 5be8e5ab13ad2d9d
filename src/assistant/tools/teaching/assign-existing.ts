/*
 * Turns a spoken request, such as a title and some names, into one assignment of an existing book.
 * Students are resolved first, then the book among the caller's own teaching books, then its
 * revision; what is found goes to assignWordbook as ids. Where several books fit, the user
 * chooses. The answer of that tool is checked again before the workflow reports success.
 */
import { AppError } from '../../../cloud/errors.ts'
import { calendarDay, normalize } from '../keys.ts'
import { idOrName, object, text } from '../schema.ts'
import { tool } from '../tool.ts'
import { assignmentSchema } from '../wordbooks/create-wordbook.ts'
import { catalog } from '../wordbooks/wordbooks.ts'
import { askUser, fixedWorkflow, unconfirmed } from '../workflow.ts'
import { resolveStudents } from './accounts.ts'
import { assignWordbook, unknownBook } from './assignments.ts'

/** Gives students a word book that there is already, found by its name. */

/** The books that the query names: exactly, else in part. */
function named<Book extends { title: string }>(books: readonly Book[], query: string): readonly Book[] {
  const wanted = normalize(query)
  // An exact title wins over partial ones: “四级” finds that book alone, even if “四级核心” is there
  // too. Otherwise that book could never be named without a question.
  const exact = books.filter(({ title }) => normalize(title) === wanted)
  return exact.length > 0 ? exact : books.filter(({ title }) => normalize(title).includes(wanted))
}

export const assignExistingWordbook = tool({
  name: 'assign_existing_wordbook',
  title: '布置已有词书',
  description:
    '一次完成已有词书布置：按学生姓名和词书名称解析唯一真实对象，检查当前教师/管理员权限，锁定所选不可变版本，调用原布置并回读。已在进行的，未给的保持不变；新布置默认每天30个、不造截止日期。只布置当前账号已有的自建教学词书，不复制词书，也不用模型逐步查目录和传ID；整条命令可completeAfterTools:true。',
  inputSchema: object({ wordbookQuery: text(120), wordbookId: idOrName('wordbook'), revisionId: text(100), assignment: assignmentSchema }, [
    'assignment',
  ]),
  roles: ['teacher', 'admin'],
  preserveOnEdit: () => true,
  stages: ['确认接收人权限', '按名称定位已有书和版本', '布置', '回读安排'],
  accountData: true,
  confirmation: false,
  work: (args, context) =>
    fixedWorkflow(context, 'assign_existing_wordbook', args, async ({ use }) => {
      const { wordbookId, wordbookQuery = '', assignment } = args
      const students = await resolveStudents(context, assignment.studentIds)
      // An empty query would be part of every title and match all books, so it has to stop here.
      if (!wordbookId && !wordbookQuery.trim()) askUser('请指定要布置的已有词书名称')
      // Books that come with an assignment were given to the caller, and archived ones are out of
      // use; neither is offered.
      const own = (await catalog(context)).filter(book => {
        return book.audience === 'teacher' && book.owner_id === context.identity.userId && !book.archived_at && !book.assignment
      })
      const matches = wordbookId ? own.filter(({ id }) => id === wordbookId) : named(own, wordbookQuery)
      if (!matches.length) throw unknownBook(own)
      if (matches.length > 1) {
        askUser(
          '有多本同名或相近词书，请选择要布置的那一本',
          // Books of the same name are told apart by what else is known of them.
          matches.map(({ id, title, revision, updated_at }) => ({
            label: [title, `${revision?.item_count ?? 0}个词条`, calendarDay(new Date(updated_at))].join(' · '),
            value: id,
          })),
        )
      }
      const [book] = matches
      // A revision that was asked for goes before the current one, and is fixed here, so that the
      // check below compares with the same.
      const revisionId = args.revisionId || book.current_revision_id
      if (!revisionId) throw new AppError('所选词书没有可布置版本', { code: 'REVISION_NOT_FOUND' })
      const { dailyNewWords, completionDays: durationDays, startDate, dueDate } = assignment
      const ids = { wordbookId: book.id, revisionId }
      const studentIds = students.map(({ id }) => id)
      const given = await use('assignment', assignWordbook, { ...ids, studentIds, dailyNewWords, durationDays, startDate, dueDate })
      const assignments = given.assignments as unknown[] | undefined
      // Being called assigned isn't enough: the revision must be the chosen one, and there must be
      // as many rows as students.
      if (given.assigned !== true || given.revisionId !== revisionId || assignments?.length !== students.length) {
        throw unconfirmed('布置尚未得到权威确认', 'WORKFLOW_ASSIGN_UNCONFIRMED')
      }
      return { ...given, verified: true, wordbookId: book.id, links: [{ label: book.title, route: 'user-wordbook', params: ids }] }
    }),
})
