/*
 * Joins a text of synonym groups and mixed-up pairs with the entries of the books and the
 * word-formation lessons, and gives it all out as one JSON text. The text is read line by line
 * first: each meaning is compared with what the books teach, and faults are gathered with their
 * line numbers instead of stopping the reading. Then an entry is built for a word by looking it up
 * in the groups, the pairs and the lessons. Words from the text are matched by exact spelling with
 * the keys that keyOf makes.
 */
import { sensesAreTooSimilar } from '../../src/engine/meaning.ts'
import { type Book, correctBooks } from './books.ts'
import { type Category, correctCategories, lessonsOf } from './courses/word-formation.ts'
import { type Fault, faultsIn, refuseFaults } from './faults.ts'
import { longPos } from './tables.ts'
import { readText } from './texts.ts'
import { type Entry, keyOf } from './words.ts'

/** `public/Quillora_word_relations.json` */
export default function relations(): string {
  const books = correctBooks()
  const { groups, confusions, faults } = readGroups(readText('synonyms.txt'), books)
  refuseFaults(faultsIn('synonyms.txt', faults))
  return relationsFile(books, groups, confusions, correctCategories())
}

export type Member = { word: string; meaning: string; distinction: string }
/**
 * pos keeps the head as it is written, such as “adj.”; longPos is applied only when it is compared
 * or given out.
 */
export type Group = { pos: string; members: Member[] }
/** Two words that mean something else, but are mixed up. */
export type Confusion = { words: [Meant, Meant]; distinction: string }
type Meant = { word: string; meaning: string }

const headOf = /^(?:n|v|adj|adv|prep|conj|pron)\.$/
/**
 * The word may hold spaces and the meaning none, so the last space before “ | ” divides them: “ice
 * cream 冰淇淋 | …” gives “ice cream” and “冰淇淋”.
 */
const memberOf = /^([A-Za-z][A-Za-z -]*) (\S+) \| (\S.*)$/
const confusionOf = /^≠ ([A-Za-z][A-Za-z -]*) (\S+) \/ ([A-Za-z][A-Za-z -]*) (\S+) \| (\S.*[。.!])$/

/** Words with their differences. One that the books teach must have the meaning that is given here. */
export function readGroups(text: string, books: Book[]): { groups: Group[]; confusions: Confusion[]; faults: Fault[] } {
  const groups: Group[] = []
  const confusions: Confusion[] = []
  const faults: Fault[] = []
  const taught = headwords(books)
  // Member lines go into this group. A blank line or one with # closes it, and a member after that
  // is a fault until the next head; a ≠ line leaves it open.
  let group: Group | undefined
  text.split(/\r?\n/).forEach((line, index) => {
    const fault = (reason: string) => faults.push({ line: index + 1, reason })
    const check = ({ word, meaning }: Meant, pos = '') => {
      // A word that no book teaches gives undefined and passes. A taught word without this part of
      // speech gives an empty list, which is still truthy, so it ends as a fault.
      const lines = taught.get(word)?.flatMap(entry => entry.meanings.filter(own => !pos || longPos(own.pos) === longPos(pos)))
      const senses = lines?.flatMap(own => own.senses)
      // One of the given senses is enough: “放弃；抛弃” passes when either is close to a taught one.
      if (senses && !meaning.split('；').some(given => senses.some(sense => sensesAreTooSimilar(sense, given))))
        fault(`“${word}” means ${pos || ''} ${meaning} here, but not in words/${word[0]}.txt: change one of them`.replace('  ', ' '))
    }
    const member = memberOf.exec(line)
    if (!line || line.startsWith('#')) group = undefined
    else if (headOf.test(line)) groups.push((group = { pos: line, members: [] }))
    else if (line.startsWith('≠')) {
      const pair = readConfusion(line)
      // The order doesn't matter: “a / b” and “b / a” are the same pair.
      const isSame = ({ words }: Confusion) => words.every(({ word }) => pair?.words.some(own => own.word === word))
      if (!pair) fault('not “≠ word 意思 / word 意思 | 区别。”')
      else if (confusions.some(isSame)) fault('this pair stands here twice')
      else {
        for (const word of pair.words) check(word)
        confusions.push(pair)
      }
    } else if (!group || !member) fault('not “word 意思 | 区别”')
    else {
      const [, word = '', meaning = '', distinction = ''] = member
      if (group.members.some(other => other.word === word)) fault(`“${word}” stands in this group twice`)
      check({ word, meaning }, group.pos)
      group.members.push({ word, meaning, distinction })
    }
  })
  return { groups, confusions, faults }
}

function readConfusion(line: string): Confusion | null {
  // A line that doesn't match leaves all of these undefined, and so becomes null.
  const [, one, its, other, others, distinction] = confusionOf.exec(line) ?? []
  if (!one || !its || !other || !others || !distinction) return null
  return {
    words: [
      { word: one, meaning: its },
      { word: other, meaning: others },
    ],
    distinction,
  }
}

/**
 * Only books of kind “word” count. A spelling can have several entries, which keep the order of
 * the books.
 */
function headwords(books: Book[]): Map<string, Entry[]> {
  const words = new Map<string, Entry[]>()
  for (const entry of books.filter(book => book.kind === 'word').flatMap(book => book.entries)) {
    words.set(keyOf(entry.text), [...(words.get(keyOf(entry.text)) ?? []), entry])
  }
  return words
}

/** What is told of a word's relatives: near-synonyms, words it is mixed up with, its parts and what is made of it. */
export function relationsFile(books: Book[], groups: Group[], confused: Confusion[], course: Category[] = []): string {
  const taught = headwords(books)
  // If two examples form the same word, the later one stays.
  const formed = new Map(
    course.flatMap(({ items }) => items.flatMap(item => item.examples.map(example => [example.to, { item, example }]))),
  )
  // A word that stands only in the groups or pairs gets no entry of its own, but can still be
  // named in another's.
  const words = [...new Set([...taught.keys(), ...formed.keys()])].sort()
  const entries = words.flatMap(word => {
    const own = taught.get(word) ?? []
    const synonyms = groups.flatMap(({ pos, members }) => {
      const self = members.find(member => member.word === word)
      return self ? [{ partOfSpeech: longPos(pos), meaning: self.meaning, items: members.filter(member => member !== self) }] : []
    })
    const confusions = confused.flatMap(({ words, distinction }) => {
      const self = words.find(member => member.word === word)
      // If the word isn't in this pair, this is just the first of the two, and the next line drops
      // it.
      const other = words.find(member => member !== self)!
      return self ? [{ ...other, ownMeaning: self.meaning, distinction }] : []
    })
    const built = own.find(entry => entry.parts.length)
    const lesson = formed.get(word)
    const relatives = lesson?.item.type === 'root' ? lesson.item.examples.filter(({ to }) => to !== word) : []
    // Parts from a book go before those of a lesson. At most two senses of the first part of
    // speech are taken: “分类；整理；解决” becomes “分类；整理”.
    const roots = built
      ? {
          parts: built.parts,
          meaning: built.meanings[0]!.senses.slice(0, 2).join('；'),
          relatedWords: built.derived.map(({ word, meaning }) => ({ word, meaning })),
        }
      : lesson && {
          parts: lesson.example.parts,
          meaning: lesson.example.meaning,
          relatedWords: relatives.map(({ to, meaning }) => ({ word: to, meaning })),
        }
    const lessonRefs = lessonsOf(roots?.parts ?? [], course)
    if (!synonyms.length && !confusions.length && !roots) return []
    return [
      {
        word,
        reviewStatus: 'agent_checked',
        synonyms,
        ...(roots && { roots: { ...roots, ...(lessonRefs.length && { lessonRefs }) } }),
        ...(confusions.length && { confusions }),
      },
    ]
  })
  return JSON.stringify({ schemaVersion: '1.0', entries })
}
