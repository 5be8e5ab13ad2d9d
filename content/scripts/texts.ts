import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'

/** `content/` */
const folder = fileURLToPath(new URL('../', import.meta.url))

/** A file of `content/`. Some editors on Windows mark its beginning, and end its lines in their own way. */
export const readText = (name: string) =>
  readFileSync(folder + name, 'utf8')
    .replace('\uFEFF', '')
    .replaceAll('\r\n', '\n')
export const writeText = (name: string, text: string) => writeFileSync(folder + name, text)
/** Our files in one of its folders, where a system may keep some of its own. */
export const textsIn = (name: string) =>
  readdirSync(folder + name)
    .filter(file => /^[^.].*\.txt$/.test(file))
    .sort()
    .map(file => `${name}/${file}`)

export function once<Value>(make: () => Value): () => Value {
  let made: { value: Value } | undefined
  return () => (made ??= { value: make() }).value
}
