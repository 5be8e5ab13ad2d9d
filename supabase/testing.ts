import { fileURLToPath } from 'node:url'
import { PGlite } from '@electric-sql/pglite'
import { copyDatabase } from '../server/database/data.ts'
import { readSchema } from '../server/database/schema.ts'
import { id } from '../tests/support/ids.ts'
import { newDatabase, type TestDatabase, timeLimit } from './postgres.ts'

/** What a procedure answers: looked into freely, compared as it is. */
export interface Answer {
  [name: string]: Answer
}

/**
 * A database with the migrations applied but without content, and a way to ask it as somebody. It is the local server's, or where
 * `POSTGRES` tells an address, one as the hosted service has it, with so many `connections` at once.
 */
export async function openDatabase(connections = 1) {
  const hosted = process.env.POSTGRES ? await newDatabase(process.env.POSTGRES, connections) : null
  const db = hosted ?? (await openLocal())
  const clients = hosted?.clients ?? db

  /** Runs a statement with the rights of a person, of a guest (null) or of the `service` itself; `keep` false takes its changes back. */
  async function as<T = Record<string, unknown>>(
    person: string | null,
    sql: string,
    values: unknown[] = [],
    keep = true,
    readOnly = false,
  ) {
    return clients.transaction(async tx => {
      if (readOnly) await tx.exec('set transaction read only')
      const role = person === 'service' ? 'service_role' : person ? 'authenticated' : 'anon'
      // Each account has one session, with its own id.
      const claims = JSON.stringify(role === 'authenticated' ? { sub: person, role, session_id: person } : { role })
      await tx.query(
        `select set_config('role', $1, true), set_config('request.jwt.claims', $2, true), set_config('statement_timeout', $3, true)`,
        [role, claims, hosted ? timeLimit(role) : '0'],
      )
      const { rows, affectedRows } = await tx.query<T>(sql, values)
      if (!keep) await tx.rollback()
      return Object.assign(rows, { affected: Math.max(rows.length, affectedRows ?? 0) })
    })
  }

  /** Calls a procedure as the client does and gives its one value. One that says that it only reads is held to it, as the API does. */
  async function call(person: string | null, name: string, parameters: Record<string, unknown> = {}) {
    const names = Object.keys(parameters)
    const list = names.map((parameter, i) => `${parameter} => $${i + 1}`).join(', ')
    const { rows } = await clients.query(`select from pg_proc where proname = $1 and provolatile <> 'v'`, [name])
    const [row] = await as(person, `select ${name}(${list}) as answer`, Object.values(parameters), true, rows.length > 0)
    return row?.answer as Answer
  }

  /** Makes an account, as a sign-up does, and gives it a role. */
  async function person(email: string, role = 'user') {
    const { rows } = await db.query<{ id: string }>('insert into auth.users (email) values ($1) returning id', [email])
    const id = rows[0]!.id
    await db.query('update profiles set role = $2 where id = $1', [id, role])
    await db.query('insert into auth.sessions (id, user_id) values ($1, $1)', [id])
    return id
  }

  /** Enters a word book with the words W1, W2 and so on. */
  async function words(count: number) {
    await db.exec(`
      insert into wordbooks (id, code, name) values ('${id(1)}', 'ielts', 'IELTS');
      insert into words (id, lemma, normalized_lemma) select ('00000000-0000-4000-8000-' || lpad(n::text, 12, '0'))::uuid, 'W' || n, 'w' || n
        from generate_series(1, ${count}) n;
      insert into wordbook_entries (wordbook_id, book_code, source_order, word_id, raw_word, raw_meaning)
        select '${id(1)}', 'ielts', row_number() over (), id, lemma, '意思' from words`)
  }

  return { db, as, call, person, words }
}

async function openLocal(): Promise<TestDatabase> {
  const schema = readSchema(fileURLToPath(new URL('./', import.meta.url)))
  const db = await PGlite.create(await copyDatabase({ ...schema, seed: [] }))
  return {
    query: (text, values) => db.query(text, values),
    exec: text => db.exec(text),
    transaction: work =>
      db.transaction(tx =>
        work({ query: (text, values) => tx.query(text, values), exec: text => tx.exec(text), rollback: () => tx.rollback() }),
      ),
    close: () => db.close(),
  }
}
