/*
 * Turns the content tables into one SQL script that fills the backend's database. Tables listed in
 * `keys` have their rows inserted or updated in place, while the other tables are cleared of old
 * rows and filled again. The result is only text, and its deletes have to stay ahead of its
 * inserts.
 */
import { type Row, readTables, type Tables, type Value } from './tables.ts'
import { correctTestItems } from './vocabulary-test.ts'

/** `supabase/seed.sql` */
export default () =>
  `${seedSql(readTables())}\ndelete from public.vocabulary_test_items;\n${insert('vocabulary_test_items', correctTestItems())}`

/**
 * A table named here is upserted on this column. One left out gets plain inserts, so `clear` has
 * to delete its old rows or a second run would meet them again.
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
  // Evaluated when the script runs, so it also finds words that have since left a book.
  // `wordbook_entries` must therefore be cleared after the tables that use this subquery.
  const taught = `(select word_id from public.wordbook_entries where book_code in (${bookCodes}))`
  const ofWords =
    'word_examples word_senses word_pronunciations word_inflections word_spellings word_phrases word_families word_synonyms word_parts'
  const clear = [
    ...ofWords.split(' ').map(table => `delete from public.${table} where word_id in ${taught};`),
    `delete from public.word_derivations where source_word_id in ${taught};`,
    `delete from public.exam_sentences where source_id in (${list(tables.exam_example_sources.map(source => source.id!))});`,
    `delete from public.wordbook_entries where book_code in (${bookCodes});`,
    `delete from public.phrase_book_items where book_code in (${phraseBookCodes});`,
  ]
  // Follows the order of `tableNames`, which puts words before their entries and sentences before
  // the examples that name them.
  const write = (Object.keys(tables) as (keyof Tables)[]).map(table => insert(table, tables[table], keys[table]))
  return `-- Written by \`npm run content\` from the lists in content/.\n\n${[...clear, '', ...write].join('\n')}`
}

/** `supabase db push` takes no statement of more than 256 KB. */
const ROWS_AT_ONCE = 1000

function insert(table: string, rows: Row[], key?: string): string {
  if (!rows.length) return ''
  const columns = [...new Set(rows.flatMap(row => Object.keys(row)))]
  const lines = rows.map(row => `(${columns.map(column => literal(row[column] ?? null)).join(', ')})`)
  const changed = columns.filter(column => column !== key).map(column => `${column} = excluded.${column}`)
  const update = key ? `\non conflict (${key}) do update set ${changed.join(', ')}` : ''
  // 2,500 rows become statements of 1,000, 1,000 and 500 rows, each with its own conflict clause.
  const parts = Array.from({ length: Math.ceil(lines.length / ROWS_AT_ONCE) }, (_, i) =>
    lines.slice(i * ROWS_AT_ONCE, (i + 1) * ROWS_AT_ONCE).join(',\n'),
  )
  return parts.map(values => `insert into public.${table} (${columns.join(', ')}) values\n${values}${update};\n`).join('')
}

const list = (values: Value[]) => values.map(literal).join(', ')

/**
 * Quotes are doubled, so `it's` becomes `'it''s'`; objects such as `metadata` become quoted JSON.
 */
function literal(value: Value): string {
  if (value === null || typeof value === 'number' || typeof value === 'boolean') return String(value)
  return `'${(typeof value === 'string' ? value : JSON.stringify(value)).replaceAll("'", "''")}'`
}
