import type { BrowserContext, Page } from 'playwright'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { leaveLearner } from './learner.ts'
import { PHONE, startPage } from './page.ts'

const LEARNERS = 2
const KILLS = 5

let site: Awaited<ReturnType<typeof startPage>>
beforeAll(async () => {
  site = await startPage()
})
afterAll(() => site?.close())

/**
 * Studies as fast as it can, in the page: opens a session, answers right and wrong, and tells each answer whose feedback is on the
 * screen. The last page of a learner stops at the end of the day's task, the others go on with more words.
 */
function study() {
  const right: Record<string, string | undefined> = {}
  let answered = ''
  const press = (selector: string) => {
    const found = document.querySelector<HTMLButtonElement>(selector)
    found?.click()
    return found !== null
  }
  const step = () => {
    const phase = document.querySelector<HTMLElement>('[data-study-phase]')?.dataset.studyPhase
    if (phase === 'QUESTION') {
      const options = [...document.querySelectorAll<HTMLElement>('[data-study-option]:enabled')]
      const prompt = document.querySelector('.prompt')?.textContent ?? ''
      const known = options.find(option => option.dataset.studyOption === right[prompt])
      const tapped = known ?? options[Math.floor(Math.random() * options.length)]
      tapped?.click()
      // The choice is painted at once, and with it the right option.
      const word = document.querySelector<HTMLElement>('[data-study-option].correct')?.dataset.studyOption
      if (word) answered = right[prompt] = word
    } else if (phase) {
      if (answered) (window as unknown as { shown(word: string): void }).shown(answered)
      answered = ''
      press('[data-action="enter-item-study"]') || press('[data-action="next-study-item"]')
    } else if (!press('[data-home-study="new"]') && !('last' in window)) press('[data-action="add-more"]')
    setTimeout(step, 4 * Math.random())
  }
  addEventListener('load', step)
}

interface Stored {
  events: { word_id: string; pass_number: number; first_attempt_correct: boolean }[]
  progress: { wordId: string; reviewCount: number; day0Pass1Completed: boolean; day0Pass2Completed: boolean; day0Pass3Completed: boolean }[]
  days: { totalActions: number; correctAnswers: number; wrongAnswers: number; newLearned: number; newWordIds: string[] }[]
}

/** What the device holds of the account. */
const readStored = (page: Page) =>
  page.evaluate(async () => {
    const opening = indexedDB.open('quillora_learning_v1')
    const database = await new Promise<IDBDatabase>(done => {
      opening.onsuccess = () => done(opening.result)
    })
    const values = async (name: string) => {
      const reading = database.transaction(name).objectStore(name).getAll()
      await new Promise(done => {
        reading.onsuccess = done
      })
      return reading.result.map(({ value }) => value)
    }
    const stored = { events: await values('learning_outbox'), progress: await values('progress'), days: await values('daily') }
    database.close()
    return stored
  }) as Promise<Stored>

/** Ends the page's process, as a phone does that needs the memory. */
async function kill(context: BrowserContext, page: Page) {
  const session = await context.newCDPSession(page)
  const crashed = page.waitForEvent('crash')
  session.send('Page.crash').catch(() => {})
  await crashed
  await page.close()
}

/** The counters, the progress of the words and the answers tell the same, and no pass was taken twice. */
function agree({ events, progress, days }: Stored) {
  const counted = { totalActions: events.length, correctAnswers: 0, wrongAnswers: 0, newLearned: progress.length }
  const passes = new Set<string>()
  for (const { word_id, pass_number, first_attempt_correct: right } of events) {
    counted[right ? 'correctAnswers' : 'wrongAnswers'] += 1
    if (!right) continue
    const pass = `${word_id} ${pass_number}`
    expect(passes, pass).not.toContain(pass)
    passes.add(pass)
  }
  if (events.length > 0) expect(days[0]).toMatchObject(counted)
  for (const entry of progress) {
    expect(entry.reviewCount, entry.wordId).toBe(events.filter(({ word_id }) => word_id === entry.wordId).length)
    for (const pass of [1, 2, 3] as const) expect(entry[`day0Pass${pass}Completed`]).toBe(passes.has(`${entry.wordId} ${pass}`))
  }
}

/** One learner's day on a phone that kills the page again and again. */
async function studyAndDie() {
  const shown: string[] = []
  const first = await site.open(PHONE)
  const context = first.context()
  await first.goto(`${site.url}icon.svg`)
  await leaveLearner(first, { words: 300, dailyNew: 6 })
  await context.exposeFunction('shown', (word: string) => shown.push(word))
  // Nothing is sent: the device alone has the answers.
  await context.route(/\/(auth|rest|functions)\/v1\//, route => route.abort())
  await context.addInitScript(`globalThis.__name = named => named; (${study})()`)
  for (let death = 1; death <= KILLS; death++) {
    const page = await context.newPage()
    await page.goto(site.url)
    await page.waitForSelector('[data-study-phase]')
    await page.waitForTimeout(Math.random() * 400)
    await kill(context, page)
  }
  const last = await context.newPage()
  await last.addInitScript('window.last = true')
  await last.goto(site.url)
  await last.getByText('今日新词学习完成').waitFor({ timeout: 120_000 })
  const stored = await readStored(last)
  await context.close()

  agree(stored)
  const count = (list: string[], word: string) => list.filter(other => other === word).length
  const kept = stored.events.map(event => event.word_id)
  for (const word of new Set(shown)) expect(count(kept, word), word).toBeGreaterThanOrEqual(count(shown, word))
  // With each page one answer at most was stored whose feedback nobody saw.
  expect(kept.length - shown.length).toBeLessThanOrEqual(KILLS)
  // Every word that was begun has its three passes.
  expect(stored.progress.filter(entry => !entry.day0Pass3Completed)).toEqual([])
  return shown.length
}

test('a page that is killed while answers are given loses none of them and counts none twice', async () => {
  const answers = await Promise.all(Array.from({ length: LEARNERS }, studyAndDie))
  expect(Math.min(...answers)).toBeGreaterThan(KILLS)
}, 600_000)
