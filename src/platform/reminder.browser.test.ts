/*
 * Tests the daily study reminder: how its settings are read, when and through whom it is shown,
 * what it says, and how the form saves it. Before each test the clock is set to 19:59 on 10 March
 * 2026, with ann signed in, permission granted and a service worker whose notifications land in
 * `shown`. The tests on timing store settings, start the schedule and move the clock on. Two
 * others put a desktop or Android host on the global object, which then takes the browser's place.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { features } from '../core/features.ts'
import type { DesktopHost } from '../core/host.ts'
import { navigateTo } from '../core/page/navigate.ts'
import { openTestPage } from '../core/page.fixture.ts'
import { browserDailyReminderSettings, browserReminderNextAt } from '../core/settings/reminder-settings.ts'
import { type CloudProfile, state } from '../core/state.ts'
import { normalizeProgress } from '../engine/progress.ts'
import { nextNaturalDay } from '../engine/study-day.ts'
import { setProgress } from '../learning/progress.ts'
import { cancelStudyDayBoundaryRefresh } from '../learning/study-day.ts'
import { openLearner } from '../study/study.fixture.ts'
import {
  browserReminderBody,
  reminderSubmits,
  renderStudyReminder,
  scheduleBrowserDailyReminder,
  sendBrowserDailyReminder,
} from './reminder.ts'

/**
 * Ends in the id of the account that `beforeEach` signs in; with another one, `store` would write
 * where the reminder doesn't read.
 */
const KEY = 'quillora_browser_reminder_v1:ann'
/**
 * Months count from 0, so 2 is March. The time is one minute before the 20:00 that the tests
 * store.
 */
const EVENING = new Date(2026, 2, 10, 19, 59)
const shown = vi.fn()
const refresh = vi.fn(async () => {})
let permission: NotificationPermission

beforeEach(() => {
  // What isn't listed, such as `setInterval` and microtasks, stays real.
  vi.useFakeTimers({ now: EVENING, toFake: ['setTimeout', 'clearTimeout', 'Date'] })
  localStorage.clear()
  openTestPage({ 'study-reminder': { draw: renderStudyReminder } })
  Object.assign(state, { cloudProfile: { id: 'ann' } as CloudProfile, cloudOwnerId: 'ann', accessMode: 'auth' })
  shown.mockReset()
  features.profileRefresh = { refreshCloudProfileIfNeeded: refresh }
  permission = 'granted'
  // As phones have it: the page itself can't show any.
  vi.stubGlobal(
    'Notification',
    class {
      /**
       * A getter, so a test can change `permission` after the stub is in place.
       */
      static get permission() {
        return permission
      }
      static requestPermission = async () => permission
      constructor() {
        throw new TypeError('Illegal constructor')
      }
    },
  )
  const registration = { showNotification: shown } as unknown as ServiceWorkerRegistration
  // Both ways to a registration lead to the same stub, so the tests hold whichever the reminder
  // uses, and no worker has to be installed.
  vi.spyOn(navigator.serviceWorker, 'getRegistration').mockResolvedValue(registration)
  vi.spyOn(navigator.serviceWorker, 'ready', 'get').mockResolvedValue(registration)
})
afterEach(() => {
  vi.useRealTimers()
  // Takes away the hosts that single tests put there; the next test would otherwise run as a
  // desktop application or a phone.
  vi.unstubAllGlobals()
  // Also gives back the real `Date.now`, which one test holds at a fixed moment.
  vi.restoreAllMocks()
})

const store = (settings: object) => localStorage.setItem(KEY, JSON.stringify(settings))

it('reads what is stored within its bounds', () => {
  const read = (settings: object) => {
    store(settings)
    const { enabled, hour, minute } = browserDailyReminderSettings()
    return [enabled, hour, minute]
  }
  expect(read({ enabled: true, hour: 27, minute: -5 })).toEqual([true, 23, 0])
  // Only a real `true` switches the reminder on, so 1 doesn't. An hour that is no number falls
  // back to 20, and 7.9 loses its fraction.
  expect(read({ enabled: 1, hour: 'x', minute: 7.9 })).toEqual([false, 20, 7])
  localStorage.setItem(KEY, '{')
  expect(browserDailyReminderSettings()).toMatchObject({ enabled: false, hour: 20, minute: 0 })
  const eight = { enabled: true, hour: 20, minute: 0 }
  // At 20:00 sharp the next time is tomorrow's. If it were the present moment, a reminder just
  // shown would be due again at once.
  expect(browserReminderNextAt(eight, new Date(2026, 2, 10, 20).getTime())).toBe(new Date(2026, 2, 11, 20).getTime())
})

it('reminds once a day through the service worker, which phones insist on', async () => {
  store({ enabled: true, hour: 20, minute: 0 })
  scheduleBrowserDailyReminder()
  // This leads to 19:59:59, and the two seconds below to 20:00:01, so the reminder has to come in
  // between.
  await vi.advanceTimersByTimeAsync(59_000)
  expect(shown).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(2000)
  expect(shown).toHaveBeenCalledExactlyOnceWith('该背单词了', expect.objectContaining({ tag: 'quillora-daily-reminder' }))
  expect(browserDailyReminderSettings().lastNotifiedDay).toBe('2026-03-10')
  // Looking for a new day every minute takes long in a day that is over at once.
  cancelStudyDayBoundaryRefresh()

  // Moves the time to 20:30 but keeps the day already noted. The clock then runs to 21:00:01
  // without a second reminder, and another 24 hours pass 20:30 on the 11th, which brings it.
  store({ ...browserDailyReminderSettings(), minute: 30 })
  scheduleBrowserDailyReminder()
  await vi.advanceTimersByTimeAsync(3_600_000)
  expect(shown).toHaveBeenCalledTimes(1)
  await vi.advanceTimersByTimeAsync(24 * 3_600_000)
  expect(shown).toHaveBeenCalledTimes(2)
})

it('calls a day finished when its words are, not when they were only begun', async () => {
  vi.useRealTimers()
  await openLearner({ words: 10, dailyNew: 2 })
  const study = (contentId: string, more: object) => {
    setProgress(`id:${contentId}`, normalizeProgress({ contentType: 'word', contentId, firstStudied: Date.now(), ...more }))
  }
  const pass = { day0Pass1Completed: true }
  for (const id of ['word-0', 'word-1']) study(id, pass)
  // Two words a day are planned, and both have only the first of their three passes behind them,
  // so both still count.
  expect(browserReminderBody()).toBe('今天还有 2 个学习项目，打开词屿继续学习吧。')
  const done = { ...pass, day0Pass2Completed: true, day0Pass3Completed: true }
  // 9e8 milliseconds are a little more than ten days, so no review of these words falls due within
  // this test.
  for (const id of ['word-0', 'word-1']) study(id, { ...done, nextDue: Date.now() + 9e8 })
  expect(browserReminderBody()).toBe('今天的学习任务已完成，继续保持。')

  // The page stayed open in the background, and the rest is done on another device.
  const tomorrow = nextNaturalDay()
  vi.spyOn(Date, 'now').mockReturnValue(tomorrow)
  const remind = async () => {
    // Writing the settings afresh drops the day noted by the reminder before, which would
    // otherwise hold back the second one on the same day.
    store({ enabled: true, hour: 20, minute: 0 })
    await sendBrowserDailyReminder()
    return shown.mock.lastCall?.[1].body
  }
  expect(await remind()).toBe('今天还有 2 个学习项目，打开词屿继续学习吧。')
  // Progress changes only while the refresh runs. The text must therefore be made after the
  // refresh has ended, or it would still speak of 2 items.
  refresh.mockImplementationOnce(async () => {
    for (const id of ['word-2', 'word-3']) study(id, { ...done, nextDue: tomorrow + 9e8 })
  })
  expect(await remind()).toBe('今天的学习任务已完成，继续保持。')
})

it('leaves the day open when nothing could be shown', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  shown.mockRejectedValueOnce(new Error('No active worker'))
  store({ enabled: true, hour: 20, minute: 0 })
  scheduleBrowserDailyReminder()
  await vi.advanceTimersByTimeAsync(61_000)
  // The day is noted only after a notification was really shown, so a failed one doesn't use it
  // up.
  expect(browserDailyReminderSettings().lastNotifiedDay).toBe('')
})

it('asks the desktop application whether it may remind before it waits', async () => {
  const send = vi.fn(async () => {})
  vi.stubGlobal('QuilloraDesktop', { notifications: { isPermissionGranted: async () => true, send } } satisfies DesktopHost)
  store({ enabled: true, hour: 20, minute: 0 })
  scheduleBrowserDailyReminder()
  await vi.advanceTimersByTimeAsync(61_000)
  expect(send).toHaveBeenCalledExactlyOnceWith({ title: '该背单词了', body: expect.any(String) })
})

async function save(time: string) {
  const form = document.querySelector('form')!
  document.querySelector<HTMLInputElement>('#reminderEnabled')!.checked = true
  document.querySelector<HTMLInputElement>('#reminderTime')!.value = time
  // Called directly instead of through the form's own event, so that the test can wait until
  // saving has ended before it reads the toast.
  await reminderSubmits[0].run(form, new SubmitEvent('submit'))
  return document.getElementById('toast')!.textContent
}

it('saves the time that was chosen, once reminders are allowed', async () => {
  navigateTo('study-reminder')
  permission = 'denied'
  expect(await save('07:05')).toBe('通知权限已拒绝，请在浏览器设置中允许后再开启提醒')
  // A refusal must leave the reminder off, though the box in the form is ticked.
  expect(browserDailyReminderSettings().enabled).toBe(false)
  permission = 'granted'
  expect(await save('07:05')).toBe('每天 07:05 提醒')
  expect(browserDailyReminderSettings()).toMatchObject({ enabled: true, hour: 7, minute: 5 })
  // It is 19:59 on the 10th, so 07:05 has passed for today and the next one falls on the 11th.
  expect(document.querySelector('form')!.textContent).toContain('下次提醒 3/11 07:05')
})

it('leaves the reminder to a phone that has its own', async () => {
  // The phone answers whether it took the reminder over; false has to reach the reader as a
  // failure.
  const setDailyReminder = vi.fn(() => false)
  vi.stubGlobal('QuilloraAndroid', { platform: () => 'android', setDailyReminder })
  navigateTo('study-reminder')
  expect(await save('21:30')).toBe('提醒保存失败，请检查通知权限')
  setDailyReminder.mockReturnValue(true)
  expect(await save('21:30')).toBe('每天 21:30 提醒')
  expect(setDailyReminder).toHaveBeenLastCalledWith(true, 21, 30)
  // Nothing may be stored for the browser's reminder, or the page could remind as well as the
  // phone.
  expect(localStorage.getItem(KEY)).toBeNull()
})
