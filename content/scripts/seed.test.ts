/*
 * Runs the generated seed SQL three times against one test database: into empty tables, again
 * unchanged, then with every book shortened and turned round. What a learner can read is compared
 * between the runs, so their order matters: each expectation builds on the rows that the run
 * before it left.
 */
import { expect, test } from 'vitest'
import { openDatabase } from '../../supabase/testing.ts'
import { type Book, readLists } from './books.ts'
import { seedSql } from './seed.ts'
import { contentTables } from './tables.ts'

test('the seed fills an empty backend and brings a filled one up to date', async () => {
  const { db, as, person } = await openDatabase()
  const learner = await person('learner@example.com')
  const books = readLists().books.map(book => ({ ...book, entries: book.entries.slice(0, 100) }))
  const read = async () => ({
    words: await as(
      learner,
      'select wordbook_code, word_key, word_id, raw_meaning from wordbook_active_sequence_items order by 1, sequence_order',
    ),
    phrases: await as(learner, 'select display from phrase_book_learning_items order by book_code, sequence'),
    details: await as(learner, 'select count(*)::int as count from word_examples join exam_sentences on exam_sentences.id = sentence_id'),
  })

  await db.exec(seedSql(contentTables(books)))
  const first = await read()
  const entries = books.filter(book => book.kind === 'word').flatMap(book => book.entries)
  expect(first.words).toHaveLength(entries.length)
  // A word that two books teach has one set of examples, so distinct texts are counted here, not
  // entries.
  expect(first.details[0]!.count).toBeGreaterThanOrEqual(new Set(entries.map(entry => entry.text)).size)
  await db.exec(seedSql(contentTables(books)))
  expect(await read()).toEqual(first)

  const changed: Book[] = books.map(book => ({ ...book, entries: book.entries.slice(1).reverse() }))
  await db.exec(seedSql(contentTables(changed)))
  const { words } = await read()
  // Each word book lost exactly its first entry.
  expect(words).toHaveLength(first.words.length - books.filter(book => book.kind === 'word').length)
  const idOf = (rows: typeof words, key: string) => rows.find(row => row.word_key === key)?.word_id
  expect(idOf(words, 'protect')).toBe(idOf(first.words, 'protect'))

  // Whoever has learned what no book teaches any more still reviews it.
  const left = first.words.filter(({ word_key }) => !idOf(words, String(word_key)))
  // Rows on the shelf for earlier words are inserted without a `sequence_order`, which tells them
  // from taught ones.
  const kept = await as<{ word_id: string; examples: number }>(
    learner,
    `select word_id, (select count(*)::int from word_examples where word_examples.word_id = entry.word_id) as examples
     from wordbook_entries entry where sequence_order is null and raw_meaning <> ''`,
  )
  // Without a word left over, the comparisons below would hold for two empty sets.
  expect(left.length).toBeGreaterThan(0)
  expect(new Set(kept.map(row => row.word_id))).toEqual(new Set(left.map(row => row.word_id)))
  expect(kept.filter(({ examples }) => examples === 0)).toEqual([])
  // Phrases that lost their book must have moved to the collocations.
  expect(await as(learner, 'select id from phrases where id not in (select phrase_id from phrase_book_items)')).toHaveLength(0)
})
