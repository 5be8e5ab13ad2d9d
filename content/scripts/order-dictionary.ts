import { readLists } from './books.ts'
import { readDictionary } from './dictionary.ts'
import { dictionaryWords, partsOf } from './dictionary-words.ts'
import { faultsIn, refuseFaults } from './faults.ts'
import { pronounce } from './pronounce.ts'
import { readText, writeText } from './texts.ts'
import { keyOf } from './words.ts'

/**
 * Puts `dictionary.txt` in order, the most common words first and phrases last, and gives a pronunciation to the words that
 * have none; what the word books teach sounds as there. Names the words that are common and missing.
 */
export default function orderDictionary() {
  const { entries, names, faults } = readDictionary(readText('dictionary.txt'))
  refuseFaults(faultsIn('dictionary.txt', faults))

  const headwords = dictionaryWords()
  const rank = new Map(headwords.map(({ word }, at) => [keyOf(word), at] as const).toReversed())
  const taught = new Map(readLists().books.flatMap(book => book.entries.map(entry => [entry.text, entry])))
  /** “escort” is a noun first, whatever the books begin with. */
  const taughtSound = (word: string, pos: string) => {
    const entry = taught.get(word)
    return (entry?.sounds.find(sound => sound.pos === pos) ?? entry)?.us
  }
  const written = new Set(entries.map(({ word }) => keyOf(word)))
  const place = (word: string) => (word.includes(' ') ? Number.POSITIVE_INFINITY : (rank.get(keyOf(word)) ?? headwords.length))

  const lines = [...entries, ...names]
    .toSorted((a, b) => (place(a.word) === place(b.word) ? a.word.localeCompare(b.word) : place(a.word) - place(b.word)))
    .map(({ word, us, meanings }) => {
      const part = meanings[0]!.pos.replace('.', '')
      const sound = word.includes(' ') ? '' : taughtSound(word, meanings[0]!.pos) || us || pronounce(word, part, text => rank.has(text))
      return `${word} |${sound && ` ${sound}`} | ${meanings.map(({ pos, senses }) => `${pos} ${senses.join('；')}`).join(' ')}`
    })
  writeText('dictionary.txt', `${lines.join('\n')}\n`)

  for (const { word, meanings } of entries.filter(({ word }) => !word.includes(' ') && word === keyOf(word))) {
    const known = partsOf(word)
    for (const { pos } of meanings) if (known && !known.includes(pos.replace('.', ''))) console.log(`Is “${word}” really “${pos}”?`)
  }

  const missing = headwords.slice(0, 20_000).filter(({ word }) => !written.has(keyOf(word)))
  console.log(
    `${entries.length} entries; of the 20,000 commonest headwords ${missing.length} are missing: ${missing
      .map(({ word }) => word)
      .join(' ')
      .slice(0, 1000)}`,
  )
}
