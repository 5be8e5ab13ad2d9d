/*
 * Measures how quickly two practice screens react with a book of 5,000 words: answering in a
 * whole-book review and typing in the spelling practice. Each bench prepares a learner, opens the
 * built page, slows the processor and takes 60 samples. It returns 95th percentiles, each with the
 * limit it is held to.
 */
import type { Page } from 'playwright'
import { leaveLearner } from '../../tests/support/learner.ts'
import { onBuiltPage, within } from '../../tests/support/measure.ts'
import { answer, FRAME_MS, goOn, phase } from '../study/answer.bench.ts'

/**
 * Must be even, because `leaveRound` cuts the list at its half.
 */
const WORDS = 5000
const STEPS = 60

const slowDown = async (page: Page) => (await page.context().newCDPSession(page)).send('Emulation.setCPUThrottlingRate', { rate: 4 })

/** A round that an earlier visit has left, with half of its words passed. */
const leaveRound = (page: Page, owner: string) =>
  page.evaluate(
    async ({ owner, count }) => {
      // This function runs in the page and can't see the constants above, so owner and count are
      // passed in. The stores are created only when the database doesn't exist yet.
      const opening = indexedDB.open('quillora-book-review-v1', 1)
      opening.onupgradeneeded = () => {
        for (const name of ['rounds', 'answers']) opening.result.createObjectStore(name, { keyPath: 'key' })
      }
      const database = await new Promise<IDBDatabase>(done => {
        opening.onsuccess = () => done(opening.result)
      })
      const members = Array.from({ length: count }, (_, i) => `word:word-${i}`)
      const occurred_at = new Date().toISOString()
      // With 5,000 members the slice starts at 2,500, so `word-2500` to `word-4999` are passed and
      // the first half is still to be asked.
      const items = members.slice(count / 2).map(content_key => ({
        content_key,
        answer_events: [{ event_id: content_key, source: 'book', occurred_at, correct: true }],
        completed: true,
        needs_relearn: false,
        correct_streak: 1,
        last_attempt_at: occurred_at,
      }))
      const transaction = database.transaction('rounds', 'readwrite')
      // Begins a second in the past, so that the answers made above don't lie before the start of
      // their round.
      const round = { id: crypto.randomUUID(), scope: 'word:ielts', startedAt: Date.now() - 1000, members, items }
      transaction.objectStore('rounds').put({ ...round, key: `${owner}|word:ielts` })
      // Waits for the commit, not just for the put: the page is loaded next and has to find the
      // round.
      await new Promise(done => {
        transaction.oncomplete = done
      })
      database.close()
    },
    { owner, count: WORDS },
  )

const review = () =>
  onBuiltPage(async (page, url) => {
    const owner = await leaveLearner(page, { words: WORDS, learnt: WORDS, dailyNew: 40 })
    await leaveRound(page, owner)
    await page.goto(url)
    await page.click('[data-action="book-review"]')
    await phase(page, 'QUESTION')
    // Slowed only now, so that loading the page and opening the round don't take four times as
    // long.
    await slowDown(page)
    const times: Awaited<ReturnType<typeof answer>>[] = []
    for (let step = 0; step < STEPS; step++) {
      times.push(await answer(page, step % 3))
      // Where a button to go on appears it is pressed; otherwise the screen gets 400 ms to move on
      // by itself. Neither is part of the times taken by `answer`.
      if (await page.$('[data-action="enter-item-study"]')) await goOn(page)
      else await page.waitForTimeout(400)
    }
    const painted = times.map(time => time.painted)
    const stored = times.map(time => time.stored)
    return [
      { label: 'the tapped option is on the screen, 95th percentile', value: within(0.95, painted), limit: 2 * FRAME_MS, unit: 'ms' },
      { label: 'the answer is stored and what follows drawn, 95th percentile', value: within(0.95, stored), limit: 50, unit: 'ms' },
    ]
  })

const spelling = () =>
  onBuiltPage(async (page, url) => {
    await leaveLearner(page, { words: WORDS, learnt: 0, dailyNew: 40 })
    await page.goto(url)
    await page.click('[data-route="audio-dictation"]')
    await page.click('[data-audio-action="save-spelling-mode"]')
    await slowDown(page)
    // The loop runs inside the page, so the trips between the test and the browser aren't
    // measured.
    const times = await page.evaluate(async steps => {
      const field = document.querySelector('.spelling .answer input') as HTMLInputElement
      const painted: number[] = []
      for (let step = 0; step < steps; step++) {
        const began = performance.now()
        field.value += 'a'
        field.dispatchEvent(new InputEvent('input', { bubbles: true }))
        // A timeout set in an animation frame runs after that frame has been drawn, so the time
        // includes layout and paint.
        await new Promise(resolve => requestAnimationFrame(() => setTimeout(resolve)))
        painted.push(performance.now() - began)
        // Lets work that follows a letter settle, outside the measured time.
        await new Promise(resolve => setTimeout(resolve, 60))
      }
      return painted
    }, STEPS)
    return [{ label: 'a typed letter is on the screen, 95th percentile', value: within(0.95, times), limit: 2 * FRAME_MS, unit: 'ms' }]
  })

export const benches = [
  { name: 'reviewing a whole book of 5,000 words, on a processor four times slower', run: review },
  { name: 'spelling a book of 5,000 words, on a processor four times slower', run: spelling },
]
