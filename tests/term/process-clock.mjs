// Gives this process the time of the term, and every thread that it starts: the database is one.
import { syncBuiltinESMExports } from 'node:module'
import threads from 'node:worker_threads'
import './clock.js'

const { Worker } = threads
threads.Worker = class extends Worker {
  constructor(file, options) {
    super(new URL('./thread.mjs', import.meta.url), { ...options, argv: [String(file), String(globalThis.aheadMs)] })
  }
}
syncBuiltinESMExports()
