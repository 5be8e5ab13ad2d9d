import { isDictated } from '../dictated.ts'

/** What the assistant may neither see nor press on the application's pages. */

// What is the person's

/**
 * Answers that count: in tests, practice, courses, dictation and vocabulary tests, also by the buttons beside the question. To put a question
 * off is no answer.
 */
const SCORED = [
  '[data-study-option], [data-study-option-proxy]',
  '[data-knowledge-option], #knowledgeSpelling, [data-grammar-option], [data-confusion-option], [data-course-answer]',
  '[data-action="grammar-submit-answer"], [data-action="confusion-submit-answer"]',
  '[data-vst-option], [data-action="vst-unknown"], [data-vlt-target], [data-action="submit-vlt-cluster"]',
  '[data-dictation-choice], [data-dictation-error], [data-action="submit-dictation-assessment"], [data-action="skip-dictation-assessment"]',
  '.spelling .answer',
]

/** What asks for a person's own yes. The tools that do the same ask for it on a sheet. */
const OWN_DECISION = [
  // The last button of a sheet that asks before something is deleted or given up: it looks so. In a list of choices, another sheet follows.
  '.modal .danger:not(.choices > *)',
  '[data-action="confirm-archive-user-wordbook"], [data-action="confirm-delete-user-wordbook"]',
  // What is gone at the first press.
  '[data-action="retry-delete-user-wordbook"], [data-action="cancel-task"]',
  '[data-cancel-wordbook-assignment], [data-cancel-dictation-assignment]',
  '[data-action="revoke-dictation-token"], [data-revoke-dictation-paper]',
  '[data-action="remove-personal-word"], [data-action="remove-pack-favorite"], [data-lookup-forget]',
  // A translation that somebody has written.
  '[data-replace-translation]',
  '[data-action="word-note-overwrite"], [data-action="word-note-use-cloud"]',
  // A new revision takes the place of the one that is there.
  '[data-action="revise-teacher-wordbook"]',
  // A word that is known is asked no more.
  '[data-action="study-toggle-master"], [data-action="quick-toggle-master"]',
  // Rights over accounts, money and teaching.
  '[data-action="set-role"], [data-action="set-local-ai-access"], [data-action="save-assignment"], [data-ai-money-form]',
  '[data-account-action="respond"], [data-account-action="unlink"], [data-action="logout"], #emailChangeForm, #authForm',
  // What is sent to others, and what their reports come to.
  '#wordFeedbackForm, #reportNoteForm button, [data-account-form="invite"], [data-correction-action]',
  // What students are given or are said to have learned, and when they see the answers.
  '[data-coaching="paper"]',
  '#taskForm, #teacherContentAssignmentForm, #teacherPaperPolicyForm, [data-open-dictation-answers]',
  // Programs outside, and their keys.
  '[data-external-action="approve"], [data-external-action="revoke"], [data-external-scope]',
  '#remoteToolKeyForm, [data-remote-action="revoke"]',
  // Where AI providers are: the stored key goes there, already when the address is only tried.
  '[data-local-ai-provider-form], [data-action="test-local-ai-provider"], [data-ai-provider-form]',
  // Camera, microphone and what is installed.
  '[data-student-class="join"], .modal .panel [data-start]',
  '[data-action="install-update"], [data-action="background-update"], [data-action="activate-pwa-update"]',
]

/** Texts that others read, or that replace what the user wrote. */
const OWN_WORDS =
  '.note-editor textarea, #reportNoteForm textarea, #correctionAdminNote, #wordbookPromptModal textarea, #displayNameInput, #userWordbookCorrectionForm :is(input, textarea)'
/** As with the tools for them, only what the user has dictated gets there unasked. */
export const needsOwnWords = (control: Element, text: string, said: readonly string[]) =>
  control.matches(OWN_WORDS) && !isDictated([text], said)

/** What the assistant itself asks, with all of its sheet. */
const isAskedByAssistant = (control: Element) => Boolean(control.closest('.modal')?.querySelector('[data-assistant-confirm]'))

const THEIRS = [...SCORED, ...OWN_DECISION, '#aiAssistantForm'].join(', ')

// What is private

type Field = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement
export const isField = (control: Element): control is Field => control.matches('input, textarea, select')

const PRIVATE_INPUTS = 'input:is([type="password"], [type="file"], [autocomplete~="one-time-code"])'
const PRIVATE_LABEL =
  /api[\s_-]*key|access[\s_-]*token|refresh[\s_-]*token|secret|password|credential|authorization|密钥|口令|密码|验证码|访问令牌|认证令牌/i

const HIDDEN = '[已隐藏]'
const SECRETS: [RegExp, string][] = [
  // Keys of outside tools, and what opens a paper's answers.
  [/\b(?:ql_)?[0-9a-f]{64}\b/g, HIDDEN],
  // Keys of AI providers.
  [/\bsk-[\w-]{12,}/g, HIDDEN],
  // Sessions.
  [/\beyJ[\w-]*\.[\w-]+\.[\w-]+/g, HIDDEN],
  [/\bBearer\s+[\w.~-]{16,}/g, HIDDEN],
  // Links that let in whoever has them.
  [/([?&#;](?:[\w-]*[_-])?(?:token|key|secret|code|signature|password)=)[^\s&#"'<>]+/gi, `$1${HIDDEN}`],
]
const withoutSecrets = (text: string) => SECRETS.reduce((left, [secret, instead]) => left.replace(secret, instead), text)

const lines = (text: string) => text.replaceAll('\r\n', '\n')

/** What a field holds, and what it held when it was drawn. */
const textsOf = (field: Field) =>
  field instanceof HTMLSelectElement
    ? [...field.options].filter(({ selected }) => selected).flatMap(({ value, text }) => [value, text])
    : [field.value, field.defaultValue]

function hasPrivateLabel(field: Field) {
  const attributes = ['name', 'id', 'aria-label', 'autocomplete', 'placeholder', 'title'].map(name => field.getAttribute(name))
  const labels = [...(field.labels ?? [])].map(({ textContent }) => textContent)
  return PRIVATE_LABEL.test([...attributes, ...labels].join(' '))
}

function isPrivate(control: Element): boolean {
  if (control.matches(PRIVATE_INPUTS)) return true
  return isField(control) && (hasPrivateLabel(control) || textsOf(control).some(text => withoutSecrets(text) !== text))
}

/** Shorter ones stand in too many words. */
const SHORTEST = 3

/** Takes out of a text what private fields hold, wherever it stands, and whatever looks like a key. */
export function maskFor(controls: readonly Element[]): (text: string | null | undefined) => string {
  const held = controls.filter(isField).filter(isPrivate).flatMap(textsOf).map(lines)
  // A longer one may contain a shorter one.
  const hidden = [...new Set(held)].filter(({ length }) => length >= SHORTEST).sort((a, b) => b.length - a.length)
  return text => withoutSecrets(hidden.reduce((left, value) => left.replaceAll(value, HIDDEN), lines(text ?? '')))
}

/** Only the person reads, fills or presses it. */
export const isProtected = (control: Element) => isPrivate(control) || control.closest(THEIRS) !== null || isAskedByAssistant(control)

/** A form is as private as the most private of its controls. */
export const isProtectedForm = (form: HTMLFormElement) => [...form.elements].some(isProtected)
