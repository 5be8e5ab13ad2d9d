/*
 * Writes the content tables in two shapes: JSON files for guests, and SQL that fills the backend.
 * The guest files join rows in memory through maps keyed by id, so each book's file stands on its
 * own. The SQL first deletes the dependent rows and then inserts table by table, updating where a
 * table has a key in the list below. Both only read the tables and return text; writing it is left
 * to the caller.
 */
import type { Row, Tables, Value } from './tables.ts'

/** What a guest studies without an account: the list of books and one file for each, by name. */
export function guestFiles(tables: Tables): Map<string, string> {
  const files = new Map<string, string>()
  // An inactive phrase book is missing from the index and gets no file either, since the loop
  // below runs over this same list.
  const phraseBooks = tables.phrase_books.filter(book => book.is_active)
  files.set('index.json', json({ books: tables.wordbooks, phraseBooks }))

  const words = new Map(tables.words.map(word => [word.id, word]))
  const phrases = new Map(tables.phrases.map(phrase => [phrase.id, phrase]))
  const ipa = new Map(tables.word_pronunciations.map(row => [`${row.word_id} ${row.accent}`, row.ipa]))
  const sentences = new Map(tables.exam_sentences.map(sentence => [sentence.id, sentence]))
  // A map keeps the last value set for a key, so the rows are reversed to let a word's first
  // example in a book win. The part of the example key before “:” is compared with the book code.
  const examples = new Map(
    tables.word_examples
      .toReversed()
      .map(row => [`${row.word_id} ${String(row.example_key).split(':')[0]}`, sentences.get(row.sentence_id!)!]),
  )
  // Each entry needs its word and an example from this very book: without either, reading the
  // fields below throws.
  for (const { code } of tables.wordbooks) {
    const entries = tables.wordbook_entries.filter(entry => entry.book_code === code)
    const rows = entries
      .toSorted((a, b) => Number(a.sequence_order) - Number(b.sequence_order))
      .map(({ word_id, raw_word, raw_meaning, source_order, sequence_order }) => {
        const { lemma, normalized_lemma } = words.get(word_id!)!
        const example = examples.get(`${word_id} ${code}`)!
        return {
          ...{ word_id, lemma, normalized_lemma, raw_word, raw_meaning, source_order, sequence_order },
          ...{ ipa_us: ipa.get(`${word_id} US`)!, ipa_uk: ipa.get(`${word_id} UK`)! },
          ...{ exampleEn: example.sentence_en, exampleZh: example.sentence_zh },
        }
      })
    files.set(`word-${code}.json`, json({ rows }))
  }
  for (const { id, code } of phraseBooks) {
    const items = tables.phrase_book_items.filter(item => item.phrase_book_id === id)
    const rows = items.map(({ phrase_id, sequence }) => {
      const { phrase_key, display, normalized, meaning_zh } = phrases.get(phrase_id!)!
      return { phrase_id, phrase_key, display, normalized, meaning_zh, sequence }
    })
    files.set(`phrase-${code}.json`, json({ rows }))
  }
  return files
}

/** One row a line, so that a changed word is a changed line. */
const json = (lists: Record<string, unknown[]>) =>
  `{${Object.entries(lists)
    .map(([name, rows]) => `"${name}":[\n${rows.map(row => JSON.stringify(row)).join(',\n')}\n]`)
    .join(',')}}\n`

/**
 * Tables listed here are updated when the key exists already. The others get a plain insert, so
 * their old rows must be deleted beforehand.
 */
const keys: Partial<Record<keyof Tables, string>> = {
  wordbooks: 'id',
  words: 'id',
  phrase_books: 'id',
  phrases: 'id',
  exam_example_sources: 'id',
  content_versions: 'content_key',
}

/**
 * The statements that put the content into the backend, for the first time or again. Words, phrases and books keep their rows,
 * which learning records refer to; what hangs on them is written anew.
 */
export function seedSql(tables: Tables): string {
  const bookCodes = list(tables.wordbooks.map(book => book.code!))
  const phraseBookCodes = list(tables.phrase_books.map(book => book.code!))
  // This subquery runs when the SQL does, and finds the words through the entries that the backend
  // holds at that moment.
  const taught = `(select word_id from public.wordbook_entries where book_code in (${bookCodes}))`
  const ofWords = 'word_examples word_senses word_pronunciations word_inflections word_phrases word_families word_synonyms word_parts'
  // The entries of the word books go after everything that is found through them. Deleted earlier,
  // they would leave the subquery empty, and the old examples, senses and forms would stay.
  const clear = [
    ...ofWords.split(' ').map(table => `delete from public.${table} where word_id in ${taught};`),
    `delete from public.word_derivations where source_word_id in ${taught};`,
    `delete from public.exam_sentences where source_id in (${list(tables.exam_example_sources.map(source => source.id!))});`,
    `delete from public.wordbook_entries where book_code in (${bookCodes});`,
    `delete from public.phrase_book_items where book_code in (${phraseBookCodes});`,
  ]
  // The inserts follow the order of the properties in the tables object.
  const write = (Object.keys(tables) as (keyof Tables)[]).map(table => insert(table, tables[table], keys[table]))
  return `-- Written by \`npm run content\` from the lists in content/.\n\n${[...clear, '', ...write].join('\n')}`
}

/** `supabase db push` takes no statement of more than 256 KB. */
const ROWS_AT_ONCE = 1000

function insert(table: string, rows: Row[], key?: string): string {
  if (!rows.length) return ''
  // Rows may lack some columns, so the columns of all rows are united, and a missing value is
  // written as null.
  const columns = [...new Set(rows.flatMap(row => Object.keys(row)))]
  const lines = rows.map(row => `(${columns.map(column => literal(row[column] ?? null)).join(', ')})`)
  // The key itself finds the row and is not updated.
  const changed = columns.filter(column => column !== key).map(column => `${column} = excluded.${column}`)
  const update = key ? `\non conflict (${key}) do update set ${changed.join(', ')}` : ''
  // Each part becomes a full statement with its own conflict clause: 2500 rows make three, of
  // 1000, 1000 and 500.
  const parts = Array.from({ length: Math.ceil(lines.length / ROWS_AT_ONCE) }, (_, i) =>
    lines.slice(i * ROWS_AT_ONCE, (i + 1) * ROWS_AT_ONCE).join(',\n'),
  )
  return parts.map(values => `insert into public.${table} (${columns.join(', ')}) values\n${values}${update};\n`).join('')
}

const list = (values: Value[]) => values.map(literal).join(', ')

/**
 * Objects and arrays are stored as JSON text. Quotes are doubled after that step, so “it's”
 * becomes 'it''s' inside JSON too.
 */
function literal(value: Value): string {
  if (value === null || typeof value === 'number' || typeof value === 'boolean') return String(value)
  return `'${(typeof value === 'string' ? value : JSON.stringify(value)).replaceAll("'", "''")}'`
}
