import { startServer } from '../../server/server.ts'
import { enterDemonstrationRelay } from '../../server/stand-ins/demonstration.ts'

export interface Backend {
  url: string
  publishableKey: string
  serviceKey: string
}

/** The tests' backend, for as long as the process that has started this one wants it. */
export default async function serve() {
  const server = await startServer({ port: 0, dataDir: null, page: 'none', patience: 20 })
  await enterDemonstrationRelay(server.db, server.url)
  process.env.SPEECH_URL = `${server.url}/speech`
  process.once('disconnect', () => server.close().finally(() => process.exit()))
  const { url, publishableKey, serviceKey } = server
  process.send!({ url, publishableKey, serviceKey } satisfies Backend)
}
