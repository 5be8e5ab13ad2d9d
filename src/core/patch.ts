import type { Markup } from './markup.ts'

/**
 * Makes an element's content what the markup says, and leaves alone what is so already: a finger may lie on a button, the cursor may
 * stand in a field, a record may be turning.
 */
export function patch(element: Element, markup: Markup) {
  const template = document.createElement('template')
  template.innerHTML = markup.text
  align(element, template.content)
}

function align(present: Node, wanted: Node) {
  const nodes = [...wanted.childNodes]
  nodes.forEach((next, at) => {
    const old = present.childNodes[at]
    if (!old) present.appendChild(next)
    else if (!old.isEqualNode(next)) change(old as ChildNode, next)
  })
  while (present.childNodes.length > nodes.length) present.lastChild?.remove()
}

function change(old: ChildNode, next: ChildNode) {
  if (!(old instanceof Element) || !(next instanceof Element) || old.localName !== next.localName) return old.replaceWith(next)
  for (const name of old.getAttributeNames()) if (!next.hasAttribute(name)) old.removeAttribute(name)
  for (const { name, value } of next.attributes) if (old.getAttribute(name) !== value) old.setAttribute(name, value)
  align(old, next)
}
