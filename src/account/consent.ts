import { cloud } from '../cloud/cloud.ts'
import { legalDetails } from '../cloud/configuration.ts'
import { AppError } from '../cloud/errors.ts'
import { acceptLegalTerms } from '../cloud/profile.ts'
import type { AuthUser, CloudSession } from '../cloud/session.ts'
import type { Command } from '../core/commands.ts'
import { typedIn } from '../core/forms.ts'
import { html, type Markup } from '../core/markup.ts'

/** What a person agreed to when signing in or up. */
export interface LegalConsentReceipt {
  termsVersion: string
  /** Also that of the notice on processing abroad. */
  privacyVersion: string
  crossBorderConsent: true
  acceptedAt: string
  /** As typed, in lower case. */
  email: string
}
interface PendingReceipt extends LegalConsentReceipt {
  userId: string
}
export interface ConsentOutcome {
  /** The backend has the receipt. */
  recorded: boolean
  /** It still waits to be sent. */
  pending: boolean
  error?: unknown
}

const versions = () => {
  const { termsVersion, policyVersion } = legalDetails()
  return { termsVersion, privacyVersion: policyVersion }
}

// The form

const link = (kind: string, title: string) =>
  html`<button type="button" data-account-action="legal" data-legal-kind="${kind}">《${title}》</button>`

const box = (name: string, text: string, links: Markup) => html`<p class="consent" id="${name}Text">
    <label><input type="checkbox" id="${name}" name="${name}" required aria-labelledby="${name}Text">${text}</label>${links}
  </p>`

/** The two boxes of the sign-in form. Nothing is ticked beforehand. */
export const consentMarkup = (): Markup =>
  html`${box('authConsent', '我已阅读并同意', html`${link('terms', '用户协议')}和${link('privacy', '隐私政策')}`)}
    ${box('crossBorderConsent', '我已阅读并单独同意', link('cross-border', '境外处理说明'))}`

export const consentBoxes = (form: HTMLFormElement) => [...form.querySelectorAll<HTMLInputElement>('.consent input')]

export const consentChanges: Command[] = [
  {
    on: '#authForm .consent input',
    run(box) {
      const { form } = box as HTMLInputElement
      const submit = form?.querySelector<HTMLButtonElement>('[type="submit"]')
      if (form && submit) submit.disabled = !consentBoxes(form).every(({ checked }) => checked)
    },
  },
]

const REFUSALS: Record<string, string> = {
  authConsent: '请先阅读并同意用户协议和隐私政策',
  crossBorderConsent: '请阅读并单独同意境外处理说明',
}

/** The receipt of a form in which both boxes are ticked; otherwise it fails and shows the box. */
export function assertAuthConsent(form: HTMLFormElement): LegalConsentReceipt {
  const open = consentBoxes(form).find(({ checked }) => !checked)
  if (open) {
    open.focus()
    throw new AppError(REFUSALS[open.name])
  }
  return { ...versions(), crossBorderConsent: true, acceptedAt: new Date().toISOString(), email: address(typedIn(form, 'email')) }
}

const address = (email: string) => email.trim().toLowerCase()

// The receipt on its way to the backend: one at a time, for as long as the tab lives

const PENDING_KEY = 'quillora.pending-legal-consent.v1'
let held: PendingReceipt | null | undefined

function pending(): PendingReceipt | null {
  if (held === undefined) {
    try {
      held = JSON.parse(sessionStorage.getItem(PENDING_KEY) ?? 'null') as PendingReceipt | null
    } catch {
      held = null
    }
  }
  return held
}

function setPending(receipt: PendingReceipt | null) {
  held = receipt
  try {
    if (receipt) sessionStorage.setItem(PENDING_KEY, JSON.stringify(receipt))
    else sessionStorage.removeItem(PENDING_KEY)
  } catch {
    // The page remembers it.
  }
}

/** The account is gone, and with it what it agreed to. */
export function forgetConsent(userId: string) {
  if (pending()?.userId === userId) setPending(null)
}

/** Keeps the receipt for the account that a sign-in or sign-up has answered with, and tries to send it. */
export async function recordAuthConsent(answer: CloudSession, receipt: LegalConsentReceipt): Promise<ConsentOutcome> {
  // A sign-up that waits for the address to be confirmed answers with the user alone.
  const user = answer.user ?? (answer as Partial<AuthUser>)
  const userId = user.id || cloud.sessionUserId(answer)
  if (!userId) return { recorded: false, pending: false }
  const email = address(user.email ?? '')
  if (email && receipt.email && email !== receipt.email) throw new AppError('账号已变更，请重新同意协议')
  setPending({ ...receipt, userId })
  return syncPendingConsent()
}

/** Sends the waiting receipt while its own account is signed in. Never fails. */
export async function syncPendingConsent(): Promise<ConsentOutcome> {
  const receipt = pending()
  if (!receipt) return { recorded: false, pending: false }
  const identity = cloud.sessionIdentity()
  if (identity.userId !== receipt.userId) return { recorded: false, pending: true }
  try {
    const { termsVersion, privacyVersion } = versions()
    if (receipt.termsVersion !== termsVersion || receipt.privacyVersion !== privacyVersion)
      throw new AppError('请重新登录并确认当前协议与境外处理说明')
    await acceptLegalTerms(receipt)
  } catch (error) {
    return { recorded: false, pending: true, error }
  }
  if (!cloud.isSessionIdentityCurrent(identity)) return { recorded: false, pending: true }
  const waiting = pending()
  if (waiting?.userId === receipt.userId && waiting.acceptedAt === receipt.acceptedAt) setPending(null)
  return { recorded: true, pending: false }
}
