import { createHash } from 'node:crypto'
import { gzipSync } from 'node:zlib'
import initSqlJs, { type Database } from 'sql.js'
import {
  APPLICATION_ID,
  MAX_COMPRESSED_BYTES,
  MAX_DATABASE_BYTES,
  NORMALIZATION_VERSION,
  normalize,
  SCHEMA_VERSION,
  type SearchPackManifest,
} from '../../src/dictionary/pack-format.ts'
import { checkPackDatabase, deleteVariants, PACK_SCHEMA, queryDatabase, STAND_IN, trigramsOf } from '../../src/dictionary/pack-queries.ts'
import { correctDictionary, correctNames, type DictionaryEntry } from './dictionary.ts'
import { refuseFaults } from './faults.ts'
import { type Lexeme, lexicon, phraseForms } from './lexicon.ts'
import { dictionaryText, readTables, type Tables } from './tables.ts'
import { keyOf } from './words.ts'

/** The dictionary for offline use: `latest.json` and the compressed database that it describes. */
export default async function searchPack(): Promise<Map<string, string | Uint8Array>> {
  const { bytes, counts } = await packDatabase(readTables(), correctDictionary(), correctNames())
  const compressed = gzipSync(bytes)
  if (bytes.length > MAX_DATABASE_BYTES || compressed.length > MAX_COMPRESSED_BYTES) {
    refuseFaults([`content/dictionary.txt: larger than devices accept: ${bytes.length} bytes, compressed ${compressed.length}`])
  }
  const database_sha256 = digest(bytes)
  const content_version = database_sha256.slice(0, 16)
  const manifest: SearchPackManifest = {
    schema_version: SCHEMA_VERSION,
    application_id: APPLICATION_ID,
    sqlite_user_version: SCHEMA_VERSION,
    normalization_version: NORMALIZATION_VERSION,
    min_client_version: '1.0.0',
    artifact: `quillora-search-${content_version}.sqlite.gz`,
    compressed_sha256: digest(compressed),
    database_sha256,
    content_version,
    compressed_bytes: compressed.length,
    uncompressed_bytes: bytes.length,
    counts,
  }
  return new Map<string, string | Uint8Array>([
    ['latest.json', JSON.stringify(manifest, null, 2)],
    [manifest.artifact, compressed],
  ])
}

const digest = (bytes: Uint8Array) => createHash('sha256').update(bytes).digest('hex')

/** What must be found first. */
const SELF_TESTS = { recieve: 'receive', teh: 'the', came: 'come', felt: 'feel', café: 'café', 'don’t': "don't" }

const LINE = /^((?:[a-z]+\.\/?)+) (.+)$/
const SOURCE = '词屿词典'

/** All that a word or phrase means, by its parts of speech. */
const meaningOf = ({ full }: Lexeme) =>
  full.map(line => {
    const [, pos = '', text = line] = LINE.exec(line) ?? []
    return { pos, text }
  })

/** An entry that has a Chinese word as one of its senses, and how far that is from being its main one. */
interface Translation {
  id: number
  rank: number
  place: number
}

/** The Chinese words that an entry translates: the first senses of each part of speech, also without their 的 and what stands in brackets. */
function chineseTerms(lexeme: Lexeme): Map<string, number> {
  const terms = new Map<string, number>()
  for (const [part, { pos, text }] of meaningOf(lexeme).entries()) {
    for (const [i, sense] of text.split('；').slice(0, 3).entries()) {
      const bare = sense.replace(/（[^）]*）/g, '').replaceAll('……', '')
      for (const text of [sense, bare, /^(?:ad|det)/.test(pos) ? bare.replace(/[的地]$/, '') : '']) {
        const term = normalize(text)
        if (term && !terms.has(term)) terms.set(term, part + i)
      }
    }
  }
  return terms
}

/** The first lines of the dictionary: common, but rarely what somebody looks for. */
const FUNCTION_WORDS = 230
const RARE_PHRASE = 1500
/** Who writes “harry” in small letters means the name; who writes “may”, or “turkey”, which a book teaches, doesn't. */
const NAME = 7000

/** How common a word is. The dictionary has that order, except for function words: those come as often as our own sentences have them. */
function placesOf(dictionary: readonly DictionaryEntry[], tables: Tables) {
  const counts = new Map<string, number>()
  for (const { sentence_en } of tables.exam_sentences) {
    for (const [word] of keyOf(String(sentence_en)).matchAll(/[a-z']+/g)) counts.set(word, (counts.get(word) ?? 0) + 1)
  }
  const words = dictionary.map(({ word }) => keyOf(word))
  const first = words.slice(0, FUNCTION_WORDS).sort((a, b) => (counts.get(b) ?? 0) - (counts.get(a) ?? 0))
  const places = new Map([...first, ...words.slice(FUNCTION_WORDS)].map((word, place) => [word, place]))
  return (word: string) => places.get(word) ?? Math.round(dictionary.length / 4)
}

/**
 * Hits are sorted by how common they are. So whatever is commoner than the best translation, but a much worse one, is not named; nor is what
 * means it only in the last place, before words that mean just that: “sort” before “solve”.
 */
function bestTranslations(found: readonly Translation[]): Translation[] {
  const cost = ({ rank, place }: Translation) => (rank < FUNCTION_WORDS ? 600 : rank) * 4 ** place
  const best = found.reduce((best, other) => (cost(other) < cost(best) ? other : best))
  return found.filter(one => !found.some(other => other.rank > one.rank && (other === best ? 2 : 12) * cost(other) < cost(one)))
}

/** Other ways to write a headword. */
function spellingsOf(text: string): string[] {
  const plain = text.normalize('NFD').replace(/\p{M}/gu, '')
  const joined = [text.replace(/['.]/g, ''), text.replaceAll('-', ' '), text.replaceAll('-', '')]
  const owners = text.includes("one's") ? ['my', 'your', 'his', 'her', 'their'].map(owner => text.replaceAll("one's", owner)) : []
  return [plain, ...joined, ...owners, text.replace(STAND_IN, ''), text.replace(/^(?:the|an?) (?=.)/, '')]
    .map(normalize)
    .filter(form => form && form !== text)
}

/** Of so many words two typing errors are forgiven, of the others one: every key has to be brought to the device. */
const COMMON = 15_000

type Row = (string | number)[]

export async function packDatabase(tables: Tables, dictionary: readonly DictionaryEntry[], names: readonly DictionaryEntry[] = []) {
  const { words, phrases, spellings, forms } = lexicon(tables, dictionary)
  for (const entry of names) {
    const { word, us, meanings } = entry
    if (words.get(keyOf(word))?.display !== word)
      words.set(word, { display: word, key: word, lines: [], full: dictionaryText(meanings).split('\n'), us, uk: '', taught: false })
  }
  const placeOf = placesOf(dictionary, tables)
  /** A phrase is rarer than its words, except those that the books teach as a word: “living room”. */
  const rankOf = (text: string) => {
    const parts = text.split(' ')
    if (text !== text.toLowerCase()) return words.get(text.toLowerCase())?.taught ? placeOf(text.toLowerCase()) + 1 : NAME
    if (parts.length === 1) return placeOf(text)
    return words.has(text) ? Math.max(...parts.map(placeOf)) : RARE_PHRASE + 10 * parts.reduce((sum, word) => sum + placeOf(word), 0)
  }

  const inflected = new Set(forms.map(([form]) => form))
  const entries: Row[] = []
  const senses: Row[] = []
  const translations = new Map<string, Translation[]>()
  const ids = new Map<string, number>()
  const terms = new Map<string, [text: string, entry: number, kind: string]>()
  const term = (text: string, entry: number | undefined, kind = 'lexical_alias') => {
    if (entry && !terms.has(`${entry} ${text}`)) terms.set(`${entry} ${text}`, [text, entry, kind])
  }
  for (const [type, lexemes] of [['word', words] as const, ['phrase', phrases] as const]) {
    for (const [text, lexeme] of lexemes) {
      const id = ids.size + 1
      ids.set(`${type}:${text}`, id)
      const { key, display, us, uk } = lexeme
      const norm = normalize(display)
      const meaning = meaningOf(lexeme)
      const shown = meaning.map(({ pos, text }) => `${pos} ${text}`.trim()).join('；')
      const plain = normalize(meaning.map(({ text }) => text).join('；'))
      const rank = rankOf(text)
      entries.push([id, type, key, display, norm, shown, plain, us, uk, SOURCE, rank])
      senses.push(...meaning.map(({ pos, text }, i) => [id, i + 1, pos, text]))
      for (const [term, place] of chineseTerms(lexeme)) translations.set(term, [...(translations.get(term) ?? []), { id, rank, place }])
      // Nor is “miles” a Miles.
      const isMain = !lexeme.isForm && (text === text.toLowerCase() || !inflected.has(text.toLowerCase()))
      term(normalize(text), id, isMain ? 'headword' : undefined)
      // “take … into account” shows where its object stands, and is typed without.
      for (const other of [norm, ...spellingsOf(normalize(text))]) term(other, id)
    }
  }
  // “felt” finds “feel” first, and then the cloth.
  for (const [form, word] of forms) term(normalize(form), ids.get(`word:${word}`), words.get(form)?.isForm ? 'headword' : undefined)
  for (const [form, word] of spellings) term(normalize(form), ids.get(`word:${word}`))
  const looked = new Map([...phrases].filter(([, { taught, entry }]) => taught || entry))
  for (const [form, phrase] of phraseForms(looked, dictionary)) term(normalize(form), ids.get(`phrase:${phrase}`))

  const chinese = [...translations].flatMap(([term, found]) => bestTranslations(found).map(({ id }): Row => [term, id]))
  const numbered = [...terms.values()].sort(([a], [b]) => (a < b ? -1 : Number(a > b))).map((term, i): Row => [i + 1, ...term])
  const headwords = numbered.filter(([, , , kind]) => kind === 'headword').map(([id, text]) => [id, text] as [number, string])
  const deletes = headwords.flatMap(([id, text]) => {
    // Whoever writes two words as one leaves out a single sign.
    const keys = text.includes(' ') ? [text.replaceAll(' ', '')] : deleteVariants(text, text.length <= 4 || placeOf(text) > COMMON ? 1 : 2)
    return keys.map(key => [key, id])
  })
  const trigrams = headwords.flatMap(([id, text]) => (/ |.{22}/.test(text) ? trigramsOf(text).map(trigram => [trigram, id]) : []))
  const counts = { targets: ids.size, words: words.size, phrases: phrases.size }

  const { Database } = await initSqlJs()
  const database = new Database()
  database.exec(`pragma journal_mode = off; pragma temp_store = memory; ${PACK_SCHEMA}`)
  const fill = (table: string, rows: Row[]) => {
    const columns = rows[0]!.map((_, i) => `value ->> ${i}`)
    database.run(`insert into ${table} select ${columns.join()} from json_each(?) order by 1, 2`, [JSON.stringify(rows)])
  }
  fill('meta', Object.entries(counts))
  fill('entries', entries)
  fill('senses', senses)
  fill('english_terms', numbered)
  fill('chinese_terms', chinese)
  fill('english_deletes', deletes)
  fill('english_trigrams', trigrams)
  fill('self_tests', Object.entries(SELF_TESTS))
  database.exec('create index english_terms_by_text on english_terms (term_norm, entry_id, term_kind); analyze; vacuum')
  checkPackDatabase(database)
  check(database)
  return { bytes: database.export(), counts }
}

function check(database: Database) {
  const faults = Object.entries(SELF_TESTS).flatMap(([query, wanted]) => {
    const [first] = queryDatabase(database, query)
    return first?.target_key === wanted ? [] : [`content/dictionary.txt: “${query}” finds “${first?.target_key}”, not “${wanted}”`]
  })
  refuseFaults(faults)
}
