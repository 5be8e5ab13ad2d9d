import { cpSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test, vi } from 'vitest'
import { keepEmpty } from './data.ts'
import { openDatabase } from './database.ts'
import { replaceEarlier } from './earlier-migrations.ts'
import { prepareSchema, readSchema } from './schema.ts'

const folder = mkdtempSync(join(tmpdir(), 'quillora-test-'))
afterAll(() => rmSync(folder, { recursive: true, force: true }))

test('every file runs once, by its name, and wholly or not at all', async () => {
  for (const part of ['migrations', 'seed']) mkdirSync(join(folder, part))
  const write = (name: string, text: string) => writeFileSync(join(folder, name), text)
  cpSync(await keepEmpty(), join(folder, 'database'), { recursive: true })
  const db = await openDatabase(join(folder, 'database'), { durable: false })
  const prepare = () => prepareSchema(db, readSchema(folder))
  const notes = async () => (await db.transaction([{ text: 'select text from public.notes order by text' }]))[0]!.map(row => row.text)

  write('migrations/1_notes.sql', 'create table public.notes (text text); -- the first')
  write('seed/1.sql', `insert into public.notes values ('seed 1')`)
  await prepare()
  await prepare()
  expect(await notes()).toEqual(['seed 1'])

  write('migrations/2_more.sql', `insert into public.notes values ('migration')`)
  write('seed/1.sql', `insert into public.notes values ('seed 1, changed')`)
  write('seed/2.sql', `insert into public.notes values ('seed 2')`)
  await prepare()
  await prepare()
  expect(await notes()).toEqual(['migration', 'seed 1', 'seed 2'])

  write('migrations/3_broken.sql', `insert into public.notes values ('half'); select nothing`)
  await expect(prepare()).rejects.toThrow('3_broken.sql: column "nothing" does not exist')
  expect(await notes()).toHaveLength(3)
  write('migrations/3_broken.sql', `insert into public.notes values ('mended')`)
  await prepare()
  expect(await notes()).toContain('mended')

  // A table was changed where it stands: what is there stays in use, with the new content if that fits.
  vi.spyOn(console, 'warn').mockReturnValue()
  write('migrations/03_content.sql', 'create table public.words (lemma text)')
  await prepare()
  write('migrations/03_content.sql', 'create table public.words (lemma text, is_mostly_form boolean, another text)')
  write('seed/3.sql', `insert into public.words (lemma, is_mostly_form) values ('left', true)`)
  write('seed/4.sql', `insert into public.words (another) values ('')`)
  await prepare()
  expect(await db.transaction([{ text: 'select * from public.words' }])).toEqual([[{ lemma: 'left', is_mostly_form: true }]])
  expect(console.warn).toHaveBeenLastCalledWith(expect.stringContaining('keep what they have. 4.sql: column "another"'))
  await db.close()
})

test('what an earlier version has made is not changed by halves', () => {
  expect(replaceEarlier([{ version: '01', digest: 'x' }])).toBeNull()
  expect(() => replaceEarlier([{ version: '20261231000100', digest: 'x' }])).toThrow('left as it is')
})
