import { studyRun } from '../../../core/borrowed.ts'
import { navigateTo } from '../../../core/page/navigate.ts'
import { openRoom } from '../../../core/rooms.ts'
import { onAccountSwitch, state } from '../../../core/state.ts'
import { knownOverview, readFacts } from '../../../practice/coaching/data.ts'
import { actionFailed, question, run, type ToolContext, type ToolResult } from '../tool.ts'
import { type BookSource, studentFor } from './book-source.ts'

/** Practice that has the study screen while the learner's own session waits. */

/** Practises a word book of favourites, as from its page. */
export async function beginFavoritePractice({ id: bookId, items }: BookSource, context: ToolContext): Promise<void> {
  if (items.length === 0) throw actionFailed('单词本中没有可练习的词')
  const practice = await run(context, () => openRoom('practice'))
  state.ui.personalWordbookId = bookId
  navigateTo('favorite-wordbook')
  if (!(await run(context, () => practice.beginFavoritePractice(bookId)))) throw actionFailed('收藏练习尚未成功启动')
}

export interface CoachingArgs {
  studentId: string
  wordbookId?: string
  itemIds?: readonly string[]
}

/** What people were told that a new start ends, with the turn in which that was said. */
const told = new Map<string, number>()
onAccountSwitch(() => told.clear())

/** Nothing unfinished is ended before its owner has heard of it and answered. True: the caller has to tell of it now. */
export function tellFirst(unfinished: string, { taskId, userTurn }: ToolContext): boolean {
  const key = `${taskId}|${unfinished}`
  const since = told.get(key) ?? userTurn
  if (since < userTurn) return !told.delete(key)
  told.set(key, since)
  return true
}

/** Coaches a student on the teacher's screen. */
export async function startCoaching({ studentId, wordbookId, itemIds = [] }: CoachingArgs, context: ToolContext): Promise<ToolResult> {
  const student = await studentFor(studentId, context)
  if (!wordbookId) throw actionFailed('学生带背须指定官方词书和带背模式')
  const book = knownOverview()?.books.find(({ id, code, name }) => [id, code, name].includes(wordbookId))
  if (!book) throw actionFailed('当前账号不能为此学生使用该词书')
  const practice = await run(context, () => openRoom('practice'))
  const place = { studentId, bookId: book.id }

  // A student has one run at a time.
  const { active } = await run(context, () => readFacts(place))
  const wordIds = itemIds.map(id => id.replace(/^word:/, ''))
  if (active && (wordIds.length > 0 || active.bookId !== book.id) && tellFirst(active.id, context)) {
    const name = knownOverview()?.books.find(({ id }) => id === active.bookId)?.name ?? '另一本词书'
    return {
      ...question(
        `${student.name}还有一组带背没有完成（${name}${active.count ? `，${active.count} 词` : ''}）。要继续那一组，还是结束它，开始新的？`,
        [
          { label: '继续那一组', value: `继续${student.name}没有完成的带背` },
          { label: '开始新的', value: '结束没有完成的带背，开始新的' },
        ],
      ),
      unfinished: { studentId, wordbookId: active.bookId },
    }
  }

  await run(context, () => practice.coachStudent(place, wordIds))
  if (state.route !== 'study' || studyRun()?.coaches !== studentId) throw actionFailed('带背尚未成功开始')
  const itemCount = state.study.session?.queue.length ?? 0
  return {
    started: true,
    verified: true,
    goalCompleted: true,
    route: 'study',
    studentId,
    wordbookId: book.id,
    itemCount,
    summary: `${active && !wordIds.length ? '继续' : '开始'}带${student.name}背《${book.name}》`,
  }
}
