import { createHash, randomUUID } from 'node:crypto'
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { dirname, join, relative } from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'
import type { NamespacedUnregister } from 'tsx/esm/api'
import type { ContentError } from './faults.ts'

/**
 * A generated file, or a folder of them: where it stands, the script whose default export makes it (or the export behind “#”), and the
 * files and folders that this script reads. One that is made from a package names the package's `package.json`.
 */
export type Generated = [target: string, script: string, ...reads: string[]]

/** What a script gives: the file, or the folder's files by name. */
export type Made = string | Uint8Array | Map<string, string | Uint8Array>

const GENERATED: Generated[] = [
  ['supabase/seed', 'content/scripts/seed.ts', 'content/words', 'content/books', 'content/dictionary.txt', 'content/vocabulary-test.txt'],
  ['public/guest-library', 'content/scripts/guest-library.ts', 'content/words', 'content/books'],
  [
    'public/Quillora_word_relations.json',
    'content/scripts/relations.ts',
    'content/words',
    'content/books',
    'content/synonyms.txt',
    'content/courses/word-formation.txt',
  ],
  ['public/material_match_index.json', 'content/scripts/material-index.ts', 'content/words', 'content/books', 'content/dictionary.txt'],
  [
    'public/dictionary_search_alias_index.json',
    'content/scripts/alias-index.ts',
    'content/words',
    'content/books',
    'content/dictionary.txt',
  ],
  ['public/lookup_senses.json', 'content/scripts/lookup-senses.ts', 'content/words', 'content/books', 'content/dictionary.txt'],
  ['public/Quillora_grammar_content.json', 'content/scripts/courses/grammar.ts', 'content/courses/grammar'],
  ['public/Quillora_grammar_catalog_v3_strict.json', 'content/scripts/courses/grammar.ts#catalog', 'content/courses/grammar'],
  ['public/Quillora_grammar_questions_v3_strict.jsonl', 'content/scripts/courses/grammar.ts#questions', 'content/courses/grammar'],
  ['public/Quillora_knowledge_class.json', 'content/scripts/courses/word-formation.ts', 'content/courses/word-formation.txt'],
  ['public/reader-books', 'content/scripts/reader-books.ts', 'content/readers'],
  ['public/pdf-maps', 'content/scripts/pdf-maps.ts', 'node_modules/pdfjs-dist/package.json'],
  ['public/pdf-decoders', 'content/scripts/pdf-maps.ts#decoders', 'node_modules/pdfjs-dist/package.json'],
  ['public/common-appendices.json', 'content/scripts/courses/appendices.ts', 'content/courses/appendices'],
  ['public/easy_confusion_questions.json', 'content/scripts/courses/confusions.ts', 'content/courses/confusions.txt'],
  [
    'public/confusion_distractor_index.json',
    'content/scripts/courses/confusions.ts#index',
    'content/courses/confusions.txt',
    'content/synonyms.txt',
    'content/words',
    'content/books',
  ],
  [
    'public/tianjin-gaokao-2027-materials.json',
    'content/scripts/courses/materials.ts',
    'content/courses/materials',
    'content/words',
    'content/books',
  ],
  [
    'public/postgrad-rare-examples.json',
    'content/scripts/courses/materials.ts#rare',
    'content/courses/materials',
    'content/words',
    'content/books',
  ],
  ['public/fonts', 'content/scripts/fonts.ts', 'node_modules/@expo-google-fonts/noto-sans-sc/package.json'],
]

/** The dictionary for offline use. It takes long to make and is no part of the page: who hands it out asks for it. */
export const SEARCH_PACK: Generated = [
  '.cache/search-pack',
  'content/scripts/search-pack.ts',
  'content/words',
  'content/books',
  'content/dictionary.txt',
]

/** Of what state of its sources each was made. */
const CACHE = '.cache/content'

/**
 * Makes what is missing or older than its sources. Whoever needs generated files calls this first: it costs next to nothing. Where a text
 * has to be corrected, what was made before stays, and `tell` gets the faults; without anything from before it fails.
 */
export default async function buildContent(
  root = fileURLToPath(new URL('../../', import.meta.url)),
  rows = GENERATED,
  tell: (faults: string[]) => void = () => {},
) {
  const faults = new Set<string>()
  // One for all scripts, so that what they share is read once; another one the next time, when it may have changed.
  let scripts: NamespacedUnregister | undefined
  for (const [target, maker, ...reads] of rows) {
    const [script = '', name = 'default'] = maker.split('#')
    const stamp = join(CACHE, target.replaceAll('/', '-'))
    const digest = digestOf(root, [...withImports(join(root, script)), ...reads.flatMap(name => filesOf(join(root, name)))])
    if (existsSync(join(root, target)) && existsSync(join(root, stamp)) && readFileSync(join(root, stamp), 'utf8') === digest) continue
    scripts ??= (await import('tsx/esm/api')).register({ namespace: randomUUID() })
    const makers: Record<string, () => Made | Promise<Made>> = await scripts.import(pathToFileURL(join(root, script)).href, import.meta.url)
    const make = async () => makers[name]!()
    const data = await make().catch((error: ContentError) => {
      if (error.name !== 'ContentError' || !existsSync(join(root, target))) throw error
      for (const fault of error.faults) faults.add(fault)
    })
    if (data === undefined) continue
    if (data instanceof Map) {
      for (const name of existsSync(join(root, target)) ? readdirSync(join(root, target)) : [])
        if (!data.has(name)) rmSync(join(root, target, name), { recursive: true })
      for (const [name, file] of data) write(root, join(target, name), file)
    } else write(root, target, data)
    write(root, stamp, digest)
  }
  await scripts?.unregister()
  if (faults.size) tell([...faults])
}

/** Others may be reading the file, or making it as well. */
function write(root: string, name: string, data: string | Uint8Array) {
  const file = join(root, name)
  const draft = join(root, CACHE, `${process.pid}.draft`)
  for (const path of [file, draft]) mkdirSync(dirname(path), { recursive: true })
  writeFileSync(draft, data)
  renameSync(draft, file)
}

function digestOf(root: string, files: string[]): string {
  const hash = createHash('sha256')
  for (const file of new Set(files))
    hash.update(`${relative(root, file)}\0`).update(createHash('sha256').update(readFileSync(file)).digest())
  return hash.digest('hex')
}

/** Without what a system keeps there for itself (.DS_Store). */
const filesOf = (path: string): string[] =>
  statSync(path).isDirectory()
    ? readdirSync(path)
        .filter(name => !name.startsWith('.'))
        .sort()
        .flatMap(name => filesOf(join(path, name)))
    : [path]

const TYPES = /(?:import|export) type [^']*'[^']*'|typeof import\('[^']*'\)/g

/** A script and all of ours that it imports; types make no difference. */
function withImports(script: string, found = new Set<string>()): Set<string> {
  if (found.has(script)) return found
  found.add(script)
  for (const [, name] of readFileSync(script, 'utf8')
    .replace(TYPES, '')
    .matchAll(/(?:from|import|import\() ?'(\.[^'?]+)[^']*'/g))
    withImports(join(dirname(script), name!), found)
  return found
}
