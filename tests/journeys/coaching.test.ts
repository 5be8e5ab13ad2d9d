import { expect, test } from 'vitest'
import { type Account, ask, makeAccount } from '../support/accounts.ts'
import { DESKTOP, notice, PHONE, startPage } from '../support/page.ts'

const site = startPage()

const answersOf = async (who: Account) => (await ask<object[]>(who, `/rest/v1/learning_events?user_id=eq.${who.id}`)).length

test('a teacher coaches a student on the own screen, and the own study stays as it was', async () => {
  const teacher = await makeAccount('teacher')
  const student = await makeAccount('student', { teacher, displayName: '周子涵' })
  const page = await site.open({ ...DESKTOP, account: teacher })
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  const word = () => page.locator('[data-current-word]').textContent()
  await button('新学').click()
  await page.locator('[data-study-option]').first().waitFor()
  const own = await word()
  await button('返回上一级').click()

  await button('带背').click()
  await page.getByLabel('单词数量').fill('3')
  await page.getByText('选择单词').click()
  // Where the list is wider than a phone, its main button lies below the edge.
  await page.setViewportSize(PHONE.viewport)
  expect(await page.evaluate(() => document.documentElement.scrollWidth)).toBe(PHONE.viewport.width)
  await page.setViewportSize(DESKTOP.viewport)
  await button('开始带背').click()
  await page.getByText(/^周子涵 · /).waitFor()
  const coached: (string | null)[] = []
  for (let i = 0; i < 2; i++) {
    coached.push(await word())
    await page.locator('[data-study-option]').first().click()
    await button('学习本词').or(button('下一词')).waitFor()
    if (await button('学习本词').isVisible()) await button('学习本词').click()
    // A second tap on the same spot would count as one; the button waits until the answer is stored.
    await page.waitForTimeout(350)
    await button('下一词').click()
    await page.locator('[data-study-phase="QUESTION"]').waitFor()
  }
  // The word before is only looked at.
  await page.getByLabel('查看上一个单词详情').click()
  expect(await word()).toBe(coached[1])
  await button('完成查看').click()
  await page.locator('[data-study-phase="QUESTION"]').waitFor()

  // A page that is opened anew goes on with the run.
  await page.reload()
  await button('带背').click()
  await button('继续带背').click()
  await page.locator('[data-study-option]').first().waitFor()
  expect(coached).not.toContain(await word())
  await button('返回上一级').click()
  await button('继续带背').waitFor()

  // A slow answer: what is read after a mark waits for it, and what the teacher chooses or types meanwhile stays.
  const hold = async (action: string) => {
    let release = () => {}
    const held = new Promise<void>(resolve => {
      release = resolve
    })
    await page.route('**/functions/v1/word-coaching', async route => {
      if (route.request().postDataJSON().action === action) await held
      await route.fallback()
    })
    return release
  }
  const box = (id?: string) => page.locator(`[data-coaching-word="${id}"]`)
  const open = page.locator('[data-coaching-word]:not(:checked)')
  const [first, second, ticked] = await open.evaluateAll(boxes => boxes.map(({ dataset }) => (dataset as DOMStringMap).coachingWord))
  const markKnown = async (id?: string) => {
    await button('快速筛词').click()
    await page.locator(`[data-quick-item^="word:${id}"] [data-action="quick-toggle-master"]`).click()
    await button('返回上一级').click()
  }
  const mark = await hold('master')
  await markKnown(first)
  await box(ticked).check()
  mark()
  await box(first).waitFor({ state: 'detached' })
  expect(await box(ticked).isChecked()).toBe(true)
  const record = await hold('book')
  await markKnown(second)
  await page.getByLabel('单词数量').fill('1')
  // When the line is back, the own records are read anew.
  const readAt = () => page.evaluate(() => JSON.parse(localStorage.quillora_state).ui.lastSyncedAt)
  const before = await readAt()
  await page.evaluate(() => window.dispatchEvent(new Event('online')))
  await expect.poll(readAt).toBeGreaterThan(before)
  const read = page.waitForResponse(answer => answer.request().postData()?.includes('"book"') ?? false)
  record()
  await (await read).finished()
  await page.keyboard.type('2')
  await page.keyboard.press('Tab')
  await page.getByText('已选 12 词').waitFor()
  await box(second).waitFor({ state: 'detached' })
  // A mark that fails is told to who has gone on, too.
  await page.route('**/functions/v1/word-coaching', route =>
    route.request().postDataJSON().action === 'paper' ? route.abort() : route.fallback(),
  )
  const marked = await hold('paper')
  await button('标记已学').click()
  await button('首页').click()
  marked()
  await notice(page, /^网络连接失败/)

  expect(await answersOf(student)).toBe(2)
  expect(await answersOf(teacher)).toBe(0)
  await button('新学').click()
  expect(await word()).toBe(own)
  await page.context().close()
})

test('what could not be read is read again, and a student who joins is there at once', async () => {
  const teacher = await makeAccount('teacher')
  for (const displayName of ['高一（3）班 赵思源', '高一（3）班 司马相如兰']) await makeAccount('student', { teacher, displayName })
  const page = await site.open({ ...PHONE, account: teacher })
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  const students = () => page.getByLabel('选择学生').locator('option').allTextContents()
  await button('带背').click()
  await page.locator('[data-coaching-word]').first().waitFor()
  expect(await students()).toEqual(['高一（3）班 司马相如兰', '高一（3）班 赵思源'])

  let broken = true
  await page.route('**/functions/v1/word-coaching', route =>
    broken && route.request().postDataJSON().action === 'book' ? route.abort() : route.fallback(),
  )
  await page.getByLabel('选择学生').selectOption('高一（3）班 赵思源')
  await page.getByText('词书读取失败').waitFor()
  broken = false
  await button('重新读取').click()
  await page.locator('[data-coaching-word]').first().waitFor()

  // One has learnt the first words, the other hasn't: only what is chosen now is ticked.
  await page.getByLabel('单词数量').fill('3')
  await button('标记已学').click()
  await page.getByText('已选 0 词').waitFor()
  await page.getByLabel('单词数量').fill('3')
  await page.getByLabel('选择学生').selectOption('高一（3）班 司马相如兰')
  await page.getByText('已选 3 词').waitFor()
  await expect.poll(() => page.locator('[data-coaching-word]:checked').count()).toBe(3)
  await page.getByLabel('选择学生').selectOption('高一（3）班 赵思源')

  await makeAccount('student', { teacher, displayName: '高一（3）班 白芷' })
  await button('首页').click()
  await button('带背').click()
  await expect.poll(students).toHaveLength(3)
  // Also when the page has been open for a while.
  await makeAccount('student', { teacher, displayName: '高一（3）班 陈一诺' })
  await button('视频上课').click()
  await page.getByLabel('高一（3）班 陈一诺').waitFor()
  await page.keyboard.press('Escape')

  // One press begins with the number that was just typed.
  await page.getByLabel('单词数量').focus()
  await page.keyboard.type('99999')
  await page.getByText('选择单词').click()
  await page.getByText(/^请输入 1—\d+ 的整数$/).waitFor()
  expect(await button('开始带背').isDisabled()).toBe(true)
  await page.getByLabel('单词数量').focus()
  await page.keyboard.type('2')
  await button('开始带背').click()
  await page.getByText(/^高一（3）班 赵思源 · /).waitFor()
  await page.context().close()
})
