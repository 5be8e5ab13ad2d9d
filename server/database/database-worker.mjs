// Postgres in a thread of its own, so that a long statement doesn't keep the page waiting. It works through whole transactions, one
// after the other.
import fs from 'node:fs'
import { parentPort, workerData } from 'node:worker_threads'
import { PGlite } from '@electric-sql/pglite'
import { pgcrypto } from '@electric-sql/pglite/contrib/pgcrypto'
import { NodeFS } from '@electric-sql/pglite/nodefs'

const CHECKPOINT_MS = 5 * 60_000
const DAY_MS = 24 * 3600_000

/** PGlite's own file system leaves out the wait for the disk, on which an acknowledged write rests. */
class DurableFS extends NodeFS {
  async init(pg, options) {
    const { emscriptenOpts } = await super.init(pg, options)
    const syncToDisk = module => {
      const { FS, NODEFS } = module
      NODEFS.stream_ops.fsync = stream => {
        // Windows syncs no folder, and no file that is open for reading only.
        const readOnly = process.platform === 'win32' && (stream.flags & 3) === 0
        if (readOnly && !FS.isFile(stream.node.mode)) return 0
        const handle = readOnly ? fs.openSync(NODEFS.realPath(stream.node), 'r+') : stream.nfd
        fs.fsyncSync(handle)
        if (readOnly) fs.closeSync(handle)
        return 0
      }
    }
    return { emscriptenOpts: { ...emscriptenOpts, preRun: [...emscriptenOpts.preRun, syncToDisk] } }
  }
}

const { folder, durable, vaultKey } = workerData
const db = await PGlite.create({
  extensions: { pgcrypto },
  ...(durable
    ? {
        fs: new DurableFS(folder),
        startParams: [...PGlite.defaultStartParams.filter(word => word !== '-F'), '-c', 'wal_sync_method=fsync'],
      }
    : { dataDir: folder }),
})
await db.exec(`set timezone = 'UTC'`)
// Nobody reads Postgres's own log, and it takes seconds to write a refused text of megabytes there, letter by letter.
await db.exec('set log_min_messages = panic')
await db.query(`select set_config('vault.key', $1, false)`, [vaultKey])

// PGlite goes on after a fault that is none of Postgres's own errors, such as a full stack, and answers as if all were well. What is in
// memory can't be trusted then: the process ends, and what was acknowledged is on the disk.
const step = db.mod._PostgresMainLoopOnce
db.mod._PostgresMainLoopOnce = () => {
  try {
    step()
  } catch (error) {
    if (error.status === undefined) process.exit(1)
    throw error
  }
}

const work = {
  async transaction({ statements, readOnly }) {
    await db.exec(readOnly ? 'begin read only' : 'begin')
    try {
      const results = []
      for (const { text, values } of statements) results.push((await db.query(text, values)).rows)
      await db.exec('commit')
      return results
    } catch (error) {
      await db.exec('rollback')
      throw error
    }
  },
  async script({ text }) {
    await db.exec(text)
  },
  async close() {
    await db.close()
  },
}

let queue = Promise.resolve()
let changed = false
parentPort.on('message', ({ id, kind, ...request }) => {
  queue = queue.then(async () => {
    changed ||= !request.readOnly
    parentPort.postMessage({ id, begun: kind })
    try {
      parentPort.postMessage({ id, result: await work[kind](request) })
    } catch (error) {
      const { message, code, detail, hint } = error
      parentPort.postMessage({ id, error: { message, code, detail, hint } })
    }
    if (kind === 'close') process.exit(0)
  })
})

// Postgres in one process has no helpers of its own: the log would grow for ever, and dead rows would stay.
async function maintain() {
  if (Date.now() - vacuumed > DAY_MS) {
    vacuumed = Date.now()
    await db.exec('vacuum analyze')
  }
  // One session serves everybody for months, and keeps the plans of its procedures: those from when a table was empty take seconds by now.
  await db.exec('discard plans')
  await db.exec('checkpoint')
}
let vacuumed = 0
if (durable) {
  setInterval(() => {
    if (!changed) return
    changed = false
    queue = queue.then(maintain).catch(console.error)
  }, CHECKPOINT_MS).unref()
}
parentPort.postMessage({ isReady: true })
