import { createServer, type IncomingMessage } from 'node:http'
import type { AddressInfo } from 'node:net'
import { type Reply, send } from '../../server/http.ts'

export interface Site {
  url: string
  close(): void
}

/** Answers at an address of its own on this machine. What throws breaks the connection off. */
export async function serve(answer: (request: IncomingMessage) => Promise<Reply>): Promise<Site> {
  const server = createServer(async (request, response) => {
    try {
      await send(response, await answer(request), request.method)
    } catch {
      request.destroy()
    }
  })
  await new Promise<void>(done => server.listen(0, '127.0.0.1', done))
  return { url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/`, close: () => server.close() }
}
