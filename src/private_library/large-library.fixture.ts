/*
 * Prepares a page with a signed-in learner and a large library of favourites, and times what the
 * learner would do there. The library has to be opened first, because the three timings rely on
 * the account, the rooms, the click handler and the records that it sets up. Each timing drives
 * the real page by navigating, scrolling or clicking, and waits for frames before it reads the
 * clock.
 */
import '../styles/index.css'
import { signInLearner } from '../account/learner.fixture.ts'
import { handleClick } from '../app/commands.ts'
import { cloud } from '../cloud/cloud.ts'
import { QUILLORA_SUPABASE } from '../cloud/configuration.ts'
import { yieldStudyFeedbackFrame } from '../core/idle.ts'
import { content } from '../core/markup.ts'
import { navigateTo } from '../core/page/navigate.ts'
import { openTestPage } from '../core/page.fixture.ts'
import { addRoom } from '../core/rooms.ts'
import { state } from '../core/state.ts'
import * as studyRoom from '../study/room.ts'
import { ensureStudySession } from '../study/session.ts'
import type { Favorite } from './records.ts'
import * as room from './room.ts'
import { changeRecords, ready, systemBookId } from './store.ts'
import { favoriteLibraryItem } from './target.ts'

/** For measurements: a learner with so many favourites on the device, and a service that can't be reached. */
export async function openLargeLibrary(count: number) {
  openTestPage()
  QUILLORA_SUPABASE.url = 'http://localhost:1'
  // Fails as a browser's fetch does when there is no connection, so no answer from a service gets
  // into the timings.
  window.fetch = async () => {
    throw new TypeError('Failed to fetch')
  }
  signInLearner({ words: 100 })
  state.accessMode = 'auth'
  state.ui.lastFullSyncAt = Date.now()
  cloud.saveSession({ access_token: 'e30.e30.x', refresh_token: 'r', expires_at: 4e9, user: { id: 'ann' } })
  document.addEventListener('click', handleClick)
  addRoom('study', studyRoom)
  addRoom('private_library', room)
  const time = (i: number) => new Date(Date.UTC(2026, 0, 1) + i * 60_000).toISOString()
  await changeRecords(await ready(), async changes => {
    for (let i = 0; i < count; i++) {
      const word = `word${i}`
      const item = favoriteLibraryItem({ word, meaning: `v. 漫步；徘徊；走神${i} n. 漫步；闲逛`, wordId: crypto.randomUUID() })
      // The times lie a minute apart and are all written in the same ISO form, so comparing these
      // strings puts the entries in order of time: entry 61 begins with 2026-01-01T01:01:00.000Z.
      const membership_ops = { [systemBookId]: { present: true, order: `${time(i)}|${i}` } }
      const favorite: Favorite = { ...item, is_favorite: true, books: [systemBookId], membership_ops, added_at: time(i) }
      changes.put(`favorite:word:${word}`, favorite)
    }
    changes.put('favoriteListState', { updatedAt: Date.now() })
  })
}

/** Milliseconds until the page of favourites is on the screen. */
export async function timeOpening(): Promise<number> {
  // Leaves the favourites first, outside the measured time, so that a repeated call opens the page
  // anew.
  navigateTo('me')
  await yieldStudyFeedbackFrame()
  const began = performance.now()
  navigateTo('favorites')
  await yieldStudyFeedbackFrame()
  // Without a row on the page the result is infinite, so a failed opening breaks the limit and
  // can't pass for a fast one.
  return content().querySelector('.words .row') ? performance.now() - began : Number.POSITIVE_INFINITY
}

/** How long each of so many frames takes while the reader flies down the list, which is still growing. */
export async function timeScrolling(count: number): Promise<number[]> {
  const frames: number[] = []
  // The first frame only gives the time from which the next one is counted.
  let before = await new Promise<number>(requestAnimationFrame)
  for (let i = 0; i < count; i++) {
    window.scrollBy({ top: 300, behavior: 'instant' })
    const now = await new Promise<number>(requestAnimationFrame)
    frames.push(now - before)
    before = now
  }
  return frames
}

/** Milliseconds until a tapped star shows what it becomes, for so many taps. */
export async function timeStar(count: number): Promise<number[]> {
  ensureStudySession('new', { force: true })
  navigateTo('study')
  const times: number[] = []
  for (let i = 0; i < count; i++) {
    const star = content().querySelector<HTMLElement>('[data-action="study-toggle-favorite"]') as HTMLElement
    const was = star.getAttribute('aria-pressed')
    const began = performance.now()
    star.click()
    await yieldStudyFeedbackFrame()
    // A star that still shows its old state after the wait counts as infinitely slow.
    times.push(star.getAttribute('aria-pressed') === was ? Number.POSITIVE_INFINITY : performance.now() - began)
    // Waits outside the measured time until the star is no longer busy, so the next tap doesn't
    // meet unfinished work.
    while (star.hasAttribute('aria-busy')) await yieldStudyFeedbackFrame()
  }
  return times
}
