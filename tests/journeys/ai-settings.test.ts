/*
 * Tests the two places where an AI provider is set up: the administrator's list of relays for
 * everybody, and a user's own provider kept on the device. Both point at a provider that runs with
 * the test backend, whose answers depend on the key and the model. Each test walks from refused
 * input to a working connection, reloads to see what was kept, and finally takes the key away.
 * Requests for the user's right are held or cut off on the way, to fix the order of answers.
 */
import axe from 'axe-core'
import type { Page } from 'playwright'
import { expect, inject, test } from 'vitest'
import { ask, makeAccount } from '../support/accounts.ts'
import { button, DESKTOP, notice, PHONE, startPage } from '../support/page.ts'

const site = startPage()

/**
 * The provider accepts this key and refuses wrong, used below. After a reload the page shows its
 * last four characters, tion, and must not hold the whole.
 */
const KEY = 'quillora-demonstration'
const provider = () => `${inject('backendUrl')}/ai-provider/v1`
/**
 * Judges the screen as it stands, in its present theme and size. The script is put in anew each
 * time, since a reload drops it.
 */
const faults = async (page: Page) => {
  await page.evaluate(axe.source)
  const found = await page.evaluate(async () => (await (window as unknown as { axe: typeof axe }).axe.run(document)).violations)
  return found.map(({ id, nodes }) => `${id} ${nodes[0].html}`)
}

async function open(page: Page, row: string) {
  await button(page, '我的').click()
  await button(page, row).click()
}

test('an administrator adds, prices, tests and orders relays, and sees what they cost', async () => {
  const page = await site.open({ ...DESKTOP, account: await makeAccount('admin') })
  await open(page, '后台 AI 配置')
  // The locator is resolved at each use, so it follows the relay when the list is drawn again or
  // put in another order.
  const relay = page.locator('[data-ai-provider-form]:has([name="displayName"][value="备用"])')
  const field = (name: string) => relay.locator(`[name="${name}"]`)
  const save = relay.getByRole('button', { name: '保存' })

  const total = page.locator('[data-ai-money-form]')
  // Others ask at the same time.
  await total.locator('input').fill('50000.5')
  await total.getByRole('button').click()
  await notice(page, '预算已保存')

  await button(page, '添加中转').click()
  expect(await page.evaluate(() => (document.activeElement as HTMLInputElement).name)).toBe('displayName')
  // The name attribute finds the form again, whatever is typed.
  await page
    .locator('[data-ai-provider-form]')
    .last()
    .locator('[name="displayName"]')
    .evaluate(name => name.setAttribute('value', '备用'))
  // The address ends in a slash, which must not spoil the paths made from it.
  const values = { model: 'demonstration', baseUrl: `${provider()}/`, monthlyLimit: '1000', inputPrice: '2000', outputPrice: '8000' }
  // A new relay is the last one, behind those of other tests; this one is the second.
  for (const [name, value] of Object.entries({ priority: '2', ...values })) await field(name).fill(value)
  await field('enabled').check()
  // The relay is enabled but has no key yet, so saving is refused.
  await save.click()
  await notice(page, '启用接口前请填写 API 密钥')
  await field('apiKey').fill(KEY)
  // One more than the input price of 2000, the smallest whole number that is refused.
  await field('cachedInputPrice').fill('2001')
  await save.click()
  await notice(page, '保存失败：缓存输入单价不能高于输入单价')
  await field('cachedInputPrice').fill('500')
  await save.click()
  await notice(page, '已保存')
  await relay.getByRole('button', { name: '测试' }).click()
  await notice(page, '备用 demonstration 连接正常')

  // The provider's failure in our words, as soon as the relay asks another model.
  await field('model').fill('broke')
  // The model has to be saved before the test button is pressed, as the button is to try the new
  // one.
  await save.click()
  await notice(page, '已保存')
  await relay.getByRole('button', { name: '测试' }).click()
  await notice(page, '备用：AI 服务余额不足，请联系管理员')

  // A relay that goes to its place takes along what is typed.
  await field('apiKey').fill('half-typed')
  // Stands for whatever relay is first at the time. It is another one now; after the change of
  // order it is this test's.
  const first = page.locator('[data-ai-provider-form]').first()
  // With 9 the relay in front goes behind this one, which has 2. The click into another field
  // leaves the first and lets the change take effect.
  await first.locator('[name="priority"]').fill('9')
  await first.locator('[name="model"]').click()
  expect(await first.locator('[name="displayName"]').inputValue()).toBe('备用')
  expect(await field('apiKey').inputValue()).toBe('half-typed')

  await page.reload()
  await open(page, '后台 AI 配置')
  await relay.waitFor()
  // The successful test above has to show up as a cost.
  expect(Number(await relay.locator('.used b').textContent())).toBeGreaterThan(0)
  expect(await relay.innerHTML()).not.toContain(KEY)
  expect(await faults(page)).toEqual([])
  // Disabled along with its key: an enabled relay without one is refused, as seen above.
  await field('enabled').uncheck()
  await field('clearKey').check()
  await save.click()
  await notice(page, '已保存')
  expect(await relay.getByRole('button', { name: '测试' }).isDisabled()).toBe(true)
})

// The right is a row in the database. It is given before the page opens and deleted at the end,
// and the page has to notice that by itself when it next asks.
test('who has the right connects a provider of their own, until it is taken away', async () => {
  const account = await makeAccount('student')
  const right = `/rest/v1/user_custom_ai_access?user_id=eq.${account.id}`
  await ask('service', '/rest/v1/user_custom_ai_access', { body: { user_id: account.id } })
  const page = await site.open({ ...PHONE, account })
  await open(page, '本机 AI 接口')
  const field = (name: string) => page.locator(`#localAiProviderForm [name="${name}"]`)
  await page.getByText('官方默认').waitFor()
  // The official route is chosen at first, and there is nothing on the device to test.
  expect(await button(page, '测试本机接口').isDisabled()).toBe(true)
  await field('route').selectOption('custom')
  await field('apiFormat').selectOption('anthropic_messages')
  await field('baseUrl').fill('http://ai.example/v1')
  await field('model').fill('demonstration')
  await button(page, '测试本机接口').click()
  await notice(page, '配置无效：接口地址必须使用 HTTPS，且不能包含账号、查询参数或锚点')
  await field('baseUrl').fill(provider())
  await button(page, '保存使用方式').click()
  await notice(page, '保存失败：启用本机自定义接口前请填写 API 密钥')
  await field('apiKey').fill('wrong')
  await button(page, '测试本机接口').click()
  await notice(page, '连接失败：Incorrect API key provided')
  await field('apiKey').fill(KEY)
  await button(page, '测试本机接口').click()
  await notice(page, '中转 1 demonstration 连接正常')
  // What is typed after saving stays, however late the right is confirmed.
  let confirm = () => {}
  const held = new Promise<void>(resolve => {
    confirm = resolve
  })
  // Holds the confirmation back. Saving must report success without it, and the late answer must
  // not draw the form again over what was typed meanwhile.
  await page.route('**/rpc/get_local_ai_access', async route => {
    await held
    await route.continue()
  })
  await button(page, '保存使用方式').click()
  await notice(page, '本机 AI 配置已保存')
  await field('model').fill('another')
  // Begun before the answer is let go, or it might pass unseen.
  const answer = page.waitForResponse('**/rpc/get_local_ai_access')
  confirm()
  await answer
  await button(page, '保存使用方式').waitFor()
  expect(await field('model').inputValue()).toBe('another')
  await page.unroute('**/rpc/get_local_ai_access')
  await page.reload()
  await open(page, '本机 AI 接口')
  await page.getByText('本机已保存 · 尾号 tion').waitFor()
  expect(await faults(page)).toEqual([])
  expect(await page.evaluate(() => JSON.stringify(localStorage))).not.toContain(KEY)

  // The start asks for the right as well. Its question has to get through.
  await page.waitForFunction(() => performance.getEntriesByName('sync_end').length > 0)
  // A test that didn't get through takes nothing away.
  await page.route('**/rpc/get_local_ai_access', route => route.abort())
  await button(page, '测试本机接口').click()
  await notice(page, '连接失败：网络连接失败，请检查网络后重试')
  await page.unroute('**/rpc/get_local_ai_access')
  // Works again without entering the key: the failed question has removed neither the key nor the
  // right.
  await button(page, '测试本机接口').click()
  await notice(page, '中转 1 demonstration 连接正常')

  await field('route').selectOption('official')
  await field('clearKey').check()
  // Listening starts before the click for the same reason as above.
  const confirmed = page.waitForResponse('**/rpc/get_local_ai_access')
  await button(page, '保存使用方式').click()
  await notice(page, '本机 API 密钥已删除')
  await page.getByText('官方默认').waitFor()
  // Saving has asked for the right once more. The answer comes before that is taken away.
  await (await confirmed).finished()

  await ask('service', right, { method: 'DELETE' })
  // Saving asks for the right, learns that it is gone, and leads back to the settings, where the
  // row has vanished.
  await button(page, '保存使用方式').click()
  await page.getByText('界面与设备').waitFor()
  expect(await button(page, '本机 AI 接口').count()).toBe(0)
})
