import type { Page } from 'playwright'
import { type Device, open, type Person, query } from './school.ts'

export const button = (page: Page, name: string | RegExp) => page.getByRole('button', { name, exact: true })
export const told = (page: Page, text: string) => page.locator('#toast', { hasText: text }).waitFor()
/** Opens a tab of the navigation, from wherever the page is. */
export async function tab(page: Page, name: string) {
  const label = page.locator('#bottomNav').getByText(name, { exact: true })
  for (let steps = 0; steps < 100 && !(await label.isVisible()); steps++) {
    await page.evaluate(() => {
      const back = [...document.querySelectorAll<HTMLElement>('[data-action="navigate-back"]')].find(button => button.checkVisibility())
      // The phone's application has a button of its own for it.
      if (back) back.click()
      else (window as { phone?: { back(): unknown } }).phone?.back()
    })
    await page.waitForTimeout(100)
  }
  await label.click()
}

async function fillIn(page: Page, { name, email, password }: Person, isNew: boolean) {
  await button(page, isNew ? '创建账号' : /^登录/).click()
  if (isNew) await page.getByLabel('昵称', { exact: true }).fill(name)
  await page.getByLabel('邮箱', { exact: true }).fill(email)
  await page.getByLabel('密码', { exact: true }).fill(password)
  for (const box of await page.getByRole('checkbox').all()) await box.check()
  await page.locator('#authForm [type=submit]').click()
  await page.locator('.home .book').waitFor()
}

export const signIn = async (device: Device, person: Person) => fillIn(await open(device), person, false)

/** Makes an account on the device and gives its id. */
export async function register(device: Device, person: Person): Promise<string> {
  await fillIn(await open(device), person, true)
  const [{ id }] = await query<{ id: string }>('select id from public.profiles where email = $1', person.email)
  return id
}

/** The administrator gives somebody a role. */
export async function appoint(page: Page, name: string, role: string) {
  await tab(page, '管理')
  await page.locator('.roster .row', { hasText: name }).click()
  await page.getByRole('radio', { name: role, exact: true }).click()
  await told(page, `账号角色已改为${role}`)
}

/** Opens what tells of the own role, once the page knows it: students and teachers have a page of their own. */
const identity = async (page: Page) => {
  await page.locator('#bottomNav [data-route="people"]').waitFor()
  await tab(page, '我的')
  await page.locator('[data-account-action="identity"]').click()
}

export async function invite(page: Page, students: readonly Person[]) {
  await identity(page)
  for (const { email } of students) {
    await page.getByLabel('学生邮箱').fill(email)
    await button(page, '邀请').click()
    await page.waitForFunction(() => document.querySelector<HTMLInputElement>('[data-account-form="invite"] input')?.value === '')
  }
  await page.keyboard.press('Escape')
}

export async function acceptInvitation(page: Page) {
  await identity(page)
  await button(page, '同意').click()
  await page.getByText('已建立师生关系').waitFor()
  await page.keyboard.press('Escape')
  await tab(page, '首页')
}
