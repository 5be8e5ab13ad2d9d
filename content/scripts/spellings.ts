import { ALSO_OTHERS, OWN_WAYS } from '../../src/engine/american.ts'
import type { DictionaryEntry } from './dictionary.ts'
import { keyOf } from './words.ts'

/** Where British spelling differs from American. */
const rules: [british: RegExp, american: string][] = [
  [/our/, 'or'],
  [/is(?=e$|er$|ed$|ing$|ation)/, 'iz'],
  [/ys(?=e$)/, 'yz'],
  [/re$/, 'er'],
  [/re(?=d$|piece$)/, 'er'],
  [/ogue$/, 'og'],
  [/ence$/, 'ense'],
  [/ll/, 'l'],
  [/ae/, 'e'],
  [/oe/, 'e'],
]

/** Words that are written in two ways, in British and in American English: those pairs of the dictionary that have a sense in common. */
export function spellingPairs(entries: readonly DictionaryEntry[]): [string, string][] {
  const senses = new Map(entries.map(({ word, meanings }) => [keyOf(word), meanings.flatMap(meaning => meaning.senses)]))
  const pairs = [...OWN_WAYS, ...ALSO_OTHERS]
  for (const [british, meant] of senses) {
    for (const [letters, instead] of rules) {
      const american = british.replace(letters, instead)
      if (american !== british && senses.get(american)?.some(sense => meant.includes(sense))) pairs.push([british, american])
    }
  }
  return pairs
}
