/*
 * Drives the signed-in answer page through its own commands, while a backend stores the papers and
 * what is submitted. Before each test a new paper is created and its code put into `token`;
 * `become` then switches the account, and `press` runs the command that a click would. The cloud
 * functions are spied on and still do their real work, except where a test replaces one call to
 * make it fail or wait. The checks read the text of the whole body, so toasts count as well.
 */
import { beforeEach, expect, inject, it, vi } from 'vitest'
import { type Account, ask, makeAccount } from '../../tests/support/accounts.ts'
import { signInAs } from '../cloud/cloud.fixture.ts'
import { QUILLORA_SUPABASE } from '../cloud/configuration.ts'
import { resolveDictationForAssessment, skipDictationSelfAssessment, submitDictationSelfAssessment } from '../cloud/teaching/dictations.ts'
import { match } from '../core/commands.ts'
import { features } from '../core/features.ts'
import { navigateTo } from '../core/page/navigate.ts'
import { render } from '../core/page/render.ts'
import { openTestPage } from '../core/page.fixture.ts'
import { type CloudProfile, clearAccountState, state } from '../core/state.ts'
import { answerCommands, dictationAnswerPage, openDictationAnswerToken, resumePendingDictationAnswer } from './answer.ts'

// With `spy: true` the real functions run and their calls are recorded. The `Once` replacements
// further down use themselves up, and the next call reaches the backend again.
vi.mock('../cloud/teaching/dictations.ts', { spy: true })

const showAuth = vi.fn()
const text = () => document.body.textContent.replace(/\s+/g, ' ')
/**
 * Hands back what the command returns, so a test can await a submission or go on while it is still
 * under way.
 */
const press = (selector: string) => {
  const event = new Event('click')
  Object.defineProperty(event, 'target', { value: document.querySelector(selector) })
  const { command, element } = match(answerCommands, event)!
  return command.run(element, event)
}
/** As the page does when it learns that somebody else has signed in, or nobody is any more. */
function become(account: Account | null) {
  clearAccountState()
  signInAs(account)
  Object.assign(state, { cloudProfile: account && ({ id: account.id } as CloudProfile), accessMode: 'auth', route: 'home' })
  render()
  resumePendingDictationAnswer()
}

let token = ''
beforeEach(async () => {
  const words = await ask<{ id: string }[]>('service', '/rest/v1/words?select=id&limit=2')
  // The answers are open at once under the policy `immediate`, so a test can start to judge
  // without waiting for a date.
  const p_items = words.map(({ id }, i) => ({ word_id: id, prompt_text: `word ${i + 1}`, answer_text: `词 ${i + 1}` }))
  const paper = await ask<{ access_token: string }>(await makeAccount(), '/rest/v1/rpc/create_dictation_package', {
    body: { p_title: '第一单元', p_direction: 'en_to_zh', p_answer_policy: 'immediate', p_items },
  })
  token = paper.access_token
  openTestPage({ 'dictation-answer': dictationAnswerPage })
  // The account room is reduced to `showAuth`, which lets a test see that signing in was asked
  // for.
  features.doors = { account: async () => ({ showAuth }) } as unknown as typeof features.doors
  features.profileRefresh = { async refreshCloudProfileIfNeeded() {} }
  QUILLORA_SUPABASE.url = inject('backendUrl')
  // Calls from an earlier test would otherwise spoil the count of one that the first test expects.
  vi.mocked(resolveDictationForAssessment).mockClear()
})

it('opens a paper that was scanned before signing in, once, and never for the next student', async () => {
  become(null)
  // The code is stored in lower case. Passing it in upper case shows that the case of a scanned
  // code doesn't matter.
  await openDictationAnswerToken(token.toUpperCase())
  expect(showAuth).toHaveBeenCalledOnce()
  become(await makeAccount('student'))
  await expect.poll(text).toContain('第一单元')
  // `become` has resumed already and the code was used up by that, so this second call must not
  // read the paper again.
  resumePendingDictationAnswer()

  become(null)
  become(await makeAccount('student'))
  expect([state.route, text()]).toEqual(['home', expect.not.stringContaining('第一单元')])
  expect(resolveDictationForAssessment).toHaveBeenCalledOnce()
})

it('keeps what was judged when it could not be sent', async () => {
  become(await makeAccount('student'))
  await openDictationAnswerToken(token)
  press('[data-action="start-dictation-assessment"]')
  const first = 'li:first-child'
  // The reason buttons are drawn only after "wrong" was chosen, so the order of these two presses
  // matters.
  press(`${first} [data-dictation-choice="wrong"]`)
  press(`${first} [data-dictation-error="omitted"]`)
  // Another answer, and back again: the reason is asked for anew.
  press(`${first} [data-dictation-choice="correct"]`)
  // "Correct" has set the reason to null, so "wrong" finds none to keep, and the submission below
  // stops at item 1.
  press(`${first} [data-dictation-choice="wrong"]`)
  press('li:last-child [data-dictation-choice="correct"]')
  await press('[data-action="submit-dictation-assessment"]')
  expect(text()).toContain('请选择第 1 题的错误类型')
  press(`${first} [data-dictation-error="spelling"]`)

  vi.mocked(submitDictationSelfAssessment).mockRejectedValueOnce(new TypeError('Failed to fetch'))
  await press('[data-action="submit-dictation-assessment"]')
  expect(text()).toContain('提交失败：网络连接失败')
  // Three buttons are still pressed after the failure: "wrong" and its reason on the first item,
  // "correct" on the last.
  expect(document.querySelectorAll('.answers [aria-pressed="true"]')).toHaveLength(3)
  await press('[data-action="submit-dictation-assessment"]')
  expect(text()).toMatch(/50分 正确 1 · 错误 1 · 共 2 题.*自评错误 · 拼写错误.*自评正确.*1 个错词已加入重点加强/)
})

it('shows what was submitted first, when another tab was faster', async () => {
  become(await makeAccount('student'))
  await openDictationAnswerToken(token)
  press('[data-action="start-dictation-assessment"]')
  press('li:first-child [data-dictation-choice="wrong"]')
  press('li:first-child [data-dictation-error="spelling"]')
  press('li:last-child [data-dictation-choice="correct"]')
  const { paper_id, items } = (await resolveDictationForAssessment(token)) as { paper_id: string; items: { paper_item_id: string }[] }
  // The exact opposite of what the page holds: first item right, second one omitted. So the final
  // text tells which of the two submissions is shown.
  const rows = items.map(({ paper_item_id }, i) => ({ paper_item_id, self_correct: i === 0, error_type: i === 0 ? null : 'omitted' }))
  await submitDictationSelfAssessment(paper_id, rows)
  await press('[data-action="submit-dictation-assessment"]')
  // Polls because the page first shows its own judgements and replaces them once the paper was
  // read again.
  await expect.poll(text).toMatch(/自评正确.*自评错误 · 漏写/)
})

it('takes nothing from who begins to judge before the skipping is answered, and tells who has left that nothing was handed in', async () => {
  become(await makeAccount('student'))
  await openDictationAnswerToken(token)
  let answer = () => {}
  vi.mocked(skipDictationSelfAssessment).mockImplementationOnce(() => new Promise(done => (answer = done)))
  // Not awaited: the skipping hangs until `answer` is called, and the judging starts in between.
  const skipped = press('[data-action="skip-dictation-assessment"]')
  press('[data-action="start-dictation-assessment"]')
  press('li:first-child [data-dictation-choice="correct"]')
  answer()
  await skipped
  // Had the late answer ended the assessment, the judgements would have been emptied and no button
  // would be pressed.
  expect(document.querySelectorAll('.answers [aria-pressed="true"]')).toHaveLength(1)

  press('li:last-child [data-dictation-choice="correct"]')
  let refuse = (_: Error) => {}
  vi.mocked(submitDictationSelfAssessment).mockImplementationOnce(() => new Promise((_, fail) => (refuse = fail)))
  const sent = press('[data-action="submit-dictation-assessment"]')
  // Closes the view but not the account. The failure must still be told, though the paper is no
  // longer on show.
  dictationAnswerPage.back?.()
  navigateTo('home')
  refuse(new TypeError('Failed to fetch'))
  await sent
  expect(text()).toContain('提交失败：网络连接失败')
})
