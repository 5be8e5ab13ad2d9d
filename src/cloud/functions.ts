/*
 * Posts a JSON body to a named backend function, once a session is ensured for the identity;
 * without one, it throws `noSession` as the message.
 */
import { cloud } from './cloud.ts'
import { AppError } from './errors.ts'
import type { CallOptions } from './session.ts'

/** Calls a function that takes `{ action, … }`. */
export async function callFunction<T>(
  name: string,
  body: object,
  noSession: string,
  { sessionIdentity, signal }: CallOptions = {},
): Promise<T> {
  const identity = sessionIdentity ?? cloud.sessionIdentity()
  if (!(await cloud.ensureSession(identity))) throw new AppError(noSession)
  const options = { method: 'POST', body: JSON.stringify(body), signal }
  return cloud.withSessionRetry(() => cloud.request<T>(`/functions/v1/${name}`, options), identity)
}
