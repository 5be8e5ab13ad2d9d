/*
 * Checks what becomes of unsent answers, favourites and settings when a learner signs out on a
 * good, dead or slow line. The tests work the page through small helpers, switch the shared `line`
 * to break or mend the connection, and then ask the backend directly what has arrived. `line`
 * keeps its value from one test to the next, so a test that calls `followLine` has to set it for
 * itself.
 */
import type { Page } from 'playwright'
import { expect, inject, test } from 'vitest'
import { type Account, ask, makeAccount } from '../support/accounts.ts'
import { button, DESKTOP, goTo, notice, startPage } from '../support/page.ts'

const site = startPage()

/** How the backend can be reached. The page itself always comes. On a slow line a request is lost after a while. */
let line: 'good' | 'dead' | 'slow' = 'good'
/**
 * The handler reads `line` anew for each request, so a test can change it without another route. A
 * request that began while the line was slow is aborted after 8 seconds, even if the line is good
 * by then.
 */
const followLine = (page: Page) =>
  page.context().route(`${inject('backendUrl')}/**`, async route => {
    if (line === 'good') return route.continue()
    if (line === 'slow') await new Promise(resolve => setTimeout(resolve, 8000))
    await route.abort()
  })

async function answer(page: Page) {
  await button(page, '新学').click()
  const question = page.locator('[data-study-phase="QUESTION"]')
  const next = button(page, /^(学习本词|下一词)$/)
  await question.or(next).first().waitFor()
  // Cards to be learned may come before the first question, so they are passed one by one until no
  // such button is visible.
  while (await next.isVisible()) {
    await next.click()
    // Sooner it would be a double click.
    await page.waitForTimeout(400)
  }
  await question.locator('[data-study-option]').first().click()
  // Once the question has left the document the page has taken the answer, and the caller may go
  // on to sign out.
  await question.waitFor({ state: 'detached' })
}

async function signIn(page: Page, { email, password }: Account) {
  await button(page, '登录').click()
  await page.getByLabel('邮箱').fill(email)
  await page.getByLabel('密码').fill(password)
  for (const box of await page.getByRole('checkbox').all()) await box.check()
  await page.locator('#authForm [type=submit]').click()
  await notice(page, '登录成功')
}

async function leave(page: Page) {
  await goTo(page, 'me')
  await button(page, '退出登录').click()
}

/** What the backend has of an account: answers, and favourites. */
async function arrived({ email, password, id }: Account) {
  // Signs in with the password for a session of its own, so the count doesn't depend on whether
  // the page's sign-out has ended an earlier one.
  const session = await ask<Account['session']>(null, '/auth/v1/token?grant_type=password', { body: { email, password } })
  const account = { email, password, id, session }
  const answers = await ask<object[]>(account, `/rest/v1/learning_events?user_id=eq.${id}`)
  const { items } = await ask<{ items: object[] }>(account, '/functions/v1/private-library/v1/favorites')
  return [answers.length, items.length]
}

test('who leaves a shared computer has sent everything, or is told what stays, and nothing of it reaches the next', async () => {
  const [ann, bob] = [await makeAccount('user', { displayName: 'Ann' }), await makeAccount('user', { displayName: 'Bob' })]
  const page = await site.open({ ...DESKTOP, account: ann })
  await button(page, '新学').waitFor()
  await followLine(page)
  // From here the answer and the favourite can only wait in the browser. The reload below also
  // proves that they outlive the page that made them.
  line = 'dead'
  await answer(page)
  await button(page, '收藏').click()
  await notice(page, '已加入默认收藏单词本')
  // The room that holds the favourite is closed again.
  await page.reload()
  await leave(page)
  await page.getByText('学习记录和收藏还没有发送').waitFor()
  await button(page, '取消').click()
  await page.getByText('Ann').first().waitFor()
  // The line comes back before anybody has chosen.
  await button(page, '退出登录').click()
  await page.getByText('学习记录和收藏还没有发送').waitFor()
  // Nothing is clicked after this: the open question has to notice the line by itself, send what
  // waits and finish the sign-out.
  line = 'good'
  await notice(page, '已退出登录')
  expect(await arrived(ann)).toEqual([1, 1])

  await signIn(page, ann)
  // This time the learner leaves without waiting, so the second answer stays behind on the
  // computer while somebody else uses it.
  line = 'slow'
  await answer(page)
  await leave(page)
  await page.getByText('正在发送').waitFor()
  await button(page, '现在退出').click()
  await notice(page, '已退出登录')
  line = 'good'
  await signIn(page, bob)
  await answer(page)
  await leave(page)
  await notice(page, '已退出登录')
  // Looks at the stored state as well as the visible page, since a name left there could turn up
  // again later.
  expect(await page.evaluate(() => document.body.innerHTML + localStorage.quillora_state)).not.toContain('Ann')
  // The first learner still has one answer, because the second is unsent, and the other learner's
  // single answer went to their own account. Signing in once more sends it, and the count goes
  // from 1 to 2.
  expect([await arrived(ann), await arrived(bob)]).toEqual([
    [1, 1],
    [1, 0],
  ])
  await signIn(page, ann)
  await leave(page)
  await notice(page, '已退出登录')
  expect(await arrived(ann)).toEqual([2, 1])
})

test('a page that is closed while somebody signs out shows their account to nobody, and the next one sends the rest', async () => {
  const ann = await makeAccount('user', { displayName: 'Ann' })
  const page = await site.open({ ...DESKTOP, account: ann })
  await button(page, '新学').waitFor()
  await followLine(page)
  line = 'slow'
  await answer(page)
  await leave(page)
  await page.getByText('正在发送').waitFor()
  // Mended before the reload, so that the fresh page can send the answer and end the sign-out that
  // the old one had begun.
  line = 'good'
  // An init script runs before the page's own scripts, so the observer is there from the first
  // change. Looking only at the end would miss a name that was shown for a moment.
  await page.addInitScript(() => {
    new MutationObserver(() => document.body?.textContent?.includes('Ann') && notices.push('seen')).observe(document, {
      childList: true,
      subtree: true,
    })
  })
  await page.reload()
  await notice(page, '已退出登录')
  await button(page, '游客模式').waitFor()
  expect(await page.evaluate(() => notices)).not.toContain('seen')
  expect(await arrived(ann)).toEqual([1, 0])
  await page.reload()
  await signIn(page, ann)
})

test('who would lose something by signing out is told so', async () => {
  const page = await site.open({ ...DESKTOP, account: await makeAccount() })
  await button(page, '新学').waitFor()
  await followLine(page)
  line = 'dead'
  // With every `put` failing and the line dead, the changed setting can be neither kept in
  // IndexedDB nor sent, so the page has to warn of a real loss.
  await page.evaluate(() => {
    IDBObjectStore.prototype.put = () => {
      throw new DOMException('full', 'QuotaExceededError')
    }
  })
  await goTo(page, 'me')
  await page.getByRole('radio', { name: '英音' }).click()
  await button(page, '退出登录').click()
  await page.getByText('设置还没有发送：现在退出，它们会丢失').waitFor()
})

test('a page that the browser brings back after its learner has left shows nothing of them', async () => {
  const page = await site.open({ ...DESKTOP, account: await makeAccount('user', { displayName: 'Ann' }) })
  await page.getByText('Ann').first().waitFor()
  // Taking the session away stands for a sign-out elsewhere. `persisted: true` is what the browser
  // reports when it restores a page from its back/forward cache, with the old content still in
  // place.
  await page.evaluate(() => {
    localStorage.removeItem('quillora_supabase_session_v1')
    dispatchEvent(new PageTransitionEvent('pageshow', { persisted: true }))
  })
  await button(page, '登录').waitFor()
  expect(await page.evaluate(() => document.body.innerHTML)).not.toContain('Ann')
})
