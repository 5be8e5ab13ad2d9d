import { createHash } from 'node:crypto'
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { Keys } from './auth.ts'
import { type Database, openDatabase } from './database.ts'
import { claimFolder, moveDurably, writeDurably } from './folder.ts'
import { prepareSchema, readSchema, type Schema } from './schema.ts'
import { randomToken } from './tokens.ts'

export interface Data {
  db: Database
  keys: Keys
  release(): Promise<void>
}

const newKeys = (): Keys => ({
  tokenKey: randomToken(48),
  publishableKey: `sb_publishable_${randomToken(24)}`,
  serviceKey: `sb_secret_${randomToken()}`,
})

/** Opens what a data folder holds, or a system in memory, with the schema of the folder `supabase`. */
export async function openData(dataDir: string | null, supabase: string): Promise<Data> {
  const schema = readSchema(supabase)
  if (dataDir === null) return { db: await openInMemory(schema), keys: newKeys(), release: async () => {} }

  const { memory: keys, release } = await claimFolder(dataDir, newKeys)
  const folder = join(dataDir, 'database')
  if (!existsSync(folder)) {
    // Postgres can't go on with half a beginning, so that a new database gets its name only when it is whole.
    const draft = join(dataDir, 'database.new')
    rmSync(draft, { recursive: true, force: true })
    await (await openDatabase({ folder: draft })).close()
    moveDurably(draft, folder, dataDir)
  }
  const db = await openDatabase({ folder })
  await prepareSchema(db, schema)
  return { db, keys, release }
}

/** Tests start often: the prepared database is kept as an archive until the schema, the seed or Postgres change. */
async function openInMemory(schema: Schema): Promise<Database> {
  const cache = fileURLToPath(new URL('../node_modules/.cache/quillora/', import.meta.url))
  const postgres = readFileSync(new URL('../node_modules/@electric-sql/pglite/package.json', import.meta.url), 'utf8')
  const digests = [schema.prelude, ...schema.migrations, ...(schema.seed ? [schema.seed] : [])].map(file => file.name + file.digest)
  const name = `${createHash('sha256')
    .update([postgres, ...digests].join('\n'))
    .digest('hex')
    .slice(0, 32)}.tar`
  if (existsSync(join(cache, name))) return openDatabase({ snapshot: readFileSync(join(cache, name)) })

  const db = await openDatabase()
  await prepareSchema(db, schema)
  mkdirSync(cache, { recursive: true })
  for (const old of readdirSync(cache)) rmSync(join(cache, old), { force: true })
  writeDurably(cache, name, await db.snapshot())
  return db
}
