import { chromium } from 'playwright'
import { build } from 'vite'
import { startServer } from '../server/server.ts'
import { findChromium } from './chromium.mjs'
import { within } from './measure.ts'

const SLOWER = 4
const RELOADS = 7

/** A learner's second visit with a phone: the built page, signed in, a word book opened before. */
async function measure() {
  await build({ logLevel: 'error' })
  const server = await startServer({ port: 0, dataDir: null, page: 'built' })
  const browser = await chromium.launch({ executablePath: findChromium(), args: ['--no-sandbox'] })
  try {
    const answer = await fetch(`${server.url}/auth/v1/signup`, {
      method: 'POST',
      headers: { apikey: server.publishableKey, 'Content-Type': 'application/json' },
      body: JSON.stringify({ email: 'learner@example.com', password: crypto.randomUUID() }),
    })
    const session = await answer.text()
    const page = await browser.newPage({ viewport: { width: 390, height: 844 } })
    await page.addInitScript(text => {
      localStorage.quillora_supabase_session_v1 ??= text
    }, session)
    await page.goto(server.url)
    await page.locator('.home .book').waitFor()
    await page.waitForTimeout(2000)

    await (await page.context().newCDPSession(page)).send('Emulation.setCPUThrottlingRate', { rate: SLOWER })
    const painted: number[] = []
    const usable: number[] = []
    const scripts: number[] = []
    for (let i = 0; i < RELOADS; i++) {
      await page.reload()
      await page.waitForFunction(() => performance.getEntriesByName('first_interactive').length > 0)
      const [first, ready, bytes] = await page.evaluate(() => {
        const [paint, use] = ['first-contentful-paint', 'first_interactive'].map(name => performance.getEntriesByName(name)[0].startTime)
        // What comes later is fetched in the background, while the page is in use.
        const needed = (performance.getEntriesByType('resource') as PerformanceResourceTiming[]).filter(
          ({ name, initiatorType, startTime }) => name.endsWith('.js') && initiatorType !== 'fetch' && startTime < use,
        )
        return [paint, use, needed.reduce((sum, { encodedBodySize }) => sum + encodedBodySize, 0)]
      })
      painted.push(first)
      usable.push(ready)
      scripts.push(bytes)
    }
    return [
      { label: `first frame of a reload, processor ${SLOWER} times slower`, value: within(0.5, painted), limit: 500, unit: 'ms' },
      { label: 'usable after a reload', value: within(0.5, usable), limit: 1000, unit: 'ms' },
      { label: 'script of the first screen, compressed', value: Math.max(...scripts) / 1024, limit: 100, unit: 'KB' },
    ]
  } finally {
    await browser.close()
    await server.close()
  }
}

export const benches = [{ name: 'start', run: measure }]
