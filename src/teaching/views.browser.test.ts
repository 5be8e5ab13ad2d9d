/*
 * Checks how cachedView shares, renews and forgets what it reads, and what a page shows meanwhile.
 * The reads are promises that a test settles by hand, in the order it needs, and most waiting is
 * done by moving the clock. The index into reads is the order in which the view began them, so an
 * additional read would shift the later steps.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { AppError } from '../cloud/errors.ts'
import { html } from '../core/markup.ts'
import { openTestPage } from '../core/page.fixture.ts'
import { type CloudProfile, clearAccountState, runLearningResets, state } from '../core/state.ts'
import { cachedView } from './views.ts'

/** Reads that end when the test says so. */
function slowReads() {
  const reads: { key: string; answer(value: string): void; fail(error: Error): void }[] = []
  const read = (key: string) => new Promise<string>((answer, fail) => reads.push({ key, answer, fail }))
  return { reads, read }
}
const profile = { id: 'a', role: 'teacher' } as CloudProfile

beforeEach(() => {
  openTestPage()
  // A new object for each test, so that changes to the profile don't carry over.
  state.cloudProfile = { ...profile }
})
afterEach(() => {
  vi.useRealTimers()
})

const page = { loading: html`loading`, draw: (value: string) => html`${value}`, failed: () => html`failed` }
const text = () => document.getElementById('content')?.textContent

it('shares a read, keeps its result for a while, and reads anew what was dropped meanwhile', async () => {
  // Just Date is faked. Real timers keep running, which vi.waitFor needs to poll.
  vi.useFakeTimers({ toFake: ['Date'] })
  const { reads, read } = slowReads()
  const view = cachedView(read, 30_000)
  const both = [view.load('x'), view.load('x')]
  expect(reads).toHaveLength(1)
  // The read under way is disowned, not stopped. When its answer comes, the view sees that it no
  // longer counts and begins a second one, which both callers receive.
  view.drop('x')
  reads[0].answer('before the change')
  await vi.waitFor(() => expect(reads).toHaveLength(2))
  reads[1].answer('after it')
  expect(await Promise.all(both)).toEqual(['after it', 'after it'])
  expect(await view.load('x')).toBe('after it')
  // Exactly 30 seconds is no longer fresh, as the age must be below the limit.
  vi.setSystemTime(Date.now() + 30_000)
  void view.load('x')
  expect(reads).toHaveLength(3)
  // This one keeps silent: the line was lost.
  vi.setSystemTime(Date.now() + 10_000)
  void view.load('x')
  expect(reads).toHaveLength(4)
  // It was only slow.
  reads[2].answer('late')
  await vi.waitFor(() => expect(view.peek('x')).toBe('late'))
  // The late answer removed just its own read from the list, so the newer one still counts and
  // replaces the copy.
  reads[3].answer('newest')
  await vi.waitFor(() => expect(view.peek('x')).toBe('newest'))
  expect(reads).toHaveLength(4)
})

it('shows what comes first on a page that was opened again on a slow line, and a failure once no read is left', async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  const { reads, read } = slowReads()
  const view = cachedView(read, 0)
  // The second visit comes after more than ten silent seconds and so begins a second read beside
  // the first. The clock then stands 90 seconds after the start.
  const openTwice = async () => {
    void view.show('x', page)
    vi.setSystemTime(Date.now() + 12_000)
    void view.show('x', page)
    vi.setSystemTime(Date.now() + 78_000)
  }
  await openTwice()
  // Loops over a copy, so a read begun meanwhile wouldn't be failed too.
  for (const { fail } of [...reads]) {
    fail(new Error('timed out'))
    // A real pause lets the handlers of the rejected promise run before the clock moves on.
    await new Promise(resolve => setTimeout(resolve))
    vi.setSystemTime(Date.now() + 12_000)
  }
  expect([text(), reads.length]).toEqual(['failed', 2])
  await openTwice()
  // The older read of the second pair answers, and the page takes it without waiting for the newer
  // one.
  reads[2].answer('late')
  await vi.waitFor(() => expect(text()).toBe('late'))
})

it('gives an account nothing that another one has read', async () => {
  const { reads, read } = slowReads()
  const view = cachedView(read)
  const first = view.load('x')
  clearAccountState()
  state.cloudProfile = { ...profile, id: 'b' }
  reads[0].answer('of a')
  // The read was pinned to account a, so its answer is neither returned nor kept once b is signed
  // in.
  expect(await first).toBeUndefined()
  expect(view.peek('x')).toBeUndefined()
})

it('keeps nothing of a learning history that has been replaced', async () => {
  const view = cachedView(async () => 'a deleted book')
  await view.load('x')
  // The view registered its own drop for this when it was created.
  runLearningResets()
  expect(view.peek('x')).toBeUndefined()
})

it('draws the copy at once and keeps it when a newer one cannot be had, unless the reader may not see it any more', async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  const { reads, read } = slowReads()
  const view = cachedView(read, 0)
  const shown = view.show('x', page)
  expect(text()).toBe('loading')
  reads[0].answer('one')
  await shown
  expect(text()).toBe('one')
  const again = view.show('x', page)
  expect(text()).toBe('one')
  reads[1].fail(new Error('offline'))
  await again
  expect(text()).toBe('one')
  // This one keeps silent.
  void view.show('x', page)
  vi.setSystemTime(Date.now() + 10_000)
  const refused = view.show('x', page)
  // The refusal also discards the older silent read and deletes the copy, so the failure is drawn
  // where a lost line would have left the copy standing.
  reads[3].fail(new AppError('', { status: 403 }))
  await refused
  expect([text(), view.peek('x')]).toEqual(['failed', undefined])

  // Nor does it come back when the line breaks after the refusal.
  const seen = view.show('x', page)
  reads[4].answer('two')
  await seen
  void view.show('x', page)
  vi.setSystemTime(Date.now() + 10_000)
  const last = view.show('x', page)
  // Here the older read is refused and the newer one is still open. The copy goes at once, so the
  // later offline error finds nothing to fall back on.
  reads[5].fail(new AppError('', { status: 403 }))
  reads[6].fail(new Error('offline'))
  await last
  expect([text(), view.peek('x')]).toEqual(['failed', undefined])
})
