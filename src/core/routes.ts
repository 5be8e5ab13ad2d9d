export type Role = 'user' | 'student' | 'teacher' | 'admin'

interface Row {
  /** On the bottom navigation; opening it empties the way back. */
  main?: true
  guest?: true
  roles?: readonly Role[]
  /** Keeps the student whom a teacher has chosen. */
  keepsStudent?: true
  /** Time spent here counts as study time. */
  countsStudyTime?: true
}
const table = <const T extends Record<string, Row & { parent?: keyof T }>>(rows: T) => rows

export const routes = table({
  home: { main: true, guest: true },
  books: { main: true, guest: true },
  me: { main: true, guest: true },
  study: { countsStudyTime: true },
  quick: { parent: 'books', guest: true, countsStudyTime: true },
  'review-backlog': { parent: 'home', guest: true },
  'account-profile': { parent: 'me' },
  'display-settings': { parent: 'me', guest: true },
  'theme-settings': { parent: 'display-settings', guest: true },
})
export type Route = keyof typeof routes
export const row = (route: Route): Row & { parent?: Route } => routes[route]
export const isRoute = (name: unknown): name is Route => typeof name === 'string' && Object.hasOwn(routes, name)
