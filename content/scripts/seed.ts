import { createHash } from 'node:crypto'
import { collocationBook, idOf, type Row, readTables, type Tables, type Value } from './tables.ts'
import { correctTestItems } from './vocabulary-test.ts'

/**
 * `supabase/seed`: one file, named for what it holds. None is run again while its name is remembered: each makes the names before it
 * forgotten, so that one can go back to earlier content.
 */
export default function seed(): Map<string, string> {
  const text = `delete from supabase_migrations.seed_files;\n${seedSql(readTables())}\ndelete from public.vocabulary_test_items;\n${insert('vocabulary_test_items', correctTestItems())}`
  return new Map([[`${createHash('sha256').update(text).digest('hex').slice(0, 16)}.sql`, text]])
}

const keys: Partial<Record<keyof Tables, string>> = {
  wordbooks: 'id',
  words: 'id',
  phrase_books: 'id',
  phrases: 'id',
  exam_example_sources: 'id',
  content_versions: 'content_key',
}

/** Not on offer: it holds the words that no book teaches any more. Phrases without a book are collocations. */
const shelf = { id: idOf('wordbook', 'earlier_words'), code: 'earlier_words' }

/**
 * The statements that put the content into the backend, for the first time or again. Words, phrases and books keep their rows,
 * which learning records refer to; what hangs on them is written anew. Who has learned a word or phrase that is taught no longer
 * still reviews it: it keeps all that it had.
 */
export function seedSql(tables: Tables): string {
  const bookCodes = list(tables.wordbooks.map(book => book.code!))
  const phraseBookCodes = list(tables.phrase_books.map(book => book.code!))
  const taught = `(select word_id from public.wordbook_entries where book_code in (${bookCodes}))`
  const ofWords =
    'word_examples word_senses word_pronunciations word_inflections word_spellings word_phrases word_families word_synonyms word_parts'
  const clear = [
    `delete from public.wordbook_entries where book_code in (${bookCodes}, '${shelf.code}');`,
    `delete from public.phrase_book_items where book_code in (${phraseBookCodes});`,
  ]
  const then: Partial<Record<keyof Tables, string[]>> = {
    wordbook_entries: [
      ...ofWords.split(' ').map(table => `delete from public.${table} where word_id in ${taught};`),
      `delete from public.word_derivations where source_word_id in ${taught};`,
      'delete from public.exam_sentences where id not in (select sentence_id from public.word_examples);',
      `insert into public.wordbooks (id, code, name, sort_order, is_active) values ('${shelf.id}', '${shelf.code}', '其他单词', 100, false) on conflict do nothing;`,
      `insert into public.wordbook_entries (wordbook_id, book_code, source_order, word_id, raw_word, raw_meaning, is_primary)
select '${shelf.id}', '${shelf.code}', row_number() over (order by id), id, lemma, full_meaning, true from public.words
where full_meaning <> '' and id not in (select word_id from public.wordbook_entries);`,
    ],
    phrase_book_items: [
      `insert into public.phrase_book_items (phrase_book_id, book_code, sequence, phrase_id)
select book.id, code, (select count(*) from public.phrase_book_items where book_code = code) + row_number() over (order by phrases.id), phrases.id
from public.phrases join public.phrase_books book on code = '${collocationBook}'
where phrases.id not in (select phrase_id from public.phrase_book_items);`,
    ],
  }
  const write = (Object.keys(tables) as (keyof Tables)[]).flatMap(table => [
    insert(table, tables[table], keys[table]),
    ...(then[table] ?? []),
  ])
  return `-- Written by \`npm run content\` from the lists in content/.\n\n${[...clear, '', ...write].join('\n')}`
}

/** What an id is made of. Setting it anew, though to the same, would lock out every answer that names the row. */
const fixed = new Set(['normalized_lemma', 'phrase_key', 'code'])

/** In characters: `supabase db push` takes no statement of more than 256 KB. */
const STATEMENT = 100_000

function insert(table: string, rows: Row[], key?: string): string {
  if (!rows.length) return ''
  const columns = [...new Set(rows.flatMap(row => Object.keys(row)))]
  const changed = columns.filter(column => column !== key && !fixed.has(column)).map(column => `${column} = excluded.${column}`)
  const update = key ? `\non conflict (${key}) do update set ${changed.join(', ')}` : ''
  const parts: string[][] = []
  let length = STATEMENT
  for (const row of rows) {
    const line = `(${columns.map(column => literal(row[column] ?? null)).join(', ')})`
    if (length + line.length > STATEMENT) {
      parts.push([])
      length = 0
    }
    parts.at(-1)!.push(line)
    length += line.length
  }
  return parts.map(lines => `insert into public.${table} (${columns.join(', ')}) values\n${lines.join(',\n')}${update};\n`).join('')
}

const list = (values: Value[]) => values.map(literal).join(', ')

function literal(value: Value): string {
  if (value === null || typeof value === 'number' || typeof value === 'boolean') return String(value)
  return `'${(typeof value === 'string' ? value : JSON.stringify(value)).replaceAll("'", "''")}'`
}
