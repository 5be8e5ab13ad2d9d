import { afterEach, expect, it, vi } from 'vitest'
import { makeAccount } from '../../tests/accounts.ts'
import { signInAs } from '../cloud/cloud.fixture.ts'
import { cloud } from '../cloud/cloud.ts'
import * as people from '../cloud/people.ts'
import { openTestPage } from '../core/page.fixture.ts'
import { refreshCloudProfileIfNeeded } from './profile-refresh.ts'

vi.mock('../cloud/people.ts', { spy: true })
afterEach(() => {
  vi.useRealTimers()
  cloud.saveSession(null)
})

it('looks again after the pause when the learner comes back soon after the last look', async () => {
  vi.spyOn(console, 'warn').mockReturnValue()
  const account = await makeAccount()
  vi.useFakeTimers({ toFake: ['Date', 'setTimeout', 'clearTimeout'] })
  openTestPage()
  signInAs(account)
  const look = vi.mocked(people.profile).mockRejectedValue(new Error('Not now'))
  await refreshCloudProfileIfNeeded()
  await refreshCloudProfileIfNeeded()
  await refreshCloudProfileIfNeeded()
  expect(look).toHaveBeenCalledTimes(1)
  await vi.advanceTimersByTimeAsync(15_000)
  expect(look).toHaveBeenCalledTimes(2)
  await vi.advanceTimersByTimeAsync(60_000)
  expect(look).toHaveBeenCalledTimes(2)
})
