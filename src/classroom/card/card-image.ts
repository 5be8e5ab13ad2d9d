import type { Card } from './card.ts'

/*
 * The browser's own picture of the card: its markup with the page's styles, as an image. It is there in a few milliseconds and exactly
 * like the card, but not every browser lets its pixels be read.
 */

const SVG = 'http://www.w3.org/2000/svg'
const svgElement = (name: string, attributes: Record<string, unknown>) => {
  const element = document.createElementNS(SVG, name)
  for (const [attribute, value] of Object.entries(attributes)) element.setAttribute(attribute, String(value))
  return element
}

async function load(parts: readonly string[]) {
  const image = new Image()
  image.src = `data:image/svg+xml,${parts.join('')}`
  await image.decode()
  return image
}

let rules = { of: '', text: '' }

/** The page's rules as they hold in its window now, since an image has other measures. Ready for an address. */
function pageRules(): string {
  const { styleSheets: sheets } = document
  const of = [innerWidth, innerHeight, sheets.length].join()
  if (rules.of === of) return rules.text
  const sizeOf = (side: string) => (/[hb]/.test(side) ? innerHeight : innerWidth) / 100
  const text = [...sheets]
    .flatMap(sheet => Array.from(sheet.cssRules, rule => rule.cssText))
    .join('\n')
    .replace(/@media ([^{]+)\{/g, (_, query: string) => `@media ${matchMedia(query).matches ? 'all' : 'not all'} {`)
    .replace(/(\d*\.?\d+)[dsl]?v([hwib])\b/g, (_, share: string, side: string) => `${Number(share) * sizeOf(side)}px`)
    .replace(/&/g, '&amp;')
    .replace(/</g, '&lt;')
  rules = { of, text: encodeURIComponent(text) }
  return rules.text
}

/** The card in copies of all that it stands in, which only pass their styles on. */
function copyOf({ element, box }: Card, leftOut: string): HTMLElement {
  const card = element as HTMLElement
  const copy = card.cloneNode(true) as HTMLElement
  const copies = copy.querySelectorAll<HTMLElement>('*')
  card.querySelectorAll('*').forEach((part, i) => {
    // What is scrolled shows the same part of what it holds.
    const { scrollLeft: x, scrollTop: y } = part
    if (x || y) for (const child of copies[i].children) (child as HTMLElement).style.translate = `${-x}px ${-y}px`
  })
  for (const part of copy.querySelectorAll(leftOut)) part.remove()
  Object.assign(copy.style, { width: `${box?.width}px`, height: `${box?.height}px`, margin: 0 })
  let whole = copy
  for (let around = card.parentElement; around && around !== document.documentElement; around = around.parentElement) {
    const outer = around.cloneNode() as HTMLElement
    outer.style.display = around === document.body ? 'block' : 'contents'
    outer.append(whole)
    whole = outer
  }
  whole.lang = document.documentElement.lang
  return whole
}

/** `more`: rules for the picture alone. */
export function imageOf(card: Card, leftOut: string, more: string): Promise<HTMLImageElement> {
  const { width, height } = card.box as NonNullable<typeof card.box>
  const root = Object.fromEntries(Array.from(document.documentElement.attributes, ({ name, value }) => [name, value]))
  const svg = svgElement('svg', { ...root, width, height })
  const frame = svgElement('foreignObject', { width, height })
  frame.append(copyOf(card, leftOut))
  svg.append(svgElement('style', {}), frame)
  const [before, after] = new XMLSerializer().serializeToString(svg).split('<style/>')
  return load([encodeURIComponent(`${before}<style>`), pageRules(), encodeURIComponent(`${more}</style>${after}`)])
}

/** Whether this browser lets the pixels of such an image be read. */
export async function givesPixels(canvas: HTMLCanvasElement): Promise<boolean> {
  try {
    const sample = `<svg xmlns="${SVG}" width="1" height="1"><foreignObject width="1" height="1"><p xmlns="http://www.w3.org/1999/xhtml" style="margin:0;height:1px;background:red"/></foreignObject></svg>`
    const image = await load([encodeURIComponent(sample)])
    const context = canvas.getContext('2d') as CanvasRenderingContext2D
    context.drawImage(image, 0, 0)
    return context.getImageData(0, 0, 1, 1).data[0] > 200
  } catch {
    return false
  }
}
