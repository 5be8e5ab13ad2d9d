/*
 * Measures how fast the home page draws for a learner with 20,000 studied words, in a real page
 * that loads the source modules. Each start is timed after a reload; the later drawings and the
 * reading steps share the last loaded page.
 */
import { onSourcePage, within } from '../../tests/support/measure.ts'

const measure = () =>
  onSourcePage(async page => {
    const run = (call: string) =>
      page.evaluate(`import('/src/account/learner.fixture.ts').then(learner => learner.${call})`) as Promise<number[]>
    const open = async () => {
      await page.reload()
      await page.evaluate("import('/src/styles/index.css')")
      await run('signInLearner({ words: 5000, studied: 20000 })')
    }
    await open()
    // The frame is made once and handed to every start, so all seven draw the same content.
    const frame = JSON.stringify(await run('firstFrame()'))
    const starts: number[] = []
    for (let i = 0; i < 7; i++) {
      await open()
      starts.push(...(await run(`timeStart(${frame})`)))
    }
    const drawings = await run('timeDrawings(60)')
    const steps: number[] = []
    for (let i = 0; i < 5; i++) steps.push(...(await run('timeReadingSteps()')))
    const label = 'the home page after an answer, 20,000 words studied'
    return [
      { label: 'its first drawing after a start, 20,000 words studied, median', value: within(0.5, starts), limit: 16, unit: 'ms' },
      { label: `${label}, median`, value: within(0.5, drawings), limit: 16, unit: 'ms' },
      { label: `${label}, 95th percentile`, value: within(0.95, drawings), limit: 16, unit: 'ms' },
      { label: 'longest step of reading all progress after a sync', value: within(1, steps), limit: 8, unit: 'ms' },
    ]
  })

export const benches = [{ name: 'home page', run: measure }]
