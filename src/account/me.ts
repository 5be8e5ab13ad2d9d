/*
 * Draws the learner's own page with its account card and rows of settings, and saves the
 * preferences that are changed on it. A drawing shows at once what is at hand; the backlog count
 * and the vocabulary row are filled in later, each only if the page is still the same. The savers
 * change the state first and then call `render`, so the rows show what was really kept. The
 * signature noted at each drawing lets `refresh` leave an unchanged page standing.
 */
import type { Command } from '../core/commands.ts'
import type { Page } from '../core/features.ts'
import { android, canCheckAppUpdates, currentVersionName, isAndroidClient, isAppleDevice, isDesktopClient } from '../core/host.ts'
import { yieldBackgroundWork } from '../core/idle.ts'
import { canInstall, isInstallable, isInstalled } from '../core/install-offer.ts'
import { content, drawPage, html, type Markup } from '../core/markup.ts'
import { avatarMarkup, listSection, toast } from '../core/page/display.ts'
import { icon } from '../core/page/icons.ts'
import { render } from '../core/page/render.ts'
import { startupPending } from '../core/page/startup.ts'
import { syncLineMarkup } from '../core/page/sync-line.ts'
import { renew } from '../core/patch.ts'
import { pinPage } from '../core/pin.ts'
import { canConfigureLocalAi, isGuestMode, normalizedProfileRole, ROLE, type Route } from '../core/routes.ts'
import { GLOBAL_FONT_LEVELS } from '../core/settings/choices.ts'
import { dailyReminder, isOpenReminderClient, timeText } from '../core/settings/reminder-settings.ts'
import { saveStudyPreferenceChanges } from '../core/settings/settings.ts'
import { APP_THEMES } from '../core/settings/themes.ts'
import { onAccountSwitch, state } from '../core/state.ts'
import { historicalDueProgressEntries, reviewHistoryRangeLabel } from '../learning/lists.ts'
import { entryMarkup, forgetFailure, loadRecords, needsHistory } from '../practice/vocabulary/history.ts'
import { preloadFavoriteLibrary } from '../private_library/star.ts'
import { setGlobalDailyTarget } from '../study/plan/today.ts'
import { cachedHomeFirstFrame } from './home.ts'

/** The signature of the page as it was drawn last; null when it wasn't for this account. */
let meRenderedView: string | null = null
/** How many words wait in the backlog, as they were counted last. */
let backlog: number | null = null
// Both values belong to one account. Kept over a switch, the backlog of the former learner would
// show up in the row of the next.
onAccountSwitch(() => {
  meRenderedView = null
  backlog = null
})

/** Everything that the rows show. While it stays the same, the page need not be drawn again. */
export function meViewSignature(): string {
  // `refresh` compares only what is listed here. A setting that gets a row but is left out would
  // not cause a new drawing when it changes.
  const { dailyNew, extraBatch, accent, reviewHistoryDays, excludeMastered, studyFontLevel, themeKey } = state.settings
  const preferences = [dailyNew, extraBatch, accent, reviewHistoryDays, excludeMastered, studyFontLevel, themeKey]
  // The profile goes in whole, so a new display name or mail address also changes the signature.
  return JSON.stringify([state.cloudProfile, normalizedProfileRole(), canConfigureLocalAi(), ...preferences])
}

export function renderMe() {
  // Noted with the drawing itself, so that `refresh` compares against the state these rows were
  // made from.
  meRenderedView = meViewSignature()
  const guest = isGuestMode()
  drawPage(html`<h1 class="visually-hidden">我的</h1>
    ${cloudAccountCard()}
    ${!guest && syncLineMarkup()}
    <div class="columns me-section-list">
      ${listSection(
        '学习与内容',
        html`${entryMarkup()}${linkMarkup('favorites', '我的收藏', '单词本、自定义词书与文章')}${linkMarkup('my-notes', '我的笔记')}`,
      )}
      ${listSection('学习偏好', preferencesMarkup())}
      ${listSection('界面与设备', displayMarkup())}
      ${listSection('帮助与反馈', helpMarkup())}
      ${normalizedProfileRole() === 'admin' && listSection('管理员', linkMarkup('admin-ai-config', '后台 AI 配置'))}
    </div>
    <button class="button text wide leave" type="button" data-action="${guest ? 'leave-guest' : 'logout'}">${guest ? '退出游客模式' : '退出登录'}</button>
    <p class="colophon">词屿 Quillora</p>`)
  // Must follow `drawPage`: the counting looks for `#backlogCount` at once and gives up if the row
  // isn't there. None of these three calls is awaited, so the page doesn't wait for them.
  void refreshMeBacklogCount()
  if (!guest) void preloadFavoriteLibrary()
  if (needsHistory()) void showVocabularySize()
}

/**
 * Loads the history, then replaces its one row. The rest of the page stays untouched, and with it
 * a number that is half typed.
 */
async function showVocabularySize() {
  // Pinned before the wait, so that `current()` can tell afterwards whether the learner has gone
  // elsewhere.
  const current = pinPage()
  await loadRecords()
  forgetFailure()
  const row = current() && content().querySelector('[data-route="vocabulary-size"]')
  if (row) renew(row, entryMarkup())
}

// The parts of the page

const next = icon('next', 'small')

/**
 * Without `what` the small second line is left out altogether.
 */
const linkMarkup = (route: Route, label: string, what = '') =>
  html`<button class="row" type="button" data-route="${route}"><span class="label">${label}${what && html`<small>${what}</small>`}</span>${next}</button>`

/** Whose page it is; empty without an account. */
export function cloudAccountCard(): Markup {
  // Three cases in this order: a guest gets a card with a sign-in button, nobody signed in gets
  // nothing, and a learner gets name and role.
  const profile = state.cloudProfile
  if (isGuestMode())
    return html`<section class="account"><span class="avatar" aria-hidden="true">游</span><p><b>游客</b></p>
      <button class="button secondary compact" type="button" data-action="login">登录</button></section>`
  if (!profile) return html``
  const role = ROLE[normalizedProfileRole(profile)]
  // The mail address takes the second line only when a display name fills the first; otherwise it
  // would stand there twice.
  return html`<section class="account">
    <button class="person" type="button" data-route="account-profile">
      ${avatarMarkup(profile)}<span><b>${profile.display_name || profile.email || '词屿用户'}</b>${profile.display_name && html`<small>${profile.email}</small>`}</span>
    </button>
    <button class="button secondary compact" type="button" data-account-action="identity" aria-label="${role}，查看身份">${role} ›</button>
  </section>`
}

function preferencesMarkup(): Markup {
  const { dailyNew, extraBatch, accent, excludeMastered } = state.settings
  // What is typed while the records are still being read would be lost.
  const disabled = startupPending() && html`disabled`
  // The button must directly follow the input, because `handleMeKey` clicks the next sibling.
  // `typed` finds the input by `id`, and `max` has to agree with the bound that the saver passes.
  const number = (id: string, label: string, value: number, max: number, action: string) =>
    html`<div class="row"><label class="label" for="${id}">${label}</label>
      <input class="field" id="${id}" type="number" inputmode="numeric" min="1" max="${max}" value="${value}" ${disabled}>
      <button class="button text compact" type="button" data-action="${action}" aria-label="保存${label}">保存</button></div>`
  // `String` writes out "false" for the choice that isn't taken, since `aria-checked` needs a word
  // in both cases.
  const choice = (value: string, label: string) =>
    html`<button type="button" role="radio" aria-checked="${String(value === accent)}" data-default-accent="${value}" ${disabled}>${label}</button>`
  // `refreshMeBacklogCount` writes into `#backlogCount` later. Until then `backlogLabel` gives the
  // best number known, or a dash.
  return html`${number('dailyNewInput', '每日新词', dailyNew, 1000, 'save-daily-new')}
    ${number('extraBatchInput', '临时加量', extraBatch, 200, 'save-extra-batch')}
    <div class="row"><span class="label" id="accentLabel">默认发音</span>
      <div class="segmented" id="accentSelect" role="radiogroup" aria-labelledby="accentLabel">${choice('en-US', '美音')}${choice('en-GB', '英音')}</div></div>
    <button class="row" type="button" data-action="review-history-settings">
      <span class="label">复习历史范围</span><span class="value">${reviewHistoryRangeLabel()}</span>${next}</button>
    <button class="row" type="button" data-route="review-backlog">
      <span class="label">历史积压<small>范围外的到期词仍会保留</small></span><span class="value" id="backlogCount">${backlogLabel()}</span>${next}</button>
    <button class="row" type="button" role="switch" aria-checked="${String(excludeMastered)}" data-action="toggle-mastered">
      <span class="label">新学排除已学词</span><i class="switch"></i></button>
    ${(isOpenReminderClient() || isAndroidClient()) && reminderMarkup()}`
}

/**
 * The hint that reminders come while the app is open shows only on clients that work this way; the
 * value is the time, or the word for off.
 */
function reminderMarkup(): Markup {
  const reminder = dailyReminder()
  return html`<button class="row" type="button" data-route="study-reminder">
    <span class="label">背单词提醒${isOpenReminderClient() && html`<small>网页/PWA/电脑端打开时提醒</small>`}</span>
    <span class="value">${reminder.enabled ? timeText(reminder) : '关闭'}</span>${next}</button>`
}

function displayMarkup(): Markup {
  const { studyFontLevel, themeKey } = state.settings
  // Both lookups need a known key: a font level or theme that is missing from its table would
  // throw here and stop the drawing. The row for installing is left out in the Android and desktop
  // clients, and elsewhere shows only if the app is installed or can be.
  return html`<button class="row" type="button" data-route="display-settings"><span class="label">显示设置</span>
    <span class="value">${GLOBAL_FONT_LEVELS[studyFontLevel].label} · ${APP_THEMES[themeKey].name}</span>${next}</button>
    ${canConfigureLocalAi() && linkMarkup('local-ai-config', '本机 AI 接口')}
    ${linkMarkup('external-tools', '外部工具')}
    ${!android() && !isDesktopClient() && (isInstalled() || isInstallable()) && installMarkup()}
    <button class="row" type="button" data-room="platform" data-action="install-device">
      <span class="label">安装方式<small>安卓 APK、网页版、电脑 EXE</small></span>${next}</button>
    ${isAndroidClient() && [linkMarkup('learning-surfaces', '桌面学习组件', '轮播单词并快捷复习、查词'), linkMarkup('notification-settings', '通知与后台', '权限、后台运行与电池优化')]}`
}

function installMarkup(): Markup {
  // Installed goes first, then an offer that can be taken now. What remains is only advice, worded
  // by device: the home screen on Apple's, the browser menu on others.
  const [what, value] = isInstalled()
    ? ['已安装，可从系统应用列表打开', '已安装']
    : canInstall()
      ? ['安装后可独立窗口使用', '安装']
      : [isAppleDevice() ? '可添加到主屏幕' : '可从浏览器菜单安装', '查看']
  return html`<button class="row" type="button" data-room="platform" data-action="install-pwa">
    <span class="label">安装词屿<small>${what}</small></span><span class="value">${value}</span>${next}</button>`
}

/**
 * A function, since guest mode and the ability to check for updates are asked anew at each
 * drawing.
 */
const helpMarkup = () =>
  html`<button class="row" type="button" data-account-action="security"><span class="label">账号与安全</span>${next}</button>
    ${
      !isGuestMode() &&
      html`<button class="row" type="button" data-room="dictation" data-action="export-learning-records"><span class="label">导出学习记录</span>${next}</button>`
    }
    ${linkMarkup('usage-guide', '使用说明', '查看全部功能和操作入口')}
    ${linkMarkup('my-feedback', '我的反馈', '查看纠错进度与处理结果')}
    ${
      canCheckAppUpdates() &&
      html`<button class="row" type="button" data-room="platform" data-action="check-update">
        <span class="label">检查更新</span><span class="value">V${currentVersionName()}</span>${next}</button>`
    }
    ${linkMarkup('about-app', '关于词屿')}`

/** Until it is counted here, as the home page has counted it. */
function backlogLabel() {
  // `??` lets a counted 0 stand instead of falling back to the stored frame. If neither has a
  // number, the count is undefined and a dash is shown.
  const count = backlog ?? cachedHomeFirstFrame()?.backlogCount
  return Number.isInteger(count) ? `${count} 词` : '—'
}

/** Counts the backlog in a quiet moment. */
export async function refreshMeBacklogCount() {
  const owner = state.cloudProfile?.id
  // Counting needs an account, a finished start-up and the row on the page. Otherwise the label
  // stays as it is.
  if (!owner || startupPending() || !document.getElementById('backlogCount')) return
  const current = pinPage()
  // Much can change during the wait: the counting is dropped if the background work is refused or
  // the page is no longer the pinned one.
  if (!(await yieldBackgroundWork(owner)) || !current()) return
  backlog = historicalDueProgressEntries().length
  // Looked up again after the wait, since the element found before may have been replaced.
  const value = document.getElementById('backlogCount')
  if (value) value.textContent = backlogLabel()
}

// Preferences

/** A whole number from a field, which then shows it; the default for anything that is none. */
function typed(id: string, usual: number, max: number) {
  const field = document.getElementById(id) as HTMLInputElement
  // Rounds first, then applies the bounds. An empty field gives 0 and so the default, and 0.4
  // rounds to 0 with the same result; -5 isn't 0, so it is raised to 1. With a maximum of 1000,
  // 5000 becomes 1000.
  const value = Math.min(max, Math.max(1, Math.round(Number(field.value)) || usual))
  field.value = String(value)
  return value
}

/**
 * The day's number goes through `setGlobalDailyTarget`, while the other preferences here use
 * `saveStudyPreferenceChanges`. The bound of 1000 is also the field's own in `preferencesMarkup`.
 */
function saveDailyNew() {
  setGlobalDailyTarget(typed('dailyNewInput', 30, 1000))
  toast('每日默认目标已保存')
  render()
}

/**
 * Here an empty field means 10, and 200 is the most, as in the field's own `max`.
 */
function saveExtraBatch() {
  saveStudyPreferenceChanges({ extraBatch: typed('extraBatchInput', 10, 200) })
  toast('临时加量已保存')
  render()
}

/**
 * The message reads the setting back after saving, so it names the accent in force and not the one
 * asked for.
 */
function setAccent(accent: string | undefined) {
  saveStudyPreferenceChanges({ accent })
  toast(`默认已切换为${state.settings.accent === 'en-GB' ? '英音' : '美音'}`)
  render()
}

/**
 * Gives no message: the switch, drawn again in its new position, is the answer.
 */
function toggleMastered() {
  saveStudyPreferenceChanges({ excludeMastered: !state.settings.excludeMastered })
  render()
}

/**
 * The selectors match the attributes written by `preferencesMarkup`. Rows with `data-route` or
 * `data-room` have no command in this list.
 */
export const meCommands: Command[] = [
  { on: '[data-action="save-daily-new"]', run: saveDailyNew },
  { on: '[data-action="save-extra-batch"]', run: saveExtraBatch },
  { on: '[data-default-accent]', run: choice => setAccent(choice.dataset.defaultAccent) },
  { on: '[data-action="toggle-mastered"]', run: toggleMastered },
]

/** The Enter key saves a number as its button does. */
export function handleMeKey({ key, target, isComposing }: KeyboardEvent) {
  // While an input method is composing, Enter only confirms its text and must not save. False
  // leaves the key to others.
  if (key !== 'Enter' || isComposing || !(target instanceof HTMLElement) || !target.matches('#dailyNewInput, #extraBatchInput'))
    return false
  ;(target.nextElementSibling as HTMLElement).click()
  return true
}

export const mePage: Page = {
  draw: renderMe,
  // True means the page may stay as it is. The section list is looked for because an equal
  // signature doesn't prove that this page is the one on show.
  refresh() {
    if (!content().querySelector('.me-section-list') || meRenderedView !== meViewSignature()) return false
    // The backlog isn't part of the signature, so it is counted again even when the rows stay.
    void refreshMeBacklogCount()
    return true
  },
}
