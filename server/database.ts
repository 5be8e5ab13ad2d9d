import { Worker } from 'node:worker_threads'

export interface Statement {
  text: string
  values?: unknown[]
}

type Row = Record<string, unknown>

/** What Postgres says of a refused statement. */
export class DatabaseError extends Error {
  readonly code: string
  readonly detail: string | null
  readonly hint: string | null
  constructor({ message, code, detail, hint }: { message: string; code?: string; detail?: string; hint?: string }) {
    super(message)
    this.code = code ?? 'XX000'
    this.detail = detail ?? null
    this.hint = hint ?? null
  }
}

export interface Database {
  /** Runs the statements in one transaction, all or none, and gives the rows of each. */
  transaction(statements: Statement[], readOnly?: boolean): Promise<Row[][]>
  /** Runs a text of several statements as it is. */
  script(text: string): Promise<void>
  close(): Promise<void>
  /** Settles when the database ended without being asked to: nothing can be read or written any more. */
  lost: Promise<Error>
}

/** Opens the database of a folder. `durable` false doesn't wait for the disk: for data that nobody will miss. */
export async function openDatabase(folder: string, { durable = true } = {}): Promise<Database> {
  const worker = new Worker(new URL('./database-worker.mjs', import.meta.url), { workerData: { folder, durable }, execArgv: [] })
  const waiting = new Map<number, { resolve(value: never): void; reject(error: Error): void }>()
  let last = 0
  let failure: Error | null = null
  let closing = false
  let lose: (error: Error) => void
  const lost = new Promise<Error>(resolve => {
    lose = resolve
  })

  const opened = new Promise<void>((resolve, reject) => {
    worker.on('message', ({ id, result, error, ready }) => {
      if (ready) return resolve()
      const request = waiting.get(id)
      waiting.delete(id)
      if (error) request?.reject(new DatabaseError(error))
      else request?.resolve(result as never)
    })
    const end = (error: Error) => {
      failure ??= error
      reject(failure)
      if (!closing) lose(failure)
      for (const request of waiting.values()) request.reject(failure)
      waiting.clear()
    }
    worker.on('error', end)
    worker.on('exit', () => end(new Error('The database is closed')))
  })
  await opened

  const ask = <T>(kind: string, request: object = {}) =>
    new Promise<T>((resolve, reject) => {
      if (failure) return reject(failure)
      const id = ++last
      waiting.set(id, { resolve, reject })
      worker.postMessage({ id, kind, ...request })
    })

  return {
    transaction: (statements, readOnly = false) => ask('transaction', { statements, readOnly }),
    script: text => ask('script', { text }),
    lost,
    close: async () => {
      closing = true
      if (!failure) await ask('close')
    },
  }
}
