import { compare, compareBackend, compareDay, compareDevice, compareStudentPage, compareWeek, sent, step, verdict } from './figures.ts'
import { acceptInvitation, appoint, invite, register, signIn, tab } from './people.ts'
import {
  closeSchool,
  type Device,
  goTo,
  lose,
  open,
  openSchool,
  putAway,
  query,
  restart,
  setOffline,
  takePictures,
  unpack,
} from './school.ts'
import { type Student, study } from './studying.ts'
import {
  commentOnReport,
  dictationResults,
  giveBook,
  giveTask,
  holdLesson,
  judgeDictation,
  openGivenBook,
  openTask,
  printDictation,
} from './teaching.ts'

const started = performance.now()
const say = (text: string) => console.log(`${String(Math.round((performance.now() - started) / 1000)).padStart(4)} s  ${text}`)

const person = (name: string, email: string) => ({ name, email: `${email}@example.com`, password: `${email}-learns` })
const newStudent = (name: string, email: string): Student => ({ ...person(name, email), id: '', answers: [], slips: [], known: {} })

/** The whole term, or a shorter one in which the same happens closer together. True when nothing was lost and all figures agree. */
export default async function run(days = 30): Promise<boolean> {
  try {
    await term(days)
    return verdict()
  } catch (error) {
    console.error(error)
    console.error(`What was on the screens: ${await takePictures()}`)
    verdict()
    return false
  } finally {
    await closeSchool()
  }
}

async function term(days: number) {
  /** A day of the whole term. */
  const at = (day: number) => Math.round((day * days) / 30)
  const admin = await openSchool()
  const teacher = person('沈老师', 'shen')
  const lin = newStudent('林晓', 'lin')
  const zhou = newStudent('周子涵', 'zhou')
  const chen = newStudent('陈一诺', 'chen')
  const students = [lin, zhou, chen]
  say('The school is open')

  // The first day

  const [office, desk, linPhone, zhouPhone] = await Promise.all([
    unpack('office', 'computer'),
    unpack('desk', 'computer'),
    unpack('phone of lin', 'phone'),
    unpack('phone of zhou', 'installed'),
  ])
  let chenPhone = await unpack('phone of chen', 'android')
  const linComputer = await unpack('computer of lin', 'computer')
  const zhouComputer = await unpack('computer of zhou', 'computer')
  const phones = (): [Student, Device][] => [
    [lin, linPhone],
    [zhou, zhouPhone],
    [chen, chenPhone],
  ]
  await Promise.all([
    signIn(office, admin),
    register(desk, teacher),
    ...phones().map(async ([student, device]) => {
      student.id = await register(device, student)
    }),
  ])
  const management = await open(office)
  await appoint(management, teacher.name, '教师')
  for (const { name } of students) await appoint(management, name, '学生')
  await putAway(office)
  const shen = await open(desk)
  const again = async (device: Device) => {
    const page = await open(device)
    await page.reload()
    await page.locator('.home .book').waitFor()
    return page
  }
  await again(desk)
  await invite(shen, students)
  await Promise.all(phones().map(async ([, device]) => acceptInvitation(await again(device))))
  await goTo(0, '08:00')
  for (const student of students) await giveTask(shen, student, days)
  await Promise.all(phones().map(([, device]) => putAway(device)))
  say('The administrator has made a teacher; the teacher has three students, and each of them a task')

  // Every day

  const title = '开学生词'
  let paper = 0
  /** Without a network for a week. */
  const cutOff = (student: Student, day: number) => student === zhou && day >= at(7) && day < at(14)
  for (let day = 0; day < days; day++) {
    const weekday = day % 7
    if (day > 0) await goTo(day, '07:30')
    if (weekday === 0 && day > 0) {
      for (const [student, device] of phones()) {
        if (cutOff(student, day - 1)) continue
        await step(`${student.name}'s weekly report`, async () => {
          await sent(student, device)
          await compareWeek(desk, student, day - 7)
          await commentOnReport(shen, `${student.name}，继续努力`)
        })
      }
      say('The teacher has read the weekly reports')
    }
    if (day === at(3)) {
      await step('A dictation', async () => {
        paper = await printDictation(shen, students)
        say(`The teacher has printed a dictation of ${paper} words`)
        await goTo(day, '12:30')
        await Promise.all(
          phones().map(async ([student, device], wrong) => {
            const words = await judgeDictation(await open(device), wrong)
            const rows = await query<{ item: string }>(`select 'word:' || id as item from public.words where lemma = any($1)`, words)
            student.slips = rows.map(({ item }) => item)
          }),
        )
        const results = [0, 1, 2].map(wrong => `学生自评 ${score(paper, wrong)} 分 · 错 ${wrong} 题`)
        compare('The results of the dictation', (await dictationResults(shen)).sort(), results.sort())
      })
    }
    if (day === at(8)) {
      await step('A book of the class', () => giveBook(shen, title, [lin, chen]))
      say('The teacher has given two students a book of the class')
    }

    await goTo(day, '16:30')
    if (day === at(7)) {
      await open(zhouPhone)
      await setOffline(zhouPhone, true)
      say('周子涵 has no network from now on')
    }
    if (day === at(14)) {
      await setOffline(zhouPhone, false)
      say('周子涵 has a network again')
    }
    const before = students.map(({ answers }) => answers.length)
    const afternoons = phones().map(([student, device], i) =>
      step(`${student.name}'s day ${day + 1}`, async () => {
        // Each has another day off.
        if (days > 7 && weekday === 6 - i) return
        const page = await open(device)
        // Who begins at once still has yesterday's plan.
        if (day === 0) await page.getByText('沈老师教师布置').waitFor()
        if (day >= at(8) && day < at(11) && student !== zhou) {
          await openGivenBook(page, title)
          await study(student, device, { mode: 'given', most: 12 })
        }
        if (day === at(11) && student !== zhou) await openTask(page)
        await tab(page, '首页')
        await study(student, device, { mode: 'review', most: 15 })
        await tab(page, '首页')
        await study(student, device, { most: 30 })
        // Some look at the page a little longer, others close it at once.
        if (day % 2 === 0 && !cutOff(student, day)) await sent(student, device)
        if (student !== lin) await putAway(device)
      }),
    )
    await Promise.all(afternoons)
    if (day === at(9)) {
      await goTo(day, '18:00')
      await step('A lesson', () =>
        holdLesson(shen, [
          [lin, linPhone],
          [chen, chenPhone],
        ]),
      )
      say('The teacher has held a lesson')
    }

    await goTo(day, '20:30')
    if (day % 3 === 1) await step("林晓's evening at the computer", () => studyAtComputer(lin, linComputer))
    if (day === at(10)) {
      await step("周子涵's evening at the computer", () => studyAtComputer(zhou, zhouComputer))
      say('周子涵 has studied at the computer, which knows nothing of what the phone holds')
    }
    say(`Day ${day + 1}: ${students.map(({ answers }, i) => answers.length - before[i]).join(', ')} answers`)
    if (day === at(11)) {
      await sent(chen, chenPhone)
      await lose(chenPhone)
      chenPhone = await unpack('second phone of chen', 'android')
      await signIn(chenPhone, chen)
      say('陈一诺 has lost the phone, and signed in on another')
    }
    if (day === at(19)) {
      await sent(chen, chenPhone)
      await setOffline(chenPhone, true)
      const all = chen.answers.length
      await tab(await open(chenPhone), '首页')
      await study(chen, chenPhone, { mode: 'more', most: 6 })
      const gone = chen.answers.splice(all)
      await lose(chenPhone)
      chenPhone = await unpack('third phone of chen', 'phone')
      await signIn(chenPhone, chen)
      say(`陈一诺 has lost the next phone in a tunnel, and with it ${gone.length} answers that nobody else had`)
    }
    if (day === at(5)) {
      // The study day ends at four in the morning.
      await goTo(day + 1, '01:30')
      await step("林晓's short night", async () => {
        await tab(await open(linPhone), '首页')
        await study(lin, linPhone, { mode: 'more', most: 5 })
      })
    }
    if (day === at(15)) {
      await restart()
      say('The system was started anew')
    }
  }

  // What is left of it

  await goTo(days - 1, '22:00')
  const devices: [Student, Device[]][] = [
    [lin, [linPhone, linComputer]],
    [zhou, [zhouPhone, zhouComputer]],
    [chen, [chenPhone]],
  ]
  for (const [student, own] of devices) {
    await step(`${student.name}'s figures`, async () => {
      // Each sends what it has, and then takes what the others had.
      for (const device of own) await again(device)
      await sent(student, own[0])
      for (const device of own) await again(device)
      await compareBackend(student)
      const screens: object[] = []
      for (const device of own) screens.push(await compareDevice(student, device))
      for (const other of screens.slice(1)) compare(`${student.name}'s devices`, other, screens[0])
      await compareStudentPage(desk, student)
      for (let monday = 0; monday < days; monday += 7) await compareWeek(desk, student, monday)
      for (const day of [at(5), days - 1]) await compareDay(desk, student, day)
    })
  }
}

/** The reviews first, then something new. The page stays open. */
async function studyAtComputer(student: Student, device: Device) {
  if (!device.page) await signIn(device, student)
  const page = await open(device)
  await tab(page, '首页')
  await study(student, device, { mode: 'review', most: 10 })
  await tab(page, '首页')
  await study(student, device, { mode: 'more', most: 8 })
}

const score = (all: number, wrong: number) => Math.round(((all - wrong) * 1000) / all) / 10
