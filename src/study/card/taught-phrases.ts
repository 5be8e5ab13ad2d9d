import type { WordDetailRecord } from '../../learning/word-details.ts'
import { senseKey, sensesOf } from './meaning.ts'

/** A sense without what only belongs to its grammar. */
const bare = (sense: string) => senseKey(sense.replace(/（[^）]*）|[使的地]/g, ''))

const sensesIn = (texts: string[]) =>
  texts
    .flatMap(text => text.split('\n').flatMap(sensesOf))
    .map(bare)
    .filter(Boolean)

/** How long a piece of the sense stands in the text. */
function shared(sense: string, text: string): number {
  let most = 0
  for (let start = 0; start + most < sense.length; start += 1)
    while (start + most < sense.length && text.includes(sense.slice(start, start + most + 1))) most += 1
  return most
}

/**
 * Tells the phrases that have their word in a sense which the book leaves out: “pay a fine 交罚款”, where “fine” is taught as 好的. They say
 * it by their Chinese, which has more of that sense than of those that are taught.
 */
export function beyondTaught(
  taught: string,
  { senses }: { senses: readonly Pick<WordDetailRecord['senses'][number], 'meaning_zh'>[] },
): (meaning: string) => boolean {
  const own = sensesIn([taught])
  const others = sensesIn(senses.map(({ meaning_zh }) => meaning_zh)).filter(sense => !own.includes(sense))
  return meaning => {
    const known = Math.max(0, ...own.map(sense => shared(sense, meaning)))
    const other = Math.max(0, ...others.map(sense => shared(sense, meaning)))
    return other > 1 && other > known && !own.some(sense => meaning.includes(sense))
  }
}
