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
  /** Runs the statements in one transaction, all or none, and gives the rows of each. `limit`: for so many milliseconds. */
  transaction(statements: Statement[], readOnly?: boolean, limit?: number): Promise<Row[][]>
  /** Runs a text of several statements as it is. */
  script(text: string): Promise<void>
  close(): Promise<void>
  /** Settles when the database ended without being asked to: nothing can be read or written any more. */
  lost: Promise<Error>
}

interface Request {
  message: { id: number; kind: string; limit?: number }
  resolve(value: never): void
  reject(error: Error): void
}

/** Nobody else is served while a transaction runs. */
const LIMIT_MS = 20_000

/**
 * Opens the database of a folder. `durable` false doesn't wait for the disk: for data that nobody will miss. `vaultKey` opens the
 * secrets that it keeps. A transaction that brings the process down or takes too long costs only itself: the process starts anew, and
 * the others go on.
 */
export async function openDatabase(folder: string, { durable = true, limit = LIMIT_MS, vaultKey = '' } = {}): Promise<Database> {
  const waiting = new Map<number, Request>()
  let last = 0
  let failure: Error | null = null
  let closing = false
  let worker: Worker | null = null
  let lose: (error: Error) => void
  const lost = new Promise<Error>(resolve => {
    lose = resolve
  })

  function end(error: Error) {
    failure ??= error
    if (!closing) lose(failure)
    for (const request of waiting.values()) request.reject(failure)
    waiting.clear()
  }

  const start = () =>
    new Promise<void>((ready, fail) => {
      const started = new Worker(new URL('./database-worker.mjs', import.meta.url), {
        workerData: { folder, durable, vaultKey },
        execArgv: [],
      })
      let running: number | null = null
      let fault: { message: string; code?: string } = { message: 'The database process ended' }
      let timer: NodeJS.Timeout | undefined
      started.on('message', ({ id, begun, result, error, isReady }) => {
        if (isReady) {
          worker = started
          for (const { message } of waiting.values()) started.postMessage(message)
          return ready()
        }
        if (begun) {
          running = id
          if (begun !== 'transaction') return
          timer = setTimeout(() => {
            fault = { message: 'canceling statement due to statement timeout', code: '57014' }
            void started.terminate()
          }, waiting.get(id)?.message.limit ?? limit)
          return
        }
        clearTimeout(timer)
        running = null
        const request = waiting.get(id)
        waiting.delete(id)
        if (error) request?.reject(new DatabaseError(error))
        else request?.resolve(result as never)
      })
      started.on('error', error => {
        fault = error
      })
      started.on('exit', () => {
        clearTimeout(timer)
        if (worker !== started) return fail(fault instanceof Error ? fault : new Error(fault.message))
        worker = null
        if (closing && waiting.size === 0) return end(new Error('The database is closed'))
        console.error(`The database starts again: ${fault.message}`)
        if (running !== null) {
          waiting.get(running)?.reject(new DatabaseError(fault))
          waiting.delete(running)
        }
        start().catch(end)
      })
    })
  await start()

  const ask = <T>(kind: string, request: object = {}) =>
    new Promise<T>((resolve, reject) => {
      if (failure || closing) return reject(failure ?? new Error('The database is closed'))
      const message = { id: ++last, kind, ...request }
      waiting.set(message.id, { message, resolve, reject })
      worker?.postMessage(message)
    })

  return {
    transaction: (statements, readOnly = false, limit) => ask('transaction', { statements, readOnly, limit }),
    script: text => ask('script', { text }),
    lost,
    close: async () => {
      if (failure) return
      const closed = ask('close')
      // What is asked from now on would start the process anew, on a folder that others may have opened by then.
      closing = true
      await closed
    },
  }
}
