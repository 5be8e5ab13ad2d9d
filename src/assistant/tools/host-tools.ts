/*
 * Declares tools with which the model acts in the page and on the account: reading state, opening
 * pages, handling articles, studying, exporting and changing settings. Each entry joins a schema,
 * a text for the model and the terms of confirmation to a function that does the work, mostly
 * imported from the actions, articles and studying folders. Where a confirmation is more than
 * false, its subject is built from the same arguments that the work gets. Only the renaming of the
 * account is carried out here.
 */
import { changeProfile } from '../../account/profile.ts'
import { updateDisplayName } from '../../cloud/account.ts'
import { type Route, routes } from '../../core/routes.ts'
import { APP_THEMES, DETAIL_READ_ALOUD_MODES, ITEM_STUDY_TABS } from '../../core/settings/choices.ts'
import * as account from '../actions/account-actions.ts'
import * as features from '../actions/feature-map.ts'
import * as memory from '../actions/memory.ts'
import * as page from '../actions/page-actions.ts'
import * as reviewWords from '../actions/review-words.ts'
import * as searchStatistics from '../actions/search-statistics.ts'
import * as settings from '../actions/settings-actions.ts'
import * as ui from '../actions/ui-actions.ts'
import * as articles from '../articles/article-actions.ts'
import * as translation from '../articles/article-translation.ts'
import { unlessChanged } from '../articles/own-articles.ts'
import * as stories from '../articles/story-actions.ts'
import * as dictation from '../studying/dictation-export.ts'
import * as records from '../studying/record-export.ts'
import * as studying from '../studying/study-actions.ts'
import { boolean, described, enumeration, freeObject, integer, list, object, type Schema, strings, text } from './schema.ts'
import { run, type ToolContext, type ToolResult, tool } from './tool.ts'

/** What the assistant does in the page as its user would: opening, reading, studying, setting. */

const id = text(100)
/**
 * Longer than an id, because it also bounds courseQuery, in which a course is named in words.
 */
const course = text(160)
/** A whole book. */
const longText = text(16_000_000)
/**
 * Beyond this bound neighbouring integers can't be told apart, and two different revisions could
 * look equal.
 */
const revision = integer(0, Number.MAX_SAFE_INTEGER)
/**
 * Reaches as far as longText is long, so a page can begin anywhere in the longest article.
 */
const position = integer(0, 16_000_000)
/**
 * At least 1, so that each page gets on. At 60 000 a page, a text of 16 000 000 characters takes
 * 267 calls.
 */
const length = integer(1, 60_000)

// The page and its features

export const getContext = tool({
  name: 'get_context',
  title: '读取当前状态',
  reads: true,
  description: '读取当前账号、页面、设置、偏好。',
  inputSchema: object({}),
  // The arrow keeps the tool's arguments and context from being handed on.
  work: async () => page.getContext(),
})
export const getAppFeatures = tool({
  name: 'get_app_features',
  title: '读取应用功能',
  reads: true,
  description: '功能地图、入口、别名；按功能选工具。',
  inputSchema: object({}),
  work: async () => features.getAppFeatures(),
})
export const getSearchLibraryStats = tool({
  name: 'get_search_library_stats',
  title: '查询搜索包统计',
  reads: true,
  description: '搜索包实际词条数及本机/发布版本；拆分未知不猜算。',
  inputSchema: object({}),
  // Of the context only the signal is passed on, so that the question can be given up.
  work: (_, { signal }) => searchStatistics.getSearchLibraryStats({ signal }),
})
export const inspectUi = tool({
  name: 'inspect_ui',
  title: '查看当前界面',
  reads: true,
  description: '读取词屿业务页面的可见控件。优先使用专用工具，界面操作后核验。答复、批改和读附件不读取助手界面。',
  inputSchema: object({}),
  work: ui.inspectUi,
})
/**
 * Text and yes-or-no share one field. The length can bound only the string.
 */
const typedValue: Schema<string | boolean> = { type: ['string', 'boolean'], maxLength: 100_000 }
export const interactUi = tool({
  name: 'interact_ui',
  title: '操作当前界面',
  description:
    '通过最新inspect_ui返回的ref操作当前账号可见控件。仅click/fill/select/check/submit/scroll，无JS/选择器/任意请求。密码、系统授权、真实答题计分须由本人完成。',
  inputSchema: object(
    {
      ref: text(120),
      action: enumeration(['click', 'fill', 'select', 'check', 'submit', 'scroll']),
      value: typedValue,
      direction: enumeration(['up', 'down']),
    },
    ['ref', 'action'],
  ),
  // The page keeps from it what only the person may press.
  confirmation: false,
  work: ui.interactUi,
})
/**
 * The choices are the keys of routes, so a route added there can be opened here without a change.
 * The schema demands only the route; which params a page needs is told in the description alone.
 */
export const openPage = tool({
  name: 'open_page',
  title: '打开页面',
  description: '打开真实页面；课程详情/练习须params.courseId或courseQuery，article-detail须articleId，user-wordbook须wordbookId。',
  inputSchema: object(
    {
      route: { ...enumeration(Object.keys(routes) as Route[]), maxLength: 80 },
      params: object({ articleId: id, wordbookId: id, revisionId: id, studentId: id, courseId: course, courseQuery: course }),
    },
    ['route'],
  ),
  confirmation: false,
  work: page.navigate,
})

// Articles and material

export const listArticles = tool({
  name: 'list_articles',
  title: '查询文章',
  reads: true,
  description: '读取当前设备的文章目录。',
  inputSchema: object({ query: text(200), offset: integer(0, 100_000), limit: integer(1, 100) }),
  work: articles.listArticles,
})
/**
 * Without offset and limit the work falls back on its own page size. Other tools here call the
 * same function with a limit of 1 when all they want is the title.
 */
export const getArticle = tool({
  name: 'get_article',
  title: '读取文章',
  reads: true,
  description:
    '分页读取当前设备账号内的文章原文、译文和版本，默认16000字符；按nextOffset继续，totalCharacters/hasMore说明是否还有正文，不能把片段当全文。',
  inputSchema: object({ articleId: id, offset: position, limit: length }, ['articleId']),
  work: articles.getArticle,
})
/**
 * Makes a new article, so unlike the tools that alter one it asks for no revision and isn't
 * wrapped in unlessChanged.
 */
export const importArticle = tool({
  name: 'import_article',
  title: '保存文章',
  description: '将整理或生成的文章实际保存到本机文章库，原文与译文不上传云存储。',
  inputSchema: object({ title: text(120), content: longText, translation: longText, sourceName: text(120) }, ['title', 'content']),
  preserveOnEdit: () => true,
  accountData: true,
  confirmation: false,
  work: articles.importArticle,
})
/** A whole book would lie between the question and its answer. */
const OPENING = 400
/**
 * A text of exactly 400 stands there whole. One of 1000 gives its first 400 and then the total, so
 * the user knows how much isn't shown. An empty text gets a word of its own, or the sheet would
 * end after the colon.
 */
const openingOf = (text: string) => (text.length > OPENING ? `${text.slice(0, OPENING)}…（共 ${text.length} 字）` : text || '（空）')

export const updateArticle = tool({
  name: 'update_article',
  title: '修改文章',
  description: '编辑本机文章，expectedRevision须取自get_article，不能覆盖版本冲突。',
  inputSchema: object({ articleId: id, expectedRevision: revision, title: text(120), content: longText, translation: longText }, [
    'articleId',
    'expectedRevision',
  ]),
  accountData: true,
  // What stood there is lost.
  confirmation: {
    // A new title alone loses no text and doesn't meet this condition. An empty string does: it
    // would wipe what is there.
    when: ({ content, translation }) => content !== undefined || translation !== undefined,
    // Drops only what wasn't given. An empty string stays in the list, in step with the condition
    // above.
    texts: ({ content, translation }) => [content, translation].filter(text => text !== undefined),
    // The title is read when the question is put, since the arguments have only an id; one
    // character of the text is enough for that. With both texts given, the sheet reads 正文改为 and,
    // on a line of its own, 译文改为, each with its opening.
    subject: async ({ articleId, content, translation }, context) => {
      const { title } = await articles.getArticle({ articleId, limit: 1 }, context)
      const parts = { 正文: content, 译文: translation }
      // A part that isn't changed yields an empty array, which flatMap leaves out, so the sheet
      // doesn't mention it.
      const texts = Object.entries(parts).flatMap(([part, text]) => (text === undefined ? [] : `${part}改为：${openingOf(text)}`))
      return `《${title}》的${texts.join('\n')}`
    },
    otherwise: '修改文章',
  },
  work: unlessChanged(articles.updateArticle),
})
export const deleteArticle = tool({
  name: 'delete_article',
  title: '删除文章',
  description: '删除当前设备文章，沿用原确认。',
  // Without it the article stays: the model reads it before the user is asked.
  inputSchema: object({ articleId: id, expectedRevision: revision }, ['articleId', 'expectedRevision']),
  accountData: true,
  confirmation: {
    // An id would tell the user nothing, so the sheet names the title.
    subject: async ({ articleId }, context) => (await articles.getArticle({ articleId, limit: 1 }, context)).title,
    otherwise: '所选文章',
    loses: '删除文章',
  },
  work: unlessChanged(articles.deleteArticle),
})
/**
 * Only the article is required. A repeated translation takes the place of the stored one, which is
 * why there is a question, with its subject worked out next to the translation itself.
 */
export const translateArticle = tool({
  name: 'translate_article',
  title: '翻译文章',
  description: '翻译所选本机文章或章节并保存译文；chapterIds来自get_article章节目录，scope可all或章节ID/序号。保留未选章节和原文。',
  inputSchema: object({ articleId: id, scope: text(40), chapterIds: strings, direction: enumeration(['auto', 'en', 'zh']) }, ['articleId']),
  stages: ['确认文章和章节版本', '分段翻译并保留已完成段', '保存', '核对原文和译文'],
  accountData: true,
  confirmation: { subject: translation.translationSubject, otherwise: '重新翻译文章' },
  work: unlessChanged(translation.translateArticle),
})
/**
 * The title is required so that the model can't forget one that the user has given. Its content
 * isn't: the description allows an empty one, and then the model finds a name.
 */
export const generateMemoryStory = tool({
  name: 'generate_memory_story',
  title: '生成记忆文章',
  description: '围绕指定词生成分级双语记忆文章并实际保存。title必须传入：用户给了标题就逐字使用；未给时可填空让模型命名。',
  inputSchema: object({ words: strings, level: text(60), meaningHints: list(freeObject), save: boolean, title: text(120) }, [
    'words',
    'title',
  ]),
  preserveOnEdit: () => true,
  stages: ['按指定词汇分组生成', '保存本机文章', '返回实际入口'],
  accountData: true,
  confirmation: false,
  work: stories.generateStory,
})
/**
 * No field is required, because the material can be an attachment or content that is handed over
 * directly. The schema can't demand one of the two.
 */
export const extractMaterial = tool({
  name: 'extract_material',
  title: '读取材料',
  reads: true,
  description:
    '分页读取本次上传的TXT/PDF/图片实际文字，默认每次16000字符，按nextOffset继续直至hasMore=false；返回总长，不能静默省略后文，不能读取任意设备路径。',
  inputSchema: object({ attachmentId: id, content: longText, filename: text(), offset: position, limit: length }),
  work: articles.extractMaterial,
})

// Learning

export const startPractice = tool({
  name: 'start_practice',
  title: '开始学习',
  description:
    '启动真实学习入口；语法/构词用courseId或courseQuery，语法可在课程名或主题前加初中/高中限定学段。勿用itemIds；真人作答产生学习成绩。',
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
      studentId: id,
      scope: enumeration(['today-new', 'today-review', 'custom', 'book']),
      itemIds: strings,
    },
    ['mode'],
  ),
  stages: ['确认词书和范围', '复用学习队列', '启动原学习入口'],
  // Where a course lacks what is wanted, the model may write exercises itself.
  accountData: ({ mode }) => mode !== 'grammar' && mode !== 'knowledge',
  confirmation: false,
  work: studying.startStudy,
})
/**
 * One tool for two wishes: without activate the book is just opened, with it the book in study
 * changes as well.
 */
export const openWordbook = tool({
  name: 'open_wordbook',
  title: '打开词书',
  description: '打开实际词书结果，activate:true同时设为当前正在背的词书。',
  inputSchema: object({ wordbookId: id, revisionId: id, activate: boolean }, ['wordbookId']),
  accountData: true,
  confirmation: false,
  work: studying.openWordbook,
})
/**
 * At most 200 words come at once. The model goes on with offset, and query narrows the list before
 * it has to.
 */
export const listReviewWords = tool({
  name: 'list_review_words',
  title: '读取待复习词汇',
  reads: true,
  description: '读取当前账号待复习词条列表（含词义、复习次数、错题次数与薄弱分），用于筛选简单词或查看复习队列。',
  inputSchema: object({ scope: enumeration(['due', 'history']), query: text(120), offset: integer(0, 10_000), limit: integer(1, 200) }),
  planningHints: ['复习', '待复习', '斩词', '斩掉', '简单', '标为已掌握', '标记已掌握'],
  accountData: true,
  work: reviewWords.listReviewWords,
})
/**
 * Only words is required, so confirmed may be missing. The user's yes has two places: the list
 * that the description tells the model to show first, and the sheet for which masterSubject gives
 * the text.
 */
export const batchMasterWords = tool({
  name: 'batch_master_words',
  title: '批量标记已掌握',
  description: '将一批单词批量标记为已掌握（斩词）。必须先confirmed:false列出候选名单请用户确认，用户确认后再confirmed:true真正执行。',
  inputSchema: object({ words: strings, confirmed: boolean }, ['words']),
  planningHints: ['斩词', '斩掉', '标为已掌握', '标记已掌握'],
  accountData: true,
  confirmation: { subject: reviewWords.masterSubject, otherwise: '标记为已掌握' },
  work: reviewWords.batchMasterWords,
})

// Settings, exports, the account

const SETTINGS_HELP = [
  'dailyNew 1-1000；extraBatch 1-200；accent en-US/en-GB；rate 0.5-1.5；excludeMastered 布尔；reviewHistoryDays 0(不限)/7/14/30/60',
  'studyFontLevel 1小/2标准/3大',
  `themeKey ${Object.entries(APP_THEMES)
    .map(([key, { name }]) => key + name)
    .join('/')}`,
  `detailReadAloudMode ${DETAIL_READ_ALOUD_MODES.join('/')}；itemStudyTabOrder [${ITEM_STUDY_TABS}]`,
  'wordbookPrompt、completeWordbookPrompt 文字；selectedBookCode、selectedPhraseBookCode 官方词书code；reminder {enabled,hour,minute}',
].join('；')

/**
 * Finds the prompts among the changes. {dailyNew: 30} gives an empty list, while {wordbookPrompt:
 * ''} gives one empty text, as emptying a prompt is a change too. String is needed because the
 * changes are a free object, in which a value may have any type.
 */
const promptsIn = ({ wordbookPrompt, completeWordbookPrompt }: Record<string, unknown>) =>
  [wordbookPrompt, completeWordbookPrompt].filter(prompt => prompt !== undefined).map(String)

/**
 * The schema lets any object through as changes. The names and ranges stand only in the help text
 * that the model reads, so a new setting has to be added there to become known.
 */
export const updateSettings = tool({
  name: 'update_settings',
  title: '修改设置',
  description: '修改本人原有学习、发音、显示和提醒设置，使用原保存流程。',
  inputSchema: object({ changes: described(freeObject, SETTINGS_HELP) }, ['changes']),
  stages: ['校验设置值', '调用原保存流程', '读取保存结果'],
  accountData: true,
  // They become part of later instructions.
  confirmation: {
    // Fonts, accents, reminders and the like don't meet this condition; a single prompt among them
    // does.
    when: ({ changes }) => promptsIn(changes).length > 0,
    texts: ({ changes }) => promptsIn(changes),
    // Shows the prompts in full, since the user has to judge each word of them. Where one prompt
    // is emptied, the joined text is empty and （空） takes its place.
    subject: async ({ changes }) => `生成词书的提示词改为：${promptsIn(changes).join('\n') || '（空）'}`,
    otherwise: '修改设置',
  },
  work: settings.updateSettings,
})
/**
 * Nothing is required: what the model leaves out is settled by the export itself, from the user's
 * choices or by asking. The list of scopes is spread from two arrays into one enumeration, and the
 * values in the description have to match it.
 */
export const exportDictation = tool({
  name: 'export_dictation',
  title: '导出默写材料',
  description:
    '一次实际生成并下载PDF/CSV，可completeAfterTools:true，复用原UI选择/默认。默认在线扫码版(outputMode:online)，仅用户要求离线才用offline；未明确默写方向且记忆里无偏好时省略direction由工具询问用户。scope:today_reviewed=今天已复习，today_learned=今天已学，today_wrong=今天答错，yesterday_wrong=昨天答错（其他日期用historySource:wrong和studyDay），weak=跨书薄弱词，error_history=历史累计错题，due_review=今日待复习，today_new_plan=今日新词计划。直接调用，不先查学情/目录/管理员策略。指定书用wordbookId或名称wordbookQuery；学生用studentId。',
  inputSchema: object({
    wordbookId: id,
    revisionId: id,
    studentId: id,
    wordbookQuery: text(160),
    direction: enumeration(['en_to_zh', 'zh_to_en', 'answers', 'guide']),
    answerPolicy: enumeration(['immediate', 'manual', 'scheduled']),
    format: enumeration(['pdf', 'csv']),
    itemIds: strings,
    quantity: integer(1, 25_000),
    scope: enumeration([
      ...['today_reviewed', 'today_learned', 'today_wrong', 'yesterday_wrong', 'due_review', 'today_new_plan', 'weak', 'error_history'],
      ...['learning', 'consolidating', 'custom', 'mastered', 'unseen', 'all'],
    ]),
    historySource: enumeration(['new', 'review', 'wrong']),
    studyDay: described(text(10), '已完成记录的学习日YYYY-MM-DD；配合historySource，省略为今天'),
    title: text(160),
    outputMode: enumeration(['online', 'offline']),
    openAt: text(80),
  }),
  planningHints: ['导出', '默写', '打印', 'pdf', 'PDF'],
  stages: ['选取真实范围', '沿用导出设置', '生成并下载', '核验实际下载'],
  accountData: true,
  confirmation: false,
  work: dictation.exportDictation,
})
/**
 * Without studentId the records are the user's own. The file is made in the page, so the model
 * needn't read the records first.
 */
export const exportLearningRecords = tool({
  name: 'export_learning_records',
  title: '导出学习记录',
  description: '一次实际导出有权读取的学习记录，可completeAfterTools:true；无须先把全量记录发送给模型。',
  inputSchema: object({ format: enumeration(['json', 'csv']), studentId: id, period: enumeration(['all', 'today', 'week', 'month']) }),
  planningHints: ['导出学习记录', '导出打卡记录'],
  stages: ['确认本人或学生范围', '分页读取', '生成导出文件', '下载'],
  accountData: true,
  confirmation: false,
  work: records.exportLearningRecords,
})
/**
 * Of the three actions only list is declared as reading. Which of the other fields belong to which
 * action the schema can't say, as it demands the action alone.
 */
export const manageMemory = tool({
  name: 'manage_memory',
  title: '管理偏好记忆',
  reads: ['list'],
  description: '记住、查看或忘掉当前账号的长期使用偏好（例如默写方向偏好）。仅在用户明确要求记住/忘掉或查看记忆时调用。',
  inputSchema: object(
    { action: enumeration(['list', 'remember', 'forget']), key: text(80), content: text(240), id: text(80), query: text(120) },
    ['action'],
  ),
  planningHints: ['记住', '以后都', '偏好', '默认', '忘掉', '记忆'],
  accountData: true,
  confirmation: { subject: async (args, context) => memory.memorySubject(args, context), otherwise: '修改偏好记忆' },
  work: memory.manageMemory,
})
export const accountAction = tool({
  name: 'account_action',
  title: '修改账号设置',
  description: '修改显示名、打开本人密码/邮箱验证、注销确认等原账号操作。需要本人验证时准确返回待完成状态。',
  inputSchema: object(
    { action: enumeration(['display_name', 'change_password', 'change_email', 'delete_self', 'sign_out']), value: text() },
    ['action'],
  ),
  accountData: true,
  // The others open forms, in which the person does it.
  confirmation: {
    // These two take effect by the call itself, so they are the ones to be asked about.
    when: ({ action }) => action === 'display_name' || action === 'sign_out',
    // Signing out carries no text of the user's, so the list is empty for it.
    texts: ({ action, value }) => (action === 'display_name' ? [value] : []),
    // The default keeps trim from failing when the model sends no value.
    subject: async ({ action, value = '' }) => (action === 'sign_out' ? '退出登录' : `昵称改为“${value.trim()}”`),
    otherwise: '修改昵称',
  },
  // Renaming is the one action that needs the value. The others get by with their name and go to
  // the shared function.
  work: ({ action, value = '' }, context) => (action === 'display_name' ? rename(context, value) : account.accountAction(action, context)),
})

/** The answer is the row as the backend has it now. */
async function rename(context: ToolContext, name: string): Promise<ToolResult> {
  // The page's profile changes only after the backend has answered. If the update fails, the error
  // leaves through here and the old name stays on show.
  const profile = await run(context, () => updateDisplayName(name))
  changeProfile(profile)
  // The row is spread first, so that no column of it can replace saved, verified or summary. The
  // summary names what the backend has stored, which need not be what was typed.
  return { ...profile, saved: true, verified: true, summary: `昵称已改为“${profile.display_name}”` }
}
