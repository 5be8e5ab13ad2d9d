import { element, html, type Markup, put } from '../core/markup.ts'
import { icon, type RoomIconName } from '../core/page/room-icons.ts'

/*
 * Two views of one class: the teacher's bar beside the application, whose study screen shows the card, and the student's stage with the
 * picture of that card. What belongs to the card in the teacher's view:
 *   [data-pen] [data-text-tool] [data-record]  switch writing, typing and recording on and off
 *   .class-tools                               the pens; hidden while nothing is written
 *   [data-recording]                           says that and how long is recorded; hidden while nothing is
 */

/** Whether a control is on: its sign, its state, and what a press does. */
interface Device {
  name: '麦克风' | '摄像头'
  on: RoomIconName
  off: RoomIconName
}
export const devices = {
  microphone: { name: '麦克风', on: 'microphone', off: 'microphoneOff' },
  camera: { name: '摄像头', on: 'video', off: 'videoOff' },
} satisfies Record<string, Device>
export type DeviceKind = keyof typeof devices

const deviceMarkup = (kind: DeviceKind) => {
  const { name, off } = devices[kind]
  return html`<button class="tool" type="button" data-device="${kind}" title="${name}" aria-label="打开${name}" aria-pressed="false" disabled><i>${icon(off)}</i>${name}</button>`
}

/** A control that is pressed or not. */
const tool = (attributes: Markup, sign: RoomIconName, name: string) =>
  html`<button class="tool" type="button" ${attributes}>${icon(sign)}<span>${name}</span></button>`

const galleryMarkup = tool(html`data-gallery aria-label="查看全班" aria-pressed="false"`, 'people', '连接中')
const endMarkup = (name: string) => html`<button class="tool end" type="button" data-close-class>${icon('leave')}${name}</button>`

const faultMarkup = html`<div class="device-error" role="alert" hidden>
  <p>${icon('alert')}<span></span></p>
  <select class="field" hidden></select>
  <div><button class="button text" type="button" data-device-close>关闭</button><button class="button primary" type="button" data-device-retry>重试</button></div>
</div>`

/** At the end of both views. */
const noticesMarkup = html`<button class="button primary sound" type="button" data-sound hidden>点击播放声音</button>
  <p class="tip" role="status"></p>`

const PENS = { 黑笔: '#111111', 红笔: '#e5324a', 蓝笔: '#1962dc' }

const penMarkup = ([name, colour]: [string, string], i: number) =>
  html`<button class="pen" type="button" data-color="${colour}" style="--pen:${colour}" aria-label="${name}" aria-pressed="${String(i === 0)}"></button>`
const small = (attributes: Markup, sign: RoomIconName, name: string) =>
  html`<button class="icon-button" type="button" ${attributes} aria-label="${name}">${icon(sign)}</button>`

const toolsMarkup = html`<div class="class-tools" role="group" aria-label="批注" hidden>
  ${Object.entries(PENS).map(penMarkup)}
  ${small(html`data-eraser aria-pressed="false"`, 'eraser', '橡皮擦')}
  ${small(html`data-undo`, 'undo', '撤销')}
  ${small(html`data-clear`, 'trash', '清空')}
  <span class="size" role="group" aria-label="字号" data-type-size hidden>
    ${small(html`data-delta="-2"`, 'minus', '减小字号')}
    <input class="field" type="number" min="12" max="96" step="1" value="20" aria-label="字号">
    ${small(html`data-delta="2"`, 'plus', '增大字号')}
  </span>
  <select class="field" data-ink-input aria-label="手写输入" hidden>
    <option value="auto">自动</option><option value="pen">仅用笔</option><option value="capacitive">电容笔</option>
  </select>
  <button class="button text compact" type="button" data-done>完成</button>
</div>`

export const teacherView = () =>
  element<HTMLDialogElement>(html`<dialog class="class-dialog teaching" aria-label="视频上课">
    <header>
      ${galleryMarkup}
      ${tool(html`data-pen aria-pressed="false"`, 'pen', '批注')}
      ${tool(html`data-text-tool aria-pressed="false"`, 'text', '文本')}
      ${tool(html`data-record title="保存带背画面、批注和课堂声音" aria-pressed="false" disabled`, 'record', '录屏')}
      ${endMarkup('下课')}
    </header>
    <div class="tiles"></div>
    <div data-voices hidden></div>
    <p class="recording" role="status" data-recording hidden><span class="state wrong">录制中</span></p>
    ${faultMarkup}
    <div class="devices">
      ${deviceMarkup('microphone')}${deviceMarkup('camera')}
      <button class="tool fold" type="button" data-fold aria-label="收起视频">${icon('up')}</button>
    </div>
    ${toolsMarkup}
    ${noticesMarkup}
  </dialog>`)

/** A phone's step back is the application's: the browser would only close the view, and the class would go on unseen. */
export const studentView = () =>
  element<HTMLDialogElement>(html`<dialog class="class-dialog" aria-label="视频上课" closedby="none">
    <header>${galleryMarkup}${endMarkup('离开')}</header>
    <div class="tiles"></div>
    <div data-voices hidden></div>
    ${faultMarkup}
    <div class="course">
      <div class="picture">
        <p>等待老师开始带背</p><canvas class="unseen"></canvas><img class="unseen" alt="带背画面"><video class="unseen" muted playsinline autoplay></video>
      </div>
      <div class="controls">
        ${deviceMarkup('microphone')}${deviceMarkup('camera')}
        <button class="tool turn" type="button" data-turn aria-pressed="false">${icon('rotate')}<span>横屏</span></button>
        <button class="tool" type="button" data-full title="全屏观看" aria-label="全屏观看" aria-pressed="false">${icon('expand')}<span>全屏观看</span></button>
      </div>
    </div>
    ${noticesMarkup}
  </dialog>`)

/** Everybody in place of the card, or the card again. */
export function toggleGallery(dialog: HTMLDialogElement) {
  const open = dialog.classList.toggle('gallery')
  const control = dialog.querySelector<HTMLElement>('[data-gallery]')!
  control.ariaPressed = String(open)
  control.ariaLabel = open ? '返回带背' : '查看全班'
}

/** The teacher's bar with the students, or without. */
export function toggleFold(dialog: HTMLDialogElement) {
  const folded = document.body.classList.toggle('class-folded')
  const control = dialog.querySelector<HTMLElement>('[data-fold]')!
  control.ariaLabel = folded ? '展开视频' : '收起视频'
  put(control, icon(folded ? 'down' : 'up'))
}

const TIP_MS = 3800
let hideTip: ReturnType<typeof setTimeout> | undefined

export function showTip(dialog: HTMLDialogElement, text: string) {
  const line = dialog.querySelector('.tip')!
  line.textContent = text
  clearTimeout(hideTip)
  hideTip = setTimeout(() => {
    line.textContent = ''
  }, TIP_MS)
}
