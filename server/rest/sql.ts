import { Refusal } from '../http.ts'
import type { Catalogue, ForeignKey } from './catalogue.ts'
import { type Condition, type Embed, type Group, parseValues, type Query } from './query.ts'

/** Where rows come from: a relation, a procedure's answer or the rows just written. */
export interface Source {
  /** How errors call it; also the table whose foreign keys embeds follow. */
  name: string
  /** Its place in a statement. */
  text: string
  columns: ReadonlyMap<string, string>
  /** What it is embedded in. */
  within?: string[]
}

const COMPARISONS: Record<string, string> = {
  eq: '=',
  neq: '<>',
  gt: '>',
  gte: '>=',
  lt: '<',
  lte: '<=',
  cs: '@>',
  cd: '<@',
  ov: '&&',
  sl: '<<',
  sr: '>>',
  nxr: '&<',
  nxl: '&>',
  adj: '-|-',
}
/**
 * Without regular expressions: a short one can take all memory and any time. Without full-text search as well: no column has an index for it,
 * so that a few conditions read all content for minutes.
 */
const PATTERNS: Record<string, string> = { like: 'like', ilike: 'ilike' }
const STATES: Record<string, string> = { null: 'null', not_null: 'not null', true: 'true', false: 'false', unknown: 'unknown' }

/** No honest request has as many. Beyond that one alone could hold up everybody else for long. */
const MAX_EMBEDS = 4
const MAX_CONDITIONS = 60
const MAX_LISTED = 1000

/** A name of the catalogue, or an answer's name, in a statement. */
export const quote = (name: string) => `"${name.replaceAll('"', '""')}"`

/** Makes one statement: names come from the catalogue, values are bound. */
export class StatementBuilder {
  readonly values: string[] = []
  readonly catalogue: Catalogue
  /** No list in an answer is longer, embedded ones included. */
  readonly maxRows: number
  #aliases = 0
  #conditions = 0

  constructor(catalogue: Catalogue, maxRows: number) {
    this.catalogue = catalogue
    this.maxRows = maxRows
  }

  /** Binds a value and gives its place. */
  bind(value: string, type?: string): string {
    this.values.push(value)
    return `$${this.values.length}::text${type && type !== 'text' ? `::${type}` : ''}`
  }

  /** The rows that the query asks of the source, each with the names of the answer. */
  select(source: Source, query: Query, alias = 't'): string {
    const fields = query.columns.map(({ name, column }) =>
      column === '*' ? `${alias}.*` : `${this.column(source, column, alias)} as ${quote(name)}`,
    )
    const joins: string[] = []
    for (const embed of query.embeds) {
      const { join, field } = this.#embed(source, alias, embed)
      joins.push(join)
      fields.push(`${field} as ${quote(embed.name)}`)
    }
    return [
      `select ${fields.join(', ')} from ${source.text} ${alias}`,
      ...joins,
      this.where(source, query.filters, alias),
      this.#order(source, query, alias),
      query.limit === null ? '' : `limit ${query.limit}`,
      query.offset ? `offset ${query.offset}` : '',
    ]
      .filter(Boolean)
      .join(' ')
  }

  /** How many rows there are without limit and offset. */
  count(source: Source, query: Query): string {
    const all = { ...query, order: [], limit: null, offset: 0 }
    return `select count(*) from (${this.select(source, all)}) counted`
  }

  where(source: Source, filters: (Condition | Group)[], alias: string): string {
    if (filters.length === 0) return ''
    return `where ${filters.map(filter => this.#filter(source, filter, alias)).join(' and ')}`
  }

  column(source: Source, name: string, alias: string): string {
    if (!source.columns.has(name)) {
      const message = `column ${source.name}.${name} does not exist`
      throw new Refusal(400, { code: '42703', message, details: null, hint: null })
    }
    return `${alias}.${quote(name)}`
  }

  #order(source: Source, { order }: Query, alias: string): string {
    if (order.length === 0) return ''
    const parts = order.map(({ column, descending, nulls }) =>
      [this.column(source, column, alias), descending ? 'desc' : '', nulls ? `nulls ${nulls}` : ''].filter(Boolean).join(' '),
    )
    return `order by ${parts.join(', ')}`
  }

  #filter(source: Source, filter: Condition | Group, alias: string): string {
    const negate = (text: string) => (filter.negated ? `not (${text})` : `(${text})`)
    if ('joined' in filter) {
      return negate(filter.parts.map(part => this.#filter(source, part, alias)).join(` ${filter.joined} `))
    }
    const { operator, value } = filter
    const list = operator === 'in' ? parseValues(value) : []
    if (++this.#conditions > MAX_CONDITIONS || list.length > MAX_LISTED) {
      throw new Refusal(400, { code: 'PGRST100', message: 'The request has too many conditions', details: null, hint: null })
    }
    const column = this.column(source, filter.column, alias)
    const type = source.columns.get(filter.column)!
    if (Object.hasOwn(COMPARISONS, operator)) return negate(`${column} ${COMPARISONS[operator]} ${this.bind(value, type)}`)
    if (operator === 'isdistinct') return negate(`${column} is distinct from ${this.bind(value, type)}`)
    if (operator === 'in') return negate(`${column} = any(${this.bind(arrayText(list), `${type}[]`)})`)
    if (operator === 'is' && Object.hasOwn(STATES, value.toLowerCase())) return negate(`${column} is ${STATES[value.toLowerCase()]}`)
    if (Object.hasOwn(PATTERNS, operator)) {
      // Of numbers and documents there is no pattern; each would be written out to be compared.
      if (!/^(?:text|character varying|citext|name|bpchar)/.test(type)) {
        throw new Refusal(404, { code: '42883', message: `operator does not exist: ${type} ~~ unknown`, details: null, hint: null })
      }
      // In addresses a star is the easier wildcard.
      return negate(`${column}::text ${PATTERNS[operator]} ${this.bind(value.replaceAll('*', '%'))}`)
    }
    throw new Refusal(400, { code: 'PGRST100', message: `"failed to parse filter (${operator}.${value})"`, details: null, hint: null })
  }

  #embed(source: Source, alias: string, embed: Embed): { join: string; field: string } {
    const { key, forward } = this.#relationship(source, embed)
    const other = this.catalogue.relations.get(forward ? key.to : key.from)!
    const within = [...(source.within ?? []), source.name]
    const n = ++this.#aliases
    // From a book to its words, back to the book and to its words again: each turn has thousands of times as many rows.
    if (within.includes(other.name) || n > MAX_EMBEDS) {
      const message = `'${other.name}' cannot be embedded in itself or beside ${MAX_EMBEDS} others`
      throw new Refusal(400, { code: 'PGRST200', message, details: null, hint: null })
    }
    const [ours, theirs] = forward ? [key.fromColumns, key.toColumns] : [key.toColumns, key.fromColumns]
    const on = ours.map((column, i) => `r${n}.${quote(theirs[i]!)} = ${alias}.${quote(column)}`).join(' and ')
    const related = {
      name: other.name,
      text: `(select * from public.${quote(other.name)} r${n} where ${on})`,
      columns: other.columns,
      within,
    }
    const query = { ...embed.query, limit: Math.min(embed.query.limit ?? this.maxRows, this.maxRows) }
    const rows = `lateral (select json_agg(x) as found from (${this.select(related, query, `t${n}`)}) x) e${n}`
    return {
      join: embed.inner ? `join ${rows} on e${n}.found is not null` : `left join ${rows} on true`,
      field: forward || key.unique ? `e${n}.found -> 0` : `coalesce(e${n}.found, '[]')`,
    }
  }

  /** The one foreign key between the source and what is embedded; `forward` when it stands in the source. */
  #relationship(source: Source, { relation, hint }: Embed): { key: ForeignKey; forward: boolean } {
    const found = this.catalogue.foreignKeys.flatMap(key => {
      const fits = (other: string) =>
        (other === relation || key.name === relation) &&
        (!hint || hint === key.name || hint === other || (key.fromColumns.length === 1 && key.fromColumns[0] === hint))
      if (key.from === source.name && fits(key.to)) return [{ key, forward: true }]
      return key.to === source.name && fits(key.from) ? [{ key, forward: false }] : []
    })
    if (found.length === 1) return found[0]!
    const between = `'${source.name}' and '${relation}'`
    throw found.length === 0
      ? new Refusal(400, {
          code: 'PGRST200',
          message: `Could not find a relationship between ${between} in the schema cache`,
          details: null,
          hint: null,
        })
      : new Refusal(300, {
          code: 'PGRST201',
          message: `Could not embed because more than one relationship was found for ${between}`,
          details: found.map(({ key }) => key.name),
          hint: null,
        })
  }
}

/** A list as Postgres writes arrays. */
const arrayText = (values: string[]) => `{${values.map(value => `"${value.replace(/[\\"]/g, '\\$&')}"`).join(',')}}`
