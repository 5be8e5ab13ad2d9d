import { compare, compareBackend, compareDay, compareDevice, compareStudentPage, compareWeek, sent, step, verdict } from './figures.ts'
import { acceptInvitation, appoint, invite, register, signIn, tab } from './people.ts'
import * as school from './school.ts'
import { type Device, goTo, open, type Person, putAway, setOffline, unpack } from './school.ts'
import { type Student, study } from './studying.ts'
import * as teaching from './teaching.ts'

const started = performance.now()
const say = (text: string) => console.log(`${String(Math.round((performance.now() - started) / 1000)).padStart(4)} s  ${text}`)

const person = (name: string, id: string): Person => ({ name, email: `${id}@example.com`, password: `${id}-learns` })
const TEACHER = person('沈老师', 'shen')
const BOOK = '开学生词'

/** The whole term, or a shorter one in which the same happens closer together. True when nothing was lost and all figures agree. */
export default async function run(days = 30): Promise<boolean> {
  try {
    const admin = await school.openSchool()
    say('The school is open')
    const roles = await begin(admin, days)
    say('The administrator has made a teacher; the teacher has three students, and each of them a task')
    const answered = () => roles.students.map(({ answers }) => answers.length)
    for (let day = 0; day < days; day++) {
      const before = answered()
      await spend(day, days, roles)
      say(`Day ${day + 1}: ${answered().map((count, i) => count - before[i])} answers`)
    }
    await end(days, roles)
    return verdict()
  } catch (error) {
    console.error(error, await school.takePictures())
    verdict()
    return false
  } finally {
    await school.closeSchool()
  }
}

interface Roles {
  desk: Device
  /** Studies at the phone and at a computer, and leaves both of them open. */
  lin: Student
  linComputer: Device
  /** Has no network for a week, and studies once at a computer meanwhile. */
  zhou: Student
  zhouComputer: Device
  /** Loses two phones. */
  chen: Student
  students: Student[]
}

async function reload(device: Device) {
  const page = await open(device)
  await page.reload()
  await page.locator('.home .book').waitFor()
  return page
}

/** Everybody gets an account and a role, the teacher the students, and each student a task. */
async function begin(admin: Person, days: number): Promise<Roles> {
  const office = await unpack('office', 'computer')
  const desk = await unpack('desk', 'computer')
  const arrive = async (name: string, id: string, kind: Parameters<typeof unpack>[1]): Promise<Student> => {
    const [student, phone] = [person(name, id), await unpack(`phone of ${id}`, kind)]
    return { ...student, phone, id: await register(phone, student), answers: [], slips: [], known: {} }
  }
  const [lin, zhou, chen] = await Promise.all([
    arrive('林晓', 'lin', 'phone'),
    arrive('周子涵', 'zhou', 'installed'),
    arrive('陈一诺', 'chen', 'android'),
    signIn(office, admin),
    register(desk, TEACHER),
  ])
  const students = [lin, zhou, chen]

  const management = await open(office)
  await appoint(management, TEACHER.name, '教师')
  for (const { name } of students) await appoint(management, name, '学生')
  await putAway(office)
  const shen = await reload(desk)
  await invite(shen, students)
  await Promise.all(students.map(async ({ phone }) => acceptInvitation(await reload(phone))))
  await goTo(0, '08:00')
  for (const student of students) await teaching.giveTask(shen, student, days)
  await Promise.all(students.map(({ phone }) => putAway(phone)))
  const [linComputer, zhouComputer] = [await unpack('computer of lin', 'computer'), await unpack('computer of zhou', 'computer')]
  return { desk, lin, linComputer, zhou, zhouComputer, chen, students }
}

/** A day, with all that happens on it. */
async function spend(day: number, days: number, { desk, lin, linComputer, zhou, zhouComputer, chen, students }: Roles) {
  /** Whether something happens today that belongs to a day of the whole term. */
  const at = (event: number) => Math.round((event * days) / 30)
  const is = (event: number) => day === at(event)
  const shen = await open(desk)
  const weekday = day % 7

  if (day > 0) await goTo(day, '07:30')
  if (weekday === 0 && day > 0) {
    for (const student of students) {
      if (student.phone.offline) continue
      await step(`${student.name}'s weekly report`, async () => {
        await sent(student, student.phone)
        await compareWeek(desk, student, day - 7)
        await teaching.commentOnReport(shen, student, `${student.name}，继续努力`)
      })
    }
    say('The teacher has read the weekly reports')
  }
  if (is(3)) {
    await step('A dictation', async () => {
      const count = await teaching.printDictation(shen, students)
      say(`The teacher has printed a dictation of ${count} words`)
      await goTo(day, '12:30')
      await Promise.all(students.map((student, wrong) => teaching.judgeDictation(student, wrong)))
      const results = students.map((_, wrong) => `学生自评 ${Math.round(((count - wrong) * 1000) / count) / 10} 分 · 错 ${wrong} 题`)
      compare('The results of the dictation', (await teaching.dictationResults(shen)).sort(), results.sort())
    })
  }
  if (is(8)) {
    await step('A book of the class', () => teaching.giveBook(shen, BOOK, [lin, chen]))
    say('The teacher has given two students a book of the class')
  }

  await goTo(day, '16:30')
  if (is(7) || is(14)) {
    await open(zhou.phone)
    await setOffline(zhou.phone, is(7))
    say(`周子涵 has ${is(7) ? 'no network from now on' : 'a network again'}`)
  }
  const afternoon = async (student: Student, i: number) => {
    // In a whole week, each has another day off.
    if (days > 7 && weekday === 6 - i) return
    const { phone } = student
    const page = await open(phone)
    // Who begins at once still has the plan from before the task.
    if (day === 0) await page.getByText(`${TEACHER.name}教师布置`).waitFor()
    if (student !== zhou && day >= at(8) && day < at(11)) {
      await teaching.openGivenBook(page, BOOK)
      await study(student, phone, { mode: 'given', most: 12 })
    }
    if (student !== zhou && is(11)) await teaching.openTask(page)
    await tab(page, '首页')
    await study(student, phone, { mode: 'review', most: 15 })
    await study(student, phone, { mode: 'new', most: 30 })
    // Some look at the page a little longer, others close it at once.
    if (day % 2 === 0 && !phone.offline) await sent(student, phone)
    if (student !== lin) await putAway(phone)
  }
  await Promise.all(students.map((student, i) => step(`${student.name}'s day ${day + 1}`, () => afternoon(student, i))))
  if (is(9)) {
    await goTo(day, '18:00')
    await step('A lesson', () => teaching.holdLesson(shen, [lin, chen]))
    say('The teacher has held a lesson')
  }

  await goTo(day, '20:30')
  if (day % 3 === 1) await step("林晓's evening at the computer", () => studyAtComputer(lin, linComputer))
  if (is(10)) {
    await step("周子涵's evening at the computer", () => studyAtComputer(zhou, zhouComputer))
    say('周子涵 has studied at the computer, which knows nothing of what the phone holds')
  }
  if (is(11)) {
    await sent(chen, chen.phone)
    await school.lose(chen.phone)
    chen.phone = await unpack('second phone of chen', 'android')
    await signIn(chen.phone, chen)
    say('陈一诺 has lost the phone, and signed in on another')
  }
  if (is(19)) {
    await sent(chen, chen.phone)
    await setOffline(chen.phone, true)
    const all = chen.answers.length
    await tab(await open(chen.phone), '首页')
    await study(chen, chen.phone, { mode: 'more', most: 6 })
    const gone = chen.answers.splice(all)
    await school.lose(chen.phone)
    chen.phone = await unpack('third phone of chen', 'phone')
    await signIn(chen.phone, chen)
    say(`陈一诺 has lost the next phone in a tunnel, and with it ${gone.length} answers that nobody else had`)
  }
  if (is(5)) {
    // The study day ends at four in the morning.
    await goTo(day + 1, '01:30')
    await step("林晓's short night", () => study(lin, lin.phone, { mode: 'more', most: 5 }))
  }
  if (is(15)) {
    await school.restart()
    say('The system was started anew')
  }
}

/** The reviews first, then something new. The page stays open. */
async function studyAtComputer(student: Student, device: Device) {
  if (!device.page) await signIn(device, student)
  await study(student, device, { mode: 'review', most: 10 })
  await study(student, device, { mode: 'more', most: 8 })
}

/** Holds everything that is left of the term against the answers that were given. */
async function end(days: number, { desk, lin, linComputer, zhou, zhouComputer, chen }: Roles) {
  await goTo(days - 1, '22:00')
  const night = Math.round((5 * days) / 30)
  const owners = [
    [lin, lin.phone, linComputer],
    [zhou, zhou.phone, zhouComputer],
    [chen, chen.phone],
  ] as const
  // Before the teacher reads of anybody: for half a minute, the pages show what they have read.
  for (const [student, ...devices] of owners) {
    await step(`${student.name}'s last answers`, async () => {
      // Each sends what it has, and then takes what the others had.
      for (const device of devices) await reload(device)
      await sent(student, student.phone)
      for (const device of devices) await reload(device)
    })
  }
  for (const [student, ...devices] of owners) {
    await step(`${student.name}'s figures`, async () => {
      await compareBackend(student)
      const screens: object[] = []
      for (const device of devices) screens.push(await compareDevice(student, device))
      for (const other of screens.slice(1)) compare(`${student.name}'s devices`, other, screens[0])
      await compareStudentPage(desk, student)
      for (let monday = 0; monday < days; monday += 7) await compareWeek(desk, student, monday)
      for (const day of [night, days - 1]) await compareDay(desk, student, day)
    })
  }
}
