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

export const namesOf = (people: readonly AccountRow[]) => people.map(({ id }) => nameOf(people, id)).join('、')

const named = (rows: readonly AccountRow[], query: string) =>
  rows.filter(({ id, display_name, email }) => [id, display_name, email].some(value => normalize(value) === query))
const alike = (rows: readonly AccountRow[], query: string) =>
  rows.filter(({ display_name, email }) => [display_name, email].some(value => normalize(value).includes(query)))

/** As many as can still be read as a list of choices. */
const CANDIDATES = 20

/** To whom something is given. */
export const studentsSchema = list(described(text(), '姓名或ID，所有学生写“全班”'))
const EVERYBODY = /^(?:我的?)?(?:全班|全体|全部|所有|大家|all\b|everyone)/i

/** The students that are meant, of those that the caller may give something: by name, address or id. Fails with the ones to choose from. */
export async function resolveStudents(context: ToolContext, wanted: readonly string[] = []): Promise<AccountRow[]> {
  const visible = await accounts(context)
  const named = wanted.filter(name => name.trim())
  if (named.some(name => EVERYBODY.test(name.trim())) && visible.length > 0) return visible
  if (!named.length) throw new AppError('请指定接收词书的学生', { code: 'STUDENT_REQUIRED' })
  const chosen = new Set(named.map(name => (isUuid(name) ? name : theOne(visible, normalize(name)).id)))
  const found = visible.filter(({ id }) => chosen.has(id))
  if (found.length < chosen.size) throw new AppError('所选学生不在当前账号可布置范围内', { code: 'STUDENT_SCOPE_DENIED' })
  return found
}

function theOne(visible: readonly AccountRow[], query: string): AccountRow {
  const exact = named(visible, query)
  if (exact.length === 1) return exact[0]
  const candidates = (exact.length > 0 ? exact : alike(visible, query))
    .slice(0, CANDIDATES)
    .map(({ id, display_name, email }) => ({ id, display_name, email }))
  const details = { candidates }
  throw exact.length > 0
    ? new AppError('有同名账号，请选择具体学生', { code: 'AMBIGUOUS_ACCOUNT', details })
    : new AppError('未找到有权布置的学生，请提供准确姓名或账号', { code: 'ACCOUNT_NOT_FOUND', details })
}

const SELF = ['me', 'self', '我', '本人', '自己']
const finder = (scope: 'students' | 'all') => async (context: ToolContext, name: string) =>
  SELF.includes(name.toLowerCase()) ? context.identity.userId : theOne(await accounts(context, scope), normalize(name)).id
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
    const wanted = normalize(query)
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
