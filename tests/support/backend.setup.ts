import { fork } from 'node:child_process'
import { once } from 'node:events'
import type { TestProject } from 'vitest/node'
import type { Backend } from './backend.ts'

declare module 'vitest' {
  export interface ProvidedContext {
    /** A running backend with the schema and the learning content, shared by all tests: each uses accounts of its own. */
    backendUrl: string
    publishableKey: string
    serviceKey: string
  }
}

/** In a process of its own: this one hands out the modules of all pages, and whoever asks the backend would wait behind them. */
function start() {
  const child = fork('server/run.mjs', ['tests/support/backend.ts'])
  const ended = once(child, 'exit')
  const answer = Promise.race([once(child, 'message'), ended.then(() => Promise.reject(new Error('The backend did not start')))])
  return {
    started: answer.then(([backend]) => backend as Backend),
    async end() {
      if (child.connected) child.disconnect()
      await ended
    },
  }
}

// Each project of a test run sets up for itself; one backend is enough for all.
const shared = globalThis as { quilloraBackend?: ReturnType<typeof start> & { users: number } }

export default async function setup(project: TestProject) {
  const backend = (shared.quilloraBackend ??= { ...start(), users: 0 })
  backend.users += 1
  const { url, publishableKey, serviceKey } = await backend.started
  project.provide('backendUrl', url)
  project.provide('publishableKey', publishableKey)
  project.provide('serviceKey', serviceKey)
  return async () => {
    backend.users -= 1
    if (backend.users > 0) return
    delete shared.quilloraBackend
    await backend.end()
  }
}
