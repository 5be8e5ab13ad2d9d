/*
 * Draws the pages and the sheet about the phone's reminders and speech, and turns their buttons
 * into calls on the Android host. `REQUESTS` is what they share: an action's name leads to the
 * label on its button, the host's method behind it and the message for a failure. The settings
 * page and the sheet ask the host for its diagnostics whenever they are drawn, and nothing is kept
 * here in between, so a change made in the system's settings shows with the next drawing.
 */
import type { Command } from '../core/commands.ts'
import { failureText } from '../core/failure.ts'
import { type AndroidHost, android, nativeDiagnostics } from '../core/host.ts'
import { drawPage, html, type Markup } from '../core/markup.ts'
import { openDialog } from '../core/page/dialogs.ts'
import { formatTime, toast } from '../core/page/display.ts'
import { icon } from '../core/page/icons.ts'

/** What the phone's system does with reminders and speech, and the ways to its settings. */

// Buttons that open a screen of the system, or try something out

const asks = <Member extends keyof AndroidHost>(label: string, member: Member, failure: string) => ({ label, member, failure })
/**
 * The keys are also the `data-action` values, in the markup as well as in the selectors. A new
 * entry gets its command without further work through `requestCommands`, but a button appears only
 * where a page asks for its key.
 */
const REQUESTS = {
  'request-notification-permission': asks('设置通知权限', 'requestNotificationPermission', '无法请求通知权限'),
  'battery-unrestricted': asks('调整电池优化', 'requestBatteryUnrestricted', '无法打开电池设置'),
  'notification-channel': asks('通知渠道', 'openNotificationChannel', '无法打开通知渠道'),
  'app-details': asks('应用详情', 'openAppDetails', '无法打开应用详情'),
  'test-notification': asks('发送测试通知', 'sendTestNotification', '测试通知失败'),
  'test-background-reminder': asks('2 分钟后台提醒测试', 'scheduleBackgroundReminderTest', '后台测试失败'),
  'open-speech-settings': asks('系统语音设置', 'openSpeechSettings', '无法打开系统语音设置'),
  'test-speech': asks('播放发音测试', 'testSpeech', '发音测试失败'),
}
/**
 * Ties the markup to the table: a misspelt action fails the type check instead of giving a dead
 * button. In this module the name hides the type of the same name from the fetch API.
 */
type Request = keyof typeof REQUESTS

const requestCommands = Object.entries(REQUESTS).map(
  ([action, { member, failure }]): Command => ({
    on: `[data-action="${action}"]`,
    run() {
      try {
        // The host is looked up at the click, not when the module loads. Without a host, or with
        // one that lacks this method, the click passes silently; a toast comes only when the call
        // throws. Calling the method on the host itself keeps its `this`.
        android()?.[member]?.()
      } catch (error) {
        toast(`${failure}：${failureText(error, '请稍后重试')}`)
      }
    },
  }),
)

const buttonMarkup = (action: Request, look = 'button secondary') =>
  html`<button class="${look}" type="button" data-action="${action}">${REQUESTS[action].label}</button>`

// Pages

const headMarkup = (title: string, note: string) =>
  html`<header class="page-head"><h1 class="page-title">${title}</h1><p>${note}</p></header>`

export function renderNotificationSettings() {
  // A field that the host leaves out is undefined, and the comparisons below decide how that
  // counts. `=== true` wants a clear yes, while `!== false` lets silence pass. With
  // `permissionGranted` true and the other three missing, the rows read 已允许, 正常 and 可能受限制.
  const { permissionGranted, notificationsEnabled, exactAlarmAllowed, batteryOptimizationIgnored } =
    nativeDiagnostics('notificationDiagnostics')
  const row = (label: string, what: string, good: boolean, yes: string, no: string) =>
    html`<div class="row"><span class="label">${label}<small>${what}</small></span><span class="chip ${good ? 'correct' : 'fuzzy'}">${good ? yes : no}</span></div>`
  drawPage(html`<div class="stack device">
    ${headMarkup('通知与后台', '保持学习提醒按时到达')}
    <div class="list">
      ${row('通知权限', '允许词屿发送学习提醒', permissionGranted === true && notificationsEnabled !== false, '已允许', '未允许')}
      ${row('后台运行', '允许系统按计划唤醒提醒', exactAlarmAllowed !== false, '正常', '需设置')}
      ${row('电池优化', '避免省电策略延迟提醒', batteryOptimizationIgnored === true, '不受限制', '可能受限制')}
    </div>
    <div class="pairs">${buttonMarkup('request-notification-permission')}${buttonMarkup('battery-unrestricted')}</div>
    <div class="list"><button class="row" type="button" data-route="notification-advanced">
      <span class="label">高级诊断<small>通知渠道、应用详情与排障测试</small></span>${icon('next', 'small')}</button></div>
  </div>`)
}

export function renderNotificationAdvanced() {
  // Takes any action, because 查看诊断状态 opens a sheet here instead of calling the host and so has no
  // entry in `REQUESTS`. `request` below is the stricter way for those that have one.
  const row = (action: string, label: string) =>
    html`<button class="row" type="button" data-action="${action}"><span class="label">${label}</span>${icon('next', 'small')}</button>`
  const request = (action: Request) => row(action, REQUESTS[action].label)
  drawPage(html`<div class="stack device">
    ${headMarkup('高级诊断', '仅在提醒或发音异常时使用')}
    <div class="list">
      ${request('notification-channel')}${request('app-details')}${row('notification-diagnostics', '查看诊断状态')}
      ${request('test-notification')}${request('test-background-reminder')}${request('open-speech-settings')}${request('test-speech')}
    </div>
  </div>`)
}

// The sheet with all that the host tells

const IMPORTANCE: Record<string, string> = { '-1': '渠道不存在', 0: '已关闭', 1: '最低', 2: '低', 3: '默认', 4: '高', 5: '最高' }
/** How much the system makes of the reminders' channel. */
export const notificationImportanceLabel = (level: unknown) => IMPORTANCE[String(level)] ?? `等级 ${level ?? '未知'}`

/**
 * Goes by truthiness, so a field the host leaves out gets the `no` text. The settings page is
 * milder in one case: a missing `exactAlarmAllowed` reads 正常 there and 未允许 here.
 */
const state = (value: unknown, yes: string, no: string) => html`<dd class="${value ? 'good' : 'warning'}">${value ? yes : no}</dd>`
const fact = (value: unknown) => html`<dd>${String(value)}</dd>`
/**
 * A missing time arrives at `formatTime` as NaN and a null one as 0, so that function decides how
 * "never" looks.
 */
const time = (value: unknown) => fact(formatTime(Number(value)))
/**
 * The labels are the keys of an object: two equal ones in a list would leave only the later row.
 * Rows keep the order they are written in, except that a label of digits alone would move to the
 * front.
 */
const listMarkup = (title: string, rows: Record<string, Markup>) =>
  html`<h3>${title}</h3>
    <dl class="diagnostics">${Object.entries(rows).map(([label, value]) => html`<div><dt>${label}</dt>${value}</div>`)}</dl>`

export function showNotificationDiagnostics() {
  const notice = nativeDiagnostics('notificationDiagnostics')
  const speech = nativeDiagnostics('speechDiagnostics')
  // A missing half counts as 0, so a host without speech data gives 0/0. The row below passes this
  // text for both yes and no, and only the colour tells them apart: 5/15 is good, 0/15 a warning.
  const volume = `${speech.mediaVolume ?? 0}/${speech.mediaVolumeMax ?? 0}`
  openDialog(
    '通知高级诊断',
    html`${listMarkup('通知与后台', {
      通知权限: state(notice.permissionGranted, '已允许', '未允许'),
      应用通知总开关: state(notice.notificationsEnabled, '已开启', '已关闭'),
      通知渠道: fact(notificationImportanceLabel(notice.channelImportance)),
      渠道声音: state(notice.channelSoundEnabled, '已开启', '已关闭'),
      渠道振动: state(notice.channelVibrationEnabled, '已开启', '已关闭'),
      电池优化: state(notice.batteryOptimizationIgnored, '不受限制', '可能受限制'),
      精确定时权限: state(notice.exactAlarmAllowed, '已允许', '未允许'),
      下次后台测试: time(notice.nextTestAt),
      系统已触发测试: time(notice.lastTestReceivedAt),
      通知已投递: time(notice.lastTestNotifiedAt),
    })}
    ${listMarkup('单词发音', {
      系统语音引擎: state(speech.ready, '已就绪', '未就绪'),
      美音数据: state(speech.enUsAvailable, '可用', '缺失'),
      英音数据: state(speech.enGbAvailable, '可用', '缺失'),
      媒体音量: state(Number(speech.mediaVolume) > 0, volume, volume),
      当前语音: fact(speech.lastVoice || speech.engine || '-'),
      最近错误: fact(speech.lastError || speech.error || notice.error || '无'),
    })}
    <div class="actions">
      ${buttonMarkup('open-speech-settings', 'button secondary compact')}${buttonMarkup('test-speech', 'button secondary compact')}
      <button class="button primary compact" type="button" data-action="modal-close">完成</button>
    </div>`,
  )
}

export const notificationCommands: Command[] = [
  ...requestCommands,
  { on: '[data-action="notification-diagnostics"]', run: showNotificationDiagnostics },
]
