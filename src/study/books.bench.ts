/*
 * Measures how long a stored book of 10,000 words takes to open and to search, and returns
 * labelled values with their limits. The book is stored once, then nine rounds reload the page and
 * time both.
 */
import { onSourcePage, within } from '../../tests/support/measure.ts'

const WORDS = 10_000
const ROUNDS = 9
const FRAME_MS = 1000 / 60

const measure = () =>
  onSourcePage(async page => {
    const run = <T>(call: string) => page.evaluate(`import('/src/study/large-book.fixture.ts').then(book => book.${call})`) as Promise<T>
    await run(`storeBook(${WORDS})`)
    const opened: number[] = []
    const typed: number[] = []
    for (let i = 0; i < ROUNDS; i++) {
      // The reload drops modules and memory, so no opening profits from the round before.
      await page.reload()
      opened.push(await run<number>('openBook()'))
      typed.push(...(await run<number[]>('search("tionmen")')))
    }
    return [
      { label: `a stored book of ${WORDS} words is ready, median`, value: within(0.5, opened), limit: 150, unit: 'ms' },
      { label: 'the same, slowest', value: within(1, opened), limit: 150, unit: 'ms' },
      {
        label: 'a letter typed in the search, with the new list, 95th percentile',
        value: within(0.95, typed),
        limit: FRAME_MS,
        unit: 'ms',
      },
    ]
  })

export const benches = [{ name: 'word books', run: measure }]
