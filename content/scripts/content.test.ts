/*
 * Runs the readers, checkers and builders of the content both on small entries written here and on
 * the lists that ship. The lists are read once, when the module loads, and several tests share
 * that result, so a test that changes entries works on a clone or on ones it has read itself. The
 * small entries are put together from a header and two sample words, and the line numbers that the
 * tests expect follow from the length of these pieces. Most comparisons collect what fails and
 * expect an empty list, so that one run names all the culprits.
 */
import { expect, test } from 'vitest'
import { representativeMeaning } from '../../src/engine/meaning.ts'
import { RARE_MEANINGS } from '../../src/engine/rare-meanings.ts'
import type { WordRelations } from '../../src/study/card/word-relations.ts'
import { buildPreset } from '../../src/study/distinction/preset.ts'
import { type Book, readLists, readWordBook } from './books.ts'
import { isKnownPronunciation } from './cmu.ts'
import { readDictionary } from './dictionary.ts'
import { wordList } from './dictionary-words.ts'
import { degreeForms } from './forms.ts'
import { guestFiles } from './guest-library.ts'
import { readGroups, relationsFile } from './relations.ts'
import { refusals } from './review.ts'
import { seedSql } from './seed.ts'
import { contentTables } from './tables.ts'
import { readText } from './texts.ts'
import { type Entry, readEntries } from './words.ts'

/**
 * These faults are only looked at in the test of the shipped lists; the other tests that name
 * `faults` have their own, from a reader they call themselves.
 */
const { books, faults } = readLists()
/**
 * A Set tells objects apart by identity, so a word that several books teach counts once only as
 * long as these books hold the same entry object.
 */
const words = [...new Set(books.filter(book => book.kind === 'word').flatMap(book => book.entries))]
/** Enough of each book where all of it would only take longer. */
const beginnings: Book[] = books.map(book => ({ ...book, entries: book.entries.slice(0, 50) }))

const about = '# name: Test\n# exam: cet4\n\n'
const wander = `wander
us ˈwɑːndər | uk ˈwɒndə
v. 漫步；徘徊
> We wandered through the old town. | 我们在老城里闲逛。
+ wander off | 走散`
/**
 * The irregular counterpart: its last line gives the forms that no rule yields.
 */
const write = `write
us raɪt | uk raɪt
v. 写
> She wrote to me. | 她给我写信。
+ write a letter | 写信
forms past wrote | participle written`

test('an entry that is right is read with its regular forms', () => {
  const { entries, faults } = readEntries('word', `${about}${wander}\n\n${write}`)
  expect(faults).toEqual([])
  // The past and the participle are two forms though they are spelled alike, hence “wandered”
  // twice.
  expect(entries[0]!.forms.map(form => form.text)).toEqual(['wanders', 'wandering', 'wandered', 'wandered'])
  // Only the two forms that the entry spells out are marked irregular; the other two still come
  // from the rules.
  expect(entries[1]!.forms.map(form => [form.text, form.irregular])).toEqual([
    ['writes', false],
    ['writing', false],
    ['wrote', true],
    ['written', true],
  ])
})

// Each row has a word, its pronunciation and the comparative; undefined stands for a word that
// gets none.
test.each([
  ['fast', 'fæst', 'faster'],
  ['noble', 'ˈnoʊbl', 'nobler'],
  ['formal', 'ˈfɔːrml', undefined],
  ['bored', 'bɔːrd', undefined],
  ['live', 'laɪv', undefined],
])('%s is compared only as people do', (word, ipa, comparative) => {
  expect(degreeForms(word, ipa).comparative?.[0]).toBe(comparative)
})

test('determiners and modal verbs have no regular forms', () => {
  // The example and the collocation are there because an entry without either is refused, which
  // would hide what this test asks.
  const example = (word: string) => `> They said ${word}. | 他们说。\n+ ${word} | 这`
  const { entries, faults } = readEntries(
    'word',
    `these\nus ðiːz | uk ðiːz\ndet. 这些\n${example('these')}\n\nshould\nus ʃʊd | uk ʃʊd\naux. 应该\n${example('should')}`,
  )
  // This has to hold as well, since entries that were dropped would also leave an empty list of
  // forms.
  expect(faults).toEqual([])
  expect(entries.flatMap(({ forms }) => forms)).toEqual([])
})

test.each([
  [`${wander}\n\n${wander.replace('wander', 'Wander')}`, 10, 'stands here already, in line 4'],
  [wander.replace('wandered through', 'walked through'), 4, "doesn't use “wander”"],
  [wander.replace('漫步；徘徊', 'walk about'), 6, 'no Chinese characters'],
  [wander.replace('漫步；徘徊', '漫步, 徘徊'), 6, 'divided by “；”'],
  [wander.replace('ˈwɑːndər', 'ˈwɒndər'), 5, '“ɒn” is no US sound'],
  [wander.replace('uk ˈwɒndə', 'uk ˈwɒndər'), 5, 'an r that British English does not speak'],
  [wander.replace('us ˈwɑːndər', 'us wɑːndər'), 5, 'no main stress'],
  [wander.replace(/us.*\n/, ''), 4, 'has no pronunciation'],
  [wander.replace(/>.*\n/, ''), 4, 'has no example'],
  [wander.replace(/v\..*\n/, ''), 4, 'has no meaning'],
  [wander.replace(/\n\+.*/, ''), 4, 'has no collocation'],
  [wander.replace(' | 走散', ''), 8, 'not “English | 中文”'],
  [`${wander}\nforms past wandred`, 9, '“wandred” is not the past form'],
  [`${wander}\nforms plural wanders`, 9, 'has no plural form'],
  [write.replace(/\nforms.*/, ''), 4, '“write” is irregular'],
  [`${wander}\nsee also roam`, 9, 'begins with no known sign'],
])('an entry that can’t be right is refused: %#', (entries, line, reason) => {
  const { faults } = readEntries('word', about + entries)
  // If no fault has the expected reason, the whole list is compared instead. That fails, and shows
  // which faults there were.
  expect(faults.find(fault => fault.reason.includes(reason)) ?? faults).toMatchObject({ line })
})

test('a book names words, and may have examples and senses of its own', () => {
  // The last line gives this word a narrower sense for one book; the entry itself keeps both
  // senses.
  const { entries } = readEntries('word', `${wander}\nin zhongkao v. 漫步`)
  const words = new Map(entries.map(entry => [entry.text, entry]))
  // A book can only name words that it finds in this map, so “roam” below is unknown to it.
  const read = (text: string) => readWordBook('zhongkao', about + text, words)
  const { book, faults } = read('wander\n> He wandered off. | 他走散了。')
  expect(faults).toEqual([])
  expect(book.examples.get('wander')).toEqual([{ en: 'He wandered off.', zh: '他走散了。' }])
  // The row has “漫步” alone, not “漫步；徘徊”: the sense meant for this book replaces the general one.
  expect(contentTables([book]).wordbook_entries[0]).toMatchObject({ raw_word: 'wander', raw_meaning: 'v. 漫步' })
  expect(read('wander\nwander\nroam\n').faults.map(fault => fault.line)).toEqual([5, 6])
})

test('a book that goes on from another tells which words it leaves out', () => {
  const notes = contentTables(beginnings).wordbooks.map(({ code, metadata }) => [code, (metadata as Record<string, string>).note])
  // Other books may have any note; only these two are compared.
  expect(Object.fromEntries(notes)).toMatchObject({
    zhongkao: undefined,
    tianjin_gaokao_2027: '不含中考词汇',
  })
})

test('all lists that we ship are right and large enough', () => {
  expect(faults).toEqual([])
  // Lower bounds, not exact counts, so that lists can grow without a change here.
  const least = {
    zhongkao: 2100,
    gaokao: 3500,
    cet4: 4500,
    cet6: 2000,
    postgrad: 5500,
    ielts: 4500,
    phrase_cet4_core: 500,
    phrase_ielts_core: 300,
  }
  // A code that no book has gives an empty set, which then fails its lower bound.
  const taught = (code: string) => new Set(books.find(book => book.code === code)?.entries)
  for (const [code, count] of Object.entries(least)) expect(taught(code).size, code).toBeGreaterThanOrEqual(count)
  // An examination asks for what lower ones do.
  for (const [code, lower] of Object.entries({ gaokao: 'zhongkao', cet4: 'gaokao', postgrad: 'cet4', ielts: 'gaokao' })) {
    // Entries are looked up as objects, not by their text: an equal copy in the higher book would
    // count as lacking. The pairs form a chain, so “postgrad” has to contain “zhongkao” too, by
    // way of “cet4” and “gaokao”.
    const higher = taught(code)
    expect([...taught(lower)].filter(entry => !higher.has(entry)).map(({ text }) => text)).toEqual([])
  }
  expect(words.length).toBeGreaterThan(7500)
  // Both sides are sorted because only the words matter, not their order. A word with examples in
  // two such books would be listed twice and fail.
  const rare = books.filter(book => book.about.meanings === 'rare').flatMap(book => [...book.examples.keys()])
  expect(rare.sort()).toEqual(Object.keys(RARE_MEANINGS).sort())
})

/** Words of which we give another pronunciation than the dictionary, which is right as well. */
const otherwise = new Set(
  `luxury luxurious comfortable refugee withstand threshold intrinsic solely applicable export forbidden researcher immature deterrent courier insecure
  superfluous perfume endurance grandeur exquisite strata dissatisfied dissatisfaction uplift onerous passerby aluminium august email used leisurely proceeds
  a individualism vegan prelude rainforest grandma grandmother grandpa T-shirt`.split(/\s+/),
)

test('American pronunciations agree with the CMU dictionary', () => {
  // The comparison covers the consonants and the vowel of the main stress, and lets words pass
  // that the dictionary lacks. The exceptions are matched with their capitals, as in “T-shirt”.
  expect(
    words.filter(word => !otherwise.has(word.text) && !isKnownPronunciation(word.text, word.us)).map(word => `${word.text} ${word.us}`),
  ).toEqual([])
})

test('every form of a word is spelled as people write it', () => {
  const known = new Set([10, 20, 35, 40, 50, 55, 60, 70].flatMap(wordList))
  // Right, though rare or young.
  const others =
    /^(?:abided|attaches|benchmarked|multitask(?:s|ed)|cafes|continuums|equilibriums|ethnicities|gasses|homestays|pedagogies|radiuses|rainforests|relocations|whistleblowers|yoghurts)$/
  // Irregular forms are left out because they are written by hand, and forms with a space because
  // a list of single words can't have them. Headwords with a capital, a hyphen or a space are
  // skipped entirely.
  const forms = words.flatMap(({ text, forms }) =>
    /^[a-z]+$/.test(text) ? forms.filter(form => !form.irregular && !form.text.includes(' ')) : [],
  )
  expect(forms.map(({ text }) => text).filter(text => !known.has(text) && !others.test(text))).toEqual([])
  // The pattern above passes over capitals, so this word is checked by itself: it has a plural and
  // nothing else, no comparative for instance.
  const German = words.find(({ text }) => text === 'German')!
  expect(German.forms.map(({ text }) => text)).toEqual(['Germans'])
})

test('the same lists give the same files, a changed meaning a new content version', () => {
  // Everything that is built from the tables, as one list, so that a single comparison covers the
  // files and the SQL.
  const built = (from: Book[]) => [...guestFiles(contentTables(from)), seedSql(contentTables(from))]
  // The copy is reversed before building: neither the order of the books nor the identity of their
  // objects may show in the result.
  expect(built(beginnings)).toEqual(built(structuredClone(beginnings).toReversed()))

  const version = (from: Book[]) => contentTables(from).content_versions.map(row => row.content_version)
  // The shortened books still share their entries with the full ones, so a sense pushed without
  // this clone would also reach the tests that follow.
  const changed = structuredClone(beginnings)
  changed.find(book => book.code === 'zhongkao')!.entries[0]!.meanings[0]!.senses.push('做到')
  expect(version(changed)[0]).not.toBe(version(beginnings)[0])
  // The second version has to stay, or a change in one part would make the other look new as well.
  expect(version(changed)[1]).toBe(version(beginnings)[1])
})

test('no entry has what a reader would have to mend, and no question a wrong option that is right', () => {
  expect(refusals(books)).toEqual([])
  // The entry can be read, but now has the same sense under two parts of speech and a wrong
  // article in its example.
  const { entries } = readEntries(
    'word',
    `${wander.replace('漫步；徘徊', '漫步；徘徊\nn. 漫步').replace('old town', 'a old town')}\n\n${write}`,
  )
  const [first, second] = entries as [Entry, Entry]
  // Added after reading, so these derived words reach the check without passing through the
  // reader.
  first.derived.push({ word: 'write', pos: 'v.', meaning: '写' })
  second.derived.push({ word: 'wander', pos: 'v.', meaning: '漫步' })
  const book: Book = { code: 'cet4', kind: 'word', about: {}, entries, examples: new Map() }
  // Only what stands before the first colon is compared: which words are refused and how often,
  // not in which terms.
  expect(refusals([book]).map(reason => reason.split(':')[0])).toEqual(['wander', 'wander', 'write'])
})

test('near-synonyms are told apart for each of them, other mix-ups apart from these', () => {
  // The book has “wander” alone. The other words of the groups below are not in it, which is no
  // fault, and they get no entry of their own in the result.
  const { entries } = readEntries('word', `${wander}\nparts wand 转 + -er ……反复`)
  const book: Book = { code: 'cet4', kind: 'word', about: {}, entries, examples: new Map() }
  const read = (text: string) => readGroups(text, [book])
  const { groups, confusions, faults } = read(
    'v.\nwander 漫步 | 没有目的\nstroll 散步 | 悠闲地\n\n≠ wander 徘徊 / wonder 想知道 | 一个用脚，一个用心。',
  )
  expect(faults).toEqual([])
  // The synonym carries the distinction from its own line, “悠闲地”, not that of “wander”. The
  // confusion has both meanings, so that the card can set them side by side.
  expect(JSON.parse(relationsFile([book], groups, confusions)).entries).toEqual([
    {
      word: 'wander',
      reviewStatus: 'agent_checked',
      synonyms: [{ partOfSpeech: 'verb', meaning: '漫步', items: [{ word: 'stroll', meaning: '散步', distinction: '悠闲地' }] }],
      roots: {
        parts: [
          { form: 'wand', meaning: '转' },
          { form: '-er', meaning: '……反复' },
        ],
        meaning: '漫步；徘徊',
        relatedWords: [],
      },
      confusions: [{ word: 'wonder', ownMeaning: '徘徊', meaning: '想知道', distinction: '一个用脚，一个用心。' }],
    },
  ])
  const wrong = (text: string) => read(text).faults.map(({ line, reason }) => [line, reason])
  expect(wrong('v.\nwander 飞行 | 错')).toEqual([[2, expect.stringContaining('but not in words/w.txt')]])
  expect(wrong('≠ wonder 想知道 / wander 飞行 | 错。')).toEqual([[1, expect.stringContaining('but not in words/w.txt')]])
  expect(wrong('≠ wonder 想知道 | 缺一个。')).toEqual([[1, expect.stringContaining('not “≠ word')]])
})

test('who mixes up two words of a book is told what we have written about them', () => {
  const { groups, confusions, faults } = readGroups(readText('synonyms.txt'), books)
  expect(faults).toEqual([])
  expect(confusions.length).toBeGreaterThan(150)
  const relations: WordRelations[] = JSON.parse(relationsFile(books, groups, confusions)).entries
  const untold: string[] = []
  for (const { entries } of books) {
    // A book that lacks one of the two words has undefined in its place, and the pair is skipped
    // for that book.
    const words = confusions.map(pair => pair.words.map(({ word }) => entries.find(({ text }) => text === word)))
    // Either word may be the one asked for, so each pair is tried both ways round.
    for (const [target, selected] of words.flatMap(([one, other]) =>
      one && other ? [[one, other] as const, [other, one] as const] : [],
    )) {
      for (const direction of ['en_to_zh', 'zh_to_en'] as const) {
        const [own, other] = [target, selected].map(({ text, meanings }) => {
          // One line for each part of speech, from which the representative meaning is then
          // chosen.
          const meaning = meanings.map(({ pos, senses }) => `${pos} ${senses.join('；')}`).join('\n')
          return { word: text, partOfSpeech: '', meaning: representativeMeaning({ meaning }) }
        })
        const prompt = direction === 'en_to_zh' ? own!.word : own!.meaning
        const preset = buildPreset({ target: own!, selected: other!, options: [], direction, prompt, relations })
        // No preset at all counts as a failure too, as does one that comes from another source.
        if (preset?.source !== 'confusion') untold.push(`${own!.word} / ${other!.word}`)
      }
    }
  }
  expect(untold).toEqual([])
})

// Undefined means that the text is right. Headwords that differ in their capital are two words, so
// “March” and “march” may both stand, while “march” twice may not. The closing “；” leaves an empty
// sense, which has no Chinese.
test.each([
  ['abandon | əˈbændən | v. 放弃；抛弃 n. 放纵\ngive up | | phr. 放弃', undefined],
  ['abandon | əˈbændən', 'not “word'],
  ['abandon | əˈbændən | phr. 放弃', 'is no “phr.”'],
  ['abandon | əbændən | v. 放弃', 'no main stress'],
  ['abandon | əˈbændən | v. 放弃；放弃', 'stands twice'],
  ['abandon | əˈbændən | v. give up', 'no Chinese'],
  ['abandon | əˈbændən | v. 放弃，抛弃；', 'no Chinese'],
  ['March | | n. 三月\nmarch | | n. 行军', undefined],
  ['march | | n. 行军\nmarch | | v. 行进', 'in line 1 already'],
])('a dictionary entry that can’t be right is refused: %#', (text, reason) => {
  const { faults } = readDictionary(text)
  expect(faults[0]?.reason ?? '').toContain(reason ?? '')
  // For a right text the line above proves nothing, since every string contains the empty one;
  // this one demands that there be no fault.
  expect(faults.length > 0).toBe(!!reason)
})

test('the dictionary is right and large enough', () => {
  const { entries, faults } = readDictionary(readText('dictionary.txt'))
  expect(faults).toEqual([])
  // A space makes a phrase; a word with a hyphen counts among the single words.
  const phrases = entries.filter(({ word }) => word.includes(' '))
  expect(phrases.length).toBeGreaterThan(1000)
  expect(entries.length - phrases.length).toBeGreaterThan(20_000)
})
