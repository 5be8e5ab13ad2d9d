import { createHash } from 'node:crypto'
import { cpSync, existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, renameSync, rmSync, statSync, utimesSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { Keys } from '../auth.ts'
import { randomToken } from '../tokens.ts'
import { type Database, openDatabase } from './database.ts'
import { claimFolder, moveDurably, StartError } from './folder.ts'
import { prepareSchema, readSchema, type Schema } from './schema.ts'

export interface Data {
  db: Database
  keys: Keys
  close(): Promise<void>
}

const newKeys = (): Keys => ({
  tokenKey: randomToken(48),
  publishableKey: `sb_publishable_${randomToken(24)}`,
  serviceKey: `sb_secret_${randomToken()}`,
})

/** Whoever gets hold of the database alone can't read its secrets. */
const vaultKey = ({ tokenKey }: Keys) => createHash('sha256').update(`vault ${tokenKey}`).digest('hex')

/** Opens what a data folder holds, or a system in memory, with the schema of the folder `supabase`, and its learning content. */
export async function openData(dataDir: string | null, supabase: string, content = true): Promise<Data> {
  const found = readSchema(supabase)
  const schema = content ? found : { ...found, seed: [] }
  if (dataDir === null) {
    const keys = newKeys()
    return { ...(await openPassing(schema, vaultKey(keys))), keys }
  }

  const { memory: keys, release } = await claimFolder(dataDir, newKeys)
  try {
    const db = await openKept(dataDir, vaultKey(keys))
    await prepareSchema(db, schema).catch(error => db.close().then(() => Promise.reject(error)))
    return { db, keys, close: () => db.close().finally(release) }
  } catch (error) {
    await release()
    throw error
  }
}

async function openKept(dataDir: string, vaultKey: string): Promise<Database> {
  const folder = join(dataDir, 'database')
  if (!existsSync(folder)) {
    // Postgres can't go on with half a beginning, so that a new database gets its name only when it is whole.
    const draft = join(dataDir, 'database.new')
    rmSync(draft, { recursive: true, force: true })
    await (await openDatabase(draft)).close()
    moveDurably(draft, folder)
  }
  const fault = (reason: string) => new StartError(`The database in ${folder} cannot be opened and was left as it is: ${reason}.`)
  // Without this file PGlite would begin a new database over what is there.
  if (!existsSync(join(folder, 'PG_VERSION'))) throw fault('PG_VERSION is missing')
  return openDatabase(folder, { vaultKey }).catch(error => {
    throw fault((error as Error).message)
  })
}

const POSTGRES = readFileSync(new URL('../../node_modules/@electric-sql/pglite/package.json', import.meta.url), 'utf8')

/** The folder of a database without any schema, to be copied: making one takes seconds. */
export const keepEmpty = () => keepPrepared([POSTGRES], async folder => (await openDatabase(folder, { durable: false })).close())

/** The folder of a database with this schema, to be copied. */
function keepWith(schema: Schema): Promise<string> {
  const files = [schema.prelude, ...schema.migrations, ...schema.seed]
  return keepPrepared([POSTGRES, ...files.map(file => file.name + file.digest)], async folder => {
    cpSync(await (schema.seed.length ? keepWith({ ...schema, seed: [] }) : keepEmpty()), folder, { recursive: true })
    const db = await openDatabase(folder, { durable: false })
    await prepareSchema(db, schema).finally(() => db.close())
  })
}

/** The folder of a new database with this schema, for as long as the process lives. Tests start often: it is copied, not made. */
export async function copyDatabase(schema: Schema): Promise<string> {
  const folder = join(tmpdir(), `quillora-${process.pid}-${randomToken(6)}`)
  removeOrphans()
  cpSync(await keepWith(schema), folder, { recursive: true })
  return folder
}

async function openPassing(schema: Schema, vaultKey: string): Promise<Omit<Data, 'keys'>> {
  const folder = await copyDatabase(schema)
  const db = await openDatabase(folder, { durable: false, vaultKey })
  return { db, close: () => db.close().finally(() => rmSync(folder, { recursive: true, force: true })) }
}

/** A folder that is made once for these ingredients. */
async function keepPrepared(ingredients: string[], make: (folder: string) => Promise<void>): Promise<string> {
  const cache = fileURLToPath(new URL('../../node_modules/.cache/quillora/', import.meta.url))
  const folder = join(cache, createHash('sha256').update(ingredients.join('\n')).digest('hex').slice(0, 32))
  if (existsSync(folder)) {
    utimesSync(folder, new Date(), new Date())
    return folder
  }
  mkdirSync(cache, { recursive: true })
  const draft = mkdtempSync(join(cache, 'draft-'))
  await make(draft)
  try {
    renameSync(draft, folder)
  } catch (error) {
    if (!existsSync(folder)) throw error
    // Somebody else was faster.
    rmSync(draft, { recursive: true })
  }
  // A process whose clock was put ahead would take it for an old one.
  utimesSync(folder, new Date(), new Date())
  const unused = (name: string) => (statSync(join(cache, name), { throwIfNoEntry: false })?.mtimeMs ?? 0) < Date.now() - 3_600_000
  for (const name of readdirSync(cache).filter(unused)) rmSync(join(cache, name), { recursive: true, force: true })
  return folder
}

/** Removes what processes left that were ended by force. */
function removeOrphans() {
  for (const name of readdirSync(tmpdir())) {
    const pid = /^quillora-(\d+)-/.exec(name)?.[1]
    if (pid && !isRunning(Number(pid))) void rm(join(tmpdir(), name), { recursive: true, force: true }).catch(() => undefined)
  }
}

function isRunning(pid: number): boolean {
  try {
    return process.kill(pid, 0)
  } catch (error) {
    return (error as NodeJS.ErrnoException).code !== 'ESRCH'
  }
}
