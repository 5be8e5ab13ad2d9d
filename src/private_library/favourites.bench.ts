/*
 * Fills a library with 5,000 favourites inside a browser page, then times opening, scrolling and
 * starring there, in that order, and sets each result beside its limit.
 */
import { onSourcePage, within } from '../../tests/support/measure.ts'

/**
 * About 16.7 ms, so two frames plus 0.1 give a scroll limit of 33.4 ms, and 2.1 frames give the
 * star 35 ms.
 */
const FRAME_MS = 1000 / 60

const measure = () =>
  onSourcePage(async page => {
    const run = <T>(call: string) =>
      page.evaluate(`import('/src/private_library/large-library.fixture.ts').then(library => library.${call})`) as Promise<T>
    await run('openLargeLibrary(5000)')
    // The browser has to find its fonts once.
    await run('timeOpening()')
    const openings: number[] = []
    for (let i = 0; i < 10; i++) openings.push(await run<number>('timeOpening()'))
    const frames = await run<number[]>('timeScrolling(300)')
    const stars = await run<number[]>('timeStar(30)')
    return [
      { label: 'the page is on the screen, slowest of 10', value: within(1, openings), limit: 100, unit: 'ms' },
      // Browsers tell a frame's time in tenths of a millisecond.
      { label: 'a frame of a quick scroll, 99th percentile', value: within(0.99, frames), limit: 2 * FRAME_MS + 0.1, unit: 'ms' },
      { label: 'a tapped star is painted, 95th percentile', value: within(0.95, stars), limit: 2.1 * FRAME_MS, unit: 'ms' },
    ]
  })

export const benches = [{ name: 'favourites, 5,000 of them', run: measure }]
