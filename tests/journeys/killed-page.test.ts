import type { Page } from 'playwright'
import { expect, test } from 'vitest'
import type { AndroidHost } from '../../src/core/host.ts'
import { leaveLearner } from '../support/learner.ts'
import { PHONE, startPage } from '../support/page.ts'
import { whole } from '../support/whole.ts'

const LEARNERS = 4
/** For each of them; fewer when time runs out. */
const KILLS = whole ? 50 : 12
const LONGEST_MS = 120_000

const site = startPage()

/**
 * One learner's day, in the browser: the page stands in a frame that is torn away in the middle of a run of answers, right and wrong,
 * and opened again. The last one stays until the day's task is done. Gives the word of each answer whose feedback was on the screen,
 * and the words that were marked as known.
 */
async function studyAndDie([kills, longest]: [number, number]) {
  const right: Record<string, string | undefined> = {}
  const shown: string[] = []
  const known: string[] = []
  /** How long an answer takes. */
  let pace = 50
  let tappedAt = 0
  const pause = (ms: number) => new Promise(resolve => setTimeout(resolve, ms))
  for (let life = 0; ; life++) {
    const stays = life === kills || performance.now() > longest
    const frame = document.createElement('iframe')
    frame.src = '/'
    frame.style.cssText = 'width: 390px; height: 844px'
    document.body.append(frame)
    let answered = ''
    // Some answers on, at any moment of the next one.
    const enough = shown.length + Math.floor(4 * Math.random())
    let death = Number.POSITIVE_INFINITY
    while (performance.now() < death) {
      await pause(2)
      const page = frame.contentDocument as Document
      const press = (selector: string) => {
        const found = page.querySelector<HTMLButtonElement>(selector)
        found?.click()
        return found !== null
      }
      const phase = page.querySelector<HTMLElement>('[data-study-phase]')?.dataset.studyPhase
      if (phase && !stays && shown.length >= enough && death === Number.POSITIVE_INFINITY) death = performance.now() + pace * Math.random()
      if (phase === 'QUESTION') {
        const options = [...page.querySelectorAll<HTMLElement>('[data-study-option]:enabled')]
        const prompt = page.querySelector('.prompt')?.textContent ?? ''
        const known = options.find(option => option.dataset.studyOption === right[prompt])
        const tapped = known ?? options[Math.floor(Math.random() * options.length)]
        if (tapped) tappedAt = performance.now()
        tapped?.click()
        // The choice is painted at once, and with it the right option.
        const word = page.querySelector<HTMLElement>('[data-study-option].correct')?.dataset.studyOption
        if (word) {
          right[prompt] = word
          answered = word.replace('word:', '')
        }
      } else if (phase) {
        if (answered) {
          shown.push(answered)
          pace = performance.now() - tappedAt
        }
        answered = ''
        const card = page.querySelector<HTMLElement>('[data-item-study]')?.dataset.itemStudy
        if (card && Math.random() < 0.1 && press('[data-action="study-toggle-master"][aria-pressed="false"]')) known.push(card)
        else press('[data-action="enter-item-study"]') || press('[data-action="next-study-item"]')
      } else if (!press('[data-home-study="new"]')) {
        if (stays && page.querySelector('.completion')) return { shown, known }
        press('[data-action="add-more"]')
      }
    }
    frame.remove()
  }
}

interface Stored {
  events: { word_id: string; pass_number: number; first_attempt_correct: boolean }[]
  progress: {
    contentId: string
    masteryStage: string
    reviewCount: number
    day0Pass1Completed: boolean
    day0Pass2Completed: boolean
    day0Pass3Completed: boolean
  }[]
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
    const { QuilloraAndroid: host } = globalThis as { QuilloraAndroid?: AndroidHost }
    if (!host) return stored
    // There the application has them. What was looked at after an answer stands beside it.
    const owner = JSON.parse(localStorage.quillora_state).cloudOwnerId
    return {
      events: JSON.parse(host.loadPendingLearningOutbox?.(owner, 1e9) ?? ''),
      progress: Object.values(JSON.parse(host.loadLocalProgress?.(owner) ?? '').words),
      days: Object.values(JSON.parse(host.loadLocalDailyActivity?.(owner) ?? '')),
    }
  }) as Promise<Stored>

/** The counters, the progress of the words and the answers tell the same, and no pass was taken twice. */
function agree({ events, progress, days }: Stored, known: string[]) {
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
    expect(entry.reviewCount, entry.contentId).toBe(events.filter(({ word_id }) => word_id === entry.contentId).length)
    if (known.includes(entry.contentId)) expect(entry.masteryStage, entry.contentId).toBe('mastered')
    else for (const pass of [1, 2, 3] as const) expect(entry[`day0Pass${pass}Completed`]).toBe(passes.has(`${entry.contentId} ${pass}`))
  }
}

test('a page that is killed while answers are given loses none of them and counts none twice', async () => {
  const learners = Array.from({ length: LEARNERS }, async (_, learner) => {
    const page = await site.open({ ...PHONE, host: learner === 0 ? 'android' : undefined })
    // Nothing is sent: the device alone has the answers. It's the page that refuses: with a route of the browser's, every file of each
    // life would come through this process, and none out of the cache. Who is killed has no last word.
    await page.addInitScript(`globalThis.__name = named => named
      const ask = fetch
      globalThis.fetch = (address, options) =>
        String(address).includes('/v1/') ? Promise.reject(new TypeError('Failed to fetch')) : ask(address, options)
      for (const end of ['pagehide', 'unload']) addEventListener(end, event => event.stopImmediatePropagation(), true)`)
    await page.goto(`${site.url}licenses/index.html`)
    await leaveLearner(page, { words: 300, dailyNew: 6 })
    // The application has a copy of the first visit, which knew nobody.
    await page.evaluate(() => localStorage.removeItem('phone:state'))
    const { shown, known } = await page.evaluate(studyAndDie, [KILLS, LONGEST_MS] as [number, number])
    const stored = await readStored(page)
    await page.context().close()

    agree(stored, known)
    const count = (list: string[], word: string) => list.filter(other => other === word).length
    const kept = stored.events.map(event => event.word_id)
    for (const word of new Set(shown)) expect(count(kept, word), word).toBeGreaterThanOrEqual(count(shown, word))
    // With each page one answer at most was stored whose feedback nobody saw.
    expect(kept.length - shown.length).toBeLessThanOrEqual(KILLS)
    // Every word that was begun has its three passes.
    expect(stored.progress.filter(entry => !entry.day0Pass3Completed && !known.includes(entry.contentId))).toEqual([])
  })
  await Promise.all(learners)
})
