import { randomUUID } from 'node:crypto'
import type { IncomingMessage } from 'node:http'
import type { Duplex } from 'node:stream'
import { Server } from '@modelcontextprotocol/sdk/server/index.js'
import { WebStandardStreamableHTTPServerTransport } from '@modelcontextprotocol/sdk/server/webStandardStreamableHttp.js'
import {
  CallToolRequestSchema,
  type CallToolResult,
  CancelledNotificationSchema,
  ListToolsRequestSchema,
} from '@modelcontextprotocol/sdk/types.js'
import { allowed, json, type Reply, readCall, withoutFlood } from '../server/http.ts'
import { scopeTitles } from '../src/assistant/connections/remote-setup.ts'
import { isThisMachine } from '../src/cloud/configuration.ts'
import { AppError } from '../src/cloud/errors.ts'
import { ARTICLE_TOOLS } from './articles.ts'
import { askBackend, scopeRequired, type ToolKey } from './backend.ts'
import { createPages } from './pages.ts'
import { invalid, MOST_VALUES, missingScopes, type Tool, ToolFailure } from './tool.ts'
import { VOCABULARY_TOOLS } from './vocabulary.ts'

const LARGEST_REQUEST = 16 * 1024 * 1024
const KEY_REFUSED = '密钥缺失、已撤销或到期，请在词屿的“外部工具”页面新建密钥'
/** Large requests of one account that are being received. */
const MOST_REQUESTS = 10
/** Clients save many notes at the same moment. */
const SMALL_REQUEST = 64 * 1024
/** With the time that the call itself may take, less than the minute that most clients wait. */
const LONGEST_TURN_MS = 20_000

export interface ToolOptions {
  /** The backend that knows accounts and keys. */
  url: string
  serviceKey: string
  /** Where the application's pages are; without any, on this machine. */
  origins?: string[]
}

/** Word books, notes and articles: everything that can be done. */
const TOOLS: Record<string, Tool> = { ...VOCABULARY_TOOLS, ...ARTICLE_TOOLS }

/** The tools with which AI clients of learners reach the application: these below `/mcp`, its pages below `/article-bridge`. */
export function createTools({ url, serviceKey, origins }: ToolOptions) {
  const backend = askBackend(url, serviceKey)
  const pages = createPages(backend)
  const receiving = new Map<string, number>()
  /** The latest call of each account. */
  const turns = new Map<string, Promise<unknown>>()
  /** Calls that their clients can still take back. */
  const running = new Map<string, AbortController>()

  /** Pages of anybody else may not be reached, nor may they pass for this machine under a name of their own. */
  function isWelcome({ headers }: IncomingMessage): boolean {
    const { origin, host } = headers
    if (origins) return !origin || origins.includes(origin)
    return isThisMachine(`http://${host}`) && (!origin || isThisMachine(origin))
  }

  /**
   * Every request comes here with its key, and is judged by what that opens now: between two requests nothing is remembered. No browser
   * sends a key by itself, so it doesn't matter whose page asks.
   */
  async function answer(request: IncomingMessage): Promise<Reply> {
    if (request.method === 'OPTIONS') return allowed(request)
    const secret = /^Bearer (\S+)$/i.exec(request.headers.authorization ?? '')?.[1] ?? ''
    const key = await backend.findKey(secret)
    // Not 401: for that, clients look for a sign-in that doesn't exist, and tell of its absence instead of the key's.
    if (!key) return json({ jsonrpc: '2.0', id: null, error: { code: -32001, message: KEY_REFUSED } }, 403)
    if (request.method !== 'POST') return { status: 405, headers: { Allow: 'POST' } }

    const small = Number(request.headers['content-length'] ?? Number.NaN) <= SMALL_REQUEST
    const others = receiving.get(key.user_id) ?? 0
    if (!small && others >= MOST_REQUESTS) return json({ message: 'Too many requests at once' }, 429)
    if (!small) receiving.set(key.user_id, others + 1)
    const { body } = await readCall(request, LARGEST_REQUEST)
      .then(call => withoutFlood(call, MOST_VALUES))
      .finally(() => {
        if (small) return
        const left = receiving.get(key.user_id)! - 1
        if (left) receiving.set(key.user_id, left)
        else receiving.delete(key.user_id)
      })

    // A client names the session in which it takes a call back.
    const session = String(request.headers['mcp-session-id'] ?? randomUUID())
    const transport = new WebStandardStreamableHTTPServerTransport({ maxRequestBodySize: LARGEST_REQUEST })
    await serverFor(key, secret, `${key.id} ${session}`).connect(transport)
    const headers = Object.entries(request.headers).filter((header): header is [string, string] => typeof header[1] === 'string')
    const reply = await transport.handleRequest(
      new Request('http://localhost/mcp', { method: 'POST', headers, body: new Uint8Array(body) }),
    )
    const told = { 'mcp-session-id': session, 'Access-Control-Expose-Headers': 'mcp-session-id' }
    return { status: reply.status, headers: { ...Object.fromEntries(reply.headers), ...told }, body: reply.body }
  }

  /** An account's calls of the backend follow each other: many at once would keep all others waiting there. */
  async function inTurn<T>(account: string, signal: AbortSignal, work: () => Promise<T>): Promise<T> {
    const before = turns.get(account)
    const latest = performance.now() + LONGEST_TURN_MS
    const turn = (async () => {
      await before?.catch(() => undefined)
      if (signal.aborted || performance.now() > latest) throw new ToolFailure('TOO_MANY_REQUESTS', '同时进行的操作过多，请稍后重试')
      return work()
    })()
    turns.set(account, turn)
    return turn.finally(() => turns.get(account) === turn && turns.delete(account))
  }

  function serverFor(key: ToolKey, secret: string, session: string) {
    const server = new Server(
      { name: 'quillora', title: '词屿', version: '1.0.0' },
      {
        capabilities: { tools: {} },
        instructions: `词屿的词书、笔记和文章工具。当前密钥的权限：${scopeTitles(key.scopes)}。缺少权限时，请用户在词屿的“外部工具”页面新建密钥。`,
      },
    )
    server.setRequestHandler(ListToolsRequestSchema, () => ({
      tools: Object.entries(TOOLS)
        .filter(([, tool]) => missingScopes(tool, key.scopes).length === 0)
        .map(([name, { title, description, acts = false, properties, required }]) => ({
          name,
          title,
          description,
          annotations: { readOnlyHint: !acts },
          inputSchema: { type: 'object' as const, properties, required: [...(required ?? [])] },
        })),
    }))

    async function run(name: string, all: Record<string, unknown>, signal: AbortSignal): Promise<object> {
      const tool = Object.hasOwn(TOOLS, name) && TOOLS[name]
      if (!tool) throw new ToolFailure('TOOL_NOT_FOUND', `没有名为 ${name} 的工具`)
      const lacking = missingScopes(tool, key.scopes)
      if (lacking.length > 0) throw scopeRequired(lacking)
      const missing = tool.required?.find(field => (all[field] ?? null) === null)
      if (missing) throw invalid(`缺少参数 ${missing}`)
      const given = Object.fromEntries(Object.entries(all).filter(([field]) => Object.hasOwn(tool.properties, field)))
      return tool.run(
        {
          devices: () => pages.devices(key.user_id),
          async page(deviceId, method, params) {
            const result = await pages.ask(key.user_id, deviceId, method, params, signal)
            if (!(await backend.findKey(secret))) throw new ToolFailure('KEY_INVALID', '密钥已撤销或到期')
            return result
          },
          backend: <T>(action: string, request: object) => inTurn(key.user_id, signal, () => backend.use<T>(secret, action, request)),
        },
        given,
      )
    }

    server.setRequestHandler(CallToolRequestSchema, async ({ params }, { requestId }): Promise<CallToolResult> => {
      const call = `${session} ${requestId}`
      const taken = new AbortController()
      running.set(call, taken)
      const tell = (value: object, isError = false) => ({ content: [{ type: 'text' as const, text: JSON.stringify(value) }], isError })
      try {
        return tell(await run(params.name, params.arguments ?? {}, taken.signal))
      } catch (error) {
        if (error instanceof ToolFailure || error instanceof AppError) return tell({ code: error.code, message: error.message }, true)
        throw error
      } finally {
        if (running.get(call) === taken) running.delete(call)
      }
    })
    server.setNotificationHandler(CancelledNotificationSchema, ({ params }) => running.get(`${session} ${params.requestId}`)?.abort())
    return server
  }

  return {
    answer,
    /** A page of the application wants to be reached. */
    connect(request: IncomingMessage, socket: Duplex, head: Buffer) {
      // Who asked may be gone before the refusal: unheard, that would end the whole process.
      socket.on('error', () => socket.destroy())
      if (isWelcome(request)) return void pages.connect(request, socket, head)
      socket.end('HTTP/1.1 403 Forbidden\r\nConnection: close\r\nContent-Length: 0\r\n\r\n')
    },
  }
}
