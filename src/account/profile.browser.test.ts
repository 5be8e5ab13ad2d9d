/*
 * Checks two rules of the account pages: what a learner reads when the service refuses, and whose
 * profile changeProfile may alter. The first needs only constructed errors. The second opens a
 * test page first, because changeProfile also saves the state and draws.
 */
import { expect, it } from 'vitest'
import { AppError } from '../cloud/errors.ts'
import { openTestPage } from '../core/page.fixture.ts'
import { type CloudProfile, state } from '../core/state.ts'
import { changeProfile } from './profile.ts'
import { authErrorMessage } from './sign-in.ts'

it('tells why an account was refused, if need be in the words of the service', () => {
  const refused = (message: string) => authErrorMessage(new AppError(message, { status: 422, data: { error_code: 'refused' } }))
  expect(refused('Password should be at least 8 characters.')).toBe('密码至少需要 8 位')
  expect(refused('Signups not allowed for this instance')).toBe('现在不开放注册，请联系管理员')
  expect(refused('Email address "a@b.c" cannot be used as it is not authorized')).toContain('not authorized')
  // No Chinese text, no known pattern and a status of 500 or more: the raw message gives way to
  // the general advice.
  expect(authErrorMessage(new AppError('502 Bad Gateway', { status: 502 }))).toBe('请稍后重试')
})

it("takes over changes of the signed-in profile, and of nobody else's", () => {
  openTestPage()
  state.cloudProfile = { id: 'ann', role: 'user', display_name: 'Ann' } as CloudProfile
  changeProfile({ id: 'bob', display_name: 'Bob' })
  expect(state.cloudProfile?.display_name).toBe('Ann')
  // A picture takes long to upload: a teacher may be looking at a student by then.
  state.ui.studentId = 'carl'
  // The change names no role, so the role that is still there afterwards shows that fields are
  // merged in, not that the profile is replaced.
  changeProfile({ id: 'ann', display_name: 'Anna' })
  expect(state.cloudProfile).toMatchObject({ display_name: 'Anna', role: 'user' })
  expect(state.ui.studentId).toBe('carl')
})
