import type { Database, Statement } from './database.ts'
import { hashPassword, randomToken } from './tokens.ts'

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
