/*
 * Turns the words that a learner has met today, or is weak in, into stored memory stories.
 * writeStory settles whose words are meant, has wordsOf collect them, gives them with their
 * meanings to generateMemoryStory, and then reads back each article that it names. Doubt at any of
 * these points ends the work with an error or a question to the user, so that the closing summary
 * speaks only of articles found with text and translation.
 */
import { AppError } from '../../../cloud/errors.ts'
import { isRecord, textOf } from '../../../engine/loose.ts'
import { normalize } from '../keys.ts'
import { enumeration, idOrName, integer, object, text, type ValueOf } from '../schema.ts'
import { getStudyItems } from '../studying/day-history.ts'
import { weakItems } from '../studying/learning-data.ts'
import { resolveStudents } from '../teaching/accounts.ts'
import { requireRole, type ToolContext, type ToolResult, tool, unread } from '../tool.ts'
import { askUser, fixedWorkflow, unconfirmed, type Workflow } from '../workflow.ts'
import { getArticle } from './articles.ts'
import { sourceLength, translationLength } from './own-articles.ts'
import { generateMemoryStory, storyLevel } from './stories.ts'

/** A story of what somebody has learned. */

const storySchema = object(
  {
    scope: enumeration(['today-new', 'today-review', 'weak']),
    studentId: idOrName('student'),
    quantity: integer(3, 500),
    level: storyLevel,
    title: text(80),
  },
  ['scope'],
)
type StoryArguments = ValueOf<typeof storySchema>

const SCOPES = { 'today-new': '今日新学', 'today-review': '今日复习', weak: '薄弱词' }
const [LEAST, MOST] = [3, 500]

/** The learner whose words are meant: the account itself, or a student of the teacher's. */
async function learnerOf(context: ToolContext, { studentId }: StoryArguments): Promise<string> {
  const own = context.identity.userId!
  // One's own words need no role. Only the id of somebody else leads to the role check, which has
  // to come before the student is looked up.
  if (!studentId || studentId === own) return own
  requireRole('teacher', 'admin')
  const [student] = await resolveStudents(context, [studentId])
  // The argument may be a name, so the id that was found goes on from here, not what was passed
  // in.
  return student.id
}

const unreadWords = (message: string) => new AppError(message, { code: 'STUDY_CONTENT_INCOMPLETE' })
/**
 * The order of the names is the order of preference: the first one with text wins, and an empty
 * string stands for none.
 */
const firstText = (item: Record<string, unknown>, ...names: string[]) => names.map(name => textOf(item[name])).find(Boolean) ?? ''

/** The words of the chosen range, each once and none left out. */
async function wordsOf(child: ToolContext, { scope, quantity }: StoryArguments, studentId: string): Promise<ToolResult> {
  // Weak words come as a bare list and are wrapped to pass the same checks. The flags are then
  // undefined, and Number(undefined) is NaN, which is not above 0, so they raise no error.
  const found = scope === 'weak' ? { items: await weakItems(child, studentId) } : await getStudyItems({ scope, studentId }, child)
  const { incomplete: lacking, unresolvedCount, complete, items } = found as ToolResult
  if (lacking || Number(unresolvedCount) > 0 || complete === false) throw unreadWords('学习词条尚未完整读取，请联网后继续')
  if (!Array.isArray(items) || !items.every(isRecord)) throw unreadWords('学习资料返回格式无效')
  const words = new Map<string, { word: string; meaning: string }>()
  for (const item of items) {
    const word = firstText(item, 'word', 'display_text', 'display', 'lemma')
    // One entry without a word stops the whole story. Skipping it would leave out something the
    // learner has studied without saying so.
    if (!word) throw unreadWords('部分学习词条尚未取得英文内容，请继续读取')
    const key = normalize(word)
    // The first entry for a key stays, with its own spelling and meaning, even if that meaning is
    // empty and a later one has more.
    if (!words.has(key)) words.set(key, { word, meaning: firstText(item, 'meaning', 'meaning_zh', 'raw_meaning') })
  }
  // Without a quantity, slice takes the whole list. Of 600 words a quantity of 20 leaves 20, while
  // no quantity leaves 600, which is over MOST. With 40 words and a quantity of 50, the last check
  // speaks up.
  const chosen = [...words.values()].slice(0, quantity)
  const { length: count } = chosen
  if (count < LEAST) askUser(`当前范围只有${count}个词，记忆文章需要至少3个，请选择更多词汇`)
  if (count > MOST) askUser(`当前范围有${count}个词，请明确选择最多500个生成记忆文章`)
  if (count < (quantity ?? 0)) askUser(`当前范围只有${count}个词，少于要求的${quantity}个，请调整数量`)
  return { hints: chosen }
}

/**
 * The part of an article's receipt that is relied on here.
 */
interface StoryArticle {
  articleId?: string
  saved?: boolean
  status?: string
  links?: ToolResult['links']
}

async function writeStory({ step, use }: Workflow, context: ToolContext, args: StoryArguments): Promise<ToolResult> {
  const { scope, level, title = '' } = args
  const studentId = await learnerOf(context, args)
  const { hints } = (await step('study-items', child => wordsOf(child, args, studentId))) as { hints: { word: string; meaning: string }[] }
  const words = hints.map(({ word }) => word)
  const story = await use('generate', generateMemoryStory, { words, meaningHints: hints, save: true, level, title })
  const articles = (story.articles ?? []) as StoryArticle[]
  if (story.saved !== true || !articles.length) throw unconfirmed('记忆文章尚未全部保存', 'WORKFLOW_STORY_UNCONFIRMED')
  // story.saved only repeats the save that was asked for, so each article has to bring an id and a
  // sign of its own that it was stored.
  if (!articles.every(({ articleId, saved, status }) => articleId && (saved === true || status === 'saved'))) {
    throw unconfirmed('记忆文章缺少保存回执', 'WORKFLOW_STORY_UNCONFIRMED')
  }
  for (const [i, { articleId }] of articles.entries()) {
    // The index gives each readback its own key within the workflow.
    const article = await use(`readback:${i}`, getArticle, { articleId, limit: 1 })
    // A story can be stored with an empty translation; this is where that is noticed. Written as a
    // negated “above 0”, the check also fails for NaN.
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
  preserveOnEdit: () => true,
  stages: ['读取指定范围的真实学习词汇', '生成双语记忆文', '保存本机', '回读结果'],
  accountData: true,
  confirmation: false,
  work: (args, context) => fixedWorkflow(context, 'generate_study_story', args, workflow => writeStory(workflow, context, args)),
})
