import type { Database, Statement } from '../database/database.ts'
import { hashPassword, randomToken } from '../tokens.ts'
import { DEMONSTRATION_KEY, DEMONSTRATION_MODEL } from './ai-provider.ts'

const PEOPLE = [
  { role: 'student', email: 'student@quillora.example', name: '小雨' },
  { role: 'teacher', email: 'teacher@quillora.example', name: '林老师' },
  { role: 'admin', email: 'admin@quillora.example', name: '管理员' },
]

/** Gives a system without accounts one of each kind, the student taught by the teacher. `tell` gets the passwords, which are stored nowhere. */
export async function makeDemonstrationAccounts(db: Database, tell: (accounts: { email: string; password: string }[]) => void) {
  const [[found]] = (await db.transaction([{ text: 'select exists (select from auth.users) as any' }], true)) as [[{ any: boolean }]]
  if (found.any) return
  const accounts = PEOPLE.map(person => ({ ...person, password: randomToken(9) }))
  const statements: Statement[] = []
  for (const { email, name, role, password } of accounts) {
    statements.push(
      {
        text: `insert into auth.users (email, encrypted_password, raw_user_meta_data, email_confirmed_at) values ($1, $2, $3::text::jsonb, now())`,
        values: [email, await hashPassword(password), JSON.stringify({ display_name: name })],
      },
      { text: 'update public.profiles set role = $2 where email = $1', values: [email, role] },
    )
  }
  statements.push({
    text: `insert into public.teacher_student_assignments (teacher_id, student_id, assigned_by)
      select t.id, s.id, t.id from public.profiles t, public.profiles s where t.role = 'teacher' and s.role = 'student'`,
  })
  // Told before they are stored: should the process end in between, the next start draws new ones.
  tell(accounts)
  await db.transaction(statements)
}

/** Gives a system without any provider of AI models the stand-in; one that has it learns where it is now. */
export async function enterDemonstrationRelay(db: Database, url: string) {
  const address = `${url}/ai-provider/v1`
  const binding = [address, DEMONSTRATION_MODEL, 'openai_chat_completions']
  await db.transaction([
    {
      text: `update public.ai_budgets set base_url = $1 where scope = 'demonstration' and model = $2`,
      values: [address, DEMONSTRATION_MODEL],
    },
    {
      text: `update public.ai_relays set base_url = $1 where provider = 'demonstration' and model = $2`,
      values: [address, DEMONSTRATION_MODEL],
    },
    {
      text: `with relay as (
          insert into public.ai_relays (provider, display_name, priority, api_format, base_url, model, enabled, is_default, daily_user_limit,
            secret_id, key_last_four)
          select 'demonstration', '演示服务（固定回答，不是 AI）', 1, $3, $1, $2, true, false, 20, vault.create_secret($4), right($4, 4)
          where not exists (select from public.ai_relays) returning provider
        )
        insert into public.ai_budgets (scope, monthly_limit, base_url, model, api_format) select provider, 0, $1, $2, $3 from relay`,
      values: [...binding, DEMONSTRATION_KEY],
    },
  ])
}
