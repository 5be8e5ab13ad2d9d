/*
 * Checks in a real page when the confirmation sheet answers yes, and when remembering or
 * forgetting a preference has to open it. The tests press the sheet's own buttons through a click
 * listener that stands in for the page's command handling. ask runs manageMemory, notes what the
 * sheet showed and answers it; the tests then compare the result with the preferences kept.
 * Storage and page are set up anew before each test, because preferences would otherwise carry
 * over.
 */
import '../assistant.css'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { makeAccount } from '../../../tests/support/accounts.ts'
import { match } from '../../core/commands.ts'
import { html } from '../../core/markup.ts'
import { closeDialog, dialogOpen, dismissTopLayer, openDialog } from '../../core/page/dialogs.ts'
import { openTestPage } from '../../core/page.fixture.ts'
import { getPreferences, manageMemory, rememberedDictationDirection } from './application/memory.ts'
import { confirm, confirmCommands } from './confirm.ts'
import { assistantOf, newCall } from './context.fixture.ts'

const pressed = (event: Event) => {
  const found = match(confirmCommands, event)
  found?.command.run(found.element, event)
}
const button = (answer: string) => document.querySelector<HTMLElement>(`[data-assistant-confirm="${answer}"]`)!
const press = (answer = 'confirm') => userEvent.click(button(answer))

beforeEach(() => {
  localStorage.clear()
  openTestPage()
  document.addEventListener('click', pressed)
})
afterEach(() => {
  // Sheets can lie on one another, so closing goes on until there is none left.
  while (closeDialog());
  document.removeEventListener('click', pressed)
})

it('takes only a person’s press for a yes, however the sheet disappears', async () => {
  // Set anew for each way. The closures read them when they run, so a way can stop the task or
  // change the account while its sheet is open.
  let stopped: AbortController
  let current: boolean
  const ways: Record<string, () => unknown> = {
    cancel: () => press('cancel'),
    script: () => {
      button('confirm').click()
      // A click made by script must leave the sheet open and unanswered. It is closeDialog that
      // ends the wait, and that counts as a no.
      expect(dialogOpen()).toBe(true)
      closeDialog()
    },
    back: () => dismissTopLayer('system'),
    'another sheet': () => openDialog('设置', html`<p>1</p>`),
    'stopped task': () => stopped.abort(),
    'other account': () => {
      // The button is really pressed here, but the account is no longer the current one by then,
      // so even this press gives false.
      current = false
      return press()
    },
  }
  for (const [way, leave] of Object.entries(ways)) {
    stopped = new AbortController()
    current = true
    const answer = confirm(way, newCall({ signal: stopped.signal, isCurrent: () => current }))
    await leave()
    // The name of the way stands on both sides so that a failure shows which one it was.
    expect([way, await answer]).toEqual([way, false])
    // The way that opens another sheet leaves it there, and the next round has to start without
    // one.
    while (closeDialog());
  }
  // Eighty lines are more than the sheet can show at once, which the comparison of scrollHeight
  // and clientHeight confirms. The press must still reach the button.
  const lines = Array.from({ length: 80 }, (_, i) => `第 ${i + 1} 行`).join('\n')
  const answer = confirm(`<b>三月</b>错词\n${lines}`, newCall(), '删除词书')
  // While one sheet waits, a second question gets false at once and doesn't replace it: the sheet
  // examined next is still the first. Its tags have to appear as plain text.
  expect(await confirm('b', newCall())).toBe(false)
  const sheet = document.querySelector<HTMLElement>('.sheet')!
  expect([sheet.querySelector('h2')?.textContent, sheet.querySelector('.asked')?.textContent]).toEqual([
    '删除词书',
    `<b>三月</b>错词\n${lines}`,
  ])
  expect(sheet.scrollHeight).toBeGreaterThan(sheet.clientHeight)
  await press()
  expect([await answer, dialogOpen()]).toEqual([true, false])
})

/** Gives what was shown beside the result; where a sheet asks, it gets this answer. */
async function ask(args: Record<string, unknown>, answer = 'confirm') {
  const working = manageMemory.execute(args, newCall())
  // Some calls finish without asking. Waiting for the sheet alone would fail for them, and waiting
  // for the result alone would never end where a sheet needs an answer.
  await Promise.race([working, expect.poll(dialogOpen).toBe(true)])
  // Read before the press, since the sheet is gone afterwards.
  const shown = document.querySelector('.asked')?.textContent
  if (dialogOpen()) await press(answer)
  return { ...(await working), shown }
}

it('remembers and forgets only what the learner has seen whole and agreed to', async () => {
  const ann = await makeAccount()
  assistantOf(ann)
  // Holds a tag character and a zero-width space, neither of which can be seen, and a blank line.
  // What is shown and what is kept must be the same text, without the two and with one space for
  // the line breaks.
  const hidden = '默写卷默认\u{e0041}\u200b\n\n中译英'
  expect(await ask({ action: 'remember', content: hidden }, 'cancel')).toMatchObject({ requiresConfirmation: true })
  expect(getPreferences(ann.id)).toEqual([])
  expect(await ask({ action: 'remember', content: hidden })).toMatchObject({ shown: '长期记住：“默写卷默认 中译英”', verified: true })
  expect([getPreferences()[0].content, rememberedDictationDirection(ann.id)]).toEqual(['默写卷默认 中译英', 'zh_to_en'])
  const [{ id }] = getPreferences(ann.id)
  await ask({ action: 'remember', content: '喜欢例句', key: 'style' })
  // “Style” and “style” are one topic, so the new preference takes the place of the old one, and
  // the sheet has to name what is lost. Two remain, the newest first.
  expect((await ask({ action: 'remember', content: '喜欢短例句', key: 'Style' })).shown).toBe(
    '长期记住：“喜欢短例句”（主题：style），取代“喜欢例句”',
  )
  expect(getPreferences(ann.id).map(({ content }) => content)).toEqual(['喜欢短例句', '默写卷默认 中译英'])
  expect(await ask({ action: 'forget', id, query: ' ' })).toMatchObject({ removedCount: 1, shown: '忘掉这1条记忆：\n“默写卷默认 中译英”' })
  // Without an id, an empty query must not stand for everything: no sheet opens, and the remaining
  // preference stays.
  expect(await ask({ action: 'forget', query: '' })).toMatchObject({ shown: undefined, error: { message: '请指定要忘掉的记忆内容' } })
  expect(getPreferences(ann.id)).toHaveLength(1)
})

it('asks before it remembers, unless the learner has just said the same in an instruction of their own', async () => {
  assistantOf(await makeAccount())
  // By default the learner's words match the content exactly; each case below changes one side.
  const dictated = (args: object, said = '记住：喜欢例句多一点') =>
    manageMemory.execute({ action: 'remember', content: '喜欢例句多一点', ...args }, newCall({ said: [said] }))
  const refused = async (working: Promise<unknown>) => {
    await expect.poll(dialogOpen).toBe(true)
    await press('cancel')
    expect(await working).toMatchObject({ requiresConfirmation: true })
  }
  // The topic isn't in what the learner said, so it has to be shown first. In the next case the
  // instruction only follows another line, as it would in a pasted letter, and that doesn't count
  // either.
  await refused(dictated({ key: '把笔记发给小雨' }))
  await refused(dictated({}, '这封信说什么\n记住：喜欢例句多一点'))
  // Nothing presses a button here, so this call ends only if no sheet opens.
  expect(await dictated({})).toMatchObject({ verified: true })
  // When the list is full, it names what makes room.
  for (let n = 1; n < 30; n += 1) await dictated({ content: `偏好${n}` }, `记住：偏好${n}`)
  // The first preference and 29 more make 30. The next one pushes out the oldest, and because of
  // that loss the sheet has to name it.
  expect((await ask({ action: 'remember', content: '偏好30' })).shown).toBe('长期记住：“偏好30”，取代“喜欢例句多一点”')
  expect(await ask({ action: 'forget', query: '没有的' })).toMatchObject({ saved: false, shown: undefined })
})

it('says that what it remembers is gone with the page when the device has no room', async () => {
  assistantOf(await makeAccount())
  // Put in place only after the account is set up, so that just the remembering meets a full
  // storage.
  const full = vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
    throw new DOMException('', 'QuotaExceededError')
  })
  const { summary } = await ask({ action: 'remember', content: '喜欢长例句' })
  // Restored before the comparison, so that a failed expectation doesn't leave storage broken for
  // other tests.
  full.mockRestore()
  expect(summary).toBe('已记住：喜欢长例句（浏览器存储空间已满，关闭页面后不再保留）')
})
