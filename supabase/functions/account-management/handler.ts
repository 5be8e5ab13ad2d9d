/*
 * Deletes an account in two database steps, with its stored picture removed in between. Both
 * actions end in the same function, which first checks the password of whoever asks, not that of
 * the account to be deleted. When something fails after the beginning, the answer says that the
 * deletion is pending, and the same request can be sent again.
 */
import { type Asked, actionsHandler, uuidOf } from '../_shared/actions.ts'
import { type Env, Refusal } from '../_shared/answers.ts'
import { procedure, serviceHeaders } from '../_shared/backend.ts'

/** Deletes the caller's account, or another one for an administrator, after the caller's password. */
export default actionsHandler('account-management', '账号服务暂时不可用，请稍后重试', {
  delete_account: asked => remove(asked, asked.caller.id),
  async admin_delete_account(asked) {
    const target = uuidOf(asked.body.target_user_id, '请选择有效的账号')
    // Thrown before the password check, so it costs no try.
    if (target === asked.caller.id) throw new Refusal(400, '不能从此入口注销当前账号')
    return remove(asked, target)
  },
})

async function remove({ caller, body, env }: Asked, target: string) {
  await checkPassword(caller, body.password, env)
  // No role is compared here: the procedure gets both ids, and its refusals reach the caller as
  // 403 or 400.
  const phase = await procedure(env, 'begin_account_deletion', { p_user_id: target, p_requested_by: caller.id })
  // A deletion that was completed earlier gets the same answer again, without touching files.
  if (phase !== 'completed') {
    try {
      // Files go before the finishing step: if they can't be removed, the deletion stays
      // unfinished.
      await removeFiles(target, env)
      await procedure(env, 'finish_account_deletion', { p_user_id: target })
    } catch (fault) {
      console.error('account deletion is unfinished', fault instanceof Error ? fault.message : fault)
      throw new Refusal(500, '注销清理尚未完成，请稍后重试', 'DELETION_PENDING', { deletion_pending: true })
    }
  }
  return { deleted: true, user_id: target }
}

/** Signs in with the password once more, and out of that new session at once. */
async function checkPassword({ id, email }: { id: string; email: string }, password: unknown, env: Env) {
  if (typeof password !== 'string' || !password || password.length > 1024) throw new Refusal(400, '请输入当前密码')
  // Taken before signing in, and counted for the caller, whichever account is the target.
  // Passwords refused above for their form use up no try.
  if (!(await procedure(env, 'take_password_try', { p_user_id: id }))) {
    throw new Refusal(429, '密码尝试次数过多，请 15 分钟后再试')
  }
  const apikey = env.SUPABASE_ANON_KEY
  const answer = await fetch(`${env.SUPABASE_URL}/auth/v1/token?grant_type=password`, {
    method: 'POST',
    headers: { apikey, 'Content-Type': 'application/json' },
    body: JSON.stringify({ email, password }),
  })
  // Answered with 403, because 401 tells the caller to sign in again.
  if (answer.status === 400 || answer.status === 401) throw new Refusal(403, '当前密码不正确')
  if (!answer.ok) throw new Error(`password: ${answer.status}`)
  const { access_token, user } = (await answer.json()) as { access_token: string; user: { id: string } }
  // The local scope ends this new session and leaves the caller's others alone. A failed call is
  // passed over, as the password has already been proved.
  await fetch(`${env.SUPABASE_URL}/auth/v1/logout?scope=local`, {
    method: 'POST',
    headers: { apikey, Authorization: `Bearer ${access_token}` },
  }).catch(() => undefined)
  // Signing in goes by email, so the id must show that it was the caller's account that answered.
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
