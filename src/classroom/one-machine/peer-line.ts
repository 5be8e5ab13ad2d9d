import { GIVE_UP_MS } from '../room-client.ts'
import type { Signal } from './peer-link.ts'

export interface Member {
  /** Of one connection: who comes back has another. */
  sid: string
  identity: string
  name?: string
  metadata?: string
}

/** What the server says. An empty message only tells that the line holds. */
export interface ServerMessage {
  /** The own place in the room, and who is there already. */
  joined?: { me: Member; others: Member[] }
  came?: Member
  /** Of whom: the `sid`. */
  left?: string
  from?: string
  signal?: Signal
}
export type PageMessage = { token: string } | { to: string; signal: Signal }

/** The server closes a line with one of these codes when the page is not to come back: the class is over, or open elsewhere. */
export const OVER = 4000
export const ELSEWHERE = 4001
const SILENCE_MS = 12_000
const RETRY_MS = 1000

interface LineOptions {
  url: string
  token: string
  heard(message: ServerMessage): void
  /** It is opened anew. */
  lost(): void
  /** It stays closed. */
  over(code?: number): void
}

/** The line to the server of a room. When it breaks, it is tried again for two minutes. */
export function openLine({ url, token, heard, lost, over }: LineOptions) {
  let socket: WebSocket | null = null
  let heardAt = 0
  let lostAt = 0
  let retry: ReturnType<typeof setTimeout> | undefined

  function connect() {
    const mine = new WebSocket(url)
    socket = mine
    lostAt ||= Date.now()
    const opened = Date.now()
    heardAt = opened
    mine.onopen = () => mine.send(JSON.stringify({ token } satisfies PageMessage))
    mine.onmessage = ({ data }) => {
      heardAt = Date.now()
      lostAt = 0
      heard(JSON.parse(data))
    }
    mine.onclose = ({ code }) => drop(code)
  }

  function hangUp() {
    clearTimeout(retry)
    if (!socket) return
    socket.onclose = socket.onmessage = null
    socket.close()
    socket = null
  }

  function drop(code?: number) {
    hangUp()
    lostAt ||= Date.now()
    if (code === OVER || code === ELSEWHERE || Date.now() - lostAt > GIVE_UP_MS) {
      close()
      return over(code)
    }
    lost()
    retry = setTimeout(connect, RETRY_MS)
  }

  const watch = setInterval(() => socket && Date.now() - heardAt > SILENCE_MS && drop(), 2000)
  const goOffline = () => drop()
  window.addEventListener('offline', goOffline)
  connect()

  function close() {
    clearInterval(watch)
    window.removeEventListener('offline', goOffline)
    hangUp()
  }
  return {
    send(message: PageMessage) {
      if (socket?.readyState === WebSocket.OPEN) socket.send(JSON.stringify(message))
    },
    close,
  }
}
