/*
 * Judges an instruction by regular expressions: whether it can be run as one call, or whether a
 * plain reply will do. Direct commands are tried as a question for wrong words, then as a study
 * command, then as a page title; the step to harder grammar also needs the receipts of the turn
 * before. The decision about a plain reply builds on both, since whatever they turn into a call
 * needs no reply of the model. The functions execute and store nothing: they return a call or
 * null, or a boolean.
 */
import { addStudyDays, getCurrentStudyDay } from '../../engine/study-day.ts'
import type { CallReceipt, ChatMessage, DirectCall } from '../conversations/parts.ts'
import type { TaskRun } from '../conversations/run.ts'
import type { ToolResult } from '../tools/tool.ts'

/** What an instruction wants, as far as its wording tells without asking the model. */

const anyOf = (words: string) => `(?:${words.trim().split(/\s+/).join('|')})`

// Material that a message speaks of

export const MATERIAL_REFERENCE =
  /附件|文件|材料|图片|照片|截图|图表|手写|作文|批改|阅卷|评分|题目|[这那][两几]?[页张份]|第[一二三四1-4]张|attachment|photo|image|essay|rubric/i
/** The user doesn't want it to be looked at. */
export const IGNORE_MATERIALS =
  /(?:不要|不用|无需|别)(?:识别|解析|读取|分析)|\bdo not (?:read|process|analy[sz]e) (?:the )?(?:attachment|image|file)s?\b/i

const AGREEMENT = /^(?:好|是|对|嗯|行|可以|确认|确定|同意|继续|ok|yes)[^吗?？]{0,8}$/i
/**
 * The lookaheads spare 不错, 没问题 and 没错, which agree although they contain a negation. A refusing
 * word counts anywhere in the text, so it overrules a yes at the beginning.
 */
const REFUSAL = /不(?!错)|别|没(?!问题|错)|取消|算了|先|留|等|停|\b(?:no|cancel)\b/i

/** A short yes, and no question: 好，没问题 is one, 好吧，先留着 is none. */
export const agrees = (text: string) => AGREEMENT.test(text) && !REFUSAL.test(text)
/** An offered answer that ends it. */
export const isCancel = (value: string) => /^(?:取消|不)/.test(value)

// Wrong words

const ERROR_PHRASE = anyOf('常错 经常错 答错 选错 做错 拼错 错得最多')
const WORD_NOUN = anyOf('单词 词汇 词')
/**
 * Unanchored, unlike the lookup below: it finds the question anywhere in a message, but wants an
 * owner or a period first. In 我最近拼错了哪些单词, 最近 opens, 拼错 is the error and 单词 follows within 12
 * characters.
 */
const WORD_ERROR = new RegExp(
  `(?:最近|近期|近来|我的|本人|我在词[屿雨]|(?:过去|近)\\s*\\d+\\s*天).{0,32}?(?:错词|${ERROR_PHRASE}.{0,12}?${WORD_NOUN}|${WORD_NOUN}.{0,12}?${ERROR_PHRASE})`,
)

type Said = Pick<ChatMessage, 'content' | 'attachmentIds'>

/** Does the message ask for the learner's own wrong words? The mistakes in an essay or a picture are something else. */
export const asksForWordErrors = ({ content, attachmentIds }: Said) =>
  !attachmentIds?.length && WORD_ERROR.test(content) && !MATERIAL_REFERENCE.test(content)

const ERRED = '(?:经常|最常|最容易|常|反复|总是|老是)?[答选做]?错(?:得?最多)?'
/**
 * Anchored at both ends, so that anything left over prevents the command: 最近错词怎么这么多 leaves 怎么这么多
 * and goes on as an ordinary message.
 */
const RECENT_WRONG_WORD_LOOKUP = new RegExp(
  `^(?:${ERRED}的?${WORD_NOUN}(?:有哪些|是什么|是哪些|有哪几个|排名|排行)?|有?哪些${WORD_NOUN}${ERRED}|我?${ERRED}了(?:哪些|什么|哪几个)${WORD_NOUN}|常?错词(?:有哪些|是什么|排名|排行)?)$`,
)
const REQUEST_OPENING = /^(?:(?:请|麻烦)你?)?(?:帮我|给我)?(?:查一下|看一下|查查|看看|查看|查询|告诉我|列出|列一下)?/
/**
 * Takes 1 to 999 days without a leading zero. With 近0天错词 the numbered form fails and the bare 近
 * matches, which leaves 0天错词 as the subject; the lookup then refuses it.
 */
const PERIOD = /^(?:我的?|本人)?(?:(今天|昨天)|(?:最近|近|过去)([1-9]\d{0,2})天|最近|近期|近来)(?:的|我的?)?(.+)$/

/**
 * NFKC turns full-width digits, ？ and ！ into their ASCII forms, so the later patterns need to know
 * just those. For 请帮我看看最近常错的单词有哪些？ the opening 请帮我看看 goes, 最近 is the period and 常错的单词有哪些 the
 * subject; no number means 30 days.
 */
export function recentWordErrorCommand(text: string): DirectCall | null {
  const asked = text
    .normalize('NFKC')
    .trim()
    .replace(/[ \t]/g, '')
    .replace(/[?。!]+$/, '')
    .replace(REQUEST_OPENING, '')
  const [, day, days, subject = ''] = PERIOD.exec(asked) ?? []
  if (!RECENT_WRONG_WORD_LOOKUP.test(subject)) return null
  if (day) {
    const studyDay = addStudyDays(getCurrentStudyDay(Date.now()), day === '今天' ? 0 : -1)
    return { name: 'get_word_error_history', arguments: { studyDay, present: true } }
  }
  return { name: 'get_word_error_history', arguments: { days: Number(days ?? 30), limit: 10, present: true } }
}

// Pages

const PAGES: Record<string, string> = {
  首页: 'home',
  词书: 'books',
  单词带背: 'word-coaching',
  数据: 'stats',
  我的: 'me',
  管理: 'people',
  教学: 'people',
  任务: 'people',
  随身听: 'listening',
  随手拼: 'audio-dictation',
  我的笔记: 'my-notes',
  我的收藏: 'favorites',
  语法学习: 'grammar-learning',
  构词规律: 'knowledge-class',
  常用附录: 'common-appendices',
  词汇量测试: 'vocabulary-size',
}
/** These two can be started from outside. */
const PRACTICES = ['listening', 'audio-dictation']
/**
 * At least one opening word is required, so 开始复习 is a command and 复习一下 is not.
 */
const STUDY_COMMAND = /^(?:我|想|要|现在|去|开始|启动|继续)+(背单词|新学|复习)(?:单词|一下|吧)*[。！!～~\s]*$/

const PAGE_COMMAND =
  /^(?:(?:请你?|麻烦你?|帮我|给我)\s*)*(打开|进入|切换到|开始|启动)\s*[“"「]?([^“”「」"。！!?？,，;；\r\n]+?)[”"」]?(?:页面|界面|功能)?(?:一下|吧)?[。！!\s]*$/

/**
 * Counted before trimming, and checked before any pattern runs. Blanks fit both the gap after the
 * verb and the page name, so a long run of them could be divided in very many ways.
 */
const LONGEST_COMMAND = 100

/** A command that needs no planning: it is run at once. */
export function directCommand(text: string): DirectCall | null {
  if (text.length > LONGEST_COMMAND) return null
  const wrongWords = recentWordErrorCommand(text)
  if (wrongWords) return wrongWords
  const study = STUDY_COMMAND.exec(text.trim())?.[1]
  if (study) return { name: 'start_practice', arguments: { mode: study === '复习' ? 'review' : 'new' } }
  const [, verb = '', name = ''] = PAGE_COMMAND.exec(text.trim()) ?? []
  const title = name.trim()
  // A plain lookup would also find what objects inherit, such as constructor. Text that fits no
  // page command arrives here with an empty title and ends here too.
  if (!Object.hasOwn(PAGES, title)) return null
  const route = PAGES[title]
  // 打开随身听 opens the page, 开始随身听 starts the practice; 开始词书 gives null, as books can't be started.
  if (verb !== '开始' && verb !== '启动') {
    return { name: 'open_page', arguments: { route }, completionMessage: `已打开${title}` }
  }
  return PRACTICES.includes(route) ? { name: 'start_practice', arguments: { mode: route }, completionMessage: `已启动${title}` } : null
}

// Harder exercises

const HARDER =
  /^(?:(?:这[些道套]?题)?太简单了?(?:[，,]?[来换][点成]?(?:更难|高中)的?)?|[来换]?[点些]?(?:更难|难一点)的?|[来换出][成点]?高中的?(?:题|练习)?)$/

const opened = ({ result }: CallReceipt) => result?.route === 'grammar-learning-practice' && result.verified === true
const presented = ({ name, arguments: { kind, view }, presentationMessageId }: CallReceipt) =>
  name === 'read_builtin_content' && kind === 'grammar' && view === 'exercises' && Boolean(presentationMessageId)

type Conversation = Pick<TaskRun, 'chat' | 'receipts' | 'userTurn'>

/** After exercises for juniors: those of the same category for seniors, whose lessons have other titles. */
export function harderGrammarCommand({ chat, receipts, userTurn }: Conversation): DirectCall | null {
  const last = chat.at(-1)
  // Commas stay, because the pattern allows one between 太简单了 and the wish for something harder.
  if (last?.role !== 'user' || !HARDER.test(last.content.replace(/[\s。！!？?]/g, ''))) return null
  const calls = [...new Set(receipts.values())]
  // The message is still the last one after its command was run; without this check it would yield
  // the same command again.
  if (calls.some(call => call.userTurn === userTurn && call.modelId === 'direct')) return null
  const before = calls.findLast(call => call.userTurn === userTurn - 1 && call.status === 'completed' && (opened(call) || presented(call)))
  if (!before) return null
  const items = before.result?.items ?? (before.result?.modelResult as ToolResult | undefined)?.items
  // A practice's result describes the course itself. A reading may hold several items, and with
  // more than one the topic would be unclear, so nothing is chosen.
  const course = (opened(before) ? before.result : Array.isArray(items) && items.length === 1 ? items[0] : null) as Record<
    string,
    unknown
  > | null
  const { title, stage, courseId, category } = course ?? {}
  // The stage decides where there is one, otherwise the prefix of the course id: J_12 without a
  // stage goes on, senior stops.
  if (typeof title !== 'string' || (stage ? stage !== 'junior' : !String(courseId ?? '').startsWith('J_'))) return null
  // The category comes first, as a title belongs to one lesson: 一般现在时 in the category 时态 leads to
  // 高中时态. Without a category, 定语从句基础 becomes 定语从句.
  const topic = (typeof category === 'string' && category) || title.replace(/(?:基础|入门|初步)$/, '').trim()
  if (!topic) return null
  return opened(before)
    ? { name: 'start_practice', arguments: { mode: 'grammar', courseQuery: `高中${topic}` } }
    : {
        name: 'read_builtin_content',
        arguments: { kind: 'grammar', query: topic, scope: 'senior', allMatches: true, view: 'exercises', present: true },
      }
}

// Conversation, or something to do

const CONVERSATION_REQUEST =
  /^(?:(?:请|你|帮我|给我|能否|能不能)\s*)*(?:按.{1,38}(?:标准|要求).{0,8})?(?:批改|阅卷|润色|校对|proofread|grade\s+(?:this|the)\s+essay)/i

const BOOKS = '(?:词书|单词本|词本)'
const TURN_INTO = anyOf('制成 做成 转成 变成 编成 汇总 合成 转为 变为 设为 弄成')
const TARGETS = anyOf('词屿 词雨 APP 应用 文章库 词书 单词本 词本 词数 笔记 学习记录 学生 默写 故事 文章 PDF Excel')
const APP_WRITE_REQUEST = new RegExp(
  [
    `(?:${anyOf('存入 保存到 保存至 导入 添加到 加入 布置给 导出')}|${TURN_INTO}).{0,28}?${TARGETS}`,
    `(?:制作|新建|创建|生成|整理成).{0,28}?${BOOKS}`,
    '(?:然后|顺便|并)保存',
  ].join('|'),
  'i',
)

const ACTIONS = anyOf('保存 导入 制作 新建 创建 生成 整理成 导出 打开 编辑 修改 读取 查看 查询 删除 记住 存进 加入 添加到')
const THINGS = anyOf(
  '词书 单词本 词本 文章库 本机文章 已导入的文章 文章列表 笔记 收藏 错词本 课程 学习记录 默认口音 学习设置 默写 账号 课堂 随身听 随手拼 带背',
)
const OWN_WORDS = anyOf('收藏 错词 薄弱词 待复习 不规则动词 附录 笔记 今天 昨日 昨天 本周')

/**
 * One match is enough to rule out a plain reply. The gaps are bounded so that words far apart in a
 * message aren't read together: 今天背了哪些单词 matches through 背了哪些, while 今天还剩多少没背 asks for no list and
 * doesn't.
 */
const APP_REQUESTS = [
  /(?:词屿|词雨|软件|APP|应用).{0,10}?(?:数据|记录|设置|功能|入口)|内置的?(?:课|语法|题库|词书|词库|资料|附录|内容|功能|工具|数据|模型)|词汇量?(?:测试|测评)/i,
  /(?:学习|学生)(?:进度|记录|统计|测评|成绩|任务)|我的(?:笔记|收藏|词书|错词|文章|账户|账号)|词书[里中内]|(?:今天|昨天|本周).{0,9}?(?:新学|已学|已背|背过|学习过|复习|[背学错].{0,6}?(?:哪些|哪几个))|(?:待复习|薄弱|错题|收藏)词/,
  /收藏(?:词?本|夹|列表|单词|词汇|[里中内]面?的?(?:单词|词))|错词本|生词本|薄弱词|自建词书|个人词书|不规则动词|操作记录/,
  new RegExp(`(?:${ACTIONS}|${TURN_INTO}).{0,28}?${THINGS}`),
  new RegExp(`把.{0,28}?${OWN_WORDS}.{0,28}?${anyOf('词书 单词本 词本 词数 默写 故事 文章 PDF')}`, 'i'),
  new RegExp(
    `${anyOf('词书 单词本 笔记 收藏 文章库 错词本 随身听 随手拼 带背 默写')}.{0,12}?${anyOf('保存 布置 设置 开启 导出 删除')}|布置(?:给|任务|作业)|(?:顺便|然后|并)保存|导入文章|续上(?:复习|带背|默写)`,
  ),
  /(?:带我练|带我做|打开|开始|继续|做几道).{0,20}?(?:语法|构词|词根|词缀|从句)|(?:语法|构词|从句).{0,12}?(?:内置|练习页|题库)|(?:对话|聊天)(?:原文|记录)|查词/,
  /\b(?:save|import|export|assign|delete|open)\b.{0,55}?\b(?:wordbook|article library|learning records?|favorites?|account|settings)\b/i,
]

const EARLIER_OPERATION =
  /操作记录|内置|直接给我干|重试|核对|核实|保存成功|保存好|存好|完成了吗|成功了吗|继续(?:处理|保存|执行)|(?:刚才|上轮|上次).{0,16}?(?:操作|结果|保存|执行)/

/** The engine's own call that shows the chat once more. */
export const SHOW_CONVERSATION = 'show_conversation'

/** Calls that only prepare others. */
export const PREPARATION_TOOLS = ['inspect_ui', 'interact_ui']

/** Does a plain reply of the model answer the last instruction? */
export function shouldReplyDirectly(run: Conversation & Pick<TaskRun, 'useAppTools'>): boolean {
  const last = run.chat.at(-1)
  if (last?.role !== 'user' || run.useAppTools || directCommand(last.content) || harderGrammarCommand(run)) return false
  const request = last.content.split(/\r?\n/, 1)[0]
  // The wording is judged by the first line alone, and mostly by its first 600 characters, so an
  // essay pasted below that mentions 词书 doesn't turn a request for correction into work for the
  // application.
  const head = request.slice(0, 600)
  const operated = () =>
    [...run.receipts.values()].some(
      ({ name, attempted, status }) => !PREPARATION_TOOLS.includes(name) && (attempted || status === 'completed' || status === 'failed'),
    )
  // Asking whether something was saved needs the application only if an operation was tried
  // before, in whichever turn.
  if (EARLIER_OPERATION.test(head) && operated()) return false
  // Has to precede the application patterns, whose words may occur in a request for correction
  // too. Only an order to write something, as in 然后保存到词书, takes this way out.
  if (CONVERSATION_REQUEST.test(request) && !APP_WRITE_REQUEST.test(head)) return true
  return !asksForWordErrors({ ...last, content: head }) && !APP_REQUESTS.some(pattern => pattern.test(head))
}
