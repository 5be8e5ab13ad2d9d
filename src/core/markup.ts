import { patch } from './patch.ts'

/** Markup whose values are escaped. Only `html` makes it. */
export class Markup {
  readonly text: string
  constructor(text: string) {
    this.text = text
  }
  toString() {
    return this.text
  }
}

const SIGNS: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#39;' }

type Value = Markup | string | number | boolean | null | undefined | readonly Value[]

function written(value: Value): string {
  if (value === null || value === undefined || value === false || value === true) return ''
  if (value instanceof Markup) return value.text
  if (Array.isArray(value)) return value.map(written).join('')
  return String(value).replace(/[&<>"']/g, sign => SIGNS[sign])
}

/** A template in which every value is escaped that is not markup itself; lists are joined, `false`, `true`, null and undefined write nothing. */
export const html = (parts: TemplateStringsArray, ...values: Value[]) =>
  new Markup(parts.reduce((text, part, i) => text + written(values[i - 1]) + part))

/** Puts markup in the place of all that an element holds; `patch` changes only what differs. */
export function put(element: Element, markup: Markup) {
  element.innerHTML = markup.text
}

/** A new element from markup with one root. */
export function element<E extends HTMLElement = HTMLElement>(markup: Markup): E {
  const template = document.createElement('template')
  template.innerHTML = markup.text.trim()
  return template.content.firstElementChild as E
}

/** The element into which every page is drawn. */
export const content = () => document.getElementById('content') as HTMLElement

/** Brings the current page up to date. */
export const drawPage = (markup: Markup) => patch(content(), markup)
