import type { IncomingMessage } from 'node:http'
import { join } from 'node:path'
import { badToken, createAuth, type Keys } from './auth.ts'
import type { Database } from './database/database.ts'
import { createFunctions } from './functions.ts'
import { type Call, decodedPath, MAX_BODY, Refusal, type Reply, readCall, withoutFlood } from './http.ts'
import { readCatalogue } from './rest/catalogue.ts'
import { type Caller, createRest } from './rest/rest.ts'
import { readSettings } from './settings.ts'
import { createStorage, refuseFile } from './storage.ts'
import { type Claims, readToken } from './tokens.ts'

export type Backend = (request: IncomingMessage) => Promise<Reply>

/** What anybody may send who isn't signed in. */
const MAX_OPEN_BODY = 1024 * 1024
/** What an account sends lies in memory until it is answered: no more than this at once. */
const MAX_HELD = 10 * MAX_BODY

/** The interfaces of the hosted service, for the schema and the functions of the folder `supabase`. `url` is where they are reached. */
export async function createBackend(
  db: Database,
  keys: Keys,
  supabase: string,
  url: string,
  patience: number,
  passing: boolean,
): Promise<Backend> {
  const settings = readSettings(supabase)
  const auth = createAuth(db, keys, settings, passing)
  const rest = createRest(db, await readCatalogue(db), settings, patience)
  const storage = createStorage(db)
  const functions = createFunctions(join(supabase, 'functions'), keys, url)
  const inTurn = takeTurns()
  const holding = limitHeld()
  // A function may send on all of it here, in the account's name: that counts for itself.
  const holdingForFunctions = limitHeld()

  // Who asks is settled before the body is read.
  return async request => {
    const path = decodedPath(request.url ?? '/')
    const { headers } = request as Pick<Call, 'headers'>
    const [, service, , name = ''] = path.split('/')
    if (service === 'functions' && settings.openFunctions.has(name)) {
      const account = accountOf(headers, keys)
      const read = () => readCall(request, account ? undefined : MAX_OPEN_BODY)
      return holdingForFunctions(account, request, async () => functions(withoutFlood(await read())))
    }
    if (path.startsWith('/storage/v1/object/public/')) return storage(await readCall(request, 0), { role: 'anon', claims: {} })

    const key = headers.apikey
    if (key !== keys.publishableKey && key !== keys.serviceKey) {
      throw new Refusal(401, { message: key ? 'Invalid API key' : 'No API key found in request' })
    }
    const credential = tokenOf(headers) ?? key
    const role = credential === keys.serviceKey ? 'service_role' : credential === keys.publishableKey ? 'anon' : 'authenticated'
    const claims = role === 'authenticated' ? claimsOf(credential, service, keys) : null
    const read = async () => {
      const call = await readCall(request, role === 'anon' ? MAX_OPEN_BODY : undefined)
      return role !== 'service_role' && service !== 'storage' ? withoutFlood(call) : call
    }
    const caller: Caller = { role, claims: claims ?? { role } }
    const answers: Record<string, (call: Call) => Promise<Reply>> = {
      auth: call => auth(call, claims),
      rest: call => rest(call, caller),
      storage: call => storage(call, caller),
    }
    const answer = answers[service!]
    if (answer) {
      return holding(claims?.sub, request, async () => {
        const call = await read()
        return claims ? inTurn(claims.sub, () => answer(call)) : answer(call)
      })
    }
    if (role === 'anon') throw new Refusal(401, { code: 401, message: 'Missing authorization header' })
    return holdingForFunctions(claims?.sub, request, async () => functions(await read()))
  }
}

const LONG_MS = 1000
/** Nothing takes longer, but the machine may have slept meanwhile. */
const LONGEST_MS = 30_000

function limitHeld() {
  const held = new Map<string, number>()
  return async <T>(account: string | undefined, request: IncomingMessage, work: () => Promise<T>): Promise<T> => {
    const { 'content-length': length = 0, 'transfer-encoding': unmeasured } = request.headers
    const size = unmeasured ? MAX_BODY : Math.min(MAX_BODY, Number(length))
    if (!account || size === 0) return work()
    const others = held.get(account) ?? 0
    if (others + size > MAX_HELD) throw new Refusal(429, { message: 'Too much at once' })
    held.set(account, others + size)
    return work().finally(() => {
      const left = held.get(account)! - size
      if (left > 0) held.set(account, left)
      else held.delete(account)
    })
  }
}

/** The database does one thing after the other. Of each account it has one to do at a time: many long ones hold up nobody else. */
function takeTurns() {
  const last = new Map<string, Promise<unknown>>()
  return function inTurn<T>(account: string, work: () => Promise<T>): Promise<T> {
    let began = 0
    const result = (last.get(account) ?? Promise.resolve()).then(() => {
      began = performance.now()
      return work()
    })
    const ended = result
      .catch(() => undefined)
      .then(async () => {
        // Whoever took long leaves as much to the others.
        const took = Math.min(performance.now() - began, LONGEST_MS)
        if (took > LONG_MS) await new Promise(resolve => setTimeout(resolve, took).unref())
        if (last.get(account) === ended) last.delete(account)
      })
    last.set(account, ended)
    return result
  }
}

function claimsOf(token: string, service: string | undefined, { tokenKey }: Keys): Claims {
  try {
    return readToken(token, tokenKey)
  } catch (error) {
    if (service === 'storage') throw refuseFile(403, 'Unauthorized', 'invalid token')
    throw service === 'auth' ? badToken() : error
  }
}

const tokenOf = ({ authorization }: Call['headers']) => /^Bearer (.+)$/i.exec(authorization ?? '')?.[1]

/** Functions that are open to all check for themselves who asks; but only an account may send them much. */
function accountOf(headers: Call['headers'], { tokenKey }: Keys): string | undefined {
  try {
    return readToken(tokenOf(headers) ?? '', tokenKey).sub
  } catch {
    return undefined
  }
}
