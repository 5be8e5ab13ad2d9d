import { failureAnswer } from '../../articles/outside/bridge-requests.ts'
import { runRequest } from '../../articles/outside/outside-requests.ts'
import { AppError } from '../../cloud/errors.ts'
import { failureText } from '../../core/failure.ts'
import { desktop, type LocalToolAnswer, type LocalToolCommands, type LocalToolRequest } from '../../core/host.ts'
import { toast } from '../../core/page/display.ts'
import { afterDrawing, render } from '../../core/page/render.ts'
import { externalToolIdentity } from '../../core/pin.ts'
import { onAccountSwitch } from '../../core/state.ts'
import { allScopes, askConsent, consentOpen, dropConsent, localToolsShown, type Scope } from './local-tool-consent.ts'

/** Programs on this computer reach the learner's articles through the desktop application, which passes their requests to this page. */

const REQUEST_MS = 115_000
const METHODS = ['articles.preview', 'articles.import', 'operations.get', 'articles.open']

export const localToolsSupported = () => Boolean(desktop()?.invoke && desktop()?.listen)

export const hostCommand = <K extends keyof LocalToolCommands>(
  name: K,
  ...[parameters]: Parameters<LocalToolCommands[K]>
): Promise<ReturnType<LocalToolCommands[K]>> => desktop()!.invoke!(name, parameters)

// Whose articles

/** The account and its session, as the host is told them; empty for nobody. */
export function sessionKey(): string {
  const identity = externalToolIdentity()
  return identity ? `${identity.userId}:${identity.generation}` : ''
}

/** What the host was told last; null when that isn't known. */
let bound: string | null = null
let queue: Promise<unknown> = Promise.resolve()
/** Another one after every change: what began before it no longer counts. */
let binding = Symbol()
const revoked = new Set<string>()

function inTurn(step: () => Promise<unknown>): Promise<unknown> {
  const mine = queue.then(step)
  queue = mine.catch(() => {})
  return mine
}

function invalidate() {
  binding = Symbol()
  revoked.clear()
  dropConsent()
}

/** Tells the host who is signed in now, when that has changed. */
export const syncAccount = (): Promise<unknown> =>
  inTurn(async () => {
    const key = sessionKey()
    if (key === bound || !localToolsSupported()) return
    invalidate()
    bound = key
    try {
      await hostCommand('automation_set_account', { ownerId: externalToolIdentity()?.userId ?? null, sessionKey: key || null })
    } catch (error) {
      bound = null
      throw error
    }
  })

/** Ends whatever the host has open. */
function unbind() {
  invalidate()
  bound = null
  return inTurn(() => hostCommand('automation_set_account', { ownerId: null, sessionKey: null }))
}
onAccountSwitch(() => {
  if (started) unbind().catch(() => {})
})

let started: Promise<void> | null = null

/** Hears the programs from now on. After a failure it can be tried again. */
export function start(): Promise<void> {
  if (!localToolsSupported()) return Promise.resolve()
  started ??= begin().catch(error => {
    started = null
    throw new AppError(failureText(error, '外部工具暂不可用'))
  })
  return started
}

async function begin() {
  const unlisten = await desktop()!.listen!<LocalToolRequest>('quillora:automation-request', ({ payload }) => {
    handleRequest(payload).catch(error => console.warn('A local tool gets no answer', error))
  })
  try {
    // The page may have been loaded anew, with the host still serving the last one.
    await unbind()
    await syncAccount()
  } catch (error) {
    unlisten()
    throw error
  }
  if (!afterDrawing.includes(follow)) afterDrawing.push(follow)
}
const follow = () => void syncAccount().catch(() => {})

export async function revokeConnection(connectionId: string) {
  // It is served no longer, even if the host can't be told.
  revoked.add(connectionId)
  await hostCommand('automation_revoke', { connectionId })
}

// Requests

const refusal = (code: string, message: string) => new AppError(message, { code })
const failures = {
  unsupported: refusal('METHOD_NOT_ALLOWED', '操作不受支持'),
  missing: refusal('OPERATION_NOT_FOUND', '未找到这次导入'),
  expired: refusal('CONNECTION_EXPIRED', '授权已失效'),
  unanswered: refusal('CONNECTION_EXPIRED', '授权已失效，请重新连接后查询导入结果'),
}

const failed = (error: unknown) => failureAnswer(error, 'IMPORT_FAILED', '操作失败，请重试')

/** The host may have closed the request meanwhile. */
const respond = (requestId: string, response: LocalToolAnswer) => hostCommand('automation_respond', { requestId, response }).catch(() => {})

export async function handleRequest(request: LocalToolRequest) {
  const { requestId } = request
  if (!requestId || !localToolsSupported()) return
  await syncAccount()
  const outcome = await answer(requestId, request).catch(failed)
  if (outcome) await respond(requestId, outcome)
}

/** Nothing when the answer is given elsewhere, or to nobody. */
async function answer(id: string, request: LocalToolRequest): Promise<LocalToolAnswer | null> {
  const key = sessionKey()
  if (!key) throw refusal('LOGIN_REQUIRED', '请先在词屿登录')
  if (request.sessionKey !== key) throw refusal('ACCOUNT_CHANGED', '账号已切换，请重新连接')
  if (request.method === 'connection.request') return connect(id, request)
  return { ok: true, result: await serve(request) }
}

function requestedScopes(scopes: unknown = allScopes): Scope[] {
  const asked = Array.isArray(scopes) ? allScopes.filter(scope => scopes.includes(scope)) : []
  if (asked.length === 0 || asked.length !== (scopes as unknown[]).length) throw refusal('INVALID_SCOPES', '文章权限无效')
  return asked
}

async function connect(requestId: string, { params }: LocalToolRequest): Promise<LocalToolAnswer | null> {
  if (consentOpen()) throw refusal('CONNECTION_BUSY', '已有连接请求等待处理')
  const key = sessionKey()
  const scopes = requestedScopes(params?.scopes)
  const decision = await askConsent(requestId, String(params?.name || '外部工具'), scopes)
  if (decision === 'dropped') return null
  if (decision === 'late') {
    if (localToolsShown()) render()
    throw refusal('CONNECTION_TIMEOUT', '连接请求已过期，请重新连接')
  }
  const refused = decision === 'refused'
  const response = refused
    ? failed(refusal('CONNECTION_DENIED', '用户拒绝连接'))
    : { ok: true as const, result: { approved: true, scopes: decision } }
  // The learner sees whether the decision has reached the program.
  const notice = await hostCommand('automation_respond', { requestId, response }).then(
    () => (refused ? '已拒绝连接' : '已允许连接'),
    error => failureText(error, '连接请求已过期，请重新运行连接命令'),
  )
  if (sessionKey() !== key) return null
  toast(notice)
  if (localToolsShown()) render()
  return null
}

async function serve({ connectionId, method, params }: LocalToolRequest): Promise<unknown> {
  if (!connectionId) throw refusal('CONNECTION_REQUIRED', '请先连接词屿')
  const [mine, key, ends] = [binding, sessionKey(), Date.now() + REQUEST_MS]
  const isLate = () => Date.now() >= ends
  const isActive = () => !isLate() && binding === mine && sessionKey() === key && !revoked.has(connectionId)
  try {
    return await runRequest(method, params, { ...failures, methods: METHODS, isActive })
  } catch (error) {
    // It may have taken effect all the same.
    const writes = method === 'articles.import' || method === 'articles.open'
    throw isLate() && writes ? refusal('OPERATION_RESULT_UNKNOWN', '请求结果尚未确认，请按原 operationId 查询导入结果') : error
  }
}
