import { readdirSync, readFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'

const PACKAGE = fileURLToPath(new URL('../../node_modules/pdfjs-dist/', import.meta.url))

/** The character maps without which the text of many Chinese PDF files can't be read. */
export default () =>
  new Map(readdirSync(`${PACKAGE}cmaps`).map(name => [name === 'LICENSE' ? 'license.txt' : name, readFileSync(`${PACKAGE}cmaps/${name}`)]))

/** What reads the pictures of scanned pages. */
export function decoders() {
  const names = readdirSync(`${PACKAGE}wasm`)
  const read = (name: string) => readFileSync(`${PACKAGE}wasm/${name}`)
  const licences = names.filter(name => name.startsWith('LICENSE')).map(name => `${name}\n\n${read(name)}`)
  return new Map<string, string | Uint8Array>([
    ...names.filter(name => name.endsWith('.wasm')).map(name => [name, read(name)] as const),
    ['license.txt', licences.join('\n\n')],
  ])
}
