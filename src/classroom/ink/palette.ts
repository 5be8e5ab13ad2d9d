import { clamp } from './ink.ts'

// What the teacher writes with, and the tools that show it

/** None: the card is used as ever. */
export let writing: 'pen' | 'text' | null = null
export function takeUp(tool: typeof writing) {
  writing = tool
}

const BLACK = '#111111'
const SIZES = { least: 12, most: 96, first: 20 }

/** None: the eraser. */
export let color: string | null = BLACK
/** The pen before the eraser. */
export let lastColor = BLACK
export let fontSize = SIZES.first

let tools: HTMLElement | null = null
const tool = <E extends HTMLElement>(selector: string) => tools?.querySelector<E>(selector)

export function openPalette(panel: HTMLElement) {
  tools = panel
  takeColor(BLACK)
  takeFontSize(SIZES.first)
}

export function takeColor(value: string | null) {
  color = value
  lastColor = value ?? lastColor
  for (const button of tools?.querySelectorAll<HTMLElement>('[data-color], [data-eraser]') ?? [])
    button.setAttribute('aria-pressed', String((button.dataset.color ?? null) === value))
}

export const isFontSize = (value: number) => value >= SIZES.least && value <= SIZES.most

/** What is no number changes nothing. */
export function takeFontSize(value: number) {
  const size = Math.round(value)
  if (size && Number.isFinite(size)) fontSize = clamp(size, SIZES.least, SIZES.most)
  const field = tool<HTMLInputElement>('[data-type-size] input')
  if (field) field.value = String(fontSize)
  for (const button of tools?.querySelectorAll<HTMLButtonElement>('[data-delta]') ?? [])
    button.disabled = fontSize === (Number(button.dataset.delta) < 0 ? SIZES.least : SIZES.most)
}
