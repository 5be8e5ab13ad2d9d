/*
 * Draws the page on which the learner sets up the home screen widget and the lookup tile, and runs
 * the commands of its buttons. The page keeps no settings of its own: each drawing asks the phone
 * anew through `nativeLearningSurfaceSettings`. A change goes to the host first, then the home
 * screen is redrawn, and `render` brings the page in line with what the phone now tells. Errors
 * that the host throws end in a toast or a console warning, so a button press doesn't fail
 * silently for the page's code.
 */
import type { Command } from '../core/commands.ts'
import { failureText } from '../core/failure.ts'
import { busyButton } from '../core/forms.ts'
import { android, isAndroidClient } from '../core/host.ts'
import { drawPage, html } from '../core/markup.ts'
import { formatTime, titleMarkup, toast } from '../core/page/display.ts'
import { icon } from '../core/page/icons.ts'
import { render } from '../core/page/render.ts'
import { pinPage } from '../core/pin.ts'
import {
  isSurfaceSource,
  LEARNING_SURFACE_SOURCES,
  type LearningSurfaceSettings,
  nativeLearningSurfaceSettings,
  refreshLearningSurfaceSnapshot,
} from './surfaces.ts'

/** What the phone shows on its home screen, and how it gets there. */

export function learningSurfaceSnapshotLabel({ snapshotAvailable, snapshotStatus, snapshotGeneratedAt }: LearningSurfaceSettings): string {
  // Availability is tested first, so a status of `complete` without a snapshot still reads as
  // waiting.
  if (!snapshotAvailable) return '等待生成'
  if (snapshotStatus === 'complete') return '今日复习已完成'
  // A time of 0 means that none was told, and the label then goes without one.
  return snapshotGeneratedAt ? `已更新 ${formatTime(snapshotGeneratedAt)}` : '已准备'
}

/**
 * Outside the Android client it returns before the phone is asked for anything.
 */
export function renderLearningSurfaces() {
  if (!isAndroidClient()) {
    return drawPage(html`${titleMarkup('桌面学习组件')}
      <div class="empty"><b>请在 Android 客户端设置</b><p>桌面单词卡和快捷查词依赖 Android 系统能力。</p></div>`)
  }
  // Read once for each drawing, so the label, the switches and the counts all describe the same
  // moment.
  const settings = nativeLearningSurfaceSettings()
  const { surfaceSource, widgetEnabled, widgetCount, widgetPinSupported, tileAddSupported, snapshotAvailable, dueCount } = settings
  // Takes the condition under which the button works: true gives `false`, and false gives the
  // attribute. Pinning needs both an enabled widget and a launcher that supports it.
  const disabled = (unless: boolean) => !unless && html` disabled`
  drawPage(html`<div class="stack device surfaces">
    <header class="page-head"><h1 class="page-title">桌面学习组件</h1><p>在桌面轮播当前词书内容</p></header>
    <section class="card stack">
      <p><b>轮播来源</b><small>切换后桌面组件会回到该队列第一个词</small></p>
      <div class="segmented wide" role="radiogroup" aria-label="轮播来源">
        ${Object.entries(LEARNING_SURFACE_SOURCES).map(
          ([source, label]) =>
            html`<button type="button" role="radio" aria-checked="${String(source === surfaceSource)}" data-learning-surface-source="${source}">${label}</button>`,
        )}
      </div>
      <p class="line">
        <span class="state${snapshotAvailable && ' correct'}">${learningSurfaceSnapshotLabel(settings)}</span>
        <span class="muted">${dueCount} 个待复习</span>
        <button class="button text compact" type="button" data-action="refresh-learning-surfaces">刷新</button>
      </p>
    </section>
    <section><div class="section-head"><h2>桌面单词卡</h2></div><div class="list">
      <button class="row" type="button" role="switch" aria-checked="${String(widgetEnabled)}" data-action="toggle-learning-widget">
        <span class="label">启用桌面单词卡<small>${widgetCount > 0 ? `桌面已有 ${widgetCount} 个` : '开启后可添加到桌面'}</small></span><i class="switch"></i></button>
      <button class="row add" type="button" data-action="pin-learning-widget"${disabled(widgetEnabled && widgetPinSupported)}>${icon('plus', 'small')}添加到桌面</button>
    </div></section>
    <section><div class="section-head"><h2>快捷查词</h2></div><div class="list">
      <div class="row"><span class="label">下拉快捷设置直接查词<small>添加“查词”磁贴，点击后打开全局查词</small></span>
        <button class="button text compact" type="button" data-action="add-lookup-tile"${disabled(tileAddSupported)}>添加磁贴</button></div>
    </div></section>
    <p class="help">浏览或轮播单词不会计入学习进度。</p>
  </div>`)
}

const reasonOf = (error: unknown) => failureText(error, '请稍后重试')

/**
 * Catches its own errors, because it runs after the real work: a home screen that can't be redrawn
 * must not turn a stored setting into a reported failure.
 */
function redrawOutside() {
  try {
    android()?.refreshLearningSurfaces?.()
  } catch (error) {
    console.warn('The home screen was not drawn anew', error)
  }
}

/** Changes what the widget shows. False when the phone doesn't. */
export function updateLearningSurfaceSettings(change: Partial<LearningSurfaceSettings>, done: string): boolean {
  if (!isAndroidClient()) return false
  // The host takes both values in one call, so the change is laid over what the phone has now.
  // With the widget on, `{ surfaceSource: 'whole_book' }` sends `true, 'whole_book'`.
  const { widgetEnabled, surfaceSource } = { ...nativeLearningSurfaceSettings(), ...change }
  try {
    // Only a literal `false` is a refusal; a host method that returns nothing passes.
    if (android()?.setLearningWidgetSettings?.(widgetEnabled, surfaceSource) === false) {
      toast('设置未生效，请检查系统权限')
      return false
    }
  } catch (error) {
    toast(`设置失败：${reasonOf(error)}`)
    return false
  }
  // Reached only when the host neither refused nor threw, so a failed change leaves the home
  // screen and the page as they were.
  redrawOutside()
  toast(done)
  render()
  return true
}

/**
 * The source comes from a data attribute, which is plain text. The guard narrows it to a known key
 * before it is used to look up the label.
 */
function chooseSource({ dataset: { learningSurfaceSource: source } }: HTMLElement) {
  if (isSurfaceSource(source))
    updateLearningSurfaceSettings({ surfaceSource: source }, `轮播来源已切换为${LEARNING_SURFACE_SOURCES[source]}`)
}

function toggleWidget() {
  // Turns round what the phone says now, not what the page showed when it was drawn.
  const widgetEnabled = !nativeLearningSurfaceSettings().widgetEnabled
  updateLearningSurfaceSettings({ widgetEnabled }, widgetEnabled ? '桌面单词卡已开启' : '桌面单词卡已关闭')
}

/** Asks the system to put something where the learner can reach it. */
const adding = (member: 'requestPinLearningWidget' | 'requestAddLookupTile', asked: string, refused: string, failed: string) => () => {
  try {
    toast(android()?.[member]?.() === false ? refused : asked)
  } catch (error) {
    toast(`${failed}：${reasonOf(error)}`)
  }
}

async function refresh(button: HTMLElement) {
  // Taken before the wait, so that it stands for the page on which the button was pressed.
  const current = pinPage()
  const release = busyButton(button)
  // A failure becomes `undefined` here and ends in the same toast as a refresh that returned
  // false.
  const stored = await refreshLearningSurfaceSnapshot().catch(error => console.warn('Learning surface refresh failed', error))
  // Comes before the check of the page, so the button is let go even when the learner has moved
  // on.
  release()
  redrawOutside()
  if (!current()) return
  toast(stored ? '桌面内容已刷新' : '当前内容尚未准备好')
  render()
}

export const surfaceCommands: Command[] = [
  { on: '[data-learning-surface-source]', run: chooseSource },
  { on: '[data-action="toggle-learning-widget"]', run: toggleWidget },
  {
    on: '[data-action="pin-learning-widget"]',
    run: adding('requestPinLearningWidget', '已请求添加桌面单词卡', '当前桌面不支持直接添加，请长按桌面选择小组件', '无法添加桌面单词卡'),
  },
  {
    on: '[data-action="add-lookup-tile"]',
    run: adding('requestAddLookupTile', '已请求添加“查词”磁贴', '请在系统快捷设置中手动添加“查词”', '无法添加查词磁贴'),
  },
  { on: '[data-action="refresh-learning-surfaces"]', run: refresh },
]
