import { createHash } from 'node:crypto'
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Database } from './database.ts'
import { ADDED, type Applied, replaceEarlier } from './earlier-migrations.ts'

const PRELUDE = readFileSync(new URL('./prelude.sql', import.meta.url), 'utf8')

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

/** The SQL files of a folder that has the form of `supabase/`. */
export function readSchema(folder: string): Schema {
  const filesIn = (part: string) => {
    const path = join(folder, part)
    const names = existsSync(path) ? readdirSync(path).filter(name => name.endsWith('.sql')) : []
    return names.sort().map(name => sqlFile(name, readFileSync(join(path, name), 'utf8')))
  }
  return { prelude: sqlFile('prelude.sql', PRELUDE), migrations: filesIn('migrations'), seed: filesIn('seed') }
}

/** Brings a database up to date: every file once, by its name. */
export async function prepareSchema(db: Database, { prelude, migrations, seed }: Schema) {
  const [[found]] = (await db.transaction([
    { text: `select to_regclass('supabase_migrations.schema_migrations') is not null as there` },
  ])) as [[{ there: boolean }]]
  if (!found.there) await whole(db, prelude, '')

  const [applied, seeds] = (await db.transaction([
    { text: 'select version, digest from supabase_migrations.schema_migrations' },
    { text: 'select path from supabase_migrations.seed_files' },
  ])) as [Applied[], { path: string }[]]
  const replaced = replaceEarlier(applied)
  if (replaced) {
    const rows = replaced.map(({ version, digest }) => `(${[version, version, digest].map(quoted).join(', ')})`)
    const forget = { name: 'earlier migrations', text: 'delete from supabase_migrations.schema_migrations' }
    await whole(db, forget, `insert into supabase_migrations.schema_migrations values ${rows.join(', ')}`)
  }
  const digests = new Map((replaced ?? applied).map(row => [row.version, row.digest]))
  let isEarlier = false
  for (const migration of migrations) {
    const version = migration.name.split('_')[0]!
    const digest = digests.get(version)
    if (digest === undefined) {
      const values = [version, migration.name, migration.digest].map(quoted).join(', ')
      await whole(db, migration, `insert into supabase_migrations.schema_migrations values (${values})`)
    } else if (!migration.digest.startsWith(digest)) {
      console.warn(
        `${migration.name} was changed after this data folder had taken it, which stays as it was. Start with another DATA_DIR to see the change.`,
      )
      isEarlier = true
      if (ADDED[version]) await db.script(ADDED[version])
    }
  }
  for (const file of seed.filter(({ name }) => !seeds.some(({ path }) => path === name))) {
    const values = [file.name, file.digest].map(quoted).join(', ')
    try {
      await whole(db, file, `insert into supabase_migrations.seed_files values (${values})`)
    } catch (error) {
      if (!isEarlier) throw error
      console.warn(`The data folder's tables can't take the new content, and keep what they have. ${(error as Error).message}`)
    }
    await db.script('vacuum analyze')
  }
}

/** Runs a file and its record together, or neither. */
async function whole(db: Database, { name, text }: Omit<SqlFile, 'digest'>, record: string) {
  try {
    await db.script(`begin;\n${text}\n;${record};\ncommit`)
  } catch (error) {
    await db.script('rollback')
    throw new Error(`${name}: ${(error as Error).message}`, { cause: error })
  }
}

const quoted = (text: string) => `'${text.replaceAll("'", "''")}'`
