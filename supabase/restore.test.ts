import { readFileSync } from 'node:fs'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { openDatabase } from './testing.ts'

let open: Awaited<ReturnType<typeof openDatabase>>
beforeAll(async () => {
  open = await openDatabase()
})
afterAll(() => open.db.close())

test('only a project without accounts is emptied for a backup', async () => {
  const { db, person } = open
  const empty = readFileSync(new URL('restore.sql', import.meta.url), 'utf8')
  const rows = async () => (await db.query('select from public.ai_settings union all select from storage.buckets')).rows.length
  expect(await rows()).toBeGreaterThan(1)
  await db.exec(empty)
  expect(await rows()).toBe(0)

  await db.exec('reset session_replication_role')
  const id = await person('new@example.com')
  await expect(db.exec(empty)).rejects.toThrow('has accounts')
  expect((await db.query('select id from profiles')).rows).toEqual([{ id }])
})
