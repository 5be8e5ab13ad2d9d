/*
 * Deletes accounts through the function's own address and looks in the profiles table for what
 * became of them. Each test makes its own accounts, as deletions and used-up password tries would
 * otherwise spill over into the next.
 */
import { expect, test } from 'vitest'
import { type Account, ask, makeAccount } from '../../../tests/support/accounts.ts'

/**
 * A failure becomes its message without the first word, so that it begins with the status and can
 * be matched like an answer.
 */
const manage = (who: Account, body: object) =>
  ask<unknown>(who, '/functions/v1/account-management', { body }).catch((fault: Error) => fault.message.replace(/^\S+ /, ''))
const exists = async ({ id }: Account) => (await ask<unknown[]>('service', `/rest/v1/profiles?id=eq.${id}&select=id`)).length === 1

test('people delete their own account with their password', async () => {
  const person = await makeAccount('student')
  expect(await manage(person, { action: 'delete_account', password: 'wrong' })).toMatch(/^403 .*当前密码不正确/)
  expect(await manage(person, { action: 'delete_account' })).toMatch(/^400 /)
  expect(await exists(person)).toBe(true)
  expect(await manage(person, { action: 'delete_account', password: person.password })).toEqual({ deleted: true, user_id: person.id })
  expect(await exists(person)).toBe(false)
  expect(await manage(person, { action: 'delete_account', password: person.password })).toMatch(/^401 /)
})

test('administrators delete others, and nobody guesses passwords', async () => {
  const [admin, person, teacher] = await Promise.all([makeAccount('admin'), makeAccount(), makeAccount('teacher')])
  const remove = (who: Account, target: Account, password = who.password) =>
    manage(who, { action: 'admin_delete_account', target_user_id: target.id, password })
  expect(await remove(teacher, person)).toMatch(/^403 .*需要管理员权限/)
  expect(await remove(admin, admin)).toMatch(/^400 /)
  expect(await exists(person)).toBe(true)
  // A lost answer is asked for again.
  for (const _ of [1, 2]) expect(await remove(admin, person)).toEqual({ deleted: true, user_id: person.id })
  expect(await exists(person)).toBe(false)
  // Checking the password opens and closes a session of its own; the one that the administrator
  // works with must outlive that.
  expect(await ask(admin, '/rest/v1/profiles?select=id&limit=1')).toHaveLength(1)

  // The two right passwords above don't count against the five wrong ones that are let through.
  const tries = []
  for (let i = 0; i < 6; i++) tries.push(await remove(admin, teacher, 'guess'))
  expect(tries.map(answer => String(answer).slice(0, 3))).toEqual(['403', '403', '403', '403', '403', '429'])
  // Even the right password is turned away now, since the try is taken before the password is
  // looked at.
  expect(await remove(admin, teacher)).toMatch(/^429 /)
})
