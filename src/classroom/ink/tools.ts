/*
 * Joins the buttons of the class view to the state that the pen, the typed notes and the palette
 * share. openTools has to come first, since the other functions find their elements through the
 * view it keeps. A change of tool goes through setMode, which ends what is being written before
 * the new tool is taken up. Colour and size go to the palette first, and restyleNote then copies
 * them from there to an open note.
 */
import { ink } from '../card/composite.ts'
import { clearLines, undoLine } from './ink-layer.ts'
import { color, fontSize, isFontSize, lastColor, openPalette, takeColor, takeFontSize, takeUp, writing } from './palette.ts'
import { clearSelection, resetInk } from './pen.ts'
import { finishText, openEditor, restyleNote } from './text-notes.ts'

// The teacher's tools: what writes, in which colour and size

let dialog: HTMLElement | null = null
const tool = <E extends HTMLElement = HTMLElement>(selector: string) => dialog?.querySelector<E>(selector) as E

/** Takes up the pen or the text tool, or puts both away. */
export function setMode(next: typeof writing) {
  finishText()
  // With false a finger's unfinished line is kept too, where the undo and clear buttons withdraw
  // it.
  resetInk(false)
  takeUp(next)
  // Text cannot be written with the eraser, so the last pen colour comes back.
  if (next === 'text' && color === null) selectColor(lastColor)
  tool('[data-type-size]').hidden = next !== 'text'
  tool('[data-ink-input]').hidden = next !== 'pen' || navigator.maxTouchPoints === 0
  tool('.class-tools').hidden = next === null
  tool('[data-pen]').setAttribute('aria-pressed', String(next === 'pen'))
  tool('[data-text-tool]').setAttribute('aria-pressed', String(next === 'text'))
  ink.classList.toggle('writing', next !== null)
  ink.classList.toggle('typing', next === 'text')
  clearSelection()
}

function selectColor(value: string | null) {
  takeColor(value)
  ink.classList.toggle('erasing', value === null)
  // The eraser has no colour to give, so an open note keeps its own.
  if (value) restyleNote()
}

function setFontSize(value: number) {
  takeFontSize(value)
  restyleNote()
}

const backToNote = () => openEditor()?.focus({ preventScroll: true })

export function openTools(classView: HTMLElement, signal: AbortSignal) {
  dialog = classView
  const on = (selector: string, run: (button: HTMLElement) => unknown) => {
    for (const button of classView.querySelectorAll<HTMLElement>(selector)) button.addEventListener('click', () => run(button), { signal })
  }
  on('[data-pen]', () => setMode(writing === 'pen' ? null : 'pen'))
  on('[data-text-tool]', () => setMode(writing === 'text' ? null : 'text'))
  on('[data-done]', () => setMode(null))
  on('[data-undo]', () => {
    resetInk(true)
    finishText()
    undoLine()
  })
  on('[data-clear]', () => {
    resetInk(true)
    // What is being typed is dropped, not stored just before the clearing.
    finishText(false)
    clearLines()
  })
  on('[data-color]', ({ dataset }) => {
    selectColor(dataset.color ?? null)
    backToNote()
  })
  on('[data-eraser]', () => {
    // This also closes and stores the open note, before the colour becomes null.
    if (writing === 'text') setMode('pen')
    selectColor(null)
  })
  on('[data-delta]', ({ dataset }) => {
    setFontSize(fontSize + Number(dataset.delta))
    backToNote()
  })
  // The note keeps the focus, and stays open.
  for (const button of classView.querySelectorAll('[data-color], [data-delta]'))
    button.addEventListener('mousedown', event => openEditor() && event.preventDefault(), { signal })
  listenToSize(tool<HTMLInputElement>('[data-type-size] input'), signal)
  openPalette(classView)
  setMode(null)
}

function listenToSize(field: HTMLInputElement, signal: AbortSignal) {
  field.addEventListener('focus', () => field.select(), { signal })
  // On the way to 48 the field holds 4, which would be clamped to 12 and overwrite the typing; so
  // sizes out of range wait.
  field.addEventListener('input', () => isFontSize(field.valueAsNumber) && setFontSize(field.valueAsNumber), { signal })
  // Now 4 does become 12, and an empty field gets the old size back.
  field.addEventListener('change', () => setFontSize(field.valueAsNumber), { signal })
  field.addEventListener(
    'keydown',
    event => {
      event.stopPropagation()
      if (event.key !== 'Enter' && event.key !== 'Escape') return
      event.preventDefault()
      setFontSize(field.valueAsNumber)
      if (openEditor()) backToNote()
      else field.blur()
    },
    { signal },
  )
}
