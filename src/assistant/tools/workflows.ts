/*
 * Three tools that each do a longer job in one call: they assign a word book that exists, import
 * an article with an optional translation, or write a story from studied words. Each passes its
 * arguments to `fixedWorkflow` and does its writes through `use`, which keeps every result under a
 * step name, so a repeated call goes on after the last kept step. What is looked up outside a step
 * is read anew by an attempt that isn't finished. The answer to a write is checked before success
 * is returned; input that leaves a choice open ends in `askUser`.
 */
import { AppError } from '../../cloud/errors.ts'
import { state } from '../../core/state.ts'
import { isRecord, textOf } from '../../engine/loose.ts'
import { extractMaterial, getArticle, importArticle } from '../articles/article-actions.ts'
import { translateArticle } from '../articles/article-translation.ts'
import { generateMemoryStory } from '../articles/story-actions.ts'
import { getStudyItems } from '../studying/day-history.ts'
import { assignmentSchema } from '../wordbooks/create-wordbook.ts'
import { catalog } from '../wordbooks/wordbooks.ts'
import { resolveStudents } from './accounts.ts'
import { assignWordbook } from './assignments.ts'
import { weakItems } from './learning-data.ts'
import { calendarDay, normalize } from './records.ts'
import { boolean, enumeration, integer, object, text, type ValueOf } from './schema.ts'
import { requireRole, type ToolContext, type ToolResult, tool, unread } from './tool.ts'
import { askUser, fixedWorkflow, unconfirmed, type Workflow } from './workflow.ts'

/** Longer pieces of work that the model calls at once. */

// A book that there is, for students

/** The books that the query names: exactly, else in part. */
function named<Book extends { title: string }>(books: readonly Book[], query: string): readonly Book[] {
  const wanted = normalize(query)
  // One exact title settles it even where it is part of others: "Unit 1" finds that book alone,
  // though "Unit 10" contains it too.
  const exact = books.filter(({ title }) => normalize(title) === wanted)
  // An empty query would match every title here, so the caller asks for a name before it comes to
  // this.
  return exact.length > 0 ? exact : books.filter(({ title }) => normalize(title).includes(wanted))
}

export const assignExistingWordbook = tool({
  name: 'assign_existing_wordbook',
  title: '布置已有词书',
  description:
    '一次完成已有词书布置：按学生姓名和词书名称解析唯一真实对象，检查当前教师/管理员权限，锁定所选不可变版本，调用原布置并回读。默认每天30个、不造截止日期。只布置当前账号已有的自建教学词书，不复制词书，也不用模型逐步查目录和传ID；整条命令可completeAfterTools:true。',
  inputSchema: object({ wordbookQuery: text(120), wordbookId: text(100), revisionId: text(100), assignment: assignmentSchema }, [
    'assignment',
  ]),
  roles: ['teacher', 'admin'],
  calledBy: /布置|分配词书|已有词书|给学生/,
  preserveOnEdit: () => true,
  stages: ['确认接收人权限', '按名称定位已有书和版本', '布置', '回读安排'],
  accountData: true,
  confirmation: false,
  work: (args, context) =>
    fixedWorkflow(context, 'assign_existing_wordbook', args, async ({ use }) => {
      const { wordbookId, wordbookQuery = '', assignment } = args
      // Not a step: who the recipients are is resolved again on every unfinished attempt. The
      // count found here is what the receipt of the assignment is measured against.
      const students = await resolveStudents(context, assignment)
      if (!wordbookId && !wordbookQuery.trim()) askUser('请指定要布置的已有词书名称')
      // Only the signed-in teacher's own books stay, without archived ones and those that carry an
      // assignment. A `wordbookId` is searched in this list as well, so the ID of a book outside
      // it finds nothing.
      const own = (await catalog(context)).filter(book => {
        return book.audience === 'teacher' && book.owner_id === context.identity.userId && !book.archived_at && !book.assignment
      })
      const matches = wordbookId ? own.filter(({ id }) => id === wordbookId) : named(own, wordbookQuery)
      // None and several both end here. `askUser` never returns, so below this block there is
      // exactly one book. With no match the question has no options to choose from.
      if (matches.length !== 1) {
        askUser(
          matches.length ? '有多本同名或相近词书，请选择要布置的那一本' : '未找到当前账号有权布置的已有词书',
          // Books of the same name are told apart by what else is known of them.
          matches.map(({ id, title, revision, updated_at }) => ({
            label: [title, `${revision?.item_count ?? 0}个词条`, calendarDay(new Date(updated_at))].join(' · '),
            value: id,
          })),
        )
      }
      const [book] = matches
      // A revision that was asked for goes before the current one. It is fixed here once, so that
      // the call, the check of the receipt and the link all mean the same revision.
      const revisionId = args.revisionId || book.current_revision_id
      if (!revisionId) throw new AppError('所选词书没有可布置版本', { code: 'REVISION_NOT_FOUND' })
      const { dailyNewWords, completionDays: durationDays, startDate, dueDate } = assignment
      const ids = { wordbookId: book.id, revisionId }
      const studentIds = students.map(({ id }) => id)
      const given = await use('assignment', assignWordbook, { ...ids, studentIds, dailyNewWords, durationDays, startDate, dueDate })
      const assignments = given.assignments as unknown[] | undefined
      // The receipt has to name the same revision and hold one assignment for each student: 2
      // assignments for 3 students are refused, and so is a receipt without a list, whose length
      // is undefined.
      if (given.assigned !== true || given.revisionId !== revisionId || assignments?.length !== students.length) {
        throw unconfirmed('布置尚未得到权威确认', 'WORKFLOW_ASSIGN_UNCONFIRMED')
      }
      return { ...given, verified: true, wordbookId: book.id, links: [{ label: book.title, route: 'user-wordbook', params: ids }] }
    }),
})

// An article

const importSchema = object(
  {
    title: text(80),
    attachmentId: text(100),
    content: text(16_000_000),
    translation: text(16_000_000),
    sourceName: text(120),
    translate: boolean,
    direction: enumeration(['auto', 'en', 'zh']),
  },
  ['title'],
)

/**
 * Characters asked for at a time. Each page is a step of its own, so this is also how much a
 * broken reading has to fetch again at most.
 */
const PAGE = 60_000
const incomplete = (message: string) => new AppError(message, { code: 'MATERIAL_PAGE_INCOMPLETE' })

/** The whole text of an attachment. */
async function attachmentText({ use }: Workflow, attachmentId: string) {
  let content = ''
  let filename = ''
  // Ends only by the return or a throw. The offset is part of the step's name: with full pages, a
  // text of 130,000 characters is read as `extract:0`, `extract:60000` and `extract:120000`, and a
  // second attempt takes the pages it has from the receipt.
  for (let offset = 0, total: unknown; ; ) {
    const page = await use(`extract:${offset}`, extractMaterial, { attachmentId, offset, limit: PAGE })
    // The first page sets the total, and later ones must repeat it. Pages that disagree about the
    // length of the text are not joined.
    total ??= page.totalCharacters
    if (typeof page.content !== 'string' || page.offset !== offset || !Number.isInteger(total) || page.totalCharacters !== total) {
      throw incomplete('资料分页不完整，请重新读取文件')
    }
    content += page.content
    filename ||= String(page.filename ?? '')
    if (!page.hasMore) {
      // The last page's word isn't enough: the joined text must have exactly the announced length,
      // counted as JavaScript counts it, in UTF-16 units.
      if (content.length !== total) throw incomplete('资料文字尚未完整读取')
      return { content, filename }
    }
    const next = page.nextOffset
    // The position has to grow. One that stayed the same would name the same step again, get the
    // kept page back and loop without end.
    if (!Number.isInteger(next) || (next as number) <= offset) throw incomplete('资料分页位置无效')
    offset = next as number
  }
}

/**
 * The first name that is defined gives the length, and with none of them it is 0. What isn't a
 * number becomes NaN, which fails the `> 0` checks just as 0 does.
 */
const lengthOf = (article: ToolResult, ...names: string[]) =>
  Number(names.map(name => article[name]).find(value => value !== undefined) ?? 0)
const sourceLength = (article: ToolResult) => lengthOf(article, 'contentCharacters', 'originalChars')
const translationLength = (article: ToolResult) => lengthOf(article, 'translationCharacters', 'translatedChars')

async function importOne(workflow: Workflow, args: ValueOf<typeof importSchema>): Promise<ToolResult> {
  const { use } = workflow
  const { attachmentId, translation, translate = false, direction } = args
  // As the library keeps it.
  const title = args.title.trim()
  if (!title) askUser('请提供文章标题')
  // Even an empty `content` counts as given next to an attachment; only leaving it out lets the
  // attachment be read.
  if (attachmentId && args.content !== undefined) {
    throw new AppError('请选择附件或粘贴正文中的一种资料来源', { code: 'INVALID_ARGUMENTS' })
  }
  const { content = '', filename } = attachmentId ? await attachmentText(workflow, attachmentId) : { content: args.content, filename: '' }
  if (!content.trim()) askUser('请添加要导入的资料或粘贴文章正文')
  // The name that was given goes before the file's name, cut to the length the schema allows. An
  // empty one becomes undefined, which `use` drops from the arguments.
  const sourceName = (args.sourceName || filename).slice(0, 120) || undefined
  const imported = await use('import', importArticle, { title, content, translation, sourceName })
  const { articleId } = imported
  if (imported.saved !== true || !articleId) throw unconfirmed('文章导入尚未确认', 'WORKFLOW_IMPORT_UNCONFIRMED')
  // The last write, whichever it was: the article read back must have its revision. After a
  // translation that is the translation's receipt, otherwise the import's.
  let last = imported
  if (translate) {
    last = await use('translate', translateArticle, { articleId, scope: 'all', direction })
    if (last.saved !== true || last.articleId !== articleId) {
      throw unconfirmed('文章已导入，翻译尚未保存，请继续原任务', 'WORKFLOW_TRANSLATION_UNCONFIRMED')
    }
  }
  const article = await use('readback', getArticle, { articleId, limit: 1 })
  const complete = article.title === title && sourceLength(article) > 0 && (!translate || translationLength(article) > 0)
  // The revision is compared only if the last write told one.
  if (!complete || (last.revision !== undefined && article.revision !== last.revision)) throw unread('文章保存回读不一致，请继续原任务')
  return {
    saved: true,
    verified: true,
    imported: true,
    translated: translate,
    articleId,
    revision: article.revision,
    summary: translate ? `已导入《${title}》并保存全文翻译` : `已导入《${title}》`,
    links: [{ label: title, route: 'article-detail', params: { articleId } }],
  }
}

export const importArticleWorkflow = tool({
  name: 'import_article_workflow',
  title: '导入文章',
  description:
    '一次完成资料导入及可选翻译：读取所选TXT/PDF/图片全部分页文字，按原文章规则导入本机，可选全文翻译并保存、回读核对。重试沿原导入与翻译回执，不重复建文章或生成已完成片段。原文与译文只存当前设备。可completeAfterTools:true；文件路径不能代替本次attachmentId。',
  inputSchema: importSchema,
  calledBy: /导入文章|导入并翻译|导入资料|把文件导入|资料翻译|PDF翻译/i,
  preserveOnEdit: () => true,
  stages: ['读取完整附件或正文', '保存本机文章', '按需翻译', '核对保存结果'],
  accountData: true,
  confirmation: false,
  work: (args, context) => fixedWorkflow(context, 'import_article_workflow', args, workflow => importOne(workflow, args)),
})

// A story of what was learned

const storySchema = object(
  {
    scope: enumeration(['today-new', 'today-review', 'weak']),
    studentId: text(100),
    studentQuery: text(200),
    quantity: integer(3, 500),
    level: text(60),
    title: text(80),
  },
  ['scope'],
)
type StoryArguments = ValueOf<typeof storySchema>

const SCOPES = { 'today-new': '今日新学', 'today-review': '今日复习', weak: '薄弱词' }
/**
 * The same bounds as `quantity` has in the schema, needed again because the number of words found
 * can lie outside them.
 */
const [LEAST, MOST] = [3, 500]

/** The learner whose words are meant: the account itself, or a student of the teacher's. */
async function learnerOf(context: ToolContext, { studentId, studentQuery = '' }: StoryArguments): Promise<string> {
  const own = context.identity.userId!
  const wanted = normalize(studentQuery)
  const { display_name, email } = state.cloudProfile ?? {}
  const isOwn = !wanted || [display_name, email, own].some(name => normalize(name) === wanted)
  // A query that is missing or names the account itself doesn't settle it alone: a `studentId` of
  // somebody else still leads to the student below. Learners asking for their own words return
  // here, before a role is required.
  if (isOwn && (!studentId || studentId === own)) return own
  requireRole('teacher', 'admin')
  // A query that names someone else is used alone, and the `studentId` is left aside.
  const students = await resolveStudents(context, isOwn ? { studentIds: [studentId!] } : { studentQuery })
  if (students.length !== 1) throw new AppError('请指定一名学生', { code: 'STUDENT_REQUIRED' })
  return students[0].id
}

const unreadWords = (message: string) => new AppError(message, { code: 'STUDY_CONTENT_INCOMPLETE' })
const firstText = (item: Record<string, unknown>, ...names: string[]) => names.map(name => textOf(item[name])).find(Boolean) ?? ''

/** The words of the chosen range, each once and none left out. */
async function wordsOf(child: ToolContext, { scope, quantity }: StoryArguments, studentId: string): Promise<ToolResult> {
  // Weak items come as a bare list. Wrapped like this they have none of the flags checked next,
  // and missing flags pass: `Number(undefined)` is NaN, which isn't above 0.
  const found = scope === 'weak' ? { items: await weakItems(child, studentId) } : await getStudyItems({ scope, studentId }, child)
  const { incomplete: lacking, unresolvedCount, complete, items } = found as ToolResult
  if (lacking || Number(unresolvedCount) > 0 || complete === false) throw unreadWords('学习词条尚未完整读取，请联网后继续')
  if (!Array.isArray(items) || !items.every(isRecord)) throw unreadWords('学习资料返回格式无效')
  const words = new Map<string, { word: string; meaning: string }>()
  for (const item of items) {
    const word = firstText(item, 'word', 'display_text', 'display', 'lemma')
    // One item without a word stops the whole reading; skipping it would give a story that
    // silently lacks a word.
    if (!word) throw unreadWords('部分学习词条尚未取得英文内容，请继续读取')
    const key = normalize(word)
    // The first of several equal words stays with its meaning, and the map keeps the order in
    // which they came.
    if (!words.has(key)) words.set(key, { word, meaning: firstText(item, 'meaning', 'meaning_zh', 'raw_meaning') })
  }
  // Without a quantity the slice takes everything, and only then can the count exceed `MOST`: 600
  // words found with 20 wanted give 20, with nothing said they lead to the question.
  const chosen = [...words.values()].slice(0, quantity)
  const { length: count } = chosen
  if (count < LEAST) askUser(`当前范围只有${count}个词，记忆文章需要至少3个，请选择更多词汇`)
  if (count > MOST) askUser(`当前范围有${count}个词，请明确选择最多500个生成记忆文章`)
  if (count < (quantity ?? 0)) askUser(`当前范围只有${count}个词，少于要求的${quantity}个，请调整数量`)
  return { hints: chosen }
}

interface StoryArticle {
  articleId?: string
  saved?: boolean
  status?: string
  links?: ToolResult['links']
}

async function writeStory({ step, use }: Workflow, context: ToolContext, args: StoryArguments): Promise<ToolResult> {
  const { scope, level, title = '' } = args
  const studentId = await learnerOf(context, args)
  // Kept as a step so that a second attempt writes about the same words, even if the range has
  // changed since.
  const { hints } = (await step('study-items', child => wordsOf(child, args, studentId))) as { hints: { word: string; meaning: string }[] }
  const words = hints.map(({ word }) => word)
  const story = await use('generate', generateMemoryStory, { words, meaningHints: hints, save: true, level, title })
  const articles = (story.articles ?? []) as StoryArticle[]
  if (story.saved !== true || !articles.length) throw unconfirmed('记忆文章尚未全部保存', 'WORKFLOW_STORY_UNCONFIRMED')
  // Each article must have an ID and be marked as saved, in either of two ways. One that isn't
  // fails the whole work.
  if (!articles.every(({ articleId, saved, status }) => articleId && (saved === true || status === 'saved'))) {
    throw unconfirmed('记忆文章缺少保存回执', 'WORKFLOW_STORY_UNCONFIRMED')
  }
  // The index keeps the steps apart. Under one shared name, the second article would get the kept
  // result of the first and never be read.
  for (const [i, { articleId }] of articles.entries()) {
    const article = await use(`readback:${i}`, getArticle, { articleId, limit: 1 })
    if (!(sourceLength(article) > 0 && translationLength(article) > 0)) throw unread('记忆文章正文或译文回读不完整')
  }
  const { length: wordCount } = words
  return {
    saved: true,
    verified: true,
    studentId,
    scope,
    wordCount,
    articleCount: articles.length,
    articles,
    links: story.links ?? articles.flatMap(({ links = [] }) => links),
    summary: `已用${SCOPES[scope]}的${wordCount}个词生成并保存${articles.length}篇记忆文章`,
  }
}

export const generateStudyStory = tool({
  name: 'generate_study_story',
  title: '生成学习文章',
  description:
    '一次完成按真实学情生成记忆文章：读取本人或有权管理学生的今日新学、今日复习或薄弱词，调用原记忆文章生成并保存到本机，再回读结果。内部解析学生、词条和数量，不用模型查表搬运词表；原学习记录不改，未能完整读到的词不得忽略。可completeAfterTools:true。',
  inputSchema: storySchema,
  calledBy: /今日新学编故事|今日复习编故事|薄弱词故事|错词故事|今天学过的词编文章|记忆文章/,
  preserveOnEdit: () => true,
  stages: ['读取指定范围的真实学习词汇', '生成双语记忆文', '保存本机', '回读结果'],
  accountData: true,
  confirmation: false,
  work: (args, context) => fixedWorkflow(context, 'generate_study_story', args, workflow => writeStory(workflow, context, args)),
})
