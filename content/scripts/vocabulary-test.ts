/*
 * Reads the list of the vocabulary tests line by line into rows and gathers its faults, which are
 * handed on together with their line numbers. A heading such as “[3]” or “[tianjin 3]” sets bank
 * and level for all lines up to the next heading.
 */
import { type Fault, faultsIn, refuseFaults } from './faults.ts'
import type { Row } from './tables.ts'
import { readText } from './texts.ts'
import { keyOf } from './words.ts'

/** The words of the vocabulary tests as rows of the backend, when everything in the list is right. */
export function correctTestItems(): Row[] {
  const { items, faults } = readTestItems(readText('vocabulary-test.txt'))
  refuseFaults(faultsIn('vocabulary-test.txt', faults))
  return items
}

/** Wrong meanings: one more than a question shows beside the right one, for questions without that. */
const WRONG = 4
const chinese = /^[\p{Script=Han}]+$/u

function readTestItems(text: string): { items: Row[]; faults: Fault[] } {
  const items: Row[] = []
  const faults: Fault[] = []
  const seen = new Set<string>()
  // Level 0 means that no heading has come yet.
  let [bank, level] = ['', 0]
  for (const [index, raw] of text.split(/\r?\n/).entries()) {
    const fault = (reason: string) => faults.push({ line: index + 1, reason })
    if (!raw.trim() || raw.startsWith('#')) continue
    const head = /^\[(tianjin )?(\d+)\]$/.exec(raw)
    if (head) {
      ;[bank, level] = [head[1] ? 'tianjin' : 'frequency', Number(head[2])]
      continue
    }
    const [word = '', right = '', ...wrong] = raw.split('|').map(part => part.trim())
    if (!level) fault('stands before the first thousand')
    if (!/^[a-z]+$/.test(word)) fault(`“${word}” is no English word`)
    if (seen.has(keyOf(word))) fault(`“${word}” stands twice`)
    if (wrong.length !== WRONG) fault(`has ${wrong.length} wrong meanings instead of ${WRONG}`)
    // The right meaning and four wrong ones make five when all differ. One repeated leaves four,
    // no more than `wrong.length`.
    if (new Set([right, ...wrong]).size <= wrong.length) fault('a meaning stands twice')
    // Chinese characters alone: punctuation, spaces or Latin letters make a fault, and so does an
    // empty meaning.
    for (const meaning of [right, ...wrong]) if (!chinese.test(meaning)) fault(`“${meaning}” is no short Chinese meaning`)
    seen.add(keyOf(word))
    items.push({ bank, level, word, meanings: { right, wrong } })
  }
  return { items, faults }
}
