import { chromium } from 'playwright'
import { createServer } from 'vite'
import { findChromium } from '../../tests/chromium.mjs'

async function measure() {
  const server = await createServer({ server: { port: 0, hmr: false, watch: null }, logLevel: 'error' })
  await server.listen()
  const browser = await chromium.launch({ executablePath: findChromium() })
  try {
    const page = await browser.newPage({ viewport: { width: 390, height: 844 } })
    // The page without the application's start.
    await page.route('**/src/app/main.ts', route => route.abort())
    await page.goto(server.resolvedUrls?.local[0] as string)
    const run = (call: string) => page.evaluate(`import('/src/account/learner.fixture.ts').then(learner => learner.${call})`)
    await page.evaluate("import('/src/styles/index.css')")
    await run('signInLearner({ words: 5000, studied: 20000 })')
    // Of everything that is measured again and again, the quickest is what the machine's other work disturbed least.
    const drawings = (await run('timeDrawings(60)')) as number[]
    const rounds: number[][] = []
    for (let i = 0; i < 5; i++) rounds.push((await run('timeBackgroundSteps()')) as number[])
    const steps = rounds[0].map((_, step) => Math.min(...rounds.map(round => round[step])))
    return [
      { label: 'the home page after an answer, 20,000 words studied', value: Math.min(...drawings), limit: 16, unit: 'ms' },
      { label: 'longest step of a count in the background', value: Math.max(...steps), limit: 8, unit: 'ms' },
    ]
  } finally {
    await browser.close()
    await server.close()
  }
}

export const benches = [{ name: 'home page', run: measure }]
