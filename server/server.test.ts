import { expect, test } from 'vitest'
import { ask, makeAccount } from '../tests/accounts.ts'

test('accounts with a role and a teacher', async () => {
  const teacher = await makeAccount('teacher', { displayName: '林老师' })
  const student = await makeAccount('student', { teacher })
  expect(await ask(teacher, `/rest/v1/profiles?id=eq.${student.id}&select=role`)).toEqual([{ role: 'student' }])
  expect(await ask(student, '/rest/v1/teacher_student_assignments?select=teacher_id')).toEqual([{ teacher_id: teacher.id }])
  const patched = await ask(student, `/rest/v1/profiles?id=eq.${student.id}&select=display_name`, {
    method: 'PATCH',
    prefer: 'return=representation',
    body: { display_name: '小雨' },
  })
  expect(patched).toEqual([{ display_name: '小雨' }])
})
