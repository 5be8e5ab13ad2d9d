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
import { scopeTitles } from '../../src/assistant_app/connections/remote-setup.ts'
import { isThisMachine } from '../../src/cloud/configuration.ts'
import { allowed, json, type Reply, readCall, withoutFlood } from '../http.ts'
import { ARTICLE_TOOLS } from './articles.ts'
import { askBackend, type ToolKey } from './backend.ts'
import { createPages, ToolFailure } from './pages.ts'

const LARGEST_REQUEST = 16 * 1024 * 1024
/** Texts are long, but few. The protocol's own checks of many more would keep everybody waiting for seconds. */
const MOST_VALUES = 20_000
const KEY_REFUSED = '密钥缺失、已撤销或到期，请在词屿的“外部工具”页面新建密钥'
/** AI clients cut longer results short, some of them in the middle. */
const LONGEST_PIECE = 8000
/** Requests of one account that are being received. */
const MOST_REQUESTS = 10

export interface ToolOptions {
  /** The backend that knows accounts and keys. */
  url: string
  serviceKey: string
  /** Where the application's pages are; without any, on this machine. */
  origins?: string[]
}

interface ArticleAnswer {
  content: string
  translation: string
}

/** Original and translation from this place on, and where the next piece begins. */
function pieceOf(article: ArticleAnswer, offset: number) {
  const end = offset + LONGEST_PIECE
  const [content, translation] = [article.content.slice(offset, end), article.translation.slice(offset, end)]
  const more = Math.max(article.content.length, article.translation.length) > end
  return { ...article, content, translation, ...(more && { nextOffset: end }) }
}

/** The tools with which AI clients of learners reach the application: these below `/mcp`, its pages below `/article-bridge`. */
export function createTools({ url, serviceKey, origins }: ToolOptions) {
  const backend = askBackend(url, serviceKey)
  const pages = createPages(backend)
  const receiving = new Map<string, number>()
  /** Calls that their clients can still take back. */
  const running = new Map<string, AbortController>()

  /** A page of anybody else may neither send a visitor's browser here nor pass for this machine under a name of its own. */
  function isWelcome({ headers }: IncomingMessage): boolean {
    const { origin, host } = headers
    if (origins) return !origin || origins.includes(origin)
    return isThisMachine(`http://${host}`) && (!origin || isThisMachine(origin))
  }

  /** Every request comes here with its key, and is judged by what that opens now: between two requests nothing is remembered. */
  async function answer(request: IncomingMessage): Promise<Reply> {
    if (!isWelcome(request)) return json({ message: 'This origin is not allowed' }, 403)
    if (request.method === 'OPTIONS') return allowed(request)
    const secret = /^Bearer (\S+)$/i.exec(request.headers.authorization ?? '')?.[1] ?? ''
    const key = await backend.findKey(secret)
    // Not 401: for that, clients look for a sign-in that doesn't exist, and tell of its absence instead of the key's.
    if (!key) return json({ jsonrpc: '2.0', id: null, error: { code: -32001, message: KEY_REFUSED } }, 403)
    if (request.method !== 'POST') return { status: 405, headers: { Allow: 'POST' } }

    const others = receiving.get(key.user_id) ?? 0
    if (others >= MOST_REQUESTS) return json({ message: 'Too many requests at once' }, 429)
    receiving.set(key.user_id, others + 1)
    const { body } = await readCall(request, LARGEST_REQUEST)
      .then(call => withoutFlood(call, MOST_VALUES))
      .finally(() => {
        const left = receiving.get(key.user_id)! - 1
        if (left) receiving.set(key.user_id, left)
        else receiving.delete(key.user_id)
      })

    // A client names the session in which it takes a call back.
    const session = String(request.headers['mcp-session-id'] ?? randomUUID())
    const transport = new WebStandardStreamableHTTPServerTransport({ maxRequestBodySize: LARGEST_REQUEST })
    await serverFor(key, `${key.id} ${session}`, async () => Boolean(await backend.findKey(secret))).connect(transport)
    const headers = Object.entries(request.headers).filter((header): header is [string, string] => typeof header[1] === 'string')
    const reply = await transport.handleRequest(
      new Request('http://localhost/mcp', { method: 'POST', headers, body: new Uint8Array(body) }),
    )
    return { status: reply.status, headers: { ...Object.fromEntries(reply.headers), 'mcp-session-id': session }, body: reply.body }
  }

  function serverFor(key: ToolKey, session: string, stillValid: () => Promise<boolean>) {
    const may = (scopes: readonly string[]) => scopes.some(scope => key.scopes.includes(scope))
    const server = new Server(
      { name: 'quillora', title: '词屿', version: '1.0.0' },
      {
        capabilities: { tools: {} },
        instructions: `词屿的文章工具。当前密钥的权限：${scopeTitles(key.scopes)}。缺少权限时，请用户在词屿的“外部工具”页面新建密钥。`,
      },
    )
    server.setRequestHandler(ListToolsRequestSchema, () => ({
      tools: Object.entries(ARTICLE_TOOLS)
        .filter(([, { scopes }]) => may(scopes))
        .map(([name, { title, description, acts = false, properties, required }]) => ({
          ...{ name, title, description },
          annotations: { readOnlyHint: !acts },
          inputSchema: { type: 'object' as const, properties, required: [...(required ?? [])] },
        })),
    }))

    async function run(name: string, given: Record<string, unknown>, signal: AbortSignal): Promise<object> {
      const tool = Object.hasOwn(ARTICLE_TOOLS, name) && ARTICLE_TOOLS[name]
      if (!tool) throw new ToolFailure('TOOL_NOT_FOUND', `没有名为 ${name} 的工具`)
      if (!may(tool.scopes)) throw new ToolFailure('SCOPE_REQUIRED', `密钥缺少权限：${scopeTitles(tool.scopes)}`)
      if (!tool.method) return { devices: pages.devices(key.user_id) }
      const missing = tool.required?.find(field => (given[field] ?? null) === null)
      if (missing) throw new ToolFailure('INVALID_INPUT', `缺少参数 ${missing}`)
      const { deviceId, ...params } = Object.fromEntries(Object.entries(given).filter(([field]) => Object.hasOwn(tool.properties, field)))
      const result = await pages.ask(key.user_id, deviceId, tool.method, params, signal)
      if (!(await stillValid())) throw new ToolFailure('KEY_INVALID', '密钥已撤销或到期')
      return tool.method === 'articles.get' ? pieceOf(result as ArticleAnswer, Number(given.offset) || 0) : result
    }

    server.setRequestHandler(CallToolRequestSchema, async ({ params }, { requestId }): Promise<CallToolResult> => {
      const call = `${session} ${requestId}`
      const taken = new AbortController()
      running.set(call, taken)
      const tell = (value: object, isError = false) => ({ content: [{ type: 'text' as const, text: JSON.stringify(value) }], isError })
      try {
        return tell(await run(params.name, params.arguments ?? {}, taken.signal))
      } catch (error) {
        if (error instanceof ToolFailure) return tell({ code: error.code, message: error.message }, true)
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
