import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import type { AddressInfo, Socket } from 'node:net'
import { join, resolve } from 'node:path'
import { fileURLToPath } from 'node:url'
import buildContent from '../content/scripts/build.ts'
import { listOf } from '../content/scripts/faults.ts'
import { createTools } from '../mcp/tools.ts'
import { createBackend } from './backend.ts'
import { localConfiguration } from './configuration.ts'
import { openData } from './database/data.ts'
import { type Database, DatabaseError } from './database/database.ts'
import { StartError } from './database/folder.ts'
import { allowed, failureReply, json, type Reply, readCall, send } from './http.ts'
import { createPage } from './page.ts'
import { createAiProvider } from './stand-ins/ai-provider.ts'
import { createMediaRooms, MEDIA_ROOMS } from './stand-ins/media-rooms.ts'
import { speech } from './stand-ins/speech.ts'

export const ROOT = resolve(fileURLToPath(new URL('../', import.meta.url)))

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
  /** null keeps nothing. */
  dataDir: string | null
  /** `built` serves dist/, `dev` the sources with hot reload. */
  page?: 'built' | 'dev' | 'none'
  /** So many times as long as the hosted service a request may keep the database: for tests on a busy machine. */
  patience?: number
  /** Without the learning content a system starts in a tenth of the time. */
  content?: boolean
}

type Answer = (request: IncomingMessage, response: ServerResponse) => Promise<Reply | null>

/** Starts to listen before anything is touched: a port that somebody else has must not cost more than a message. */
export async function startServer({ port, dataDir, page = 'none', patience = 1, content = true }: ServerOptions): Promise<RunningServer> {
  let answer: Promise<Answer>
  const server = createServer(async (request, response) => {
    try {
      const reply = await (await answer)(request, response).catch(error => {
        if (error === request.errored || !server.listening) throw error
        return refusalReply(error)
      })
      if (reply) await send(response, reply, request.method)
    } catch {
      // Who asked has gone, or the answer broke off.
      response.destroy()
    }
  })
  const url = await listen(server, port)
  const connections = new Set<Socket>()
  server.on('connection', connection => {
    connections.add(connection)
    connection.once('close', () => connections.delete(connection))
  })
  const stopListening = () => {
    for (const connection of connections) connection.destroy()
    return new Promise<void>(done => server.close(() => done()))
  }

  const opening = open(server, url, dataDir, page, patience, content)
  answer = opening.then(system => system.answer)
  answer.catch(() => undefined)
  const { db, keys, close } = await opening.catch(error => stopListening().then(() => Promise.reject(error)))
  return {
    url,
    db,
    publishableKey: keys.publishableKey,
    serviceKey: keys.serviceKey,
    serviceRequest: async (path, { method, body, prefer } = {}) => {
      const headers = { apikey: keys.serviceKey, 'Content-Type': 'application/json', ...(prefer && { Prefer: prefer }) }
      const text = body === undefined ? undefined : JSON.stringify(body)
      const reply = await fetch(url + path, { method: method ?? (text ? 'POST' : 'GET'), headers, body: text })
      const found = await reply.text()
      if (!reply.ok) throw new Error(`${path}: ${reply.status} ${found}`)
      return found ? JSON.parse(found) : null
    },
    close: () => stopListening().then(close),
  }
}

async function open(server: Server, url: string, dataDir: string | null, page: ServerOptions['page'], patience: number, content: boolean) {
  await buildContent(undefined, undefined, faults => {
    console.error(`${listOf(faults)}\nUntil this is corrected, the content stays as it was.`)
  })
  const supabase = join(ROOT, 'supabase')
  const { db, keys, close } = await openData(dataDir, supabase, content)
  // What the AI was asked for has ended with the process before: nobody waits until it counts as lost.
  await db.script(`update public.ai_operations set started_at = started_at - interval '10 minutes' where state = 'running'`)
  const backend = await createBackend(db, keys, supabase, url, patience, dataDir === null)
  const aiProvider = createAiProvider(db)
  const mediaRooms = createMediaRooms(keys.serviceKey)
  const tools = createTools({ url, serviceKey: keys.serviceKey })
  const configuration = localConfiguration(url, keys.publishableKey, page === 'dev')
  const vite = page === 'dev' ? await (await import('./dev.ts')).startVite(ROOT, server, dataDir) : null
  const files = page === 'built' ? createPage(join(ROOT, 'dist')) : null

  server.on('upgrade', (request, socket, head) => {
    const path = request.url?.split('?')[0]
    if (path === MEDIA_ROOMS) mediaRooms.connect(request, socket, head)
    else if (path === '/article-bridge') tools.connect(request, socket, head)
    // The page's sources have a line of their own while they are worked on.
    else if (!vite) socket.destroy()
  })

  const answer: Answer = async (request, response) => {
    const path = request.url?.split('?')[0] ?? '/'
    if (/^\/(auth|rest|storage|functions)\/v1\//.test(path)) {
      return request.method === 'OPTIONS' ? allowed(request) : backend(request)
    }
    if (path.startsWith('/ai-provider/v1/')) return request.method === 'OPTIONS' ? allowed(request) : aiProvider(await readCall(request))
    if (mediaRooms.handles(path)) return mediaRooms.answer(request)
    if (path === '/mcp') return tools.answer(request)
    if (path === '/speech') return speech(await readCall(request))
    if (path === '/configuration.js') return configuration(request)
    if (files) return files(request)
    if (!vite) return { status: 404 }
    vite.middlewares(request, response)
    return null
  }
  return { answer, db, keys, close: () => Promise.resolve(vite?.close()).then(close) }
}

/** Only this machine is let in. */
async function listen(server: Server, port: number): Promise<string> {
  await new Promise<void>((done, fail) => {
    server.once('error', error => {
      const taken = (error as NodeJS.ErrnoException).code === 'EADDRINUSE'
      const reason = taken ? `Port ${port} is in use` : `Port ${port} cannot be used (${error.message})`
      fail(new StartError(`${reason}: set PORT to another one.`))
    })
    server.listen(port, '127.0.0.1', done)
  })
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`
}

function refusalReply(error: unknown): Reply {
  // A value that Postgres can't take, such as a text with a zero byte or one that is too long.
  if (error instanceof DatabaseError && /^(22|23514)/.test(error.code)) return json({ message: error.message }, 400)
  if (error instanceof RangeError) return json({ message: 'The request is nested too deeply' }, 400)
  return failureReply(error)
}
