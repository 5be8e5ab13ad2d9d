import { createHash, createHmac, randomBytes, scrypt, timingSafeEqual } from 'node:crypto'
import { promisify } from 'node:util'
import { Refusal } from './http.ts'

export interface Claims {
  sub: string
  role: string
  session_id: string
  exp: number
  [name: string]: unknown
}

const encode = (value: object) => Buffer.from(JSON.stringify(value)).toString('base64url')
const sign = (text: string, key: string) => createHmac('sha256', key).update(text).digest('base64url')
const same = (a: Buffer, b: Buffer) => a.length === b.length && timingSafeEqual(a, b)

export const HEADER = encode({ alg: 'HS256', typ: 'JWT' })

export function signToken(claims: Claims, key: string): string {
  const text = `${HEADER}.${encode(claims)}`
  return `${text}.${sign(text, key)}`
}

/** The claims of a token that we signed and that still holds. */
export function readToken(token: string, key: string, now = Date.now()): Claims {
  const refuse = (message: string) => new Refusal(401, { code: 'PGRST301', msg: message, message, details: null, hint: null })
  const [header, payload = '', signature = ''] = token.split('.')
  if (header !== HEADER || !same(Buffer.from(signature), Buffer.from(sign(`${header}.${payload}`, key)))) {
    throw refuse('Invalid JWT: unable to parse or verify signature')
  }
  const claims = JSON.parse(Buffer.from(payload, 'base64url').toString()) as Claims
  if (claims.exp * 1000 <= now) throw refuse('JWT expired')
  return claims
}

export const digest = (secret: string) => createHash('sha256').update(secret).digest('hex')
export const randomToken = (bytes = 32) => randomBytes(bytes).toString('base64url')

type Cost = { N: number; r: number; p: number }
const COST: Cost = { N: 2 ** 14, r: 8, p: 5 }
/** For a system that keeps nothing: a quarter of a second for each new account is most of what its tests would cost. */
const PASSING: Cost = { N: 2 ** 10, r: 8, p: 1 }
const scrypted = promisify<string, Buffer, number, Cost, Buffer>(scrypt)

/** Three at a time: Node has four threads for this and for files, and nobody's page waits until all others are signed in. */
const lanes: Promise<unknown>[] = [Promise.resolve(), Promise.resolve(), Promise.resolve()]
function derive(password: string, salt: Buffer, length: number, cost: Cost): Promise<Buffer> {
  const result = lanes.shift()!.then(() => scrypted(password, salt, length, cost))
  lanes.push(result.catch(() => undefined))
  return result
}

export async function hashPassword(password: string, passing = false): Promise<string> {
  const salt = randomBytes(16)
  const cost = passing ? PASSING : COST
  const hash = await derive(password, salt, 32, cost)
  return ['scrypt', cost.N, cost.r, cost.p, salt.toString('base64url'), hash.toString('base64url')].join('$')
}

// Somebody without an account waits as long as somebody with a wrong password.
const NOBODY = `scrypt$${COST.N}$${COST.r}$${COST.p}$${randomToken(16)}$${randomToken()}`

export async function passwordMatches(password: string, stored: string | null | undefined): Promise<boolean> {
  const [, N, r, p, salt = '', hash = ''] = (stored || NOBODY).split('$')
  const expected = Buffer.from(hash, 'base64url')
  const found = await derive(password, Buffer.from(salt, 'base64url'), expected.length, { N: Number(N), r: Number(r), p: Number(p) })
  return timingSafeEqual(found, expected)
}
