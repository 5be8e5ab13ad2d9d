/*
 * Holds the table of pages and answers from it which tab a page belongs to and whether a role may
 * open it. `parent` links a page to the one above it, and tabOf climbs these links. The role
 * checks all read the role through normalizedProfileRole, so an unknown or missing one counts as
 * `user`. They judge the signed-in profile in `state` unless the caller hands over another, and
 * they read it afresh at each call.
 */
import type { RoomName } from './rooms.ts'
import { type CloudProfile, state } from './state.ts'

/**
 * The keys are also the list of valid roles against which normalizedProfileRole checks; the values
 * are the labels in Chinese.
 */
export const ROLE = { user: '普通用户', student: '学生', teacher: '教师', admin: '管理员' } as const
export type Role = keyof typeof ROLE

/**
 * Flags are present or absent, never `false`. An absent `roles` or `allows` sets no limit.
 */
interface Row {
  /** Where its page is, when that isn't always there. */
  room?: RoomName
  /** On the bottom navigation; opening it empties the way back. */
  main?: true
  /**
   * roleCanOpenRoute doesn't weigh this flag; it looks at `roles` and `allows` alone.
   */
  guest?: true
  roles?: readonly Role[]
  /** A right that the role alone doesn't tell. */
  allows?(profile: Partial<CloudProfile> | null): boolean
  /** Only the phone's application has what it is about. */
  android?: true
  /** Keeps the student whom a teacher has chosen. */
  keepsStudent?: true
  /** Uses the width of a large window, also while what it shows is still being read. */
  wide?: true
  /** Time spent here counts as study time. */
  countsStudyTime?: true
}
/**
 * Returns the rows unchanged and exists for the types: a `parent` that isn't a key of the same
 * table fails to compile, and the literal keys are kept, from which Route is made.
 */
const table = <const T extends Record<string, Row & { parent?: keyof T }>>(rows: T) => rows

/** A page's drawing stands under the same name in its room's door. */
export const routes = table({
  home: { main: true, guest: true },
  books: { room: 'library', main: true, guest: true },
  'user-wordbook': { room: 'library', wide: true, parent: 'books' },
  'word-coaching': { room: 'practice', main: true, roles: ['teacher', 'admin'] },
  stats: { room: 'teaching', main: true, guest: true },
  people: { room: 'teaching', main: true, roles: ['student', 'teacher', 'admin'] },
  me: { room: 'account', main: true, guest: true },
  study: { room: 'study', countsStudyTime: true },
  quick: { room: 'study', parent: 'books', guest: true },
  'weak-words': { room: 'teaching', wide: true, parent: 'home', guest: true, keepsStudent: true },
  'student-detail': { room: 'teaching', wide: true, parent: 'people', roles: ['teacher', 'admin'], keepsStudent: true },
  'learning-records': { room: 'teaching', wide: true, parent: 'student-detail', keepsStudent: true },
  reports: { room: 'teaching', wide: true, parent: 'student-detail', keepsStudent: true },
  'weekly-report': { room: 'teaching', wide: true, parent: 'student-detail', keepsStudent: true },
  'teacher-dictations': { room: 'teaching', wide: true, parent: 'people', roles: ['teacher', 'admin'] },
  diagnosis: { room: 'teaching', wide: true, parent: 'stats' },
  export: { room: 'dictation', wide: true, parent: 'me', guest: true },
  'review-backlog': { room: 'account', parent: 'home', guest: true },
  'account-profile': { room: 'account', parent: 'me' },
  'display-settings': { room: 'account', parent: 'me', guest: true },
  listening: { room: 'practice', parent: 'home', guest: true, countsStudyTime: true },
  'audio-dictation': { room: 'practice', parent: 'home', guest: true, countsStudyTime: true },
  'vocabulary-size': { room: 'practice', wide: true, parent: 'me', guest: true },
  'vocabulary-test-run': { room: 'practice', parent: 'vocabulary-size' },
  'vocabulary-test-result': { room: 'practice', parent: 'vocabulary-size' },
  'grammar-learning': { room: 'courses', wide: true, parent: 'home', guest: true, countsStudyTime: true },
  'grammar-learning-detail': { room: 'courses', wide: true, parent: 'grammar-learning', countsStudyTime: true },
  'grammar-learning-practice': { room: 'courses', parent: 'grammar-learning-detail', countsStudyTime: true },
  'knowledge-class': { room: 'courses', parent: 'me', guest: true, countsStudyTime: true },
  'knowledge-class-detail': { room: 'courses', parent: 'knowledge-class', guest: true, countsStudyTime: true },
  'knowledge-class-item': { room: 'courses', wide: true, parent: 'knowledge-class-detail', countsStudyTime: true },
  'knowledge-class-quiz': { room: 'courses', parent: 'knowledge-class-item', countsStudyTime: true },
  'knowledge-class-mixed-quiz': { room: 'courses', parent: 'knowledge-class-detail', countsStudyTime: true },
  'common-appendices': { room: 'courses', parent: 'home', guest: true, countsStudyTime: true },
  'common-appendix-detail': { room: 'courses', wide: true, parent: 'common-appendices', guest: true, countsStudyTime: true },
  confusion: { room: 'courses', parent: 'home', guest: true, countsStudyTime: true },
  'dictation-answer': { room: 'dictation', parent: 'home' },
  'my-notes': { room: 'private_library', wide: true, parent: 'me' },
  'my-feedback': { room: 'study', wide: true, parent: 'me' },
  'word-corrections': { room: 'study', wide: true, parent: 'people', roles: ['admin'] },
  'study-reminder': { room: 'platform', parent: 'me', guest: true },
  'notification-settings': { room: 'platform', parent: 'me', android: true },
  'notification-advanced': { room: 'platform', parent: 'notification-settings', android: true },
  'learning-surfaces': { room: 'platform', parent: 'me', android: true },
  'usage-guide': { room: 'account', wide: true, parent: 'me', guest: true },
  'about-app': { room: 'account', parent: 'me', guest: true },
  'open-source-licenses': { room: 'account', parent: 'about-app', guest: true },
  favorites: { room: 'private_library', wide: true, parent: 'me', guest: true },
  'article-library': { room: 'articles', wide: true, parent: 'favorites', guest: true },
  'article-detail': { room: 'articles', wide: true, parent: 'article-library' },
  'favorite-wordbook': { room: 'private_library', wide: true, parent: 'favorites' },
  'theme-settings': { room: 'account', parent: 'display-settings', guest: true },
  'ai-assistant': { room: 'assistant', parent: 'home' },
  'ai-story': { room: 'assistant', wide: true, parent: 'home', guest: true, countsStudyTime: true },
  'local-ai-config': { room: 'assistant', parent: 'me', allows: canConfigureLocalAi },
  'external-tools': { room: 'assistant', wide: true, parent: 'me', guest: true },
  'local-external-tools': { room: 'assistant', wide: true, parent: 'external-tools', guest: true },
  'admin-ai-config': { room: 'assistant', wide: true, parent: 'me', roles: ['admin'] },
})
export type Route = keyof typeof routes
/**
 * Widens the literal row to the common shape, so that optional fields can be read on pages that
 * don't have them.
 */
export const row = (route: Route): Row & { parent?: Route } => routes[route]
/**
 * Looks at own keys only, so an inherited name such as `toString` doesn't pass as a route.
 */
export const isRoute = (name: unknown): name is Route => typeof name === 'string' && Object.hasOwn(routes, name)

/** The main route whose tab stands for a page. */
export function tabOf(route: Route): Route {
  // `vocabulary-test-run` leads to `vocabulary-size` and on to `me`, which is a main page and ends
  // the climb. `study` has neither flag nor parent and stands for itself. The parents must never
  // form a circle, since nothing else would end the recursion.
  const { main, parent } = row(route)
  return main || !parent ? route : tabOf(parent)
}

/**
 * A loaded profile outweighs the access mode: with one, this is false even if `accessMode` is
 * still `guest`.
 */
export const isGuestMode = () => !state.cloudProfile && state.accessMode === 'guest'

/**
 * Only a left-out argument falls back to the signed-in profile; an explicit null means no profile
 * and gives `user`.
 */
export function normalizedProfileRole(profile: Partial<CloudProfile> | null = state.cloudProfile): Role {
  // Spaces and capitals are forgiven: ` Teacher ` becomes `teacher`.
  const role = String(profile?.role ?? '')
    .trim()
    .toLowerCase()
  // With `in` instead of an own-key test, a role text such as `constructor` would be accepted.
  return Object.hasOwn(ROLE, role) ? (role as Role) : 'user'
}

/** May the account have an AI provider of its own on its devices? */
export function canConfigureLocalAi(profile: Partial<CloudProfile> | null = state.cloudProfile): boolean {
  // Even an admin needs an id here, and the flag must be exactly `true`, so 1 or a text doesn't
  // count. This has to stay a function declaration: the table above refers to it while the module
  // loads, when a `const` further down would have no value yet.
  return Boolean(profile?.id) && (normalizedProfileRole(profile) === 'admin' || profile?.custom_ai_enabled === true)
}

export function roleCanOpenRoute(route: Route, profile: Partial<CloudProfile> | null = state.cloudProfile): boolean {
  const { roles, allows } = row(route)
  // Both halves must hold, and `??` fills in true only where the row sets no limit; a false answer
  // stands. A teacher fails at `word-corrections` because its list has only `admin`.
  // `local-ai-config` has no list, so `allows` alone decides there.
  return (roles?.includes(normalizedProfileRole(profile)) ?? true) && (allows?.(profile) ?? true)
}

/** Teachers make word books for their students. */
export const canManageTeacherContent = () => ['teacher', 'admin'].includes(normalizedProfileRole())
/** What an account's own word books are called. */
export const ownWordbookLabel = () => (canManageTeacherContent() ? '自建词书' : '我的词书')
/** Students are given work, and the others give it. */
export const hasTeachingWorkspace = () => normalizedProfileRole() !== 'user'
