/** A deep copy of plain data, as JSON would carry it: members without a value are left out, dates become texts. */
export function clone<Value>(value: Value): Value {
  return copyOf(value) as Value
}

function copyOf(value: unknown): unknown {
  if (typeof value === 'number') return Number.isFinite(value) ? value : null
  if (typeof value !== 'object' || value === null) return value
  if (Array.isArray(value)) return value.map(copyOf)
  if (value instanceof Date) return value.toJSON()
  const copy: Record<string, unknown> = {}
  for (const name of Object.keys(value)) {
    const member = (value as Record<string, unknown>)[name]
    if (member !== undefined) copy[name] = copyOf(member)
  }
  return copy
}

/** Whether two plain data say the same, whatever the order of their fields. */
export function sameData(a: unknown, b: unknown): boolean {
  if (a === b) return true
  if (typeof a !== 'object' || typeof b !== 'object' || a === null || b === null || Array.isArray(a) !== Array.isArray(b)) return false
  const [one, other] = [a, b] as Record<string, unknown>[]
  const names = Object.keys(one).filter(name => one[name] !== undefined)
  return (
    names.length === Object.keys(other).filter(name => other[name] !== undefined).length &&
    names.every(name => sameData(one[name], other[name]))
  )
}
