/*
 * Measures in a built page how soon a tapped option shows the choice, and how soon the feedback of
 * the stored answer replaces it. After the set-up, answer and goOn take turns: answer needs a
 * question on the screen, and goOn walks through the item's study page to the next one. The times
 * are then reduced to 95th percentiles with a limit each.
 */
import type { Page } from 'playwright'
import { leaveLearner } from '../../tests/support/learner.ts'
import { onBuiltPage, within } from '../../tests/support/measure.ts'

const ANSWERS = 100
/**
 * About 16.7 ms, one frame at 60 per second; the limit of two frames is about 33.3 ms.
 */
export const FRAME_MS = 1000 / 60

/** Taps an option. Milliseconds until the next frame was drawn, which has to show the choice, and until what follows the stored answer was. */
export const answer = (page: Page, option: number) =>
  page.evaluate(async position => {
    const button = document.querySelectorAll<HTMLButtonElement>('[data-study-option]')[position]
    // Set up before the click, so that the redraw can't be missed. Changes that leave the old
    // button in the document, such as its new classes, don't count.
    const feedback = new Promise<number>(resolve => {
      const watch = new MutationObserver(() => {
        if (button.isConnected) return
        watch.disconnect()
        resolve(performance.now())
      })
      watch.observe(document.getElementById('content') as HTMLElement, { childList: true, subtree: true })
    })
    const began = performance.now()
    button.click()
    // An animation frame callback runs before its frame is painted; the timeout inside it runs
    // afterwards.
    await new Promise(resolve => requestAnimationFrame(() => setTimeout(resolve)))
    // A choice that isn't marked by then counts as infinitely late, so it can't pass for a fast
    // one.
    const painted = button.matches('.correct, .wrong') ? performance.now() - began : Number.POSITIVE_INFINITY
    return { painted, stored: (await feedback) - began }
  }, option)

export const phase = (page: Page, name: string) => page.waitForSelector(`[data-study-phase="${name}"]`, { state: 'attached' })

export async function goOn(page: Page) {
  // The button is there only after a wrong answer; a right one opens the study page by itself.
  const detail = await page.$('[data-action="enter-item-study"]')
  await detail?.click()
  await phase(page, 'ITEM_STUDY')
  // A learner reads for longer than this. Of two taps in a moment only the first counts.
  await page.waitForTimeout(350)
  await page.click('[data-action="next-study-item"]')
  await phase(page, 'QUESTION')
  await page.waitForTimeout(350)
}

const measure = () =>
  onBuiltPage(async (page, url) => {
    await leaveLearner(page, { words: 10_000, learnt: 5_000, dailyNew: 40 })
    await page.goto(url)
    await page.click('[data-home-study="new"]')
    await phase(page, 'QUESTION')
    // Slowed down only now, so that loading the page and starting the session don't take four
    // times as long.
    await (await page.context().newCDPSession(page)).send('Emulation.setCPUThrottlingRate', { rate: 4 })
    const times: Awaited<ReturnType<typeof answer>>[] = []
    for (let i = 0; i < ANSWERS; i++) {
      // Goes through the first three positions in turn, so the taps don't all fall on the same
      // place.
      times.push(await answer(page, i % 3))
      await goOn(page)
    }
    const painted = times.map(time => time.painted)
    const stored = times.map(time => time.stored)
    return [
      { label: 'the tapped option is on the screen, 95th percentile', value: within(0.95, painted), limit: 2 * FRAME_MS, unit: 'ms' },
      { label: 'the answer is stored and its feedback drawn, 95th percentile', value: within(0.95, stored), limit: 50, unit: 'ms' },
    ]
  })

export const benches = [{ name: 'answering, on a processor four times slower, from a book of 10,000 words', run: measure }]
