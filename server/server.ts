import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { createAuth, type Keys } from './auth.ts'
import { localConfiguration } from './configuration.ts'
import { openData } from './data.ts'
import type { Database } from './database.ts'
import { createFunctions } from './functions.ts'
import { allowed, type Call, Refusal, type Reply, readCall, send } from './http.ts'
import { createPage } from './page.ts'
import { readCatalogue } from './rest/catalogue.ts'
import { type Caller, createRest } from './rest/rest.ts'
import { readSettings } from './settings.ts'
import { createStorage } from './storage.ts'
import { type Claims, readToken } from './tokens.ts'

export const ROOT = fileURLToPath(new URL('../', import.meta.url)).replace(/[/\\]$/, '')

/** A running system: the page and its backend behind one address. */
export interface RunningServer {
  url: string
  publishableKey: string
  /** Stands for the service role, which row level security does not bind. Never leaves this machine. */
  serviceKey: string
  db: Database
  /** Sends a request with the service key and gives the parsed answer; fails on any status outside 2xx. */
  serviceRequest(path: string, init?: { method?: string; body?: unknown; prefer?: string }): Promise<unknown>
  close(): Promise<void>
}

export interface ServerOptions {
  /** 0 picks a free port. */
  port: number
  /** null keeps everything in memory. */
  dataDir: string | null
  /** `built` serves dist/, `dev` the sources with hot reload. */
  page?: 'built' | 'dev' | 'none'
}

export async function startServer({ port, dataDir, page = 'none' }: ServerOptions): Promise<RunningServer> {
  const supabase = join(ROOT, 'supabase')
  const { db, keys, release } = await openData(dataDir, supabase)
  let url = ''
  const backend = createBackend(db, keys, await readCatalogue(db), supabase, () => url)
  const files = createPage(join(ROOT, 'dist'))
  const configuration = localConfiguration(keys.publishableKey)

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<Reply | null> {
    const path = (request.url ?? '/').split('?')[0]!
    if (/^\/(auth|rest|storage|functions)\/v1\//.test(path)) {
      return request.method === 'OPTIONS' ? allowed(request) : backend(await readCall(request))
    }
    if (path === '/configuration.js') return configuration
    if (vite) {
      vite.middlewares(request, response)
      return null
    }
    if (page === 'built') return files(decode(path), request)
    return { status: 404 }
  }

  const server = createServer(async (request, response) => {
    try {
      const reply = await answer(request, response).catch(refusal => {
        if (!(refusal instanceof Refusal)) console.error(refusal)
        const { status, body } = refusal instanceof Refusal ? refusal : { status: 500, body: { message: 'The server failed' } }
        return { status, headers: { 'Content-Type': 'application/json; charset=utf-8' }, body: JSON.stringify(body) }
      })
      if (reply) await send(response, reply, request.method)
    } catch (error) {
      // Who asked has gone, or the answer broke off.
      response.destroy(error as Error)
    }
  })
  const vite = page === 'dev' ? await (await import('./dev.ts')).startVite(ROOT, server) : null

  await new Promise<void>((resolve, reject) => {
    server.once('error', reject)
    server.listen(port, '127.0.0.1', resolve)
  })
  url = `http://localhost:${(server.address() as AddressInfo).port}`

  return {
    url,
    db,
    publishableKey: keys.publishableKey,
    serviceKey: keys.serviceKey,
    serviceRequest: async (path, { method, body, prefer } = {}) => {
      const headers = { apikey: keys.serviceKey, 'Content-Type': 'application/json', ...(prefer && { Prefer: prefer }) }
      const reply = await fetch(url + path, {
        method: method ?? (body ? 'POST' : 'GET'),
        headers,
        body: body === undefined ? undefined : JSON.stringify(body),
      })
      const text = await reply.text()
      if (!reply.ok) throw new Error(`${path}: ${reply.status} ${text}`)
      return text ? JSON.parse(text) : null
    },
    close: async () => {
      await vite?.close()
      server.closeAllConnections()
      await new Promise(resolve => server.close(resolve))
      await db.close()
      await release()
    },
  }
}

function decode(path: string): string {
  try {
    return decodeURIComponent(path)
  } catch {
    throw new Refusal(400, { message: 'The address is malformed' })
  }
}

/** The interfaces of the hosted service. */
function createBackend(db: Database, keys: Keys, catalogue: Awaited<ReturnType<typeof readCatalogue>>, folder: string, url: () => string) {
  const settings = readSettings(folder)
  const auth = createAuth(db, keys, settings)
  const rest = createRest(db, catalogue, settings)
  const storage = createStorage(db)
  const functions = createFunctions(join(folder, 'functions'), keys, url)

  return async function backend(call: Call): Promise<Reply> {
    const open = call.path.startsWith('/storage/v1/object/public/') || settings.openFunctions.has(call.path.split('/')[3]!)
    if (open) return call.path.startsWith('/functions/') ? functions(call) : storage(call, { role: 'anon', claims: {} })

    const key = String(call.headers.apikey ?? '')
    if (key !== keys.publishableKey && key !== keys.serviceKey) {
      throw new Refusal(401, { message: key ? 'Invalid API key' : 'No API key found in request', hint: 'Send the `apikey` header.' })
    }
    const bearer = /^Bearer (.+)$/i.exec(String(call.headers.authorization ?? ''))?.[1]
    const claims = bearer && bearer !== key ? readToken(bearer, keys.tokenKey) : null
    const caller = callerOf(claims, key === keys.serviceKey)
    if (call.path.startsWith('/auth/')) return auth(call, claims)
    if (call.path.startsWith('/rest/')) return rest(call, caller)
    if (call.path.startsWith('/storage/')) return storage(call, caller)
    if (caller.role === 'anon') throw new Refusal(401, { code: 401, message: 'Missing authorization header' })
    return functions(call)
  }
}

function callerOf(claims: Claims | null, service: boolean): Caller {
  if (claims) return { role: 'authenticated', claims }
  const role = service ? 'service_role' : 'anon'
  return { role, claims: { role } }
}
