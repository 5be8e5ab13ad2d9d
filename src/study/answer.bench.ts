import { mkdtempSync, rmSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { chromium, type Page } from 'playwright'
import { build } from 'vite'
import { send } from '../../server/http.ts'
import { createPage } from '../../server/page.ts'
import { findChromium } from '../../tests/chromium.mjs'
import { leaveLearner } from '../../tests/learner.ts'
import { within } from '../../tests/measure.ts'

const ANSWERS = 100
const FRAME_MS = 1000 / 60

/** Taps an option. Milliseconds until the next frame was drawn, which has to show the choice, and until the stored answer's feedback was. */
const answer = (page: Page, option: number) =>
  page.evaluate(async position => {
    const button = document.querySelectorAll<HTMLButtonElement>('[data-study-option]')[position]
    const feedback = new Promise<number>(resolve => {
      const watch = new MutationObserver(() => {
        if (document.querySelector('[data-study-phase="QUESTION"]')) return
        watch.disconnect()
        resolve(performance.now())
      })
      watch.observe(document.getElementById('content') as HTMLElement, { childList: true, subtree: true })
    })
    const began = performance.now()
    button.click()
    await new Promise(resolve => requestAnimationFrame(() => setTimeout(resolve)))
    const painted = button.matches('.correct, .wrong') ? performance.now() - began : Number.POSITIVE_INFINITY
    return { painted, stored: (await feedback) - began }
  }, option)

const phase = (page: Page, name: string) => page.waitForSelector(`[data-study-phase="${name}"]`, { state: 'attached' })

async function goOn(page: Page) {
  const detail = await page.$('[data-action="enter-item-study"]')
  await detail?.click()
  await phase(page, 'ITEM_STUDY')
  // A learner reads for longer than this.
  await page.waitForTimeout(200)
  await page.click('[data-action="next-study-item"]')
  await phase(page, 'QUESTION')
  await page.waitForTimeout(200)
}

async function measure() {
  const folder = mkdtempSync(join(tmpdir(), 'quillora-page-'))
  await build({ logLevel: 'error', build: { outDir: folder, emptyOutDir: true } })
  const files = createPage(folder)
  const server = createServer(async (request, response) => send(response, await files(request), request.method))
  await new Promise<void>(done => server.listen(0, '127.0.0.1', done))
  const browser = await chromium.launch({ executablePath: findChromium(), args: ['--no-sandbox'] })
  try {
    const page = await browser.newPage({ viewport: { width: 390, height: 844 } })
    // What the compiler puts around named functions.
    await page.addInitScript('globalThis.__name = named => named')
    const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`
    // The backend can't be reached: an answer needs none.
    const configuration = `window.QUILLORA_SUPABASE = { url: '${url}nowhere', publishableKey: '${'x'.repeat(24)}' }`
    await page.route('**/configuration.js', route => route.fulfill({ body: configuration, contentType: 'text/javascript' }))
    await page.goto(`${url}icon.svg`)
    await leaveLearner(page, { words: 10_000, learnt: 5_000, dailyNew: 40 })
    await page.goto(url)
    await page.click('[data-home-study="new"]')
    await phase(page, 'QUESTION')
    await (await page.context().newCDPSession(page)).send('Emulation.setCPUThrottlingRate', { rate: 4 })
    const times: Awaited<ReturnType<typeof answer>>[] = []
    for (let i = 0; i < ANSWERS; i++) {
      times.push(await answer(page, i % 3))
      await goOn(page)
    }
    const painted = times.map(time => time.painted)
    const stored = times.map(time => time.stored)
    return [
      { label: 'the tapped option is on the screen, 95th percentile', value: within(0.95, painted), limit: 2 * FRAME_MS, unit: 'ms' },
      { label: 'the answer is stored and its feedback drawn, 95th percentile', value: within(0.95, stored), limit: 50, unit: 'ms' },
    ]
  } finally {
    await browser.close()
    server.close()
    rmSync(folder, { recursive: true, force: true })
  }
}

export const benches = [{ name: 'answering, on a processor four times slower, from a book of 10,000 words', run: measure }]
