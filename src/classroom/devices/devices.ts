/*
 * Handles a press on a device control and the panel that opens when the device fails. pressDevice
 * asks for the opposite of the present state and shows the new state only once that has succeeded.
 * A failure goes to explain, which picks a message by the error's name and then lists the devices
 * it finds; retryDevice stores the choice made there and presses again. The failed map connects
 * the two.
 */
import { html, put } from '../../core/markup.ts'
import type { Lesson } from '../lesson.ts'
import { tileOf } from '../tiles.ts'
import { type DeviceKind, devices } from '../view.ts'
import { cameraInput } from './camera.ts'
import { chooseDevice, chosenDevice, controlOf, isOn, showDevice } from './controls.ts'
import { microphone } from './microphone.ts'

// Turning the own camera and microphone on and off, and what is said when one of them fails

const REASONS: [names: string[], message: (device: string) => string][] = [
  [
    ['NotAllowedError', 'PermissionDeniedError', 'SecurityError'],
    name => `请在地址栏的网站权限中允许${name}，再点重试。内置浏览器无法授权时，请用 Chrome 或 Edge 打开课堂`,
  ],
  [['NotFoundError', 'DevicesNotFoundError', 'OverconstrainedError'], name => `没有找到可用的${name}，请连接设备或切换设备`],
  [['NotReadableError', 'TrackStartError', 'AbortError'], name => `${name}启动失败，请关闭占用设备的程序或切换设备`],
]

/** What helps against a failure of a device. */
export function deviceMessage(error: unknown, name: string): string {
  // Comes first: without getUserMedia the error would be a TypeError, which matches no row of
  // REASONS and would be blamed on the network.
  if (!navigator.mediaDevices?.getUserMedia) return `当前窗口不支持${name}，请在 Chrome 或 Edge 中打开课堂`
  const reason = REASONS.find(([names]) => names.includes((error as Error)?.name))
  return reason ? reason[1](name) : `${name}未能连接到课堂，请检查网络后重试`
}

const panelOf = ({ dialog }: Lesson) => dialog.querySelector<HTMLElement>('.device-error')!

/** The device whose failure the panel tells of. */
const failed = new WeakMap<Lesson, DeviceKind>()

export async function pressDevice(lesson: Lesson, kind: DeviceKind) {
  const control = controlOf(lesson, kind)
  // The camera's state is read from its button, the microphone's from the room's own participant.
  const wanted = kind === 'camera' ? !isOn(control) : !lesson.me.isMicrophoneEnabled
  control.disabled = true
  panelOf(lesson).hidden = true
  try {
    const publication = await (kind === 'camera' ? cameraInput : microphone)(lesson, wanted)
    // The class ended while the device was opening, so the new track is stopped and nothing is
    // shown.
    if (!lesson.isLive()) return publication?.track?.stop()
    if (kind === 'camera' && !wanted) tileOf(lesson, lesson.me).classList.remove('pictured')
    showDevice(lesson, kind, wanted)
    lesson.recorder?.syncAudio()
  } catch (error) {
    if (lesson.isLive()) await explain(lesson, kind, error)
  } finally {
    // Runs after explain too, so the control stays disabled until the list of devices is ready.
    control.disabled = false
  }
}

async function explain(lesson: Lesson, kind: DeviceKind, error: unknown) {
  const panel = panelOf(lesson)
  const choice = panel.querySelector('select')!
  const { name } = devices[kind]
  // Set before the wait below: if the other device fails meanwhile, this call finds its kind
  // replaced and leaves the list alone.
  failed.set(lesson, kind)
  panel.querySelector('p > span')!.textContent = deviceMessage(error, name)
  // The message appears at once, the list only when it is filled. While it is hidden, retryDevice
  // keeps the earlier choice.
  choice.hidden = true
  panel.hidden = false
  const all = (await navigator.mediaDevices?.enumerateDevices().catch(() => [])) ?? []
  // Browsers leave deviceId empty until permission is given; such an entry couldn't be asked for
  // by its id.
  const found = all.filter(device => device.kind === (kind === 'camera' ? 'videoinput' : 'audioinput') && device.deviceId)
  if (!lesson.isLive() || failed.get(lesson) !== kind || found.length === 0) return
  // A device without a label is numbered by its place, the second one with 2.
  const options = found.map(({ deviceId, label }, i) => html`<option value="${deviceId}">${label || `${name} ${i + 1}`}</option>`)
  put(choice, html`<option value="">系统默认设备</option>${options}`)
  choice.ariaLabel = name
  choice.value = chosenDevice(lesson, kind)
  // The index is -1 when the chosen device is no longer among the options; the system's default is
  // selected then.
  if (choice.selectedIndex < 0) choice.value = ''
  choice.hidden = false
}

export function retryDevice(lesson: Lesson) {
  const kind = failed.get(lesson)
  if (!kind) return
  const panel = panelOf(lesson)
  const choice = panel.querySelector('select')!
  if (!choice.hidden) chooseDevice(lesson, kind, choice.value)
  void pressDevice(lesson, kind)
}

export const closeDeviceError = (lesson: Lesson) => {
  panelOf(lesson).hidden = true
}

export function enableDevices(lesson: Lesson) {
  for (const kind of Object.keys(devices) as DeviceKind[]) controlOf(lesson, kind).disabled = false
}
