import { type Env, openHeaders, Refusal } from '../_shared/answers.ts'
import { procedure, serviceHeaders, signedIn } from '../_shared/backend.ts'

const headers = openHeaders('POST')
const UUID = /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/

/** Deletes the caller's account, or another one for an administrator, after the caller's password. */
export default async function accountManagement(request: Request, env: Env): Promise<Response> {
  if (request.method === 'OPTIONS') return new Response(null, { status: 204, headers })
  try {
    if (request.method !== 'POST') throw new Refusal(405, '请求方式无效')
    return Response.json(await run(request, env), { headers })
  } catch (fault) {
    if (fault instanceof Refusal) {
      const pending = fault.code === 'DELETION_PENDING'
      const body = { error: fault.message, code: fault.code, ...(pending && { deletion_pending: true }) }
      return Response.json(body, { status: fault.status, headers })
    }
    console.error('account-management', fault instanceof Error ? fault.message : fault)
    return Response.json({ error: '账号服务暂时不可用，请稍后重试' }, { status: 503, headers })
  }
}

async function run(request: Request, env: Env) {
  const body = (await request.json().catch(() => null)) as Record<string, unknown> | null
  const caller = await signedIn(request, env)
  const other = body?.action === 'admin_delete_account'
  if (!other && body?.action !== 'delete_account') throw new Refusal(400, '操作无效')
  const target = other ? body?.target_user_id : caller.id
  if (typeof target !== 'string' || !UUID.test(target)) throw new Refusal(400, '请选择有效的账号')
  if (other && target === caller.id) throw new Refusal(400, '不能从此入口注销当前账号')

  await checkPassword(caller, body?.password, env)
  const phase = await procedure(env, 'begin_account_deletion', { p_user_id: target, p_requested_by: caller.id })
  if (phase !== 'completed') {
    try {
      await removeFiles(target, env)
      await procedure(env, 'finish_account_deletion', { p_user_id: target })
    } catch (fault) {
      console.error('account deletion is unfinished', fault instanceof Error ? fault.message : fault)
      throw new Refusal(500, '注销清理尚未完成，请稍后重试', 'DELETION_PENDING')
    }
  }
  return { deleted: true, user_id: target }
}

/** Signs in with the password once more, and out of that new session at once. */
async function checkPassword({ id, email }: { id: string; email: string }, password: unknown, env: Env) {
  if (typeof password !== 'string' || !password || password.length > 1024) throw new Refusal(400, '请输入当前密码')
  if (!(await procedure(env, 'take_password_try', { p_user_id: id }))) {
    throw new Refusal(429, '密码尝试次数过多，请 15 分钟后再试')
  }
  const apikey = env.SUPABASE_ANON_KEY
  const answer = await fetch(`${env.SUPABASE_URL}/auth/v1/token?grant_type=password`, {
    method: 'POST',
    headers: { apikey, 'Content-Type': 'application/json' },
    body: JSON.stringify({ email, password }),
  })
  if (answer.status === 400 || answer.status === 401) throw new Refusal(403, '当前密码不正确')
  if (!answer.ok) throw new Error(`password: ${answer.status}`)
  const { access_token, user } = (await answer.json()) as { access_token: string; user: { id: string } }
  await fetch(`${env.SUPABASE_URL}/auth/v1/logout?scope=local`, {
    method: 'POST',
    headers: { apikey, Authorization: `Bearer ${access_token}` },
  }).catch(() => undefined)
  if (user.id !== id) throw new Refusal(403, '当前密码不正确')
}

async function removeFiles(user: string, env: Env) {
  const answer = await fetch(`${env.SUPABASE_URL}/storage/v1/object/avatars`, {
    method: 'DELETE',
    headers: serviceHeaders(env),
    body: JSON.stringify({ prefixes: [`${user}/avatar.jpg`] }),
  })
  if (!answer.ok) throw new Error(`files: ${answer.status}`)
}
