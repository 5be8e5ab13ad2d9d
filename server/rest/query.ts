/*
 * Reads the query string of a request, in PostgREST's syntax, into a tree of `Query` objects.
 * `select` gives the tree its shape, with one nested query for each embedded relation; the other
 * parameters are then hung on the query that their dotted path leads to. Only the form is checked
 * here: whether a column, relation or operator exists is for the user of the tree to find out.
 * Malformed text ends in a `Refusal` with status 400.
 */
import { Refusal } from '../http.ts'

/** A filter of a request: `column=not.eq.value`. */
export interface Condition {
  column: string
  negated: boolean
  /**
   * Any word in lower-case letters passes the parser.
   */
  operator: string
  /**
   * For `in` this is still the whole list with its brackets, which `parseValues` takes apart.
   */
  value: string
}

/** `or=(a.eq.1,and(b.gt.2,c.is.null))` */
export interface Group {
  joined: 'and' | 'or'
  negated: boolean
  parts: (Condition | Group)[]
}

export interface Order {
  column: string
  descending: boolean
  /**
   * Null when the request doesn't say.
   */
  nulls: 'first' | 'last' | null
}

/** `alias:relation!hint!inner(columns)` */
export interface Embed {
  /**
   * What a request calls it: `author:profiles!inner(id)` has the name `author` and the relation
   * `profiles`. Without an alias both are the same.
   */
  name: string
  relation: string
  hint: string | null
  inner: boolean
  query: Query
}

/** What a request asks of one relation. */
export interface Query {
  /** Names in the answer with their columns; `*` stands for all. */
  columns: { name: string; column: string }[]
  embeds: Embed[]
  filters: (Condition | Group)[]
  order: Order[]
  limit: number | null
  offset: number
}

const malformed = (what: string, text: string) =>
  new Refusal(400, { code: 'PGRST100', message: `"failed to parse ${what} (${text})"`, details: null, hint: null })

/** Reads the query of an address. Names that `skip` holds are not filters: a procedure's parameters. */
export function parseQuery(parameters: URLSearchParams, skip: ReadonlySet<string> = new Set()): Query {
  // Read first, wherever it stands in the address, because the paths below look for its embeds.
  const root = parseSelect(parameters.get('select') || '*')
  for (const [key, value] of parameters) {
    if (key === 'select' || key === 'on_conflict' || skip.has(key)) continue
    // `comments.order` leads to the embed `comments` and sets its `order`. In `comments.not.or`
    // the `not` is taken off the path as well, or it would be looked up as an embed.
    const path = key.split('.')
    let last = path.pop()!
    let negated = false
    if (path.at(-1) === 'not' && (last === 'and' || last === 'or')) negated = Boolean(path.pop())
    const query = path.reduce((at, name) => {
      const embed = at.embeds.find(candidate => candidate.name === name || candidate.relation === name)
      if (!embed)
        throw new Refusal(400, {
          code: 'PGRST108',
          message: `'${name}' is not an embedded resource in this request`,
          details: null,
          hint: null,
        })
      return embed.query
    }, root)
    last = last.trim()
    // A repeated `order`, `limit` or `offset` replaces the one before, while filters add up:
    // `age=gte.3&age=lt.9` keeps both.
    if (last === 'order') query.order = parseOrder(value)
    else if (last === 'limit') query.limit = parseCount(value)
    else if (last === 'offset') query.offset = parseCount(value)
    else if (last === 'and' || last === 'or') query.filters.push({ joined: last, negated, parts: parseParts(value) })
    else query.filters.push(parseCondition(last, value))
  }
  return root
}

function parseCount(text: string): number {
  // Refuses signs, fractions and empty text. Nine digits stay below the limit of a 32-bit integer.
  if (!/^\d{1,9}$/.test(text)) throw malformed('limit or offset', text)
  return Number(text)
}

function parseOrder(text: string): Order[] {
  return splitList(text).map(part => {
    const [column = '', ...words] = part.split('.')
    const order: Order = { column, descending: false, nulls: null }
    for (const word of words) {
      if (word === 'desc') order.descending = true
      else if (word === 'nullsfirst') order.nulls = 'first'
      else if (word === 'nullslast') order.nulls = 'last'
      else if (word !== 'asc') throw malformed('order', text)
    }
    return order
  })
}

function parseSelect(text: string, depth = 0): Query {
  // Bounds the recursion: at most eight embeds inside one another.
  if (depth > 8) throw malformed('select parameter', text)
  const query: Query = { columns: [], embeds: [], filters: [], order: [], limit: null, offset: 0 }
  for (const part of splitList(text)) {
    // `author:profiles!fk!inner(id,name)` gives the alias `author`, the name `profiles`, the hints
    // `!fk!inner` and, inside, `id,name`. Without brackets `inside` is undefined and the part is a
    // column.
    const [, alias, name, hints = '', inside] = /^(?:([^:!()]+):)?([^:!()]+)((?:![^!()]+)*)(?:\((.*)\))?$/s.exec(part) ?? []
    // What a column is called in the answer also stands in the statement: a plain word, nothing else.
    if (!name || (alias && !/^\w{1,63}$/.test(alias))) throw malformed('select parameter', text)
    if (inside === undefined) {
      if (hints) throw malformed('select parameter', text)
      query.columns.push({ name: alias ?? name, column: name })
      continue
    }
    // The first word other than `inner` and `left` is the hint. `left` needs no field of its own:
    // it is what `inner: false` means.
    const words = hints.split('!').slice(1)
    query.embeds.push({
      name: alias ?? name,
      relation: name,
      hint: words.find(word => word !== 'inner' && word !== 'left') ?? null,
      inner: words.includes('inner'),
      query: parseSelect(inside, depth + 1),
    })
  }
  return query
}

function parseCondition(column: string, text: string): Condition {
  // The operator ends at the first dot after it, so `eq.1.5` keeps the value `1.5`. The `s` flag
  // lets values contain line breaks, and `eq.` has an empty value.
  const [, not, operator, value] = /^(not\.)?([a-z]+)\.(.*)$/s.exec(text) ?? []
  if (!column || !operator) throw malformed('filter', text)
  return { column, negated: Boolean(not), operator, value: value! }
}

/** The parts of a group: conditions with their column in front, and further groups. */
function parseParts(text: string, depth = 0): (Condition | Group)[] {
  if (!/^\(.*\)$/s.test(text) || depth > 8) throw malformed('logic tree', text)
  return splitList(text.slice(1, -1)).map(part => {
    // Groups are tried first. Anything else is split at its first dot: `age.not.gte.18` becomes
    // the column `age` and the condition `not.gte.18`.
    const [, not, joined, inside] = /^(not\.)?(and|or)(\(.*\))$/s.exec(part) ?? []
    if (inside) return { joined: joined as 'and' | 'or', negated: Boolean(not), parts: parseParts(inside, depth + 1) }
    const [, column = '', condition = ''] = /^([^.]+)\.(.*)$/s.exec(part) ?? []
    const { value, ...parsed } = parseCondition(column, condition)
    // Inside a group, a value with a comma or bracket has to be quoted, and the quotes are taken
    // off here. A list for `in` keeps them, since `parseValues` must split it before unquoting.
    return { ...parsed, value: parsed.operator === 'in' ? value : unquoted(value) }
  })
}

/** The values of `in.(a,"b,c")`. */
export function parseValues(text: string): string[] {
  if (!/^\(.*\)$/s.test(text)) throw malformed('filter', text)
  // Without this case `()` would give one empty string, because `splitList` returns at least one
  // part.
  return text === '()' ? [] : splitList(text.slice(1, -1)).map(unquoted)
}

/**
 * Also resolves the escapes that `splitList` leaves in place: `"a\"b"` becomes `a"b`.
 */
const unquoted = (text: string) => (/^".*"$/s.test(text) ? text.slice(1, -1).replace(/\\(.)/gs, '$1') : text)

/** Splits at commas outside of quotes and brackets. */
function splitList(text: string): string[] {
  const parts: string[] = []
  let part = ''
  let depth = 0
  let quoted = false
  for (let i = 0; i < text.length; i++) {
    const sign = text[i]!
    // Takes the escaped character along, so that `\"` doesn't end the quoted text.
    if (quoted && sign === '\\') part += sign + (text[++i] ?? '')
    else if (sign === ',' && depth === 0 && !quoted) {
      parts.push(part.trim())
      part = ''
    } else {
      // Brackets inside quotes don't count: `a,b(c,d),"e)"` has three parts.
      if (sign === '"') quoted = !quoted
      else if (!quoted && sign === '(') depth += 1
      else if (!quoted && sign === ')') depth -= 1
      part += sign
    }
  }
  // An unclosed bracket or quote is refused; otherwise the rest of the text would pass as one
  // part.
  if (depth !== 0 || quoted) throw malformed('list', text)
  return [...parts, part.trim()]
}
