/*
 * Opens word books and starts every kind of practice the assistant can offer. A request first
 * passes the check for a learner who is just answering, then goes by its mode to courses, audio, a
 * page the learner uses by hand, or a study session; work for another person goes to coaching
 * before that. Starts that may change the book take a snapshot with present beforehand and end
 * their summary with putAside, which tells what was replaced or left unfinished. Success is judged
 * by the shared state after the navigation, so a start that didn't arrive raises an error or is
 * marked as unverified.
 */
import { AppError } from '../../../cloud/errors.ts'
import { ownStudy, studyPreviewReturnStack } from '../../../core/borrowed.ts'
import { exitStudyImmediately, navigateTo } from '../../../core/page/navigate.ts'
import { openRoom } from '../../../core/rooms.ts'
import type { Route } from '../../../core/routes.ts'
import { type StudyMode, state } from '../../../core/state.ts'
import { saveState } from '../../../core/store/save.ts'
import { sameItem, studyItemCacheKey } from '../../../engine/items.ts'
import { sessionRemaining } from '../../../engine/session.ts'
import type { StudyItem } from '../../../engine/types.ts'
import { currentBookCompletionMetrics } from '../../../learning/counts.ts'
import { currentBook, currentBookTitle, hasActiveUserWordbookStudy, libraryStatus, WORDS } from '../../../learning/current-book.ts'
import { studyItemCache } from '../../../learning/item-cache.ts'
import { allDueProgressEntries, allWeakProgressEntries, historicalDueProgressEntries } from '../../../learning/lists.ts'
import { isManualMastered } from '../../../learning/mastery.ts'
import { progressFor } from '../../../learning/progress.ts'
import { dailyTrainingScopeMatches } from '../../../learning/training-scope.ts'
import { loadUserWordbookCatalog, selectUserWordbook, userWordbookById } from '../../../library/own/user-wordbooks.ts'
import { beginStudySession } from '../../../study/begin.ts'
import { setQuickSelection } from '../../../study/browse/quick-page.ts'
import { startStudyWarmup } from '../../../study/content/warmups.ts'
import { readLearningRecords } from '../../../study/local-state.ts'
import { studyQueueForMode } from '../../../study/modes.ts'
import { setTodayTarget, todayTarget, todayTaskMetrics } from '../../../study/plan/today.ts'
import { boolean, described, enumeration, idOrName, integer, object, strings, text } from '../schema.ts'
import { actionFailed, question, run, type ToolContext, type ToolResult, tool } from '../tool.ts'
import { answering, type BookSource, bookInStudy, bookSource, selectItems, unfinished } from './book-source.ts'
import { beginFavoritePractice, startCoaching, tellFirst } from './hosted-starts.ts'

/** Word books and studying, as the assistant opens them: through the same starts as the page's own buttons. */

const id = text(100)
const course = text(160)
const done = { verified: true, goalCompleted: true } as const
/**
 * The recoverable flag is added only when it is true; otherwise the error carries no such field.
 */
const failure = (code: string, message: string, recoverable = false) => new AppError(message, { code, ...(recoverable && { recoverable }) })

// What the learner was doing

const MODES: Record<string, string> = { new: '新学', review: '复习', history: '历史积压复习', weak: '重点加强' }

/** Nobody loses the question that is just being answered. What would take it away waits for the learner's word, which is given on another page. */
export function askWhoAnswers(verb: string, what: string): ToolResult | null {
  const session = answering()
  if (!session) return null
  return question(`你正在${MODES[session.mode] ?? '学习'}，还有 ${sessionRemaining(session)} 题。要现在${verb}${what}吗？`, [
    { label: `现在${verb}`, value: `现在${verb}${what}` },
    { label: '先学完', value: `先不${verb}，我学完再说` },
  ])
}

/**
 * Going on means the same mode with neither a book nor words named. While new words are being
 * answered, a plain "new" passes, but "new" with a wordbookId asks first.
 */
function inTheMiddle(wanted: StartArgs): ToolResult | null {
  const goesOn = answering()?.mode === (wanted.mode ?? 'new') && !wanted.wordbookId && !wanted.itemIds?.length
  return goesOn ? null : askWhoAnswers('换', '成新的学习')
}

/** The session that is open, and the book in study. */
const present = () => ({ session: unfinished(), book: hasActiveUserWordbookStudy() || currentBook() ? currentBookTitle() : '' })
type Present = ReturnType<typeof present>

/** Who wants to see a book, or some words of it, hasn't asked to study it from now on: it is told, with the one to go back to. */
function bookChange({ book }: Present): string {
  // An empty earlier title means that no book was in study, so the sentence says which book it is
  // now instead of which it replaced.
  const now = currentBookTitle()
  return book === now ? '' : `正在背的词书${book ? `由《${book}》换成了` : '是'}《${now}》`
}

/** What became of what was there before. */
function putAside(before: Present): string {
  const { session } = before
  // The comparison uses the learner's own study, so a run that is only borrowed beside it doesn't
  // count as the end of their session.
  const isOpen = !session || ownStudy().session?.sessionId === session.sessionId
  const left = isOpen ? '' : `之前的${MODES[session.mode] ?? '学习'}没有学完，答过的都已记录，可随时继续`
  // Each part that isn't empty gets its full stop in front, so the result can be appended to any
  // summary and adds nothing when nothing changed.
  return [bookChange(before), left].map(text => text && `。${text}`).join('')
}

// Word books

export const openWordbook = tool({
  name: 'open_wordbook',
  title: '打开词书',
  description: '打开实际词书结果，activate:true同时设为当前正在背的词书。',
  inputSchema: object({ wordbookId: id, revisionId: id, activate: boolean }, ['wordbookId']),
  accountData: true,
  confirmation: false,
  async work({ activate = false, ...choice }, context): Promise<ToolResult> {
    // Quick isn't a mode in MODES, so opening a book never passes as going on with the session.
    const asked = inTheMiddle({ mode: 'quick' })
    if (asked) return asked
    // Must be taken before bookSource, which may change the book in study.
    const before = present()
    // An official book has no page but that of the book in study.
    const found = await bookSource(choice, context, activate || 'official')
    const { kind, id: wordbookId, revisionId, title, items } = found
    if (kind === 'favorite') {
      // Favourites never become the book in study: activating them starts their practice, and
      // otherwise only their page is opened.
      if (activate) await beginFavoritePractice(found, context)
      else {
        state.ui.personalWordbookId = wordbookId
        navigateTo('favorite-wordbook')
      }
      const summary = `已打开单词本《${title}》${activate ? '的练习' : ''}`
      return { opened: true, ...done, activated: activate, title, wordbookId, kind, route: state.route, summary }
    }
    // An official book is reported as activated even when that wasn't asked, because its page can
    // only show the book in study.
    const activated = activate || kind !== 'user-wordbook'
    if (kind === 'user-wordbook') await showUserWordbook(found, context)
    else navigateTo('quick')
    saveState()
    return {
      opened: true,
      ...done,
      activated,
      wordbookId,
      revisionId,
      title,
      kind,
      itemCount: items.length,
      route: state.route,
      summary: `已打开《${title}》${putAside(before)}`,
    }
  },
})

async function showUserWordbook({ id, revisionId }: BookSource, context: ToolContext) {
  // It may have been made just now.
  if (!userWordbookById(id, null, revisionId)) await run(context, () => loadUserWordbookCatalog(true))
  // Whatever isn't found among the personal books is selected as an assigned one.
  const kind = userWordbookById(id, 'personal', revisionId) ? 'personal' : 'assigned'
  // The selection is made before the navigation, so the page opens on this book and revision.
  selectUserWordbook(kind, id, revisionId)
  navigateTo('user-wordbook')
}

// Starts

interface StartArgs {
  mode?: string
  courseId?: string
  courseQuery?: string
  wordbookId?: string
  revisionId?: string
  studentId?: string
  scope?: 'today-new' | 'today-review' | 'custom' | 'book'
  itemIds?: readonly string[]
  more?: number
}

/** Pages on which the learner goes on by hand. */
const PAGES: Partial<Record<string, { route: Route; title: string }>> = {
  quick: { route: 'quick', title: '快速筛词' },
  confusion: { route: 'confusion', title: '易错辨析' },
  'vocabulary-test': { route: 'vocabulary-size', title: '词汇量测试，请选择一种开始' },
}

export const startPractice = tool({
  name: 'start_practice',
  title: '开始学习',
  description:
    '启动真实学习入口；语法/构词用courseId或courseQuery，语法可在课程名或主题前加初中/高中限定学段，勿用itemIds。只练某几个词时给itemIds（英文即可）：背过的词都用weak（到没到期都行），不用为此建词书；没背过的先收藏，再练那个收藏词本。听拼的scope：today-new、today-review是今天已学、已复习的词。真人作答产生学习成绩。',
  inputSchema: object(
    {
      mode: enumeration([
        ...['new', 'review', 'history', 'weak', 'book-review', 'quick', 'confusion', 'vocabulary-test', 'grammar', 'knowledge'],
        ...['listening', 'audio-dictation', 'coaching'],
      ]),
      courseId: course,
      courseQuery: course,
      wordbookId: id,
      revisionId: id,
      studentId: idOrName('student'),
      scope: enumeration(['today-new', 'today-review', 'custom', 'book']),
      itemIds: strings,
      more: described(integer(1, 200), '今天的新词背完了，再学几个；只加今天的'),
    },
    ['mode'],
  ),
  stages: ['确认词书和范围', '复用学习队列', '启动原学习入口'],
  // Where a course lacks what is wanted, the model may write exercises itself.
  accountData: ({ mode }) => mode !== 'grammar' && mode !== 'knowledge',
  confirmation: false,
  async work(args, context): Promise<ToolResult> {
    // Coaching is decided before the check on the learner's own question, and that check comes
    // before anything moves the screen.
    const { mode = 'new', studentId } = args
    // A learner who gives their own id studies as usual and isn't coached.
    if (studentId && studentId !== context.identity.userId) {
      // New and review are accepted beside coaching, since a request that names a student may
      // still carry the ordinary mode.
      if (!['new', 'review', 'coaching'].includes(mode)) throw actionFailed('学生带背须指定官方词书和带背模式')
      return startCoaching({ ...args, studentId }, context)
    }
    const asked = inTheMiddle(args)
    // Borrowed screens are left only after the question above, so asking alone changes nothing.
    if (asked) return asked
    // A word that is looked at, or practice that is kept by itself, gives the screen back first.
    if (studyPreviewReturnStack.length > 0) exitStudyImmediately()
    if (mode === 'grammar' || mode === 'knowledge') return startCourse(mode, args, context)
    if (mode === 'listening' || mode === 'audio-dictation') return startAudio(mode, args, context)
    const page = PAGES[mode]
    if (page) return openPracticePage(page, args, context)
    return startSession(mode, args, context)
  },
})

async function startCourse(kind: 'grammar' | 'knowledge', { courseId, courseQuery, itemIds }: StartArgs, context: ToolContext) {
  // Ids in itemIds are refused and not ignored. The error is recoverable, and its text tells the
  // model which call to make.
  if (itemIds?.length) {
    throw failure(
      'COURSE_SELECTION_REQUIRED',
      '课程练习请用start_practice({mode,courseQuery})，或read_builtin_content({kind,query,view:"exercises",present:true})展示题目；请勿把课程ID或题目ID放入itemIds',
      true,
    )
  }
  const courses = await run(context, () => openRoom('courses'))
  if (!courseId && !courseQuery) {
    const route: Route = kind === 'grammar' ? 'grammar-learning' : 'knowledge-class'
    navigateTo(route)
    // The navigation is checked by its result: if the route is not the one asked for, no success
    // is reported.
    if (state.route !== route) throw failure('ASSISTANT_COURSE_OPEN_UNCONFIRMED', '课程目录尚未成功打开')
    return { opened: true, ...done, mode: kind, route, summary: `已打开${kind === 'grammar' ? '语法学习' : '构词规律'}，请选择课程` }
  }
  const opened = await run(context, () => courses.openCoursePractice({ kind, courseId, query: courseQuery }, context))
  // An answer that still needs a choice is passed on unchanged; only an opened course gets the
  // mode added.
  return 'requiresInput' in opened ? opened : { ...opened, mode: kind }
}

const audioUnconfirmed = () => failure('ASSISTANT_AUDIO_START_UNCONFIRMED', '音频练习尚未成功启动')

/** Nothing but the chosen items is played, whatever book is in study. */
async function startAudio(mode: 'listening' | 'audio-dictation', args: StartArgs, context: ToolContext): Promise<ToolResult> {
  // The default scope serves the selection further down. The test for resuming looks at
  // args.scope, so a scope of "book" that was really asked for still means a new run.
  const { wordbookId, itemIds, scope = 'book' } = args
  const kind = mode === 'listening' ? 'listening' : 'dictation'
  const title = mode === 'listening' ? '随身听' : '随手拼'
  const practice = await run(context, () => openRoom('practice'))
  const last = await run(context, () => practice.unfinishedTraining(kind))
  // Only a request that names no book, words or scope resumes the last run.
  if (last && !wordbookId && !itemIds?.length && !args.scope) {
    // As its page does when it is opened.
    if (libraryStatus !== 'ready') await bookInStudy(context)
    navigateTo(mode)
    // Resuming comes after the navigation, and both its result and the route must hold.
    if (!(await run(context, () => practice.resumeTraining(kind))) || state.route !== mode) throw audioUnconfirmed()
    const { sourceName, at, itemCount } = last
    const summary = `继续上次的${title}：${sourceName}，第 ${at} / ${itemCount} 项`
    return { started: true, opened: true, ...done, mode, route: mode, itemCount, summary }
  }
  // A run without answers is replaced silently. One with answers is mentioned first, and tellFirst
  // decides whether that is still to be done, keyed by kind and source.
  if (last?.answered && tellFirst(`${kind} ${last.sourceName}`, context)) {
    return question(`上次的${title}还没有完成（${last.sourceName}，已答 ${last.answered} 项）。要继续上次的，还是结束它，开始新的？`, [
      { label: '继续上次的', value: `继续上次的${title}` },
      { label: '开始新的', value: `结束上次的${title}，开始新的` },
    ])
  }
  // Taken before the book in study is loaded, so that the summary can tell a change.
  const before = present()
  const studied = await bookInStudy(context)
  const source = wordbookId ? await bookSource(args, context) : studied
  // A custom scope has no items of its own; it depends on itemIds. When words are named, the scope
  // isn't used at all.
  const inScope = () => (scope === 'custom' ? [] : source.items.filter(dailyTrainingScopeMatches(scope)))
  // Named words may come from the chosen book or from anything already begun, whatever its book.
  const items = itemIds?.length
    ? selectItems(eachOnce([...(await begunItems(context)), ...source.items]), { itemIds })
    : selectItems(inScope())
  navigateTo(mode)
  const { started, itemCount } = await run(context, () => practice.startTraining({ kind, items, sourceName: source.title }))
  // A count that differs from the selection means that something was dropped or added, which is
  // treated as a failed start.
  if (!started || state.route !== mode || itemCount !== items.length) throw audioUnconfirmed()
  return {
    started,
    opened: true,
    ...done,
    mode,
    route: mode,
    itemCount,
    wordbookId: source.id || null,
    summary: `已开始${title}：${source.title}，共 ${itemCount} 项${putAside(before)}`,
  }
}

const ownScreenOnly = () => actionFailed('该练习须在原界面选择题目，不能将指定词条替换为其他内容')

async function openPracticePage(
  { route, title }: { route: Route; title: string },
  args: StartArgs,
  context: ToolContext,
): Promise<ToolResult> {
  const { wordbookId, itemIds = [] } = args
  // These pages choose their own questions, so named words are refused, and neither the book nor
  // the snapshot is needed.
  if (route !== 'quick') {
    if (itemIds.length > 0) throw ownScreenOnly()
    navigateTo(route)
    return { opened: true, verified: state.route === route, goalCompleted: true, route, summary: `已打开${title}` }
  }
  const before = present()
  // A named book is also taken up as the one in study; without a name the present one is used.
  const source = await bookSource(args, context, Boolean(wordbookId))
  if (source.kind === 'favorite') {
    if (itemIds.length > 0) throw ownScreenOnly()
    return openWordbook.work({ wordbookId: source.id }, context)
  }
  const chosen = itemIds.length > 0 ? selectItems(source.items, { itemIds }) : null
  // Set before the navigation, so that the page draws only these words when it opens.
  if (chosen) setQuickSelection(chosen)
  navigateTo(route)
  return {
    opened: true,
    verified: state.route === route,
    goalCompleted: true,
    route,
    ...(chosen && { selectedItemIds: chosen.map(({ contentId }) => contentId) }),
    summary: `已打开${title}：${source.title}${putAside(before)}`,
  }
}

/**
 * Only own keys count, so a name inherited from Object.prototype isn't taken for a mode.
 */
const isStudyMode = (mode: string): mode is StudyMode => Object.hasOwn(MODES, mode)
/** What there may be nothing of; nobody is sent to an empty page then. */
const KEPT: Partial<Record<string, { items(): readonly unknown[]; none: string }>> = {
  review: { items: allDueProgressEntries, none: '现在没有到期的复习' },
  history: { items: historicalDueProgressEntries, none: '没有历史积压' },
  weak: { items: allWeakProgressEntries, none: '现在没有需要重点加强的词' },
}

async function startSession(wanted: string, args: StartArgs, context: ToolContext): Promise<ToolResult> {
  const { wordbookId, itemIds = [], more = 0 } = args
  // Words that are named are asked again, due or not: practised as weak, only a due one counts as reviewed.
  const mode = itemIds.length > 0 && KEPT[wanted] ? 'weak' : wanted
  // Reviewing the whole book isn't in MODES, so it is handled apart from the ordinary sessions all
  // the way down.
  const reviewsBook = mode === 'book-review'
  if (!reviewsBook && !isStudyMode(mode)) throw actionFailed('学习模式无效')
  const before = present()
  const source = await bookSource(args, context, Boolean(wordbookId))
  // The records have to be read before the lists in KEPT are counted, since an empty list ends the
  // start.
  await run(context, readLearningRecords)
  // Favourites have their own words, so the lists of due and weak ones say nothing about them.
  const kept = source.kind === 'favorite' ? undefined : KEPT[mode]
  // With no review due this returns started: false and an itemCount of 0 without navigating. Named
  // words skip this, as they are asked due or not.
  if (kept?.items().length === 0 && itemIds.length === 0) {
    return { started: false, ...done, mode, wordbookId: source.id, itemCount: 0, summary: `${kept.none}${putAside(before)}` }
  }
  if ((source.kind === 'favorite' || reviewsBook) && itemIds.length > 0) throw ownScreenOnly()
  let later = ''
  if (source.kind === 'favorite') await beginFavoritePractice(source, context)
  else if (reviewsBook) {
    const practice = await run(context, () => openRoom('practice'))
    // The practice room is opened first, but the review begins only when all new words of the book
    // are done.
    if (!currentBookCompletionMetrics().complete) throw actionFailed('请先完成当前词书的新学')
    if (!(await run(context, () => practice.beginBookReviewStudy()))) throw actionFailed('学习队列尚未成功启动')
  } else {
    // As the button does that stands where the day's words are learnt.
    const { pendingNewQueue, bookComplete } = todayTaskMetrics()
    // With a target of 30 and nothing left to learn, more = 5 sets it to 35. While words are left,
    // the target stays and the summary says that the 5 have to wait.
    if (mode === 'new' && !bookComplete && more) {
      if (pendingNewQueue === 0) setTodayTarget(todayTarget() + more)
      else later = `。今天的新词还没背完，背完后才能再学 ${more} 个`
    }
    // The mode was checked above, and the book review has its own branch, so only a real study
    // mode gets here.
    await beginOwnSession(mode as StudyMode, itemIds, context)
  }

  // Reviews and weak words come from all books.
  const what = kept ? MODES[mode] : source.title
  // Read from the shared state because the branches above differ in what they return; each has to
  // end on the study page with a session.
  const { session } = state.study
  if (state.route !== 'study' || !session) throw actionFailed('学习队列尚未成功启动')
  // An empty queue is no error: the page counts as opened, started is false, and the summary
  // explains why.
  const itemCount = session.queue.length
  const { extraBatch } = state.settings
  // New words can be used up for the day while the book still has some; only then is the extra
  // batch offered.
  const none =
    mode === 'new' && !currentBookCompletionMetrics().complete
      ? `今天的新词已经学完，点“再学 ${extraBatch} 个”可以多学一些`
      : '现在没有需要学习的内容'
  return {
    started: itemCount > 0,
    opened: true,
    ...done,
    mode,
    route: 'study',
    wordbookId: source.id,
    itemCount,
    summary: `${itemCount > 0 ? `已开始：${what}，共 ${itemCount} 题${later}` : none}${putAside(before)}`,
  }
}

/** What the learner has begun, of whatever book, as far as its content is at hand: what is due or weak is, and what they have just asked about. */
async function begunItems(context: ToolContext) {
  // Either warm-up may fail without stopping the start, which then works with what is already
  // cached.
  await run(context, () => Promise.allSettled([startStudyWarmup('review'), startStudyWarmup('weak')]))
  // Drops words without a first study time and those the learner has marked as mastered.
  return eachOnce([...studyItemCache.values(), ...WORDS]).filter(item => progressFor(item)?.firstStudied && !isManualMastered(item))
}

/**
 * Of two items with the same key the later one stays, in the place of the first: A, B, A2 becomes
 * A2, B. Words of the given book therefore win over cached ones.
 */
const eachOnce = (items: readonly StudyItem[]) => [...new Map(items.map(item => [studyItemCacheKey(item), item])).values()]

async function beginOwnSession(mode: StudyMode, itemIds: readonly string[], context: ToolContext) {
  // Stays undefined when no words are named, which leaves the choice of the queue to
  // beginStudySession.
  let items: readonly StudyItem[] | undefined
  if (itemIds.length > 0) {
    // Weak practice may draw on all begun words. New words must already be in today's queue, so
    // naming one can't bring it forward.
    items = selectItems(mode === 'weak' ? await begunItems(context) : studyQueueForMode(mode), { itemIds })
  }
  // The context's isCurrent goes along, so that the session's start can tell whether this request
  // still counts.
  const begun = await run(context, () => beginStudySession(mode, { items, current: context.isCurrent }))
  if (!begun) throw actionFailed('学习队列尚未成功启动')
  const queue = state.study.session?.queue ?? []
  // The queue may hold more than was named, but not less: a single missing word fails the start.
  if (items?.some(item => !queue.some(entry => sameItem(entry, item)))) throw actionFailed('指定词条未全部进入学习队列')
}
