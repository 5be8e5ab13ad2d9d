/*
 * Turns the text of the dictionary into entries, line by line, and gathers each fault with its
 * line number instead of stopping at the first. A line of the wrong shape gives no entry; one with
 * other faults still does. The two exported getters share one read, which throws before it hands
 * out anything if there is a fault. Names are told apart last, when all headwords are known.
 */
import { exampleLookupVariants } from '../../src/engine/word-forms.ts'
import { type Fault, faultsIn, refuseFaults } from './faults.ts'
import { ipaFault } from './ipa.ts'
import { once, readText } from './texts.ts'
import { keyOf, type Meaning, posNames } from './words.ts'

export type DictionaryEntry = { word: string; us: string; meanings: Meaning[] }

const headword = /^[A-Za-zÀ-ÿ][A-Za-zÀ-ÿ'.-]*(?: [A-Za-z'.-]+)*$/
const chinese = /\p{Script=Han}/u

/** The dictionary, when everything in it is right; read once. */
const correct = once(() => {
  const { faults, ...read } = readDictionary(readText('dictionary.txt'))
  refuseFaults(faultsIn('dictionary.txt', faults))
  return read
})
export const correctDictionary = (): DictionaryEntry[] => correct().entries
/** What is another word, or a form of one, in small letters: “US”, “Turkey”, “Miles”. */
export const correctNames = (): DictionaryEntry[] => correct().names

/**
 * The dictionary, a line an entry, the most common first: “abandon | əˈbændən | v. 放弃；抛弃 n. 放纵”. Phrasal verbs have “phr.”
 * and no pronunciation. With it everything that can't be right.
 */
export function readDictionary(text: string): { entries: DictionaryEntry[]; names: DictionaryEntry[]; faults: Fault[] } {
  const entries: DictionaryEntry[] = []
  const faults: Fault[] = []
  // Keyed by the exact spelling, so “Turkey” and “turkey” don't clash.
  const seen = new Map<string, number>()
  for (const [index, raw] of text.split(/\r?\n/).entries()) {
    const line = index + 1
    const fault = (reason: string) => faults.push({ line, reason })
    if (!raw.trim() || raw.startsWith('#')) continue
    // NFC joins a letter and its accent into one character: the range À-ÿ in `headword` has no
    // combining marks. A fourth field lands in `more`, even an empty one.
    const [word = '', us = '', senses = '', more] = raw
      .normalize('NFC')
      .split('|')
      .map(part => part.trim())
    if (!senses || more !== undefined) {
      fault('not “word | pronunciation | v. 意思”')
      continue
    }
    if (!headword.test(word)) fault(`“${word}” is no English headword`)
    const first = seen.get(word)
    if (first) fault(`“${word}” stands in line ${first} already`)
    else seen.set(word, line)
    const wrongSound = us && ipaFault('us', us)
    if (wrongSound) fault(`${us}: ${wrongSound}`)

    // Splits at the blank before a label and keeps the label: “v. 放弃 n. 放纵” gives “v. 放弃” and “n.
    // 放纵”. A part without a label ends up as an empty sense, which fails the test for Chinese
    // characters.
    const meanings = senses.split(/ (?=[a-z]+\. )/).map(part => {
      const [, pos = '', text = ''] = /^([a-z]+)\. (.+)$/.exec(part) ?? []
      return { pos, senses: text.split('；') }
    })
    const allowed = word.includes(' ') ? ['phr'] : posNames
    meanings.forEach(({ pos, senses }, at) => {
      if (!allowed.includes(pos)) fault(`“${word}” is no “${pos}.”`)
      if (meanings.findIndex(meaning => meaning.pos === pos) < at) fault(`“${pos}.” stands twice`)
      if (new Set(senses).size < senses.length) fault('a sense stands twice')
      for (const sense of senses) {
        if (!chinese.test(sense)) fault(`“${sense}” has no Chinese characters`)
        else if (/[,;:?!|]|[，。、]$|^\s|\s$/.test(sense)) fault(`“${sense}” has a wrong sign`)
      }
    })
    entries.push({ word, us, meanings: meanings.map(({ pos, senses }) => ({ pos: `${pos}.`, senses })) })
  }
  // Needs the whole of `seen`: the common word may stand below the name.
  const isName = ({ word }: DictionaryEntry) => word !== keyOf(word) && exampleLookupVariants(word).some(text => seen.has(text))
  return { entries: entries.filter(entry => !isName(entry)), names: entries.filter(isName), faults }
}
