import { toast } from '../core/display.ts'

/** A link in a mail leads here; what came of it stands after "#". */
export function tellMailLink() {
  const found = new URLSearchParams(location.hash.slice(1))
  const type = found.get('mail')
  if (type === null && !found.has('error_code')) return
  history.replaceState(history.state, '', location.pathname + location.search)
  if (type === 'signup') toast('邮箱验证成功，请登录')
  else if (type === 'email_change') toast('新邮箱已生效')
  else if (type === null) toast('链接已失效或已用过，请先尝试登录；仍提示验证时，请重新注册以收取新邮件')
}
