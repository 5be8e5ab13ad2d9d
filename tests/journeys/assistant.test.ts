/*
 * Checks what becomes of text in the assistant and the story form when the page changes underneath
 * it: during a running task, over a reload, and when another account signs in. Each test opens its
 * own page with a new account and reaches the instruction field through `openAssistant`.
 */
import type { Page } from 'playwright'
import { expect, test } from 'vitest'
import { makeAccount } from '../support/accounts.ts'
import { DESKTOP, PHONE, startPage } from '../support/page.ts'

const site = startPage()

/**
 * Needs the home page to be open. The locator it returns is resolved anew at each use, so it also
 * serves after a reload or a new sign-in.
 */
async function openAssistant(page: Page) {
  await page.getByRole('button', { name: /^AI助手/ }).click()
  const field = page.getByLabel('指令', { exact: true })
  await field.waitFor()
  return field
}
/**
 * Matches only while the button is enabled, so a click or key press waits for that.
 */
const send = (page: Page) => page.getByRole('button', { name: '发送', exact: true, disabled: false })

test('a word that an input method is putting together survives every step of a task', async () => {
  const page = await site.open({ ...DESKTOP, account: await makeAccount() })
  const field = await openAssistant(page)
  const create = (name: string) => `/manage_favorite_wordbook {"action": "create", "name": "${name}"}`
  await field.fill(['创建收藏词本', create('旅行'), create('美食'), create('音乐')].join('\n'))
  await send(page).press('Enter')

  // Playwright's keyboard has no compositions, so they are sent through the DevTools protocol,
  // which ties this test to Chromium.
  const keyboard = await page.context().newCDPSession(page)
  const compose = (text: string) =>
    keyboard.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length })
  // The composition starts after the task was sent, grows once three operations are listed and is
  // committed after the end. A field replaced in between would lose it.
  await compose('ni')
  await page.getByText('操作记录 · 3').waitFor()
  await compose('ni h')
  await page.getByRole('status').getByText('已完成').waitFor()
  // Takes the place of the composition, so nothing of `ni h` may remain.
  await keyboard.send('Input.insertText', { text: '你好' })
  expect(await field.inputValue()).toBe('你好')
})

test('an instruction and words for a story that were only typed are there after a reload', async () => {
  const page = await site.open({ ...PHONE, account: await makeAccount() })
  const field = await openAssistant(page)
  await field.fill('把这篇作文')
  await page.reload()
  expect(await (await openAssistant(page)).inputValue()).toBe('把这篇作文')
  await page.getByRole('button', { name: '返回' }).click()
  const openStory = () => page.getByRole('button', { name: /^AI编故事/ }).click()
  await openStory()
  const words = page.getByLabel('目标单词或词组')
  await words.fill('calm, storm')
  await page.reload()
  // The reload may end on the form or on the home page. One of them must be there before
  // `isVisible`, which does not wait.
  await words
    .or(page.getByRole('button', { name: /^AI编故事/ }))
    .first()
    .waitFor()
  if (!(await words.isVisible())) await openStory()
  expect(await words.inputValue()).toBe('calm, storm')
})

test('who signs out in the middle of a reply leaves nothing to the next account', async () => {
  const [ann, bob] = [await makeAccount(), await makeAccount()]
  const page = await site.open({ ...PHONE, account: ann })
  const field = await openAssistant(page)
  await field.fill('我的秘密')
  await send(page).click()
  await page.getByText('演示回答').waitFor()
  // Leaves a draft beside the sent message, so both kinds of text could be carried over.
  await field.fill('写了一半')
  await page.getByRole('button', { name: '返回' }).click()
  await page.getByRole('button', { name: '我的', exact: true }).click()
  await page.getByRole('button', { name: '退出登录' }).click()

  await page.getByRole('button', { name: '登录', exact: true }).click()
  await page.getByLabel('邮箱').fill(bob.email)
  await page.getByLabel('密码', { exact: true }).fill(bob.password)
  for (const box of await page.getByRole('checkbox').all()) await box.check()
  await page.getByRole('button', { name: '登录', exact: true }).last().click()
  await openAssistant(page)
  await page.getByRole('button', { name: '记录' }).click()
  // Shows that the history has loaded before the two immediate checks below.
  await page.getByText('暂无记录').waitFor()
  expect(await page.locator('.assistant .messages').textContent()).toBe('')
  expect(await field.inputValue()).toBe('')
})
