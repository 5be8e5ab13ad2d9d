/*
 * Joins the content tables into JSON files that a guest can study from, returned as a map from
 * file name to text. The rows are first indexed by id, then each book picks its entries and looks
 * up the words, pronunciations and examples that belong to them.
 */
import { readTables, type Tables } from './tables.ts'

/** `public/guest-library/` */
export default () => guestFiles(readTables())

/** What a guest studies without an account: the list of books and one file for each, by name. */
export function guestFiles(tables: Tables): Map<string, string> {
  const files = new Map<string, string>()
  const phraseBooks = tables.phrase_books.filter(book => book.is_active)
  files.set('index.json', JSON.stringify({ books: tables.wordbooks, phraseBooks }))

  const words = new Map(tables.words.map(word => [word.id, word]))
  const phrases = new Map(tables.phrases.map(phrase => [phrase.id, phrase]))
  const ipa = new Map(tables.word_pronunciations.map(row => [`${row.word_id} ${row.accent}`, row.ipa]))
  const sentences = new Map(tables.exam_sentences.map(sentence => [sentence.id, sentence]))
  // Reversed, because the last value set for a key stays in a map: this way the first example of a
  // word in a book wins.
  const examples = new Map(
    tables.word_examples
      .toReversed()
      .map(row => [`${row.word_id} ${String(row.example_key).split(':')[0]}`, sentences.get(row.sentence_id!)!]),
  )
  for (const { code } of tables.wordbooks) {
    const entries = tables.wordbook_entries.filter(entry => entry.book_code === code)
    // Learners get the words by sequence number, compared as numbers so that 10 comes after 9.
    const rows = entries
      .toSorted((a, b) => Number(a.sequence_order) - Number(b.sequence_order))
      .map(({ word_id, raw_word, raw_meaning, source_order, sequence_order }) => {
        const { lemma, normalized_lemma } = words.get(word_id!)!
        // The example must come from the same book as the entry. Without one, reading its sentence
        // below throws.
        const example = examples.get(`${word_id} ${code}`)!
        return {
          ...{ word_id, lemma, normalized_lemma, raw_word, raw_meaning, source_order, sequence_order },
          ...{ ipa_us: ipa.get(`${word_id} US`)!, ipa_uk: ipa.get(`${word_id} UK`)! },
          ...{ exampleEn: example.sentence_en, exampleZh: example.sentence_zh },
        }
      })
    files.set(`word-${code}.json`, JSON.stringify({ rows }))
  }
  // Inactive phrase books were filtered out above, so they get no file.
  for (const { id, code } of phraseBooks) {
    const items = tables.phrase_book_items.filter(item => item.phrase_book_id === id)
    const rows = items.map(({ phrase_id, sequence }) => {
      const { phrase_key, display, normalized, meaning_zh } = phrases.get(phrase_id!)!
      return { phrase_id, phrase_key, display, normalized, meaning_zh, sequence }
    })
    files.set(`phrase-${code}.json`, JSON.stringify({ rows }))
  }
  return files
}
