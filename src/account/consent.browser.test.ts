/*
 * Checks how a consent receipt waits in the tab until the backend has it. The sending function is
 * replaced by one that fails or succeeds on demand, while the session and the stored receipt are
 * the real ones.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { cloud } from '../cloud/cloud.ts'
import { legalDetails } from '../cloud/configuration.ts'
import { acceptLegalTerms } from '../cloud/profile.ts'
import { forgetConsent, type LegalConsentReceipt, recordAuthConsent, syncPendingConsent } from './consent.ts'

vi.mock('../cloud/profile.ts', { spy: true })

const { termsVersion, policyVersion } = legalDetails()
const receipt = (acceptedAt: string): LegalConsentReceipt => ({
  termsVersion,
  privacyVersion: policyVersion,
  crossBorderConsent: true,
  acceptedAt,
  email: 'ann@example.com',
})
const answer = { user: { id: 'ann', email: 'Ann@example.com' } }
const stored = () => JSON.parse(sessionStorage.getItem('quillora.pending-legal-consent.v1') ?? 'null')
const signIn = (id: string) => cloud.saveSession(id ? { access_token: 'token', user: { id } } : null)

afterEach(() => {
  vi.resetAllMocks()
  // Emptying sessionStorage alone would not do, because the consent module also holds the receipt
  // in memory.
  forgetConsent('ann')
  signIn('')
})

it('keeps a receipt until its own account has sent it', async () => {
  const send = vi.mocked(acceptLegalTerms).mockRejectedValueOnce(new Error('offline')).mockResolvedValue({})
  // The address must be confirmed first: the answer is the user alone, and nobody is signed in.
  expect(await recordAuthConsent(answer.user, receipt('1'))).toEqual({ recorded: false, pending: true })
  // Another account neither sends the receipt nor removes it.
  signIn('bob')
  expect(await syncPendingConsent()).toEqual({ recorded: false, pending: true })
  expect(send).not.toHaveBeenCalled()
  signIn('ann')
  expect(await syncPendingConsent()).toMatchObject({ recorded: false, pending: true, error: { message: 'offline' } })
  expect(stored()).toMatchObject({ userId: 'ann', acceptedAt: '1' })
  expect(await syncPendingConsent()).toEqual({ recorded: true, pending: false })
  expect(stored()).toBeNull()
})

it('keeps a receipt that has come while an earlier one was being sent', async () => {
  signIn('ann')
  // While receipt 1 is being sent, receipt 2 is stored and its own sending fails. When the first
  // sending then succeeds, the stored time is 2 and not 1, so the newer receipt stays.
  vi.mocked(acceptLegalTerms)
    .mockImplementationOnce(() => recordAuthConsent(answer, receipt('2')))
    .mockRejectedValue(new Error('offline'))
  expect(await recordAuthConsent(answer, receipt('1'))).toEqual({ recorded: true, pending: false })
  expect(stored()).toMatchObject({ acceptedAt: '2' })
})

it('refuses a receipt that was given for another address', async () => {
  // The addresses are compared before anything is stored, so the refusal leaves no receipt behind.
  await expect(recordAuthConsent({ user: { id: 'bob', email: 'bob@example.com' } }, receipt('1'))).rejects.toThrow(
    '账号已变更，请重新同意协议',
  )
  expect(stored()).toBeNull()
})
