/*
 * Starts an HTTP server that gives `/mcp` to the tools' `answer` and upgrades on `/article-bridge`
 * to their `connect`; other paths get a 404 or a closed socket. The server is returned once it
 * listens, so a caller can read its port and close it.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { failureReply, json, send } from '../server/http.ts'
import { createTools } from './tools.ts'

/** Runs the remote tools beside a hosted backend, by the settings of the environment. */
export default async function serveTools(env = process.env) {
  const { SUPABASE_URL: url, SUPABASE_SERVICE_ROLE_KEY: serviceKey, PAGE_ORIGINS, HOST = '127.0.0.1', PORT = '4174' } = env
  if (!url || !serviceKey || !PAGE_ORIGINS) throw new Error('SUPABASE_URL, SUPABASE_SERVICE_ROLE_KEY and PAGE_ORIGINS must be set.')
  const tools = createTools({ url, serviceKey, origins: PAGE_ORIGINS.split(/[\s,]+/).filter(Boolean) })
  const server = createServer(async (request, response) => {
    const reply = request.url?.split('?')[0] === '/mcp' ? tools.answer(request) : json({ message: 'Not found' }, 404)
    // A rejected answer becomes a reply here; the plain 404 takes the same way.
    const told = await Promise.resolve(reply).catch(failureReply)
    await send(response, told, request.method).catch(() => response.destroy())
  })
  server.on('upgrade', (request, socket, head) => {
    if (request.url?.startsWith('/article-bridge?')) tools.connect(request, socket, head)
    else socket.destroy()
  })
  // A port that is taken rejects here through `error` instead of leaving the caller waiting.
  await new Promise<void>((done, fail) => server.once('error', fail).listen(Number(PORT), HOST, done))
  const { address, port } = server.address() as AddressInfo
  console.log(`The remote tools listen on ${address}:${port}`)
  return server
}
