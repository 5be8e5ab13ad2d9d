import { isAbortError } from '../../cloud/errors.ts'
import type { Command } from '../../core/commands.ts'
import { failureText } from '../../core/failure.ts'
import { content, html, type Markup } from '../../core/markup.ts'
import { dialogOpen } from '../../core/page/dialogs.ts'
import { toast } from '../../core/page/display.ts'
import { icon } from '../../core/page/room-icons.ts'
import { patch } from '../../core/patch.ts'
import { changeSettings } from '../../core/settings/settings.ts'
import { speakText } from '../../core/sound/speech.ts'
import { state } from '../../core/state.ts'
import { saveState } from '../../core/store/save.ts'
import { rememberPlace, returnToText } from './places.ts'
import { markSpoken, shown } from './reader.ts'
import { languageOf, languageWithin, paragraphs, readingSpeechChunks } from './sentences.ts'

/** Reading aloud, its speed, and the size of the text. */

const RATES = [0.6, 0.7, 0.8, 0.9, 1, 1.1, 1.2, 1.3]
let sizeOpen = false

export function speechButtonMarkup(): Markup {
  const { articleReadingRate: rate, articleReadingFontScale: scale } = state.settings
  const size = Math.round(scale * 100)
  const label = run ? '停止朗读' : '朗读全文'
  return html`<button class="icon-button" type="button" data-reader-font-toggle aria-label="阅读字号" title="阅读字号" aria-expanded="${String(sizeOpen)}">字号</button>
    <button class="icon-button" type="button" data-reader-speak aria-label="${label}" title="${label}" aria-pressed="${String(Boolean(run))}">${icon(run ? 'stop' : 'speaker')}</button>
    <select class="icon-button" data-reader-rate aria-label="朗读速度">${RATES.map(
      value => html`<option value="${value}" ${value === rate && html`selected`}>${value.toFixed(1)}×</option>`,
    )}</select>
    <section class="font-panel" role="dialog" aria-label="阅读字号" data-reader-font-panel ${!sizeOpen && html`hidden`}>
      <header><h2>阅读字号</h2><output data-reader-font-value>${size}%</output>
        <button class="icon-button" type="button" data-reader-close-font aria-label="关闭阅读字号">${icon('close')}</button></header>
      <input type="range" aria-label="文章字号" min="85" max="135" step="5" value="${size}" data-reader-font-scale>
      <button class="button text compact" type="button" data-reader-reset-font>恢复默认</button>
    </section>`
}

/** Shows the controls as they are by now. */
function drawControls() {
  applyFontScale()
  const tools = content().querySelector('.reading .tools')
  if (tools) patch(tools, speechButtonMarkup())
}

// Size

const SCALE = '--article-reading-font-scale'
export const applyFontScale = () => document.documentElement.style.setProperty(SCALE, String(state.settings.articleReadingFontScale))

export function setFontScale(scale: number) {
  rememberPlace()
  changeSettings({ articleReadingFontScale: scale })
  saveState()
  drawControls()
  if (shown) returnToText(shown.section.id)
}

/** True when the panel was open. */
export function closeSize(): boolean {
  const was = sizeOpen
  sizeOpen = false
  if (was) drawControls()
  return was
}

/** From within the panel: the focus goes back to the button that opened it. */
function leaveSize(): boolean {
  if (!closeSize()) return false
  content().querySelector<HTMLElement>('[data-reader-font-toggle]')?.focus({ preventScroll: true })
  return true
}

/** Escape puts the panel away, unless a sheet lies over it. */
export const putSizeAway = ({ key }: KeyboardEvent) => key === 'Escape' && !dialogOpen() && leaveSize()

// Reading aloud

interface Speech {
  id: string
  content: string
  /** Every line is a paragraph. */
  lineBreaks: boolean
}
let speech: Speech | null = null
interface Run {
  abort: AbortController
  /** Ends what is being said, so that it goes on at another speed. */
  restart: AbortController
}
let run: Run | null = null

/** What the page reads aloud: the shown text, or all chapters where only their titles are. */
export function setSpeechArticle(next: Speech) {
  if (speech?.id !== next.id || speech.content !== next.content) stopReading()
  speech = next
}

export function stopReading() {
  if (!run) return
  run.abort.abort()
  run = null
  markSpoken(null)
  drawControls()
}

const signs = (text: string) => text.replace(/\s+/g, '').length

/** Begins to read, or stops. */
export async function readArticle() {
  if (run) return stopReading()
  if (!speech?.content.trim()) return
  const mine: Run = { abort: new AbortController(), restart: new AbortController() }
  run = mine
  drawControls()
  const { content: text, lineBreaks } = speech
  const language = languageOf(text)
  let said = 0
  try {
    for (const paragraph of paragraphs(text, lineBreaks)) {
      for (const chunk of readingSpeechChunks(paragraph)) {
        // An English voice is silent at the Chinese notes between English paragraphs, or spells them.
        const lang = languageWithin(chunk, language) === 'zh' ? 'zh-CN' : state.settings.accent
        await say(chunk, lang, mine, at => markSpoken(said + signs(chunk.slice(0, at))))
        said += signs(chunk)
      }
    }
  } catch (error) {
    if (run === mine && !isAbortError(error)) toast(failureText(error, '朗读失败，请重试'))
  } finally {
    if (run === mine) stopReading()
  }
}

/** Says a piece to its end, at the speed that holds by then. */
async function say(text: string, lang: string, mine: Run, mark: (at: number) => void) {
  const { abort } = mine
  for (let from = 0; from < text.length; ) {
    abort.signal.throwIfAborted()
    const restart = new AbortController()
    mine.restart = restart
    let reached = from
    mark(from)
    const onBoundary = (at: number) => {
      if (abort.signal.aborted || restart.signal.aborted) return
      reached = Math.max(reached, from + at)
      mark(reached)
    }
    const signal = AbortSignal.any([abort.signal, restart.signal])
    try {
      await speakText(text.slice(from), { lang, rate: state.settings.articleReadingRate, signal, onBoundary })
      from = text.length
    } catch (error) {
      if (!restart.signal.aborted) throw error
      from = reached
    }
  }
}

export function setSpeechRate(rate: number) {
  const before = state.settings.articleReadingRate
  changeSettings({ articleReadingRate: rate })
  saveState()
  if (state.settings.articleReadingRate !== before) run?.restart.abort()
  drawControls()
}

// Commands

const scaleOf = (slider: HTMLElement) => setFontScale(Number((slider as HTMLInputElement).value) / 100)

export const controlCommands: Command[] = [
  {
    on: '[data-reader-font-toggle]',
    run() {
      sizeOpen = !sizeOpen
      drawControls()
    },
  },
  { on: '[data-reader-close-font]', run: leaveSize },
  { on: '[data-reader-reset-font]', run: () => setFontScale(1) },
  { on: '[data-reader-speak]', run: readArticle },
]
export const controlInputs: Command[] = [{ on: '[data-reader-font-scale]', run: scaleOf }]
export const controlChanges: Command[] = [
  { on: '[data-reader-rate]', run: choice => setSpeechRate(Number((choice as HTMLSelectElement).value)) },
]

/** The last press closed the panel: on the text it asks for no word. */
let justClosed = false
export const controlGuards: Command[] = [
  { on: '.reading .prose', when: (_, event) => justClosed && (event as MouseEvent).detail > 0, run() {} },
]

/** Once, for the whole page. */
export function followControls() {
  document.addEventListener('pointerdown', ({ target }) => {
    const isBeside = target instanceof Element && !target.closest('[data-reader-font-panel], [data-reader-font-toggle]')
    justClosed = isBeside && closeSize()
  })
  document.addEventListener('visibilitychange', () => {
    if (document.hidden) stopReading()
  })
  window.addEventListener('pagehide', stopReading)
}
