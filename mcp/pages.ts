import { randomUUID } from 'node:crypto'
import type { IncomingMessage } from 'node:http'
import type { Duplex } from 'node:stream'
import { type WebSocket, WebSocketServer } from 'ws'
import { isFlood } from '../server/http.ts'
import { watchLine } from '../server/line.ts'
import type { ToolBackend } from './backend.ts'
import { ToolFailure } from './tool.ts'

const PROTOCOL = 'quillora.article.v1'
const TOKEN = 'quillora-token.'

const LARGEST_MESSAGE = 32 * 1024 * 1024
const MOST_PAGES = 20
/** Requests of one account that wait for an answer. */
const MOST_REQUESTS = 10
/** Pages refuse what is more than two minutes ahead by their own clocks: near the middle, these may be off. Many clients wait a minute. */
const PATIENCE_MS = 50_000
const BEAT_MS = 30_000
/** The longest time that a timer takes. */
const LONGEST_TIMER_MS = 2 ** 31 - 1

interface Answer {
  ok?: unknown
  result?: unknown
  error?: { code?: unknown; message?: unknown }
}
interface Page {
  deviceId: string
  deviceName: string
  socket: WebSocket
  waiting: Map<string, (answer: Answer) => void>
}

const unknown = { code: 'OPERATION_RESULT_UNKNOWN', message: '设备没有回答，结果尚未确认；写入请按原 operationId 查询' }

/** When the token ends, in milliseconds. The backend has found it valid. */
const endOf = (token: string) => Number(JSON.parse(String(Buffer.from(token.split('.')[1] ?? '', 'base64url'))).exp) * 1000

/** The application's open pages, each with one line to here. Articles lie only on their devices: what is asked of them goes to a page. */
export function createPages({ findAccount }: Pick<ToolBackend, 'findAccount'>) {
  const accounts = new Map<string, Set<Page>>()
  const sockets = new WebSocketServer({ noServer: true, maxPayload: LARGEST_MESSAGE, handleProtocols: () => PROTOCOL })

  /** Lets a page in that proves its account with the token of its session. */
  async function connect(request: IncomingMessage, socket: Duplex, head: Buffer) {
    const refuse = (status: string) => socket.end(`HTTP/1.1 ${status}\r\nConnection: close\r\nContent-Length: 0\r\n\r\n`)
    const { searchParams } = new URL(request.url ?? '', 'http://localhost')
    const [deviceId, deviceName] = ['deviceId', 'deviceName'].map(name => searchParams.get(name) ?? '') as [string, string]
    const offered = (request.headers['sec-websocket-protocol'] ?? '').split(',').map(name => name.trim())
    const token = offered.find(protocol => protocol.startsWith(TOKEN))?.slice(TOKEN.length)
    if (!offered.includes(PROTOCOL) || !/^[\da-f-]{36}$/i.test(deviceId) || !/^\P{C}{1,100}$/u.test(deviceName)) {
      return refuse('400 Bad Request')
    }
    try {
      const account = token && (await findAccount(token))
      if (!account) return refuse('401 Unauthorized')
      if ((accounts.get(account)?.size ?? 0) >= MOST_PAGES) return refuse('429 Too Many Requests')
      sockets.handleUpgrade(request, socket, head, line =>
        keep(account, { deviceId, deviceName, socket: line, waiting: new Map() }, endOf(token)),
      )
    } catch {
      refuse('503 Service Unavailable')
    }
  }

  function keep(account: string, page: Page, end: number) {
    const { socket, waiting } = page
    const pages = accounts.get(account) ?? new Set()
    accounts.set(account, pages.add(page))
    const over = setTimeout(() => socket.close(1008, 'The session has expired'), Math.min(end - Date.now(), LONGEST_TIMER_MS))
    watchLine(socket, BEAT_MS)
    socket.on('error', () => socket.terminate())
    socket.on('close', () => {
      clearTimeout(over)
      pages.delete(page)
      if (pages.size === 0) accounts.delete(account)
      for (const settle of waiting.values()) settle({ error: unknown })
    })
    socket.on('message', data => {
      // Only answers are read: a page that wasn't asked, or sends a flood, would keep all others waiting.
      if (waiting.size === 0) return
      if (isFlood(data as Buffer)) return socket.terminate()
      try {
        const { type, requestId, ...answer } = JSON.parse(String(data))
        if (type === 'result') waiting.get(requestId)?.(answer)
      } catch {
        // No answer.
      }
    })
  }

  /** The latest page of each device: all tabs of a browser are one. */
  const pagesOf = (account: string) => new Map([...(accounts.get(account) ?? [])].map(page => [page.deviceId, page]))

  function choose(account: string, deviceId: unknown): Page {
    const pages = pagesOf(account)
    const page = deviceId ? pages.get(String(deviceId)) : [...pages.values()][0]
    if (!page) throw new ToolFailure('DEVICE_OFFLINE', '设备不在线，请在文章所在的设备上打开词屿并保持联网')
    if (!deviceId && pages.size > 1) throw new ToolFailure('DEVICE_REQUIRED', '有多台设备在线，请用 deviceId 指明一台')
    return page
  }

  return {
    connect,
    devices: (account: string) => [...pagesOf(account).values()].map(({ deviceId, deviceName }) => ({ deviceId, deviceName })),

    /** What the account's page on this device answers; without a device, its only one. The signal ends the request there, too. */
    async ask(account: string, deviceId: unknown, method: string, params: object, signal: AbortSignal): Promise<object> {
      const { socket, waiting, ...page } = choose(account, deviceId)
      const running = [...(accounts.get(account) ?? [])].reduce((sum, { waiting }) => sum + waiting.size, 0)
      if (running >= MOST_REQUESTS) throw new ToolFailure('TOO_MANY_REQUESTS', '同时进行的文章操作过多，请稍后重试')
      const requestId = randomUUID()
      const say = (message: object) => socket.send(JSON.stringify({ requestId, ...message }), () => undefined)
      // Node 20 forgets a signal that is joined from these two before its time is over.
      const ends = [signal, AbortSignal.timeout(PATIENCE_MS)]
      const answer = await new Promise<Answer>(settle => {
        waiting.set(requestId, settle)
        for (const end of ends) {
          end.addEventListener('abort', () => {
            if (waiting.has(requestId)) say({ type: 'cancel' })
            settle({ error: unknown })
          })
        }
        say({ type: 'request', method, params, deadlineAt: Date.now() + PATIENCE_MS })
      })
      waiting.delete(requestId)
      if (answer.ok === true) return { deviceId: page.deviceId, ...(answer.result as object) }
      const { code, message } = { ...unknown, ...answer.error }
      throw new ToolFailure(String(code), String(message))
    },
  }
}
export type Pages = ReturnType<typeof createPages>
