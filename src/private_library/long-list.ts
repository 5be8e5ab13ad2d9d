import { element, html, type Markup, put } from '../core/markup.ts'

/** More than a screen shows: so many rows are there at once, and so many more come with each frame. */
const STEP = 40
/** So many stand in one part of the list, which the browser lays out only near the screen. Two columns need an even number. */
const PART = 10

interface Filled {
  /** The rows that are there, by the items that they show. */
  rows: Map<object, Element>
  /** In which the next ones come. */
  frame: number
}
const filled = new WeakMap<Element, Filled>()

function rowsOf<Item extends object>(items: readonly Item[], markup: (item: Item) => Markup): [Item, Element][] {
  const holder = document.createElement('template')
  put(holder, html`${items.map(markup)}`)
  const rows = [...holder.content.children]
  return items.map((item, i) => [item, rows[i]])
}

/** Puts each row where it belongs, from a position on. One that is there already isn't touched. */
function place(list: Element, rows: Iterable<Element>, from = 0) {
  let at = from
  for (const row of rows) {
    const part = list.children[Math.floor(at / PART)] ?? list.appendChild(element(html`<div class="part"></div>`))
    const there = part.children[at % PART] ?? null
    if (there !== row) part.insertBefore(row, there)
    at += 1
  }
  while (list.childElementCount > Math.ceil(at / PART)) list.lastElementChild?.remove()
  ;(list.lastElementChild as HTMLElement | null)?.style.setProperty('--rows', String(at % PART || PART))
}

/**
 * Shows items in a list that may be thousands of rows long: the first at once, the others frame by frame. A row whose item is still there
 * stays, so that the reader keeps the place; an item that has changed is another one.
 */
export function fillList<Item extends object>(list: Element, items: readonly Item[], markup: (item: Item) => Markup) {
  const old = filled.get(list)
  cancelAnimationFrame(old?.frame ?? 0)
  const there = old?.rows ?? new Map<object, Element>()
  const shown = items.slice(0, Math.max(STEP, there.size))
  const missing = shown.filter(item => !there.has(item))
  const added = new Map<object, Element>(rowsOf(missing, markup))
  const rows = new Map<object, Element>(shown.map(item => [item, there.get(item) ?? (added.get(item) as Element)]))
  for (const [item, row] of there) if (!rows.has(item)) row.remove()
  place(list, rows.values())

  const mine: Filled = { rows, frame: requestAnimationFrame(grow) }
  filled.set(list, mine)
  function grow() {
    const more = items.slice(rows.size, rows.size + STEP)
    if (more.length === 0 || !list.isConnected) return
    const next = rowsOf(more, markup)
    place(
      list,
      next.map(([, row]) => row),
      rows.size,
    )
    for (const [item, row] of next) rows.set(item, row)
    mine.frame = requestAnimationFrame(grow)
  }
}
