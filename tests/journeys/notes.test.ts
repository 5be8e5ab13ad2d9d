/*
 * Follows texts that a learner writes on a word card to where others can change or answer them: a
 * note that meets one from another device, and a report that an administrator resolves. Both tests
 * begin with openCard, which gives the page together with the word on it, because the word depends
 * on what the study run offers. The other side is played by a direct request in the first test and
 * by a second page in the second. Network cuts and silent routes are set and lifted in between, so
 * the order of the steps is part of what is tested.
 */
import { expect, test } from 'vitest'
import { type Account, ask, makeAccount } from '../support/accounts.ts'
import { button, DESKTOP, goTo, notice, PHONE, startPage } from '../support/page.ts'

const site = startPage({ ahead: true })

/** A new learner who looks at the card of a word. */
async function openCard(account: Account) {
  const page = await site.open({ ...PHONE, account })
  await button(page, '新学').click()
  await page.locator('[data-study-option]').first().click()
  // The first option may be right or wrong, and the next button differs. After the detour through
  // the word, both ways end at the same card.
  await button(page, '学习本词').or(button(page, '下一词')).waitFor()
  if (await button(page, '学习本词').isVisible()) await button(page, '学习本词').click()
  await button(page, '下一词').waitFor()
  return { page, word: (await page.locator('[data-current-word]').textContent()) ?? '' }
}

test('a note is written without a network, and the learner chooses between it and that of another device', async () => {
  const account = await makeAccount()
  const { page, word } = await openCard(account)
  // The network goes before the note is written, so that saving can reach nothing but the device.
  await page.context().setOffline(true)
  await page.getByRole('tab', { name: '笔记' }).click()
  const note = page.getByLabel('笔记，最多1000字')
  await note.fill('我写的用法')
  await button(page, '保存').click()
  const status = page.locator('.note-editor').getByRole('status')
  await expect.poll(() => status.textContent()).toBe('已保存在本机，等待同步')
  // No base version means that this device knew of no earlier note. The first device doesn't
  // either, so the two texts meet as rivals.
  const body = { content_type: 'word', target_key: word.toLowerCase(), display_text: word, text: '另一台设备写的', base_version: null }
  // Sent from the test's own process, which the page's offline state doesn't touch. It has to be
  // stored before the page comes back, otherwise the page would sync its own note first and there
  // would be nothing to choose.
  await ask(account, '/functions/v1/private-library/v1/notes/item', { method: 'PUT', body: { ...body, operation_id: crypto.randomUUID() } })

  await page.context().setOffline(false)
  await page.getByText('另一台设备写的').waitFor()
  expect(await note.inputValue()).toBe('我写的用法')
  // Until the learner has chosen, the own text stays in the field but can't be saved over the
  // other one.
  expect(await button(page, '保存').isDisabled()).toBe(true)
  await button(page, '使用云端内容').click()
  await expect.poll(() => status.textContent()).toBe('已保存')
  expect(await note.inputValue()).toBe('另一台设备写的')

  await page.reload()
  // The device has what was saved, also while the service keeps silent.
  await page.route('**/v1/notes?*', () => {})
  await button(page, '我的').click()
  await button(page, '我的笔记').click()
  const found = page.locator('.notes').getByText('另一台设备写的')
  await found.waitFor()
  // This was the text that lost. Searching for it must empty the list, which shows that the device
  // replaced its own copy too.
  await page.getByLabel('搜索笔记').fill('我写的')
  await button(page, '搜索').click()
  await found.waitFor({ state: 'detached' })
  await page.getByLabel('搜索笔记').fill('另一台')
  await button(page, '搜索').click()
  await found.waitFor()
  // From here on the service answers again, so the next search is the first one that can use its
  // list.
  await page.unroute('**/v1/notes?*')
  await button(page, '搜索').click()
  await page.locator('.notes').getByText(word, { exact: true }).click()
  await expect.poll(() => page.getByLabel('笔记内容').inputValue()).toBe('另一台设备写的')
  // The choice was made once and must not be offered again.
  expect(await page.getByText('使用云端内容').count()).toBe(0)
  // Saving an empty text is how a note is taken away: afterwards the list finds none.
  await page.getByLabel('笔记内容').fill('')
  await button(page, '保存笔记').click()
  await button(page, '返回上一级').click()
  await page.getByText('没有找到笔记').waitFor()
  await page.context().close()
})

test('a report opens at once; an administrator compares and answers, and the learner reads the answer', async () => {
  const { page, word } = await openCard(await makeAccount())
  // What is still to be read never comes.
  await page.route('**/rest/v1/**', () => {})
  await button(page, '学习设置').click()
  await page.getByRole('button', { name: '纠错反馈' }).click()
  // Sent without a type on purpose; the form has to refuse and stay open, so that the fields can
  // be filled below.
  await button(page, '提交反馈').click()
  await notice(page, '请选择反馈类型')
  await page.getByLabel('反馈类型').selectOption('选项意思过于相似')
  // The tags are part of the text. The administrator must see them as letters, which the search
  // for the whole string further down proves.
  await page.getByLabel('问题描述').fill('<b>两个</b>都说得通')
  // The wait begins before the click, since an answer that came earlier would be missed. It is
  // awaited before the administrator looks, so the report is surely stored by then.
  const sent = page.waitForResponse(answer => answer.url().endsWith('/v1/feedback') && answer.request().method() === 'POST')
  await button(page, '提交反馈').click()
  await notice(page, '反馈已提交，感谢你帮助完善词库')
  await sent
  await page.unroute('**/rest/v1/**')

  const admin = await site.open({ ...DESKTOP, account: await makeAccount('admin') })
  await button(admin, '我的').waitFor()
  await goTo(admin, 'word-corrections')
  await admin.getByLabel('搜索单词').fill(word)
  await button(admin, '应用筛选').click()
  await admin.locator('[data-correction-group]').first().click()
  await admin.getByText('<b>两个</b>都说得通').waitFor()
  // The question as it was reported and as it is now. Nothing has changed it in between, so the
  // first field of both has to read the same.
  const [then, now] = [admin.locator('.compare dl').first(), admin.locator('.compare .now dl')]
  await now.waitFor()
  expect(await then.textContent()).toContain('（正确项）')
  expect(await now.locator('dd').first().textContent()).toBe(await then.locator('dd').first().textContent())
  await admin.getByLabel('管理员备注').fill('谢谢，换掉了一个选项')
  await admin.locator('[data-correction-action="resolved"]').click()
  // A resolved report leaves the list under the present filter, and this was the one that matched
  // the word.
  await admin.getByText('没有符合条件的反馈').waitFor()
  await admin.context().close()

  await button(page, '返回上一级').click()
  await button(page, '我的').click()
  await page.getByRole('button', { name: '我的反馈' }).click()
  await page.getByText('谢谢，换掉了一个选项').waitFor()
  await page.context().close()
})
