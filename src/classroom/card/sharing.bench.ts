/*
 * Times 200 pieces of a drawn line in a source page and sets the 95th percentile of painting and
 * of composing against their limits.
 */
import { onSourcePage, within } from '../../../tests/support/measure.ts'
import { FRAME_MS } from '../../study/answer.bench.ts'

const PIECES = 200

const measure = () =>
  onSourcePage(async page => {
    // Passed as a string, so that the import happens in the page; only the two arrays of
    // milliseconds come back.
    const { painted, composed } = (await page.evaluate(
      `import('/src/classroom/card/sharing.bench-page.ts').then(writing => writing.timeWriting(${PIECES}))`,
    )) as Record<'painted' | 'composed', number[]>
    return [
      { label: 'a line that is drawn is on the screen, 95th percentile', value: within(0.95, painted), limit: 2 * FRAME_MS, unit: 'ms' },
      { label: 'composing a shared frame, 95th percentile', value: within(0.95, composed), limit: 8, unit: 'ms' },
    ]
  })

export const benches = [{ name: 'writing on a card that a class sees', run: measure }]
