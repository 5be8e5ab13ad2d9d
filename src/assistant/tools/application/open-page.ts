/*
 * Gives the assistant two tools: one reads where the user is and with what, the other opens a
 * page. Opening passes through a fixed order of checks: the role, then a private word book, then a
 * study session that may be under way, then lessons, and last ordinary pages. Word books and
 * lessons are handed to the code that already starts them. For the rest, the page's room is loaded
 * and its student chosen before navigation, and the answer compares the route reached with the one
 * asked for.
 */
import { openExternalArticle } from '../../../articles/outside/outside-tools.ts'
import { AppError } from '../../../cloud/errors.ts'
import { navigateTo } from '../../../core/page/navigate.ts'
import { openRoom } from '../../../core/rooms.ts'
import { canManageTeacherContent, normalizedProfileRole, type Route, roleCanOpenRoute, routes, row } from '../../../core/routes.ts'
import { state } from '../../../core/state.ts'
import { currentBook, currentBookTitle, hasActiveUserWordbookStudy } from '../../../learning/current-book.ts'
import { articlesOf } from '../articles/own-articles.ts'
import { enumeration, idOrName, object, text } from '../schema.ts'
import { askWhoAnswers, openWordbook } from '../studying/practice.ts'
import { accounts } from '../teaching/accounts.ts'
import { isWaiting, run, type ToolContext, type ToolResult, tool } from '../tool.ts'
import { appFeatures, platformName } from './features.ts'
import { presentState } from './present.ts'

/** Where the user is, and with what. */
export const getContext = tool({
  name: 'get_context',
  title: '读取当前状态',
  reads: true,
  description: '读取当前账号、页面、设置、偏好、当前词书和整本的进度、今天的任务（新学、复习的总数和已完成数）和正在背的词（“这个词”）。',
  inputSchema: object({}),
  async work() {
    const { cloudProfile, library, route } = state
    // The ids of a private word book are given only while that book is being studied; otherwise
    // both are empty, even if the library still holds them.
    const own = hasActiveUserWordbookStudy()
    const { id, code } = currentBook() ?? {}
    return {
      route,
      platform: platformName(),
      account: { id: cloudProfile?.id, role: cloudProfile?.role },
      currentBook: {
        id,
        code,
        title: currentBookTitle(),
        wordbookId: own ? library.activeUserWordbookId : '',
        revisionId: own ? library.activeUserRevisionId : '',
      },
      ...presentState(),
      appFeatures: appFeatures(),
      // An account's articles exist on this device only.
      availableArticleDevice: 'current',
      articlesStayOnDevice: true,
    }
  },
})

// Opening a page

/** Pages of one lesson, and whether it is practised there. */
const LESSONS: Partial<Record<Route, { kind: 'grammar' | 'knowledge'; practice: boolean }>> = {
  'grammar-learning-detail': { kind: 'grammar', practice: false },
  'grammar-learning-practice': { kind: 'grammar', practice: true },
  'knowledge-class-item': { kind: 'knowledge', practice: false },
  'knowledge-class-quiz': { kind: 'knowledge', practice: true },
}

const id = text(100)
const course = text(160)

export const openPage = tool({
  name: 'open_page',
  title: '打开页面',
  description: '打开真实页面；课程详情/练习须params.courseId或courseQuery，article-detail须articleId，user-wordbook须wordbookId。',
  inputSchema: object(
    {
      route: { ...enumeration(Object.keys(routes) as Route[]), maxLength: 80 },
      params: object({
        articleId: id,
        wordbookId: id,
        revisionId: id,
        studentId: idOrName('student'),
        courseId: course,
        courseQuery: course,
      }),
    },
    ['route'],
  ),
  confirmation: false,
  async work({ route, params = {} }, context): Promise<ToolResult> {
    const { articleId, wordbookId, studentId, courseId, courseQuery: query } = params
    // Comes first, so that a page closed to the role neither loads a room nor changes the chosen
    // student.
    if (!roleCanOpenRoute(route)) throw new AppError('当前账号不能打开此页面', { code: 'ASSISTANT_ROUTE_DENIED' })
    // Without a wordbookId the page is opened like any other, further down.
    if (route === 'user-wordbook' && wordbookId) return openWordbook.work({ wordbookId, revisionId: params.revisionId }, context)
    // Who has asked for the page may have gone to study meanwhile.
    const asked = route === state.route ? null : askWhoAnswers('打开', '其他页面')
    if (asked) return asked
    const lesson = LESSONS[route]
    if (lesson) {
      const { openCoursePractice } = await run(context, () => openRoom('courses'))
      const opened: ToolResult = await run(context, () => openCoursePractice({ ...lesson, courseId, query }, context))
      // An answer that waits for the person is passed on untouched; adding a route is kept for a
      // lesson that was really opened.
      return isWaiting(opened) ? opened : { ...opened, route: state.route }
    }
    const { room, keepsStudent } = row(route)
    // What is looked at next is the page, and not that it is being loaded.
    if (room) await run(context, () => openRoom(room))
    // An article page without an articleId takes the other branch and is simply navigated to.
    if (route === 'article-detail' && articleId) await openArticle(articleId, context)
    else {
      // Someone who manages teaching content and names no student keeps the one chosen before. A
      // learner gets their own id, so a student left over in the state is not shown to them.
      const whose = studentId ?? (canManageTeacherContent() ? null : context.identity.userId)
      // The id is used only by pages whose row says keepsStudent. It is set before navigateTo, so
      // that the page finds the right student when it opens.
      if (whose && keepsStudent) await chooseStudent(whose, context)
      navigateTo(route)
    }
    // The weekly report is a side of the reports.
    const opened = state.route === (route === 'weekly-report' ? 'reports' : route)
    // If navigation ended on another route, all three flags are false. For 'weekly-report' the
    // route to reach is 'reports', and that counts as opened.
    return { opened, verified: opened, goalCompleted: opened, route: state.route }
  },
})

async function openArticle(articleId: string, context: ToolContext) {
  // The article is fetched first, so an id that can't be read fails here and the reader is not
  // opened.
  await run(context, () => articlesOf(context).get({ articleId }))
  await run(context, () => openExternalArticle(articleId, context.isCurrent))
}

/** The page is about this student, as when their name is pressed in the list. Learners' own pages are about themselves. */
async function chooseStudent(studentId: string, context: ToolContext) {
  // The own id needs no lookup. Any other must be among the accounts that the role may see: all
  // for an administrator, students for the rest. The state is written after that check, so a
  // refused id leaves the former choice in place.
  if (studentId !== context.identity.userId) {
    const known = await accounts(context, normalizedProfileRole() === 'admin' ? 'all' : 'students')
    if (!known.some(({ id }) => id === studentId)) throw new AppError('没有找到这名学生，请先查询学生列表', { code: 'ACCOUNT_NOT_FOUND' })
  }
  state.ui.studentId = studentId
}
