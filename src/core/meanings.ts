import { type MeaningItem, meaningGroups } from '../engine/meaning.ts'
import { meaningOf } from '../engine/rare-meanings.ts'
import { html, type Markup } from './markup.ts'

/** An item, or its meaning alone. */
type Meaning = string | MeaningItem

const itemOf = (value: Meaning): MeaningItem => (typeof value === 'string' ? { meaning: value } : value)

/** One text for each part of speech. */
export const meaningLines = (value: Meaning) =>
  meaningGroups(itemOf(value))
    .map(line => line.trim())
    .filter(Boolean)

const LABEL = '(?:vlink|modal|usage|abbr|prep|pron|conj|adj|adv|aux|det|num|ord|art|int|idm|vi|vt|n|v)\\.'
// Each blank belongs to one place only: in every other way, a long row of labels is read for ever.
const NAMES = `(?:${LABEL}\\s*(?:[/+]\\s*)?)`
const RARE = new RegExp(`^(${NAMES}*)僻\\s*[:：]\\s*`, 'i')
const LABELS = new RegExp(`^(${NAMES}+)(.*)$`, 'i')

function lineMarkup(text: string, rare = RARE.test(text)) {
  const line = text.replace(RARE, '$1')
  const [, label, senses] = LABELS.exec(line) ?? [null, '', line]
  const shown = rare ? html`<span><em class="chip fuzzy">僻</em> ${senses}</span>` : senses
  return label ? html`<span><i>${label.trim()}</i>${shown}</span>` : html`<span>${shown}</span>`
}

/** What a word means, a line for each part of speech; it stands in an element of class `meaning`. Rare senses are marked. */
export function meaningMarkup(value: Meaning, fallback = '暂无释义'): Markup {
  const item = itemOf(value)
  const lines = meaningOf(item, item.meaning ?? '')
    .split(/[\r\n]+/)
    .map(line => line.trim())
    .filter(Boolean)
  if (!lines.some(line => RARE.test(line))) {
    const groups = meaningLines(value)
    return html`${groups.length > 0 ? groups.map(line => lineMarkup(line)) : html`<span class="muted">${fallback}</span>`}`
  }
  return html`${lines.map(line => {
    const rare = RARE.test(line)
    const plain = rare ? line.replace(RARE, '$1').replace(/([；;])\s*僻\s*[:：]\s*/g, '$1') : line
    return meaningLines(plain).map(group => lineMarkup(group, rare))
  })}`
}
