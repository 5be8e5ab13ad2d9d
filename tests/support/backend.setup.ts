import type { TestProject } from 'vitest/node'
import { type RunningServer, startServer } from '../../server/server.ts'
import { enterDemonstrationRelay } from '../../server/stand-ins/demonstration.ts'

declare module 'vitest' {
  export interface ProvidedContext {
    /** A running backend with the schema and the learning content, shared by all tests: each uses accounts of its own. */
    backendUrl: string
    publishableKey: string
    serviceKey: string
  }
}

// Each project of a test run sets up for itself; one server is enough for all.
const shared = globalThis as { quilloraBackend?: { server: Promise<RunningServer>; users: number } }

async function start() {
  const server = await startServer({ port: 0, dataDir: null, page: 'none', patience: 20 })
  await enterDemonstrationRelay(server.db, server.url)
  process.env.SPEECH_URL = `${server.url}/speech`
  return server
}

export default async function setup(project: TestProject) {
  const backend = (shared.quilloraBackend ??= { server: start(), users: 0 })
  backend.users += 1
  const server = await backend.server
  project.provide('backendUrl', server.url)
  project.provide('publishableKey', server.publishableKey)
  project.provide('serviceKey', server.serviceKey)
  return async () => {
    backend.users -= 1
    if (backend.users > 0) return
    delete shared.quilloraBackend
    await server.close()
  }
}
