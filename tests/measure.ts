import { chromium, type Page } from 'playwright'
import { createServer } from 'vite'
import { findChromium } from './chromium.mjs'

/** The time within which this share of all the times stays: 0.5 is the median, 1 the slowest. None is left out. */
export const within = (share: number, times: readonly number[]) =>
  times.toSorted((a, b) => a - b)[Math.max(0, Math.ceil(times.length * share) - 1)]

/** A phone's page with the modules of `src/`, but without the application's start. */
export async function onSourcePage<Result>(measure: (page: Page) => Promise<Result>): Promise<Result> {
  const server = await createServer({ server: { port: 0, hmr: false, watch: null }, logLevel: 'error' })
  await server.listen()
  const browser = await chromium.launch({ executablePath: findChromium() })
  try {
    const page = await browser.newPage({ viewport: { width: 390, height: 844 } })
    await page.route('**/src/app/main.ts', route => route.abort())
    await page.goto(server.resolvedUrls?.local[0] as string)
    return await measure(page)
  } finally {
    await browser.close()
    await server.close()
  }
}
