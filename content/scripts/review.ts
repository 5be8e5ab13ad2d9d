/*
 * Looks through the entries of the books and gives each finding as a line of text. Refusals are
 * separate from doubts, so that other code can call them alone; the default function prints both,
 * after the faults of reading. Single entries are checked for spelling, articles, sentences and
 * what the screen shows of them, while other checks compare entries with one another or draw
 * sample questions from a whole book. Nothing is changed in the entries.
 */
import { type MeaningItem, meaningGroups, sensesAreTooSimilar } from '../../src/engine/meaning.ts'
import { generateQuestion, seededRandom } from '../../src/engine/question.ts'
import { beyondTaught } from '../../src/study/card/taught-phrases.ts'
import { type Book, meaningsIn, readLists } from './books.ts'
import { type Entry, keyOf, type Meaning, usedForm } from './words.ts'

/** Run by itself, it lists what a reader should look at: most of it is right. */
export default function review() {
  const { books, faults } = readLists()
  const found = [...faults, ...refusals(books), ...doubts(books)]
  console.log(`${found.join('\n')}\n\n${found.length} entries to look at`)
}

/**
 * The Set compares objects, so an entry that several books share is looked at once.
 */
const entriesOf = (books: readonly Book[], kind?: Book['kind']) => [
  ...new Set(books.filter(book => !kind || book.kind === kind).flatMap(book => book.entries)),
]

/** Verbs that are stressed, or end, otherwise than the noun or adjective of the same spelling. */
const soundsApart = new Set(
  `addict affiliate appropriate approximate articulate associate attribute close conduct conflict construct contract contrast convert convict
  coordinate decrease defect deliberate delegate desert dictate discourse duplicate elaborate estimate excuse export extract graduate house
  import increase insult intimate invalid invite live minute moderate object overlap permit perfect produce progress project protest
  record refill refund refuse reject separate subject survey suspect tear transfer transplant transport update upgrade use wind`.split(
    /\s+/,
  ),
)

/**
 * Tells whether “an” belongs before a word. The exceptions after u keep “useful” and “university”
 * out, but let “unimportant” and “uninteresting” in; a few words with a silent h are added.
 */
const vowelSound = /^(?:[aeio]|u(?!ni(?!m|nt|nf|nh)|nanim|s[aeiu]|til|tens|rin|ran|topi)|hour|honest|honou?r|heir)/i
const shown = (meanings: readonly Meaning[]): MeaningItem => ({
  meaning: meanings.map(({ pos, senses }) => `${pos} ${senses.join('；')}`.trim()).join('\n'),
  sourceMeaningOnly: true,
})

/** What no entry may have, though it is well written. */
export function refusals(books: readonly Book[]): string[] {
  const found: string[] = []
  // For words with the same key the last entry stays.
  const words = new Map(entriesOf(books, 'word').map(entry => [keyOf(entry.text), entry]))
  const exampleOf = new Map<string, string>()
  for (const entry of entriesOf(books)) {
    const { text, meanings, own, sounds, derived, examples, collocations } = entry
    const say = (reason: string) => found.push(`${text}: ${reason}`)
    // Chinese signs are no word characters here, so \b also finds the word right beside them:
    // “feel的过去式” names “feel”.
    const named = new RegExp(`\\b${text}s?\\b`, 'i')
    if (soundsApart.has(text) && meanings.length > 1 && !sounds.length) say('a second part of speech sounds otherwise: “us v. … | uk …”')
    for (const { word } of derived) {
      // A pair like this is reported from both sides. A derived word that no word book has is
      // passed over.
      if (words.get(keyOf(word))?.derived.some(back => keyOf(back.word) === keyOf(text)))
        say(`“${word}” and it are derived from one another`)
    }
    // Besides the full meanings, each list that own holds is checked by itself, as a card may show
    // that one instead.
    for (const taught of [meanings, ...own.values()]) {
      const screen = meaningGroups(shown(taught)).join('\n')
      for (const sense of taught.flatMap(({ senses }) => senses)) {
        if (!screen.includes(sense)) say(`“${sense}” is not on the screen: ${screen}`)
        if (named.test(sense)) say(`“${sense}” tells the word that questions ask for`)
      }
    }
    for (const { en } of [...examples, ...collocations]) {
      for (const [, article = '', word = ''] of en.matchAll(/(?<![\w'’])([Aa]n?) ([a-z]{2,})(?!-)/g)) {
        // The two tests must agree: “an useful” is reported because “useful” has no vowel sound,
        // “a hour” because “hour” has one. Words that begin with one of the listed openings are
        // not judged.
        if (!/^(?:and|into|one|once|eu)/.test(word) && vowelSound.test(word) !== (article.toLowerCase() === 'an'))
          say(`“${article} ${word}”`)
      }
    }
    for (const { en, zh } of examples) {
      if (exampleOf.has(en)) say(`“${en}” is the example of “${exampleOf.get(en)}” as well`)
      // Set after the look-up, so a third entry with the same sentence is told of the second.
      exampleOf.set(en, text)
      if (!/^["“‘']?[A-Z0-9].*[.?!"”’']$/.test(en) || !/[。？！”…]$/.test(zh)) say(`no whole sentence: “${en} | ${zh}”`)
    }
  }
  return [...found, ...books.flatMap(withoutPhrases), ...unfairQuestions(books)]
}

/** Words that a book teaches in fewer senses, and whose phrases all have the others, so that their card shows none. */
function withoutPhrases(book: Book): string[] {
  // Compares the lists themselves, not their contents: this relies on meaningsIn handing back
  // entry.meanings when the book has no choice of its own.
  const inFewer = book.entries.filter(entry => meaningsIn(book, entry) !== entry.meanings)
  return inFewer.flatMap(entry => {
    const senses = [...entry.meanings, ...[...entry.own.values()].flat()].map(meaning => ({ meaning_zh: meaning.senses.join('；') }))
    const isBeyond = beyondTaught(shown(meaningsIn(book, entry)).meaning!, { senses })
    // every is also true of an empty list, so an entry without collocations is named too.
    return entry.collocations.every(({ zh }) => isBeyond(zh)) ? [`${entry.text}: no collocation has a sense that ${book.code} teaches`] : []
  })
}

/** What is often wrong with an entry, and sometimes right. */
function doubts(books: readonly Book[]): string[] {
  const found: string[] = []
  const entries = entriesOf(books)
  const known = new Map<string, string>()
  const hardIn = hardWords(books)
  for (const entry of entries) {
    const say = (reason: string) => found.push(`${entry.text}: ${reason}`)
    const senses = entry.meanings.flatMap(meaning => meaning.senses)
    const spoken = entry.examples.map(example => example.zh).join('')
    // Brackets and very common signs are taken out first, then a single shared sign is enough:
    // “美丽的” is heard wherever 美 or 丽 stands.
    const heard = (sense: string) => [...sense.replace(/（.*?）|[使的地…；]/g, '')].some(sign => spoken.includes(sign))
    if (!senses.some(heard)) say(`no sense of “${senses.join('；')}” is heard in “${spoken}”`)
    for (const { en } of entry.examples) {
      const words = en.toLowerCase().match(/[a-z']+/g) ?? []
      // All runs of four words: a sentence of eight words has five, one of three words none.
      const runs = words.slice(3).map((_, at) => words.slice(at, at + 4).join(' '))
      const others = runs.flatMap(run => known.get(run) ?? [])
      // At least three runs, and half of them, must come from the same earlier sentence: three of
      // five, but four of seven.
      const like = others.find(other => others.filter(same => same === other).length >= Math.max(3, runs.length / 2))
      if (like) say(`“${en}” is much like “${like}”`)
      // Stored only after the comparison, or the sentence would be like itself.
      for (const run of runs) known.set(run, en)
    }
    const hard = entry.examples.flatMap(({ en }) => hardIn(entry, en))
    if (hard.length) say(`harder than the word itself: ${hard.join(' ')}`)
  }
  return found
}

/** Words in examples of the youngest learners' words that only older ones learn. */
function hardWords(books: readonly Book[]) {
  // Without a book of this code the set is empty, and no word is ever called hard.
  const young = new Set(books.find(book => book.code === 'zhongkao')?.entries)
  const formsOf = (entries: Iterable<Entry>) => [...entries].flatMap(({ text, forms }) => [keyOf(text), ...forms.map(form => form.text)])
  const known = new Set(formsOf(young))
  const later = entriesOf(
    books.filter(book => book.about.meanings !== 'rare'),
    'word',
  )
  const hard = new Set(formsOf(later).filter(word => !known.has(word)))
  // Only small-letter words after a letter or comma and a space are taken, so the first word of a
  // sentence, names and contractions are left out.
  return (entry: Entry, text: string) =>
    young.has(entry) ? (text.match(/(?<=[a-z,] )[a-z]+\b(?!')/g) ?? []).filter(word => hard.has(word) && !usedForm(entry, word)) : []
}

const QUESTIONS = 300

function unfairQuestions(books: readonly Book[]): string[] {
  // The fixed seed makes the same books give the same questions in each run. All books draw from
  // this one generator, so a change in one can alter the questions of those after it.
  const random = seededRandom('review')
  return books.flatMap(book => {
    const items = book.entries.map((entry, index) => ({
      contentType: book.kind,
      contentId: entry.text,
      word: entry.text,
      sourceOrder: index + 1,
      ...{
        meaning: shown(meaningsIn(book, entry)).meaning!,
        sourceMeaningOnly: true,
        senses: meaningsIn(book, entry).flatMap(({ senses }) => senses),
        synonyms: entry.synonyms,
      },
    }))
    return Array.from({ length: QUESTIONS }, (_, count) => {
      // A book needs at least one entry here, otherwise there is no target.
      const target = items[Math.floor(random() * items.length)]!
      const { options } = generateQuestion(target, items, count % 2 ? 'en_to_zh' : 'zh_to_en', { random })
      return options.flatMap(({ content, correct }) => {
        // filter makes a new list, so the push below doesn't touch the senses of the option.
        const same = correct ? [] : content.senses.filter(sense => target.senses.some(own => sensesAreTooSimilar(sense, own)))
        // Asked in both directions, since only one of the two words may name the other as its
        // synonym.
        if (!correct && (target.synonyms.includes(content.word) || content.synonyms.includes(target.word))) same.push(...content.senses)
        return same.length ? [`${target.word}: “${content.word} ${same.join('；')}” could pass as right in ${book.code}`] : []
      })
    }).flat()
  })
}
