import { put } from '../../core/markup.ts'
import { icon } from '../../core/page/room-icons.ts'
import type { Lesson } from '../lesson.ts'
import { type DeviceKind, devices } from '../view.ts'

// The two controls of the own camera and microphone, and which devices were chosen for them

export const controlOf = ({ dialog }: Lesson, kind: DeviceKind) => dialog.querySelector<HTMLButtonElement>(`[data-device="${kind}"]`)!
export const isOn = (control: HTMLElement) => control.ariaPressed === 'true'

export function showDevice(lesson: Lesson, kind: DeviceKind, on: boolean) {
  const control = controlOf(lesson, kind)
  const { name, ...signs } = devices[kind]
  control.ariaPressed = String(on)
  control.ariaLabel = (on ? '关闭' : '打开') + name
  put(control.querySelector('i')!, icon(on ? signs.on : signs.off))
}

const chosen = new WeakMap<Lesson, Map<DeviceKind, string>>()

/** The id of the chosen device; empty for the system's own choice. */
export const chosenDevice = (lesson: Lesson, kind: DeviceKind) => chosen.get(lesson)?.get(kind) ?? ''
export function chooseDevice(lesson: Lesson, kind: DeviceKind, id: string) {
  chosen.set(lesson, new Map(chosen.get(lesson)).set(kind, id))
}
export function wantedDevice(lesson: Lesson, kind: DeviceKind): MediaTrackConstraints {
  const id = chosenDevice(lesson, kind)
  return id ? { deviceId: { exact: id } } : {}
}

/** Of a kind of source, what this page sends. */
export const ownTrack = ({ me }: Lesson, source: string) =>
  [...me.trackPublications.values()].find(publication => publication.source === source)?.track?.mediaStreamTrack
