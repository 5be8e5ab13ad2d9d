/*
 * Opens a class on a real study page before each test, acts on it with pointers and keys, and
 * reads the pixels of the composite canvas to learn what the class sees. The marks of the card
 * that is open now are in page, which is replaced when another card comes. Pictures are drawn with
 * a delay, so colours are waited for, while changes to the marks can mostly be checked at once.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { openRoom } from '../../core/rooms.ts'
import { isNote, type Note } from '../ink/ink.ts'
import { page } from '../ink/ink-layer.ts'
import { drawCard, drawPieces, newCanvas } from './capture.ts'
import { card } from './card.ts'
import { draw, openClass, part, pointer, press } from './share.fixture.ts'

let lesson: Awaited<ReturnType<typeof openClass>>
beforeEach(async () => {
  lesson = await openClass()
  await vi.waitFor(() => expect(isDrawn()).toBe(true))
})
afterEach(() => lesson.close())

const RED = '#e5324a'
const boxOf = (selector: string) => part(selector).getBoundingClientRect()
const composite = () => part<HTMLCanvasElement>('.class-composite')
/** The colour that the class sees at a position of the window. */
function colorAt(x: number, y: number) {
  // The canvas can have more pixels than the card has in the window. If it is twice as wide as the
  // ink's box, a position 10 to the right of the card's edge is read at pixel 20.
  const ink = boxOf('.class-ink')
  const { width, height } = composite()
  const at = [((x - ink.left) * width) / ink.width, ((y - ink.top) * height) / ink.height]
  const pixel = composite().getContext('2d')!.getImageData(Math.round(at[0]), Math.round(at[1]), 1, 1).data
  return `#${[...pixel.slice(0, 3)].map(value => value.toString(16).padStart(2, '0')).join('')}`
}
/** The card's ground has come: the light one, whatever theme the teacher has. */
const isDrawn = () => {
  // The composite starts with a size of its own and takes that of the ink when it is first
  // composed. The colour is asked for as well, since equal widths alone don't prove that a card
  // was drawn.
  const { left, bottom } = boxOf('.class-ink')
  return composite().width === part<HTMLCanvasElement>('.class-ink').width && ['#eef7ff', '#ffffff'].includes(colorAt(left + 4, bottom - 4))
}
async function openCard() {
  // An answer leads either to feedback, which has a button to the word card, or directly to the
  // card; therefore the button may be absent.
  part('[data-study-option]').click()
  await vi.waitFor(() => expect(part('[data-study-phase="FEEDBACK"], .word-card')).not.toBeNull())
  part('[data-action="enter-item-study"]')?.click()
  await vi.waitFor(() => expect(part('.word-card.shared')).not.toBeNull())
  // The ink has to lie over the new card before anything is written, or positions would be
  // measured against the old one.
  await vi.waitFor(() => expect(part('.class-ink').getBoundingClientRect().height).toBe(boxOf('.word-card').height))
}

/** Writes on a part of the card. The result tells the colour that the class sees there, wherever the part is by then. */
function underline(selector: string) {
  // Only the distances from the part's corner are kept. The box is read anew on each call, so the
  // returned function still looks at the middle of the line after the part has moved.
  const y = Math.round(boxOf(selector).height / 2)
  const at = (x: number) => [boxOf(selector).left + x, boxOf(selector).top + y] as const
  draw([at(30), at(60), at(90)])
  return () => colorAt(...at(60))
}

test('the class sees ink where it was written: after other tabs and other words too', async () => {
  document.documentElement.dataset.theme = 'night-study'
  press('[data-pen]')
  press(`[data-color="${RED}"]`)
  const onQuestion = underline('.prompt')
  await vi.waitFor(() => expect(onQuestion()).toBe(RED))
  await openCard()
  // The question and the word card have different keys, so the line on the prompt doesn't come
  // along.
  await vi.waitFor(() => expect(page).toHaveLength(0))
  const onWord = underline('.item-study-core')
  const inTab = underline('.item-study-panel')
  await vi.waitFor(() => expect(inTab()).toBe(RED))
  const openTab = (index: number) => {
    const tab = document.querySelectorAll<HTMLElement>('[data-item-study-tab]')[index]
    const { left, top } = tab.getBoundingClientRect()
    // A single point is a tap: it has to open the tab although the pen is chosen, and leave no
    // mark.
    draw([[left + 5, top + 5]])
    expect(part('.item-study-panel').dataset.activeTab).toBe(tab.dataset.itemStudyTab)
  }
  openTab(1)
  await vi.waitFor(() => expect(inTab()).not.toBe(RED))
  // The line on the word belongs to no tab and stays, while the one in the panel is shown only
  // with the tab it was written on.
  expect(onWord()).toBe(RED)
  openTab(0)
  await vi.waitFor(() => expect(inTab()).toBe(RED))
  // One line on the word and one in the tab; the two taps added nothing. Undo then takes the later
  // one, which leaves the single mark that is expected when the card comes back.
  expect(page).toHaveLength(2)
  press('[data-undo]')
  await vi.waitFor(() => expect(inTab()).not.toBe(RED))

  // The next word has its own page, and this one comes back with its card.
  await new Promise(done => setTimeout(done, 350))
  press('[data-action="next-study-item"]')
  await vi.waitFor(() => expect(page).toHaveLength(0))
  press('[data-action="review-previous"]')
  await vi.waitFor(() => expect(page).toHaveLength(1))
  await vi.waitFor(() => expect(onWord()).toBe(RED))
  document.documentElement.dataset.theme = 'clear-blue'
})

test('a finger writes, and a hand that rests does not', async () => {
  press('[data-pen]')
  const { left, top } = boxOf('.prompt')
  const [x, y] = [left + 60, top + 30]
  const line = [
    [x, y],
    [x + 5, y],
    [x + 20, y],
  ] as const
  const finger = { pointerType: 'touch', width: 12, height: 12 }
  // Each case has a name, what the hand does, and how many marks are on the page afterwards. The
  // order counts: the last finger is refused only because a stylus has written before it. One long
  // side is enough to make a hand, as 12 by 50 shows, and the grip begins 5 pixels from the
  // window's left edge.
  const cases: [string, () => void, number][] = [
    ['a finger', () => draw(line, finger), 1],
    ['a palm', () => draw(line, { ...finger, width: 40, height: 40 }), 0],
    ['the long side of a hand', () => draw(line, { ...finger, height: 50 }), 0],
    [
      'the grip',
      () =>
        draw(
          [
            [5, y],
            [40, y],
          ],
          finger,
        ),
      0,
    ],
    [
      'a finger that lies down',
      () => {
        // The line has already begun as a finger's when the contact grows to 60, so what was drawn
        // until then has to be dropped too.
        pointer('pointerdown', x, y, finger)
        pointer('pointermove', x + 20, y, finger)
        pointer('pointermove', x + 30, y, { ...finger, width: 60 })
        pointer('pointerup', x + 30, y, finger)
      },
      0,
    ],
    [
      'a second finger',
      () => {
        // The other finger comes and goes while the first is still down. Only the first one's line
        // is kept.
        pointer('pointerdown', x, y, finger)
        pointer('pointermove', x + 20, y, finger)
        draw(line, { ...finger, pointerId: 8 })
        pointer('pointerup', x + 30, y, finger)
      },
      1,
    ],
    ['a stylus beside the hand', () => draw(line, { pointerType: 'pen', pointerId: 9 }), 1],
    ['a finger after a stylus', () => draw(line, finger), 0],
  ]
  for (const [name, act, lines] of cases) {
    press('[data-clear]')
    act()
    expect(page, name).toHaveLength(lines)
  }
  // The stylus has changed the input setting by itself, which is why the finger after it wrote
  // nothing.
  expect(part<HTMLSelectElement>('[data-ink-input]').value).toBe('pen')

  // Under the hand nothing is pressed.
  const pressed = vi.fn()
  part('[data-study-option]').addEventListener('click', pressed)
  // A click made by touch is swallowed while the pen is in use, and reaches the option again once
  // writing is done.
  const click = () => part('[data-study-option]').dispatchEvent(new PointerEvent('click', { bubbles: true, pointerType: 'touch' }))
  draw(line, { pointerType: 'pen', pointerId: 9 })
  click()
  expect(pressed).not.toHaveBeenCalled()
  press('[data-done]')
  click()
  expect(pressed).toHaveBeenCalled()
})

test('a note is typed, moved, changed and taken back', async () => {
  press('[data-text-tool]')
  const editor = () => part<HTMLTextAreaElement>('.class-text-editor')
  const { left, top } = boxOf('.prompt')
  const [x, y] = [left + 30, top + 20]
  const notes = () => page.filter(isNote).map(({ text }) => text)
  const key = (name: string, more = {}) => editor().dispatchEvent(new KeyboardEvent('keydown', { key: name, bubbles: true, ...more }))
  const type = (text: string) => {
    editor().value = text
    editor().dispatchEvent(new InputEvent('input', { bubbles: true }))
  }
  pointer('pointerdown', x, y)
  expect(document.activeElement).toBe(editor())
  type(' 走神 ')
  // While an input method is composing, Enter belongs to it and must not store the note. The next
  // Enter does, and the spaces around the text are gone.
  key('Enter', { isComposing: true })
  expect(notes()).toEqual([])
  key('Enter')
  expect(notes()).toEqual(['走神'])

  draw([
    [x + 10, y + 10],
    [x + 60, y + 40],
    [x + 90, y + 60],
  ])
  // A moved note keeps the one it replaces in previous, and undo puts exactly that one back.
  const [moved] = page as Note[]
  expect(moved.previous?.text).toBe('走神')
  press('[data-undo]')
  expect(page).toEqual([moved.previous])

  // A tap opens it. Until it is stored the class sees what it was, and the recording what is typed.
  draw([[x + 10, y + 10]])
  expect(editor().value).toBe('走神')
  type('')
  const drawn = document.createElement('canvas')
  const context = drawn.getContext('2d')!
  // Counts the pixels in a small area whose red is below 40, which finds dark writing. The area is
  // given in the card's pixels and scaled to those of the canvas.
  const dark = (canvas: HTMLCanvasElement) => {
    const scale = composite().width / boxOf('.class-ink').width
    const { data } = canvas.getContext('2d')!.getImageData(30 * scale, 20 * scale, 40 * scale, 27 * scale)
    return data.filter((value, i) => i % 4 === 0 && value < 40).length
  }
  Object.assign(drawn, { width: composite().width, height: composite().height })
  lesson.card.drawRecording(context, 0, 0, drawn.width, drawn.height)
  // The field is empty now, so the recording has less dark there than the class picture, which
  // still shows the stored text.
  await vi.waitFor(() => expect(dark(composite())).toBeGreaterThan(dark(drawn)))
  key('Escape')
  expect(notes()).toEqual(['走神'])
  expect(editor()).toBeNull()

  // Another card comes while it is dragged: it stays on its own.
  pointer('pointerdown', x + 10, y + 10)
  pointer('pointermove', x + 60, y + 40)
  part('[data-study-option]').click()
  await vi.waitFor(() => expect(page).toHaveLength(0))
  // The pointer is released over a card with another key; the dragged note must not land on its
  // page.
  pointer('pointerup', x + 60, y + 40)
  expect(page).toHaveLength(0)
})

test('browsers that keep the pixels of an image to themselves get the same picture', async () => {
  await openCard()
  const pictures = [newCanvas(), newCanvas()]
  await openRoom('printer')
  await drawCard(pictures[0], card, 1)
  await drawPieces(pictures[1], card, 1)
  const [one, other] = pictures.map(canvas => canvas.getContext('2d')!.getImageData(0, 0, canvas.width, canvas.height).data)
  // Compares single channel values, four to a pixel. Small differences are allowed: a value counts
  // when it is off by more than 60, and fewer than 3 in 100 may be.
  const different = one.filter((value, i) => Math.abs(value - other[i]) > 60).length
  expect(different / one.length).toBeLessThan(0.03)
})

test('a picture that fails is said, and the next change is shown', async () => {
  // Only the first decoding fails; later ones run as usual. The second change therefore shows that
  // a failed drawing doesn't block the next, and the tip was given once.
  const decode = vi.spyOn(HTMLImageElement.prototype, 'decode').mockRejectedValueOnce(new Error('no picture'))
  part('.study-word').textContent = 'bright'
  await vi.waitFor(() => expect(lesson.tips).toEqual(['带背画面同步失败，请切换词条重试']))
  part('.study-word').textContent = 'brighter'
  await vi.waitFor(() => expect(decode).toHaveBeenCalledTimes(2))
})

test('when the class is over nothing of it is left', async () => {
  press('[data-pen]')
  underline('.prompt')
  // The class is closed just after a line was written, when drawing may still be pending: that
  // must end without a tip. Since afterEach closes the lesson again, closing has to bear a second
  // call.
  lesson.close()
  lesson.card.stop()
  expect(document.querySelector('.class-ink, .class-composite, .shared')).toBeNull()
  expect(lesson.published.map(({ readyState }) => readyState)).toEqual(['ended'])
  expect(lesson.tips).toEqual([])
})
