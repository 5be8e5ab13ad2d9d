import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { chromium, type Page } from 'playwright'
import { build, createServer } from 'vite'
import { createPage } from '../../server/page.ts'
import { launchOptions } from './chromium.mjs'
import { serve } from './site.ts'

/** The time within which this share of all the times stays: 0.5 is the median, 1 the slowest. None is left out. */
export const within = (share: number, times: readonly number[]) =>
  times.toSorted((a, b) => a - b)[Math.max(0, Math.ceil(times.length * share) - 1)]

/** A phone's page with the modules of `src/`, but without the application's start. */
export async function onSourcePage<Result>(measure: (page: Page) => Promise<Result>): Promise<Result> {
  const server = await createServer({ server: { port: 0, hmr: false, watch: null }, logLevel: 'error' })
  await server.listen()
  const browser = await chromium.launch(launchOptions())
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

/** A phone's browser on some file of the built page's site, where a learner can be left. The backend can't be reached. */
export async function onBuiltPage<Result>(measure: (page: Page, url: string) => Promise<Result>): Promise<Result> {
  const folder = mkdtempSync(join(tmpdir(), 'quillora-page-'))
  await build({ logLevel: 'error', build: { outDir: folder, emptyOutDir: true } })
  const { url, close } = await serve(createPage(folder))
  const browser = await chromium.launch(launchOptions())
  try {
    const page = await browser.newPage({ viewport: { width: 390, height: 844 } })
    // What the compiler puts around named functions.
    await page.addInitScript('globalThis.__name = named => named')
    const configuration = `window.QUILLORA_SUPABASE = { url: '${url}nowhere', publishableKey: '${'x'.repeat(24)}' }`
    await page.route('**/configuration.js', route => route.fulfill({ body: configuration, contentType: 'text/javascript' }))
    await page.route('**/nowhere/**', route => route.abort())
    await page.goto(`${url}icon.svg`)
    return await measure(page, url)
  } finally {
    await browser.close()
    close()
    rmSync(folder, { recursive: true, force: true })
  }
}
