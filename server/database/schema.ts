/*
 * Compares the SQL files of a folder with the lists that the database keeps of what it has run,
 * and runs what is lacking. A file and its entry in the list go through whole() in one
 * transaction, so a start that failed can be repeated. When a listed migration has changed or is
 * gone, the tables are first made anew around the rows. The prelude comes before that, because the
 * lists are read right after it.
 */
import { createHash } from 'node:crypto'
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Database } from './database.ts'
import { StartError } from './folder.ts'

export interface SqlFile {
  name: string
  text: string
  digest: string
}

export interface Schema {
  prelude: SqlFile
  migrations: SqlFile[]
  seed: SqlFile[]
}

const sqlFile = (name: string, text: string): SqlFile => ({ name, text, digest: createHash('sha256').update(text).digest('hex') })

const ownFile = (name: string) => sqlFile(name, readFileSync(new URL(name, import.meta.url), 'utf8'))
const PRELUDE = ownFile('prelude.sql')
const SET_ASIDE = ownFile('set-aside.sql')
const OLDER_COLUMNS = ownFile('older-columns.sql')
const BRING_BACK = ownFile('bring-back.sql')

/** The SQL files of a folder that has the form of `supabase/`. */
export function readSchema(folder: string): Schema {
  const filesIn = (part: string) => {
    const path = join(folder, part)
    const names = existsSync(path) ? readdirSync(path).filter(name => name.endsWith('.sql')) : []
    // Sorted as text, so '10_a.sql' comes before '2_a.sql': numbers need leading zeros to run in
    // their order.
    return names.sort().map(name => sqlFile(name, readFileSync(join(path, name), 'utf8')))
  }
  return { prelude: PRELUDE, migrations: filesIn('migrations'), seed: filesIn('seed') }
}

/**
 * '02_people.sql' gives '02'. The rest of the name can change without the migration counting as
 * another one.
 */
const versionOf = ({ name }: SqlFile) => name.split('_')[0]!

/** Brings a database up to date: every file runs once, by its name; all migrations anew when one that has run is no longer what it was. */
export async function prepareSchema(db: Database, { prelude, migrations, seed }: Schema) {
  const [[found]] = (await db.transaction([
    { text: `select to_regclass('supabase_migrations.schema_migrations') is not null as there` },
  ])) as [[{ there: boolean }]]
  if (!found.there) await whole(db, prelude, '')

  const [applied, seeds] = (await db.transaction([
    { text: 'select version, digest from supabase_migrations.schema_migrations' },
    { text: 'select path from supabase_migrations.seed_files' },
  ])) as [{ version: string; digest: string }[], { path: string }[]]
  const digests = new Map(migrations.map(file => [versionOf(file), file.digest]))
  const taken = new Set(applied.map(({ version }) => version))
  // A file that is gone has no digest here, so it differs too.
  if (applied.some(({ version, digest }) => digests.get(version) !== digest)) {
    // One that is named by its time may change rows: it runs when they are back.
    const first = migrations.filter(file => taken.has(versionOf(file)) || versionOf(file).length < 14)
    await replaceTables(db, first)
    // replaceTables has already recorded these, and the loop below must not run them a second
    // time.
    for (const file of first) taken.add(versionOf(file))
  }
  for (const file of migrations.filter(file => !taken.has(versionOf(file)))) await whole(db, file, recordOf([file]))
  for (const file of seed.filter(({ name }) => !seeds.some(({ path }) => path === name))) {
    const values = [file.name, file.digest].map(quoted).join(', ')
    await whole(db, file, `insert into supabase_migrations.seed_files values (${values})`)
    // Stands apart from whole(), since Postgres refuses a vacuum inside a transaction.
    await db.script('vacuum analyze')
  }
}

/** Makes the tables, procedures and rights anew, and fills them with the rows that are there. */
async function replaceTables(db: Database, migrations: SqlFile[]) {
  console.log('Taking the data over into the tables of this version. This can take a minute …')
  // The line break before the semicolon ends a comment in a file's last line, which would
  // otherwise swallow the semicolon.
  const text = [SET_ASIDE, ...migrations, OLDER_COLUMNS, BRING_BACK].map(file => file.text).join('\n;')
  try {
    // The old list goes in the same transaction, so after a failure it still fits the old tables.
    await whole(db, { name: 'migrations', text }, `delete from supabase_migrations.schema_migrations; ${recordOf(migrations)}`)
  } catch (error) {
    throw new StartError(
      `The data folder was made by another version, whose tables this one cannot take over, and was left as it is. Start it with that version, or set DATA_DIR to a new folder. (${(error as Error).message})`,
    )
  }
  await db.script('vacuum analyze')
}

function recordOf(migrations: SqlFile[]): string {
  // Needs at least one migration, as Postgres refuses 'values' with nothing after it.
  const rows = migrations.map(file => `(${[versionOf(file), file.name, file.digest].map(quoted).join(', ')})`)
  return `insert into supabase_migrations.schema_migrations values ${rows.join(', ')}`
}

/** Runs a file and its record together, or neither. */
async function whole(db: Database, { name, text }: Omit<SqlFile, 'digest'>, record: string) {
  try {
    // Sent as a script, which has no time limit, unlike a transaction.
    await db.script(`begin;\n${text}\n;${record};\ncommit`)
  } catch (error) {
    // The error leaves the transaction open in the one session that everybody shares; without
    // this, later statements would be refused.
    await db.script('rollback')
    throw new Error(`${name}: ${(error as Error).message}`, { cause: error })
  }
}

/**
 * The record is part of a script, which takes no values: it's becomes 'it''s'.
 */
const quoted = (text: string) => `'${text.replaceAll("'", "''")}'`
