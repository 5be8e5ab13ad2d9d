/*
 * Loads the signed-in account's profile and sends its consent to the legal terms. `profile` takes
 * the session identity first and checks it again after its waits, so that it doesn't return one
 * account's data to another.
 */
import { cloud } from './cloud.ts'
import { AppError } from './errors.ts'
import { at, select } from './rest.ts'
import * as rows from './rows.ts'
import { SIGN_IN_TIMEOUT_MS } from './session.ts'

/** The signed-in account, or null. */
export async function profile(): Promise<rows.Profile | null> {
  const sessionIdentity = cloud.sessionIdentity()
  const user = await cloud.getUser(sessionIdentity)
  cloud.assertSessionIdentity(sessionIdentity)
  if (!user) return null
  const path = select('profiles', rows.profile) + at`&id=eq.${user.id}`
  const options = { sessionIdentity, signal: AbortSignal.timeout(SIGN_IN_TIMEOUT_MS) }
  // A failed or timed-out access check counts as not allowed, so it can't keep the profile from
  // loading. A failed profile read still rejects.
  const [[row], custom_ai_enabled] = await Promise.all([
    cloud.rest<(typeof rows.profile)[]>(path, options),
    cloud.rpc<{ allowed: boolean }>('get_local_ai_access', {}, options).then(
      ({ allowed }) => allowed === true,
      () => false,
    ),
  ])
  cloud.assertSessionIdentity(sessionIdentity)
  // The sign-in service's address wins over the one stored in the profile.
  if (row) return { ...row, custom_ai_enabled, email: user.email || row.email || '', pending_email: user.new_email || null }
  // Deleted since the server has said whose account it is? Then it says so now, and the session ends.
  cloud.forgetUser()
  await cloud.getUser(sessionIdentity)
  return null
}

export async function acceptLegalTerms(consent: { termsVersion: string; privacyVersion: string; crossBorderConsent: boolean }) {
  const { termsVersion, privacyVersion, crossBorderConsent } = consent
  if (!termsVersion || !privacyVersion) throw new AppError('请阅读并同意用户协议和隐私政策')
  // Must be exactly `true`; this consent is asked for separately from the two versions above.
  if (crossBorderConsent !== true) throw new AppError('请单独阅读并同意境外处理说明')
  const sent = { p_terms_version: termsVersion, p_privacy_version: privacyVersion, p_cross_border_consent: true }
  return cloud.rpc('accept_legal_terms', sent, { signal: AbortSignal.timeout(SIGN_IN_TIMEOUT_MS) })
}
