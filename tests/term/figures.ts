import { tab } from './people.ts'
import { DAY_MS, type Device, dateOf, open, query, settled, studyDayOf, takePictures } from './school.ts'
import type { Student } from './studying.ts'

/** What the figures of everybody must add up to, counted from the plain account of the answers. */

const faults: string[] = []
let checks = 0

/** Something that people do. When it can't be done, that is a fault as well, and the term goes on. */
export async function step(what: string, work: () => Promise<unknown>) {
  checks += 1
  try {
    await work()
  } catch (error) {
    faults.push(`${what}: ${(error as Error).message.split('\n').slice(0, 3).join(' ')}`)
    console.log(`        ✗ ${what}:`, error, await takePictures())
  }
}

/** Holds something that a page or the backend tells against the account. */
export function compare(what: string, found: unknown, expected: unknown) {
  checks += 1
  const [is, should] = [found, expected].map(value => JSON.stringify(value))
  if (is === should) return
  faults.push(`${what}: ${is} instead of ${should}`)
  console.log(`        ✗ ${faults.at(-1)}`)
}

export function verdict(): boolean {
  console.log(`\n${checks} steps and figures, ${faults.length} of them wrong`)
  for (const fault of faults) console.log(`  ✗ ${fault}`)
  return faults.length === 0
}

const percent = (part: number, all: number) => (all > 0 ? `${Math.round((part * 100) / all)}%` : '—')

interface Day {
  answers: number
  right: number
  /** Items that were begun on the day, and items of earlier days that were learnt on it. */
  fresh: ReadonlySet<string>
  /** Items of earlier days that were remembered: at once, or twice after a mistake. */
  reviewed: number
}

/** So many right answers make an item learnt, and so many make up for a mistake in a review. */
const [TO_LEARN, TO_RELEARN] = [3, 2]

/** What a student did on a day. */
function dayOf({ answers }: Student, day: string): Day {
  const today = answers.filter(answer => answer.day === day)
  const [fresh, reviewed, learnt] = [new Set<string>(), new Set<string>(), new Set<string>()]
  /** How many right answers each item still lacks. */
  const lacks = new Map<string, number>()
  for (const { item, right, day: on, mode } of answers) {
    if (on === day && !lacks.has(item)) fresh.add(item)
    // A device that doesn't know of it asks as for something new.
    if (learnt.has(item) && mode !== 'review') continue
    const before = lacks.get(item) ?? TO_LEARN
    const lack = right ? Math.max(before - 1, 0) : before || TO_RELEARN
    lacks.set(item, lack)
    if (lack > 0) continue
    if (on === day && !fresh.has(item)) (learnt.has(item) ? reviewed : fresh).add(item)
    learnt.add(item)
  }
  return { answers: today.length, right: today.filter(({ right }) => right).length, fresh, reviewed: reviewed.size }
}

const itemsOf = ({ answers }: Student) => new Set(answers.map(({ item }) => item))

// The backend

const EVENTS = `
  select 'word:' || word_id as item, first_attempt_correct as right, created_at from public.learning_events where user_id = $1 and voided_at is null
  union all
  select 'unmatched:' || user_entry_id, first_attempt_correct, created_at from public.user_unmatched_learning_events where user_id = $1`

/** The answers that the backend has of a student. */
const stored = (student: Student) => query<{ item: string; right: boolean; created_at: Date }>(EVENTS, student.id)

/** Waits until the backend has all that the student has answered, and has counted it: until then it is on the device alone. */
export async function sent({ name, id, answers }: Student, device: Device) {
  const page = await open(device)
  let found = { stored: 0, counted: 0 }
  for (let tries = 0; tries < 300; tries++) {
    ;[found] = await query<typeof found>(
      `select (select count(*) from (${EVENTS}) events)::integer as stored,
         (select coalesce(sum(total_actions), 0) from public.study_daily where user_id = $1)::integer as counted`,
      id,
    )
    if (Math.min(found.stored, found.counted) >= answers.length) return
    await page.waitForTimeout(200)
  }
  throw new Error(`${name} has given ${answers.length} answers; the backend has ${found.stored} and counts ${found.counted}`)
}

export async function compareBackend(student: Student) {
  const { name, answers, id } = student
  const spell = (item: string, time: number, right: boolean) => `${studyDayOf(time)} ${item} ${right ? 'right' : 'wrong'}`
  const left = answers.map(answer => spell(answer.item, answer.at, answer.right))
  const extra: string[] = []
  for (const { item, right, created_at } of await stored(student)) {
    const text = spell(item, created_at.getTime(), right)
    const at = left.indexOf(text)
    if (at < 0) extra.push(text)
    else left.splice(at, 1)
  }
  compare(`${name}: answers that are lost`, left, [])
  compare(`${name}: answers that nobody gave`, extra, [])

  const days = await query<Record<string, number> & { day: string }>(
    `select study_date::text as day, total_actions, correct_answers, wrong_answers, new_words, reviewed_words
     from public.study_daily where user_id = $1 and total_actions > 0 order by study_date`,
    id,
  )
  compare(
    `${name}: days of study`,
    days.map(({ day }) => day),
    [...new Set(answers.map(({ day }) => day))].sort(),
  )
  for (const { day, total_actions, correct_answers, wrong_answers, new_words, reviewed_words } of days) {
    const own = dayOf(student, day)
    compare(
      `${name} on ${day}, in the backend`,
      { answers: total_actions, right: correct_answers, wrong: wrong_answers, fresh: new_words, reviewed: reviewed_words },
      { answers: own.answers, right: own.right, wrong: own.answers - own.right, fresh: own.fresh.size, reviewed: own.reviewed },
    )
  }

  const progress = await query<{ item: string; count: number; right: number }>(
    `select 'word:' || word_id as item, review_count as count, correct_count as right from public.user_word_progress where user_id = $1 and first_studied_at is not null
     union all
     select 'unmatched:' || user_entry_id, correct_count + wrong_count, correct_count from public.user_unmatched_word_progress where user_id = $1 and first_studied_at is not null`,
    id,
  )
  const known = new Map(progress.map(row => [row.item, row]))
  compare(`${name}: items with progress`, known.size, itemsOf(student).size)
  for (const item of itemsOf(student)) {
    const own = answers.filter(answer => answer.item === item)
    const row = known.get(item)
    compare(
      `${name}: answers on ${item}`,
      [row?.count, row?.right],
      [own.length + student.slips.filter(slip => slip === item).length, own.filter(({ right }) => right).length],
    )
  }
}

// The student's devices

const numbers = (text: string | null) => (text ?? '').match(/\d+/g)?.map(Number) ?? []

/** Studies on end, up to today or yesterday. */
function streakOf({ answers }: Student, today: string) {
  const days = new Set(answers.map(({ day }) => day))
  const before = (day: string) => new Date(Date.parse(day) - DAY_MS).toISOString().slice(0, 10)
  let streak = 0
  for (let day = days.has(today) ? today : before(today); days.has(day); day = before(day)) streak += 1
  return streak
}

/** What the page of statistics tells, with the calendar of the last two months. Gives what must be the same on all devices. */
export async function compareDevice(student: Student, device: Device): Promise<object> {
  const page = await open(device)
  const where = `${student.name}'s ${device.name}`
  const today = studyDayOf(Date.now())
  await tab(page, '首页')
  await settled()
  const home = await page.locator('.home .today').textContent()
  const book = await page.locator('.home .book small').textContent()
  await tab(page, '数据')
  await page.locator('.calendar').waitFor()
  const cells = (await page.locator('.statistics .figures dd').allTextContents()).map(numbers)
  const [[fresh, reviewed], , [items], [minutes], [streak], [weekFresh], [weekReviewed]] = cells
  const own = dayOf(student, today)
  compare(`${where}: today`, [fresh, reviewed], [own.fresh.size, own.reviewed])
  compare(`${where}: all items`, items, itemsOf(student).size)
  compare(`${where}: days on end`, streak, streakOf(student, today))
  const [{ spent }] = await query<{ spent: number }>(
    'select floor(sum(study_seconds) / 60.0)::integer as spent from public.study_daily where user_id = $1',
    student.id,
  )
  compare(`${where}: minutes`, minutes, spent)
  const week = weekOf(student, today)
  // An item that was begun on one day and learnt on another is one of the week.
  const ofWeek = new Set(week.flatMap(day => [...day.fresh]))
  const reviews = week.reduce((all, day) => all + day.reviewed, 0)
  compare(`${where}: this week`, [weekFresh, weekReviewed], [ofWeek.size, reviews])

  const studied: string[] = []
  for (let month = 0; month < 2; month++) {
    const [year, number] = numbers(await page.locator('.calendar header b').textContent())
    for (const day of await page.locator('.calendar .studied').allTextContents()) {
      studied.push(`${year}-${String(number).padStart(2, '0')}-${day.padStart(2, '0')}`)
    }
    await page.getByRole('button', { name: '上个月' }).click()
  }
  await page.getByRole('button', { name: '下个月' }).click()
  await page.getByRole('button', { name: '下个月' }).click()
  compare(`${where}: calendar`, studied.sort(), [...new Set(student.answers.map(({ day }) => day))].sort())
  await tab(page, '首页')
  return { home, book }
}

/** The days of the week in which a day lies, Monday first. */
function weekOf(student: Student, day: string) {
  const monday = Date.parse(day) - ((new Date(day).getUTCDay() + 6) % 7) * DAY_MS
  return Array.from({ length: 7 }, (_, i) => {
    const date = new Date(monday + i * DAY_MS).toISOString().slice(0, 10)
    return { date, ...dayOf(student, date) }
  })
}

// What the teacher reads

async function openStudent(desk: Device, { name }: Student) {
  const page = await open(desk)
  await tab(page, '教学')
  await page.locator('.roster .row', { hasText: name }).click()
  await page.locator('.student-detail .progress').waitFor()
  await settled()
  return page
}

/** Shows the report of a day, or of its week. */
async function openReport(desk: Device, student: Student, kind: '日报' | '周报', date: string) {
  const page = await openStudent(desk, student)
  await page.getByText('学习报告').click()
  await page.getByRole('tab', { name: kind }).click()
  await page.locator('.report .facts').waitFor()
  const field = page.getByLabel('日期')
  if ((await field.inputValue()) !== date) {
    await field.fill(date)
    await page.waitForFunction(wanted => document.querySelector('.reports .page-head p')?.textContent?.includes(wanted), date)
  }
  // An older copy is shown until the new one is there.
  await settled()
  return page
}

export async function compareWeek(desk: Device, student: Student, monday: number) {
  const page = await openReport(desk, student, '周报', dateOf(monday))
  const rows = await page
    .locator('.report-table tbody tr')
    .evaluateAll(all => all.map(row => [...row.querySelectorAll('td')].map(cell => cell.textContent)))
  const week = weekOf(student, dateOf(monday))
  compare(
    `${student.name}'s weekly report of ${dateOf(monday)}`,
    rows.map(([date, fresh, reviewed, right]) => [date, fresh, reviewed, right]),
    week.map(({ date, fresh, reviewed, right, answers }) => [
      date.slice(5).replace('-', '/'),
      String(fresh.size),
      String(reviewed),
      percent(right, answers),
    ]),
  )
  const [days] = numbers(await page.locator('.report-metrics').textContent())
  compare(`${student.name}'s days in the week of ${dateOf(monday)}`, days, week.filter(({ answers }) => answers > 0).length)
}

export async function compareDay(desk: Device, student: Student, day: number) {
  const page = await openReport(desk, student, '日报', dateOf(day))
  const figures = await page
    .locator('.report .facts dl > div')
    .evaluateAll(all => Object.fromEntries(all.map(row => [row.querySelector('dt')?.textContent, row.querySelector('dd')?.textContent])))
  const { fresh, reviewed, right, answers } = dayOf(student, dateOf(day))
  const { 新学, 复习, 答对, 答错, 有效作答 } = figures
  compare(
    `${student.name}'s daily report of ${dateOf(day)}`,
    [新学, 复习, 答对, 答错, 有效作答],
    [`${fresh.size}词`, `${reviewed}词`, `${right}次`, `${answers - right}次`, `${answers}次`],
  )
}

/** The student's own page at the teacher's: how far the student is with the official book, and with today's task. */
export async function compareStudentPage(desk: Device, student: Student) {
  const page = await openStudent(desk, student)
  const today = studyDayOf(Date.now())
  const last = student.answers.at(-1)!.day
  compare(`${student.name}'s last day`, /最近学习 (\S+)/.exec((await page.locator('.page-head p').textContent()) ?? '')?.[1], last)
  const [{ count }] = await query<{ count: number }>(
    `select count(distinct word_id)::integer as count from public.wordbook_entries where book_code = 'ielts' and word_id = any($1::uuid[])`,
    [...itemsOf(student)].filter(item => item.startsWith('word:')).map(item => item.slice(5)),
  )
  const [begun] = numbers(await page.getByText(/^已开始 \d+\/\d+ · /).textContent())
  compare(`${student.name}'s words of the official book`, begun, count)
  const { fresh, reviewed } = dayOf(student, today)
  const task = numbers(await page.getByText(/^全部词书：新词 \d+\/\d+ · 复习/).textContent())
  compare(`${student.name}'s task today`, task.slice(0, 3), [fresh.size, 5, reviewed])
}
