/*
 * Builds the search pack, serves it from a local port and lets the app's own modules install it in
 * a browser page. While the pack is installed and looked through, the page's long tasks are
 * watched; after that, each beginning of each typed text is searched and timed. The times and the
 * longest task come back to Node, which sets them against the limits in `benches`.
 */
import { createReadStream } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import buildContent, { SEARCH_PACK } from '../../content/scripts/build.ts'
import { onSourcePage, within } from '../../tests/support/measure.ts'

// What people type, letter by letter, with their errors.
const TYPED = [
  ...'recieve teh came café don’t definately accomodation goverment beleive unfortunatly seperate tommorow neccessary wander st'.split(' '),
  ...['look forward to', 'take into acount', 'as well as', 'pay atention to', 'in front of', 'international'],
  ...'放弃 犹豫 可持续发展 好'.split(' '),
]
/**
 * About 16.7 ms, one picture at 60 per second: a median below it fits between two of them.
 */
const FRAME_MS = 1000 / 60

/** The pack as a deployment serves it. */
async function servePack() {
  await buildContent(undefined, [SEARCH_PACK])
  const server = createServer((request, response) => {
    // The page comes from another port and so from another origin; without this header the browser
    // would withhold the pack from it.
    response.setHeader('Access-Control-Allow-Origin', '*')
    createReadStream(join(SEARCH_PACK[0], request.url!.slice(1)))
      .on('error', () => response.destroy())
      .pipe(response)
  })
  await new Promise<void>(done => server.listen(0, '127.0.0.1', done))
  return { url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, close: () => server.close() }
}

/**
 * The inner function runs in the page and sees nothing of this module, so the address and the
 * texts go in as an argument.
 */
const measure = (url: string) =>
  onSourcePage(page =>
    page.evaluate(
      async ({ url, typed }) => {
        const { QUILLORA_SUPABASE }: typeof import('../cloud/configuration.ts') = await import('/src/cloud/configuration.ts' as string)
        const pack: typeof import('./search-pack.ts') = await import('/src/dictionary/search-pack.ts' as string)
        QUILLORA_SUPABASE.searchPackUrl = url
        // Browsers report every task that holds the page for at least 50 ms, also the one in which the modules were loaded.
        let blocked = 0
        const loaded = performance.now()
        const tasks = new PerformanceObserver(list => {
          for (const { duration, startTime } of list.getEntries()) if (startTime > loaded) blocked = Math.max(blocked, duration)
        })
        tasks.observe({ type: 'longtask' })
        await pack.install()
        await pack.status()
        // Ends the watch before the searches, so `blocked` tells of installing and looking through
        // alone.
        tasks.disconnect()

        const times: number[] = []
        for (const text of typed) {
          // “teh” makes three searches: “t”, “te” and “teh”. Each is awaited, so none waits behind
          // another and adds that to its time.
          for (let end = 1; end <= text.length; end += 1) {
            const began = performance.now()
            await pack.search(text.slice(0, end))
            times.push(performance.now() - began)
          }
        }
        return { times, blocked }
      },
      { url, typed: TYPED },
    ),
  )

export const benches = [
  {
    name: 'The offline dictionary',
    async run() {
      const pack = await servePack()
      const { times, blocked } = await measure(pack.url).finally(pack.close)
      return [
        { label: 'a search, typing errors included, median', value: within(0.5, times), limit: FRAME_MS, unit: 'ms' },
        { label: 'the same, 95th percentile', value: within(0.95, times), limit: 50, unit: 'ms' },
        { label: 'longest time for which installing held the page', value: blocked, limit: 50, unit: 'ms' },
      ]
    },
  },
]
