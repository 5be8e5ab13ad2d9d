import type { Command } from '../commands.ts'
import { isAndroidClient } from '../host.ts'
import { content, element, html, type Markup } from '../markup.ts'
import { isGuestMode, row } from '../routes.ts'
import { onAccountSwitch, state } from '../state.ts'
import { authLoading } from './gate.ts'
import { armBrowserBackGuard } from './history.ts'
import { icon } from './icons.ts'
import { keepFocus } from './view-position.ts'

/** By what a step back, or the closing of a sheet, was asked for. */
export type BackSource = 'ui' | 'button' | 'backdrop' | 'keyboard' | 'mouse' | 'browser' | 'system'

export interface DialogOptions {
  /** Sheets share the layer `modal`, so that a new one takes the place of the last. One with a layer of its own lies above them. */
  layer?: string
  /** Runs before the reader closes the sheet; false keeps it open. */
  dismiss?(source: BackSource): unknown
  /** Runs however the sheet disappears, also when another one takes its place. */
  closed?(): void
  /** The body has a heading of its own, and a button that closes the sheet. */
  plain?: boolean
  /** Runs when the sheet comes back after it had made room for a preview. */
  back?(): void
}

interface Layer extends DialogOptions {
  root: HTMLElement
  returnFocus(): void
}
/** Open layers, the top one last. */
const layers: Layer[] = []
let titles = 0

const top = () => layers.at(-1)
export const openLayers = () => layers.length
export const dialogOpen = () => layers.length > 0

/** Opens a sheet. An element in it with `autofocus` gets the focus, a field with its text selected; else the sheet itself. */
export function openDialog(title: string, body: Markup, options: DialogOptions = {}): HTMLElement {
  const name = options.layer ?? 'modal'
  const id = `dialogTitle${++titles}`
  const root = element(html`<div class="modal" id="${name}">
    <section class="sheet" role="dialog" aria-modal="true" ${options.plain ? html`aria-label="${title}"` : html`aria-labelledby="${id}"`} tabindex="-1">
      ${
        !options.plain &&
        html`<h2 id="${id}">${title}</h2>
      <button class="icon-button close" type="button" data-action="modal-close" aria-label="关闭">${icon('close')}</button>`
      }
      ${body}
    </section>
  </div>`)
  const replaced = layers.find(layer => layer.root.id === name)
  const returnFocus = replaced?.returnFocus ?? keepFocus()
  if (replaced) {
    take(replaced)
    // The next step stands where the last one did.
    root.classList.add('next')
  }
  layers.push({ ...options, root, returnFocus })
  document.body.append(root)
  layersChanged()
  const first = root.querySelector<HTMLElement>('[autofocus]') ?? root.querySelector<HTMLElement>('.sheet')
  first?.focus({ preventScroll: true })
  if (first instanceof HTMLInputElement) first.select()
  return root
}

function take(layer: Layer) {
  layers.splice(layers.indexOf(layer), 1)
  layer.root.remove()
  layer.closed?.()
}

// What a sheet shows belongs to the account that opened it.
onAccountSwitch(() => {
  if (!dialogOpen()) return
  while (layers.length > 0) take(layers[layers.length - 1])
  layersChanged()
})

/** Takes every open sheet off the page that is about to change. The result puts them back as they were, once the old page is drawn again. */
export function putSheetsAside(): () => void {
  const aside = layers.splice(0)
  const scrolled = aside.flatMap(({ root }) => [...root.querySelectorAll('*')].filter(part => part.scrollTop > 0))
  const places = scrolled.map(part => ({ part, top: part.scrollTop }))
  for (const { root } of aside) root.remove()
  // The page that is drawn now takes the focus.
  const page = document.getElementById('app') as HTMLElement
  page.inert = false
  return () => {
    if (aside.length === 0) return
    layers.push(...aside)
    document.body.append(...aside.map(({ root }) => root))
    for (const { part, top } of places) part.scrollTop = top
    layersChanged()
    top()?.root.querySelector<HTMLElement>('.sheet')?.focus({ preventScroll: true })
    for (const { back } of aside) back?.()
  }
}

/** Closes the sheet that an element is or lies in, by default the top one. The focus goes back to where it came from. */
export function closeDialog(inside?: Element): boolean {
  const layer = inside ? layers.find(({ root }) => root.contains(inside)) : top()
  if (!layer) return false
  take(layer)
  layersChanged()
  layer.returnFocus()
  return true
}

/** Is the sheet that holds the element still open? Without a sheet: is still none open? */
export function pinDialog(inside: Element | null | undefined) {
  const held = layers.find(({ root }) => inside && root.contains(inside))
  return () => (held ? layers.includes(held) : !dialogOpen())
}

/** The reader closes the top sheet. True when there was one, also when it stays. */
export function dismissTopLayer(source: BackSource): boolean {
  const layer = top()
  if (!layer) return false
  if (layer.dismiss?.(source) !== false && layers.includes(layer)) closeDialog(layer.root)
  return true
}

const CONTROLS = ':is(button, input, select, textarea):enabled, a[href], [tabindex="0"]'

/** The Tab key goes round in the top sheet. */
export function tabInSheet({ key, shiftKey, target }: KeyboardEvent): boolean {
  if (key !== 'Tab') return false
  const controls = [...(top()?.root.querySelectorAll<HTMLElement>(CONTROLS) ?? [])].filter(control => control.checkVisibility())
  const at = controls.indexOf(target as HTMLElement)
  const end = shiftKey ? 0 : controls.length - 1
  if (controls.length === 0 || (at >= 0 && at !== end)) return false
  controls.at(shiftKey ? -1 : 0)?.focus()
  return true
}

/** What lies under a sheet can't be reached. */
function layersChanged() {
  for (const { root } of layers) root.inert = root !== top()?.root
  syncDesktopToolbar()
}

const OWN_WAY_BACK = '[data-action="navigate-back"], [data-action="exit-study"], [data-action="cancel-theme"]'

/** After every drawing: the way back shows where the page has none of its own, the dictionary's button where there is room for it. */
export function syncDesktopToolbar() {
  const app = document.getElementById('app') as HTMLElement
  const toolbar = document.getElementById('desktopToolbar') as HTMLElement
  app.inert = dialogOpen()
  const back = document.getElementById('desktopBackButton') as HTMLElement
  const search = document.getElementById('desktopSearchButton') as HTMLElement
  const known = !authLoading && (state.cloudProfile || isGuestMode())
  back.hidden = !known || isAndroidClient() || Boolean(row(state.route).main) || content().querySelector(OWN_WAY_BACK) !== null
  search.hidden = authLoading || !state.cloudProfile || !matchMedia('(min-width: 900px)').matches
  toolbar.hidden = back.hidden && search.hidden
  armBrowserBackGuard()
}

/** Whether the last press began in a sheet. */
let pressedInside = false
export function notePress({ target }: Event) {
  pressedInside = target instanceof Element && target.closest('.sheet') !== null
}

/** Closes the sheet that it stands on. */
export const cancelButton = html`<button class="button secondary" type="button" data-action="modal-close">取消</button>`

export const closeCommands: Command[] = [{ on: '[data-action="modal-close"]', run: () => dismissTopLayer('button') }]
/** The dimmed page around a sheet; tried last. Text that is selected in the sheet may be let go out there: that is no click. */
export const backdropCommands: Command[] = [
  { on: '.modal', when: (layer, event) => event.target === layer && !pressedInside, run: () => dismissTopLayer('backdrop') },
]
