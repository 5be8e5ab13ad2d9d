/*
 * Keeps the ink canvas exactly over the studied card and sends the composed picture to the class
 * as a screen-share track. Observers and window events end in queueRefresh, which merges them into
 * one refresh per animation frame; refresh finds the card again, compares it with the last one and
 * schedules a capture only when something differs. The variables of the module hold the state of a
 * single share, and stop takes down what shareStudy has set up.
 */
import { change } from '../../engine/change.ts'
import './card.css'
import { content } from '../../core/markup.ts'
import { forgetInk, openPage, redraw } from '../ink/ink-layer.ts'
import { openPen, resetInk } from '../ink/pen.ts'
import { finishText, placeEditor } from '../ink/text-notes.ts'
import { openTools, setMode } from '../ink/tools.ts'
import type { Lesson, SharedCard } from '../lesson.ts'
import { resize } from './capture.ts'
import { card, dressCard, endSharing, findCard, placesOnCard, shareWith } from './card.ts'
import {
  changeCard,
  closeCanvases,
  composite,
  drawRecording,
  filmComposite,
  ink,
  openCanvases,
  repeatFrame,
  scheduleCapture,
  scheduleSnapshot,
} from './composite.ts'

// The teacher goes on using the study screen, and the class sees the card on it

const ENCODING = { maxBitrate: 1_700_000, maxFramerate: 20 }
/**
 * refresh schedules captures only on a change, so while the card stands still this interval goes
 * on calling repeatFrame.
 */
const KEEP_ALIVE_MS = 650
const RESYNC_MS = 6000

/**
 * The id of the waiting animation frame, 0 when none waits. Ids are never 0, so ||= asks for a
 * frame only once.
 */
let frame = 0
/** Something on the card was drawn anew. */
let changed = false
/**
 * The result of placesOnCard at the last full redraw, compared to notice what moved inside the
 * same card element.
 */
let places = ''

function queueRefresh() {
  frame ||= requestAnimationFrame(refresh)
}

/** Lays the ink over the card wherever it is now, and draws what has changed. */
function refresh() {
  // Cleared first, so that a change during this pass can queue another.
  frame = 0
  // The comparisons below rely on findCard replacing card, not altering it.
  const before = card
  findCard()
  if (card.key !== before.key) {
    resetInk(false)
    openPage(card.key)
    finishText(false)
  }
  // The same key in another element is the same card rendered anew: its ink stays, but changeCard
  // must learn of the element.
  if (card.element !== before.element) changeCard(card.key === before.key)
  ink.hidden = !card.key
  if (!card.key) return redraw()
  const resized = placeInk()
  const now = placesOnCard()
  // After a mere scroll the ink has been moved already and only the editor has to follow; no new
  // capture is needed.
  if (!changed && !resized && card.element === before.element && now === places) return placeEditor()
  places = now
  changed = false
  redraw()
  placeEditor()
  scheduleCapture()
}

const SHARPEST = 2
/** A long card is sent less sharp: its frames would take too long. */
const MOST_PIXELS = 1_500_000

function placeInk(): boolean {
  // The cast holds only because refresh returns early when the card has no key.
  const { left, top, width, height } = card.box as NonNullable<typeof card.box>
  change(ink.style, { left: `${left + scrollX}px`, top: `${top + scrollY}px`, width: `${width}px`, height: `${height}px` })
  // A 500 × 400 card would allow a ratio of 2.74 and is held to 2. A 1000 × 600 card gets 1.58,
  // which makes a canvas of 1582 × 948.
  const ratio = Math.min(SHARPEST, Math.sqrt(MOST_PIXELS / (width * height)))
  // Video has even sides.
  const [across, down] = [width, height].map(side => 2 * Math.round((side * ratio) / 2))
  return resize(ink, across, down)
}

function follow(signal: AbortSignal) {
  const root = content()
  const drawn = new MutationObserver(records => {
    const touches = ({ target }: MutationRecord) => card.element?.contains(target) || target.contains(card.element)
    // A record counts if its target lies in the card or around it. Once the card is gone from the
    // page every record counts, since any of them may bring the next card.
    if (card.element?.isConnected && !records.some(touches)) return
    changed = true
    dressCard()
    queueRefresh()
  })
  drawn.observe(root, { subtree: true, childList: true, characterData: true, attributeFilter: ['class', 'data-active-tab'] })
  const resized = new ResizeObserver(queueRefresh)
  resized.observe(root)
  const hosted = new MutationObserver(queueRefresh)
  hosted.observe(document.body, { attributeFilter: ['class'] })
  for (const type of ['scroll', 'resize']) window.addEventListener(type, queueRefresh, { capture: true, passive: true, signal })
  // Disconnects the observers only; the window listeners end with the signal.
  return () => {
    for (const observer of [drawn, resized, hosted]) observer.disconnect()
  }
}

/** Shows the class the card that is coached, with everything that is written on it. */
export async function shareStudy(lesson: Lesson): Promise<SharedCard> {
  const { dialog, signal, me } = lesson
  shareWith(lesson)
  openCanvases()
  openPen({ root: content(), dialog, signal, putAway: () => setMode(null) })
  openTools(dialog, signal)
  const unfollow = follow(signal)
  dressCard()
  refresh()
  const timers = [setInterval(repeatFrame, KEEP_ALIVE_MS), setInterval(scheduleSnapshot, RESYNC_MS)]

  let stopped = false
  // May be called twice: by the check at the end of shareStudy and by whoever holds the card.
  const stop = () => {
    if (stopped) return
    stopped = true
    resetInk(true)
    finishText(false)
    cancelAnimationFrame(frame)
    // Without this the next share would take the cancelled frame for a waiting one and never
    // refresh.
    frame = 0
    timers.forEach(clearInterval)
    unfollow()
    closeCanvases()
    forgetInk()
    endSharing()
  }
  let track: MediaStreamTrack | undefined
  try {
    track = filmComposite()
    track.contentHint = 'detail'
    await me.publishTrack(track, { source: 'screen_share', simulcast: false, screenShareEncoding: ENCODING })
  } catch {
    // The class gets pictures in place of the video.
    track?.stop()
    scheduleSnapshot()
  }
  // The class may have ended while the track was being published.
  if (!lesson.isLive()) stop()
  return { canvas: composite, drawRecording, refresh: queueRefresh, snapshot: scheduleSnapshot, stop }
}
