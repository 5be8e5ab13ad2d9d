/*
 * Lets two devices of one account study made-up words over simulated days, with a poor line and
 * books that come and go, and then checks that both devices and the service agree. All the chances
 * are drawn from one seeded sequence in simulate, which returns the views of the devices and the
 * item of each answer. The test then asks the service which entries are left and measures
 * everything by them: answers on those must be stored exactly once, and answers on vanished ones
 * not at all. The devices start before all tests and stop after them.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { seededRandom } from '../../src/engine/question.ts'
import { ask, makeAccount } from '../support/accounts.ts'
import { openDevice, startDevices, stopDevices } from '../support/devices.ts'
import { whole } from '../support/whole.ts'

const HOUR = 3_600_000
const DAYS = 15
/** The run that fails prints its seed: `SYNC_SEED=… npx vitest run tests/journeys/own-books` repeats it. */
const SEED = Number(process.env.SYNC_SEED) || Math.floor(Math.random() * 1e9)
/**
 * Each run has its own seed and its own account, so the runs don't depend on one another.
 */
const RUNS = whole ? 10 : 1
const WORDS = ['blorptan', 'quevnik', 'zamdrelo', 'frindlow', 'grastove', 'plimsket', 'vorndale', 'skribbet', 'thwimple', 'dronkish']

beforeAll(startDevices)
afterAll(stopDevices)

async function simulate(seed: number) {
  // Every draw takes the next number of one sequence. Adding, removing or moving a draw changes
  // all that follow, and a seed printed earlier then no longer repeats its run.
  const random = seededRandom(seed)
  const chance = (share: number) => random() < share
  const pick = <T>(list: readonly T[]) => list[Math.floor(random() * list.length)]
  const account = await makeAccount()
  const books: { title: string; id: string }[] = []
  let made = 0
  /** Most of its words stand in another one as well. */
  async function make() {
    const title = `第${++made}本`
    // Starts at 0 to 4 and takes six of the ten words. Even the farthest pair, words 0 to 5 and 4
    // to 9, has two in common, so a deleted book leaves some of its words alive in the other one.
    const from = Math.floor(random() * 5)
    const items = WORDS.slice(from, from + 6).map((word, at) => ({
      input_text: word,
      display_text: word,
      meaning_zh: `n. 某物${word}`,
      source_metadata: { source_order: at + 1 },
    }))
    const request = { p_request_id: crypto.randomUUID(), p_title: title, p_description: '', p_source_type: 'pasted_pairs', p_items: items }
    const body = { p_request: request, p_complete_import: false }
    const { wordbook_id: id } = await ask<{ wordbook_id: string }>(account, '/rest/v1/rpc/create_member_personal_wordbook', { body })
    books.push({ title, id })
  }
  await make()
  await make()

  // Noon, 18 days back. The turns fill the first 15 days and the last rounds come 17 days after
  // the start, so the simulated time stays behind the real one.
  const began = new Date(Date.now() - (DAYS + 3) * 24 * HOUR).setHours(12, 0, 0, 0)
  const devices = await Promise.all([-5, 7].map((hours, index) => openDevice(account, seed, `device ${index}`, hours * HOUR)))
  for (const device of devices) {
    await device.reopen(began, 'first')
    await device.call('refresh')
    await expect.poll(() => device.call('isReady')).toBe(true)
    await device.call('openBook', 'own', pick(books).title)
  }

  /** Which item each answer was on. */
  const answered: Record<string, string> = {}
  // Thirty turns, half a day apart. One device is drawn for each, so the other may fall behind for
  // several turns.
  for (let turn = 0; turn < 2 * DAYS; turn++) {
    const device = pick(devices)
    const [time, step] = [began + turn * 12 * HOUR, String(turn)]
    await device.at(time, step)
    await device.setLine({ good: false, online: chance(0.8) })
    if (chance(0.05)) await device.reopen(time, step)
    await device.call('study', pick(['new', 'review', 'new']), 1 + Math.floor(random() * 6))
    // Collected after each study, since a later reopening or a deleted book could take the answers
    // out of the device's reach.
    Object.assign(answered, await device.call('answeredItems'))
    await device.release()
    if (chance(0.15)) {
      // Taken out of the list in the same step, so a later pick can't choose a book that is gone.
      // The new one made below brings the number back to two.
      const [{ id }] = books.splice(Math.floor(random() * books.length), 1)
      await device.setLine({ good: true, online: true })
      // In the application, or in one that nobody has open any more.
      if (chance(0.5)) await device.call('removeBook', id)
      else await ask(account, '/rest/v1/rpc/library_delete_wordbook', { body: { p_wordbook_id: id } })
      await make()
      await device.call('openBook', 'own', pick(books).title)
      await device.setLine({ good: false })
    }
    await device.exchange(pick(['refresh', 'flush']))
  }

  // One round isn't enough: the first device refreshes before the second has sent its answers, and
  // gets them in the next round at the earliest.
  for (let round = 0; round < 3; round++) {
    for (const device of devices) {
      await device.at(began + (DAYS + 2) * 24 * HOUR + round * HOUR, `last ${round}`)
      await device.call('rest')
      await device.setLine({ good: true, online: true })
      await device.release()
      await device.call('refresh')
    }
  }
  // Read after both devices have finished all rounds. A view taken in between would show a state
  // that the other could still change.
  const views = []
  for (const device of devices) views.push(await device.call('view'))
  await Promise.all(devices.map(device => device.close()))
  return { account, answered, views }
}

for (let run = 0; run < RUNS; run++) {
  // Counts up from the base seed. A failing run can be repeated by giving the seed in its title,
  // which then is the first one.
  const seed = SEED + run
  test(`what is learned of a word lasts as long as one of its own word books, on every device (seed ${seed})`, async () => {
    const { account, answered, views } = await simulate(seed)

    const rows = (table: string, owner = 'user_id') =>
      ask<Record<string, string>[]>(account, `/rest/v1/${table}?select=*&${owner}=eq.${account.id}&limit=10000`)
    // The entries that still exist on the service. An entry outlives a deleted book if another
    // book has it, so this set decides which answers should be left.
    const left = new Set((await rows('user_vocabulary_entries', 'owner_id')).map(({ id }) => id))
    const known = views.map(({ progress, status, waiting, days }) => {
      // The progress keys carry a prefix in front of the entry's id, which has to go before the
      // two can be compared.
      const words = Object.keys(progress).filter(key => left.has(key.replace('unmatched:', '')))
      return { words: words.sort(), status, waiting: waiting.learningEvents, days }
    })
    expect(known[1]).toEqual(known[0])
    expect(known[0]).toMatchObject({ status: '已同步', waiting: [] })
    const given = Object.entries(answered).filter(([, item]) => left.has(item))
    // Without this, a run in which no answered word survived would compare empty lists and pass.
    expect(given.length).toBeGreaterThan(0)
    const events = await rows('user_unmatched_learning_events')
    // Sorted lists of ids and not sets, so an event that was stored twice fails as surely as one
    // that was lost or one whose word is gone.
    expect(events.map(event => event.event_id).sort()).toEqual(given.map(([id]) => id).sort())
    const counts = (await rows('user_unmatched_word_progress')).map(row => [row.user_entry_id, +row.correct_count + +row.wrong_count])
    const times = (item: string) => given.filter(([, answeredItem]) => answeredItem === item).length
    // An item with three surviving answers, two right and one wrong, must have counters that add
    // up to 2 + 1 = 3. Comparing whole objects also catches progress of an item that has no
    // answer.
    expect(Object.fromEntries(counts)).toEqual(Object.fromEntries(given.map(([, item]) => [item, times(item)])))
  })
}
