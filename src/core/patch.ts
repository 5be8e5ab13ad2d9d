import type { Markup } from './markup.ts'

/** A box that is ticked. */
export const BOX = '[type="checkbox"], [type="radio"]'

/**
 * Makes an element's content what the markup says, and leaves alone what is so already: a finger may lie on a button, the cursor may
 * stand in a field, a list may be open or scrolled. What has another id, name or data is another thing and comes new.
 */
export const patch = (element: Element, markup: Markup) => asDrawn(() => align(element, parsed(markup)))
/** The same for an element itself. */
export const renew = (element: Element, markup: Markup) => asDrawn(() => change(element, parsed(markup).firstElementChild as Element))

function parsed(markup: Markup) {
  const template = document.createElement('template')
  template.innerHTML = markup.text
  return template.content
}

// What lies over the page for a while

interface Cover {
  put(): () => void
  takeOff(): void
}
const covers = new Set<Cover>()

/**
 * Changes the page for a while, whatever is drawn meanwhile: a button is busy, a field was refused. `put` makes the change, and gives what
 * takes it back. The result ends it.
 */
export function cover(put: () => () => void) {
  const mine = { put, takeOff: put() }
  covers.add(mine)
  return () => asDrawn(() => covers.delete(mine))
}

/** Whatever is done to the page, is done to the page as it was drawn. */
function asDrawn(work: () => unknown) {
  for (const { takeOff } of [...covers].reverse()) takeOff()
  work()
  for (const each of covers) each.takeOff = each.put()
}

// Which elements are the same

/** What an element is, and which one, if it says so. With `data-open` and the like, which have no value, it only says how it is. */
export function kindOf(node: Node) {
  let kind = node.nodeName
  if (!(node instanceof Element)) return kind
  for (const name of node.getAttributeNames()) {
    const tells = name === 'id' || name === 'name' || name.startsWith('data-') || (name === 'value' && node.matches(`option, ${BOX}`))
    const value = tells && node.getAttribute(name)
    if (value) kind += ` ${name}=${value}`
  }
  return kind
}

/** One that doesn't say it goes with the first in it that does, as a row with its button. */
function thingOf(node: Node) {
  const kind = kindOf(node)
  if (node instanceof Element && kind === node.nodeName)
    for (const inside of node.getElementsByTagName('*')) {
      const thing = kindOf(inside)
      if (thing !== inside.nodeName) return `${kind} ${thing}`
    }
  return kind
}

/** Finds what stands there already for each node that is wanted, and takes the rest away. */
function findOld(present: Node, wanted: readonly Node[]) {
  const found = new Map<Node, ChildNode>()
  const left = new Set(present.childNodes)
  for (const signOf of [thingOf, kindOf]) {
    const alike = new Map<string, ChildNode[]>()
    for (const old of left) {
      const sign = signOf(old)
      const others = alike.get(sign)
      if (others) others.push(old)
      else alike.set(sign, [old])
    }
    for (const next of wanted) {
      const old = found.has(next) ? undefined : alike.get(signOf(next))?.shift()
      if (!old) continue
      found.set(next, old)
      left.delete(old)
    }
  }
  for (const old of left) old.remove()
  return found
}

function align(present: Node, wanted: Node) {
  const nodes = [...wanted.childNodes]
  const found = findOld(present, nodes)
  arrange(
    present,
    nodes.map(next => found.get(next) ?? next),
  )
  for (const [next, old] of found) change(old, next)
}

/** Puts all that an element holds in order. What is moved loses the focus, or the press: the others move around it. */
export function arrange(parent: Node, nodes: readonly Node[]) {
  let place = parent.firstChild
  for (const node of nodes) {
    const inUse = node instanceof Element && node.matches(':focus-within, :active')
    while (inUse && place && place !== node) {
      const after: ChildNode | null = place.nextSibling
      parent.appendChild(place)
      place = after
    }
    if (node === place) place = place.nextSibling
    else parent.insertBefore(node, place)
  }
}

// What of them stays

function change(old: ChildNode, next: Node) {
  if (old.isEqualNode(next)) return
  if (!(old instanceof Element) || !(next instanceof Element)) {
    old.nodeValue = next.nodeValue
    return
  }
  const settle = isField(old) ? keepTyped(old) : null
  // It is the reader who opens and closes a list.
  if (old instanceof HTMLDetailsElement) next.toggleAttribute('open', old.open)
  for (const name of old.getAttributeNames()) if (!next.hasAttribute(name)) old.removeAttribute(name)
  for (const { name, value } of next.attributes) if (old.getAttribute(name) !== value) old.setAttribute(name, value)
  align(old, next)
  settle?.()
}

// What stands in a field: until the page has heard of it, it is the reader's

type Field = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement
const isField = (element: Element): element is Field => element.matches('input:not([type="file"]), textarea, select')
const isBox = (field: Field): field is HTMLInputElement => field.matches(BOX)

/** A box holds whether it is ticked. */
const heldBy = (field: Field) => (isBox(field) ? field.checked : field.value)

/** What the page wrote into a field. */
function written(field: Field) {
  if (field instanceof HTMLSelectElement) return [...field.options].find(option => option.defaultSelected)?.value ?? ''
  return isBox(field) ? field.defaultChecked : field.defaultValue
}

/** The page hears what was typed or chosen: from then on a field holds what the page writes. */
export function noteHeard(field: Element) {
  if (!isField(field)) return
  if (field instanceof HTMLSelectElement) for (const option of field.options) option.defaultSelected = option.selected
  else if (isBox(field)) field.defaultChecked = field.checked
  else field.defaultValue = field.value
}

/** Call it before a field changes, and its result after: what was typed or chosen stays, unless the page writes something else now. */
function keepTyped(field: Field) {
  const [typed, before] = [heldBy(field), written(field)]
  return () => {
    const now = written(field)
    const wanted = now === before ? typed : now
    if (heldBy(field) !== wanted) fill(field, wanted)
    // What was chosen is no longer offered.
    if (field instanceof HTMLSelectElement && field.selectedIndex < 0) field.selectedIndex = 0
  }
}

function fill(field: Field, wanted: string | boolean) {
  if (typeof wanted === 'boolean') (field as HTMLInputElement).checked = wanted
  else if (field !== document.activeElement || field instanceof HTMLSelectElement) field.value = wanted
  else {
    const { selectionStart, selectionEnd } = field
    field.value = wanted
    if (selectionStart !== null) field.setSelectionRange(selectionStart, selectionEnd)
    // A field for numbers doesn't tell what is marked in it: what is typed next takes the place of all.
    else field.select()
  }
}
