import { readdirSync, readFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'

const FOLDER = fileURLToPath(new URL('../node_modules/pdfjs-dist/cmaps/', import.meta.url))

/** The character maps without which the text of many Chinese PDF files can't be read. */
export default () => new Map(readdirSync(FOLDER).map(name => [name === 'LICENSE' ? 'license.txt' : name, readFileSync(FOLDER + name)]))
