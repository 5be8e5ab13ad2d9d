const EDITABLE = 'input:not([type=file], [type=checkbox], [type=radio], [type=button], [type=submit]), textarea, select'
/** Room that a field keeps above the soft keyboard and below the top edge. */
const MARGIN = 16

/** How much of the screen was covered last. */
let covered = 0

/** Tells the stylesheet how much of the screen the soft keyboard covers, and keeps the field that is being edited in sight when it opens. */
export function updateKeyboardLayout() {
  const field = document.activeElement
  const editing = field?.matches(EDITABLE) ?? false
  const { height = innerHeight, offsetTop: top = 0 } = window.visualViewport ?? {}
  document.documentElement.style.setProperty('--keyboard-inset', `${editing ? Math.max(0, innerHeight - height - top) : 0}px`)
  const before = covered
  covered = editing ? innerHeight - height : 0
  // Later the reader may scroll away from the field.
  if (!field || covered <= before) return
  requestAnimationFrame(() => {
    if (document.activeElement !== field) return
    const box = field.getBoundingClientRect()
    if (box.bottom > top + height - MARGIN || box.top < top + MARGIN) field.scrollIntoView({ block: 'center', behavior: 'instant' })
  })
}

// Long words

let fitFrame = 0
/** What each word was like once it fitted: to measure it again takes a good part of a frame on a slow phone. */
const fitted = new WeakMap<HTMLElement, string>()
const lookOf = (word: HTMLElement, scale: number) =>
  [scale, innerHeight, word.clientWidth, word.className, word.style.cssText, word.textContent].join('\n')

/** Makes words smaller that are wider than their place, on the next frame. */
export function scheduleStudyWordFit() {
  cancelAnimationFrame(fitFrame)
  fitFrame = requestAnimationFrame(fitStudyWords)
}

function fitStudyWords() {
  const scale = Number(document.documentElement.style.getPropertyValue('--app-text-scale')) || 1
  const smallest = Math.max(14, 15 * scale)
  for (const word of document.querySelectorAll<HTMLElement>('.study-word')) {
    if (fitted.get(word) === lookOf(word, scale)) continue
    const { style } = word
    style.fontSize = ''
    style.overflowWrap = 'normal'
    // A phrase may take several lines, but no word of it is cut.
    style.whiteSpace = word.classList.contains('is-phrase') ? '' : 'nowrap'
    const available = word.clientWidth
    if (available > 0 && word.scrollWidth > available) {
      const size = (Number.parseFloat(getComputedStyle(word).fontSize) * available * 0.98) / word.scrollWidth
      style.fontSize = `${Math.max(smallest, size).toFixed(2)}px`
    }
    if (word.scrollWidth > available + 1) style.whiteSpace = style.overflowWrap = ''
    fitted.set(word, lookOf(word, scale))
  }
}
