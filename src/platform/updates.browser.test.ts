import '../../server/stand-ins/android-host.js'
import '../../server/stand-ins/desktop-host.js'
import { beforeEach, expect, it, vi } from 'vitest'
import { cloud } from '../cloud/cloud.ts'
import { checkUpdate, type UpdateRelease } from '../cloud/updates.ts'
import { content, drawPage, html } from '../core/markup.ts'
import { closeDialog, dismissTopLayer, openDialog } from '../core/page/dialogs.ts'
import { openTestPage } from '../core/page.fixture.ts'
import { addRoom, type Room } from '../core/rooms.ts'
import { state } from '../core/state.ts'
import { onDownloadProgress, updateCommands } from './update-sheet.ts'
import { checkForUpdates } from './updates.ts'

// With `spy` the module keeps its real code, but its exports become spies, so single tests can
// give checkUpdate another answer.
vi.mock('../cloud/updates.ts', { spy: true })

const release: UpdateRelease = {
  versionCode: 18_000_000,
  versionName: '18.0.0',
  downloadUrl: 'https://files.example/q.apk',
  downloadUrls: ['https://files.example/q.apk'],
  sha256: 'ab'.repeat(32),
  bytes: 48_000_000,
  title: '三月更新',
  notes: ['更快'],
}
interface StandIns {
  phone: { refuse(member: string): void; obey(): void; outside: { installer: unknown; notices: string[] } }
  computer: { update: object; outside: { installed: string } }
  QuilloraDesktop?: object
}
const hosts = globalThis as unknown as StandIns
/**
 * Read once at load: beforeEach clears QuilloraDesktop on the global object, and the desktop test
 * puts this kept value back.
 */
const { phone, computer, QuilloraDesktop } = hosts
const sheet = () => document.querySelector<HTMLElement>('.release')
const button = (action: string) => sheet()!.querySelector<HTMLButtonElement>(`[data-action="${action}"]`)!
/**
 * Runs the command itself instead of sending a click, and returns its result, so a test can await
 * the whole installation.
 */
const press = (action: string) => updateCommands.find(({ on }) => on.includes(action))!.run(button(action), new Event('click'))
const notice = () => phone.outside.notices.at(-1)

beforeEach(() => {
  // The loop has no body: closeDialog is called until it returns something falsy.
  while (closeDialog());
  openTestPage()
  vi.spyOn(cloud, 'configured').mockReturnValue(true)
  vi.mocked(checkUpdate).mockResolvedValue(release)
  Object.assign(globalThis, { QuilloraOnDownloadProgress: onDownloadProgress })
  hosts.QuilloraDesktop = undefined
  phone.obey()
})

it('offers a release once nothing else is open, and a skipped one only to who asks', async () => {
  openDialog('Note', html`<input>`)
  await checkForUpdates(false)
  expect(sheet()).toBeNull()
  closeDialog()
  await vi.waitFor(() => expect(sheet()?.textContent).toContain('V17.0.0 → V18.0.0'))
  press('skip-update')
  expect([sheet(), state.ui.skippedUpdateVersionCode, notice()]).toEqual([null, 18_000_000, '已跳过 V18.0.0，发现后续版本仍会提示'])

  // The found code 18_000_000 equals the skipped one, so the silent check shows nothing; the next
  // call is interactive by default and shows the sheet all the same.
  await checkForUpdates(false)
  expect(sheet()).toBeNull()
  await checkForUpdates()
  expect(sheet()).not.toBeNull()
})

it('waits for a number that is being typed, unless the learner asks', async () => {
  // With 0 the release doesn't count as skipped, so only the field can hold the sheet back.
  state.ui.skippedUpdateVersionCode = 0
  drawPage(html`<input value="30">`)
  // Setting the property leaves defaultValue at "30", and this difference from "77" marks the
  // field as changed, without any focus.
  content().querySelector('input')!.value = '77'
  await checkForUpdates(false)
  expect(sheet()).toBeNull()
  await checkForUpdates()
  expect(sheet()).not.toBeNull()
})

it('waits while a message is being typed that the page keeps already', async () => {
  drawPage(html`<textarea>What does</textarea>`)
  const field = content().querySelector('textarea')!
  // The text equals its default here, so focus on a field that isn't empty is the only thing that
  // makes the sheet wait; blur ends that.
  field.focus()
  await checkForUpdates(false)
  expect(sheet()).toBeNull()
  field.blur()
  await vi.waitFor(() => expect(sheet()).not.toBeNull())
})

it('waits until questions have come to their end', async () => {
  drawPage(html`<section class="study-screen"><button data-study-option="1">岛</button></section>`)
  await checkForUpdates(false)
  expect(sheet()).toBeNull()
  // A study screen counts as being answered until it contains `.completion`.
  drawPage(html`<section class="study-screen"><div class="completion"></div></section>`)
  await vi.waitFor(() => expect(sheet()).not.toBeNull())
})

it('downloads, tries again after a failure, and opens the installer', async () => {
  await checkForUpdates()
  phone.refuse('downloadUpdateRelease')
  press('install-update')
  await vi.waitFor(() => expect(button('install-update').textContent).toBe('重新下载'))
  expect(sheet()!.textContent).toContain('下载中断，请重试')
  // The button keeps its action through failure and success; only its label changes, so the same
  // look-up finds it again.
  press('install-update')
  await vi.waitFor(() => expect(button('install-update').textContent).toBe('安装更新'))
  expect(phone.outside.installer).toEqual({ url: release.downloadUrl, version: '18.0.0' })
})

it('waits with a release while a list of a form is changed or the assistant works', async () => {
  let isWorking = false
  addRoom('assistant', { isWorking: () => isWorking } as Room)
  // Neither option is marked as selected, so the search for a default gives -1, which is raised to
  // 0. Index 1 therefore counts as changed and index 0 doesn't.
  content().innerHTML = '<select><option>a<option>b</select>'
  const list = content().querySelector('select')!
  list.selectedIndex = 1
  await checkForUpdates(false)
  expect(sheet()).toBeNull()
  list.selectedIndex = 0
  isWorking = true
  await checkForUpdates(false)
  expect(sheet()).toBeNull()
  isWorking = false
  // A held sheet is tried again every 1000 ms, which is also how long waitFor waits by default;
  // 2000 leaves room for that look.
  await vi.waitFor(() => expect(sheet()).not.toBeNull(), 2000)
})

it('lays a mandatory release above what is being written, once the lesson is over, and keeps it there', async () => {
  let inLesson = true
  addRoom('classroom', { inClass: () => inLesson } as Room)
  const note = openDialog('Note', html`<input>`).querySelector('input')!
  note.value = 'half'
  vi.mocked(checkUpdate).mockResolvedValue({ ...release, mandatory: true })
  await checkForUpdates(false)
  expect(sheet()).toBeNull()
  inLesson = false
  // A single button means that a mandatory release offers no way to skip or postpone it.
  await vi.waitFor(() => expect(sheet()!.querySelectorAll('button')).toHaveLength(1))
  dismissTopLayer('keyboard')
  expect(notice()).toBe('此版本必须更新后才能继续使用')
  expect(sheet()).not.toBeNull()
  expect([note.isConnected, note.value]).toEqual([true, 'half'])
})

it("shows how far the desktop's own updater is", async () => {
  hosts.QuilloraDesktop = QuilloraDesktop
  computer.update = { version: '18.1.0', body: 'Faster\n\nNicer' }
  await checkForUpdates()
  expect(sheet()!.querySelectorAll('li')).toHaveLength(2)
  expect(button('background-update')).toBeNull()
  // Not awaited yet, because the 50% can only be seen while the installation is still going on.
  const installing = press('install-update')
  await vi.waitFor(() => expect(sheet()!.textContent).toContain('50%'))
  await installing
  expect([computer.outside.installed, notice()]).toEqual(['18.1.0', '更新已安装，应用即将重启'])
})

it('tells in Chinese why it could not look for a release', async () => {
  // The two failures are used up in this order: a failed fetch gets the network message, an
  // unreadable answer the general one.
  vi.mocked(checkUpdate)
    .mockRejectedValueOnce(new TypeError('Failed to fetch'))
    .mockRejectedValueOnce(new SyntaxError('Unexpected token <'))
  await checkForUpdates()
  expect(notice()).toBe('检查更新失败：网络连接失败，请检查网络后重试')
  await checkForUpdates()
  expect(notice()).toBe('检查更新失败：请稍后重试')
})
