/*
 * Moves the dialog's content into one focusable stage and keeps its look in step with the flags
 * that say whether it is full and lying on its side. Buttons, double clicks and the browser's
 * full-screen events change those flags, then update() draws from them. Full screen is asked of
 * the desktop window first, then of the browser, and last imitated by filling the page. Since
 * these requests take time, the code looks at `disposed` again after waiting. The caller gets
 * back() for single steps and stop() for the end.
 */
import { desktop } from '../core/host.ts'
import { element, html, put } from '../core/markup.ts'
import { icon } from '../core/page/room-icons.ts'
import { change } from '../engine/change.ts'
import { toggleGallery } from './view.ts'

const HIDE_MS = 2800

/** Older browsers know full screen under another name. */
interface Prefixed {
  webkitFullscreenElement?: Element | null
  webkitExitFullscreen?(): void
}
type PrefixedElement = HTMLElement & { webkitRequestFullscreen?(): void }
type Orientation = ScreenOrientation & { lock?(to: 'landscape'): Promise<void> }

/** What a student watches: in full screen, lying on its side, and with its controls out of the way. */
export function openStage(dialog: HTMLDialogElement) {
  const stage = element<PrefixedElement>(html`<div class="stage" tabindex="-1" role="group" aria-label="带背画面"></div>`)
  // The spread copies the live child list first, because append() takes the nodes out of it.
  stage.append(...dialog.childNodes)
  const full = stage.querySelector<HTMLElement>('[data-full]')!
  const turn = stage.querySelector<HTMLElement>('[data-turn]')!
  const end = new AbortController()
  const page: Document & Prefixed = document
  const { orientation }: { orientation?: Orientation } = screen

  /** The desktop application's window is full, or this page fills the window by itself. */
  let window_ = false
  let filled = false
  let landscape = false
  // True only once a lock was granted. `landscape` is the wish, and stays true where the browser
  // refuses the lock.
  let locked = false
  let disposed = false
  let hiding: ReturnType<typeof setTimeout> | undefined

  const isFull = () => window_ || filled || (page.fullscreenElement ?? page.webkitFullscreenElement) === stage

  function showControls() {
    clearTimeout(hiding)
    stage.classList.remove('controls-hidden')
    if (!isFull()) return
    hiding = setTimeout(() => {
      // While a button has keyboard focus the controls stay, and no new timer starts until the
      // next sign of use.
      if (!stage.querySelector('button:focus-visible')) stage.classList.add('controls-hidden')
    }, HIDE_MS)
  }

  function update() {
    if (disposed) return
    const on = isFull()
    dialog.classList.toggle('immersive', on)
    const name = on ? '退出全屏' : '全屏观看'
    change(full, { title: name, ariaLabel: name, ariaPressed: String(on) })
    put(full, html`${icon(on ? 'shrink' : 'expand')}<span>${name}</span>`)
    stage.classList.toggle('landscape', landscape)
    turn.ariaPressed = String(landscape)
    turn.querySelector('span')!.textContent = landscape ? '自动旋转' : '横屏'
    showControls()
  }

  function unlock() {
    try {
      if (locked) orientation?.unlock()
    } catch {}
    locked = landscape = false
  }

  // The browser leaves full screen later than this returns, so update() may still find the stage
  // full here; the change event then draws the end.
  function leaveFull() {
    unlock()
    filled = false
    if (window_) {
      window_ = false
      desktop()
        ?.window?.setFullscreen?.(false)
        .catch(() => {})
    }
    if (page.fullscreenElement === stage) page.exitFullscreen().catch(() => {})
    else if (page.webkitFullscreenElement === stage) page.webkitExitFullscreen?.()
    update()
  }

  async function enterFull() {
    const host = desktop()?.window
    try {
      if (host?.setFullscreen) {
        await host.setFullscreen(true)
        // stop() came while the window was growing and found `window_` still false, so the window
        // is set back here.
        if (disposed) return void host.setFullscreen(false).catch(() => {})
        window_ = true
      } else if (stage.requestFullscreen) await stage.requestFullscreen({ navigationUI: 'hide' })
      else if (stage.webkitRequestFullscreen) stage.webkitRequestFullscreen()
      else filled = true
    } catch {
      filled = true
    }
    update()
  }

  async function lie() {
    landscape = true
    update()
    if (!isFull() || !orientation?.lock) return
    try {
      await orientation.lock('landscape')
      locked = true
      // The student may have turned back or left while the lock was pending. `locked` must be set
      // before this, or unlock() would not release it.
      if (disposed || !landscape || !isFull()) unlock()
    } catch {}
  }

  async function pressFull() {
    if (isFull()) return leaveFull()
    await enterFull()
    // A phone held upright, say 390 wide and 844 high, also turns to landscape; a window of 1280
    // by 720 doesn't.
    if (!disposed && innerHeight > innerWidth && !landscape) await lie()
  }
  async function pressTurn() {
    if (landscape) {
      unlock()
      return update()
    }
    if (!isFull()) await enterFull()
    if (!disposed) await lie()
  }

  const isPicture = ({ target }: Event) => target instanceof Element && target.closest('.course') !== null && !target.closest('button')
  const { signal } = end
  const on = <K extends keyof HTMLElementEventMap>(type: K, run: (event: HTMLElementEventMap[K]) => void) =>
    stage.addEventListener(type, run, { signal })
  on('keydown', ({ key }) => key !== 'Escape' && showControls())
  // Touch is left out: its movement would show hidden controls just before the click, which would
  // then hide them again.
  on('pointermove', ({ pointerType }) => pointerType === 'mouse' && showControls())
  on('focusin', showControls)
  on('click', event => {
    if (!isFull() || !isPicture(event) || stage.classList.contains('controls-hidden')) return showControls()
    clearTimeout(hiding)
    stage.classList.add('controls-hidden')
  })
  on('dblclick', event => isPicture(event) && void pressFull())
  full.addEventListener('click', pressFull, { signal })
  turn.addEventListener('click', pressTurn, { signal })
  for (const type of ['fullscreenchange', 'webkitfullscreenchange']) {
    // Also catches an exit by the browser's own means, such as Escape, which doesn't pass through
    // leaveFull().
    const follow = () => {
      if (!isFull()) unlock()
      update()
    }
    document.addEventListener(type, follow, { signal })
  }

  dialog.append(stage)
  stage.focus({ preventScroll: true })
  update()

  return {
    /** One step back inside the stage; false when there is none. */
    back(): boolean {
      // The order matters: the gallery closes before full screen ends. leaveFull() drops landscape
      // too, so the last branch serves a turned stage that isn't full.
      if (dialog.classList.contains('gallery')) toggleGallery(dialog)
      else if (isFull()) leaveFull()
      else if (landscape) {
        unlock()
        update()
      } else return false
      return true
    },
    stop() {
      // Set first, so that update() inside leaveFull() draws nothing and starts no new timer.
      disposed = true
      end.abort()
      clearTimeout(hiding)
      leaveFull()
    },
  }
}
