/*
 * Drives the site in a browser through the life of an account: registration, changes to the
 * profile, a teacher's invitation, signing out and in, deletion, links from mails and a full
 * storage. The helpers find controls by their names, fillAuth sends the sheet for registering or
 * signing in, and faults measures a screen. What the page says is compared with what the backend
 * holds, read through ask, and with what stays in the browser's storage. Steps within a test build
 * on one another: an address or a password changed early is the one that later steps need.
 */
import axe from 'axe-core'
import type { Page } from 'playwright'
import { expect, test } from 'vitest'
import { GLOBAL_FONT_LEVELS } from '../../src/core/settings/choices.ts'
import { APP_THEMES } from '../../src/core/settings/themes.ts'
import { ask, makeAccount } from '../support/accounts.ts'
import { button, DESKTOP, notice, PHONE, settled, startPage } from '../support/page.ts'

const site = startPage()

/** Also one whose label holds the reason why it was refused. */
const field = (page: Page, name: string) => page.getByLabel(name, { exact: true }).or(page.getByRole('textbox', { name, exact: true }))
/**
 * A name given as a string matches any part of the dialog's name, so a title with more words
 * around it is found too.
 */
const sheet = (page: Page, name: string) => page.getByRole('dialog', { name })
const close = (page: Page) => page.keyboard.press('Escape')
/**
 * The button for guests stands for being signed out. Waiting for it fails the test if the page
 * never gets there.
 */
const gate = (page: Page) => button(page, '游客模式').waitFor()

/**
 * The order matters to faults: the first theme gets the full set of rules.
 */
const themes = Object.keys(APP_THEMES)
const scales = Object.values(GLOBAL_FONT_LEVELS).map(({ scale }) => String(scale))

/** What is wrong with a screen for anybody: in any theme, and in any text size on a phone and a desktop. */
async function faults(page: Page): Promise<string[]> {
  // A button that comes to lie under the pointer changes its colour while it is looked at.
  await page.mouse.move(0, 0)
  // The script lives in the loaded document. A reload drops it, so its presence is asked for
  // before it is put in again.
  if (!(await page.evaluate(() => 'axe' in window))) await page.evaluate(axe.source)
  // This function runs in the page and can't see variables of the test, so the themes are handed
  // over as an argument.
  const found = await page.evaluate(async all => {
    const { dataset } = document.documentElement
    const chosen = dataset.theme
    const problems: string[] = []
    for (const theme of all) {
      dataset.theme = theme
      // The end of one animation may start another, so the list is read again until it is empty. A
      // cancelled animation rejects its promise, which counts as finished here. One without an end
      // would keep the loop waiting.
      for (let moving = document.getAnimations(); moving.length > 0; moving = document.getAnimations()) {
        await Promise.all(moving.map(animation => animation.finished.catch(() => {})))
      }
      // After the first theme just the contrast is judged again, since a theme is a matter of
      // colours; the full rules for every theme would repeat the same findings.
      const rules = theme === all[0] ? {} : { runOnly: ['color-contrast'] }
      const { violations } = await (window as unknown as { axe: typeof axe }).axe.run(document, rules)
      // One line for each broken rule, with the first element that breaks it. Others may be behind
      // it and show up once that one is mended.
      for (const { id, nodes } of violations) problems.push(`${theme} ${id} ${nodes[0].html}`)
    }
    dataset.theme = chosen
    return problems
  }, themes)
  // The phone comes last, so the page is left in that size. The callers here have opened theirs
  // with PHONE and go on as before.
  for (const { viewport } of [DESKTOP, PHONE]) {
    await page.setViewportSize(viewport)
    for (const scale of scales) {
      const wide = await page.evaluate(size => {
        const { style } = document.documentElement
        const chosen = style.getPropertyValue('--app-text-scale')
        style.setProperty('--app-text-scale', size)
        const boxes = [document.documentElement, ...document.querySelectorAll('.sheet, .document')]
        // Content that is wider than its box makes scrollWidth exceed clientWidth. A box without a
        // class is told by its tag, such as html.
        const wider = boxes.filter(box => box.scrollWidth > box.clientWidth).map(box => box.className || box.localName)
        // Without an inline value before, chosen is an empty string, and setting that removes the
        // property again.
        style.setProperty('--app-text-scale', chosen)
        return wider
      }, scale)
      if (wide.length > 0) found.push(`${viewport.width} px, text ${scale}: ${wide} is too wide`)
    }
  }
  return found
}

/**
 * With a name it registers, without one it signs in. The sheet must be closed when it is called,
 * as it begins with the button that opens it.
 */
async function fillAuth(page: Page, { email, password, name }: { email: string; password: string; name?: string }) {
  await button(page, name ? '创建账号' : '登录').click()
  if (name) await field(page, '昵称').fill(name)
  await field(page, '邮箱').fill(email)
  await field(page, '密码').fill(password)
  for (const box of await page.getByRole('checkbox').all()) await box.check()
  // Found by its type, because its words differ between registering and signing in.
  await page.locator('#authForm [type=submit]').click()
}

// One person all the way. The password goes from first-password to second-password and the address
// gets new- in front; the teacher made for the taken address also sends the invitation. Faults of
// screens and uncaught errors are gathered on the way and judged at the end, so one run tells of
// all of them.
test('an account from its first day to its last', async () => {
  const page = await site.open(PHONE)
  const errors: string[] = []
  page.on('pageerror', error => errors.push(error.message))
  const screens: Record<string, string[]> = {}
  // Measures a screen once it has come to rest. The name is the key of the result, so a name used
  // twice would overwrite the earlier findings.
  const look = async (screen: string) => {
    await settled(page)
    screens[screen] = await faults(page)
  }

  // What there is to read, before anything can be sent.
  await gate(page)
  await look('gate')
  await button(page, '创建账号').click()
  await look('register')
  // The Tab key stays in the sheet: before its first control comes its last.
  for (let i = 0; i < 2; i++) await page.keyboard.press('Shift+Tab')
  // 注册 is still disabled, as checked below, so the last stop is the link to a document.
  expect(await page.evaluate(() => document.activeElement?.textContent)).toBe('《境外处理说明》')
  await page.keyboard.press('Tab')
  expect(await page.evaluate(() => document.activeElement?.ariaLabel)).toBe('关闭')
  // The numbers are the sections of each text, counted by their headings of level 3; a section
  // added to a text has to be added here. Escape closes the text and leaves the registration under
  // it, or the next button wouldn't be found.
  for (const [text, sections] of Object.entries({ 用户协议: 8, 隐私政策: 10, 境外处理说明: 2 })) {
    await button(page, `《${text}》`).click()
    expect(await sheet(page, text).getByRole('heading', { level: 3 }).count()).toBe(sections)
    if (text === '隐私政策') await look(text)
    await close(page)
  }
  expect(await button(page, '注册').isDisabled()).toBe(true)
  // One tick isn't enough: the button stays disabled until the other consent is given as well.
  await page.getByRole('checkbox').first().check()
  expect(await button(page, '注册').isDisabled()).toBe(true)
  await close(page)

  // A random address lets the test run again on a backend that still holds earlier accounts.
  const email = `${crypto.randomUUID()}@example.com`
  // The name has to appear letter by letter. Taken for markup it would read 小林& and the heading
  // looked for below would not be found.
  const name = '<b>小林</b>&amp;'
  await fillAuth(page, { email, password: 'first-password', name })
  await notice(page, '登录成功')
  // Taking the first row apart throws if there is no profile, so this also proves that registering
  // made one.
  const [{ id }] = await ask<{ id: string }[]>('service', `/rest/v1/profiles?email=eq.${email}`)
  expect(await ask('service', `/rest/v1/legal_acceptances?user_id=eq.${id}`)).toMatchObject([{ cross_border_consent: true }])
  await page.locator('h1', { hasText: name }).waitFor()

  // The own page: name, picture, address, password; refusals in words.
  await button(page, '我的').click()
  await look('me')
  await page.locator('.person').click()
  await look('profile')
  await page.locator('[data-action=edit-display-name]').click()
  await look('nickname')
  // Two blanks count as an empty name.
  await field(page, '昵称').fill('  ')
  await button(page, '保存昵称').click()
  await notice(page, '昵称修改失败：昵称不能为空')
  await field(page, '昵称').fill('林晓')
  await page.keyboard.press('Enter')
  await notice(page, '昵称已更新')

  // This account serves twice: its address is one that is taken, and later it is the teacher who
  // invites.
  const other = await makeAccount('teacher', { displayName: '周老师' })
  await page.locator('[data-action=edit-email]').click()
  await look('address')
  await field(page, '新邮箱').fill(other.email)
  await button(page, '发送验证邮件').click()
  await notice(page, '邮箱修改失败：这个邮箱已被使用')
  // From here on the account is reached under this address, both by the teacher and when signing
  // in.
  await field(page, '新邮箱').fill(`new-${email}`)
  await button(page, '发送验证邮件').click()
  await notice(page, '邮箱已更新')

  await field(page, '新密码').fill('first-password')
  await button(page, '保存新密码').click()
  await notice(page, '密码修改失败：新密码不能与当前密码相同')
  await field(page, '新密码').fill('second-password')
  await button(page, '保存新密码').click()
  await notice(page, '密码已更新')

  const picture = (mimeType: string, buffer: Buffer) => page.locator('#avatarInput').setInputFiles({ name: 'me', mimeType, buffer })
  // Refused for its type, which is given here beside the content; the file name has no ending to
  // go by.
  await picture('image/gif', Buffer.from('GIF89a'))
  await notice(page, '头像上传失败：仅支持 JPG、PNG 或 WebP 图片')
  // Typed before the upload, to see that a new picture doesn't wipe out a field in use when the
  // page shows it.
  await field(page, '新密码').fill('half-typed')
  await picture('image/png', await page.screenshot())
  await notice(page, '头像已更新')
  // The natural width is 0 until the picture has loaded, so it is polled rather than read once.
  const shown = () => page.locator('.avatar img').evaluate((image: HTMLImageElement) => image.naturalWidth)
  await expect.poll(shown).toBeGreaterThan(300)
  expect(await field(page, '新密码').inputValue()).toBe('half-typed')

  // A teacher's invitation.
  await ask('service', `/rest/v1/profiles?id=eq.${id}`, { method: 'PATCH', body: { role: 'student' } })
  const teacher = await site.open({ ...DESKTOP, account: other })
  const identity = async (person: Page) => {
    await button(person, '我的').click()
    await person.getByRole('button', { name: '查看身份' }).click()
  }
  await identity(teacher)
  await field(teacher, '学生邮箱').fill(`new-${email}`)
  await button(teacher, '邀请').click()
  await teacher.getByText('如该邮箱可接收邀请').waitFor()
  await page.reload()
  await page.getByText('林晓').first().waitFor()
  // The role was changed in the database, past the page. The name alone doesn't prove that the
  // page has learned of it; the stored state does.
  await expect.poll(() => page.evaluate(() => localStorage.quillora_state)).toContain('"role":"student"')
  await identity(page)
  await page.getByText('周老师').waitFor()
  await look('invitation')
  await button(page, '同意').click()
  await page.getByText('已建立师生关系').waitFor()
  // The teacher's sheet was opened before the student agreed. It is closed and opened again to
  // show the new bond.
  await close(teacher)
  await identity(teacher)
  await teacher.getByText('林晓').waitFor()
  // Has to stand before the click: Playwright dismisses a question that nobody listens for, and
  // the bond would remain.
  page.once('dialog', question => question.accept())
  await button(page, '解除关系').click()
  await page.getByText('师生关系已解除').waitFor()
  await close(page)

  // Signed out here, signed out in every tab.
  const tab = await page.context().newPage()
  // A page of the same context shares the storage, so this tab starts signed in.
  await tab.goto(site.url)
  await tab.getByText('林晓').first().waitFor()
  await button(page, '退出登录').click()
  await notice(page, '已退出登录')
  for (const left of [page, tab]) {
    await gate(left)
    // Looks through the markup and not just the visible text: the name may not stay in a hidden
    // part either.
    expect(await left.locator('body').innerHTML()).not.toContain('林晓')
  }

  await page.bringToFront()
  // The password is the right one for this address, yet registering must refuse it and not sign
  // in.
  await fillAuth(page, { email: other.email, password: other.password, name: '林晓' })
  await notice(page, '这个邮箱已经注册')
  await close(page)
  // The new address with the old password, which no longer holds.
  await fillAuth(page, { email: `new-${email}`, password: 'first-password' })
  await notice(page, '邮箱或密码不正确')
  // The notice goes, the reason stays until the field is changed.
  await page.locator('#toast:empty').waitFor({ state: 'attached' })
  const refused = page.locator('[name="password"][aria-invalid="true"] + .failed')
  expect(await refused.textContent()).toBe('邮箱或密码不正确')
  await page.locator('[name="password"]').fill('second-password')
  // Read once, without waiting: the reason has to be gone as soon as the field has changed.
  expect(await refused.count()).toBe(0)
  // The button that opens the sheet has the same name; the one inside comes last.
  await button(page, '登录').last().click()
  await notice(page, '登录成功')
  await button(page, '我的').click()
  // The picture has to come back after signing out and in.
  await expect.poll(shown).toBeGreaterThan(300)

  // The end.
  await tab.reload()
  await tab.getByText('林晓').first().waitFor()
  await page.bringToFront()
  await button(page, '账号与安全').click()
  await look('security')
  await button(page, '注销账号').click()
  await look('deletion')
  await field(page, '登录密码').fill('first-password')
  await page.getByRole('checkbox').check()
  await button(page, '注销账号').click()
  await page.getByText('当前密码不正确').waitFor()
  // The tick outlasts the refusal, so just the password is entered again.
  await field(page, '登录密码').fill('second-password')
  await button(page, '注销账号').click()
  await notice(page, '账号已注销')
  await gate(page)
  await gate(tab)
  expect(await ask('service', `/rest/v1/profiles?id=eq.${id}`)).toEqual([])
  // Both storages as one string, in which the account's id can be looked for under any key.
  const kept = (left: Page) => left.evaluate(() => JSON.stringify([{ ...localStorage }, { ...sessionStorage }]))
  // The browser tells a tab a little later what another one has stored.
  for (const left of [page, tab]) await expect.poll(() => kept(left)).not.toContain(id)

  expect(errors).toEqual([])
  // Turns the findings into one list, so a failure names the screen: { gate: [], me: ['x'] }
  // becomes ['me: x'].
  expect(Object.entries(screens).flatMap(([screen, found]) => found.map(fault => `${screen}: ${fault}`))).toEqual([])
})

// Requests about the user are held back while the account changes under them. Ann's renaming is
// overtaken by Bob signing in, then Bob's by the end of his session. Neither profile may end up as
// Anna, and nothing of the one who left may remain.
test('an account that ends while something is under way leaves nothing behind', async () => {
  const [ann, bob] = [await makeAccount('user', { displayName: 'Ann' }), await makeAccount('user', { displayName: 'Bob' })]
  const page = await site.open({ ...DESKTOP, account: ann })
  // Each question gives a list with one row, so the result is a list of two lists, Ann's first.
  const names = async () =>
    Promise.all([ann, bob].map(({ id }) => ask<{ display_name: string }[]>('service', `/rest/v1/profiles?id=eq.${id}`)))
  const startRenaming = async () => {
    await button(page, '我的').click()
    await page.locator('.person').click()
    await page.locator('[data-action=edit-display-name]').click()
    await field(page, '昵称').fill('Anna')
  }

  // The answer comes when another tab has signed out, and somebody else in.
  let answer = () => {}
  let held: Promise<void>
  // Makes later requests wait until answer is called. A request keeps the promise it met, and the
  // next hold replaces answer, so the earlier one must be released first or it would wait for
  // good.
  const hold = () => {
    held = new Promise(resolve => {
      answer = resolve
    })
  }
  hold()
  await page.getByText('Ann').first().waitFor()
  // Laid on this page alone: the requests of the other tab go through.
  await page.route('**/auth/v1/user', async route => {
    await held
    await route.continue()
  })
  // What the page was told of its user lasts for half a minute: it asks again.
  await page.evaluate(() => {
    // The real clock is kept aside, or the new one would call itself without end.
    const { now } = Date
    Date.now = () => now() + 30_000
  })
  await startRenaming()
  await page.keyboard.press('Enter')
  const tab = await page.context().newPage()
  await tab.goto(site.url)
  await button(tab, '我的').click()
  await button(tab, '退出登录').click()
  await gate(page)
  // By keyboard alone: the sheet opens in its first field.
  await button(tab, '登录').focus()
  // Strings of more than five characters are typed, the others pressed as keys: Enter has exactly
  // five and is a key. The blanks tick the two boxes, and the last Enter sends the form.
  for (const key of ['Enter', bob.email, 'Tab', bob.password, 'Tab', ' ', 'Tab', 'Tab', 'Tab', ' ', 'Tab', 'Tab', 'Enter'])
    await (key.length > 5 ? tab.keyboard.type(key) : tab.keyboard.press(key))
  await notice(tab, '登录成功')
  // The renaming that Ann began goes on now, with Bob signed in.
  answer()
  // Signed in there, signed in here.
  await page.getByText('Bob').first().waitFor()
  expect(await page.getByRole('dialog').count()).toBe(0)
  // The page asks who is signed in as soon as it opens, and everything in it shares the answer: no good one comes before the end.
  hold()
  // Until then it shows what the other tab has stored, and the browser tells it of that a little later.
  await expect.poll(() => page.evaluate(() => localStorage.quillora_state)).toContain('Bob')
  // The route outlasts a reload, so the question asked at the start is held as well.
  await page.reload()
  await page.getByText('Bob').first().waitFor()
  expect(await names()).toMatchObject([[{ display_name: 'Ann' }], [{ display_name: 'Bob' }]])

  // The backend has ended the session.
  const again = await ask<typeof bob.session>(null, '/auth/v1/token?grant_type=password', {
    body: { email: bob.email, password: bob.password },
  })
  // The tab shares the stored session and could react to its end before this page does.
  await tab.close()
  await startRenaming()
  // Signing out through a second session ends the one in the page too, without the page being
  // told.
  await ask({ ...bob, session: again }, '/auth/v1/logout', { method: 'POST' })
  await page.keyboard.press('Enter')
  answer()
  await notice(page, '登录已失效，请重新登录')
  await gate(page)
  await expect.poll(() => page.evaluate(() => document.body.innerHTML + localStorage.quillora_state)).not.toContain('Bob')
  expect(await names()).toMatchObject([[{ display_name: 'Ann' }], [{ display_name: 'Bob' }]])
})

test('a deleted account leaves nothing on the device, also when its other requests are refused first and the answer is lost', async () => {
  const account = await makeAccount('user', { displayName: 'Ann' })
  const page = await site.open({ ...PHONE, account })
  await button(page, '我的').click()
  await button(page, '账号与安全').click()
  await button(page, '注销账号').click()
  await field(page, '登录密码').fill(account.password)
  await page.getByRole('checkbox').check()
  await page.route('**/functions/v1/account-management', async route => {
    // The request is really carried out: once this returns, the account is gone, but the page
    // hasn't heard of it.
    await route.fetch()
    // Coming online makes the page ask for other things, which are now refused for an account that
    // doesn't exist.
    await page.evaluate(() => dispatchEvent(new Event('online')))
    await notice(page, '这个账号已注销')
    // To the page this looks like a broken connection, yet it must report the deletion as done.
    await route.abort()
  })
  await button(page, '注销账号').click()
  await notice(page, '账号已注销')
  expect(await page.evaluate(() => JSON.stringify([{ ...localStorage }, { ...sessionStorage }]))).not.toContain(account.id)
})

test('a link in a mail says what came of it, and one for a new password lets its owner in again', async () => {
  const account = await makeAccount()
  const page = await site.open(PHONE)
  // Opens the site with a fragment, as a mail would. The blank page between is needed because a
  // change of the fragment alone doesn't load the site again. What was brought has to be gone from
  // the address afterwards, as it may hold a token.
  const follow = async (brought: string) => {
    await page.goto('about:blank')
    await page.goto(`${site.url}#${brought}`)
    expect(page.url()).toBe(site.url)
  }
  await follow('error=access_denied&error_code=403&error_description=Email+link+is+invalid+or+has+expired')
  await sheet(page, '链接已失效').waitFor()
  expect(await faults(page)).toEqual([])
  await follow('message=Confirmation+link+accepted.+Please+proceed+to+confirm+link+sent+to+the+other+email')
  await sheet(page, '还差一步').waitFor()
  const other = await makeAccount()
  await follow(`access_token=${other.session.access_token}&refresh_token=secret&type=email_change`)
  await sheet(page, '新邮箱已生效').waitFor()

  // Kept because the same link is followed again at the end.
  const link = `access_token=${account.session.access_token}&refresh_token=secret&type=recovery`
  await follow(link)
  await sheet(page, '设置新密码').waitFor()
  expect(await faults(page)).toEqual([])
  const save = async (password: string, told: string) => {
    await field(page, '新密码').fill(password)
    await button(page, '保存新密码').click()
    await notice(page, told)
  }
  await save('short', '密码至少需要 6 位')
  // The limit counts bytes: a Chinese character takes three in UTF-8, so 24 make 72 and these 25
  // make 75.
  await save('密'.repeat(25), '密码过长：最多 72 个字母或数字，汉字最多 24 个')
  // The change gets through, and its answer is lost.
  await page.route('**/auth/v1/user', async route => {
    await route.fetch()
    await route.abort()
  })
  await save('new-password', '网络连接失败，请稍后重试')
  await page.unroute('**/auth/v1/user')
  // The password is already in force from the attempt before. Here that counts as success, while
  // on the profile page the current password is refused as a new one.
  await save('new-password', '密码已更新，请用新密码登录')
  expect(await page.evaluate(() => JSON.stringify([{ ...localStorage }, { ...sessionStorage }]))).not.toContain('access_token')

  // A class signs in at once: the service refuses some of it for a moment.
  let refusals = 2
  // The count falls with every request: at 2 and at 1 it is refused, at 0 it goes through, so the
  // third attempt signs in.
  await page.route('**/token?grant_type=password', route =>
    refusals-- > 0
      ? route.fulfill({ status: 429, json: { code: 429, error_code: 'over_request_rate_limit', msg: 'Request rate limit reached' } })
      : route.continue(),
  )
  expect(await field(page, '邮箱').inputValue()).toBe(account.email)
  await field(page, '密码').fill('new-password')
  for (const box of await page.getByRole('checkbox').all()) await box.check()
  await button(page, '登录').last().click()
  await button(page, '现在使用的人太多，正在自动重试...').waitFor()
  await notice(page, '登录成功')

  // The link has done its work and the password has changed since, so its token is refused.
  await follow(link)
  await save('another one', '链接已失效，请联系管理员重新发送邮件')
})

test('who signs in where nothing can be stored is told so', async () => {
  const account = await makeAccount()
  const page = await site.open(PHONE)
  await gate(page)
  // Replaced on the prototype, this holds for the local and the session storage. It lasts as long
  // as the document, so the page must be loaded before.
  await page.evaluate(() => {
    Storage.prototype.setItem = () => {
      throw new DOMException('full', 'QuotaExceededError')
    }
  })
  await fillAuth(page, account)
  await notice(page, '登录成功。浏览器的存储空间已满或被禁用，关闭页面后需重新登录')
})
