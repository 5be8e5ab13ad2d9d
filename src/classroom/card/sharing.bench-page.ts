import { compose, composite, ink } from './composite.ts'
import { openClass, part, pointer, press } from './share.fixture.ts'

const wait = (ms: number) => new Promise(done => setTimeout(done, ms))
/** Until the next frame was drawn. */
const nextFrame = () => new Promise(done => requestAnimationFrame(() => setTimeout(done)))
const pixel = (canvas: HTMLCanvasElement, x = 0, y = 0) => canvas.getContext('2d')!.getImageData(x, y, 1, 1).data

/** A teacher writes on a card. Milliseconds until each new piece of the line was on the screen, and for each composing of the picture that the class gets. */
export async function timeWriting(pieces: number) {
  await openClass()
  while (composite.width !== ink.width) await wait(50)
  await wait(1000)
  press('[data-pen]')
  const { left, top, width, height } = part('.class-ink').getBoundingClientRect()
  const scale = ink.width / width
  const painted: number[] = []
  const composed: number[] = []
  const stylus = { pointerType: 'pen' }
  pointer('pointerdown', left + 20, top + 20, stylus)
  for (let i = 1; i <= pieces; i++) {
    const [x, y] = [20 + ((i * 37) % (width - 40)), 20 + ((i * 11) % Math.min(height - 40, 500))]
    const began = performance.now()
    pointer('pointermove', left + x, top + y, stylus)
    await nextFrame()
    const shown = pixel(ink, Math.round(x * scale), Math.round(y * scale))[3] > 0
    painted.push(shown ? performance.now() - began : Number.POSITIVE_INFINITY)
    const start = performance.now()
    compose()
    // Only now it has really been drawn.
    pixel(composite)
    composed.push(performance.now() - start)
  }
  pointer('pointerup', left + 20, top + 20, stylus)
  return { painted, composed }
}
