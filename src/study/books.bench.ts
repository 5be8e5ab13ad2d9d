import { chromium } from 'playwright'
import { createServer } from 'vite'
import { findChromium } from '../../tests/chromium.mjs'

const WORDS = 10_000
const ROUNDS = 7
const FRAME_MS = 1000 / 60

async function measure() {
  const server = await createServer({ server: { port: 0, hmr: false, watch: null }, logLevel: 'error' })
  await server.listen()
  const browser = await chromium.launch({ executablePath: findChromium() })
  try {
    const page = await browser.newPage({ viewport: { width: 390, height: 844 } })
    // The page without the application's start.
    await page.route('**/src/app/main.ts', route => route.abort())
    await page.goto(server.resolvedUrls?.local[0] as string)
    const run = <T>(call: string) => page.evaluate(`import('/src/study/large-book.fixture.ts').then(book => book.${call})`) as Promise<T>
    await run(`storeBook(${WORDS})`)
    const opened: number[] = []
    const typed: number[][] = []
    for (let i = 0; i < ROUNDS; i++) {
      await page.reload()
      await page.evaluate("import('/src/styles/index.css')")
      opened.push(await run('openBook()'))
      typed.push(await run('search("tionmen")'))
    }
    // The quickest round is the one that the machine's other work disturbed least.
    const letters = typed[0].map((_, letter) => Math.min(...typed.map(round => round[letter])))
    return [
      { label: `a stored book of ${WORDS} words is ready`, value: Math.min(...opened), limit: 150, unit: 'ms' },
      { label: 'slowest letter typed in the search, with the new list', value: Math.max(...letters), limit: FRAME_MS, unit: 'ms' },
    ]
  } finally {
    await browser.close()
    await server.close()
  }
}

export const benches = [{ name: 'word books', run: measure }]
