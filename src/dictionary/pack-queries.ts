import type { Database, SqlValue } from 'sql.js'
import type { DictionarySearchResult } from './hits.ts'
import { APPLICATION_ID, normalize, SCHEMA_VERSION } from './pack-format.ts'

// What the pack's database is asked. Scores are better the lower they are.

interface Row {
  entry_id: number
  content_type: 'word' | 'phrase'
  target_key: string
  display_text: string
  normalized_text: string
  meaning_zh: string
  ipa_us: string
  ipa_uk: string
  source_label: string
  popularity_rank: number
  match_score: number
}
const COLUMNS = `e.entry_id, e.content_type, e.target_key, e.display_text, e.normalized_text, e.meaning_zh, e.ipa_us, e.ipa_uk,
  e.source_label, e.popularity_rank`
const ORDER = 'match_score, e.popularity_rank, length(e.display_text), e.normalized_text, e.target_key'

const MAX_QUERY = 80
const MAX_HITS = 30
const MAX_CANDIDATES = 160
/** Terms that share pieces with the query: so many are looked at to find the commonest. */
const MAX_LOOK_ALIKES = 2000
const MAX_VARIANTS = 700

function rowsOf<T = Row>(database: Database, sql: string, values: SqlValue[]): T[] {
  const statement = database.prepare(sql)
  try {
    statement.bind(values)
    const rows: T[] = []
    while (statement.step()) rows.push(statement.getAsObject() as T)
    return rows
  } finally {
    statement.free()
  }
}

/** How a pack begins. Keys of typing errors take half the room without a rowid. */
export const PACK_SCHEMA = `pragma application_id = ${APPLICATION_ID}; pragma user_version = ${SCHEMA_VERSION};
  create table meta (key text primary key, value text) without rowid;
  create table entries (entry_id integer primary key, content_type text, target_key text, display_text text, normalized_text text,
    meaning_zh text, meaning_norm text, ipa_us text, ipa_uk text, source_label text, popularity_rank integer);
  create table senses (entry_id integer references entries, position integer, part_of_speech text, meaning_zh text,
    primary key (entry_id, position)) without rowid;
  create table english_terms (term_id integer primary key, term_norm text, entry_id integer references entries, term_kind text);
  create table chinese_terms (normalized_term text, entry_id integer references entries, primary key (normalized_term, entry_id)) without rowid;
  create table english_deletes (delete_key text, term_id integer, primary key (delete_key, term_id)) without rowid;
  create table english_trigrams (trigram text, term_id integer, primary key (trigram, term_id)) without rowid;
  create table self_tests (query text primary key, target_key text) without rowid`

const TABLES = 'chinese_terms,english_deletes,english_terms,english_trigrams,entries,meta,self_tests,senses'

/** Fails unless the database is whole and has the form that the searches read. */
export function checkPackDatabase(database: Database) {
  const first = (sql: string) => database.exec(sql)[0]?.values ?? []
  const tables = first(`select name from sqlite_schema where type = 'table' and name in ('${TABLES.replaceAll(',', "','")}') order by name`)
  const sound =
    first('pragma application_id')[0]?.[0] === APPLICATION_ID &&
    first('pragma user_version')[0]?.[0] === SCHEMA_VERSION &&
    String(first('pragma quick_check')) === 'ok' &&
    first('pragma foreign_key_check').length === 0 &&
    String(tables) === TABLES
  if (!sound) throw new Error('本地搜索数据库版本不兼容')
}

/** Where a phrase has words of one's own: “so...that”, 把…考虑在内. */
const GAP = / ?\.{2,} ?/g
/** What stands for such words in textbooks and dictionaries. */
export const STAND_IN = /\s*\b(?:sb|sth|somebody|something|doing|oneself)\b\.?(?:'s)?/g

/** The entries that fit an English or a Chinese text, the best first; English also with typing errors. */
export function queryDatabase(database: Database, text: string, limit = 20): DictionarySearchResult[] {
  const typed = normalize(text).slice(0, MAX_QUERY)
  const chinese = /[\u3400-\u9fff\uf900-\ufaff]/.test(typed)
  const query = typed.replace(GAP, chinese ? '......' : ' ... ').trim()
  if (!query) return []
  const most = Math.min(MAX_HITS, Math.max(1, Math.trunc(limit) || 20))
  const found = chinese ? chineseRows(database, query, most) : englishRows(database, query, most)
  if (!found.length && !chinese) {
    // “Dr.”, “U.S.A.” and “not...at all” stand there without their dots, “look forward to doing sth” ends with “to”.
    const plain = normalize(query.replace(STAND_IN, '').replaceAll('.', ''))
    if (plain && plain !== query) found.push(...englishRows(database, plain, most))
  }
  // Whatever is nearly the query stands behind whatever begins with it.
  if (!chinese && found.length < most) found.push(...fuzzyRows(database, query))

  const best = new Map<number, Row>()
  for (const row of found) {
    const known = best.get(row.entry_id)
    if (!known || row.match_score < known.match_score) best.set(row.entry_id, row)
  }
  // “US” is another word than “us”, and the best match for those who write it so; and so is “leave” for “left”, whatever a book has of it.
  for (const row of best.values()) {
    const isName = row.target_key !== row.target_key.toLowerCase() && row.target_key === text.trim()
    if (isName || (row.match_score === 0 && row.normalized_text !== query)) row.match_score = -1
  }
  return [...best.values()].sort(compareRows).slice(0, most).map(hitOf)
}

const compareBinary = (left: string, right: string) => (left < right ? -1 : Number(left > right))

const compareRows = (left: Row, right: Row) =>
  left.match_score - right.match_score ||
  left.popularity_rank - right.popularity_rank ||
  left.display_text.length - right.display_text.length ||
  compareBinary(left.normalized_text, right.normalized_text) ||
  compareBinary(left.target_key, right.target_key)

function hitOf({ entry_id: _, normalized_text: __, popularity_rank: ___, ...row }: Row): DictionarySearchResult {
  return { result_key: `pack:${row.content_type}:${row.target_key}`, word_id: null, phrase_id: null, ...row, search_pack: true }
}

const chineseRows = (database: Database, query: string, limit: number) =>
  rowsOf(
    database,
    `select ${COLUMNS}, min(score) as match_score from (
        select entry_id, (content_type <> 'word') + case when meaning_norm = ?1 then 30 when instr(meaning_norm, ?1) = 1 then 32 else 40 end as score
        from entries where instr(meaning_norm, ?1) > 0
        union all select entry_id, 20 from chinese_terms where normalized_term = ?1
      ) join entries e using (entry_id) group by entry_id order by ${ORDER} limit ?2`,
    [query, limit],
  )

const englishRows = (database: Database, query: string, limit: number) =>
  // What begins with the query lies between it and the query with the last character there is.
  rowsOf(
    database,
    `select ${COLUMNS}, min((e.content_type <> 'word') + (term_kind = 'lexical_alias') * 2 + (term_norm <> ?1) * 10) as match_score
      from english_terms join entries e using (entry_id) where term_norm >= ?1 and term_norm < ?1 || char(1114111)
      group by entry_id order by ${ORDER} limit ?2`,
    [query, limit],
  )

// Typing errors

type Candidate = Row & { matched_term: string }

const PREPOSITION = /^(?:at|by|for|from|in|of|on|to|with)$/

/** At least half of each word is right, or another preposition: “on the run” is another phrase than “on the bus”, “by purpose” means “on purpose”. */
function isWordByWord(query: string, term: string): boolean {
  const [typed, meant] = [query.split(' '), term.split(' ')]
  if (typed.length !== meant.length) return true
  return typed.every(
    (word, i) =>
      damerauLevenshtein(word, meant[i]) <= Math.max(word.length, meant[i].length) / 2 ||
      (PREPOSITION.test(word) && PREPOSITION.test(meant[i])),
  )
}

function fuzzyRows(database: Database, query: string): Row[] {
  if (query.length < 3) return []
  const single = !query.includes(' ')
  const short = query.length <= 4
  const candidates = single && query.length <= 24 ? byDeletes(database, query, short ? 1 : 2) : byTrigrams(database, query)
  const allowed = !single ? Math.min(3, Math.ceil(query.length / 3) - 1) : query.length >= 13 ? 3 : short ? 1 : 2
  return candidates.flatMap(({ matched_term: term, ...row }) => {
    const distance = damerauLevenshtein(query, term, allowed)
    return distance <= allowed && isWordByWord(query, term) ? [{ ...row, match_score: 70 + 10 * distance }] : []
  })
}

const marks = (values: readonly unknown[]) => values.map(() => '?').join()

/** Two texts that differ by a few signs are the same without those. */
function byDeletes(database: Database, query: string, depth: number) {
  const variants = deleteVariants(query, depth).slice(0, MAX_VARIANTS)
  return rowsOf<Candidate>(
    database,
    `select ${COLUMNS}, term_norm as matched_term
      from english_deletes join english_terms using (term_id) join entries e using (entry_id)
      where delete_key in (${marks(variants)}) and term_kind = 'headword' group by entry_id, term_id
      order by e.popularity_rank, entry_id, term_id limit ${MAX_CANDIDATES}`,
    variants,
  )
}

function byTrigrams(database: Database, query: string) {
  const trigrams = trigramsOf(query)
  return rowsOf<Candidate>(
    database,
    `select ${COLUMNS}, term_norm as matched_term, overlap from (
        select term_id, count(*) as overlap from english_trigrams where trigram in (${marks(trigrams)}) group by term_id
        order by overlap desc limit ${MAX_LOOK_ALIKES}
      ) join english_terms using (term_id) join entries e using (entry_id)
      order by overlap desc, e.popularity_rank, entry_id limit ${MAX_CANDIDATES}`,
    trigrams,
  )
}

/** The text and what is left of it without up to `depth` of its signs, the longest first. */
export function deleteVariants(text: string, depth: number): string[] {
  const found = new Set([text])
  let last = [text]
  for (let distance = 1; distance <= depth; distance += 1) {
    const next: string[] = []
    for (const variant of last) {
      for (let i = 0; i < variant.length; i += 1) {
        const shorter = variant.slice(0, i) + variant.slice(i + 1)
        if (!shorter || found.has(shorter)) continue
        found.add(shorter)
        next.push(shorter)
      }
    }
    last = next
  }
  return [...found]
}

/** Each piece of three signs, once; `^` and `$` stand for the ends. */
export function trigramsOf(text: string): string[] {
  const marked = `^${text}$`
  return [...new Set(Array.from({ length: text.length }, (_, i) => marked.slice(i, i + 3)))]
}

/** How many signs were added, left out, changed or swapped with their neighbour; more than `maximum` is `maximum` + 1. */
export function damerauLevenshtein(left: string, right: string, maximum = 3): number {
  if (left === right) return 0
  if (Math.abs(left.length - right.length) > maximum) return maximum + 1
  let before: number[] = []
  let previous = Array.from({ length: right.length + 1 }, (_, i) => i)
  for (let i = 1; i <= left.length; i += 1) {
    const row = [i]
    for (let j = 1; j <= right.length; j += 1) {
      const same = left[i - 1] === right[j - 1]
      let cost = Math.min(previous[j] + 1, row[j - 1] + 1, previous[j - 1] + Number(!same))
      if (i > 1 && j > 1 && left[i - 1] === right[j - 2] && left[i - 2] === right[j - 1]) cost = Math.min(cost, before[j - 2] + 1)
      row.push(cost)
    }
    if (Math.min(...row) > maximum) return maximum + 1
    ;[before, previous] = [previous, row]
  }
  return previous[right.length]
}
