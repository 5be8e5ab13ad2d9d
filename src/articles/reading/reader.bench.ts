/*
 * Times a long text in a browser page: its opening, a quick scroll and taps on words, each result
 * beside its limit. The steps share one page, so their order matters.
 */
import { onSourcePage, within } from '../../../tests/support/measure.ts'

/**
 * About 16.7 ms; the scroll limit of two frames is thus about 33.4 ms.
 */
const FRAME_MS = 1000 / 60

const measure = () =>
  onSourcePage(async page => {
    // The page evaluates this string, so a call carries its arguments as source text.
    const run = <T>(call: string) => page.evaluate(`import('/src/articles/long-text.fixture.ts').then(text => text.${call})`) as Promise<T>
    await run('openLongText(100000)')
    const opening = await run<number>('timeOpening()')
    const frames = await run<number[]>('timeScrolling(600)')
    const { marked, told } = await run<{ marked: number[]; told: number[] }>('timeTaps(20)')
    return [
      { label: 'the text is on the screen', value: opening, limit: 500, unit: 'ms' },
      // Browsers tell a frame's time in tenths of a millisecond.
      { label: 'a frame of a quick scroll, 99th percentile', value: within(0.99, frames), limit: 2 * FRAME_MS + 0.1, unit: 'ms' },
      { label: 'a tapped word is marked, 95th percentile', value: within(0.95, marked), limit: 2.1 * FRAME_MS, unit: 'ms' },
      { label: 'its meaning follows the wait for a second tap, 95th percentile', value: within(0.95, told), limit: 50, unit: 'ms' },
    ]
  })

export const benches = [{ name: 'an article of 100,000 words', run: measure }]
