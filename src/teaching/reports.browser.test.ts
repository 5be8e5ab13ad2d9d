/*
 * Drives the report page in a browser: a teacher's notes, the answers sent ahead of a learner's
 * own report, the turn of day and week, and a date typed by hand. Cloud readings are stubbed, and
 * commands are looked up in the room's lists and run by act, which doesn't wait for their
 * promises, so later results are polled for. Only Date is faked, which leaves the timers behind
 * that polling running.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import {
  type DailyReport,
  loadDailyReport,
  loadTeacherNote,
  loadWeeklyReport,
  saveTeacherNote,
  type TeacherNote,
  type WeeklyReport,
} from '../cloud/teaching/reports.ts'
import { type Command, match } from '../core/commands.ts'
import { render } from '../core/page/render.ts'
import { openTestPage } from '../core/page.fixture.ts'
import { type CloudProfile, state } from '../core/state.ts'
import { flushCloudSync } from '../sync/flush.ts'
import { openReports } from './reports.ts'
import * as room from './room.ts'

vi.mock('../cloud/teaching/reports.ts', { spy: true })
vi.mock('../sync/flush.ts', { spy: true })

const profile = { id: 'lin', display_name: '林晓', email: '', avatar_url: null, role: 'student', created_at: '' } as const
const report = (new_words: number, comment = '') =>
  ({ profile, daily: { new_words }, topMistakes: [], note: comment ? { teacher_comment: comment } : null }) as unknown as DailyReport

const page = () => document.getElementById('content')?.textContent?.replace(/\s+/g, ' ') ?? ''
const comment = () => document.querySelector<HTMLTextAreaElement>('[name="teacherComment"]') as HTMLTextAreaElement

/** What the page's own listeners do. */
async function act<E extends Event>(commands: readonly Command<E>[], target: Element | null, event: Event) {
  // With no target nothing runs and nothing fails, so a selector that finds nothing shows up in a
  // later expectation. Dispatching is synchronous: the command has started when act returns.
  target?.addEventListener(
    event.type,
    found => match(commands, found as E)?.command.run(match(commands, found as E)!.element, found as E),
    { once: true },
  )
  target?.dispatchEvent(event)
}
const press = (selector: string) => act(room.clicks, document.querySelector(selector), new Event('click'))
function type(text: string) {
  comment().value = text
  void act(room.inputs, comment(), new Event('input'))
}

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['Date'], now: new Date(2026, 2, 7, 12) })
  openTestPage(room.pages)
  state.cloudProfile = { id: 'teacher', role: 'teacher' } as CloudProfile
  vi.mocked(loadDailyReport).mockResolvedValue(report(1))
  vi.mocked(loadWeeklyReport).mockResolvedValue({
    ...report(1),
    daily: [],
    progress: [],
    ownEntries: [],
    newTwice: { words: 0, phrases: 0 },
    known: [],
    weakItems: [],
  } as WeeklyReport)
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

it('keeps what the teacher is writing while newer figures come, and what was not saved', async () => {
  openReports('lin')
  // An earlier day grows as well, when a phone that was put away sends the rest.
  state.ui.reportDate = '2026-03-06'
  render()
  await expect.poll(comment).toBeTruthy()

  let answer = (_: DailyReport) => {}
  // This reading stays open until answer is called, which leaves room to type in between. The
  // clock then moves by 60,000 ms, the age that FRESH_MS allows a report, so the next render asks
  // again.
  vi.mocked(loadDailyReport).mockReturnValue(new Promise(resolve => (answer = resolve)))
  vi.setSystemTime(Date.now() + 60_000)
  render()
  type('很稳。\n继续')
  const field = comment()
  answer(report(30, 'from elsewhere'))
  await expect.poll(page).toContain('新学单词30')
  // The same element has to survive the redraw: a new one with equal text would lose the caret.
  expect([comment() === field, comment().value]).toEqual([true, '很稳。\n继续'])

  // Another day has notes of its own; the draft waits.
  await press('[data-report-shift="-1"]')
  // Drafts are kept by student, type and start day. The 5th has none, so its stored comment shows;
  // back on the 6th the typed one lies over it again.
  await expect.poll(() => comment()?.value).toBe('from elsewhere')
  await press('[data-report-shift="1"]')
  expect(comment().value).toBe('很稳。\n继续')

  // The plan was written on another device.
  vi.mocked(loadTeacherNote).mockResolvedValue({ teacher_comment: 'from elsewhere', next_period_plan: '多读' } as TeacherNote)
  // The first save fails and the next succeeds. A failed save doesn't reach done, where the draft
  // is cleared, so the text is still there to send again.
  vi.mocked(saveTeacherNote)
    .mockRejectedValueOnce(new TypeError('Failed to fetch'))
    .mockResolvedValue([] as TeacherNote[])
  const save = () => act(room.submits, document.getElementById('reportNoteForm'), new Event('submit'))
  const notice = () => document.getElementById('toast')?.textContent
  void save()
  await expect.poll(notice).toBe('保存失败：网络连接失败，请检查网络后重试')
  // It is there as well when the browser has thrown the page away.
  dispatchEvent(new Event('pagehide'))
  expect(localStorage.getItem('quillora_drafts_v1:teacher')).toContain('继续')
  render()
  expect(comment().value).toBe('很稳。\n继续')
  void save()
  await expect.poll(notice).toBe('教师内容已保存')
  // Saving reads the stored note first and lays the changed fields over it: the comment is the
  // draft, the plan comes from the other device. A daily report starts and ends on the same date.
  expect(vi.mocked(saveTeacherNote)).toHaveBeenLastCalledWith({
    student_id: 'lin',
    report_type: 'daily',
    period_start: '2026-03-06',
    period_end: '2026-03-06',
    teacher_comment: '很稳。\n继续',
    next_period_plan: '多读',
  })
  expect(document.querySelector<HTMLTextAreaElement>('[name="nextPeriodPlan"]')?.value).toBe('多读')

  // What is printed has what was typed.
  vi.spyOn(window, 'open').mockReturnValue(null)
  type('进步很大')
  await press('[data-action="export-report-pdf"]')
  // Exporting saves a waiting draft before it prints, so the save is seen even though no window
  // opens.
  await expect.poll(() => vi.mocked(saveTeacherNote).mock.lastCall?.[0].teacher_comment).toBe('进步很大')
})

it("sends a learner's latest answers before it counts them", async () => {
  const sent = vi.mocked(flushCloudSync).mockResolvedValue()
  state.pendingSync.daily['2026-03-07'] = 1
  openReports('lin')
  await expect.poll(page).toContain('新学单词')
  expect(sent).not.toHaveBeenCalled()
  // Drops the reading for lin, which would otherwise count when the order is compared.
  vi.mocked(loadDailyReport).mockClear()
  openReports('teacher')
  await expect.poll(page).toContain('新学单词')
  expect(sent).toHaveBeenCalledBefore(vi.mocked(loadDailyReport))
})

it('turns the day at midnight and the week at four in the morning', async () => {
  const date = () => document.querySelector<HTMLInputElement>('[data-report-date]')
  const forward = () => document.querySelector<HTMLButtonElement>('[data-report-shift="1"]')
  // 8 March 2026 is a Sunday. At 03:59 on Monday the date is already the 9th, but the study day is
  // still the 8th, so the week starts on the 2nd; at 04:00 it starts on the 9th.
  const cases: [now: Date, day: string, monday: string][] = [
    [new Date(2026, 2, 8, 23, 59), '2026-03-08', '2026-03-02'],
    [new Date(2026, 2, 9, 3, 59), '2026-03-09', '2026-03-02'],
    [new Date(2026, 2, 9, 4), '2026-03-09', '2026-03-09'],
  ]
  for (const [now, day, monday] of cases) {
    vi.setSystemTime(now)
    openReports('teacher')
    await expect.poll(() => state.ui.reportDate, { message: String(now) }).toBe(day)
    expect([date()?.value, forward()?.disabled]).toEqual([day, true])
    await press('[data-report-tab="weekly"]')
    expect([date()?.value, forward()?.disabled]).toEqual([monday, true])
  }
  await press('[data-report-shift="-1"]')
  expect([date()?.value, forward()?.disabled]).toEqual(['2026-03-02', false])
  // 25 February is a Wednesday, and a weekly report goes back to its Monday, the 23rd.
  Object.assign(date() as HTMLInputElement, { value: '2026-02-25' })
  await act(room.changes, date(), new Event('change'))
  expect(date()?.value).toBe('2026-02-23')
})

it('leaves a date alone that is being typed, whatever the page is drawn for', async () => {
  const date = () => document.querySelector<HTMLInputElement>('[data-report-date]')!
  openReports('teacher')
  await expect.poll(page).toContain('新学单词')
  const field = date()
  field.focus()
  field.addEventListener('keydown', event => room.keys.some(key => key(event)))
  field.dispatchEvent(new KeyboardEvent('keydown', { key: '2' }))
  field.value = '2026-03-01'
  render()
  expect(date()).toBe(field)
  // The digit key above set the blur handler that takes the typed date. The field must have had
  // the focus, since blur on an unfocused element fires nothing.
  field.blur()
  await expect.poll(() => [date().value, state.ui.reportDate]).toEqual(['2026-03-01', '2026-03-01'])
})
