/*
 * Follows a dictation paper from its printed code to the opened answers, the student's own marking
 * and the withdrawal of the code, and then covers what can interrupt its making. Teacher, student
 * and a visitor without an account have pages of their own that meet only in the backend, hence
 * the refreshes and reloads between the steps. Intercepted requests let the backend finish its
 * work while the page waits for the reply or loses it.
 */
import { readFile } from 'node:fs/promises'
import type { Page, Route } from 'playwright'
import decodeQR from 'qr/decode.js'
import { expect, inject, test } from 'vitest'
import { makeAccount } from '../support/accounts.ts'
import { button, notice, PHONE, startPage } from '../support/page.ts'

const site = startPage()

/** Today's new words, on a paper whose answers stay closed. */
async function openExport(page: Page) {
  await page.getByText('默写导出').click()
  await page.getByLabel('词汇范围').selectOption('today')
  await page.getByLabel('答案开放').selectOption('manual')
  // The first digit must not be 0: an empty paper would satisfy a looser pattern while the words
  // are still loading.
  await page.getByText(/^共 [1-9]\d* 题/).waitFor()
}

/** Reads the code from the first page of a PDF file, as a camera would. */
async function scan(page: Page, file: string): Promise<string> {
  const bytes = await readFile(file)
  // The page is stored in the PDF as a JPEG picture, which begins with these two bytes;
  // `endstream` closes the data that holds it.
  const start = bytes.indexOf(Buffer.from([0xff, 0xd8]))
  const picture = bytes.subarray(start, bytes.indexOf('endstream', start)).toString('base64')
  // The browser decodes the picture, as Node has no decoder of its own. It crosses over as base64
  // text.
  const { width, height, pixels } = await page.evaluate(async picture => {
    const image = new Image()
    image.src = `data:image/jpeg;base64,${picture}`
    await image.decode()
    const [width, height] = [image.width >> 1, image.height >> 2]
    const paper = new OffscreenCanvas(width, height).getContext('2d')!
    // The negative offset leaves just the upper right part, half as wide and a quarter as high. A
    // picture of 1000 × 1400 is drawn at x = -500 on a canvas of 500 × 350.
    paper.drawImage(image, width - image.width, 0)
    return { width, height, pixels: [...paper.getImageData(0, 0, width, height).data] }
  }, picture)
  return decodeQR({ width, height, data: Uint8Array.from(pixels) })
}

test('a printed code leads to the answers when they are open, and the student judges the own ones', async () => {
  const teacher = await makeAccount('teacher')
  const student = await makeAccount('student', { teacher, displayName: '周子涵' })
  const page = await site.open({ ...PHONE, account: teacher })
  await openExport(page)
  // The wait starts before the click and is awaited after it, so a quick download can't be missed.
  const printed = page.waitForEvent('download')
  await button(page, '创建试卷并导出 PDF').click()
  const code = await scan(page, await (await printed).path())
  expect(code).toBe(await page.locator('#dictationAnswerUrl').inputValue())

  // Who scans it has no account. The backend sends them on to its own page, which stands elsewhere here.
  const sent = await fetch(code, { redirect: 'manual' })
  // A relative location is completed with the test site's address; an absolute one would stay as
  // it is.
  const answers = new URL(sent.headers.get('location')!, site.url).href
  // The code has to point at the backend, and the 64 hex digits have to stand behind the `#`, a
  // part that browsers don't send to a server.
  expect([new URL(code).origin, answers]).toEqual([inject('backendUrl'), expect.stringMatching(/\/answers\.html#[0-9a-f]{64}$/)])
  const phone = await site.open(PHONE)
  await phone.goto(answers)
  await phone.getByText('答案暂未开放').waitFor()
  expect(await phone.locator('.answers').count()).toBe(0)

  await button(page, '管理试卷').click()
  await button(page, '布置学生').click()
  await page.getByLabel('周子涵').check()
  await button(page, '确认布置').click()
  await notice(page, '已布置给 1 名学生')
  await button(page, '开放设置').click()
  await page.getByLabel('开放方式').selectOption('立即开放')
  // It gets through, and its answer is lost.
  await page.route('**/rpc/set_dictation_answer_policy', route => route.fetch().then(() => route.abort()), { times: 1 })
  await button(page, '保存设置').click()
  await page.locator('.state').getByText('答案已开放').waitFor()
  // The backend already has this setting from the first try, whose reply was cut off. Saving it
  // once more must still succeed.
  await button(page, '保存设置').click()
  await notice(page, '开放设置已保存')
  await button(phone, '刷新开放状态').click()
  await phone.locator('.answers').waitFor()

  const learner = await site.open({ ...PHONE, account: student })
  await button(learner, '新学').waitFor()
  await learner.goto(answers)
  await learner.getByRole('link', { name: '在词屿里自评' }).click()
  await button(learner, '开始逐题自评').click()
  // Marks everything as right in one go; the first is then changed to wrong, which gives the one
  // wrong word in the notices below.
  await learner.locator('[data-dictation-choice="correct"]').evaluateAll(all => {
    for (const right of all) (right as HTMLElement).click()
  })
  await button(learner, '答错了').first().click()
  await button(learner, '没想起').click()
  // The browser throws the page away before the student is done.
  await learner.goto(answers)
  await learner.getByRole('link', { name: '在词屿里自评' }).click()
  // Submitted without judging again: the choices have to outlive the page that was left.
  await button(learner, '提交学生自评').click()
  await notice(learner, '学生自评已提交，1 个错词已加入重点加强')
  await button(learner, '查看重点加强').click()
  await learner.getByText('当前有 1 个词需要加强').waitFor()

  await button(page, '刷新').click()
  await page.getByText('学生完成情况').click()
  await page.getByText(/^学生自评 [\d.]+ 分 · 错 1 题$/).waitFor()
  await button(page, '撤销二维码').click()
  await notice(page, '二维码已撤销，布置和自评记录仍保留')
  await phone.reload()
  await phone.getByText('试卷暂不可访问').waitFor()
})

test('who leaves the page while a paper is being made leaves no code that works', async () => {
  const page = await site.open({ ...PHONE, account: await makeAccount('teacher') })
  await openExport(page)
  let answer = () => {}
  let token = ''
  // The paper exists in the backend from the `fetch` on, but the page hears of it only when the
  // test calls `answer`. The token is picked from the reply so that the test can ask for the
  // code's state itself.
  await page.route('**/rpc/create_dictation_package', async route => {
    const response = await route.fetch()
    token = (await response.json()).access_token
    await new Promise<void>(done => {
      answer = done
    })
    await route.fulfill({ response })
  })
  const state = async () => {
    const address = `${inject('backendUrl')}/functions/v1/dictation-answer?token=${token}`
    return (await (await fetch(address, { headers: { Accept: 'application/json' } })).json()).status
  }
  await button(page, '创建试卷并导出 PDF').click()
  // `answer` is set in the same step as `token`, so once the token is there, calling `answer`
  // really lets the reply go.
  await expect.poll(() => token).not.toBe('')
  await button(page, '返回上一级').click()
  // The code still works at this moment, so it must be the late reply that makes the app withdraw
  // it, although its page has been left.
  expect(await state()).toBe('not_open')
  answer()
  await expect.poll(state).toBe('invalid')
})

test('a paper is made once, whether its answer is lost or its page dies, and its code works', async () => {
  const page = await site.open({ ...PHONE, account: await makeAccount('teacher') })
  await openExport(page)
  const make = () => button(page, '创建试卷并导出 PDF').click()
  // The backend has made the paper before `lose` runs. The route is removed afterwards, so it
  // spoils one attempt and the next needs a new call.
  const loseAnswer = (lose: (route: Route) => unknown) =>
    page.route('**/rpc/create_dictation_package', async route => {
      await route.fetch()
      await lose(route)
      await page.unroute('**/rpc/create_dictation_package')
    })
  await loseAnswer(route => route.abort())
  await make()
  await notice(page, /^试卷导出失败/)
  let died = () => {}
  const dies = new Promise<void>(resolve => {
    died = resolve
  })
  // Here the request is neither answered nor aborted: the page keeps waiting until the reload ends
  // it.
  await loseAnswer(() => died())
  await make()
  await dies
  await page.reload()
  await openExport(page)
  await make()
  await notice(page, /^试卷已创建/)
  // Asking for JSON gives the state itself instead of the redirect that a scanning phone gets.
  const answers = await fetch(await page.locator('#dictationAnswerUrl').inputValue(), { headers: { Accept: 'application/json' } })
  expect((await answers.json()).status).toBe('not_open')
  await button(page, '管理试卷').click()
  // Three attempts reached the backend, two of them without the page learning of it, and still
  // there is one paper.
  await page.getByText('1 份试卷').waitFor()
})
