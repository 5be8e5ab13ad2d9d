/*
 * Runs prepareSchema again and again on one database while the SQL files in a temporary folder are
 * added, changed and removed. The first test follows single files: what runs, what is skipped and
 * what a failure leaves. The second changes migrations that have already run, so that the tables
 * are made anew around their rows, and then tries changes that the rows don't fit.
 */
import { cpSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { keepEmpty } from './data.ts'
import { openDatabase } from './database.ts'
import { prepareSchema, readSchema } from './schema.ts'

async function open() {
  const folder = mkdtempSync(join(tmpdir(), 'quillora-test-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  cpSync(await keepEmpty(), join(folder, 'database'), { recursive: true })
  const db = await openDatabase(join(folder, 'database'), { durable: false })
  onTestFinished(() => db.close())
  for (const part of ['migrations', 'seed']) mkdirSync(join(folder, part))
  return {
    write: (name: string, text: string) => writeFileSync(join(folder, name), text),
    remove: (name: string) => rmSync(join(folder, name)),
    // Reads the folder anew at each call, so what a test has written or removed since then counts.
    prepare: () => prepareSchema(db, readSchema(folder)),
    // Joins the values of a row with spaces. A null becomes an empty text, so a row without a
    // friend shows two spaces, as in '1 ann  10 welcome'.
    read: async (text: string) => (await db.transaction([{ text }]))[0]!.map(row => Object.values(row).join(' ')),
  }
}

test('every file runs once, by its name, and wholly or not at all', async () => {
  const { write, prepare, read } = await open()
  const notes = () => read('select text from public.notes order by text')

  write('migrations/1_notes.sql', 'create table public.notes (text text); -- the first')
  write('seed/1.sql', `insert into public.notes values ('seed 1')`)
  await prepare()
  await prepare()
  expect(await notes()).toEqual(['seed 1'])

  write('migrations/2_more.sql', `insert into public.notes values ('migration')`)
  // Seed files are known by their names, so the new text of this one must not run.
  write('seed/1.sql', `insert into public.notes values ('seed 1, changed')`)
  write('seed/2.sql', `insert into public.notes values ('seed 2')`)
  await prepare()
  await prepare()
  expect(await notes()).toEqual(['migration', 'seed 1', 'seed 2'])

  // The insert succeeds before the select fails, so a count that stays at three shows that both
  // were undone.
  write('migrations/3_broken.sql', `insert into public.notes values ('half'); select nothing`)
  await expect(prepare()).rejects.toThrow('3_broken.sql: column "nothing" does not exist')
  expect(await notes()).toHaveLength(3)
  // The failed run left no record, so the mended text counts as a new migration and not as a
  // changed one.
  write('migrations/3_broken.sql', `insert into public.notes values ('mended')`)
  await prepare()
  expect(await notes()).toContain('mended')
})

test('when migrations have changed, every row goes on in the new tables, or all stays as it was', async () => {
  vi.spyOn(console, 'log').mockReturnValue()
  const { write, remove, prepare, read } = await open()
  // The trigger sits on a table outside public and fills people from there, so it has to work
  // again after the tables are replaced.
  const people = `
    create schema private;
    create table public.people (id int generated always as identity primary key, name text not null, friend int);
    create function private.enter() returns trigger language plpgsql security definer set search_path = ''
      as $$ begin insert into public.people (name) values (new.email); return new; end $$;
    create trigger enter after insert on auth.users for each row execute function private.enter();
    create policy "all" on storage.objects using (true);`
  const greeting = (text: string) => `create function public.greet() returns text language sql as $$ select '${text}' $$;`
  const enter = (email: string) => read(`insert into auth.users (email) values ('${email}') returning email`)
  const state = () => read('select p.*, public.greet() from public.people p order by id')
  write('migrations/1_all.sql', people + greeting('hello'))
  await prepare()
  for (const name of ['ann', 'bob']) await enter(name)
  await read('update public.people set friend = 1 where id = 2 returning id')

  // A recorded migration that is gone counts as changed, which sets off the replacement.
  remove('migrations/1_all.sql')
  write('migrations/01_greeting.sql', greeting('welcome'))
  write(
    'migrations/02_people.sql',
    `${people} alter table public.people add foreign key (friend) references public.people, add age int default 9;`,
  )
  // The version has 14 digits and hasn't run yet, so it waits until the rows are back: ann and bob
  // get the default 9 and go to 10. The second prepare must not raise them to 11.
  write('migrations/20270301120000_birthday.sql', 'update public.people set age = age + 1')
  await prepare()
  await prepare()
  // Enters after the birthday and keeps age 9. The id 3 shows that the numbering goes on after the
  // rows taken over.
  await enter('cem')
  const before = ['1 ann  10 welcome', '2 bob 1 10 welcome', '3 cem  9 welcome']
  expect(await state()).toEqual(before)

  // Each key is a part of the expected message. The rows break each change: there are friend
  // values to bring back, cem has id 3, and bob's friend 1 is not among the pets.
  const refused = {
    'column "friend" of relation "people" does not exist': 'alter table public.people drop friend',
    'violates check constraint': 'alter table public.people add check (id < 3)',
    'violates foreign key constraint':
      'create table public.pets (id int primary key); alter table public.people add foreign key (friend) references public.pets',
  }
  for (const [reason, change] of Object.entries(refused)) {
    write('migrations/02_people.sql', `${people} alter table public.people add age int; ${change};`)
    await expect(prepare()).rejects.toThrow(reason)
    expect(await state()).toEqual(before)
  }
})
