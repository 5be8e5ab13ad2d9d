import { AppError } from '../../../cloud/errors.ts'
import { getAllProfiles } from '../../../cloud/teaching/administration.ts'
import { getTeachingRelationships } from '../../../cloud/teaching/students.ts'
import { normalizedProfileRole, type Role } from '../../../core/routes.ts'
import { state } from '../../../core/state.ts'
import { isUuid } from '../../../engine/uuid.ts'
import { normalize } from '../keys.ts'
import { finders } from '../names.ts'
import { described, enumeration, list, object, text } from '../schema.ts'
import { pageOf, requireRole, run, type ToolContext, tool } from '../tool.ts'

/** Whom the user means: people are named, never guessed. */

export interface AccountRow {
  id: string
  display_name: string
  email: string
  role?: Role
}

/** The accounts that the caller may speak of: a teacher's own students, or everybody for an administrator who asks for that. */
export async function accounts(context: ToolContext, scope: 'students' | 'all' = 'students'): Promise<AccountRow[]> {
  if (scope === 'all') {
    requireRole('admin')
    return run(context, getAllProfiles)
  }
  if (['teacher', 'admin'].includes(normalizedProfileRole())) {
    const { students } = await run(context, getTeachingRelationships)
    return students.map(student => ({ ...student, role: 'student' }))
  }
  return state.cloudProfile ? [state.cloudProfile] : []
}

/** Names are their owners' own words: the address stands beside them, and a long one is cut. */
export function nameOf(profiles: readonly AccountRow[], id = '') {
  const found = profiles.find(profile => profile.id === id)
  return found ? `“${found.display_name.slice(0, 30)}”（${found.email}）` : `账号 ${id}`
}

const MANY = 5

/**
 * Of a class, only those who are called the same have their addresses: what else is to be agreed to would stand below 45 lines. And nobody counts
 * its names: that one is missing shows by their number.
 */
export function namesOf(people: readonly AccountRow[]): string {
  if (people.length <= MANY) return people.map(({ id }) => nameOf(people, id)).join('、')
  const isAlone = (name: string) => people.filter(({ display_name }) => display_name === name).length === 1
  const names = people.map(({ id, display_name: name }) => (isAlone(name) ? `“${name.slice(0, 30)}”` : nameOf(people, id)))
  return `${names.join('、')}共${people.length}人`
}

/** Whoever changes what all have to do gives it to those as well who were left out. Among many names, nobody would see them. */
export function newcomersText(students: readonly AccountRow[], has: (id: string) => boolean): string {
  const others = students.filter(({ id }) => !has(id))
  return others.length > 0 && others.length < students.length ? `\n其中${namesOf(others)}现在没有这项任务，会新布置` : ''
}

/** What somebody is called, to be looked for. Of “王芳”（wang@example.com） the address will do: it is one person's alone. */
const calledBy = (name: string) => normalize(/(?<=[（(])[^\s（(]+@[^\s）)]+(?=[）)]$)/.exec(name.trim())?.[0] ?? name)

const named = (rows: readonly AccountRow[], query: string) =>
  rows.filter(({ id, display_name, email }) => [id, display_name, email].some(value => normalize(value) === query))
const alike = (rows: readonly AccountRow[], query: string) =>
  rows.filter(({ display_name, email }) => [display_name, email].some(value => normalize(value).includes(query)))

/** To whom something is given. */
export const studentsSchema = list(described(text(), '姓名或ID，所有学生写“全班”'))
/** 全班同学, but not 全班除了王芳. */
const EVERYBODY =
  /^(?:我的?)?(?:(?:全班|全体|全部|所有)的?(?:学生|同学|人|孩子)?们?|大家|all(?: (?:my |the )?students)?|every(?:one|body))$/i

/** The students that are meant, of those that the caller may give something: by name, address or id. Fails with the ones to choose from. */
export async function resolveStudents(context: ToolContext, wanted: readonly string[] = []): Promise<AccountRow[]> {
  const visible = await accounts(context)
  const named = wanted.filter(name => name.trim())
  if (!named.length) throw new AppError('请指定接收词书的学生', { code: 'STUDENT_REQUIRED' })
  if (named.every(name => EVERYBODY.test(name.trim())) && visible.length > 0) return visible
  const chosen = new Set([
    ...named.filter(isUuid),
    ...called(
      visible,
      named.filter(name => !isUuid(name)),
    ),
  ])
  const found = visible.filter(({ id }) => chosen.has(id))
  if (found.length < chosen.size) throw new AppError('所选学生不在当前账号可布置范围内', { code: 'STUDENT_SCOPE_DENIED' })
  return found
}

/**
 * The ids of those who are called so. Whoever isn't quite is never taken for the one who is meant: the planner is told of all who come near, and
 * calls again with their whole names, or asks. Only the user can tell accounts of the same name apart.
 */
function called(visible: readonly AccountRow[], names: readonly string[]): string[] {
  const queries = names.map(calledBy)
  const refuse = (message: string, code: string, rows: readonly AccountRow[]) => {
    const { items, hasMore } = pageOf(rows, { limit: 200 })
    const candidates = items.map(({ id, display_name, email }) => ({ id, display_name, email }))
    return new AppError(message, { code, details: { candidates, ...(hasMore && { hasMore }) } })
  }
  const unknown = queries.filter(query => !named(visible, query).length)
  if (unknown.length > 0) {
    // Where nobody does, it may be a pet name, or all but one: only who sees everybody knows.
    const near = new Set(unknown.flatMap(query => (alike(visible, query).length > 0 ? alike(visible, query) : visible)))
    throw refuse('未找到有权布置的学生，请提供准确姓名或账号', 'ACCOUNT_NOT_FOUND', [...near])
  }
  return queries.map(query => {
    const [one, ...others] = named(visible, query)
    if (others.length > 0) throw refuse('有同名账号，请选择具体学生', 'AMBIGUOUS_ACCOUNT', [one, ...others])
    return one.id
  })
}

const SELF = ['me', 'self', '我', '本人', '自己']
const finder = (scope: 'students' | 'all') => async (context: ToolContext, name: string) =>
  SELF.includes(name.toLowerCase()) ? context.identity.userId : called(await accounts(context, scope), [name])[0]
Object.assign(finders, { student: finder('students'), account: finder('all') })

export const findAccounts = tool({
  name: 'find_accounts',
  title: '查找账号',
  reads: true,
  description: '按姓名、邮箱或ID查找可操作账号。布置应使用students范围；同名必须由用户选择，不猜账号。',
  inputSchema: object({ query: text(200), scope: enumeration(['students', 'all']) }, ['query']),
  accountData: true,
  async work({ query, scope }, context) {
    const rows = await accounts(context, scope)
    const wanted = calledBy(query)
    const exact = named(rows, wanted)
    const matches = (exact.length > 0 ? exact : alike(rows, wanted)).map(({ id, display_name, email, role = 'user' }) => ({
      id,
      display_name,
      email,
      role,
    }))
    const found = { exact: exact.length === 1, ambiguous: matches.length > 1 }
    const { items, totalCount } = pageOf(matches, {})
    return { accounts: matches, ...found, modelResult: { accounts: items, totalCount, ...found } }
  },
})
