import type { Page } from 'playwright'
import { test } from 'vitest'
import { makeAccount } from '../support/accounts.ts'
import { button, DESKTOP, notice, PHONE, startPage } from '../support/page.ts'

const site = startPage({ ahead: true })

/** The camera of somebody, as this page sees it. */
const pictureOf = (page: Page, name: string) => page.locator('.tile.pictured', { hasText: name }).waitFor()
const card = (page: Page) => page.locator('.picture > video:not(.unseen)').waitFor()

async function join(page: Page) {
  await page.locator('[data-route="people"]').click()
  await button(page, '上课').click()
}

test('a class sees its teacher, each other and the card, also after a break, until the teacher goes', async () => {
  const teacher = await makeAccount('teacher', { displayName: '沈老师' })
  const students = await Promise.all(['林晓', '周子涵'].map(displayName => makeAccount('student', { teacher, displayName })))
  const [desk, lin, zhou] = (await Promise.all([
    site.open({ ...DESKTOP, account: teacher }),
    ...students.map(account => site.open({ ...PHONE, account })),
  ])) as [Page, Page, Page]

  await button(desk, '带背').click()
  await desk.getByLabel('单词数量').fill('3')
  await desk.getByText('选择单词').click()
  await button(desk, '视频上课').click()
  for (const name of ['林晓', '周子涵']) await desk.getByLabel(name).check()
  await button(desk, '开始上课（2 人）').click()
  await desk.locator('.class-dialog').waitFor()
  await join(lin)
  await button(desk, '打开摄像头').click()
  await button(lin, '打开摄像头').click()
  await Promise.all([card(lin), pictureOf(lin, '沈老师'), pictureOf(desk, '林晓')])

  // One comes late, the other loses the line for a while.
  await lin.context().setOffline(true)
  await join(zhou)
  await Promise.all([card(zhou), pictureOf(zhou, '沈老师')])
  await lin.context().setOffline(false)
  await notice(lin, '已重新连接')
  await Promise.all([card(lin), pictureOf(zhou, '林晓')])

  // A page that is closed has only half a second to say so; one that is left takes the time it needs.
  await desk.goto('about:blank')
  await Promise.all([lin, zhou].map(page => page.locator('.class-dialog').waitFor({ state: 'detached' })))
})
