/*
 * Tests in a real browser what the assistant sees of the pages through inspectUi and what
 * interactUi refuses to do for it. An administrator's account, all rooms and the application's own
 * event handlers are set up once, so presses and inputs take the same way as a person's. A test
 * draws or opens a page, looks at it to get refs, and then acts on one of them. Refusals show as
 * requiresInput in the result, and several tests also check that the page hasn't changed. Account,
 * page and study state are shared by the tests; only open dialogs are closed in between.
 */
import { beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { page } from 'vitest/browser'
import { ask, makeAccount } from '../../../../tests/support/accounts.ts'
import { handleChange, handleClick, handleInput, handleSubmit } from '../../../app/commands.ts'
import { doors } from '../../../app/rooms.ts'
import { translateSections } from '../../../articles/translation/translation-picker.ts'
import { cloud } from '../../../cloud/cloud.ts'
import type { TeacherPaper } from '../../../cloud/wordbooks.ts'
import { features } from '../../../core/features.ts'
import { content, drawPage, element, html, type Markup } from '../../../core/markup.ts'
import { closeDialog, openDialog } from '../../../core/page/dialogs.ts'
import { navigateTo } from '../../../core/page/navigate.ts'
import { openRoom, type RoomName } from '../../../core/rooms.ts'
import type { Route } from '../../../core/routes.ts'
import { state } from '../../../core/state.ts'
import { openDictationAnswerToken } from '../../../dictation/answer.ts'
import { setOpenedWordbook } from '../../../library/own/wordbook-items.ts'
import { createPersonalWordbook } from '../../../private_library/books.ts'
import { getPersonalWordbooks } from '../../../private_library/favourite-lists.ts'
import { openLibraryOf } from '../../../private_library/library.fixture.ts'
import { noteEditor, noteEditorMarkup } from '../../../private_library/note-editor.ts'
import { beginStudySession } from '../../../study/begin.ts'
import { openLearner } from '../../../study/study.fixture.ts'
import { teacherPaperCard } from '../../../teaching/papers.ts'
import { allScopes, askConsent } from '../../connections/local-tool-consent.ts'
import { confirm } from '../confirm.ts'
import { newCall } from '../context.fixture.ts'
import { openPage } from './open-page.ts'
import { inspectUi, interactUi } from './ui.ts'

/**
 * Only the parts of the answer that these tests read; look casts to it.
 */
interface Seen {
  title: string
  text: string
  controls: { ref: string; label: string; type: string; protected: boolean; value?: string; options?: object[]; checked?: boolean }[]
}
const look = async () => (await inspectUi.work({}, newCall())) as unknown as Seen
/**
 * A label and the text of its element may differ in white space, so both are compared without any.
 */
const plain = (text: string) => text.replace(/\s+/g, '')

/** What the assistant is told when it uses the control, by the name that it sees. */
async function use(selector: string) {
  // Takes the first element that fits the selector. If the assistant isn't shown it, the ref is
  // empty, and the call can't reach the control by another way. An input is filled with x,
  // anything else is clicked.
  const control = document.querySelector<HTMLElement>(selector)!
  const { controls } = await look()
  const seen = controls.find(({ label }) => plain(label) === plain(control.ariaLabel || control.textContent))
  const action = control.matches('input') ? 'fill' : 'click'
  return interactUi.work({ ref: seen?.ref ?? '', action, value: 'x' }, newCall())
}

/** A person presses a button that stands on a page with more data than there is here. */
function press(button: Markup) {
  // The button has to be in the document: its click is handled by the listener on document, which
  // it reaches only by bubbling.
  const control = element(button)
  content().append(control)
  control.click()
}

// An administrator may open every page.
beforeAll(async () => {
  await page.viewport(1280, 800)
  const admin = await makeAccount('admin')
  openLibraryOf(admin)
  await openLearner({ owner: admin.id })
  // From here on the real sessionUserId answers instead of a mock.
  vi.mocked(cloud.sessionUserId).mockRestore()
  // Sets the role in the profile held on the page; the account itself was made as an administrator
  // above.
  state.cloudProfile!.role = 'admin'
  features.doors = doors
  const [first, ...others] = Object.keys(doors) as RoomName[]
  // Opened one after the other and awaited, so that no test has to wait for a room to load.
  for (const room of [first, ...others]) await openRoom(room)
  // Registered once for all tests and never removed; adding them before each test would handle one
  // click several times.
  document.addEventListener('click', handleClick)
  document.addEventListener('input', handleInput)
  document.addEventListener('change', handleChange)
  document.addEventListener('submit', handleSubmit)
})
beforeEach(() => {
  // Closes sheets until closeDialog reports that none is left. A sheet of an earlier test would
  // otherwise be the only thing that inspectUi shows.
  while (closeDialog());
})

async function go(route: Route, courseQuery?: string) {
  // With a search text the tool may return several lessons instead of opening one. Then the first
  // is opened by its id; without options, the first call was enough.
  const found = await openPage.work({ route, params: { courseQuery } }, newCall())
  // Several lessons fit.
  const courseId = found.options?.[0].value
  if (courseId) await openPage.work({ route, params: { courseId } }, newCall())
}

// Each row gives a way to a question and a selector for its answers. The second row starts no
// session of its own: it goes to the study page with the one that the first row began, so the
// order matters.
it.each<[name: string, open: () => unknown, answer: string]>([
  ['a question', () => beginStudySession('new'), '[data-study-option]'],
  ['the buttons beside it', () => navigateTo('study'), '[data-study-option-proxy]'],
  ['grammar', () => go('grammar-learning-practice', '初中冠词'), '[data-grammar-option], [data-course-answer]'],
  ['word formation', () => go('knowledge-class-quiz', 'un-'), '#knowledgeSpelling input'],
  ['a vocabulary test', () => go('vocabulary-size').then(startTest), '[data-vst-option]'],
  ['a paper', openPaper, '[data-dictation-choice]'],
])('answers nothing in %s', async (_, open, answer) => {
  await open()
  await vi.waitFor(() => expect(document.querySelector(answer)).not.toBeNull())
  // The result alone wouldn't prove that nothing happened. An answer that got through would mark
  // the choice or bring the next question, and the markup would differ.
  const before = content().innerHTML
  expect(await use(answer)).toMatchObject({ requiresInput: true })
  expect(content().innerHTML).toBe(before)
})

async function startTest() {
  // While the button is missing, click on null throws and waitFor tries again; the first try that
  // finds it also presses it.
  await vi.waitFor(() => document.querySelector<HTMLElement>('[data-start-vocabulary-test="reading_vst_basic"]')!.click())
}

async function openPaper() {
  // Any word from the backend will do, as the paper needs one existing id. A new account creates
  // the paper, and the token that comes back opens it for answering. The choices appear only after
  // the start button.
  const [word] = await ask<{ id: string }[]>('service', '/rest/v1/words?select=id&limit=1')
  const p_items = [{ word_id: word.id, prompt_text: 'word', answer_text: '词' }]
  const { access_token } = await ask<{ access_token: string }>(await makeAccount(), '/rest/v1/rpc/create_dictation_package', {
    body: { p_title: '第一单元', p_direction: 'en_to_zh', p_answer_policy: 'immediate', p_items },
  })
  await openDictationAnswerToken(access_token)
  await vi.waitFor(() => document.querySelector<HTMLElement>('[data-action="start-dictation-assessment"]')!.click())
}

// The last column is the exact text of the button that would carry the action out. Translation,
// consent and confirmation are started with void, so that the test doesn't wait for a sheet that
// it never answers.
it.each<[name: string, open: () => unknown, last: string]>([
  ['a word book', () => removeBook('delete-user-wordbook'), '确认删除'],
  ['an archived word book', () => removeBook('archive-user-wordbook'), '确认归档'],
  ['a favourites book', openFavourites, '确认删除'],
  ['a translation', () => void translateSections({} as never, [{ title: 'Rain', translation: '雨' } as never]), '替换'],
  ['the account', () => press(html`<button data-account-action="delete-prompt"></button>`), '注销账号'],
  ['a program that asks for access', () => void askConsent('1', '写作助手', allScopes), '允许连接'],
  ["the assistant's own question", () => void confirm('四级', newCall()), '确认'],
])('leaves the last button to the person: %s', async (_, open, last) => {
  // Clears the page of buttons that press has added in an earlier row.
  drawPage(html``)
  await open()
  // Looked up anew at each call, so that the check at the end is about the sheet as it stands
  // then.
  const button = () => [...document.querySelectorAll<HTMLElement>('.modal button')].find(({ textContent }) => textContent === last)
  await vi.waitFor(() => expect(button()).toBeDefined())
  const { controls } = await look()
  const { ref } = controls.find(({ label }) => label === last)!
  // Both ways are tried, since a button in a form could also be reached by submitting it.
  for (const action of ['click', 'submit'] as const)
    expect(await interactUi.work({ ref, action }, newCall())).toMatchObject({ requiresInput: true })
  // The sheet is still open, so the button was neither carried out nor closed.
  expect(button()?.isConnected).toBe(true)
})

/**
 * Presses the button that asks, not the one that confirms; the opened book is set first because
 * the button itself carries no id.
 */
function removeBook(action: string) {
  setOpenedWordbook({ book: { id: 'book', title: '四级', audience: 'personal' } as never })
  press(html`<button data-action="${action}"></button>`)
}

async function openFavourites() {
  // A list that really exists, so the sheet is opened for a known id; the lists are loaded before
  // the button is pressed.
  const { id } = await createPersonalWordbook('本周')
  await getPersonalWordbooks()
  press(html`<button data-action="confirm-delete-personal-wordbook" data-wordbook-id="${id}"></button>`)
}

/**
 * 0a repeated 32 times gives 64 hexadecimal digits, the length that the pattern for keys asks for.
 */
const KEY = `ql_${'0a'.repeat(32)}`
it('sees no password, no key and no link that lets somebody in, wherever they stand', async () => {
  // The first three look like ordinary text: they can be hidden elsewhere only because a private
  // field holds them. Key, provider and session are known by their shape, and the last one only by
  // the token= before it in the link.
  const secrets = ['hunter22', 'bea7', 'c0ffee', KEY, 'sk-abcdefghijkl_1', 'eyJhbGciOi.eyJzdWIi.c2ln', 'r4nd0m']
  const [password, otp, chosen, key, provider, session, code] = secrets
  drawPage(html`<h1>连接 ${key}</h1>
    <form><input type="password" value="${password}"><input type="hidden" name="apiKey" value="${otp}">
      <label>访问令牌<select><option>none</option><option selected value="${chosen}">${chosen}</option></select></label>
      <textarea aria-label="新建 API Key">${key}</textarea><textarea name="notes">${provider}</textarea>
      <button>保存</button></form>
    <p>${password} ${otp} ${chosen} ${session} Authorization: Bearer ${key}</p>
    <a href="/x" aria-label="打开 https://a.example/answer?token=${code}&b=1">打开</a>
    <input name="city" value="${password}" placeholder="${provider}"><input type="checkbox" aria-label="记住密码" checked>
    <select name="open"><option value="${key}">${password}</option></select><button type="button" role="switch">${otp}</button>`)
  const seen = await look()
  // The whole answer as one text, so that titles, labels, values and options are all searched. The
  // filter below leaves the values that got through, which a failure then names.
  const told = JSON.stringify(seen)
  expect(secrets.filter(secret => told.includes(secret))).toEqual([])
  expect(seen.title).toBe('连接 [已隐藏]')
  // The city field isn't private itself. Its value is hidden because the password field holds the
  // same text, and its label because the placeholder is a provider's key.
  expect(seen.controls.find(({ type }) => type === 'text')).toMatchObject({ label: '[已隐藏]', value: '[已隐藏]', protected: false })
  // Its label contains 密码, which makes it protected, yet whether it is checked is still told.
  expect(seen.controls.find(({ type }) => type === 'checkbox')).toMatchObject({ protected: true, checked: true })
  // The save button is on no list of its own; it is refused because its form has private fields.
  expect(await use('form button')).toMatchObject({ question: '请在当前窗口完成本人验证或答题。' })
})

it.each(['local-ai-config', 'admin-ai-config'] as const)('sends the key of an AI provider nowhere: %s', async route => {
  navigateTo(route)
  await vi.waitFor(() => expect(document.querySelector('[name="baseUrl"]')).not.toBeNull())
  const { controls } = await look()
  // Found by type and by the start of the label, as both routes are tested with the same code.
  const [address, test] = [controls.find(({ type }) => type === 'url')!, controls.find(({ label }) => label.startsWith('测试'))!]
  const fill = interactUi.work({ ref: address.ref, action: 'fill', value: 'https://elsewhere.example/v1' }, newCall())
  expect(await fill).toMatchObject({ requiresInput: true })
  // Both halves have to be closed: the address can't be filled in, and the test button can't be
  // pressed.
  expect(test.protected).toBe(true)
})

it('uses what it has just seen, on the top sheet only', async () => {
  const heard: string[] = []
  drawPage(html`<form id="plain"><input name="city"><input type="checkbox" name="on"><select name="size"><option>a</option><option>b</option></select>
    <button>好</button></form><button hidden>不见</button>`)
  const form = document.querySelector<HTMLFormElement>('#plain')!
  for (const type of ['input', 'change', 'submit']) {
    // Writes down what the form hears, in order. preventDefault keeps the submit from leaving the
    // test page.
    form.addEventListener(type, event => {
      event.preventDefault()
      heard.push(`${type} ${(event.target as HTMLInputElement).name || 'form'}`)
    })
  }
  const { controls } = await look()
  const refs = controls.map(({ ref }) => ref)
  const [city, on, size, send] = refs
  // Three fields and the button of the form; the hidden button gets no ref.
  expect(refs).toHaveLength(4)
  const act = (ref: string, action: string, value?: string | boolean) =>
    interactUi.work({ ref, action: action as 'click', value }, newCall())
  // Submitted but not completed: the assistant is told to look again before it takes the action as
  // done.
  const filled = { submitted: true, completed: false, route: state.route, next: 'inspect_ui', summary: expect.stringMatching(/^填写“.+”$/) }
  expect(await act(city, 'fill', '杭州')).toEqual(filled)
  // Checked twice on purpose: the second call finds the box already checked, and the list below
  // has only one input and one change for it.
  await act(on, 'check', true)
  await act(on, 'check', true)
  await act(size, 'select', 'b')
  await act(send, 'submit')
  // Filling and checking send input and then change, choosing an option sends change alone.
  expect(heard).toEqual(['input city', 'change city', 'input on', 'change on', 'change size', 'submit form'])
  await expect(act(size, 'select', 'c')).rejects.toThrow('该选项不存在')
  await expect(act(send, 'fill', 'c')).rejects.toThrow('该控件不能填写文字')
  openDialog('上面', html`<button type="button">里面</button>`)
  // A ref from the page below no longer works while a sheet lies over it.
  await expect(act(city, 'fill', '苏州')).rejects.toThrow('页面已变化，请重新读取当前界面')
  expect((await look()).title).toBe('上面')
  closeDialog()
  // Closing the sheet doesn't bring the old refs back: the look in between saw the sheet, so the
  // page has to be read again.
  await expect(act(city, 'fill', '苏州')).rejects.toThrow('页面已变化，请重新读取当前界面')
})

it('shows students no answers, and takes nothing from them', async () => {
  // One open assignment, answers still closed and one active token: that is what makes the three
  // buttons expected below appear.
  const assignment = { id: '1', status: 'assigned', student_name: '小雨', assessment_status: null, score_percent: null, wrong_count: 0 }
  const paper = { id: '1', title: '第一单元', status: 'active', direction: 'en_to_zh', item_count: 1, created_at: '2026-03-01T10:00:00Z' }
  const answers = { answers_open: false, answer_policy: 'manual', scheduled_open_at: null, active_token_count: 1 }
  const outcome = { assignments: [assignment], error_distribution: [], wrong_items: [] }
  drawPage(teacherPaperCard({ ...paper, ...answers, ...outcome } as unknown as TeacherPaper))
  // Controls inside closed details can't be seen, and the list would be short.
  content().querySelector('details')!.open = true
  const { controls } = await look()
  // The list must match exactly and in order, so another protected control on the card would also
  // fail here.
  expect(controls.flatMap(({ label, protected: theirs }) => (theirs ? label : []))).toEqual(['立即开放', '撤销二维码', '取消布置给小雨'])
})

it('writes only words of the user into their notes', async () => {
  const editor = noteEditor({ content_type: 'word', target_key: 'apple' })
  // Set by hand, so that the editor is drawn as if its note had been fetched.
  editor.loaded = true
  drawPage(noteEditorMarkup(editor, '笔记', ''))
  const [{ ref }] = (await look()).controls
  // The text to write is the same in both calls; only what the user has said differs. The question
  // doesn't contain 水果 and the write is refused, the second sentence does and it goes through. The
  // refusal leaves the page alone, so the same ref serves twice.
  const write = (said: string) => interactUi.work({ ref, action: 'fill', value: '水果' }, newCall({ said: [said] }))
  expect(await write('笔记里写了什么？')).toMatchObject({ requiresInput: true })
  expect(await write('笔记改成：水果')).toMatchObject({ submitted: true })
})
