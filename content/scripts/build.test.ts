/*
 * Runs buildContent on a tiny project in a temporary folder and counts how often its script really
 * ran. The script adds a dot to the file `made` at each run, so the length of that file is the
 * count. The steps build on each other: each count includes the runs before it.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import buildContent, { type Generated } from './build.ts'

test('a generated file is made when it is missing or one of its sources changed, and only then', async () => {
  const root = mkdtempSync(join(tmpdir(), 'quillora-content-'))
  onTestFinished(() => rmSync(root, { recursive: true }))
  const put = (name: string, text: string) => writeFileSync(join(root, name), text)
  mkdirSync(join(root, 'words'))
  put('package.json', '{ "type": "module" }')
  put('words/a.txt', 'a')
  put('mark.ts', `export const mark: string = '!'`)
  // `made` lies outside `words`, so writing it doesn't change the sources.
  put(
    'list.ts',
    `import { appendFileSync, readdirSync } from 'node:fs'
     import { mark } from './mark.ts'
     const at = (name: string) => new URL(name, import.meta.url)
     export default () => {
       appendFileSync(at('made'), '.')
       return new Map(readdirSync(at('words')).map(name => [name, name + mark]))
     }`,
  )
  const rows: Generated[] = [['public/list', 'list.ts', 'words']]
  // Builds twice: the second call must find everything up to date and add no dot.
  const built = async () => {
    await buildContent(root, rows)
    await buildContent(root, rows)
    const files = readdirSync(join(root, 'public/list'))
    return [readFileSync(join(root, 'made'), 'utf8').length, ...files.map(name => readFileSync(join(root, 'public/list', name), 'utf8'))]
  }
  expect(await built()).toEqual([1, 'a.txt!'])
  put('words/b.txt', '')
  expect(await built()).toEqual([2, 'a.txt!', 'b.txt!'])
  // Two changes before one build cost one run, from 2 to 3. The output of the deleted text must
  // go, and the new mark shows that an imported script counts as a source.
  rmSync(join(root, 'words/a.txt'))
  put('mark.ts', `export const mark = '?'`)
  expect(await built()).toEqual([3, 'b.txt?'])
  // The stamp in the cache still fits, but the missing folder alone must cause a run.
  rmSync(join(root, 'public'), { recursive: true })
  expect(await built()).toEqual([4, 'b.txt?'])

  // A text that has to be corrected: what was made before stays, and without it nothing goes on.
  put(
    'list.ts',
    `export default () => { throw Object.assign(new Error('words/b.txt:1'), { name: 'ContentError', faults: ['words/b.txt:1'] }) }`,
  )
  const told: string[][] = []
  await buildContent(root, rows, faults => told.push(faults))
  expect([told, readdirSync(join(root, 'public/list'))]).toEqual([[['words/b.txt:1']], ['b.txt']])
  rmSync(join(root, 'public'), { recursive: true })
  await expect(buildContent(root, rows)).rejects.toThrow('words/b.txt:1')
})
