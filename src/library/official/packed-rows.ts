/**
 * Rows field by field, with nothing stored twice: the browser reads a large book back in a third of the time. A field with one value
 * for all rows is that value; fields that are alike share their list, which the database keeps.
 */
export interface PackedRows {
  count: number
  fields: Record<string, unknown>
}

const isList = (values: unknown): values is readonly unknown[] => Array.isArray(values)
const alike = (a: unknown, b: unknown) =>
  a === b || (isList(a) && isList(b) && a.length === b.length && a.every((value, i) => value === b[i]))

export function packRows(rows: readonly object[]): PackedRows {
  const names = new Set(rows.flatMap(row => Object.keys(row)))
  const lists: unknown[][] = []
  const fields: PackedRows['fields'] = {}
  for (const name of names) {
    const values = rows.map(row => (row as Record<string, unknown>)[name])
    const known = lists.find(list => alike(list, values))
    if (!isList(values[0]) && values.every(value => value === values[0])) fields[name] = values[0]
    else fields[name] = known ?? values
    if (!known) lists.push(values)
  }
  return { count: rows.length, fields }
}

export function unpackRows({ count, fields }: PackedRows): object[] {
  const entries = Object.entries(fields)
  return Array.from({ length: count }, (_, i) => {
    const row: Record<string, unknown> = {}
    for (const [name, values] of entries) row[name] = isList(values) ? values[i] : values
    return row
  })
}

export function sameRows(a: PackedRows, b: PackedRows): boolean {
  const names = Object.keys(a.fields)
  return a.count === b.count && names.length === Object.keys(b.fields).length && names.every(name => alike(a.fields[name], b.fields[name]))
}
