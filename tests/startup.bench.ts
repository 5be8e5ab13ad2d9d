/*
 * Measures how fast the built application starts for a signed-in learner, and how much script its
 * first screen needs. One unthrottled visit comes first, to weigh the script and let the service
 * worker take over; then the processor is slowed and the page is reloaded, by turns with and
 * without a network. The times come from the page's own performance entries.
 */
import { chromium } from 'playwright'
import { build } from 'vite'
import { startServer } from '../server/server.ts'
import { launchOptions } from './support/chromium.mjs'
import { within } from './support/measure.ts'

const SLOWER = 4
/**
 * For each kind: seven reloads with a network and seven without, 14 in all.
 */
const RELOADS = 7

/** A learner's second visit with a phone: the built page, signed in, a word book opened before. */
async function measure() {
  await build({ logLevel: 'error' })
  const server = await startServer({ port: 0, dataDir: null, page: 'built' })
  const browser = await chromium.launch(launchOptions())
  try {
    const answer = await fetch(`${server.url}/auth/v1/signup`, {
      method: 'POST',
      headers: { apikey: server.publishableKey, 'Content-Type': 'application/json' },
      body: JSON.stringify({ email: 'learner@example.com', password: crypto.randomUUID() }),
    })
    const session = await answer.text()
    const page = await browser.newPage({ viewport: { width: 390, height: 844 } })
    // Runs before the page's own scripts at every load. `??=` leaves a session alone that is
    // already stored, so a reload doesn't put the first one back.
    await page.addInitScript(text => {
      localStorage.quillora_supabase_session_v1 ??= text
    }, session)
    await page.goto(server.url)
    await page.locator('.home .book').waitFor()
    // The entry belongs to the document, so after each reload this waits anew.
    const begun = () => page.waitForFunction(() => performance.getEntriesByName('first_interactive').length > 0)
    await begun()
    const script = await page.evaluate(() => {
      const use = performance.getEntriesByName('first_interactive')[0].startTime
      // What comes later is fetched in the background, while the page is in use.
      const needed = (performance.getEntriesByType('resource') as PerformanceResourceTiming[]).filter(
        ({ name, initiatorType, startTime }) => name.endsWith('.js') && initiatorType !== 'fetch' && startTime < use,
      )
      return needed.reduce((sum, { encodedBodySize }) => sum + encodedBodySize, 0)
    })
    // From now on the application opens from the device.
    await page.waitForFunction(() => navigator.serviceWorker.controller)

    // Begins after the script was weighed, so it slows the reloads and not the first visit.
    await (await page.context().newCDPSession(page)).send('Emulation.setCPUThrottlingRate', { rate: SLOWER })
    const painted: number[] = []
    const usable: number[] = []
    const alone: number[] = []
    // Even rounds have a network, odd ones don't. `painted` gathers all 14 first frames, `usable`
    // and `alone` seven times each.
    for (let i = 0; i < 2 * RELOADS; i++) {
      const offline = i % 2 === 1
      await page.context().setOffline(offline)
      await page.reload()
      await begun()
      const [first, ready] = await page.evaluate(() =>
        ['first-contentful-paint', 'first_interactive'].map(name => performance.getEntriesByName(name)[0].startTime),
      )
      painted.push(first)
      ;(offline ? alone : usable).push(ready)
    }
    // The limits are handed on beside the values; nothing is compared here. The script's bytes are
    // divided by 1024 to give KB.
    return [
      { label: `first frame of a reload, processor ${SLOWER} times slower`, value: within(0.5, painted), limit: 500, unit: 'ms' },
      { label: 'usable after a reload', value: within(0.5, usable), limit: 1000, unit: 'ms' },
      { label: 'usable without a network', value: within(0.5, alone), limit: 500, unit: 'ms' },
      { label: 'script of the first screen, compressed', value: script / 1024, limit: 100, unit: 'KB' },
    ]
  } finally {
    await browser.close()
    await server.close()
  }
}

export const benches = [{ name: 'start', run: measure }]
