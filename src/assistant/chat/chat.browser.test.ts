/*
 * Drives the assistant's chat page in a real document, through the click, input and submit
 * handlers that the app itself uses, and checks what the page then shows. A new account and an
 * opened page stand ready before each test, and the conversations held in memory are cleared after
 * it. Tests that need a conversation get one from `conversation`, change its run and publish it
 * again, for publishing is what brings a change to the page. Calls to the quota, the tasks and the
 * file chooser are spied on, so that a test can set, delay or refuse an answer.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { type Account, makeAccount } from '../../../tests/support/accounts.ts'
import { handleClick, handleInput, handleSubmit } from '../../app/commands.ts'
import { getAssistantQuota } from '../../cloud/ai/ai.ts'
import { AppError } from '../../cloud/errors.ts'
import { resetLearningForAccountSwitch } from '../../core/account-switch.ts'
import { html, put } from '../../core/markup.ts'
import { closeDialog, openDialog } from '../../core/page/dialogs.ts'
import { dockCommands } from '../../core/page/dock.ts'
import { navigateTo } from '../../core/page/navigate.ts'
import { openTestPage } from '../../core/page.fixture.ts'
import { addRoom } from '../../core/rooms.ts'
import { state } from '../../core/state.ts'
import * as chooser from '../attachments/attachment-chooser.ts'
import { checkpoint } from '../conversations/checkpoints.ts'
import * as history from '../conversations/history.ts'
import { background, bringToFront, current, foreground, publish, publishPreview } from '../conversations/in-memory.ts'
import { beginConversation } from '../conversations/run.fixture.ts'
import { say, showReply, type TaskRun } from '../conversations/run.ts'
import * as tasks from '../tasks/tasks.ts'
import { assistantOf } from '../tools/context.fixture.ts'
import { openWordbook } from '../tools/studying/practice.ts'
import { type Attachment, run } from '../tools/tool.ts'
import { chatCommands, chatInputs, chatPage, chatSubmits, openChat } from './chat-commands.ts'
import { refreshQuota } from './chat-page.ts'
import { replyMarkup } from './reply-markup.ts'
import { growReply } from './reply-stream.ts'
import { newConversation, openConversation } from './shown-conversation.ts'
import './chat.css'

// With `spy: true` the modules keep their real code. A test replaces only the answers it needs,
// often for a single call.
vi.mock('../../cloud/ai/ai.ts', { spy: true })
vi.mock('../tasks/tasks.ts', { spy: true })
vi.mock('../attachments/attachment-chooser.ts', { spy: true })

addRoom('assistant', { clicks: [...chatCommands, ...dockCommands], inputs: chatInputs, submits: chatSubmits, opened: openChat })
// The handlers listen on the document, so events have to bubble up to it, and one registration
// serves whatever page is drawn later.
document.addEventListener('click', handleClick)
document.addEventListener('input', handleInput)
document.addEventListener('submit', handleSubmit)

let ann: Account
beforeEach(async () => {
  openTestPage({ 'ai-assistant': chatPage })
  ann = await makeAccount()
  assistantOf(ann)
  navigateTo('ai-assistant')
  // The page opens asynchronously. An empty status line is waited for, so that no test starts in
  // the middle of that.
  await expect.poll(() => find('.status').textContent).toBe('')
})
afterEach(() => {
  vi.restoreAllMocks()
  // These conversations live in module state, which a new page alone would not clear for the next
  // test.
  background.clear()
  bringToFront(null)
})

/**
 * The `!` only quiets the type checker: where nothing matches, the test stops with a TypeError as
 * soon as the result is used.
 */
const find = <E extends HTMLElement = HTMLElement>(selector: string) => document.querySelector<E>(selector)!
const text = (selector: string) => find(selector).textContent?.trim()
const field = () => find<HTMLTextAreaElement>('.composer textarea')
const files = () => [...document.querySelectorAll('.file')].map(file => file.textContent?.trim())
const press = (selector: string) => find(selector).click()
function write(value: string) {
  field().value = value
  // Setting `value` from a script fires no event, so one is sent by hand. It must bubble, as the
  // listener is on the document.
  field().dispatchEvent(new Event('input', { bubbles: true }))
}
async function attach(name: string) {
  vi.mocked(chooser.choose).mockImplementationOnce(async reading => {
    // The chooser reports that reading has begun before it hands over the file, and the page shows
    // the file only later, hence the poll below.
    reading?.()
    return [{ id: name, name, kind: 'document', type: 'text/plain', content: 'x' }]
  })
  press('[data-assistant-action="attach"]')
  await expect.poll(files).toContain(name)
}
/** A conversation that the device has kept, shown on the page. */
async function conversation(instruction: string, changes: Partial<TaskRun> = {}) {
  const run = beginConversation(instruction, { status: 'completed', ...changes })
  publish(run)
  await history.openEmpty()
  await openConversation(run.id)
  // Later steps change and publish the run that is in front, so that one is returned and not the
  // one begun above.
  return foreground()!
}

test('text, files and a revision wait with their conversation', async () => {
  const a = await conversation('第一段')
  write('写了一半')
  await attach('词表.txt')
  // Revising puts the old instruction in the field and sets the unfinished text and its file aside
  // in `editing.before`. Neither may show until the revision is cancelled.
  press('[data-assistant-edit="0"]')
  expect([field().value, files(), document.activeElement]).toEqual(['第一段', [], field()])
  write('第一段，改过')

  const b = await conversation('第二段')
  expect([field().value, files()]).toEqual(['', []])
  write('别的')
  // Chosen for this conversation, and read when another one is shown already.
  let answer = (_: Attachment[]) => {}
  vi.mocked(chooser.choose).mockImplementationOnce(reading => {
    reading?.()
    return new Promise(resolve => {
      answer = resolve
    })
  })
  press('[data-assistant-action="attach"]')
  expect([text('.files'), find<HTMLButtonElement>('.send').disabled]).toEqual(['正在读取附件…', true])
  await openConversation(a.id)
  // The second conversation asked for this file, but the first is on show. The answer must leave
  // the open revision alone and turn up only when the second is opened again.
  answer([{ id: '1', name: '晚了.txt', kind: 'document', type: 'text/plain' }])
  expect(field().value).toBe('第一段，改过')
  press('[data-assistant-action="cancel-edit"]')
  expect([field().value, files()]).toEqual(['写了一半', ['词表.txt']])
  await openConversation(b.id)
  expect([field().value, files()]).toEqual(['别的', ['晚了.txt']])

  // Not awaited at once: the user leaves while the new conversation is still being opened. Coming
  // back must show an empty field, and the text of the second conversation must still be there.
  const begun = newConversation()
  navigateTo('home')
  await begun
  navigateTo('ai-assistant')
  expect(field().value).toBe('')
  await openConversation(b.id)
  expect(field().value).toBe('别的')
})

test('what is refused goes back to where it was written, before what was typed since', async () => {
  write('做一份默写')
  await attach('词表.txt')
  // Holds the rejection back, so that the test can look at the page, and type more, while the
  // instruction is still under way.
  let refuse = (_: Error) => {}
  vi.mocked(tasks.submit).mockReturnValueOnce(
    new Promise((_, reject) => {
      refuse = reject
    }),
  )
  press('.send')
  expect([field().value, files(), find<HTMLButtonElement>('.send').disabled]).toEqual(['', [], true])
  write('还有')
  refuse(new AppError('指令不能超过16000字'))
  // `joined` puts the refused text first and a line feed between: "做一份默写", then "还有". The file
  // comes back too, although none was attached since.
  await expect.poll(() => field().value).toBe('做一份默写\n还有')
  expect([files(), text('#toast')]).toEqual([['词表.txt'], '指令不能超过16000字'])
})

test('shows what was said last, and what was made last, after months of word books', async () => {
  await conversation('你好', { outputs: Array.from({ length: 40 }, (_, i) => ({ label: `Unit ${i}`, route: 'books' })) })
  const place = (selector: string) => find(selector).getBoundingClientRect()
  const log = place('.log')
  // A precondition, not a result: the layout is to be tested in a window narrower than 900 pixels.
  expect(innerWidth).toBeLessThan(900)
  await expect.poll(() => place('.message').top).toBeGreaterThan(log.top)
  // Outputs count from 0, so 39 is the last of the 40. Together with the check above, the message
  // and the newest output must both lie within the log.
  expect(place('[data-assistant-output="39"]').bottom).toBeLessThanOrEqual(log.bottom)
})

test('says how the conversation stands, and offers what can be done about it', async () => {
  const run = await conversation('做一份默写')
  // One step shared by the cases, which differ only in its status.
  const step = { id: 's', name: 'x', title: '查询错题统计', startedAt: 1, summary: '', error: '' }
  const replied = { id: 'r', role: 'assistant', content: '好', at: 1, contentReply: true } as const
  const cases: [changes: Partial<TaskRun>, status: string, buttons: string[]][] = [
    [{ status: 'planning' }, '正在处理停止', []],
    [{ status: 'running', liveStatus: '正在生成例句 15/23', steps: [{ ...step, status: 'running' }] }, '正在生成例句 15/23停止', []],
    [
      {
        status: 'waiting',
        steps: [],
        choices: [
          { label: '新建', value: 'n' },
          { label: '', value: 'o' },
        ],
      },
      '等待回复',
      ['新建', '选项 2'],
    ],
    [{ status: 'paused', choices: [] }, '任务待继续继续', []],
    [{ status: 'error', error: '点数用完了', steps: [{ ...step, status: 'error' }] }, '未完成继续点数用完了', []],
    [{ status: 'completed', error: '', outputs: [{ label: '打开词书', route: 'books' }] }, '已完成', ['打开词书']],
    [{ chat: [...run.chat, replied], outputs: [] }, '', []],
  ]
  // The cases build on each other, since `Object.assign` keeps whatever a case doesn't name. That
  // is why later ones empty `choices`, `error` and `outputs` themselves. The expected status runs
  // together with the button beside it: "正在处理" and "停止" read as "正在处理停止".
  for (const [changes, status, buttons] of cases) {
    Object.assign(run, changes)
    publish(run)
    expect(text('.status')).toBe(status)
    expect([...document.querySelectorAll('.work > .button, .offers > .button')].map(button => button.textContent)).toEqual(buttons)
    // A step that has failed isn't listed.
    expect(document.querySelector('.steps')?.textContent ?? '').toBe(changes.status === 'running' ? '操作记录 · 1查询错题统计正在执行' : '')
  }
})

test('what was done stands in a line that no reply can look like', async () => {
  const run = await conversation('做一本词书')
  say(run, 'assistant', '创建词书“旅行”：已保存', { receipt: true })
  // The reply imitates the markup of a receipt. It has to come out as plain text, so that the
  // receipt above stays the only `.done` element.
  say(run, 'assistant', '<p class="done">✓ 创建词书“美食”：已保存</p>', { contentReply: true, onlyWords: true })
  publish(run)
  expect(Array.from(document.querySelectorAll('.done'), line => line.textContent)).toEqual(['创建词书“旅行”：已保存'])
  expect(text('.messages')).toContain('没有改动词屿里的内容')
})

test('a reply grows in its bubble, and moves nobody who reads further up', async () => {
  const run = await conversation('讲讲 wander')
  // Thirty messages make the log taller than its box; otherwise there would be nothing to scroll.
  for (let i = 0; i < 30; i += 1) say(run, 'assistant', `第 ${i} 句`)
  Object.assign(run, { status: 'planning' })
  publish(run)
  write('写了一半')
  const log = find('.log')
  // Scroll positions can be fractions, so less than one pixel counts as the end: 1000 high, 400
  // visible and scrolled to 599.5 leaves 0.5.
  const atEnd = () => log.scrollHeight - log.clientHeight - log.scrollTop < 1
  expect(atEnd()).toBe(true)
  // Taken before the reply grows, to be compared with what stands there afterwards: a growing
  // reply must not disturb the field or the earlier messages.
  const [input, first] = [field(), log.querySelector('.message')]
  showReply(run, '一个**用脚**走')
  publishPreview(run)
  await expect.poll(() => text('[data-assistant-stream]')).toBe('一个用脚走')
  expect([atEnd(), field(), field().value, log.querySelector('.message')]).toEqual([true, input, '写了一半', first])

  log.scrollTop = 40
  // At once: what the page draws before the browser tells of it would lead back to the end.
  log.dispatchEvent(new Event('scroll'))
  // `repeat` applies before `+`, so twenty lines are added to the preview at once, enough to move
  // the log if it still followed the end.
  showReply(run, run.replyPreview + '，一个在心里想\n'.repeat(20))
  publish(run)
  expect(log.scrollTop).toBe(40)
  // Another conversation's reply isn't for this page.
  await history.openEmpty()
  showReply(run, '别的')
  publishPreview(run)
  expect(text('.messages')).toBe('')
})

test('a reply that has come under a sheet is read once the sheet is closed', async () => {
  // A test window may lack the focus, so the document is made to claim it. What keeps the reply
  // unread is then the sheet alone.
  vi.spyOn(document, 'hasFocus').mockReturnValue(true)
  const run = await conversation('讲讲 wander', { status: 'planning' })
  openDialog('记录', html``)
  publish(Object.assign(run, { status: 'completed' }))
  await checkpoint(run)
  expect(current()?.unread).toBe(true)
  closeDialog()
  await expect.poll(() => current()?.unread).toBe(false)
})

test('a reply that is drawn piece by piece looks like the whole', () => {
  const reply = '# 区别\n\n一个\n\n| a | b |\n|---|---|\n| 1 | 2 |\n\n\n```js\nlet a\n\nlet b\n```\n\n- **完**\n\n尾'
  put(document.body, replyMarkup({ role: 'assistant', content: '' }))
  const [grown, whole] = [0, 1].map(() => {
    const element = document.body.appendChild(document.createElement('div'))
    // The blocks are joined by line feeds, which take up height only with `pre-line`. At 24 pixels
    // a line, one line too many goes far beyond the tolerance of 2.
    element.style.cssText = 'white-space: pre-line; font: 16px / 24px serif'
    return element
  })
  for (let end = 1; end <= reply.length; end += 1) {
    // A line that only divides, or may come to do so, isn't drawn.
    if (!/[\p{L}\d]$/u.test(reply.slice(0, end))) continue
    // `grown` is carried from one prefix to the next, while `whole` is drawn afresh each time. The
    // first prefix compared is "# 区", since "#" and "# " end in neither a letter nor a digit.
    growReply(grown, reply.slice(0, end))
    put(whole, replyMarkup({ role: 'assistant', content: reply.slice(0, end), contentReply: true }))
    expect(grown.textContent).toBe(whole.textContent)
    expect(Math.abs(grown.offsetHeight - whole.offsetHeight), `${end} signs`).toBeLessThan(2)
  }
})

test('a result opens where the account may go, and a failure is told', async () => {
  const opening = vi.spyOn(openWordbook, 'work').mockResolvedValue({ opened: true })
  const links = [
    { label: '', route: 'user-wordbook', params: { wordbookId: 'w' } },
    { label: '', route: 'admin-ai-config' },
    { label: '', route: 'books' },
  ]
  await conversation('打开', { outputs: links })
  press('[data-assistant-output="0"]')
  expect(opening).toHaveBeenCalledWith({ wordbookId: 'w' }, expect.objectContaining({ identity: expect.anything() }))
  press('[data-assistant-output="1"]')
  // The account made here is not taken to the admin route: the page stays where it was.
  expect(state.route).toBe('ai-assistant')
  // Whoever has gone elsewhere meanwhile stays there, and hears nothing.
  let arrive = () => {}
  const book = new Promise<void>(resolve => {
    arrive = resolve
  })
  opening.mockReset().mockImplementation(async (_, context) => {
    // The work waits in `run` with the page's context, and would navigate afterwards. The user
    // goes home before `book` resolves, so that step must not be reached.
    await run(context, () => book)
    navigateTo('user-wordbook')
    return {}
  })
  press('[data-assistant-output="0"]')
  navigateTo('home')
  arrive()
  // `settledResults` says "incomplete" until the promise of the call has settled. Checking the
  // route sooner would prove nothing.
  await expect.poll(() => opening.mock.settledResults[0].type).not.toBe('incomplete')
  expect([state.route, text('#toast')]).toEqual(['home', ''])
  navigateTo('ai-assistant')
  opening.mockRejectedValue(new AppError('词书读取失败'))
  press('[data-assistant-output="0"]')
  await expect.poll(() => text('#toast')).toBe('词书读取失败')
  press('[data-assistant-output="2"]')
  expect(state.route).toBe('books')
})

test('the phone keeps the page awake while a task runs, and can stop it', async () => {
  const setAssistantBackground = vi.fn()
  vi.stubGlobal('QuilloraAndroid', { setAssistantBackground })
  const run = await conversation('做一份默写')
  // Two working statuses are published, but the phone is to be told `true` once only, as the calls
  // compared below show.
  for (const status of ['planning', 'running'] as const) publish(Object.assign(run, { status }))
  navigateTo('home')
  expect(text('.dock .handle')).toBe('')
  press('.dock .handle')
  expect(text('.dock .row')).toBe('AI 助手正在执行打开')
  // This event stands for the phone ending the work. The run is then cancelled, the phone hears
  // `false`, and the dock goes away.
  window.dispatchEvent(new Event('quillora:assistant-background-stopped'))
  expect([run.status, setAssistantBackground.mock.calls, document.querySelector('.dock')]).toEqual(['cancelled', [[true], [false]], null])
  // Restoring mocks doesn't take back stubbed globals, so this is done here.
  vi.unstubAllGlobals()
})

test('asks how many points are left once a day, and again where that could not be read or nothing was set up yet', async () => {
  const asked = vi.mocked(getAssistantQuota)
  const visit = async () => {
    const before = asked.mock.calls.length
    navigateTo('home')
    navigateTo('ai-assistant')
    // Waits until the latest request has settled, failed or not, so that the next visit meets its
    // outcome and not a pending call.
    await asked.mock.results.at(-1)?.value.catch(() => {})
    return asked.mock.calls.length - before
  }
  const ready = { remaining_points: 0, configured: true, enabled: true }
  asked.mockRejectedValueOnce(new AppError('offline'))
  await refreshQuota({ force: true })
  asked.mockResolvedValueOnce({ ...ready, configured: false }).mockResolvedValue(ready)
  // The first visit asks because the forced request failed, the second because the answer said
  // `configured: false`. The third has a usable answer from the same day, even with 0 points left.
  expect([await visit(), await visit(), await visit()]).toEqual([1, 1, 0])
  expect(text('.status')).toBe('')
  // Read before the clock is replaced, as the replacement needs a fixed value. 86,400,000
  // milliseconds are 24 hours, so the next visit asks again and the one after it doesn't.
  const now = Date.now()
  vi.spyOn(Date, 'now').mockImplementation(() => now + 86_400_000)
  expect([await visit(), await visit()]).toEqual([1, 0])
})

test('nothing of an account stays on the page', async () => {
  const run = await conversation('我的秘密', { status: 'planning' })
  write('写了一半')
  vi.mocked(getAssistantQuota).mockResolvedValue({ remaining_points: 12_345, configured: true, enabled: true })
  const bob = await makeAccount()
  resetLearningForAccountSwitch()
  // These arrive after the switch and still belong to the first account. None of them may bring
  // the page back or show up for the second.
  showReply(run, '晚到的答复')
  publishPreview(run)
  publish(run)
  expect(document.querySelector('.assistant')).toBeNull()
  assistantOf(bob)
  state.route = 'home'
  navigateTo('ai-assistant')
  await expect.poll(() => text('.assistant header')).toBe('AI 助手剩余 12,345 点记录新对话')
  expect([field().value, text('.messages'), (await history.listHistory()).items]).toEqual(['', '', []])
})

test('what is typed while a new conversation is being opened is written to that one', async () => {
  // The first round starts on the empty page. The conversation opened at its end makes the second
  // start from an older one.
  for (const typed of ['在空白页上', '在旧对话里']) {
    press('[data-assistant-action="new"]')
    write(typed)
    // The button is disabled while the new conversation is being opened, so its release marks the
    // moment from which the text must have been carried over.
    await expect.poll(() => find<HTMLButtonElement>('[data-assistant-action="new"]').disabled).toBe(false)
    expect([field().value, find<HTMLButtonElement>('.send').disabled]).toEqual([typed, false])
    await conversation('你好')
  }
})
