/*
 * Drives the page of one student or teacher in a browser, with accounts and rows that each case
 * first creates in a backend. `openStudent` shows the page as a given reader, `press` runs the
 * command behind a control, and polling waits until the page tells the result. Data that a page is
 * to show must be written before it is opened.
 */
import { expect, it, vi } from 'vitest'
import { ask, makeAccount } from '../../tests/support/accounts.ts'
import { type Command, match } from '../core/commands.ts'
import { navigateTo } from '../core/page/navigate.ts'
import { render } from '../core/page/render.ts'
import { state } from '../core/state.ts'
import { addStudyDays } from '../engine/study-day.ts'
import * as room from './room.ts'
import { openStudent } from './student.fixture.ts'

/**
 * Runs of white space become one space, so that expected texts can span several elements.
 */
const page = () => document.getElementById('content')?.textContent?.replace(/\s+/g, ' ') ?? ''
const day = (days: number) => addStudyDays(Date.now(), days)

/**
 * Runs the matching command directly instead of sending a click, so a test can wait until it has
 * finished. Without a match nothing happens, and the expectation that follows has to notice. Of
 * several matching elements the first is taken.
 */
async function press(selector: string, commands: readonly Command[] = room.clicks) {
  const button = document.querySelector(selector)
  const found = match(commands, { target: button } as unknown as Event)
  await found?.command.run(found.element, new Event('click'))
}

it('gives a student tasks, shows the one that counts today, and ends each of them', async () => {
  const teacher = await makeAccount('teacher')
  const student = await makeAccount('student', { displayName: '小雨', teacher })
  const [word] = await ask<{ word_id: string }[]>(
    'service',
    '/rest/v1/wordbook_active_sequence_items?select=word_id&wordbook_code=eq.ielts&limit=1',
  )
  const learnt = { user_id: student.id, word_id: word.word_id, first_studied_at: new Date().toISOString(), mastery_stage: 'learning' }
  await ask('service', '/rest/v1/user_word_progress', { body: learnt })
  // The clock of one device was ahead.
  const days = [day(0), day(5)].map(study_date => ({ user_id: student.id, study_date, new_words: 1, total_actions: 3 }))
  await ask('service', '/rest/v1/study_daily', { body: days })

  openStudent(teacher, 'teacher', student.id)
  // The row five days ahead must not pass for the latest study.
  await expect.poll(page).toContain(`小雨学生 · 雅思核心词汇 · 最近学习 ${day(0)}`)
  expect(page()).toContain('未学习')
  // One word out of a four-digit number is at most 0.1 percent and rounds to 0.
  expect(page()).toMatch(/已开始 1\/\d{4} · 0%/)
  expect(page()).toContain('暂无学习任务')

  // Fills in and submits the form, expects it to close, and waits for the new task, so that the
  // next call starts from a settled page. The space after the number keeps 10 from matching 100.
  const give = async (start: string, words: number) => {
    await press('[data-action="assign-task"]')
    const form = document.getElementById('taskForm') as HTMLFormElement
    for (const [name, value] of Object.entries({ startDate: start, dueDate: day(20), dailyNewWords: words }))
      (form.elements.namedItem(name) as HTMLInputElement).value = String(value)
    await press('#taskForm', room.submits as unknown as Command[])
    expect(document.getElementById('taskForm')).toBeNull()
    await expect.poll(page).toContain(`每日新词 ${words} `)
  }
  await give(day(0), 10)
  // Starts only in a week, so the task of 10 words stays the current one.
  await give(day(7), 25)
  const current = () => document.querySelector('[aria-current="true"]')?.textContent
  expect(current()).toContain('每日新词 10 ')
  // The one new word is today's, written before the page was opened.
  expect(current()).toContain('新词 1/10')
  // The same first day as the task of 10 words, which this one therefore replaces.
  await give(day(0), 12)
  expect(current()).toContain('每日新词 12 ')
  expect([...document.querySelectorAll('.given .state')].map(({ textContent }) => textContent)).toEqual(['未开始', '已替换'])
  // A replaced task can still be cancelled, so there are three buttons.
  expect(document.querySelectorAll('[data-action="cancel-task"]')).toHaveLength(3)
  // `press` takes the first button each time. Waiting for the number to fall keeps the next round
  // from pressing the one that is just going away.
  for (const left of [2, 1, 0]) {
    await press('[data-action="cancel-task"]')
    await expect.poll(() => document.querySelectorAll('[data-action="cancel-task"]').length).toBe(left)
  }
  expect(page()).toContain('已替换')
})

it("opens a teacher's page for an administrator without a request that is refused", async () => {
  const admin = await makeAccount('admin')
  const teacher = await makeAccount('teacher', { displayName: '林老师' })
  // Set after the accounts are made, so that only requests of the page are recorded; the spy still
  // lets them through.
  const requests = vi.spyOn(globalThis, 'fetch')
  openStudent(admin, 'admin', teacher.id)
  await expect.poll(page).toContain('林老师教师')
  const answers = await Promise.all(requests.mock.results.map(({ value }) => value as Promise<Response>))
  // Without any request the check below would pass without proving anything.
  expect(answers.length).toBeGreaterThan(0)
  expect(answers.filter(({ ok }) => !ok).map(({ url }) => url)).toEqual([])
})

it('leaves an administrator the chosen teacher when the page is drawn anew or opened again before that is saved', async () => {
  const admin = await makeAccount('admin')
  const teacher = await makeAccount('teacher')
  const student = await makeAccount('student', { displayName: '小雪' })
  openStudent(admin, 'admin', student.id)
  await expect.poll(page).toContain('小雪学生')
  // Looked up on each call, because drawing anew can put another element in its place.
  const choice = () => document.querySelector<HTMLSelectElement>('[aria-label="负责人"]')!
  choice().value = teacher.id
  // A refresh was on its way.
  render()
  expect(choice().value).toBe(teacher.id)

  // Not awaited yet: leaving the page and coming back has to happen while the saving is under way.
  const saved = press('[data-action="save-assignment"]')
  navigateTo('people')
  state.ui.studentId = student.id
  navigateTo('student-detail')
  await saved
  // The page may still be loading and have no selection, hence the `?.` while polling.
  await expect.poll(() => choice()?.value).toBe(teacher.id)
})
