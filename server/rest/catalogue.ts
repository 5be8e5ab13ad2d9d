/*
 * Reads from Postgres's own system tables what the `public` schema offers: relations, the foreign
 * keys between them, and functions. Three statements run in one transaction, and their rows are
 * reshaped into a `Catalogue`. Relations are built before procedures, because a function that
 * returns a table's rows takes its columns from there. The result is a snapshot: after a change of
 * the schema it has to be read again.
 */
import type { Database } from '../database/database.ts'

export interface Relation {
  name: string
  /** Column names with their types, as Postgres writes them. */
  columns: Map<string, string>
  /**
   * Empty for views and for tables without a key. The names stand in the order of the table's
   * columns, not of the key.
   */
  primaryKey: string[]
}

export interface ForeignKey {
  name: string
  /**
   * The side that holds the reference. `fromColumns` and `toColumns` go in pairs: the first refers
   * to the first, the second to the second.
   */
  from: string
  fromColumns: string[]
  to: string
  toColumns: string[]
  /** At most one row refers to another. */
  unique: boolean
}

export interface Procedure {
  name: string
  /** Parameter names with their types. */
  parameters: Map<string, string>
  /** How many of the last parameters may be left out. */
  optional: number
  /**
   * Tells whether it is declared to return a set of rows or a single result.
   */
  returnsSet: boolean
  returnsNothing: boolean
  /** It only reads, as it says of itself: whatever it calls may not write either. */
  readOnly: boolean
  /** How many milliseconds it may take, where it says so itself. */
  limit: number | null
  /** The columns of its rows; null for a plain value. */
  columns: Map<string, string> | null
}

/** What requests may name. Nothing else of a request's names reaches a statement. */
export interface Catalogue {
  relations: Map<string, Relation>
  foreignKeys: ForeignKey[]
  procedures: Map<string, Procedure>
}

/**
 * Tables, views, materialized views and partitioned tables. Numbers above 0 leave out system
 * columns such as `ctid`; dropped columns keep their row in `pg_attribute` and have to be left out
 * by name. Columns come as `[name, type]` pairs, ready for a `Map`.
 */
const RELATIONS = `
  select c.relname as name,
    (select json_agg(json_build_array(a.attname, format_type(a.atttypid, a.atttypmod)) order by a.attnum)
      from pg_attribute a where a.attrelid = c.oid and a.attnum > 0 and not a.attisdropped) as columns,
    (select json_agg(a.attname order by a.attnum) from pg_index i join pg_attribute a on a.attrelid = c.oid and a.attnum = any(i.indkey)
      where i.indrelid = c.oid and i.indisprimary) as primary_key
  from pg_class c where c.relnamespace = 'public'::regnamespace and c.relkind in ('r', 'v', 'm', 'p')`

/**
 * `conkey` and `confkey` are parallel arrays, and `with ordinality` keeps their order, so the two
 * column lists still match. A reference is unique when a primary or unique constraint covers some
 * or all of its columns: with `(a, b)` as foreign key, `unique (a)` is enough. Unique indexes
 * without a constraint don't count.
 */
const FOREIGN_KEYS = `
  select k.conname as name, f.relname as from_name, t.relname as to_name,
    (select json_agg(a.attname order by o) from unnest(k.conkey) with ordinality u (n, o)
      join pg_attribute a on a.attrelid = k.conrelid and a.attnum = u.n) as from_columns,
    (select json_agg(a.attname order by o) from unnest(k.confkey) with ordinality u (n, o)
      join pg_attribute a on a.attrelid = k.confrelid and a.attnum = u.n) as to_columns,
    exists (select from pg_constraint u where u.conrelid = k.conrelid and u.contype in ('p', 'u') and u.conkey <@ k.conkey) as is_unique
  from pg_constraint k join pg_class f on f.oid = k.conrelid join pg_class t on t.oid = k.confrelid
  where k.contype = 'f' and f.relnamespace = 'public'::regnamespace and t.relnamespace = 'public'::regnamespace`

/**
 * Stable and immutable functions count as reading only. Postgres leaves `proallargtypes` and
 * `proargmodes` null when all parameters are plain inputs, hence the fallbacks to `proargtypes`
 * and `'i'`. A setting of `statement_timeout=8s` becomes 8000. Aggregates, window functions,
 * procedures and trigger functions are left out.
 */
const PROCEDURES = `
  select p.proname as name, p.pronargdefaults as optional, p.proretset as returns_set, p.prorettype = 'void'::regtype as returns_nothing,
    p.provolatile <> 'v' as read_only, c.relname as row_of,
    (select extract(epoch from substring(setting from 'statement_timeout=(.*)')::interval)::int * 1000
      from unnest(p.proconfig) setting where setting like 'statement_timeout=%') as most,
    (select coalesce(json_agg(json_build_array(p.proargnames[i], format_type(t, null), coalesce(p.proargmodes[i], 'i')) order by i), '[]')
      from unnest(coalesce(p.proallargtypes, p.proargtypes::oid[])) with ordinality u (t, i)) as parameters
  from pg_proc p join pg_type r on r.oid = p.prorettype
    left join pg_class c on c.oid = r.typrelid and c.relnamespace = 'public'::regnamespace
  where p.pronamespace = 'public'::regnamespace and p.prokind = 'f' and p.prorettype <> 'trigger'::regtype`

type Pair = [name: string, type: string]

export async function readCatalogue(db: Database): Promise<Catalogue> {
  // The rows come in the order of the statements, and the cast relies on it: change both together.
  const [relationRows, keyRows, procedureRows] = (await db.transaction([
    { text: RELATIONS },
    { text: FOREIGN_KEYS },
    { text: PROCEDURES },
  ])) as unknown as [
    { name: string; columns: Pair[]; primary_key: string[] | null }[],
    { name: string; from_name: string; to_name: string; from_columns: string[]; to_columns: string[]; is_unique: boolean }[],
    {
      name: string
      optional: number
      returns_set: boolean
      returns_nothing: boolean
      read_only: boolean
      most: number | null
      row_of: string | null
      parameters: [name: string | null, type: string, mode: string][]
    }[],
  ]

  const relations = new Map(
    relationRows.map(({ name, columns, primary_key }) => [name, { name, columns: new Map(columns), primaryKey: primary_key ?? [] }]),
  )
  const procedures = new Map<string, Procedure>()
  for (const row of procedureRows) {
    // An `inout` parameter has mode `b` and belongs to both lists. For `f(a int, inout b int, out
    // c int)`, `given` holds `a` and `b`, and `out` holds `b` and `c`. Columns of `returns table
    // (…)` have mode `t` and land in `out`.
    const given = row.parameters.filter(([, , mode]) => mode === 'i' || mode === 'b')
    const out = row.parameters.filter(([, , mode]) => mode !== 'i')
    const pairs = (list: typeof given) => new Map(list.map(([name, type]) => [name ?? '', type]))
    // Output parameters decide the columns where there are any. Otherwise they are those of the
    // returned relation, so `returns setof notes` has the columns of `notes`; a plain value such
    // as `integer` has null.
    procedures.set(row.name, {
      name: row.name,
      parameters: pairs(given),
      optional: row.optional,
      returnsSet: row.returns_set,
      returnsNothing: row.returns_nothing,
      readOnly: row.read_only,
      limit: row.most,
      columns: out.length ? pairs(out) : row.row_of ? (relations.get(row.row_of)?.columns ?? null) : null,
    })
  }
  const foreignKeys = keyRows.map(row => ({
    name: row.name,
    from: row.from_name,
    fromColumns: row.from_columns,
    to: row.to_name,
    toColumns: row.to_columns,
    unique: row.is_unique,
  }))
  return { relations, foreignKeys, procedures }
}
