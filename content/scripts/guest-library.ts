/*
 * Joins the tables into JSON texts, held in a map from file name to content; nothing is written to
 * disk here. Words, phrases and sentences are first put in maps by their id, and each book then
 * picks its rows from them.
 */
import { primaryPronunciations, type Row, readTables, type Tables } from './tables.ts'

/** `public/guest-library/` */
export default () => guestFiles(readTables())

/** What a guest studies without an account: the list of books and one file for each, by name. */
export function guestFiles(tables: Tables): Map<string, string> {
  const files = new Map<string, string>()
  // Used for the index and for the files below, so that the index names no phrase book without a
  // file.
  const phraseBooks = tables.phrase_books.filter(book => book.is_active)
  files.set('index.json', JSON.stringify({ books: tables.wordbooks, phraseBooks }))

  const words = new Map(tables.words.map(word => [word.id, word]))
  const phrases = new Map(tables.phrases.map(phrase => [phrase.id, phrase]))
  const ipa = primaryPronunciations(tables)
  const sentences = new Map(tables.exam_sentences.map(sentence => [sentence.id, sentence]))
  // Keeps the order of the table, on which the choice of the first or last example rests.
  const examples = new Map<unknown, Row[]>()
  for (const row of tables.word_examples) examples.set(row.word_id, [...(examples.get(row.word_id) ?? []), row])
  for (const { code, metadata } of tables.wordbooks) {
    // Such a book shows a word's last example, the others its first: of three, the third instead
    // of the first.
    const isRare = (metadata as Record<string, string>).meaning_policy === 'rare_first'
    const entries = tables.wordbook_entries.filter(entry => entry.book_code === code)
    const rows = entries
      .toSorted((a, b) => Number(a.sequence_order) - Number(b.sequence_order))
      .map(({ word_id, raw_word, raw_meaning, source_order, sequence_order }) => {
        // A word that is missing or has no example throws here and stops the build. A missing
        // pronunciation doesn't: JSON leaves the field out.
        const { lemma, normalized_lemma } = words.get(word_id!)!
        const example = sentences.get(examples.get(word_id)!.at(isRare ? -1 : 0)!.sentence_id!)!
        return {
          word_id,
          lemma,
          normalized_lemma,
          raw_word,
          raw_meaning,
          source_order,
          sequence_order,
          ipa_us: ipa.get(`${word_id} US`)!,
          ipa_uk: ipa.get(`${word_id} UK`)!,
          exampleEn: example.sentence_en,
          exampleZh: example.sentence_zh,
        }
      })
    files.set(`word-${code}.json`, JSON.stringify({ rows }))
  }
  for (const { id, code } of phraseBooks) {
    const items = tables.phrase_book_items.filter(item => item.phrase_book_id === id)
    const rows = items.map(({ phrase_id, sequence }) => {
      // Takes `id` and `full_meaning` out of what guests get. `sequence` comes after the spread,
      // so the place in this book wins.
      const { id, full_meaning, ...phrase } = phrases.get(phrase_id!)!
      return { phrase_id, ...phrase, sequence }
    })
    files.set(`phrase-${code}.json`, JSON.stringify({ rows }))
  }
  return files
}
