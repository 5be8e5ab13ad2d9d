import { cloud } from '../../cloud/cloud.ts'
import { isSecureAddress, QUILLORA_SUPABASE } from '../../cloud/configuration.ts'
import type { SessionIdentity } from '../../cloud/session.ts'
import { type ExternalApiKey, listExternalApiKeys } from '../../cloud/tool-keys.ts'
import { isAndroidClient, isDesktopClient } from '../../core/host.ts'
import { afterDrawing } from '../../core/page/render.ts'
import { externalToolIdentity } from '../../core/pin.ts'
import { onAccountSwitch } from '../../core/state.ts'
import { answerRequests } from './bridge-requests.ts'

/**
 * The learner's articles lie only on this device. An AI client that holds a key of theirs reaches them through the page: the service
 * that it talks to passes its requests on over one connection, which the page keeps as long as there is a key for articles.
 */

const POLL_MS = 5000
/** Keys that were told this long ago are read again. */
const KEYS_MS = 30_000
const LONGEST_WAIT_MS = 30_000
const PROTOCOL = 'quillora.article.v1'

/** The account whose articles can be reached, as it was when it came. */
let owner: SessionIdentity | null = null
/** With which the connection was made. */
let token: string | undefined
let keys: { usable: boolean; at: number } | null = null
/** The account whose keys are being read. */
let reading: SessionIdentity | null = null
let connection: WebSocket | null = null
let retryAt = 0
/** Connections that ended since one has last come about. */
let failures = 0

const isOwner = (identity: SessionIdentity) =>
  owner === identity && externalToolIdentity() !== null && cloud.isSessionIdentityCurrent(identity)

const isUsable = ({ scopes, expires_at, revoked_at }: ExternalApiKey) =>
  !revoked_at &&
  (!expires_at || Date.parse(expires_at) > Date.now()) &&
  Array.isArray(scopes) &&
  scopes.some(scope => scope === 'articles:read' || scope === 'articles:write')

function disconnect() {
  const closing = connection
  connection = null
  closing?.close(1000, 'Account or authorization changed')
}

function reset() {
  disconnect()
  owner = null
  keys = null
  reading = null
  retryAt = 0
  failures = 0
}
onAccountSwitch(reset)

/** The account that is signed in now. Another one begins anew, and a renewed token takes a new connection. */
function adopt(): SessionIdentity | null {
  const identity = externalToolIdentity()
  if (!identity || (owner && !isOwner(owner))) reset()
  if (!identity) return null
  if (owner && token !== cloud.session?.access_token) {
    disconnect()
    retryAt = 0
  }
  token = cloud.session?.access_token
  return (owner ??= identity)
}

function accept(list: readonly ExternalApiKey[]) {
  keys = { usable: list.some(isUsable), at: Date.now() }
  if (!keys.usable) disconnect()
}

/** False when the answer no longer counts: the account has changed, or the page with the keys has told newer ones. */
async function readKeys(identity: SessionIdentity): Promise<boolean> {
  const known = keys
  reading = identity
  const list = await listExternalApiKeys({ sessionIdentity: identity }).catch(() => [])
  if (reading === identity) reading = null
  if (!isOwner(identity) || keys !== known) return false
  accept(list)
  return true
}

/** All pages of a browser are one device: they have the same articles. */
function deviceId(): string {
  const key = 'quillora_article_device_v1'
  const made = crypto.randomUUID()
  try {
    const stored = localStorage.getItem(key) ?? ''
    if (/^[\da-f-]{36}$/i.test(stored)) return stored
    localStorage.setItem(key, made)
  } catch {
    // It lasts as long as this script.
  }
  return made
}
let device: string | undefined

/** What AI clients call this device when they ask the learner which one is meant. */
export function deviceName(): string {
  device ??= deviceId()
  const place = isDesktopClient() ? 'Windows 词屿' : isAndroidClient() ? 'Android 词屿' : '网页版词屿'
  return `${place} · ${device.slice(0, 4)}`
}

function address(): URL | null {
  const endpoint = QUILLORA_SUPABASE.remoteMcpUrl
  if (!isSecureAddress(endpoint)) return null
  const url = new URL('/article-bridge', endpoint)
  url.protocol = url.protocol.replace('http', 'ws')
  const name = deviceName()
  url.search = String(new URLSearchParams({ deviceId: device!, deviceName: name }))
  return url
}

function connect(identity: SessionIdentity) {
  if (!keys?.usable || connection || Date.now() < retryAt) return
  const url = address()
  if (!url) return
  token = cloud.session?.access_token
  let socket: WebSocket
  try {
    socket = new WebSocket(url, [PROTOCOL, `quillora-token.${token}`])
  } catch {
    retryAt = Date.now() + LONGEST_WAIT_MS
    return
  }
  connection = socket
  const isCurrent = () => connection === socket && isOwner(identity)
  const answer = answerRequests(socket, isCurrent)
  socket.onopen = () => {
    if (isCurrent()) failures = 0
    else socket.close(1000)
  }
  socket.onmessage = ({ data }) => {
    if (isCurrent() && typeof data === 'string') void answer(data)
  }
  socket.onclose = () => {
    if (connection !== socket) return
    connection = null
    retryAt = Date.now() + Math.min(LONGEST_WAIT_MS, 1000 * 2 ** failures)
    failures += 1
  }
}

/** Connects, or disconnects, as account and keys want it now. `force` reads the keys again, however new they are. */
export async function syncAccount(force = false): Promise<void> {
  const identity = adopt()
  if (!identity) return
  if (force || !keys || Date.now() - keys.at >= KEYS_MS) {
    if (reading === identity || !(await readKeys(identity))) return
  }
  connect(identity)
}

/** The page that shows the keys has read, made or revoked one. `identity` is the account whose keys they are. */
export function setAuthorizedKeys(list: readonly ExternalApiKey[], identity: SessionIdentity | null) {
  if (!identity || !cloud.isSessionIdentityCurrent(identity)) return
  const adopted = adopt()
  if (!adopted) return
  accept(list)
  connect(adopted)
}

let started = false

/** Once, when the page has settled. */
export function start() {
  if (started || !QUILLORA_SUPABASE.remoteMcpUrl) return
  started = true
  afterDrawing.push(() => void syncAccount())
  const poll = () => void syncAccount().finally(() => setTimeout(poll, POLL_MS))
  poll()
}
