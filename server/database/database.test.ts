/*
 * Sends five writes at once to a database in a temporary folder, two of them ruinous, and checks
 * that the other three are stored. Each ruinous write first inserts a row of its own in the same
 * transaction, so its absence at the end shows the rollback.
 */
import { cpSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { keepEmpty } from './data.ts'
import { openDatabase } from './database.ts'

test('a statement that brings the database down or never ends costs only itself', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'quillora-test-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  cpSync(await keepEmpty(), folder, { recursive: true })
  const db = await openDatabase(folder, { limit: 5000 })
  await db.script('create table notes (text text)')

  const write = (text: string, ...more: string[]) =>
    db.transaction([{ text: 'insert into notes values ($1)', values: [text] }, ...more.map(text => ({ text }))])
  const outcomes = await Promise.allSettled([
    write('before'),
    write('down', `select (repeat('[', 100000) || repeat(']', 100000))::json`),
    write('between'),
    write('endless', 'select count(*) from generate_series(1, 1000000000)'),
    write('after'),
  ])
  // The crash brings no code, so DatabaseError falls back to XX000; the timer of 5000 ms gives
  // 57014.
  expect(outcomes.map(outcome => (outcome.status === 'rejected' ? outcome.reason.code : 'done'))).toEqual([
    'done',
    'XX000',
    'done',
    '57014',
    'done',
  ])
  const [rows] = await db.transaction([{ text: 'select text from notes' }])
  expect(rows!.map(({ text }) => text)).toEqual(['before', 'between', 'after'])

  // Not awaited yet: close refuses new requests from the moment it is called.
  const closed = db.close()
  await expect(write('late')).rejects.toThrow('The database is closed')
  await closed
})
