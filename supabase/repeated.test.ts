import { beforeAll, expect, test } from 'vitest'
import { openDatabase } from './testing.ts'

let base: Awaited<ReturnType<typeof openDatabase>>
let learner: string
beforeAll(async () => {
  base = await openDatabase()
  learner = await base.person('learner@example.com', 'student')
})

const kept = async (table: string) => (await base.db.query<{ count: number }>(`select count(*) from ${table}`)).rows[0]!.count
const uuid = () => crypto.randomUUID()
const target = { content_type: 'word', target_key: 'apple' }

test('an increment of a day counts once, however late it comes again, and hardly anything is kept of it', async () => {
  const send = (batch: string, study_date = '2026-03-01') =>
    base.call(learner, 'apply_study_daily_increment', { p_batch_id: batch, p_study_date: study_date, p_delta: { total_actions: 1 } })
  for (let batch = 1; batch <= 50; batch += 1) await send(`batch-${batch}`)
  for (const late of ['batch-1', 'batch-25', 'batch-50']) expect((await send(late)).daily).toMatchObject({ total_actions: 50 })
  expect((await send('batch-51', '2026-03-02')).daily).toMatchObject({ total_actions: 1 })
  expect(await kept('study_daily_batches')).toBe(2)
})

test('a favourite and a note remember by themselves who wrote them; only what was replaced is noted', async () => {
  const favorite = (action: string, operation_id: string) =>
    base.call(learner, 'library_set_membership', { p_request: { ...target, action, operation_id } })
  const [added, removed, cleared] = [uuid(), uuid(), uuid()]
  const first = await favorite('add', added)
  expect(await favorite('add', added)).toEqual(first)
  expect(await kept('library_operations')).toBe(0)
  await favorite('remove', removed)
  await favorite('remove_all', cleared)
  for (const late of [added, removed, cleared]) expect((await favorite('add', late)).item).toMatchObject({ is_favorite: false })
  expect(await kept('library_operations')).toBe(2)

  const save = (text: string, operation_id: string, base_version: string | null) =>
    base.call(learner, 'library_save_note', { p_request: { ...target, text, operation_id, base_version } })
  const [one, two] = [uuid(), uuid()]
  await save('one', one, null)
  expect((await save('one', one, null)).item).toMatchObject({ text: 'one', version: one })
  // Refused, it isn't done: it may come again on another base.
  expect(await save('two', two, null)).toMatchObject({ conflict: true })
  await save('two', two, one)
  expect((await save('one', one, null)).item).toMatchObject({ text: 'two', version: two })
  expect(await kept('library_operations')).toBe(3)
})
