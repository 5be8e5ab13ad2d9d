/*
 * Lets one learner study on several devices at once and checks that all of them, and the backend,
 * end up with the same records. `simulate` plays a month of visits with a bad line, closed pages
 * and history resets, then restores the line, refreshes the devices in turns and returns their
 * views along with the answers given. The test compares the views with each other, with
 * `backendView`, which rebuilds the same shape from the tables, and with those answers. A shorter
 * test takes two devices offline and back without asking for a refresh.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import type * as Device from '../../src/app/device.fixture.ts'
import { seededRandom } from '../../src/engine/question.ts'
import { type Account, ask, makeAccount } from '../support/accounts.ts'
import { openDevice, startDevices, stopDevices } from '../support/devices.ts'
import { whole } from '../support/whole.ts'

const HOUR = 3_600_000
const DAY = 24 * HOUR
/** The run that fails prints its seed: `SYNC_SEED=… npx vitest run tests/journeys/devices` repeats it. */
const SEED = Number(process.env.SYNC_SEED) || Math.floor(Math.random() * 1e9)
/**
 * A whole run tries ten seeds in a row, from `SEED` to `SEED + 9`.
 */
const RUNS = whole ? 10 : 1

beforeAll(startDevices)
afterAll(stopDevices)

/** As when a word book is deleted: every device has to take the history anew. */
const resetHistory = ({ id }: Account) =>
  ask('service', '/rest/v1/learning_history_resets?on_conflict=user_id', {
    prefer: 'resolution=merge-duplicates',
    body: { user_id: id, reset_at: new Date().toISOString() },
  })

/**
 * Returns the account, the study day of each answer by its id, and the final view of each device.
 * The choices draw from one generator in a fixed order, so one more or one less call to `random`
 * changes what a seed stands for from there on.
 */
async function simulate(seed: number) {
  const random = seededRandom(seed)
  const chance = (share: number) => random() < share
  // Relies on `random()` staying below 1; otherwise the index could pass the end of the list.
  const pick = <T>(list: readonly T[]) => list[Math.floor(random() * list.length)]
  const account = await makeAccount()
  // Whatever the hour is: a seed stands for one month, which ends on the same study day for all three.
  const began = new Date(Date.now() - 33 * DAY).setHours(12, 0, 0, 0)
  // The offsets are -5 h, 11 s, and 7 h 22 s: the devices differ by seconds as well as by hours,
  // so equal times on two of them can't hide a wrong order.
  const devices = await Promise.all(
    [-5, 0, 7].map((hours, index) => openDevice(account, seed, `device ${index}`, hours * HOUR + index * 11_000)),
  )
  for (const device of devices) {
    await device.reopen(began, 'first')
    await device.call('refresh')
    // The line turns bad only once the device is ready, so each one begins the month with its data
    // loaded.
    while (!(await device.call('isReady'))) await device.page.waitForTimeout(20)
    await device.setLine({ good: false })
  }

  /** The study day of every answer. */
  const answered: Record<string, string> = {}
  for (let day = 0; day < 30; day++) {
    for (let turn = 0; turn < 2; turn++) {
      const device = pick(devices)
      // The first visit falls 0 to 7 hours after noon and the second 9 to 16, so the second is
      // later whatever is drawn. It can reach 4 in the morning, which puts answers on both sides
      // of midnight.
      const time = began + day * DAY + (turn * 9 + Math.floor(random() * 8)) * HOUR
      const step = `${day}.${turn}`
      await device.at(time, step)
      if (chance(0.25)) await device.setLine({ online: chance(0.6) })
      if (chance(0.04)) await device.reopen(time, step)
      // Naming `new` twice makes it twice as likely as `review`. One to four items are asked for.
      const taken = await device.call('study', pick(['new', 'review', 'new']), 1 + Math.floor(random() * 4))
      // A page that is opened anew may still show the last one.
      for (const [id, studyDay] of Object.entries(taken)) answered[id] ??= studyDay
      if (chance(0.2)) await device.call('mark')
      if (chance(0.2)) await device.call('changeSetting')
      if (chance(0.05)) await resetHistory(account)
      await device.release()
      // Not awaited yet, so that in about one case in ten the page can be reopened up to 200 ms
      // into it. The promise may then reject, and without the empty `catch` that would count as an
      // unhandled error and fail the run. Otherwise the exchange ends before the next visit
      // starts.
      const exchange = device.exchange(pick(['refresh', 'flush', 'refresh'] as const))
      if (chance(0.1)) {
        // The page is closed in the middle of it.
        exchange.catch(() => {})
        await device.page.waitForTimeout(random() * 200)
        await device.reopen(time, step)
      } else await exchange
    }
  }

  // After the last visit, which is at most 29 days and 16 hours from the start, and still before
  // the real present: even two hours further on, about ten hours are left.
  const later = began + 32 * DAY
  for (const device of devices) {
    await device.at(later, 'last')
    await device.call('rest')
    await device.setLine({ good: true, online: true })
    await device.release()
  }
  // A device sees only what others sent before its own refresh. In the first round the last device
  // can learn from the two before it, but the first learns of the last one's answers in the second
  // round. The third leaves room for what the second still sets off.
  for (let round = 0; round < 3; round++) {
    for (const device of devices) {
      await device.at(later + round * HOUR, `last ${round}`)
      await device.call('refresh')
    }
  }
  const views = []
  for (const device of devices) views.push(await device.call('view'))
  await Promise.all(devices.map(device => device.close()))
  return { account, answered, views }
}

/**
 * The limit is far above what a month can bring: 30 days with 2 visits of at most 4 answers make
 * 240.
 */
const rows = <Row = Record<string, string>>(account: Account, table: string) =>
  ask<Row[]>(account, `/rest/v1/${table}?select=*&user_id=eq.${account.id}&limit=10000`)

/**
 * Taken from the fixture's own function, so that a change to its result shows up here as a type
 * error. The import is of types alone and loads nothing.
 */
type View = ReturnType<typeof Device.view>

/** What the backend knows, as far as a device does. Times are the same moments, differently written. */
async function backendView(
  account: Account,
  { settings, progress, days }: View,
): Promise<Pick<View, 'progress' | 'marks' | 'settings' | 'plans' | 'days'>> {
  // Keeps just the fields the device's example has, so that columns known to the backend alone
  // don't count as a difference. A time such as `08:00:00+00:00` becomes `08:00:00.000Z`; an empty
  // one stays as it is.
  const like = <Row extends object>(row: Record<string, unknown>, example: Row) =>
    Object.fromEntries(
      Object.keys(example).map(name => [name, name.endsWith('_at') && row[name] ? new Date(String(row[name])).toISOString() : row[name]]),
    ) as Row
  // The names on the left follow the order of the tables in the list; change both together.
  const [words, phrases, wordMarks, phraseMarks, settingRows, dayRows] = await Promise.all(
    ['user_word_progress', 'user_phrase_progress', 'user_word_marks', 'user_phrase_marks', 'user_settings', 'study_daily'].map(table =>
      rows(account, table),
    ),
  )
  // The prefixes are those of the device's own keys and keep a word and a phrase with the same id
  // apart.
  const entries = [
    ...words.map(row => [`id:${row.word_id}`, row] as const),
    ...phrases.map(row => [`phrase:${row.phrase_id}`, row] as const),
  ]
  // Whatever the device lacks still gets its key, with `{}` as its value, so the comparison fails
  // instead of passing over it. Rows without `planned_at` give no plan.
  return {
    progress: Object.fromEntries(
      // The row's own time is the backend's.
      entries.map(([key, row]) => [key, like({ ...row, updated_at: row.client_state_updated_at }, progress[key] ?? {})]),
    ) as View['progress'],
    marks: Object.fromEntries(
      [...wordMarks, ...phraseMarks].map(row => [row.word_id ?? row.phrase_id, [row.is_mastered_override, Date.parse(row.updated_at)]]),
    ) as View['marks'],
    settings: like(settingRows[0], settings),
    plans: Object.fromEntries(
      dayRows.flatMap(row => (row.planned_at ? [[row.study_date, [row.target_new, Date.parse(row.planned_at)]]] : [])),
    ) as View['plans'],
    // A day of which only the plan is known has no counts.
    days: Object.fromEntries(
      dayRows.flatMap(({ study_date: day, ...row }) => (days[day] || Number(row.total_actions) ? [[day, like(row, days[day] ?? {})]] : [])),
    ) as View['days'],
  }
}

test('what is learned offline arrives when the network returns, and the next refresh shows it elsewhere', async () => {
  const account = await makeAccount()
  const phone = await openDevice(account, 0, 'phone', -5 * HOUR)
  const desk = await openDevice(account, 0, 'desk', 7 * HOUR)
  const devices = [phone, desk]
  for (const device of devices) {
    await device.live()
    await expect.poll(() => device.call('view')).toMatchObject({ status: '已同步' })
  }
  const status = () => phone.call('view').then(view => view.status)

  await phone.page.context().setOffline(true)
  expect(Object.keys(await phone.call('study', 'new', 4))).toHaveLength(4)
  await phone.call('rest')
  // The answers are taken at once, but the device must not claim to be in step while they wait.
  expect(await status()).not.toBe('已同步')
  await expect.poll(status).toBe('同步失败')
  // Nothing here asks for a refresh: the return of the network alone has to send the four answers.
  await phone.page.context().setOffline(false)
  await expect.poll(status).toBe('已同步')
  expect(await rows(account, 'learning_events')).toHaveLength(4)

  // Going off and on again is what makes the desk look for news. The phone has finished sending by
  // now, so its view is a fixed goal.
  await desk.page.context().setOffline(true)
  await desk.page.context().setOffline(false)
  const { progress, days } = await phone.call('view')
  await expect.poll(() => desk.call('view')).toMatchObject({ progress, days, status: '已同步' })
  for (const device of devices) await device.close()
})

for (let run = 0; run < RUNS; run++) {
  // The title carries this run's own seed, so that it can be repeated alone, as the first run.
  const seed = SEED + run
  test(`three devices of a learner agree after a month on a bad line (seed ${seed})`, async () => {
    const { account, answered, views } = await simulate(seed)
    const [first, second, third] = views
    expect(second).toEqual(first)
    expect(third).toEqual(first)
    // What waits and the status belong to the device and have no counterpart in the tables, so
    // they are checked apart.
    const { waiting, status, ...known } = first
    expect(known).toEqual(await backendView(account, first))
    expect([status, waiting.learningEvents.length]).toEqual(['已同步', 0])

    // Every answer has arrived, and is counted once, on its day.
    const ids = Object.keys(answered).sort()
    // Sixty visits should bring more than this; with a nearly empty month the comparisons below
    // would prove little.
    expect(ids.length).toBeGreaterThan(50)
    const events = [...(await rows(account, 'learning_events')), ...(await rows(account, 'phrase_learning_events'))]
    expect(events.map(event => event.event_id).sort()).toEqual(ids)
    // Each item's progress follows from all of them. A mark puts back what was known when it was set.
    const given: Record<string, number> = {}
    for (const { word_id, phrase_id } of events) given[word_id ?? phrase_id] = (given[word_id ?? phrase_id] ?? 0) + 1
    const progress = [...(await rows(account, 'user_word_progress')), ...(await rows(account, 'user_phrase_progress'))]
    const counts = progress.map(row => [row.word_id ?? row.phrase_id, Number(row.correct_count) + Number(row.wrong_count)] as const)
    // Marked items are left out on both sides. An unmarked one that has progress but no answer, or
    // answers but no progress, still fails.
    const unmarked = ([id]: readonly [string, number]) => !Object.hasOwn(known.marks, id)
    expect(Object.fromEntries(counts.filter(unmarked))).toEqual(Object.fromEntries(Object.entries(given).filter(unmarked)))

    const perDay: Record<string, number> = {}
    for (const day of Object.values(answered)) perDay[day] = (perDay[day] ?? 0) + 1
    const days = await rows<Record<string, number | string>>(account, 'study_daily')
    // Words and phrases are counted in separate columns, while `perDay` holds both together. Days
    // with a sum of 0 are dropped below, since `perDay` has no entry for them.
    const counted = days.map(day => [day.study_date, Number(day.total_actions) + Number(day.phrase_total_actions)] as const)
    expect(Object.fromEntries(counted.filter(([, count]) => count > 0))).toEqual(perDay)
  })
}
