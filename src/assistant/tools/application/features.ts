/*
 * Tells the model what the application offers and how much of it is open at present. One table
 * ties each feature to its pages, its tools and an optional rule. The table is rendered once into
 * a text map, which is the same for every account, and is read again on each call to work out
 * which pages the current role and platform close. The tool at the end returns both, and other
 * code can call the same function directly.
 */
import { isAndroidClient, isDesktopClient } from '../../../core/host.ts'
import { normalizedProfileRole, type Role, type Route, roleCanOpenRoute, row } from '../../../core/routes.ts'
import { state } from '../../../core/state.ts'
import { object } from '../schema.ts'
import { tool } from '../tool.ts'

/** What the application can do, for a model that can't look around in it. */

type Feature = [name: string, routes: readonly Route[], tools: readonly string[], rule?: string]

/** Other names of a feature stand behind "=", parts of it behind "/". Every page belongs to one. */
export const FEATURES: readonly Feature[] = [
  ['全局查词=下滑查词=单词搜索包', [], ['search_dictionary', 'get_search_library_stats'], '搜索包清单计数'],
  ['词条详情', [], ['read_dictionary']],
  ['首页', ['home'], ['open_page'], '账号排序'],
  ['词书', ['books', 'user-wordbook'], ['list_wordbooks'], '同书修订与进度'],
  ['新学/复习/重点加强', ['study', 'review-backlog', 'weak-words'], ['start_practice'], '本人作答；SRS/全书独立'],
  ['筛词', ['quick'], ['start_practice'], '当前词书'],
  ['收藏', ['favorites', 'favorite-wordbook'], ['list_favorites'], '三轮练习'],
  ['笔记', ['my-notes'], ['list_notes'], '本账号笔记'],
  ['辨析', ['confusion'], ['start_practice']],
  ['听拼', ['listening', 'audio-dictation'], ['start_practice'], '跟读/听写'],
  ['默写导出', ['export', 'dictation-answer'], ['export_dictation'], '默认在线'],
  [
    '构词',
    ['knowledge-class', 'knowledge-class-detail', 'knowledge-class-item', 'knowledge-class-quiz', 'knowledge-class-mixed-quiz'],
    ['list_builtin_content'],
  ],
  ['语法', ['grammar-learning', 'grammar-learning-detail', 'grammar-learning-practice'], ['list_builtin_content']],
  ['附录', ['common-appendices', 'common-appendix-detail'], ['list_builtin_content'], '原表完整'],
  ['文章/记忆故事', ['article-library', 'article-detail', 'ai-story'], ['list_articles'], '原文译文仅本机'],
  ['词汇测试', ['vocabulary-size', 'vocabulary-test-run', 'vocabulary-test-result'], ['start_practice'], '词汇量/类型/用时'],
  ['数据/诊断/记录/报告', ['stats', 'diagnosis', 'learning-records', 'reports', 'weekly-report'], ['get_learning_data']],
  ['学生/任务', ['people', 'student-detail'], ['manage_teaching_relationship'], '默认30/日，不造截止日期'],
  ['带背', ['word-coaching', 'teacher-dictations'], ['word_coaching'], '教师/管理员，真实标记'],
  ['账号', ['me', 'account-profile'], ['account_action'], '本人验证'],
  ['设置/提醒', ['display-settings', 'theme-settings', 'study-reminder'], ['update_settings']],
  ['组件/通知', ['learning-surfaces', 'notification-settings', 'notification-advanced'], ['open_page'], 'Android本人授权'],
  ['外部/本机工具', ['external-tools', 'local-external-tools', 'local-ai-config'], ['open_page'], '授权本机AI'],
  ['反馈/纠错', ['my-feedback', 'word-corrections'], ['submit_feedback'], '纠错仅管理员'],
  ['AI管理', ['admin-ai-config'], ['admin_accounts'], '仅管理员，密钥不出服务端'],
  ['AI助手', ['ai-assistant'], ['get_context'], '成功回执'],
  ['帮助/更新', ['usage-guide', 'about-app', 'open-source-licenses'], ['open_page']],
]

/**
 * Joins one feature into a line, leaving out the brackets when it has no pages and the last part
 * when it has no rule. The home entry becomes “首页(home)→open_page；账号排序”, and the word details,
 * with neither, become “词条详情→read_dictionary”.
 */
const lineOf = ([name, routes, tools, rule]: Feature) =>
  `${name}${routes.length > 0 ? `(${routes.join(',')})` : ''}→${tools.join('/')}${rule ? `；${rule}` : ''}`
/**
 * Built when the module loads, so it can't depend on who is signed in; whatever differs by account
 * belongs in access below.
 */
const FUNCTION_MAP = FEATURES.map(lineOf).join('\n')

/** The desktop's application runs on Windows. */
export const platformName = () => (isAndroidClient() ? 'android' : isDesktopClient() ? 'windows' : 'web')

/**
 * Roles that are not listed fall back to 'self' in appFeatures, so a new role that sees other
 * people's data needs an entry here.
 */
const STUDENT_DATA: Partial<Record<Role, string>> = { admin: 'server-authorized-accounts', teacher: 'own-and-related-students' }

/** What there is, and what of it this account can open here. */
export function appFeatures() {
  // Worked out anew on each call, since the role can change while the page stays open.
  const [role, platform] = [normalizedProfileRole(), platformName()]
  // Two conditions must hold: the role may open the page, and a page marked as Android's needs the
  // Android client. An administrator in a browser is therefore still refused such a page.
  const isOpen = (route: Route) => roleCanOpenRoute(route) && (platform === 'android' || !row(route).android)
  return {
    functionMap: FUNCTION_MAP,
    access: {
      role,
      platform,
      authenticated: Boolean(state.cloudProfile?.id),
      studentData: STUDENT_DATA[role] ?? 'self',
      unavailableRoutes: FEATURES.flatMap(([, routes]) => routes).filter(route => !isOpen(route)),
    },
  }
}

export const getAppFeatures = tool({
  name: 'get_app_features',
  title: '读取应用功能',
  reads: true,
  description: '功能地图、入口、别名；按功能选工具。',
  inputSchema: object({}),
  // Takes no arguments and changes nothing, so it can be asked again after a change of account.
  work: async () => appFeatures(),
})
