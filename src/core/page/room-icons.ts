/*
 * Adds further line drawings to the icons of icons.ts and gives out both kinds through one
 * function. `icon` looks among the drawings here first: a name that it finds goes to `iconMarkup`
 * with its shapes, any other goes on to the `icon` of icons.ts, and the size is passed along
 * unchanged either way. Both ways return Markup, so a caller needn't know where an icon is drawn.
 * The drawings are made once, when the module loads, and later calls share them.
 */
import { html, type Markup } from '../markup.ts'
import { type IconName, type IconSize, iconMarkup, icon as ownIcon } from './icons.ts'

/**
 * Only the shapes: what goes around them is left to `iconMarkup`. They are drawn about the point
 * 12, 12 and keep between about 3 and 21, so a new one needs the same scale to look as large as
 * its neighbours; `stop`, for example, runs from 6.5 to 17.5 both ways. They name no colour, but
 * for the dot in `record`, which is filled with the colour of the text. A key that icons.ts has as
 * well would win over the one there, because `icon` asks here first.
 */
const drawings = {
  play: html`<path d="M7.5 5v14L19 12z"/>`,
  pause: html`<path d="M8.5 5.5v13M15.5 5.5v13"/>`,
  stop: html`<rect x="6.5" y="6.5" width="11" height="11" rx="1.5"/>`,
  previous: html`<path d="M6 6v12M18 6v12l-8.5-6z"/>`,
  forward: html`<path d="M18 6v12M6 6v12l8.5-6z"/>`,
  repeat: html`<path d="m17 3.5 3 3-3 3M20 6.5H8a4 4 0 0 0-4 4v1M7 20.5l-3-3 3-3M4 17.5h12a4 4 0 0 0 4-4v-1"/>`,
  timer: html`<circle cx="12" cy="13.5" r="7"/><path d="M12 9.5v4l2.5 1.5M10 3.5h4"/>`,
  notes: html`<path d="M14.5 19.5h-9a1 1 0 0 1-1-1v-13a1 1 0 0 1 1-1h13a1 1 0 0 1 1 1v9zM14.5 19.5v-5h5M8 8.5h8M8 12.5h4"/>`,
  report: html`<path d="M9 5H6.5a1 1 0 0 0-1 1v13a1 1 0 0 0 1 1h11a1 1 0 0 0 1-1V6a1 1 0 0 0-1-1H15M9 16.5v-3M12 16.5v-6M15 16.5V12"/><rect x="9" y="3.5" width="6" height="3" rx="1"/>`,
  print: html`<path d="M7.5 9V4h9v5M7.5 16.5H5a1 1 0 0 1-1-1V10a1 1 0 0 1 1-1h14a1 1 0 0 1 1 1v5.5a1 1 0 0 1-1 1h-2.5M7.5 13.5h9V20h-9z"/>`,
  camera: html`<path d="M8.5 7 10 4.5h4L15.5 7H19a1 1 0 0 1 1 1v10.5a1 1 0 0 1-1 1H5a1 1 0 0 1-1-1V8a1 1 0 0 1 1-1z"/><circle cx="12" cy="13" r="3.5"/>`,
  video: html`<rect x="3.5" y="6.5" width="12" height="11" rx="2"/><path d="m15.5 11 5-3v8l-5-3"/>`,
  microphone: html`<rect x="9" y="3.5" width="6" height="11" rx="3"/><path d="M5.5 11.5a6.5 6.5 0 0 0 13 0M12 18v2.5"/>`,
  pen: html`<path d="m12 3.5 5 9-2.5 4.5h-5L7 12.5zM12 3.5V11M9 20.5h6"/><circle cx="12" cy="12.2" r="1.2"/>`,
  attach: html`<path d="m19 11.5-6.9 6.9a4.2 4.2 0 0 1-6-6l7.2-7.1a2.8 2.8 0 0 1 4 4l-7 7a1.4 1.4 0 0 1-2-2l6.2-6.2"/>`,
  send: html`<path d="M12 19.5v-15M5.5 11 12 4.5l6.5 6.5"/>`,
  folder: html`<path d="M4 18V6a1 1 0 0 1 1-1h4.5l2 2.5H19a1 1 0 0 1 1 1V18a1 1 0 0 1-1 1H5a1 1 0 0 1-1-1z"/>`,
  folderNew: html`<path d="M20 11V8.5a1 1 0 0 0-1-1h-7.5L9.5 5H5a1 1 0 0 0-1 1v12a1 1 0 0 0 1 1h7M17.5 14v7M14 17.5h7"/>`,
  album: html`<rect x="4" y="5" width="16" height="14" rx="2"/><circle cx="9" cy="10" r="1.5"/><path d="m4.5 17 4.5-4 3 2.5 3.5-4 4 4.5"/>`,
  key: html`<circle cx="8" cy="16" r="4"/><path d="M10.8 13.2 19.5 4.5M15.5 8.5l3 3"/>`,
  sync: html`<path d="M4.6 11a7.5 7.5 0 0 1 13.2-4L19.5 9M19.5 4.5V9H15M19.4 13a7.5 7.5 0 0 1-13.2 4l-1.7-2M4.5 19.5V15H9"/>`,
  offline: html`<path d="M16.5 18.5h-9a4 4 0 0 1-.8-7.9A6 6 0 0 1 8 8M11 6.3a5.7 5.7 0 0 1 6.6 4.8 3.8 3.8 0 0 1 2 5.9M4.5 4.5l15 15"/>`,
  trash: html`<path d="M4.5 7h15M9.5 7V4.5h5V7M6.5 7l.8 12.5h9.4L17.5 7M10.2 11v5M13.8 11v5"/>`,
  copy: html`<rect x="8.5" y="8.5" width="11" height="11" rx="1.5"/><path d="M15.5 8.5v-3a1 1 0 0 0-1-1h-9a1 1 0 0 0-1 1v9a1 1 0 0 0 1 1h3"/>`,
  pin: html`<path d="M8.5 4h7M10 4v5.5L7 14h10l-3-4.5V4M12 14v6.5"/>`,
  calendar: html`<rect x="4" y="5.5" width="16" height="14" rx="2"/><path d="M4 10.5h16M8.5 3.5v4M15.5 3.5v4"/>`,
  alert: html`<path d="m12 4.5 8.5 15h-17zM12 10v4.5M12 17h.01"/>`,
  down: html`<path d="m6 9.5 6 6 6-6"/>`,
  up: html`<path d="m6 14.5 6-6 6 6"/>`,
  text: html`<path d="M5.5 7.5V5h13v2.5M12 5v14M9.5 19h5"/>`,
  record: html`<circle cx="12" cy="12" r="8"/><circle cx="12" cy="12" r="3" fill="currentColor"/>`,
  leave: html`<path d="M10 4.5H6a1 1 0 0 0-1 1v13a1 1 0 0 0 1 1h4M15 8l4 4-4 4M19 12h-9"/>`,
  microphoneOff: html`<path d="M15 9V6.5a3 3 0 0 0-5.7-1.3M9 9.5v2a3 3 0 0 0 4.6 2.5M5.5 11.5a6.5 6.5 0 0 0 10.8 4.9M18.2 13.4c.2-.6.3-1.2.3-1.9M12 18v2.5M4.5 4.5l15 15"/>`,
  videoOff: html`<path d="M10 6.5h3.5a2 2 0 0 1 2 2V11l5-3v8l-3-1.8M15 16.7a2 2 0 0 1-1.5.8h-8a2 2 0 0 1-2-2v-7a2 2 0 0 1 1.3-1.9M4.5 4.5l15 15"/>`,
  eraser: html`<path d="m9 19.5-4.4-4.4a1.5 1.5 0 0 1 0-2.1L13 4.6a1.5 1.5 0 0 1 2.1 0l4.3 4.3a1.5 1.5 0 0 1 0 2.1L11 19.5zM8.6 9l6.5 6.5M9 19.5h10"/>`,
  minus: html`<path d="M5 12h14"/>`,
  rotate: html`<rect x="3.5" y="10" width="17" height="10" rx="2"/><path d="M6.5 7a7 7 0 0 1 10-1M17 2.5V6h-3.5"/>`,
  expand: html`<path d="M9 4.5H4.5V9M15 4.5h4.5V9M9 19.5H4.5V15M15 19.5h4.5V15"/>`,
  shrink: html`<path d="M9 4.5V9H4.5M15 4.5V9h4.5M9 19.5V15H4.5M15 19.5V15h4.5"/>`,
}
/**
 * Taken from the keys themselves, so a drawing that is added above is a valid name at once, and
 * one that is removed makes the compiler report the places that still name it. The casts in `icon`
 * rest on this union: `in` doesn't narrow the name for the compiler, but a name that is no key of
 * `drawings` can only be an IconName.
 */
export type RoomIconName = IconName | keyof typeof drawings

/** Every icon: those of the first screen, and those that only other rooms need and load. */
export const icon = (name: RoomIconName, size?: IconSize): Markup =>
  name in drawings ? iconMarkup(drawings[name as keyof typeof drawings], size) : ownIcon(name as IconName, size)
