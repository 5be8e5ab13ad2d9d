/*
 * Plays a program on this computer that asks for the learner's articles, and the learner who
 * decides, with the page and an imported desktop host between them. A request travels from the
 * computer object through the host to the page, and the answer comes back as a settled promise.
 * Buttons and boxes are not clicked: their commands are looked up and run directly. Before each
 * test a new account signs in, so that no consent carries over from the test before.
 */
import '../../../server/stand-ins/desktop-host.js'
import { beforeEach, expect, test, vi } from 'vitest'
import { cloud } from '../../cloud/cloud.ts'
import { html } from '../../core/markup.ts'
import { closeDialog, openDialog } from '../../core/page/dialogs.ts'
import { navigateTo } from '../../core/page/navigate.ts'
import { openTestPage } from '../../core/page.fixture.ts'
import { type CloudProfile, clearAccountState, state } from '../../core/state.ts'
import { start, syncAccount } from './local-tool-requests.ts'
import { localToolChanges, localToolCommands, localToolsPage } from './local-tools.ts'

interface Tool {
  id: string
  scopes: string[]
  call(method: string, params?: object): Promise<Record<string, unknown>>
}
const { computer } = globalThis as unknown as { computer: { connect(name: string, scopes?: unknown): Promise<Tool> } }

const notice = () => document.getElementById('toast')!.textContent
const page = () => document.getElementById('content')!.textContent
const control = (name: string) => document.querySelector<HTMLInputElement>(`[data-external-${name}]`)
/**
 * One string serves twice: action="approve" ends the selector that finds the button, and is
 * contained in the selector of the command to run. The button is waited for, since a question
 * appears only after the request has passed through the host.
 */
const press = async (action: string) => {
  const name = `action="${action}"`
  await expect.poll(() => control(name)).toBeTruthy()
  return localToolCommands.find(({ on }) => on.includes(name))!.run(control(name)!, new Event('click'))
}
const tick = (scope: string, checked: boolean) => {
  const box = control(`scope="${scope}"`)!
  // The box has to change first, because the command reads its state.
  box.checked = checked
  localToolChanges[0].run(box, new Event('change'))
}
/**
 * Handles the rejection at once, so that a request can be left pending while the test does
 * something else, and its code compared later.
 */
const codeOf = (work: Promise<unknown>) =>
  work.then(
    () => 'done',
    ({ code }) => code,
  )

async function signIn() {
  const id = crypto.randomUUID()
  cloud.saveSession({ access_token: 'e30.e30.x', user: { id } })
  state.cloudProfile = { id, role: 'user' } as CloudProfile
  await syncAccount()
}

beforeEach(async () => {
  while (closeDialog());
  openTestPage({ 'local-external-tools': localToolsPage })
  clearAccountState()
  // Listening begins once and later calls get the same promise, so it is the sync in signIn that
  // tells the host of each new account.
  await start()
  await signIn()
})

/** A program that may write articles, and not read them. */
async function connect() {
  // Not awaited here: it settles only after the learner has decided.
  const connecting = computer.connect('笔记')
  await expect.poll(() => document.querySelector('.sheet')?.textContent).toContain('笔记')
  tick('articles:read', false)
  await press('approve')
  return connecting
}

test('a program gets what the learner has ticked, one at a time', async () => {
  // An empty list, a scope named twice, an unknown one, and text instead of a list. The duplicate
  // fails by its count: two were asked for, but only one known scope is left after filtering.
  for (const scopes of [[], ['articles:read', 'articles:read'], ['articles:read', 'notes:read'], 'articles:read']) {
    expect(await codeOf(computer.connect('笔记', scopes))).toBe('INVALID_SCOPES')
  }
  const connecting = computer.connect('笔记')
  await expect.poll(() => document.querySelector('.sheet')?.textContent).toContain('笔记')
  // The second program is turned away without disturbing the first question, which is answered
  // below.
  expect(await codeOf(computer.connect('另一个'))).toBe('CONNECTION_BUSY')
  tick('articles:read', false)
  tick('articles:write', false)
  // Approving with nothing ticked only shows a notice; the question stays open, so the next tick
  // still counts.
  await press('approve')
  expect(notice()).toBe('请至少选择一项文章权限')
  tick('articles:write', true)
  await press('approve')
  expect((await connecting).scopes).toEqual(['articles:write'])
  // Polled, as the notice is shown after the host has taken the answer, and the program may hear
  // of it earlier.
  await expect.poll(notice).toBe('已允许连接')
  expect(document.querySelector('.sheet')).toBeNull()
})

test('a program works on the articles within its rights', async () => {
  const tool = await connect()
  const operationId = crypto.randomUUID()
  const text = { title: 'A fox', content: 'It ran.' }
  expect(await tool.call('articles.preview', text)).toMatchObject({ status: 'preview' })
  const saved = await tool.call('articles.import', { ...text, operationId })
  expect(await tool.call('operations.get', { operationId })).toMatchObject({ articleId: saved.articleId, status: 'saved' })
  // A well-formed id under which nothing was imported.
  expect(await codeOf(tool.call('operations.get', { operationId: crypto.randomUUID() }))).toBe('OPERATION_NOT_FOUND')
  expect(await codeOf(tool.call('articles.list'))).toBe('METHOD_NOT_ALLOWED')
})

test('a program that was sent away gets no answer any more', async () => {
  const tool = await connect()
  navigateTo('local-external-tools')
  // Name and rights stand side by side in the row's text, so this also shows that reading, which
  // was unticked, is not listed.
  await expect.poll(page).toContain('笔记编辑文章')
  const late = codeOf(tool.call('articles.import', { title: 'A fox', content: 'It ran.', operationId: crypto.randomUUID() }))
  await press('revoke')
  expect(notice()).toBe('已撤销连接')
  expect(page()).toContain('暂无连接')
  // The import was under way when the connection ended. Which check stops it first is left open;
  // what must not come out is 'done'.
  expect(['ACCOUNT_CHANGED', 'CONNECTION_EXPIRED']).toContain(await late)
})

test('a request waits on the page when a sheet is open, and counts only for the account that it came for', async () => {
  // With a dialog open the request gets no sheet of its own, only a notice. The question stays
  // open and is answered from the card on the page.
  openDialog('Another', html`<p></p>`)
  const first = codeOf(computer.connect('笔记'))
  await expect.poll(notice).toContain('有工具请求连接')
  while (closeDialog());
  navigateTo('local-external-tools')
  await press('reject')
  expect(await first).toBe('CONNECTION_DENIED')

  navigateTo('home')
  const second = codeOf(computer.connect('笔记'))
  await expect.poll(() => document.querySelector('.sheet')).toBeTruthy()
  // The switch drops the question: its sheet closes and the page sends no answer, so the code that
  // the program gets comes from the host.
  clearAccountState()
  await signIn()
  expect(document.querySelector('.sheet')).toBeNull()
  expect(await second).toBe('REQUEST_CLOSED')

  state.cloudProfile = null
  await syncAccount()
  expect(await codeOf(computer.connect('笔记'))).toBe('LOGIN_REQUIRED')
})

test('nobody waits for ever', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  try {
    navigateTo('local-external-tools')
    const asked = codeOf(computer.connect('笔记'))
    await vi.waitFor(() => expect(page()).toContain('连接请求'))
    // As long as the consent waits. Its timer was set when the question was asked, so it has run
    // out by now.
    await vi.advanceTimersByTimeAsync(115_000)
    expect(await asked).toBe('CONNECTION_TIMEOUT')
    // The lapse is remembered after the question is gone, until the page is left.
    expect(page()).toContain('连接请求已过期')
  } finally {
    vi.useRealTimers()
  }
})
