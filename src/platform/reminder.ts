import type { Command } from '../core/commands.ts'
import { inTime } from '../core/failure.ts'
import { features } from '../core/features.ts'
import { typedIn } from '../core/forms.ts'
import { android, desktop } from '../core/host.ts'
import { drawPage, html } from '../core/markup.ts'
import { formatTime, titleMarkup, toast } from '../core/page/display.ts'
import { render } from '../core/page/render.ts'
import { latest, pinPage } from '../core/pin.ts'
import {
  browserDailyReminderSettings,
  browserNotificationPermission,
  browserReminderNextAt,
  browserReminderPermissionLabel,
  browserReminderStorageKey,
  type DailyReminder,
  dailyReminder,
  isDesktopReminderClient,
  isOpenReminderClient,
  refreshDesktopReminderPermission,
  requestBrowserReminderPermission,
  saveBrowserDailyReminderSettings,
  timeText,
} from '../core/settings/reminder-settings.ts'
import { onAccountSwitch } from '../core/state.ts'
import { localDateKey } from '../engine/study-day.ts'
import { libraryStatus } from '../learning/current-book.ts'
import { refreshStudyDayOnForeground } from '../learning/study-day.ts'
import { leftToday, todayTaskMetrics } from '../study/plan/today.ts'

// While the page is open

const SOONEST_MS = 1000
const TITLE = '该背单词了'

let timer: ReturnType<typeof setTimeout> | undefined
onAccountSwitch(() => clearTimeout(timer))

/** Waits for the next reminder. One that was missed while the device slept isn't made up for. */
export function scheduleBrowserDailyReminder() {
  clearTimeout(timer)
  if (!isOpenReminderClient() || !browserReminderStorageKey()) return
  const permission = browserNotificationPermission()
  if (permission === 'unknown') return void refreshDesktopReminderPermission().then(granted => granted && scheduleBrowserDailyReminder())
  const settings = browserDailyReminderSettings()
  if (!settings.enabled || permission !== 'granted') return
  timer = setTimeout(
    () => {
      void sendBrowserDailyReminder()
      scheduleBrowserDailyReminder()
      const shown = document.getElementById('nextReminder')
      if (shown) shown.textContent = nextReminderText()
    },
    Math.max(SOONEST_MS, browserReminderNextAt(settings) - Date.now()),
  )
}

export function browserReminderBody(): string {
  // Without a book at hand nobody knows what it has for today.
  if (libraryStatus !== 'ready') return '打开词屿，继续完成今天的学习任务。'
  const left = leftToday(todayTaskMetrics())
  return left > 0 ? `今天还有 ${left} 个学习项目，打开词屿继续学习吧。` : '今天的学习任务已完成，继续保持。'
}

function isOpenToday() {
  const { enabled, lastNotifiedDay } = browserDailyReminderSettings()
  return enabled && browserNotificationPermission() === 'granted' && lastNotifiedDay !== localDateKey()
}

const CATCH_UP_MS = 10_000
const newest = latest()

/** A page in the background is still as it was left: on an earlier day, perhaps, and without what was learned on another device since. */
async function catchUp() {
  refreshStudyDayOnForeground()
  try {
    await inTime(() => features.profileRefresh.refreshCloudProfileIfNeeded({ forceRequest: true }), CATCH_UP_MS)
  } catch (error) {
    console.warn('The reminder counts what this device knows', error)
  }
}

/** Once a day. One that can't be shown leaves the day open. */
export async function sendBrowserDailyReminder(): Promise<void> {
  if (!isOpenToday()) return
  const key = browserReminderStorageKey()
  const current = newest()
  await catchUp()
  // Another account may have signed in, or another tab have reminded.
  const holds = () => browserReminderStorageKey() === key
  if (!current() || !holds() || !isOpenToday()) return
  const lastNotifiedDay = localDateKey()
  try {
    await notify(browserReminderBody())
  } catch (error) {
    return console.warn('The reminder was not shown', error)
  }
  // The time may have been changed.
  if (holds()) saveBrowserDailyReminderSettings({ ...browserDailyReminderSettings(), lastNotifiedDay })
}

async function notify(body: string) {
  if (isDesktopReminderClient()) return desktop()?.notifications?.send?.({ title: TITLE, body })
  const options = { body, icon: new URL('pwa-icon-192.png', document.baseURI).href, tag: 'quillora-daily-reminder' }
  // Phones show only what comes from the service worker, which also leads back to the page.
  const { serviceWorker } = navigator
  if (await serviceWorker?.getRegistration()) return (await serviceWorker.ready).showNotification(TITLE, options)
  const notification = new Notification(TITLE, options)
  notification.onclick = () => {
    window.focus()
    notification.close()
  }
}

/** Whoever comes back to the page finds the timer set, however long the device has slept; another tab may have changed the time. */
export function followReminder() {
  scheduleBrowserDailyReminder()
  document.addEventListener('visibilitychange', () => document.hidden || scheduleBrowserDailyReminder())
  window.addEventListener('storage', ({ key }) => key && key === browserReminderStorageKey() && scheduleBrowserDailyReminder())
}

// The page

function nextReminderText({ enabled, nextAt } = dailyReminder()) {
  return enabled && nextAt ? `下次提醒 ${formatTime(nextAt)}` : '当前未开启'
}

export function renderStudyReminder() {
  const reminder = dailyReminder()
  drawPage(html`<form class="stack device" id="studyReminderForm">
    ${titleMarkup('背单词提醒')}
    <div class="list">
      <label class="row"><span class="label">每日提醒<small id="nextReminder">${nextReminderText(reminder)}</small></span>
        <span><input class="switch" type="checkbox" role="switch" id="reminderEnabled" name="enabled"${reminder.enabled && html` checked`}></span></label>
      <label class="row"><span class="label">提醒时间</span>
        <input class="field time" type="time" id="reminderTime" name="time" required value="${timeText(reminder)}"></label>
    </div>
    ${
      isOpenReminderClient() &&
      html`<p class="help">网页/PWA/电脑端保持打开期间提醒；关闭浏览器或电脑端程序后不会继续提醒。通知权限：${browserReminderPermissionLabel()}</p>`
    }
    <footer class="action-bar"><button class="button primary" type="submit">保存提醒</button></footer>
  </form>`)
}

/** Changes the reminder. Gives what the learner is told when that isn't possible; empty when it is done. */
export async function setDailyReminder(wanted: DailyReminder): Promise<string> {
  const { enabled, hour, minute } = wanted
  if (isOpenReminderClient()) {
    const key = browserReminderStorageKey()
    if (enabled && !(await requestBrowserReminderPermission()))
      return browserNotificationPermission() === 'denied'
        ? '通知权限已拒绝，请在浏览器设置中允许后再开启提醒'
        : '未获得通知权限，提醒未开启'
    const saved = key === browserReminderStorageKey() && saveBrowserDailyReminderSettings({ ...browserDailyReminderSettings(), ...wanted })
    if (!saved) return '提醒保存失败，请检查浏览器存储权限'
    scheduleBrowserDailyReminder()
    return ''
  }
  const host = android()
  if (!host?.setDailyReminder) return '背单词提醒仅支持 Android 客户端'
  try {
    if (enabled) host.requestNotificationPermission?.()
  } catch (error) {
    console.warn('Nobody was asked for the permission to notify', error)
  }
  try {
    if (host.setDailyReminder(enabled, hour, minute) === true) return ''
  } catch (error) {
    console.warn('The reminder was not set', error)
  }
  return '提醒保存失败，请检查通知权限'
}

async function save(form: HTMLFormElement) {
  const current = pinPage()
  const [hour, minute] = (typedIn(form, 'time') || '20:00').split(':').map(Number)
  const wanted = { enabled: typedIn(form, 'enabled') !== '', hour, minute }
  const refused = await setDailyReminder(wanted)
  if (!current()) return
  toast(refused || (wanted.enabled ? `每天 ${timeText(wanted)} 提醒` : '已关闭背单词提醒'))
  if (!refused) render()
}

export const reminderSubmits: Command<SubmitEvent>[] = [{ on: '#studyReminderForm', run: form => save(form as HTMLFormElement) }]
