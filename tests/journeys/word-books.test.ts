/*
 * Follows personal and assigned word books through their life: studying, correcting, archiving,
 * deleting and taking back. Each test makes its own account and saves its books straight through
 * the backend, then works in the browser as a learner would. Two calls of `site.open` with one
 * account stand for two devices, while a second page in the same context is another tab that
 * shares the storage. The order of steps matters: what one device or the teacher changes while the
 * application is closed must be found out at its next start.
 */
import type { Page } from 'playwright'
import { expect, test } from 'vitest'
import { type Account, ask, makeAccount } from '../support/accounts.ts'
import { button, DESKTOP, notice, PHONE, startPage } from '../support/page.ts'

const site = startPage()

/**
 * `hasText` matches a part of the text, so a title must not occur within another row that is shown
 * at the same time.
 */
const row = (page: Page, text: string) => page.locator('.row', { hasText: text })
const phase = (page: Page, name: string) => page.locator(`[data-study-phase="${name}"]`).waitFor()

const SCHEMA = 'quillora.personal-vocabulary.v1'
interface Saved {
  wordbook_id: string
  revision_id: string
}

/** A book that the account has made on another device; with full entries, their document too. */
async function saveBook(account: Account, title: string, meanings: Record<string, string>, entries?: object[]): Promise<Saved> {
  // `source_order` counts from 1 in the order of `meanings`. Without `entries` the spread adds
  // nothing, and the items carry no `complete_schema`.
  const items = Object.entries(meanings).map(([input_text, meaning_zh], i) => ({
    input_text,
    meaning_zh,
    source_metadata: { source_order: i + 1, ...(entries && { complete_schema: SCHEMA }) },
  }))
  const request = { p_request_id: crypto.randomUUID(), p_title: title, p_description: '', p_source_type: 'pasted_pairs', p_items: items }
  const body = { p_request: request, p_complete_import: Boolean(entries) }
  const saved = await ask<Saved>(account, '/rest/v1/rpc/create_member_personal_wordbook', { body })
  const document = { schema: SCHEMA, title, entries }
  if (entries) {
    // Has to come second, because the address of the document contains the `revision_id` that the
    // first request answered.
    await ask(account, `/functions/v1/private-library/v1/rich/${saved.revision_id}`, {
      method: 'PUT',
      body: { document, operation_id: crypto.randomUUID() },
    })
  }
  return saved
}

/**
 * Needs the navigation on the screen, so a study or a single book is left with `leave` first.
 */
const openBooks = async (page: Page) => {
  await button(page, '词书').click()
  await page.getByRole('tab', { name: '我的词书' }).click()
}

/** Steps back until the navigation is there. */
async function leave(page: Page) {
  // `evaluateAll` takes whatever is there at that moment. If the button has just gone, the list is
  // empty and nothing is clicked, where `click()` would wait for it until its time runs out.
  const back = button(page, '返回上一级')
  // It may go while it is looked for.
  for (; await back.isVisible(); await page.waitForTimeout(100)) await back.evaluateAll(([found]) => (found as HTMLElement)?.click())
}

/** While a device still sends what was learned, it deletes nothing: the learner tries again. */
async function confirmDeletion(page: Page) {
  // Either notice ends the wait. What decides is whether the confirmation is still on the screen:
  // if so, the deletion didn't succeed and is confirmed once more.
  const confirm = button(page, '确认删除')
  do {
    await confirm.click()
    await notice(page, /^(词书已删除|删除未完成)/)
  } while (await confirm.isVisible())
}

/** The application is closed; the next visit opens it. What it has begun by itself can't find out any more what happens meanwhile. */
const closeApplication = (page: Page) => page.goto(`${site.url}licenses/index.html`)

const studiedNow = async (page: Page) => {
  await button(page, '首页').click()
  return page.locator('.book b').textContent()
}

// Ends with one archived book, two deleted ones and two answered questions, one of them in a book
// that no longer exists. Both devices must then agree on the current book and on the count of the
// day.
test('an own book is studied, corrected in the middle of a question, archived and deleted; other books and devices stay right', async () => {
  const account = await makeAccount('student')
  await saveBook(account, '三月阅读生词', { glimpsed: '瞥见', citywalk: '城市漫步', zyxwv: '没有的词' })
  await saveBook(account, '写作搭配', { 'strike a balance': '取得平衡' })
  await saveBook(account, '期中试卷', { weather: 'v. 经受住' }, [
    {
      lemma: 'weather',
      senses: [{ meaning_zh: '经受住', examples: [{ sentence_en: 'It has weathered three years.', sentence_zh: '它挺过了三年。' }] }],
      phrases: [{ text: 'under the weather', meaning_zh: '身体不适' }],
    },
  ])
  const page = await site.open({ ...PHONE, account })
  // One answer before any own book is opened. Any option will do, since right and wrong both lead
  // to one of the two phases awaited. Together with the answer for `glimpsed` it makes the 2 that
  // is expected at the end.
  await button(page, '新学').click()
  await phase(page, 'QUESTION')
  await page.locator('[data-study-option]').first().click()
  await page.locator('[data-study-phase="FEEDBACK"], [data-study-phase="ITEM_STUDY"]').waitFor()
  await leave(page)

  await openBooks(page)
  await row(page, '三月阅读生词').click()
  await button(page, '开始学习').click()
  await phase(page, 'QUESTION')
  await page.locator('[data-study-option]', { hasText: '瞥见' }).click()
  await button(page, '下一词').click()
  await page.locator('[data-current-word="citywalk"]').waitFor()
  await button(page, '编辑').click()
  await page.getByText('还没有纠错记录').waitFor()
  // `3D` has to be refused. The next try is written with a long dash, and the question must come
  // back with a plain hyphen, as `city-walk`.
  await page.getByLabel('单词或词组').fill('3D')
  await button(page, '保存纠错').click()
  await page.locator('#refusal').waitFor()
  await page.getByLabel('单词或词组').fill('city–walk')
  await button(page, '保存纠错').click()
  await page.locator('[data-study-phase="QUESTION"] [data-current-word="city-walk"]').waitFor()
  await leave(page)

  // A context of its own, with empty storage: the corrected word can reach it through the backend
  // alone.
  const other = await site.open({ ...DESKTOP, account })
  await openBooks(other)
  await row(other, '三月阅读生词').click()
  await row(other, 'city-walk').waitFor()
  // Makes this book the one that the second device studies, so that its deletion elsewhere matters
  // to that device.
  await button(other, '开始学习').click()
  await phase(other, 'QUESTION')
  // Closed before the deletions, so the second device can't take part in them or hear of them
  // until it is opened again.
  await closeApplication(other)

  await openBooks(page)
  await row(page, '写作搭配').click()
  await button(page, '归档词书').click()
  await button(page, '确认归档').click()
  // Three books were saved and one is archived, so two are listed.
  await page.getByText('2 本', { exact: true }).waitFor()

  await row(page, '期中试卷').click()
  await row(page, 'weather').click()
  await page.getByText('It has weathered three years.').waitFor()
  await page.getByText('under the weather').waitFor()
  await button(page, '完成查看').click()
  await button(page, '删除词书').click()
  // The answer of the first deletion is lost.
  let asked = 0
  // The first request does reach the backend, but the page sees it fail. The second finds the book
  // already deleted and must still end well, which the count of 2 and the single book left
  // confirm.
  await page.route('**/user-wordbooks/*/delete', async route => {
    asked += 1
    if (asked > 1) return route.continue()
    await route.fetch()
    await route.abort()
  })
  await confirmDeletion(page)
  expect(asked).toBe(2)
  await page.getByText('1 本', { exact: true }).waitFor()
  expect(await studiedNow(page)).toBe('三月阅读生词')

  await openBooks(page)
  await row(page, '三月阅读生词').click()
  await button(page, '删除词书').click()
  await confirmDeletion(page)
  await page.getByText('还没有我的词书').waitFor()
  expect(await studiedNow(page)).toBe('雅思核心词汇')
  // The word that was learned in the deleted book still counts.
  const today = '今天在全部词书中共新学 2'
  await page.getByText(today).waitFor()

  // Polled because the device may still show its old book until it has heard of the deletion.
  await other.goto(site.url)
  await expect.poll(() => studiedNow(other)).toBe('雅思核心词汇')
  await other.getByText(today).waitFor()
  await page.context().close()
  await other.context().close()
})

test('an assigned book waits for its first day, is studied as the teacher wants, and gives way to the official one when it is taken back', async () => {
  const teacher = await makeAccount('teacher')
  const student = await makeAccount('student', { teacher })
  const call = <T>(name: string, body: object) => ask<T>(teacher, `/rest/v1/rpc/${name}`, { body })
  // Publishes a book of three words and assigns it with two new words a day. Answers the
  // assignment's id, which is needed to cancel it.
  async function assign(title: string, p_start_date: string) {
    const items = ['zyx', 'wvu', 'tsr'].map(input_text => ({ input_text, meaning_zh: `${input_text}的意思` }))
    const book = { p_request_id: crypto.randomUUID(), p_title: title, p_description: '', p_source_type: 'pasted_pairs', p_items: items }
    const { revision_id: p_revision_id } = await call<Saved>('create_and_publish_teacher_wordbook', book)
    const task = { p_revision_id, p_student_ids: [student.id], p_start_date, p_due_date: null, p_daily_new_words: 2 }
    return (await call<{ id: string }[]>('assign_teacher_wordbook', task))[0].id
  }
  await assign('四月周测', '2999-01-01')
  const id = await assign('三月周测', '2020-01-01')
  const page = await site.open({ ...PHONE, account: student })
  await button(page, '词书').click()
  await page.getByRole('tab', { name: '老师布置' }).click()
  await row(page, '四月周测').click()
  expect(await button(page, '任务尚未开始').isDisabled()).toBe(true)
  await leave(page)
  await row(page, '三月周测').click()
  await page.getByText('进行中').waitFor()
  await button(page, '开始学习').click()
  await phase(page, 'QUESTION')
  // `0 / 2` shows that the teacher's daily number counts and not the three words of the book.
  // There is no button to edit an assigned word.
  expect([await page.locator('.count').textContent(), await button(page, '编辑').count()]).toEqual(['0 / 2', 0])

  await closeApplication(page)
  const [{ id: book_id }] = await ask<{ id: string }[]>(teacher, '/rest/v1/wordbooks?code=eq.cet4&select=id')
  const days = { start_date: '2020-01-01', due_date: '2999-01-01' }
  const official = { student_id: student.id, teacher_id: teacher.id, book_id, daily_new_words: 7, ...days }
  // The official task is there before the assignment is cancelled, so the next visit has something
  // to fall back on. `四月周测` can't take its place, since it begins in 2999.
  await ask(teacher, '/rest/v1/learning_tasks', { body: official })
  await call('cancel_teacher_wordbook_assignment', { p_assignment_id: id })
  await page.goto(site.url)
  await notice(page, '任务已取消')
  await expect.poll(() => studiedNow(page)).toBe('四级核心词汇')
  await page.context().close()
})

test('who studies goes on when another book is deleted in another tab, and leaves the one that is deleted', async () => {
  const account = await makeAccount()
  await saveBook(account, '二月阅读生词', { vutsr: '还没有' })
  await saveBook(account, '三月阅读生词', { zyxwv: '没有的词', wvuts: '也没有' })
  const page = await site.open({ ...PHONE, account })
  await page.locator('.book b').first().waitFor()
  // The same context, so both tabs share their storage and can hear each other's broadcasts.
  const tab = await page.context().newPage()
  await tab.goto(site.url)
  const remove = async (title: string) => {
    await openBooks(tab)
    await row(tab, title).click()
    await button(tab, '删除词书').click()
    await confirmDeletion(tab)
  }
  await openBooks(page)
  await row(page, '三月阅读生词').click()
  await button(page, '开始学习').click()
  await phase(page, 'QUESTION')

  // Begins to listen before the deletion and is awaited after it. If it began later, the message
  // could already have passed.
  const heard = page.evaluate(
    () =>
      new Promise<void>(done => {
        new BroadcastChannel('quillora_learning_v1').onmessage = ({ data }) => data.replaced && done()
      }),
  )
  await remove('二月阅读生词')
  await heard
  await page.bringToFront()
  // The question is asked anew: an answer to the old one doesn't count.
  const shown = page.locator('[data-study-phase]')
  await expect
    .poll(async () => {
      // A click may still hit the old question, which leaves the phase at `QUESTION`. So an option
      // is chosen again every half second until an answer counts.
      await page.locator('[data-study-option]:enabled').first().click()
      await page.waitForTimeout(500)
      return shown.getAttribute('data-study-phase')
    })
    .not.toBe('QUESTION')
  // Both words belong to the book that was kept, so the study hasn't moved to another one.
  expect(['zyxwv', 'wvuts']).toContain(await page.locator('[data-current-word]').first().textContent())

  await tab.bringToFront()
  await remove('三月阅读生词')
  await shown.waitFor({ state: 'detached' })
  await button(page, '首页').click()
  // A total of four digits can't be that of the deleted book, which had two words: another book
  // has taken its place.
  await page.getByText(/^初学 0\/\d{4}/).waitFor()
  await page.context().close()
})
