/*
 * Drives several browser pages, each standing for one device, on a single account and checks that
 * they end with the same learning records as the backend. `prepare` runs inside each page and
 * replaces its clock, chance and `fetch`; the test steers these from outside through the functions
 * that `openDevice` returns. `simulate` plays a month of study from one seed and hands back the
 * answers given and what each device shows at the end, and `backendView` brings the backend's rows
 * into the same shape for comparison. The server and the browser are shared by the tests, while
 * accounts and browser profiles are made anew.
 */
import { type Browser, chromium, type Page } from 'playwright'
import { createServer, type ViteDevServer } from 'vite'
import { afterAll, beforeAll, expect, inject, test } from 'vitest'
import { type Account, ask, makeAccount } from '../../tests/accounts.ts'
import { findChromium } from '../../tests/chromium.mjs'
import type * as Device from '../app/device.fixture.ts'
import { seededRandom } from '../engine/question.ts'

const HOUR = 3_600_000
const DAY = 24 * HOUR
/** The run that fails prints its seed: `SYNC_SEED=… npx vitest run --project node src/sync/devices` repeats it. */
const SEED = Number(process.env.SYNC_SEED) || Math.floor(Math.random() * 1e9)
/**
 * Each further run adds one to the seed and is a test of its own: seed 5 with 3 runs tests 5, 6
 * and 7. Unset, zero or unreadable counts as one.
 */
const RUNS = Number(process.env.SYNC_RUNS) || 1

/**
 * What a page of a test gets before its first script: a clock and chance of its own, and a line on which one request in three fails.
 * Which ones depends on the seed alone, whatever comes first.
 */
function prepare({ backend, key, session, name }: { backend: string; key: string; session: string; name: string }) {
  // This function is carried into the page as text, so its body can use nothing of this module:
  // what it needs from outside comes in through its argument.
  const page = window as unknown as Record<string, unknown>
  // Runs again at every page load, so a session that is already in the profile's storage has to
  // win over the first one.
  if (!localStorage.quillora_supabase_session_v1) localStorage.quillora_supabase_session_v1 = session
  page.QUILLORA_SUPABASE = { url: backend, publishableKey: key }
  // Without its module's helpers, a call of `__name` in the page would fail. Handing the first
  // argument back is enough.
  page.__name = (named: unknown) => named

  // Kept before `Date` is replaced: the shifted clock is worked out from the true one.
  const RealDate = Date
  let shift = 0
  // Without arguments the time is shifted, with arguments a date is what it says. The clock isn't
  // frozen: after `step` it goes on from the given moment at normal speed.
  page.Date = class extends RealDate {
    constructor(...parts: unknown[]) {
      if (parts.length > 0) super(...(parts as []))
      else super(RealDate.now() + shift)
    }
    static override now = () => RealDate.now() + shift
  }

  // The same text gives the same number. `Math.imul` keeps each product within 32 bits, and the
  // last `>>> 0` makes the result unsigned, from 0 to 2 ** 32 - 1.
  const hash = (text: string) => {
    let value = 2166136261
    for (const sign of text) value = Math.imul(value ^ sign.charCodeAt(0), 16777619)
    value = Math.imul(value ^ (value >>> 15), 2246822519)
    return (value ^ (value >>> 13)) >>> 0
  }
  let drawn = 0
  let seed = ''
  // The nth draw of a step follows from device, step and n, so it doesn't matter how much chance
  // earlier steps used up. As the hash stays below 2 ** 32, the result stays below 1, as callers
  // of `Math.random` expect.
  Math.random = () => hash(`${seed} ${drawn++}`) / 2 ** 32

  // Shared by the `fetch` below and the test, which changes it from outside. `held` has the late
  // answers that wait for `release`; `whenLate` is set while an `exchange` is under way.
  const line = {
    good: true,
    online: true,
    requests: {} as Record<string, number>,
    held: [] as (() => void)[],
    whenLate: null as (() => void) | null,
  }
  // On `window`, because the test reaches `line` and `step` by name, in strings that the page
  // evaluates as global code.
  page.line = line
  page.step = (at: number, step: string) => {
    shift = at - RealDate.now()
    seed = `${name} ${step}`
    drawn = 0
    // Requests are numbered anew in each step, so what happens to them doesn't depend on how many
    // an earlier step made.
    line.requests = {}
  }
  const realFetch = fetch
  page.fetch = async (input: string, options: RequestInit) => {
    if (!String(input).startsWith(backend)) return realFetch(input, options)
    if (!line.online) throw new TypeError('Failed to fetch')
    const path = new URL(input).pathname
    line.requests[path] = (line.requests[path] ?? 0) + 1
    // Numbered per path: requests to different paths may start in any order without trading their
    // fates.
    const draw = hash(`${seed} ${path} ${line.requests[path]}`)
    const fault = line.good || draw % 3 ? '' : ['lost', 'unanswered', 'refused', 'late'][(draw >> 8) % 4]
    // Here the backend hears nothing of the request. With `unanswered` below it has done the work
    // already, yet the page gets the same error and can't tell the two apart.
    if (fault === 'lost') throw new TypeError('Failed to fetch')
    if (fault === 'refused') return new Response('{"message":"Something went wrong"}', { status: 500 })
    const response = await realFetch(input, options)
    if (fault === 'unanswered') throw new TypeError('Failed to fetch')
    if (fault === 'late') {
      // Ends the race in `exchange` while the answer stays back. `whenLate` is still set when the
      // next statement looks at it, since the `finally` that clears it runs later; so the answer
      // lands in `held`.
      line.whenLate?.()
      // In the background it takes until the device is used again; where the learner waits for it, a moment.
      await new Promise<void>(resolve => (line.whenLate ? line.held.push(resolve) : setTimeout(resolve, 20)))
    }
    return response
  }
}

let server: ViteDevServer
let browser: Browser
beforeAll(async () => {
  // Port 0 takes any free port. Without watching and hot updates, an edited file can't reload a
  // page in the middle of a run.
  server = await createServer({ server: { port: 0, hmr: false, watch: null }, logLevel: 'error' })
  await server.listen()
  browser = await chromium.launch({ executablePath: findChromium(), args: ['--no-sandbox'] })
})
afterAll(async () => {
  // Either may be undefined when `beforeAll` failed halfway.
  await browser?.close()
  await server?.close()
})

/** A device of the account, with a browser profile of its own. */
async function openDevice(account: Account, seed: number, name: string, ahead: number) {
  // A context has its own storage, which outlives the page's reloads: that makes it a device.
  const context = await browser.newContext({ viewport: { width: 390, height: 844 } })
  const session = JSON.stringify(account.session)
  const setting = { backend: inject('backendUrl'), key: inject('publishableKey'), session, name: `${seed} ${name}` }
  // An init script runs before the page's own scripts at each load, so a reload also puts the
  // clock back to real time and `line` to good and online.
  await context.addInitScript(prepare, setting)
  const page: Page = await context.newPage()
  await page.route(/configuration\.js|app\/main\.ts/, route => route.fulfill({ contentType: 'text/javascript', body: '' }))
  if (process.env.SYNC_LOG) page.on('console', message => console.log(name, message.text()))
  page.on('pageerror', error => console.log(name, error))

  // The page imports the fixture itself, from the Vite server, and gets the same module instance
  // until it is reloaded. Arguments travel as JSON, so they must survive that.
  const call = <Name extends keyof typeof Device>(action: Name, ...words: Parameters<(typeof Device)[Name]>) =>
    page.evaluate(`import('/src/app/device.fixture.ts').then(device => device.${action}(...${JSON.stringify(words)}))`) as Promise<
      Awaited<ReturnType<(typeof Device)[Name]>>
    >
  const setLine = (line: { good?: boolean; online?: boolean }) => page.evaluate(`Object.assign(line, ${JSON.stringify(line)})`)

  return {
    name,
    page,
    call,
    setLine,
    close: () => context.close(),
    // `ahead` is how wrong the device's clock is, in milliseconds. The step's name is put between
    // single quotes, so it can't contain one.
    at: (time: number, step: string) => page.evaluate(`step(${time + ahead}, '${step}')`),
    /** The page is closed in the middle of whatever it does, and opened again. */
    async reopen(time: number, step: string) {
      await page.goto(server.resolvedUrls!.local[0])
      // After the load, which resets the clock, and before `open`, which would otherwise start at
      // the real time.
      await this.at(time, step)
      await call('open')
    },
    /** The page is opened and left to itself. */
    async live() {
      await page.goto(server.resolvedUrls!.local[0])
      await this.at(Date.now(), 'live')
      await call('open', false)
      await expect.poll(() => call('isReady')).toBe(true)
    },
    // `splice(0)` empties the list as it reads it, so each answer is let go once.
    release: () => page.evaluate('for (const answer of line.held.splice(0)) answer()'),
    /** Goes online with what waits, until that has ended or waits for an answer that is late. */
    exchange: (action: 'refresh' | 'flush') =>
      page.evaluate(`Promise.race([
        import('/src/app/device.fixture.ts').then(device => device.${action}()),
        new Promise(resolve => (line.whenLate = resolve)),
      ]).finally(() => (line.whenLate = null))`),
  }
}

/** As when a word book is deleted: every device has to take the history anew. */
const resetHistory = ({ id }: Account) =>
  ask('service', '/rest/v1/learning_history_resets?on_conflict=user_id', {
    prefer: 'resolution=merge-duplicates',
    body: { user_id: id, reset_at: new Date().toISOString() },
  })

async function simulate(seed: number) {
  // The plan of the month draws from this alone, and no draw depends on what a page answers. One
  // draw more or less changes everything after it.
  const random = seededRandom(seed)
  const chance = (share: number) => random() < share
  const pick = <T>(list: readonly T[]) => list[Math.floor(random() * list.length)]
  const account = await makeAccount()
  // Whatever the hour is: a seed stands for one month, which ends on the same study day for all three.
  const began = new Date(Date.now() - 33 * DAY).setHours(12, 0, 0, 0)
  const devices = await Promise.all(
    [-5, 0, 7].map((hours, index) => openDevice(account, seed, `device ${index}`, hours * HOUR + index * 11_000)),
  )
  // Each device gets ready on a good line; the faults begin afterwards.
  for (const device of devices) {
    await device.reopen(began, 'first')
    await device.call('refresh')
    while (!(await device.call('isReady'))) await device.page.waitForTimeout(20)
    await device.setLine({ good: false })
  }

  /** The study day of every answer. */
  const answered: Record<string, string> = {}
  for (let day = 0; day < 30; day++) {
    for (let turn = 0; turn < 2; turn++) {
      const device = pick(devices)
      // Turn 0 falls 0 to 7 hours after noon, turn 1 9 to 16 hours, so true time never runs
      // backwards between turns. Day 2, turn 1 with a drawn 7 is 2 days and 16 hours after
      // `began`. The devices' wrong clocks come on top.
      const time = began + day * DAY + (turn * 9 + Math.floor(random() * 8)) * HOUR
      const step = `${day}.${turn}`
      await device.at(time, step)
      // In the other turns the device stays as it was, so it can be offline for days.
      if (chance(0.25)) await device.setLine({ online: chance(0.6) })
      if (chance(0.04)) await device.reopen(time, step)
      const taken = await device.call('study', pick(['new', 'review', 'new']), 1 + Math.floor(random() * 4))
      // A page that is opened anew may still show the last one.
      for (const [id, studyDay] of Object.entries(taken)) answered[id] ??= studyDay
      if (chance(0.2)) await device.call('mark')
      if (chance(0.2)) await device.call('changeSetting')
      if (chance(0.05)) await resetHistory(account)
      // The device is in use again, so answers held back since an earlier turn arrive now, before
      // the next exchange.
      await device.release()
      await device.exchange(pick(['refresh', 'flush', 'refresh'] as const))
    }
  }

  const later = began + 32 * DAY
  for (const device of devices) {
    await device.at(later, 'last')
    await device.call('rest')
    await device.setLine({ good: true, online: true })
    await device.release()
  }
  // The devices take turns, so the first can't see in its first round what the others send after
  // it. Later rounds carry that back.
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

const rows = <Row = Record<string, string>>(account: Account, table: string) =>
  ask<Row[]>(account, `/rest/v1/${table}?select=*&user_id=eq.${account.id}&limit=10000`)

type View = ReturnType<typeof Device.view>

/** What the backend knows, as far as a device does. Times are the same moments, differently written. */
async function backendView(
  account: Account,
  { settings, progress, days }: View,
): Promise<Pick<View, 'progress' | 'marks' | 'settings' | 'plans' | 'days'>> {
  // Takes the fields that the device's record has and leaves out the backend's other columns.
  // Times are rewritten to one form: `08:00:00+00:00` becomes `08:00:00.000Z`. An empty time stays
  // as it is.
  const like = <Row extends object>(row: Record<string, unknown>, example: Row) =>
    Object.fromEntries(
      Object.keys(example).map(name => [name, name.endsWith('_at') && row[name] ? new Date(String(row[name])).toISOString() : row[name]]),
    ) as Row
  const [words, phrases, wordMarks, phraseMarks, settingRows, dayRows] = await Promise.all(
    ['user_word_progress', 'user_phrase_progress', 'user_word_marks', 'user_phrase_marks', 'user_settings', 'study_daily'].map(table =>
      rows(account, table),
    ),
  )
  const entries = [
    ...words.map(row => [`id:${row.word_id}`, row] as const),
    ...phrases.map(row => [`phrase:${row.phrase_id}`, row] as const),
  ]
  // A progress row that the device doesn't know still gets its key, with an empty record, so the
  // comparison fails instead of passing over it.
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

  // Cuts off the browser context itself, unlike `line.online`, so the page also gets the browser's
  // offline and online events. `call` still works, as the fixture is already loaded.
  await phone.page.context().setOffline(true)
  expect(Object.keys(await phone.call('study', 'new', 4))).toHaveLength(4)
  await phone.call('rest')
  expect(await status()).not.toBe('已同步')
  await expect.poll(status).toBe('同步失败')
  await phone.page.context().setOffline(false)
  await expect.poll(status).toBe('已同步')
  // Nothing here asked the phone to send. Exactly four rows also means that the failed attempts
  // left no answer twice.
  expect(await rows(account, 'learning_events')).toHaveLength(4)

  await desk.page.context().setOffline(true)
  await desk.page.context().setOffline(false)
  const { progress, days } = await phone.call('view')
  await expect.poll(() => desk.call('view')).toMatchObject({ progress, days, status: '已同步' })
  for (const device of devices) await device.close()
})

for (let run = 0; run < RUNS; run++) {
  const seed = SEED + run
  test(`three devices of a learner agree after a month on a bad line (seed ${seed})`, async () => {
    const { account, answered, views } = await simulate(seed)
    const [first, second, third] = views
    expect(second).toEqual(first)
    expect(third).toEqual(first)
    const { waiting, status, ...known } = first
    expect(known).toEqual(await backendView(account, first))
    expect([status, waiting.learningEvents.length]).toEqual(['已同步', 0])

    // Every answer has arrived, and is counted once, on its day.
    const ids = Object.keys(answered).sort()
    // Guards against a month in which hardly anything was studied: 60 turns ask for one to four
    // answers each.
    expect(ids.length).toBeGreaterThan(50)
    const events = [...(await rows(account, 'learning_events')), ...(await rows(account, 'phrase_learning_events'))]
    // Nothing removes duplicates here, so an answer stored twice makes the lists differ.
    expect(events.map(event => event.event_id).sort()).toEqual(ids)
    // Each item's progress follows from all of them. A mark puts back what was known when it was set.
    const given: Record<string, number> = {}
    for (const { word_id, phrase_id } of events) given[word_id ?? phrase_id] = (given[word_id ?? phrase_id] ?? 0) + 1
    const progress = [...(await rows(account, 'user_word_progress')), ...(await rows(account, 'user_phrase_progress'))]
    const counts = progress.map(row => [row.word_id ?? row.phrase_id, Number(row.correct_count) + Number(row.wrong_count)] as const)
    // Marked items are left out on both sides, because restored progress need not match the number
    // of answers.
    const unmarked = ([id]: readonly [string, number]) => !Object.hasOwn(known.marks, id)
    expect(Object.fromEntries(counts.filter(unmarked))).toEqual(Object.fromEntries(Object.entries(given).filter(unmarked)))

    const perDay: Record<string, number> = {}
    for (const day of Object.values(answered)) perDay[day] = (perDay[day] ?? 0) + 1
    const days = await rows<Record<string, number | string>>(account, 'study_daily')
    // Words and phrases are counted in separate columns, while `perDay` counts both together. Days
    // without answers, such as those with just a plan, are dropped below.
    const counted = days.map(day => [day.study_date, Number(day.total_actions) + Number(day.phrase_total_actions)] as const)
    expect(Object.fromEntries(counted.filter(([, count]) => count > 0))).toEqual(perDay)
  })
}
