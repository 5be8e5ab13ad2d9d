import type { DistinctionWord } from '../../cloud/ai/ai.ts'
import { ABBREVIATED } from '../../engine/meaning.ts'
import { PART_OF_SPEECH } from '../../engine/rare-meanings.ts'

/** Meanings as they are shown and compared where two words are told apart. */

const SHORT = new Set(PART_OF_SPEECH.split('|'))
const NAME = `(?:(?:${PART_OF_SPEECH})\\.|(?:${Object.keys(ABBREVIATED).join('|')})\\b)`
const PREFIX = new RegExp(`^${NAME}(?:\\s*[/+]\\s*${NAME})*\\s*[:：]?\\s*`, 'i')

/** The parts of speech that a text names, as word lists abbreviate them. */
export const partsOfSpeech = (text: string) => [
  ...new Set((text.toLowerCase().match(/[a-z_]+/g) ?? []).map(name => ABBREVIATED[name] ?? name).filter(name => SHORT.has(name))),
]

/** The part of speech of a text that names just one. */
function onlyPart(text: string): string {
  const [part, another] = partsOfSpeech(text)
  return part && !another ? `${part}.` : ''
}

export interface Sense {
  /** Empty when it isn't known for sure. */
  part: string
  text: string
}

export function sensesOf({ meaning, partOfSpeech }: Pick<DistinctionWord, 'meaning' | 'partOfSpeech'>): Sense[] {
  const senses = new Map<string, Sense>()
  let part = onlyPart(partOfSpeech)
  for (const piece of meaning.split(/[;；\r\n]+/)) {
    let text = piece.trim()
    let labels = ''
    for (let prefix = PREFIX.exec(text); prefix; prefix = PREFIX.exec(text)) {
      labels += prefix[0]
      text = text.slice(prefix[0].length)
    }
    if (labels) part = onlyPart(labels)
    const key = `${part}|${text}`
    if (text && !senses.has(key)) senses.set(key, { part, text })
  }
  return [...senses.values()]
}

export const senseText = ({ part, text }: Sense) => (part ? `${part} ${text}` : text)

/** A word's senses in a line; each part of speech stands before the first of its senses. */
export const meaningLabel = (word: Pick<DistinctionWord, 'meaning' | 'partOfSpeech'>) =>
  sensesOf(word)
    .map((sense, i, all) => (sense.part === all[i - 1]?.part ? sense.text : senseText(sense)))
    .join('；')

// Whether two texts mean the same

const ABBREVIATIONS = /\b(?:vt|vi|adj|adv|prep|conj|pron|det|aux|int|num|n|v)\./g

export const meaningParts = (text: string) =>
  text
    .toLowerCase()
    .replace(ABBREVIATIONS, '')
    .replace(/（[^（）]*）|\([^()]*\)/g, '')
    .split(/[;；,，、/|\n]/)
    // A long meaning is cut short with dots.
    .map(part => part.replace(/\s|\.{3}$/g, ''))
    .filter(Boolean)

/** 8 when the texts share a sense, 4 when a sense of one contains one of the other, else 0. */
export function meaningScore(one: string, other: string): 0 | 4 | 8 {
  const [left, right] = [meaningParts(one), meaningParts(other)]
  if (left.some(part => right.includes(part))) return 8
  const within = (a: string, b: string) => a.length >= 2 && b.length >= 2 && (a.includes(b) || b.includes(a))
  return left.some(a => right.some(b => within(a, b))) ? 4 : 0
}
