/*
 * Checks the refresh against accounts made for each test, with `profile` as the one call that is
 * made to fail or to answer late. The module under test keeps its last request time and its retry
 * pause between calls, so the number of calls to `profile` shows when a refresh was skipped,
 * shared or repeated.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { makeAccount } from '../../tests/support/accounts.ts'
import { changeProfile } from '../account/profile.ts'
import { updateDisplayName } from '../cloud/account.ts'
import { signInAs } from '../cloud/cloud.fixture.ts'
import { cloud } from '../cloud/cloud.ts'
import { profile } from '../cloud/profile.ts'
import { openTestPage } from '../core/page.fixture.ts'
import { state } from '../core/state.ts'
import { refreshCloudProfile, refreshCloudProfileIfNeeded, sendAndLook } from './profile-refresh.ts'

// With `spy` the real function still runs until a test replaces it; the last test needs that.
vi.mock('../cloud/profile.ts', { spy: true })
afterEach(() => {
  vi.useRealTimers()
  vi.mocked(profile).mockReset()
  cloud.saveSession(null)
})

it('says that a start has failed, and looks again by itself, each time later', async () => {
  vi.spyOn(console, 'warn').mockReturnValue()
  const account = await makeAccount()
  vi.useFakeTimers({ toFake: ['Date', 'setTimeout', 'clearTimeout'] })
  openTestPage()
  signInAs(account)
  state.accessMode = 'auth'
  const look = vi.mocked(profile).mockRejectedValue(new Error('Not now'))
  await refreshCloudProfileIfNeeded({ forceRequest: true })
  expect(document.body.textContent).toContain('暂时连不上服务器，正在自动重试')
  // The first pause is 15 seconds and each failure doubles it, so the third look comes 30 seconds
  // after the second: not at 29, but at 30.
  await vi.advanceTimersByTimeAsync(15_000)
  expect(look).toHaveBeenCalledTimes(2)
  await vi.advanceTimersByTimeAsync(29_000)
  expect(look).toHaveBeenCalledTimes(2)
  await vi.advanceTimersByTimeAsync(1_000)
  expect(look).toHaveBeenCalledTimes(3)
})

it('looks at once when the learner comes back, and once a minute while only answers are sent', async () => {
  vi.spyOn(console, 'warn').mockReturnValue()
  const account = await makeAccount()
  vi.useFakeTimers({ toFake: ['Date', 'setTimeout', 'clearTimeout'] })
  openTestPage()
  signInAs(account)
  const look = vi.mocked(profile).mockRejectedValue(new Error('Not now'))
  await refreshCloudProfileIfNeeded()
  // Less than 15 seconds after the first request this one is skipped. The two forced calls below
  // ignore that pause but share one request, which makes two in all.
  await refreshCloudProfileIfNeeded()
  expect(look).toHaveBeenCalledTimes(1)
  await Promise.all([1, 2].map(() => refreshCloudProfileIfNeeded({ forceRequest: true })))
  expect(look).toHaveBeenCalledTimes(2)
  // Thirteen steps of 10 seconds make 130, room for two more looks a minute apart.
  for (let sent = 0; sent < 13; sent++) {
    state.route = 'study'
    await vi.advanceTimersByTimeAsync(10_000)
    await sendAndLook()
  }
  expect(look).toHaveBeenCalledTimes(4)
})

it('keeps a name that was changed while the profile was being read', async () => {
  const account = await makeAccount('user', { displayName: 'Ann' })
  openTestPage()
  signInAs(account)
  await refreshCloudProfile(false)
  const old = await profile()
  // The name changes while the old answer is under way. The profile then differs from what it was
  // before the request, so it is read again, this time by the real function.
  vi.mocked(profile).mockImplementationOnce(async () => {
    changeProfile(await updateDisplayName('Anna'))
    return old
  })
  await refreshCloudProfile(false)
  expect(state.cloudProfile?.display_name).toBe('Anna')
})
