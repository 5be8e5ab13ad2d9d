import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { NOTHING } from '../../../tests/support/nothing.ts'
import '../../../server/stand-ins/android-host.js'
import { ensureRecord } from '../../engine/daily-sync.ts'
import { normalizeProgress } from '../../engine/progress.ts'
import type { LearningEvent } from '../../engine/types.ts'
import type { AndroidHost } from '../host.ts'
import { defaultState, type State } from '../state.ts'
import * as browser from './browser-store.ts'
import * as store from './learning-store.ts'
import { loadState } from './load.ts'

interface Phone {
  refuse(member: keyof AndroidHost): void
  delay(member: keyof AndroidHost, ms: number): void
  obey(): void
  reset(): void
}
const { phone, QuilloraAndroid: host } = globalThis as unknown as { phone: Phone; QuilloraAndroid: AndroidHost }

const day = '2026-03-04'
/**
 * The count is also the time, so of two records for the day the one with more actions is the
 * newer.
 */
const daily = (totalActions: number) => ({ ...ensureRecord(null), totalActions, updatedAt: totalActions })
const learned = (id: string, updatedAt = 5) => normalizeProgress({ wordId: id, updatedAt })
const runtime = (changes: Partial<State> = {}) => ({ ...defaultState(), cloudOwnerId: 'ann', ...changes })
const event = (id: string, item: Partial<LearningEvent> = { word_id: id }) =>
  ({ event_id: `e-${id}`, user_id: 'ann', created_at: '2026-03-04T10:00:00Z', ...item }) as LearningEvent
const answer = (id: string, total: number): store.WebLearningTransaction => ({
  event: event(id),
  progressKey: `id:${id}`,
  progress: learned(id),
  dailyDate: day,
  daily: daily(total),
  runtime: runtime({ stateSavedAt: 100 + total }),
  updatedAt: 100 + total,
})
const kept = async (owner = 'ann') => {
  const { progress, activity, outbox } = await store.hydrate(owner)
  return [Object.keys(progress).sort(), activity[day]?.totalActions, outbox.map(({ event_id }) => event_id)]
}

beforeEach(async () => {
  phone.reset()
  // Has to come before the clearing: `clearOwner` throws while the application refuses.
  phone.obey()
  vi.spyOn(console, 'warn').mockReturnValue()
  for (const owner of ['ann', 'bob']) await store.clearOwner(owner)
})
afterEach(() => {
  vi.restoreAllMocks()
})

it('leaves answers to the application, with all that a killed page needs to go on', async () => {
  await store.commitLearningAnswer('ann', answer('a', 1))
  await store.commitLearningAnswer('ann', answer('b', 2))
  expect(await kept()).toEqual([['id:a', 'id:b'], 2, ['e-a', 'e-b']])
  expect(await kept('bob')).toEqual([[], undefined, []])
  expect(Object.keys((await browser.hydrate('ann')).progress)).toEqual([])
  // With this copy gone the state must come from what went along with the answers: 102 is 100 plus
  // the total of the second one.
  localStorage.removeItem('quillora_state')
  expect(loadState()).toMatchObject({ stateSavedAt: 102, cloudOwnerId: 'ann', runtimeInLearningStore: true })
  // The page died before it could say that their progress waits.
  expect((await store.hydrate('ann')).runtime?.pendingSync?.progress).toEqual({ 'id:a': 1, 'id:b': 1 })

  await store.markOutboxSynced('ann', ['e-a'])
  expect((await kept())[2]).toEqual(['e-b'])
})

it('counts an answer only when the application has stored it, however late', async () => {
  phone.delay('commitStudyAnswerAsync', 300)
  const late = store.commitLearningAnswer('ann', answer('a', 1))
  // An id without this page's own part, as an earlier page would have used it; no waiting commit
  // is found under it.
  dispatchEvent(new CustomEvent('quillora:learning-commit', { detail: { id: 'quillora-learning-1', ok: true } }))
  // 150 ms end well within the delay of 300, so a commit settled by the foreign event would win
  // the race.
  expect(await Promise.race([late, new Promise(resolve => setTimeout(resolve, 150, 'waits'))])).toBe('waits')
  await late
  phone.refuse('commitStudyAnswerAsync')
  await expect(store.commitLearningAnswer('ann', answer('b', 2))).rejects.toThrow('本地学习记录写入失败')
  expect(await kept()).toEqual([['id:a'], 1, ['e-a']])
})

it('keeps what the application refuses, and hands it over as soon as it takes it', async () => {
  phone.refuse('saveLocalProgress')
  phone.refuse('saveLocalDailyActivity')
  await store.mergeSnapshot('ann', { progress: { 'id:a': learned('a') }, activity: { [day]: daily(3) } })
  expect(await kept()).toEqual([['id:a'], 3, []])
  phone.obey()
  await store.commitLearningAnswer('ann', { ...answer('b', 4), daily: daily(4) })
  // This reading hands `a` over. The browser's day, updated at 3, loses to the application's 4 and
  // so can't set it back.
  expect(await kept()).toEqual([['id:a', 'id:b'], 4, ['e-b']])
  expect(Object.keys(JSON.parse(host.loadLocalProgress!('ann')).words)).toEqual(['a', 'b'])
  expect(await browser.hydrate('ann')).toMatchObject({ progress: NOTHING, activity: NOTHING })
})

it('fails when the application cannot read its records: nothing of them would count any more', async () => {
  await store.commitLearningAnswer('ann', answer('a', 1))
  // A refusal must not pass for an empty history, which is a valid answer.
  phone.refuse('loadLocalProgress')
  await expect(store.hydrate('ann')).rejects.toThrow('本机学习记录读取失败，请重试')
})

it('finds more unsent answers than the application hands out at a time', async () => {
  const rest = { app_state: '', daily_date: day, daily_state: daily(1) }
  const ids = Array.from({ length: 620 }, (_, at) => `w${at}`)
  // Goes past `store`, so that all 620 pile up in the application, more than the 500 it is asked
  // for in one call.
  for (const id of ids) host.commitLearningAnswer!(JSON.stringify({ event: event(id), word_state: learned(id), ...rest }))
  host.commitPhraseLearningAnswer!(JSON.stringify({ event: event('p', { phrase_id: 'p' }), phrase_state: learned('p'), ...rest }))
  // The first 500 words fill a page and move to the browser's store; the next page has 120 and
  // ends the loop, and the phrase makes 621.
  expect((await store.hydrate('ann')).outbox).toHaveLength(621)
  // Now the 500 come from the browser's store and 121 from the application.
  expect((await store.hydrate('ann')).outbox).toHaveLength(621)
})

it('replaces a history, also when the application will not let go of the old one', async () => {
  await store.commitLearningAnswer('ann', answer('old', 1))
  const anew = { progress: { 'id:new': learned('new') }, activity: { [day]: daily(7) }, outbox: [], runtime: runtime() }
  // `e-old` isn't among the known ids, so nothing is replaced yet: the answer is kept and its id
  // returned.
  expect(await store.replaceOwner('ann', anew, new Set())).toEqual(['e-old'])

  phone.refuse('clearLearningHistoryCache')
  expect(await store.replaceOwner('ann', anew, new Set(['e-old']))).toEqual([])
  // While the old history can't be removed, the owner counts as stale and answers go to the
  // browser's store.
  await store.commitLearningAnswer('ann', answer('next', 8))
  expect(await kept()).toEqual([['id:new', 'id:next'], 8, ['e-next']])
  phone.obey()
  // The removal is tried again on reading; once it succeeds, both entries are handed over.
  expect(await kept()).toEqual([['id:new', 'id:next'], 8, ['e-next']])
  expect(Object.keys(JSON.parse(host.loadLocalProgress!('ann')).words)).toEqual(['new', 'next'])
})

it('corrects a single entry, or says that it cannot', async () => {
  await store.commitLearningAnswer('ann', answer('a', 1))
  // The time goes back from 5 to 1: a repair replaces the entry even with an older one.
  await store.repairProgress('ann', 'id:a', learned('a', 1), runtime())
  expect((await store.hydrate('ann')).progress['id:a'].updatedAt).toBe(1)
  await store.repairProgress('ann', 'id:a', null, runtime())
  expect((await kept())[0]).toEqual([])
  // The refusal throws before the browser's store is changed.
  phone.refuse('repairLocalProgress')
  await expect(store.repairProgress('ann', 'id:a', null, runtime())).rejects.toThrow('本机学习记录恢复失败，请重试同步')
})
