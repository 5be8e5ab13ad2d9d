/*
 * Turns the groups of content/synonyms.txt and the word books into one JSON text with an entry for
 * each word that has relatives. readGroups parses the text and checks it against what the books
 * teach, and its faults go to refuseFaults before relationsFile joins groups and words. Both find
 * a word by its key in the map that headwords makes, so a group's word has to be written as that
 * key to be matched.
 */
import { readFileSync } from 'node:fs'
import { sensesAreTooSimilar } from '../src/engine/meaning.ts'
import { type Book, correctBooks, type Entry, type Fault, keyOf, refuseFaults } from './lists.ts'
import { longPos } from './tables.ts'

/** `public/Quillora_word_relations.json` */
export default function relations(): string {
  const books = correctBooks()
  const { groups, faults } = readGroups(readFileSync(new URL('synonyms.txt', import.meta.url), 'utf8'), books)
  refuseFaults(faults.map(({ line, reason }) => `content/synonyms.txt:${line}: ${reason}`))
  return relationsFile(books, groups)
}

export type Member = { word: string; meaning: string; distinction: string }
export type Group = { pos: string; sameMeaning: boolean; members: Member[] }

/**
 * “n.” opens a group of near-synonyms, “≠ n.” one of words that are mixed up.
 */
const headOf = /^(≠ )?((?:n|v|adj|adv|prep|conj|pron)\.)$/
/**
 * The meaning has no spaces, so the last space before it ends the word: “put off 推迟 | …” gives
 * “put off” and “推迟”.
 */
const memberOf = /^([A-Za-z][A-Za-z -]*) (\S+) \| (\S.*)$/

/** The groups of words with their differences. A word that the books teach must have the meaning that its group gives it. */
export function readGroups(text: string, books: Book[]): { groups: Group[]; faults: Fault[] } {
  const groups: Group[] = []
  const faults: Fault[] = []
  const taught = headwords(books)
  let group: Group | undefined
  text.split(/\r?\n/).forEach((line, index) => {
    const fault = (reason: string) => faults.push({ line: index + 1, reason })
    const head = headOf.exec(line)
    const member = memberOf.exec(line)
    // A comment line ends the group just as an empty line does; a member below it needs a new
    // head.
    if (!line || line.startsWith('#')) group = undefined
    else if (head) groups.push((group = { pos: head[2]!, sameMeaning: !head[1], members: [] }))
    else if (!group || !member) fault('not “word 意思 | 区别”')
    else {
      const [, word = '', meaning = '', distinction = ''] = member
      if (group.members.some(other => other.word === word)) fault(`“${word}” stands in this group twice`)
      const entries = taught.get(word)
      const senses = entries?.flatMap(entry =>
        entry.meanings.filter(own => longPos(own.pos) === longPos(group!.pos)).flatMap(own => own.senses),
      )
      // A word that no book teaches has no `senses` and passes unchecked. One that is taught, but
      // not as this part of speech, has an empty list and is a fault.
      if (senses && !senses.some(sense => sensesAreTooSimilar(sense, meaning)))
        fault(`the books don't teach “${word}” as ${group.pos} ${meaning}`)
      // Added even after a fault, so that one run reports the faults of the whole text.
      group.members.push({ word, meaning, distinction })
    }
  })
  return { groups, faults }
}

/**
 * Phrase books are left out. A key may have several entries, so each key holds a list.
 */
function headwords(books: Book[]): Map<string, Entry[]> {
  const words = new Map<string, Entry[]>()
  for (const entry of books.filter(book => book.kind === 'word').flatMap(book => book.entries)) {
    words.set(keyOf(entry.text), [...(words.get(keyOf(entry.text)) ?? []), entry])
  }
  return words
}

/** What the detail card tells of a word's relatives: near-synonyms, words it is mixed up with, its parts and what is made of it. */
export function relationsFile(books: Book[], groups: Group[]): string {
  // Compares by plain character code, so the order doesn't depend on the system's language.
  const words = [...headwords(books)].sort(([a], [b]) => (a < b ? -1 : 1))
  const entries = words.flatMap(([word, own]) => {
    const around = groups.flatMap(group => {
      const self = group.members.find(member => member.word === word)
      return self ? [{ ...group, self, others: group.members.filter(member => member !== self) }] : []
    })
    const synonyms = around
      .filter(group => group.sameMeaning)
      .map(({ pos, self, others }) => ({ partOfSpeech: longPos(pos), meaning: self.meaning, items: others }))
    const confusions = around
      .filter(group => !group.sameMeaning)
      .flatMap(({ self, others }) => others.map(other => ({ ...other, ownMeaning: self.meaning })))
    // The first entry with parts speaks for the word, and of its first meaning only two senses are
    // shown: of three senses the third is dropped.
    const built = own.find(entry => entry.parts.length)
    const roots = built && {
      parts: built.parts,
      meaning: built.meanings[0]!.senses.slice(0, 2).join('；'),
      relatedWords: built.derived.map(({ word, meaning }) => ({ word, meaning })),
    }
    // Words without groups and parts get no entry. In the others `synonyms` is there even when
    // empty, while `roots` and `confusions` are left out.
    if (!around.length && !roots) return []
    return [{ word, reviewStatus: 'agent_checked', synonyms, ...(roots && { roots }), ...(confusions.length && { confusions }) }]
  })
  return JSON.stringify({ schemaVersion: '1.0', entries })
}
