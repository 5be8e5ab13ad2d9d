/**
 * What Chromium 99 to 116 and Firefox 105 to 120 lack of the styles, and the build can't put in other words: `:has()`, the height of the
 * window without its bars, the width of a container, grids within grids, mixed colours, `translate`, `rotate` and `scale`. There the style
 * sheets are rewritten.
 */

const missing = {
  has: !CSS.supports('selector(:has(a))'),
  dvh: !CSS.supports('height: 1dvh'),
  cqi: !CSS.supports('width: 1cqi'),
  subgrid: !CSS.supports('grid-template-rows: subgrid'),
  mix: !CSS.supports('color: color-mix(in oklab, red, red)'),
  move: !CSS.supports('translate: 1px'),
  not: !matchMedia('not (min-width: 99999px)').matches,
}

/** The part of a text from a bracket to the one that closes it, and the bracket's place. */
function bracket(text: string, from: number) {
  let depth = 0
  for (let at = from; at < text.length; at++) {
    if (text[at] === '(') depth++
    else if (text[at] === ')' && --depth === 0) return { inside: text.slice(from + 1, at), end: at + 1 }
  }
  return { inside: text.slice(from + 1), end: text.length }
}

/** Splits where a sign stands outside of all brackets. */
function split(text: string, sign: string) {
  const parts = ['']
  let depth = 0
  for (const letter of text) {
    if (letter === '(') depth++
    if (letter === ')') depth--
    if (letter === sign && depth === 0) parts.push('')
    else parts[parts.length - 1] += letter
  }
  return parts.map(part => part.trim())
}

/** Every call of a function of CSS in other words. */
function replaceCalls(css: string, name: string, write: (inside: string) => string) {
  let written = ''
  let done = 0
  for (let at = css.indexOf(`${name}(`); at >= 0; at = css.indexOf(`${name}(`, done)) {
    const { inside, end } = bracket(css, at + name.length)
    written += css.slice(done, at) + write(inside)
    done = end
  }
  return written + css.slice(done)
}

// :has()

/** What elements may have; an element's attribute `has` names those that it has. */
const conditions: string[] = []

function numberOf(condition: string) {
  const known = conditions.indexOf(condition)
  return known >= 0 ? known : conditions.push(condition) - 1
}

/** An attribute in its place, with the weight of what stood in the brackets. */
const byAttribute = (condition: string) => {
  const weight = split(condition, ',').map(part => `${part.replace(/^\s*[>+~]\s*/, '')}:not(*)`)
  return `:is(:where([has~="${numberOf(condition)}"]),${weight})`
}

const SIMPLE = /^[^\s>+~]+$/

/** Those that have what a part of a condition says. */
function holdersOf(part: string): Set<Element> {
  const holders = new Set<Element>()
  const passed = new Set<Element>()
  const [way, rest] = /^[>+~]/.test(part) ? [part[0], part.slice(1).trim()] : ['', part]
  const isSimple = SIMPLE.test(rest)
  for (const found of document.querySelectorAll(rest)) {
    const { parentElement, previousElementSibling } = found
    if (way === '+') {
      if (previousElementSibling) holders.add(previousElementSibling)
    } else if (way === '~') {
      for (let other = previousElementSibling; other && !holders.has(other); other = other.previousElementSibling) holders.add(other)
    } else if (way && isSimple) {
      if (parentElement) holders.add(parentElement)
    } else {
      for (let other = parentElement; other && !passed.has(other); other = other.parentElement) {
        passed.add(other)
        if (isSimple || other.querySelector(`:scope ${part}`)) holders.add(other)
      }
    }
  }
  return holders
}

function markHolders() {
  const marks = new Map<Element, Set<number>>()
  for (const [number, condition] of conditions.entries()) {
    for (const part of split(condition, ',')) {
      for (const holder of holdersOf(part)) marks.set(holder, (marks.get(holder) ?? new Set()).add(number))
    }
  }
  for (const old of document.querySelectorAll('[has]')) if (!marks.has(old)) old.removeAttribute('has')
  for (const [element, numbers] of marks) {
    const value = [...numbers].join(' ')
    if (element.getAttribute('has') !== value) element.setAttribute('has', value)
  }
}

// The width of a container

const containers: string[] = []
const widths = new ResizeObserver(entries => {
  // Not at once: what depends on it may have a width that is followed as well.
  requestAnimationFrame(() => {
    for (const { target, contentRect } of entries) (target as HTMLElement).style.setProperty('--cqi', `${contentRect.width / 100}px`)
  })
})

// All together

function rewrite(css: string): string {
  let text = missing.has ? replaceCalls(css, ':has', byAttribute) : css
  if (missing.cqi) {
    for (const [, selector] of text.matchAll(/([^{}]+){[^{}]*container-type:/g)) containers.push(selector)
    text = text.replace(/(\d*\.?\d+)cqi\b/g, 'calc($1*var(--cqi,4px))')
  }
  if (missing.dvh) text = text.replace(/(\d)dvh\b/g, '$1vh').replace(/(\d)vi\b/g, '$1vw')
  if (missing.not) {
    const below = (_: string, side: string, least: string) => `(max-${side}:${Number(least) - 0.02}px)`
    text = text.replace(/\(not \(min-(\w+):(\d+)px\)\)/g, below).replace(/not \(min-(\w+):(\d+)px\)/g, below)
  }
  if (missing.subgrid) text = text.replace(/columns:subgrid/g, 'columns:max-content 1fr;column-gap:8px')
  if (missing.mix) {
    text = replaceCalls(text, 'color-mix', inside =>
      split(inside, ',')[1]
        .trim()
        .replace(/\s+[\d.]+%$/, ''),
    )
    // Lightness, chroma and hue, about the same.
    text = replaceCalls(text, 'oklch', inside => {
      const [light, , hue] = split(inside, ' ')
      return `hsl(calc(${hue} - 25) 40% calc(${light}*90%))`
    })
  }
  if (missing.move) {
    text = text.replace(/([;{])(translate|rotate|scale):([^;}]+)/g, (_, before, name, value) =>
      value === 'none' ? `${before}transform:none` : `${before}transform:${name}(${split(value, ' ').join()})`,
    )
  }
  return text
}

const known = new WeakSet<Element>()
async function adapt(link: HTMLLinkElement) {
  known.add(link)
  const answer = await fetch(link.href).catch(() => null)
  // The next room that opens tries it again.
  if (!answer?.ok) return known.delete(link)
  const style = document.createElement('style')
  style.textContent = rewrite(await answer.text())
  link.after(style)
  link.disabled = true
  follow()
}
const adaptAll = () =>
  Promise.all([...document.querySelectorAll<HTMLLinkElement>('link[rel="stylesheet"]')].map(link => !known.has(link) && adapt(link)))

function follow() {
  markHolders()
  if (containers.length > 0) for (const container of document.querySelectorAll(containers.join())) widths.observe(container)
}

/** What browsers do by themselves with what lies under a sheet. */
const INERT = '[inert],[inert] *{pointer-events:none!important}'

/** Resolves when the page has its styles. Those of rooms follow when these open. */
export async function adaptStyles() {
  new MutationObserver(changes => {
    if (changes.some(({ target }) => target === document.head)) void adaptAll()
    // Its own marks change nothing.
    if (changes.some(({ attributeName }) => attributeName !== 'has' && attributeName !== 'style')) follow()
  }).observe(document, { subtree: true, childList: true, attributes: true })
  document.addEventListener('change', follow)
  if (missing.move) {
    // What a finger moves.
    Object.defineProperty(CSSStyleDeclaration.prototype, 'translate', {
      set(this: CSSStyleDeclaration, value: string) {
        this.transform = value && `translate(${value.split(' ').join()})`
      },
    })
  }
  const inert = document.createElement('style')
  inert.textContent = INERT
  document.head.append(inert)
  await adaptAll()
}
