import { cloud } from '../cloud.ts'
import type { SessionIdentity } from '../session.ts'
import { wordCoaching } from './coaching.ts'

// Live classes. Every request is one of the session in which the class was opened.

type Fields = { classId?: string | null } & Record<string, unknown>
const ask = <T = unknown>(sessionIdentity: SessionIdentity, action: string, fields: Fields = {}, signal?: AbortSignal) =>
  wordCoaching<T>('classroom', { action, classId: null, ...fields }, { sessionIdentity, signal })

/** Asked again with the same `requestId`, because the answer was lost, it gives the same class. */
export const startClass = (identity: SessionIdentity, students: string[], requestId: string) =>
  ask<{ classId: string }>(identity, 'start', { students, requestId })

/** The class in which this person is awaited. A teacher learns for whom it is. */
export const findClass = (identity: SessionIdentity) => ask<{ classId?: string; students?: string[] }>(identity, 'current')

export interface ClassAccess {
  teaching: boolean
  token?: string
  url: string
}
export const connectClass = (identity: SessionIdentity, classId: string) => ask<ClassAccess>(identity, 'connect', { classId })

/** A line that breaks can swallow a request. The next one has to go out before the class counts as left. */
const ATTEND_TIMEOUT_MS = 20_000

/** Says that this page is still there; a student `joined` first. */
export const attendClass = (identity: SessionIdentity, classId: string, action: 'joined' | 'check') =>
  ask(identity, action, { classId }, AbortSignal.timeout(ATTEND_TIMEOUT_MS))

export const endClass = (identity: SessionIdentity, classId: string) => ask(identity, 'end', { classId })

/** For a page that is being closed: sent once, and nobody waits for it. */
export function endClassOnLeaving(classId: string) {
  const body = JSON.stringify({ action: 'classroom', data: { action: 'end', classId } })
  cloud.request('/functions/v1/word-coaching', { method: 'POST', body, keepalive: true }).catch(() => {})
}

export interface PastClass {
  /** How many students it was for. */
  size: number
  /** For its teacher: who came. */
  attendeeNames?: string[]
  attended: number
  teacherName: string
  joinedAt?: string
  startedAt: string
  endedAt?: string
  active: boolean
}
export const getClasses = (identity: SessionIdentity, offset: number) => ask<PastClass[]>(identity, 'history', { offset })
