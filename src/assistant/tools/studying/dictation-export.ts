/*
 * Turns a request for words into one dictation paper or word list and hands it to the export
 * page's own command. Rights are checked first, then the book is found, the words are gathered and
 * cut down, and the direction is settled. The steps for book, words and direction may each return
 * a question, which ends the call before anything is made; refusals are thrown instead. What the
 * arguments leave open falls to the remembered direction or the page's draft, and the draft is
 * read again after the export for what the summary says about answers.
 */
import { getPublishedPhraseBooks, getPublishedWordbooks } from '../../../cloud/content.ts'
import { getWordErrorSummary, type WordErrors } from '../../../cloud/learning/diagnosis.ts'
import type { AnswerPolicy } from '../../../cloud/teaching/dictations.ts'
import { getWeakItems } from '../../../cloud/teaching/students.ts'
import { canManageTeacherContent } from '../../../core/routes.ts'
import { currentDictationDraft, localDateTimeInputValue } from '../../../dictation/draft.ts'
import { executeExportCommand } from '../../../dictation/export-command.ts'
import { isPaperItem, MOST_ITEMS } from '../../../dictation/paper.ts'
import {
  currentDictationReviewSelection,
  ownRangeItems,
  RANGES,
  type RangeKind,
  warmDictationReviewItems,
} from '../../../dictation/selection.ts'
import { customSelection, type PrintType } from '../../../dictation/source.ts'
import { keyOf, studyItemCacheKey } from '../../../engine/items.ts'
import { addStudyDays } from '../../../engine/study-day.ts'
import type { StudyItem } from '../../../engine/types.ts'
import { currentBookCode } from '../../../learning/current-book.ts'
import { currentStudyDay } from '../../../learning/study-day.ts'
import { warmWeakStudyItems } from '../../../study/content/review-items.ts'
import { rememberedDictationDirection } from '../application/memory.ts'
import { isShortFor, normalize, stableId } from '../keys.ts'
import { described, enumeration, idOrName, integer, object, strings, text } from '../schema.ts'
import { unknownBook } from '../teaching/assignments.ts'
import { actionFailed, nothingThere, question, run, type ToolContext, type ToolResult, tool } from '../tool.ts'
import { catalog } from '../wordbooks/wordbooks.ts'
import { type BookSource, bookInStudy, bookSource, selectItems, studentFor } from './book-source.ts'
import { type DaySource, readExportHistory, studentWeakExportItems } from './day-history.ts'

/** Papers and word lists that the assistant has made by the export page. */

interface DictationArguments {
  /**
   * Wins over wordbookQuery, which is looked at only when this is missing.
   */
  wordbookId?: string
  revisionId?: string
  studentId?: string
  wordbookQuery?: string
  direction?: PrintType
  answerPolicy?: AnswerPolicy
  format?: 'pdf' | 'csv'
  itemIds?: string[]
  quantity?: number
  /**
   * A range of the export page or one of the names in aliases, which are replaced before the words
   * are chosen.
   */
  scope?: string
  historySource?: DaySource
  studyDay?: string
  title?: string
  outputMode?: 'online' | 'offline'
  /**
   * Counts only with the policy scheduled, and then has to parse to a time still ahead; with other
   * policies it is ignored, whatever it says.
   */
  openAt?: string
}

/** What the scopes that have names of their own stand for. */
const aliases = (): Record<string, Pick<DictationArguments, 'scope' | 'historySource' | 'studyDay'>> => ({
  today_wrong: { scope: 'custom', historySource: 'wrong' },
  yesterday_wrong: { scope: 'custom', historySource: 'wrong', studyDay: addStudyDays(currentStudyDay(), -1) },
  today_reviewed: { scope: 'custom', historySource: 'review' },
  today_learned: { scope: 'custom', historySource: 'new' },
  due_review: { scope: 'review' },
  today_new_plan: { scope: 'today' },
})

/** The words with their meanings: nothing to fill in. */
const isList = (direction?: PrintType | null) => direction === 'answers' || direction === 'guide'

/**
 * The export command comes last, so a question or a refusal on the way leaves no half-made paper
 * behind.
 */
async function exportPaper(given: DictationArguments, context: ToolContext): Promise<ToolResult> {
  // An alias overrides just the fields it has: yesterday_wrong becomes custom, wrong and the day
  // before the current study day, while today_wrong leaves a given studyDay in place. Other scopes
  // find no alias and pass unchanged. The name first asked for stays in given, for the selection
  // reported at the end.
  const args = { ...given, ...aliases()[given.scope ?? ''] }
  const { format = 'pdf' } = args
  checkRights(args)
  const { userId } = context.identity
  // Naming oneself counts as naming no student, so the ranges of one's own book stay open and no
  // name gets into the title line.
  const student = args.studentId && args.studentId !== userId ? await studentFor(args.studentId, context) : null
  const named = await namedBook(args, context)
  if (isQuestion(named)) return named
  // The found id replaces whatever was in args, so a book found by name is loaded just like one
  // given by id.
  const book = named.wordbookId ? await bookSource({ ...args, wordbookId: named.wordbookId }, context) : null

  const studentName = student?.name ?? ''
  const words = await wordsFor({ ...args, student, book }, context)
  if (isQuestion(words)) return words
  // Of several students, others may have some.
  if (!words.items.length) throw nothingThere(`${studentName && `${studentName}的`}“${words.title}”词条`)
  const items = selectItems(words.items, args)
  // What is asked for now beats what is remembered. The draft's direction serves a CSV only; a PDF
  // with neither of the first two leads to the question below.
  const printType =
    args.direction ?? (rememberedDictationDirection(userId) || (format === 'csv' ? currentDictationDraft().direction : null))
  if (!printType) {
    return question(
      '请问这份默写卷需要英译中还是中译英？（如果希望以后默认某一种，也可以直接告诉我“记住默认英译中/中译英”）',
      [
        { label: '英译中（给英文写中文）', value: 'en_to_zh' },
        { label: '中译英（给中文写英文）', value: 'zh_to_en' },
      ],
      'direction',
    )
  }

  // Lists and CSV files are offline even when online was asked for; other papers are online unless
  // said otherwise.
  const outputMode = isList(printType) || format === 'csv' ? 'offline' : (args.outputMode ?? 'online')
  const online = outputMode === 'online'
  // One usable item is enough to go on. A mixed selection passes here, and what the paper leaves
  // out is counted in the summary.
  if (online && !items.some(isPaperItem)) throw actionFailed('官方词组暂不能生成联网试卷，可以改为离线试卷')
  // Without a quantity, an online paper ends at MOST_ITEMS at the latest. With one, the range runs
  // to the end of the items already selected.
  const rangeEnd = online && !args.quantity ? Math.min(MOST_ITEMS, items.length) : items.length
  const title = args.title || words.title
  const label = [studentName, words.label].filter(Boolean).join(' · ')
  // The code is the prefix and up to 20 characters: of the book's id, else of the current book's
  // code for the whole book, else of the scope. The range weak thus gives assistant_weak.
  const source = {
    ownerId: userId,
    coaching: true,
    printType,
    title,
    items,
    studentName,
    label,
    wordbookId: book?.id ?? '',
    revisionId: book?.revisionId ?? null,
    code: `assistant_${(book?.id ?? (words.scope === 'all' ? currentBookCode() : words.scope)).slice(0, 20)}`,
  }
  // Title and policy are put in only when there is something to say, as a key that is present
  // would count as a choice. The time for scheduled can be parsed without a check, because
  // checkRights has refused those that can't.
  const settings = {
    outputMode,
    rangeStart: 1,
    rangeEnd,
    ...(args.title && { title }),
    // A book's answers open when its teacher says so, unless something else is asked for.
    ...((args.answerPolicy || !book) && { answerPolicy: args.answerPolicy ?? 'immediate' }),
    ...(args.answerPolicy === 'scheduled' && { openAt: localDateTimeInputValue(Date.parse(args.openAt!)) }),
  }
  // Who goes on after the page was closed gets the paper that was made before.
  const requestIdOf = (text: string) => stableId(context.operationId, text)
  // isCurrent goes along so that the command itself can tell whether this call still counts.
  const done = await run(context, () => executeExportCommand({ source, format, settings, requestIdOf }, context.isCurrent))
  // Compares what was selected with what the command took: 10 selected and 8 taken leave 2, which
  // the summary mentions.
  const left = items.length - done.itemCount
  // Who wanted some at random has to see that these are none.
  const isBeginning = !args.itemIds?.length && items.length < words.items.length
  // Asking for 10 where the range has 6 gives all 6 and a note that there are no more. Without a
  // quantity the note can't appear.
  const missing = (args.quantity ?? 0) > items.length ? '，这个范围里没有更多了' : ''
  // Who has asked to set it may believe that the class has it.
  const { answerPolicy, openAt } = currentDictationDraft()
  // Read from the draft, not from the arguments, since the policy may have come from there.
  // Immediate answers need no words, and the summary uses this for online papers alone.
  const opened =
    answerPolicy === 'scheduled' ? `。答案${openAt.replace('T', ' ')}公布` : answerPolicy === 'manual' ? '。答案由你手动公布' : ''
  const toGive = online && canManageTeacherContent() ? '。还没有布置给学生，可在页面上点“布置学生”' : ''
  // The fields after the spread win over those of the same name in the command's result.
  return {
    exported: true,
    verified: true,
    goalCompleted: true,
    ...done,
    format,
    direction: printType,
    outputMode,
    route: 'export',
    studentId: student?.id ?? null,
    selection: given.scope ?? words.scope,
    requestedQuantity: args.quantity ?? null,
    ...(args.historySource && { historySource: args.historySource, studyDay: args.studyDay ?? currentStudyDay() }),
    summary: `已导出${studentName && `${studentName}的`}“${title}”，${isBeginning ? '前' : '共'} ${done.itemCount} 项${missing}${left > 0 ? `；另有 ${left} 项未收录（联网试卷最多 ${MOST_ITEMS} 题，且不含官方词组）` : ''}${online ? opened : ''}${toGive}`,
  }
}

/**
 * Runs before anything is loaded. Immediate answers are open to everybody; other policies and the
 * guide need an account that may manage teaching content.
 */
function checkRights({ answerPolicy, direction, openAt }: DictationArguments) {
  const teaches = canManageTeacherContent()
  if (answerPolicy && answerPolicy !== 'immediate' && !teaches) throw actionFailed('当前账号不能设置此答案开放方式')
  if (direction === 'guide' && !teaches) throw actionFailed('教师提纲仅供教师和管理员使用')
  // Written as a negated comparison on purpose of its effect: a missing or unreadable time parses
  // to NaN, which is greater than nothing, so it is refused together with past times.
  if (answerPolicy === 'scheduled' && !(Date.parse(openAt ?? '') > Date.now())) throw actionFailed('定时开放须指定未来时间')
}

/** The book that is meant by its id or its name, if any; a question when the name decides for several. */
async function namedBook(
  { wordbookId, wordbookQuery = '' }: DictationArguments,
  context: ToolContext,
): Promise<{ wordbookId?: string } | ToolResult> {
  const query = normalize(wordbookQuery)
  if (wordbookId || !query) return { wordbookId }
  // Official word books, phrase books and the account's catalog are fetched side by side; if one
  // fails, the search fails, rather than calling a book unknown on half the lists.
  const lists = await Promise.all([run(context, getPublishedWordbooks), run(context, getPublishedPhraseBooks), catalog(context)])
  const books = lists.flat().map(book => {
    // The lists don't agree on the field that holds the name, so both are tried and an empty
    // string stands in for none.
    const { id, code, title, name } = book as { id: string; code?: string; title?: string; name?: string }
    return { id, code, title: title || name || '' }
  })
  // A full match on id, code or title shuts out the partial ones. A book whose title is the query
  // is taken even if longer titles contain it too.
  const exact = books.filter(({ id, code, title }) => [id, code, title].some(text => normalize(text) === query))
  // Only official books have a code.
  const isAlike = ({ code, title }: (typeof books)[number]) => (code ? isShortFor(query, title) : normalize(title).includes(query))
  const found = exact.length > 0 ? exact : books.filter(isAlike)
  // The same book may be in more than one list; by id it counts once, so it can't cause a question
  // with two equal options.
  const candidates = [...new Map(found.map(book => [book.id, book])).values()]
  // The error gets the books that there are, so that the model can choose a real one without
  // asking its user.
  if (!candidates.length) throw unknownBook(books)
  if (candidates.length === 1) return { wordbookId: candidates[0].id }
  // Each option's value is an id for wordbookId, so the next call skips the search.
  return question(
    '请选择要导出的词书。',
    candidates.map(({ id, title }) => ({ label: title, value: id })),
    'wordbookId',
  )
}

/** The words can't be chosen before the person has answered. */
const isQuestion = (found: object): found is ToolResult => 'question' in found

/**
 * Words before itemIds and quantity cut them down. The title heads the paper unless another is
 * given, the label follows the student's name, and the scope is reported when none was asked for.
 */
interface Words {
  items: readonly StudyItem[]
  title: string
  label: string
  scope: string
}
type Wanted = DictationArguments & { student: { id: string; name: string } | null; book: BookSource | null }

/** The words of which the paper is made: of a day, of past mistakes, of a student, of a book, or as the export page has them. */
async function wordsFor(args: Wanted, context: ToolContext): Promise<Words | ToolResult> {
  // The order of the cases decides. A day comes first and may be combined with a student and a
  // book; for a student with a book but no day, the words are the book's and the student only
  // lends the name.
  const { scope, student, book } = args
  if (args.historySource || args.studyDay) return wordsOfDay(args, context)
  // Named words may lie far back, so then the whole history up to the limit is searched; otherwise
  // the quantity is enough.
  if (scope === 'error_history' && !student && !book) return pastMistakes(args.itemIds?.length ? ALL_MISTAKES : args.quantity, context)
  if (student && !book) {
    if (scope !== 'weak') throw actionFailed('学生的默写可以用薄弱词、某一天新学、复习或答错的词，或指定词书')
    const rows = await run(context, () => getWeakItems(student.id))
    return { items: studentWeakExportItems(rows), title: RANGES.weak, label: currentStudyDay(), scope }
  }
  if (!book) return wordsOfRange(args, context)
  // Parts such as learning belong to the book in study, not to a named book. With itemIds the
  // scope no longer matters, as the words are picked one by one.
  if (scope && scope !== 'all' && !args.itemIds?.length)
    throw actionFailed('指定词书的学习范围请同时选择已完成记录日期，或使用all/指定词条')
  return { items: book.items, title: book.title, label: '', scope: 'all' }
}

/**
 * The title is for papers without a book; the label always follows the day, as in “2030-01-02 ·
 * 已复习”.
 */
const OF_DAY: Record<DaySource, { title: string; label: string }> = {
  new: { title: '新学词汇', label: '已新学' },
  review: { title: '复习词汇', label: '已复习' },
  wrong: { title: '错词', label: '答错' },
}

async function wordsOfDay({ historySource, studyDay, student, book }: Wanted, context: ToolContext): Promise<Words | ToolResult> {
  // A day alone doesn't say which of its words are meant.
  if (!historySource) throw actionFailed('请选择当天新学、复习或答错的词汇')
  const day = studyDay ?? currentStudyDay()
  const history = await readExportHistory(day, historySource, student?.id ?? context.identity.userId, context)
  // A gap in the records would give a paper that looks whole and isn't, so nothing is printed.
  if (history.incomplete || history.unresolvedCount > 0) {
    throw actionFailed('当天学习记录或词条尚未完整读取，请联网后重试', 'ASSISTANT_EXPORT_HISTORY_INCOMPLETE')
  }
  // Keeps the history's order and drops words from other books. Keys are compared, as the two
  // sides hold different objects for the same word.
  const inBook = book && new Set(book.items.map(studyItemCacheKey))
  const items = inBook ? history.items.filter(item => inBook.has(studyItemCacheKey(item))) : history.items
  const { title, label } = OF_DAY[historySource]
  // No mistakes is good news and asks for another range; an empty day of new or reviewed words
  // ends in the caller's error.
  if (historySource === 'wrong' && items.length === 0) return question(`${day} 没有答错的词，要换一天或别的范围吗？`)
  return { items, title: book?.title ?? title, label: `${day} · ${label}`, scope: 'custom' }
}

/** Whoever names some of them may mean the oldest. */
const ALL_MISTAKES = 25_000

async function pastMistakes(limit = 100, context: ToolContext): Promise<Words> {
  const { identity: sessionIdentity, signal } = context
  const errors = await run(context, () => getWordErrorSummary({ limit, sessionIdentity, signal }))
  // Rows without a word or a meaning can't be asked, so there may be fewer items than the limit.
  const items = errors.items.map(itemOfErrors).filter(({ word, meaning }) => word && meaning)
  return { items, title: '历史错题', label: currentStudyDay(), scope: 'error_history' }
}

/**
 * The order is numbered before the filter in pastMistakes, so it can have gaps but keeps the
 * sequence of the summary.
 */
function itemOfErrors({ content_type: contentType, content_id: contentId, ...row }: WordErrors, i: number): StudyItem {
  const word = row.word || row.display_text
  return { contentType, contentId, word, normalizedLemma: keyOf(word), meaning: row.meaning_zh, sourceOrder: i + 1 }
}

/** Ranges that aren't parts of the book in study. */
const ACROSS_BOOKS: readonly RangeKind[] = ['weak', 'review', 'custom']

async function wordsOfRange({ scope, direction }: DictationArguments, context: ToolContext): Promise<Words> {
  // A list is one of the whole book, unless something else is asked for.
  const range = (scope ?? (isList(direction) ? 'all' : currentDictationDraft().range)) as RangeKind
  // The book and the warming below are awaited before ownRangeItems, which answers synchronously
  // and can't wait for them itself.
  const book = await bookInStudy(context)
  if (range === 'weak') await run(context, warmWeakStudyItems)
  // Due words that are still missing after the warming stop the export, for the same reason as an
  // incomplete day.
  if (range === 'review') {
    await run(context, warmDictationReviewItems)
    if (currentDictationReviewSelection().missing > 0) throw actionFailed('所选词汇尚未完整读取，请联网后重试')
  }
  const items = ownRangeItems(range) as readonly StudyItem[]
  const chosen = range === 'custom' ? customSelection() : null
  if (chosen) {
    return { items, title: chosen.label || (chosen.source === 'review' ? '复习词汇' : '新学词汇'), label: chosen.day, scope: range }
  }
  // Ranges across books are titled by the range and labelled with the day; parts of the book in
  // study are titled by the book and labelled with the range.
  const [title, label] = ACROSS_BOOKS.includes(range) ? [RANGES[range], currentStudyDay()] : [book.title, RANGES[range]]
  return { items, title, label, scope: range }
}

/**
 * Offers the model the aliases and the page's ranges in one list, so a new alias has to be added
 * to the enumeration too. The upper limit of quantity equals ALL_MISTAKES, which lets a paper ask
 * for as many past mistakes as named words can search.
 */
export const exportDictation = tool({
  name: 'export_dictation',
  title: '导出默写材料',
  description:
    '一次实际生成并下载PDF/CSV，可completeAfterTools:true，复用原UI选择/默认。默认在线扫码版(outputMode:online)，仅用户要求离线才用offline；未明确默写方向且记忆里无偏好时省略direction由工具询问用户。scope:today_reviewed=今天已复习，today_learned=今天已学，today_wrong=今天答错，yesterday_wrong=昨天答错（其他日期用historySource:wrong和studyDay），weak=跨书薄弱词，error_history=历史累计错题，due_review=今日待复习，today_new_plan=今日新词计划；当前词书里：learning=还没学完三遍，consolidating=学完在复习，mastered=已掌握，unseen=没学过，all=整本。直接调用，不先查学情/目录/管理员策略。指定书用wordbookId或名称wordbookQuery；收藏或任选的几个词，先用create_wordbook做成词书；学生用studentId。',
  inputSchema: object({
    wordbookId: text(100),
    revisionId: text(100),
    studentId: idOrName('student'),
    wordbookQuery: text(160),
    direction: enumeration(['en_to_zh', 'zh_to_en', 'answers', 'guide']),
    answerPolicy: enumeration(['immediate', 'manual', 'scheduled']),
    format: enumeration(['pdf', 'csv']),
    itemIds: described(strings, '只要这些，英文即可；试卷按这里的顺序，要打乱就打乱后写全'),
    quantity: described(integer(1, 25_000), '按原来顺序的前几个；要随机抽，就从范围里挑好，写进itemIds'),
    scope: enumeration([
      ...['today_reviewed', 'today_learned', 'today_wrong', 'yesterday_wrong', 'due_review', 'today_new_plan', 'weak', 'error_history'],
      ...['learning', 'consolidating', 'custom', 'mastered', 'unseen', 'all'],
    ]),
    historySource: enumeration(['new', 'review', 'wrong']),
    studyDay: described(text(10), '已完成记录的学习日YYYY-MM-DD；配合historySource，省略为今天'),
    title: text(160),
    outputMode: enumeration(['online', 'offline']),
    openAt: described(text(80), '何时公布答案；学生何时开始做不能设定'),
  }),
  stages: ['选取真实范围', '沿用导出设置', '生成并下载', '核验实际下载'],
  accountData: true,
  confirmation: false,
  work: exportPaper,
})
