import type { Env } from './answers.ts'

declare const Deno: {
  env: { toObject(): Record<string, string> }
  serve(handler: (request: Request) => Promise<Response>): unknown
}

/** Runs a function on the hosted service; on one machine the server calls its handler itself. */
export const serve = (handler: (request: Request, env: Env) => Promise<Response>) =>
  Deno.serve(request => handler(request, Deno.env.toObject() as unknown as Env))
