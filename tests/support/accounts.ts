import { inject } from 'vitest'

export interface Account {
  id: string
  email: string
  password: string
  /** What signing up answered: `access_token`, `refresh_token`, `user` and more. */
  session: { access_token: string; refresh_token: string; expires_at: number; user: { id: string; email: string } }
}

interface Request {
  method?: string
  body?: unknown
  prefer?: string
}

/** Sends a request to the shared backend: as an account, as a guest (null), or with all rights ('service'). Fails on any refusal. */
export async function ask<T = unknown>(who: Account | 'service' | null, path: string, { method, body, prefer }: Request = {}): Promise<T> {
  const headers = new Headers({ apikey: inject(who === 'service' ? 'serviceKey' : 'publishableKey') })
  if (who && who !== 'service') headers.set('Authorization', `Bearer ${who.session.access_token}`)
  if (prefer) headers.set('Prefer', prefer)
  const text = body === undefined ? undefined : JSON.stringify(body)
  if (text) headers.set('Content-Type', 'application/json')
  const answer = await fetch(inject('backendUrl') + path, { method: method ?? (text ? 'POST' : 'GET'), headers, body: text })
  const found = await answer.text()
  if (!answer.ok) throw new Error(`${path}: ${answer.status} ${found}`)
  return (found ? JSON.parse(found) : null) as T
}

/** Makes an account that no other test has; a student may be given to a teacher at once. */
export async function makeAccount(
  role: 'user' | 'student' | 'teacher' | 'admin' = 'user',
  { displayName = '', teacher }: { displayName?: string; teacher?: Account } = {},
): Promise<Account> {
  const email = `${crypto.randomUUID()}@example.com`
  const password = crypto.randomUUID()
  const session = await ask<Account['session']>(null, '/auth/v1/signup', { body: { email, password, data: { display_name: displayName } } })
  const account = { id: session.user.id, email, password, session }
  if (role !== 'user') await ask('service', `/rest/v1/profiles?id=eq.${account.id}`, { method: 'PATCH', body: { role } })
  if (teacher) await teach(teacher, account)
  return account
}

/** Gives the student to the teacher. */
export const teach = (teacher: Account, student: Account) =>
  ask('service', '/rest/v1/teacher_student_assignments', { body: { teacher_id: teacher.id, student_id: student.id } })
