import { type Env, Refusal } from './answers.ts'

export interface Caller {
  id: string
  email: string
}

/** Who sent the request, as the auth service knows them. */
export async function signedIn(request: Request, env: Env): Promise<Caller> {
  const Authorization = request.headers.get('authorization') ?? ''
  const answer = await fetch(`${env.SUPABASE_URL}/auth/v1/user`, { headers: { apikey: env.SUPABASE_ANON_KEY, Authorization } })
  if (answer.status === 401 || answer.status === 403) throw new Refusal(401, '请重新登录', 'UNAUTHORIZED')
  if (!answer.ok) throw new Error(`user: ${answer.status}`)
  return (await answer.json()) as Caller
}

/** The rights of the service itself, which row level security does not bind. */
export const serviceHeaders = ({ SUPABASE_SERVICE_ROLE_KEY: key }: Env) => ({
  apikey: key,
  Authorization: `Bearer ${key}`,
  'Content-Type': 'application/json',
})

/** Asks for a procedure. Of two requests that block each other the database ends one, with nothing done: it has its way the second time. */
export async function ask(env: Env, name: string, parameters: object, headers: HeadersInit, again = true): Promise<[Response, unknown]> {
  const body = JSON.stringify(parameters)
  const answer = await fetch(`${env.SUPABASE_URL}/rest/v1/rpc/${name}`, { method: 'POST', headers, body })
  const value = await answer.json().catch(() => null)
  return again && value?.code === '40P01' ? ask(env, name, parameters, headers, false) : [answer, value]
}

/** Calls a procedure as the service. */
export async function procedure<T = unknown>(env: Env, name: string, parameters: object): Promise<T> {
  const [answer, given] = await ask(env, name, parameters, serviceHeaders(env))
  const value = given as T & { code?: string; message: string }
  // These two are refusals in words for the caller; anything else is a fault of ours.
  if (value?.code === '42501' || value?.code === '22023') throw new Refusal(value.code === '42501' ? 403 : 400, value.message)
  if (!answer.ok) throw new Error(`${name}: ${answer.status}`)
  return value
}
