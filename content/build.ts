/*
 * Turns the word lists and the synonym groups into the guest files, the relations file and the SQL
 * seed. The faults of both inputs are gathered first, and a single one ends the run before any
 * output is touched. Only then are the tables made and written out.
 */
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import { guestFiles, seedSql } from './files.ts'
import { readLists } from './lists.ts'
import { readGroups, relationsFile } from './relations.ts'
import { contentTables } from './tables.ts'

const guestLibrary = fileURLToPath(new URL('../public/guest-library/', import.meta.url))
const relations = fileURLToPath(new URL('../public/Quillora_word_relations.json', import.meta.url))
const synonyms = fileURLToPath(new URL('synonyms.txt', import.meta.url))
const seed = fileURLToPath(new URL('../supabase/seed.sql', import.meta.url))

const { books, faults } = readLists()
const { groups, faults: groupFaults } = readGroups(readFileSync(synonyms, 'utf8'), books)
faults.push(...groupFaults.map(({ line, reason }) => `content/synonyms.txt:${line}: ${reason}`))
if (faults.length) {
  console.error(`${faults.join('\n')}\n\nNothing was written: ${faults.length} entries need a correction.`)
  process.exit(1)
}
const tables = contentTables(books)
// The folder is removed as a whole, so that the file of a book that is no longer in the lists
// doesn't stay behind.
rmSync(guestLibrary, { recursive: true, force: true })
mkdirSync(guestLibrary, { recursive: true })
for (const [name, text] of guestFiles(tables)) writeFileSync(guestLibrary + name, text)
writeFileSync(relations, relationsFile(books, groups))
writeFileSync(seed, seedSql(tables))
for (const book of books) console.log(`${book.about.name}: ${book.entries.length}`)
