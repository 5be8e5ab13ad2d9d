import { authErrorText, errorStatus } from './errors.ts'

/** The backend lacks one of the columns or tables: the text names it and shows that this is why the request failed. */
export function isMissing(error: unknown, names: readonly string[]) {
  const text = authErrorText(error)
  const schemaFailure = /schema cache|does not exist|could not find/.test(text) || errorStatus(error) === 404
  return schemaFailure && names.some(name => new RegExp(`\\b${name}\\b`).test(text))
}

/**
 * Sends a request with all columns, and again without those that an older backend turns out to lack. `later` lists the columns that
 * were added together; every other failure is passed on.
 */
export async function withKnownColumns<T>(
  columns: readonly string[],
  later: readonly (readonly string[])[],
  send: (columns: readonly string[]) => Promise<T>,
): Promise<T> {
  try {
    return await send(columns)
  } catch (error) {
    const missing = later.find(group => isMissing(error, group))
    if (!missing) throw error
    const rest = later.filter(group => group !== missing)
    return withKnownColumns(
      columns.filter(column => !missing.includes(column)),
      rest,
      send,
    )
  }
}
