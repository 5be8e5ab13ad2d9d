/*
 * Plays teacher, student and administrator against the same backend, often in two browsers at
 * once, and checks that what one does reaches the other's screen. Tasks, word books and the
 * relation between the two are set up partly through the page and partly by direct calls, which
 * stand for another device or for work that broke off. `unlinkSlowly` holds requests back so that
 * a test can see the state before the answer and after it. The steps within a test build on each
 * other, as with the revision numbers of the word book.
 */
import type { Page } from 'playwright'
import { expect, test } from 'vitest'
import { ask, makeAccount } from '../support/accounts.ts'
import { button, DESKTOP, notice, PHONE, startPage } from '../support/page.ts'

const site = startPage()

/** Ends the relation on a slow line, and closes the dialog before the answer is there. The result lets the line go on. */
async function unlinkSlowly(page: Page) {
  await button(page, '我的').click()
  await page.getByRole('button', { name: '查看身份' }).click()
  // Has to be registered before the click: without a listener Playwright dismisses the browser's
  // question, and the relation would stay.
  page.once('dialog', question => question.accept())
  // The promise runs its function at once, so `arrive` is already the real resolver when it is
  // returned.
  let arrive = () => {}
  const line = new Promise<void>(resolve => {
    arrive = resolve
  })
  // Holds the unlinking itself and the queries for tasks, so neither can show the new state early.
  // Once `arrive` is called the promise stays resolved, and later requests pass without delay.
  await page.route(/unlink_|learning_tasks\?/, route => line.then(() => route.continue()))
  await button(page, '解除关系').click()
  await page.keyboard.press('Escape')
  return arrive
}

test("a student's day follows the task that the teacher has set, until it is ended", async () => {
  const teacher = await makeAccount('teacher', { displayName: '林老师' })
  const student = await makeAccount('student', { teacher, displayName: '周子涵' })
  const desk = await site.open({ ...DESKTOP, account: teacher })
  await button(desk, '教学').click()
  await desk.getByText('周子涵').click()
  await button(desk, '布置任务').click()
  await desk.getByLabel('备注').fill('先复习，再学新词。')
  // The browser throws the page away before the task is made.
  await desk.reload()
  await button(desk, '教学').click()
  await desk.getByText('周子涵').click()
  await button(desk, '布置任务').click()
  // The note was typed before the reload and never submitted, so it can only come from a kept
  // draft.
  expect(await desk.getByLabel('备注').inputValue()).toBe('先复习，再学新词。')
  // 42 differs from the 30 that the student sees without a task, so the figure on the phone tells
  // which of the two applies.
  await desk.getByLabel('每日新词').fill('42')
  await button(desk, '创建任务').click()
  await notice(desk, '学习任务已创建')

  const phone = await site.open({ ...PHONE, account: student })
  await phone.getByText('林老师教师布置').waitFor()
  expect(await phone.locator('.today .figure').first().textContent()).toBe('今日新学0/42')
  await button(phone, '任务').click()
  await phone.getByText('先复习，再学新词。').waitFor()

  await button(desk, '结束任务').click()
  await notice(desk, '任务已结束')
  await phone.reload()
  await expect.poll(() => phone.locator('.today .figure').first().textContent()).toBe('今日新学0/30')

  // A day is chosen as it is typed, digit by digit.
  await desk.getByText('学习报告').click()
  const date = desk.getByLabel('日期', { exact: true })
  // A click near the left edge lands in the first part of the field, which is the month in
  // English. The digits then fill 03, 15 and 2026.
  await date.click({ position: { x: 20, y: 20 } })
  // The browser's own language is English.
  await desk.keyboard.type('03152026')
  // Going to the weekly report and back draws the field again; the chosen day has to survive that.
  await desk.getByRole('tab', { name: '周报' }).click()
  await desk.getByRole('tab', { name: '日报' }).click()
  expect(await date.inputValue()).toBe('2026-03-15')
  await button(desk, '返回上一级').click()

  // It ends at once when the student leaves the teacher.
  await button(desk, '布置任务').click()
  await button(desk, '创建任务').click()
  await notice(desk, '学习任务已创建')
  await phone.reload()
  await phone.getByText('林老师教师布置').waitFor()
  const arrive = await unlinkSlowly(phone)
  await button(phone, '首页').click()
  // The task must still be there while the answer is held back. Otherwise the wait for its removal
  // could pass without the answer having done anything.
  await phone.getByText('林老师教师布置').waitFor()
  arrive()
  await phone.getByText('林老师教师布置').waitFor({ state: 'detached' })
})

test('a student whom the teacher has given up leaves the list that is open by then', async () => {
  const teacher = await makeAccount('teacher')
  await makeAccount('student', { teacher, displayName: '周子涵' })
  const desk = await site.open({ ...DESKTOP, account: teacher })
  const arrive = await unlinkSlowly(desk)
  // The list is opened while the request still hangs, so it shows the student first. The late
  // answer then has to change a screen other than the one it was sent from.
  await button(desk, '教学').click()
  await desk.getByText('周子涵').waitFor()
  arrive()
  await desk.getByText('周子涵').waitFor({ state: 'detached' })
})

test('a teacher gives a word book to students, and the page tells at once who has it', async () => {
  const teacher = await makeAccount('teacher')
  const student = await makeAccount('student', { teacher, displayName: '周子涵' })
  // The fields that each revision has in common; the later one spreads them again under a fresh
  // request id.
  const request = { p_request_id: crypto.randomUUID(), p_title: '第三单元', p_description: '', p_source_type: 'pasted_pairs' }
  const items = [
    { input_text: 'citywalk', display_text: 'citywalk', meaning_zh: 'v. 漫步\nn. 城市漫步', source_metadata: { source_order: 1 } },
  ]
  // Renamed to the parameter that the revision call expects, so it can be spread into that request
  // as it is.
  const { wordbook_id: p_wordbook_id } = await ask<{ wordbook_id: string }>(teacher, '/rest/v1/rpc/create_and_publish_teacher_wordbook', {
    body: { ...request, p_items: items },
  })
  const desk = await site.open({ ...DESKTOP, account: teacher })
  const bookListed = async () => {
    await button(desk, '词书').click()
    await desk.getByRole('tab', { name: '自建词书' }).click()
    await desk.getByText('第三单元').waitFor()
  }
  const openBook = async () => {
    await bookListed()
    await desk.getByText('第三单元').click()
  }
  // Starts from the main navigation and steps back at the end, so it can be called between any two
  // of the steps below.
  const studentTells = async (what: string) => {
    await button(desk, '教学').click()
    await desk.getByText('周子涵').click()
    await desk.getByText(what).waitFor()
    await button(desk, '返回上一级').click()
  }
  // Loads the student's data while the line is good. The same words offline, a few steps on, must
  // come from what the page has kept.
  await studentTells('暂无学习任务')
  // Whoever only looks at the books keeps what is known of students, also when the line is lost then.
  await bookListed()
  await desk.context().setOffline(true)
  await studentTells('暂无学习任务')
  await desk.context().setOffline(false)
  await openBook()
  await button(desk, '布置给学生').click()
  // Confirming with nobody chosen must be refused with a notice, and the dialog must stay open for
  // the choice.
  await button(desk, '确认布置').click()
  await notice(desk, '请至少选择一名学生')
  await desk.getByLabel('周子涵').check()
  await button(desk, '确认布置').click()
  await notice(desk, '已布置给 1 名学生')
  await desk.getByText('1 个布置').waitFor()
  await button(desk, '返回上一级').click()
  await studentTells('老师布置的词书')
  await openBook()

  // The next revision has the entries as they are; the student keeps the first one.
  await button(desk, '创建新版本').click()
  await button(desk, '确认并保存').click()
  await notice(desk, '新版本已保存，已布置内容保持不变')
  const path = '/rest/v1/user_wordbook_revisions?select=version_no,item_count&order=version_no'
  // Two revisions with one entry each: saving again made a new one and left the first untouched.
  expect(await ask(teacher, path)).toEqual([1, 2].map(version_no => ({ version_no, item_count: 1 })))
  const phone = await site.open({ ...PHONE, account: student })
  await button(phone, '任务').click()
  await button(phone, '继续学习').click()
  await phone.getByText('老师布置 · v1').waitFor()

  // What was saved on another device meanwhile isn't lost: the next revision goes on from there.
  const other = { ...request, p_request_id: crypto.randomUUID(), p_wordbook_id }
  const more = { input_text: 'harvest', display_text: 'harvest', meaning_zh: 'n. 收获', source_metadata: { source_order: 2 } }
  // Becomes revision 3 behind the back of the open page, which still builds on revision 2. Its
  // next save is therefore refused.
  await ask(teacher, '/rest/v1/rpc/publish_teacher_wordbook_revision', { body: { ...other, p_items: [...items, more] } })
  await button(desk, '创建新版本').click()
  await button(desk, '确认并保存').click()
  await notice(desk, '保存失败：词书已有更新的版本，请重新读取后再保存')
  // After the refusal the page has read the book again, so both entries are there. Only then may
  // the second save go through, without losing the new word.
  await expect.poll(() => desk.locator('[data-user-wordbook-english]').count()).toBe(2)
  await button(desk, '确认并保存').click()
  await notice(desk, '新版本已保存，已布置内容保持不变')

  // Given to the student, it takes the place of the one before, also in the list of who has the book.
  await button(desk, '布置给学生').click()
  await desk.getByRole('checkbox', { name: '周子涵' }).check()
  await button(desk, '确认布置').click()
  await notice(desk, '已布置给 1 名学生')
  await desk.getByText('查看布置与学习进度').click()
  // The desk's last save followed revision 3 and so became v4. A single line in the list shows
  // that the student's v1 was replaced, not joined.
  await expect.poll(() => desk.locator('.given small:first-of-type').allTextContents()).toEqual(['v4 · 进行中 · 每日 30 词'])
})

test('an administrator finishes a deletion that broke off', async () => {
  const admin = await makeAccount('admin')
  const leaving = await makeAccount('student')
  // Begins a deletion and goes no further, which leaves the account in the state that the
  // administrator finds.
  await ask('service', '/rest/v1/rpc/begin_account_deletion', { body: { p_user_id: leaving.id, p_requested_by: admin.id } })
  const desk = await site.open({ ...DESKTOP, account: admin })
  await button(desk, '管理').click()
  await desk.locator('li', { hasText: leaving.id }).getByRole('button', { name: '继续清理' }).click()
  await desk.getByLabel('再次输入目标邮箱').fill(leaving.email)
  await desk.getByLabel('当前管理员登录密码').fill(admin.password)
  // The button in the list and the one in the form have the same name, so each is looked up within
  // its own part of the page.
  await desk.locator('#adminAccountDeleteForm').getByRole('button', { name: '继续清理' }).click()
  await notice(desk, '账号已永久注销')
  await expect.poll(() => desk.getByText(leaving.id).count()).toBe(0)
  // Asks the backend as well, because a row missing from the page doesn't prove that the profile
  // is gone.
  expect(await ask('service', `/rest/v1/profiles?id=eq.${leaving.id}&select=id`)).toEqual([])
})
