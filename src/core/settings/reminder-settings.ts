import { android, desktop, isAndroidClient, isDesktopClient } from '../host.ts'
import { isGuestMode } from '../routes.ts'
import { learningStoreOwnerId } from '../state.ts'
import { ownerKey } from '../store/persist.ts'

/** When to study: the time at which the learner is reminded every day. A phone's application reminds by itself, elsewhere the open page does. */

export interface DailyReminder {
  enabled: boolean
  hour: number
  minute: number
}
export interface BrowserReminderSettings extends DailyReminder {
  /** The date of the last reminder that was shown; empty before. */
  lastNotifiedDay: string
}

const OFF = { enabled: false, hour: 20, minute: 0 }

const isBrowserReminderClient = () => !isAndroidClient() && !isDesktopClient() && /^https?:$/.test(location.protocol)
export function isDesktopReminderClient() {
  const notifications = desktop()?.notifications
  return Boolean(notifications?.isPermissionGranted && notifications.send)
}
/** Whether the page itself reminds, while it is open. */
export const isOpenReminderClient = () => isDesktopReminderClient() || isBrowserReminderClient()

/** `07:05` */
export const timeText = ({ hour, minute }: DailyReminder) => [hour, minute].map(part => String(part).padStart(2, '0')).join(':')

// What is kept

/** On this device, for this account; empty for guests, who have no reminder. */
export function browserReminderStorageKey() {
  const owner = isGuestMode() ? '' : learningStoreOwnerId()
  return owner && ownerKey('quillora_browser_reminder_v1', owner)
}

const within = (most: number, value: unknown, otherwise = 0) =>
  Number.isFinite(value) ? Math.min(most, Math.max(0, Math.trunc(value as number))) : otherwise

export function browserDailyReminderSettings(): BrowserReminderSettings {
  const key = isOpenReminderClient() && browserReminderStorageKey()
  try {
    const { enabled, hour, minute, lastNotifiedDay } = JSON.parse((key && localStorage.getItem(key)) || '{}')
    return {
      enabled: enabled === true,
      hour: within(23, hour, OFF.hour),
      minute: within(59, minute, OFF.minute),
      lastNotifiedDay: String(lastNotifiedDay ?? ''),
    }
  } catch {
    return { ...OFF, lastNotifiedDay: '' }
  }
}

/** False when nothing could be stored. */
export function saveBrowserDailyReminderSettings({ enabled, hour, minute, lastNotifiedDay }: BrowserReminderSettings): boolean {
  const key = isOpenReminderClient() && browserReminderStorageKey()
  if (!key) return false
  try {
    localStorage.setItem(key, JSON.stringify({ enabled, hour: within(23, hour), minute: within(59, minute), lastNotifiedDay }))
    return true
  } catch {
    return false
  }
}

/** The phone's, with the time of its next alarm. */
export function nativeDailyReminderSettings(): DailyReminder & { nextAt?: number } {
  try {
    return { ...OFF, ...JSON.parse(android()?.dailyReminderSettings?.() || '{"nextAt":0}') }
  } catch {
    return { ...OFF, nextAt: 0 }
  }
}

/** The next time at which the clock shows the chosen one. */
export function browserReminderNextAt({ hour, minute }: DailyReminder, now = Date.now()): number {
  const next = new Date(now)
  next.setHours(hour, minute, 0, 0)
  if (next.getTime() <= now) next.setDate(next.getDate() + 1)
  return next.getTime()
}

/** The reminder of this device, wherever it is kept. `nextAt`: when it comes next, if that is known. */
export function dailyReminder(): DailyReminder & { nextAt?: number } {
  if (!isOpenReminderClient()) return nativeDailyReminderSettings()
  const settings = browserDailyReminderSettings()
  return { ...settings, nextAt: browserReminderNextAt(settings) }
}

// Whether notifications are allowed

/** As the desktop host told it last: `granted`, `denied` …, or `unsupported`. */
let desktopReminderPermission = 'unknown'

export function browserNotificationPermission(): string {
  if (isDesktopReminderClient()) return desktopReminderPermission
  return isBrowserReminderClient() && 'Notification' in globalThis ? Notification.permission : 'unsupported'
}

/** Asks the desktop host, which answers later. */
export async function refreshDesktopReminderPermission(): Promise<boolean> {
  try {
    desktopReminderPermission = (await desktop()?.notifications?.isPermissionGranted?.()) ? 'granted' : 'default'
  } catch {
    desktopReminderPermission = 'unsupported'
  }
  return desktopReminderPermission === 'granted'
}

const LABELS: Record<string, string> = { granted: '已允许', denied: '已拒绝', unsupported: '浏览器不支持' }
export const browserReminderPermissionLabel = () => LABELS[browserNotificationPermission()] ?? '尚未允许'

/** Asks the learner, unless they have decided already. True when reminders may be shown. */
export async function requestBrowserReminderPermission(): Promise<boolean> {
  const known = browserNotificationPermission()
  if (known === 'granted') return true
  try {
    if (isDesktopReminderClient()) {
      desktopReminderPermission = (await desktop()?.notifications?.requestPermission?.()) || 'denied'
      return desktopReminderPermission === 'granted'
    }
    return known === 'default' && (await Notification.requestPermission()) === 'granted'
  } catch {
    if (isDesktopReminderClient()) desktopReminderPermission = 'unsupported'
    return false
  }
}
