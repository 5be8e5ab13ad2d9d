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

const ANSWERS = 80

const nextPhase = (page: Page, ...phases: string[]) =>
  page.waitForSelector(phases.map(phase => `[data-study-phase="${phase}"]`).join(), { state: 'attached' })

/** Taps an option; gives the milliseconds until the frame that shows the choice, and until the one that shows the stored answer's feedback. */
const answer = (page: Page, right: boolean) =>
  page.evaluate(async wanted => {
    const buttons = [...document.querySelectorAll<HTMLButtonElement>('[data-study-option]')]
    const frame = () => new Promise<number>(resolve => requestAnimationFrame(() => setTimeout(() => resolve(performance.now()))))
    const button = buttons[wanted ? 0 : 1]
    const began = performance.now()
    const drawn = new Promise<number>(resolve => {
      const watch = new MutationObserver(() => {
        if (document.querySelector('[data-study-phase="QUESTION"]')) return
        watch.disconnect()
        resolve(performance.now())
      })
      watch.observe(document.getElementById('content')!, { childList: true, subtree: true })
    })
    button.click()
    await frame()
    const painted = button.matches('.correct, .wrong') ? performance.now() - began : Number.POSITIVE_INFINITY
    const stored = (await drawn) - began
    await frame()
    return { painted, stored, shown: performance.now() - began }
  }, right)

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
    // No backend: an answer needs none.
    await page.route('**/configuration.js', route =>
      route.fulfill({ body: `window.QUILLORA_SUPABASE = { url: '${url}nowhere', publishableKey: '${'x'.repeat(24)}' }` }),
    )
    await page.goto(`${url}icon.svg`)
    await leaveLearner(page, { words: 10_000, learnt: 5_000, dailyNew: 40 })
    await page.goto(url)
    await page.click('[data-home-study="new"]')
    await nextPhase(page, 'QUESTION')
    await (await page.context().newCDPSession(page)).send('Emulation.setCPUThrottlingRate', { rate: 4 })
    const times: Awaited<ReturnType<typeof answer>>[] = []
    for (let i = 0; i < ANSWERS; i++) {
      times.push(await answer(page, i % 2 === 0))
      if (await page.$('[data-action="enter-item-study"]')) await page.click('[data-action="enter-item-study"]')
      await nextPhase(page, 'ITEM_STUDY')
      // A learner reads for longer than this.
      await page.waitForTimeout(250)
      await page.click('[data-action="next-study-item"]')
      await nextPhase(page, 'QUESTION')
      await page.waitForTimeout(250)
    }
    const slowest = (name: keyof (typeof times)[0]) => times.map(time => time[name]).sort((a, b) => a - b)[Math.ceil(ANSWERS * 0.95) - 1]
    console.log(times.map(t => Object.values(t).map(v => v.toFixed(0)).join('/')).join(' '))
    return [
      { label: 'the tapped option is painted (95 of 100)', value: slowest('painted'), limit: 33, unit: 'ms' },
      { label: 'its answer is stored and the feedback drawn (95 of 100)', value: slowest('stored'), limit: 50, unit: 'ms' },
    ]
  } finally {
    await browser.close()
    server.close()
    rmSync(folder, { recursive: true, force: true })
  }
}

export const benches = [{ name: 'answering', run: measure }]
